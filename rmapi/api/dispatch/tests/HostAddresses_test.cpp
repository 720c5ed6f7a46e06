// CTest runs this file on a simulated host.
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "RmHost.h"
#include "common/Bytes.h"
#include "common/HexText.h"
#include "rmapi/remote/transport/OobTransport.h"

static std::string formatIpInfo(const RM_IP_INFO& info)
{
    return hexText(&info, sizeof info, " ");
}

class HostAddressesTest : public testing::Test {
protected:
    // Gives this host an IPv4 and an IPv6 address. The name "both" has both addresses, and the name "only6" has only
    // the IPv6 address.
    HostAddressesTest()
    {
        EXPECT_EQ(sethostname("Thishost", 8), 0);
        std::ofstream("/etc/hosts") << "10.1.2.3 both Thishost\n2001:db8::5 both only6 Thishost\n";
    }
};

TEST_F(HostAddressesTest, ConvertsIpv4AddressesToHbaNames)
{
    // The name "both" has the addresses 10.1.2.3 and 2001:db8::5. The name "only6" has only the second address.
    constexpr uint16_t DEFAULT = 0;  // TCP port 23333 (0x5B25) for agents, and 5988 (0x1764) for CIM servers
    const struct {
        RM_STATUS (*build)(const char*, uint16_t, HBA_NAME*);
        const char* host;
        uint16_t tcpPort;
        RM_STATUS status;
        HBA_NAME address;  // kind of host, 0, TCP port (lower byte first), IPv4 address
    } cases[] = {
        {RM_RemoteOOBHostAddr, "both", DEFAULT, RM_STATUS_OK, {{HOST_OUT_OF_BAND, 0, 0x25, 0x5B, 10, 1, 2, 3}}},
        {RM_RemoteCimHostAddr, "both", DEFAULT, RM_STATUS_OK, {{HOST_CIM, 0, 0x64, 0x17, 10, 1, 2, 3}}},
        {RM_RemoteOOBHostAddr, "192.168.0.9", 1024, RM_STATUS_OK, {{HOST_OUT_OF_BAND, 0, 0, 4, 192, 168, 0, 9}}},
        {RM_RemoteOOBHostAddr, "both", 65535, RM_STATUS_OK, {{HOST_OUT_OF_BAND, 0, 0xFF, 0xFF, 10, 1, 2, 3}}},
        // TCP ports up to 1023 are reserved.
        {RM_RemoteOOBHostAddr, "both", 1023, RM_STATUS_ERROR_INVALID_ARG, {}},
        {RM_RemoteCimHostAddr, "both", 1, RM_STATUS_ERROR_INVALID_ARG, {}},
        // These hosts have no IPv4 address.
        {RM_RemoteOOBHostAddr, "only6", DEFAULT, RM_STATUS_ERROR_INVALID_ARG, {}},
        {RM_RemoteOOBHostAddr, "nobody.invalid", DEFAULT, RM_STATUS_ERROR_INVALID_ARG, {}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << "host " << row.host << ", TCP port " << row.tcpPort);
        HBA_NAME address{};
        EXPECT_EQ(row.build(row.host, row.tcpPort, &address), row.status);
        EXPECT_EQ(address, row.address);
    }
}

