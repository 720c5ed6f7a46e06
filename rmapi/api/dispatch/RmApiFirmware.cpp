// The public functions for firmware (see Dispatch.h). The functions that download firmware also wait until the download
// has finished.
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
#include "common/security/FirmwareFiles.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/cna/mal/MalTexts.h"
#include "rmapi/firmware/Repository.h"
#include "rmapi/firmware/Verification.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiDiagTests.h"
#include "rmapi/remote/requests/RrmApiFiles.h"
#include "rmapi/remote/requests/RrmApiFirmware.h"
#include "rmapi/remote/transport/AddressTable.h"
#include "rmapi/remote/transport/OobTransport.h"

using namespace std::chrono_literals;

// ---- Verification

RM_STATUS RM_VerifyFirmwareA(HBA_NAME host, HBA_NAME port, const char* path)
{
    // See PortQueries. CIM hosts are not supported, so checkPortFirst fails for them.
    return verifyFirmwareFile(
        port, path,
        {.checkPortFirst = [&] { return isCimHost(host) ? CIM_VerifyFirmwareA(host, port) : RM_STATUS_OK; },
         .readFeature = [&](auto... arguments) { return RM_GetHBAFeature(host, port, arguments...); },
         .readAttributes = [&](auto... arguments) { return RM_GetHBAAttributes(host, port, arguments...); },
         .usesCheckForConvergedAdapters = true,
         .sraFailureTrace = "[RM_VerifyFirmwareA] RM_GetSra != RM_STATUS_OK: "});
}

RM_STATUS RM_VerifyFirmwareW(HBA_NAME host, HBA_NAME port, const char* path)
{
    // Although the name ends with W, the path does not consist of wide characters.
    return RM_VerifyFirmwareA(host, port, path);
}

// ---- Files

// Builds the name with which this host opens a firmware file. Normally, this is the name of the file in the repository,
// the folder in which this host keeps copies of firmware files.
static RM_STATUS buildLocalFileName(const char* file, std::string& name)
{
    // A host with a read-only root file system has no repository. So `name` must be the path of the original file,
    // which buildFirmwareFilePath() returns in this case.
    if (IsReadOnlyFS())
        return buildFirmwareFilePath(file, name);
    return convertPathToRepositoryFileName(file, name);
}

// Sends a firmware file to the host of a port. `resourceName` is the new name on that host, and `localName` the name on
// this host.
RM_STATUS RM_SendHBAFileUNIX(HBA_NAME host, HBA_NAME port, const char* resourceName, const char* localName)
{
    if (isLocalPort(port))
        return RM_STATUS_OK;  // the file is already on the host of the port
    std::string localFile, remoteFile;
    if (const RM_STATUS failure = buildLocalFileName(localName, localFile))
        return failure;
    if (const RM_STATUS failure = convertPathToRepositoryFileName(resourceName, remoteFile))
        return failure;
    return RRM_SendSoftwareResource(host, port, remoteFile.c_str(), localFile.c_str(), nullptr);
}

RM_STATUS RM_SendHBAFileA(HBA_NAME host, HBA_NAME port, const char* source, const char* destination)
{
    // A CIM host has no agent that could receive the file. A host with the address 127.0.0.1 is this host, which
    // already has the file.
    if (isCimHost(host) || IsProxyLocalhost(host))
        return RM_STATUS_OK;
    return RM_SendHBAFileUNIX(host, port, destination, source);  // this function takes the names in the opposite order
}

RM_STATUS RM_SendHBAFileW(HBA_NAME host, HBA_NAME port, const char* source, const char* destination)
{
    // Although the name ends with W, the file names do not consist of wide characters.
    return RM_SendHBAFileA(host, port, source, destination);
}

// Does nothing: RRM_CreateSoftwareResource() ignores its arguments, and returns RM_STATUS_OK.
RM_STATUS RM_CreateSoftwareResource(HBA_NAME host, uint64_t unused1, uint64_t unused2)
{
    return RRM_CreateSoftwareResource(host, unused1, unused2);
}

