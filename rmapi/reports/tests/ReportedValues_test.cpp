// CTest runs this file on a simulated host: --scenario none --net reportvalues=10.78.0.1
//
// Tests with values that no simulated adapter has. Each test defines the bytes of a reply, which the test agent then
// sends to all requests of one kind.
#include "rmapi/reports/tests/ReportTest.h"

class ReportedValues : public PlainReportTest {
protected:
    // The report shows one remote host with the name "four".
    ReportedValues()
    {
        agent.replyNormally();
        writeHostList("10.78.0.2 # four\n");
    }
    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("reportvalues=10.78.0.2", NO_SETUP, "small_host.scn");
        return agent;
    }

    // Makes the agent accept all requests with this opcode, and reply with this payload (in hexadecimal digits).
    void setReply(const std::string& opcode, const std::string& payload) const
    {
        agent.sendOrder(formatOrderToReplyWithPayload(opcode, payload));
    }

    enum : uint32_t { BOOT_DISABLED, BOOT_ENABLED };  // values of BootBiosState

    static constexpr HBA_NAME PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x40, 0, 0}};
    const sim::TestAgent& agent = startedOnce();
};

TEST_F(ReportedValues, ShowsEachAttributeInItsField)
{
    // The agent sends the attributes of three adapters, one after the other: a new one, an older one, and one with
    // disabled boot code.
    //
    // Each text attribute contains the number of its tag (see RmAttributes.h). So a failure shows which attribute is in
    // the wrong field.
    const std::vector<uint16_t> textsOfAdapter = {Model,
                                                  ModelDescription,
                                                  NodeSymbolicName,
                                                  HardwareVersion,
                                                  BootCodeVersion,
                                                  FirmwareVersion,
                                                  DriverName,
                                                  OperationalName,
                                                  Sli1FwName,
                                                  Sli2FwName,
                                                  DriverVersion,
                                                  BootBiosVersion,
                                                  KernelVersion,
                                                  Sli3FwName,
                                                  SpFwVersion,
                                                  SpFwName,
                                                  UlpFwVersion,
                                                  UlpFwName,
                                                  FCoEUniversalVersion,
                                                  FCoEx86BIOSVersion,
                                                  FCx86BIOSVersion,
                                                  FCEFIBIOSVersion,
                                                  FCFCODEVersion};
    // The device id decides which parts of the firmware a report shows. The family code decides the name of the
    // adapter. This family is unknown, so the report shows the model instead.
    constexpr uint32_t UNKNOWN_FAMILY = 0x1234, WARNING_TEMPERATURE = 0x505A55, DEGRADED = 4;
    setReply(opcodes::ADAPTER_ATTRIBUTES, makeAttributeBlock({{DeviceId, DIREZOV_G5},
                                                              {FamilyCode, UNKNOWN_FAMILY},
                                                              {BootBiosState, BOOT_ENABLED},
                                                              {HBATemperature, WARNING_TEMPERATURE},
                                                              {FirmwareStatus, DEGRADED}},
                                                             textsOfAdapter));
    setReply(opcodes::HOST_ATTRIBUTES,
             makeAttributeBlock({}, {ServerHostName, ServerRepositoryDir, RemoteManagerVersion, OperatingSystem}));

    // The values of names and bitmaps begin with the last two digits of their tag. For example, PortNodeWWN has the tag
    // 769, and its value begins with 69.
    constexpr uint32_t POINT_TO_POINT = 21, PORT_ERROR = 7, NIC = 3, NOT_AVAILABLE = ~0u;
    constexpr uint32_t SPEED_1G = 1, SPEED_4G_AND_8G = 0x18;
    setReply(opcodes::PORT_ATTRIBUTES, makeAttributeBlock({{PortFcId, 0xAB},
                                                           {PortType, POINT_TO_POINT},
                                                           {PortState, PORT_ERROR},
                                                           {PortSupportedSpeed, SPEED_1G},
                                                           {PortSpeed, SPEED_4G_AND_8G},
                                                           {NumberofDiscoveredPorts, NOT_AVAILABLE},
                                                           {CNAType, NIC}},
                                                          {PortSymbolicName, OSDeviceName},
                                                          {{PortNodeWWN, "69"},
                                                           {PortWWN, "70"},
                                                           {PortFabricName, "83"},
                                                           {PortSupportedFc4Types, "76"},
                                                           {PortActiveFc4Types, "77"}}));

    // Each counter contains the number of its tag. There are two exceptions, which contain the special values for a
    // missing counter.
    std::map<uint16_t, uint64_t> counters;
    for (uint16_t tag = SecondsSinceLastReset; tag <= CnaStat1064; ++tag)
        counters[tag] = tag;
    counters[ReceiveF_BSY] = uint64_t(-1);
    counters[PrimitiveSeqTimeouts] = uint64_t(-2);
    setReply(opcodes::PORT_STATISTICS, makeAttributeBlock(counters));

    const Document csv = createReport(CSV), xml = createReport(XML);
    const auto listFirstRow = [&](const std::string& section, const char* firstTitle) {
        return csv.findItems(section + " row").at(0).listFrom(firstTitle);
    };
    // The replies above do not contain the manufacturer, the serial number and a few other values. The report shows
    // those of the simulated host.
    EXPECT_THAT(listFirstRow("HostInformation", "HostId"),
                ElementsAre("HostId=", "NumberOfAdapters=1", "NumberOfAdapterPorts=2", "NumberOfFabrics=1",
                            "NumberOfTargetPorts=2", "NumberOfVPorts=0", "NumberOfVirtualMachines=0",
                            "ServerVersion=260", "OperatingSystem=264", "HostIPAddress=10.78.0.2"));
    EXPECT_THAT(
        listFirstRow("AdapterInformation", "AdapterName"),
        ElementsAre("AdapterName=516", "Manufacturer=Dovove", "Model=516", "Model Desc=517", "SerialNumber=KZ40217001",
                    "HardwareVersion=520", "DeviceId=E200", "HBA Temperature=Warning. See the product documentation.",
                    "FirmwareStatus=Degraded", "QEVEnabled=", "NumberofPersonalities=0",
                    "CurrentPersonality=", "ConfiguredPersonality=", "SupportedPersonalities="));

    // The first port
    const std::string zeros = ":00:00:00:00:00:00:00";
    std::string fc4Types = "76";  // a bitmap of 32 bytes, of which the reply sets only the first
    for (int i = 1; i < 32; ++i)
        fc4Types += " 00";
    EXPECT_THAT(listFirstRow("PortInformation", "AdapterName"),
                ElementsAre("AdapterName=516", "PortWWN=70" + zeros, "NodeWWN=69" + zeros, "FabricName=83" + zeros,
                            "BootVersion=534", "VPortFCID=00AB", "DriverVersion=533", "DriverName=525",
                            "FirmwareVersion=522", "DiscoveredPorts=Not Available", "PortType=Point to Point",
                            "CNAType=NIC", "PFCThrottle=n/a", "OSDeviceName=781", "SymbolicNodeName=771",
                            "SupportedFC4Types=" + fc4Types, "LinkStatus=Port Error", "LinkSpeed=4 8 Gbit/sec"));
    EXPECT_EQ(
        xml.findItems("/Port/Attributes").at(0).join({"BootVersion", "PortFCID", "DriverVersion", "FirmwareVersion"}),
        "534|00AB|533|522");

    // Its firmware
    EXPECT_THAT(listFirstRow("Firmware", "AdapterName"),
                ElementsAre("AdapterName=516", "PortWWN=70" + zeros, "CurrentVersion=522", "OperationalName=528",
                            "SLI-1Name=529", "SLI-2Name=530", "SLI-3Name=548", "KernelVersion=546",
                            "ServiceProcessorFWName=564", "ULPFWName=566", "FCUniversalBIOSVersion=574",
                            "FCx86BIOSVersion=588", "FCEFIBIOSVersion=589", "FCFCODEVersion=590"));
    EXPECT_THAT(xml.findItems("/Maintenance/Firmware").at(0).listFrom("CurrentVersion"),
                ElementsAre("CurrentVersion=522", "OperationalName=528", "FCUniversalBIOSVersion=574",
                            "FCx86BIOSVersion=588", "FCEFIBIOSVersion=589", "FCFCODEVersion=590",
                            "ServiceProcessorFWName=564", "ULPFWName=566", "KernelVersion=546"));

    // Its statistics
    EXPECT_THAT(
        listFirstRow("PortStatistics", "AdapterName"),
        ElementsAre("AdapterName=516", "PortWWN=70" + zeros, "TxFrames=1030", "TxWords=1032", "TxKBCount=1034",
                    "TxSequences=1028", "LIPCount=1036", "ErrorFrames=1038", "LinkFailures=1040", "LossOfSignal=1042",
                    "InvalidTxWords=1044", "ExCountOrig=1026", "ActiveXRIs=1048", "ReceiveP_BSY=1049",
                    "LinkTransitions=1046", "ElasticBufOverruns=1058", "RxFrames=1031", "RxWords=1033",
                    "RxKBCount=1035", "RxSequences=1029", "NOSCount=1037", "DumpedFrames=1039", "LossOfSync=1041",
                    "PrimSeqProtErrs=1043", "InvalidCRCs=1045", "ExCountResp=1027", "ActiveRPIs=1047",
                    "ReceiveF_BSY=n/a", "PrimitiveSeqTimeouts=Not Available", "ArbitrationTimeouts=1059"));

    // The second adapter is an older one. Its firmware consists of different parts, which the document must show.
    setReply(opcodes::ADAPTER_ATTRIBUTES,
             makeAttributeBlock({{DeviceId, PELLIX}, {BootBiosState, BOOT_ENABLED}}, textsOfAdapter));
    EXPECT_THAT(createReport(XML).findItems("/Maintenance/Firmware").at(0).listFrom("CurrentVersion"),
                ElementsAre("CurrentVersion=522", "OperationalName=528", "SLI-1Name=529", "SLI-2Name=530",
                            "SLI-3Name=548", "KernelVersion=546"));

    // The boot code of the third adapter is disabled, so its version is not shown. The model name (tag 537) replaces
    // the name of the family.
    setReply(opcodes::ADAPTER_ATTRIBUTES, makeAttributeBlock({{FamilyCode, DIREZOV_G5}, {BootBiosState, BOOT_DISABLED}},
                                                             {Model, BootBiosVersion, VpdModelName}));
    EXPECT_THAT(createReport(CSV).findCells("PortInformation row", {"AdapterName", "BootVersion"}),
                Each("537|Disabled"));
}

