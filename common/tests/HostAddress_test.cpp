// run: simhost
#include "common/HostAddress.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "common/Bytes.h"

TEST(HostAddress, TellsKindsOfAddresses)
{
    const struct {
        const char* text;
        int ipv4, ipv6, possible;
    } cases[] = {
        {"10.1.1.1", 1, 0, 1},   {"300.1.1.1", 1, 0, 1},         {"1..2.3", 1, 0, 1},
        {"1.2.3.", 1, 0, 1},     {"1.2.3.4567", 1, 0, 1},        {"1.2.3", 0, 0, 1},
        {"1.2.3.4.5", 0, 0, 1},  {"1234.1.1.1", 0, 0, 1},        {"::", 0, 1, 1},
        {"1:2", 0, 0, 0},        {"fe80::1%2", 0, 1, 1},         {"1:2:3:4:5:6:7:8:9", 0, 0, 1},
        {"12345::1", 0, 0, 1},   {"host.example", 0, 0, 0},      {"alpha.beta.gamma", 0, 0, 0},
        {"10.20.host", 0, 0, 0}, {"n1.n2.example.com", 0, 0, 1}, {"n1.lab.example.com", 0, 0, 0},
        {"", 0, 0, 0},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(RIZ_IsIpv4(row.text), row.ipv4) << row.text;
        EXPECT_EQ(RIZ_IsIpv6(row.text), row.ipv6) << row.text;
        EXPECT_EQ(RIZ_IsPossibleIpAddress(row.text), row.possible) << row.text;
    }
}

TEST(HostAddress, CompressesIpv6)
{
    const struct {
        const char *text, *compressed;
    } cases[] = {
        {"2001:0db8:0000:0000:0000:0000:0000:0001", "2001:db8::1"},
        {"0:0:0:0:0:0:0:1", "::1"},
        {"1:0:0:2:0:0:0:3", "1::2:0:0:0:3"},
        {"2001:db8:0:0:0:0:0:0", "2001:db8::0"},
        {"1:0:0:2:0:0:0:0", "1::2:0:0:0:0"},
        {"1:0:2::3", "1:0:2::3"},  // what is shortened stays so: the address must not change
        {"1:0::0:2", "1::2"},
        {"0:1:0:0:0:0:0:2", "0:1::2"},
        {"0:0:1::2", "0:0:1::2"},
        {"::", "::0"},
        {"fe80::0010%2", "fe80::10%2"},
        {"host", "host"},
    };
    for (const auto& row : cases) {
        char text[64];
        copyText(text, row.text);
        RIZ_CompressIPv6Address(text);
        EXPECT_STREQ(text, row.compressed) << row.text;
    }
}

TEST(HostAddress, KnowsThisMachine)
{
    ASSERT_EQ(sethostname("Thishost", 8), 0);
    std::ofstream("/etc/hosts") << "10.1.2.3 Thishost\n2001:db8::1:0:0:5 Thishost\nfe80::1 Thishost\n10.1.2.4 other\n";
    const struct {
        const char* text;
        int local;
    } cases[] = {
        {"LOCALHOST", 1},
        {"thishost", 1},
        {"127.0.0.1", 1},
        {"127.0.0.2", 0},
        {"::1", 1},
        {"10.1.2.3", 1},
        {"10.1.2.4", 0},
        {"other", 0},
        {"2001:0DB8:0:0:1:0:0:5", 1},
        {"2001:db8:0:0:1::5", 1},
        {"2001:db8::1:0:0:6", 0},
        {"fe80::1%0", 1},
        {"fe80::1%2", 0},
        {"fe80::1", 1},
        {"", 0},
    };
    for (const auto& row : cases)
        EXPECT_EQ(RIZ_IsLocalHostAddress(row.text), row.local) << row.text;
    EXPECT_EQ(RIZ_IsLocalHostAddress(nullptr), 0);

    EXPECT_EQ(RIZ_ValidateHostAddress("other"), 1);
    EXPECT_EQ(RIZ_ValidateHostAddress("no.such.host.invalid"), 0);
    EXPECT_EQ(RIZ_ValidateHostAddress(nullptr), 0);
}

TEST(HostAddress, ConvertsToBytes)
{
    uint8_t address[17];
    int ipv6 = -1;
    memset(address, 0xEE, sizeof address);
    ASSERT_EQ(RIZ_HostAddrStrToIPAddr("10.1.2.3", address, 16, &ipv6), 1);
    EXPECT_EQ(ipv6, 0);
    EXPECT_EQ(std::string(address, address + 17), std::string("\x0A\1\2\3\0\0\0\0\0\0\0\0\0\0\0\0\xEE", 17));

    ASSERT_EQ(RIZ_HostAddrStrToIPAddr("2001:db8::5", address, 16, &ipv6), 1);
    EXPECT_EQ(ipv6, 1);
    EXPECT_EQ(std::string(address, address + 17), std::string("\x20\1\x0D\xB8\0\0\0\0\0\0\0\0\0\0\0\5\xEE", 17));

    EXPECT_EQ(RIZ_HostAddrStrToIPAddr("2001:db8::5", address, 4, &ipv6), 0);
    EXPECT_EQ(loadLe<uint32_t>(address), 0u);
    EXPECT_EQ(RIZ_HostAddrStrToIPAddr("10.1.2.3", address, 3, &ipv6), 0);
    EXPECT_EQ(RIZ_HostAddrStrToIPAddr("no.such.host.invalid", address, 16, &ipv6), 0);
}
