// Measures how long the tested code runs, for tests that can find a fault only in this way.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <ctime>

// A clock that shows the processor time that all threads of this process have used.
struct ProcessorTime {
    static std::chrono::duration<double> now()
    {
        return std::chrono::duration<double>(double(clock()) / CLOCKS_PER_SEC);
    }
};

// Returns success if at least one of several attempts takes less time than the limit. This distinguishes code that
// always waits from code that is slow only because the machine is busy.
template <typename Clock = std::chrono::steady_clock, typename Work>
testing::AssertionResult canBeDoneWithin(std::chrono::milliseconds limit, const Work& work)
{
    constexpr int ATTEMPTS = 15;
    std::chrono::duration<double> duration;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        const auto start = Clock::now();
        work();
        duration = Clock::now() - start;
        if (duration < limit)
            return testing::AssertionSuccess();
    }
    return testing::AssertionFailure() << "the last of " << ATTEMPTS << " attempts took " << duration.count() << " s";
}
