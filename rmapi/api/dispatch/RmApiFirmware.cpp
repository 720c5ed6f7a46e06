// Firmware: where the calls run, and the waits for a download's end.
#include <algorithm>
#include <array>
#include <chrono>
#include <string>
#include <thread>

#include "RmAttributes.h"
#include "RmDiag.h"
#include "RmFirmware.h"
#include "common/AttributeList.h"
#include "common/HexText.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/cna/mal/MalTexts.h"
#include "rmapi/firmware/Repository.h"
#include "rmapi/firmware/Verification.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiDiagTests.h"
#include "rmapi/remote/requests/RrmApiFiles.h"
#include "rmapi/remote/requests/RrmApiFirmware.h"
#include "rmapi/remote/transport/AddressTable.h"

using namespace std::chrono_literals;

// ---- Verification

RM_STATUS RM_VerifyFirmwareA(HBA_NAME host, HBA_NAME port, const char* path)
{
    return verifyFirmware(port, path,
                          {.first = [&] { return isCimHost(host) ? CIM_VerifyFirmwareA(host, port) : RM_STATUS_OK; },
                           .readFeature = [&](auto... out) { return RM_GetHBAFeature(host, port, out...); },
                           .readAttributes = [&](auto... out) { return RM_GetHBAAttributes(host, port, out...); },
                           .distinguishesConverged = true,
                           .sraFailedText = "[RM_VerifyFirmwareA] RM_GetSra != RM_STATUS_OK: "});
}

RM_STATUS RM_VerifyFirmwareW(HBA_NAME host, HBA_NAME port, const char* path)
{
    return RM_VerifyFirmwareA(host, port, path);
}

// ---- Files

// The name by which this host finds its copy: on a read-only root that is the path of the file itself.
static RM_STATUS nameHereOf(const char* file, std::string& name)
{
    return (IsReadOnlyFS() ? buildRepositoryPath : buildRepositoryName)(file, name);
}

RM_STATUS RM_SendHBAFileUNIX(HBA_NAME host, HBA_NAME port, const char* resourceName, const char* localName)
{
    if (isLocalPort(port))
        return RM_STATUS_OK;
    std::string here, there;
    if (const RM_STATUS refused = nameHereOf(localName, here))
        return refused;
    if (const RM_STATUS refused = buildRepositoryName(resourceName, there))
        return refused;
    return RRM_SendSoftwareResource(host, port, there.c_str(), here.c_str(), nullptr);
}

RM_STATUS RM_SendHBAFileA(HBA_NAME host, HBA_NAME port, const char* source, const char* destination)
{
    if (isCimHost(host) || IsProxyLocalhost(host))
        return RM_STATUS_OK;
    return RM_SendHBAFileUNIX(host, port, destination, source);
}

RM_STATUS RM_SendHBAFileW(HBA_NAME host, HBA_NAME port, const char* source, const char* destination)
{
    return RM_SendHBAFileA(host, port, source, destination);
}

RM_STATUS RM_CreateSoftwareResource(HBA_NAME host, uint64_t first, uint64_t second)
{
    return RRM_CreateSoftwareResource(host, first, second);
}

// ---- Downloads

static constexpr std::chrono::seconds PAUSE = 5s;
static constexpr int LONGEST_HERE = 60, LONGEST_THERE = 360;  // seconds

// The agent runs the download as a test, whose results tell how it has ended.
static RM_STATUS waitForTest(HBA_NAME host, HBA_NAME port, uint32_t handle)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(LONGEST_THERE);
    rm_diag_results results{};
    const auto hasEnded = [&] {
        return results.DiagState == RM_DIAG_STATE_COMPLETE || results.DiagState == RM_DIAG_STATE_CANCELED;
    };
    while (!hasEnded() && std::chrono::steady_clock::now() + PAUSE < end) {
        std::this_thread::sleep_for(PAUSE);
        const RM_STATUS status = RRM_DiagGetResults(host, port, handle, &results);
        trace(TRACE_ADAPTER, "[RM_DownloadFirmwareA] RRM_DiagGetResults: ret=%d, diag_state=%d\n", status,
              results.DiagState);
    }
    RM_STATUS status = RM_STATUS_ERROR_RESPONSE_TIMEOUT;
    if (hasEnded())
        status = results.DiagState == RM_DIAG_STATE_COMPLETE ? results.AddlErrInfo : RM_STATUS_ERROR;
    trace(TRACE_ADAPTER, "[RM_DownloadFirmwareA] RRM_DiagGetResults loop done: status=%d\n", status);
    return status;
}

static RM_STATUS waitForRestart(HBA_NAME host, HBA_NAME port, RM_STATUS status, uint32_t flags, int seconds)
{
    if (flags & DOWNLOAD_NO_WAIT || (status != RM_STATUS_OK && !canMeanRestart(status)))
        return status;
    if (status != RM_STATUS_OK)
        trace(TRACE_ADAPTER, "[RM_DownloadFirmwareA]RM_STATUS_ERROR_OOB_TIMEOUT. status=%d. Reset to 0.\n", status);
    return waitForAdapter(
        host, port, seconds,
        {.first = 0s, .interval = PAUSE, .traceFormat = "[RM_DownloadFirmwareA]Calling RM_QueryHBA: status=%d. Reset to 0.\n"});
}

// Of what the adapter runs, and of what it keeps for its next start. Empty: not told.
static constexpr uint16_t VERSIONS[] = {
    FirmwareVersion, FirmwareVersionOnFlash, BootCodeVersion, Sli1FwName, Sli2FwName, Sli3FwName};
enum : size_t { RUNNING, IN_FLASH };  // the first two
using Versions = std::array<std::string, std::size(VERSIONS)>;

