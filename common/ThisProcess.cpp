#include "common/ThisProcess.h"

#include <pthread.h>

// Written while a child has one thread.
static unsigned gProcess = 1;
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] { ++gProcess; });

unsigned thisProcess()
{
    return gProcess;
}
