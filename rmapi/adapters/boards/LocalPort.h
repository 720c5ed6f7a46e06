// Steps with which most functions for local ports begin: check that the port supports a feature, find its board number,
// and acquire its semaphore.
#pragma once

#include <cstring>
#include <vector>

#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"

// Finds the board number of a local port that supports a feature (FEATURE_* in RmAttributes.h). Returns
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED without the feature, and RM_STATUS_ERROR_NOT_DOVOVE_PORT if the port is not
// local.
//
// Also succeeds if the feature cannot be checked. Then the adapter rejects the command of the caller if necessary.
inline RM_STATUS findBoardUnlessFeatureIsMissing(uint32_t feature, const HBA_NAME& port, int& board)
{
    constexpr uint32_t SUPPORTED = 1;
    uint32_t value = 0;
    if (_IntGetHBAFeature(port, feature, &value) == RM_STATUS_OK && value != SUPPORTED)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    board = RizGetBoardNumber(&port);
    return board < 0 ? RM_STATUS_ERROR_NOT_DOVOVE_PORT : RM_STATUS_OK;
}

// Returns RM_STATUS_OK if a port supports a feature (FEATURE_* in RmAttributes.h), and statusIfMissing if it does not.
// If the feature cannot be checked, returns the reason.
inline RM_STATUS requireFeature(uint32_t feature, const HBA_NAME& port,
                                RM_STATUS statusIfMissing = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
{
    bool isSupported = false;
    if (const RM_STATUS failed = checkIfFeatureIsSupported(port, feature, isSupported))
        return failed;
    return isSupported ? RM_STATUS_OK : statusIfMissing;
}

// Lists the boards that have the same serial number as the given board, including this board. Sends no command to an
// adapter.
inline RM_STATUS findBoardsOfAdapter(int board, std::vector<int>& boards)
{
    char ownSerial[64], otherSerial[64];
    if (const RM_STATUS failed = RizGetFCAttrStringByBoardNum(board, SerialNumber, ownSerial, sizeof ownSerial))
        return failed;
    for (int other = 0; other < int(RizGetDovoveBoardCount()); ++other)
        if (RizGetFCAttrStringByBoardNum(other, SerialNumber, otherSerial, sizeof otherSerial) == RM_STATUS_OK &&
            !strcmp(ownSerial, otherSerial))
            boards.push_back(other);
    return RM_STATUS_OK;
}

// Holds the semaphore of a port for the duration of one function, whose name appears in the trace.
class PortLock : public AdapterLock {
public:
    PortLock(int board, const char* function) : AdapterLock(traceAcquisition(board, function))
    {
        if (!*this)
            trace(TRACE_SEMAPHORE, "%s: error, unable to acquire HBA semaphore ", function);
    }

private:
    // Writes a trace, and returns the unchanged board number. The constructor calls this function in its initializer
    // list, so that the trace is written before the semaphore is acquired.
    static int traceAcquisition(int board, const char* function)
    {
        trace(TRACE_SEMAPHORE, "%s: calling acquireHbaSemaphoreByBoardNumber", function);
        return board;
    }
};
