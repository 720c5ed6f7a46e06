// CTest runs this file on a simulated host: --scenario converged.scn
// Tests of functions that behave differently on a host with NIC functions.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "RmDhchap.h"
#include "RmHost.h"
#include "RmServices.h"
#include "simulation/testing/ModelTest.h"

using WithNicFunctions = ModelTest;

constexpr HBA_NAME LOCAL_HOST = {};

TEST_F(WithNicFunctions, RemovesDhchapConfiguration)
{
    constexpr int ANY_BOARD = -1;
    EXPECT_EQ(RM_DeleteAuthConfigObject(LOCAL_HOST, FC_PORT), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_DeleteAuthConfigObject"), 1u);
}

TEST_F(WithNicFunctions, EnablesAndDisablesNetworkBoot)
{
    // takeWritesAndActions() returns what the library has sent to the management service. The sign "~" stands for a
    // missing argument.
    constexpr uint32_t DISABLE = 0, ENABLE = 1;
    EXPECT_EQ(RM_SetNetbootParams(LOCAL_HOST, SECOND_NIC, ENABLE, "iBFT"), RM_STATUS_OK);
    EXPECT_THAT(service.takeWritesAndActions(), testing::EndsWith("SetNetworkBoot(Enabled,iBFT)"));
    EXPECT_EQ(RM_SetNetbootParams(LOCAL_HOST, SECOND_NIC, DISABLE, nullptr), RM_STATUS_OK);
    EXPECT_THAT(service.takeWritesAndActions(), testing::EndsWith("SetNetworkBoot(Disabled,~)"));
}

TEST_F(WithNicFunctions, ListsDeadPortsOfThisHostForAnyHostAddress)
{
    // This host has two ports whose controller has failed. RM_ListAllDeadNicPorts() ignores the address of a remote
    // host. RM_ListDeadNicPorts() is the same function without this parameter.
    constexpr HBA_NAME REMOTE_HOST = {{HOST_OUT_OF_BAND, 0, 0, 0, 10, 0, 0, 1}};
    for (const HBA_NAME host : {LOCAL_HOST, REMOTE_HOST}) {
        SCOPED_TRACE(host == LOCAL_HOST ? "local host" : "remote host");
        RM_DEAD_NIC_PORT ports[3] = {};
        uint32_t count = std::size(ports);
        EXPECT_EQ(RM_ListAllDeadNicPorts(host, ports, &count), RM_STATUS_OK);
        EXPECT_EQ(count, 2u);
        // If the last entry is right, the list has been filled completely.
        EXPECT_THAT(ports[1].mac, testing::ElementsAre(0x02, 0xD0, 0xF0, 0x54, 0, 0x31));

        count = 1;
        EXPECT_EQ(RM_ListDeadNicPorts(ports, &count), RM_STATUS_ERROR_SMALL_BUFFER);
        EXPECT_EQ(RM_ListDeadNicPorts(nullptr, &count), RM_STATUS_ERROR_NULL_BUFFER);
        EXPECT_EQ(RM_ListDeadNicPorts(ports, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    }
}

TEST_F(WithNicFunctions, ReadsAndWritesPropertyByItsPath)
{
    // Only the first two characters of the value are written.
    constexpr char DEBUG_LEVEL[] = "/DIZADebugLevel";
    constexpr int32_t LENGTH = 2;
    int32_t code = -1;  // the code of the management service for the last call
    EXPECT_EQ(RM_SetDizaPropValFromPath(DEBUG_LEVEL, "123", LENGTH, &code), RM_STATUS_OK);

    // In the first call, the buffer has no space for the terminating NUL. The caller receives the capacity that is
    // needed.
    char value[LENGTH + 1] = "";
    uint32_t capacity = LENGTH;
    EXPECT_EQ(RM_GetDizaPropValFromPath(DEBUG_LEVEL, value, &capacity, &code), RM_STATUS_ERROR_MORE_DATA);
    ASSERT_EQ(capacity, sizeof value);
    EXPECT_EQ(RM_GetDizaPropValFromPath(DEBUG_LEVEL, value, &capacity, &code), RM_STATUS_OK);
    EXPECT_STREQ(value, "12");

    // The management service refuses to change this property.
    EXPECT_EQ(RM_SetDizaPropValFromPath("/Bandcore1/SerialNumber", "1", 1, &code), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(code, service::READ_ONLY);

    // Invalid arguments are refused without a call of the management service.
    service.clearCalls();
    EXPECT_EQ(RM_GetDizaPropValFromPath(nullptr, value, &capacity, &code), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetDizaPropValFromPath(DEBUG_LEVEL, nullptr, &capacity, &code), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetDizaPropValFromPath(DEBUG_LEVEL, value, nullptr, &code), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetDizaPropValFromPath(DEBUG_LEVEL, value, &capacity, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDizaPropValFromPath(nullptr, "1", 1, &code), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDizaPropValFromPath(DEBUG_LEVEL, nullptr, 1, &code), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDizaPropValFromPath(DEBUG_LEVEL, "1", -1, &code), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDizaPropValFromPath(DEBUG_LEVEL, "1", 1, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_TRUE(service.calls().empty());
}

TEST_F(WithNicFunctions, RunsActionByItsPath)
{
    // The parameters of an action have names, and can have any order. The service always receives six values. "~"
    // stands for a missing value.
    constexpr char SET_SPEED[] = "/Bandcore1/PortDiscoveryAndConfiguration0/SetPortSpeed";
    const char* const parameters[] = {"Mode=Force", "Speed=1Gb", "CableLength=3"};
    int32_t code = -1;  // the code of the management service for the last call
    EXPECT_EQ(RM_DoDizaActionFromPath(SET_SPEED, 3, parameters, &code), RM_STATUS_OK);
    EXPECT_THAT(service.takeWritesAndActions(), testing::EndsWith("SetPortSpeed(1Gb,Force,3,~,~,~)"));
    EXPECT_EQ(code, 0);
    EXPECT_EQ(RM_DoDizaActionFromPath("/Bandcore1/EventLog/ClearEventLog", 0, nullptr, &code), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "ClearEventLog(~,~,~,~,~,~)");

    // Invalid arguments are refused without an action.
    EXPECT_EQ(RM_DoDizaActionFromPath(nullptr, 3, parameters, &code), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_DoDizaActionFromPath(SET_SPEED, -1, parameters, &code), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_DoDizaActionFromPath(SET_SPEED, 3, nullptr, &code), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_DoDizaActionFromPath(SET_SPEED, 3, parameters, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(service.takeWritesAndActions(), "");
}
