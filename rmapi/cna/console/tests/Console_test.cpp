#include "rmapi/cna/console/Console.h"

#include <deque>

#include "simulation/testing/MalOperations.h"

using namespace converged;
using testing::HasSubstr;
using testing::Not;

namespace {

// The commands that the tests below use by name. Their numbers are defined in Console.cpp.
enum Command : uint32_t {
    LIST_PORTS = 2,
    LIST_TARGETS = 6,
    LIST_CHANNELS = 12,
    GET_EVENT_LOG = 21,
    SET_PORT = 31,
    GET_TCP_IP = 36,
    GET_INITIATOR = 40,
    SET_INITIATOR = 41,
    SET_INITIATOR_CHAP = 43,
    GET_DISCOVERY_PORTALS = 45,
    SET_PORTAL_LOGIN_OPTION = 51,
    GET_TARGET = 70,
    SET_TARGET = 71,
    SET_LLDP = 101,
    GET_PFC = 104,
    SET_PFC = 105,
    GET_PRIORITY_GROUPS = 106,
    SET_GROUP_BANDWIDTH = 109,
    GET_APPLICATIONS = 112,
    GET_ARP_TABLE = 391,
    GET_LOG_SETTINGS = 400,
    GET_PHY_ATTRIBUTES = 410,
    GET_PHY_STATISTICS = 411,
    GET_SELF_TEST_RESULT = 412,
    GET_CABLE_TEST_RESULT = 413,
    RUN_PHY_SELF_TEST = 415,
    RUN_CABLE_TEST = 416,
    GET_CHANNEL = 421,
    SET_CHANNEL_MODE = 423,
};

class Console : public MalOperations {
protected:
    // Runs a command for the node with this path. Stores what the command prints in `output`.
    RM_STATUS run(uint32_t command, const std::string& path, std::array<const char*, 5> arguments = {})
    {
        testing::internal::CaptureStdout();
        const RM_STATUS status = CRM_MalTest(0, command, malHexText(path.empty() ? 0 : tag(path)).c_str(), arguments[0],
                                             arguments[1], arguments[2], arguments[3], arguments[4]);
        output = testing::internal::GetCapturedStdout();
        return status;
    }
    // Runs a command that must succeed, and returns what it prints.
    std::string outputOf(uint32_t command, const std::string& path, const char* selector = nullptr)
    {
        EXPECT_EQ(run(command, path, {selector}), RM_STATUS_OK) << command;
        return output;
    }
    std::string tagText(const std::string& path) { return std::to_string(tag(path)); }

    const std::string initiator = INITIATOR, target = initiator + "/Target5";
    std::string output;
};

}  // namespace

