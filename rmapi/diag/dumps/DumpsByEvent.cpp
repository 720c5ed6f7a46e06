// Creates the dumps that the driver requests by its events. The state of the adapter is saved first, because later
// commands could change it.
#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/outofservice/Restarts.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpSteps.h"
#include "rmapi/diag/dumps/DumpWriters.h"
#include "rmapi/diag/dumps/Dumps.h"

namespace {

constexpr char LOGGED_FUNCTION_NAME[] = "Dump_DriverDumpEpt";  // the log names this function if a step fails

RM_STATUS readPortName(DumpedPort& port, const char* caller)
{
    const auto status = RM_STATUS(RizGetWwpn(port.board, &port.name));
    if (status != RM_STATUS_OK)
        LogMessage2(LogFp, "ERROR: %s: RizGetWwpn() failed", caller);
    return status;
}

// Writes the sections about the adapter and its driver. If the adapter is not in service, omits the parts for which the
// library must send commands to it.
RM_STATUS writeAdapterAndDriverDumpSections(DumpedPort& port, const DumpFileSet& files, bool isInService)
{
    // The port may be busy, because another process is creating a dump of the same adapter.
    RM_STATUS failed = RM_STATUS_OK;
    retryUntilSuccess([&] {
        failed = port.readAttributes(LocalAdapterHandle(port.name), isInService);
        return failed != RM_STATUS_ERROR_HBA_BUSY;
    });
    if (failed)
        return failed;
    port.writeRevisionsAndAttributes(files);
    Dump_DriverParams(port.name, files.text, files.records);
    if (port.kind == DUMP_OLDER_FC && isInService)
        Dump_ConfigRegions(port.board, files.text, files.records);
    if (port.kind == DUMP_DIREZOV_CNA)
        writeDizaReportSection(files.text);
    return RM_STATUS_OK;
}

RM_STATUS finishDump(DumpFileSet& files)
{
    trace(TRACE_DUMP, "Dump Complete.");
    rm_printf("*** Dump: Normal Exit");
    return files.closeAndRemoveIncompleteFiles();
}

// ---- Newer adapters, whose firmware creates the dump

// Saves the dump that the adapter stores, and then deletes the dump on the adapter. The log and the trace call this
// dump "FFS dump".
RM_STATUS saveFirmwareDump(DumpedPort& port)
{
    const uint32_t family = AdapterFamily(port.board);
    const DumpId id = readAdapterDumpId(port.name);
    trace(TRACE_DUMP, "\nDump_DriverDumpEpt: Adapter VPD Serial Number = %s\n", id.text.c_str());
    purgeDumpsIfSerialKnown(id, Dump_PurgeDumpFiles, family);  // removes the oldest dumps

    std::optional<AllPortsLock> lock;
    if (!lockWithRetries(lock, port.name))
        return RM_STATUS_ERROR_HBA_BUSY;
    uint32_t isDumpStored = 0;
    if (const RM_STATUS failed = Dump_IsFFSDumpAvailable(port.board, &isDumpStored))
        return logStepIfFailed(failed, LOGGED_FUNCTION_NAME, "Dump_IsFFSDumpAvailable");
    if (!isDumpStored) {
        LogMessage2(LogFp, "Dump_DriverDumpEpt: No FFS dump image available");
        return RM_STATUS_OK;
    }
    trace(TRACE_DUMP, "Dump_DriverDumpEpt: A FFS dump image is available");

    DumpFileSet files(family);
    if (const RM_STATUS failed = files.create(id.text))
        return logStepIfFailed(failed, LOGGED_FUNCTION_NAME, "Dump_CreateDumpFiles");
    if (const RM_STATUS failed = saveDumpObject(port.board, files, INITIATED_BY_FIRMWARE, LOGGED_FUNCTION_NAME)) {
        constexpr bool WITHOUT_END_MARKS = false;
        files.closeAndRemoveIncompleteFiles(WITHOUT_END_MARKS);  // the destructor of `files` would write end marks
        return failed;
    }
    const RM_STATUS deleteStatus =
        logStepIfFailed(Dump_DeleteFFSDump(port.board), LOGGED_FUNCTION_NAME, "Dump_DeleteFFSDump");
    lock.reset();  // writeAdapterAndDriverDumpSections() acquires the semaphore of the port itself

    constexpr bool IN_SERVICE = true;
    if (const RM_STATUS failed = writeAdapterAndDriverDumpSections(port, files, IN_SERVICE))
        return failed;
    if (const RM_STATUS failed = finishDump(files))
        return failed;
    // If the adapter still stores the saved dump, this must not count as a success. Otherwise, the caller,
    // Dump_DriverDumpEpt(), would save the same dump again.
    return deleteStatus ? RM_STATUS_ERROR_PARTIAL_DATA : RM_STATUS_OK;
}

// ---- Older adapters

// Saves the memory of the adapter, and then brings the adapter back into service.
//
// A Pellix adapter is already offline when its driver requests the dump. If possible, the function leaves it in the
// mode KDL_ENV_WARM_START, from which the driver restarts it.
void saveAdapterMemory(int board, const DumpFileSet& files, bool isPellix)
{
    DumpEnvironment environment(board);
    if (!isPellix)
        switchAdapterMode(environment, KDL_ENV_OFFLINE, "Calling (1) KDL_SetDumpEnv(DDI_OFFDI)...status=%08x");
    Dump_SliInterfaceDump(board, files.text, files.records);
    // Dump_HbaDump() reads the memory of the adapter in this mode.
    const bool isReadyForRestart =
        switchAdapterMode(environment, KDL_ENV_WARM_START, "Calling (2)...KDL_SetDumpEnv(DDI_INITFFDI)...status=%08x");
    Dump_HbaDump(board, files.text, files.records);
    // If the next call is not made, the destructor of `environment` brings the adapter back into service.
    if (isPellix && isReadyForRestart)
        environment.leavePortAsItIs();
    else
        trace(TRACE_DUMP, "Calling (3) KDL_SetDumpEnv(DDI_ONDI)...");
}

// Switches an adapter to the mode KDL_ENV_WARM_START, from which its driver restarts it.
void letDriverRestartAdapter(int board)
{
    DumpEnvironment environment(board);
    // If the adapter does not go offline, it may still reach the second mode. So only the second result matters.
    switchAdapterMode(environment, KDL_ENV_OFFLINE, "Calling (7) KDL_SetDumpEnv(DDI_OFFDI)...status=%08x");
    const bool isReadyForRestart =
        switchAdapterMode(environment, KDL_ENV_WARM_START, "Calling (8) KDL_SetDumpEnv(DDI_INITFFDI)...status=%08x");
    // If the next call is not made, the destructor of `environment` brings the adapter back into service.
    if (isReadyForRestart)
        environment.leavePortAsItIs();
}

RM_STATUS traceAndReturnBusy()
{
    trace(TRACE_DUMP | TRACE_SEMAPHORE, "Dump: acquireHbaSemaphoreByBoardNumber: fail");
    return RM_STATUS_ERROR_HBA_BUSY;
}

// Saves the logs of the FCoE chip. The function needs the semaphores of all ports, because they all use this chip.
// Returns RM_STATUS_OK even if the logs cannot be read.
RM_STATUS saveChipLogs(const DumpedPort& port, FILE* chipLog)
{
    std::optional<AllPortsLock> lock;
    if (!lockWithRetries(lock, port.name))
        return traceAndReturnBusy();
    resetPort(port.board);  // the adapter had a fault, so it starts anew before its chip is used
    ChipMaintenance maintenance(port.board, ChipMaintenance::BY_RESET);
    enterMaintenanceAndWriteChipLogs(port.board, maintenance, chipLog);
    // BY_RESET means that end() restarts the chip to return it to normal mode. This is also necessary if the command
    // for maintenance mode has failed, because it may have changed the mode nevertheless.
    logStepIfFailed(maintenance.end(), "Dump", "CRM_ZozoviCmd_Reset");
    return RM_STATUS_OK;
}

// Returns the family, which determines the files of a dump. Only Tamrel adapters need an additional file, for the logs
// of the FCoE chip. So the result is 0 for all other families.
uint32_t getFamilyForDumpFiles(int board)
{
    constexpr uint32_t OTHER_FAMILY = 0;
    return IsTamrel(board) ? AdapterFamily(board) : OTHER_FAMILY;
}

// Creates the whole dump of an older adapter. After the dump, the driver restarts the adapter.
RM_STATUS createDumpOfOlderAdapter(DumpedPort& port)
{
    const int board = port.board;
    const bool isPellix = IsPellixEnterprise(board);
    const uint32_t family = getFamilyForDumpFiles(board);
    const std::string id = formatPortDumpId(port.name);
    Dump_PurgeDumpFiles(id.c_str(), family);
    // An exit of the process waits from uncutWork.emplace() until this object is destroyed. The object is declared
    // before `files`, so that an exit also waits until the files are closed.
    std::optional<UncutWork> uncutWork;
    DumpFileSet files(family);
    if (const RM_STATUS failed = files.create(id))
        return failed;

    std::optional<AdapterLock> lock;
    if (!lockWithRetries(lock, board))
        return traceAndReturnBusy();
    if (!uncutWork.emplace())  // the process or the library is ending
        return RM_STATUS_ERROR_HBA_BUSY;
    saveAdapterMemory(board, files, isPellix);
    lock.reset();  // the next two functions acquire the semaphores that they need
    if (isTamrelBoard(family)) {
        if (const RM_STATUS failed = saveChipLogs(port, files.chipLog))
            return failed;
    }
    // saveAdapterMemory() has prepared a Pellix adapter for the restart by its driver. All other adapters are in
    // service until their settings have been read.
    const bool isInService = !isPellix;
    if (const RM_STATUS failed = writeAdapterAndDriverDumpSections(port, files, isInService))
        return failed;
    if (isInService) {
        if (!lockWithRetries(lock, board))
            return traceAndReturnBusy();
        letDriverRestartAdapter(board);
    }
    return finishDump(files);
}

}  // namespace

