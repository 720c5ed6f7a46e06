// Batch jobs that write a firmware file to many ports. The ports of this host come last, because the connection to the
// other hosts may use them.
#pragma once

#include <optional>

#include "clients/batchops/FileName.h"
#include "clients/batchops/Job.h"
#include "common/Settings.h"

class CBOE_FwDl_Job : public CBOE_Job {
protected:
    virtual RM_STATUS DownloadFirmware(const CBoeHbaInfo& port) const;
    virtual BOE_CALLBACK_REASON ConvertDownloadStatusToEvent(RM_STATUS status) const;
    // Returns true if the firmware can be written to this port although the repository of its host does not contain the
    // file.
    virtual bool CanDownloadWithoutRepository(const CBoeHbaInfo& port) const;

    std::string m_FileName;

private:
    void ReadOrImportFile(const char* fileName) override;
    // If the root file system of this host is read-only, this host has no repository. Then a job without remote hosts
    // does not need to reserve the name of its file.
    bool ReserveFileName() override
    {
        return (IsReadOnlyFS() && CountRemoteHosts() == 0) || m_NameReservation->ReserveFileName();
    }
    void ReleaseFileName() override { m_NameReservation->ReleaseFileName(); }
    bool HasCopyPhase() const override { return true; }
    void CopyFirmwareToRemoteHosts(bool silently) override;
    void DoBatchDownload() override;
    void DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host) override;

    void ImportFileUnlessInRepository();
    size_t CountRemoteHosts();
    void CopyFirmwareToHostsThatLackIt();
    void CopyFwFile(CBoeHost& host, bool silently);
    void DownloadLocalHost();
    bool ReportFirmwareEvent(BOE_CALLBACK_REASON reason, RM_STATUS status, const CBoeHost& host,
                             const HBA_NAME& port = {});

    // Reserves the name of the file during each phase of the job. Meanwhile, other jobs cannot copy a different file of
    // the same name to any host.
    std::optional<CBoeFileName> m_NameReservation;
    RM_STATUS m_ImportStatus = RM_STATUS_OK;
};

// A job that writes firmware for the FCoE chip.
class CBOE_ZozoviFwDl_Job : public CBOE_FwDl_Job {
    RM_STATUS DownloadFirmware(const CBoeHbaInfo& port) const override;
    BOE_CALLBACK_REASON ConvertDownloadStatusToEvent(RM_STATUS status) const override;
    bool CanDownloadWithoutRepository(const CBoeHbaInfo&) const override { return false; }
};