TEST_F(ReportedValues, ShowsEachPciRegisterInItsField)
{
    // Each byte of the standard header contains its offset. Each later register contains its number: 0, 1, 2 and so on.
    constexpr uint32_t HEADER_WORDS = 16, WORDS = 79;
    std::string registers = SUCCESS;
    for (uint32_t word = 0; word < HEADER_WORDS; ++word)
        registers += makeWords({0x03020100 + 0x04040404 * word});  // 03020100, 07060504 and so on
    for (uint32_t number = 0; number < WORDS - HEADER_WORDS; ++number)
        registers += makeWords({number});
    setReply(opcodes::PCI_REGISTERS, registers);

    // For all adapters, the documents show most registers of the header: the bytes 0 and 1 as 0100, and so on.
    const std::string header =
        "0100|0302|0504|0706|08|09|0A|0B|0C|0D|0E|0F|13121110|17161514|1B1A1918|1F1E1D1C|23222120|"
        "27262524|2B2A2928|2D2C|2F2E|33323130|34|3C|3D|3E|3F";

    // The registers after the header depend on the family of the adapter. The table contains the ranges of registers
    // that the documents must show for each family.
    constexpr uint32_t KETTIR = 0xFA00, OMBREL = 0xFD0D;
    struct Range {
        uint32_t first, last;
    };
    const struct {
        const char* title;
        uint32_t deviceId;
        std::vector<Range> shownRegisters;
    } families[] = {
        {"Draxil", DRAXIL, {}},
        {"Oskelt", OSKELT, {{0, 10}}},
        {"Kettir", KETTIR, {{0, 11}}},
        {"Ombrel", OMBREL, {{0, 15}}},
        {"Caskel", CASKEL, {{0, 13}, {48, 62}}},
        {"Pellix", PELLIX, {{0, 0}, {6, 18}, {21, 35}, {48, 62}}},
        {"Direzov", DIREZOV_G5, {}},
    };
    for (const auto& family : families) {
        SCOPED_TRACE(family.title);
        setReply(opcodes::ADAPTER_ATTRIBUTES,
                 makeAttributeBlock({{DeviceId, family.deviceId}, {DiagVersion, VERSION_WITH_ALL_REGISTERS}}));
        std::string expected = header;
        for (const Range& range : family.shownRegisters)
            for (uint32_t number = range.first; number <= range.last; ++number)
                expected += '|' + makeWords({number});

        // The first three cells of a row identify the port. In the XML document, each of the two ports has an element.
        const std::string row = createReport(CSV).findCells("Diagnostics row").at(0);
        EXPECT_THAT(row, testing::EndsWith(":00|" + expected));
        EXPECT_THAT(createReport(XML).findCells("/PCIRegisters"), ElementsAre(expected, expected));
    }
}

