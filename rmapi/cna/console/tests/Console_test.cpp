#include "rmapi/cna/console/Console.h"

#include <deque>

#include "simulation/testing/MalOperations.h"

using namespace converged;
using testing::HasSubstr;
using testing::Not;

namespace {

class Console : public MalOperations {
protected:
    // On the node of a path. Gives the status, and keeps what was printed.
    RM_STATUS run(uint32_t command, const std::string& path, std::array<const char*, 5> texts = {})
    {
        testing::internal::CaptureStdout();
        const RM_STATUS status = CRM_MalTest(0, command, malHexText(path.empty() ? 0 : tag(path)).c_str(), texts[0],
                                             texts[1], texts[2], texts[3], texts[4]);
        output = testing::internal::GetCapturedStdout();
        return status;
    }
    std::string printed(uint32_t command, const std::string& path, const char* selector = nullptr)
    {
        EXPECT_EQ(run(command, path, {selector}), 0u) << command;
        return output;
    }
    std::string tagText(const std::string& path) { return std::to_string(tag(path)); }

    const std::string initiator = INITIATOR, target = initiator + "/Target5";
    std::string output;
};

}  // namespace

TEST_F(Console, Enumerations)
{
    EXPECT_EQ(printed(6, INITIATOR), "Targets:\n Instance=0, Tag=" + tagText(initiator + "/Target2") +
                                         "\n Instance=1, Tag=" + tagText(target) + "\n");
    EXPECT_EQ(printed(2, DEAD_ADAPTER), "PDisco HBAs:\n No instances found\n");
    EXPECT_THAT(printed(12, PORT), testing::StartsWith("Number of Channels: 4\nChannels:\n Instance=0, Tag="));

    const std::string database = initiator + "/Target2";
    const struct {
        uint32_t command;
        std::string path, title, first;
    } CASES[] = {
        {3, OLDER_ADAPTER, "Nic Physical HBAs", "NICPhysicalHBA0"},
        {4, OLDER_ADAPTER, "iSCSI Physical HBAs", "iSCSIPhysicalHBA3"},
        {5, ISCSI, "iSCSI Logical HBAs", "LogicalHBA0"},
        {7, initiator, "SendTarget Portals", "Discovery/SendTargetPortal1"},
        {8, database, "Sessions", "Session0"},
        {9, database, "Target Portals", "TargetPortal0"},
        {10, database, "LUNs", "LUN0"},
        {11, OLDER_ADAPTER, "ExtFatModules", "ExtFATData/ExtFATModule0"},
    };
    for (const auto& [command, path, title, first] : CASES)
        EXPECT_THAT(printed(command, path),
                    testing::StartsWith(title + ":\n Instance=0, Tag=" + tagText(path + "/" + first) + "\n"));
}

TEST_F(Console, Listings)
{
    EXPECT_EQ(printed(104, PORT),
              "PFC Properties\n"
              " Administrator\n"
              "  Willing*        = 0\n"
              "  Advertise*      = 1\n"
              "  Enabled*        = 1\n"
              "  PriorityBitMap* = 0x18\n"
              " Operational\n"
              "  Synced          = 1\n"
              "  Error           = 0\n"
              "  OpMode          = 1\n"
              "  PriorityBitMap  = 0x18\n");
    EXPECT_EQ(printed(421, PORT + std::string("/ChannelManagement/Channel3")),
              "Channel Management Channel Properties\n"
              "  FunctionNumber  = 4\n"
              "  MacAddress      = 02-d0-f0-51-00-14\n"
              "  Max Bandwidth   = 40\n"
              "  Min Bandwidth   = 20\n"
              "  Port Type       = NIC\n"
              "  State           = 1\n"
              "  LPVID           = 103\n"
              "  OuterVLANID     = 203\n"
              "  VNICName        = backup\n");
    EXPECT_THAT(printed(36, ISCSI), HasSubstr("\n DefaultGateway*      = 192.168.20.1\n"));
    EXPECT_THAT(printed(400, OLDER_ADAPTER),
                HasSubstr("ModuleString: Link\nMode: UART,\tPortMask: 0x1, FuncMask: 0x3, TrcLev: 16.\n"));
    EXPECT_THAT(printed(410, TWISTED_PAIR_PORT),
                testing::StartsWith(" Status:                  707004517\n   EstimatedLength:              42\n"));
    EXPECT_THAT(printed(411, TWISTED_PAIR_PORT), HasSubstr("   PHYFrameCounter:         5000000022\n"));
}

