// Reads and writes priority groups.
//
// The management service changes only one group at a time. It refuses a change if a priority would then be in two
// groups, or if all groups together would have more than 100 percent of the bandwidth. So each write first clears the
// priorities or bandwidths of all groups, and then sets the new ones. A failure of the first part is ignored: if it
// matters, the second part fails too.
#include <algorithm>

#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/dcb/DcbSteps.h"

// One member of all groups: their priorities, or their bandwidths.
using Column = int32_t MalPgEntry::*;
static constexpr Column MEMBERSHIP = &MalPgEntry::PriorityMembership, BANDWIDTH = &MalPgEntry::Bandwidth;

static void setColumn(MalPgAdminProps& settings, Column column, const uint32_t* values)
{
    for (MalPgEntry& group : settings.groups) {
        group.*column = int32_t(*values);
        ++values;
    }
}

static void fillColumn(MalPgAdminProps& settings, Column column, int32_t value)
{
    for (MalPgEntry& group : settings.groups)
        group.*column = value;
}

static void copyColumn(uint32_t* values, Column column, std::span<const MalPgEntry> groups)
{
    for (const MalPgEntry& group : groups) {
        *values = uint32_t(group.*column);
        ++values;
    }
}

namespace {
// The present groups of a port. The constructor reads and logs them.
struct PresentGroups : MalPgProps {
    PresentGroups(HBA_NAME port, const void* record, const char* title) : MalPgProps{}
    {
        status = findDcbPortTag(port, record, tag);
        if (status)
            return;
        status = MAL_GetPGProperties(tag, this);
        printMALGetProp(title, status, this);
    }

