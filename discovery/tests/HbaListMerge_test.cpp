// CTest runs this file on a simulated host.
// The tests change the settings of discovery, so they need a host of their own (see docs/testing.md).
#include <sstream>

#include "common/Files.h"
#include "common/Settings.h"
#include "discovery/DiscLog.h"
#include "discovery/tests/HbaListTest.h"

static const HBA_NAME PROXY = {HOST_OUT_OF_BAND, 0, 0x25, 0x5B, 10, 1, 2, 3};
static const RM_IP_INFO PROXY_IP = {.address = {10, 1, 2, 3}, .port = 0x5B25};

static void changeNothing(CHbaEntry&) {}

static bool hasOnlyTarget(const CHbaEntry& port, uint8_t number)
{
    RM_NodeInfoEntry target;
    uint32_t count = 1;
    const uint32_t furtherTargets = port.GetTargets(&target, &count);
    return furtherTargets == 0 && count == 1 && target.wwpn == wwn(number);
}

// Returns the properties that the cases of the next test change, for the message of a failed check.
static std::string describePortState(const CHbaEntry& port)
{
    const char* initiatorName = port.GetISCSINames().GetInitiatorName();
    std::ostringstream text;
    text << "host " << port.GetHostName() << ", link status " << port.GetLinkStatus() << ", PCI bus "
         << port.GetHbaInfo().pciBus << ", " << port.GetTargetCount() << " targets with bind type "
         << port.GetTargetBindType() << ", " << port.GetVPortCount() << " virtual ports, " << port.GetVFCount()
         << " virtual functions, " << (port.HasProxy() ? "with" : "without") << " proxy, "
         << (port.ProxyOnly() ? "only through the proxy" : "also in band") << ", iSCSI name "
         << (initiatorName ? initiatorName : "missing");
    return text.str();
}

