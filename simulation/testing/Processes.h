// For tests in which more than one process takes part.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <limits>
#include <string>

#include "simulation/simhost/Host.h"

// A sanitizer's allocator does not let go of its locks in a child, so no other thread may be in it at the fork, not
// even one that is about to end.
inline void waitUntilOtherThreadsSleep(int maxPolls = std::numeric_limits<int>::max())
{
    const auto isAwake = [](const std::filesystem::path& thread) {
        std::string state;
        getline(std::ifstream(thread / "stat"), state);
        return thread.filename() != std::to_string(gettid()) && state.find(") S ") == std::string::npos &&
               !state.empty();
    };
    while (maxPolls-- > 0 && std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/task"), isAwake))
        usleep(1000);
}

inline pid_t forkWhileOtherThreadsSleep()
{
    waitUntilOtherThreadsSleep(50);  // no longer, since some tests have busy ones
    return fork();
}

// Runs a function in a process of its own and waits for it; true when it returned true there. Expectations of the test
// framework count only in the test itself. The process ends at once, without giving anything back.
// In a process that has threads already, only for what a forked child is promised to be able to do, and with an alarm:
// the new process waits forever for anything else that they held.
template <typename Function>
bool runInOtherProcess(Function function, pid_t (*makeProcess)() = forkWhileOtherThreadsSleep)
{
    const pid_t child = makeProcess();
    if (child == 0)
        _exit(function() ? 0 : 1);
    int status = 0;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

// Runs the tool of that name, which lies beside simhost. Returns its exit status.
inline int adapterctl(const std::string& arguments)
{
    return WEXITSTATUS(system((std::string(sim::BUILD_DIR) + "/bin/adapterctl " + arguments).c_str()));
}
