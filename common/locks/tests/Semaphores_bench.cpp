// These benchmarks create real semaphores, so run them on a simulated host:
//     simhost --scenario none -- common_locks_bench
#include "common/locks/Semaphores.h"

#include <benchmark/benchmark.h>

#include <thread>

#include "common/Threads.h"

static void acquireFreePort(benchmark::State& state)
{
    const SemaphorePort port{};
    openSemaphoresOfPorts({&port, 1});
    for (auto _ : state) {
        AdapterLock lock(0);
        if (!lock)
            state.SkipWithError("the semaphore is taken");
    }
    closeHbaSemaphore();
}
BENCHMARK(acquireFreePort);

// Measures the time from the release of a port until a waiting thread has acquired it. The thread that releases the
// port tries to acquire it again at once.
static void passPortToWaitingThread(benchmark::State& state)
{
    using Clock = std::chrono::steady_clock;
    const SemaphorePort port{};
    openSemaphoresOfPorts({&port, 1});
    Clock::time_point released = Clock::now();  // guarded by the port
    std::jthread busy([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            AdapterLock lock(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            released = Clock::now();
        }
    });
    for (auto _ : state) {
        std::this_thread::sleep_for(std::chrono::microseconds(500));  // until the other thread holds the port again
        AdapterLock lock(0);
        state.SetIterationTime(std::chrono::duration<double>(Clock::now() - released).count());
    }
    busy = {};  // ends the other thread
    closeHbaSemaphore();
}
BENCHMARK(passPortToWaitingThread)->UseManualTime()->Iterations(1000);

// Measures the time that is needed to wake another thread, and to be woken by its reply.
static void wakeThreadAndWaitForReply(benchmark::State& state)
{
    struct Pair {
        CRizThread request, reply;
    } pair;
    const auto replyToRequests = [](void* data) -> void* {
        auto& [request, reply] = *static_cast<Pair*>(data);
        for (;;) {
            request.WaitForSignal(CRizThread::NO_TIME_LIMIT);
            if (request.Terminated())
                return nullptr;
            reply.Signal();
        }
    };
    pair.request.Create(replyToRequests, &pair);
    for (auto _ : state) {
        pair.request.Signal();
        pair.reply.WaitForSignal(CRizThread::NO_TIME_LIMIT);
    }
    pair.request.Terminate();
}
BENCHMARK(wakeThreadAndWaitForReply)->UseRealTime();
