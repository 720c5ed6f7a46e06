// The public functions for the FCoE chip, which one family of Fibre Channel adapters has. Each function calls its
// implementation for local ports, for remote ports or for CIM hosts (see Dispatch.h).
#include <chrono>
#include <optional>
#include <thread>

#include "RmChip.h"
#include "RmFirmware.h"
#include "common/Log.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/fcoechip/ChipFirmware.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiChip.h"

using namespace std::chrono_literals;

// ---- Parameters

// Reads the parameters of the adapter's FCoE chip.
RM_STATUS RM_GetZozoviParams(HBA_NAME host, HBA_NAME port, ZozoviParams* params)
{
    // All traces of the FCoE chip go to the standard output, so do not write this one to the log with trace(). "EPT"
    // marks a function call.
    if (isTracing(TRACE_FCOE_CHIP))
        rm_printf("\nEPT: RM_GetZozoviParams:");
    return Call(host, port, params).runLocalRemoteOrCim(LRM_GetZozoviParams, RRM_GetZozoviParams, CIM_GetZozoviParams);
}

// Changes one parameter of the adapter's FCoE chip.
RM_STATUS RM_SetZozoviParam(HBA_NAME host, HBA_NAME port, uint32_t parameter, uint32_t value)
{
    return Call(host, port, parameter, value)
        .runLocalRemoteOrCim(LRM_SetZozoviParam, RRM_SetZozoviParam, CIM_SetZozoviParam);
}

// ---- DCB and FIP

