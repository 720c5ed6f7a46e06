// Creates the dumps that users request. The information about the adapter is written before everything else, because it
// can only be read while the adapter is in service.
#include <array>
#include <cstring>

#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpSteps.h"
#include "rmapi/diag/dumps/DumpWriters.h"
#include "rmapi/diag/dumps/Dumps.h"

namespace {

constexpr char LOGGED_FUNCTION_NAME[] = "Dump_UserInitiatedEpt";  // the log names this function if a step fails

// ---- Steps before any file is created

// Returns which kind of dump a PCI function of a converged adapter needs.
DumpAdapterKind readKindOfConvergedFunction(HBA_NAME function)
{
    uint32_t isFcoe = 0, unused = 0;
    // If the features of a port cannot be read, readPortKind() returns DUMP_OLDER_FC. So this function does the same.
    if (_IntGetHBAFeature(function, FEATURE_CNA_FCOE, &isFcoe) != RM_STATUS_OK)
        return DUMP_OLDER_FC;
    if (isFcoe == 1)
        return DUMP_CNA_FCOE;
    // This is a NIC or an iSCSI port. The result can be the wrong one of these two kinds, because the value of the
    // feature is ignored. This does no harm: the dumps of both kinds have the same sections.
    return _IntGetHBAFeature(function, FEATURE_CNA_NIC, &unused) == RM_STATUS_OK ? DUMP_CNA_NIC : DUMP_CNA_ISCSI;
}

DumpAdapterKind readPortKind(HBA_NAME port)
{
    if (hasFeature(port, FEATURE_DIREZOV_CNA))
        return DUMP_DIREZOV_CNA;
    if (hasFeature(port, FEATURE_CNA))
        return readKindOfConvergedFunction(port);
    if (hasFeature(port, FEATURE_DIREZOV_FC))
        return DUMP_DIREZOV_FC;
    return hasFeature(port, FEATURE_ZEVUDE) ? DUMP_ZEVUDE : DUMP_OLDER_FC;
}

// Returns whether the version of the driver library is later than 1.0.0.
bool isDriverLibraryNewEnoughForDumps()
{
    constexpr char SEPARATORS[] = "vV.,";
    char text[256] = "";
    KDL_GetLibVer(text);
    std::array<int, 3> version{};
    char* remainingText = text;  // strtok_r() begins here, because its first argument is null
    for (int& number : version)
        if (const char* numberText = strtok_r(nullptr, SEPARATORS, &remainingText))
            number = atoi(numberText);
    return version > std::array{1, 0, 0};
}

// Checks that a dump of the port is possible, and reads the attributes of the port.
RM_STATUS checkDumpSupportAndReadAttributes(DumpedPort& port)
{
    // The dump of a converged Direzov adapter is created by way of its FCoE port. All other PCI functions of the
    // adapter have board numbers of MAX_BOARDS or higher.
    if (port.kind == DUMP_DIREZOV_CNA && port.board >= MAX_BOARDS) {
        const HBA_NAME function = port.name;
        if (RizGetFcoeWwpn(function, &port.name) != RM_STATUS_OK)
            return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
        port.board = RizGetBoardNumber(&port.name);
    }
    if (!hasFcDriver(port.kind))
        return RM_STATUS_OK;
    const bool needsAdditionalAttributes = port.kind == DUMP_OLDER_FC;
    if (const RM_STATUS failed =
            port.readAttributes(LocalAdapterHandle(RizHbaNameToHbaApiBrdNum(&port.name)), needsAdditionalAttributes))
        return failed;
    if (port.board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    // This call only checks that the driver responds: it fails if the version of the driver cannot be read. The type of
    // the driver is not needed.
    constexpr HBA_HANDLE UNUSED_HANDLE = 0;
    uint32_t unusedType = 0;
    if (const RM_STATUS failed = GetDriverType(port.name, UNUSED_HANDLE, &unusedType))
        return failed;
    return isDriverLibraryNewEnoughForDumps() ? RM_STATUS_OK : RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- Steps that need the semaphores of the ports

// Saves the dump that the adapter stores, and then deletes the dump on the adapter. If the adapter stores no dump and
// `force` is true, the function first makes the firmware create one.
RM_STATUS saveFirmwareDump(const DumpedPort& port, DumpFileSet& files, bool force)
{
    // There is no file for the image if the caller has provided a stream for the text. Then the dump of the adapter
    // cannot be saved.
    if (!files.image)
        return logStepIfFailed(RM_STATUS_ERROR_INVALID_ARG, LOGGED_FUNCTION_NAME, "Dump_GetFFSDump");
    std::optional<AllPortsLock> lock;
    if (!lockWithRetries(lock, port.name))
        return RM_STATUS_ERROR_HBA_BUSY;
    uint32_t isDumpStored = 0;
    if (Dump_IsFFSDumpAvailable(port.board, &isDumpStored) == RM_STATUS_OK && !isDumpStored && force) {
        if (const RM_STATUS failed =
                logStepIfFailed(Dump_ForceFFSDump(port.board), LOGGED_FUNCTION_NAME, "Dump_ForceFFSDump"))
            return failed;
    }
    // Check again, because the firmware may have created a dump since the first check. If the check fails, isDumpStored
    // is 0.
    const RM_STATUS checkStatus = Dump_IsFFSDumpAvailable(port.board, &isDumpStored);
    if (!isDumpStored) {
        LogMessage2(LogFp, "%s: Dump_IsFFSDumpAvailable error: status=0x%x, bDumpAvailable=%d", LOGGED_FUNCTION_NAME,
                    checkStatus, isDumpStored);
        // Without `force`, an adapter that stores no dump is not a failure: there is nothing to save.
        const bool hasFirmwareIgnoredRequest = checkStatus == RM_STATUS_OK && force;
        return hasFirmwareIgnoredRequest ? RM_STATUS_ERROR_DUMP_FAILED : checkStatus;
    }
    if (const RM_STATUS failed = saveDumpObject(port.board, files, INITIATED_BY_USER, LOGGED_FUNCTION_NAME))
        return failed;
    return logStepIfFailed(Dump_DeleteFFSDump(port.board), LOGGED_FUNCTION_NAME, "Dump_DeleteFFSDump");
}

// Saves the memory of an older adapter, which is out of service during this time. After the wait for the port, creates
// `uncutWork`, so that an exit of the process waits until the caller has finished the dump.
RM_STATUS saveAdapterMemory(int board, const DumpFileSet& files, std::optional<UncutWork>& uncutWork)
{
    std::optional<AdapterLock> lock;
    if (!lockWithRetries(lock, board))
        return RM_STATUS_ERROR_HBA_BUSY;
    if (!uncutWork.emplace())  // the process or the library is ending
        return RM_STATUS_ERROR_HBA_BUSY;
    // The driver's data are saved while the adapter is offline, and the adapter's memory in the mode
    // KDL_ENV_WARM_START. If the adapter does not reach a mode, the dump continues.
    DumpEnvironment environment(board);
    switchAdapterMode(environment, KDL_ENV_OFFLINE, "\nDump_UserInitiatedEpt: call KDL_SetDumpEnv(OFFDI): status=%x");
    Dump_SliInterfaceDump(board, files.text, files.records);
    switchAdapterMode(environment, KDL_ENV_WARM_START,
                      "\nDump_UserInitiatedEpt: call KDL_SetDumpEnv(INITFFDI): status=%x");
    Dump_HbaDump(board, files.text, files.records);
    trace(TRACE_DUMP, "Wrapping up.. setting board back online..");
    const RM_STATUS restoreStatus = environment.end();  // brings the adapter back into service
    trace(TRACE_DUMP, "\nDump_UserInitiatedEpt: call KDL_SetDumpEnv(ONDI): status=%x", environment.onlineResult());
    return restoreStatus;
}

// Acquires the semaphores of all ports of an adapter. If a port is busy, waits for it, unless the process is ending.
bool lockAllPorts(std::optional<AllPortsLock>& lock, const HBA_NAME& port, const UncutWork& uncutWork)
{
    if (lock.emplace(port))
        return true;
    const bool isProcessEnding = !UncutWork::isNewUninterruptibleWorkAllowed();
    if (isProcessEnding)
        return false;
    // A signal may end the process during this wait.
    return uncutWork.waitWithSignalsUnblocked([&] { return lockWithRetries(lock, port); });
}

// Saves the logs of the FCoE chip. All ports of the adapter use this chip, so the function needs the semaphores of all
// ports.
RM_STATUS saveChipLogs(const DumpedPort& port, FILE* chipLog, const UncutWork& uncutWork)
{
    std::optional<AllPortsLock> lock;
    if (!lockAllPorts(lock, port.name, uncutWork))
        return RM_STATUS_ERROR_HBA_BUSY;
    ChipMaintenance maintenance(port.board);
    if (!enterMaintenanceAndWriteChipLogs(port.board, maintenance, chipLog))
        return RM_STATUS_OK;  // the dump only lacks the logs of the chip
    if (logStepIfFailed(maintenance.end(), "Dump", "CRM_ZozoviCmd_SetMode(DISABLE)") == RM_STATUS_OK)
        return RM_STATUS_OK;
    // The chip has not left maintenance mode, in which it carries no data. Only a reset can bring the chip back into
    // service.
    const RM_STATUS resetStatus = ChipMaintenance(port.board, ChipMaintenance::BY_RESET).end();
    return logStepIfFailed(resetStatus, "Dump", "CRM_ZozoviCmd_Reset") ? RM_STATUS_ERROR_LIBKDL : RM_STATUS_OK;
}

// ---- Writing the files

// Returns whether adapters of this family store an event log in flash. These are three models of Pellix adapters.
bool hasEventLog(uint32_t family)
{
    constexpr uint32_t KZ8000 = 0xF100, KZ8050 = 0xFC40, KZ8080 = 0xF180;
    return family == KZ8000 || family == KZ8050 || family == KZ8080;
}

// Writes all sections of the dump that the kind of adapter has. Before an adapter is taken out of service, creates
// `uncutWork` (see saveAdapterMemory).
RM_STATUS writeDump(const DumpedPort& port, DumpFileSet& files, uint32_t family, bool force,
                    std::optional<UncutWork>& uncutWork)
{
    port.writeRevisionsAndAttributes(files);
    if (hasFcDriver(port.kind))
        Dump_DriverParams(port.name, files.text, files.records);
    if (port.kind == DUMP_OLDER_FC)
        Dump_ConfigRegions(port.board, files.text, files.records);
    if (isConvergedFunction(port.kind) || port.kind == DUMP_DIREZOV_CNA)
        writeDizaReportSection(files.text);
    if (isConvergedFunction(port.kind))
        return RM_STATUS_OK;  // a dump of a single function only has a text
    if (hasEventLog(family))
        Dump_PellixNVLog(port.board, files.text, files.records);
    if (port.kind != DUMP_OLDER_FC)
        return saveFirmwareDump(port, files, force);
    // Only older adapters are left. Their firmware cannot create a dump, so the library reads their memory.
    if (const RM_STATUS failed = saveAdapterMemory(port.board, files, uncutWork))
        return failed;
    // saveAdapterMemory() has created `uncutWork`.
    return isTamrelBoard(family) ? saveChipLogs(port, files.chipLog, *uncutWork) : RM_STATUS_OK;
}

enum class OldDumps : bool { RemoveSurplus, Keep };

// Creates one dump. If `text` is not null, only writes the text of the dump, to this stream.
RM_STATUS createDumpForUser(HBA_NAME name, FILE* text, bool force, OldDumps oldDumps)
{
    gDumpType = DUMP_BY_USER;
    DumpedPort port{name, RizGetBoardNumber(&name), readPortKind(name)};
    if (const RM_STATUS failed = checkDumpSupportAndReadAttributes(port))
        return failed;
    constexpr uint32_t NO_FAMILY = 0;
    const bool isFunction = isConvergedFunction(port.kind);
    const bool usesPortId = isFunction || port.kind == DUMP_OLDER_FC;  // other dumps are about all ports of an adapter
    const uint32_t family = isFunction ? NO_FAMILY : AdapterFamily(port.board);  // determines the files of the dump
    const DumpId id = usesPortId ? DumpId{formatPortDumpId(port.name)} : readAdapterDumpId(port.name);
    if (!usesPortId)
        trace(TRACE_DUMP, "\nDump_UserInitiatedEpt: Adapter VPD Serial Number = %s\n", id.text.c_str());
    // Remove the oldest dumps, so that the new dump does not exceed the allowed number.
    if (oldDumps == OldDumps::RemoveSurplus)
        if (const RM_STATUS failed = purgeDumpsIfSerialKnown(id, Dump_PurgeDumpFiles, family))
            return failed;

    // After writeDump() has created this object, an exit of the process waits until the object is destroyed. The object
    // is declared before `files`, so that an exit also waits until the files are closed.
    std::optional<UncutWork> uncutWork;
    DumpFileSet files(family, text);
    const bool hasOnlyText = isFunction;  // functions of converged adapters have no memory or firmware dump to save
    if (const RM_STATUS failed = files.create(id.text, hasOnlyText))
        return failed;
    if (const RM_STATUS failed = writeDump(port, files, family, force, uncutWork))
        return failed;
    trace(TRACE_DUMP, "Dump Complete.");
    return files.closeAndRemoveIncompleteFiles();
}

}  // namespace

// Creates one dump for a user. "Ept" stands for "entry point".
RM_STATUS Dump_UserInitiatedEptV2(HBA_NAME, HBA_NAME port, FILE* text, uint32_t force)
{
    return createDumpForUser(port, text, force, OldDumps::RemoveSurplus);
}

// Creates a dump for a user. First saves the dumps that the adapter already stores. "Ept" stands for "entry point".
RM_STATUS Dump_UserInitiatedEpt(HBA_NAME host, HBA_NAME port, FILE* text)
{
    const int board = RizGetBoardNumber(&port);
    // An older adapter stores no dumps, and its firmware cannot create any. So its dump is a copy of its memory.
    constexpr bool NOT_FORCED = false;
    if (getDumpAdapterKind(board) == DUMP_OLDER_FC)
        return Dump_UserInitiatedEptV2(host, port, text, NOT_FORCED);
    // Save the stored dumps one by one. If none is left, the last call makes the firmware create a new dump.
    RM_STATUS status = RM_STATUS_OK;
    uint32_t isDumpStored = 1;
    for (int round = 0; round < MAX_DUMPS_PER_CALL && isDumpStored && status == RM_STATUS_OK; ++round) {
        Dump_IsFFSDumpAvailable(board, &isDumpStored);
        const bool forcesNewDump = !isDumpStored;
        // Only the first round removes old dumps. Later rounds could otherwise remove a dump that an earlier round has
        // saved, and that the adapter no longer stores.
        status = createDumpForUser(port, text, forcesNewDump, round == 0 ? OldDumps::RemoveSurplus : OldDumps::Keep);
    }
    return status;
}

RM_STATUS CRM_GenerateDump(HBA_NAME host, HBA_NAME port)
{
    if (IsTargetModeUsingWWN(&port))
        return RM_STATUS_ERROR_TARGET_MODE;
    if (lacksFeature(port, FEATURE_DIAGDUMP))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return Dump_UserInitiatedEpt(host, port, nullptr);
}
