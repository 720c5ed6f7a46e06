#include "common/ThisProcess.h"

#include <pthread.h>

// The generation of this process: 1 in the first process, 2 in its forked child, 3 in a child of this child. So the
// number always differs from that of a process whose objects this process has copied. Only the fork handler of a child
// writes this variable, at a time when the child has no other threads.
static unsigned gForkDepth = 1;
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] { ++gForkDepth; });

// Objects store this number, to detect later whether they were copied by fork() (see ThisProcess.h).
unsigned getForkDepth()
{
    return gForkDepth;
}
