// CTest runs this file on a simulated host: --clock-speed 10 --scenario converged.scn
#include "common/AttributeList.h"
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/ServiceCalls.h"
#include "rmapi/cna/dcb/Dcb.h"
#include "rmapi/cna/mal/MalTexts.h"

namespace {

constexpr uint8_t DISABLE = 0, ENABLE = 1;

class LocalPorts : public LocalConverged {
protected:
    // From now on, the host does not boot over the network. So the ports of the older adapter can be disabled.
    void disableNetworkBoot()
    {
        for (service::Node* nic : service.at(converged::OLDER_ADAPTER).childrenOfType("NICPhysicalHBA"))
            nic->set("NetworkBootConfiguration/NetworkBootState", "Disabled");
        rebuildModel();
    }
};

}  // namespace

TEST_F(LocalPorts, CannotDisableAPortThatTheHostBootsFrom)
{
    // The first port is enabled, and the host boots from it.
    constexpr uint8_t OTHER_VALUE = 7;  // counts as ENABLE
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, DISABLE), RM_STATUS_ERROR_BOOT_ENABLED);
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FC_PORT, DISABLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
        << "this port does not belong to a converged adapter";
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FIRST_NIC, OTHER_VALUE), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "") << "no port may have changed";

    // The host no longer boots through its NICs. But the second port also has an iSCSI function, and the library cannot
    // read whether the host boots from it.
    disableNetworkBoot();
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(SECOND_NIC, DISABLE), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, DISABLE), RM_STATUS_OK);
    uint8_t isEnabled = 9;
    EXPECT_EQ(RIZ_CNA_GetPortEnabled(FIRST_NIC, &isEnabled), RM_STATUS_OK);
    EXPECT_EQ(isEnabled, 0) << "this NIC and the FCoE function share the first port";
    EXPECT_EQ(RIZ_CNA_SetPortEnabled(SECOND_NIC, ENABLE), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "PortState=Disabled PortState=Enabled");
}

TEST_F(LocalPorts, CanBeEnabledAndDisabledAfterAFailure)
{
    const auto disablePort = [] { return RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, DISABLE); };
    const auto enablePort = [] { return RIZ_CNA_SetPortEnabled(FCOE_FUNCTION, ENABLE); };
    const auto startDisabled = [&] { service.at(converged::PORT).set("PortState", "Disabled"); };
    testWithEachCallFailing(converged::PORT,
                            {{.title = "disable", .operation = disablePort, .prepare = [&] { disableNetworkBoot(); }},
                             {.title = "enable", .operation = enablePort, .prepare = startDisabled}});

    // The boot settings cannot be read, so the host may boot from this port. The port must stay enabled.
    service.reset();
    service.injectFault({.verb = "get", .name = "NetworkBootState"});
    rebuildModel();
    EXPECT_NE(disablePort(), RM_STATUS_OK);
    EXPECT_EQ(takeWritesAndActions(), "");
}

TEST_F(LocalPorts, HaveTagsOfTheirNodesInTheManagementService)
{
    // The management service describes each adapter and each port by a node. RIZ_CNA_GetTags() returns the numbers
    // ("tags") of the nodes to which a port belongs.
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
    // The call fails only because the list has no space for the forwarders. The library returns RM_STATUS_ERROR_LIBKDL
    // for all failures of the driver library.
    RM_FCF_LIST list{.count = 0};
    EXPECT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, FCOE_FUNCTION, &list), RM_STATUS_ERROR_LIBKDL);

    // The driver and the management service report that the link is down.
    port(BRONDEL_FCOE)->link = sim::LinkState::Down;
    service.at(converged::PORT).set("PhysicalLinkStatus", "Down");
    rebuildModel();
    list.count = 0;
    EXPECT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, FCOE_FUNCTION, &list), RM_STATUS_ERROR_LINK_DOWN);
}

