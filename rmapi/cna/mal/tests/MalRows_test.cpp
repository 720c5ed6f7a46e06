// Tests the lists of nodes, the functions that read typed properties, and the conversion of texts.
#include "rmapi/cna/mal/MalRows.h"

#include "common/HexText.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

using Reader = RM_STATUS (*)(int32_t, uint32_t, const MAL_PropertyItem*);

// A status, and bytes as hexadecimal digits.
using StatusAndBytes = std::pair<RM_STATUS, std::string>;

class MalRows : public MalOperations {
protected:
    // Reads a property of a port into a field that is filled with 0x55. Returns the status and the first `byteCount`
    // bytes of the field.
    StatusAndBytes read(Reader reader, const char* name, size_t byteCount)
    {
        auto field = createRecordFilledWith0x55<std::array<uint8_t, MAL_TEXT_SIZE>>();
        constexpr uint32_t COUNT = 1;
        const MAL_PropertyItem item = {name, field.data()};
        const RM_STATUS status = reader(tag(PORT), COUNT, &item);
        return {status, hexText(field.data(), byteCount)};
    }

    uint32_t tags[MAL_MAX_INSTANCES];
    uint32_t count = MAL_MAX_INSTANCES;
};

}  // namespace

TEST_F(MalRows, EachMalEnumerateFunctionListsAllNodesOfOneType)
{
    // Calls a function that lists tags. Returns the names of the nodes with these tags.
    const auto listNames = [&](auto enumerate, std::string_view parent, auto... arguments) {
        count = MAL_MAX_INSTANCES;
        EXPECT_EQ(enumerate(tag(parent), arguments..., &count, tags), RM_STATUS_OK);
        std::string names;
        for (const uint32_t nodeTag : std::span(tags, count))
            names += service.root().tree().findByTag(int32_t(nodeTag))->name() + " ";
        return names;
    };

    // MAL_EnumerateBandcores() does not need the tag of a parent node, unlike the other functions. listNames() always
    // passes this tag, so listControllers() ignores it.
    const auto listControllers = [](int32_t, auto... arguments) { return MAL_EnumerateBandcores(arguments...); };
    EXPECT_EQ(listNames(listControllers, ""), "Bandcore1 Bandcore3 Bandcore4 ");

    EXPECT_EQ(listNames(MAL_EnumerateHbas, OLDER_ADAPTER, MAL_PORT_CONFIGURATIONS),
              "PortDiscoveryAndConfiguration0 PortDiscoveryAndConfiguration2 ");
    EXPECT_EQ(listNames(MAL_EnumerateHbas, OLDER_ADAPTER, MAL_NIC_FUNCTIONS),
              "NICPhysicalHBA0 NICPhysicalHBA1 NICPhysicalHBA4 ");
    EXPECT_EQ(listNames(MAL_EnumerateHbas, OLDER_ADAPTER, MAL_ISCSI_FUNCTIONS), "iSCSIPhysicalHBA3 ");
    EXPECT_EQ(listNames(MAL_EnumerateHbas, ISCSI, MAL_LOGICAL), "LogicalHBA0 ");

    const std::string target = std::string(INITIATOR) + "/Target2";
    EXPECT_EQ(listNames(MAL_EnumerateTargets, INITIATOR), "Target2 Target5 ");
    EXPECT_EQ(listNames(MAL_EnumerateTargetSubGroup, target, MAL_TARGET_PORTALS), "TargetPortal0 ");
    EXPECT_EQ(listNames(MAL_EnumerateTargetSubGroup, target, MAL_SESSIONS), "Session0 ");
    EXPECT_EQ(listNames(MAL_EnumerateTargetSubGroup, target, MAL_LUNS), "LUN0 LUN3 ");
    EXPECT_EQ(listNames(MAL_EnumerateSendTargetPortals, INITIATOR), "SendTargetPortal1 ");

    EXPECT_EQ(listNames(MAL_EnumerateExtFatModules, OLDER_ADAPTER), "ExtFATModule0 ExtFATModule2 ExtFATModule7 ");
    EXPECT_EQ(listNames(MAL_EnumerateChannels, PORT), "Channel0 Channel1 Channel3 Channel6 ");

    const std::string profiles = "Bandcore3/ProfileManagement";
    EXPECT_EQ(listNames(MAL_EnumerateProfiles, NEWEST_ADAPTER), "Profile0 Profile1 Profile3 Profile4 Profile7 ");
    EXPECT_EQ(listNames(MAL_EnumerateProtocols, profiles + "/Profile3"), "Protocol0 Protocol2 ");
    EXPECT_EQ(listNames(MAL_EnumeratePMPorts, NEWEST_ADAPTER, "ActiveProfile"), "Port0 Port1 ");
    EXPECT_THAT(listNames(MAL_EnumeratePMPortFunctions, profiles + "/ActiveProfile/Port1"),
                testing::StartsWith("Function0 Function1 "));
}

