// run: threads
#include "rmapi/adapters/outofservice/UncutWork.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

TEST(UncutWork, EndOfProcessWaitsForWorkAndForbidsNewWork)
{
    std::atomic<bool> hasBegun = false, isDone = false;
    std::jthread worker([&] {
        const UncutWork uncut;
        EXPECT_TRUE(uncut);
        hasBegun = true;
        while (UncutWork())  // until the main thread forbids new work
            std::this_thread::yield();
        isDone = true;
    });
    while (!hasBegun)
        std::this_thread::yield();
    UncutWork::forbidNewWorkAndWait();
    EXPECT_TRUE(isDone);
    EXPECT_FALSE(UncutWork());
    UncutWork::allowNewWork();
    EXPECT_TRUE(UncutWork());
}

TEST(UncutWork, EndOnThreadOfWorkDoesNotWaitForIt)
{
    const UncutWork uncut;
    UncutWork::forbidNewWorkAndWait();  // exit() calls this function, and a signal handler can call exit()
    UncutWork::allowNewWork();
}
