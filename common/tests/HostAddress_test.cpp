// run: simhost
#include "common/HostAddress.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "common/Bytes.h"

TEST(HostAddress, RecognizesIpAddresses)
{
    const struct {
        const char* text;
        bool isIpv4, isIpv6, isPossibleAddress;
    } cases[] = {
        {"10.1.1.1", true, false, true},
        {"300.1.1.1", true, false, true},
        {"1..2.3", true, false, true},
        {"1.2.3.", true, false, true},
        {"1.2.3.4567", true, false, true},
        {"1.2.3", false, false, true},
        {"1.2.3.4.5", false, false, true},
        {"1234.1.1.1", false, false, true},
        {"::", false, true, true},
        {"1:2", false, false, false},
        {"fe80::1%2", false, true, true},
        {"1:2:3:4:5:6:7:8:9", false, false, true},
        {"12345::1", false, false, true},
        {"host.example", false, false, false},
        {"alpha.beta.gamma", false, false, false},
        {"10.20.host", false, false, false},
        {"n1.n2.example.com", false, false, true},
        {"n1.lab.example.com", false, false, false},
        {"", false, false, false},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(RIZ_IsIpv4(row.text), row.isIpv4) << row.text;
        EXPECT_EQ(RIZ_IsIpv6(row.text), row.isIpv6) << row.text;
        EXPECT_EQ(RIZ_IsPossibleIpAddress(row.text), row.isPossibleAddress) << row.text;
    }
}

TEST(HostAddress, ShortensIpv6Addresses)
{
    const struct {
        const char *text, *compressed;
    } cases[] = {
        {"2001:0db8:0000:0000:0000:0000:0000:0001", "2001:db8::1"},
        {"0:0:0:0:0:0:0:1", "::1"},
        {"1:0:0:2:0:0:0:3", "1::2:0:0:0:3"},
        {"2001:db8:0:0:0:0:0:0", "2001:db8::0"},
        {"1:0:0:2:0:0:0:0", "1::2:0:0:0:0"},
        {"1:0:2::3", "1:0:2::3"},  // an address can contain "::" only once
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

TEST(HostAddress, RecognizesTheLocalHost)
{
    constexpr char NAME[] = "Thishost";
    ASSERT_EQ(sethostname(NAME, strlen(NAME)), 0);
    std::ofstream("/etc/hosts") << "10.1.2.3 Thishost\n2001:db8::1:0:0:5 Thishost\nfe80::1 Thishost\n10.1.2.4 other\n";
    const struct {
        const char* text;
        bool isLocal;
    } cases[] = {
        {"LOCALHOST", true},
        {"thishost", true},
        {"127.0.0.1", true},
        {"127.0.0.2", false},
        {"::1", true},
        {"10.1.2.3", true},
        {"10.1.2.4", false},
        {"other", false},
        {"2001:0DB8:0:0:1:0:0:5", true},
        {"2001:db8:0:0:1::5", true},
        {"2001:db8::1:0:0:6", false},
        {"fe80::1%0", true},
        {"fe80::1%2", false},
        {"fe80::1", true},
        {"", false},
    };
    for (const auto& row : cases)
        EXPECT_EQ(RIZ_IsLocalHostAddress(row.text), row.isLocal) << row.text;
    EXPECT_EQ(RIZ_IsLocalHostAddress(nullptr), 0);

    // Names that can and cannot be resolved
    EXPECT_EQ(RIZ_ValidateHostAddress("other"), 1);
    EXPECT_EQ(RIZ_ValidateHostAddress("no.such.host.invalid"), 0);
    EXPECT_EQ(RIZ_ValidateHostAddress(nullptr), 0);
}

TEST(HostAddress, ConvertsAddressesToBytes)
{
    // The buffer has one byte more than the size that is passed. This byte must remain 0xEE.
    uint8_t address[17];
    int ipv6 = -1;
    memset(address, 0xEE, sizeof address);
    ASSERT_EQ(RIZ_HostAddrStrToIPAddr("10.1.2.3", address, 16, &ipv6), 1);
    EXPECT_EQ(ipv6, 0);
    EXPECT_EQ(std::string(address, address + 17), std::string("\x0A\1\2\3\0\0\0\0\0\0\0\0\0\0\0\0\xEE", 17));

    ASSERT_EQ(RIZ_HostAddrStrToIPAddr("2001:db8::5", address, 16, &ipv6), 1);
    EXPECT_EQ(ipv6, 1);
    EXPECT_EQ(std::string(address, address + 17), std::string("\x20\1\x0D\xB8\0\0\0\0\0\0\0\0\0\0\0\5\xEE", 17));

    // The buffer is too small for the address, or the name cannot be resolved.
    EXPECT_EQ(RIZ_HostAddrStrToIPAddr("2001:db8::5", address, 4, &ipv6), 0);

    EXPECT_EQ(loadLe<uint32_t>(address), 0u);
    EXPECT_EQ(RIZ_HostAddrStrToIPAddr("10.1.2.3", address, 3, &ipv6), 0);
    EXPECT_EQ(RIZ_HostAddrStrToIPAddr("no.such.host.invalid", address, 16, &ipv6), 0);
}
