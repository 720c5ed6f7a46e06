// CTest runs this file on a simulated host.
#include "common/HostAddress.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "common/HexText.h"

TEST(HostAddress, RecognizesIpAddresses)
{
    enum Form { IPV4, IPV6, NONE };
    const struct {
        const char* text;
        Form form;
        bool isPossibleAddress;  // whether the user probably meant an IP address
    } rows[] = {
        // Only the form of an IPv4 address is checked: three dots, and at most three digits before each of them.
        {"10.1.1.1", IPV4, true},
        {"300.1.1.1", IPV4, true},
        {"1..2.3", IPV4, true},
        {"1.2.3.", IPV4, true},
        {"1.2.3.4567", IPV4, true},
        {"1.2.3", NONE, true},
        {"1.2.3.4.5", NONE, true},
        {"1234.1.1.1", NONE, true},

        // IPv6 addresses have two to seven colons, and at most four digits before each of them.
        {"::", IPV6, true},
        {"1:2", NONE, false},
        {"fe80::1%2", IPV6, true},
        {"1:2:3:4:5:6:7:8:9", NONE, true},
        {"12345::1", NONE, true},

        // A name is possibly a mistyped address if it has three parts that all look like numbers, or at least four
        // parts, two of which look like numbers. "n1" also looks like a number.
        {"host.example", NONE, false},
        {"alpha.beta.gamma", NONE, false},
        {"10.20.host", NONE, false},
        {"n1.n2.example.com", NONE, true},
        {"n1.lab.example.com", NONE, false},
        {"", NONE, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        EXPECT_EQ(RIZ_IsIpv4(row.text), row.form == IPV4);
        EXPECT_EQ(RIZ_IsIpv6(row.text), row.form == IPV6);
        EXPECT_EQ(RIZ_IsPossibleIpAddress(row.text), row.isPossibleAddress);
    }
}

TEST(HostAddress, ShortensIpv6Addresses)
{
    const struct {
        const char *text, *compressed;
    } rows[] = {
        // Leading zeros are removed. The first sequence of at least two zeros is written as "::", even if another one
        // is longer.
        {"2001:0db8:0000:0000:0000:0000:0000:0001", "2001:db8::1"},
        {"0:0:0:0:0:0:0:1", "::1"},
        {"1:0:0:2:0:0:0:3", "1::2:0:0:0:3"},
        {"1:0:0:2:0:0:0:0", "1::2:0:0:0:0"},
        {"0:1:0:0:0:0:0:2", "0:1::2"},
        // An address does not end with "::", but with "::0".
        {"2001:db8:0:0:0:0:0:0", "2001:db8::0"},
        {"::", "::0"},
        // An address can contain "::" only once.
        {"1:0:2::3", "1:0:2::3"},
        {"1:0::0:2", "1::2"},
        {"0:0:1::2", "0:0:1::2"},
        // The zone after "%" remains, and other texts do not change.
        {"fe80::0010%2", "fe80::10%2"},
        {"host", "host"},
    };
    for (const auto& row : rows) {
        char text[64];
        strcpy(text, row.text);
        RIZ_CompressIPv6Address(text);
        EXPECT_STREQ(text, row.compressed) << row.text;
    }
}

TEST(HostAddress, RecognizesTheLocalHost)
{
    constexpr char NAME[] = "Thishost";
    ASSERT_EQ(sethostname(NAME, strlen(NAME)), 0);
    std::ofstream("/etc/hosts") << "10.1.2.3 Thishost\n2001:db8::1:0:0:5 Thishost\nfe80::1 Thishost\n10.1.2.4 other\n";
    const struct {
        const char* text;
        bool isLocal;
    } rows[] = {
        // Names
        {"LOCALHOST", true},
        {"thishost", true},
        {"other", false},
        {"", false},
        // IPv4 addresses. All addresses that begin with 127 belong to the local host, but only 127.0.0.1 is recognized.
        {"127.0.0.1", true},
        {"127.0.0.2", false},
        {"10.1.2.3", true},
        {"10.1.2.4", false},
        // IPv6 addresses, also in another notation than in /etc/hosts
        {"::1", true},
        {"2001:0DB8:0:0:1:0:0:5", true},
        {"2001:db8:0:0:1::5", true},
        {"2001:db8::1:0:0:6", false},
        // The addresses in /etc/hosts have no zone, which is the same as the zone 0.
        {"fe80::1", true},
        {"fe80::1%0", true},
        {"fe80::1%2", false},
    };
    for (const auto& row : rows)
        EXPECT_EQ(RIZ_IsLocalHostAddress(row.text), row.isLocal) << row.text;
    EXPECT_EQ(RIZ_IsLocalHostAddress(nullptr), false);

    // Any host is valid if its name can be resolved.
    EXPECT_EQ(RIZ_ValidateHostAddress("other"), true);
    EXPECT_EQ(RIZ_ValidateHostAddress("no.such.host.invalid"), false);
    EXPECT_EQ(RIZ_ValidateHostAddress(nullptr), false);
}

TEST(HostAddress, ConvertsAddressesToBytes)
{
    // Behind the buffer for the address, there is one more byte, which must not change.
    constexpr int SIZE = 16, IPV4_SIZE = 4, SUCCESS = 1, FAILURE = 0;
    uint8_t address[SIZE + 1];
    memset(address, 0xEE, sizeof address);
    int isIpv6 = -1;

    // An IPv4 address uses the first 4 bytes, and the other bytes become 0.
    ASSERT_EQ(RIZ_HostAddrStrToIPAddr("10.1.2.3", address, SIZE, &isIpv6), SUCCESS);
    EXPECT_EQ(isIpv6, false);
    EXPECT_EQ(hexText(address, sizeof address, " "), "0a 01 02 03 00 00 00 00 00 00 00 00 00 00 00 00 ee");

    ASSERT_EQ(RIZ_HostAddrStrToIPAddr("2001:db8::5", address, SIZE, &isIpv6), SUCCESS);
    EXPECT_EQ(isIpv6, true);
    EXPECT_EQ(hexText(address, sizeof address, " "), "20 01 0d b8 00 00 00 00 00 00 00 00 00 00 00 05 ee");

    // The buffer is too small for the address. Its old content must be removed.
    EXPECT_EQ(RIZ_HostAddrStrToIPAddr("2001:db8::5", address, IPV4_SIZE, &isIpv6), FAILURE);
    EXPECT_EQ(hexText(address, IPV4_SIZE, " "), "00 00 00 00");
    EXPECT_EQ(RIZ_HostAddrStrToIPAddr("10.1.2.3", address, IPV4_SIZE - 1, &isIpv6), FAILURE);

    EXPECT_EQ(RIZ_HostAddrStrToIPAddr("no.such.host.invalid", address, SIZE, &isIpv6), FAILURE);
}
