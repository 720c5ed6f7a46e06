// What the start of the library does for the adapters of this host, for tests that need the board map or the adapters'
// semaphores:
//
//     TEST_F(AdapterTest, NamesCanBeRead)
//     {
//         startLocalAdapters();
//         const int board = RizGetBoardNumber(&name);
//         ...
//
// A later start in the same process finds what the scenario has become since.
#pragma once

#include <algorithm>

#include "rmapi/adapters/BoardMap.h"
#include "rmapi/adapters/Mailbox.h"

// Returns the number of boards.
inline int startLocalAdapters()
{
    RizResetBoardMap();
    std::fill(std::begin(adapters), std::end(adapters), KdlAdapter{});
    HBA_LoadLibrary();
    const int count = InitDiagEnv(adapters);
    gHostEndian = count > 0 && !(adapters[0].flags & KDL_HOST_X86) && (adapters[0].flags & KDL_HOST_BIG_ENDIAN);
    RizInitBoardMap(count);
    createHbaSemaphore();
    return count;
}
