// run: simhost
#include "common/Files.h"
#include "common/Settings.h"
#include "discovery/DiscLog.h"
#include "discovery/tests/HbaListTest.h"

using Change = void (*)(CHbaEntry&);

static const HBA_NAME PROXY = {HOST_OUT_OF_BAND, 0, 0x25, 0x5B, 10, 1, 2, 3};
static const RM_IP_INFO PROXY_IP = {.address = {10, 1, 2, 3}, .port = 0x5B25};

static bool hasTarget(const CHbaEntry& port, uint8_t last)
{
    RM_NodeInfoEntry target;
    uint32_t count = 1;
    return port.GetTargets(&target, &count) == 0 && count == 1 && target.wwpn == name(last);
}

TEST(HbaListMerge, EntryIsUpdatedFromNewerCopy)
{
    const Change noChange = [](CHbaEntry&) {};
    const struct {
        const char* what;
        Change changeStored, changeNewer;  // applied to two equal entries before the merge
        bool isChanged;                    // the expected result of the merge
        bool (*hasExpectedState)(const CHbaEntry& stored);
    } cases[] = {
        {"nothing", noChange, noChange, false, [](auto& port) { return hasTarget(port, 2); }},
        {"link status", noChange, [](auto& port) { port.SetLinkStatus(HBA_PORTSTATE_LINKDOWN); }, true,
         [](auto& port) { return port.GetLinkStatus() == HBA_PORTSTATE_LINKDOWN && hasTarget(port, 2); }},
        {"overheated adapter keeps its other data", noChange,
         [](auto& port) {
             port.SetLinkStatus(LINK_STATUS_OVERHEATED);
             port.ClearTargets();
             port.GetHbaInfo().hostName[0] = 'x';
         },
         true,
         [](auto& port) {
             return port.GetLinkStatus() == LINK_STATUS_OVERHEATED && hasTarget(port, 2) &&
                    port.GetHostName() == "host";
         }},
        {"adapter that was already overheated", [](auto& port) { port.SetLinkStatus(LINK_STATUS_OVERHEATED); },
         [](auto& port) {
             port.SetLinkStatus(LINK_STATUS_OVERHEATED);
             port.ClearTargets();
         },
         true, [](auto& port) { return port.GetTargetCount() == 0; }},
        {"adapter information", noChange, [](auto& port) { port.GetHbaInfo().pciBus = 7; }, true,
         [](auto& port) { return port.GetHbaInfo().pciBus == 7; }},
        {"proxy address", noChange, [](auto& port) { port.SetProxyAddress(PROXY); }, true,
         [](auto& port) { return port.GetProxyAddress() == PROXY; }},
        {"missing proxy address", [](auto& port) { port.SetProxyAddress(PROXY); }, noChange, false,
         [](auto& port) { return port.GetProxyAddress() == PROXY; }},
        {"same proxy address of another kind", [](auto& port) { port.SetProxyAddress(PROXY); },
         [](auto& port) {
             HBA_NAME cim = PROXY;
             cim.wwn[0] = HOST_CIM;
             port.SetProxyAddress(cim);
         },
         false, [](auto& port) { return port.GetProxyAddress() == PROXY; }},
        {"proxy IP", noChange, [](auto& port) { port.SetProxyIpInfo(PROXY_IP); }, true,
         [](auto& port) { return port.GetProxyIpInfo() && port.GetProxyIpInfo()->port == PROXY_IP.port; }},
        {"missing proxy IP", [](auto& port) { port.SetProxyIpInfo(PROXY_IP); }, noChange, true,
         [](auto& port) { return !port.GetProxyIpInfo(); }},
        {"found in band, no longer only through a proxy", [](auto& port) { port.SetProxyOnlyAccess(true); }, noChange,
         true, [](auto& port) { return !port.ProxyOnly(); }},
        {"port of an in-band cycle, now also found through a proxy", noChange,
         [](auto& port) { port.SetProxyOnlyAccess(true); }, false, [](auto& port) { return !port.ProxyOnly(); }},
        {"names of an iSCSI function, without the default name",
         [](auto& port) {
             port.SetSpecialFeatures(FUNCTION_ISCSI);
             port.GetISCSINames().SetNames("old", "default", "alias");
         },
         [](auto& port) { port.GetISCSINames().SetNames("new", "other", "alias"); }, true,
         [](auto& port) {
             return port.GetISCSINames().GetInitiatorName() == std::string("new") &&
                    port.GetISCSINames().GetDefaultName() == std::string("default");
         }},
        {"names of an iSCSI function, if the alias is missing",
         [](auto& port) {
             port.SetSpecialFeatures(FUNCTION_ISCSI);
             port.GetISCSINames().SetNames("old", "default", "alias");
         },
         [](auto& port) { port.GetISCSINames().SetNames("new", "other", nullptr); }, false,
         [](auto& port) { return port.GetISCSINames().GetInitiatorName() == std::string("old"); }},
        {"iSCSI names of a function of another type", noChange,
         [](auto& port) { port.GetISCSINames().SetNames("a", "b", "c"); }, false,
         [](auto& port) { return !port.GetISCSINames().GetInitiatorName(); }},
        {"another target", noChange,
         [](auto& port) {
             port.ClearTargets();
             port.AddTarget(fcTarget(name(9)));
         },
         true, [](auto& port) { return hasTarget(port, 9); }},
        {"an iSCSI target that lost its connection",
         [](auto& port) { port.AddTarget(iscsiTarget("iqn.a", "", ISCSI_TARGET_CONNECTED)); },
         [](auto& port) { port.AddTarget(iscsiTarget("iqn.a")); }, true,
         [](auto& port) { return port.CopyTargets().GetFirstEntry()->GetISCSITarget()->flags == 0; }},
        {"virtual ports", noChange, [](auto& port) { port.AddVPort(CVPortEntry(name(9))); }, true,
         [](auto& port) { return port.GetVPortCount() == 1; }},
        {"bind type", noChange, [](auto& port) { port.SetTargetBindType(BIND_TO_WWNN); }, true,
         [](auto& port) { return port.GetTargetBindType() == BIND_TO_WWNN; }},
        {"virtual functions", [](auto& port) { port.AddVF(name(8)); }, [](auto& port) { port.AddVF(name(9)); }, true,
         [](auto& port) { return port.GetVFCount() == 1; }},
        {"several things at once", noChange,
         [](auto& port) {
             port.SetLinkStatus(HBA_PORTSTATE_LINKDOWN);
             port.GetHbaInfo().pciBus = 7;
             port.ClearTargets();
             port.AddTarget(fcTarget(name(9)));
             port.AddVF(name(9));
         },
         true,
         [](auto& port) {
             return port.GetLinkStatus() == HBA_PORTSTATE_LINKDOWN && port.GetHbaInfo().pciBus == 7 &&
                    hasTarget(port, 9) && port.GetVFCount() == 1;
         }},
        {"properties that are never merged", noChange,
         [](auto& port) {
             port.SetSpecialFeatures(FUNCTION_NIC);
             port.SetHbaInfoValid(true);
             port.SetDiscoveryMark(9);
             port.SetOldTargetCount(9);
         },
         false,
         [](auto& port) {
             return !port.GetSpecialFeatures() && !port.IsHbaInfoValid() && !port.GetDiscoveryMark() &&
                    !port.GetOldTargetCount();
         }},
    };
    for (const auto& row : cases) {
        CHbaEntry stored(portInfo(name(1), "host"), false);
        stored.AddTarget(fcTarget(name(2)));
        CHbaEntry newer = stored;
        row.changeStored(stored);
        row.changeNewer(newer);
        EXPECT_EQ(stored.MergeHbaEntry(newer), row.isChanged) << row.what;
        EXPECT_TRUE(row.hasExpectedState(stored)) << row.what;
    }
}

