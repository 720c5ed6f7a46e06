// run: simhost --speed 10 --scenario converged.scn
#include "common/AttributeList.h"
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/ServiceCalls.h"
#include "rmapi/cna/dcb/Dcb.h"
#include "rmapi/cna/mal/MalTexts.h"

using LocalPorts = LocalConverged;

constexpr uint8_t DISABLE = 0, ENABLE = 1;

TEST_F(LocalPorts, CannotDisableAPortThatTheHostBootsFrom)
{
    constexpr uint8_t OTHER_VALUE = 7;  // counts as ENABLE; the port is already enabled
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, DISABLE), RM_STATUS_ERROR_BOOT_ENABLED);
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FC_PORT, DISABLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FIRST_NIC, OTHER_VALUE), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "");

    // Without network boot, the port can be disabled.
    for (service::Node* nic : service.at(converged::OLDER_ADAPTER).childrenOfType("NICPhysicalHBA"))
        nic->set("NetworkBootConfiguration/NetworkBootState", "Disabled");
    rebuildModel();
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(SECOND_NIC, DISABLE), RM_STATUS_ERROR_NOT_SUPPORTED)
        << "it is not known whether the host boots from the iSCSI function of this port";
    uint8_t state = 9;
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, DISABLE), RM_STATUS_OK);
    EXPECT_EQ(RIZ_CNA_GetPortEnabled(FIRST_NIC, &state), RM_STATUS_OK);
    EXPECT_EQ(state, 0);
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(SECOND_NIC, ENABLE), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "PortState=Disabled PortState=Enabled");
}

TEST_F(LocalPorts, CanBeEnabledAndDisabledAfterAFailure)
{
    const auto disablePort = [] { return RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, DISABLE); };
    const auto disableNetworkBoot = [&] {
        for (service::Node* nic : service.at(converged::OLDER_ADAPTER).childrenOfType("NICPhysicalHBA"))
            nic->set("NetworkBootConfiguration/NetworkBootState", "Disabled");
        rebuildModel();
    };
    testWithEachCallFailing(converged::PORT, {{"off", disablePort, disableNetworkBoot},
                                              {"on", [] { return RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, ENABLE); },
                                               [&] { service.at(converged::PORT).set("PortState", "Disabled"); }}});

    // The port stays enabled if the boot settings cannot be read.
    service.reset();
    service.injectFault({.verb = "get", .name = "NetworkBootState"});
    rebuildModel();
    EXPECT_NE(disablePort(), RM_STATUS_OK) << "it is not known whether the host boots from this port";
    EXPECT_EQ(takeChanges(), "");
}

TEST_F(LocalPorts, HaveTags)
{
    constexpr HBA_NAME UNKNOWN_PORT = {{0x40, 1}};
    uint32_t adapter = 0, physical = 0, logical = 0, index = 0;
    EXPECT_EQ(RIZ_CNA_GetTags(FC_PORT, &adapter, &physical, &logical, &index), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RIZ_CNA_GetTags(UNKNOWN_PORT, &adapter, &physical, &logical, &index), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(RIZ_CNA_GetTags(SRIOV_NIC, &adapter, &physical, &logical, &index), RM_STATUS_OK);
    EXPECT_EQ(int32_t(adapter), service.tag(converged::NEWEST_ADAPTER));
    EXPECT_EQ(int32_t(physical), service.tag(converged::SRIOV_NIC));
}

TEST_F(LocalPorts, ReportAMissingLinkInsteadOfForwarders)
{
    RM_FCF_LIST list{};
    // With a link, the call fails only because the list is too small for the forwarders.
    EXPECT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, FCOE_FUNCTION, &list), RM_STATUS_ERROR_LIBKDL);

    port(0x0714)->link = sim::LinkState::Down;
    service.at(converged::PORT).set("PhysicalLinkStatus", "Down");
    rebuildModel();
    list.count = 0;
    EXPECT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, FCOE_FUNCTION, &list), RM_STATUS_ERROR_LINK_DOWN);
}

TEST_F(LocalPorts, HaveAttributesOnlyForFcoe)
{
    HBA_PORTATTRIBUTES attributes;
    EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FC_PORT, &attributes), RM_STATUS_OK);
    EXPECT_EQ(toHbaName(attributes.PortWWN), HBA_NAME{});
    EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FCOE_FUNCTION, &attributes), RM_STATUS_OK);
    EXPECT_EQ(toHbaName(attributes.PortWWN), FCOE_FUNCTION);

    // Stale data are read again. If they stay stale, they are accepted if they contain a WWPN.
    constexpr HBA_STATUS STALE = HBA_STATUS_ERROR_STALE_DATA, FAILED = HBA_STATUS_ERROR;
    const struct {
        uint32_t times;  // how often the call fails
        HBA_STATUS result;
        bool returnsData;
        RM_STATUS status;
    } CASES[] = {
        {.times = 1, .result = STALE, .returnsData = false, .status = RM_STATUS_OK},
        {.times = 2, .result = STALE, .returnsData = true, .status = RM_STATUS_OK},
        {.times = 2, .result = STALE, .returnsData = false, .status = STALE},
        {.times = 1, .result = FAILED, .returnsData = false, .status = FAILED},
    };
    for (const auto& one : CASES) {
        sim::injectFault({.call = "HBA_GetAdapterPortAttributes",
                          .times = one.times,
                          .result = int(one.result),
                          .takesEffect = one.returnsData});
        EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FCOE_FUNCTION, &attributes), one.status);
    }

    // Another operation uses the port.
    const AdapterLock held(RizGetBoardNumber(&FCOE_FUNCTION));
    ASSERT_TRUE(held);
    EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FCOE_FUNCTION, &attributes), RM_STATUS_ERROR_HBA_BUSY);
}

