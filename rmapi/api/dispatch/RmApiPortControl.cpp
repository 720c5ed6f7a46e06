// The public functions that reset a port or take it out of service. They pass their calls to the code for local ports,
// remote ports or CIM hosts (see Dispatch.h), and then wait until the adapter has restarted.
#include "RmPortControl.h"

#include <chrono>
#include <optional>
#include <thread>
#include <utility>

#include "RmAttributes.h"
#include "RmParams.h"
#include "common/AttributeList.h"
#include "common/Log.h"
#include "rmapi/adapters/readings/Readings.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiPortControl.h"

// Reads the state of a port. The state remains empty if the read fails or if the host does not report a state.
static RM_STATUS readPortState(HBA_NAME host, HBA_NAME port, std::optional<uint32_t>& state)
{
    uint32_t block[1024], size = sizeof block;
    state.reset();
    const RM_STATUS status = RM_GetPortAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
    if (status != RM_STATUS_OK)
        return status;
    if (const std::optional<uint32_t> value = AttributeValues(block, size).find32(PortState))
        state = uint8_t(*value);
    return RM_STATUS_OK;
}

// Finds out whether a reset was successful if its reply was lost. Waits until the port is back, because the lost reply
// may have said that the port remains offline. `status` is the result of the reset; it is returned if the port is not
// back.
static RM_STATUS confirmReset(HBA_NAME host, HBA_NAME port, RM_STATUS status)
{
    constexpr std::chrono::seconds PAUSE(1);
    if (const RM_STATUS failure = waitForAdapter(host, port, MAX_RESTART_SECONDS))
        return failure;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_RESTART_SECONDS);
    for (bool isBack = true;; std::this_thread::sleep_for(PAUSE)) {
        std::optional<uint32_t> state;
        const RM_STATUS readStatus = readPortState(host, port, state);
        // RM_STATUS_ERROR proves nothing, because most agents also return it while the reset is using the port. If an
        // agent returns nothing else until the deadline, the reset counts as successful.
        if (readStatus != RM_STATUS_ERROR && !canMeanRestart(readStatus)) {
            isBack = readStatus != RM_STATUS_ERROR_HBA_BUSY && state != HBA_PORTSTATE_OFFLINE;
            if (isBack)
                return RM_STATUS_OK;
        }
        if (std::chrono::steady_clock::now() + PAUSE >= deadline)
            return isBack ? RM_STATUS_OK : status;
    }
}

RM_STATUS RM_ResetHBA(HBA_NAME host, HBA_NAME port)
{
    constexpr int TYPE = 1;  // has no effect
    if (isCimHost(host))
        return CIM_ResetHBA(host, port, TYPE);
    const RM_STATUS status = Call(host, port, TYPE).run(LRM_ResetHBA, RRM_ResetHBA);
    if (canMeanRestart(status))
        return confirmReset(host, port, status);
    return status ? status : waitForAdapter(host, port, MAX_RESTART_SECONDS);
}

// Finds out whether a port has its new setting if the reply to the change was lost: the request may have been lost,
// too. Returns `status`, the result of the change, if the port does not have the new setting.
static RM_STATUS confirmPortEnabled(HBA_NAME host, HBA_NAME port, bool enable, uint8_t* activation, RM_STATUS status)
{
    constexpr std::chrono::seconds PAUSE(1);
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_RESTART_SECONDS);
    if (const RM_STATUS failure = waitForAdapter(host, port, MAX_RESTART_SECONDS))
        return failure;
    // If the remote host cannot read the setting, it reports the port as enabled. So two successive reads must agree.
    std::optional<uint32_t> state;
    const auto readIsEnabled = [&] {
        readPortState(host, port, state);
        return state ? std::optional(!isOutOfService(*state)) : std::nullopt;
    };
    std::optional<bool> previous, current = readIsEnabled();
    while ((!current || current != previous) && std::chrono::steady_clock::now() + PAUSE < deadline) {
        std::this_thread::sleep_for(PAUSE);
        previous = std::exchange(current, readIsEnabled());
    }
    if (current != previous || current != enable)
        return status;
    if (!activation)
        return RM_STATUS_OK;
    // After the reset of an adapter, the link needs some seconds until it is up.
    constexpr std::chrono::seconds MAX_LINK_START(10);
    const auto linkDeadline = std::chrono::steady_clock::now() + MAX_LINK_START;
    while (enable && state != HBA_PORTSTATE_ONLINE && std::chrono::steady_clock::now() < linkDeadline) {
        std::this_thread::sleep_for(PAUSE);
        readPortState(host, port, state);
    }
    const uint32_t activeState = enable ? uint32_t(HBA_PORTSTATE_ONLINE) : uint32_t(FC_PORT_HELD_DOWN);
    *activation = state == activeState ? PARAM_AT_ONCE : PARAM_AFTER_RESET;
    return RM_STATUS_OK;
}

RM_STATUS RM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation)
{
    trace(TRACE_ENTRY, "RM_SetPortEnabled:");
    const RM_STATUS status =
        Call(host, port, enable, activation).run(LRM_SetPortEnabled, RRM_SetPortEnabled, CIM_SetPortEnabled);
    return canMeanRestart(status) ? confirmPortEnabled(host, port, uint8_t(enable) != 0, activation, status) : status;
}

RM_STATUS RM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t value)
{
    constexpr RM_STATUS NOT_FOR_LOCAL_PORTS = RM_STATUS(-1);
    return Call(host, port, value).run(NOT_FOR_LOCAL_PORTS, RRM_GetStatus);
}

RM_STATUS RM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second)
{
    return Call(host, port, first, second)
        .require(first && second, RM_STATUS_ERROR_INVALID_ARG)
        .run(LRM_getKdlLibraryVersion, RRM_getKdlLibraryVersion);
}
