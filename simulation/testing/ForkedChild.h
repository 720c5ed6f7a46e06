// For tests of what a child can do that is forked from a process with threads.
#pragma once

#include <signal.h>
#include <time.h>

#include <functional>

#include "simulation/testing/Processes.h"

// As inOtherProcess. Its limit is no alarm, which the library's threads ignore.
inline bool runInChild(const std::function<bool()>& work)
{
    waitUntilOtherThreadsSleep();
    return runInOtherProcess([&] {
        sigevent end{};
        end.sigev_signo = SIGKILL;
        const itimerspec limit{{}, {60, 0}};
        timer_t timer;
        if (timer_create(CLOCK_MONOTONIC, &end, &timer) != 0 || timer_settime(timer, 0, &limit, nullptr) != 0)
            return false;
        return work();
    });
}
