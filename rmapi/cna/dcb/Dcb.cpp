#include <algorithm>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/dcb/DcbSteps.h"

// ---- Tags

// Finds the tags of the adapter and of the physical port to which a function belongs.
RM_STATUS RIZ_CNA_GetPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port)
{
    if (RizGetBoardNumber(&function) < 0)  // there is no function with this name
        return RM_STATUS_ERROR_WWN_FORMAT;
    return RizGetCNAPortDiscoConfigTags(function, adapter, port);
}

// Finds the tags of a function and of its adapter. For an iSCSI function, also finds the tag of the initiator
// `initiatorIndex`, which then receives the number of initiators.
RM_STATUS RIZ_CNA_GetTags(HBA_NAME function, uint32_t* adapterTag, uint32_t* functionTag, uint32_t* initiatorTag,
                          uint32_t* initiatorIndex)
{
    if (RizGetBoardNumber(&function) < 0)  // there is no function with this name
        return RM_STATUS_ERROR_WWN_FORMAT;
    if (lacksFeature(function, FEATURE_CNA))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return RizGetCNATags(function, adapterTag, functionTag, initiatorTag, initiatorIndex);
}

RM_STATUS checkNotNullAndFindPortTag(HBA_NAME function, const void* record, int32_t& tag)
{
    if (!record)
        return RM_STATUS_ERROR_NULL_BUFFER;
    uint32_t adapter = 0, port = 0;
    const RM_STATUS status = RIZ_CNA_GetPortDiscoConfigTags(function, &adapter, &port);
    tag = int32_t(port);
    return status;
}

// ---- Conversions between the records of the public API and those of the management service

void fillDcbFeature(RM_CEE_FEATURE& feature, RM_CeeFeatureId id, const MalDcbAdminFlags& flags)
{
    feature.nFeatureId = id;
    feature.bEnabled = flags.Enabled;
    feature.bWilling = flags.Willing;
    feature.bAdvertise = flags.Advertise;
}

void fillDcbFeature(RM_CEE_FEATURE& feature, RM_CeeFeatureId id, const MalDcbOperationalFlags& flags)
{
    feature = {.nFeatureId = id,
               .bEnabled = uint32_t(flags.OperationalMode),
               .bError = uint32_t(flags.Error),
               .bSync = uint32_t(flags.Synced)};
}

template <typename To, typename From>
static To convertLldpSettings(const From& from)
{
    To to{};
    to.TxState = from.TxState;
    to.RxState = from.RxState;
    to.PortDescriptionTLV = from.PortDescriptionTLV;
    to.SystemDescriptionTLV = from.SystemDescriptionTLV;
    to.SystemNameTLV = from.SystemNameTLV;
    to.SystemCapabilitiesTLV = from.SystemCapabilitiesTLV;
    return to;
}

template <typename To, typename From>
static To convertDcbxSettings(const From& from)
{
    To to{};
    to.DCBXState = from.DCBXState;
    to.OperatingVersion = from.OperatingVersion;
    to.MaxVersion = from.MaxVersion;
    to.DCBXMode = from.DCBXMode;
    return to;
}

template <typename To, typename From>
static To convertDcbApplicationTo(const From& from)
{
    To to{};
    to.ProtocolSelector = from.ProtocolSelector;
    to.ProtocolID = from.ProtocolID;
    to.OUI = from.OUI;
    to.PriorityBitMap = from.PriorityBitMap;
    return to;
}

// ---- LLDP and DCBX

RM_STATUS RIZ_CNA_GetLldp(HBA_NAME port, CeeLldp* lldp)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, lldp, tag))
        return failed;
    MalLldpProps read{};
    const RM_STATUS status = MAL_GetLldpProperties(tag, &read);
    printMALLLDP("Get MAL LLDP", status, &read);
    if (status == RM_STATUS_OK)
        *lldp = convertLldpSettings<CeeLldp>(read);
    return status;
}

RM_STATUS RIZ_CNA_SetLldp(HBA_NAME port, const CeeLldp* lldp)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, lldp, tag))
        return failed;
    const auto wanted = convertLldpSettings<MalLldpProps>(*lldp);
    printMALLLDP("Before Set MAL LLDP", RM_STATUS_OK, &wanted);
    const RM_STATUS status = MAL_SetLldpProperties(tag, &wanted);
    printMALLLDP("After Set MAL LLDP", status, &wanted);
    return status;
}

