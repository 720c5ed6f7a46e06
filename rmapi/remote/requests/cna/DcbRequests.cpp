#include "rmapi/remote/requests/cna/DcbRequests.h"

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle DCB = {.rule = rule::getVendorByteAsStatus};

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
// clang-format off
constexpr RequestFormat GET_LLDP       = {DCB, 0x401,  124, CT_REPLY_SIZE, {4, 12}};
constexpr RequestFormat SET_LLDP       = {DCB, 0x402,  164, CT_REPLY_SIZE, {4, 12}};
constexpr RequestFormat GET_DCBX       = {DCB, 0x403,  124, CT_REPLY_SIZE, {4, 12}};
constexpr RequestFormat SET_DCBX       = {DCB, 0x404,  148, CT_REPLY_SIZE, {4, 12}, 4, "RRM_CNA_SetDCBX"};
constexpr RequestFormat GET_PFC        = {DCB, 0x405,  128};
constexpr RequestFormat SET_PFC        = {DCB, 0x406,  188, CT_REPLY_SIZE, {68, 76}};
constexpr RequestFormat GET_PRIORITIES = {DCB, 0x407,  128};
constexpr RequestFormat SET_PRIORITIES = {DCB, 0x408,  160, CT_REPLY_SIZE, {40, 48}};
constexpr RequestFormat GET_SHARES     = {DCB, 0x409,  128};
constexpr RequestFormat SET_SHARES     = {DCB, 0x40A,  160, CT_REPLY_SIZE, {40, 48}};
constexpr RequestFormat GET_GROUPS     = {DCB, 0x411,  128};
constexpr RequestFormat SET_GROUPS     = {DCB, 0x412,  252, CT_REPLY_SIZE, {132, 140}};
constexpr RequestFormat GET_TLV        = {DCB, 0x413,  128};
constexpr RequestFormat SET_TLV        = {DCB, 0x414,  420, CT_REPLY_SIZE, {4, 12}};
constexpr RequestFormat GET_ALL        = {DCB, 0x415,  128, CT_REPLY_SIZE, {4, 12}};
constexpr RequestFormat SET_ALL        = {DCB, 0x416, 1644, CT_REPLY_SIZE, {4, 12}, 4, "RRM_CNA_SetCEE"};
constexpr RequestFormat GET_QCN        = {DCB, 0x434,  124, CT_REPLY_SIZE, {4, 12}, 4, "RRM_CNA_GetQCN"};
constexpr RequestFormat SET_QCN        = {DCB, 0x435,  192, CT_REPLY_SIZE, {72, 80}, 4, "RRM_CNA_SetQCN"};
// clang-format on

// Offsets in the payload. In some requests, the record follows the port and the host. In other requests, it comes
// before them.
constexpr uint32_t SELECTOR = 4;
constexpr uint32_t RECORD_OFFSET_AFTER_HOST = 20, RECORD_OFFSET_BEFORE_PORT = 8;
constexpr uint32_t RECEIVED_RECORD_OFFSET = 4;

// Agents can leave out the spare words at the end of a record. So the last argument of readRecord() is the offset of
// these words.

// ---- LLDP and DCBX

RM_STATUS RRM_CNA_GetLldp(HBA_NAME host, HBA_NAME port, RM_CEE_LLDP* lldp)
{
    constexpr const char* NAME_IN_LOG = "RRM_CNA_GetLLDP";  // the texts in the log must not change
    // The last argument is the offset of the spare words at the end of the record. The reply may end there.
    return Request(GET_LLDP, host, port, NAME_IN_LOG)
        .readRecord(RECEIVED_RECORD_OFFSET, lldp, swap_CeeLldp, offsetof(RM_CEE_LLDP, spare));
}

RM_STATUS RRM_CNA_SetLldp(HBA_NAME host, HBA_NAME port, const RM_CEE_LLDP* lldp)
{
    constexpr const char* NAME_IN_LOG = "RRM_CNA_SetLLDP";  // the texts in the log must not change
    return Request(SET_LLDP, host, port, NAME_IN_LOG).writeRecord(RECORD_OFFSET_AFTER_HOST, lldp, swap_CeeLldp).send();
}

