// run: simhost --scenario converged.scn
// Calls whose course depends on the NIC functions of this host.
#include <gmock/gmock.h>

#include "RmDhchap.h"
#include "RmServices.h"
#include "platform/testing/ModelTest.h"

using BesideNicFunctions = ModelTest;

TEST_F(BesideNicFunctions, TheConfigurationOfDhchapCanBeRemoved)
{
    EXPECT_EQ(RM_DeleteAuthConfigObject({}, FC_PORT), 0u);
    EXPECT_EQ(sim::callCount(-1, "KDL_DeleteAuthConfigObject"), 1u);
}

TEST_F(BesideNicFunctions, NetworkBootIsSwitchedOnAndOff)
{
    EXPECT_EQ(RM_SetNetbootParams({}, SECOND_NIC, 1, "iBFT"), 0u);
    EXPECT_THAT(service.changes(), testing::EndsWith("SetNetworkBoot(Enabled,iBFT)"));
    EXPECT_EQ(RM_SetNetbootParams({}, SECOND_NIC, 0, nullptr), 0u);
    EXPECT_THAT(service.changes(), testing::EndsWith("SetNetworkBoot(Disabled,~)"));
}