TEST_F(LocalPorts, HaveAttributesOnlyForFcoe)
{
    HBA_PORTATTRIBUTES attributes;
    EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FC_PORT, &attributes), RM_STATUS_OK);
    EXPECT_EQ(toHbaName(attributes.PortWWN), HBA_NAME{}) << "the attributes of another port must be empty";
    EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FCOE_FUNCTION, &attributes), RM_STATUS_OK);
    EXPECT_EQ(toHbaName(attributes.PortWWN), FCOE_FUNCTION);

    // If the HBA API reports stale data, the library reads them a second time. Data that are still stale are accepted
    // only with a WWPN. After other failures, there is no second attempt.
    const struct {
        const char* title;
        uint32_t failures;  // the number of calls to the HBA API that fail
        HBA_STATUS failure;
        bool returnsData;  // the failed calls nevertheless return the attributes
        RM_STATUS expectedStatus;
    } CASES[] = {
        {.title = "stale once",
         .failures = 1,
         .failure = HBA_STATUS_ERROR_STALE_DATA,
         .returnsData = false,
         .expectedStatus = RM_STATUS_OK},
        {.title = "stale twice, with data",
         .failures = 2,
         .failure = HBA_STATUS_ERROR_STALE_DATA,
         .returnsData = true,
         .expectedStatus = RM_STATUS_OK},
        {.title = "stale twice, without data",
         .failures = 2,
         .failure = HBA_STATUS_ERROR_STALE_DATA,
         .returnsData = false,
         .expectedStatus = HBA_STATUS_ERROR_STALE_DATA},
        {.title = "another failure",
         .failures = 1,
         .failure = HBA_STATUS_ERROR,
         .returnsData = false,
         .expectedStatus = HBA_STATUS_ERROR},
    };
    for (const auto& row : CASES) {
        sim::injectFault({.call = "HBA_GetAdapterPortAttributes",
                          .times = row.failures,
                          .result = int(row.failure),
                          .callTakesEffect = row.returnsData});
        EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FCOE_FUNCTION, &attributes), row.expectedStatus) << row.title;
    }

    // Another operation holds the port.
    const AdapterLock held(RizGetBoardNumber(&FCOE_FUNCTION));
    ASSERT_TRUE(held);
    EXPECT_EQ(RIZ_CNA_FCOE_GetPortAttributes(FCOE_FUNCTION, &attributes), RM_STATUS_ERROR_HBA_BUSY);
}