RM_STATUS RRM_CNA_GetDcbxPortVars(HBA_NAME host, HBA_NAME port, RM_CEE_DCBX* dcbx)
{
    constexpr const char* NAME_IN_LOG = "RRM_CNA_GetDCBX";  // the texts in the log must not change
    // The last argument is the offset of the spare words at the end of the record. The reply may end there.
    return Request(GET_DCBX, host, port, NAME_IN_LOG)
        .readRecord(RECEIVED_RECORD_OFFSET, dcbx, swap_CeeDcbx, offsetof(RM_CEE_DCBX, spare));
}

RM_STATUS RRM_CNA_SetDcbxPortVars(HBA_NAME host, HBA_NAME port, const RM_CEE_DCBX* dcbx)
{
    return Request(SET_DCBX, host, port).writeRecord(RECORD_OFFSET_AFTER_HOST, dcbx, swap_CeeDcbx).send();
}

// ---- Priority flow control (PFC)

// Reads which priorities have flow control.
RM_STATUS RRM_CNA_GetPFC(HBA_NAME host, HBA_NAME port, RM_CEE_PFC* pfc, uint8_t /* selector */)
{
    // The selector is not sent, because the remote host chooses the set of values itself (see RmDcb.h). The reply may
    // end at the spare words.
    return Request(GET_PFC, host, port)
        .readRecord(RECEIVED_RECORD_OFFSET, pfc, swap_CnaCeePFC, offsetof(RM_CEE_PFC, spare));
}

// Sets which priorities have flow control.
RM_STATUS RRM_CNA_SetPFC(HBA_NAME host, HBA_NAME port, const RM_CEE_PFC* pfc)
{
    return Request(SET_PFC, host, port).writeRecord(RECORD_OFFSET_BEFORE_PORT, pfc, swap_CnaCeePFC).send();
}

// ---- Priority groups

// Reads which priorities belong to each priority group (PG). For example, the selector
// CEE_OPERATIONAL selects the values that are in force.
RM_STATUS RRM_CNA_GetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, uint32_t* bitmaps, uint8_t selector)
{
    // Agents expect the selector in little-endian byte order, although all other numbers are big-endian.
    return Request(GET_PRIORITIES, host, port)
        .writeWordLe(SELECTOR, selector)
        .readWords(RECEIVED_RECORD_OFFSET, bitmaps, CEE_PRIORITY_GROUP_COUNT);
}

// Sets which priorities belong to each priority group (PG).
RM_STATUS RRM_CNA_SetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps)
{
    // Offsets in the payload. The bitmap of group 15 comes first in the request, but last in the caller's array.
    constexpr uint32_t GROUP_15 = 4, OTHER_GROUPS = 8;
    const uint32_t bitmapOfGroup15 = bitmaps ? bitmaps[CEE_PRIORITY_GROUP_COUNT] : 0;
    // If the pointer to the array is null, writeWords() makes the request fail.
    return Request(SET_PRIORITIES, host, port)
        .writeWords(OTHER_GROUPS, bitmaps, CEE_PRIORITY_GROUP_COUNT)
        .writeWord(GROUP_15, bitmapOfGroup15)
        .send();
}

// Reads the share of the bandwidth that each priority group (PG) has.
RM_STATUS RRM_CNA_GetPGBandwidth(HBA_NAME host, HBA_NAME port, uint32_t* shares, uint8_t /* selector */)
{
    // The selector is not sent, because the remote host chooses the set of values itself (see RmDcb.h).
    return Request(GET_SHARES, host, port).readWords(RECEIVED_RECORD_OFFSET, shares, CEE_PRIORITY_GROUP_COUNT);
}

// Sets the share of the bandwidth that each priority group (PG) has. In this request, the shares are sent before the
// names of the port and the host.
RM_STATUS RRM_CNA_SetPGBandwidth(HBA_NAME host, HBA_NAME port, const uint32_t* shares)
{
    return Request(SET_SHARES, host, port)
        .writeWords(RECORD_OFFSET_BEFORE_PORT, shares, CEE_PRIORITY_GROUP_COUNT)
        .send();
}