TEST_F(HostAddressesTest, ConvertsIpv4AndIpv6AddressesToIpInfos)
{
    constexpr uint16_t DEFAULT = 0, RESERVED = 1023;  // TCP ports

    // The address of an agent. The whole record must be filled, also the spare field.
    RM_IP_INFO info{.spare = 9};
    EXPECT_EQ(RM_RemoteOOBHostAddrV2("2001:db8::5", DEFAULT, &info), RM_STATUS_OK);
    const RM_IP_INFO agentInfo{
        .address = {0x20, 0x01, 0x0D, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5}, .port = 23333, .flags = RM_IP_V6};
    EXPECT_EQ(formatIpInfo(info), formatIpInfo(agentInfo));

    // The address of a CIM server
    EXPECT_EQ(RM_RemoteCimHostAddrV2("10.1.2.3", DEFAULT, &info), RM_STATUS_OK);
    const RM_IP_INFO cimInfo{.address = {10, 1, 2, 3}, .port = 5988, .flags = RM_IP_CIM};
    EXPECT_EQ(formatIpInfo(info), formatIpInfo(cimInfo));

    // A reserved TCP port, and a host name without an address
    EXPECT_EQ(RM_RemoteOOBHostAddrV2("10.1.2.3", RESERVED, &info), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_RemoteOOBHostAddrV2("nobody.invalid", DEFAULT, &info), RM_STATUS_ERROR_INVALID_ARG);

    // RM_Str2Net6() converts only the IP address, and sets the TCP port to 0.
    EXPECT_EQ(RM_Str2Net6("nobody.invalid", &info), OOB_UNRESOLVED);
    EXPECT_EQ(RM_Str2Net6("10.1.2.3", &info), RM_STATUS_OK);
    EXPECT_EQ(info.port, 0);

    // A program can add an address to a table, and receives an HBA_NAME with its id in the table. This is necessary for
    // IPv6 addresses, for which an HBA_NAME is too short, but it also works for IPv4 addresses.
    HBA_NAME host;
    EXPECT_EQ(RM_AddOOBAddressToLookupTable(&host, info), RM_STATUS_OK);
    EXPECT_EQ(host.wwn[1], HOST_IN_TABLE);
    EXPECT_EQ(RM_RemoveOOBAddrFromLookupTable(info), RM_STATUS_OK);
}

TEST_F(HostAddressesTest, ListsAddressesOfThisHost)
{
    RM_IP_INFO addresses[OOB_MAX_LOCAL_ADDRESSES];
    constexpr int UNUSED = 0;
    ASSERT_EQ(RizGetLocalHostAddrs(UNUSED, addresses), 2);

    // The addresses are 10.1.2.3 and 2001:db8::5, in any order.
    const bool isIpv6First = addresses[0].flags & RM_IP_V6;
    const RM_IP_INFO& ipv4 = isIpv6First ? addresses[1] : addresses[0];
    const RM_IP_INFO& ipv6 = isIpv6First ? addresses[0] : addresses[1];
    EXPECT_EQ(ipv4.address[0], 10) << "the first byte of 10.1.2.3";
    EXPECT_EQ(ipv6.address[15], 5) << "the last byte of 2001:db8::5";
}

TEST_F(HostAddressesTest, FormatsIpAddresses)
{
    // "::" replaces the first zeros of an IPv6 address, even if there is only one zero. If the address ends with these
    // zeros, the text ends with "::0".
    const struct {
        uint16_t groups[8];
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
        for (int i = 0; i < 8; ++i)
            storeBe(info.address + 2 * i, row.groups[i]);
        EXPECT_STREQ(RM_IPtoStrA(&info, text), row.text);
    }

    // An IPv4 address consists of the first four bytes.
    const RM_IP_INFO ipv4{.address = {255, 0, 10, 1, 9}};
    EXPECT_STREQ(RM_IPtoStrA(&ipv4, text), "255.0.10.1");
    wchar_t wideText[2] = L"x";
    EXPECT_STREQ(RM_IPtoStrW(&ipv4, wideText), L"") << "wide texts are not supported";
}

TEST_F(HostAddressesTest, ChangesTimeoutAndReuseOfConnections)
{
    constexpr int32_t TIMEOUT = 60;  // seconds
    EXPECT_EQ(RM_SetOOBTimeout(TIMEOUT), RM_STATUS_OK);

    // RM_OOBHandleCacheControl() replaces its argument, the new setting, by the previous setting. By default, the
    // library keeps its connections open. The first call changes this, and the second call restores the default.
    int32_t setting = 0;
    EXPECT_EQ(RM_OOBHandleCacheControl(&setting), RM_STATUS_OK);
    EXPECT_EQ(setting, OOB_CACHE_KEEP_OPEN) << "the previous setting must be returned";
    setting = OOB_CACHE_KEEP_OPEN;
    EXPECT_EQ(RM_OOBHandleCacheControl(&setting), RM_STATUS_OK);
    EXPECT_EQ(setting, 0) << "the previous setting must be returned";
}
