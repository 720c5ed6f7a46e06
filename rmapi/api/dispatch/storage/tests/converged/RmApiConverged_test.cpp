// run: simhost --scenario converged.scn
// Calls whose course depends on the NIC functions of this host.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "RmDhchap.h"
#include "RmHost.h"
#include "RmServices.h"
#include "simulation/testing/ModelTest.h"

using BesideNicFunctions = ModelTest;

TEST_F(BesideNicFunctions, TheConfigurationOfDhchapCanBeRemoved)
{
    EXPECT_EQ(RM_DeleteAuthConfigObject({}, FC_PORT), 0u);
    EXPECT_EQ(sim::callCount(-1, "KDL_DeleteAuthConfigObject"), 1u);
}

TEST_F(BesideNicFunctions, NetworkBootIsSwitchedOnAndOff)
{
    EXPECT_EQ(RM_SetNetbootParams({}, SECOND_NIC, 1, "iBFT"), 0u);
    EXPECT_THAT(service.takeChanges(), testing::EndsWith("SetNetworkBoot(Enabled,iBFT)"));
    EXPECT_EQ(RM_SetNetbootParams({}, SECOND_NIC, 0, nullptr), 0u);
    EXPECT_THAT(service.takeChanges(), testing::EndsWith("SetNetworkBoot(Disabled,~)"));
}

TEST_F(BesideNicFunctions, DeadPortsAreThoseOfThisHostWhateverHostIsNamed)
{
    for (const HBA_NAME host : {HBA_NAME{}, HBA_NAME{{HOST_OUT_OF_BAND, 0, 0, 0, 10, 0, 0, 1}}}) {
        RM_DEAD_NIC_PORT ports[3] = {};
        uint32_t count = std::size(ports);
        EXPECT_EQ(RM_ListAllDeadNicPorts(host, ports, &count), 0u);
        EXPECT_EQ(count, 2u);
        EXPECT_THAT(ports[1].mac, testing::ElementsAre(0x02, 0xD0, 0xF0, 0x54, 0, 0x31));
        EXPECT_EQ(RM_ListDeadNicPorts(ports, &(count = 1)), 29u);
        EXPECT_EQ(RM_ListDeadNicPorts(nullptr, &count), 186u);
        EXPECT_EQ(RM_ListDeadNicPorts(ports, nullptr), 4u);
    }
}

TEST_F(BesideNicFunctions, PropertiesAreReachedByTheirPaths)
{
    constexpr char LEVEL[] = "/DIZADebugLevel";
    char value[3] = "";
    uint32_t room = 2;
    int32_t code = -1;
    EXPECT_EQ(RM_SetDizaPropValFromPath(LEVEL, "123", 2, &code), 0u);
    EXPECT_EQ(RM_GetDizaPropValFromPath(LEVEL, value, &room, &code), 7u);
    ASSERT_EQ(room, sizeof value);
    EXPECT_EQ(RM_GetDizaPropValFromPath(LEVEL, value, &room, &code), 0u);
    EXPECT_STREQ(value, "12");
    EXPECT_EQ(RM_SetDizaPropValFromPath("/Bandcore1/SerialNumber", "1", 1, &code), 114u);
    EXPECT_EQ(code, service::READ_ONLY);

    service.clearCalls();
    EXPECT_THAT(
        (std::array{
            RM_GetDizaPropValFromPath(nullptr, value, &room, &code),
            RM_GetDizaPropValFromPath(LEVEL, nullptr, &room, &code),
            RM_GetDizaPropValFromPath(LEVEL, value, nullptr, &code),
            RM_GetDizaPropValFromPath(LEVEL, value, &room, nullptr), RM_SetDizaPropValFromPath(nullptr, "1", 1, &code),
            RM_SetDizaPropValFromPath(LEVEL, nullptr, 1, &code), RM_SetDizaPropValFromPath(LEVEL, "1", -1, &code),
            RM_SetDizaPropValFromPath(LEVEL, "1", 1, nullptr)}),
        testing::Each(4u));
    EXPECT_TRUE(service.calls().empty());
}

TEST_F(BesideNicFunctions, SoAreActions)
{
    constexpr char SPEED[] = "/Bandcore1/PortDiscoveryAndConfiguration0/SetPortSpeed";
    const char* const parameters[] = {"Mode=Force", "Speed=1Gb", "CableLength=3"};
    int32_t code = -1;
    EXPECT_EQ(RM_DoDizaActionFromPath(SPEED, 3, parameters, &code), 0u);
    EXPECT_THAT(service.takeChanges(), testing::EndsWith("SetPortSpeed(1Gb,Force,3,~,~,~)"));
    EXPECT_EQ(code, 0);
    EXPECT_EQ(RM_DoDizaActionFromPath("/Bandcore1/EventLog/ClearEventLog", 0, nullptr, &code), 0u);
    EXPECT_EQ(service.takeChanges(), "ClearEventLog(~,~,~,~,~,~)");

    EXPECT_THAT((std::array{RM_DoDizaActionFromPath(nullptr, 3, parameters, &code),
                            RM_DoDizaActionFromPath(SPEED, -1, parameters, &code),
                            RM_DoDizaActionFromPath(SPEED, 3, nullptr, &code),
                            RM_DoDizaActionFromPath(SPEED, 3, parameters, nullptr)}),
                testing::Each(4u));
    EXPECT_EQ(service.takeChanges(), "");
}
