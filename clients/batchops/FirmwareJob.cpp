#include "clients/batchops/FirmwareJob.h"

#include <algorithm>

#include "RmAttributes.h"
#include "RmChip.h"
#include "RmFirmware.h"
#include "common/CallResults.h"

// Imports the file into the repository of this host. If another job is using a different file of this name, the import
// follows at the beginning of the first phase.
void CBOE_FwDl_Job::ReadOrImportFile(const char* fileName)
{
    m_FileName = fileName;
    m_NameReservation.emplace(m_FileName);
    if (!ReserveFileName())
        return;
    ImportFileUnlessInRepository();
    ReleaseFileName();
}

// Imports the file, unless the repository still contains it. After an import, the file must also be copied to all
// remote hosts again, so the function clears their copyStatus.
void CBOE_FwDl_Job::ImportFileUnlessInRepository()
{
    // All jobs share a table of file names. It shows whether another job has replaced the file in the repository.
    const bool mustCopyFile = m_NameReservation->TestAndClearMustCopyFile();
    if (!mustCopyFile)
        return;
    if (m_NameReservation->HasLocalFile())  // otherwise m_FileName is the name of a file in the repository
        m_ImportStatus = RM_ImportHBAFileA(m_FileName.c_str());
    m_HostList.SelectFirstEntry();
    while (CBoeHost* host = m_HostList.GetNextEntry())
        host->copyStatus.clear();
}

size_t CBOE_FwDl_Job::CountRemoteHosts()
{
    const bool hasLocalHost = m_HostList.GetHostEntry(BOE_LOCAL_HOST) != nullptr;
    return m_HostList.GetCount() - (hasLocalHost ? 1 : 0);
}

bool CBOE_FwDl_Job::ReportFirmwareEvent(BOE_CALLBACK_REASON reason, RM_STATUS status, const CBoeHost& host,
                                        const HBA_NAME& port)
{
    BOE_CALLBACK_RECORD record = CreateCallbackRecord(host, port);
    record.status = int32_t(status);
    return ReportEventToCallback(reason, record);
}

// Returns true if the job skips this host. The job does so after it has reported to the callback that the file could
// not be copied to the host.
static bool isExcludedFromDownload(const CBoeHost& host)
{
    return !host.DoDownload();
}

// ---- Copying the file to remote hosts

void CBOE_FwDl_Job::CopyFirmwareToRemoteHosts(bool silently)
{
    ImportFileUnlessInRepository();
    const size_t workers = CountRemoteHosts();
    ForEachHost(workers, [&](CBoeHost& host) {  // the lambda also receives the local host
        if (host.IsLocal())
            return;
        host.copyStatus.clear();
        CopyFwFile(host, silently);
    });
}

// Copies the file to the remote hosts that were added after the last copy, or to all remote hosts if another job may
// have replaced the file.
void CBOE_FwDl_Job::CopyFirmwareToHostsThatLackIt()
{
    ImportFileUnlessInRepository();  // clears copyStatus of all hosts if they need the file again
    const auto lacksFile = [](const CBoeHost& host) {
        const auto needsCopy = [&](const CBoeHbaInfo& port) { return !host.copyStatus.contains(port.proxyAddress); };
        return !host.IsLocal() && !isExcludedFromDownload(host) && std::ranges::any_of(host.GetHostData(), needsCopy);
    };
    size_t hostsWithoutFile = 0;
    m_HostList.SelectFirstEntry();
    while (const CBoeHost* host = m_HostList.GetNextEntry())
        hostsWithoutFile += lacksFile(*host) ? 1 : 0;
    constexpr bool SILENTLY = true;
    const size_t workers = hostsWithoutFile;
    ForEachHost(workers, [&](CBoeHost& host) {  // the lambda also receives the hosts that have the file
        if (lacksFile(host))
            CopyFwFile(host, SILENTLY);
    });
}

// Copies the firmware file to a remote host: to each proxyAddress of its ports that has no copyStatus yet. If silently
// is set, the callback receives no events for this.
void CBOE_FwDl_Job::CopyFwFile(CBoeHost& host, bool silently)
{
    const char* const file = m_FileName.c_str();
    if (!silently)
        ReportFirmwareEvent(BOE_CB_COPY_START, RM_STATUS_OK, host);
    for (const CBoeHbaInfo& port : host.GetHostData()) {
        if (host.copyStatus.contains(port.proxyAddress))
            continue;
        if (!CheckThreadExec())  // waits while the job is paused; returns false if it was cancelled
            return;
        // RM_SendHBAFileA() accepts any port of the host. It sends the file that ImportFileUnlessInRepository() has
        // imported into the repository of this host. If the import has failed, there is nothing to send.
        host.copyStatus[port.proxyAddress] =
            m_ImportStatus ? m_ImportStatus : RM_SendHBAFileA(port.proxyAddress, port.hbaAddress, file, file);
    }
    // If the job was paused meanwhile, it reports the result only after the pause. A cancelled job reports no result.
    if (silently || !CheckThreadExec())
        return;
    // If several hosts have this name, and only some of them have received the file, the copy counts as successful.
    // DoHbaDownload() then reports the failure for each port of the others.
    const bool hasCopy = std::ranges::any_of(host.copyStatus, [](auto& copy) { return copy.second == RM_STATUS_OK; });
    const RM_STATUS status = hasCopy ? RM_STATUS_OK : host.copyStatus[host.GetHostData().begin()->proxyAddress];
    const bool isReported = ReportFirmwareEvent(status ? BOE_CB_COPY_FAILED : BOE_CB_COPY_SUCCESS, status, host);
    // Skip the host only if its failure has been reported. Otherwise DoHbaDownload() reports the failure later, for
    // each port of the host.
    if (isReported && status != RM_STATUS_OK)
        host.VoidDownload();
}