TEST_F(Console, ResultsOfTheTestsOfThePhy)
{
    ASSERT_EQ(printed(415, TWISTED_PAIR_PORT) + printed(416, TWISTED_PAIR_PORT), "");
    service.at(TWISTED_PAIR_PORT).set("BaseT10G/SelfTestResult", "3");
    EXPECT_EQ(printed(412, TWISTED_PAIR_PORT), "Self Test Result: 3\n");
    EXPECT_EQ(printed(413, TWISTED_PAIR_PORT),
              " Results:\n"
              "   PairAResult:                      1\n"
              "   PairBResult:                      2\n"
              "   PairCResult:                      3\n"
              "   PairDResult:                      4\n"
              "   PairALengthEstimation:           41\n"
              "   PairBLengthEstimation:           42\n"
              "   PairCLengthEstimation:           17\n"
              "   PairDLengthEstimation:           43\n"
              "   NVPUsed:                         67\n");
}

TEST_F(Console, EveryListingHasItsTitleAndNothingAfterAFailure)
{
    const struct {
        uint32_t command;
        std::string path;
        const char *title, *somewhere;
    } CASES[] = {
        {1, "", "Band Cores:\n", "Instance=2"},
        {20, OLDER_ADAPTER, "Band Core Properties\n", "PersonalityMgmtWrd = 1c\n"},
        {30, PORT, "Port Physical Properties\n", "\n TransceiverPageA2\nByte Dump"},
        {32, ISCSI, "iSCSI Physical HBA Properties\n", "DeviceID         = 0x712\n"},
        {34, NIC, "NIC Physical HBA Properties\n", "= 192.168.14.5\n"},
        {38, ISCSI, "iSCSI NIC Configuration\n", "= 8342\n"},
        {40, initiator, "iSCSI Logical HBA Properties\n", "\n  LoginOptions\n   DataDigest "},
        {44, ISCSI, "iSCSI Statistics\n", "= 220\n"},
        {45, initiator, "SendTarget Portals\n", " Entry = 0\n  IpAddress      = 192.168.20.50\n"},
        {50, initiator + "/Discovery/SendTargetPortal1", "SendTarget Portal Properties\n", "= CRC32C\n"},
        {70, target, "Target Properties\n", "  TargetPortal 0\n   TargetIPAddress "},
        {80, initiator + "/Target2/Session0", "Session Properties\n", "= 4002d0f00001\n"},
        {81, initiator + "/Target2/LUN3", "LUN Properties\n", " LUNType           = 0\n"},
        {100, PORT, "LLDP Properties\n", "TxState*"},
        {102, PORT, "DCBX PortVars\n", "OperatingVersion = 2\n"},
        {110, PORT, "Application TLV Control Bits\n", "Advertise* = 0\n"},
        {210, OLDER_ADAPTER, "Adapter Personality Information\n", "    Available Personality[4] = NIC+FCoE\n"},
        {381, initiator, "iSNS Properties\n", "  IpAddress  = 192.168.20.8\n  PortNumber = 3205\n"},
        {394, ISCSI, "Route Table\n", "  Subnet Mask = 255.255.0.0\n  Gateway     = 192.168.20.2\n"},
        {420, OLDER_ADAPTER, "Channel Management CNA Properties\n", "  CurrentManagementType    = QEV\n"},
        {422, PORT, "Channel Management Channel Properties\n", "Instance=3\n  FunctionNumber  = 6\n"},
    };
    for (const auto& one : CASES)
        EXPECT_THAT(printed(one.command, one.path, "-1"),
                    AllOf(testing::StartsWith(one.title), HasSubstr(one.somewhere)));
    service.injectFault({.status = MAL_ADAPTER_BUSY});
    for (const auto& one : CASES) {
        if (run(one.command, one.path, {"-1"}) != RM_STATUS_OK) {  // two of them succeed with defaults
            EXPECT_EQ(output, "") << one.command;
        }
    }
}

