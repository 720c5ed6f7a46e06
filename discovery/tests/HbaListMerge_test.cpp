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

TEST(HbaListMerge, AnEntryTakesWhatANewerCopyKnowsBetter)
{
    const Change none = [](CHbaEntry&) {};
    const struct {
        const char* what;
        Change stored, newer;
        bool changed;
        bool (*result)(const CHbaEntry&);
    } cases[] = {
        {"nothing", none, none, false, [](auto& port) { return hasTarget(port, 2); }},
        {"link status", none, [](auto& port) { port.SetLinkStatus(6); }, true,
         [](auto& port) { return port.GetLinkStatus() == 6 && hasTarget(port, 2); }},
        {"an adapter that became too hot keeps all else", none,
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
        {"an adapter that is still too hot is merged whole",
         [](auto& port) { port.SetLinkStatus(LINK_STATUS_OVERHEATED); },
         [](auto& port) {
             port.SetLinkStatus(LINK_STATUS_OVERHEATED);
             port.ClearTargets();
         },
         true, [](auto& port) { return port.GetTargetCount() == 0; }},
        {"adapter information", none, [](auto& port) { port.GetHbaInfo().pciBus = 7; }, true,
         [](auto& port) { return port.GetHbaInfo().pciBus == 7; }},
        {"proxy address", none, [](auto& port) { port.SetProxyAddress(PROXY); }, true,
         [](auto& port) { return port.GetProxyAddress() == PROXY; }},
        {"no proxy address clears none", [](auto& port) { port.SetProxyAddress(PROXY); }, none, false,
         [](auto& port) { return port.GetProxyAddress() == PROXY; }},
        {"another kind of the same proxy", [](auto& port) { port.SetProxyAddress(PROXY); },
         [](auto& port) {
             HBA_NAME cim = PROXY;
             cim.wwn[0] = HOST_CIM;
             port.SetProxyAddress(cim);
         },
         false, [](auto& port) { return port.GetProxyAddress() == PROXY; }},
        {"proxy IP", none, [](auto& port) { port.SetProxyIpInfo(PROXY_IP); }, true,
         [](auto& port) { return port.GetProxyIpInfo() && port.GetProxyIpInfo()->port == PROXY_IP.port; }},
        {"no proxy IP any more", [](auto& port) { port.SetProxyIpInfo(PROXY_IP); }, none, true,
         [](auto& port) { return !port.GetProxyIpInfo(); }},
        {"found in band", [](auto& port) { port.SetProxyOnlyAccess(true); }, none, true,
         [](auto& port) { return !port.ProxyOnly(); }},
        {"found out of band too", none, [](auto& port) { port.SetProxyOnlyAccess(true); }, false,
         [](auto& port) { return !port.ProxyOnly(); }},
        {"names of an iSCSI function",
         [](auto& port) {
             port.SetSpecialFeatures(FUNCTION_ISCSI);
             port.GetISCSINames().SetNames("old", "default", "alias");
         },
         [](auto& port) { port.GetISCSINames().SetNames("new", "other", "alias"); }, true,
         [](auto& port) {
             return port.GetISCSINames().GetInitiatorName() == std::string("new") &&
                    port.GetISCSINames().GetDefaultName() == std::string("default");
         }},
        {"an iSCSI function without an alias",
         [](auto& port) {
             port.SetSpecialFeatures(FUNCTION_ISCSI);
             port.GetISCSINames().SetNames("old", "default", "alias");
         },
         [](auto& port) { port.GetISCSINames().SetNames("new", "other", nullptr); }, false,
         [](auto& port) { return port.GetISCSINames().GetInitiatorName() == std::string("old"); }},
        {"iSCSI names of another function", none, [](auto& port) { port.GetISCSINames().SetNames("a", "b", "c"); },
         false, [](auto& port) { return !port.GetISCSINames().GetInitiatorName(); }},
        {"another target", none,
         [](auto& port) {
             port.ClearTargets();
             port.AddTarget(fcTarget(name(9)));
         },
         true, [](auto& port) { return hasTarget(port, 9); }},
        {"an iSCSI target that lost its connection",
         [](auto& port) { port.AddTarget(iscsiTarget("iqn.a", "", ISCSI_TARGET_CONNECTED)); },
         [](auto& port) { port.AddTarget(iscsiTarget("iqn.a")); }, true,
         [](auto& port) { return port.CopyTargets().GetFirstEntry()->GetISCSITarget()->flags == 0; }},
        {"virtual ports", none, [](auto& port) { port.AddVPort(CVPortEntry(name(9))); }, true,
         [](auto& port) { return port.GetVPortCount() == 1; }},
        {"bind type", none, [](auto& port) { port.SetTargetBindType(BIND_TO_WWNN); }, true,
         [](auto& port) { return port.GetTargetBindType() == BIND_TO_WWNN; }},
        {"virtual functions", [](auto& port) { port.AddVF(name(8)); }, [](auto& port) { port.AddVF(name(9)); }, true,
         [](auto& port) { return port.GetVFCount() == 1; }},
        {"several things at once", none,
         [](auto& port) {
             port.SetLinkStatus(6);
             port.GetHbaInfo().pciBus = 7;
             port.ClearTargets();
             port.AddTarget(fcTarget(name(9)));
             port.AddVF(name(9));
         },
         true,
         [](auto& port) {
             return port.GetLinkStatus() == 6 && port.GetHbaInfo().pciBus == 7 && hasTarget(port, 9) &&
                    port.GetVFCount() == 1;
         }},
        {"what belongs to the entry itself", none,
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
        row.stored(stored);
        row.newer(newer);
        EXPECT_EQ(stored.MergeHbaEntry(newer), row.changed) << row.what;
        EXPECT_TRUE(row.result(stored)) << row.what;
    }
}

// ---- Lists

static CHbaEntry local(uint8_t last, uint32_t linkStatus = 2)
{
    CHbaEntry port(portInfo(name(last), "here"), true);
    port.SetLinkStatus(linkStatus);
    return port;
}

static CHbaEntry inBand(uint8_t last, const char* host = "", uint32_t linkStatus = 2)
{
    CHbaEntry port(portInfo(name(last), host), false);
    port.SetLinkStatus(linkStatus);
    return port;
}

static CHbaEntry throughProxy(uint8_t last, bool only, const char* host = "there")
{
    CHbaEntry port(portInfo(name(last), host), PROXY, PROXY_IP);
    port.SetProxyOnlyAccess(only);
    return port;
}

// The last bytes of the names; "!" marks ports that only a proxy leads to.
static std::string contents(const CHbaList& list)
{
    std::string text;
    for (const auto& [name, port] : list)
        text += std::to_string(name.wwn[7]) + (port.ProxyOnly() ? "! " : " ");
    return text;
}

static void fill(CHbaList& list, const std::vector<CHbaEntry>& ports)
{
    for (const CHbaEntry& port : ports)
        list.AddEntry(port);
    list.SetModified(false);
}

// The messages of the discovery log since the last call, without time and port.
static std::string logged()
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

TEST(HbaListMerge, ListsTakeWhatAPassFound)
{
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_MODE", "0x12");
    replaceKeyValue(DISC_SETTINGS_FILE, "DISCO_LOG_PATH", "/tmp/discovery.log");
    OpenDiscoLog();
    constexpr bool IN_BAND = true, OUT_OF_BAND = false, FINAL = true, INTERMEDIATE = false;
    const std::vector<CHbaEntry> known = {local(1),
                                          local(2, LINK_STATUS_OVERHEATED),
                                          inBand(3),
                                          inBand(4, "a host with a name of 31 letters"),
                                          throughProxy(5, false),
                                          throughProxy(6, true),
                                          throughProxy(7, true, "")};
    const struct {
        const char* what;
        std::vector<CHbaEntry> known, found;
        bool inBand, final;
        bool changed, modified;
        std::string contents, log;
    } cases[] = {
        {"new ports",
         {inBand(2)},
         {inBand(1, "there"), inBand(3)},
         IN_BAND,
         INTERMEDIATE,
         true,
         true,
         "1 2 3 ",
         "MergeLists: Adding adapter on system there\nMergeLists: Adding adapter on system \n"},
        {"the same ports", known, known, IN_BAND, FINAL, false, false, "1 2 3 4 5 6! 7! ", ""},
        {"a changed port", {local(1)}, {local(1, 6)}, IN_BAND, FINAL, true, false, "1 ", ""},
        {"ports that are found in band too",
         {throughProxy(5, true), throughProxy(6, true)},
         {inBand(5, "there"), inBand(6, "there")},
         IN_BAND,
         FINAL,
         true,
         false,
         "5 6 ",
         ""},
        {"nothing yet", known, {}, IN_BAND, INTERMEDIATE, false, false, "1 2 3 4 5 6! 7! ", ""},
        {"nothing yet out of band", known, {}, OUT_OF_BAND, INTERMEDIATE, false, false, "1 2 3 4 5 6! 7! ", ""},
        {"nothing in band",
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
        {"nothing out of band",
         known,
         {},
         OUT_OF_BAND,
         FINAL,
         true,
         false,
         "1 2 3 4 5 ",
         std::string("MergeLists: No longer discovered on system there (10.1.2.3)") + REMOVED +
             "MergeLists: No longer discovered" + REMOVED},
        {"another host's hot adapter",
         {inBand(3, "", LINK_STATUS_OVERHEATED)},
         {},
         IN_BAND,
         FINAL,
         true,
         false,
         "",
         std::string("MergeLists: No longer discovered") + REMOVED},
        {"only ports that others lead to", {throughProxy(5, false)}, {}, IN_BAND, FINAL, false, false, "5! ", ""},
    };
    logged();
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        CHbaList mainList, results;
        fill(mainList, row.known);
        fill(results, row.found);
        EXPECT_EQ(mainList.MergeLists(results, row.inBand, row.final), row.changed);
        EXPECT_EQ(mainList.IsModified(), row.modified);
        EXPECT_EQ(contents(mainList), row.contents);
        EXPECT_EQ(logged(), row.log);
    }
}

TEST(HbaListMerge, APortThatWentSinceAnIntermediateMergeComesBackWithTheFinalOne)
{
    CHbaList mainList, results;
    fill(results, {inBand(1), inBand(2)});
    EXPECT_TRUE(mainList.MergeLists(results, true, false));
    EXPECT_FALSE(mainList.MergeLists(results, true, false));
    mainList.RemoveEntry(name(1));
    EXPECT_TRUE(mainList.MergeLists(results, true, true));
    EXPECT_EQ(contents(mainList), "1 2 ");
}
