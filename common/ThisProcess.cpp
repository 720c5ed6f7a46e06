#include "common/ThisProcess.h"

#include <pthread.h>

// The generation of this process (see ThisProcess.h). Only the fork handler of a child writes this variable, at a time
// when the child has no other threads.
static unsigned gForkDepth = 1;
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] { ++gForkDepth; });

// Objects store this number, to detect later whether they were copied by fork() (see ThisProcess.h).
unsigned getForkDepth()
{
    return gForkDepth;
}
