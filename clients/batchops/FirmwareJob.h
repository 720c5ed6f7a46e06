// Jobs that write a firmware file: it is copied to each other host once, then written there, and on this host last.
#pragma once

#include <optional>

#include "clients/batchops/FileName.h"
#include "clients/batchops/Job.h"
#include "common/Settings.h"

class CBOE_FwDl_Job : public CBOE_Job {
protected:
    virtual RM_STATUS Download(const CBoeHbaInfo& port) const;
    virtual BOE_CALLBACK_REASON ReasonOf(RM_STATUS status) const;
    // Whether the download does not look into the repository of the port's host.
    virtual bool TakesPathAsGiven(const CBoeHbaInfo& port) const;

    std::string m_FileName;

private:
    void TakeFile(const char* fileName) override;
    // On a read-only root nothing is copied here, so only other hosts can take one file for another.
    bool BeginPhase() override { return (IsReadOnlyFS() && OtherHosts() == 0) || m_Name->Take(); }
    void LeavePhase() override { m_Name->GiveBack(); }
    bool HasPreExecute() const override { return true; }
    void PreExecute(bool silently) override;
    void DoBatchDownload() override;
    void DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host) override;

    void ImportFile();
    size_t OtherHosts();
    void CopyWhereMissing();
    void CopyFwFile(CBoeHost& host, bool silently);
    void DownloadLocalHost();
    bool ReportStatus(BOE_CALLBACK_REASON reason, RM_STATUS status, const CBoeHost& host, const HBA_NAME& port = {});

    std::optional<CBoeFileName> m_Name;
    RM_STATUS m_ImportStatus = RM_STATUS_OK;
};

// The same for the converged FCoE chip.
class CBOE_ZozoviFwDl_Job : public CBOE_FwDl_Job {
    RM_STATUS Download(const CBoeHbaInfo& port) const override;
    BOE_CALLBACK_REASON ReasonOf(RM_STATUS status) const override;
    bool TakesPathAsGiven(const CBoeHbaInfo&) const override { return false; }
};
