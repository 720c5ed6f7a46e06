// CTest runs this file on a simulated host.
#include "simulation/adapters/FcPort.h"
#include "simulation/hbaapi/tests/HbaTest.h"

// Tests the attributes that the HBA API reports. For this API, each port is an adapter of its own. The functions
// identify a port by the handle of its adapter and by ONLY_PORT.
using HbaAttributes = HbaTest;

static constexpr HBA_UINT32 ONLY_PORT = 0, MISSING_PORT = 1;

TEST_F(HbaAttributes, EachPortIsListedAsAdapter)
{
    // The HBA API lists as many adapters as the host has ports. The attributes of each adapter are those of its port.
    const HBA_UINT32 count = HBA_GetNumberOfAdapters();
    ASSERT_EQ(count, static_cast<HBA_UINT32>(simulatedAdapters().portCount()));
    for (HBA_UINT32 i = 0; i < count; ++i) {
        SCOPED_TRACE(testing::Message() << "adapter " << i);
        sim::Port& port = *simulatedAdapters().findPortByHbaIndex(static_cast<int>(i));
        const HBA_HANDLE handle = openAdapter(port);
        HBA_ADAPTERATTRIBUTES adapter{};
        HBA_PORTATTRIBUTES attributes{};
        ASSERT_EQ(HBA_GetAdapterAttributes(handle, &adapter), HBA_STATUS_OK);
        ASSERT_EQ(HBA_GetAdapterPortAttributes(handle, ONLY_PORT, &attributes), HBA_STATUS_OK);
        EXPECT_STREQ(adapter.SerialNumber, port->serialNumber);
        EXPECT_STREQ(adapter.Model, port->model);
        EXPECT_EQ(adapter.NumberOfPorts, 1u);
        EXPECT_TRUE(isSameName(adapter.NodeWWN, port->wwnn));
        EXPECT_TRUE(isSameName(attributes.PortWWN, port->wwpn));
        EXPECT_EQ(attributes.PortFcId, port->fcId);
        EXPECT_EQ(HBA_GetAdapterPortAttributes(handle, MISSING_PORT, &attributes), HBA_STATUS_ERROR_ILLEGAL_INDEX);
        HBA_CloseAdapter(handle);
    }
}

TEST_F(HbaAttributes, PortWithoutLinkHasNoAddressAndNoDiscoveredPorts)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const HBA_HANDLE handle = openAdapter(port);

    // While the link is up, the port is in a fabric, and finds two targets.
    HBA_PORTATTRIBUTES attributes{};
    ASSERT_EQ(HBA_GetAdapterPortAttributes(handle, ONLY_PORT, &attributes), HBA_STATUS_OK);
    EXPECT_EQ(attributes.PortState, HBA_PORTSTATE_ONLINE);
    EXPECT_EQ(attributes.PortType, HBA_PORTTYPE_NPORT);
    constexpr HBA_PORTSPEED SPEED_8G = 0x10, SPEED_16G = 0x20, SPEED_32G = 0x40;
    EXPECT_EQ(attributes.PortSpeed, SPEED_32G);
    EXPECT_EQ(attributes.PortSupportedSpeed, SPEED_8G | SPEED_16G | SPEED_32G);
    EXPECT_EQ(attributes.NumberofDiscoveredPorts, 2u);

    // When the link is down, the port has no address, and finds no targets.
    sim::setLink(port, sim::LinkState::Down);
    ASSERT_EQ(HBA_GetAdapterPortAttributes(handle, ONLY_PORT, &attributes), HBA_STATUS_OK);
    EXPECT_EQ(attributes.PortState, HBA_PORTSTATE_LINKDOWN);
    EXPECT_EQ(attributes.PortFcId, 0u);
    EXPECT_EQ(attributes.NumberofDiscoveredPorts, 0u);
}

