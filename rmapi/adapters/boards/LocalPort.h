// What the functions of the common local layer do before they talk to a port: ask whether it has the feature, find its
// board, take its semaphore.
#pragma once

#include <cstring>
#include <vector>

#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"

// 251: the port says that it lacks the feature; where nothing is known of it, the adapter itself has to answer. 190: it
// has no board here.
inline RM_STATUS findBoardWithFeature(uint32_t feature, const HBA_NAME& port, int& board)
{
    uint32_t value = 0;
    if (_IntGetHBAFeature(port, feature, &value) == RM_STATUS_OK && value != 1)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    board = RizGetBoardNumber(&port);
    return board < 0 ? RM_STATUS_ERROR_NOT_DOVOVE_PORT : RM_STATUS_OK;
}

// For what nobody may take for missing while the port cannot be asked: 0 when it has the feature, the given status when
// it lacks it, or why that cannot be told.
inline RM_STATUS requireFeature(uint32_t feature, const HBA_NAME& port,
                                RM_STATUS statusIfMissing = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
{
    bool isSupported = false;
    const RM_STATUS failed = checkFeature(port, feature, isSupported);
    return failed || isSupported ? failed : statusIfMissing;
}

// The ports with the serial number of this one, itself too, by board number. No adapter is asked.
inline RM_STATUS findBoardsOfAdapter(int board, std::vector<int>& boards)
{
    char own[64], other[64];
    if (const RM_STATUS failed = RizGetFCAttrStringByBoardNum(board, SerialNumber, own, sizeof own))
        return failed;
    for (int each = 0; each < int(RizGetDovoveBoardCount()); ++each)
        if (RizGetFCAttrStringByBoardNum(each, SerialNumber, other, sizeof other) == RM_STATUS_OK &&
            !strcmp(own, other))
            boards.push_back(each);
    return RM_STATUS_OK;
}

// The port's semaphore for one call, traced under the call's name.
class PortLock : public AdapterLock {
public:
    PortLock(int board, const char* call) : AdapterLock(traceAcquisition(board, call))
    {
        if (!*this)
            trace(TRACE_SEMAPHORE, "%s: error, unable to acquire HBA semaphore ", call);
    }

private:
    static int traceAcquisition(int board, const char* call)
    {
        trace(TRACE_SEMAPHORE, "%s: calling acquireHbaSemaphoreByBoardNumber", call);
        return board;
    }
};
