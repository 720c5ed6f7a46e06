#include "rmapi/diag/dumps/DumpsConverged.h"

#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstring>

#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/mal/FirmwareLog.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpWriters.h"
#include "rmapi/diag/dumps/Dumps.h"

namespace {

using Tags = std::vector<uint32_t>;

// Lists the objects of one type that the management service manages. The service identifies each object by a number,
// its tag. enumerate(count, tags) is the function of the service that stores the tags.
template <typename Enumerate>
RM_STATUS listObjectTags(Tags& tags, Enumerate enumerate)
{
    uint32_t count = MAL_MAX_INSTANCES;
    tags.resize(count);
    const RM_STATUS status = enumerate(&count, tags.data());
    tags.resize(status == RM_STATUS_OK ? count : 0);
    return status;
}

RM_STATUS listNics(int32_t controller, Tags& nics)
{
    return listObjectTags(nics, [=](uint32_t* count, uint32_t* tags) {
        return MAL_EnumerateHbas(controller, MAL_NIC_FUNCTIONS, count, tags);
    });
}

// Calls operation(tag) for the controller of the port. Returns RM_STATUS_ERROR_NOT_SUPPORTED if the port does not have
// the feature.
template <typename Operation>
RM_STATUS runOnController(HBA_NAME port, uint32_t feature, Operation operation)
{
    if (lacksFeature(port, feature))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    uint32_t controller = 0, unused = 0;
    const RM_STATUS failed = RizGetCNAPortDiscoConfigTags(port, &controller, &unused);
    return failed ? failed : operation(int32_t(controller));
}

// The paths of the files of a dump, which only differ in the extension
struct DumpPaths {
    char path[256] = "";  // without the extension

    // Finds unused paths for a controller with this serial number.
    RM_STATUS findUnused(const std::string& serial) { return Dump_GenerateCnaFilenameBase(serial.c_str(), path); }
    std::string get(DumpFileKind kind) const { return std::string(path) + DUMP_EXTENSIONS[kind]; }
};

}  // namespace

// ---- FAT dumps (failure-analysis data) and EFD dumps (the log of the processor)

// Saves the failure-analysis data (FAT) of a controller, and then deletes them on the controller.
static RM_STATUS saveAndClearFailureAnalysisData(int32_t controller, const DumpPaths& paths)
{
    const RM_STATUS failed = MAL_GetFatData(controller, paths.get(DUMP_FAT).c_str());
    return failed ? failed : MAL_ClearFatData(controller);
}

// Reads whether the controller supports EFD dumps, which contain the log of its processor. Adapters of the Direzov
// family do not support them.
static bool supportsEfdDumps(int32_t controller)
{
    Tags nics;
    if (const RM_STATUS failed = listNics(controller, nics); nics.empty()) {
        trace(TRACE_DUMP, "Dump_Drussels: MAL_EnumerateHbas(MAL_GID_NicPhysicalHBA) failed: error=%d", failed);
        return false;
    }
    trace(TRACE_DUMP,
          "Dump_Drussels: MAL_EnumerateHbas(MAL_GID_NicPhysicalHBA) succeeded: Bandcore Tag=%d, NIC Physical Count=%zu",
          controller, nics.size());
    MAL_NicPhysicalProperties nic{};
    if (const RM_STATUS failed = MAL_GetNicPhysicalPropertiesForDiscovery(int32_t(nics[0]), &nic)) {
        trace(TRACE_DUMP,
              "Dump_Drussels: MAL_GetNicPhysicalProperties failed: error=%d, Bandcore Tag=%d, NIC Phys Tag=%d", failed,
              controller, nics[0]);
        return false;
    }
    if (!isDirezovNICBoard(nic.pci.DeviceID))
        return true;
    trace(TRACE_DUMP,
          "Dump_Drussels: EFD dump not supported on device: Bandcore Tag=%d, NIC Phys Tag=%d, Vendor ID=%04X, Device "
          "ID=%04X",
          controller, nics[0], nic.pci.VendorID, nic.pci.DeviceID);
    return false;
}