// ---- Downloads

static constexpr std::chrono::seconds PAUSE = 5s;  // the time between two requests while a download is running
static constexpr int MAX_LOCAL_SECONDS = 60, MAX_REMOTE_SECONDS = 360;

// Waits until a download on a remote host has finished, and returns its status. The agent runs the download as a
// diagnostic test, whose results contain the status.
static RM_STATUS waitForRemoteDownload(HBA_NAME host, HBA_NAME port, uint32_t handle)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_REMOTE_SECONDS);
    rm_diag_results results{};
    const auto hasFinished = [&] {
        return results.DiagState == RM_DIAG_STATE_COMPLETE || results.DiagState == RM_DIAG_STATE_CANCELED;
    };
    while (!hasFinished() && std::chrono::steady_clock::now() + PAUSE < deadline) {
        std::this_thread::sleep_for(PAUSE);
        const RM_STATUS status = RRM_DiagGetResults(host, port, handle, &results);
        trace(TRACE_ADAPTER, "[RM_DownloadFirmwareA] RRM_DiagGetResults: ret=%d, diag_state=%d\n", status,
              results.DiagState);
        if (status == OOB_NOT_RUNNING && !waitForLibraryStart())
            return status;
    }
    RM_STATUS status = RM_STATUS_ERROR_RESPONSE_TIMEOUT;
    if (hasFinished())
        status = results.DiagState == RM_DIAG_STATE_COMPLETE ? results.AddlErrInfo : RM_STATUS_ERROR;
    trace(TRACE_ADAPTER, "[RM_DownloadFirmwareA] RRM_DiagGetResults loop done: status=%d\n", status);
    return status;
}

// Waits until the adapter replies again after a successful download. `status` is the result of the download. After a
// failure, or if `flags` contains DOWNLOAD_NO_WAIT, returns this status at once.
static RM_STATUS waitForRestart(HBA_NAME host, HBA_NAME port, RM_STATUS status, uint32_t flags, int maxSeconds)
{
    // After a timeout, wait as after a success: the reply may have been lost when the adapter restarted.
    const bool hasFailed = status != RM_STATUS_OK && !canMeanLostReply(status);
    if (flags & DOWNLOAD_NO_WAIT || hasFailed)
        return status;
    if (status != RM_STATUS_OK)
        trace(TRACE_ADAPTER, "[RM_DownloadFirmwareA]RM_STATUS_ERROR_OOB_TIMEOUT. status=%d. Reset to 0.\n", status);
    return waitForAdapter(host, port, maxSeconds,
                          {.first = 0s,
                           .interval = PAUSE,
                           .traceFormat = "[RM_DownloadFirmwareA]Calling RM_QueryHBA: status=%d. Reset to 0.\n"});
}

// These attributes contain firmware versions. If one of them changes, a download was successful.
static constexpr uint16_t VERSION_TAGS[] = {
    FirmwareVersion, FirmwareVersionOnFlash, BootCodeVersion, Sli1FwName, Sli2FwName, Sli3FwName};
enum : size_t { RUNNING, IN_FLASH };  // the indices of the first two VERSION_TAGS
using Versions = std::array<std::string, std::size(VERSION_TAGS)>;

// Reads the firmware versions of an adapter, and returns the status of the read. If the adapter does not report a
// version, or if the read fails, the text is empty.
static RM_STATUS readFirmwareVersions(HBA_NAME host, HBA_NAME port, Versions& versions)
{
    uint32_t block[1024], size = sizeof block;
    versions = {};
    const RM_STATUS status = RM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
    if (status == RM_STATUS_OK)
        std::ranges::transform(VERSION_TAGS, versions.begin(),
                               [&](uint16_t tag) { return std::string(AttributeValues(block, size).text(tag)); });
    std::ranges::replace(versions, MAL_NOT_AVAILABLE, "");  // converged adapters report this text if a read has failed
    return status;
}

