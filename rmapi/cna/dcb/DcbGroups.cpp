// Reads and writes priority groups.
//
// The management service changes only one group at a time. It refuses a change if a priority would then be in two
// groups, or if the bandwidths would exceed 100 percent together. So each write first clears the priorities or
// bandwidths of all groups. If this fails, the failure is ignored: the service also refuses the new values if they
// conflict with the old ones.
#include <algorithm>

#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/dcb/DcbSteps.h"

// Each priority group has priorities and a bandwidth. The parameter `field` of the next functions selects one of these
// two values.
using GroupField = int32_t MalPgEntry::*;
static constexpr GroupField PRIORITIES = &MalPgEntry::PriorityMembership, BANDWIDTH = &MalPgEntry::Bandwidth;

// Sets the field of each group to its own value. `values` has one element for each group.
static void setFieldOfEachPriorityGroup(MalPgAdminProps& settings, GroupField field, const uint32_t* values)
{
    for (MalPgEntry& group : settings.groups) {
        group.*field = int32_t(*values);
        ++values;
    }
}

static void setFieldOfAllPriorityGroups(MalPgAdminProps& settings, GroupField field, int32_t value)
{
    for (MalPgEntry& group : settings.groups)
        group.*field = value;
}

static void copyFieldFromEachPriorityGroup(uint32_t* values, GroupField field, std::span<const MalPgEntry> groups)
{
    for (const MalPgEntry& group : groups) {
        *values = uint32_t(group.*field);
        ++values;
    }
}

namespace {
// The priority groups that a port has now. The constructor reads them from the management service, and writes them to
// the log.
struct GroupsReadFromPort : MalPgProps {
    // `callersBuffer` is only checked: if it is null, `status` is RM_STATUS_ERROR_NULL_BUFFER, and nothing is read.
    GroupsReadFromPort(HBA_NAME port, const void* callersBuffer, const char* title) : MalPgProps{}
    {
        status = checkNotNullAndFindPortTag(port, callersBuffer, tag);
        if (status)
            return;
        status = MAL_GetPGProperties(tag, this);
        printMALGetProp(title, status, this);
    }

    // Returns the settings of the administrator, to be changed and written again. If the priorities of group 15 are 0,
    // they become MAL_UNCHANGED, because 0 can also mean that they could not be read.
    MalPgAdminProps copyAdminSettings() const
    {
        MalPgAdminProps settings = admin;
        if (settings.PG15PriorityMembership == 0)
            settings.PG15PriorityMembership = MAL_UNCHANGED;
        return settings;
    }

    int32_t tag = 0;
    RM_STATUS status;
};
}  // namespace

// ---- Reading

// Copies the priorities or the bandwidths of all groups to `values`. `selector` is an RM_CeeSelector. For any other
// number, the function returns `unknownSelectorStatus`, because the exported functions have different statuses for it.
static RM_STATUS copyGroupPrioritiesOrBandwidths(const GroupsReadFromPort& current, GroupField field, uint32_t* values,
                                                 uint8_t selector, RM_STATUS unknownSelectorStatus)
{
    if (current.status)
        return current.status;
    if (selector > CEE_LINK_PARTNER)
        return unknownSelectorStatus;
    if (selector == CEE_LINK_PARTNER) {
        // The service does not report the groups of the link partner. The caller receives zeros, and this status.
        std::fill_n(values, MAL_PRIORITY_GROUPS, 0);
        return RM_STATUS_ERROR_INVALID_ARG;
    }
    const auto& groups = selector == CEE_ADMINISTERED ? current.admin.groups : current.operational.groups;
    copyFieldFromEachPriorityGroup(values, field, groups);
    return RM_STATUS_OK;
}

RM_STATUS RIZ_CNA_GetPGPriorityBitmaps(HBA_NAME port, uint32_t* bitmaps, uint8_t selector)
{
    const GroupsReadFromPort current(port, /* callersBuffer */ bitmaps, "Get PGPriority");
    return copyGroupPrioritiesOrBandwidths(current, PRIORITIES, bitmaps, selector,
                                           /* unknownSelectorStatus */ RM_STATUS_ERROR_INVALID_ARG);
}

RM_STATUS RIZ_CNA_GetPGBandwidth(HBA_NAME port, uint32_t* shares, uint8_t selector)
{
    const GroupsReadFromPort current(port, /* callersBuffer */ shares, "Get PGBandwidth");
    return copyGroupPrioritiesOrBandwidths(current, BANDWIDTH, shares, selector,
                                           /* unknownSelectorStatus */ RM_STATUS_ERROR_PARAM_VALUE);
}

