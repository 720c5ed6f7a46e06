// For tests of what a child can do that is forked from a process with threads.
#pragma once

#include <signal.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <string>

#include "common/Files.h"
#include "platform/testing/Processes.h"

// A sanitizer's allocator does not let go of its locks in a child, so no other thread may be in it at the fork.
inline void waitUntilOthersSleep()
{
    const auto isAwake = [](const std::string& thread) {
        std::string state;
        readWholeFile(("/proc/self/task/" + thread + "/stat").c_str(), state);
        return thread != std::to_string(gettid()) && state.find(") S ") == std::string::npos && !state.empty();
    };
    while (std::ranges::any_of(directoryEntries("/proc/self/task"), isAwake))
        usleep(1000);
}

// As inOtherProcess. Its limit is no alarm, which the library's threads ignore.
inline bool inChild(const std::function<bool()>& work)
{
    waitUntilOthersSleep();
    return inOtherProcess([&] {
        sigevent end{};
        end.sigev_signo = SIGKILL;
        const itimerspec limit{{}, {60, 0}};
        timer_t timer;
        if (timer_create(CLOCK_MONOTONIC, &end, &timer) != 0 || timer_settime(timer, 0, &limit, nullptr) != 0)
            return false;
        return work();
    });
}