// Returns true if one of the versions has changed. An empty text is a version that could not be read, so ignore it.
static bool hasNewFirmwareVersion(const Versions& before, const Versions& now)
{
    for (size_t i = 0; i < now.size(); ++i)
        if (!before[i].empty() && !now[i].empty() && before[i] != now[i])
            return true;
    return false;
}

// Waits for the next query. Returns false at once if the deadline would pass meanwhile.
static bool pauseBefore(std::chrono::steady_clock::time_point deadline)
{
    if (std::chrono::steady_clock::now() + PAUSE >= deadline)
        return false;
    std::this_thread::sleep_for(PAUSE);
    return true;
}

// Downloads firmware with the older of two requests (see downloadFirmwareToRemotePort()). The agent replies only after
// the whole download, so the request can end with a timeout. Then only a new firmware version shows success: the agent
// also replies to queries during a download, and after a failed one.
//
// Returns RM_STATUS_ERROR_REBOOT_REQUIRED if the new firmware is in flash, but the adapter does not start it within
// MAX_RESTART_SECONDS.
static RM_STATUS downloadFirmwareWithOlderRequest(HBA_NAME host, HBA_NAME port, const char* name, uint32_t flags)
{
    if (flags & DOWNLOAD_NO_WAIT)
        return RRM_DownloadFirmware(host, port, name, flags);
    Versions before, versions;
    readFirmwareVersions(host, port, before);
    if (before == Versions{})
        readFirmwareVersions(host, port, before);  // try again: the first request may have been lost
    const RM_STATUS status = RRM_DownloadFirmware(host, port, name, flags);
    if (!canMeanLostReply(status))
        return waitForRestart(host, port, status, flags, MAX_REMOTE_SECONDS);

    // Wait until a new version shows that the firmware is in flash.
    auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_REMOTE_SECONDS);
    readFirmwareVersions(host, port, versions);
    while (!hasNewFirmwareVersion(before, versions)) {
        if (!pauseBefore(deadline))
            return status;
        if (readFirmwareVersions(host, port, versions) == OOB_NOT_RUNNING && !waitForLibraryStart())
            return OOB_NOT_RUNNING;
    }
    const bool reportsVersionInFlash = !before[IN_FLASH].empty();
    if (!reportsVersionInFlash)
        return RM_STATUS_OK;  // an older adapter: its new version is sufficient

    // Wait until the adapter has restarted, and runs the version in its flash.
    deadline = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_RESTART_SECONDS);
    while (versions[RUNNING].empty() || versions[RUNNING] != versions[IN_FLASH]) {
        if (!pauseBefore(deadline))
            return RM_STATUS_ERROR_REBOOT_REQUIRED;
        if (readFirmwareVersions(host, port, versions) == OOB_NOT_RUNNING && !waitForLibraryStart())
            return OOB_NOT_RUNNING;
    }
    return RM_STATUS_OK;
}

// Returns whether the agent of this host would download a file that a reader has put in the place of the imported file
// (see FirmwareFiles.h). Programs without root reach the ports of this host through this agent. The agent itself does
// not know who has imported a file.
static bool wouldAgentOfThisHostUseReplacedFile(HBA_NAME host, const std::string& name)
{
    return IsProxyLocalhost(host) && hasReaderReplacedImportedFile(clientRepository + name);
}