// Reads the priorities and the bandwidth of all priority groups (PGs).
RM_STATUS RRM_CNA_GetPGSetting(HBA_NAME host, HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t /* selector */)
{
    // The selector is not sent, because the remote host chooses the set of values itself (see RmDcb.h). The reply may
    // end at the spare words.
    return Request(GET_GROUPS, host, port)
        .readRecord(RECEIVED_RECORD_OFFSET, groups, swap_CnaCeePgSettings, offsetof(RM_CEE_PG_SETTINGS, spare2));
}

// Sets the priorities and the bandwidth of all priority groups (PGs).
RM_STATUS RRM_CNA_SetPGSetting(HBA_NAME host, HBA_NAME port, const RM_CEE_PG_SETTINGS* groups)
{
    return Request(SET_GROUPS, host, port).writeRecord(RECORD_OFFSET_BEFORE_PORT, groups, swap_CnaCeePgSettings).send();
}

// ---- Application priorities

// Reads which priorities the frames of certain protocols have, for example those of FCoE and iSCSI.
RM_STATUS RRM_CNA_GetTLV(HBA_NAME host, HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector)
{
    // The last argument is the offset of the spare words at the end of the record. The reply may end there.
    return Request(GET_TLV, host, port)
        .writeWord(SELECTOR, selector)
        .readRecord(RECEIVED_RECORD_OFFSET, tlv, swap_CeeTlv, offsetof(RM_CEE_APP_TLV, spare2));
}

// Sets which priorities the frames of certain protocols have, for example those of FCoE and iSCSI.
RM_STATUS RRM_CNA_SetTLV(HBA_NAME host, HBA_NAME port, const RM_CEE_APP_TLV* tlv)
{
    return Request(SET_TLV, host, port).writeRecord(RECORD_OFFSET_AFTER_HOST, tlv, swap_CeeTlv).send();
}

// ---- All DCB settings in one record

// Reads all DCB settings except those for congestion notification. If params->defaults is 1, these are not the present
// settings, but the agent's recommendations for the protocols of the port.
RM_STATUS RRM_CNA_GetCEE_Params(HBA_NAME host, HBA_NAME port, RM_CEE_PARAMS* params)
{
    constexpr uint32_t DEFAULTS = 20;                         // offset in the payload
    const uint32_t defaults = params ? params->defaults : 0;  // if params is null, readRecord() makes the request fail
    // The last argument is the offset of the spare words at the end of the record. The reply may end there.
    return Request(GET_ALL, host, port)
        .writeWord(DEFAULTS, defaults)
        .readRecord(RECEIVED_RECORD_OFFSET, params, swap_CeeParams, offsetof(RM_CEE_PARAMS, tlvAdministered.spare2));
}

// Changes all DCB settings except those for congestion notification.
RM_STATUS RRM_CNA_SetCEE_Params(HBA_NAME host, HBA_NAME port, const RM_CEE_PARAMS* params)
{
    return Request(SET_ALL, host, port).writeRecord(RECORD_OFFSET_AFTER_HOST, params, swap_CeeParams).send();
}

// ---- Congestion notification (QCN)

RM_STATUS RRM_CNA_GetQCN_Params(HBA_NAME host, HBA_NAME port, RM_QCN_PARAMS* params)
{
    // The last argument is the offset of the spare words at the end of the record. The reply may end there.
    return Request(GET_QCN, host, port)
        .readRecord(RECEIVED_RECORD_OFFSET, params, swap_CnaQCNParams, offsetof(RM_QCN_PARAMS, operational.spare3));
}

RM_STATUS RRM_CNA_SetQCN_Params(HBA_NAME host, HBA_NAME port, const RM_QCN_SETTING* administered)
{
    const auto convert = [](auto* to, auto* from) { swap_CnaQCNConfiguration(to, from, CEE_ADMINISTERED); };
    constexpr uint32_t RECORD = 4;  // offset in the payload
    return Request(SET_QCN, host, port).writeRecord(RECORD, administered, convert).send();
}