TEST_F(LocalPorts, HaveAStateThatNeedsALargeEnoughBlock)
{
    // An attribute block begins with the number of its attributes. Each attribute here has a tag, a length and a value
    // of 32 bits. An FC port returns one attribute, and a NIC two.
    constexpr int32_t COUNT_SIZE = 4, ATTRIBUTE_SIZE = 8;
    constexpr int32_t ONE_ATTRIBUTE = COUNT_SIZE + ATTRIBUTE_SIZE, TWO_ATTRIBUTES = COUNT_SIZE + 2 * ATTRIBUTE_SIZE;
    constexpr int32_t MORE_THAN_16_BITS = 0x10004;  // its lower 16 bits alone would be too small
    const struct {
        const char* title;
        HBA_NAME port;
        int32_t size;
        RM_STATUS status;
        uint32_t returnedAttributes;
    } CASES[] = {
        {"FC port", FC_PORT, ONE_ATTRIBUTE, RM_STATUS_OK, 1},
        {"FC port, too small", FC_PORT, ONE_ATTRIBUTE - 1, RM_STATUS_ERROR_BUFFER_TOO_SMALL, 0},
        {"NIC", FIRST_NIC, TWO_ATTRIBUTES, RM_STATUS_OK, 2},
        {"NIC, too small", FIRST_NIC, TWO_ATTRIBUTES - 1, RM_STATUS_ERROR_BUFFER_TOO_SMALL, 1},
        {"FC port, very large block", FC_PORT, MORE_THAN_16_BITS, RM_STATUS_OK, 1},
    };
    for (const auto& row : CASES) {
        std::vector<uint8_t> bytes(row.size, 0x55);
        auto* block = reinterpret_cast<RM_AttributeBlock*>(bytes.data());
        EXPECT_EQ(RM_GetPortState(LOCAL_HOST, row.port, block, row.size), row.status) << row.title;
        EXPECT_EQ(block->count, row.returnedAttributes) << row.title;
    }

    // The block is too small even for the number of attributes.
    RM_AttributeBlock block;
    EXPECT_EQ(RM_GetPortState(LOCAL_HOST, FC_PORT, &block, COUNT_SIZE - 1), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_GetPortState(LOCAL_HOST, FC_PORT, &block, -1), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
}

TEST_F(LocalPorts, OfDeadControllersAreListed)
{
    // The controller of one adapter has failed. This controller has two ports.
    RM_DEAD_NIC_PORT ports[2];
    uint32_t count = 2;
    EXPECT_EQ(CRM_ListDeadNicPorts(ports, &count), RM_STATUS_OK);
    EXPECT_EQ(formatMacAddress(ports[0].mac), "02-d0-f0-54-00-30");
    EXPECT_EQ(formatMacAddress(ports[1].mac), "02-d0-f0-54-00-31");
    EXPECT_STREQ(ports[1].serialNumber, "KZ50217004");
    EXPECT_STREQ(ports[1].modelNumber, "KZ10101");

    // Lists the ports again. Returns the status, and the number of ports that the call has returned.
    using StatusAndCount = std::pair<RM_STATUS, uint32_t>;
    const auto listPorts = [&](uint32_t capacity) {
        uint32_t count = capacity;
        const RM_STATUS status = CRM_ListDeadNicPorts(ports, &count);
        return StatusAndCount(status, count);
    };

    // The list has space for one port only.
    EXPECT_EQ(listPorts(1), StatusAndCount(RM_STATUS_ERROR_SMALL_BUFFER, 1));

    // The second port cannot be read.
    service.injectFault({.verb = "get", .name = "BusNumber", .skip = 1, .times = 1});
    EXPECT_EQ(listPorts(2), StatusAndCount(RM_STATUS_ERROR_MAL, 1));

    // The second port does not report a MAC address.
    service.at("Bandcore4/NICPhysicalHBA3").set("MACAddress", "00-00-00-00-00-00");
    EXPECT_EQ(listPorts(2), StatusAndCount(RM_STATUS_ERROR_PARTIAL_DATA, 1));

    // The adapters cannot be listed.
    service.injectFault({.verb = "list"});
    EXPECT_EQ(listPorts(2), StatusAndCount(RM_STATUS_ERROR_MAL, 0));
}

TEST_F(LocalPorts, PassCallsOnToTheManagementService)
{
    // Each of these calls becomes one or two actions of the management service.
    constexpr int32_t CABLE_LENGTH = 5;
    constexpr uint32_t UNUSED = 0;
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(LOCAL_HOST, FIRST_NIC, "1Gb", PHY_SPEED_FORCE, CABLE_LENGTH), RM_STATUS_OK);
    EXPECT_EQ(RM_CNA_ClearEventLog(LOCAL_HOST, FIRST_NIC), RM_STATUS_OK);
    EXPECT_EQ(RM_EraseAdapterConfig(LOCAL_HOST, FIRST_NIC, ERASE_FUNCTION_CONFIG, UNUSED),
              RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(service.takeWritesAndActions(),
              "SetPortSpeed(1Gb,Force,5) RefreshEventLog() ClearEventLog() EraseNICConfiguration()");

    // The NIC has three virtual functions. The test reads the properties of the last virtual function. `list` is an
    // RM_VF_LIST with space for three entries.
    struct {
        uint32_t count = 3;
        HBA_NAME functions[3];
    } list;
    static_assert(offsetof(RM_VF_LIST, entries) == offsetof(decltype(list), functions));
    ASSERT_EQ(RM_GetVirtualFunctionList(LOCAL_HOST, SRIOV_NIC, reinterpret_cast<RM_VF_LIST*>(&list)), RM_STATUS_OK);
    RM_VF_PROPERTIES properties{.version = 1};
    EXPECT_EQ(RM_GetVirtualFunctionProperties(LOCAL_HOST, SRIOV_NIC, list.functions[2], &properties), RM_STATUS_OK);
    EXPECT_STREQ(properties.transmitRate, "10 Gbit/sec");
}
