// Tests the maintenance console for converged adapters. Each command has a number, the tag of a node, and up to five
// further arguments. All arguments are texts.
#include "rmapi/cna/console/Console.h"

#include <deque>

#include "simulation/testing/MalOperations.h"

using namespace converged;
using testing::HasSubstr;
using testing::Not;

namespace {

enum Command : uint32_t {
    LIST_CONTROLLERS = 1,
    LIST_PORTS = 2,
    LIST_NIC_FUNCTIONS = 3,
    LIST_ISCSI_FUNCTIONS = 4,
    LIST_INITIATORS = 5,
    LIST_TARGETS = 6,
    LIST_DISCOVERY_PORTALS = 7,
    LIST_SESSIONS = 8,
    LIST_TARGET_PORTALS = 9,
    LIST_LUNS = 10,
    LIST_LOG_MODULES = 11,
    LIST_CHANNELS = 12,
    UNKNOWN_COMMAND = 13,
    GET_CONTROLLER = 20,
    GET_EVENT_LOG = 21,
    CLEAR_EVENT_LOG = 22,
    UPDATE_FIRMWARE = 23,
    SAVE_FAT_DATA = 24,
    CLEAR_FAT_DATA = 25,
    ENTER_LOOPBACK = 26,
    EXIT_LOOPBACK = 27,
    GET_PORT = 30,
    SET_PORT = 31,
    GET_ISCSI_FUNCTION = 32,
    SET_ISCSI_FUNCTION = 33,
    GET_NIC_FUNCTION = 34,
    SET_NIC_FUNCTION = 35,
    GET_TCP_IP = 36,
    SET_TCP_IP = 37,
    GET_INTERFACE = 38,
    GET_INITIATOR = 40,
    SET_INITIATOR = 41,
    SET_INITIATOR_LOGIN_OPTION = 42,
    SET_INITIATOR_CHAP = 43,
    GET_STATISTICS = 44,
    GET_DISCOVERY_PORTALS = 45,
    ADD_DISCOVERY_PORTAL = 46,
    DELETE_DISCOVERY_PORTAL = 47,
    GET_PORTAL = 50,
    SET_PORTAL_LOGIN_OPTION = 51,
    SET_PORTAL_CHAP = 52,
    ADD_TARGET = 60,
    DELETE_TARGET = 61,
    REFRESH_TARGETS = 62,
    DISCOVER_TARGETS = 63,
    GET_TARGET = 70,
    SET_TARGET = 71,
    SET_TARGET_LOGIN_OPTION = 72,
    SET_TARGET_CHAP = 73,
    LOG_IN = 74,
    LOG_OUT = 75,
    RESCAN_LUNS = 76,
    GET_SESSION = 80,
    GET_LUN = 81,
    SET_BOOT_SESSION = 82,
    GET_LLDP = 100,
    SET_LLDP = 101,
    GET_DCBX = 102,
    SET_DCBX = 103,
    GET_PFC = 104,
    SET_PFC = 105,
    GET_PRIORITY_GROUPS = 106,
    SET_PRIORITY_GROUPS = 107,
    SET_GROUP_PRIORITIES = 108,
    SET_GROUP_BANDWIDTH = 109,
    GET_APPLICATION_FLAGS = 110,
    SET_APPLICATION_FLAG = 111,
    GET_APPLICATIONS = 112,
    ADD_APPLICATION = 113,
    DELETE_APPLICATION = 114,
    GET_PERSONALITY = 210,
    SET_PERSONALITY = 211,
    ERASE_CONFIGURATION = 335,
    PING = 371,
    GET_ISNS = 381,
    ADD_ISNS_SERVER = 382,
    DELETE_ISNS_SERVER = 383,
    SET_ISNS_STATE = 384,
    DISCOVER_ISNS_SERVERS = 385,
    GET_ARP_TABLE = 391,
    ADD_ARP_ENTRY = 392,
    DELETE_ARP_ENTRY = 393,
    GET_ROUTES = 394,
    ADD_ROUTE = 395,
    DELETE_ROUTE = 396,
    GET_LOG_SETTINGS = 400,
    SET_LOG_MODULE = 401,
    ENABLE_LOGS = 402,
    DISABLE_LOGS = 403,
    RESTORE_LOG_SETTINGS = 404,
    SAVE_LOG = 405,
    SAVE_CORE_DUMP = 409,
    GET_PHY_ATTRIBUTES = 410,
    GET_PHY_STATISTICS = 411,
    GET_SELF_TEST_RESULT = 412,
    GET_CABLE_TEST_RESULT = 413,
    SET_SIGNAL_SPEED = 414,
    RUN_PHY_SELF_TEST = 415,
    RUN_CABLE_TEST = 416,
    GET_CHANNEL_MODE = 420,
    GET_CHANNEL = 421,
    GET_CHANNELS = 422,
    SET_CHANNEL_MODE = 423,
    SET_CHANNEL = 424,
    SET_MAX_FUNCTION_NUMBER = 430,
};

using Arguments = std::array<const char*, 5>;

class Console : public MalOperations {
protected:
    // Runs a command for the node with this path. Stores what the command prints in `output`.
    RM_STATUS run(uint32_t command, const std::string& path, Arguments arguments = {})
    {
        constexpr int UNUSED_BOARD = 0;
        const std::string node = formatHexWithPrefix(path.empty() ? MAL_ROOT : tag(path));
        const auto [first, second, third, fourth, fifth] = arguments;
        testing::internal::CaptureStdout();
        const RM_STATUS status = CRM_MalTest(UNUSED_BOARD, command, node.c_str(), first, second, third, fourth, fifth);
        output = testing::internal::GetCapturedStdout();
        return status;
    }
    // Runs a command that must succeed, and returns what it prints. The selector is the number of an entry, or "-1" for
    // all entries.
    std::string outputOf(uint32_t command, const std::string& path, const char* selector = nullptr)
    {
        EXPECT_EQ(run(command, path, {selector}), RM_STATUS_OK) << command;
        return output;
    }
    std::string tagText(const std::string& path) { return std::to_string(tag(path)); }

