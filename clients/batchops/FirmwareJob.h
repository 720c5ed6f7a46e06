// Jobs that write a firmware file: it is copied to each other host once, then written there, and on this host last.
#pragma once

#include <optional>

#include "clients/batchops/FileName.h"
#include "clients/batchops/Job.h"
#include "common/Settings.h"

class CBOE_FwDl_Job : public CBOE_Job {
protected:
    virtual RM_STATUS Download(const CBoeHbaInfo& port) const;
    virtual BOE_CALLBACK_REASON GetCallbackReason(RM_STATUS status) const;
    // Whether the download does not look into the repository of the port's host.
    virtual bool BypassesRepository(const CBoeHbaInfo& port) const;

    std::string m_FileName;

private:
    void PrepareFile(const char* fileName) override;
    // On a read-only root nothing is copied here, so only other hosts can take one file for another.
    bool ReserveForPhase() override { return (IsReadOnlyFS() && CountRemoteHosts() == 0) || m_Name->Reserve(); }
    void ReleaseAfterPhase() override { m_Name->Release(); }
    bool HasPreExecute() const override { return true; }
    void PreExecute(bool silently) override;
    void DoBatchDownload() override;
    void DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host) override;

    void ImportFileIfChanged();
    size_t CountRemoteHosts();
    void CopyToHostsWithoutFile();
    void CopyFwFile(CBoeHost& host, bool silently);
    void DownloadLocalHost();
    bool ReportStatus(BOE_CALLBACK_REASON reason, RM_STATUS status, const CBoeHost& host, const HBA_NAME& port = {});

    std::optional<CBoeFileName> m_Name;
    RM_STATUS m_ImportStatus = RM_STATUS_OK;
};

// The same for the converged FCoE chip.
class CBOE_ZozoviFwDl_Job : public CBOE_FwDl_Job {
    RM_STATUS Download(const CBoeHbaInfo& port) const override;
    BOE_CALLBACK_REASON GetCallbackReason(RM_STATUS status) const override;
    bool BypassesRepository(const CBoeHbaInfo&) const override { return false; }
};
