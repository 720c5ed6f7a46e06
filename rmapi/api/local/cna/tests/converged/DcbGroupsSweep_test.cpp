// run: simhost --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"

using LocalDcbGroupsSweep = LocalConverged;

TEST_F(LocalDcbGroupsSweep, ReportsEachFailure)
{
    // Eight groups with their priorities, followed by the unlimited group.
    const uint32_t members[] = {0x10, 0x47, 0x88, 0, 0, 0, 0, 0, 0x20}, bandwidths[8] = {70, 10, 20};
    const RM_CEE_PG_SETTINGS groups{
        .Bandwidth = {90, 10}, .PriorityMembership = {0x8F, 0x50}, .PG15PriorityMembership = 0x20};
    testWithEachCallFailing(NEWEST_PORT_PATH,
                            {{"members", [&] { return RM_CNA_SetPGPriorityBitmapsExt(LOCAL_HOST, ROCE_NIC, members); }},
                             {"bandwidths", [&] { return RM_CNA_SetPGBandwidth(LOCAL_HOST, ROCE_NIC, bandwidths); }},
                             {"setting", [&] { return RM_CNA_SetPGSetting(LOCAL_HOST, ROCE_NIC, &groups); }}});
}

TEST_F(LocalDcbGroupsSweep, KeepsTheUnlimitedGroupIfItCannotBeRead)
{
    const uint32_t members[8] = {0x10, 0x47, 0x28};
    service.injectFault({.verb = "find", .name = "PG15PriorityMembership", .times = 2});
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmaps(LOCAL_HOST, ROCE_NIC, members), RM_STATUS_OK);
    RM_CEE_PG_SETTINGS groups{};
    EXPECT_EQ(RM_CNA_GetPGSetting(LOCAL_HOST, ROCE_NIC, &groups, CEE_ADMINISTERED), RM_STATUS_OK);
    EXPECT_EQ(groups.PG15PriorityMembership, 0x80u);
}
