// They create a real semaphore:
//     simhost --scenario none -- common_locks_bench
#include "common/locks/Semaphores.h"

#include <benchmark/benchmark.h>

#include <thread>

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

// From the release by a caller that would take the port again at once until a waiter has it.
static void handOverToAWaiter(benchmark::State& state)
{
    using Clock = std::chrono::steady_clock;
    const SemaphorePort port{};
    fillSemaphoreTable({&port, 1});
    Clock::time_point released = Clock::now();  // under the lock
    std::jthread busy([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            AdapterLock lock(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            released = Clock::now();
        }
    });
    for (auto _ : state) {
        std::this_thread::sleep_for(std::chrono::microseconds(500));  // the other one has it again
        AdapterLock lock(0);
        state.SetIterationTime(std::chrono::duration<double>(Clock::now() - released).count());
    }
    busy = {};
    closeHbaSemaphore();
}
BENCHMARK(handOverToAWaiter)->UseManualTime()->Iterations(1000);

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