TEST_F(Console, EntriesAreSelected)
{
    const std::string table = ISCSI + std::string("/Network/TCPIPConfiguration/ARPTable");
    EXPECT_EQ(printed(391, ISCSI, "1"), "Arp Table\n Entry=1 (Tag=" + tagText(table + "/ARPTableEntry2") +
                                            ")\n  IpAddress  = 192.168.20.50\n  MacAddress = 06-dd-00-00-00-50\n");
    EXPECT_EQ(run(391, ISCSI, {"2"}), 6u);
    EXPECT_EQ(run(45, INITIATOR, {"-2"}), 6u);
    EXPECT_EQ(output, "");
    EXPECT_THAT(printed(106, PORT, "1"),
                AllOf(HasSubstr("  PG 1: PriorityMembership* = 0x08, Bandwidth* = 50\n Operational\n"),
                      Not(HasSubstr("PG 0"))));
    EXPECT_THAT(printed(112, PORT, "0"), HasSubstr(" Operational\n  Entry 0\n   ProtocolSelector = 0x0\n"
                                                   "   ProtocolID       = 0x8906\n"));

    EXPECT_THAT(printed(21, OLDER_ADAPTER, "1"), testing::StartsWith("Event Log\n Entry = 1\n  SequenceNumber = 42\n"));
    EXPECT_EQ(run(21, OLDER_ADAPTER, {"-1"}), 114u);
    EXPECT_THAT(output, HasSubstr("= 19\n Entry = 2\n"));
    EXPECT_EQ(run(21, OLDER_ADAPTER, {"1024"}), 4u);
}

TEST_F(Console, SettersWriteOneThing)
{
    const struct {
        uint32_t command;
        std::string path;
        std::array<const char*, 5> texts;
        const char* changes;
        RM_STATUS status = 0;
    } CASES[] = {
        {13, PORT, {}, "", 4},
        {31, PORT, {"portstate", "0"}, "PortState=Disabled"},
        {31, PORT, {"PortName", "0"}, "", 215},
        {33, ISCSI, {"iSCSIBIOSEnable"}, "iSCSIBIOSEnable=no"},
        {35, NIC, {"MacAddress", "06-00-00-00-00-0A"}, "MacAddress=06-00-00-00-00-0a"},
        {35, NIC, {"MacAddress"}, ""},
        {37, ISCSI, {"VLANId", "30"}, "ConfigureVLAN(30,4)"},
        {37, ISCSI, {"DefaultGateway", "192.168.20"}, "", 21},
        {41, initiator, {"InitiatoriSCSIName", "iqn.x"}, "InitiatorAlias=Host five InitiatoriSCSIName=iqn.x"},
        {41, initiator, {"InitiatorAlias"}, "InitiatorAlias="},
        {41, initiator, {"MaxIosPerSecond", "5"}, "", 2},
        {42, initiator, {"HeaderDigest", "CRC32C"}, "HeaderDigest=CRC32C"},
        {43, initiator, {"none", "a,b,c,d"}, "DeleteCHAP(~)"},
        {43, initiator, {"One-Way CHAP", ",,name,twelve-chars"}, "ConfigureCHAP(One-Way CHAP,~,~,name,twelve-chars)"},
        {73, target, {"One-Way CHAP", "name,twelve-chars"}, "", 4},
        {72, target, {"DataDigest", "CRC32C"}, "DataDigest=CRC32C"},
        {46, initiator, {"192.168.20.60", "3261"}, "AddSendTargetPortal(192.168.20.60,3261)"},
        {60, initiator, {"iqn.y", "", "3260"}, "", 21},
        {60, initiator, {"iqn.y", "10.0.0.1", "0xcbc"}, "AddTarget(iqn.y,10.0.0.1,3260,False)"},
        {74, target, {}, "Login(~,~,~,~,False)"},
        {82, initiator + "/Target2/Session0", {"1"}, "iSCSIBoot=true"},
        {101, PORT, {"RxState", "1"}, "RxState=enabled"},
        {103, PORT, {"DCBXMode", "0"}, "DCBXMode=CIN"},
        {105, PORT, {"PriorityBitMap", "40"}, "PriorityBitMap=0x28"},
        {107, PORT, {"Willing", "0"}, "Willing=no"},
        {108, PORT, {"8", "0"}, "", 6},
        {111, PORT, {"Advertise", "1"}, "Advertise=yes"},
        {113, PORT, {"1", "3260", "0x10", "5"}, "AddApplicationTLV(1,3260,16,~)"},
        {211, OLDER_ADAPTER, {"a-name-of-twenty-two-c"}, "SetPersonality(a-name-of-twenty-two)", 320},
        {384, initiator, {"1"}, "iSNSEnabled=yes"},
        {392, ISCSI, {"192.168.20.3", "06:dd:00:00:00:03"}, "", 21},
        {395,
         ISCSI,
         {"10.5.0.0", "255.255.0.0", "192.168.20.2"},
         "AddRouteTableEntry(10.5.0.0,255.255.0.0,192.168.20.2)"},
        {401, "Bandcore1/ExtFATData/ExtFATModule2", {"RAM", "8", "0x3", "-1"}, "PortMask=0x3 TraceLevel=8"},
        {402, OLDER_ADAPTER, {"16", "1", "0", "0", "1"}, "EnableLoggingOnAllModules(16,Yes,No,No,Yes)"},
        {414, TWISTED_PAIR_PORT, {"70"}, "NVPValue=70"},
        {423, OLDER_ADAPTER, {"ConfiguredManagementType", "NPAR"}, "ConfigureChannelManagement(Enabled,NPAR)"},
        {424, PORT, {"LPVID", "5"}, "", 1},
        {430, NEWEST_ADAPTER, {"-1"}, "SetMaxFunctionNumber(~)"},
    };
    for (const auto& one : CASES) {
        SCOPED_TRACE(one.command);
        EXPECT_EQ(run(one.command, one.path, one.texts), one.status);
        EXPECT_EQ(service.takeChanges(), one.changes);
        EXPECT_EQ(output, "");
    }
    EXPECT_EQ(run(109, PORT, {"1", "45"}), 0u);
    EXPECT_THAT(service.takeChanges(), HasSubstr("(0xe7,20) ConfigurePGSettings(0x8,45) ConfigurePGSettings(0x10,30)"));
}