    // Returns the number and the arguments of a command, for the output of a failed test.
    static std::string describeCommand(uint32_t command, const Arguments& arguments)
    {
        std::string text = "command " + std::to_string(command);
        for (const char* argument : arguments)
            text += argument ? std::string(" ") + argument : "";
        return text;
    }

    // The initiator has the targets "database" (with a session) and "archive", and one discovery portal.
    const std::string initiator = INITIATOR, database = initiator + "/Target2", archive = initiator + "/Target5";
    const std::string discoveryPortal = initiator + "/Discovery/SendTargetPortal1";
    std::string output;
};

}  // namespace

TEST_F(Console, ListsTheTagsOfNodes)
{
    // A tag is the number of a node in the management service. `initiator` has two targets, and the dead adapter has no
    // ports.
    const std::string firstTarget = " Instance=0, Tag=" + tagText(database) + "\n";
    const std::string secondTarget = " Instance=1, Tag=" + tagText(archive) + "\n";
    EXPECT_EQ(outputOf(LIST_TARGETS, initiator), "Targets:\n" + firstTarget + secondTarget);
    EXPECT_EQ(outputOf(LIST_PORTS, DEAD_ADAPTER),
              "PDisco HBAs:\n"
              " No instances found\n");
    EXPECT_THAT(outputOf(LIST_CHANNELS, PORT), testing::StartsWith("Number of Channels: 4\n"
                                                                   "Channels:\n"
                                                                   " Instance=0, Tag="));

    // Each of these lists begins with its title and the tag of its first node.
    const struct {
        uint32_t command;
        std::string path, title, firstNode;
    } cases[] = {
        {LIST_NIC_FUNCTIONS, OLDER_ADAPTER, "Nic Physical HBAs", "NICPhysicalHBA0"},
        {LIST_ISCSI_FUNCTIONS, OLDER_ADAPTER, "iSCSI Physical HBAs", "iSCSIPhysicalHBA3"},
        {LIST_INITIATORS, ISCSI, "iSCSI Logical HBAs", "LogicalHBA0"},
        {LIST_DISCOVERY_PORTALS, initiator, "SendTarget Portals", "Discovery/SendTargetPortal1"},
        {LIST_SESSIONS, database, "Sessions", "Session0"},
        {LIST_TARGET_PORTALS, database, "Target Portals", "TargetPortal0"},
        {LIST_LUNS, database, "LUNs", "LUN0"},
        {LIST_LOG_MODULES, OLDER_ADAPTER, "ExtFatModules", "ExtFATData/ExtFATModule0"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.title);
        const std::string firstTag = tagText(row.path + "/" + row.firstNode);
        EXPECT_THAT(outputOf(row.command, row.path),
                    testing::StartsWith(row.title + ":\n Instance=0, Tag=" + firstTag + "\n"));
    }
}

