#include "rmapi/remote/transport/AddressTable.h"

#include <gtest/gtest.h>

#include <vector>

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

// Returns all bytes of a record, so that a failed comparison shows them.
static std::vector<uint8_t> listBytes(const RM_IP_INFO& info)
{
    const auto* bytes = reinterpret_cast<const uint8_t*>(&info);
    return {bytes, bytes + sizeof info};
}

// Returns the name of a host that is managed through an agent. The id of its address begins at byte 4.
static HBA_NAME makeHostName(uint8_t id)
{
    return {{HOST_OUT_OF_BAND, HOST_IN_TABLE, 0, 0, id}};
}

TEST(AddressTable, GivesAnIdToEachAddress)
{
    // The ids begin with 101. In the names of the hosts, 0xFF means that the host has an agent, and 0xAE that the name
    // contains an id.
    const RM_IP_INFO ipv4{.address = {10, 0, 0, 1}, .port = 5000};
    const RM_IP_INFO ipv6{.address = {10, 0, 0, 1}, .port = 5001, .flags = RM_IP_V6};
    EXPECT_EQ(addAddress(ipv4), (HBA_NAME{{0xFF, 0xAE, 0, 0, 101, 0, 0, 0}}));
    EXPECT_EQ(addAddress(ipv6), (HBA_NAME{{0xFF, 0xAE, 0, 0, 102, 0, 0, 0}}));

    // The id does not depend on the TCP port, or on the bytes after an IPv4 address. But all 16 bytes of an IPv6
    // address count.
    const RM_IP_INFO sameIpv4{.address = {10, 0, 0, 1, 9}, .port = 6000};
    EXPECT_EQ(addAddress(sameIpv4), makeHostName(101));
    const RM_IP_INFO otherIpv6{.address = {10, 0, 0, 1, 9}, .port = 5001, .flags = RM_IP_V6};
    EXPECT_EQ(addAddress(otherIpv6), makeHostName(103));

    // The table still contains the first record for each id. It finds a record only by the id, so the first four bytes
    // can be 0.
    EXPECT_EQ(listBytes(findAddress({{0, 0, 0, 0, 101}})), listBytes(ipv4));
    EXPECT_EQ(findAddress({{0, 0, 0, 0, 102}}).port, 5001);
}

TEST(AddressTable, GivesDifferentIdsToTheAgentAndTheCimServerOfAHost)
{
    // The agent and the CIM server have the same IP address.
    const RM_IP_INFO cim{.address = {10, 0, 0, 3}, .port = 5988, .flags = RM_IP_CIM};
    const RM_IP_INFO agent{.address = {10, 0, 0, 3}, .port = 23333};
    const HBA_NAME cimHost = addAddress(cim), agentHost = addAddress(agent);
    // The host name consists of the kind of the host, a mark for host names with an id, and the id.
    constexpr uint8_t CIM_HOST = 0xFE, HAS_ID = 0xAE;
    const uint8_t id = cimHost.wwn[4];
    EXPECT_EQ(cimHost, (HBA_NAME{{CIM_HOST, HAS_ID, 0, 0, id}})) << "0xFE stands for a CIM host";
    EXPECT_EQ(findAddress(agentHost).port, 23333);

    // Remove the address of the agent. The table still contains the address of the CIM server.
    EXPECT_EQ(IPAddrTbl_RemoveIpAddress(agent), RM_STATUS_OK);
    EXPECT_EQ(findAddress(cimHost).port, 5988);
    EXPECT_EQ(addAddress(cim), cimHost);
}

TEST(AddressTable, GivesANewIdToAnAddressThatWasRemoved)
{
    // The removal of an unknown address is a success.
    const RM_IP_INFO info{.address = {10, 0, 0, 2}};
    EXPECT_EQ(IPAddrTbl_RemoveIpAddress(info), RM_STATUS_OK);

    // Remove an address that is in the table. Its id is not used again.
    const HBA_NAME first = addAddress(info);
    EXPECT_EQ(IPAddrTbl_RemoveIpAddress(info), RM_STATUS_OK);
    RM_IP_INFO removed;
    EXPECT_EQ(IPAddrTbl_GetIpAddress(first, &removed), RM_STATUS_ERROR_HOST_UNREACHABLE);
    EXPECT_EQ(addAddress(info), makeHostName(uint8_t(first.wwn[4] + 1)));

    // The first argument must point to a host name, into which the function writes the id.
    EXPECT_EQ(IPAddrTbl_AddIpAddress(nullptr, info), RM_STATUS_ERROR_INVALID_ARG);
}
