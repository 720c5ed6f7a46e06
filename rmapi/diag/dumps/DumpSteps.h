// Steps of the dumps that users or the driver request.
#pragma once

#include <optional>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/diag/dumps/DumpFileSet.h"
#include "rmapi/diag/dumps/DumpObject.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/fcoechip/ChipSession.h"

constexpr int MAX_DUMPS_PER_CALL = 32;  // of the dumps that an adapter stores

// The port that is dumped, and the attributes that the dump contains.
struct DumpedPort {
    HBA_NAME name;
    int board;
    DumpAdapterKind kind = DUMP_OLDER_FC;
    HBA_ADAPTERATTRIBUTES adapter{};
    HBA_PORTATTRIBUTES portAttributes{};
    AddlHbaAttributes additionalAttributes{};

    // Reads the attributes. If withFirmware is true, also reads those of the firmware, for which the function acquires
    // the semaphore of the port. Returns RM_STATUS_ERROR_WWN_FORMAT if the HBA API has not opened the adapter.
    RM_STATUS readAttributes(const LocalAdapterHandle& opened, bool withFirmware);
    void writeAdapterSections(const DumpFileSet& files) const;  // versions of the software, and the adapter
};

// Returns DUMP_OLDER_FC for each adapter whose firmware does not store dumps itself.
DumpAdapterKind getDumpAdapterKind(int board);
void writeServiceReport(FILE* text);  // of the management service

// Repeats an attempt to acquire an adapter until it succeeds. Each attempt takes up to three seconds, so the function
// waits up to ten minutes. Returns false if no attempt has succeeded. When the process exits, the function gives up.
template <typename Attempt>
bool retryUntilSuccess(Attempt attempt)
{
    constexpr int ATTEMPTS = 200;
    for (int i = 0; i == 0 || (i < ATTEMPTS && UncutWork::canBegin()); ++i)
        if (attempt())
            return true;
    return false;
}

template <typename Lock, typename Port>  // Lock is AdapterLock or AllPortsLock
bool lockWithRetries(std::optional<Lock>& lock, const Port& port)
{
    return retryUntilSuccess([&] { return bool(lock.emplace(port)); });
}

// Changes the mode of the adapter to one of KDL_ENV_..., unless the adapter is already in this mode. Returns whether
// the adapter is in the mode afterwards. The trace contains traceFormat with the number of the reached mode.
bool enterDumpMode(DumpEnvironment& environment, uint32_t mode, const char* traceFormat);

// Logs the status if a step has failed. Returns the same status.
RM_STATUS logStepFailure(RM_STATUS status, const char* caller, const char* step);

// Saves the dump that the adapter stores. After RM_STATUS_OK, the file is on the disk, and the caller can delete the
// dump on the adapter.
RM_STATUS saveDumpObject(int board, DumpFileSet& files, DumpInitiator initiator, const char* caller);
// Switches the FCoE chip to maintenance mode and writes its logs. Returns false if the chip does not enter this mode.
bool writeChipLogs(int board, ChipMaintenance& maintenance, FILE* chipLog);