// Saves the failure-analysis data (FAT dump) and the log of the processor (EFD dump) of each controller that stores
// failure-analysis data. "Drussel" and "Bandcore" (BC) stand for any converged adapter.
void Dump_Drussels()
{
    Tags controllers;
    const RM_STATUS status = listObjectTags(controllers, MAL_EnumerateBandcores);
    trace(TRACE_DUMP, "Dump_Drussels: MAL_EnumerateBandcores(): status=%d, BC Count=%zu", status, controllers.size());
    for (const int32_t controller : controllers) {
        // Skip controllers without failure-analysis data, and those of the Direzov family, which support neither dump.
        MAL_ControllerProperties properties{};
        if (MAL_GetBCProperties(controller, &properties) != RM_STATUS_OK || properties.FATDataValid != MAL_ENABLED ||
            !supportsEfdDumps(controller))
            continue;
        DumpPaths paths;
        if (paths.findUnused(properties.SerialNumber) != RM_STATUS_OK)
            return;
        saveAndClearFailureAnalysisData(controller, paths);
        // The EFD dump gets a file name of its own, with another time than that of the FAT dump.
        if (paths.findUnused(properties.SerialNumber) != RM_STATUS_OK)
            return;
        GenerateEfdDump(controller, SNAPSHOT_FLASH, paths.get(DUMP_EFD).c_str());
    }
}

// Saves the failure-analysis data (FAT) of a controller.
RM_STATUS Dump_GenerateFATDump(HBA_NAME port)
{
    if (hasFeature(port, FEATURE_DIREZOV_CNA))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    return runOnController(port, FEATURE_CNA, [&](int32_t controller) {
        DumpPaths paths;
        const RM_STATUS failed = paths.findUnused(readControllerDumpId(port).text);
        return failed ? failed : saveAndClearFailureAnalysisData(controller, paths);
    });
}

// Creates a file with the text that Dump_UserInitiatedEpt() writes.
static RM_STATUS createDumpTextFile(HBA_NAME port, const std::string& path)
{
    constexpr HBA_NAME UNUSED_HOST{};
    FILE* text = nullptr;
    if (const RM_STATUS failed = Dump_CreateDumpFile(path.c_str(), &text))
        return failed;
    const RM_STATUS status = Dump_UserInitiatedEpt(UNUSED_HOST, port, text);
    return fclose(text) != 0 && status == RM_STATUS_OK ? RM_STATUS_ERROR_DUMP_NOT_CLOSED : status;
}

// Saves the log of a controller's processor (EFD stands for "extended firmware dump"), and a text about the adapter.
RM_STATUS Dump_GenerateEfdDump(HBA_NAME port, int32_t snapshotMode, int32_t unused)
{
    constexpr uint32_t ALL_KINDS = 0;
    return runOnController(port, FEATURE_CNA_EXTFATDUMP, [&](int32_t controller) {
        const DumpId id = readControllerDumpId(port);
        DumpPaths paths;
        RM_STATUS status = purgeDumpsIfSerialKnown(id, Dump_PurgeCnaDumpFiles, ALL_KINDS);
        if (status == RM_STATUS_OK)
            status = paths.findUnused(id.text);
        if (status == RM_STATUS_OK)
            status = GenerateEfdDump(controller, snapshotMode, paths.get(DUMP_EFD).c_str(), unused);
        return status ? status : createDumpTextFile(port, paths.get(DUMP_TEXT));
    });
}

// Saves the log of a controller's processor (EFD stands for "extended firmware dump").
RM_STATUS CRM_GenerateEfdDump(HBA_NAME port, int32_t snapshotMode, int32_t unused)
{
    return Dump_GenerateEfdDump(port, snapshotMode, unused);
}

// ---- Core dumps

constexpr uint32_t CORE_DUMPS_ONLY = 1;  // for Dump_PurgeCnaDumpFiles()

// Makes the agent end its function Dump_BCAutoDump().
static void signalAgentToStopAutoDumps()
{
    const int agent = GetAdmServerPid();
    if (agent <= 0)
        rm_fprintf(LogFp, "\nGenerateCoreDump: Error returned from GetAdmServerPid\n");
    else if (kill(agent, SIGUSR2) != 0)
        rm_fprintf(LogFp, "\nGenerateCoreDump: Error sending SIGUSR2 to admserver pid(%d): errno = %d\n", agent, errno);
    else
        rm_fprintf(LogFp, "\nGenerateCoreDump: Signaled auto-dump thread to stop. admserver pid(%d).\n", agent);
}

