// run: simhost --scenario none --net reportanswers=10.78.0.1
//
// Tests with replies that contain data of no simulated adapter. Each test sends the bytes of the reply to the test
// agent, which then uses them for all requests with this opcode.
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfAnswers : public PlainReportTest {
protected:
    ReportOfAnswers()
    {
        agent.sendOrder("normal");
        writeHostList("10.78.0.2 # four\n");
    }
    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("reportanswers=10.78.0.2", "", "small_host.scn");
        return agent;
    }

    // Returns the first row of a section, without the name of the host.
    static std::string findFirstRow(const Document& csv, const std::string& section)
    {
        const std::string cells = csv.findCells(section + " row").at(0);
        return cells.substr(cells.find('|') + 1);
    }

    enum : uint32_t { BOOT_DISABLED, BOOT_ENABLED };  // values of BootBiosState

    static constexpr HBA_NAME PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x40, 0, 0}};
    const sim::TestAgent& agent = startedOnce();
};

TEST_F(ReportOfAnswers, ShowsEachAttributeInItsField)
{
    // The value of each text attribute is the number of its tag. The names of a port start with the last two digits of
    // their tag: the node name has tag 769 and starts with 69. Most counters contain the number of their tag.
    const std::vector<uint16_t> textTags = {516, 517, 519, 520, 521, 522, 525, 528, 529, 530, 533, 534,
                                            546, 548, 563, 564, 565, 566, 574, 575, 588, 589, 590};
    agent.sendOrder(formatAcceptOrder(opcodes::ADAPTER_ATTRIBUTES, makeAttributeBlock({{DeviceId, 0xE200},
                                                                                       {FamilyCode, 0x1234},
                                                                                       {BootBiosState, BOOT_ENABLED},
                                                                                       {HBATemperature, 0x505A55},
                                                                                       {FirmwareStatus, 4}},
                                                                                      textTags)));
    agent.sendOrder(formatAcceptOrder(opcodes::HOST_ATTRIBUTES, makeAttributeBlock({}, {257, 258, 260, 264})));
    agent.sendOrder(formatAcceptOrder(opcodes::PORT_ATTRIBUTES, makeAttributeBlock({{PortFcId, 0xAB},
                                                                                    {PortType, 21},
                                                                                    {PortState, 7},
                                                                                    {PortSupportedSpeed, 1},
                                                                                    {PortSpeed, 0x18},
                                                                                    {NumberofDiscoveredPorts, ~0u},
                                                                                    {CNAType, 3}},
                                                                                   {771, 781},
                                                                                   {{PortNodeWWN, "69"},
                                                                                    {PortWWN, "70"},
                                                                                    {PortFabricName, "83"},
                                                                                    {PortSupportedFc4Types, "76"},
                                                                                    {PortActiveFc4Types, "77"}})));
    std::map<uint16_t, uint64_t> counters;
    for (uint16_t tag = SecondsSinceLastReset; tag <= CnaStat1064; ++tag)
        counters[tag] = tag;
    counters[ReceiveF_BSY] = uint64_t(-1);
    counters[PrimitiveSeqTimeouts] = uint64_t(-2);
    agent.sendOrder(formatAcceptOrder(opcodes::PORT_STATISTICS, makeAttributeBlock(counters)));

    const Document csv = createReport(CSV), xml = createReport(XML);
    const std::string zeros = ":00:00:00:00:00:00:00", port = "516|70" + zeros + '|';
    std::string types = "76";
    for (int i = 1; i < 32; ++i)
        types += " 00";
    EXPECT_EQ(findFirstRow(csv, "HostInformation"), "|1|2|1|2|0|0|260|264|10.78.0.2");
    EXPECT_EQ(findFirstRow(csv, "AdapterInformation"),
              "516|Dovove|516|517|KZ40217001|520|E200|Warning. See the product documentation.|Degraded||0|||");
    EXPECT_EQ(findFirstRow(csv, "PortInformation"),
              port + "69" + zeros + "|83" + zeros +
                  "|534|00AB|533|525|522|Not Available|Point to Point|NIC|n/a|781|771|" + types +
                  "|Port Error|4 8 Gbit/sec");
    EXPECT_EQ(
        xml.findItems("/Port/Attributes").at(0).join({"BootVersion", "PortFCID", "DriverVersion", "FirmwareVersion"}),
        "534|00AB|533|522");
    EXPECT_EQ(findFirstRow(csv, "Firmware"), port + "522|528|529|530|548|546|564|566|574|588|589|590");
    EXPECT_EQ(xml.findCells("/Maintenance/Firmware").at(0), "522|528|574|588|589|590|564|566|546");
    EXPECT_EQ(findFirstRow(csv, "PortStatistics"),
              port +
                  "1030|1032|1034|1028|1036|1038|1040|1042|1044|1026|1048|1049|1046|1058|1031|"
                  "1033|1035|1029|1037|1039|1041|1043|1045|1027|1047|n/a|Not Available|1059");

    // For this family of adapters, the document shows other parts of the firmware.
    agent.sendOrder(
        formatAcceptOrder(opcodes::ADAPTER_ATTRIBUTES,
                          makeAttributeBlock({{DeviceId, 0xF100}, {BootBiosState, BOOT_ENABLED}}, textTags)));
    EXPECT_EQ(createReport(XML).findCells("/Maintenance/Firmware").at(0), "522|528|529|530|548|546");

    // The boot code is disabled, and the adapter has a model name in its product data (tag 537).
    agent.sendOrder(
        formatAcceptOrder(opcodes::ADAPTER_ATTRIBUTES,
                          makeAttributeBlock({{FamilyCode, 0xE200}, {BootBiosState, BOOT_DISABLED}}, {516, 534, 537})));
    EXPECT_THAT(createReport(CSV).findCells("PortInformation row", {"AdapterName", "BootVersion"}),
                Each("537|Disabled"));
}

