#include "rmapi/remote/transport/AddressTable.h"

#include <gtest/gtest.h>

#include <cstring>

static HBA_NAME addAddress(const RM_IP_INFO& info)
{
    HBA_NAME host{};
    EXPECT_EQ(IPAddrTbl_AddIpAddress(&host, info), RM_STATUS_OK);
    return host;
}

static RM_IP_INFO findAddress(HBA_NAME host)
{
    RM_IP_INFO info{};
    EXPECT_EQ(IPAddrTbl_GetIpAddress(host, &info), RM_STATUS_OK);
    return info;
}

TEST(AddressTable, GivesAnIdToEachAddress)
{
    // The ids begin with 101.
    const RM_IP_INFO ipv4{{10, 0, 0, 1}, 5000}, ipv6{{10, 0, 0, 1}, 5001, RM_IP_V6};
    EXPECT_EQ(addAddress(ipv4), (HBA_NAME{{0xFF, 0xAE, 0, 0, 101, 0, 0, 0}}));
    EXPECT_EQ(addAddress(ipv6), (HBA_NAME{{0xFF, 0xAE, 0, 0, 102, 0, 0, 0}}));
    // An address with another TCP port, or with other bytes behind an IPv4 address, has the same id. The table keeps
    // the first record.
    EXPECT_EQ(addAddress({{10, 0, 0, 1, 9}, 6000}), (HBA_NAME{{0xFF, 0xAE, 0, 0, 101, 0, 0, 0}}));
    EXPECT_EQ(addAddress({{10, 0, 0, 1, 9}, 5001, RM_IP_V6}).wwn[4], 103);
    EXPECT_EQ(memcmp(std::data({findAddress({{0, 0, 0, 0, 101}})}), &ipv4, sizeof ipv4), 0);
    EXPECT_EQ(findAddress({{0, 0, 0, 0, 102}}).port, 5001);
}

TEST(AddressTable, GivesDifferentIdsToTheAgentAndTheCimServerOfAHost)
{
    const RM_IP_INFO cim{{10, 0, 0, 3}, 5988, RM_IP_CIM}, agent{{10, 0, 0, 3}, 23333};
    const HBA_NAME cimHost = addAddress(cim), agentHost = addAddress(agent);
    EXPECT_EQ(cimHost, (HBA_NAME{{0xFE, 0xAE, 0, 0, cimHost.wwn[4]}}));
    EXPECT_EQ(findAddress(agentHost).port, 23333);
    EXPECT_EQ(IPAddrTbl_RemoveIpAddress(agent), RM_STATUS_OK);
    EXPECT_EQ(findAddress(cimHost).port, 5988);
    EXPECT_EQ(addAddress(cim), cimHost);
}

TEST(AddressTable, GivesANewIdToAnAddressThatWasRemoved)
{
    const RM_IP_INFO info{{10, 0, 0, 2}};
    EXPECT_EQ(IPAddrTbl_RemoveIpAddress(info), RM_STATUS_OK);
    const HBA_NAME first = addAddress(info);
    EXPECT_EQ(IPAddrTbl_RemoveIpAddress(info), RM_STATUS_OK);
    RM_IP_INFO gone;
    EXPECT_EQ(IPAddrTbl_GetIpAddress(first, &gone), RM_STATUS_ERROR_HOST_UNREACHABLE);
    EXPECT_EQ(addAddress(info).wwn[4], first.wwn[4] + 1);
    EXPECT_EQ(IPAddrTbl_AddIpAddress(nullptr, info), RM_STATUS_ERROR_INVALID_ARG);
}
