// The public functions that reset a port or take it out of service (see Dispatch.h). If the reply of a remote host was
// lost, these functions find out whether the request was successful.
#include "RmPortControl.h"

#include <chrono>
#include <optional>
#include <thread>

#include "RmAttributes.h"
#include "RmParams.h"
#include "common/AttributeList.h"
#include "common/Log.h"
#include "rmapi/adapters/readings/Readings.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiPortControl.h"
#include "rmapi/remote/transport/OobTransport.h"

static constexpr std::chrono::seconds PAUSE(1);  // the time between two reads of a port's state

// Reads the state of a port. `state` is empty if the read fails, or if the host does not report the state.
static RM_STATUS readPortState(HBA_NAME host, HBA_NAME port, std::optional<uint32_t>& state)
{
    uint32_t block[1024], size = sizeof block;
    state.reset();
    const RM_STATUS status = RM_GetPortAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
    if (status != RM_STATUS_OK)
        return status;
    if (const std::optional<uint32_t> value = AttributeValues(block, size).findNumber32(PortState))
        state = uint8_t(*value);  // only the lowest byte contains the state
    return RM_STATUS_OK;
}

// Finds out whether a reset was successful, after its reply was lost. Waits until the port is online again. If the port
// remains offline, returns `status`, the result of the reset.
static RM_STATUS waitForResetAfterLostReply(HBA_NAME host, HBA_NAME port, RM_STATUS status)
{
    if (const RM_STATUS failure = waitForAdapter(host, port, MAX_RESTART_SECONDS))
        return failure;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_RESTART_SECONDS);
    bool isOffline = false;  // the result of the last read that showed the state of the port
    for (;;) {
        std::optional<uint32_t> state;
        const RM_STATUS readStatus = readPortState(host, port, state);
        if (readStatus == OOB_NOT_RUNNING && !waitForLibraryStart())
            return readStatus;  // the result of the reset remains unknown
        // After any status but RM_STATUS_OK and RM_STATUS_ERROR_HBA_BUSY, it is unknown whether the port is offline.
        const bool isBusy = readStatus == RM_STATUS_ERROR_HBA_BUSY;  // the reset is still using the port
        if (readStatus == RM_STATUS_OK || isBusy) {
            isOffline = isBusy || state == HBA_PORTSTATE_OFFLINE;
            if (!isOffline)
                return RM_STATUS_OK;
        }
        if (std::chrono::steady_clock::now() + PAUSE >= deadline)
            break;
        std::this_thread::sleep_for(PAUSE);
    }
    // Some agents can never read the state. So if no read has shown the state, the reset counts as successful, provided
    // that the host still replies.
    constexpr int MAX_SECONDS = 5;
    return isOffline ? status : waitForAdapter(host, port, MAX_SECONDS);
}

RM_STATUS RM_ResetHBA(HBA_NAME host, HBA_NAME port)
{
    constexpr int TYPE = 1;  // has no effect
    if (isCimHost(host))
        return CIM_ResetHBA(host, port, TYPE);
    const RM_STATUS status = Call(host, port, TYPE).runLocalOrRemote(LRM_ResetHBA, RRM_ResetHBA);
    if (canMeanLostReply(status))
        return waitForResetAfterLostReply(host, port, status);
    // After a successful reset, the adapter needs some time to restart.
    return status ? status : waitForAdapter(host, port, MAX_RESTART_SECONDS);
}

// Reads the state of a port until two successive reads agree. One read is not sufficient: a remote host that cannot
// read the setting reports the port as enabled. Returns an empty value if the deadline has passed.
static std::optional<uint32_t> readPortStateUntilTwoReadsAgree(HBA_NAME host, HBA_NAME port,
                                                               std::chrono::steady_clock::time_point deadline)
{
    std::optional<uint32_t> previous, current;
    const auto isConfirmed = [&] {
        return previous && current && isOutOfService(*previous) == isOutOfService(*current);
    };
    readPortState(host, port, current);
    while (!isConfirmed() && std::chrono::steady_clock::now() + PAUSE < deadline) {
        std::this_thread::sleep_for(PAUSE);
        previous = current;
        readPortState(host, port, current);
    }
    return isConfirmed() ? current : std::nullopt;
}

// Waits until the link of an enabled port has come up, which takes some seconds. Gives up after MAX_LINK_START. `state`
// contains the last state of the port, and receives each new state.
static void waitForLink(HBA_NAME host, HBA_NAME port, std::optional<uint32_t>& state)
{
    constexpr std::chrono::seconds MAX_LINK_START(10);
    const auto deadline = std::chrono::steady_clock::now() + MAX_LINK_START;
    while (state != HBA_PORTSTATE_ONLINE && std::chrono::steady_clock::now() < deadline) {
        std::this_thread::sleep_for(PAUSE);
        readPortState(host, port, state);
    }
}

// Finds out whether a request to enable or disable a port was successful, although its reply was lost. If not, returns
// `status`, the failure of the request.
static RM_STATUS waitForPortSettingAfterLostReply(HBA_NAME host, HBA_NAME port, bool enable, uint8_t* activation,
                                                  RM_STATUS status)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_RESTART_SECONDS);
    if (const RM_STATUS failure = waitForAdapter(host, port, MAX_RESTART_SECONDS))
        return failure;
    std::optional<uint32_t> state = readPortStateUntilTwoReadsAgree(host, port, deadline);
    const bool hasNewSetting = state && isOutOfService(*state) != enable;
    if (!hasNewSetting)
        return status;
    if (!activation)
        return RM_STATUS_OK;

    // To enable a port, the remote host resets it. So the setting becomes active when the link comes up.
    if (enable)
        waitForLink(host, port, state);
    const uint32_t activeState = enable ? uint32_t(HBA_PORTSTATE_ONLINE) : uint32_t(FC_PORT_HELD_DOWN);
    *activation = state == activeState ? PARAM_AT_ONCE : PARAM_AFTER_RESET;
    return RM_STATUS_OK;
}

RM_STATUS RM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation)
{
    trace(TRACE_ENTRY, "RM_SetPortEnabled:");
    const RM_STATUS status = Call(host, port, enable, activation)
                                 .runLocalRemoteOrCim(LRM_SetPortEnabled, RRM_SetPortEnabled, CIM_SetPortEnabled);
    return canMeanLostReply(status) ? waitForPortSettingAfterLostReply(host, port, enable != 0, activation, status)
                                    : status;
}

// Despite its name, reads no status: sends a request to a remote host, and reports whether the host accepts it. Only
// the agent knows the meaning of `valueForAgent`.
RM_STATUS RM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t valueForAgent)
{
    constexpr RM_STATUS NOT_FOR_LOCAL_PORTS = RM_STATUS(-1);
    return Call(host, port, valueForAgent).runLocalOrRemote(NOT_FOR_LOCAL_PORTS, RRM_GetStatus);
}

RM_STATUS RM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* firstNumber, int32_t* secondNumber)
{
    return Call(host, port, firstNumber, secondNumber)
        .require(firstNumber && secondNumber, RM_STATUS_ERROR_INVALID_ARG)
        .runLocalOrRemote(LRM_getKdlLibraryVersion, RRM_getKdlLibraryVersion);
}