TEST_F(Console, PrintsRecordsAsListings)
{
    // Two whole listings, with the values of the simulated adapter. An asterisk after a name means that the field can
    // be changed.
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

    // Parts of other listings
    EXPECT_THAT(outputOf(GET_TCP_IP, ISCSI), HasSubstr("\n DefaultGateway*      = 192.168.20.1\n"));
    EXPECT_THAT(outputOf(GET_LOG_SETTINGS, OLDER_ADAPTER),
                HasSubstr("ModuleString: Link\n"
                          "Mode: UART,\tPortMask: 0x1, FuncMask: 0x3, TrcLev: 16.\n"));
    // The status of the port is 0x2A240865. The console prints it in decimal, and then its bit fields.
    EXPECT_THAT(outputOf(GET_PHY_ATTRIBUTES, TWISTED_PAIR_PORT),
                testing::StartsWith(" Status:                  707004517\n"
                                    "   EstimatedLength:              42\n"));
    EXPECT_THAT(outputOf(GET_PHY_STATISTICS, TWISTED_PAIR_PORT), HasSubstr("   PHYFrameCounter:         5000000022\n"));
}

TEST_F(Console, PrintsTheResultsOfSelfTestAndCableTest)
{
    // Run the self-test of the port, and the test of its cable. These two commands print nothing.
    ASSERT_EQ(outputOf(RUN_PHY_SELF_TEST, TWISTED_PAIR_PORT), "");
    ASSERT_EQ(outputOf(RUN_CABLE_TEST, TWISTED_PAIR_PORT), "");

    // Two other commands print the results of these tests. The self-test has passed, so its result is 0. Replace the
    // result by 3, to see that the command prints the present value.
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
    // Each listing of the simulated adapter begins with its title, and contains the value of a property.
    constexpr char ALL_ENTRIES[] = "-1";  // only the listings that have several entries use this argument
    const struct {
        uint32_t command;
        std::string path;          // the node whose properties the command prints
        const char *title, *part;  // the start of the output, and another part of it
    } cases[] = {
        {LIST_CONTROLLERS, "", "Band Cores:\n", "Instance=2"},
        {GET_CONTROLLER, OLDER_ADAPTER, "Band Core Properties\n", "PersonalityMgmtWrd = 1c\n"},
        {GET_PORT, PORT, "Port Physical Properties\n", "\n TransceiverPageA2\nByte Dump"},
        {GET_ISCSI_FUNCTION, ISCSI, "iSCSI Physical HBA Properties\n", "DeviceID         = 0x712\n"},
        {GET_NIC_FUNCTION, NIC, "NIC Physical HBA Properties\n", "= 192.168.14.5\n"},
        {GET_INTERFACE, ISCSI, "iSCSI NIC Configuration\n", "= 8342\n"},
        {GET_INITIATOR, initiator, "iSCSI Logical HBA Properties\n", "\n  LoginOptions\n   DataDigest "},
        {GET_STATISTICS, ISCSI, "iSCSI Statistics\n", "= 220\n"},
        {GET_DISCOVERY_PORTALS, initiator, "SendTarget Portals\n", " Entry = 0\n  IpAddress      = 192.168.20.50\n"},
        {GET_PORTAL, discoveryPortal, "SendTarget Portal Properties\n", "= CRC32C\n"},
        {GET_TARGET, archive, "Target Properties\n", "  TargetPortal 0\n   TargetIPAddress "},
        {GET_SESSION, database + "/Session0", "Session Properties\n", "= 4002d0f00001\n"},
        {GET_LUN, database + "/LUN3", "LUN Properties\n", " LUNType           = 0\n"},
        {GET_LLDP, PORT, "LLDP Properties\n", "TxState*"},
        {GET_DCBX, PORT, "DCBX PortVars\n", "OperatingVersion = 2\n"},
        {GET_APPLICATION_FLAGS, PORT, "Application TLV Control Bits\n", "Advertise* = 0\n"},
        {GET_PERSONALITY, OLDER_ADAPTER, "Adapter Personality Information\n",
         "    Available Personality[4] = NIC+FCoE\n"},
        {GET_ISNS, initiator, "iSNS Properties\n", "  IpAddress  = 192.168.20.8\n  PortNumber = 3205\n"},
        {GET_ROUTES, ISCSI, "Route Table\n", "  Subnet Mask = 255.255.0.0\n  Gateway     = 192.168.20.2\n"},
        {GET_CHANNEL_MODE, OLDER_ADAPTER, "Channel Management CNA Properties\n", "  CurrentManagementType    = QEV\n"},
        {GET_CHANNELS, PORT, "Channel Management Channel Properties\n", "Instance=3\n  FunctionNumber  = 6\n"},
    };
    for (const auto& row : cases)
        EXPECT_THAT(outputOf(row.command, row.path, ALL_ENTRIES),
                    AllOf(testing::StartsWith(row.title), HasSubstr(row.part)))
            << "command " << row.command;

    // Now the adapter is busy at each call. A command that fails must print nothing. Some commands still succeed, with
    // default values.
    service.injectFault({.status = MAL_ADAPTER_BUSY});
    for (const auto& row : cases) {
        if (run(row.command, row.path, {ALL_ENTRIES}) != RM_STATUS_OK) {
            EXPECT_EQ(output, "") << "command " << row.command;
        }
    }
}

