// run: simhost --speed 10 --scenario converged.scn
#include "common/AttributeList.h"
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/ServiceCalls.h"
#include "rmapi/cna/dcb/Dcb.h"
#include "rmapi/cna/mal/MalTexts.h"

using LocalPorts = LocalConverged;

TEST_F(LocalPorts, APortThatTheHostBootsFromStaysInService)
{
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, 0), 221u);
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FC_PORT, 0), 251u);
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FIRST_NIC, 7), 0u);
    EXPECT_EQ(service.takeChanges(), "");

    for (service::Node* nic : service.at(converged::OLDER_ADAPTER).childrenOfType("NICPhysicalHBA"))
        nic->set("NetworkBootConfiguration/NetworkBootState", "Disabled");
    rebuildModel();
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(SECOND_NIC, 0), 2u) << "whether its iSCSI function boots is not known";
    uint8_t state = 9;
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, 0), 0u);
    EXPECT_EQ(RIZ_CNA_GetPortEnabled(FIRST_NIC, &state), 0u);
    EXPECT_EQ(state, 0);
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(SECOND_NIC, 1), 0u);
    EXPECT_EQ(service.takeChanges(), "PortState=Disabled PortState=Enabled");
}

TEST_F(LocalPorts, EachCallOfASwitchFailsInTurn)
{
    const auto switchOff = [] { return RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, 0); };
    const auto withoutBoot = [&] {
        for (service::Node* nic : service.at(converged::OLDER_ADAPTER).childrenOfType("NICPhysicalHBA"))
            nic->set("NetworkBootConfiguration/NetworkBootState", "Disabled");
        rebuildModel();
    };
    testWithEachCallFailing(converged::PORT, {{"off", switchOff, withoutBoot},
                            {"on", [] { return RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, 1); },
                             [&] { service.at(converged::PORT).set("PortState", "Disabled"); }}});

    service.reset();
    service.injectFault({.verb = "get", .name = "NetworkBootState"});
    rebuildModel();
    EXPECT_NE(switchOff(), 0u) << "whether the host boots from it is not known";
    EXPECT_EQ(takeChanges(), "");
}

TEST_F(LocalPorts, TheTagsOfAFunction)
{
    uint32_t adapter = 0, physical = 0, logical = 0, index = 0;
    EXPECT_EQ(RIZ_CNA_GetTags(FC_PORT, &adapter, &physical, &logical, &index), 251u);
    EXPECT_EQ(RIZ_CNA_GetTags({{0x40, 1}}, &adapter, &physical, &logical, &index), 5u);
    EXPECT_EQ(RIZ_CNA_GetTags(SRIOV_NIC, &adapter, &physical, &logical, &index), 0u);
    EXPECT_EQ(int32_t(adapter), service.tag(converged::NEWEST_ADAPTER));
    EXPECT_EQ(int32_t(physical), service.tag(converged::SRIOV_NIC));
}

TEST_F(LocalPorts, NoForwardersAreListedWithoutALink)
{
    RM_FCF_LIST list{};
    EXPECT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, FCOE_FUNCTION, &list), 12u);
    port(0x0714)->link = sim::LinkState::Down;
    service.at(converged::PORT).set("PhysicalLinkStatus", "Down");
    rebuildModel();
    list.count = 0;
    EXPECT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, FCOE_FUNCTION, &list), 351u);
}

TEST_F(LocalPorts, AttributesOfAnFcoePort)
{
    HBA_PORTATTRIBUTES attributes;
    EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FC_PORT, &attributes), 0u);
    EXPECT_EQ(toHbaName(attributes.PortWWN), HBA_NAME{});
    EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FCOE_FUNCTION, &attributes), 0u);
    EXPECT_EQ(toHbaName(attributes.PortWWN), FCOE_FUNCTION);

    const struct {
        uint32_t times;
        int result;
        bool fills;
        RM_STATUS status;
    } CASES[] = {{1, 8, false, 0}, {2, 8, true, 0}, {2, 8, false, 8}, {1, 1, false, 1}};
    for (const auto& one : CASES) {
        sim::injectFault(
            {.call = "HBA_GetAdapterPortAttributes", .times = one.times, .result = one.result, .takesEffect = one.fills});
        EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FCOE_FUNCTION, &attributes), one.status);
    }
    const AdapterLock held(RizGetBoardNumber(&FCOE_FUNCTION));
    ASSERT_TRUE(held);
    EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FCOE_FUNCTION, &attributes), 64u);
}

