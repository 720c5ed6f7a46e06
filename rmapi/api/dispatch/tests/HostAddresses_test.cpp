// run: simhost
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <fstream>

#include "RmHost.h"
#include "rmapi/remote/transport/OobTransport.h"

class HostAddressesTest : public testing::Test {
protected:
    HostAddressesTest()
    {
        EXPECT_EQ(sethostname("Thishost", 8), 0);
        std::ofstream("/etc/hosts") << "10.1.2.3 both Thishost\n2001:db8::5 both only6 Thishost\n";
    }
};

TEST_F(HostAddressesTest, ConvertsIpv4AddressesToHbaNames)
{
    const struct {
        RM_STATUS (*build)(const char*, uint16_t, HBA_NAME*);
        const char* host;
        uint16_t port;
        RM_STATUS status;
        HBA_NAME address;  // kind of host, 0, TCP port (lower byte first), IPv4 address
    } cases[] = {
        // The default TCP ports are 23333 for agents and 5988 for CIM servers.
        {RM_RemoteOOBHostAddr, "both", 0, RM_STATUS_OK, {{HOST_OUT_OF_BAND, 0, 0x25, 0x5B, 10, 1, 2, 3}}},
        {RM_RemoteCimHostAddr, "both", 0, RM_STATUS_OK, {{HOST_CIM, 0, 0x64, 0x17, 10, 1, 2, 3}}},
        {RM_RemoteOOBHostAddr, "192.168.0.9", 1024, RM_STATUS_OK, {{HOST_OUT_OF_BAND, 0, 0, 4, 192, 168, 0, 9}}},
        {RM_RemoteOOBHostAddr, "both", 65535, RM_STATUS_OK, {{HOST_OUT_OF_BAND, 0, 0xFF, 0xFF, 10, 1, 2, 3}}},
        // TCP ports up to 1023 are reserved.
        {RM_RemoteOOBHostAddr, "both", 1023, RM_STATUS_ERROR_INVALID_ARG, {}},
        {RM_RemoteCimHostAddr, "both", 1, RM_STATUS_ERROR_INVALID_ARG, {}},
        // The host has no IPv4 address.
        {RM_RemoteOOBHostAddr, "only6", 0, RM_STATUS_ERROR_INVALID_ARG, {}},
        {RM_RemoteOOBHostAddr, "nobody.invalid", 0, RM_STATUS_ERROR_INVALID_ARG, {}},
    };
    for (const auto& row : cases) {
        HBA_NAME address{};
        EXPECT_EQ(row.build(row.host, row.port, &address), row.status) << row.host << row.port;
        EXPECT_EQ(address, row.address) << row.host << row.port;
    }
}

TEST_F(HostAddressesTest, ConvertsIpv4AndIpv6AddressesToIpInfos)
{
    RM_IP_INFO info{.spare = 9};  // must be cleared
    EXPECT_EQ(RM_RemoteOOBHostAddrV2("2001:db8::5", 0, &info), RM_STATUS_OK);
    const RM_IP_INFO agentInfo{{0x20, 1, 0x0D, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5}, 23333, RM_IP_V6};
    EXPECT_EQ(memcmp(&info, &agentInfo, sizeof info), 0);

    EXPECT_EQ(RM_RemoteCimHostAddrV2("10.1.2.3", 0, &info), RM_STATUS_OK);
    const RM_IP_INFO cimInfo{{10, 1, 2, 3}, 5988, RM_IP_CIM};
    EXPECT_EQ(memcmp(&info, &cimInfo, sizeof info), 0);

    EXPECT_EQ(RM_RemoteOOBHostAddrV2("10.1.2.3", 1023, &info), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_RemoteOOBHostAddrV2("nobody.invalid", 0, &info), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_Str2Net6("nobody.invalid", &info), OOB_UNRESOLVED);
    EXPECT_EQ(RM_Str2Net6("10.1.2.3", &info), RM_STATUS_OK);
    EXPECT_EQ(info.port, 0);

    // The table of addresses returns a short form of the address. AddressTable_test.cpp tests this form.
    HBA_NAME host;
    EXPECT_EQ(RM_AddOOBAddressToLookupTable(&host, info), RM_STATUS_OK);
    EXPECT_EQ(host.wwn[1], HOST_IN_TABLE);
    EXPECT_EQ(RM_RemoveOOBAddrFromLookupTable(info), RM_STATUS_OK);
}

TEST_F(HostAddressesTest, ListsAddressesOfThisHost)
{
    RM_IP_INFO addresses[OOB_MAX_LOCAL_ADDRESSES];
    ASSERT_EQ(RizGetLocalHostAddrs(0, addresses), 2);
    const int ipv4 = addresses[0].flags & RM_IP_V6 ? 1 : 0;
    EXPECT_EQ(addresses[ipv4].address[0], 10);
    EXPECT_EQ(addresses[!ipv4].address[15], 5);
}

TEST_F(HostAddressesTest, FormatsIpAddresses)
{
    const struct {
        uint16_t groups[8];  // of an IPv6 address
        const char* text;
    } cases[] = {
        {{}, "::0"},
        {{0, 0, 0, 0, 0, 0, 0, 1}, "::1"},
        {{0xFE80, 0, 0, 0, 0, 0, 0, 1}, "fe80::1"},
        {{1}, "1::0"},
        {{1, 0, 2, 0, 0, 3, 0, 0}, "1::2:0:0:3:0:0"},
        {{0, 1, 2, 3, 4, 5, 6, 7}, "::1:2:3:4:5:6:7"},
        {{1, 2, 3, 4, 5, 6, 7, 0}, "1:2:3:4:5:6:7::0"},
        {{0x1000, 0x2222, 0x3333, 0x0100, 0x5555, 0x6666, 0x7777, 0xFFFF}, "1000:2222:3333:100:5555:6666:7777:ffff"},
    };
    char text[40];
    for (const auto& row : cases) {
        RM_IP_INFO info{.flags = RM_IP_V6};
        for (int i = 0; i < 8; ++i) {
            info.address[2 * i] = uint8_t(row.groups[i] >> 8);
            info.address[2 * i + 1] = uint8_t(row.groups[i]);
        }
        EXPECT_STREQ(RM_IPtoStrA(&info, text), row.text);
    }
    const RM_IP_INFO ipv4{{255, 0, 10, 1, 9}};
    EXPECT_STREQ(RM_IPtoStrA(&ipv4, text), "255.0.10.1");
    wchar_t wideText[2] = L"x";
    EXPECT_STREQ(RM_IPtoStrW(&ipv4, wideText), L"") << "wide texts are not supported";
}

TEST_F(HostAddressesTest, ChangesSettingsOfConnections)
{
    EXPECT_EQ(RM_SetOOBTimeout(60), RM_STATUS_OK);

    // The function replaces the new setting by the previous one. By default, connections stay open.
    int32_t control = 0;
    EXPECT_EQ(RM_OOBHandleCacheControl(&control), RM_STATUS_OK);
    EXPECT_EQ(control, OOB_CACHE_KEEP_OPEN);
    control = OOB_CACHE_KEEP_OPEN;
    EXPECT_EQ(RM_OOBHandleCacheControl(&control), RM_STATUS_OK);
    EXPECT_EQ(control, 0);
}