static RM_STATUS downloadFirmwareToRemotePort(HBA_NAME host, HBA_NAME port, const char* name, uint32_t flags)
{
    if (wouldAgentOfThisHostUseReplacedFile(host, name))
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    // RRM_DiagDownloadFirmware() sends a newer request, which does not support flags. Older agents reject this request.
    if (flags == 0) {
        uint32_t handle = 0;
        const RM_STATUS status = RRM_DiagDownloadFirmware(host, port, name, flags, &handle);
        if (status != RM_STATUS_ERROR_NOT_SUPPORTED)
            return status == RM_STATUS_OK ? waitForRemoteDownload(host, port, handle) : status;
    }
    // The trace calls the flags "Ccw".
    trace(TRACE_ADAPTER, "[RM_DownloadFirmwareA] Using old way to download, Ccw=%x\n", flags);
    return downloadFirmwareWithOlderRequest(host, port, name, flags);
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

    // Normally, the file is in the repository, and only its name is used. A host with a read-only root file system has
    // no repository, so it needs the whole path.
    std::string name = file;
    uint32_t readOnlyRoot = 0;
    if (RM_GetHBAFeature(host, port, FEATURE_READ_ONLY_ROOT, &readOnlyRoot) != RM_STATUS_OK || readOnlyRoot != 1) {
        if (const RM_STATUS failure = convertPathToRepositoryFileName(file, name))
            return failure;
    }
    const auto downloadToLocalPort = [&] {
        const RM_STATUS status = LRM_DownloadFirmware(port, name.c_str(), flags);
        return waitForRestart(host, port, status, flags, MAX_LOCAL_SECONDS);
    };
    return dispatchByPort(port, downloadToLocalPort,
                          [&] { return downloadFirmwareToRemotePort(host, port, name.c_str(), flags); });
}

RM_STATUS RM_DownloadFirmwareW(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags)
{
    // Although the name ends with W, the file name does not consist of wide characters.
    return RM_DownloadFirmwareA(host, port, file, flags);
}

// Like RM_DownloadFirmwareA(), but does not wait after the download until the adapter replies again.
RM_STATUS RM_DownloadFirmwareUNIX(HBA_NAME host, HBA_NAME port, const char* path, uint32_t flags)
{
    // For a local port, this host must find the firmware file. A remote host only needs the name of the file in its
    // repository.
    std::string name;
    const auto buildName = isLocalPort(port) ? buildLocalFileName : convertPathToRepositoryFileName;
    if (const RM_STATUS failure = buildName(path, name))
        return failure;
    return Call(host, port, name.c_str(), flags)
        .require(!wouldAgentOfThisHostUseReplacedFile(host, name), RM_STATUS_ERROR_OPENING_RESOURCE)
        .runLocalOrRemote(LRM_DownloadFirmware, RRM_DownloadFirmware);
}

// Downloads firmware to the FCoE chip of an adapter, and does not wait until the chip has restarted.
RM_STATUS RM_ZozoviDownloadUNIX(HBA_NAME host, HBA_NAME port, const char* path, uint32_t flags)
{
    // For a local port, this host must find the firmware file. A remote host only needs the name of the file in its
    // repository.
    const bool isLocal = isLocalPort(port);
    std::string name;
    if (const RM_STATUS failure =
            isLocal ? buildFirmwareFilePath(path, name) : convertPathToRepositoryFileName(path, name))
        return failure;
    if (wouldAgentOfThisHostUseReplacedFile(host, name))
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    flags |= DOWNLOAD_TO_CHIP;
    return isLocal ? LRM_ZozoviDownload(port, name.c_str(), flags)
                   : RRM_ZozoviDownload(host, port, name.c_str(), flags);
}

// `valueForAgent` is sent with the request. Only the agent of the remote host knows its meaning.
RM_STATUS RM_UpgradeFirmwareA(HBA_NAME host, HBA_NAME valueForAgent, HBA_NAME port, const char* file, void*, void*)
{
    constexpr uint32_t FLAG = 1;  // a part of the request; its meaning is unknown
    if (!IsDovoveHBA(&port))
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    return RRM_UpgradeFirmware(host, valueForAgent, port, file, FLAG);
}

RM_STATUS RM_UpgradeFirmwareW(HBA_NAME host, HBA_NAME valueForAgent, HBA_NAME port, const char* file, void* unused1,
                              void* unused2)
{
    // Although the name ends with W, the file name does not consist of wide characters.
    return RM_UpgradeFirmwareA(host, valueForAgent, port, file, unused1, unused2);
}
