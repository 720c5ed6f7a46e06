// Tests use this function to check that the library also works in a forked child, after it has started threads in the
// parent.
#pragma once

#include <signal.h>
#include <time.h>

#include <functional>

#include "simulation/testing/Processes.h"

// Like runInOtherProcess(), but kills the child after 60 seconds. The child cannot use alarm(), because the threads of
// the library block SIGALRM.
inline bool runInChild(const std::function<bool()>& work)
{
    waitUntilOtherThreadsSleep();
    return runInOtherProcess([&] {
        sigevent killSignal{};
        killSignal.sigev_signo = SIGKILL;
        const itimerspec timeout{{}, {60, 0}};
        timer_t timer;
        if (timer_create(CLOCK_MONOTONIC, &killSignal, &timer) != 0 || timer_settime(timer, 0, &timeout, nullptr) != 0)
            return false;
        return work();
    });
}