RM_STATUS RIZ_CNA_GetDcbxPortVars(HBA_NAME port, CeeDcbx* dcbx)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, dcbx, tag))
        return failed;
    MalDcbxPortVars read{};
    const RM_STATUS status = MAL_GetDcbxPortVars(tag, &read);
    printMALDCBX("Get MAL DCBX", status, &read);
    if (status != RM_STATUS_OK)
        return status;
    *dcbx = convertDcbxSettings<CeeDcbx>(read);
    // If the port does not support DCB, the service does not report whether DCBX is enabled.
    if (read.DCBXState != MAL_STATE_UNKNOWN)
        return RM_STATUS_OK;
    dcbx->DCBXState = CEE_NO_DCB;
    return RM_STATUS_ERROR_NO_DCB;
}

RM_STATUS RIZ_CNA_SetDcbxPortVars(HBA_NAME port, const CeeDcbx* dcbx)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, dcbx, tag))
        return failed;
    RM_STATUS status = RM_STATUS_OK;
    // Together with DCBX, enable the priority groups and the applications. If this fails, only log the failure.
    if (dcbx->DCBXState == MAL_ENABLED) {
        const MalPgAdminProps groups{.flags = ALL_DCB_FLAGS_ENABLED};
        const MalAppTlvProps applications{.admin = {.flags = ALL_DCB_FLAGS_ENABLED}};
        status = findLastFailure({MAL_SetPGProperties(tag, &groups), MAL_SetAppTlvProperties(tag, &applications)});
    }
    const auto wanted = convertDcbxSettings<MalDcbxPortVars>(*dcbx);
    printMALDCBX("Before Set MAL DCBX", status, &wanted);
    status = MAL_SetDcbxPortVars(tag, &wanted);
    printMALDCBX("After Set MAL DCBX", status, &wanted);
    return status;
}

// ---- Priority flow control (PFC)

RM_STATUS RIZ_CNA_GetPFC(HBA_NAME port, CnaCeePFC* pfc, uint8_t selector)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, pfc, tag))
        return failed;
    MalPriorityFlowProps read{};
    const RM_STATUS status = MAL_GetPfcProperties(tag, &read);
    printMALPFC("Get PFC", status, &read);
    if (status != RM_STATUS_OK)
        return status;

    *pfc = {};
    const auto copySettings = [pfc](const auto& settings) {
        pfc->PriorityBitMap = settings.PriorityBitMap;
        fillDcbFeature(pfc->feature, CEE_PFC, settings.flags);
    };
    // For a selector that is not supported, the caller receives a cleared record. So check the selector only now.
    if (selector > CEE_ADMINISTERED)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (selector == CEE_ADMINISTERED)
        copySettings(read.admin);
    else
        copySettings(read.operational);
    return RM_STATUS_OK;
}

RM_STATUS RIZ_CNA_SetPFC(HBA_NAME port, const CnaCeePFC* pfc)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, pfc, tag))
        return failed;
    // RIZ_CNA_SetPFC() switches flow control on or off as a whole: `bEnabled` sets all three flags of the service, and
    // the caller's `bWilling` and `bAdvertise` are not used.
    const auto enabled = int32_t(pfc->feature.bEnabled);
    const MalPriorityFlowProps wanted{.admin = {{enabled, enabled, enabled}, int32_t(pfc->PriorityBitMap)}};
    printMALPFC("Before Set PFC", RM_STATUS_OK, &wanted);
    const RM_STATUS status = MAL_SetPfcProperties(tag, &wanted);
    printMALPFC("After Set PFC", status, &wanted);
    return status;
}

// ---- Applications

RM_STATUS readAndLogDcbApplications(int32_t tag, MalAppTlvProps& applications)
{
    applications = {};
    const RM_STATUS status = MAL_GetAppTlvProperties(tag, &applications);
    printMALTLVProp("Get TLV", status, &applications);
    return status;
}