TEST_F(LocalPorts, TheStateFitsItsBlockExactly)
{
    const struct {
        HBA_NAME port;
        int32_t size;
        RM_STATUS status;
        uint32_t count;
    } CASES[] = {{FC_PORT, 12, 0, 1},
                 {FC_PORT, 11, 191, 0},
                 {FIRST_NIC, 20, 0, 2},
                 {FIRST_NIC, 19, 191, 1},
                 {FC_PORT, 65540, 0, 1}};
    for (const auto& one : CASES) {
        std::vector<uint8_t> bytes(one.size, 0x55);
        auto* block = reinterpret_cast<RM_AttributeBlock*>(bytes.data());
        EXPECT_EQ(RM_GetPortState(LOCAL_HOST, one.port, block, one.size), one.status) << one.size;
        EXPECT_EQ(block->count, one.count) << one.size;
    }
    RM_AttributeBlock block;
    EXPECT_EQ(RM_GetPortState(LOCAL_HOST, FC_PORT, &block, 3), 191u);
    EXPECT_EQ(RM_GetPortState(LOCAL_HOST, FC_PORT, &block, -1), 191u);
}

TEST_F(LocalPorts, TheFunctionsOfDeadControllers)
{
    RM_DEAD_NIC_PORT ports[2];
    uint32_t count = 2;
    EXPECT_EQ(CRM_ListDeadNicPorts(ports, &count), 0u);
    EXPECT_EQ(malMacText(ports[0].mac) + " " + malMacText(ports[1].mac), "02-d0-f0-54-00-30 02-d0-f0-54-00-31");
    EXPECT_EQ(std::string(ports[1].serialNumber) + " " + ports[1].modelNumber, "KZ50217004 KZ10101");
    const auto listed = [&](uint32_t room) {
        const RM_STATUS status = CRM_ListDeadNicPorts(ports, &room);
        return std::pair(status, room);
    };
    EXPECT_EQ(listed(1), std::pair(29u, 1u));
    service.injectFault({.verb = "get", .name = "BusNumber", .skip = 1, .times = 1});
    EXPECT_EQ(listed(2), std::pair(114u, 1u));
    service.at("Bandcore4/NICPhysicalHBA3").set("MACAddress", "00-00-00-00-00-00");
    EXPECT_EQ(listed(2), std::pair(32u, 1u));
    service.injectFault({.verb = "list"});
    EXPECT_EQ(listed(2), std::pair(114u, 0u));
}

TEST_F(LocalPorts, CallsThatOnlyHandOn)
{
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(LOCAL_HOST, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, 5), 0u);
    EXPECT_EQ(RM_CNA_ClearEventLog(LOCAL_HOST, FIRST_NIC), 0u);
    EXPECT_EQ(RM_EraseAdapterConfig(LOCAL_HOST, FIRST_NIC, ERASE_FUNCTION_CONFIG, 0), 247u);
    EXPECT_EQ(service.takeChanges(), "SetPortSpeed(1Gb,Force,5) RefreshEventLog() ClearEventLog() EraseNICConfiguration()");

    uint32_t words[7] = {3};
    auto* list = reinterpret_cast<RM_VF_LIST*>(words);
    ASSERT_EQ(RM_GetVirtualFunctionList(LOCAL_HOST, SRIOV_NIC, list), 0u);
    RM_VF_PROPERTIES properties{.version = 1};
    EXPECT_EQ(RM_GetVirtualFunctionProperties(LOCAL_HOST, SRIOV_NIC, list->entries[2], &properties), 0u);
    EXPECT_STREQ(properties.transmitRate, "10 Gbit/sec");
}