TEST_F(ReportedValues, ContainsAllDriverParametersWithAnyNames)
{
    // The host has 160 parameters. Most of them have names such as p0 and p1. One name contains characters with a
    // meaning in CSV or XML, and another name fills its whole field.
    constexpr uint32_t PARAMETERS = 160;
    constexpr size_t NAME_SIZE = 32, FLAGS_AND_HELP_SIZE = 84;
    const std::string specialName = "1,\"<&\x01\xE9", longName(NAME_SIZE, 'x');
    constexpr uint32_t UNUSED_WORD = 0;
    std::string records = SUCCESS + makeWords({UNUSED_WORD});
    for (uint32_t i = 0; i < PARAMETERS; ++i) {
        std::string name = 'p' + std::to_string(i);
        if (i == 1)
            name = specialName;
        if (i == 2)
            name = longName;
        name.resize(NAME_SIZE);
        const uint32_t lowest = 1, highest = 2, defaultValue = 3, current = i - 1;
        records +=
            formatHex(name) + makeWords({lowest, highest, defaultValue, current}) + makeZeros(FLAGS_AND_HELP_SIZE);
    }
    setReply(opcodes::DRIVER_PARAMETERS, records);

    // Both documents have a cell for each parameter. In the CSV document, four other cells come first.
    constexpr size_t OTHER_CELLS = 4;
    const Items rows = createReport(CSV).findItems("DriverParameters row");
    const Items elements = createReport(XML).findItems("/AdapterParameter");
    ASSERT_THAT(rows.at(0).cells, SizeIs(OTHER_CELLS + PARAMETERS));
    ASSERT_THAT(elements.at(0).cells, SizeIs(PARAMETERS));

    // The cells contain the current values. Each value is the index of the parameter minus 1. So the first value is -1,
    // which is 0xFFFFFFFF as an unsigned number.
    EXPECT_EQ(rows[0].join({"p0", specialName, "p3", "p159"}), "ffffffff|0|2|158");

    // In the XML document, the special name becomes "_1__": a name must not begin with a digit, and "_" replaces the
    // comma and \xE9.
    EXPECT_EQ(elements[0].join({"p0", "_1__", "p3", "p159"}), "ffffffff|0|2|158");

    const std::string& titleOfLongName = rows[0].cells[OTHER_CELLS + 2].first;
    // The long name leaves no space for a zero at its end. So the last of its 32 characters may be missing.
    EXPECT_THAT(titleOfLongName, testing::MatchesRegex("x{31,32}")) << "the last character may be missing";
}

