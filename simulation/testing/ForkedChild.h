// Runs a part of a test in a forked child. With this function, tests check that the library also works in the child of
// a process in which the library has already started threads.
#pragma once

#include <signal.h>
#include <time.h>

#include <functional>

#include "simulation/testing/Processes.h"

// Like runInOtherProcess(), but the child is killed after 60 seconds if it has not ended. The child starts a timer that
// sends SIGKILL. It cannot use alarm(), because the threads of the library block the signal SIGALRM.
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