TEST_F(ReportOfAnswers, ShowsEachPciRegisterInItsField)
{
    // Each byte of the standard header contains its offset. After the header, each word of 4 bytes contains its number.
    constexpr uint32_t HEADER_WORDS = 16, WORDS = 79;
    std::string registers = "00000000";
    for (uint32_t word = 0; word < WORDS; ++word)
        registers += hexDigits(word < HEADER_WORDS ? 0x03020100 + 0x04040404 * word : word - HEADER_WORDS, 4);
    agent.sendOrder(formatAcceptOrder(opcodes::PCI_REGISTERS, registers));

    const struct {
        uint32_t deviceId;
        std::vector<std::pair<int, int>>
            shownWords;  // the first and last word of each range that is shown after the header
    } devices[] = {
        {0xF900, {}},        {0xF980, {{0, 10}}},           {0xFA00, {{0, 11}}},
        {0xFD0D, {{0, 15}}}, {0xFE00, {{0, 13}, {48, 62}}}, {0xF100, {{0, 0}, {6, 18}, {21, 35}, {48, 62}}},
        {0xE200, {}},
    };
    for (const auto& [deviceId, shownWords] : devices) {
        agent.sendOrder(formatAcceptOrder(opcodes::ADAPTER_ATTRIBUTES,
                                          makeAttributeBlock({{DeviceId, deviceId}, {DiagVersion, 2}})));
        std::string expected =
            "0100|0302|0504|0706|08|09|0A|0B|0C|0D|0E|0F|13121110|17161514|1B1A1918|1F1E1D1C|23222120|"
            "27262524|2B2A2928|2D2C|2F2E|33323130|34|3C|3D|3E|3F";
        for (auto [word, last] : shownWords)
            while (word <= last)
                expected += '|' + hexDigits(uint64_t(word++), 4);
        EXPECT_THAT(findFirstRow(createReport(CSV), "Diagnostics"), testing::EndsWith(":00|" + expected))
            << std::hex << deviceId;
        EXPECT_THAT(createReport(XML).findCells("/PCIRegisters"), ElementsAre(expected, expected))
            << std::hex << deviceId;
    }
}

