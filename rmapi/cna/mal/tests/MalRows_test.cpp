// Lists of nodes, the typed readers, and the texts behind them.
#include "rmapi/cna/mal/MalRows.h"

#include "common/HexText.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

using Reader = RM_STATUS (*)(int32_t, uint32_t, const MAL_PropertyItem*);

class MalRows : public MalOperations {
protected:
    // The status, and the first bytes of a field that held 0x55.
    std::string read(Reader reader, const char* name, size_t shown)
    {
        auto field = untouchedRecord<std::array<uint8_t, MAL_TEXT_SIZE>>();
        const MAL_PropertyItem item = {name, field.data()};
        const RM_STATUS status = reader(tag(PORT), 1, &item);
        return std::to_string(status) + " " + hexText(field.data(), shown);
    }

    uint32_t tags[MAL_MAX_INSTANCES];
    uint32_t count = MAL_MAX_INSTANCES;
};

}  // namespace

TEST_F(MalRows, EachListNamesItsNodes)
{
    const std::string target = std::string(INITIATOR) + "/Target2", profiles = "Bandcore3/ProfileManagement";
    const auto of = [&](auto list, std::string_view parent, auto... more) {
        count = MAL_MAX_INSTANCES;
        EXPECT_EQ(list(tag(parent), more..., &count, tags), 0u);
        std::string names;
        for (const uint32_t found : std::span(tags, count))
            names += service.root().tree().findByTag(int32_t(found))->name() + " ";
        return names;
    };
    EXPECT_EQ(of([](int32_t, auto... rest) { return MAL_EnumerateBandcores(rest...); }, ""),
              "Bandcore1 Bandcore3 Bandcore4 ");
    EXPECT_EQ(of(MAL_EnumerateHbas, OLDER_ADAPTER, 0),
              "PortDiscoveryAndConfiguration0 PortDiscoveryAndConfiguration2 ");
    EXPECT_EQ(of(MAL_EnumerateHbas, OLDER_ADAPTER, 1), "NICPhysicalHBA0 NICPhysicalHBA1 NICPhysicalHBA4 ");
    EXPECT_EQ(of(MAL_EnumerateHbas, OLDER_ADAPTER, 2), "iSCSIPhysicalHBA3 ");
    EXPECT_EQ(of(MAL_EnumerateHbas, ISCSI, 3), "LogicalHBA0 ");
    EXPECT_EQ(of(MAL_EnumerateTargets, INITIATOR), "Target2 Target5 ");
    EXPECT_EQ(of(MAL_EnumerateTargetSubGroup, target, 0), "TargetPortal0 ");
    EXPECT_EQ(of(MAL_EnumerateTargetSubGroup, target, 1), "Session0 ");
    EXPECT_EQ(of(MAL_EnumerateTargetSubGroup, target, 2), "LUN0 LUN3 ");
    EXPECT_EQ(of(MAL_EnumerateSendTargetPortals, INITIATOR), "SendTargetPortal1 ");
    EXPECT_EQ(of(MAL_EnumerateExtFatModules, OLDER_ADAPTER), "ExtFATModule0 ExtFATModule2 ExtFATModule7 ");
    EXPECT_EQ(of(MAL_EnumerateChannels, PORT), "Channel0 Channel1 Channel3 Channel6 ");
    EXPECT_EQ(of(MAL_EnumerateProfiles, NEWEST_ADAPTER), "Profile0 Profile1 Profile3 Profile4 Profile7 ");
    EXPECT_EQ(of(MAL_EnumerateProtocols, profiles + "/Profile3"), "Protocol0 Protocol2 ");
    EXPECT_EQ(of(MAL_EnumeratePMPorts, NEWEST_ADAPTER, "ActiveProfile"), "Port0 Port1 ");
    EXPECT_THAT(of(MAL_EnumeratePMPortFunctions, profiles + "/ActiveProfile/Port1"),
                testing::StartsWith("Function0 Function1 "));
}

