// The public functions for dumps and firmware logs. Each function calls its implementation for local ports, for remote
// ports or for CIM hosts (see Dispatch.h).
#include <algorithm>
#include <chrono>
#include <cstring>
#include <optional>
#include <set>
#include <string>
#include <thread>

#include "RmFirmwareLog.h"
#include "RmProductData.h"
#include "common/CallList.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpsConverged.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/dumps/RrmApiDumps.h"

using namespace std::chrono_literals;

// ---- The dump directory

// Calls a function that concerns a whole host. The port name must be valid, but only the host address decides which
// implementation is called. An address of zeros means this host.
template <typename Local, typename Remote, typename Cim>
static RM_STATUS checkPortAndDispatchByHost(const HBA_NAME& host, const HBA_NAME& port, const Local& local,
                                            const Remote& remote, const Cim& cim)
{
    const auto runLocalOrRemote = [&] { return host == HBA_NAME{} ? local() : remote(); };
    // Pass the same function for local and for remote ports, so that the port does not decide.
    return dispatchByPort(host, port, runLocalOrRemote, runLocalOrRemote, cim);
}

RM_STATUS RM_GetDumpRetentionCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return checkPortAndDispatchByHost(
        host, port, [&] { return LRM_GetDumpRetentionCount(port, count); },
        [&] { return RRM_GetDumpRetentionCount(host, port, count); },
        [&] { return CIM_GetDumpRetentionCount(host, port, count); });
}

RM_STATUS RM_SetDumpRetentionCount(HBA_NAME host, HBA_NAME port, uint32_t count)
{
    return checkPortAndDispatchByHost(
        host, port, [&] { return LRM_SetDumpRetentionCount(port, count); },
        [&] { return RRM_SetDumpRetentionCount(host, port, count); },
        [&] { return CIM_SetDumpRetentionCount(host, port, count); });
}

RM_STATUS RM_GetDumpDirectoryA(HBA_NAME host, HBA_NAME port, char* directory, uint32_t size)
{
    return checkPortAndDispatchByHost(
        host, port, [&] { return LRM_GetDumpDirectoryA(port, directory, size); },
        [&] { return RRM_GetDumpDirectoryA(host, port, directory, size); },
        [&] { return CIM_GetDumpDirectory(host, port, directory, size); });
}

RM_STATUS RM_GetDumpDirectoryW(HBA_NAME host, HBA_NAME port, wchar_t* directory, uint32_t size)
{
    return checkPortAndDispatchByHost(
        host, port, [&] { return LRM_GetDumpDirectoryW(port, directory, size); },
        [&] { return RRM_GetDumpDirectoryW(host, port, directory, size); },
        [&] { return CIM_GetDumpDirectory(host, port, directory, size); });
}

RM_STATUS RM_SetDumpDirectory(HBA_NAME host, HBA_NAME port, const char* directory)
{
    return checkPortAndDispatchByHost(
        host, port, [&] { return LRM_SetDumpDirectory(port, directory); },
        [&] { return RRM_SetDumpDirectory(host, port, directory); },
        [&] { return CIM_SetDumpDirectory(host, port, directory); });
}

RM_STATUS RM_GetDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list)
{
    return checkPortAndDispatchByHost(
        host, port, [&] { return LRM_GetDumpFileNames(port, list); },
        [&] { return RRM_GetDumpFileNames(host, port, list); }, [&] { return CIM_GetDumpFileNames(host, port, list); });
}

// Copies a file from the dump directory of a remote host into the dump directory of this host.
RM_STATUS RM_GetDumpFile(HBA_NAME host, HBA_NAME port, const char* name)
{
    if (isCimHost(host))
        return CIM_GetDumpFile(host, port, name);
    return host.wwn[0] == HOST_OUT_OF_BAND ? RRM_GetDumpFile(host, port, name) : RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RM_DeleteDumpFiles(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port).runLocalRemoteOrCim(LRM_DeleteDumpFiles, RRM_DeleteDumpFiles, CIM_DeleteDumpFiles);
}

// ---- Dumps

static constexpr std::chrono::seconds PAUSE = 5s;  // the time between two reads of the dump directory

using FileNames = std::set<std::string>;

// Returns the names of the files in the dump directory of a remote host. If this fails, isRefused is true after a
// refusal of the agent, and false if the agent has not replied.
static std::optional<FileNames> listRemoteDumps(HBA_NAME host, HBA_NAME port, bool& isRefused)
{
    constexpr uint32_t USUAL_CAPACITY = 100;
    CallList<RM_DUMP_FILE_LIST, char[RM_DUMP_NAME_SIZE]> list(USUAL_CAPACITY);
    // Each call of readDumpFileNames() also sets isRefused.
    const auto read = [&](RM_DUMP_FILE_LIST* names) { return readDumpFileNames(host, port, names, isRefused); };
    constexpr CRizTpThread* NO_WORKER = nullptr;  // Fill() can be cancelled only if it runs in a worker thread
    const RM_STATUS status = list.Fill(NO_WORKER, read);
    // The directory does not exist before the first dump. So return an empty list, and do not report a refusal.
    if (isRefused && status == RM_STATUS_ERROR_FILE_NOT_FOUND) {
        isRefused = false;
        return FileNames{};
    }
    if (status != RM_STATUS_OK)
        return std::nullopt;
    return FileNames(list.GetEntries().begin(), list.GetEntries().end());
}