TEST_F(LocalPorts, HaveAStateThatNeedsABlockOfTheRightSize)
{
    const struct {
        HBA_NAME port;
        int32_t size;
        RM_STATUS status;
        uint32_t count;
    } CASES[] = {
        {.port = FC_PORT, .size = 12, .status = RM_STATUS_OK, .count = 1},
        {.port = FC_PORT, .size = 11, .status = RM_STATUS_ERROR_BUFFER_TOO_SMALL, .count = 0},
        {.port = FIRST_NIC, .size = 20, .status = RM_STATUS_OK, .count = 2},
        {.port = FIRST_NIC, .size = 19, .status = RM_STATUS_ERROR_BUFFER_TOO_SMALL, .count = 1},
        {.port = FC_PORT, .size = 65540, .status = RM_STATUS_OK, .count = 1},  // more than 16 bits
    };
    for (const auto& one : CASES) {
        std::vector<uint8_t> bytes(one.size, 0x55);
        auto* block = reinterpret_cast<RM_AttributeBlock*>(bytes.data());
        EXPECT_EQ(RM_GetPortState(LOCAL_HOST, one.port, block, one.size), one.status) << "size " << one.size;
        EXPECT_EQ(block->count, one.count) << "size " << one.size;
    }

    // These sizes are too small for the number of attributes, which comes first.
    RM_AttributeBlock block;
    EXPECT_EQ(RM_GetPortState(LOCAL_HOST, FC_PORT, &block, 3), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_GetPortState(LOCAL_HOST, FC_PORT, &block, -1), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
}

TEST_F(LocalPorts, OfDeadControllersAreListed)
{
    RM_DEAD_NIC_PORT ports[2];
    uint32_t count = 2;
    EXPECT_EQ(CRM_ListDeadNicPorts(ports, &count), RM_STATUS_OK);
    EXPECT_EQ(malMacText(ports[0].mac) + " " + malMacText(ports[1].mac), "02-d0-f0-54-00-30 02-d0-f0-54-00-31");
    EXPECT_EQ(std::string(ports[1].serialNumber) + " " + ports[1].modelNumber, "KZ50217004 KZ10101");

    // Lists the ports again, and returns the status and the number of ports.
    using StatusAndCount = std::pair<RM_STATUS, uint32_t>;
    const auto listPorts = [&](uint32_t count) {
        const RM_STATUS status = CRM_ListDeadNicPorts(ports, &count);
        return StatusAndCount(status, count);
    };
    EXPECT_EQ(listPorts(1), StatusAndCount(RM_STATUS_ERROR_SMALL_BUFFER, 1));
    service.injectFault({.verb = "get", .name = "BusNumber", .skip = 1, .times = 1});
    EXPECT_EQ(listPorts(2), StatusAndCount(RM_STATUS_ERROR_MAL, 1));
    service.at("Bandcore4/NICPhysicalHBA3").set("MACAddress", "00-00-00-00-00-00");
    EXPECT_EQ(listPorts(2), StatusAndCount(RM_STATUS_ERROR_PARTIAL_DATA, 1));
    service.injectFault({.verb = "list"});
    EXPECT_EQ(listPorts(2), StatusAndCount(RM_STATUS_ERROR_MAL, 0));
}

TEST_F(LocalPorts, PassCallsOnToTheManagementService)
{
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(LOCAL_HOST, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, 5), RM_STATUS_OK);
    EXPECT_EQ(RM_CNA_ClearEventLog(LOCAL_HOST, FIRST_NIC), RM_STATUS_OK);
    EXPECT_EQ(RM_EraseAdapterConfig(LOCAL_HOST, FIRST_NIC, ERASE_FUNCTION_CONFIG, 0), RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(service.takeChanges(),
              "SetPortSpeed(1Gb,Force,5) RefreshEventLog() ClearEventLog() EraseNICConfiguration()");

    // The list has a capacity of three virtual functions.
    uint32_t words[7] = {3};
    auto* list = reinterpret_cast<RM_VF_LIST*>(words);
    ASSERT_EQ(RM_GetVirtualFunctionList(LOCAL_HOST, SRIOV_NIC, list), RM_STATUS_OK);
    RM_VF_PROPERTIES properties{.version = 1};
    EXPECT_EQ(RM_GetVirtualFunctionProperties(LOCAL_HOST, SRIOV_NIC, list->entries[2], &properties), RM_STATUS_OK);
    EXPECT_STREQ(properties.transmitRate, "10 Gbit/sec");
}
