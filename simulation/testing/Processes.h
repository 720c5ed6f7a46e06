// Starts processes, for tests that need more than one.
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

// Waits until all other threads of this process sleep. Without this, the memory functions of a sanitizer can remain
// locked in a forked child.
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

inline pid_t forkWhenOtherThreadsSleep()
{
    waitUntilOtherThreadsSleep(50);  // waits only for a limited time, because some tests have threads that never sleep
    return fork();
}

// Runs a function in a new process, and returns its result. Failed expectations in the new process do not fail the
// test.
//
// If another thread holds a lock during the fork, the new process can wait for this lock endlessly. So the function
// should set an alarm.
template <typename Function>
bool runInOtherProcess(Function function, pid_t (*makeProcess)() = forkWhenOtherThreadsSleep)
{
    const pid_t child = makeProcess();
    if (child == 0)
        _exit(function() ? 0 : 1);
    int status = 0;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

inline int runAdapterctl(const std::string& arguments)
{
    return WEXITSTATUS(system((std::string(sim::BUILD_DIR) + "/bin/adapterctl " + arguments).c_str()));
}
