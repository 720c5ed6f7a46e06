// run: threads
#include "discovery/HbaList.h"

#include <thread>

#include "discovery/tests/HbaListTest.h"

// Returns the names of iSCSI targets, and the last byte of the WWPNs of Fibre Channel targets.
static std::vector<std::string> listTargets(const CHbaEntry& port)
{
    std::vector<std::string> texts;
    for (const auto& [key, target] : port.CopyTargets()) {
        const _RM_ISCSI_TARGET* iscsi = target.GetISCSITarget();
        texts.push_back(iscsi ? iscsi->name : std::to_string(target.GetTargetEntry().wwpn.wwn[7]));
    }
    return texts;
}

TEST(HbaList, SortsEntriesByNameAndRejectsSecondEntryWithTheSameName)
{
    // Ports are sorted by the unsigned bytes of their names.
    CHbaList ports;
    for (const HBA_NAME& port : {name(0x80), name(0x7F), name(0, 0xFF), name(1, 0x20)})
        EXPECT_TRUE(ports.AddEntry(CHbaEntry(port)));
    EXPECT_EQ(formatNames(ports), "127 128 1 0 ");
    ports.SetModified(false);
    EXPECT_FALSE(ports.AddEntry(CHbaEntry(portInfo(name(0x80), "second"), true)));
    EXPECT_TRUE(ports.IsModified());
    EXPECT_EQ(ports.FindEntry(name(0x80))->GetHostName(), "");
    EXPECT_EQ(ports.FindEntry(name(2)), nullptr);

    // The list of targets begins with iSCSI targets.
    CHbaEntry port;
    EXPECT_TRUE(port.AddTarget(fcTarget(name(0x80))));
    EXPECT_TRUE(port.AddTarget(iscsiTarget("iqn.b")));
    EXPECT_TRUE(port.AddTarget(fcTarget(name(0x7F))));
    EXPECT_TRUE(port.AddTarget(iscsiTarget("iqn.\xC3\xA4")));
    EXPECT_TRUE(port.AddTarget(iscsiTarget("iqn.a")));
    EXPECT_FALSE(port.AddTarget(iscsiTarget("iqn.a", "alias")));
    RM_NodeInfoEntry sameName = fcTarget(name(0x80));
    sameName.targetID = 5;
    EXPECT_FALSE(port.AddTarget(sameName));
    EXPECT_EQ(listTargets(port), (std::vector<std::string>{"iqn.a", "iqn.b", "iqn.\xC3\xA4", "127", "128"}));

    // Each virtual function is added only once.
    for (uint8_t last : {0x80, 1, 0x7F})
        EXPECT_TRUE(port.AddVF(name(last)));
    EXPECT_FALSE(port.AddVF(name(1)));
    EXPECT_EQ(port.GetVFCount(), 3u);
}

TEST(HbaList, IterationContinuesWhenEntriesAreAddedAndRemoved)
{
    CHbaList ports;
    for (uint8_t last : {1, 2, 4, 5, 6})
        ports.AddEntry(CHbaEntry(name(last)));
    EXPECT_FALSE(ports.RemoveCurrentEntry());
    std::string seen;
    for (CHbaEntry* port = ports.GetFirstEntry(); port; port = ports.GetNextEntry()) {
        const uint8_t last = port->GetKey().wwn[7];
        seen += std::to_string(last) + ' ';
        if (last == 2) {
            EXPECT_TRUE(ports.RemoveCurrentEntry());
            EXPECT_FALSE(ports.RemoveCurrentEntry());
            ports.RemoveEntry(name(4));  // the entry that would come next
            ports.AddEntry(CHbaEntry(name(3)));
        }
        if (last == 6)
            ports.RemoveCurrentEntry();
    }
    EXPECT_EQ(seen, "1 2 3 5 6 ");
    EXPECT_EQ(formatNames(ports), "1 3 5 ");
    EXPECT_EQ(ports.GetNextEntry(), nullptr);
    EXPECT_EQ(ports.GetFirstEntry()->GetKey(), name(1));
}

// Each row changes one property of an entry. `isEqual` says whether the entry must still equal the original.
template <typename Entry>
struct Change {
    const char* property;
    bool isEqual;
    void (*change)(Entry&);
};