RM_STATUS RIZ_CNA_GetTLV(HBA_NAME port, CeeTlv* tlv, uint8_t selector)
{
    if (selector > CEE_ADMINISTERED)
        return RM_STATUS_ERROR_PARAM_VALUE;
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, tlv, tag))
        return failed;
    MalAppTlvProps read;
    if (const RM_STATUS failed = readAndLogDcbApplications(tag, read))
        return failed;
    const auto copySettings = [tlv](const auto& settings) {
        fillDcbFeature(tlv->feature, CEE_APPLICATIONS, settings.flags);
        std::ranges::transform(settings.entries, tlv->entries, convertDcbApplicationTo<CeeTlvEntry, MalAppTlvEntry>);
    };
    if (selector == CEE_ADMINISTERED)
        copySettings(read.admin);
    else
        copySettings(read.operational);
    return RM_STATUS_OK;
}

// Copies the priorities of RoCE version 1 to RoCE version 2 if `entries` contains both versions.
static void copyRoceV1PrioritiesToRoceV2(std::span<CeeTlvEntry> entries)
{
    CeeTlvEntry *version1 = nullptr, *version2 = nullptr;
    for (CeeTlvEntry& entry : entries) {
        if (entry.ProtocolID == ROCE_ETHERTYPE)
            version1 = &entry;
        if (entry.ProtocolID == ROCE_V2_PORT)
            version2 = &entry;
    }
    if (version1 && version2)
        version2->PriorityBitMap = version1->PriorityBitMap;
}

RM_STATUS RIZ_CNA_SetTLV(HBA_NAME port, CeeTlv* tlv)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, tlv, tag))
        return failed;
    // First write only the flags. The applications follow below.
    const MalAppTlvProps wanted{.admin = {.flags = ALL_DCB_FLAGS_ENABLED}};
    printMALTLVProp("Before SetAppTlvProperties", RM_STATUS_OK, &wanted);
    const RM_STATUS status = MAL_SetAppTlvProperties(tag, &wanted);
    printMALTLVProp("After SetAppTlvProperties", status, &wanted);
    // Delete all present applications. The applications of the caller replace them.
    if (const RM_STATUS failed = status ? status : MAL_DelAppTlv(tag))
        return failed;

    // The list ends at the first entry without a protocol.
    const std::span<CeeTlvEntry> entries(tlv->entries, std::ranges::find(tlv->entries, 0u, &CeeTlvEntry::ProtocolID));
    copyRoceV1PrioritiesToRoceV2(entries);  // both versions of RoCE must have the same priorities
    for (const CeeTlvEntry& entry : entries) {
        const auto application = convertDcbApplicationTo<MalAppTlvAdd>(entry);
        if (const RM_STATUS failed = MAL_AddAppTlv(tag, &application))
            return failed;
    }
    return RM_STATUS_OK;
}

// ---- All settings together

RM_STATUS RIZ_CNA_GetCEEParams(HBA_NAME port, CeeParams* params)
{
    if (!params)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (params->defaults == 1)
        return GetCeeDefaultParams(port, params);
    const RM_STATUS dcbxStatus = RIZ_CNA_GetDcbxPortVars(port, &params->dcbx);
    if (dcbxStatus == RM_STATUS_ERROR_NO_DCB)
        return dcbxStatus;
    // Read all settings, even if one of them cannot be read.
    return findLastFailure({dcbxStatus, RIZ_CNA_GetLldp(port, &params->lldp),
                            RIZ_CNA_GetPFC(port, &params->pfcAdministered, CEE_ADMINISTERED),
                            RIZ_CNA_GetPFC(port, &params->pfcOperational, CEE_OPERATIONAL),
                            RIZ_CNA_GetPGSetting(port, &params->pgAdministered, CEE_ADMINISTERED),
                            RIZ_CNA_GetPGSetting(port, &params->pgOperational, CEE_OPERATIONAL),
                            RIZ_CNA_GetTLV(port, &params->tlvAdministered, CEE_ADMINISTERED),
                            RIZ_CNA_GetTLV(port, &params->tlvOperational, CEE_OPERATIONAL)});
}

RM_STATUS RIZ_CNA_SetCEEParams(HBA_NAME port, CeeParams* params)
{
    if (!params)
        return RM_STATUS_ERROR_NULL_BUFFER;
    // Write all settings, even if one of them cannot be written.
    return findLastFailure({RIZ_CNA_SetLldp(port, &params->lldp), RIZ_CNA_SetDcbxPortVars(port, &params->dcbx),
                            RIZ_CNA_SetPFC(port, &params->pfcAdministered),
                            RIZ_CNA_SetPGSetting(port, &params->pgAdministered),
                            RIZ_CNA_SetTLV(port, &params->tlvAdministered)});
}
