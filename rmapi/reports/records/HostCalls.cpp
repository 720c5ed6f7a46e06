#include "rmapi/reports/records/HostCalls.h"

#include <fcntl.h>
#include <unistd.h>

#include <utility>

#include "RmLibrary.h"
#include "RmPortControl.h"
#include "common/CallResults.h"
#include "common/FilesLinks.h"

namespace report {

// ---- The log

FILE* ReportLogFp;

std::string getInstallDirectory()
{
    char directory[256] = "";
    RM_GetAppInstallDirA(directory, sizeof directory);
    return directory;
}

ReportLog::ReportLog()
{
    constexpr char ReportLogFileName[] = "reporting.log";
    constexpr mode_t MODE = 0666;
    constexpr bool FOLLOW_LAST_LINK = false;
    if (!isTracing(TRACE_DETAIL))
        return;
    // The path must not lead through a link of another user (neither root nor the current user), who could make root
    // write to another place.
    const ResolvedPath path = resolvePath(getInstallDirectory() + ReportLogFileName, FOLLOW_LAST_LINK);
    if (!path.directory || path.isBehindLinkOfOtherUser)
        return;
    // Members of the management groups can write to this directory, and could have replaced the log by a link. So
    // create a new file.
    unlinkat(path.directory.get(), path.name.c_str(), 0);
    Descriptor file(openat(path.directory.get(), path.name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, MODE));
    if (file)
        ReportLogFp = fdopen(file.get(), "w+");
    if (ReportLogFp)
        file.release();                      // the stream now owns the descriptor
    LogMessage(ReportLogFp, "Report log ");  // writes nothing if there is no stream
}

ReportLog::~ReportLog()
{
    if (ReportLogFp)
        fclose(std::exchange(ReportLogFp, nullptr));
}

// ---- Calls

// Creates host.address, with which all calls identify the host. Despite its name, this function has nothing to do with
// proxies.
bool SetProxyAddress(_HOSTINFO& host)
{
    // Only hosts from the host files have an IP address. Calls to all other hosts need no address.
    if (host.ipAddress.empty())
        return true;
    const long long port = strtoll(host.portText.c_str(), nullptr, 0);
    const auto makeAddress = host.isCimHost ? RM_RemoteCimHostAddrV2 : RM_RemoteOOBHostAddrV2;
    RM_IP_INFO info{};
    if (port < 0 || port > UINT16_MAX || makeAddress(host.ipAddress.c_str(), uint16_t(port), &info) != RM_STATUS_OK)
        return false;
    return RM_AddOOBAddressToLookupTable(&host.address, info) == RM_STATUS_OK;
}

// Returns a failure if the same call for the same port has timed out twice, or if the host does not reply to any calls.
RM_STATUS checkEarlierTimeouts(const _HOSTINFO& host, const PortCall& portCall)
{
    constexpr int MAX_TIMEOUTS = 2;
    if (std::ranges::count(host.timedOutCalls, portCall) >= MAX_TIMEOUTS)
        return RM_STATUS_ERROR_OOB_TIMEOUT;
    if (host.unresponsiveStatus == RM_STATUS_OK)
        return RM_STATUS_OK;
    // The local host can also be in the list of remote hosts. Calls for local ports do not use the agent, so they still
    // work when the agent is silent.
    uint32_t isLocal = 0;
    const bool isLocalPort = RM_IsLocalHBA(portCall.port, &isLocal) == RM_STATUS_OK && isLocal;
    return isLocalPort ? RM_STATUS_OK : host.unresponsiveStatus;
}

static bool isTimeout(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_OOB_TIMEOUT || status == RM_STATUS_ERROR_HOST_NOT_RESPONDING;
}

// Stores in the host which call has timed out, and whether the host still replies. Returns the status unchanged.
RM_STATUS recordPossibleTimeout(_HOSTINFO& host, const PortCall& portCall, RM_STATUS status,
                                std::chrono::steady_clock::time_point start)
{
    // Two entries in timedOutCalls prevent the same call. So do not add other slow failures: a slow target can cause
    // them, and the call can still succeed for other targets.
    if (status == RM_STATUS_ERROR_OOB_TIMEOUT)
        host.timedOutCalls.push_back(portCall);
    // A simple request shows whether the host still replies. mayBeTimeout() checks the duration, because some calls
    // report a timeout like any other failure.
    const bool needsCheck = isTimeout(status) || mayBeTimeout(status, start);
    if (needsCheck && isTimeout(RM_QueryHBA(host.address, portCall.port)))
        host.unresponsiveStatus = isTimeout(status) ? status : RM_STATUS_ERROR_OOB_TIMEOUT;
    return status;
}

std::optional<Value> AttributeReply::findAttribute(uint16_t tag) const
{
    Attribute entry;
    if (!AttributeReader(*this).find(tag, entry))
        return std::nullopt;
    return Value(entry.value, entry.length);
}

bool hasFeature(_HOSTINFO& host, const HBA_NAME& port, uint32_t feature)
{
    return readRecord<uint32_t>(host, RM_GetHBAFeature, port, feature) == 1u;
}

}  // namespace report