TEST(HbaList, TargetsAreEqualIfTheirStateIsEqual)
{
    const Change<RM_NodeInfoEntry> fcChanges[] = {
        {"bind type", false, [](auto& target) { target.Type = NODE_BY_WWPN; }},
        {"node state", false, [](auto& target) { target.nodeState = NODE_STATE_FCP; }},
        {"node name", false, [](auto& target) { target.wwnn = name(9); }},
        {"FCP LUN", false, [](auto& target) { target.FcpLun = uint64_t(1) << 40; }},
        {"device name", false, [](auto& target) { memset(target.OSDeviceName, 'x', sizeof target.OSDeviceName); }},
        {"rest of the device name's buffer", true, [](auto& target) { target.OSDeviceName[200] = 'x'; }},
        {"bus", false, [](auto& target) { target.pathID = 1; }},
        {"target", false, [](auto& target) { target.targetID = 1; }},
        {"LUN", false, [](auto& target) { target.lun = 1; }},
        {"FC id", true, [](auto& target) { target.d_id = 1; }},
        {"LUID", true, [](auto& target) { target.LUID[0] = 'x'; }},
    };
    const CTargetEntry fc(fcTarget(name(1)));
    for (const auto& row : fcChanges) {
        RM_NodeInfoEntry changed = fcTarget(name(1));
        row.change(changed);
        EXPECT_EQ(fc == CTargetEntry(changed), row.isEqual) << row.property;
    }

    const Change<_RM_ISCSI_TARGET> iscsiChanges[] = {
        {"alias", false, [](auto& target) { target.alias[0] = 'x'; }},
        {"sessions", false, [](auto& target) { target.flags ^= ISCSI_TARGET_SESSIONS; }},
        {"connection", false, [](auto& target) { target.flags ^= ISCSI_TARGET_CONNECTED; }},
        {"other flags", true, [](auto& target) { target.flags ^= 0x3F; }},
        // Ignored, because only targets with the same name are compared.
        {"name", true, [](auto& target) { target.name[0] = 'x'; }},
    };
    const _RM_ISCSI_TARGET iscsi = iscsiTarget("iqn.a", "alias", ISCSI_TARGET_SESSIONS);
    for (const auto& row : iscsiChanges) {
        _RM_ISCSI_TARGET changed = iscsi;
        row.change(changed);
        EXPECT_EQ(CTargetEntry(iscsi) == CTargetEntry(changed), row.isEqual) << row.property;
    }
    EXPECT_FALSE(CTargetEntry(iscsi) == fc);
}

static CHbaEntry remotePort()
{
    CHbaEntry port(portInfo(name(1), "host"), {}, {.address = {10, 1, 2, 3}, .port = 23333});
    port.AddTarget(fcTarget(name(2)));
    CVPortEntry vport(name(3));
    vport.AddTarget(fcTarget(name(4)));
    port.AddVPort(vport);
    port.AddVF(name(5));
    return port;
}

