#include "rmapi/remote/requests/cna/NicRequests.h"

#include "rmapi/config/port/NicSettings.h"
#include "rmapi/remote/requests/cna/Styles.h"

constexpr RequestStyle NIC = {
    .rule = rule::getStatusWordOrNotSupported,
    .type = CT_GS4,
    .traceFormats = {.failed = FAILED_LINE, .unknownCommand = "%s: Got a reject - not supported on remote host"}};

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat).
constexpr RequestFormat SET_SPEED = {NIC.withRule(rule::getStatusWordOrRebootRequired), 0x12D, 400,
                                     GS4_STATUS_REPLY_SIZE};
constexpr RequestFormat GET_VIRTUAL_FUNCTION = {NIC, 0x502, 276, 296};
constexpr RequestFormat GET_TARGET_STATISTICS = {{rule::getVendorByteAsStatus}, 0x106, 136, CT_REPLY_SIZE, {16, 24}};

RM_STATUS RRM_SetPhyPortSpeedSettings(HBA_NAME host, HBA_NAME port, const char* speed, RM_PHY_SPEED_MODE mode,
                                      int32_t cableLength)
{
    constexpr uint32_t SPEED = 24, MODE = 152, CABLE_LENGTH = 156;  // offsets in the payload
    constexpr size_t SPEED_FIELD_SIZE = 128;
    Request request(SET_SPEED, host, port);
    // The field for the speed needs no NUL at its end. So do not use writeText(), which would shorten a text that fills
    // the field.
    if (speed)
        request.writeBytes(SPEED, speed, strnlen(speed, SPEED_FIELD_SIZE));
    return request.writeWord(MODE, uint32_t(mode)).writeWord(CABLE_LENGTH, uint32_t(cableLength)).send();
}

SENT_FIELDS(RM_VF_PROPERTIES, FIELD(version), FIELD_RANGE(flags, linkStatus), FIELD(transmitRate))

RM_STATUS RRM_GetVirtualFunctionProperties(HBA_NAME host, HBA_NAME port, HBA_NAME address, RM_VF_PROPERTIES* properties)
{
    constexpr uint32_t ADDRESS = 24, VERSION = 32, PROPERTIES = 8;  // offsets in the payload
    const uint8_t version =
        properties ? properties->version : 0;  // if properties is null, readRecord() makes the request fail
    return Request(GET_VIRTUAL_FUNCTION, host, port)
        .writeName(ADDRESS, address)
        .writeByte(VERSION, version)
        .readRecord(PROPERTIES, properties, convertByFields);
}

// Reads the counters of a COMSTAR target port. Such a port offers storage to other hosts.
RM_STATUS RRM_GetComstarPortStatistics(HBA_NAME host, HBA_NAME port, RM_ComstarPortStats* statistics)
{
    constexpr uint32_t STATISTICS = 32;  // offset in the payload
    return Request(GET_TARGET_STATISTICS, host, port)
        .readRecord(STATISTICS, statistics, CRM_XfrRMComstarPortStatistics);
}
