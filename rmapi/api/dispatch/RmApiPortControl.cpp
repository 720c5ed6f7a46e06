// Control of ports: where the calls run, and the wait for adapters that restart.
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

// Empty: not told.
static RM_STATUS readState(HBA_NAME host, HBA_NAME port, std::optional<uint32_t>& state)
{
    uint32_t block[1024], size = sizeof block;
    state.reset();
    const RM_STATUS status = RM_GetPortAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
    if (status != RM_STATUS_OK)
        return status;
    if (const std::optional<uint32_t> told = AttributeValues(block, size).find32(PortState))
        state = uint8_t(*told);
    return RM_STATUS_OK;
}

// After a lost reply, which may have said that the port stays off line.
static RM_STATUS confirmReset(HBA_NAME host, HBA_NAME port, RM_STATUS status)
{
    constexpr std::chrono::seconds PAUSE(1);
    if (const RM_STATUS silent = waitForAdapter(host, port, MAX_RESTART_SECONDS))
        return silent;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_RESTART_SECONDS);
    for (bool isBack = true;; std::this_thread::sleep_for(PAUSE)) {
        std::optional<uint32_t> state;
        const RM_STATUS failed = readState(host, port, state);
        // 1 says nothing: most agents tell it also while the reset has the port. Who never says more is believed.
        if (failed != RM_STATUS_ERROR && !canMeanRestart(failed)) {
            isBack = failed != RM_STATUS_ERROR_HBA_BUSY && state != HBA_PORTSTATE_OFFLINE;
            if (isBack)
                return RM_STATUS_OK;
        }
        if (std::chrono::steady_clock::now() + PAUSE >= end)
            return isBack ? RM_STATUS_OK : status;
    }
}

RM_STATUS RM_ResetHBA(HBA_NAME host, HBA_NAME port)
{
    constexpr int TYPE = 1;
    if (isCimHost(host))
        return CIM_ResetHBA(host, port, TYPE);
    const RM_STATUS status = Call(host, port, TYPE).run(LRM_ResetHBA, RRM_ResetHBA);
    if (canMeanRestart(status))
        return confirmReset(host, port, status);
    return status ? status : waitForAdapter(host, port, MAX_RESTART_SECONDS);
}

// After a lost reply, since the request may have been lost with it.
static RM_STATUS confirmPortEnabled(HBA_NAME host, HBA_NAME port, bool enable, uint8_t* activation, RM_STATUS status)
{
    constexpr std::chrono::seconds PAUSE(1);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(MAX_RESTART_SECONDS);
    if (const RM_STATUS silent = waitForAdapter(host, port, MAX_RESTART_SECONDS))
        return silent;
    // A port whose setting cannot be read for a moment seems to be in service. So two answers in a row have to agree.
    std::optional<uint32_t> state;
    const auto isInService = [&] {
        readState(host, port, state);
        return state ? std::optional(!isOutOfService(*state)) : std::nullopt;
    };
    std::optional<bool> before, isIn = isInService();
    while ((!isIn || isIn != before) && std::chrono::steady_clock::now() + PAUSE < end) {
        std::this_thread::sleep_for(PAUSE);
        before = std::exchange(isIn, isInService());
    }
    if (isIn != before || isIn != enable)
        return status;
    if (!activation)
        return RM_STATUS_OK;
    // The link needs some seconds to come up after the adapter's reset.
    constexpr std::chrono::seconds LONGEST_LINK_START(10);
    const auto linkDeadline = std::chrono::steady_clock::now() + LONGEST_LINK_START;
    while (enable && state != HBA_PORTSTATE_ONLINE && std::chrono::steady_clock::now() < linkDeadline) {
        std::this_thread::sleep_for(PAUSE);
        readState(host, port, state);
    }
    const uint32_t inForce = enable ? uint32_t(HBA_PORTSTATE_ONLINE) : uint32_t(FC_PORT_HELD_DOWN);
    *activation = state == inForce ? PARAM_AT_ONCE : PARAM_AFTER_RESET;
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
    constexpr RM_STATUS NOT_HERE = RM_STATUS(-1);
    return Call(host, port, value).run(NOT_HERE, RRM_GetStatus);
}

RM_STATUS RM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second)
{
    return Call(host, port, first, second)
        .require(first && second, RM_STATUS_ERROR_INVALID_ARG)
        .run(LRM_getKdlLibraryVersion, RRM_getKdlLibraryVersion);
}