// The routines that only hand their arguments on: each number must reach its own action, and report its refusal.
TEST_F(Console, CommandsReachTheirActions)
{
    const std::string portal = initiator + "/Discovery/SendTargetPortal1";
    std::deque<std::string> tags;
    const auto tagOf = [&](const std::string& path) { return tags.emplace_back(tagText(path)).c_str(); };
    const std::string tcpIp = ISCSI + std::string("/Network/TCPIPConfiguration");
    const struct {
        uint32_t command;
        std::string path;
        std::array<const char*, 5> texts;
        const char* action;
    } CASES[] = {
        {22, OLDER_ADAPTER, {}, "ClearEventLog()"},
        {23, OLDER_ADAPTER, {"new.ufi"}, "UpgradeFlashROM(new.ufi)"},
        {24, OLDER_ADAPTER, {"fat.bin"}, "RetrieveFATData(fat.bin)"},
        {25, OLDER_ADAPTER, {}, "ClearFATData()"},
        {26, OLDER_ADAPTER, {"0", "1", "2"}, "EnterLoopBackMode(0,1,PhyLoopBack)"},
        {27, OLDER_ADAPTER, {"1", "0"}, "ExitLoopBackMode(1,0)"},
        {47, initiator, {tagOf(portal)}, "DeleteSendTargetPortal(1)"},
        {52, portal, {"Mutual CHAP", "a,twelve-chars,b,twelve-other"}, "ConfigureCHAP("},
        {61, initiator, {tagOf(target)}, "DeleteTarget(5)"},
        {62, initiator, {}, "RefreshAvailableTargets()"},
        {63, portal, {}, "DiscoverTargets()"},
        {75, initiator + "/Target2", {tagOf(initiator + "/Target2/Session0")}, "Logout(0)"},
        {76, target, {}, "RescanLUNs()"},
        {114, PORT, {}, "DeleteApplicationTLV(14)"},
        {335, ISCSI, {}, "EraseConfiguration(~)"},
        {371, ISCSI, {"192.168.20.1"}, "Ping(192.168.20.1)"},
        {382, initiator, {"192.168.20.9", "3206"}, "ConfigureiSNSServer(192.168.20.9,3206)"},
        {383, initiator, {tagOf(initiator + "/iSNS/iSNSServer1")}, "DeleteiSNSServer(1)"},
        {385, initiator, {}, "DiscoveryiSNSThruDHCP()"},
        {392, ISCSI, {"192.168.20.3", "06-dd-00-00-00-03"}, "AddARPTableEntry(192.168.20.3,06-dd-00-00-00-03)"},
        {393, ISCSI, {tagOf(tcpIp + "/ARPTable/ARPTableEntry2")}, "DeleteARPTableEntry(2)"},
        {396, ISCSI, {tagOf(tcpIp + "/RouteTable/RouteTableEntry1")}, "DeleteRouteTableEntry(1)"},
        {403, OLDER_ADAPTER, {"1", "0", "0", "1"}, "DisableLoggingOnAllModules(Yes,No,No,Yes)"},
        {404, OLDER_ADAPTER, {}, "SetDefaultLoggingConfiguration()"},
        {405, OLDER_ADAPTER, {"arm.log", "RAM"}, "RetrieveARMLog(arm.log,RAM)"},
        {409, OLDER_ADAPTER, {"core.bin", "dead"}, "RetrieveCobalinkCoreDump(core.bin,dead)"},
        {415, TWISTED_PAIR_PORT, {}, "SelfTest()"},
        {416, TWISTED_PAIR_PORT, {}, "RunTDR()"},
    };
    for (const auto& one : CASES) {
        SCOPED_TRACE(one.command);
        service.injectFault({.verb = "do", .name = std::string(one.action, strcspn(one.action, "("))});
        EXPECT_NE(run(one.command, one.path, one.texts), 0u);
        EXPECT_THAT(service.takeChanges(), HasSubstr(one.action));
        EXPECT_EQ(output, "");
    }
}

