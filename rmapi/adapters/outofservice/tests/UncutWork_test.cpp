// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/adapters/outofservice/UncutWork.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

TEST(UncutWork, EndOfProcessWaitsForWorkAndForbidsNewWork)
{
    // The thread below works until new work is forbidden: then a new UncutWork object converts to false. So
    // forbidNewWorkAndWaitForRunningWork() must return after isDone has become true.
    std::atomic<bool> hasBegun = false, isDone = false;
    std::jthread worker([&] {
        const UncutWork uncut;
        EXPECT_TRUE(uncut) << "the work must be allowed";
        hasBegun = true;
        while (UncutWork())
            std::this_thread::yield();
        isDone = true;
    });
    while (!hasBegun)
        std::this_thread::yield();
    UncutWork::forbidNewWorkAndWaitForRunningWork();
    EXPECT_TRUE(isDone) << "the function must wait for the other thread";

    // New work is forbidden until allowNewUninterruptibleWork() is called.
    EXPECT_FALSE(UncutWork()) << "new work must be forbidden";
    UncutWork::allowNewUninterruptibleWork();
    EXPECT_TRUE(UncutWork()) << "new work must be allowed again";
}

TEST(UncutWork, ExitDoesNotWaitForWorkOfItsOwnThread)
{
    // exit() calls forbidNewWorkAndWaitForRunningWork(), and a signal handler can call exit() during the work of its
    // thread. If the function waited for this work, it would never return, and the test would not end.
    const UncutWork uncut;  // this thread now does work that must not be interrupted
    UncutWork::forbidNewWorkAndWaitForRunningWork();
    UncutWork::allowNewUninterruptibleWork();
}