TEST_F(MalRows, ListsOfNodesReportFailures)
{
    // The service is not called if the list is too small, or if the kind of the nodes is unknown.
    constexpr int UNKNOWN_KIND = 4, UNKNOWN_PART = -1;
    count = MAL_MAX_INSTANCES - 1;
    EXPECT_EQ(MAL_EnumerateBandcores(&count, tags), RM_STATUS_ERROR_SMALL_BUFFER);
    count = MAL_MAX_INSTANCES;
    EXPECT_EQ(MAL_EnumerateHbas(tag(OLDER_ADAPTER), UNKNOWN_KIND, &count, tags), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(MAL_EnumerateTargetSubGroup(tag(OLDER_ADAPTER), UNKNOWN_PART, &count, tags), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_TRUE(service.calls().empty());

    // MAL_TagToInstance() returns the number in the name of the node with this tag: 4 for "NICPhysicalHBA4". A port is
    // not a NIC function, so its tag is not found.
    int32_t instance = 0;
    EXPECT_EQ(MAL_TagToInstance(tag(OLDER_ADAPTER), "NICPhysicalHBA", tag(NIC), &instance), RM_STATUS_OK);
    EXPECT_EQ(instance, 4);
    EXPECT_EQ(MAL_TagToInstance(tag(OLDER_ADAPTER), "NICPhysicalHBA", tag(PORT), &instance),
              RM_STATUS_ERROR_PARAM_VALUE);

    // The adapter is busy when the service refreshes the list of channels.
    service.injectFault({.verb = "refresh", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(MAL_EnumerateChannels(tag(PORT), &count, tags), RM_STATUS_ERROR_HBA_BUSY);

    // The service cannot find one of the nodes, so the whole list fails.
    hideNameFromClients("NICPhysicalHBA1");
    EXPECT_EQ(MAL_EnumerateHbas(tag(OLDER_ADAPTER), MAL_NIC_FUNCTIONS, &count, tags), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(MAL_TagToInstance(tag(OLDER_ADAPTER), "NICPhysicalHBA", tag(NIC), &instance), RM_STATUS_ERROR_MAL);
}

TEST_F(MalRows, ConvertsTextsToTypedValues)
{
    // The service returns each property as a text. The library converts the text, and stores the value in a field that
    // is filled with 0x55.
    constexpr RM_STATUS OK = RM_STATUS_OK, MISSING = RM_STATUS_ERROR_MAL, MALFORMED = RM_STATUS_ERROR;
    const struct {
        Reader reader;
        const char *name, *text;  // the property; `text` is null if the property does not exist
        RM_STATUS status;
        // The first bytes of the field, as hexadecimal digits. Numbers are little-endian. The byte after a value must
        // remain 0x55.
        std::string bytes;
    } cases[] = {
        // Flags: 1 for yes, 0 for no, and 2 for an unknown state. "CEE" (1) and "CIN" (0) are two variants of the
        // protocol DCBX.
        {MAL_GetBoolProperties, "X", "Enabled", OK, "0100000055"},
        {MAL_GetBoolProperties, "X", "cee", OK, "0100000055"},
        {MAL_GetBoolProperties, "X", "FALSE", OK, "0000000055"},
        {MAL_GetBoolProperties, "X", "CIN", OK, "0000000055"},
        {MAL_GetBoolProperties, "X", "maybe", OK, "0200000055"},
        {MAL_GetBoolProperties, "Missing", nullptr, OK, "0200000055"},

        // Hexadecimal numbers. "N/A" (not available) is not a hexadecimal number, and does not change the field. This
        // differs from decimal numbers, which become 0.
        {MAL_GetHexProperties, "X", "0x1F", OK, "1f00000055"},
        {MAL_GetHexProperties, "X", "10", OK, "1000000055"},
        {MAL_GetHexProperties, "X", "N/A", OK, "5555555555"},
        {MAL_GetHexProperties, "Missing", nullptr, MISSING, "0000000055"},
        {MAL_GetHex64Properties, "X", "8877665544332211", OK, "112233445566778855"},

        // Decimal numbers. For the time-out ETO, "N/A" means the largest value.
        {MAL_GetIntProperties, "X", " -2 dB", OK, "feffffff55"},
        {MAL_GetIntProperties, "X", "none", OK, "0000000055"},
        {MAL_GetIntProperties, "ETO", "N/A", OK, "ffffff0f55"},
        {MAL_GetIntProperties, "SessionTSIH", "N/A", OK, "0000000055"},
        {MAL_GetInt64Properties, "X", "4294967298", OK, "020000000100000055"},
        {MAL_GetInt64Properties, "DefaultETO", "N/A", OK, "ffffff0f0000000055"},

        // IPv4 addresses. Each number is cut to one byte, so 259 becomes 3.
        {MAL_GetIpAddrProperties, "X", "10.1.2.259.7", OK, "0a01020355"},
        {MAL_GetIpAddrProperties, "X", "10.1.2", OK, "0000000055"},
        {MAL_GetIpAddrProperties, "X", "x.1.2.3", OK, "0000000055"},
        {MAL_GetIpAddrProperties, "X", "", OK, "0000000055"},

        // MAC addresses. Only the first two digits of a part count, so "445" becomes 44, and "zz" becomes 0. Only the
        // property "MACAddress" can be missing.
        {MAL_GetMacAddrProperties, "X", "00-11-2:zz:445:5f", OK, "00110200445f55"},
        {MAL_GetMacAddrProperties, "X", "00-11-22", MALFORMED, "55555555555555"},
        {MAL_GetMacAddrProperties, "Missing", nullptr, MISSING, "00000000000055"},
        {MAL_GetMacAddrProperties, "MACAddress", nullptr, OK, "00000000000055"},

        // IPv6 addresses: 16 bytes, and then the text of the property
        {MAL_GetIpV6AddrProperties, "X", "fe80::1%a", OK,
         "fe800000000000000000000000000001" + hexText("fe80::1%a", sizeof "fe80::1%a")},
        {MAL_GetIpV6AddrProperties, "X", "::", OK,
         std::string(32, '0') + hexText("Not Available", sizeof "Not Available")},

        // Texts. Some properties have a default text, and can be missing.
        {MAL_GetStringProperties, "X", "ab", OK, "61620055"},
        {MAL_GetStringProperties, "Missing", nullptr, MISSING, "0055"},
        {MAL_GetStringProperties, "LogicalLinkStatus", nullptr, OK, hexText("n/a", sizeof "n/a")},
        {MAL_GetStringProperties, "LUNSize", nullptr, OK, hexText("Not Available", sizeof "Not Available")},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(std::string(row.name) + (row.text ? " = " + std::string(row.text) : " does not exist"));
        if (row.text)
            service.at(PORT).set(row.name, row.text);
        constexpr size_t DIGITS_PER_BYTE = 2;
        EXPECT_EQ(read(row.reader, row.name, row.bytes.size() / DIGITS_PER_BYTE),
                  StatusAndBytes(row.status, row.bytes));
    }
}

TEST_F(MalRows, TheNextPropertiesAreReadUnlessTheAdapterIsBusy)
{
    // The adapter is busy when the first property is read, so the second property is not read.
    constexpr int32_t INITIAL_VALUE = 7;
    int32_t first = INITIAL_VALUE, second = INITIAL_VALUE;
    const MAL_PropertyItem items[] = {{"PortName", &first}, {"DACCableLength", &second}};
    makePropertyBusy("PortName");
    EXPECT_EQ(MAL_GetIntProperties(tag(PORT), 2, items), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(second, INITIAL_VALUE);

    // If the adapter is busy, a number keeps its value. But a flag becomes 2 (unknown state), and a MAC address becomes
    // zeros. Any property can be used, because its text is never read.
    constexpr size_t FLAG_SIZE = 4;
    EXPECT_EQ(read(MAL_GetBoolProperties, "PortName", FLAG_SIZE), StatusAndBytes(RM_STATUS_ERROR_HBA_BUSY, "02000000"));
    EXPECT_EQ(read(MAL_GetMacAddrProperties, "PortName", MAL_MAC_BYTES),
              StatusAndBytes(RM_STATUS_ERROR_HBA_BUSY, "000000000000"));

    // The first property does not exist. The second one is read nevertheless.
    hideNameFromClients("PortName");
    EXPECT_EQ(MAL_GetIntProperties(tag(PORT), 2, items), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(second, 3) << "the length of the cable of the simulated port";
}

TEST(MalTexts, ConvertsIpv6Addresses)
{
    // Each text is converted to bytes, and the bytes are converted to the long form of the address. If a text is not an
    // address, all bytes are 0.
    const std::string notAnAddress = "0000:0000:0000:0000:0000:0000:0000:0000";
    const std::pair<std::string, std::string> cases[] = {{"fe80::1", "fe80:0000:0000:0000:0000:0000:0000:0001"},
                                                         {"::1:2", "0000:0000:0000:0000:0000:0000:0001:0002"},
                                                         {"Ab::", "00ab:0000:0000:0000:0000:0000:0000:0000"},
                                                         {"1:2:3:4:5:6:7:8", "0001:0002:0003:0004:0005:0006:0007:0008"},
                                                         {"1:2:3:4:5:6::8", "0001:0002:0003:0004:0005:0006:0000:0008"},
                                                         {"1::2::3", notAnAddress},
                                                         {"1:::3", notAnAddress},
                                                         {"1:2:3", notAnAddress},
                                                         {"12345::1", notAnAddress},
                                                         {"1:2:3:4::5:6:7:8", notAnAddress},
                                                         {"1:2:3:4:5:6:7:8:9", notAnAddress},
                                                         {"N/A", notAnAddress},
                                                         {"", notAnAddress}};
    for (auto [text, expected] : cases) {
        auto bytes = createRecordFilledWith0x55<std::array<uint8_t, 16>>();
        char formatted[40];
        MAL_IPv6_StrToBin(text.data(), bytes.data());
        EXPECT_EQ(Ipv6AddressToString(bytes.data(), formatted), 39) << "the length of the text";
        EXPECT_EQ(formatted, expected) << text;
    }

    // The check for IPv4 addresses is only rough: it stops at the fourth digit of a number, and accepts the text if
    // there were three dots before.
    for (const char* text : {"10.0.0.1", "1...", "192.168.100.200", "1.2.3.4567x"})
        EXPECT_TRUE(IsIpv4(text)) << text;
    for (const char* text : {"10.0.0.1.5", "fe80::1", "a.b.c.d", "1234.1.1.1", "", static_cast<const char*>(nullptr)})
        EXPECT_FALSE(IsIpv4(text)) << (text ? text : "null");
}

TEST(MalTexts, ConvertsHexadecimalDigitsToBytes)
{
    // The text has 3 bytes: "ab", "3g" and "c". A number ends at an invalid digit, so "3g" is 3. The first call fails,
    // and stores the required size for the second call.
    uint8_t bytes[4] = {9, 9, 9, 9};
    uint32_t length = 2;
    EXPECT_EQ(MAL_StrToByteArray(bytes, "ab3gc", &length), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(length, 3u);
    EXPECT_EQ(hexText(bytes, 4), "09090909");
    EXPECT_EQ(MAL_StrToByteArray(bytes, "ab3gc", &length), RM_STATUS_OK);
    EXPECT_EQ(hexText(bytes, 4), "ab030c09");

    // The size of the buffer is above the limit.
    length = MAL_MAX_BYTE_ARRAY + 1;
    EXPECT_EQ(MAL_StrToByteArray(bytes, "ab", &length), RM_STATUS_ERROR_INVALID_ARG);
}
