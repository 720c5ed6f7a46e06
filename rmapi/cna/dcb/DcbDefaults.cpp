// The settings that suit the applications of a port.
#include <algorithm>

#include "rmapi/cna/dcb/DcbSteps.h"

// Each kind of traffic has a priority of its own.
static constexpr uint32_t FCOE = 0x08, ISCSI = 0x10, ROCE = 0x20;

// The first whose kinds all occur is taken.
static constexpr struct {
    uint32_t kinds;
    uint32_t bandwidths[3], memberships[3], unlimited;
} DIVISIONS[] = {
    {ISCSI | FCOE, {20, 40, 40}, {0xE7, ISCSI, FCOE}, 0},
    {ISCSI, {50, 50}, {0xEF, ISCSI}, 0},
    {FCOE, {50, 50}, {0xF7, FCOE}, 0},
    {ROCE, {100}, {0xDF}, ROCE},
};

// 0 for what is not known.
static uint32_t priorityOf(const MalAppTlvEntry& application)
{
    const auto protocol = uint32_t(application.ProtocolID);
    if (protocol != 0 && application.ProtocolSelector == SELECT_BY_PORT_NUMBER)
        return ISCSI;
    if (protocol == FCOE_ETHERTYPE || protocol == FIP_ETHERTYPE)
        return FCOE;
    return protocol == ROCE_ETHERTYPE || protocol == ROCE_V2_PORT ? ROCE : 0;
}

// Without gaps, since an empty entry ends a list. Returns the priorities in use.
static uint32_t storeKnownApplications(CeeTlv& tlv, std::span<const MalAppTlvEntry> applications)
{
    uint32_t priorities = 0;
    CeeTlvEntry* next = tlv.entries;
    for (const MalAppTlvEntry& application : applications) {
        if (const uint32_t priority = priorityOf(application)) {
            *next++ = {.ProtocolSelector = uint32_t(application.ProtocolSelector),
                       .ProtocolID = uint32_t(application.ProtocolID),
                       .PriorityBitMap = priority};
            priorities |= priority;
        }
    }
    return priorities;
}

static void storeDivision(CnaCeePgSettings& groups, uint32_t kinds)
{
    const auto* division =
        std::ranges::find_if(DIVISIONS, [kinds](const auto& one) { return (kinds & one.kinds) == one.kinds; });
    if (division == std::end(DIVISIONS))
        return;
    std::ranges::copy(division->bandwidths, groups.Bandwidth);
    std::ranges::copy(division->memberships, groups.PriorityMembership);
    groups.PG15PriorityMembership = division->unlimited;
}

template <typename Params>
static RM_STATUS beginDefaults(HBA_NAME port, Params& params, MalAppTlvProps& applications)
{
    params = {};
    int32_t tag = 0;
    const RM_STATUS status = findDcbPortTag(port, &params, tag);
    return status ? status : readApplications(tag, applications);
}

RM_STATUS GetCeeDefaultParams(HBA_NAME port, CeeParams* params)
{
    if (!params)
        return RM_STATUS_ERROR_NULL_BUFFER;
    MalAppTlvProps applications;
    if (const RM_STATUS failed = beginDefaults(port, *params, applications))
        return failed;
    params->lldp = {.TxState = 1, .RxState = 1, .SystemDescriptionTLV = 1, .SystemCapabilitiesTLV = 1};
    params->dcbx = {.DCBXState = 1, .DCBXMode = 1};
    fillFeature(params->tlvAdministered.feature, CEE_APPLICATIONS, ALL_DCB_FLAGS_ENABLED);
    fillFeature(params->pfcAdministered.feature, CEE_PFC, ALL_DCB_FLAGS_ENABLED);
    fillFeature(params->pgAdministered.feature, CEE_PRIORITY_GROUPS, ALL_DCB_FLAGS_ENABLED);

    const uint32_t priorities = storeKnownApplications(params->tlvAdministered, applications.admin.entries);
    params->pfcAdministered.PriorityBitMap = priorities;
    storeDivision(params->pgAdministered, priorities);
    return RM_STATUS_OK;
}

RM_STATUS GetQCNDefaultParams(HBA_NAME port, CnaQCNParams* params)
{
    if (!params)
        return RM_STATUS_ERROR_INVALID_ARG;
    MalAppTlvProps applications;
    if (const RM_STATUS failed = beginDefaults(port, *params, applications))
        return failed;
    const bool hasRoce =
        std::ranges::count(applications.admin.entries, int32_t{ROCE_ETHERTYPE}, &MalAppTlvEntry::ProtocolID);
    fillFeature(params->administered.feature, CEE_QCN, hasRoce ? ALL_DCB_FLAGS_ENABLED : MalDcbAdminFlags{});
    return RM_STATUS_OK;
}
