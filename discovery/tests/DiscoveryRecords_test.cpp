#include "discovery/DiscoveryRecords.h"

#include "discovery/tests/HbaListTest.h"

TEST(DiscoveryRecords, ContainTheIdOfThePort)
{
    // The id of a port consists of four numbers if the port is a function of a converged adapter, or if its adapter has
    // an id.
    //
    // The port number of a converged function is the number of its physical port. For other ports, it comes from the
    // vital product data, or is 0 if they contain a text.
    constexpr uint16_t PHYSICAL_PORT = 9, PCI_FUNCTION = 3, PCI_BUS = 0x81;
    constexpr uint16_t NO_ADAPTER_ID = 0xFFFF;
    const struct {
        const char* port;
        uint32_t flags;
        const char* adapterId;  // a number, which is hexadecimal if it has a letter
        const char* vpdPort;    // the port number in the vital product data
        uint16_t expectedPort, expectedAdapterId;
    } cases[] = {
        {.port = "NIC without an adapter id",
         .flags = FUNCTION_CNA | FUNCTION_NIC,
         .adapterId = "",
         .vpdPort = "4",
         .expectedPort = PHYSICAL_PORT,
         .expectedAdapterId = NO_ADAPTER_ID},
        {.port = "FCoE function",
         .flags = FUNCTION_CNA | FUNCTION_FCOE,
         .adapterId = "12",
         .vpdPort = "4",
         .expectedPort = PHYSICAL_PORT,
         .expectedAdapterId = 12},
        {.port = "iSCSI function",
         .flags = FUNCTION_CNA | FUNCTION_ISCSI,
         .adapterId = "1a",
         .vpdPort = "4",
         .expectedPort = PHYSICAL_PORT,
         .expectedAdapterId = 0x1A},
        {.port = "Fibre Channel port",
         .flags = 0,
         .adapterId = "1F",
         .vpdPort = "4",
         .expectedPort = 4,
         .expectedAdapterId = 0x1F},
        {.port = "Fibre Channel port without a port number",
         .flags = 0,
         .adapterId = "77",
         .vpdPort = "port 1",
         .expectedPort = 0,
         .expectedAdapterId = 77},
    };
    HBA_info_v4 info{};
    info.physicalPort = PHYSICAL_PORT;
    info.pciFunction = PCI_FUNCTION;
    info.pciBus = PCI_BUS;
    hba_discovery_info_V2 record;
    for (const auto& row : cases) {
        SCOPED_TRACE(row.port);
        copyText(info.adapterId, row.adapterId);
        copyText(info.vpdPortNumber, row.vpdPort);
        CHbaEntry port(info, LOCAL_PORT);
        port.SetSpecialFeatures(row.flags);
        FillInHbaDiscoveryInfoV2(&record, port);
        const auto& numbers = record.portId.numbers;
        EXPECT_EQ(numbers.portNumber, row.expectedPort);
        EXPECT_EQ(numbers.pciFunction, PCI_FUNCTION);
        EXPECT_EQ(numbers.pciBus, PCI_BUS);
        EXPECT_EQ(numbers.subAdapterId, row.expectedAdapterId);
    }

    // If a Fibre Channel adapter has no id, the portId is a text: the port number from the vital product data.
    *info.adapterId = 0;
    memcpy(info.vpdPortNumber, "12345678", 8);
    FillInHbaDiscoveryInfoV2(&record, CHbaEntry(info, LOCAL_PORT));
    EXPECT_EQ(std::string(record.portId.text, sizeof record.portId.text), "12345678");
}

TEST(DiscoveryRecords, OfEachVersionBeginWithTheVersionBefore)
{
    // A port with a different value in each field
    const RM_IP_INFO proxy{.address = {10, 1, 2, 3}, .port = 23333};
    HBA_info_v4 info = portInfo(wwn(1), "alpha");
    memset(info.serialNumber, 's', sizeof info.serialNumber);
    CHbaEntry port(info, {}, proxy);
    constexpr uint32_t LINK_STATUS = 0x106;  // the states of the port (byte 0) and of its physical port (byte 1)
    port.SetLinkStatus(LINK_STATUS);
    port.SetSpecialFeatures(FUNCTION_CNA | FUNCTION_NIC);
    port.SetTargetBindType(BIND_TO_WWNN);
    port.AddTarget(fcTarget(wwn(2)));
    port.AddVPort(CVPortEntry(wwn(3)));
    port.AddVF(wwn(4));
    port.AddVF(wwn(5));

    // The record of version 3 contains all fields. The function must set all bytes of the record.
    hba_discovery_info_V3 third;
    memset(&third, 0xFF, sizeof third);
    FillInHbaDiscoveryInfoV3(&third, port);
    EXPECT_EQ(third.localPort, 0u);
    EXPECT_STREQ(third.info.hostName, "alpha");
    EXPECT_EQ(third.foundOnCount, 0u);
    EXPECT_EQ(third.targetCount, 1u);
    EXPECT_EQ(third.targetBindType, uint32_t(BIND_TO_WWNN));
    EXPECT_EQ(third.proxyHost, port.GetProxyAddress());
    EXPECT_EQ(third.proxyOnly, 1u);
    EXPECT_EQ(third.linkStatus, LINK_STATUS);
    EXPECT_EQ(third.serialNumber[sizeof third.serialNumber - 1], 's') << "the serial number fills its field";
    EXPECT_EQ(third.vportCount, 1u);
    EXPECT_EQ(third.hasProxyIp, 1u);
    EXPECT_EQ(memcmp(&third.proxyIp, &proxy, sizeof proxy), 0) << "this is another IP address";
    EXPECT_EQ(third.virtualFunctionCount, 2u);

    // The shorter records of versions 2 and 1 must be the beginning of this record.
    hba_discovery_info_V2 second;
    FillInHbaDiscoveryInfoV2(&second, port);
    EXPECT_EQ(memcmp(&second, &third, sizeof second), 0) << "version 2 must be the beginning of version 3";
    hba_discovery_info first;
    FillInHbaDiscoveryInfo(&first, port);
    EXPECT_EQ(memcmp(&first, &third, sizeof first), 0) << "version 1 must be the beginning of version 3";
}