TEST_F(HbaAttributes, InformationStaysStaleUntilRefresh)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const HBA_HANDLE handle = openAdapter(port);
    HBA_PORTATTRIBUTES attributes{};
    const auto readAttributes = [&] { return HBA_GetAdapterPortAttributes(handle, ONLY_PORT, &attributes); };

    // The fault makes only the first call fail. But when a call has reported stale data, all later calls also report
    // stale data, until the program calls HBA_RefreshInformation().
    sim::injectFault(
        {.board = port->board, .call = "HBA_GetAdapterPortAttributes", .result = HBA_STATUS_ERROR_STALE_DATA});
    EXPECT_EQ(readAttributes(), HBA_STATUS_ERROR_STALE_DATA);
    EXPECT_EQ(readAttributes(), HBA_STATUS_ERROR_STALE_DATA);
    constexpr uint8_t NO_NAME[8] = {};
    EXPECT_TRUE(isSameName(attributes.PortWWN, NO_NAME)) << "the failed calls must not write attributes";

    HBA_RefreshInformation(handle);
    EXPECT_EQ(readAttributes(), HBA_STATUS_OK);
    EXPECT_TRUE(isSameName(attributes.PortWWN, port->wwpn));

    // If a fault has the member callTakesEffect, the call fills in the attributes before it reports stale data.
    sim::injectFault(
        {.call = "HBA_GetAdapterPortAttributes", .result = HBA_STATUS_ERROR_STALE_DATA, .callTakesEffect = true});
    attributes = {};
    EXPECT_EQ(readAttributes(), HBA_STATUS_ERROR_STALE_DATA);
    EXPECT_TRUE(isSameName(attributes.PortWWN, port->wwpn));
}

TEST_F(HbaAttributes, DiscoveredPortsAreFoundByIndexAndByName)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const HBA_HANDLE handle = openAdapter(port);

    // The port has discovered two targets, which have the indexes 0 and 1.
    constexpr HBA_UINT32 SECOND_TARGET = 1, MISSING_TARGET = 2;
    const sim::Target& second = sim::targets(port)[SECOND_TARGET];
    HBA_PORTATTRIBUTES attributes{};
    ASSERT_EQ(HBA_GetDiscoveredPortAttributes(handle, ONLY_PORT, SECOND_TARGET, &attributes), HBA_STATUS_OK);
    EXPECT_TRUE(isSameName(attributes.PortWWN, second.wwpn));
    EXPECT_TRUE(isSameName(attributes.NodeWWN, second.wwnn));
    EXPECT_EQ(attributes.PortFcId, second.fcId);
    EXPECT_STREQ(attributes.PortSymbolicName, second.name);
    EXPECT_EQ(HBA_GetDiscoveredPortAttributes(handle, ONLY_PORT, MISSING_TARGET, &attributes),
              HBA_STATUS_ERROR_ILLEGAL_INDEX);

    // HBA_GetPortAttributesByWWN() accepts the name of a discovered port, and the name of the adapter's own port.
    const auto nameOfSecond = loadLe<HBA_WWN>(second.wwpn), ownName = loadLe<HBA_WWN>(port->wwpn);
    constexpr HBA_WWN NO_NAME{};
    attributes = {};
    ASSERT_EQ(HBA_GetPortAttributesByWWN(handle, nameOfSecond, &attributes), HBA_STATUS_OK);
    EXPECT_EQ(attributes.PortFcId, second.fcId);
    ASSERT_EQ(HBA_GetPortAttributesByWWN(handle, ownName, &attributes), HBA_STATUS_OK);
    EXPECT_EQ(attributes.PortFcId, port->fcId);
    EXPECT_EQ(HBA_GetPortAttributesByWWN(handle, NO_NAME, &attributes), HBA_STATUS_ERROR_ILLEGAL_WWN);
}

TEST_F(HbaAttributes, StatisticsComeFromScenarioOrTest)
{
    // A setting can define the first value of a counter, here -1 for the sent words. All other counters have default
    // values, which are not 0.
    sim::Port& port = this->port(DIREZOV_G6);
    port.changeSetting("statistics.TxWords", "-1");
    const HBA_HANDLE handle = openAdapter(port);
    HBA_PORTSTATISTICS statistics{};
    ASSERT_EQ(HBA_GetPortStatistics(handle, ONLY_PORT, &statistics), HBA_STATUS_OK);
    EXPECT_EQ(statistics.TxWords, -1);
    EXPECT_NE(statistics.RxWords, 0);

    // A test can change the counters while it is running.
    sim::portStatistics(port).RxWords = 1024;
    EXPECT_TRUE(sim::setCounter(port, "TxWords", 2048));
    EXPECT_FALSE(sim::setCounter(port, "NoSuchCounter", 1));
    ASSERT_EQ(HBA_GetPortStatistics(handle, ONLY_PORT, &statistics), HBA_STATUS_OK);
    EXPECT_EQ(statistics.RxWords, 1024);
    EXPECT_EQ(statistics.TxWords, 2048);
}
