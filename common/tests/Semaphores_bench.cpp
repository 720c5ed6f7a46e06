// Run on a simulated host: the first creates a real semaphore.
#include "common/Semaphores.h"

#include <benchmark/benchmark.h>

#include "common/Threads.h"

static void freeAdapterSemaphore(benchmark::State& state)
{
    const SemaphorePort port{};
    fillSemaphoreTable({&port, 1});
    for (auto _ : state) {
        AdapterLock lock(0);
        if (!lock)
            state.SkipWithError("the semaphore is taken");
    }
    closeHbaSemaphore();
}
BENCHMARK(freeAdapterSemaphore);

// There and back: two wake-ups.
static void threadWakeUp(benchmark::State& state)
{
    struct Pair {
        CRizThread there, back;
    } pair;
    const auto answer = [](void* data) -> void* {
        auto& [there, back] = *static_cast<Pair*>(data);
        while (there.WaitForSignal(-1), !there.Terminated())
            back.Signal();
        return nullptr;
    };
    pair.there.Create(answer, &pair);
    for (auto _ : state) {
        pair.there.Signal();
        pair.back.WaitForSignal(-1);
    }
    pair.there.Terminate();
}
BENCHMARK(threadWakeUp)->UseRealTime();