// Reads the adapter's serial number, and converts it to the form that is used in the names of dump files. Returns an
// empty value if the product data cannot be read.
static std::optional<std::string> readSerialNumberForDumpName(HBA_NAME host, HBA_NAME port)
{
    // If the last entry of the product data has a wrong length, GetNextVpdEntry() reads beyond the data. Therefore the
    // buffer contains zeros after the data. The first zero ends the list of entries.
    constexpr size_t LONGEST_ENTRY = 512;
    uint8_t data[RM_VPD_SIZE + LONGEST_ENTRY] = {};
    uint32_t length = RM_VPD_SIZE;
    if (RM_GetVPD(host, port, data, &length) != RM_STATUS_OK)
        return std::nullopt;
    char key[4];
    uint8_t value[256];
    const uint8_t* position = data;
    for (;;) {
        position = GetNextVpdEntry(position, key, sizeof key, value, sizeof value);
        if (!position)  // the adapter has no serial number; the names of its dumps contain a fixed text instead
            return formatSerialNumberAsDumpId("");
        if (!strcmp(key, "SN"))
            return formatSerialNumberAsDumpId(reinterpret_cast<const char*>(value));
    }
}

// Returns true if the dump directory contains a new dump of this port. Ignores new dumps of other adapters.
static bool hasNewDump(HBA_NAME host, HBA_NAME port, const FileNames& namesBefore)
{
    // If the list cannot be read, there is no new dump yet, whatever the reason. The caller tries again later.
    bool unusedIsRefused;
    FileNames newNames = listRemoteDumps(host, port, unusedIsRefused).value_or(FileNames{});
    std::erase_if(newNames, [&](const std::string& name) { return namesBefore.contains(name); });
    const auto hasDumpWithId = [&](const std::string& id) {
        return std::ranges::any_of(newNames, [&](const std::string& name) { return containsDumpId(name, id); });
    };
    if (hasDumpWithId(formatPortDumpId(port)))
        return true;
    // The dumps of newer adapters have a serial number in their names. Each such dump consists of a text file and an
    // image file. A failed dump can leave only the text file, so only an image file counts.
    const auto isNoImage = [](const std::string& name) { return !name.ends_with(DUMP_EXTENSIONS[DUMP_OBJECT_IMAGE]); };
    std::erase_if(newNames, isNoImage);
    if (newNames.empty())
        return false;
    const std::optional<std::string> serialId = readSerialNumberForDumpName(host, port);
    return serialId && hasDumpWithId(*serialId);
}

// Generates a dump on a remote host. If the request ends with a timeout, waits until a new file appears in the dump
// directory.
static RM_STATUS generateRemoteDump(HBA_NAME host, HBA_NAME port)
{
    bool isListRefused;  // listRemoteDumps() sets this variable
    std::optional<FileNames> namesBefore = listRemoteDumps(host, port, isListRefused);
    if (!namesBefore && !isListRefused)
        namesBefore = listRemoteDumps(host, port, isListRefused);  // try again: the first request may have been lost
    const RM_STATUS status = RRM_GenerateDump(host, port);
    if (!canMeanLostReply(status))
        return status;
    // If the agent refuses to list the dump directory, a new dump cannot be recognised. Then a reply of the adapter
    // counts as success.
    if (isListRefused)
        return waitForAdapter(host, port, MAX_RESTART_SECONDS, {.first = PAUSE, .interval = PAUSE});
    if (!namesBefore)
        return status;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_RESTART_SECONDS);
    while (std::chrono::steady_clock::now() + PAUSE < deadline) {
        std::this_thread::sleep_for(PAUSE);
        if (hasNewDump(host, port, *namesBefore))
            return RM_STATUS_OK;
    }
    return status;
}

RM_STATUS RM_GenerateDump(HBA_NAME host, HBA_NAME port)
{
    return dispatchByPort(
        host, port, [&] { return LRM_GenerateDump(host, port); }, [&] { return generateRemoteDump(host, port); },
        [&] { return CIM_GenerateDump(host, port); });
}

// Writes the failure-analysis data (FAT) of all converged adapters of this host into the dump directory.
RM_STATUS RM_RetrieveFATDump(HBA_NAME host)
{
    // Agents have no request for this dump. So write the dump of this host, even if `host` is a remote host with an
    // agent.
    return isCimHost(host) ? CIM_RetrieveFATDump(host) : LRM_RetrieveFATDump();
}

// Like RM_RetrieveFATDump(), but writes the failure-analysis data (FAT) of only one converged adapter, which must
// belong to this host. Agents have no request for this dump.
RM_STATUS RM_RetrieveFATDump2(HBA_NAME host, HBA_NAME port)
{
    return dispatchByPort(
        host, port, [&] { return LRM_RetrieveFATDump2(port); }, REFUSED_FOR_REMOTE_PORTS,
        // CIM_RetrieveFATDump() writes nothing, because CIM hosts are not supported. So it needs no port.
        [&] { return CIM_RetrieveFATDump(host); });
}

