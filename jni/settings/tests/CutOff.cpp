#include "jni/settings/tests/CutOff.h"

#include <dlfcn.h>
#include <spawn.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>

static std::atomic<int> stepsLeft = INT_MAX;

CutOff::CutOff(int steps)
{
    stepsLeft = steps;
}

CutOff::~CutOff()
{
    stepsLeft = INT_MAX;
}

bool CutOff::isReached()
{
    return stepsLeft < 0;
}

// Counts an attempt to replace a file, to remove a file or to start a program. Returns false if this attempt must fail.
static bool countStep()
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

// The libraries call the following functions instead of those of the C library.

extern "C" [[gnu::visibility("default")]] int renameat(int from, const char* oldName, int to,
                                                       const char* newName) noexcept
{
    return countStep() ? findNextFunction(renameat, "renameat")(from, oldName, to, newName) : -1;
}

extern "C" [[gnu::visibility("default")]] int unlink(const char* path) noexcept
{
    return countStep() ? findNextFunction(unlink, "unlink")(path) : -1;
}

extern "C" [[gnu::visibility("default")]] int posix_spawn(pid_t* child, const char* path,
                                                          const posix_spawn_file_actions_t* actions,
                                                          const posix_spawnattr_t* attributes, char* const arguments[],
                                                          char* const environment[])
{
    return countStep()
               ? findNextFunction(posix_spawn, "posix_spawn")(child, path, actions, attributes, arguments, environment)
               : EIO;
}
