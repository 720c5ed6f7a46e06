// run: threads
#include "rmapi/adapters/commands/UncutWork.h"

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
    UncutWork::endAll();
    EXPECT_TRUE(isDone);
    EXPECT_FALSE(UncutWork());
    UncutWork::allow();
    EXPECT_TRUE(UncutWork());
}

TEST(UncutWork, AnEndOnItsOwnThreadDoesNotWaitForIt)
{
    const UncutWork uncut;
    UncutWork::endAll();  // as exit does, when a signal's handler calls that
    UncutWork::allow();
}
