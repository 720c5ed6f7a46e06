// Reads and writes priority groups.
//
// The management service changes only one group at a time. It refuses a change if a priority would then be in two
// groups, or if all groups together would have more than 100 percent of the bandwidth. So each write has two parts: it
// first clears the priorities or bandwidths of all groups, and then sets the new ones. A failure of the first part is
// ignored, because it only matters if the new values conflict with the old ones. In this case, the service also refuses
// the second part.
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
struct PresentGroups : MalPgProps {
    // `callersBuffer` is only checked: if it is null, `status` is RM_STATUS_ERROR_NULL_BUFFER, and nothing is read.
    PresentGroups(HBA_NAME port, const void* callersBuffer, const char* title) : MalPgProps{}
    {
        status = checkNotNullAndFindPortTag(port, callersBuffer, tag);
        if (status)
            return;
        status = MAL_GetPGProperties(tag, this);
        printMALGetProp(title, status, this);
    }

    // Returns the settings of the administrator. The caller changes some of them, and writes all of them again. If the
    // priorities of group 15 are 0, the function replaces them by MAL_UNCHANGED, because 0 can also mean that they
    // could not be read.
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
static RM_STATUS copyGroupFieldFromSelectedSettings(const PresentGroups& present, GroupField field, uint32_t* values,
                                                    uint8_t selector, RM_STATUS unknownSelectorStatus)
{
    if (present.status)
        return present.status;
    if (selector > CEE_LINK_PARTNER)
        return unknownSelectorStatus;
    if (selector == CEE_LINK_PARTNER) {
        // The service does not report the groups of the link partner. The caller receives zeros, and this status.
        std::fill_n(values, MAL_PRIORITY_GROUPS, 0);
        return RM_STATUS_ERROR_INVALID_ARG;
    }
    const auto& groups = selector == CEE_ADMINISTERED ? present.admin.groups : present.operational.groups;
    copyFieldFromEachPriorityGroup(values, field, groups);
    return RM_STATUS_OK;
}

RM_STATUS RIZ_CNA_GetPGPriorityBitmaps(HBA_NAME port, uint32_t* bitmaps, uint8_t selector)
{
    const PresentGroups present(port, /* only checked for null */ bitmaps, "Get PGPriority");
    return copyGroupFieldFromSelectedSettings(present, PRIORITIES, bitmaps, selector,
                                              /* unknownSelectorStatus */ RM_STATUS_ERROR_INVALID_ARG);
}

RM_STATUS RIZ_CNA_GetPGBandwidth(HBA_NAME port, uint32_t* shares, uint8_t selector)
{
    const PresentGroups present(port, /* only checked for null */ shares, "Get PGBandwidth");
    return copyGroupFieldFromSelectedSettings(present, BANDWIDTH, shares, selector,
                                              /* unknownSelectorStatus */ RM_STATUS_ERROR_PARAM_VALUE);
}

// Adapters of the second generation always work with two groups, whatever was negotiated. One group has the priorities
// of the first application, and the other group has all other priorities. This function fills these two groups.
// `priorities` contains the priorities of the first application. If the service reports no group with exactly these
// priorities, the function returns false and changes nothing.
static bool fillGroupsOfSecondGenerationAdapter(const PresentGroups& present, int32_t priorities,
                                                CnaCeePgSettings& groups)
{
    constexpr uint32_t ALL_PRIORITIES = 0xFF, ALL_BANDWIDTH = 100;  // 8 priorities, 100 percent
    bool found = false;
    // Normally, only one group has these priorities. If the service reports several, fill all of them.
    for (uint32_t i = 0; i < MAL_PRIORITY_GROUPS; ++i) {
        const MalPgEntry& group = present.operational.groups[i];
        if (priorities == 0 || group.PriorityMembership != priorities)
            continue;
        found = true;
        // The other group receives the number before this group. There is no number before 0, so it receives 1 then.
        const uint32_t otherGroup = i == 0 ? 1 : i - 1;
        groups.PriorityMembership[i] = priorities;
        groups.Bandwidth[i] = group.Bandwidth;
        groups.PriorityMembership[otherGroup] = priorities ^ ALL_PRIORITIES;
        groups.Bandwidth[otherGroup] = ALL_BANDWIDTH - group.Bandwidth;
        i = std::max(i, otherGroup);  // if groups 0 and 1 have just been filled, continue with group 2
    }
    return found;
}

// Fills all members of `groups` except the priorities and bandwidths of the groups 0 to 7.
template <typename Settings>
static void fillFlagsCountAndGroup15(CnaCeePgSettings& groups, const Settings& settings)
{
    fillDcbFeature(groups.feature, CEE_PRIORITY_GROUPS, settings.flags);
    groups.NumPGSupported = settings.NumPGSupported;
    groups.PG15PriorityMembership = settings.PG15PriorityMembership;
}

RM_STATUS RIZ_CNA_GetPGSetting(HBA_NAME port, CnaCeePgSettings* groups, uint8_t selector)
{
    constexpr int SECOND_GENERATION_GROUPS = 2;  // see fillGroupsOfSecondGenerationAdapter()
    if (selector > CEE_ADMINISTERED)
        return RM_STATUS_ERROR_PARAM_VALUE;
    if (!groups)
        return RM_STATUS_ERROR_NULL_BUFFER;
    CeeDcbx dcbx{};
    // If the settings of DCBX cannot be read, assume that DCBX is enabled.
    const bool usesDcbx = RIZ_CNA_GetDcbxPortVars(port, &dcbx) != RM_STATUS_OK || dcbx.DCBXState != MAL_DISABLED;
    const PresentGroups present(port, groups, "Get PG Setting");
    if (present.status)
        return present.status;

    // The flags `bError` and `bSync` only exist in the operational settings, and are always returned.
    fillFlagsCountAndGroup15(*groups, present.operational);
    const auto& selectedGroups = selector == CEE_ADMINISTERED ? present.admin.groups : present.operational.groups;
    const auto usedGroupCount = std::ranges::count_if(
        selectedGroups, [](int32_t priorities) { return priorities != 0; }, PRIORITIES);
    if (selector == CEE_ADMINISTERED) {
        // This does not overwrite `bError` and `bSync`.
        fillFlagsCountAndGroup15(*groups, present.admin);
    } else if (usesDcbx && usedGroupCount != SECOND_GENERATION_GROUPS && RizIsBC2(port)) {
        // RizIsBC2() returns 1 for an adapter of the second generation ("Bandcore 2"). Such an adapter always works
        // with two groups. If the service reports any other number of groups, fill the two real groups instead.
        MalAppTlvProps applications;
        if (const RM_STATUS failed = readAndLogDcbApplications(present.tag, applications))
            return failed;
        const int32_t firstPriorities = applications.operational.entries[0].PriorityBitMap;
        if (fillGroupsOfSecondGenerationAdapter(present, firstPriorities, *groups))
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

// Returns the priorities that must be written for group 15, the group without a bandwidth limit. Returns MAL_UNCHANGED
// if the port does not have this group.
static int32_t getPrioritiesIfPortHasUnlimitedGroup(HBA_NAME port, uint32_t wanted)
{
    return hasFeature(port, FEATURE_UNLIMITED_GROUP) ? int32_t(wanted) : MAL_UNCHANGED;
}

// Writes the priorities of the groups 0 to 7. If `setsGroup15` is true, `bitmaps` has a ninth element, which contains
// the priorities of group 15. Otherwise group 15 keeps its priorities.
static RM_STATUS writeGroupPriorities(HBA_NAME port, const uint32_t* bitmaps, bool setsGroup15)
{
    const PresentGroups present(port, /* only checked for null */ bitmaps, READ_BEFORE_WRITE_TITLE);
    if (present.status)
        return present.status;
    MalPgAdminProps cleared{}, wanted = present.copyAdminSettings();

    // First clear the priorities of the groups 0 to 7. Otherwise a priority could be in two groups while the groups are
    // written. A failure is only logged.
    //
    // Also clear group 15, unless the caller does not set its priorities and the present ones are not known: they could
    // not be written again below.
    const bool writesGroup15 = setsGroup15 || wanted.PG15PriorityMembership != MAL_UNCHANGED;
    cleared.PG15PriorityMembership = writesGroup15 ? 0 : MAL_UNCHANGED;
    setFieldOfAllPriorityGroups(cleared, BANDWIDTH, MAL_UNCHANGED);
    const RM_STATUS clearStatus = MAL_SetPGPriorities(present.tag, &cleared);

    setFieldOfEachPriorityGroup(wanted, PRIORITIES, bitmaps);
    setFieldOfAllPriorityGroups(wanted, BANDWIDTH, MAL_UNCHANGED);
    if (setsGroup15)
        wanted.PG15PriorityMembership = getPrioritiesIfPortHasUnlimitedGroup(port, bitmaps[MAL_PRIORITY_GROUPS]);
    printMALSetProp("Before Set PGPriority", clearStatus, &wanted);
    const RM_STATUS status = MAL_SetPGPriorities(present.tag, &wanted);
    printMALSetProp("After Set PGPriority", status, &wanted);
    return status;
}

RM_STATUS RIZ_CNA_SetPGPriorityBitmaps(HBA_NAME port, const uint32_t* bitmaps)
{
    return writeGroupPriorities(port, bitmaps, /* setsGroup15 */ false);
}

// Like RIZ_CNA_SetPGPriorityBitmaps(), but also writes the priorities of group 15: `bitmaps` has nine elements.
RM_STATUS RIZ_CNA_SetPGPriorityBitmapsExt(HBA_NAME port, const uint32_t* bitmaps)
{
    return writeGroupPriorities(port, bitmaps, /* setsGroup15 */ true);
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
    const PresentGroups present(port, /* only checked for null */ shares, READ_BEFORE_WRITE_TITLE);
    if (present.status)
        return present.status;
    // First set all bandwidths to 0. Otherwise their sum could exceed 100 percent while the groups are written. The
    // status of this step is ignored: if the old bandwidths are still set and prevent the new ones, the second write
    // returns a failure.
    MalPgAdminProps wanted = present.copyAdminSettings();
    setFieldOfAllPriorityGroups(wanted, BANDWIDTH, 0);
    writeBandwidths(present.tag, wanted);
    setFieldOfEachPriorityGroup(wanted, BANDWIDTH, shares);
    return writeBandwidths(present.tag, wanted);
}

RM_STATUS RIZ_CNA_SetPGSetting(HBA_NAME port, const CnaCeePgSettings* groups)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = checkNotNullAndFindPortTag(port, groups, tag))
        return failed;
    const int32_t group15Priorities = getPrioritiesIfPortHasUnlimitedGroup(port, groups->PG15PriorityMembership);
    // MAL_SetPGPriorities() writes the priorities and the bandwidths of all groups, one group after the other. First
    // clear both. Otherwise the service could refuse a group, because another group still has its priorities or its
    // bandwidth. A failure of this step is only logged.
    MalPgAdminProps wanted{.flags = ALL_DCB_FLAGS_ENABLED};
    const RM_STATUS clearStatus = MAL_SetPGPriorities(tag, &wanted);

    setFieldOfEachPriorityGroup(wanted, BANDWIDTH, groups->Bandwidth);
    setFieldOfEachPriorityGroup(wanted, PRIORITIES, groups->PriorityMembership);
    wanted.PG15PriorityMembership = group15Priorities;
    printMALSetProp("Before Set PG Setting", clearStatus, &wanted);
    // MAL_SetPGProperties() only writes the flags.
    const RM_STATUS status = findLastFailure({MAL_SetPGPriorities(tag, &wanted), MAL_SetPGProperties(tag, &wanted)});
    printMALSetProp("After Set PG Setting", status, &wanted);
    return status;
}
