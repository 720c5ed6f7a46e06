// The batch job that reads driver parameters from a file, and sets them for all its ports.
#pragma once

#include <optional>
#include <vector>

#include "clients/batchops/Job.h"

class CBOE_DpDl_Job : public CBOE_Job {
    void ReadOrImportFile(const char* fileName) override;
    void DoBatchDownload() override;
    void DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host) override;

    using Params = std::vector<std::string>;
    static std::optional<Params> ReadParamList(const char* fileName);
    bool SetDriverParamOfPort(const std::string& entry, const CBoeHbaInfo& port, const CBoeHost& host);

    std::optional<Params> m_Params;  // has no value if the file could not be read
};
