// What the dumps of users and of the driver have in common.
#pragma once

#include <optional>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/diag/dumps/DumpFileSet.h"
#include "rmapi/diag/dumps/DumpObject.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/fcoechip/ChipSession.h"

constexpr int MAX_DUMPS_PER_CALL = 32;

// What the sections of information are made of.
struct DumpedPort {
    HBA_NAME name;
    int board;
    DumpAdapterKind kind = DUMP_OLDER_FC;
    HBA_ADAPTERATTRIBUTES adapter{};
    HBA_PORTATTRIBUTES portAttributes{};
    AddlHbaAttributes additionalAttributes{};

    // 5 without a handle. Reading the firmware's takes the port's semaphore.
    RM_STATUS readAttributes(const LocalAdapterHandle& opened, bool withFirmware);
    void writeAdapterSections(const DumpFileSet& files) const;  // the software and the adapter
};

DumpAdapterKind getDumpAdapterKind(int board);  // one of those with a dump object, or DUMP_OLDER_FC
void writeServiceReport(FILE* text);

// A dump is worth waiting for a busy adapter: 200 attempts of 3 s. False when none has succeeded. An end of the process
// or the library waits for the dump, but not for who else has the adapter.
template <typename Attempt>
bool retryUntilSuccess(Attempt attempt)
{
    constexpr int ATTEMPTS = 200;
    for (int i = 0; i == 0 || (i < ATTEMPTS && UncutWork::canBegin()); ++i)
        if (attempt())
            return true;
    return false;
}

template <typename Lock, typename Port>  // an AdapterLock or an AllPortsLock
bool lockWithRetries(std::optional<Lock>& lock, const Port& port)
{
    return retryUntilSuccess([&] { return bool(lock.emplace(port)); });
}

// Sets the mode unless the adapter is in it, and lets it settle. The line is traced with the mode that was reached.
// False when that is another one.
bool enterDumpMode(DumpEnvironment& environment, uint32_t mode, const char* line);

// Logs a failure of a step as "CALLER: STEP error: ", and passes it on.
RM_STATUS logStepFailure(RM_STATUS status, const char* caller, const char* step);

// Brings the waiting dump into the image, safely enough for the adapter's copy to be deleted.
RM_STATUS saveDumpObject(int board, DumpFileSet& files, DumpInitiator initiator, const char* caller);
// Enters the mode, and writes the chip's logs when that worked.
bool writeChipLogs(int board, ChipMaintenance& maintenance, FILE* chipLog);