TEST_F(ReportedValues, ShowsFieldsOfFlashProgramsWithoutControlCharacters)
{
    // The reply contains a list of 64 entries, even if fewer entries are used.
    constexpr size_t MAX_PROGRAMS = 64, ENTRY_SIZE = 100;
    const auto makeText = [](std::string text) {
        constexpr size_t FIELD_SIZE = 24;
        text.resize(FIELD_SIZE);
        return formatHex(text);
    };

    // In the second of the two entries, the six words before the texts are 0xFFFFFFFF, and the rest is 0. The report
    // shows the length as a signed number: -1.
    constexpr uint32_t COUNT = 2, NEXT = 0xA1, PREVIOUS = 0xA2, ADDRESS = 0xA3, LENGTH = 1024;
    constexpr uint32_t IS_WAKEUP_PROGRAM = 5;  // any number except 0 means that the adapter starts with this program
    const std::string programId = makeWords({0x01000000, 0xFFFFFFFF}), description = makeText("a\tb\xE9"),
                      type = makeText("type"), revision = makeText("1.2");
    const std::string firstEntry = makeWords({NEXT, PREVIOUS, ADDRESS, LENGTH}) + programId + description +
                                   makeWords({IS_WAKEUP_PROGRAM}) + type + revision;
    const std::string wordsOfSecondEntry = makeWords({~0u, ~0u, ~0u, ~0u, ~0u, ~0u});
    std::string list = firstEntry + wordsOfSecondEntry;
    list.resize(2 * MAX_PROGRAMS * ENTRY_SIZE, '0');  // each byte has two digits
    setReply(opcodes::FLASH_PROGRAMS, SUCCESS + makeWords({COUNT}) + list);

    const Items entries = createReport(XML).findItems("/FlashContents/Entry");
    EXPECT_THAT(entries.at(0).listFrom("Id"),
                ElementsAre("Id=0", "ProgramType=type", "Revision=1.2", "Description=a b ",
                            "ProgramID=01000000 FFFFFFFF", "StartAddress=0x000000A3", "Length=1024", "Next=0x000000A1",
                            "Previous=0x000000A2", "WakeupParameter=YES"));
    EXPECT_THAT(entries.at(1).listFrom("Id"),
                ElementsAre("Id=1", "ProgramType=", "Revision=", "Description=", "ProgramID=Not Available",
                            "StartAddress=0xFFFFFFFF", "Length=-1", "Next=0xFFFFFFFF", "Previous=0xFFFFFFFF",
                            "WakeupParameter=NO"));
}