TEST_F(ReportOfAnswers, ContainsAllDriverParametersWithAnyNames)
{
    // The host has 160 parameters. One name contains characters with a meaning in CSV or XML, another fills its whole
    // field.
    constexpr size_t NAME_SIZE = 32;
    const std::string specialName = "1,\"<&\x01\xE9", longName(NAME_SIZE, 'x');
    std::string records = "00000000 00000000";
    for (uint32_t i = 0; i < 160; ++i) {
        std::string name = i == 1 ? specialName : i == 2 ? longName : 'p' + std::to_string(i);
        name.resize(NAME_SIZE);
        records += formatHex(name) + "00000001 00000002 00000003" + hexDigits(i - 1, 4) + formatHex(std::string(84, 0));
    }
    agent.sendOrder(formatAcceptOrder(opcodes::DRIVER_PARAMETERS, records));

    const Items rows = createReport(CSV).findItems("DriverParameters row");
    const Items elements = createReport(XML).findItems("/AdapterParameter");
    ASSERT_THAT(rows.at(0).cells, SizeIs(164)) << "four cells come before the parameters";
    ASSERT_THAT(elements.at(0).cells, SizeIs(160));
    EXPECT_EQ(rows[0].join({"p0", specialName, "p3", "p159"}), "ffffffff|0|2|158");
    EXPECT_EQ(elements[0].join({"p0", "_1__", "p3", "p159"}), "ffffffff|0|2|158");
    EXPECT_THAT(rows[0].cells[6].first, testing::MatchesRegex("x{31,32}"));
}

TEST_F(ReportOfAnswers, ShowsFieldsOfFlashProgramsWithoutControlCharacters)
{
    const auto formatField = [](std::string text) {
        text.resize(24);
        return formatHex(text);
    };
    // The list has two entries. All bytes of the second are 0xFF, up to its texts.
    const std::string entry = "000000A1 000000A2 000000A3 00000400 01000000 FFFFFFFF" + formatField("a\tb\xE9") +
                              "00000005" + formatField("type") + formatField("1.2");
    agent.sendOrder(formatAcceptOrder(
        opcodes::FLASH_PROGRAMS, "00000000 00000002" + entry + std::string(48, 'F') + formatHex(std::string(6276, 0))));

    const Texts entries = createReport(XML).findCells("/FlashContents/Entry");
    EXPECT_EQ(entries.at(0), "0|type|1.2|a b |01000000 FFFFFFFF|0x000000A3|1024|0x000000A1|0x000000A2|YES");
    EXPECT_EQ(entries.at(1), "1||||Not Available|0xFFFFFFFF|-1|0xFFFFFFFF|0xFFFFFFFF|NO");
}

TEST_F(ReportOfAnswers, ShowsEachSettingOfFcoeChipInItsField)
{
    std::string record = formatHex(std::string(32, 0));
    for (const uint32_t word : {0x01026103, 0, 0, 0, 1, 0, 0, 0, 1, 0x0C, 5, 2, 0, 2, 0x08, 6, 1, 0})
        record += hexDigits(word, 4);
    agent.sendOrder(formatAcceptOrder(opcodes::CHIP_SETTINGS, record));
    agent.sendOrder(formatAcceptOrder(opcodes::CHIP_ADDITIONAL_SETTINGS, "00000000 01000000 00000000 80000000"));
    // The reply contains three priority groups, but only two of them are valid.
    agent.sendOrder(formatAcceptOrder(opcodes::CHIP_PRIORITY_GROUPS,
                                      "00000000 00000003 00000001 00000002 00000002 A0A1A2A3 00000000 B0B1B2B3 00000000"
                                      "00000002 00000002 C0C1C2C3 00000000 D0D1D2D3 00000000" +
                                          formatHex(std::string(24, 0))));
    // FIP is enabled.
    agent.sendOrder(formatAcceptOrder(
        opcodes::CHIP_FIP,
        "00000000 00000001 01 1000000000000001 2000000000000002 03 02 0007 03EA" + formatHex(std::string(9, 0))));

    constexpr int PORTS = 2, ROWS_OF_PORT = 13;
    const Texts rows = createReport(CSV).findCells("CEE-KZ57444 Series row");
    ASSERT_THAT(rows, SizeIs(PORTS * ROWS_OF_PORT));
    EXPECT_THAT(
        Texts(rows.begin(), rows.begin() + ROWS_OF_PORT),
        ElementsAre("four|KZ16002|10:00:02:D0:F0:40:00:00|True|PFC|SP|6|5|Pfc_COS3||Access|Trunk|1.2a3|Pre-CEE|yes",
                    "group-0|group-1|group-2", "permanent-membership-current", "0xA0|0xA1|",
                    "permanent-membership-config", "0xC0|0xC1|", "Bandwidth-percent-current", "0xB0|0xB1|",
                    "Bandwidth-percent-config", "0xD0|0xD1|", "FIP",
                    "FIPMode|FIPMap|PrimaryFabricName|PrimarySwitchName|SuppAddMode|PrefAddMode|VlanID",
                    "Enabled||10:00:00:00:00:00:00:01|20:00:00:00:00:00:00:02|SPMA|FPMA|0x3EA"));

    // FIP is disabled. Then the record contains other fields.
    agent.sendOrder(
        formatAcceptOrder(opcodes::CHIP_FIP, "00000000 00000001 00 FF0EFC00 0007" + formatHex(std::string(25, 0))));
    EXPECT_THAT(createReport(XML).findCells("/DCB/FIP"),
                ElementsAre("Disabled|0x0EFC00|||||", "Disabled|0x0EFC00|||||"));
}