TEST(HbaListMerge, EntryIsUpdatedFromNewerCopy)
{
    // Each row can change two equal entries, which belong to the host "host" and have target 2: the stored entry, and a
    // newer copy. Then the copy is merged into the stored entry.
    const struct {
        const char* situation;
        void (*changeStored)(CHbaEntry&) = changeNothing;
        void (*changeNewer)(CHbaEntry&) = changeNothing;
        bool isChanged;  // the expected result of the merge
        bool (*hasExpectedState)(const CHbaEntry& stored);
    } cases[] = {
        {.situation = "nothing has changed",
         .isChanged = false,
         .hasExpectedState = [](auto& port) { return hasOnlyTarget(port, 2); }},
        {.situation = "the link is down now",
         .changeNewer = [](auto& port) { port.SetLinkStatus(HBA_PORTSTATE_LINKDOWN); },
         .isChanged = true,
         .hasExpectedState =
             [](auto& port) { return port.GetLinkStatus() == HBA_PORTSTATE_LINKDOWN && hasOnlyTarget(port, 2); }},
        // When an adapter overheats, it stops. MergeHbaEntry() must keep the older data of the port when it first
        // receives this state. Later calls, as in the next row, must take the newer data.
        {.situation = "the adapter has overheated, and must keep its other data",
         .changeNewer =
             [](auto& port) {
                 port.SetLinkStatus(LINK_STATUS_OVERHEATED);
                 port.ClearTargets();
                 port.GetHbaInfo().hostName[0] = 'x';
             },
         .isChanged = true,
         .hasExpectedState =
             [](auto& port) {
                 return port.GetLinkStatus() == LINK_STATUS_OVERHEATED && hasOnlyTarget(port, 2) &&
                        port.GetHostName() == "host";
             }},
        {.situation = "the adapter was already overheated, and has lost its target",
         .changeStored = [](auto& port) { port.SetLinkStatus(LINK_STATUS_OVERHEATED); },
         .changeNewer =
             [](auto& port) {
                 port.SetLinkStatus(LINK_STATUS_OVERHEATED);
                 port.ClearTargets();
             },
         .isChanged = true,
         .hasExpectedState = [](auto& port) { return port.GetTargetCount() == 0; }},
        {.situation = "the adapter information has changed",
         .changeNewer = [](auto& port) { port.GetHbaInfo().pciBus = 7; },
         .isChanged = true,
         .hasExpectedState = [](auto& port) { return port.GetHbaInfo().pciBus == 7; }},
        {.situation = "only the newer copy has a proxy address",
         .changeNewer = [](auto& port) { port.SetProxyAddress(PROXY); },
         .isChanged = true,
         .hasExpectedState = [](auto& port) { return port.GetProxyAddress() == PROXY; }},
        {.situation = "only the stored entry has a proxy address, which must stay",
         .changeStored = [](auto& port) { port.SetProxyAddress(PROXY); },
         .isChanged = false,
         .hasExpectedState = [](auto& port) { return port.GetProxyAddress() == PROXY; }},
        {.situation = "the proxy addresses differ only in the kind of the host, which does not count",
         .changeStored = [](auto& port) { port.SetProxyAddress(PROXY); },
         .changeNewer =
             [](auto& port) {
                 HBA_NAME cim = PROXY;
                 cim.wwn[0] = HOST_CIM;
                 port.SetProxyAddress(cim);
             },
         .isChanged = false,
         .hasExpectedState = [](auto& port) { return port.GetProxyAddress() == PROXY; }},
        {.situation = "only the newer copy has the IP address of a proxy",
         .changeNewer = [](auto& port) { port.SetProxyIpInfo(PROXY_IP); },
         .isChanged = true,
         .hasExpectedState =
             [](auto& port) { return port.GetProxyIpInfo() && port.GetProxyIpInfo()->port == PROXY_IP.port; }},
        {.situation = "only the stored entry has the IP address of a proxy, which must be removed",
         .changeStored = [](auto& port) { port.SetProxyIpInfo(PROXY_IP); },
         .isChanged = true,
         .hasExpectedState = [](auto& port) { return !port.GetProxyIpInfo(); }},
        {.situation = "the port was only found through a proxy, and now also in band",
         .changeStored = [](auto& port) { port.SetProxyOnlyAccess(true); },
         .isChanged = true,
         .hasExpectedState = [](auto& port) { return !port.ProxyOnly(); }},
        {.situation = "the port was found in band, and now also through a proxy",
         .changeNewer = [](auto& port) { port.SetProxyOnlyAccess(true); },
         .isChanged = false,
         .hasExpectedState = [](auto& port) { return !port.ProxyOnly(); }},
        {.situation = "an iSCSI function has other names; the default name must stay",
         .changeStored =
             [](auto& port) {
                 port.SetSpecialFeatures(FUNCTION_ISCSI);
                 port.GetISCSINames().SetNames("old", "default", "alias");
             },
         .changeNewer = [](auto& port) { port.GetISCSINames().SetNames("new", "other", "alias"); },
         .isChanged = true,
         .hasExpectedState =
             [](auto& port) {
                 return port.GetISCSINames().GetInitiatorName() == std::string("new") &&
                        port.GetISCSINames().GetDefaultName() == std::string("default");
             }},
        {.situation = "the newer names of an iSCSI function lack the alias, so the old names must stay",
         .changeStored =
             [](auto& port) {
                 port.SetSpecialFeatures(FUNCTION_ISCSI);
                 port.GetISCSINames().SetNames("old", "default", "alias");
             },
         .changeNewer = [](auto& port) { port.GetISCSINames().SetNames("new", "other", nullptr); },
         .isChanged = false,
         .hasExpectedState = [](auto& port) { return port.GetISCSINames().GetInitiatorName() == std::string("old"); }},
        {.situation = "the newer copy has iSCSI names, but the port is no iSCSI function",
         .changeNewer = [](auto& port) { port.GetISCSINames().SetNames("a", "b", "c"); },
         .isChanged = false,
         .hasExpectedState = [](auto& port) { return !port.GetISCSINames().GetInitiatorName(); }},
        {.situation = "another target has replaced target 2",
         .changeNewer =
             [](auto& port) {
                 port.ClearTargets();
                 port.AddTarget(fcTarget(wwn(9)));
             },
         .isChanged = true,
         .hasExpectedState = [](auto& port) { return hasOnlyTarget(port, 9); }},
        {.situation = "an iSCSI target has lost its connection",
         .changeStored = [](auto& port) { port.AddTarget(iscsiTarget("iqn.a", "", ISCSI_TARGET_CONNECTED)); },
         .changeNewer = [](auto& port) { port.AddTarget(iscsiTarget("iqn.a")); },
         .isChanged = true,
         .hasExpectedState =
             [](auto& port) { return port.CopyTargets().GetFirstEntry()->GetISCSITarget()->flags == 0; }},
        {.situation = "the port has a virtual port now",
         .changeNewer = [](auto& port) { port.AddVPort(CVPortEntry(wwn(9))); },
         .isChanged = true,
         .hasExpectedState = [](auto& port) { return port.GetVPortCount() == 1; }},
        {.situation = "the bind type has changed",
         .changeNewer = [](auto& port) { port.SetTargetBindType(BIND_TO_WWNN); },
         .isChanged = true,
         .hasExpectedState = [](auto& port) { return port.GetTargetBindType() == BIND_TO_WWNN; }},
        {.situation = "another virtual function has replaced the old one",
         .changeStored = [](auto& port) { port.AddVF(wwn(8)); },
         .changeNewer = [](auto& port) { port.AddVF(wwn(9)); },
         .isChanged = true,
         .hasExpectedState = [](auto& port) { return port.GetVFCount() == 1; }},
        {.situation = "several things have changed",
         .changeNewer =
             [](auto& port) {
                 port.SetLinkStatus(HBA_PORTSTATE_LINKDOWN);
                 port.GetHbaInfo().pciBus = 7;
                 port.ClearTargets();
                 port.AddTarget(fcTarget(wwn(9)));
                 port.AddVF(wwn(9));
             },
         .isChanged = true,
         .hasExpectedState =
             [](auto& port) {
                 return port.GetLinkStatus() == HBA_PORTSTATE_LINKDOWN && port.GetHbaInfo().pciBus == 7 &&
                        hasOnlyTarget(port, 9) && port.GetVFCount() == 1;
             }},
        {.situation = "only properties have changed that are never merged",
         .changeNewer =
             [](auto& port) {
                 port.SetSpecialFeatures(FUNCTION_NIC);
                 port.SetHbaInfoValid(true);
                 port.SetDiscoveryMark(9);
                 port.SetOldTargetCount(9);
             },
         .isChanged = false,
         .hasExpectedState =
             [](auto& port) {
                 return !port.GetSpecialFeatures() && !port.IsHbaInfoValid() && !port.GetDiscoveryMark() &&
                        !port.GetOldTargetCount();
             }},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.situation);
        CHbaEntry stored(portInfo(wwn(1), "host"), REMOTE_PORT);
        stored.AddTarget(fcTarget(wwn(2)));
        CHbaEntry newer = stored;
        row.changeStored(stored);
        row.changeNewer(newer);
        EXPECT_EQ(stored.MergeHbaEntry(newer), row.isChanged);
        EXPECT_TRUE(row.hasExpectedState(stored)) << "the stored entry is now: " << describePortState(stored);
    }
}