// Adapters of the second generation always use two groups, whatever was negotiated: one group with the priorities of
// the first application (`priorities`), and one with all other priorities. Fills these two groups. Returns false if the
// service reports no group with exactly `priorities`.
static bool splitPrioritiesIntoTwoGroups(const GroupsReadFromPort& current, int32_t priorities,
                                         CnaCeePgSettings& groups)
{
    constexpr uint32_t ALL_PRIORITIES = 0xFF, ALL_BANDWIDTH = 100;  // 8 priorities, 100 percent
    bool found = false;
    // Normally, only one group has these priorities. If there are several, a later group can overwrite an earlier one.
    for (uint32_t i = 0; i < MAL_PRIORITY_GROUPS; ++i) {
        const MalPgEntry& group = current.operational.groups[i];
        if (priorities == 0 || group.PriorityMembership != priorities)
            continue;
        found = true;
        const uint32_t otherGroup = i == 0 ? 1 : i - 1;
        groups.PriorityMembership[i] = priorities;
        groups.Bandwidth[i] = group.Bandwidth;
        groups.PriorityMembership[otherGroup] = priorities ^ ALL_PRIORITIES;
        groups.Bandwidth[otherGroup] = ALL_BANDWIDTH - group.Bandwidth;
        if (i == 0)
            ++i;  // skip group 1, which has just been filled as the other group
    }
    return found;
}

// Fills the two priority groups with which an adapter of the second generation works, see
// splitPrioritiesIntoTwoGroups(). Sets `isFilled` to false if these groups cannot be determined.
static RM_STATUS fillGroupsOfSecondGenerationAdapter(const GroupsReadFromPort& current, CnaCeePgSettings& groups,
                                                     bool& isFilled)
{
    MalAppTlvProps applications;
    if (const RM_STATUS failed = readAndLogDcbApplications(current.tag, applications))
        return failed;
    const int32_t firstPriorities = applications.operational.entries[0].PriorityBitMap;
    isFilled = splitPrioritiesIntoTwoGroups(current, firstPriorities, groups);
    return RM_STATUS_OK;
}

RM_STATUS RIZ_CNA_GetPGSetting(HBA_NAME port, CnaCeePgSettings* groups, uint8_t selector)
{
    constexpr int SECOND_GENERATION_GROUPS = 2;  // see splitPrioritiesIntoTwoGroups()
    if (selector > CEE_ADMINISTERED)
        return RM_STATUS_ERROR_PARAM_VALUE;
    if (!groups)
        return RM_STATUS_ERROR_NULL_BUFFER;
    CeeDcbx dcbx{};
    // If the settings of DCBX cannot be read, assume that DCBX is enabled.
    const bool usesDcbx = RIZ_CNA_GetDcbxPortVars(port, &dcbx) != RM_STATUS_OK || dcbx.DCBXState != MAL_DISABLED;
    const GroupsReadFromPort current(port, groups, "Get PG Setting");
    if (current.status)
        return current.status;

    // The flags `bError` and `bSync` are always the operational ones, because the administrator does not set them.
    const bool isAdministered = selector == CEE_ADMINISTERED;
    fillDcbFeature(groups->feature, CEE_PRIORITY_GROUPS, current.operational.flags);
    if (isAdministered)
        fillDcbFeature(groups->feature, CEE_PRIORITY_GROUPS, current.admin.flags);  // keeps `bError` and `bSync`
    groups->NumPGSupported = isAdministered ? current.admin.NumPGSupported : current.operational.NumPGSupported;
    groups->PG15PriorityMembership =
        isAdministered ? current.admin.PG15PriorityMembership : current.operational.PG15PriorityMembership;

    const auto& selectedGroups = isAdministered ? current.admin.groups : current.operational.groups;
    const auto usedGroupCount = std::ranges::count_if(
        selectedGroups, [](int32_t priorities) { return priorities != 0; }, PRIORITIES);
    // With DCBX, the service reports the groups that the port has negotiated with the switch. But an adapter of the
    // second generation ("Bandcore 2") always uses two groups.
    const bool areGroupsNegotiated = !isAdministered && usesDcbx;
    if (areGroupsNegotiated && usedGroupCount != SECOND_GENERATION_GROUPS && RizIsBC2(port)) {
        bool isFilled = false;
        if (const RM_STATUS failed = fillGroupsOfSecondGenerationAdapter(current, *groups, isFilled))
            return failed;
        if (isFilled)
            return RM_STATUS_OK;
    }
    copyFieldFromEachPriorityGroup(groups->Bandwidth, BANDWIDTH, selectedGroups);
    copyFieldFromEachPriorityGroup(groups->PriorityMembership, PRIORITIES, selectedGroups);
    return RM_STATUS_OK;
}

// ---- Writing

// The functions that write only the priorities or only the bandwidths first read the present groups. The log shows this
// title for the read in both cases.
static constexpr char READ_BEFORE_WRITE_TITLE[] = "Get PGBandwidth";

// Returns `wanted`, or MAL_UNCHANGED if the port does not have group 15, which is the group without a bandwidth limit.
static int32_t getGroup15PrioritiesOrUnchanged(HBA_NAME port, uint32_t wanted)
{
    return hasFeature(port, FEATURE_UNLIMITED_GROUP) ? int32_t(wanted) : MAL_UNCHANGED;
}