TEST_F(ReportOfAnswers, ContainsOtherVirtualPortsAndMachinesIfOneRequestFails)
{
    for (uint8_t number = 1; number <= 3; ++number)
        addVirtualPort(agent.host(), PORT, number);
    agent.sendOrder("adapterctl set 0 virtual-machines 3");
    agent.sendOrder("adapterctl set 1 virtual-machines 1");
    agent.sendOrder("adapterctl set 1 virtual-machine-unit 1");

    // The agent refuses the second request for the targets of a virtual port, and the second request for a virtual
    // machine.
    const auto reportWithFailures = [&](Format format) {
        const std::string statusAtByte120 = " 120 1";
        const std::pair<std::string, std::string> refusals[] = {
            {opcodes::VIRTUAL_PORT_TARGETS, formatRefuseOrder(opcodes::VIRTUAL_PORT_TARGETS) + statusAtByte120},
            {opcodes::VIRTUAL_MACHINE, formatRefuseOrder(opcodes::VIRTUAL_MACHINE)},
        };
        for (const auto& [opcode, refuseOrder] : refusals) {
            agent.sendOrder(refuseOrder);
            agent.sendOrder("after " + opcode + " 1");
            agent.sendOrder("times " + opcode + " 1");
        }
        return createReport(format);
    };
    const Document csv = reportWithFailures(CSV), xml = reportWithFailures(XML);
    const auto ports = ElementsAre("29:00:00:00:00:00:00:01|28:00:00:00:00:00:00:01|2|",
                                   "29:00:00:00:00:00:00:02|28:00:00:00:00:00:00:02||",
                                   "29:00:00:00:00:00:00:03|28:00:00:00:00:00:00:03|2|");
    const Texts titles = {"VportNodeWWN", "VportPortWWN", "NumberOfTargets", "VportName"};
    EXPECT_THAT(csv.findCells("VPorts row", titles), ports);
    EXPECT_THAT(xml.findCells("/VPort/VPort", titles), ports);
    EXPECT_THAT(xml.findCells("/Port/VM"),
                ElementsAre("Guest|1024|vm0|running", "Guest|3072|vm2|running", "Guest|1024|vm0|running"));
    EXPECT_THAT(csv.findCells("HostInformation row", {"NumberOfVPorts", "NumberOfVirtualMachines"}),
                ElementsAre("3|3"));

    // The virtual ports have two more targets. The first has 140 LUNs, each with an entry in the list of targets.
    agent.sendOrder("adapterctl add-target 0 50:00:00:00:00:00:00:01 140");
    agent.sendOrder("adapterctl add-target 0 50:00:00:00:00:00:00:02 1");
    EXPECT_THAT(createReport(XML).findCells("/VPort/VPort", {"NumberOfTargets"}), ElementsAre("4", "4", "4"));
}
