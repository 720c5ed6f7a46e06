#include "rmapi/remote/requests/storage/RrmApiPortServices.h"

#include <algorithm>

#include "rmapi/remote/ct/Request.h"

// ---- Booting

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat).
constexpr RequestFormat SET_BOOT_BIOS = {{.rule = rule::getVendorByteOrNotSupported}, 0x118, 128, 112};
constexpr RequestFormat SET_NETBOOT = {{.rule = rule::getVendorByteAsStatus}, 0x12E, 144, 108, {24, 32}};

RM_STATUS RRM_SetBootBiosState(HBA_NAME host, HBA_NAME port, uint32_t state)
{
    return Request(SET_BOOT_BIOS, host, port).writeWord(FIRST_FIELD, state).send();
}

RM_STATUS RRM_SetNetbootParams(HBA_NAME host, HBA_NAME port, uint32_t method, const char* parameter)
{
    constexpr uint32_t METHOD = 4, PARAMETER = 8;  // offsets in the payload
    constexpr size_t PARAMETER_SIZE = 16;
    const char* text = parameter ? parameter : "";
    return Request(SET_NETBOOT, host, port)
        .markFailedUnless(strnlen(text, PARAMETER_SIZE) < PARAMETER_SIZE)
        .writeWord(METHOD, method)
        .writeText(PARAMETER, text, PARAMETER_SIZE)
        .send();
}

// ---- Priority levels

constexpr RequestStyle LEVELS = {.rule = rule::getGs4StatusWord, .type = CT_GS4};
constexpr RequestFormat PRIORITY_LEVELS = {LEVELS, 0x750, 264, 272};
constexpr uint32_t DRIVER_VALUE = 8, LEVEL_COUNT = 12, LEVEL_VALUES = 24;  // offsets in the payload of the reply

static RM_STATUS requestPriorityLevels(Request& request, _RM_PRIORITY_LEVEL_LIST& list)
{
    const RM_STATUS status = request.send();
    // Even with these two errors, the reply contains the setting of the driver. readWord() does nothing after an error,
    // so use a ByteReader.
    if (status == RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH || status == RM_STATUS_ERROR_LINK_DOWN) {
        ByteReader reply = request.readReplyPayloadFrom(DRIVER_VALUE);
        if (const uint32_t value = reply.u32be(); reply.ok())
            list.driverValue = value;
    }
    // If the request has failed, the reads below do nothing and return its status.
    uint32_t count = 0;
    request.readWord(LEVEL_COUNT, &count);
    count = std::min<uint32_t>(count, std::size(list.levels));
    if (count)
        request.readBytes(LEVEL_VALUES, list.levels, count * sizeof *list.levels);
    if (const RM_STATUS failed = request.readWord(DRIVER_VALUE, &list.driverValue))
        return failed;
    list.levelCount = count;
    return RM_STATUS_OK;
}

RM_STATUS RRM_GetPriorityLevelList(HBA_NAME host, HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list)
{
    Request request(PRIORITY_LEVELS, host, port);
    if (const RM_STATUS failed = request.markFailedIfNull(list).status())
        return failed;
    const RM_STATUS status = requestPriorityLevels(request, *list);
    if (status == RM_STATUS_OK)
        trace(TRACE_REMOTE, "RRM_GetPriorityLevelList returned OK.\n");
    else
        trace(TRACE_REMOTE, "RRM_GetPriorityLevelList failed. Status=%d\n", int(status));
    return status;
}