TEST_F(Console, PrintsOnlyTheSelectedEntry)
{
    // The last argument of a command selects the entry that is printed. The ARP table has the entries 0 and 1. The
    // service calls the second one "ARPTableEntry2".
    const std::string secondEntry = ISCSI + std::string("/Network/TCPIPConfiguration/ARPTable/ARPTableEntry2");
    const std::string entryHeading = " Entry=1 (Tag=" + tagText(secondEntry) + ")\n";
    EXPECT_EQ(outputOf(GET_ARP_TABLE, ISCSI, "1"), "Arp Table\n" + entryHeading +
                                                       "  IpAddress  = 192.168.20.50\n"
                                                       "  MacAddress = 06-dd-00-00-00-50\n");

    // The ARP table has no entry 2, and the selector -2 is not valid.
    EXPECT_EQ(run(GET_ARP_TABLE, ISCSI, {"2"}), RM_STATUS_ERROR_ILLEGAL_INDEX);
    EXPECT_EQ(run(GET_DISCOVERY_PORTALS, INITIATOR, {"-2"}), RM_STATUS_ERROR_ILLEGAL_INDEX);
    EXPECT_EQ(output, "");

    // Print only priority group 1, and only application 0.
    EXPECT_THAT(outputOf(GET_PRIORITY_GROUPS, PORT, "1"),
                AllOf(HasSubstr("  PG 1: PriorityMembership* = 0x08, Bandwidth* = 50\n"
                                " Operational\n"),
                      Not(HasSubstr("PG 0"))));
    EXPECT_THAT(outputOf(GET_APPLICATIONS, PORT, "0"), HasSubstr(" Operational\n"
                                                                 "  Entry 0\n"
                                                                 "   ProtocolSelector = 0x0\n"
                                                                 "   ProtocolID       = 0x8906\n"));

    // Print one entry of the event log.
    EXPECT_THAT(outputOf(GET_EVENT_LOG, OLDER_ADAPTER, "1"), testing::StartsWith("Event Log\n"
                                                                                 " Entry = 1\n"
                                                                                 "  SequenceNumber = 42\n"));

    // Print all entries (-1). The console does not know their number, so it reads and prints entries until one cannot
    // be read.
    EXPECT_EQ(run(GET_EVENT_LOG, OLDER_ADAPTER, {"-1"}), RM_STATUS_ERROR_MAL);
    EXPECT_THAT(output, HasSubstr("  ErrorCode      = 19\n"  // the last line of entry 1
                                  " Entry = 2\n"));
    EXPECT_EQ(run(GET_EVENT_LOG, OLDER_ADAPTER, {"1024"}), RM_STATUS_ERROR_INVALID_ARG) << "the last entry is 1023";
}