TEST_F(ReportedValues, ShowsEachSettingOfFcoeChipInItsField)
{
    // Most settings of the chip have a stored value and a current value.
    constexpr uint32_t VERSION_1_2A3 = 0x01026103;  // the bytes 1, 2, 'a' and 3
    constexpr uint32_t AUTOMATIC = 1;
    constexpr uint32_t STANDARD_PAUSE = 1, PFC = 2;                    // kinds of flow control (pause types)
    constexpr uint32_t PRIORITY_3 = 1 << 3, PRIORITIES_2_AND_3 = 0xC;  // bitmaps
    constexpr uint32_t ACCESS_PORT = 1, TRUNK_PORT = 2;
    constexpr uint32_t STORED_FCOE_PRIORITY = 5, CURRENT_FCOE_PRIORITY = 6;
    constexpr uint32_t UNUSED = 0;
    const std::string general = makeWords({VERSION_1_2A3, UNUSED, UNUSED, UNUSED, AUTOMATIC, UNUSED, UNUSED, UNUSED});
    const std::string stored =
        makeWords({STANDARD_PAUSE, PRIORITIES_2_AND_3, STORED_FCOE_PRIORITY, TRUNK_PORT, UNUSED});
    const std::string current = makeWords({PFC, PRIORITY_3, CURRENT_FCOE_PRIORITY, ACCESS_PORT, UNUSED});
    constexpr size_t RECORD_OFFSET = 32;  // the reply contains the settings after this number of bytes
    setReply(opcodes::CHIP_SETTINGS, makeZeros(RECORD_OFFSET) + general + stored + current);

    // This reply contains the status, the version, the PFC flag and the DCBX mode. The version begins with its lowest
    // byte.
    constexpr uint32_t PRE_CEE = 0x80000000;
    setReply(opcodes::CHIP_ADDITIONAL_SETTINGS, SUCCESS + makeWords({0x01000000, 0, PRE_CEE}));

    // Three priority groups are stored, but the port uses only two of them. Agents send each of these numbers twice.
    // Each byte of the priorities and of the bandwidth belongs to a group.
    constexpr uint32_t GROUPS = 3, CURRENT_GROUPS = 2, IN_SYNC = 1;
    const auto makeGroups = [](uint32_t count, uint32_t priorities, uint32_t bandwidth) {
        return makeWords({count, count, priorities, 0, bandwidth, 0});
    };
    const auto setReplyWithGroups = [&](uint32_t storedCount) {
        const std::string currentGroups = makeGroups(CURRENT_GROUPS, 0xA0A1A2A3, 0xB0B1B2B3);
        const std::string storedGroups = makeGroups(storedCount, 0xC0C1C2C3, 0xD0D1D2D3);
        constexpr size_t UNUSED_FIELDS_SIZE = 24;  // the reply ends with fields that reports do not show
        setReply(opcodes::CHIP_PRIORITY_GROUPS,
                 SUCCESS + makeWords({GROUPS, IN_SYNC}) + currentGroups + storedGroups + makeZeros(UNUSED_FIELDS_SIZE));
    };
    setReplyWithGroups(GROUPS);

    // FIP is enabled (mode "01"). The record also contains the supported and the preferred type of addressing, and a
    // value whose meaning is not known.
    constexpr size_t FIP_RECORD_SIZE = 36;
    const auto makeFipReply = [](const std::string& mode, const std::string& fields) {
        std::string record = makeWords({1 /* version */}) + mode + fields;
        record.resize(2 * FIP_RECORD_SIZE, '0');  // each byte has two digits
        return SUCCESS + record;
    };
    const std::string fabricName = "1000000000000001", switchName = "2000000000000002";
    const std::string supportedAddressing = "03", preferredAddressing = "02", unknownValue = "0007", vlanId = "03EA";
    setReply(opcodes::CHIP_FIP, makeFipReply("01", fabricName + switchName + supportedAddressing + preferredAddressing +
                                                       unknownValue + vlanId));

    // Each port has 13 rows: one with settings, nine with the priority groups, and three with FIP.
    //
    // ConfigPPPPriority is empty, because reports show this setting only if it contains a single priority.
    constexpr int PORTS = 2, ROWS_OF_PORT = 13;
    const Items rows = createReport(CSV).findItems("CEE-KZ57444 Series row");
    ASSERT_THAT(rows, SizeIs(PORTS * ROWS_OF_PORT));
    EXPECT_THAT(
        rows[0].listFrom("HostName"),
        ElementsAre("HostName=four", "AdapterName=KZ16002", "PortWWN=10:00:02:D0:F0:40:00:00", "AutoSwitchConfig=True",
                    "CurrentPauseType=PFC", "ConfigPauseType=SP", "CurrentFCoEPriority=6", "ConfigFCoEPriority=5",
                    "CurrentPPPPriority=Pfc_COS3", "ConfigPPPPriority=", "CurrentUifPortType=Access",
                    "ConfigUifPortType=Trunk", "FirmwareRev=1.2a3", "DCBXMode=Pre-CEE", "DCBXSync=yes"));
    Texts otherRows;
    for (int i = 1; i < ROWS_OF_PORT; ++i)
        otherRows.push_back(rows[i].join());
    EXPECT_THAT(otherRows, ElementsAre("group-0|group-1|group-2",                        //
                                       "permanent-membership-current", "0xA0|0xA1|",     //
                                       "permanent-membership-config", "0xC0|0xC1|0xC2",  //
                                       "Bandwidth-percent-current", "0xB0|0xB1|",        //
                                       "Bandwidth-percent-config", "0xD0|0xD1|0xD2",     //
                                       "FIP",
                                       "FIPMode|FIPMap|PrimaryFabricName|PrimarySwitchName|SuppAddMode|PrefAddMode|"
                                       "VlanID",
                                       "Enabled||10:00:00:00:00:00:00:01|20:00:00:00:00:00:00:02|SPMA|FPMA|0x3EA"));

    // If the chip does not report the number of stored groups, the groups in use still have their stored values.
    constexpr size_t STORED_PRIORITIES = 5;  // the index of this row
    setReplyWithGroups(0);
    EXPECT_EQ(createReport(CSV).findItems("CEE-KZ57444 Series row").at(STORED_PRIORITIES).join(), "0xC0|0xC1|");

    // Now FIP is disabled (mode "00"). The record contains only the FC-MAP value, in the lower 24 bits of a word.
    setReply(opcodes::CHIP_FIP, makeFipReply("00", "FF0EFC00" + unknownValue));
    EXPECT_THAT(createReport(XML).findCells("/DCB/FIP"),
                ElementsAre("Disabled|0x0EFC00|||||", "Disabled|0x0EFC00|||||"));
}

