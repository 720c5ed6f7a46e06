#include "common/ThisProcess.h"

#include <pthread.h>

// How many processes lead to this one by fork(): 1 in the first process, 2 in its forked child, 3 in a child of this
// child. So a process never has the number of a process whose objects it has copied. Only the fork handler of a child
// writes this variable, at a time when the child has no other threads.
static unsigned gForkDepth = 1;
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] { ++gForkDepth; });

// Objects store this number, to detect later whether they were copied by fork() (see ThisProcess.h).
unsigned getForkDepth()
{
    return gForkDepth;
}