// Creates one dump that the driver has requested. `data` and `size` belong to the event of the driver, and only appear
// in the trace. "Ept" stands for "entry point".
RM_STATUS Dump_DriverDumpEptV2(int board, void* data, uint32_t size)
{
    rm_printf("\n*** EPT: Dump_DriverDumpEpt");
    gDumpType = DUMP_BY_DRIVER;
    trace(TRACE_DUMP, "EPT: Dump_DriverDumpEpt: boardNum=%x, out=%zx, outSize=%x", board, uintptr_t(data), size);
    DumpedPort port{.board = board, .kind = getDumpAdapterKind(board)};
    if (const RM_STATUS failed = readPortName(port, LOGGED_FUNCTION_NAME))
        return failed;
    return port.kind == DUMP_OLDER_FC ? createDumpOfOlderAdapter(port) : saveFirmwareDump(port);
}

// Creates the dumps that the driver has requested. "Ept" stands for "entry point".
RM_STATUS Dump_DriverDumpEpt(int board, void* data, uint32_t size)
{
    if (getDumpAdapterKind(board) == DUMP_OLDER_FC)
        return Dump_DriverDumpEptV2(board, data, size);
    // A newer adapter can store several dumps. Each call of Dump_DriverDumpEptV2() saves one of them.
    for (int round = 0; round < MAX_DUMPS_PER_CALL; ++round) {
        uint32_t isDumpStored = 0;
        RM_STATUS status = Dump_IsFFSDumpAvailable(board, &isDumpStored);
        if (status == RM_STATUS_OK && !isDumpStored)
            return RM_STATUS_OK;
        if (isDumpStored)  // 0 after a failed read
            status = Dump_DriverDumpEptV2(board, data, size);
        if (status != RM_STATUS_OK)
            return round > 0 ? RM_STATUS_ERROR_PARTIAL_DATA : status;  // earlier rounds have already saved dumps
    }
    return RM_STATUS_OK;
}

