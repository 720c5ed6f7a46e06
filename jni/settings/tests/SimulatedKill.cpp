#include "jni/settings/tests/SimulatedKill.h"

#include <dlfcn.h>
#include <spawn.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>

constexpr int NO_KILL = INT_MAX;

// The number of steps that the process can still take before it counts as killed. In a step, the process replaces a
// file, removes a file or starts a program.
static std::atomic<int> stepsUntilKill = NO_KILL;

SimulatedKill::SimulatedKill(int stepsBeforeKill)
{
    stepsUntilKill = stepsBeforeKill;
}

SimulatedKill::~SimulatedKill()
{
    stepsUntilKill = NO_KILL;
}

bool SimulatedKill::hasHappened()
{
    return stepsUntilKill < 0;  // the process has tried to take one step too many
}

// Counts a step of the process. Returns false if the step must fail, because the process counts as killed. In this
// case, `errno` is EIO.
static bool beginStepUnlessKilled()
{
    errno = EIO;  // only matters if this function returns false
    return --stepsUntilKill >= 0;
}

// Finds the function of the C library that one of the functions below replaces. The first argument only determines the
// type of the result.
template <typename Function>
static Function* findNextFunction(Function*, const char* name)
{
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// The libraries call the following functions instead of those of the C library.

// Renames a file, unless the process counts as killed. (The libraries replace a file by renaming a new one.)
extern "C" [[gnu::visibility("default")]] int renameat(int from, const char* oldName, int to,
                                                       const char* newName) noexcept
{
    return beginStepUnlessKilled() ? findNextFunction(renameat, "renameat")(from, oldName, to, newName) : -1;
}

// Removes a file, unless the process counts as killed.
extern "C" [[gnu::visibility("default")]] int unlink(const char* path) noexcept
{
    return beginStepUnlessKilled() ? findNextFunction(unlink, "unlink")(path) : -1;
}

// Starts a program, unless the process counts as killed.
extern "C" [[gnu::visibility("default")]] int posix_spawn(pid_t* child, const char* path,
                                                          const posix_spawn_file_actions_t* actions,
                                                          const posix_spawnattr_t* attributes, char* const arguments[],
                                                          char* const environment[])
{
    return beginStepUnlessKilled()
               ? findNextFunction(posix_spawn, "posix_spawn")(child, path, actions, attributes, arguments, environment)
               : EIO;
}
