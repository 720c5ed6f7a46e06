#include "clients/batchops/ParamsJob.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "RmParams.h"
#include "common/Bytes.h"
#include "common/Files.h"
#include "common/TextPieces.h"

// Reads the parameters when the job is created. Later changes of the file have no effect on the job.
void CBOE_DpDl_Job::ReadOrImportFile(const char* fileName)
{
    m_Params = ReadParamList(fileName);
}

// Returns the entries of the file, such as "name=value". Returns nullopt if the file cannot be read, or is not a
// parameter file.
std::optional<CBOE_DpDl_Job::Params> CBOE_DpDl_Job::ReadParamList(const char* fileName)
{
    std::string content;
    if (!readWholeFile(fileName, content) || content.size() < sizeof(BOE_PARAM_FILE_HEADER))
        return std::nullopt;
    const auto header = loadLe<BOE_PARAM_FILE_HEADER>(content.data());
    const long count = strtol(std::string(header.count, sizeof header.count).c_str(), nullptr, 10);

    Params params;
    std::string_view remainingText = content.c_str() + sizeof header;  // ends at the first NUL
    while (std::ssize(params) < count && !remainingText.empty())
        params.emplace_back(takeToken(remainingText, ','));

    // If there are no entries, the job would report success without a change. This is right only for a parameter file
    // that was saved without parameters, but not for a firmware file, for a header without a valid count, or for a file
    // that ends after its header because the disk was full.
    const bool hasMagic = memcmp(header.magic, "DPV", sizeof header.magic) == 0;
    const bool wasSavedWithoutParams = hasMagic && count == 0 && remainingText.empty();
    if (params.empty() && !wasSavedWithoutParams)
        return std::nullopt;
    return params;
}

void CBOE_DpDl_Job::DoBatchDownload()
{
    ForEachHost(m_HostList.GetCount(), [&](const CBoeHost& host) { WriteFirmwareOrParamsToPorts(host); });
}

// Sets all parameters for a port. The job can be paused or cancelled only before the first parameter, so that a port
// receives either all parameters or none.
void CBOE_DpDl_Job::DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host)
{
    BOE_CALLBACK_RECORD record = CreateCallbackRecord(host, port.hbaAddress);
    ReportEventToCallback(BOE_CB_DPDL_START, record);
    if (!CheckThreadExec())  // waits while the job is paused; returns false if it was cancelled
        return;
    bool isComplete = m_Params.has_value();  // false if the file could not be read
    if (m_Params)
        for (const std::string& entry : *m_Params)
            isComplete &= SetDriverParamOfPort(entry, port, host);
    record.param.status = isComplete ? RM_STATUS_OK : RM_STATUS_ERROR;
    // If the job was paused meanwhile, it reports the result only after the pause. A cancelled job reports no result.
    if (CheckThreadExec())
        ReportEventToCallback(isComplete ? BOE_CB_DPDL_SUCCESS : BOE_CB_DPDL_FAILED, record);
}

// Sets one parameter for a port, and reports a failure. An unknown parameter is no failure, because a file can contain
// parameters for several versions of the driver. But no driver has a parameter whose name begins with a space: such an
// entry comes from a file with ", " between its entries.
bool CBOE_DpDl_Job::SetDriverParamOfPort(const std::string& entry, const CBoeHbaInfo& port, const CBoeHost& host)
{
    const int flags = SET_PARAM_PERMANENT | (port.isGlobal ? SET_PARAM_GLOBAL : 0);
    const RM_STATUS status = RM_SetDriverParam(port.proxyAddress, port.hbaAddress, entry.c_str(), flags);
    const bool beginsWithSpace = isspace(static_cast<unsigned char>(entry[0]));
    if (status == RM_STATUS_OK || (status == RM_STATUS_ERROR_PARAM_NAME && !beginsWithSpace))
        return true;
    BOE_CALLBACK_RECORD record = CreateCallbackRecord(host, port.hbaAddress);
    entry.copy(record.param.paramEntry, sizeof record.param.paramEntry);
    record.param.status = int32_t(status);
    ReportEventToCallback(BOE_CB_DPDL_PARAM_FAILED, record);
    return false;
}
