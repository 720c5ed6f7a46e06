#include "rmapi/reports/records/Asking.h"

#include <fcntl.h>
#include <unistd.h>

#include <utility>

#include "RmLibrary.h"
#include "RmPortControl.h"
#include "common/CallAnswers.h"
#include "common/FilesLinks.h"

namespace report {

// ---- The log

FILE* ReportLogFp;

std::string installDirectory()
{
    char directory[256] = "";
    RM_GetAppInstallDirA(directory, sizeof directory);
    return directory;
}

ReportLog::ReportLog()
{
    constexpr char ReportLogFileName[] = "reporting.log";
    constexpr mode_t MODE = 0666;
    if (!tracing(TRACE_DETAIL))
        return;
    // Members of the management groups may have put a link of either kind in its place.
    const ResolvedPath place = resolvePath(installDirectory() + ReportLogFileName, false);
    if (!place.directory || place.isBehindForeignLink)
        return;
    unlinkat(place.directory.get(), place.name.c_str(), 0);
    Descriptor file(openat(place.directory.get(), place.name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, MODE));
    if (file && (ReportLogFp = fdopen(file.get(), "w+")))
        file.release();
    LogMessage(ReportLogFp, "Report log ");
}

ReportLog::~ReportLog()
{
    if (ReportLogFp)
        fclose(std::exchange(ReportLogFp, nullptr));
}

// ---- Calls

bool SetProxyAddress(_HOSTINFO& host)
{
    if (host.ipAddress.empty())
        return true;
    const long long port = strtoll(host.portText.c_str(), nullptr, 0);
    const auto describe = host.isCimHost ? RM_RemoteCimHostAddrV2 : RM_RemoteOOBHostAddrV2;
    RM_IP_INFO info{};
    if (port < 0 || port > UINT16_MAX || describe(host.ipAddress.c_str(), uint16_t(port), &info) != RM_STATUS_OK)
        return false;
    return RM_AddOOBAddressToLookupTable(&host.address, info) == RM_STATUS_OK;
}

RM_STATUS checkResponsive(const _HOSTINFO& host, const PortCall& portCall)
{
    constexpr int MOST_TIMEOUTS = 2;
    if (std::ranges::count(host.timedOutCalls, portCall) >= MOST_TIMEOUTS)
        return RM_STATUS_ERROR_OOB_TIMEOUT;
    if (host.unresponsiveStatus == RM_STATUS_OK)
        return RM_STATUS_OK;
    // This host may stand in its own list. Its ports are not asked through its agent.
    uint32_t isLocal = 0;
    const bool isHere = RM_IsLocalHBA(portCall.port, &isLocal) == RM_STATUS_OK && isLocal;
    return isHere ? RM_STATUS_OK : host.unresponsiveStatus;
}

static bool isTimeout(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_OOB_TIMEOUT || status == RM_STATUS_ERROR_HOST_NOT_RESPONDING;
}

RM_STATUS updateResponsiveness(_HOSTINFO& host, const PortCall& portCall, RM_STATUS status,
                     std::chrono::steady_clock::time_point start)
{
    // Not a failure that took as long: a slow target's may, and the rest of its port is still read.
    if (status == RM_STATUS_ERROR_OOB_TIMEOUT)
        host.timedOutCalls.push_back(portCall);
    if ((isTimeout(status) || mayBeTimeout(status, start)) && isTimeout(RM_QueryHBA(host.address, portCall.port)))
        host.unresponsiveStatus = isTimeout(status) ? status : RM_STATUS_ERROR_OOB_TIMEOUT;
    return status;
}

std::optional<Value> AttributeReply::find(uint16_t tag) const
{
    Attribute entry;
    if (!AttributeReader(*this).find(tag, entry))
        return std::nullopt;
    return Value(entry.value, entry.length);
}

bool hasFeature(_HOSTINFO& host, const HBA_NAME& port, uint32_t feature)
{
    return read<uint32_t>(host, RM_GetHBAFeature, port, feature) == 1u;
}

}  // namespace report
