// The job that sets the driver parameters of a file on every port. This host is one like the others.
#pragma once

#include <optional>
#include <vector>

#include "clients/batchops/Job.h"

class CBOE_DpDl_Job : public CBOE_Job {
    void PrepareFile(const char* fileName) override;
    void DoBatchDownload() override;
    void DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host) override;

    using Params = std::vector<std::string>;
    static std::optional<Params> ReadParamList(const char* fileName);
    bool SetParam(const std::string& entry, const CBoeHbaInfo& port, const CBoeHost& host);

    std::optional<Params> m_Params;  // none: the file could not be read
};