// ---- Writing the firmware

// Writes the firmware to the ports of all hosts: first to those of the remote hosts, and then to those of this host.
void CBOE_FwDl_Job::DoBatchDownload()
{
    CopyFirmwareToHostsThatLackIt();
    const size_t workers = CountRemoteHosts();
    // ForEachHost() passes all hosts of the job to the lambda, also the local host.
    ForEachHost(workers, [&](const CBoeHost& host) {
        if (!host.IsLocal() && !isExcludedFromDownload(host))
            WriteFirmwareOrParamsToPorts(host);
    });
    DownloadLocalHost();
}

// Writes the firmware to the ports of this host. This happens last, because remote hosts may be reached through these
// ports.
void CBOE_FwDl_Job::DownloadLocalHost()
{
    const size_t workers = m_HostList.GetCount() - CountRemoteHosts();  // 1, or 0 if the job has no local ports
    ForEachHost(workers, [&](const CBoeHost& host) {                    // the lambda also receives the remote hosts
        if (host.IsLocal())
            WriteFirmwareOrParamsToPorts(host);
    });
}

// Writes the firmware from the repository of the host to this port, and reports the start and the result.
void CBOE_FwDl_Job::DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host)
{
    ReportFirmwareEvent(BOE_CB_FWDL_START, RM_STATUS_OK, host, port.hbaAddress);
    if (!CheckThreadExec())  // waits while the job is paused; returns false if it was cancelled
        return;
    // If the import on this host or the copy to the remote host has failed, the repository may contain an older file of
    // the same name. So write nothing to the port.
    const auto copy = host.copyStatus.find(port.proxyAddress);  // the local host needs no copy, and has no copyStatus
    const RM_STATUS statusOfCopy = copy == host.copyStatus.end() ? RM_STATUS_OK : copy->second;
    const RM_STATUS copyStatus = m_ImportStatus ? m_ImportStatus : statusOfCopy;
    const bool isFileMissing = copyStatus != RM_STATUS_OK && !CanDownloadWithoutRepository(port);
    const RM_STATUS status = isFileMissing ? copyStatus : DownloadFirmware(port);
    // If the job was paused meanwhile, it reports the result only after the pause. A cancelled job reports no result.
    if (!CheckThreadExec())
        return;
    // ConvertDownloadStatusToEvent() expects the status of a download, so do not pass copyStatus to it.
    const BOE_CALLBACK_REASON reason =
        isFileMissing ? BOE_CALLBACK_REASON{BOE_CB_FWDL_FAILED} : ConvertDownloadStatusToEvent(status);
    ReportFirmwareEvent(reason, status, host, port.hbaAddress);
}

bool CBOE_FwDl_Job::CanDownloadWithoutRepository(const CBoeHbaInfo& port) const
{
    // A host with a read-only root file system has no repository. It reads the firmware from its own file with the path
    // m_FileName.
    return supportsFeature(port.proxyAddress, port.hbaAddress, FEATURE_READ_ONLY_ROOT);
}

RM_STATUS CBOE_FwDl_Job::DownloadFirmware(const CBoeHbaInfo& port) const
{
    constexpr uint32_t NO_FLAGS = 0;
    return RM_DownloadFirmwareA(port.proxyAddress, port.hbaAddress, m_FileName.c_str(), NO_FLAGS);
}

BOE_CALLBACK_REASON CBOE_FwDl_Job::ConvertDownloadStatusToEvent(RM_STATUS status) const
{
    switch (status) {
        case RM_STATUS_OK:
            return BOE_CB_FWDL_SUCCESS;
        case RM_STATUS_ERROR_REBOOT_REQUIRED:
            return BOE_CB_FWDL_REBOOT_REQUIRED;
        case RM_STATUS_ERROR_INT_REBOOT_REQ:  // the host must restart, and the same file must then be written again
            return BOE_CB_FWDL_DOWNLOAD_TWICE;
        case RM_STATUS_CHANGES_WAIT:
            return BOE_CB_FWDL_RESET_PENDING;
        default:
            return BOE_CB_FWDL_FAILED;
    }
}

// ---- The FCoE chip

RM_STATUS CBOE_ZozoviFwDl_Job::DownloadFirmware(const CBoeHbaInfo& port) const
{
    return RM_ZozoviDownloadA(port.proxyAddress, port.hbaAddress, m_FileName.c_str(), DOWNLOAD_TO_CHIP);
}

BOE_CALLBACK_REASON CBOE_ZozoviFwDl_Job::ConvertDownloadStatusToEvent(RM_STATUS status) const
{
    return status == RM_STATUS_OK ? BOE_CB_FWDL_SUCCESS : BOE_CB_FWDL_FAILED;
}