TEST_F(Console, ChangesOnlyTheNamedSetting)
{
    // Each row is a command that changes one setting. The management service must receive exactly these requests, and
    // the console must print nothing.
    const struct {
        uint32_t command;
        std::string path;
        Arguments arguments;   // for most commands, the name of a field and its new value
        const char* requests;  // the writes and actions that the service must receive; "~" is an omitted parameter
        RM_STATUS status = RM_STATUS_OK;
    } cases[] = {
        {UNKNOWN_COMMAND, PORT, {}, "", RM_STATUS_ERROR_INVALID_ARG},

        // ---- Ports and functions

        // The names of fields can have small letters. Some fields cannot be changed.
        {SET_PORT, PORT, {"portstate", "0"}, "PortState=Disabled"},
        {SET_PORT, PORT, {"PortName", "0"}, "", RM_STATUS_ERROR_BAD_PARAMETER_NAME},

        // If the value is missing, the console uses 0. But an address whose bits are all 0 is not written.
        {SET_ISCSI_FUNCTION, ISCSI, {"iSCSIBIOSEnable"}, "iSCSIBIOSEnable=no"},
        {SET_NIC_FUNCTION, NIC, {"MacAddress", "06-00-00-00-00-0A"}, "MacAddress=06-00-00-00-00-0a"},
        {SET_NIC_FUNCTION, NIC, {"MacAddress"}, ""},

        // ---- iSCSI

        {SET_TCP_IP, ISCSI, {"VLANId", "30"}, "ConfigureVLAN(30,4)"},  // with the old priority
        {SET_TCP_IP, ISCSI, {"DefaultGateway", "192.168.20"}, "", RM_STATUS_ERROR_PARAM_VALUE},

        // The library writes the name of an initiator together with its old alias.
        {SET_INITIATOR,
         initiator,
         {"InitiatoriSCSIName", "iqn.x"},
         "InitiatorAlias=Host five InitiatoriSCSIName=iqn.x"},
        {SET_INITIATOR, initiator, {"InitiatorAlias"}, "InitiatorAlias="},
        {SET_INITIATOR, initiator, {"MaxIosPerSecond", "5"}, "", RM_STATUS_ERROR_NOT_SUPPORTED},
        {SET_INITIATOR_LOGIN_OPTION, initiator, {"HeaderDigest", "CRC32C"}, "HeaderDigest=CRC32C"},

        // CHAP needs a method and a list: the name and secret of the initiator, and the name and secret of the target.
        // Only the command for an initiator accepts empty items.
        {SET_INITIATOR_CHAP, initiator, {"none", "a,b,c,d"}, "DeleteCHAP(~)"},
        {SET_INITIATOR_CHAP,
         initiator,
         {"One-Way CHAP", ",,name,twelve-chars"},
         "ConfigureCHAP(One-Way CHAP,~,~,name,twelve-chars)"},
        {SET_TARGET_CHAP, archive, {"One-Way CHAP", "name,twelve-chars"}, "", RM_STATUS_ERROR_INVALID_ARG},

        {SET_TARGET_LOGIN_OPTION, archive, {"DataDigest", "CRC32C"}, "DataDigest=CRC32C"},
        {ADD_DISCOVERY_PORTAL, initiator, {"192.168.20.60", "3261"}, "AddSendTargetPortal(192.168.20.60,3261)"},
        {ADD_TARGET, initiator, {"iqn.y", "", "3260"}, "", RM_STATUS_ERROR_PARAM_VALUE},
        {ADD_TARGET, initiator, {"iqn.y", "10.0.0.1", "0xcbc"}, "AddTarget(iqn.y,10.0.0.1,3260,False)"},
        {LOG_IN, archive, {}, "Login(~,~,~,~,False)"},
        {SET_BOOT_SESSION, database + "/Session0", {"1"}, "iSCSIBoot=true"},
        {SET_ISNS_STATE, initiator, {"1"}, "iSNSEnabled=yes"},
        // A MAC address must contain "-" and not ":".
        {ADD_ARP_ENTRY, ISCSI, {"192.168.20.3", "06:dd:00:00:00:03"}, "", RM_STATUS_ERROR_PARAM_VALUE},
        {ADD_ROUTE,
         ISCSI,
         {"10.5.0.0", "255.255.0.0", "192.168.20.2"},
         "AddRouteTableEntry(10.5.0.0,255.255.0.0,192.168.20.2)"},

        // ---- Data centre bridging

        {SET_LLDP, PORT, {"RxState", "1"}, "RxState=enabled"},
        {SET_DCBX, PORT, {"DCBXMode", "0"}, "DCBXMode=CIN"},
        {SET_PFC, PORT, {"PriorityBitMap", "40"}, "PriorityBitMap=0x28"},
        {SET_PRIORITY_GROUPS, PORT, {"Willing", "0"}, "Willing=no"},
        {SET_GROUP_PRIORITIES, PORT, {"8", "0"}, "", RM_STATUS_ERROR_ILLEGAL_INDEX},  // the groups are 0 to 7
        {SET_APPLICATION_FLAG, PORT, {"Advertise", "1"}, "Advertise=yes"},
        // The last argument, 5, is never sent to the service.
        {ADD_APPLICATION, PORT, {"1", "3260", "0x10", "5"}, "AddApplicationTLV(1,3260,16,~)"},

        // ---- Adapters

        // The console cuts the name of a personality after 20 characters. The service does not know the resulting name.
        {SET_PERSONALITY,
         OLDER_ADAPTER,
         {"a-name-of-twenty-two-c"},
         "SetPersonality(a-name-of-twenty-two)",
         RM_STATUS_ERROR_PERSONALITY},
        // The arguments are the destination, the trace level, and the masks of ports and functions. The mask -1 is not
        // written.
        {SET_LOG_MODULE, "Bandcore1/ExtFATData/ExtFATModule2", {"RAM", "8", "0x3", "-1"}, "PortMask=0x3 TraceLevel=8"},
        // The arguments are the trace level, and a flag for each of the four destinations.
        {ENABLE_LOGS, OLDER_ADAPTER, {"16", "1", "0", "0", "1"}, "EnableLoggingOnAllModules(16,Yes,No,No,Yes)"},
        {SET_SIGNAL_SPEED, TWISTED_PAIR_PORT, {"70"}, "NVPValue=70"},
        {SET_CHANNEL_MODE,
         OLDER_ADAPTER,
         {"ConfiguredManagementType", "NPAR"},
         "ConfigureChannelManagement(Enabled,NPAR)"},
        // The console cannot change the settings of a channel. This command always fails.
        {SET_CHANNEL, PORT, {"LPVID", "5"}, "", RM_STATUS_ERROR},
        {SET_MAX_FUNCTION_NUMBER, NEWEST_ADAPTER, {"-1"}, "SetMaxFunctionNumber(~)"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(describeCommand(row.command, row.arguments));
        EXPECT_EQ(run(row.command, row.path, row.arguments), row.status);
        EXPECT_EQ(service.takeWritesAndActions(), row.requests);
        EXPECT_EQ(output, "");
    }

    // The new bandwidth of group 1 is sent together with the old values of the other groups, which the service also
    // expects.
    EXPECT_EQ(run(SET_GROUP_BANDWIDTH, PORT, {"1", "45"}), RM_STATUS_OK);
    EXPECT_THAT(service.takeWritesAndActions(),
                HasSubstr("(0xe7,20) ConfigurePGSettings(0x8,45) ConfigurePGSettings(0x10,30)"));
}

TEST_F(Console, EachCommandReportsTheFailureOfItsAction)
{
    // Each of these commands only runs one action of the management service. The test makes this action fail. The
    // command must report the failure, and print nothing.

    // To delete or close a node, the service expects the number in the node's name, for example 5 for "Target5"
    // (`archive`). The console expects a tag, which tagOf() returns as a text. `tags` owns these texts.
    std::deque<std::string> tags;
    const auto tagOf = [&](const std::string& path) { return tags.emplace_back(tagText(path)).c_str(); };
    const std::string tcpIp = ISCSI + std::string("/Network/TCPIPConfiguration");
    const struct {
        uint32_t command;
        std::string path;
        Arguments arguments;
        const char* action;  // with its parameters, or only the first part of them; "~" is an omitted parameter
    } cases[] = {
        {CLEAR_EVENT_LOG, OLDER_ADAPTER, {}, "ClearEventLog()"},
        {UPDATE_FIRMWARE, OLDER_ADAPTER, {"new.ufi"}, "UpgradeFlashROM(new.ufi)"},
        {SAVE_FAT_DATA, OLDER_ADAPTER, {"fat.bin"}, "RetrieveFATData(fat.bin)"},
        {CLEAR_FAT_DATA, OLDER_ADAPTER, {}, "ClearFATData()"},
        {ENTER_LOOPBACK, OLDER_ADAPTER, {"0", "1", "2"}, "EnterLoopBackMode(0,1,PhyLoopBack)"},
        {EXIT_LOOPBACK, OLDER_ADAPTER, {"1", "0"}, "ExitLoopBackMode(1,0)"},
        {DELETE_DISCOVERY_PORTAL, initiator, {tagOf(discoveryPortal)}, "DeleteSendTargetPortal(1)"},
        {SET_PORTAL_CHAP, discoveryPortal, {"Mutual CHAP", "a,twelve-chars,b,twelve-other"}, "ConfigureCHAP("},
        {DELETE_TARGET, initiator, {tagOf(archive)}, "DeleteTarget(5)"},
        {REFRESH_TARGETS, initiator, {}, "RefreshAvailableTargets()"},
        {DISCOVER_TARGETS, discoveryPortal, {}, "DiscoverTargets()"},
        {LOG_OUT, database, {tagOf(database + "/Session0")}, "Logout(0)"},
        {RESCAN_LUNS, archive, {}, "RescanLUNs()"},
        {DELETE_APPLICATION, PORT, {}, "DeleteApplicationTLV(14)"},  // deletes all 15 applications, the last one first
        {ERASE_CONFIGURATION, ISCSI, {}, "EraseConfiguration(~)"},
        {PING, ISCSI, {"192.168.20.1"}, "Ping(192.168.20.1)"},
        {ADD_ISNS_SERVER, initiator, {"192.168.20.9", "3206"}, "ConfigureiSNSServer(192.168.20.9,3206)"},
        {DELETE_ISNS_SERVER, initiator, {tagOf(initiator + "/iSNS/iSNSServer1")}, "DeleteiSNSServer(1)"},
        {DISCOVER_ISNS_SERVERS, initiator, {}, "DiscoveryiSNSThruDHCP()"},
        {ADD_ARP_ENTRY,
         ISCSI,
         {"192.168.20.3", "06-dd-00-00-00-03"},
         "AddARPTableEntry(192.168.20.3,06-dd-00-00-00-03)"},
        {DELETE_ARP_ENTRY, ISCSI, {tagOf(tcpIp + "/ARPTable/ARPTableEntry2")}, "DeleteARPTableEntry(2)"},
        {DELETE_ROUTE, ISCSI, {tagOf(tcpIp + "/RouteTable/RouteTableEntry1")}, "DeleteRouteTableEntry(1)"},
        {DISABLE_LOGS, OLDER_ADAPTER, {"1", "0", "0", "1"}, "DisableLoggingOnAllModules(Yes,No,No,Yes)"},
        {RESTORE_LOG_SETTINGS, OLDER_ADAPTER, {}, "SetDefaultLoggingConfiguration()"},
        {SAVE_LOG, OLDER_ADAPTER, {"arm.log", "RAM"}, "RetrieveARMLog(arm.log,RAM)"},
        {SAVE_CORE_DUMP, OLDER_ADAPTER, {"core.bin", "dead"}, "RetrieveCobalinkCoreDump(core.bin,dead)"},
        {RUN_PHY_SELF_TEST, TWISTED_PAIR_PORT, {}, "SelfTest()"},
        {RUN_CABLE_TEST, TWISTED_PAIR_PORT, {}, "RunTDR()"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(describeCommand(row.command, row.arguments));
        const std::string actionName(row.action, strcspn(row.action, "("));
        service.injectFault({.verb = "do", .name = actionName});
        EXPECT_NE(run(row.command, row.path, row.arguments), RM_STATUS_OK) << "the action has failed";
        EXPECT_THAT(service.takeWritesAndActions(), HasSubstr(row.action));
        EXPECT_EQ(output, "");
    }
}

TEST_F(Console, ReportsEachFailedCallOfAChange)
{
    // Runs each command several times. Each time, a different call to the management service fails. The command must
    // report this failure.

    // Returns a function that runs the command with these arguments.
    const auto change = [this](uint32_t command, const std::string& path, Arguments arguments) {
        return [=, this] { return run(command, path, arguments); };
    };
    testWithEachCallFailing({{"port", change(SET_PORT, PORT, {"PortState", "0"})},
                             {"name", change(SET_INITIATOR, initiator, {"InitiatoriSCSIName", "iqn.x"})},
                             {"portal", change(SET_PORTAL_LOGIN_OPTION, discoveryPortal, {"DataDigest", "CRC32C"})},
                             {"target", change(SET_TARGET, archive, {"ETO", "20"})},
                             {"LLDP", change(SET_LLDP, PORT, {"RxState", "1"})},
                             {"PFC", change(SET_PFC, PORT, {"PriorityBitMap", "40"})},
                             {"bandwidth", change(SET_GROUP_BANDWIDTH, PORT, {"1", "45"})},
                             {"mode", change(SET_CHANNEL_MODE, OLDER_ADAPTER, {"ConfiguredManagementType", "NPAR"})}});
}

TEST_F(Console, PrintsNoSecret)
{
    // Both secrets begin with "secret-". The listing contains eight asterisks in place of each secret. The single
    // asterisk after a name only means that the field can be changed.
    ASSERT_EQ(run(SET_INITIATOR_CHAP, initiator, {"Mutual CHAP", "one,secret-12345,other,secret-123456789"}),
              RM_STATUS_OK);
    EXPECT_THAT(outputOf(GET_INITIATOR, initiator),
                AllOf(testing::ContainsRegex("InitiatorSecret\\* += \\*{8}\n.*other\n  "
                                             "TargetSecret\\* += \\*{8}\n"),
                      Not(HasSubstr("secret-"))));

    // The target "archive" has a TargetSecret, which is "archive-secret", but no InitiatorSecret. For the missing
    // secret, the listing contains nothing.
    EXPECT_THAT(outputOf(GET_TARGET, archive),
                AllOf(testing::ContainsRegex("InitiatorSecret\\* += \n"), Not(HasSubstr("-secret"))));
}

TEST_F(Console, ParsesOnlyWellFormedAddresses)
{
    // An IPv4 address consists of four numbers up to 255, with at most three digits each. All texts in the list break
    // this rule.
    uint8_t bytes[6];
    EXPECT_EQ(MAL_StrToIpAddress(bytes, "255.0.010.7"), RM_STATUS_OK);
    EXPECT_EQ(formatIpv4Address(bytes), "255.0.10.7");
    for (const char* text :
         {"10.0.100", "10.0.0.256", "1.2.3.4.5", "10..0.10", "1.2.3.", "001.002.003.0004", "1.2.3.-4"})
        EXPECT_EQ(MAL_StrToIpAddress(bytes, text), RM_STATUS_ERROR_PARAM_VALUE) << text;

    // A MAC address consists of six numbers with two digits, with "-" between them.
    for (const char* text : {"00:11:22:33:44:55", "0-111-22-33-44-55", "00-11-22-33-44-5", "00-11-22-33--0055"})
        EXPECT_EQ(MAL_StrToMacAddress(bytes, text), RM_STATUS_ERROR_PARAM_VALUE) << text;
}