TEST(HbaList, PortsAreEqualIfTheirStateIsEqual)
{
    const Change<CHbaEntry> changes[] = {
        {"local port", false,
         [](auto& port) {
             CHbaEntry local(port.GetHbaInfo(), true);
             port = local;
         }},
        {"adapter information", false, [](auto& port) { port.GetHbaInfo().adapterId[31] = 'x'; }},
        {"proxy address", false, [](auto& port) { port.SetProxyAddress(name(9)); }},
        {"kind of proxy", true,
         [](auto& port) {
             HBA_NAME proxy = port.GetProxyAddress();
             proxy.wwn[0] = HOST_CIM;
             port.SetProxyAddress(proxy);
         }},
        {"proxy only", false, [](auto& port) { port.SetProxyOnlyAccess(false); }},
        {"proxy IP", false,
         [](auto& port) {
             port.SetProxyIpInfo({.address = {10, 1, 2, 3}, .port = 23334});
         }},
        {"link status", false, [](auto& port) { port.SetLinkStatus(HBA_PORTSTATE_LINKDOWN); }},
        {"targets", false, [](auto& port) { port.AddTarget(fcTarget(name(9))); }},
        {"other target", false,
         [](auto& port) {
             port.ClearTargets();
             port.AddTarget(fcTarget(name(9)));
         }},
        {"virtual ports", false, [](auto& port) { port.ClearVPorts(); }},
        {"target of a virtual port", false,
         [](auto& port) {
             port.ClearVPorts();
             port.AddVPort(CVPortEntry(name(3)));
         }},
        {"node name of a virtual port", false,
         [](auto& port) {
             port.ClearVPorts();
             CVPortEntry vport(name(3), name(9));
             vport.AddTarget(fcTarget(name(4)));
             port.AddVPort(vport);
         }},
        {"virtual functions", false, [](auto& port) { port.AddVF(name(9)); }},
        {"information valid", true, [](auto& port) { port.SetHbaInfoValid(true); }},
        {"mark", true, [](auto& port) { port.SetDiscoveryMark(9); }},
        {"special features", true, [](auto& port) { port.SetSpecialFeatures(FUNCTION_NIC); }},
        {"old target count", true, [](auto& port) { port.SetOldTargetCount(9); }},
        {"target-map retries", true, [](auto& port) { port.ResetTargetMapRetries(); }},
        {"bind type", true, [](auto& port) { port.SetTargetBindType(0); }},
        {"iSCSI names", true, [](auto& port) { port.GetISCSINames().SetNames("a", "b", "c"); }},
    };
    const CHbaEntry port = remotePort();
    for (const auto& row : changes) {
        CHbaEntry changed = port;
        EXPECT_TRUE(port == changed) << "a copy";
        row.change(changed);
        EXPECT_EQ(port == changed, row.isEqual) << row.property;
    }
}

TEST(HbaList, CopiesEntriesThatFitAndReturnsNumberOfOthers)
{
    CHbaEntry port;
    CVPortEntry vport(name(1), name(2));
    for (uint8_t last = 1; last <= 5; ++last) {
        port.AddTarget(fcTarget(name(last)));
        vport.AddTarget(fcTarget(name(last + 10)));
    }
    port.AddVPort(vport);
    port.AddVPort(CVPortEntry(name(3)));

    // Both the port and its virtual port have five targets.
    const struct {
        uint32_t capacity, copied, left;
    } rows[] = {{.capacity = 0, .copied = 0, .left = 5},
                {.capacity = 2, .copied = 2, .left = 3},
                {.capacity = 5, .copied = 5, .left = 0},
                {.capacity = 8, .copied = 5, .left = 0}};
    for (const auto& [capacity, copied, left] : rows) {
        std::vector<RM_NodeInfoEntry> targets(capacity);
        uint32_t count = capacity;
        EXPECT_EQ(port.GetTargets(targets.data(), &count), left);
        EXPECT_EQ(count, copied);
        for (uint32_t i = 0; i < copied; ++i)
            EXPECT_EQ(targets[i].wwpn, name(i + 1));
        count = capacity;
        EXPECT_EQ(port.GetVPortTargets(name(1), targets.data(), &count), left);
        EXPECT_EQ(count, copied);
        for (uint32_t i = 0; i < copied; ++i)
            EXPECT_EQ(targets[i].wwpn, name(i + 11));
    }

    // An unknown virtual port has no targets.
    uint32_t count = 4;
    EXPECT_EQ(port.GetVPortTargets(name(9), nullptr, &count), 0u);
    EXPECT_EQ(count, 0u);

    // The buffer has space for one of two virtual ports.
    discovery_vport_info vports[1];
    count = 1;
    EXPECT_EQ(port.GetVPorts(vports, &count), 1u);
    EXPECT_EQ(vports[0].wwpn, name(1));
    EXPECT_EQ(vports[0].wwnn, name(2));
    EXPECT_EQ(vports[0].targetCount, 5u);
}