// ---- Lists

// Returns a port of the local host. In this test, the local host has the name "here".
static CHbaEntry createLocalPort(uint8_t number, uint32_t linkStatus = HBA_PORTSTATE_ONLINE)
{
    CHbaEntry port(portInfo(wwn(number), "here"), LOCAL_PORT);
    port.SetLinkStatus(linkStatus);
    return port;
}

// Returns a port of a remote host that was found in band.
static CHbaEntry createInBandPort(uint8_t number, const char* host = "", uint32_t linkStatus = HBA_PORTSTATE_ONLINE)
{
    CHbaEntry port(portInfo(wwn(number), host), REMOTE_PORT);
    port.SetLinkStatus(linkStatus);
    return port;
}

// Returns a port of a remote host that was found only through a proxy.
static CHbaEntry createProxyOnlyPort(uint8_t number, const char* host = "there")
{
    return CHbaEntry(portInfo(wwn(number), host), PROXY, PROXY_IP);
}

// Returns a port of a remote host that was found through a proxy and in band.
static CHbaEntry createProxyAndInBandPort(uint8_t number)
{
    CHbaEntry port = createProxyOnlyPort(number);
    port.SetProxyOnlyAccess(false);
    return port;
}

// Returns the numbers of all ports. "!" marks ports that can be managed only through a proxy.
static std::string describeList(const CHbaList& list)
{
    std::string text;
    for (const auto& [name, port] : list)
        text += std::to_string(name.wwn[7]) + (port.ProxyOnly() ? "! " : " ");
    return text;
}

