// The dump that a user asks for. Its information is written first, while the adapter is in service.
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

constexpr char CALLER[] = "Dump_UserInitiatedEpt";

// ---- Before any file exists

DumpAdapterKind kindOfFunction(HBA_NAME function)
{
    uint32_t value = 0;
    if (_IntGetHBAFeature(function, FEATURE_CNA_FCOE, &value) != RM_STATUS_OK)
        return DUMP_OLDER_FC;
    if (value == 1)
        return DUMP_CNA_FCOE;
    return _IntGetHBAFeature(function, FEATURE_CNA_NIC, &value) == RM_STATUS_OK ? DUMP_CNA_NIC : DUMP_CNA_ISCSI;
}

DumpAdapterKind kindOfPort(HBA_NAME port)
{
    if (hasFeature(port, FEATURE_DIREZOV_CNA))
        return DUMP_DIREZOV_CNA;
    if (hasFeature(port, FEATURE_CNA))
        return kindOfFunction(port);
    if (hasFeature(port, FEATURE_DIREZOV_FC))
        return DUMP_DIREZOV_FC;
    return hasFeature(port, FEATURE_ZEVUDE) ? DUMP_ZEVUDE : DUMP_OLDER_FC;
}

bool isLibraryRecent()
{
    constexpr char SEPARATORS[] = "vV.,";
    char text[256] = "";
    KDL_GetLibVer(text);
    std::array<int, 3> version{};
    char* rest = text;
    for (int& number : version)
        if (const char* word = strtok_r(nullptr, SEPARATORS, &rest))
            number = atoi(word);
    return version > std::array{1, 0, 0};
}

