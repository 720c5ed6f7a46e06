#include "clients/batchops/FirmwareJob.h"

#include "RmAttributes.h"
#include "RmChip.h"
#include "RmFirmware.h"
#include "common/CallAnswers.h"

// While another job works with a file of that name, the import is left to the first phase.
void CBOE_FwDl_Job::PrepareFile(const char* fileName)
{
    m_FileName = fileName;
    m_Name.emplace(m_FileName);
    if (!ReserveForPhase())
        return;
    ImportFileIfChanged();
    ReleaseAfterPhase();
}

// Unless it is still the one that the repositories have under its name.
void CBOE_FwDl_Job::ImportFileIfChanged()
{
    if (!m_Name->HasNewFileSinceLastCall())
        return;
    if (m_Name->HasLocalFile())
        m_ImportStatus = RM_ImportHBAFileA(m_FileName.c_str());
    m_HostList.SelectFirstEntry();
    while (CBoeHost* host = m_HostList.GetNextEntry())
        host->copyStatus.reset();
}

size_t CBOE_FwDl_Job::CountRemoteHosts()
{
    return m_HostList.GetCount() - (m_HostList.GetHostEntry(BOE_LOCAL_HOST) ? 1 : 0);
}

bool CBOE_FwDl_Job::ReportStatus(BOE_CALLBACK_REASON reason, RM_STATUS status, const CBoeHost& host,
                                 const HBA_NAME& port)
{
    BOE_CALLBACK_RECORD record = CreateRecord(host, port);
    record.status = int32_t(status);
    return Report(reason, record);
}

// ---- Copying

void CBOE_FwDl_Job::PreExecute(bool silently)
{
    ImportFileIfChanged();
    ForEachHost(CountRemoteHosts(), [&](CBoeHost& host) {
        if (!host.IsLocal())
            CopyFwFile(host, silently);
    });
}

// To hosts that came after the last copies, and to all when another file had the name since.
void CBOE_FwDl_Job::CopyToHostsWithoutFile()
{
    ImportFileIfChanged();
    const auto lacksFile = [](const CBoeHost& host) {
        return !host.IsLocal() && host.DoDownload() && !host.copyStatus;
    };
    size_t lacking = 0;
    m_HostList.SelectFirstEntry();
    while (const CBoeHost* host = m_HostList.GetNextEntry())
        lacking += lacksFile(*host);
    ForEachHost(lacking, [&](CBoeHost& host) {
        if (lacksFile(host))
            CopyFwFile(host, true);
    });
}

void CBOE_FwDl_Job::CopyFwFile(CBoeHost& host, bool silently)
{
    if (!silently)
        ReportStatus(BOE_CB_COPY_START, RM_STATUS_OK, host);
    if (!CheckThreadExec())
        return;
    const CBoeHbaInfo& port = *host.GetHostData().begin();
    const char* const file = m_FileName.c_str();
    const RM_STATUS failed =
        m_ImportStatus ? m_ImportStatus : RM_SendHBAFileA(port.proxyAddress, port.hbaAddress, file, file);
    host.copyStatus = failed;
    if (silently || !CheckThreadExec())
        return;
    // A failure that nobody has heard of is told with each of the host's ports.
    if (ReportStatus(failed ? BOE_CB_COPY_FAILED : BOE_CB_COPY_SUCCESS, failed, host) && failed)
        host.VoidDownload();
}

// ---- Writing

void CBOE_FwDl_Job::DoBatchDownload()
{
    CopyToHostsWithoutFile();
    ForEachHost(CountRemoteHosts(), [&](const CBoeHost& host) {
        if (!host.IsLocal() && host.DoDownload())
            DownloadHost(host);
    });
    DownloadLocalHost();
}

// Last, since the others may be reached through its adapters.
void CBOE_FwDl_Job::DownloadLocalHost()
{
    ForEachHost(m_HostList.GetCount() - CountRemoteHosts(), [&](const CBoeHost& host) {
        if (host.IsLocal())
            DownloadHost(host);
    });
}

void CBOE_FwDl_Job::DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host)
{
    ReportStatus(BOE_CB_FWDL_START, RM_STATUS_OK, host, port.hbaAddress);
    if (!CheckThreadExec())
        return;
    // Where the file did not arrive, the repository may hold an older one of its name.
    const RM_STATUS missing = m_ImportStatus ? m_ImportStatus : host.copyStatus.value_or(RM_STATUS_OK);
    const bool isMissing = missing && !BypassesRepository(port);
    const RM_STATUS status = isMissing ? missing : Download(port);
    if (CheckThreadExec())
        ReportStatus(isMissing ? BOE_CALLBACK_REASON{BOE_CB_FWDL_FAILED} : GetCallbackReason(status), status, host,
                     port.hbaAddress);
}

bool CBOE_FwDl_Job::BypassesRepository(const CBoeHbaInfo& port) const
{
    return supportsFeature(port.proxyAddress, port.hbaAddress, FEATURE_READ_ONLY_ROOT);
}

RM_STATUS CBOE_FwDl_Job::Download(const CBoeHbaInfo& port) const
{
    return RM_DownloadFirmwareA(port.proxyAddress, port.hbaAddress, m_FileName.c_str(), 0);
}

BOE_CALLBACK_REASON CBOE_FwDl_Job::GetCallbackReason(RM_STATUS status) const
{
    switch (status) {
        case RM_STATUS_OK:
            return BOE_CB_FWDL_SUCCESS;
        case RM_STATUS_ERROR_REBOOT_REQUIRED:
            return BOE_CB_FWDL_REBOOT_REQUIRED;
        case RM_STATUS_ERROR_INT_REBOOT_REQ:
            return BOE_CB_FWDL_DOWNLOAD_TWICE;
        case RM_STATUS_CHANGES_WAIT:
            return BOE_CB_FWDL_RESET_PENDING;
        default:
            return BOE_CB_FWDL_FAILED;
    }
}

// ---- The FCoE chip

RM_STATUS CBOE_ZozoviFwDl_Job::Download(const CBoeHbaInfo& port) const
{
    return RM_ZozoviDownloadA(port.proxyAddress, port.hbaAddress, m_FileName.c_str(), DOWNLOAD_TO_CHIP);
}

BOE_CALLBACK_REASON CBOE_ZozoviFwDl_Job::GetCallbackReason(RM_STATUS status) const
{
    return status == RM_STATUS_OK ? BOE_CB_FWDL_SUCCESS : BOE_CB_FWDL_FAILED;
}
