// What the start of the library does for the adapters of this host, for tests that need the board map, the inventory or
// the adapters' semaphores:
//
//     TEST_F(StartedAdapterTest, NamesCanBeRead)
//     {
//         const int board = RizGetBoardNumber(&name);
//         ...
#pragma once

#include <algorithm>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "simulation/testing/AdapterTest.h"

// Returns the number of boards. A later start in the same process finds the adapters as they are by then.
inline int startLocalAdapters()
{
    if (loadHbaLibrary() != RM_STATUS_OK)
        return 0;
    RizResetBoardMap();
    fillSemaphoreTable({});  // as in a new process: the map and the inventory are built without them
    std::fill(std::begin(adapters), std::end(adapters), KdlAdapter{});
    gHostEndian = 0;
    const int count = enumerateAdapters();
    RizInitBoardMap(count);
    createHbaSemaphore();
    UncutWork::allowNewWork();
    return count;
}

// The fixture of tests that begin with a start. It is not counted among the calls.
class StartedAdapterTest : public AdapterTest {
protected:
    StartedAdapterTest()
    {
        startLocalAdapters();
        sim::resetCallCounts();
    }
};
