#pragma once

#include <vector>

#include "rmapi/adapters/boards/BoardMap.h"

// Lists the board numbers of all local ports, including functions of converged adapters.
// The list is empty after a failure.
inline RM_STATUS listLocalBoards(std::vector<uint32_t>& boards)
{
    uint32_t count = 1;
    boards.resize(count);
    RM_STATUS status = GetAllLocalHBAInstances(&count, boards.data());
    if (status == RM_STATUS_ERROR_MORE_DATA) {
        boards.resize(count);
        status = GetAllLocalHBAInstances(&count, boards.data());
    }
    boards.resize(status == RM_STATUS_OK ? count : 0);
    return status;
}