    // Returns the administered settings, as the start of a change that does not concern group 15. If group 15 has no
    // priorities, they are marked as unchanged: it is possible that they could not be read.
    MalPgAdminProps settingsToChange() const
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

static RM_STATUS readColumn(const PresentGroups& present, Column column, uint32_t* values, uint8_t selector,
                            RM_STATUS unknownSelectorStatus)
{
    if (present.status)
        return present.status;
    if (selector > CEE_THIRD)
        return unknownSelectorStatus;
    if (selector == CEE_THIRD) {
        std::fill_n(values, MAL_PRIORITY_GROUPS, 0);
        return RM_STATUS_ERROR_INVALID_ARG;
    }
    copyColumn(values, column, selector == CEE_ADMINISTERED ? present.admin.groups : present.operational.groups);
    return RM_STATUS_OK;
}

RM_STATUS RIZ_CNA_GetPGPriorityBitmaps(HBA_NAME port, uint32_t* bitmaps, uint8_t selector)
{
    return readColumn({port, bitmaps, "Get PGPriority"}, MEMBERSHIP, bitmaps, selector, RM_STATUS_ERROR_INVALID_ARG);
}

RM_STATUS RIZ_CNA_GetPGBandwidth(HBA_NAME port, uint32_t* shares, uint8_t selector)
{
    return readColumn({port, shares, "Get PGBandwidth"}, BANDWIDTH, shares, selector, RM_STATUS_ERROR_PARAM_VALUE);
}

// The first generation of adapters always works with two groups, whatever was negotiated: one group for the priorities
// of the first application, and one for all other priorities. Fills these two groups. Returns false and changes nothing
// if no group has exactly these priorities.
static bool fillTwoGroups(const PresentGroups& present, int32_t priorities, CnaCeePgSettings& groups)
{
    constexpr uint32_t ALL_PRIORITIES = 0xFF, ALL_BANDWIDTH = 100;
    bool found = false;
    for (uint32_t i = 0; i < MAL_PRIORITY_GROUPS; ++i) {
        const MalPgEntry& group = present.operational.groups[i];
        if (priorities == 0 || group.PriorityMembership != priorities)
            continue;
        found = true;
        const uint32_t otherGroup = i == 0 ? 1 : i - 1;
        groups.PriorityMembership[i] = priorities;
        groups.Bandwidth[i] = group.Bandwidth;
        groups.PriorityMembership[otherGroup] = priorities ^ ALL_PRIORITIES;
        groups.Bandwidth[otherGroup] = ALL_BANDWIDTH - group.Bandwidth;
        i = std::max(i, otherGroup);  // does not look at the other group again
    }
    return found;
}

// Fills everything except the priorities and bandwidths of the eight groups.
template <typename Settings>
static void fillCommonSettings(CnaCeePgSettings& groups, const Settings& settings)
{
    fillFeature(groups.feature, CEE_PRIORITY_GROUPS, settings.flags);
    groups.NumPGSupported = settings.NumPGSupported;
    groups.PG15PriorityMembership = settings.PG15PriorityMembership;
}

RM_STATUS RIZ_CNA_GetPGSetting(HBA_NAME port, CnaCeePgSettings* groups, uint8_t selector)
{
    if (selector > CEE_ADMINISTERED)
        return RM_STATUS_ERROR_PARAM_VALUE;
    if (!groups)
        return RM_STATUS_ERROR_NULL_BUFFER;
    CeeDcbx dcbx{};
    const bool usesDcbx = RIZ_CNA_GetDcbxPortVars(port, &dcbx) != RM_STATUS_OK || dcbx.DCBXState != MAL_DISABLED;
    const PresentGroups present(port, groups, "Get PG Setting");
    if (present.status)
        return present.status;

    fillCommonSettings(*groups, present.operational);
    const auto& entries = selector == CEE_ADMINISTERED ? present.admin.groups : present.operational.groups;
    const auto inUse = std::ranges::count_if(
        entries, [](int32_t priorities) { return priorities != 0; }, MEMBERSHIP);
    if (selector == CEE_ADMINISTERED) {
        // Overwrites the operational settings, except the flags `bError` and `bSync`.
        fillCommonSettings(*groups, present.admin);
    } else if (usesDcbx && inUse != 2 && RizIsBC2(port)) {
        MalAppTlvProps applications;
        if (const RM_STATUS failed = readApplications(present.tag, applications))
            return failed;
        if (fillTwoGroups(present, applications.operational.entries[0].PriorityBitMap, *groups))
            return RM_STATUS_OK;
    }
    copyColumn(groups->Bandwidth, BANDWIDTH, entries);
    copyColumn(groups->PriorityMembership, MEMBERSHIP, entries);
    return RM_STATUS_OK;
}

// ---- Writing

// Returns the priorities to write to group 15. Returns MAL_UNCHANGED if the port does not have this group.
static int32_t chooseUnlimitedGroup(HBA_NAME port, uint32_t wanted)
{
    return hasFeature(port, FEATURE_UNLIMITED_GROUP) ? int32_t(wanted) : MAL_UNCHANGED;
}

static RM_STATUS writeMemberships(HBA_NAME port, const uint32_t* bitmaps, bool withUnlimitedGroup)
{
    const PresentGroups present(port, bitmaps, "Get PGBandwidth");
    if (present.status)
        return present.status;
    MalPgAdminProps cleared{}, wanted = present.settingsToChange();
    if (!withUnlimitedGroup && wanted.PG15PriorityMembership == MAL_UNCHANGED)
        cleared.PG15PriorityMembership = MAL_UNCHANGED;
    fillColumn(cleared, BANDWIDTH, MAL_UNCHANGED);
    const RM_STATUS clearStatus = MAL_SetPGBandwidths(present.tag, &cleared);

    setColumn(wanted, MEMBERSHIP, bitmaps);
    fillColumn(wanted, BANDWIDTH, MAL_UNCHANGED);
    if (withUnlimitedGroup)
        wanted.PG15PriorityMembership = chooseUnlimitedGroup(port, bitmaps[MAL_PRIORITY_GROUPS]);
    printMALSetProp("Before Set PGPriority", clearStatus, &wanted);
    const RM_STATUS status = MAL_SetPGPriorities(present.tag, &wanted);
    printMALSetProp("After Set PGPriority", status, &wanted);
    return status;
}

RM_STATUS RIZ_CNA_SetPGPriorityBitmaps(HBA_NAME port, const uint32_t* bitmaps)
{
    return writeMemberships(port, bitmaps, false);
}

RM_STATUS RIZ_CNA_SetPGPriorityBitmapsExt(HBA_NAME port, const uint32_t* bitmaps)
{
    return writeMemberships(port, bitmaps, true);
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
    const PresentGroups present(port, shares, "Get PGBandwidth");
    if (present.status)
        return present.status;
    MalPgAdminProps wanted = present.settingsToChange();
    fillColumn(wanted, BANDWIDTH, 0);
    writeBandwidths(present.tag, wanted);
    setColumn(wanted, BANDWIDTH, shares);
    return writeBandwidths(present.tag, wanted);
}

RM_STATUS RIZ_CNA_SetPGSetting(HBA_NAME port, const CnaCeePgSettings* groups)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = findDcbPortTag(port, groups, tag))
        return failed;
    const int32_t unlimited = chooseUnlimitedGroup(port, groups->PG15PriorityMembership);
    MalPgAdminProps wanted{.flags = ALL_DCB_FLAGS_ENABLED};
    const RM_STATUS clearStatus = MAL_SetPGBandwidths(tag, &wanted);

    setColumn(wanted, BANDWIDTH, groups->Bandwidth);
    setColumn(wanted, MEMBERSHIP, groups->PriorityMembership);
    wanted.PG15PriorityMembership = unlimited;
    printMALSetProp("Before Set PG Setting", clearStatus, &wanted);
    const RM_STATUS status = findLastFailure({MAL_SetPGPriorities(tag, &wanted), MAL_SetPGProperties(tag, &wanted)});
    printMALSetProp("After Set PG Setting", status, &wanted);
    return status;
}