static Versions readVersions(HBA_NAME host, HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;
    Versions versions;
    if (RM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size) == RM_STATUS_OK)
        std::ranges::transform(VERSIONS, versions.begin(),
                               [&](uint16_t tag) { return std::string(AttributeValues(block, size).text(tag)); });
    std::ranges::replace(versions, MAL_NOT_AVAILABLE, "");  // of a converged adapter that could not be read
    return versions;
}

static bool hasChanged(const Versions& before, const Versions& now)
{
    for (size_t i = 0; i < now.size(); ++i)
        if (!before[i].empty() && !now[i].empty() && before[i] != now[i])
            return true;
    return false;
}

// The request waits for the whole download, and may lose its reply to it. An agent that answers again tells nothing
// then: the download may still run, or have broken off in flash. Only new versions show that it has ended well. Whether
// the host has to be rebooted was in the reply, too: it has, unless the adapter soon runs what its flash holds.
static RM_STATUS downloadAtOnceThere(HBA_NAME host, HBA_NAME port, const char* name, uint32_t flags)
{
    if (flags & DOWNLOAD_NO_WAIT)
        return RRM_DownloadFirmware(host, port, name, flags);
    Versions before = readVersions(host, port);
    if (before == Versions{})
        before = readVersions(host, port);  // the host may have been silent for a moment
    const RM_STATUS status = RRM_DownloadFirmware(host, port, name, flags);
    if (!canMeanRestart(status))
        return waitForRestart(host, port, status, flags, LONGEST_THERE);
    auto end = std::chrono::steady_clock::now() + std::chrono::seconds(LONGEST_THERE);
    for (bool isWritten = false;; std::this_thread::sleep_for(PAUSE)) {
        const Versions now = readVersions(host, port);
        if (!isWritten && hasChanged(before, now)) {
            isWritten = true;
            end = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_RESTART_SECONDS);
        }
        const bool runsFlash = !now[RUNNING].empty() && now[RUNNING] == now[IN_FLASH];
        if (isWritten && (runsFlash || before[IN_FLASH].empty()))  // older adapters tell only what they run
            return RM_STATUS_OK;
        if (std::chrono::steady_clock::now() + PAUSE >= end)
            return isWritten ? RM_STATUS_ERROR_REBOOT_REQUIRED : status;
    }
}

static RM_STATUS downloadThere(HBA_NAME host, HBA_NAME port, const char* name, uint32_t flags)
{
    if (flags == 0) {
        uint32_t handle = 0;
        const RM_STATUS status = RRM_DiagDownloadFirmware(host, port, name, 0, &handle);
        if (status != RM_STATUS_ERROR_NOT_SUPPORTED)
            return status == RM_STATUS_OK ? waitForTest(host, port, handle) : status;
    }
    trace(TRACE_ADAPTER, "[RM_DownloadFirmwareA] Using old way to download, Ccw=%x\n", flags);
    return downloadAtOnceThere(host, port, name, flags);
}

RM_STATUS RM_DownloadFirmwareA(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags)
{
    if (!file)
        return RM_STATUS_ERROR_INVALID_ARG;
    trace(TRACE_ADAPTER, "\n[RM_DownloadFirmwareA] ObjectPort = %s\n", hexText(port.wwn, sizeof port.wwn, " ").c_str());
    trace(TRACE_ADAPTER, "[RM_DownloadFirmwareA] Filename: %s\n", file);
    if (!IsDovoveHBA(&port))
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (isCimHost(host))
        return CIM_UpgradeFirmware(host, port, file);

    std::string name = file;
    uint32_t readOnlyRoot = 0;
    if (RM_GetHBAFeature(host, port, FEATURE_READ_ONLY_ROOT, &readOnlyRoot) != RM_STATUS_OK || readOnlyRoot != 1) {
        if (const RM_STATUS refused = buildRepositoryName(file, name))
            return refused;
    }
    return dispatch(
        port,
        [&] {
            return waitForRestart(host, port, LRM_DownloadFirmware(port, name.c_str(), flags), flags, LONGEST_HERE);
        },
        [&] { return downloadThere(host, port, name.c_str(), flags); });
}

RM_STATUS RM_DownloadFirmwareW(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags)
{
    return RM_DownloadFirmwareA(host, port, file, flags);
}

RM_STATUS RM_DownloadFirmwareUNIX(HBA_NAME host, HBA_NAME port, const char* path, uint32_t flags)
{
    std::string name;
    if (const RM_STATUS refused = (isLocalPort(port) ? nameHereOf : buildRepositoryName)(path, name))
        return refused;
    return Call(host, port, name.c_str(), flags).run(LRM_DownloadFirmware, RRM_DownloadFirmware);
}

RM_STATUS RM_ZozoviDownloadUNIX(HBA_NAME host, HBA_NAME port, const char* path, uint32_t flags)
{
    const bool here = isLocalPort(port);
    std::string name;
    if (const RM_STATUS refused = here ? buildRepositoryPath(path, name) : buildRepositoryName(path, name))
        return refused;
    flags |= DOWNLOAD_TO_CHIP;
    return here ? LRM_ZozoviDownload(port, name.c_str(), flags) : RRM_ZozoviDownload(host, port, name.c_str(), flags);
}

RM_STATUS RM_UpgradeFirmwareA(HBA_NAME host, HBA_NAME passed, HBA_NAME port, const char* file, void*, void*)
{
    constexpr uint32_t FLAG = 1;
    if (!IsDovoveHBA(&port))
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    return RRM_UpgradeFirmware(host, passed, port, file, FLAG);
}

RM_STATUS RM_UpgradeFirmwareW(HBA_NAME host, HBA_NAME passed, HBA_NAME port, const char* file, void* unused,
                              void* unused2)
{
    return RM_UpgradeFirmwareA(host, passed, port, file, unused, unused2);
}