// ---- Lists

static CHbaEntry localPort(uint8_t last, uint32_t linkStatus = HBA_PORTSTATE_ONLINE)
{
    CHbaEntry port(portInfo(name(last), "here"), true);
    port.SetLinkStatus(linkStatus);
    return port;
}

// Returns a port of a remote host that was found in band.
static CHbaEntry inBandPort(uint8_t last, const char* host = "", uint32_t linkStatus = HBA_PORTSTATE_ONLINE)
{
    CHbaEntry port(portInfo(name(last), host), false);
    port.SetLinkStatus(linkStatus);
    return port;
}

// Returns a port of a remote host that was found through a proxy. `proxyOnly` is false if it was also found in band.
static CHbaEntry proxyPort(uint8_t last, bool proxyOnly, const char* host = "there")
{
    CHbaEntry port(portInfo(name(last), host), PROXY, PROXY_IP);
    port.SetProxyOnlyAccess(proxyOnly);
    return port;
}

// Returns the last byte of each name. "!" marks ports that can be managed only through a proxy.
static std::string describeList(const CHbaList& list)
{
    std::string text;
    for (const auto& [name, port] : list)
        text += std::to_string(name.wwn[7]) + (port.ProxyOnly() ? "! " : " ");
    return text;
}

static void setPorts(CHbaList& list, const std::vector<CHbaEntry>& ports)
{
    for (const CHbaEntry& port : ports)
        list.AddEntry(port);
    list.SetModified(false);
}

