#include "clients/batchops/ParamsJob.h"

#include <algorithm>

#include "RmParams.h"
#include "common/Bytes.h"
#include "common/Files.h"
#include "common/TextPieces.h"

void CBOE_DpDl_Job::PrepareFile(const char* fileName)
{
    m_Params = ReadParamList(fileName);
}

// As many entries as the header counts and the file holds, just as they stand between their commas.
std::optional<CBOE_DpDl_Job::Params> CBOE_DpDl_Job::ReadParamList(const char* fileName)
{
    std::string content;
    if (!readWholeFile(fileName, content) || content.size() < sizeof(BOE_PARAM_FILE_HEADER))
        return std::nullopt;
    const auto header = loadLe<BOE_PARAM_FILE_HEADER>(content.data());
    const long count = strtol(std::string(header.count, sizeof header.count).c_str(), nullptr, 10);

    Params params;
    std::string_view rest = content.c_str() + sizeof header;  // up to a zero byte
    while (std::ssize(params) < count && !rest.empty())
        params.emplace_back(takeToken(rest, ','));
    return params;
}

void CBOE_DpDl_Job::DoBatchDownload()
{
    ForEachHost(m_HostList.GetCount(), [&](const CBoeHost& host) { DownloadHost(host); });
}

// No gate between the entries: a port gets all of them or none.
void CBOE_DpDl_Job::DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host)
{
    BOE_CALLBACK_RECORD record = CreateRecord(host, port.hbaAddress);
    Report(BOE_CB_DPDL_START, record);
    if (!CheckThreadExec())
        return;
    bool isWhole = m_Params.has_value();
    if (m_Params)
        for (const std::string& entry : *m_Params)
            isWhole &= SetParam(entry, port, host);
    record.param.status = isWhole ? RM_STATUS_OK : RM_STATUS_ERROR;
    if (CheckThreadExec())
        Report(isWhole ? BOE_CB_DPDL_SUCCESS : BOE_CB_DPDL_FAILED, record);
}

// One file serves drivers of several versions: a name that a driver does not know is no failure.
bool CBOE_DpDl_Job::SetParam(const std::string& entry, const CBoeHbaInfo& port, const CBoeHost& host)
{
    const int flags = SET_PARAM_PERMANENT | (port.isGlobal ? SET_PARAM_GLOBAL : 0);
    const RM_STATUS status = RM_SetDriverParam(port.proxyAddress, port.hbaAddress, entry.c_str(), flags);
    if (status == RM_STATUS_OK || status == RM_STATUS_ERROR_PARAM_NAME)
        return true;
    BOE_CALLBACK_RECORD record = CreateRecord(host, port.hbaAddress);
    entry.copy(record.param.paramEntry, sizeof record.param.paramEntry);
    record.param.status = int32_t(status);
    Report(BOE_CB_DPDL_PARAM_FAILED, record);
    return false;
}
