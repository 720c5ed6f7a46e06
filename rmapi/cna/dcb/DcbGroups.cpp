// Priority groups.
//
// The service takes one group at a time, and refuses a priority in two groups or more than 100 percent in all. So each
// write first clears what it is about to deal out; where that fails, the second pass tells whether it mattered.
#include <algorithm>

#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/dcb/DcbSteps.h"

using Column = int32_t MalPgEntry::*;
static constexpr Column MEMBERSHIP = &MalPgEntry::PriorityMembership, BANDWIDTH = &MalPgEntry::Bandwidth;

static void load(MalPgAdminProps& half, Column column, const uint32_t* values)
{
    for (MalPgEntry& group : half.groups)
        group.*column = int32_t(*values++);
}

static void fill(MalPgAdminProps& half, Column column, int32_t value)
{
    for (MalPgEntry& group : half.groups)
        group.*column = value;
}

static void store(uint32_t* values, Column column, std::span<const MalPgEntry> groups)
{
    for (const MalPgEntry& group : groups)
        *values++ = uint32_t(group.*column);
}

namespace {
// The groups that a port has now.
struct PresentGroups : MalPgProps {
    PresentGroups(HBA_NAME port, const void* record, const char* title) : MalPgProps{}
    {
        if ((status = findDcbPortTag(port, record, tag)))
            return;
        status = MAL_GetPGProperties(tag, this);
        printMALGetProp(title, status, this);
    }

    // For a change that is not about the unlimited group. That also reads as empty when its lookup has failed, so an
    // empty one is not written back.
    MalPgAdminProps toKeep() const
    {
        MalPgAdminProps half = admin;
        if (half.PG15PriorityMembership == 0)
            half.PG15PriorityMembership = MAL_UNCHANGED;
        return half;
    }

    int32_t tag = 0;
    RM_STATUS status;
};
}  // namespace

// ---- Reading

