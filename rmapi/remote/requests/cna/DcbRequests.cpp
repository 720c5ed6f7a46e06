#include "rmapi/remote/requests/cna/DcbRequests.h"

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle DCB = {.rule = rule::vendorByte};

// clang-format off
constexpr RequestRow GET_LLDP       = {DCB, 0x401,  124, CT_REPLY_SIZE, {4, 12}};
constexpr RequestRow SET_LLDP       = {DCB, 0x402,  164, CT_REPLY_SIZE, {4, 12}};
constexpr RequestRow GET_DCBX       = {DCB, 0x403,  124, CT_REPLY_SIZE, {4, 12}};
constexpr RequestRow SET_DCBX       = {DCB, 0x404,  148, CT_REPLY_SIZE, {4, 12}, 4, "RRM_CNA_SetDCBX"};
constexpr RequestRow GET_PFC        = {DCB, 0x405,  128};
constexpr RequestRow SET_PFC        = {DCB, 0x406,  188, CT_REPLY_SIZE, {68, 76}};
constexpr RequestRow GET_PRIORITIES = {DCB, 0x407,  128};
constexpr RequestRow SET_PRIORITIES = {DCB, 0x408,  160, CT_REPLY_SIZE, {40, 48}};
constexpr RequestRow GET_SHARES     = {DCB, 0x409,  128};
constexpr RequestRow SET_SHARES     = {DCB, 0x40A,  160, CT_REPLY_SIZE, {40, 48}};
constexpr RequestRow GET_GROUPS     = {DCB, 0x411,  128};
constexpr RequestRow SET_GROUPS     = {DCB, 0x412,  252, CT_REPLY_SIZE, {132, 140}};
constexpr RequestRow GET_TLV        = {DCB, 0x413,  128};
constexpr RequestRow SET_TLV        = {DCB, 0x414,  420, CT_REPLY_SIZE, {4, 12}};
constexpr RequestRow GET_ALL        = {DCB, 0x415,  128, CT_REPLY_SIZE, {4, 12}};
constexpr RequestRow SET_ALL        = {DCB, 0x416, 1644, CT_REPLY_SIZE, {4, 12}, 4, "RRM_CNA_SetCEE"};
constexpr RequestRow GET_QCN        = {DCB, 0x434,  124, CT_REPLY_SIZE, {4, 12}, 4, "RRM_CNA_GetQCN"};
constexpr RequestRow SET_QCN        = {DCB, 0x435,  192, CT_REPLY_SIZE, {72, 80}, 4, "RRM_CNA_SetQCN"};
// clang-format on

// ---- The port

RM_STATUS RRM_CNA_GetLldp(HBA_NAME host, HBA_NAME port, RM_CEE_LLDP* lldp)
{
    return Request(GET_LLDP, host, port, "RRM_CNA_GetLLDP").read(4, lldp, swap_CeeLldp, offsetof(RM_CEE_LLDP, spare));
}

RM_STATUS RRM_CNA_SetLldp(HBA_NAME host, HBA_NAME port, const RM_CEE_LLDP* lldp)
{
    return Request(SET_LLDP, host, port, "RRM_CNA_SetLLDP").record(20, lldp, swap_CeeLldp).send();
}

RM_STATUS RRM_CNA_GetDcbxPortVars(HBA_NAME host, HBA_NAME port, RM_CEE_DCBX* dcbx)
{
    return Request(GET_DCBX, host, port, "RRM_CNA_GetDCBX").read(4, dcbx, swap_CeeDcbx, offsetof(RM_CEE_DCBX, spare));
}

RM_STATUS RRM_CNA_SetDcbxPortVars(HBA_NAME host, HBA_NAME port, const RM_CEE_DCBX* dcbx)
{
    return Request(SET_DCBX, host, port).record(20, dcbx, swap_CeeDcbx).send();
}

// ---- Flow control

RM_STATUS RRM_CNA_GetPFC(HBA_NAME host, HBA_NAME port, RM_CEE_PFC* pfc, uint8_t)
{
    return Request(GET_PFC, host, port).read(4, pfc, swap_CnaCeePFC, offsetof(RM_CEE_PFC, spare));
}

