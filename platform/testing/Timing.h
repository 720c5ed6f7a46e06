// For tests that only time can decide.
#pragma once

#include <gtest/gtest.h>

#include <chrono>

// Whether the work takes less than the limit in one of some attempts: what waits where it should not is slow every
// time, and a busy machine is not.
template <typename Work>
testing::AssertionResult canBeDoneWithin(std::chrono::milliseconds limit, const Work& work)
{
    constexpr int ATTEMPTS = 15;
    std::chrono::duration<double> taken;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        const auto start = std::chrono::steady_clock::now();
        work();
        taken = std::chrono::steady_clock::now() - start;
        if (taken < limit)
            return testing::AssertionSuccess();
    }
    return testing::AssertionFailure() << "the last of " << ATTEMPTS << " attempts took " << taken.count() << " s";
}