TEST_F(Console, ListsTheTagsOfNodes)
{
    EXPECT_EQ(outputOf(LIST_TARGETS, INITIATOR), "Targets:\n Instance=0, Tag=" + tagText(initiator + "/Target2") +
                                                     "\n Instance=1, Tag=" + tagText(target) + "\n");
    EXPECT_EQ(outputOf(LIST_PORTS, DEAD_ADAPTER), "PDisco HBAs:\n No instances found\n");
    EXPECT_THAT(outputOf(LIST_CHANNELS, PORT),
                testing::StartsWith("Number of Channels: 4\nChannels:\n Instance=0, Tag="));

    const std::string database = initiator + "/Target2";
    const struct {
        uint32_t command;
        std::string path, title, firstNode;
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
    for (const auto& [command, path, title, firstNode] : CASES)
        EXPECT_THAT(outputOf(command, path),
                    testing::StartsWith(title + ":\n Instance=0, Tag=" + tagText(path + "/" + firstNode) + "\n"));
}

TEST_F(Console, PrintsRecordsAsListings)
{
    EXPECT_EQ(outputOf(GET_PFC, PORT),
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
    EXPECT_EQ(outputOf(GET_CHANNEL, PORT + std::string("/ChannelManagement/Channel3")),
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
    EXPECT_THAT(outputOf(GET_TCP_IP, ISCSI), HasSubstr("\n DefaultGateway*      = 192.168.20.1\n"));
    EXPECT_THAT(outputOf(GET_LOG_SETTINGS, OLDER_ADAPTER),
                HasSubstr("ModuleString: Link\nMode: UART,\tPortMask: 0x1, FuncMask: 0x3, TrcLev: 16.\n"));
    EXPECT_THAT(outputOf(GET_PHY_ATTRIBUTES, TWISTED_PAIR_PORT),
                testing::StartsWith(" Status:                  707004517\n   EstimatedLength:              42\n"));
    EXPECT_THAT(outputOf(GET_PHY_STATISTICS, TWISTED_PAIR_PORT), HasSubstr("   PHYFrameCounter:         5000000022\n"));
}

TEST_F(Console, PrintsTheResultsOfSelfTestAndCableTest)
{
    ASSERT_EQ(outputOf(RUN_PHY_SELF_TEST, TWISTED_PAIR_PORT) + outputOf(RUN_CABLE_TEST, TWISTED_PAIR_PORT), "");
    service.at(TWISTED_PAIR_PORT).set("BaseT10G/SelfTestResult", "3");
    EXPECT_EQ(outputOf(GET_SELF_TEST_RESULT, TWISTED_PAIR_PORT), "Self Test Result: 3\n");
    EXPECT_EQ(outputOf(GET_CABLE_TEST_RESULT, TWISTED_PAIR_PORT),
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

TEST_F(Console, PrintsEveryListingAndNothingAfterAFailure)
{
    const struct {
        uint32_t command;
        std::string path;
        const char *title, *part;  // the start of the output, and another part of it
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
    for (const auto& row : CASES)
        EXPECT_THAT(outputOf(row.command, row.path, "-1"), AllOf(testing::StartsWith(row.title), HasSubstr(row.part)));

    // The adapter is busy at each call. Two commands succeed nevertheless, and print default values.
    service.injectFault({.status = MAL_ADAPTER_BUSY});
    for (const auto& row : CASES) {
        if (run(row.command, row.path, {"-1"}) != RM_STATUS_OK) {
            EXPECT_EQ(output, "") << row.command;
        }
    }
}

TEST_F(Console, PrintsOnlyTheSelectedEntry)
{
    const std::string table = ISCSI + std::string("/Network/TCPIPConfiguration/ARPTable");
    EXPECT_EQ(outputOf(GET_ARP_TABLE, ISCSI, "1"),
              "Arp Table\n Entry=1 (Tag=" + tagText(table + "/ARPTableEntry2") +
                  ")\n  IpAddress  = 192.168.20.50\n  MacAddress = 06-dd-00-00-00-50\n");

    // There are no such entries.
    EXPECT_EQ(run(GET_ARP_TABLE, ISCSI, {"2"}), RM_STATUS_ERROR_ILLEGAL_INDEX);
    EXPECT_EQ(run(GET_DISCOVERY_PORTALS, INITIATOR, {"-2"}), RM_STATUS_ERROR_ILLEGAL_INDEX);
    EXPECT_EQ(output, "");

    // The selector also chooses a priority group or an application.
    EXPECT_THAT(outputOf(GET_PRIORITY_GROUPS, PORT, "1"),
                AllOf(HasSubstr("  PG 1: PriorityMembership* = 0x08, Bandwidth* = 50\n Operational\n"),
                      Not(HasSubstr("PG 0"))));
    EXPECT_THAT(outputOf(GET_APPLICATIONS, PORT, "0"), HasSubstr(" Operational\n  Entry 0\n   ProtocolSelector = 0x0\n"
                                                                 "   ProtocolID       = 0x8906\n"));

    // The length of the event log is unknown, so a listing of all entries (-1) ends with a failure.
    EXPECT_THAT(outputOf(GET_EVENT_LOG, OLDER_ADAPTER, "1"),
                testing::StartsWith("Event Log\n Entry = 1\n  SequenceNumber = 42\n"));
    EXPECT_EQ(run(GET_EVENT_LOG, OLDER_ADAPTER, {"-1"}), RM_STATUS_ERROR_MAL);
    EXPECT_THAT(output, HasSubstr("= 19\n Entry = 2\n"));
    EXPECT_EQ(run(GET_EVENT_LOG, OLDER_ADAPTER, {"1024"}), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(Console, ChangesOnlyTheNamedSetting)
{
    const struct {
        uint32_t command;
        std::string path;
        std::array<const char*, 5> arguments;
        const char* requests;  // the writes and actions that the service must receive
        RM_STATUS status = RM_STATUS_OK;
    } CASES[] = {
        {13, PORT, {}, "", RM_STATUS_ERROR_INVALID_ARG},
        {31, PORT, {"portstate", "0"}, "PortState=Disabled"},
        {31, PORT, {"PortName", "0"}, "", RM_STATUS_ERROR_BAD_PARAMETER_NAME},
        {33, ISCSI, {"iSCSIBIOSEnable"}, "iSCSIBIOSEnable=no"},
        {35, NIC, {"MacAddress", "06-00-00-00-00-0A"}, "MacAddress=06-00-00-00-00-0a"},
        {35, NIC, {"MacAddress"}, ""},
        {37, ISCSI, {"VLANId", "30"}, "ConfigureVLAN(30,4)"},
        {37, ISCSI, {"DefaultGateway", "192.168.20"}, "", RM_STATUS_ERROR_PARAM_VALUE},
        {41, initiator, {"InitiatoriSCSIName", "iqn.x"}, "InitiatorAlias=Host five InitiatoriSCSIName=iqn.x"},
        {41, initiator, {"InitiatorAlias"}, "InitiatorAlias="},
        {41, initiator, {"MaxIosPerSecond", "5"}, "", RM_STATUS_ERROR_NOT_SUPPORTED},
        {42, initiator, {"HeaderDigest", "CRC32C"}, "HeaderDigest=CRC32C"},
        {43, initiator, {"none", "a,b,c,d"}, "DeleteCHAP(~)"},
        {43, initiator, {"One-Way CHAP", ",,name,twelve-chars"}, "ConfigureCHAP(One-Way CHAP,~,~,name,twelve-chars)"},
        {73, target, {"One-Way CHAP", "name,twelve-chars"}, "", RM_STATUS_ERROR_INVALID_ARG},
        {72, target, {"DataDigest", "CRC32C"}, "DataDigest=CRC32C"},
        {46, initiator, {"192.168.20.60", "3261"}, "AddSendTargetPortal(192.168.20.60,3261)"},
        {60, initiator, {"iqn.y", "", "3260"}, "", RM_STATUS_ERROR_PARAM_VALUE},
        {60, initiator, {"iqn.y", "10.0.0.1", "0xcbc"}, "AddTarget(iqn.y,10.0.0.1,3260,False)"},
        {74, target, {}, "Login(~,~,~,~,False)"},
        {82, initiator + "/Target2/Session0", {"1"}, "iSCSIBoot=true"},
        {101, PORT, {"RxState", "1"}, "RxState=enabled"},
        {103, PORT, {"DCBXMode", "0"}, "DCBXMode=CIN"},
        {105, PORT, {"PriorityBitMap", "40"}, "PriorityBitMap=0x28"},
        {107, PORT, {"Willing", "0"}, "Willing=no"},
        {108, PORT, {"8", "0"}, "", RM_STATUS_ERROR_ILLEGAL_INDEX},
        {111, PORT, {"Advertise", "1"}, "Advertise=yes"},
        {113, PORT, {"1", "3260", "0x10", "5"}, "AddApplicationTLV(1,3260,16,~)"},
        {211,
         OLDER_ADAPTER,
         {"a-name-of-twenty-two-c"},
         "SetPersonality(a-name-of-twenty-two)",
         RM_STATUS_ERROR_PERSONALITY},
        {384, initiator, {"1"}, "iSNSEnabled=yes"},
        {392, ISCSI, {"192.168.20.3", "06:dd:00:00:00:03"}, "", RM_STATUS_ERROR_PARAM_VALUE},
        {395,
         ISCSI,
         {"10.5.0.0", "255.255.0.0", "192.168.20.2"},
         "AddRouteTableEntry(10.5.0.0,255.255.0.0,192.168.20.2)"},
        {401, "Bandcore1/ExtFATData/ExtFATModule2", {"RAM", "8", "0x3", "-1"}, "PortMask=0x3 TraceLevel=8"},
        {402, OLDER_ADAPTER, {"16", "1", "0", "0", "1"}, "EnableLoggingOnAllModules(16,Yes,No,No,Yes)"},
        {414, TWISTED_PAIR_PORT, {"70"}, "NVPValue=70"},
        {423, OLDER_ADAPTER, {"ConfiguredManagementType", "NPAR"}, "ConfigureChannelManagement(Enabled,NPAR)"},
        {424, PORT, {"LPVID", "5"}, "", RM_STATUS_ERROR},
        {430, NEWEST_ADAPTER, {"-1"}, "SetMaxFunctionNumber(~)"},
    };
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.command);
        EXPECT_EQ(run(row.command, row.path, row.arguments), row.status);
        EXPECT_EQ(service.takeChanges(), row.requests);
        EXPECT_EQ(output, "");
    }

    // The service receives all groups, but only the bandwidth of group 1 is new.
    EXPECT_EQ(run(SET_GROUP_BANDWIDTH, PORT, {"1", "45"}), RM_STATUS_OK);
    EXPECT_THAT(service.takeChanges(), HasSubstr("(0xe7,20) ConfigurePGSettings(0x8,45) ConfigurePGSettings(0x10,30)"));
}

// Some commands only pass their arguments to an action of the service. Each of them must call its own action, and
// report the failure of the action.
TEST_F(Console, ReportsTheFailureOfTheRightAction)
{
    const std::string portal = initiator + "/Discovery/SendTargetPortal1";
    std::deque<std::string> tags;  // keeps the texts alive
    const auto tagOf = [&](const std::string& path) { return tags.emplace_back(tagText(path)).c_str(); };
    const std::string tcpIp = ISCSI + std::string("/Network/TCPIPConfiguration");
    const struct {
        uint32_t command;
        std::string path;
        std::array<const char*, 5> arguments;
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
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.command);
        const std::string actionName(row.action, strcspn(row.action, "("));
        service.injectFault({.verb = "do", .name = actionName});
        EXPECT_NE(run(row.command, row.path, row.arguments), RM_STATUS_OK);
        EXPECT_THAT(service.takeChanges(), HasSubstr(row.action));
        EXPECT_EQ(output, "");
    }
}

TEST_F(Console, ReportsEachFailedCallOfAChange)
{
    const auto change = [this](uint32_t command, const std::string& path, std::array<const char*, 5> arguments) {
        return [=, this] { return run(command, path, arguments); };
    };
    testWithEachCallFailing({{"port", change(SET_PORT, PORT, {"PortState", "0"})},
                             {"name", change(SET_INITIATOR, initiator, {"InitiatoriSCSIName", "iqn.x"})},
                             {"portal", change(SET_PORTAL_LOGIN_OPTION, initiator + "/Discovery/SendTargetPortal1",
                                               {"DataDigest", "CRC32C"})},
                             {"target", change(SET_TARGET, target, {"ETO", "20"})},
                             {"LLDP", change(SET_LLDP, PORT, {"RxState", "1"})},
                             {"PFC", change(SET_PFC, PORT, {"PriorityBitMap", "40"})},
                             {"bandwidth", change(SET_GROUP_BANDWIDTH, PORT, {"1", "45"})},
                             {"mode", change(SET_CHANNEL_MODE, OLDER_ADAPTER, {"ConfiguredManagementType", "NPAR"})}});
}

TEST_F(Console, PrintsNoSecret)
{
    // The secrets are replaced by eight asterisks. A missing secret is an empty text.
    ASSERT_EQ(run(SET_INITIATOR_CHAP, INITIATOR, {"Mutual CHAP", "one,secret-12345,other,secret-123456789"}),
              RM_STATUS_OK);
    EXPECT_THAT(outputOf(GET_INITIATOR, INITIATOR),
                AllOf(testing::ContainsRegex("InitiatorSecret\\* += \\*{8}\n.*other\n  "
                                             "TargetSecret\\* += \\*{8}\n"),
                      Not(HasSubstr("secret-"))));
    EXPECT_THAT(outputOf(GET_TARGET, target),
                AllOf(testing::ContainsRegex("InitiatorSecret\\* += \n"), Not(HasSubstr("-secret"))));
}

TEST_F(Console, ParsesOnlyWellFormedAddresses)
{
    uint8_t bytes[6];
    EXPECT_EQ(MAL_StrToIpAddress(bytes, "255.0.010.7"), RM_STATUS_OK);
    EXPECT_EQ(malIpv4Text(bytes), "255.0.10.7");
    for (const char* text :
         {"10.0.100", "10.0.0.256", "1.2.3.4.5", "10..0.10", "1.2.3.", "001.002.003.0004", "1.2.3.-4"})
        EXPECT_EQ(MAL_StrToIpAddress(bytes, text), RM_STATUS_ERROR_PARAM_VALUE) << text;
    for (const char* text : {"00:11:22:33:44:55", "0-111-22-33-44-55", "00-11-22-33-44-5", "00-11-22-33--0055"})
        EXPECT_EQ(MAL_StrToMacAddress(bytes, text), RM_STATUS_ERROR_PARAM_VALUE) << text;
}