// The management service writes the core dump to a temporary file, which is renamed when it is complete.
// logRenameFailure() writes to the log for some callers, and to the trace for others.
static RM_STATUS saveCoreDump(int32_t controller, const char* options, const DumpPaths& paths,
                              void (*logRenameFailure)())
{
    const std::string finalPath = paths.get(DUMP_CORE), temporaryPath = finalPath + UNFINISHED_EXTENSION;
    LogMessage2(LogFp, "Core dump started: Temporary dump file name is %s", temporaryPath.c_str());
    const RM_STATUS status = GenerateCoreDump(controller, options, temporaryPath.c_str());
    // After RM_STATUS_ERROR_REBOOT_REQUIRED, the dump is complete if the management service has created the file.
    struct stat state;
    if (status != RM_STATUS_OK &&
        (status != RM_STATUS_ERROR_REBOOT_REQUIRED || lstat(temporaryPath.c_str(), &state) != 0))
        return status;
    if (!renameDumpFile(temporaryPath, finalPath)) {
        logRenameFailure();
        return RM_STATUS_ERROR_CREATE_DUMP;
    }
    LogMessage2(LogFp, "Core dump completed: Final dump file name is %s", finalPath.c_str());
    return status;
}

RM_STATUS Dump_GenerateCoreDump(HBA_NAME port, const char* options)
{
    // The library may not have the ports of a dead controller in its list. After this status, the caller tries
    // Dump_RetrieveCoreFromDeadBoard().
    if (uint32_t unused; _IntGetHBAFeature(port, FEATURE_CNA_CORE_DUMP, &unused) == RM_STATUS_ERROR_NOT_DOVOVE_PORT)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    return runOnController(port, FEATURE_CNA_CORE_DUMP, [&](int32_t controller) {
        const DumpId id = readControllerDumpId(port);
        DumpPaths paths;
        if (const RM_STATUS failed = purgeDumpsIfSerialKnown(id, Dump_PurgeCnaDumpFiles, CORE_DUMPS_ONLY))
            return failed;
        if (const RM_STATUS failed = paths.findUnused(id.text))
            return failed;
        // These options request a dump of a controller that no longer works. The agent may be creating such a dump
        // automatically (see Dump_BCAutoDump), and must first stop.
        if (options && std::string_view(options).starts_with("dead"))
            signalAgentToStopAutoDumps();
        return saveCoreDump(controller, options, paths,
                            [] { LogMessage2(LogFp, "Dump_GenerateCoreDump: Cannot rename dump file"); });
    });
}

RM_STATUS CRM_GenerateCoreDump(HBA_NAME port, const char* options)
{
    return Dump_GenerateCoreDump(port, options);
}

// Writes the status to the trace if it is a failure. Returns the same status.
static RM_STATUS traceFailure(RM_STATUS status, const char* step, const char* caller = __builtin_FUNCTION())
{
    if (status != RM_STATUS_OK)
        trace(TRACE_DUMP, "%s: %s failed: error=%d", caller, step, status);
    return status;
}

// Reads a core dump from a controller, and saves it as a new file in the dump directory.
RM_STATUS Dump_RetrieveCoreDump(int32_t controller, const char* options)
{
    trace(TRACE_DUMP, "EPT: Dump_RetrieveCoreDump:Options string=%s", options ? options : "");
    char serial[64] = "";
    DumpPaths paths;
    if (const RM_STATUS failed =
            traceFailure(Dump_GetBCSerialNumber(controller, serial, sizeof serial), "Dump_GetBCSerialNumber"))
        return failed;
    if (const RM_STATUS failed =
            traceFailure(Dump_PurgeCnaDumpFiles(serial, CORE_DUMPS_ONLY), "Dump_PurgeCnaDumpFiles"))
        return failed;
    if (const RM_STATUS failed = traceFailure(paths.findUnused(serial), "Dump_GenerateCnaFilenameBase"))
        return failed;
    return saveCoreDump(controller, options, paths, [] {
        // The texts in the trace must not change. This text names the wrong function: renameDumpFile() has failed.
        trace(TRACE_DUMP, "Dump_RetrieveCoreDump: Dump_GenerateCnaFilenameBase failed: Cannot rename dump file");
    });
}