static RM_STATUS readColumn(const PresentGroups& present, Column column, uint32_t* values, uint8_t selector,
                            RM_STATUS ofUnknownSelector)
{
    if (present.status)
        return present.status;
    if (selector > CEE_THIRD)
        return ofUnknownSelector;
    if (selector == CEE_THIRD) {
        std::fill_n(values, MAL_PRIORITY_GROUPS, 0);
        return RM_STATUS_ERROR_INVALID_ARG;
    }
    store(values, column, selector == CEE_ADMINISTERED ? present.admin.groups : present.operational.groups);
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

// The first generation works with two groups, whatever it has agreed on: that of its first application, and the rest.
// False when no group is that of an application; then nothing is stored.
static bool storeAsTwoGroups(const PresentGroups& present, int32_t priorities, CnaCeePgSettings& groups)
{
    constexpr uint32_t ALL_PRIORITIES = 0xFF, ALL_BANDWIDTH = 100;
    bool found = false;
    for (uint32_t i = 0; i < MAL_PRIORITY_GROUPS; ++i) {
        const MalPgEntry& group = present.operational.groups[i];
        if (priorities == 0 || group.PriorityMembership != priorities)
            continue;
        found = true;
        const uint32_t partner = i == 0 ? 1 : i - 1;
        groups.PriorityMembership[i] = priorities;
        groups.Bandwidth[i] = group.Bandwidth;
        groups.PriorityMembership[partner] = priorities ^ ALL_PRIORITIES;
        groups.Bandwidth[partner] = ALL_BANDWIDTH - group.Bandwidth;
        i = std::max(i, partner);
    }
    return found;
}

template <typename Half>
static void storeHead(CnaCeePgSettings& groups, const Half& half)
{
    fillFeature(groups.feature, CEE_PRIORITY_GROUPS, half.flags);
    groups.NumPGSupported = half.NumPGSupported;
    groups.PG15PriorityMembership = half.PG15PriorityMembership;
}

RM_STATUS RIZ_CNA_GetPGSetting(HBA_NAME port, CnaCeePgSettings* groups, uint8_t selector)
{
    if (selector > CEE_ADMINISTERED)
        return RM_STATUS_ERROR_PARAM_VALUE;
    if (!groups)
        return RM_STATUS_ERROR_NULL_BUFFER;
    CeeDcbx dcbx{};
    const bool negotiates = RIZ_CNA_GetDcbxPortVars(port, &dcbx) != RM_STATUS_OK || dcbx.DCBXState != MAL_DISABLED;
    const PresentGroups present(port, groups, "Get PG Setting");
    if (present.status)
        return present.status;

    storeHead(*groups, present.operational);
    const auto& entries = selector == CEE_ADMINISTERED ? present.admin.groups : present.operational.groups;
    const auto inUse = std::ranges::count_if(
        entries, [](int32_t priorities) { return priorities != 0; }, MEMBERSHIP);
    if (selector == CEE_ADMINISTERED) {
        storeHead(*groups, present.admin);  // over the outcome, of which the error and the agreement stay
    } else if (negotiates && inUse != 2 && RizIsBC2(port)) {
        MalAppTlvProps applications;
        if (const RM_STATUS failed = readApplications(present.tag, applications))
            return failed;
        if (storeAsTwoGroups(present, applications.operational.entries[0].PriorityBitMap, *groups))
            return RM_STATUS_OK;
    }
    store(groups->Bandwidth, BANDWIDTH, entries);
    store(groups->PriorityMembership, MEMBERSHIP, entries);
    return RM_STATUS_OK;
}

// ---- Writing

static int32_t unlimitedGroupFor(HBA_NAME port, uint32_t wanted)
{
    return hasFeature(port, FEATURE_UNLIMITED_GROUP) ? int32_t(wanted) : MAL_UNCHANGED;
}

static RM_STATUS writeMemberships(HBA_NAME port, const uint32_t* bitmaps, bool withUnlimitedGroup)
{
    const PresentGroups present(port, bitmaps, "Get PGBandwidth");
    if (present.status)
        return present.status;
    MalPgAdminProps cleared{}, wanted = present.toKeep();
    if (!withUnlimitedGroup && wanted.PG15PriorityMembership == MAL_UNCHANGED)
        cleared.PG15PriorityMembership = MAL_UNCHANGED;
    fill(cleared, BANDWIDTH, MAL_UNCHANGED);
    const RM_STATUS ofClearing = MAL_SetPGBandwidths(present.tag, &cleared);

    load(wanted, MEMBERSHIP, bitmaps);
    fill(wanted, BANDWIDTH, MAL_UNCHANGED);
    if (withUnlimitedGroup)
        wanted.PG15PriorityMembership = unlimitedGroupFor(port, bitmaps[MAL_PRIORITY_GROUPS]);
    printMALSetProp("Before Set PGPriority", ofClearing, &wanted);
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
    MalPgAdminProps wanted = present.toKeep();
    fill(wanted, BANDWIDTH, 0);
    writeBandwidths(present.tag, wanted);
    load(wanted, BANDWIDTH, shares);
    return writeBandwidths(present.tag, wanted);
}

RM_STATUS RIZ_CNA_SetPGSetting(HBA_NAME port, const CnaCeePgSettings* groups)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = findDcbPortTag(port, groups, tag))
        return failed;
    const int32_t unlimited = unlimitedGroupFor(port, groups->PG15PriorityMembership);
    MalPgAdminProps wanted{.flags = ALL_DCB_FLAGS_ENABLED};
    const RM_STATUS ofClearing = MAL_SetPGBandwidths(tag, &wanted);

    load(wanted, BANDWIDTH, groups->Bandwidth);
    load(wanted, MEMBERSHIP, groups->PriorityMembership);
    wanted.PG15PriorityMembership = unlimited;
    printMALSetProp("Before Set PG Setting", ofClearing, &wanted);
    const RM_STATUS status = findLastFailure({MAL_SetPGPriorities(tag, &wanted), MAL_SetPGProperties(tag, &wanted)});
    printMALSetProp("After Set PG Setting", status, &wanted);
    return status;
}
