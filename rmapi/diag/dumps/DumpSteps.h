// Contains the steps that the dumps for users (DumpsByUser.cpp) and the dumps for the driver (DumpsByEvent.cpp) have in
// common.
#pragma once

#include <optional>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/diag/dumps/DumpFileSet.h"
#include "rmapi/diag/dumps/DumpObject.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/fcoechip/ChipSession.h"

// An adapter may store several dumps. One call of a function in Dumps.h saves at most this many dumps.
constexpr int MAX_DUMPS_PER_CALL = 32;

// The port of which a dump is created, and the attributes that the dump contains
struct DumpedPort {
    HBA_NAME name;
    int board;
    DumpAdapterKind kind = DUMP_OLDER_FC;
    HBA_ADAPTERATTRIBUTES adapter{};
    HBA_PORTATTRIBUTES portAttributes{};
    AddlHbaAttributes additionalAttributes{};

    // Reads the attributes of the port. If withAdditional is true, also acquires the semaphore of the port, and reads
    // additionalAttributes. Returns RM_STATUS_ERROR_WWN_FORMAT if the handle is invalid.
    RM_STATUS readAttributes(const LocalAdapterHandle& handle, bool withAdditional);
    // Writes the sections about the software versions and the adapter.
    void writeRevisionsAndAttributes(const DumpFileSet& files) const;
};

// Returns the kind of a Fibre Channel adapter. The kind of all adapters whose firmware does not create dumps itself is
// DUMP_OLDER_FC.
DumpAdapterKind getDumpAdapterKind(int board);
// Writes the section "DIZA Report". It only says that there are 0 nodes, because the management service for converged
// adapters does not exist for Linux.
void writeDizaReportSection(FILE* text);

// Calls attempt() until it returns true. Gives up after ten minutes (200 attempts to acquire a semaphore), or when the
// process exits.
template <typename Attempt>
bool retryUntilSuccess(Attempt attempt)
{
    constexpr int ATTEMPTS = 200;
    // UncutWork::isNewUninterruptibleWorkAllowed() returns false when the process exits.
    for (int i = 0; i == 0 || (i < ATTEMPTS && UncutWork::isNewUninterruptibleWorkAllowed()); ++i)
        if (attempt())
            return true;
    return false;
}

// Acquires the semaphore of a port (AdapterLock), or the semaphores of all ports of an adapter (AllPortsLock). Returns
// false if they are still busy after ten minutes.
template <typename Lock, typename Port>
bool lockWithRetries(std::optional<Lock>& lock, const Port& port)
{
    return retryUntilSuccess([&] { return bool(lock.emplace(port)); });
}

// Switches the adapter to a mode (KDL_ENV_...), and returns whether the adapter is in this mode afterwards. traceFormat
// is a format for the mode that the adapter has reached.
bool switchAdapterMode(DumpEnvironment& environment, uint32_t mode, const char* traceFormat);

// Writes the status to the log if it is a failure. Returns the same status.
RM_STATUS logStepIfFailed(RM_STATUS status, const char* caller, const char* step);

// Saves the dump that the adapter stores, and waits until the file is on the disk. After RM_STATUS_OK, the caller can
// delete the dump on the adapter.
RM_STATUS saveDumpObject(int board, DumpFileSet& files, DumpInitiator initiator, const char* caller);
// Switches the FCoE chip to maintenance mode and writes its logs. Returns whether the chip has entered this mode, also
// if the logs cannot be read.
bool enterMaintenanceAndWriteChipLogs(int board, ChipMaintenance& maintenance, FILE* chipLog);
