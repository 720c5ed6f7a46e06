// Functions for dumps and firmware logs of local ports, and for the settings of dumps and logs.
#include <algorithm>

#include "RmFirmwareLog.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/cna/VNTagFile.h"
#include "rmapi/diag/dumps/DumpSettings.h"
#include "rmapi/diag/dumps/Dumps.h"
#include "rmapi/diag/dumps/DumpsConverged.h"
#include "rmapi/diag/dumps/LogCapture.h"

// ---- The dump directory

RM_STATUS LRM_GetDumpRetentionCount(HBA_NAME, int32_t* count)
{
    return CRM_GetDumpRetentionCount(count);
}

RM_STATUS LRM_SetDumpRetentionCount(HBA_NAME, uint32_t count)
{
    return CRM_SetDumpRetentionCount(count);
}

RM_STATUS LRM_GetDumpDirectoryA(HBA_NAME, char* directory, uint32_t size)
{
    return CRM_GetDumpDirectoryA(directory, int32_t(std::min<uint32_t>(size, INT32_MAX)));
}

RM_STATUS LRM_GetDumpDirectoryW(HBA_NAME, wchar_t* directory, uint32_t size)
{
    return CRM_GetDumpDirectoryW(directory, int32_t(size));
}

RM_STATUS LRM_SetDumpDirectory(HBA_NAME, const char* directory)
{
    return CRM_SetDumpDirectory(directory);
}

RM_STATUS LRM_DeleteDumpFiles(HBA_NAME port)
{
    return CRM_DeleteDumpFiles(port);
}

RM_STATUS LRM_GetDumpFileNames(HBA_NAME port, RM_DUMP_FILE_LIST* list)
{
    constexpr uint32_t SKIP_NONE = 0;
    const uint32_t capacity = list ? list->count : 0;
    uint32_t storedCount = 0;
    if (const RM_STATUS failed = CRM_GetDumpFileNames(port, list, capacity, SKIP_NONE, &storedCount))
        return failed;
    // CRM_GetDumpFileNames() has replaced the capacity in list->count by the number of all dump files.
    const uint32_t fileCount = list->count;
    return fileCount > storedCount ? RM_STATUS_ERROR_BUFFER_TOO_SMALL : RM_STATUS_OK;
}

// ---- Dumps

// Writes a dump of the port's adapter. `host` has no effect.
RM_STATUS LRM_GenerateDump(HBA_NAME host, HBA_NAME port)
{
    return CRM_GenerateDump(host, port);
}

// Writes the failure data (FAT) of all converged adapters into the dump directory.
RM_STATUS LRM_RetrieveFATDump()
{
    trace(TRACE_ENTRY, "LRM_RetrieveFATDump");
    Dump_Drussels();      // Drussel is the name of a family of converged adapters
    return RM_STATUS_OK;  // even if a dump could not be written, as RmDiag.h says
}

// Writes the failure data (FAT) of one converged adapter into the dump directory.
RM_STATUS LRM_RetrieveFATDump2(HBA_NAME port)
{
    trace(TRACE_ENTRY, "LRM_RetrieveFATDump2");
    return Dump_GenerateFATDump(port);
}

// Writes the log of a converged adapter's processor into the dump directory (EFD: extended firmware dump). `mode`
// selects the memory: 0 for "FLASH", 1 for "RAM", 2 for "DDR".
RM_STATUS LRM_GenerateEfdDump(HBA_NAME port, uint32_t mode, uint32_t unused)
{
    return CRM_GenerateEfdDump(port, int32_t(mode), int32_t(unused));
}

RM_STATUS LRM_GenerateCoreDump(HBA_NAME port, const char* reason)
{
    // If the controller of a converged adapter has failed, the board map does not contain its ports. Then the dump is
    // read from the failed controller.
    const RM_STATUS status = CRM_GenerateCoreDump(port, reason);
    return status == RM_STATUS_ERROR_NOT_DOVOVE_PORT ? Dump_RetrieveCoreFromDeadBoard(port, reason) : status;
}

// ---- The firmware log

// Starts or stops a capture of the firmware log.
RM_STATUS LRM_SetFWLog(HBA_NAME port, uint8_t enable, uint8_t level)
{
    trace(TRACE_ENTRY, "LRM_SetFWLog:");
    return CRM_SetFWLog(port, enable, level);
}

RM_STATUS LRM_GetFWLogConfig(HBA_NAME port, uint8_t* state, uint8_t* level)
{
    trace(TRACE_ENTRY, "LRM_GetFWLogConfig:");
    return CRM_GetFWLogConfig(port, state, level);
}

// Writes the firmware log to a new file in the dump directory.
RM_STATUS LRM_GetFWLog(HBA_NAME port)
{
    trace(TRACE_ENTRY, "LRM_GetFWLog:");
    return CRM_GetFWLog(port);
}

// ---- Settings of converged adapters

RM_STATUS LRM_SetAdapterAttribute(HBA_NAME port, uint32_t tag, const void* value, uint32_t size)
{
    return LocalSetAdapterAttribute(&port, tag, value, size);
}

// Loads the configuration file info->path into a converged adapter. VN-Tags mark the frames of virtual interfaces.
RM_STATUS LRM_SetVNTagConfigInfo(HBA_NAME port, rmvntagconfigInfo* info)
{
    // Refuse a file that cannot be opened, or whose size is wrong.
    const RM_STATUS refused = checkVNTagConfigPathAndSize(info);
    return refused ? refused : RizCNASetVNTagConfigInfo(port, info);
}

// Reads what the firmware of a converged adapter (BC) logs, and where.
RM_STATUS LRM_Get_BC_EventLogConfigDataAll(HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config)
{
    return CRM_Get_BC_EventLogConfigDataAll(port, config);
}

// Changes what one module of a converged adapter's firmware logs.
RM_STATUS LRM_Set_BC_EventLogConfigDataModule(HBA_NAME port, RM_EVENTLOG_MODULE* module)
{
    return CRM_Set_BC_EventLogConfigDataModule(port, module);
}

// Sets the trace level for all modules of a converged adapter's firmware (BC: Bandcore). `uart`, `ram`, `nvram` and
// `tftp` are 1 for each destination of the log that gets this level.
RM_STATUS LRM_Set_BC_EventLogTraceLevel(HBA_NAME port, uint32_t level, uint32_t uart, uint32_t ram, uint32_t nvram,
                                        uint32_t tftp)
{
    return CRM_Set_BC_EventLogTraceLevel(port, int32_t(level), int32_t(uart), int32_t(ram), int32_t(nvram),
                                         int32_t(tftp));
}

// Restores the default log settings of a converged adapter's firmware.
RM_STATUS LRM_Set_BC_DefaultLoggingConfig(HBA_NAME port)
{
    return CRM_Set_BC_DefaultLoggingConfig(port);
}