RM_STATUS RRM_CNA_SetPFC(HBA_NAME host, HBA_NAME port, const RM_CEE_PFC* pfc)
{
    return Request(SET_PFC, host, port).record(8, pfc, swap_CnaCeePFC).send();
}

// ---- Priority groups

RM_STATUS RRM_CNA_GetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, uint32_t* bitmaps, uint8_t selector)
{
    return Request(GET_PRIORITIES, host, port).wordLe(4, selector).readWords(4, bitmaps, CEE_PRIORITY_GROUP_COUNT);
}

RM_STATUS RRM_CNA_SetPGPriorityBitmaps(HBA_NAME host, HBA_NAME port, const uint32_t* bitmaps)
{
    return Request(SET_PRIORITIES, host, port)
        .words(8, bitmaps, CEE_PRIORITY_GROUP_COUNT)
        .word(4, bitmaps ? bitmaps[CEE_PRIORITY_GROUP_COUNT] : 0)
        .send();
}

RM_STATUS RRM_CNA_GetPGBandwidth(HBA_NAME host, HBA_NAME port, uint32_t* shares, uint8_t)
{
    return Request(GET_SHARES, host, port).readWords(4, shares, CEE_PRIORITY_GROUP_COUNT);
}

RM_STATUS RRM_CNA_SetPGBandwidth(HBA_NAME host, HBA_NAME port, const uint32_t* shares)
{
    return Request(SET_SHARES, host, port).words(8, shares, CEE_PRIORITY_GROUP_COUNT).send();
}

RM_STATUS RRM_CNA_GetPGSetting(HBA_NAME host, HBA_NAME port, RM_CEE_PG_SETTINGS* groups, uint8_t)
{
    return Request(GET_GROUPS, host, port).read(4, groups, swap_CnaCeePgSettings, offsetof(RM_CEE_PG_SETTINGS, spare2));
}

RM_STATUS RRM_CNA_SetPGSetting(HBA_NAME host, HBA_NAME port, const RM_CEE_PG_SETTINGS* groups)
{
    return Request(SET_GROUPS, host, port).record(8, groups, swap_CnaCeePgSettings).send();
}

// ---- Applications

RM_STATUS RRM_CNA_GetTLV(HBA_NAME host, HBA_NAME port, RM_CEE_APP_TLV* tlv, uint8_t selector)
{
    return Request(GET_TLV, host, port).word(4, selector).read(4, tlv, swap_CeeTlv, offsetof(RM_CEE_APP_TLV, spare2));
}

RM_STATUS RRM_CNA_SetTLV(HBA_NAME host, HBA_NAME port, const RM_CEE_APP_TLV* tlv)
{
    return Request(SET_TLV, host, port).record(20, tlv, swap_CeeTlv).send();
}

// ---- All of the above

RM_STATUS RRM_CNA_GetCEE_Params(HBA_NAME host, HBA_NAME port, RM_CEE_PARAMS* params)
{
    return Request(GET_ALL, host, port)
        .word(20, params ? params->defaults : 0)
        .read(4, params, swap_CeeParams, offsetof(RM_CEE_PARAMS, tlvAdministered.spare2));
}

RM_STATUS RRM_CNA_SetCEE_Params(HBA_NAME host, HBA_NAME port, const RM_CEE_PARAMS* params)
{
    return Request(SET_ALL, host, port).record(20, params, swap_CeeParams).send();
}

// ---- Congestion notification

RM_STATUS RRM_CNA_GetQCN_Params(HBA_NAME host, HBA_NAME port, RM_QCN_PARAMS* params)
{
    return Request(GET_QCN, host, port).read(4, params, swap_CnaQCNParams, offsetof(RM_QCN_PARAMS, operational.spare3));
}

RM_STATUS RRM_CNA_SetQCN_Params(HBA_NAME host, HBA_NAME port, const RM_QCN_SETTING* administered)
{
    const auto convert = [](auto* to, auto* from) { swap_CnaQCNConfiguration(to, from, CEE_ADMINISTERED); };
    return Request(SET_QCN, host, port).record(4, administered, convert).send();
}