TEST_F(MalRows, ListsThatFail)
{
    count = MAL_MAX_INSTANCES - 1;
    EXPECT_EQ(MAL_EnumerateBandcores(&count, tags), 29u);
    count = MAL_MAX_INSTANCES;
    EXPECT_EQ(MAL_EnumerateHbas(tag(OLDER_ADAPTER), 4, &count, tags), 21u);
    EXPECT_EQ(MAL_EnumerateTargetSubGroup(tag(OLDER_ADAPTER), -1, &count, tags), 21u);
    EXPECT_TRUE(service.calls().empty());

    int32_t instance = 0;
    EXPECT_EQ(MAL_TagToInstance(tag(OLDER_ADAPTER), "NICPhysicalHBA", tag(NIC), &instance), 0u);
    EXPECT_EQ(instance, 4);
    EXPECT_EQ(MAL_TagToInstance(tag(OLDER_ADAPTER), "NICPhysicalHBA", tag(PORT), &instance), 21u);

    service.injectFault({.verb = "refresh", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(MAL_EnumerateChannels(tag(PORT), &count, tags), 64u);
    hideName("NICPhysicalHBA1");
    EXPECT_EQ(MAL_EnumerateHbas(tag(OLDER_ADAPTER), 1, &count, tags), 114u);
    EXPECT_EQ(MAL_TagToInstance(tag(OLDER_ADAPTER), "NICPhysicalHBA", tag(NIC), &instance), 114u);
}

TEST_F(MalRows, WhatReadersMakeOfTexts)
{
    const struct {
        Reader reader;
        const char *name, *text;  // text null: the property is missing
        std::string expected;     // one byte more than the field has
    } cases[] = {
        {MAL_GetBoolProperties, "X", "Enabled", "0 0100000055"},
        {MAL_GetBoolProperties, "X", "cee", "0 0100000055"},
        {MAL_GetBoolProperties, "X", "FALSE", "0 0000000055"},
        {MAL_GetBoolProperties, "X", "CIN", "0 0000000055"},
        {MAL_GetBoolProperties, "X", "maybe", "0 0200000055"},
        {MAL_GetBoolProperties, "Missing", nullptr, "0 0200000055"},
        {MAL_GetHexProperties, "X", "0x1F", "0 1f00000055"},
        {MAL_GetHexProperties, "X", "10", "0 1000000055"},
        {MAL_GetHexProperties, "X", "N/A", "0 5555555555"},
        {MAL_GetHexProperties, "Missing", nullptr, "114 0000000055"},
        {MAL_GetHex64Properties, "X", "8877665544332211", "0 112233445566778855"},
        {MAL_GetIntProperties, "X", " -2 dB", "0 feffffff55"},
        {MAL_GetIntProperties, "X", "none", "0 0000000055"},
        {MAL_GetIntProperties, "ETO", "N/A", "0 ffffff0f55"},
        {MAL_GetIntProperties, "SessionTSIH", "N/A", "0 0000000055"},
        {MAL_GetInt64Properties, "X", "4294967298", "0 020000000100000055"},
        {MAL_GetInt64Properties, "DefaultETO", "N/A", "0 ffffff0f0000000055"},
        {MAL_GetIpAddrProperties, "X", "10.1.2.259.7", "0 0a01020355"},
        {MAL_GetIpAddrProperties, "X", "10.1.2", "0 0000000055"},
        {MAL_GetIpAddrProperties, "X", "x.1.2.3", "0 0000000055"},
        {MAL_GetIpAddrProperties, "X", "", "0 0000000055"},
        {MAL_GetMacAddrProperties, "X", "00-11-2:zz:445:5f", "0 00110200445f55"},
        {MAL_GetMacAddrProperties, "X", "00-11-22", "1 55555555555555"},
        {MAL_GetMacAddrProperties, "Missing", nullptr, "114 00000000000055"},
        {MAL_GetMacAddrProperties, "MACAddress", nullptr, "0 00000000000055"},
        {MAL_GetIpV6AddrProperties, "X", "fe80::1%a", "0 fe800000000000000000000000000001" + hexText("fe80::1%a", 10)},
        {MAL_GetIpV6AddrProperties, "X", "::", "0 " + std::string(32, '0') + hexText("Not Available", 14)},
        {MAL_GetStringProperties, "X", "ab", "0 61620055"},
        {MAL_GetStringProperties, "Missing", nullptr, "114 0055"},
        {MAL_GetStringProperties, "LogicalLinkStatus", nullptr, "0 " + hexText("n/a", 4)},
        {MAL_GetStringProperties, "LUNSize", nullptr, "0 " + hexText("Not Available", 14)},
    };
    for (const auto& [reader, name, text, expected] : cases) {
        if (text)
            service.at(PORT).set(name, text);
        EXPECT_EQ(read(reader, name, (expected.size() - expected.find(' ')) / 2), expected)
            << name << (text ? text : "");
    }
}

TEST_F(MalRows, ABusyAdapterEndsAListOtherFailuresDoNot)
{
    int32_t first = 7, second = 7;
    const MAL_PropertyItem items[] = {{"PortName", &first}, {"DACCableLength", &second}};
    failAsBusy("PortName");
    EXPECT_EQ(MAL_GetIntProperties(tag(PORT), 2, items), 64u);
    EXPECT_EQ(second, 7);
    EXPECT_EQ(read(MAL_GetBoolProperties, "PortName", 4), "64 02000000");
    EXPECT_EQ(read(MAL_GetMacAddrProperties, "PortName", 6), "64 000000000000");

    hideName("PortName");
    EXPECT_EQ(MAL_GetIntProperties(tag(PORT), 2, items), 114u);
    EXPECT_EQ(second, 3);
}

TEST(MalTexts, Ipv6Addresses)
{
    const std::string none = "0000:0000:0000:0000:0000:0000:0000:0000";
    const std::pair<std::string, std::string> cases[] = {{"fe80::1", "fe80:0000:0000:0000:0000:0000:0000:0001"},
                                                         {"::1:2", "0000:0000:0000:0000:0000:0000:0001:0002"},
                                                         {"Ab::", "00ab:0000:0000:0000:0000:0000:0000:0000"},
                                                         {"1:2:3:4:5:6:7:8", "0001:0002:0003:0004:0005:0006:0007:0008"},
                                                         {"1:2:3:4:5:6::8", "0001:0002:0003:0004:0005:0006:0000:0008"},
                                                         {"1::2::3", none},
                                                         {"1:::3", none},
                                                         {"1:2:3", none},
                                                         {"12345::1", none},
                                                         {"1:2:3:4::5:6:7:8", none},
                                                         {"1:2:3:4:5:6:7:8:9", none},
                                                         {"N/A", none},
                                                         {"", none}};
    for (auto [text, expected] : cases) {
        auto bytes = untouchedRecord<std::array<uint8_t, 16>>();
        char shown[40];
        MAL_IPv6_StrToBin(text.data(), bytes.data());
        EXPECT_EQ(Ipv6AddressToString(bytes.data(), shown), 39);
        EXPECT_EQ(shown, expected) << text;
    }
    for (const char* text : {"10.0.0.1", "1...", "192.168.100.200", "1.2.3.4567x"})
        EXPECT_TRUE(IsIpv4(text)) << text;
    for (const char* text : {"10.0.0.1.5", "fe80::1", "a.b.c.d", "1234.1.1.1", "", static_cast<const char*>(nullptr)})
        EXPECT_FALSE(IsIpv4(text));
}

TEST(MalTexts, Bytes)
{
    uint8_t bytes[4] = {9, 9, 9, 9};
    uint32_t length = 2;
    EXPECT_EQ(MAL_StrToByteArray(bytes, "ab3gc", &length), 7u);
    EXPECT_EQ(length, 3u);
    EXPECT_EQ(hexText(bytes, 4), "09090909");
    EXPECT_EQ(MAL_StrToByteArray(bytes, "ab3gc", &length), 0u);
    EXPECT_EQ(hexText(bytes, 4), "ab030c09");
    length = 1537;
    EXPECT_EQ(MAL_StrToByteArray(bytes, "ab", &length), 4u);
}
