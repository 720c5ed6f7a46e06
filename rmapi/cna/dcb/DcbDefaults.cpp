// Recommends DCB settings for the applications that are configured on a port.
#include <algorithm>

#include "rmapi/cna/dcb/DcbSteps.h"

// The recommended priority of each protocol, as a bitmap with one bit for each of the eight priorities.
static constexpr uint32_t FCOE = 0x08, ISCSI = 0x10, ROCE = 0x20, ALL_PRIORITIES = 0xFF;

// The recommended priority groups. Each row is for ports that use at least the protocols in its member `protocols`. If
// several rows fit a port, the first one is used.
static constexpr struct {
    uint32_t protocols;
    uint32_t bandwidths[3];      // the bandwidths of the groups 0 to 2, in percent
    uint32_t memberships[3];     // the priorities of the groups 0 to 2
    uint32_t group15Membership;  // the priorities of group 15, which has no bandwidth limit
} RECOMMENDED_GROUPS[] = {
    {ISCSI | FCOE, {20, 40, 40}, {ALL_PRIORITIES ^ ISCSI ^ FCOE, ISCSI, FCOE}, 0},
    {ISCSI, {50, 50}, {ALL_PRIORITIES ^ ISCSI, ISCSI}, 0},
    {FCOE, {50, 50}, {ALL_PRIORITIES ^ FCOE, FCOE}, 0},
    {ROCE, {100}, {ALL_PRIORITIES ^ ROCE}, ROCE},
};

// Returns the recommended priority of an application, or 0 if its protocol is unknown.
static uint32_t getRecommendedPriority(const MalAppTlvEntry& application)
{
    const auto protocol = uint32_t(application.ProtocolID);
    // An application with the selector SELECT_BY_PORT_NUMBER counts as iSCSI, whatever its port number is. So
    // ROCE_V2_PORT is only compared if the application has another selector.
    if (protocol != 0 && application.ProtocolSelector == SELECT_BY_PORT_NUMBER)
        return ISCSI;
    if (protocol == FCOE_ETHERTYPE || protocol == FIP_ETHERTYPE)
        return FCOE;
    return protocol == ROCE_ETHERTYPE || protocol == ROCE_V2_PORT ? ROCE : 0;
}

// Copies all applications with a known protocol into `tlv`, without gaps between them, and gives them their recommended
// priorities. Returns these priorities in one bitmap.
static uint32_t copyApplicationsAndCollectPriorities(CeeTlv& tlv, std::span<const MalAppTlvEntry> applications)
{
    uint32_t priorities = 0;
    CeeTlvEntry* next = tlv.entries;
    for (const MalAppTlvEntry& application : applications) {
        if (const uint32_t priority = getRecommendedPriority(application)) {
            *next = {.ProtocolSelector = uint32_t(application.ProtocolSelector),
                     .ProtocolID = uint32_t(application.ProtocolID),
                     .PriorityBitMap = priority};
            ++next;
            priorities |= priority;
        }
    }
    return priorities;
}

static void fillRecommendedPriorityGroups(CnaCeePgSettings& groups, uint32_t protocols)
{
    // `protocols` has a bit for each protocol that the port uses. Take the first recommendation whose protocols are all
    // in use.
    const auto* recommended = std::ranges::find_if(
        RECOMMENDED_GROUPS, [protocols](const auto& row) { return (protocols & row.protocols) == row.protocols; });
    if (recommended == std::end(RECOMMENDED_GROUPS))
        return;
    std::ranges::copy(recommended->bandwidths, groups.Bandwidth);
    std::ranges::copy(recommended->memberships, groups.PriorityMembership);
    groups.PG15PriorityMembership = recommended->group15Membership;
}

// Clears the record that the caller wants to have filled, and reads the applications of the port.
template <typename Params>
static RM_STATUS clearRecordAndReadDcbApplications(HBA_NAME port, Params& params, MalAppTlvProps& applications)
{
    params = {};
    int32_t tag = 0;
    // checkNotNullAndFindPortTag() also checks that the record is not null. This is always true for a reference.
    const RM_STATUS status = checkNotNullAndFindPortTag(port, &params, tag);
    return status ? status : readAndLogDcbApplications(tag, applications);
}

RM_STATUS GetCeeDefaultParams(HBA_NAME port, CeeParams* params)
{
    if (!params)
        return RM_STATUS_ERROR_NULL_BUFFER;
    // The recommended settings depend on the applications of the port.
    MalAppTlvProps applications;
    if (const RM_STATUS failed = clearRecordAndReadDcbApplications(port, *params, applications))
        return failed;
    params->lldp = {.TxState = 1, .RxState = 1, .SystemDescriptionTLV = 1, .SystemCapabilitiesTLV = 1};
    params->dcbx = {.DCBXState = 1, .DCBXMode = 1};
    fillDcbFeature(params->tlvAdministered.feature, CEE_APPLICATIONS, ALL_DCB_FLAGS_ENABLED);
    fillDcbFeature(params->pfcAdministered.feature, CEE_PFC, ALL_DCB_FLAGS_ENABLED);
    fillDcbFeature(params->pgAdministered.feature, CEE_PRIORITY_GROUPS, ALL_DCB_FLAGS_ENABLED);

    const uint32_t priorities =
        copyApplicationsAndCollectPriorities(params->tlvAdministered, applications.admin.entries);
    params->pfcAdministered.PriorityBitMap = priorities;
    fillRecommendedPriorityGroups(params->pgAdministered, priorities);
    return RM_STATUS_OK;
}

RM_STATUS GetQCNDefaultParams(HBA_NAME port, CnaQCNParams* params)
{
    if (!params)
        return RM_STATUS_ERROR_INVALID_ARG;
    MalAppTlvProps applications;
    if (const RM_STATUS failed = clearRecordAndReadDcbApplications(port, *params, applications))
        return failed;
    const bool hasRoce =
        std::ranges::count(applications.admin.entries, int32_t{ROCE_ETHERTYPE}, &MalAppTlvEntry::ProtocolID);
    fillDcbFeature(params->administered.feature, CEE_QCN, hasRoce ? ALL_DCB_FLAGS_ENABLED : MalDcbAdminFlags{});
    return RM_STATUS_OK;
}