static void fillList(CHbaList& list, const std::vector<CHbaEntry>& ports)
{
    for (const CHbaEntry& port : ports)
        list.AddEntry(port);
    list.SetModified(false);
}

static constexpr char LOG_FILE[] = "/tmp/discovery.log";

// Returns the messages in the discovery log since the last call, without the time and the port.
static std::string readNewLogMessages()
{
    static size_t lastEnd = 0;                          // the length of the log at the last call
    constexpr std::string_view MESSAGE_START = " -  ";  // stands between the port and the message
    std::string log, messages;
    readWholeFile(LOG_FILE, log);
    std::istringstream newLines(log.substr(lastEnd));
    lastEnd = log.size();
    std::string line;
    while (std::getline(newLines, line)) {
        const size_t start = line.find(MESSAGE_START);
        if (start != std::string::npos)
            messages += line.substr(start + MESSAGE_START.size()) + "\n";
    }
    return messages;
}

TEST(HbaListMerge, ListTakesOverResultsOfACycle)
{
    // Each row merges the ports that a cycle has found into the main list. After the end of the cycle, missing ports
    // are removed, unless they can still be managed through a proxy or in band.

    // The log contains the lines about in-band and out-of-band cycles.
    const std::string logMode = std::to_string(DISC_LOG_IN_BAND | DISC_LOG_OOB);
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_MODE", logMode.c_str());
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_PATH", LOG_FILE);
    OpenDiscoLog();
    const std::string REMOVED = " -- removed from discovery list\n";

    // One port of each kind. Ports 3 and 7 have no host name, and port 4 has a long one. The expected log lines show
    // how such names are logged.
    const std::vector<CHbaEntry> allKinds = {
        createLocalPort(1),          createLocalPort(2, LINK_STATUS_OVERHEATED),
        createInBandPort(3),         createInBandPort(4, "a host with a name of 31 letters"),
        createProxyAndInBandPort(5), createProxyOnlyPort(6),
        createProxyOnlyPort(7, ""),
    };
    const struct {
        const char* situation;
        std::vector<CHbaEntry> listed, found;
        bool inBand, final;        // the parameters of MergeLists()
        bool isChanged;            // the expected result of the merge
        bool isModified;           // the expected result of IsModified(): true if ports were added to the list
        std::string expectedList;  // numbers of ports; "!" marks ports that can be managed only through a proxy
        std::string expectedLog = "";
    } cases[] = {
        {.situation = "new ports",
         .listed = {createInBandPort(2)},
         .found = {createInBandPort(1, "there"), createInBandPort(3)},
         .inBand = IN_BAND,
         .final = CYCLE_RUNNING,
         .isChanged = true,
         .isModified = true,
         .expectedList = "1 2 3 ",
         .expectedLog = "MergeLists: Adding adapter on system there\n"
                        "MergeLists: Adding adapter on system \n"},
        {.situation = "the same ports",
         .listed = allKinds,
         .found = allKinds,
         .inBand = IN_BAND,
         .final = CYCLE_ENDED,
         .isChanged = false,
         .isModified = false,
         .expectedList = "1 2 3 4 5 6! 7! "},
        {.situation = "a port that has changed",
         .listed = {createLocalPort(1)},
         .found = {createLocalPort(1, HBA_PORTSTATE_LINKDOWN)},
         .inBand = IN_BAND,
         .final = CYCLE_ENDED,
         .isChanged = true,
         .isModified = false,
         .expectedList = "1 "},
        {.situation = "ports that were only found through a proxy, and are now found in band",
         .listed = {createProxyOnlyPort(5), createProxyOnlyPort(6)},
         .found = {createInBandPort(5, "there"), createInBandPort(6, "there")},
         .inBand = IN_BAND,
         .final = CYCLE_ENDED,
         .isChanged = true,
         .isModified = false,
         .expectedList = "5 6 "},
        {.situation = "an in-band cycle that has found nothing yet",
         .listed = allKinds,
         .found = {},
         .inBand = IN_BAND,
         .final = CYCLE_RUNNING,
         .isChanged = false,
         .isModified = false,
         .expectedList = "1 2 3 4 5 6! 7! "},
        {.situation = "an out-of-band cycle that has found nothing yet",
         .listed = allKinds,
         .found = {},
         .inBand = OUT_OF_BAND,
         .final = CYCLE_RUNNING,
         .isChanged = false,
         .isModified = false,
         .expectedList = "1 2 3 4 5 6! 7! "},
        // Port 2 remains, because an overheated adapter stops, and may not be found any more. Ports 5 to 7 can still be
        // managed through their proxy.
        {.situation = "an in-band cycle that has ended and found nothing",
         .listed = allKinds,
         .found = {},
         .inBand = IN_BAND,
         .final = CYCLE_ENDED,
         .isChanged = true,
         .isModified = false,
         .expectedList = "2 5! 6! 7! ",
         .expectedLog = "MergeLists: No longer discovered on system here" + REMOVED +
                        "MergeLists: Keeping local adapter with above operating temperature\n" +
                        "MergeLists: No longer discovered" + REMOVED +
                        "MergeLists: No longer discovered on system a host with a name of 31 letter" + REMOVED},
        {.situation = "an out-of-band cycle that has ended and found nothing",
         .listed = allKinds,
         .found = {},
         .inBand = OUT_OF_BAND,
         .final = CYCLE_ENDED,
         .isChanged = true,
         .isModified = false,
         .expectedList = "1 2 3 4 5 ",
         .expectedLog = "MergeLists: No longer discovered on system there (10.1.2.3)" + REMOVED +
                        "MergeLists: No longer discovered" + REMOVED},
        // Only overheated adapters of the local host stay in the list.
        {.situation = "an overheated adapter of a remote host",
         .listed = {createInBandPort(3, "", LINK_STATUS_OVERHEATED)},
         .found = {},
         .inBand = IN_BAND,
         .final = CYCLE_ENDED,
         .isChanged = true,
         .isModified = false,
         .expectedList = "",
         .expectedLog = "MergeLists: No longer discovered" + REMOVED},
        // From now on, the port can be managed only through its proxy. The merge does not count this as a change.
        {.situation = "a port that can still be managed through a proxy",
         .listed = {createProxyAndInBandPort(5)},
         .found = {},
         .inBand = IN_BAND,
         .final = CYCLE_ENDED,
         .isChanged = false,
         .isModified = false,
         .expectedList = "5! "},
    };
    readNewLogMessages();  // skips the lines that were written before
    for (const auto& row : cases) {
        SCOPED_TRACE(row.situation);
        CHbaList mainList, results;
        fillList(mainList, row.listed);
        fillList(results, row.found);
        EXPECT_EQ(mainList.MergeLists(results, row.inBand, row.final), row.isChanged);
        EXPECT_EQ(mainList.IsModified(), row.isModified);
        EXPECT_EQ(describeList(mainList), row.expectedList);
        EXPECT_EQ(readNewLogMessages(), row.expectedLog);
    }
}

TEST(HbaListMerge, FinalMergeAddsPortsThatWereRemovedAfterAnIntermediateMerge)
{
    // A running cycle merges its results into the main list twice. The second merge finds nothing new.
    CHbaList mainList, results;
    fillList(results, {createInBandPort(1), createInBandPort(2)});
    EXPECT_TRUE(mainList.MergeLists(results, IN_BAND, CYCLE_RUNNING));
    EXPECT_FALSE(mainList.MergeLists(results, IN_BAND, CYCLE_RUNNING)) << "the main list already has all results";

    // A port is removed from the main list before the cycle ends. The last merge must add this port again.
    mainList.RemoveEntry(wwn(1));
    EXPECT_TRUE(mainList.MergeLists(results, IN_BAND, CYCLE_ENDED));
    EXPECT_EQ(numbersOf(mainList), (std::vector{1, 2}));
}