TEST(HbaList, CopiesEitherAllVirtualFunctionsOrNone)
{
    constexpr int COPIED = 0, TOO_SMALL = 1;
    alignas(discovery_vf_addrs) uint8_t buffer[4 + 3 * sizeof(HBA_NAME)] = {};
    auto* addresses = reinterpret_cast<discovery_vf_addrs*>(buffer);
    CHbaEntry port;
    EXPECT_EQ(port.GetVirtualFunctionAddrs(addresses), COPIED);
    EXPECT_EQ(addresses->count, 0u);
    for (uint8_t last : {3, 1, 2})
        port.AddVF(name(last));
    addresses->count = 2;
    EXPECT_EQ(port.GetVirtualFunctionAddrs(addresses), TOO_SMALL);
    EXPECT_EQ(addresses->count, 3u);
    EXPECT_EQ(addresses->addresses[0], HBA_NAME{});
    EXPECT_EQ(port.GetVirtualFunctionAddrs(addresses), COPIED);
    EXPECT_EQ(addresses->addresses[2], name(3));
}

TEST(HbaList, NewPortHasDefaultValues)
{
    CHbaEntry port(name(1));
    EXPECT_EQ(port.GetTargetBindType(), uint32_t(BIND_AUTOMAP | BIND_TO_WWPN));
    EXPECT_EQ(port.GetLinkStatus(), uint32_t(HBA_PORTSTATE_ONLINE));
    for (uint32_t retries : {3, 2, 1, 0, 0})
        EXPECT_EQ(port.GetTargetMapRetries(), retries);
    EXPECT_EQ(port.GetISCSINames().GetAlias(), nullptr);
    port.GetISCSINames().SetNames(std::string(300, 'x').c_str(), "", nullptr);
    EXPECT_EQ(port.GetISCSINames().GetInitiatorName(), std::string(255, 'x'));
    EXPECT_STREQ(port.GetISCSINames().GetDefaultName(), "");
    EXPECT_EQ(port.GetISCSINames().GetAlias(), nullptr);

    // The proxy address contains the kind of the host, the TCP port and the IPv4 address. For an IPv6 host, it is the
    // address that the caller passes.
    const HBA_NAME ipv6Proxy = {HOST_OUT_OF_BAND, HOST_IN_TABLE, 0, 0, 7};
    const struct {
        RM_IP_INFO ip;
        HBA_NAME proxy;
    } cases[] = {
        {{.address = {10, 1, 2, 3}, .port = 0x5B25}, {HOST_OUT_OF_BAND, 0, 0x25, 0x5B, 10, 1, 2, 3}},
        {{.address = {10, 1, 2, 3}, .port = 0x1764, .flags = RM_IP_CIM}, {HOST_CIM, 0, 0x64, 0x17, 10, 1, 2, 3}},
        {{.address = {0xFE, 0x80}, .port = 0x5B25, .flags = RM_IP_V6}, ipv6Proxy},
    };
    for (const auto& row : cases) {
        const CHbaEntry remote(portInfo(name(1)), ipv6Proxy, row.ip);
        EXPECT_EQ(remote.GetProxyAddress(), row.proxy);
        EXPECT_EQ(memcmp(remote.GetProxyIpInfo(), &row.ip, sizeof row.ip), 0);
        EXPECT_TRUE(remote.ProxyOnly());
        EXPECT_FALSE(remote.IsLocalPort());
    }
}

TEST(HbaList, HostsAreSortedByNameAndContainTheirPorts)
{
    CHbaList ports;
    ports.AddEntry(CHbaEntry(portInfo(name(1), "beta"), false));
    ports.AddEntry(CHbaEntry(portInfo(name(2), "alpha"), true));
    ports.AddEntry(CHbaEntry(portInfo(name(3), "beta"), false));
    for (int i = 0; i < 300; ++i)
        ports.AddEntry(CHbaEntry(portInfo(name(i, 0x20 + i / 256), "large"), false));
    CSystemList hosts = CreateSystemListFromHbaList(ports);
    EXPECT_EQ(hosts.GetCount(), 3u);
    const CSystemEntry* host = hosts.GetFirstEntry();
    EXPECT_EQ(host->GetSystemName(), "alpha");
    EXPECT_TRUE(host->IsLocalSystem());
    host = hosts.GetNextEntry();
    EXPECT_EQ(host->GetSystemName(), "beta");
    EXPECT_FALSE(host->IsLocalSystem());
    EXPECT_EQ(host->GetHbaCount(), 2u);
    EXPECT_EQ(host->GetHbaEntry(1)->GetKey(), name(3));
    EXPECT_EQ(host->GetHbaEntry(2), nullptr);
    EXPECT_EQ(hosts.GetNextEntry()->GetHbaCount(), uint32_t(DISC_MAX_SYSTEM_HBAS));
}

