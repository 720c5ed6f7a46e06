// run: simhost
#include "simulation/adapters/FcPort.h"
#include "simulation/hbaapi/tests/HbaTest.h"

using HbaAttributes = HbaTest;

TEST_F(HbaAttributes, EachPortIsListedAsAdapter)
{
    const HBA_UINT32 count = HBA_GetNumberOfAdapters();
    ASSERT_EQ(count, static_cast<HBA_UINT32>(store().portCount()));
    for (HBA_UINT32 i = 0; i < count; ++i) {
        sim::Port& port = *store().findPortByHbaIndex(static_cast<int>(i));
        const HBA_HANDLE handle = openAdapter(port);
        HBA_ADAPTERATTRIBUTES adapter{};
        HBA_PORTATTRIBUTES attributes{};
        ASSERT_EQ(HBA_GetAdapterAttributes(handle, &adapter), HBA_STATUS_OK);
        ASSERT_EQ(HBA_GetAdapterPortAttributes(handle, 0, &attributes), HBA_STATUS_OK);
        EXPECT_STREQ(adapter.SerialNumber, port->serialNumber);
        EXPECT_STREQ(adapter.Model, port->model);
        EXPECT_EQ(adapter.NumberOfPorts, 1u);
        EXPECT_TRUE(isSameName(adapter.NodeWWN, port->wwnn));
        EXPECT_TRUE(isSameName(attributes.PortWWN, port->wwpn));
        EXPECT_EQ(attributes.PortFcId, port->fcId);
        EXPECT_EQ(HBA_GetAdapterPortAttributes(handle, 1, &attributes), HBA_STATUS_ERROR_ILLEGAL_INDEX);
        HBA_CloseAdapter(handle);
    }
}

TEST_F(HbaAttributes, PortWithoutLinkHasNoAddressAndNoDiscoveredPorts)
{
    sim::Port& port = this->port(0xE300);
    const HBA_HANDLE handle = openAdapter(port);
    HBA_PORTATTRIBUTES attributes{};
    ASSERT_EQ(HBA_GetAdapterPortAttributes(handle, 0, &attributes), HBA_STATUS_OK);
    EXPECT_EQ(attributes.PortState, HBA_PORTSTATE_ONLINE);
    EXPECT_EQ(attributes.PortType, HBA_PORTTYPE_NPORT);
    constexpr HBA_PORTSPEED SPEED_8G = 0x10, SPEED_16G = 0x20, SPEED_32G = 0x40;
    EXPECT_EQ(attributes.PortSpeed, SPEED_32G);
    EXPECT_EQ(attributes.PortSupportedSpeed, SPEED_8G | SPEED_16G | SPEED_32G);
    EXPECT_EQ(attributes.NumberofDiscoveredPorts, 2u);

    sim::setLink(port, sim::LinkState::Down);
    ASSERT_EQ(HBA_GetAdapterPortAttributes(handle, 0, &attributes), HBA_STATUS_OK);
    EXPECT_EQ(attributes.PortState, HBA_PORTSTATE_LINKDOWN);
    EXPECT_EQ(attributes.PortFcId, 0u);
    EXPECT_EQ(attributes.NumberofDiscoveredPorts, 0u);
}

TEST_F(HbaAttributes, InformationStaysStaleUntilRefresh)
{
    sim::Port& port = this->port(0xE300);
    const HBA_HANDLE handle = openAdapter(port);
    HBA_PORTATTRIBUTES attributes{};
    sim::injectFault(
        {.board = port->board, .call = "HBA_GetAdapterPortAttributes", .result = HBA_STATUS_ERROR_STALE_DATA});
    EXPECT_EQ(HBA_GetAdapterPortAttributes(handle, 0, &attributes), HBA_STATUS_ERROR_STALE_DATA);
    EXPECT_EQ(HBA_GetAdapterPortAttributes(handle, 0, &attributes), HBA_STATUS_ERROR_STALE_DATA);
    EXPECT_TRUE(isSameName(attributes.PortWWN, {}));

    HBA_RefreshInformation(handle);
    EXPECT_EQ(HBA_GetAdapterPortAttributes(handle, 0, &attributes), HBA_STATUS_OK);
    EXPECT_TRUE(isSameName(attributes.PortWWN, port->wwpn));

    // With takesEffect, the call reports stale data, but fills in the attributes.
    sim::injectFault(
        {.call = "HBA_GetAdapterPortAttributes", .result = HBA_STATUS_ERROR_STALE_DATA, .takesEffect = true});
    attributes = {};
    EXPECT_EQ(HBA_GetAdapterPortAttributes(handle, 0, &attributes), HBA_STATUS_ERROR_STALE_DATA);
    EXPECT_TRUE(isSameName(attributes.PortWWN, port->wwpn));
}

TEST_F(HbaAttributes, DiscoveredPortsAreFoundByIndexAndByName)
{
    sim::Port& port = this->port(0xE300);
    const HBA_HANDLE handle = openAdapter(port);
    const sim::Target& second = sim::targets(port)[1];
    HBA_PORTATTRIBUTES attributes{};
    ASSERT_EQ(HBA_GetDiscoveredPortAttributes(handle, 0, 1, &attributes), HBA_STATUS_OK);
    EXPECT_TRUE(isSameName(attributes.PortWWN, second.wwpn));
    EXPECT_TRUE(isSameName(attributes.NodeWWN, second.wwnn));
    EXPECT_EQ(attributes.PortFcId, second.fcId);
    EXPECT_STREQ(attributes.PortSymbolicName, second.name);
    EXPECT_EQ(HBA_GetDiscoveredPortAttributes(handle, 0, 2, &attributes), HBA_STATUS_ERROR_ILLEGAL_INDEX);

    // A name can be that of a discovered port, or that of the adapter's own port.
    const HBA_WWN name = attributes.PortWWN;
    attributes = {};
    ASSERT_EQ(HBA_GetPortAttributesByWWN(handle, name, &attributes), HBA_STATUS_OK);
    EXPECT_EQ(attributes.PortFcId, second.fcId);
    ASSERT_EQ(HBA_GetPortAttributesByWWN(handle, loadLe<HBA_WWN>(port->wwpn), &attributes), HBA_STATUS_OK);
    EXPECT_EQ(attributes.PortFcId, port->fcId);
    EXPECT_EQ(HBA_GetPortAttributesByWWN(handle, {}, &attributes), HBA_STATUS_ERROR_ILLEGAL_WWN);
}

TEST_F(HbaAttributes, StatisticsComeFromScenarioOrTest)
{
    sim::Port& port = this->port(0xE300);
    port.changeSetting("statistics.TxWords", "-1");
    const HBA_HANDLE handle = openAdapter(port);
    HBA_PORTSTATISTICS statistics{};
    ASSERT_EQ(HBA_GetPortStatistics(handle, 0, &statistics), HBA_STATUS_OK);
    EXPECT_EQ(statistics.TxWords, -1);
    EXPECT_NE(statistics.RxWords, 0);
    sim::portStatistics(port).RxWords = 1024;
    ASSERT_EQ(HBA_GetPortStatistics(handle, 0, &statistics), HBA_STATUS_OK);
    EXPECT_EQ(statistics.RxWords, 1024);
}
