// Recommends DCB settings for the applications that are configured on a port.
#include <algorithm>

#include "rmapi/cna/dcb/DcbSteps.h"

// The recommended priority of each protocol, as a bitmap with one bit for each of the eight priorities.
static constexpr uint32_t FCOE_PRIORITY = 0x08, ISCSI_PRIORITY = 0x10, ROCE_PRIORITY = 0x20, ALL_PRIORITIES = 0xFF;

// The recommended priority groups. Each row is for ports whose protocols use at least the priorities in its member
// `usedPriorities`. If several rows fit a port, the first one is used.
static constexpr struct {
    uint32_t usedPriorities;
    uint32_t bandwidths[3];      // the bandwidths of the groups 0 to 2, in percent
    uint32_t memberships[3];     // the priorities of the groups 0 to 2
    uint32_t group15Membership;  // the priorities of group 15, which has no bandwidth limit
} RECOMMENDED_GROUPS[] = {
    {ISCSI_PRIORITY | FCOE_PRIORITY,
     {20, 40, 40},
     {ALL_PRIORITIES ^ ISCSI_PRIORITY ^ FCOE_PRIORITY, ISCSI_PRIORITY, FCOE_PRIORITY},
     0},
    {ISCSI_PRIORITY, {50, 50}, {ALL_PRIORITIES ^ ISCSI_PRIORITY, ISCSI_PRIORITY}, 0},
    {FCOE_PRIORITY, {50, 50}, {ALL_PRIORITIES ^ FCOE_PRIORITY, FCOE_PRIORITY}, 0},
    {ROCE_PRIORITY, {100}, {ALL_PRIORITIES ^ ROCE_PRIORITY}, ROCE_PRIORITY},
};

// Returns the recommended priority of an application, or 0 if its protocol is unknown.
static uint32_t getRecommendedPriority(const MalAppTlvEntry& application)
{
    const auto protocol = uint32_t(application.ProtocolID);
    // An application with the selector SELECT_BY_PORT_NUMBER counts as iSCSI, whatever its port number is. So
    // ROCE_V2_PORT is only compared if the application has another selector.
    if (protocol != 0 && application.ProtocolSelector == SELECT_BY_PORT_NUMBER)
        return ISCSI_PRIORITY;
    if (protocol == FCOE_ETHERTYPE || protocol == FIP_ETHERTYPE)
        return FCOE_PRIORITY;
    return protocol == ROCE_ETHERTYPE || protocol == ROCE_V2_PORT ? ROCE_PRIORITY : 0;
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

static void fillRecommendedPriorityGroups(CnaCeePgSettings& groups, uint32_t priorities)
{
    // `priorities` contains the priorities of all protocols that the port uses. Take the first row that fits the port.
    const auto* recommended = std::ranges::find_if(RECOMMENDED_GROUPS, [priorities](const auto& row) {
        return (priorities & row.usedPriorities) == row.usedPriorities;
    });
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