// Returns the messages in the discovery log since the last call, without the time and the port.
static std::string takeLogMessages()
{
    static size_t read = 0;
    std::string log, messages;
    readWholeFile("/tmp/discovery.log", log);
    for (size_t end; (end = log.find('\n', read)) != log.npos; read = end + 1)
        if (const size_t text = log.find(" -  ", read); text < end)
            messages += log.substr(text + 4, end + 1 - text - 4);
    return messages;
}

constexpr char REMOVED[] = " -- removed from discovery list\n";

TEST(HbaListMerge, ListTakesOverResultsOfACycle)
{
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_MODE", "0x12");
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_PATH", "/tmp/discovery.log");
    OpenDiscoLog();
    constexpr bool IN_BAND = true, OUT_OF_BAND = false, FINAL = true, INTERMEDIATE = false;
    const std::vector<CHbaEntry> known = {localPort(1),          localPort(2, LINK_STATUS_OVERHEATED),
                                          inBandPort(3),         inBandPort(4, "a host with a name of 31 letters"),
                                          proxyPort(5, false),   proxyPort(6, true),
                                          proxyPort(7, true, "")};
    const struct {
        const char* what;
        std::vector<CHbaEntry> known, found;
        bool inBand, final;
        bool isChanged, isModified;  // the expected result of the merge, and the state of the list after it
        std::string expectedList, expectedLog;
    } cases[] = {
        {"new ports",
         {inBandPort(2)},
         {inBandPort(1, "there"), inBandPort(3)},
         IN_BAND,
         INTERMEDIATE,
         true,
         true,
         "1 2 3 ",
         "MergeLists: Adding adapter on system there\nMergeLists: Adding adapter on system \n"},
        {"the same ports", known, known, IN_BAND, FINAL, false, false, "1 2 3 4 5 6! 7! ", ""},
        {"a changed port",
         {localPort(1)},
         {localPort(1, HBA_PORTSTATE_LINKDOWN)},
         IN_BAND,
         FINAL,
         true,
         false,
         "1 ",
         ""},
        {"ports that are found in band too",
         {proxyPort(5, true), proxyPort(6, true)},
         {inBandPort(5, "there"), inBandPort(6, "there")},
         IN_BAND,
         FINAL,
         true,
         false,
         "5 6 ",
         ""},
        {"an in-band cycle that has found nothing yet",
         known,
         {},
         IN_BAND,
         INTERMEDIATE,
         false,
         false,
         "1 2 3 4 5 6! 7! ",
         ""},
        {"an out-of-band cycle that has found nothing yet",
         known,
         {},
         OUT_OF_BAND,
         INTERMEDIATE,
         false,
         false,
         "1 2 3 4 5 6! 7! ",
         ""},
        {"an in-band cycle that found nothing",
         known,
         {},
         IN_BAND,
         FINAL,
         true,
         false,
         "2 5! 6! 7! ",
         std::string("MergeLists: No longer discovered on system here") + REMOVED +
             "MergeLists: Keeping local adapter with above operating temperature\n" +
             "MergeLists: No longer discovered" + REMOVED +
             "MergeLists: No longer discovered on system a host with a name of 31 letter" + REMOVED},
        {"an out-of-band cycle that found nothing",
         known,
         {},
         OUT_OF_BAND,
         FINAL,
         true,
         false,
         "1 2 3 4 5 ",
         std::string("MergeLists: No longer discovered on system there (10.1.2.3)") + REMOVED +
             "MergeLists: No longer discovered" + REMOVED},
        {"an overheated adapter of a remote host",
         {inBandPort(3, "", LINK_STATUS_OVERHEATED)},
         {},
         IN_BAND,
         FINAL,
         true,
         false,
         "",
         std::string("MergeLists: No longer discovered") + REMOVED},
        {"a port that can still be managed through a proxy",
         {proxyPort(5, false)},
         {},
         IN_BAND,
         FINAL,
         false,
         false,
         "5! ",
         ""},
    };
    takeLogMessages();
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        CHbaList mainList, results;
        setPorts(mainList, row.known);
        setPorts(results, row.found);
        EXPECT_EQ(mainList.MergeLists(results, row.inBand, row.final), row.isChanged);
        EXPECT_EQ(mainList.IsModified(), row.isModified);
        EXPECT_EQ(describeList(mainList), row.expectedList);
        EXPECT_EQ(takeLogMessages(), row.expectedLog);
    }
}

TEST(HbaListMerge, FinalMergeAddsPortsThatWereRemovedAfterAnIntermediateMerge)
{
    CHbaList mainList, results;
    setPorts(results, {inBandPort(1), inBandPort(2)});
    EXPECT_TRUE(mainList.MergeLists(results, true, false));
    EXPECT_FALSE(mainList.MergeLists(results, true, false));
    mainList.RemoveEntry(name(1));
    EXPECT_TRUE(mainList.MergeLists(results, true, true));
    EXPECT_EQ(describeList(mainList), "1 2 ");
}
