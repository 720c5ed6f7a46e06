// For tests that only time can decide.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <ctime>

// What all threads of the process have taken of the processors.
struct ProcessorTime {
    static std::chrono::duration<double> now()
    {
        return std::chrono::duration<double>(double(clock()) / CLOCKS_PER_SEC);
    }
};

// Whether the work takes less than the limit in one of some attempts: what waits where it should not is slow every
// time, and a busy machine is not.
template <typename Clock = std::chrono::steady_clock, typename Work>
testing::AssertionResult canBeDoneWithin(std::chrono::milliseconds limit, const Work& work)
{
    constexpr int ATTEMPTS = 15;
    std::chrono::duration<double> taken;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        const auto start = Clock::now();
        work();
        taken = Clock::now() - start;
        if (taken < limit)
            return testing::AssertionSuccess();
    }
    return testing::AssertionFailure() << "the last of " << ATTEMPTS << " attempts took " << taken.count() << " s";
}