// Writes the priorities of the groups 0 to 7. If `callerSetsGroup15` is true, `bitmaps` has a ninth element, which
// contains the priorities of group 15. Otherwise group 15 keeps its priorities.
static RM_STATUS writeGroupPriorities(HBA_NAME port, const uint32_t* bitmaps, bool callerSetsGroup15)
{
    const GroupsReadFromPort current(port, /* callersBuffer */ bitmaps, READ_BEFORE_WRITE_TITLE);
    if (current.status)
        return current.status;
    MalPgAdminProps cleared{}, wanted = current.copyAdminSettings();

    // First clear the groups 0 to 7, because the service refuses a priority that another group still has. Clear group
    // 15 only if its new or present priorities are known, so that they can be written below.
    const bool areGroup15PrioritiesKnown = callerSetsGroup15 || wanted.PG15PriorityMembership != MAL_UNCHANGED;
    cleared.PG15PriorityMembership = areGroup15PrioritiesKnown ? 0 : MAL_UNCHANGED;
    setFieldOfAllPriorityGroups(cleared, BANDWIDTH, MAL_UNCHANGED);
    const RM_STATUS clearStatus = MAL_SetPGPriorities(current.tag, &cleared);  // only for the log

    setFieldOfEachPriorityGroup(wanted, PRIORITIES, bitmaps);
    setFieldOfAllPriorityGroups(wanted, BANDWIDTH, MAL_UNCHANGED);
    if (callerSetsGroup15)
        wanted.PG15PriorityMembership = getGroup15PrioritiesOrUnchanged(port, bitmaps[MAL_PRIORITY_GROUPS]);
    printMALSetProp("Before Set PGPriority", clearStatus, &wanted);
    const RM_STATUS status = MAL_SetPGPriorities(current.tag, &wanted);
    printMALSetProp("After Set PGPriority", status, &wanted);
    return status;
}

RM_STATUS RIZ_CNA_SetPGPriorityBitmaps(HBA_NAME port, const uint32_t* bitmaps)
{
    return writeGroupPriorities(port, bitmaps, /* callerSetsGroup15 */ false);
}

// Like RIZ_CNA_SetPGPriorityBitmaps(), but also writes the priorities of group 15: `bitmaps` has nine elements.
RM_STATUS RIZ_CNA_SetPGPriorityBitmapsExt(HBA_NAME port, const uint32_t* bitmaps)
{
    return writeGroupPriorities(port, bitmaps, /* callerSetsGroup15 */ true);
}

static RM_STATUS writeBandwidths(int32_t tag, const MalPgAdminProps& wanted)
{
    printMALSetProp("Before Set PGBandwidth", RM_STATUS_OK, &wanted);
    const RM_STATUS status = MAL_SetPGBandwidths(tag, &wanted);
    printMALSetProp("After Set PGBandwidth", status, &wanted);
    return status;
}

RM_STATUS RIZ_CNA_SetPGBandwidth(HBA_NAME port, const uint32_t* shares)
{
    const GroupsReadFromPort current(port, /* callersBuffer */ shares, READ_BEFORE_WRITE_TITLE);
    if (current.status)
        return current.status;
    // First clear all bandwidths. The beginning of this file explains why, and why a failure is ignored.
    MalPgAdminProps wanted = current.copyAdminSettings();
    setFieldOfAllPriorityGroups(wanted, BANDWIDTH, 0);
    writeBandwidths(current.tag, wanted);
    setFieldOfEachPriorityGroup(wanted, BANDWIDTH, shares);
    return writeBandwidths(current.tag, wanted);
}

RM_STATUS RIZ_CNA_SetPGSetting(HBA_NAME port, const CnaCeePgSettings* groups)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, groups, tag))
        return failed;
    const int32_t group15Priorities = getGroup15PrioritiesOrUnchanged(port, groups->PG15PriorityMembership);
    // MAL_SetPGPriorities() also writes the bandwidths. First clear all groups (see the beginning of this file).
    MalPgAdminProps wanted{.flags = ALL_DCB_FLAGS_ENABLED};
    const RM_STATUS clearStatus = MAL_SetPGPriorities(tag, &wanted);  // only for the log

    setFieldOfEachPriorityGroup(wanted, BANDWIDTH, groups->Bandwidth);
    setFieldOfEachPriorityGroup(wanted, PRIORITIES, groups->PriorityMembership);
    wanted.PG15PriorityMembership = group15Priorities;
    printMALSetProp("Before Set PG Setting", clearStatus, &wanted);
    // MAL_SetPGProperties() only writes the flags.
    const RM_STATUS status = findLastFailure({MAL_SetPGPriorities(tag, &wanted), MAL_SetPGProperties(tag, &wanted)});
    printMALSetProp("After Set PG Setting", status, &wanted);
    return status;
}