TEST(HbaList, ListOfStoragePortsRecordsChanges)
{
    CDiscoWWPNList ports;
    const auto takeChangedFlag = [&] {
        const bool flag = ports.IsListChanged();
        ports.SetListChanged(false);
        return flag;
    };
    EXPECT_TRUE(ports.AddEntry(CDiscoWWPNEntry(name(1))));
    EXPECT_TRUE(takeChangedFlag());
    ports.ResetCycleDiscoveredPorts();
    EXPECT_FALSE(ports.AddEntry(CDiscoWWPNEntry(name(1))));
    EXPECT_FALSE(ports.RemoveEntry(name(2)));
    EXPECT_FALSE(takeChangedFlag());
    EXPECT_TRUE(ports.FindEntry(name(1))->IsDiscovered());
    EXPECT_FALSE(ports.FindEntry(name(1))->IsDiscoveredDuringCycle());
    EXPECT_TRUE(ports.RemoveEntry(name(1)));
    EXPECT_TRUE(takeChangedFlag());
}

// Some threads fill the lists inside an entry, while others read, copy, compare and merge the entry.
TEST(HbaListThreads, CanUseOneEntryAtTheSameTime)
{
    CHbaEntry port(name(1));
    std::vector<std::thread> threads;
    for (uint8_t first = 1; first <= 3; ++first)
        threads.emplace_back([&port, first] {
            for (int last = 0; last < 100; ++last) {
                port.AddTarget(fcTarget(name(last, first)));
                CVPortEntry vport(name(last, first));
                vport.AddTarget(fcTarget(name(last)));
                port.AddVPort(vport);
                port.AddVF(name(last, first));
            }
        });
    for (int reader = 0; reader < 3; ++reader)
        threads.emplace_back([&port] {
            for (int i = 0; i < 30; ++i) {
                RM_NodeInfoEntry targets[4];
                discovery_vport_info vports[4];
                uint32_t count = 4;
                port.GetTargets(targets, &count);
                count = 4;
                port.GetVPorts(vports, &count);
                count = 4;
                port.GetVPortTargets(name(5, 1), targets, &count);
                CHbaEntry copy = port;
                copy.MergeHbaEntry(port);
                (void)(copy == port);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(port.GetTargetCount(), 300u);
    EXPECT_EQ(port.GetVPortCount(), 300u);
    EXPECT_EQ(port.GetVFCount(), 300u);
}

// Workers take ports from one list, and add them to a list of results. At the same time, other threads merge the
// results into the main list, and copy a port from there.
TEST(HbaListThreads, CanFillAListWhileItIsMerged)
{
    constexpr int PORTS = 200;
    CHbaList ports, results, mainList;
    for (int i = 0; i < PORTS; ++i)
        ports.AddEntry(CHbaEntry(name(i)));
    std::atomic<int> taken = 0;
    std::vector<std::thread> threads;
    for (int worker = 0; worker < 4; ++worker)
        threads.emplace_back([&] {
            while (CHbaEntry* port = ports.InterlockedGetNextEntry()) {
                port->AddTarget(fcTarget(name(1)));
                std::lock_guard lock(results);
                results.AddEntry(*port);
                ++taken;
            }
        });
    threads.emplace_back([&] {
        do {
            mainList.MergeLists(results, true, false);
        } while (taken < PORTS);
    });
    threads.emplace_back([&] {
        do {
            const auto port = mainList.CopyEntry(name(5));
            EXPECT_TRUE(!port || port->GetTargetCount() == 1);
        } while (taken < PORTS);
    });
    for (std::thread& thread : threads)
        thread.join();
    mainList.MergeLists(results, true, true);
    EXPECT_EQ(taken, PORTS);
    EXPECT_EQ(mainList.GetCount(), uint32_t(PORTS));
}