TEST_F(Console, EachCallOfASetterFailsInTurn)
{
    const auto change = [this](uint32_t command, const std::string& path, std::array<const char*, 5> texts) {
        return [=, this] { return run(command, path, texts); };
    };
    testWithEachCallFailing(
        {{"port", change(31, PORT, {"PortState", "0"})},
         {"name", change(41, initiator, {"InitiatoriSCSIName", "iqn.x"})},
         {"portal", change(51, initiator + "/Discovery/SendTargetPortal1", {"DataDigest", "CRC32C"})},
         {"target", change(71, target, {"ETO", "20"})},
         {"LLDP", change(101, PORT, {"RxState", "1"})},
         {"PFC", change(105, PORT, {"PriorityBitMap", "40"})},
         {"bandwidth", change(109, PORT, {"1", "45"})},
         {"mode", change(423, OLDER_ADAPTER, {"ConfiguredManagementType", "NPAR"})}});
}

TEST_F(Console, NoSecretIsPrinted)
{
    ASSERT_EQ(run(43, INITIATOR, {"Mutual CHAP", "one,secret-12345,other,secret-123456789"}), 0u);
    EXPECT_THAT(printed(40, INITIATOR), AllOf(testing::ContainsRegex("InitiatorSecret\\* += \\*{8}\n.*other\n  "
                                                                     "TargetSecret\\* += \\*{8}\n"),
                                              Not(HasSubstr("secret-"))));
    EXPECT_THAT(printed(70, target),
                AllOf(testing::ContainsRegex("InitiatorSecret\\* += \n"), Not(HasSubstr("-secret"))));
}

TEST_F(Console, Addresses)
{
    uint8_t bytes[6];
    EXPECT_EQ(MAL_StrToIpAddress(bytes, "255.0.010.7"), 0u);
    EXPECT_EQ(malIpv4Text(bytes), "255.0.10.7");
    for (const char* text :
         {"10.0.100", "10.0.0.256", "1.2.3.4.5", "10..0.10", "1.2.3.", "001.002.003.0004", "1.2.3.-4"})
        EXPECT_EQ(MAL_StrToIpAddress(bytes, text), 21u) << text;
    for (const char* text : {"00:11:22:33:44:55", "0-111-22-33-44-55", "00-11-22-33-44-5", "00-11-22-33--0055"})
        EXPECT_EQ(MAL_StrToMacAddress(bytes, text), 21u) << text;
}
