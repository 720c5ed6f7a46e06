#include "common/ThisProcess.h"

#include <pthread.h>

// The number of forks between the first process and this one. It is written only by the fork handler of a child, which
// has no other threads yet.
static unsigned gForkCount = 1;
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] { ++gForkCount; });

unsigned thisProcess()
{
    return gForkCount;
}
