/*
 * Answers questions about this host and about single local ports. The port calls that reach the
 * hardware turn the name into a board number, hold a PortLock during the one request and hand on
 * the lock's status when they do not get it. The driver calls take no such lock here: they first
 * make sure of the port and its driver type, then search the parameter list that GetDriverParams
 * leaves in gDriverParamsBuf1.
 */
#include "rmapi/adapters/LocalCRM.h"

#include <sys/utsname.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "common/Log.h"
#include "platform/kdl/Kdl.h"
#include "rmapi/adapters/AdapterUtil.h"
#include "rmapi/adapters/AttributeBlocks.h"
#include "rmapi/adapters/LocalPort.h"
#include "rmapi/adapters/SliConfig.h"
#include "rmapi/config/DriverParams.h"
#include "rmapi/firmware/ObjectStore.h"

// ---- This host

uint32_t CRM_GetOsVersionStr(char* text, uint32_t size)
{
    constexpr uint32_t TEXT_IS_THERE = 0x40000;
    constexpr size_t LONGEST = 63;
    std::string os = "Linux";
    // Adds a part whole or not at all, counting the space before it: "Linux" and "x86_64" make 5 +
    // 1 + 6 = 12 characters.
    const auto add = [&](const char* part) {
        if (os.size() + 1 + strlen(part) > LONGEST)
            return false;
        os.append(" ").append(part);
        return true;
    };
    if (utsname kernel; uname(&kernel) == 0) {
        os = kernel.sysname;
        char distribution[256] = "";
        // A distribution that is unknown or too long is left out, and the machine is still tried.
        if (GetLinuxDistribution(distribution, sizeof distribution) == 0)
            add(distribution);
        // The kernel release is tried only when the machine has found room.
        add(kernel.machine) && add(kernel.release);
    }
    // With no room, size - 1 would wrap round to a huge number. Otherwise the zeroes end the text,
    // as copy() adds no terminator: a size of 3 gives "Li".
    if (size > 0) {
        memset(text, 0, size);
        os.copy(text, size - 1);
    }
    return TEXT_IS_THERE;
}

// ---- One port

RM_STATUS CRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int, int offset, int count)
{
    const int board = RizGetBoardNumber(&port);
    PortLock lock(board, __func__);
    if (!lock)
        return lock.status();
    const int failed = KDL_ReadPciCfg(board, buffer, static_cast<uint32_t>(offset), static_cast<uint32_t>(count));
    return failed ? RM_STATUS_ERROR : RM_STATUS_OK;
}

RM_STATUS CRM_GetResetNeededStatus_V1(HBA_NAME port, uint8_t record[4])
{
    const int board = RizGetBoardNumber(&port);
    PortLock lock(board, __func__);
    return lock ? SLI_CFG_GetResetNeededStatus_V1(board, record) : lock.status();
}

RM_STATUS CRM_SetForcedLinkSpeed(HBA_NAME port, int code)
{
    // Only the low 16 bits count: 0x10008 would be sent as 8.
    const uint32_t speed = static_cast<uint16_t>(code);
    const int board = RizGetBoardNumber(&port);
    PortLock lock(board, __func__);
    return lock ? SC_CommonSetFeature(board, SLI_FEATURE_FORCED_LINK_SPEED, sizeof speed, &speed) : lock.status();
}

// ---- Its driver

RM_STATUS findDriverType(HBA_NAME port, uint32_t* type)
{
    const LocalAdapter adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    const RM_STATUS failed = GetDriverType(port, adapter.handle(), type);
    // Whatever GetDriverType reports becomes this one status, so callers can tell an unknown
    // driver from an unknown port.
    return failed ? RM_STATUS(RM_STATUS_ERROR_DRIVER_TYPE) : failed;
}

static RM_STATUS readDriverParams(HBA_NAME port, uint32_t& count)
{
    constexpr uint32_t USUAL_ROOM = 52;
    count = USUAL_ROOM;
    const RM_STATUS status = GetDriverParams(port, &count);
    const bool wantsRoom = status == RM_STATUS_ERROR_MORE_DATA || status == RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    // The second try uses the count that the first call left, and its status is final: there is no
    // third.
    return wantsRoom ? GetDriverParams(port, &count) : status;
}

RM_STATUS getDriverParamVal(HBA_NAME port, const char* name, uint32_t** value)
{
    uint32_t type = 0, count = 0;
    // The type itself is not used; the call is here for its failures, which come before those of
    // the list.
    if (const RM_STATUS failed = findDriverType(port, &type))
        return failed;
    if (const RM_STATUS failed = readDriverParams(port, count))
        return failed;
    // Keeps the search inside the buffer even if the count is larger than MAX_DRIVER_PARAMS.
    RM_DriverParam* end = gDriverParamsBuf1 + std::min<uint32_t>(count, MAX_DRIVER_PARAMS);
    RM_DriverParam* found =
        std::find_if(gDriverParamsBuf1, end, [&](const RM_DriverParam& param) { return !strcmp(param.name, name); });
    if (found == end) {
        trace(TRACE_DETAIL, "getDriverParamVal: driver param %s not found", name);
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
    *value = &found->current;
    return RM_STATUS_OK;
}
