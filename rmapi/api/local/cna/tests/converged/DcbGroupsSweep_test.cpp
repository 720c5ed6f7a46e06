// CTest runs this file on a simulated host: --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"

using LocalDcbGroupsSweep = LocalConverged;

// Priority groups 0 to 7 have priorities and a share of the bandwidth. Ports with RoCE also have group 15, the
// unlimited group, which has only priorities.

TEST_F(LocalDcbGroupsSweep, ReportsEachFailureOfTheManagementService)
{
    // The arrays have one element for each group. Priorities are bitmaps: 0x10 is priority 4. Bandwidths are in
    // percent.
    const uint32_t priorities[] = {0x10, 0x47, 0x88, 0, 0, 0, 0, 0, /* unlimited group: */ 0x20};
    const uint32_t bandwidths[8] = {70, 10, 20};
    const RM_CEE_PG_SETTINGS allSettings{
        .Bandwidth = {90, 10}, .PriorityMembership = {0x8F, 0x50}, .PG15PriorityMembership = 0x20};
    testWithEachCallFailing(
        NODE_OF_ROCE_NIC,
        {{"priorities", [&] { return RM_CNA_SetPGPriorityBitmapsExt(LOCAL_HOST, ROCE_NIC, priorities); }},
         {"bandwidths", [&] { return RM_CNA_SetPGBandwidth(LOCAL_HOST, ROCE_NIC, bandwidths); }},
         {"all settings", [&] { return RM_CNA_SetPGSetting(LOCAL_HOST, ROCE_NIC, &allSettings); }}});
}

TEST_F(LocalDcbGroupsSweep, KeepsTheUnlimitedGroupIfItCannotBeRead)
{
    // Write the priorities of groups 0 to 7. The library cannot read the priorities of group 15, the unlimited group,
    // and must not change them.
    constexpr uint32_t OLD_PRIORITIES = 0x80;  // of the unlimited group
    constexpr uint32_t READS = 2;              // the property exists twice: in the operational and configured settings
    const uint32_t newPriorities[8] = {0x10, 0x47, 0x28};
    service.injectFault({.verb = "find", .name = "PG15PriorityMembership", .times = READS});
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmaps(LOCAL_HOST, ROCE_NIC, newPriorities), RM_STATUS_OK);
    RM_CEE_PG_SETTINGS groups{};
    EXPECT_EQ(RM_CNA_GetPGSetting(LOCAL_HOST, ROCE_NIC, &groups, CEE_ADMINISTERED), RM_STATUS_OK);
    EXPECT_EQ(groups.PG15PriorityMembership, OLD_PRIORITIES);
}
