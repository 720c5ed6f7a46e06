// For tests in which more than one process takes part.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "platform/simhost/Host.h"

// Runs a function in a process of its own and waits for it; true when it returned true there. Expectations of the test
// framework count only in the test itself. The process ends at once, without giving anything back.
// In a process that has threads already, only for what a forked child is promised to be able to do, and with an alarm:
// the new process waits forever for anything else that they held.
template <typename Function>
bool inOtherProcess(Function function)
{
    const pid_t child = fork();
    if (child == 0)
        _exit(function() ? 0 : 1);
    int status = 0;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

// Runs the tool of that name, which lies beside simhost. Returns its exit status.
inline int adapterctl(const std::string& arguments)
{
    return WEXITSTATUS(system((std::string(sim::BUILD) + "/bin/adapterctl " + arguments).c_str()));
}
