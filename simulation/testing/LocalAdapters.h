// Prepares the local adapters like the start of the library, for tests that need the board map, the inventory or the
// semaphores of the ports.
#pragma once

#include <algorithm>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "simulation/testing/AdapterTest.h"

// Returns the number of boards. Can be called again in the same process, to read adapters that have changed.
inline int initializeLocalAdapters()
{
    if (loadHbaLibrary() != RM_STATUS_OK)
        return 0;
    RizResetBoardMap();
    // Releases all semaphores. So the board map and the inventory are built without semaphores, like in a new process.
    openSemaphoresOfPorts({});
    std::fill(std::begin(adapters), std::end(adapters), KdlAdapter{});
    gHostEndian = 0;  // the initial value in a new process
    const int count = readAndCountAdapters();
    RizInitBoardMap(count);
    createHbaSemaphore();
    UncutWork::allowNewUninterruptibleWork();
    return count;
}

// The fixture of tests that need initializeLocalAdapters(). The calls that this function makes are not counted.
class StartedAdapterTest : public AdapterTest {
protected:
    StartedAdapterTest()
    {
        initializeLocalAdapters();
        sim::resetCallCounts();
    }
};