// Writes the log of a converged adapter's processor into the dump directory.
RM_STATUS RM_GenerateEfdDump(HBA_NAME host, HBA_NAME port, uint32_t mode, uint32_t unused)
{
    return Call(host, port, mode, unused)
        .runLocalRemoteOrCim(LRM_GenerateEfdDump, RRM_GenerateEfdDump, CIM_GenerateEfdDump);
}

// Writes a core dump of a converged adapter's controller into the dump directory.
RM_STATUS RM_GenerateCoreDump(HBA_NAME host, HBA_NAME port, const char* reason)
{
    if (isCimHost(host))
        return CIM_GenerateCoreDump(host, port, reason);
    const RM_STATUS status = Call(host, port, reason).runLocalOrRemote(LRM_GenerateCoreDump, RRM_GenerateCoreDump);
    if (status != RM_STATUS_ERROR_LOCAL_ONLY && status != RM_STATUS_ERROR_INVALID_WWN)
        return status;
    // The ports of a failed controller are missing from the board map, and so look like remote ports.
    const RM_STATUS deadBoardStatus = Dump_RetrieveCoreFromDeadBoard(port, reason);
    const bool isDeadBoard = deadBoardStatus != RM_STATUS_ERROR_INVALID_WWN;
    return isDeadBoard ? deadBoardStatus : status;
}

// ---- The firmware log

RM_STATUS RM_SetFWLog(HBA_NAME host, HBA_NAME port, uint8_t enable, uint8_t level)
{
    return Call(host, port, enable, level).runLocalRemoteOrCim(LRM_SetFWLog, RRM_SetFWLog, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_GetFWLogConfig(HBA_NAME host, HBA_NAME port, uint8_t* state, uint8_t* level)
{
    return Call(host, port, state, level)
        .runLocalRemoteOrCim(LRM_GetFWLogConfig, RRM_GetFWLogConfig, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// Writes the firmware log of an adapter to a new file in the dump directory.
RM_STATUS RM_GetFWLog(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port).runLocalRemoteOrCim(LRM_GetFWLog, RRM_GetFWLog, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// ---- Settings of converged adapters. The functions with BC in their names are about the log of the firmware.

RM_STATUS RM_SetAdapterAttribute(HBA_NAME host, HBA_NAME port, uint32_t tag, const void* value, uint32_t size)
{
    return Call(host, port, tag, value, size)
        .runLocalRemoteOrCim(LRM_SetAdapterAttribute, RRM_SetAdapterAttribute, CIM_SetAdapterAttribute);
}

// Loads a configuration file for VN-Tags into a converged adapter. VN-Tags mark the frames of virtual interfaces.
RM_STATUS RM_SetVNTagConfigInfo(HBA_NAME host, HBA_NAME port, rmvntagconfigInfo* info)
{
    return Call(host, port, info)
        .runLocalRemoteOrCim(LRM_SetVNTagConfigInfo, RRM_SetVNTagConfigInfo, CIM_SetVNTagConfigInfo);
}

// Reads what the firmware of a converged adapter logs, and where it writes its log.
RM_STATUS RM_Get_BC_EventLogConfigDataAll(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config)
{
    if (!config)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, config)
        .runLocalRemoteOrCim(LRM_Get_BC_EventLogConfigDataAll, RRM_Get_BC_EventLogConfigDataAll,
                             CIM_Get_BC_EventLogConfigDataAll);
}

// Changes what one module of a converged adapter's firmware logs.
RM_STATUS RM_Set_BC_EventLogConfigDataModule(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_MODULE* module)
{
    if (!module)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, module)
        .runLocalRemoteOrCim(LRM_Set_BC_EventLogConfigDataModule, RRM_Set_BC_EventLogConfigDataModule,
                             CIM_Set_BC_EventLogConfigDataModule);
}

// Sets the log level for all modules of a converged adapter's firmware. Pass 1 for each destination of the log that
// gets the new `level`, and 0 for the others.
RM_STATUS RM_Set_BC_EventLogTraceLevel(HBA_NAME host, HBA_NAME port, uint32_t level, uint32_t uart, uint32_t ram,
                                       uint32_t nvram, uint32_t tftp)
{
    return Call(host, port, level, uart, ram, nvram, tftp)
        .runLocalRemoteOrCim(LRM_Set_BC_EventLogTraceLevel, RRM_Set_BC_EventLogTraceLevel,
                             CIM_Set_BC_EventLogTraceLevel);
}

// Restores the default log settings of a converged adapter's firmware.
RM_STATUS RM_Set_BC_DefaultLoggingConfig(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port)
        .runLocalRemoteOrCim(LRM_Set_BC_DefaultLoggingConfig, RRM_Set_BC_DefaultLoggingConfig,
                             CIM_Set_BC_DefaultLoggingConfig);
}