// Returns whether the name of the port begins with the MAC address of the NIC function.
static bool hasMacAddressOfPort(const MAL_NicPhysicalProperties& nic, const HBA_NAME& port)
{
    // A dead controller may no longer report the permanent address. Then the present address must match.
    const bool isPermanentUnknown =
        std::ranges::all_of(nic.PermanentMACAddress, [](uint8_t byte) { return byte == 0; });
    return memcmp(port.wwn, isPermanentUnknown ? nic.MACAddress : nic.PermanentMACAddress, sizeof nic.MACAddress) == 0;
}

RM_STATUS Dump_RetrieveCoreFromDeadBoard(HBA_NAME port, const char* options)
{
    Tags controllers, nics;
    if (const RM_STATUS failed =
            traceFailure(listObjectTags(controllers, MAL_EnumerateBandcores), "MAL_EnumerateBandcores"))
        return failed;
    for (const int32_t controller : controllers) {
        const bool isAlive = MAL_isControllerAlive(controller);
        trace(TRACE_DUMP, "Bandcore Tag=%d, ControllerStatus=%s", controller, isAlive ? "Alive" : "Dead");
        if (isAlive)
            continue;
        if (const RM_STATUS failed =
                traceFailure(listNics(controller, nics), "MAL_EnumerateHbas(MAL_GID_NicPhysicalHBA)"))
            return failed;
        for (const int32_t tag : nics) {
            MAL_NicPhysicalProperties nic{};
            if (const RM_STATUS failed =
                    traceFailure(MAL_GetNicPhysicalProperties(tag, &nic), "MAL_GetNicPhysicalProperties"))
                return failed;
            if (!hasMacAddressOfPort(nic, port))
                continue;
            trace(TRACE_DUMP, "%s: Matched MAC address with dead board. Attemping core dump", __func__);
            return Dump_RetrieveCoreDump(controller, options);
        }
    }
    return RM_STATUS_ERROR_INVALID_WWN;
}

// ---- Automatic core dumps

int32_t g_bStopAutoDumpFlag = 0;

// Handles the signal SIGUSR2, which ends Dump_BCAutoDump().
void autoDumpSignalHandler(int)
{
    std::atomic_ref{g_bStopAutoDumpFlag}.store(1);
}

enum class ControllerState { ALIVE, DEAD_ONCE, DUMPED };

// Checks whether a controller is dead. If it was also dead in the previous check, saves a core dump. Returns the new
// state. The index only appears in the trace.
static ControllerState dumpControllerIfStillDead(int32_t controller, size_t index, ControllerState previousState)
{
    const int isAlive = MAL_isControllerAlive(controller);
    trace(TRACE_DUMP, "Dump_BCAutoDump: Bandcore Idx=%zu, bIsControllerAlive=%d", index, isAlive);
    if (previousState == ControllerState::DUMPED) {
        trace(TRACE_DUMP, "  bBcDumped=T, skipping");
        return previousState;
    }
    if (isAlive) {
        trace(TRACE_DUMP, "  bIsControllerAlive=T, skipping");
        return ControllerState::ALIVE;
    }
    if (previousState == ControllerState::ALIVE) {
        trace(TRACE_DUMP, "  bIsControllerAlive=F, marking it dead");
        return ControllerState::DEAD_ONCE;
    }
    trace(TRACE_DUMP, "  Starting BC Auto Core Dump");
    Dump_RetrieveCoreDump(controller, "");
    trace(TRACE_DUMP, "  Finished BC Auto Core Dump");
    return ControllerState::DUMPED;
}

