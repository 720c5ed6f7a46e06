#include "common/ThisProcess.h"

#include <pthread.h>

// This number is 1 in the first process, and each fork() increases it by 1 in the child. Only the fork handler of a
// child writes this variable, at a time when the child has no other threads.
static unsigned gForkCount = 1;
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] { ++gForkCount; });

unsigned thisProcess()
{
    return gForkCount;
}