// ---- Temperature events

static std::string formatTemperatureWarning(uint32_t kind, uint32_t celsius)
{
    static constexpr const char* KINDS[] = {"Critical", "Threshold", "Normal"};
    const bool isKnown = kind >= KDL_TEMPERATURE_CRITICAL && kind <= KDL_TEMPERATURE_NORMAL;
    return "WARNING: HBA Temperature Event:\n" +
           (isKnown ? formatText(" Event Type  = %d (%s)\n", kind, KINDS[kind - KDL_TEMPERATURE_CRITICAL])
                    : formatText(" Unknown Event Type  = %d\n", kind)) +
           formatText(" Temperature = %d\n\n", celsius);
}

// Creates a text file about a temperature event. The library calls this function when the driver reports such an event.
// "Ept" stands for "entry point".
RM_STATUS Dump_TemperatureDumpEpt(int board, uint32_t kind, uint32_t celsius)
{
    constexpr uint32_t ANY_FAMILY = 0;  // all families have the same text file
    constexpr bool TEXT_ONLY = true, WITH_ADDITIONAL_ATTRIBUTES = true;
    gDumpType = DUMP_FOR_TEMPERATURE;
    trace(TRACE_DUMP, "EPT: Dump_TemperatureDumpEpt: boardNum=%x, tempType=%x, temp=%x", board, kind, celsius);
    DumpedPort port{.board = board};
    if (const RM_STATUS failed = readPortName(port, __func__))
        return failed;
    const std::string id = formatPortDumpId(port.name);
    if (const RM_STATUS failed = Dump_PurgeDumpFiles(id.c_str(), ANY_FAMILY))
        return failed;
    DumpFileSet files(ANY_FAMILY);
    if (const RM_STATUS failed = files.create(id, TEXT_ONLY))
        return failed;
    if (const RM_STATUS failed = port.readAttributes(LocalAdapterHandle(port.name), WITH_ADDITIONAL_ATTRIBUTES)) {
        Dump_WriteStringToTxtFileNoLegend(files.text, "Fatal Temperature Event; cannot obtain adapter information.\n");
        return failed;  // the destructor of `files` closes the text file
    }
    Dump_WriteStringToTxtFileNoLegend(files.text, formatTemperatureWarning(kind, celsius).c_str());
    port.writeRevisionsAndAttributes(files);
    trace(TRACE_DUMP, "Dump Complete.");
    return files.closeAndRemoveIncompleteFiles();
}