// Checks once a minute which controllers are dead, and saves core dumps of them. Returns after the signal SIGUSR2.
void Dump_BCAutoDump()
{
    constexpr uint32_t PERIOD = 60'000'000;  // in microseconds
    // Install the handler even if there are no controllers. Without a handler, the signal would end the agent.
    struct sigaction stop = {};
    stop.sa_handler = autoDumpSignalHandler;
    stop.sa_flags = SA_RESTART | SA_ONSTACK;
    const bool isCaught = sigaction(SIGUSR2, &stop, nullptr) == 0;
    LogMessage2(LogFp, "Dump_BCAutoDump: %s", isCaught ? "Registered autoDumpSignalHandler" : "Can't catch SIGUSR2");

    Tags controllers;
    const RM_STATUS status = listObjectTags(controllers, MAL_EnumerateBandcores);
    trace(TRACE_DUMP, "Dump_BCAutoDump: MAL_EnumerateBandcores: malStatus=%d, nBcCount=%zu", status,
          controllers.size());
    if (controllers.empty())
        return LogMessage2(LogFp, "Dump_BCAutoDump: MAL_EnumerateBandcores returned 0 BCs. Exiting.");
    std::vector<ControllerState> states(controllers.size(), ControllerState::ALIVE);
    for (riz_usleep(PERIOD); !std::atomic_ref(g_bStopAutoDumpFlag); riz_usleep(PERIOD))
        for (size_t i = 0; i < controllers.size(); ++i)
            states[i] = dumpControllerIfStillDead(int32_t(controllers[i]), i, states[i]);
    LogMessage2(LogFp, "autoDumpSignal SIGUSR2 Caught!!\n");
    LogMessage2(LogFp, "Dump_BCAutoDump: auto-dump thread terminated.");
}

// ---- Settings for the event log of the firmware

// All controllers that support EFD dumps also have settings for their event log. There is no separate feature for them.
constexpr uint32_t EVENT_LOG_FEATURE = FEATURE_CNA_EXTFATDUMP;

// The event log settings contain masks with a bit for each PCI function. Returns whether these masks have 4 or 8 bits,
// which depends on the adapter family.
static int getPciFunctionMaskMode(HBA_NAME port)
{
    return hasFeature(port, FEATURE_BRONDEL) ? MASK_OF_8_FUNCTIONS : MASK_OF_4_FUNCTIONS;
}

// Reads the event log settings of all modules of a controller's firmware (BC stands for "Bandcore", the controller).
RM_STATUS Dump_Get_BC_EventLogConfigDataAll(HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config)
{
    if (!config)
        return RM_STATUS_ERROR_INVALID_ARG;
    return runOnController(port, EVENT_LOG_FEATURE, [&](int32_t controller) {
        return GetBcEventLogConfigDataAll(controller, config, getPciFunctionMaskMode(port));
    });
}

// Changes the event log settings of one module of a controller's firmware (BC stands for "Bandcore", the controller).
RM_STATUS Dump_Set_BC_EventLogConfigDataModule(HBA_NAME port, RM_EVENTLOG_MODULE* module)
{
    if (!module)
        return RM_STATUS_ERROR_INVALID_ARG;
    return runOnController(port, EVENT_LOG_FEATURE, [&](int32_t controller) {
        return SetBcEventLogConfigDataModule(controller, module, getPciFunctionMaskMode(port));
    });
}

RM_STATUS Dump_Set_BC_EventLogTraceLevel(HBA_NAME port, int32_t level, int32_t uart, int32_t ram, int32_t nvram,
                                         int32_t tftp)
{
    return runOnController(port, EVENT_LOG_FEATURE, [&](int32_t controller) {
        return SetBcEventLogTraceLevel(controller, level, uart, ram, nvram, tftp);
    });
}

RM_STATUS Dump_Set_BC_DefaultLoggingConfig(HBA_NAME port)
{
    return runOnController(port, EVENT_LOG_FEATURE, SetBcDefaultLoggingConfig);
}

// Reads the event log settings of all modules of the firmware.
RM_STATUS CRM_Get_BC_EventLogConfigDataAll(HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config)
{
    return Dump_Get_BC_EventLogConfigDataAll(port, config);
}

// Changes the event log settings of one module of the firmware.
RM_STATUS CRM_Set_BC_EventLogConfigDataModule(HBA_NAME port, RM_EVENTLOG_MODULE* module)
{
    return Dump_Set_BC_EventLogConfigDataModule(port, module);
}

RM_STATUS CRM_Set_BC_EventLogTraceLevel(HBA_NAME port, int32_t level, int32_t uart, int32_t ram, int32_t nvram,
                                        int32_t tftp)
{
    return Dump_Set_BC_EventLogTraceLevel(port, level, uart, ram, nvram, tftp);
}

RM_STATUS CRM_Set_BC_DefaultLoggingConfig(HBA_NAME port)
{
    return Dump_Set_BC_DefaultLoggingConfig(port);
}
