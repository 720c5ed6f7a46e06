#include "rmapi/remote/transport/AddressTable.h"

#include <gtest/gtest.h>

#include <cstring>

static HBA_NAME enter(const RM_IP_INFO& info)
{
    HBA_NAME host{};
    EXPECT_EQ(IPAddrTbl_AddIpAddress(&host, info), 0);
    return host;
}

static RM_IP_INFO recordOf(HBA_NAME host)
{
    RM_IP_INFO info{};
    EXPECT_EQ(IPAddrTbl_GetIpAddress(host, &info), 0);
    return info;
}

TEST(AddressTable, OneIdForEachAddress)
{
    const RM_IP_INFO ipv4{{10, 0, 0, 1}, 5000}, ipv6{{10, 0, 0, 1}, 5001, RM_IP_V6};
    EXPECT_EQ(enter(ipv4), (HBA_NAME{{0xFF, 0xAE, 0, 0, 101, 0, 0, 0}}));
    EXPECT_EQ(enter(ipv6), (HBA_NAME{{0xFF, 0xAE, 0, 0, 102, 0, 0, 0}}));
    // The port and what follows an IPv4 address do not count; the first record stays.
    EXPECT_EQ(enter({{10, 0, 0, 1, 9}, 6000}), (HBA_NAME{{0xFF, 0xAE, 0, 0, 101, 0, 0, 0}}));
    EXPECT_EQ(enter({{10, 0, 0, 1, 9}, 5001, RM_IP_V6}).wwn[4], 103);
    EXPECT_EQ(memcmp(std::data({recordOf({{0, 0, 0, 0, 101}})}), &ipv4, sizeof ipv4), 0);
    EXPECT_EQ(recordOf({{0, 0, 0, 0, 102}}).port, 5001);
}

TEST(AddressTable, AgentAndCimServerOfAHostHaveTheirOwnRecords)
{
    const RM_IP_INFO cim{{10, 0, 0, 3}, 5988, RM_IP_CIM}, agent{{10, 0, 0, 3}, 23333};
    const HBA_NAME cimHost = enter(cim), agentHost = enter(agent);
    EXPECT_EQ(cimHost, (HBA_NAME{{0xFE, 0xAE, 0, 0, cimHost.wwn[4]}}));
    EXPECT_EQ(recordOf(agentHost).port, 23333);
    EXPECT_EQ(IPAddrTbl_RemoveIpAddress(agent), 0);
    EXPECT_EQ(recordOf(cimHost).port, 5988);
    EXPECT_EQ(enter(cim), cimHost);
}

TEST(AddressTable, RemovedAddressGetsANewId)
{
    const RM_IP_INFO info{{10, 0, 0, 2}};
    EXPECT_EQ(IPAddrTbl_RemoveIpAddress(info), 0);
    const HBA_NAME first = enter(info);
    EXPECT_EQ(IPAddrTbl_RemoveIpAddress(info), 0);
    RM_IP_INFO gone;
    EXPECT_EQ(IPAddrTbl_GetIpAddress(first, &gone), 301);
    EXPECT_EQ(enter(info).wwn[4], first.wwn[4] + 1);
    EXPECT_EQ(IPAddrTbl_AddIpAddress(nullptr, info), 4);
}
