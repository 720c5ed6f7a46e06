#include "rmapi/api/dispatch/Dispatch.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "RmPortControl.h"
#include "common/Log.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/requests/RrmApiPortControl.h"
#include "rmapi/remote/transport/OobTransport.h"

// Checks whether the host of a port replies to requests.
RM_STATUS RM_QueryHBA(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port).runLocalOrRemote(LRM_QueryHBA, RRM_QueryHBA);
}

// Returns true if a remote host may have carried out a request, although the request has ended with this status.
bool canMeanLostReply(RM_STATUS status)
{
    // After a download, only the lowest byte of `status` is the status code. The other bytes can say when the new
    // firmware becomes active.
    const uint8_t code = uint8_t(status);
    // The agent returns the first two codes if its adapter does not reply, for example because it is restarting. The
    // third code does not fit into one byte.
    return code == RM_STATUS_ERROR_RESOURCES || code == RM_STATUS_ERROR_RESPONSE_TIMEOUT ||
           status == RM_STATUS_ERROR_OOB_TIMEOUT;
}

// Returns true if the agent has replied to a query. The reply can also be a refusal, for example because secure
// management is enabled and the query needs a login.
static bool hasRemoteAgentReplied(RM_STATUS status)
{
    constexpr RM_STATUS REPLIES[] = {
        RM_STATUS_OK,
        RM_STATUS_ERROR_SECURE_MODE_OFF,
        RM_STATUS_ERROR_NO_REQUEST_KEY,
        RM_STATUS_ERROR_REPLAY_DIGEST,
        RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS,
        RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY,
        RM_STATUS_ERROR_REMOTE_NOT_ALLOWED,
        RM_STATUS_ERROR_ON_VIRTUAL_MACHINE,
    };
    return std::ranges::count(REPLIES, status);
}

bool waitForLibraryStart()
{
    trace(TRACE_ADAPTER, "The library was stopped. Waiting until it is started again.");
    constexpr std::chrono::seconds MAX_RESTART_TIME(5);
    const auto deadline = std::chrono::steady_clock::now() + MAX_RESTART_TIME;
    while (!isOobClientRunning() && std::chrono::steady_clock::now() < deadline)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return isOobClientRunning();
}

// Sends queries to a port until its host replies. A refusal is a reply, too.
RM_STATUS waitForAdapter(HBA_NAME host, HBA_NAME port, int maxSeconds, const AdapterPolling& polling)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(maxSeconds);
    for (auto pause = polling.first;; pause = polling.interval) {
        std::this_thread::sleep_for(pause);
        const RM_STATUS status = RM_QueryHBA(host, port);
        if (polling.traceFormat)
            trace(TRACE_ADAPTER, polling.traceFormat, status);
        if (hasRemoteAgentReplied(status))
            return RM_STATUS_OK;
        const bool hasStopped = status == OOB_NOT_RUNNING && !waitForLibraryStart();
        if (hasStopped || std::chrono::steady_clock::now() + polling.interval >= deadline)
            return status;
    }
}