TEST_F(ReportedValues, ContainsOtherVirtualPortsAndMachinesIfOneRequestFails)
{
    // The first port of the host has three virtual ports and three virtual machines. The virtual ports see the same two
    // targets as the port itself. The second port has one virtual machine.
    for (uint8_t number = 1; number <= 3; ++number)
        addVirtualPort(agent.host(), PORT, number);
    agent.sendOrder("adapterctl set 0 virtual-machines 3");
    agent.sendOrder("adapterctl set 1 virtual-machines 1");
    // Agents send 1, 2 or 4 bytes for each character of a virtual machine's texts. The texts of the first port use 4
    // bytes, those of the second port 1 byte.
    agent.sendOrder("adapterctl set 1 virtual-machine-unit 1");

    // The agent refuses the second request for the targets of a virtual port, and the second request for a virtual
    // machine.
    const auto refuseOnlySecondRequest = [&](const std::string& opcode, const std::string& statusInReply = "") {
        agent.sendOrder(formatRefuseOrder(opcode) + statusInReply);
        agent.sendOrder("after " + opcode + " 1");  // accept one request first
        agent.sendOrder("times " + opcode + " 1");  // then refuse one request
    };
    const auto createReportWithFailures = [&](Format format) {
        // Only this reply has a status word: RM_STATUS_ERROR (1), at byte 120.
        const std::string statusAtByte120 = " 120 1";
        refuseOnlySecondRequest(opcodes::VIRTUAL_PORT_TARGETS, statusAtByte120);
        refuseOnlySecondRequest(opcodes::VIRTUAL_MACHINE);
        return createReport(format);
    };
    const Document csv = createReportWithFailures(CSV), xml = createReportWithFailures(XML);

    // The second virtual port has no number of targets. The virtual machine vm1 is missing.
    const auto virtualPorts = ElementsAre("29:00:00:00:00:00:00:01|28:00:00:00:00:00:00:01|2|",
                                          "29:00:00:00:00:00:00:02|28:00:00:00:00:00:00:02||",
                                          "29:00:00:00:00:00:00:03|28:00:00:00:00:00:00:03|2|");
    const Texts titles = {"VportNodeWWN", "VportPortWWN", "NumberOfTargets", "VportName"};
    EXPECT_THAT(csv.findCells("VPorts row", titles), virtualPorts);
    EXPECT_THAT(xml.findCells("/VPort/VPort", titles), virtualPorts);
    EXPECT_THAT(xml.findCells("/Port/VM", {"VMName", "VMMemory", "VMGuestOS", "VMState"}),
                ElementsAre("vm0|1024|Guest|running", "vm2|3072|Guest|running", "vm0|1024|Guest|running"));
    EXPECT_THAT(csv.findCells("HostInformation row", {"NumberOfVPorts", "NumberOfVirtualMachines"}),
                ElementsAre("3|3"));

    // Now both ports use 2 bytes for each character. So the host reports the same identifier for vm0 through both
    // ports, and vm0 counts only once.
    for (const char* board : {"0", "1"})
        agent.sendOrder("adapterctl set " + std::string(board) + " virtual-machine-unit 2");
    const Document wide = createReport(CSV);
    EXPECT_THAT(wide.findCells("VMs row", {"VMName"}), ElementsAre("vm0", "vm1", "vm2", "vm0"));
    EXPECT_THAT(wide.findCells("HostInformation row", {"NumberOfVirtualMachines"}), ElementsAre("3"));

    // The first port gets two more targets, which all its virtual ports can see. One of them has 140 LUNs, but must
    // count only once.
    agent.sendOrder("adapterctl add-target 0 50:00:00:00:00:00:00:01 140");
    agent.sendOrder("adapterctl add-target 0 50:00:00:00:00:00:00:02 1");
    EXPECT_THAT(createReport(XML).findCells("/VPort/VPort", {"NumberOfTargets"}), ElementsAre("4", "4", "4"));
}
