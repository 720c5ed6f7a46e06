#include "rmapi/remote/requests/cna/NicRequests.h"

#include "rmapi/config/port/NicSettings.h"
#include "rmapi/remote/requests/cna/Styles.h"

constexpr RequestStyle NIC = {
    .rule = rule::statusWordOrUnknown,
    .type = CT_GS4,
    .traceFormats = {.failed = FAILED_LINE, .unknown = "%s: Got a reject - not supported on remote host"}};

constexpr RequestRow SET_SPEED = {NIC.withRule(rule::statusWordOrReboot), 0x12D, 400, EXTENDED_STATUS_REPLY_SIZE};
constexpr RequestRow GET_VIRTUAL_FUNCTION = {NIC, 0x502, 276, 296};
constexpr RequestRow GET_TARGET_STATISTICS = {{rule::vendorByte}, 0x106, 136, CT_REPLY_SIZE, {16, 24}};

RM_STATUS RRM_SetPhyPortSpeedSettings(HBA_NAME host, HBA_NAME port, const char* speed, RM_PHY_SPEED_MODE mode,
                                      int32_t cableLength)
{
    constexpr size_t SPEED_FIELD = 128;  // which the text may fill
    Request request(SET_SPEED, host, port);
    if (speed)
        request.bytes(24, speed, strnlen(speed, SPEED_FIELD));
    return request.word(152, uint32_t(mode)).word(156, uint32_t(cableLength)).send();
}

TRAVELS(RM_VF_PROPERTIES, FIELD(version), FIELDS_TO(flags, linkStatus), FIELD(transmitRate))

RM_STATUS RRM_GetVirtualFunctionProperties(HBA_NAME host, HBA_NAME port, HBA_NAME address, RM_VF_PROPERTIES* properties)
{
    return Request(GET_VIRTUAL_FUNCTION, host, port)
        .name(24, address)
        .byte(32, properties ? properties->version : 0)
        .read(8, properties, convertByFields);
}

RM_STATUS RRM_GetComstarPortStatistics(HBA_NAME host, HBA_NAME port, RM_ComstarPortStats* statistics)
{
    return Request(GET_TARGET_STATISTICS, host, port).read(32, statistics, CRM_XfrRMComstarPortStatistics);
}
