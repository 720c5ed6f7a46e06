#include "common/ThisProcess.h"

#include <pthread.h>

// Objects store this number to detect whether they were copied by fork() (see ThisProcess.h). It is 1 in the first
// process. Each child has the number of its parent plus 1. So it never has the number of a process whose objects it has
// copied. Only the fork handler of a child writes this variable, at a time when the child has no other threads.
static unsigned gGeneration = 1;
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] { ++gGeneration; });

unsigned getForkGeneration()
{
    return gGeneration;
}
