#include "jni/settings/tests/SimulatedKill.h"

#include <dlfcn.h>
#include <spawn.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>

static std::atomic<int> stepsLeft = INT_MAX;

SimulatedKill::SimulatedKill(int stepsBefore)
{
    stepsLeft = stepsBefore;
}

SimulatedKill::~SimulatedKill()
{
    stepsLeft = INT_MAX;
}

bool SimulatedKill::hasHappened()
{
    return stepsLeft < 0;
}

// Must be called before each step (see SimulatedKill). Returns false if the step must fail, because the process counts
// as killed. In this case, `errno` is EIO.
static bool beginStep()
{
    errno = EIO;
    return --stepsLeft >= 0;
}

// Finds the function of the C library that one of the functions below replaces.
template <typename Function>
static Function* findNextFunction(Function*, const char* name)
{
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// The libraries call the following functions instead of those of the C library. Each call is a step.

extern "C" [[gnu::visibility("default")]] int renameat(int from, const char* oldName, int to,
                                                       const char* newName) noexcept
{
    return beginStep() ? findNextFunction(renameat, "renameat")(from, oldName, to, newName) : -1;
}

extern "C" [[gnu::visibility("default")]] int unlink(const char* path) noexcept
{
    return beginStep() ? findNextFunction(unlink, "unlink")(path) : -1;
}

extern "C" [[gnu::visibility("default")]] int posix_spawn(pid_t* child, const char* path,
                                                          const posix_spawn_file_actions_t* actions,
                                                          const posix_spawnattr_t* attributes, char* const arguments[],
                                                          char* const environment[])
{
    return beginStep()
               ? findNextFunction(posix_spawn, "posix_spawn")(child, path, actions, attributes, arguments, environment)
               : EIO;
}
