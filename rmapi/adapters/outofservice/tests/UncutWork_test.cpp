// run: threads
#include "rmapi/adapters/outofservice/UncutWork.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

TEST(UncutWork, EndsWaitForItAndLetNoneBegin)
{
    std::atomic<bool> hasBegun = false, isDone = false;
    std::jthread worker([&] {
        const UncutWork uncut;
        EXPECT_TRUE(uncut);
        hasBegun = true;
        while (UncutWork())  // until the end has begun
            std::this_thread::yield();
        isDone = true;
    });
    while (!hasBegun)
        std::this_thread::yield();
    UncutWork::forbidAndWait();
    EXPECT_TRUE(isDone);
    EXPECT_FALSE(UncutWork());
    UncutWork::allowNewWork();
    EXPECT_TRUE(UncutWork());
}

TEST(UncutWork, AnEndOnItsOwnThreadDoesNotWaitForIt)
{
    const UncutWork uncut;
    UncutWork::forbidAndWait();  // as exit does, when a signal's handler calls that
    UncutWork::allowNewWork();
}
