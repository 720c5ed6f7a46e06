// Control of ports: where the calls run, and the wait for adapters that restart.
#include "RmPortControl.h"

#include <chrono>
#include <optional>
#include <thread>
#include <utility>

#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "common/Log.h"
#include "rmapi/adapters/readings/Readings.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiPortControl.h"

RM_STATUS RM_ResetHBA(HBA_NAME host, HBA_NAME port)
{
    constexpr int TYPE = 1;
    if (isCimHost(host))
        return CIM_ResetHBA(host, port, TYPE);
    const RM_STATUS status = Call(host, port, TYPE).run(LRM_ResetHBA, RRM_ResetHBA);
    if (status != RM_STATUS_OK && !isRestarting(status))
        return status;
    return waitForAdapter(host, port, LONGEST_RESTART);
}

// Empty: not told.
static std::optional<bool> isInService(HBA_NAME host, HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;
    if (RM_GetPortAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size) != RM_STATUS_OK)
        return std::nullopt;
    const std::optional<uint32_t> state = AttributeValues(block, size).find(PortState);
    return state ? std::optional(!isOutOfService(uint8_t(*state))) : std::nullopt;
}

// After a lost reply, since the request may have been lost with it.
static RM_STATUS confirmPortEnabled(HBA_NAME host, HBA_NAME port, bool enable, RM_STATUS status)
{
    constexpr std::chrono::seconds PAUSE(1);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(LONGEST_RESTART);
    if (const RM_STATUS silent = waitForAdapter(host, port, LONGEST_RESTART))
        return silent;
    // A port whose setting cannot be read for a moment seems to be in service. So two answers in a row have to agree.
    std::optional<bool> before, isIn = isInService(host, port);
    while ((!isIn || isIn != before) && std::chrono::steady_clock::now() + PAUSE < end) {
        std::this_thread::sleep_for(PAUSE);
        before = std::exchange(isIn, isInService(host, port));
    }
    return isIn == before && isIn == enable ? RM_STATUS_OK : status;
}

RM_STATUS RM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation)
{
    trace(TRACE_ENTRY, "RM_SetPortEnabled:");
    const RM_STATUS status =
        Call(host, port, enable, activation).run(LRM_SetPortEnabled, RRM_SetPortEnabled, CIM_SetPortEnabled);
    return isRestarting(status) ? confirmPortEnabled(host, port, uint8_t(enable) != 0, status) : status;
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