RM_STATUS examine(DumpedPort& port)
{
    if (port.kind == DUMP_DIREZOV_CNA && port.board >= MAX_BOARDS) {
        if (RizGetFcoeWwpn(port.name, &port.name) != RM_STATUS_OK)
            return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
        port.board = RizGetBoardNumber(&port.name);
    }
    if (!hasFcDriver(port.kind))
        return RM_STATUS_OK;
    if (const RM_STATUS failed =
            port.readAttributes(LocalAdapterHandle(RizHbaNameToHbaApiBrdNum(&port.name)), port.kind == DUMP_OLDER_FC))
        return failed;
    if (port.board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    uint32_t type = 0;
    if (const RM_STATUS failed = GetDriverType(port.name, 0, &type))
        return failed;
    return isLibraryRecent() ? RM_STATUS_OK : RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- Under the semaphores

RM_STATUS dumpObject(const DumpedPort& port, DumpFileSet& files, bool force)
{
    if (!files.image)  // no dump is forced that nobody could take
        return logStepFailure(RM_STATUS_ERROR_INVALID_ARG, CALLER, "Dump_GetFFSDump");
    std::optional<AllPortsLock> lock;
    if (!lockWithRetries(lock, port.name))
        return RM_STATUS_ERROR_HBA_BUSY;
    uint32_t waits = 0;
    if (Dump_IsFFSDumpAvailable(port.board, &waits) == RM_STATUS_OK && !waits && force) {
        if (const RM_STATUS failed = logStepFailure(Dump_ForceFFSDump(port.board), CALLER, "Dump_ForceFFSDump"))
            return failed;
    }
    if (const RM_STATUS failed = Dump_IsFFSDumpAvailable(port.board, &waits); !waits) {
        LogMessage2(LogFp, "%s: Dump_IsFFSDumpAvailable error: status=0x%x, bDumpAvailable=%d", CALLER, failed, waits);
        return !failed && force ? RM_STATUS_ERROR_DUMP_FAILED : failed;
    }
    if (const RM_STATUS failed = saveDumpObject(port.board, files, INITIATED_BY_USER, CALLER))
        return failed;
    return logStepFailure(Dump_DeleteFFSDump(port.board), CALLER, "Dump_DeleteFFSDump");
}

RM_STATUS dumpMemory(int board, const DumpFileSet& files, std::optional<UncutWork>& uncut)
{
    std::optional<AdapterLock> lock;
    if (!lockWithRetries(lock, board))
        return RM_STATUS_ERROR_HBA_BUSY;
    if (!uncut.emplace())
        return RM_STATUS_ERROR_HBA_BUSY;
    DumpEnvironment environment(board);
    enterDumpMode(environment, KDL_ENV_OFFLINE, "\nDump_UserInitiatedEpt: call KDL_SetDumpEnv(OFFDI): status=%x");
    Dump_SliInterfaceDump(board, files.text, files.records);
    enterDumpMode(environment, KDL_ENV_WARM_START, "\nDump_UserInitiatedEpt: call KDL_SetDumpEnv(INITFFDI): status=%x");
    Dump_HbaDump(board, files.text, files.records);
    trace(TRACE_DUMP, "Wrapping up.. setting board back online..");
    const RM_STATUS lost = environment.end();
    trace(TRACE_DUMP, "\nDump_UserInitiatedEpt: call KDL_SetDumpEnv(ONDI): status=%x", environment.onlineResult());
    return lost;
}

// The ports share the chip. One that does not leave maintenance mode carries no traffic, so it is reset then.
RM_STATUS dumpChip(const DumpedPort& port, FILE* chipLog, const UncutWork& uncut)
{
    std::optional<AllPortsLock> lock(port.name);  // when they are free, no signal cuts the dump off
    if (!*lock &&
        (!UncutWork::canBegin() || !uncut.waitInterruptibly([&] { return lockWithRetries(lock, port.name); })))
        return RM_STATUS_ERROR_HBA_BUSY;
    ChipMaintenance maintenance(port.board);
    if (!writeChipLogs(port.board, maintenance, chipLog) ||
        logStepFailure(maintenance.end(), "Dump", "CRM_ZozoviCmd_SetMode(DISABLE)") == RM_STATUS_OK)
        return RM_STATUS_OK;
    const RM_STATUS reset = ChipMaintenance(port.board, ChipMaintenance::BY_RESET).end();
    return logStepFailure(reset, "Dump", "CRM_ZozoviCmd_Reset") ? RM_STATUS_ERROR_LIBKDL : RM_STATUS_OK;
}

// ---- The files

bool hasEventLog(uint32_t family)
{
    return family == 0xF100 || family == 0xFC40 || family == 0xF180;
}

RM_STATUS write(const DumpedPort& port, DumpFileSet& files, uint32_t family, bool force,
                std::optional<UncutWork>& uncut)
{
    port.writeAdapterSections(files);
    if (hasFcDriver(port.kind))
        Dump_DriverParams(port.name, files.text, files.records);
    if (port.kind == DUMP_OLDER_FC)
        Dump_ConfigRegions(port.board, files.text, files.records);
    if (isConvergedFunction(port.kind) || port.kind == DUMP_DIREZOV_CNA)
        writeServiceReport(files.text);
    if (isConvergedFunction(port.kind))
        return RM_STATUS_OK;
    if (hasEventLog(family))
        Dump_PellixNVLog(port.board, files.text, files.records);
    if (port.kind != DUMP_OLDER_FC)
        return dumpObject(port, files, force);
    const RM_STATUS failed = dumpMemory(port.board, files, uncut);
    return failed || !isTamrelBoard(family) ? failed : dumpChip(port, files.chipLog, *uncut);
}

}  // namespace

RM_STATUS Dump_UserInitiatedEptV2(HBA_NAME, HBA_NAME name, FILE* text, uint32_t force)
{
    gDumpType = DUMP_BY_USER;
    DumpedPort port{name, RizGetBoardNumber(&name), kindOfPort(name)};
    if (const RM_STATUS failed = examine(port))
        return failed;
    const bool isFunction = isConvergedFunction(port.kind), isByPort = isFunction || port.kind == DUMP_OLDER_FC;
    const uint32_t family = isFunction ? 0 : AdapterFamily(port.board);
    const DumpId id = isByPort ? DumpId{formatPortDumpId(port.name)} : readAdapterDumpId(port.name);
    if (!isByPort)
        trace(TRACE_DUMP, "\nDump_UserInitiatedEpt: Adapter VPD Serial Number = %s\n", id.text.c_str());
    if (const RM_STATUS failed = purgeIfSerialRead(id, Dump_PurgeDumpFiles, family))
        return failed;

    std::optional<UncutWork> uncut;  // until the files are closed
    DumpFileSet files(family, text);
    if (const RM_STATUS failed = files.create(id.text, isFunction))
        return failed;
    if (const RM_STATUS failed = write(port, files, family, force, uncut))
        return failed;
    trace(TRACE_DUMP, "Dump Complete.");
    return files.finish();
}

RM_STATUS Dump_UserInitiatedEpt(HBA_NAME host, HBA_NAME port, FILE* text)
{
    const int board = RizGetBoardNumber(&port);
    if (getDumpAdapterKind(board) == DUMP_OLDER_FC)
        return Dump_UserInitiatedEptV2(host, port, text, false);
    RM_STATUS status = RM_STATUS_OK;
    uint32_t waits = 1;
    for (int round = 0; round < MAX_DUMPS_PER_CALL && waits && status == RM_STATUS_OK; ++round) {
        Dump_IsFFSDumpAvailable(board, &waits);
        status = Dump_UserInitiatedEptV2(host, port, text, !waits);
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