// Reads two further settings of the adapter's FCoE chip: its flow control and its mode of DCBX.
RM_STATUS RM_CEE_GetAddlParams(HBA_NAME host, HBA_NAME port, RM_CEE_ADDL_PARAMS* params)
{
    return Call(host, port, params)
        .runLocalRemoteOrCim(LRM_CEE_GetAddlParams, RRM_CEE_GetAddlParams, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// Reads the priority groups of the adapter's FCoE chip.
RM_STATUS RM_GetEtsPgInfo(HBA_NAME host, HBA_NAME port, RM_ETS_PG_INFO* info)
{
    return Call(host, port, info).runLocalRemoteOrCim(LRM_GetEtsPgInfo, RRM_GetEtsPgInfo, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// Changes the priority groups of the adapter's FCoE chip.
RM_STATUS RM_SetEtsPgInfo(HBA_NAME host, HBA_NAME port, const RM_ETS_PG* groups)
{
    return Call(host, port, groups)
        .runLocalRemoteOrCim(LRM_SetEtsPgInfo, RRM_SetEtsPgInfo, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_GetFcoeFipParams(HBA_NAME host, HBA_NAME port, RM_CHIP_FIP_PARAMS* params)
{
    return Call(host, port, params)
        .runLocalRemoteOrCim(LRM_GetFcoeFipParams, RRM_GetFcoeFipParams, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_SetFcoeFipParams(HBA_NAME host, HBA_NAME port, const RM_CHIP_FIP_PARAMS* params)
{
    return Call(host, port, params)
        .runLocalRemoteOrCim(LRM_SetFcoeFipParams, RRM_SetFcoeFipParams, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_GetFcfList(HBA_NAME host, HBA_NAME port, RM_CHIP_FCF_LIST* list)
{
    if (!list || list->count < 1 || list->count > RM_CHIP_MOST_FCFS)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, list).runLocalOrRemote(LRM_GetFcfList, RRM_GetFcfList);
}

// ---- Firmware

static std::optional<uint32_t> readChipFirmwareVersion(HBA_NAME host, HBA_NAME port)
{
    ZozoviParams params;
    return RM_GetZozoviParams(host, port, &params) == RM_STATUS_OK ? std::optional(params.FwVersion) : std::nullopt;
}

// Waits until the parameters of the FCoE chip can be read again after its restart. If a remote host does not reply, the
// last read can finish long after the deadline.
static RM_STATUS waitForChipRestart(HBA_NAME host, HBA_NAME port, ZozoviParams& params)
{
    const auto deadline = std::chrono::steady_clock::now() + (isLocalPort(port) ? 30s : 120s);
    for (;;) {
        const RM_STATUS status = RM_GetZozoviParams(host, port, &params);
        if (status == RM_STATUS_OK)
            return status;
        std::this_thread::sleep_for(5s);
        if (std::chrono::steady_clock::now() >= deadline)
            return status;
    }
}

// Downloads firmware to the FCoE chip of an adapter, and waits until this chip has restarted. RM_STATUS_ERROR can mean
// that the chip is restarting, or that it has refused the firmware. Then only a new version shows success.
static RM_STATUS downloadToChipAndWait(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags)
{
    const std::optional<uint32_t> versionBefore = readChipFirmwareVersion(host, port);
    const RM_STATUS status = RM_ZozoviDownloadUNIX(host, port, file, flags);
    const bool isResultUnclear = status == RM_STATUS_ERROR;
    if (status != RM_STATUS_OK && !isResultUnclear && !canMeanLostReply(status))
        return status;
    ZozoviParams after;
    if (const RM_STATUS failure = waitForChipRestart(host, port, after))
        return failure;
    const bool hasNewVersion = versionBefore && after.FwVersion != *versionBefore;
    const bool isDownloaded = !isResultUnclear || hasNewVersion;
    return after.FwType == ZOZOVI_FW_OPERATIONAL && isDownloaded ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// Downloads firmware to the FCoE chip of an adapter. Waits until the chip has restarted, except with the flag
// DOWNLOAD_NO_WAIT. This flag has no effect for a CIM host.
RM_STATUS RM_ZozoviDownloadA(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags)
{
    if (isCimHost(host)) {
        const RM_STATUS status = CIM_CEEUpgradeFirmware(host, port, file);
        constexpr std::chrono::seconds RESTART_TIME = 15s;
        if (status == RM_STATUS_OK)
            std::this_thread::sleep_for(RESTART_TIME);
        return status;
    }
    flags |= DOWNLOAD_TO_CHIP;
    if (flags & DOWNLOAD_NO_WAIT)
        return RM_ZozoviDownloadUNIX(host, port, file, flags);
    return MapZozoviFwDownloadStatus(downloadToChipAndWait(host, port, file, flags));
}

RM_STATUS RM_ZozoviDownloadW(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags)
{
    // Although the name ends with W, the file name does not consist of wide characters.
    return RM_ZozoviDownloadA(host, port, file, flags);
}

// ---- Maintenance

// Returns whether a remote host can run a command of the maintenance console. The request contains only the number of
// the command. It has no fields for the arguments, so the remote host uses 0 for each of them.
static bool canRunOnRemoteHost(uint32_t test, bool hasArguments)
{
    constexpr uint32_t WRITE_MEMORY = 6, WRITE_MAC_ADDRESSES = 7, SET_LOOPBACK = 8, RUN_DIAGNOSTICS = 9;
    if (test == WRITE_MAC_ADDRESSES)
        return false;  // the remote host would erase the MAC addresses of the chip
    const bool changesChipByArguments = test == WRITE_MEMORY || test == SET_LOOPBACK || test == RUN_DIAGNOSTICS;
    return !changesChipByArguments || !hasArguments;
}

// Runs a command of the maintenance console of the adapter's FCoE chip.
RM_STATUS RM_ZozoviTest(HBA_NAME host, HBA_NAME port, uint32_t test, uint32_t address, uint32_t count, uint32_t value1,
                        uint32_t value2, uint32_t value3, uint32_t value4)
{
    const bool hasArguments = address || count || value1 || value2 || value3 || value4;
    return dispatchByPort(
        port, [&] { return LRM_ZozoviTest(port, test, address, count, value1, value2, value3, value4); },
        [&] {
            return canRunOnRemoteHost(test, hasArguments) ? RRM_ZozoviTest(host, port, test)
                                                          : RM_STATUS_ERROR_NOT_SUPPORTED;
        });
}
