#include "discovery/DiscoveryRecords.h"

#include "discovery/tests/HbaListTest.h"

TEST(DiscoveryRecords, ContainTheIdOfThePort)
{
    // The id consists of numbers if the port is a function of a converged adapter, or if the adapter has an id.
    constexpr uint16_t NO_ADAPTER_ID = 0xFFFF;
    const struct {
        uint32_t flags;
        const char* adapterId;
        const char* vpdPort;
        uint16_t expectedPort, expectedAdapterId;
    } cases[] = {
        {FUNCTION_CNA | FUNCTION_NIC, "", "4", 9, NO_ADAPTER_ID},
        {FUNCTION_CNA | FUNCTION_FCOE, "12", "4", 9, 12},
        {FUNCTION_CNA | FUNCTION_ISCSI, "1a", "4", 9, 0x1A},
        {0, "1F", "4", 4, 0x1F},
        {0, "77", "port 1", 0, 77},
    };
    HBA_info_v4 info{};
    info.physicalPort = 9;
    info.pciFunction = 3;
    info.pciBus = 0x81;
    hba_discovery_info_V2 record;
    for (const auto& row : cases) {
        copyText(info.adapterId, row.adapterId);
        copyText(info.vpdPortNumber, row.vpdPort);
        CHbaEntry port(info, true);
        port.SetSpecialFeatures(row.flags);
        FillInHbaDiscoveryInfoV2(&record, port);
        const uint16_t expected[] = {row.expectedPort, 3, 0x81, row.expectedAdapterId};
        EXPECT_EQ(memcmp(&record.portId, expected, sizeof expected), 0) << row.flags << row.adapterId;
    }

    // Otherwise the id is the port number from the vital product data.
    *info.adapterId = 0;
    memcpy(info.vpdPortNumber, "12345678", 8);
    FillInHbaDiscoveryInfoV2(&record, CHbaEntry(info, true));
    EXPECT_EQ(memcmp(record.portId.text, "12345678", 8), 0);
}

TEST(DiscoveryRecords, OfEachVersionBeginWithTheVersionBefore)
{
    const RM_IP_INFO proxy{.address = {10, 1, 2, 3}, .port = 23333};
    HBA_info_v4 info = portInfo(name(1), "alpha");
    memset(info.serialNumber, 's', sizeof info.serialNumber);
    CHbaEntry port(info, {}, proxy);
    constexpr uint32_t LINK_STATUS = 0x106;  // the state of the physical port, and of the port itself
    port.SetLinkStatus(LINK_STATUS);
    port.SetSpecialFeatures(FUNCTION_CNA | FUNCTION_NIC);
    port.SetTargetBindType(BIND_TO_WWNN);
    port.AddTarget(fcTarget(name(2)));
    port.AddVPort(CVPortEntry(name(3)));
    port.AddVF(name(4));
    port.AddVF(name(5));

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
    EXPECT_EQ(third.serialNumber[59], 's');
    EXPECT_EQ(third.vportCount, 1u);
    EXPECT_EQ(third.hasProxyIp, 1u);
    EXPECT_EQ(memcmp(&third.proxyIp, &proxy, sizeof proxy), 0);
    EXPECT_EQ(third.virtualFunctionCount, 2u);

    hba_discovery_info_V2 second;
    FillInHbaDiscoveryInfoV2(&second, port);
    EXPECT_EQ(memcmp(&second, &third, sizeof second), 0);
    hba_discovery_info first;
    FillInHbaDiscoveryInfo(&first, port);
    EXPECT_EQ(memcmp(&first, &third, sizeof first), 0);
}
