// ./test.sh tsan also runs this file, to find data races.
// So the thread sanitizer checks the tests at the end of this file, which use several threads (see docs/testing.md).
#include "discovery/HbaList.h"

#include <thread>

#include "discovery/tests/HbaListTest.h"

// Returns a text for each target, in the order of the list: the name of an iSCSI target, or the last byte of the WWPN
// of a Fibre Channel target.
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
    // Ports are sorted by the bytes of their names, which are unsigned numbers. wwn(last, first) creates a name from
    // its last byte and its first byte, which is 0x10 by default.
    CHbaList ports;
    for (const HBA_NAME& port : {wwn(0x80), wwn(0x7F), wwn(0, 0xFF), wwn(1, 0x20)})
        EXPECT_TRUE(ports.AddEntry(CHbaEntry(port)));
    EXPECT_EQ(numbersOf(ports), (std::vector{0x7F, 0x80, 1, 0}));

    // A second port with the same name is rejected, and the first port remains. AddEntry() always marks the list as
    // modified, even in this case.
    ports.SetModified(false);
    EXPECT_FALSE(ports.AddEntry(CHbaEntry(portInfo(wwn(0x80), "host of the second port"), LOCAL_PORT)));
    EXPECT_TRUE(ports.IsModified());
    EXPECT_EQ(ports.FindEntry(wwn(0x80))->GetHostName(), "");
    EXPECT_EQ(ports.FindEntry(wwn(2)), nullptr) << "the list has no such port";

    // The targets of a port are sorted, too. The iSCSI targets come first.
    CHbaEntry port;
    EXPECT_TRUE(port.AddTarget(fcTarget(wwn(128))));
    EXPECT_TRUE(port.AddTarget(iscsiTarget("iqn.b")));
    EXPECT_TRUE(port.AddTarget(fcTarget(wwn(127))));
    EXPECT_TRUE(port.AddTarget(iscsiTarget("iqn.\xC3\xA4")));  // a letter outside of ASCII comes after "b"
    EXPECT_TRUE(port.AddTarget(iscsiTarget("iqn.a")));
    EXPECT_FALSE(port.AddTarget(iscsiTarget("iqn.a", "alias"))) << "the port already has a target of this name";
    RM_NodeInfoEntry sameName = fcTarget(wwn(128));
    sameName.targetID = 5;
    EXPECT_FALSE(port.AddTarget(sameName)) << "the port already has a target of this name";
    EXPECT_EQ(listTargets(port), (std::vector<std::string>{"iqn.a", "iqn.b", "iqn.\xC3\xA4", "127", "128"}));

    // Each virtual function is added only once.
    for (uint8_t number : {0x80, 1, 0x7F})
        EXPECT_TRUE(port.AddVF(wwn(number)));
    EXPECT_FALSE(port.AddVF(wwn(1)));
    EXPECT_EQ(port.GetVFCount(), 3u);
}

TEST(HbaList, IterationContinuesWhenEntriesAreAddedAndRemoved)
{
    CHbaList ports;
    for (uint8_t number : {1, 2, 4, 5, 6})
        ports.AddEntry(CHbaEntry(wwn(number)));
    EXPECT_FALSE(ports.RemoveCurrentEntry()) << "there is no current entry before the iteration";

    // While port 2 is the current entry, the test removes it. It also replaces port 4, which would come next, by
    // port 3.
    std::vector<int> visitedPorts;
    for (CHbaEntry* port = ports.GetFirstEntry(); port; port = ports.GetNextEntry()) {
        const int number = port->GetKey().wwn[7];
        visitedPorts.push_back(number);
        if (number == 2) {
            EXPECT_TRUE(ports.RemoveCurrentEntry());
            EXPECT_FALSE(ports.RemoveCurrentEntry()) << "the current entry is already removed";
            ports.RemoveEntry(wwn(4));
            ports.AddEntry(CHbaEntry(wwn(3)));
        }
        if (number == 6)
            ports.RemoveCurrentEntry();
    }
    EXPECT_EQ(visitedPorts, (std::vector{1, 2, 3, 5, 6}));
    EXPECT_EQ(numbersOf(ports), (std::vector{1, 3, 5}));

    // After the end of the iteration, only GetFirstEntry() begins again.
    EXPECT_EQ(ports.GetNextEntry(), nullptr);
    EXPECT_EQ(ports.GetFirstEntry()->GetKey(), wwn(1));
}

// Changes one property of an entry. `isEqual` says whether the changed entry must still equal the original.
template <typename Entry>
struct Change {
    const char* property;
    bool isEqual;
    void (*change)(Entry&);
};
constexpr bool EQUAL = true, DIFFERENT = false;

TEST(HbaList, TargetComparisonIgnoresUnreportedData)
{
    // Each row changes one property of a copy. DIFFERENT means that discovery reports such a change, so the copy must
    // differ from its original. First come Fibre Channel targets.
    const Change<RM_NodeInfoEntry> fcChanges[] = {
        {"bind type", DIFFERENT, [](auto& target) { target.Type = NODE_BY_WWPN; }},
        {"node state", DIFFERENT, [](auto& target) { target.nodeState = NODE_STATE_FCP; }},
        {"node name", DIFFERENT, [](auto& target) { target.wwnn = wwn(9); }},
        {"FCP LUN", DIFFERENT, [](auto& target) { target.FcpLun = uint64_t(1) << 40; }},
        {"device name", DIFFERENT, [](auto& target) { memset(target.OSDeviceName, 'x', sizeof target.OSDeviceName); }},
        {"unused bytes after the device name", EQUAL, [](auto& target) { target.OSDeviceName[200] = 'x'; }},
        {"bus", DIFFERENT, [](auto& target) { target.pathID = 1; }},
        {"target", DIFFERENT, [](auto& target) { target.targetID = 1; }},
        {"LUN", DIFFERENT, [](auto& target) { target.lun = 1; }},
        {"FC id", EQUAL, [](auto& target) { target.d_id = 1; }},
        {"LUID", EQUAL, [](auto& target) { target.LUID[0] = 'x'; }},
    };
    const CTargetEntry fc(fcTarget(wwn(1)));
    for (const auto& row : fcChanges) {
        RM_NodeInfoEntry changed = fcTarget(wwn(1));
        row.change(changed);
        EXPECT_EQ(fc == CTargetEntry(changed), row.isEqual) << "after a change of the " << row.property;
    }

    // iSCSI targets
    constexpr uint8_t OTHER_FLAGS = uint8_t(~(ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED));
    const Change<_RM_ISCSI_TARGET> iscsiChanges[] = {
        {"alias", DIFFERENT, [](auto& target) { target.alias[0] = 'x'; }},
        {"sessions", DIFFERENT, [](auto& target) { target.flags ^= ISCSI_TARGET_SESSIONS; }},
        {"connection", DIFFERENT, [](auto& target) { target.flags ^= ISCSI_TARGET_CONNECTED; }},
        {"other flags", EQUAL, [](auto& target) { target.flags ^= OTHER_FLAGS; }},
        // The name is ignored, because only targets with the same name are compared.
        {"name", EQUAL, [](auto& target) { target.name[0] = 'x'; }},
    };
    const _RM_ISCSI_TARGET iscsi = iscsiTarget("iqn.a", "alias", ISCSI_TARGET_SESSIONS);
    for (const auto& row : iscsiChanges) {
        _RM_ISCSI_TARGET changed = iscsi;
        row.change(changed);
        EXPECT_EQ(CTargetEntry(iscsi) == CTargetEntry(changed), row.isEqual)
            << "after a change of the " << row.property;
    }
    EXPECT_FALSE(CTargetEntry(iscsi) == fc) << "an iSCSI target never equals a Fibre Channel target";
}

// Returns a port with a target, a virtual port that has a target of its own, and a virtual function.
static CHbaEntry createRemotePort()
{
    CHbaEntry port(portInfo(wwn(1), "host"), {}, {.address = {10, 1, 2, 3}, .port = 23333});
    port.AddTarget(fcTarget(wwn(2)));
    CVPortEntry vport(wwn(3));
    vport.AddTarget(fcTarget(wwn(4)));
    port.AddVPort(vport);
    port.AddVF(wwn(5));
    return port;
}

TEST(HbaList, PortComparisonIgnoresSomeProperties)
{
    // Each row changes one property of a copy. DIFFERENT means that the copy must then differ from its original. EQUAL
    // means that the comparison ignores the property (see CHbaEntry::operator==).
    const Change<CHbaEntry> changes[] = {
        {"local port", DIFFERENT,
         [](auto& port) {
             CHbaEntry local(port.GetHbaInfo(), LOCAL_PORT);
             port = local;
         }},
        {"adapter information", DIFFERENT, [](auto& port) { port.GetHbaInfo().adapterId[31] = 'x'; }},
        {"proxy address", DIFFERENT, [](auto& port) { port.SetProxyAddress(wwn(9)); }},
        {"kind of proxy", EQUAL,
         [](auto& port) {
             HBA_NAME proxy = port.GetProxyAddress();
             proxy.wwn[0] = HOST_CIM;
             port.SetProxyAddress(proxy);
         }},
        {"way to manage the port (only through the proxy)", DIFFERENT,
         [](auto& port) { port.SetProxyOnlyAccess(false); }},
        {"proxy IP", DIFFERENT,
         [](auto& port) {
             port.SetProxyIpInfo({.address = {10, 1, 2, 3}, .port = 23334});
         }},
        {"link status", DIFFERENT, [](auto& port) { port.SetLinkStatus(HBA_PORTSTATE_LINKDOWN); }},
        {"number of targets", DIFFERENT, [](auto& port) { port.AddTarget(fcTarget(wwn(9))); }},
        {"only target", DIFFERENT,
         [](auto& port) {
             port.ClearTargets();
             port.AddTarget(fcTarget(wwn(9)));
         }},
        {"virtual ports", DIFFERENT, [](auto& port) { port.ClearVPorts(); }},
        {"target of the virtual port", DIFFERENT,
         [](auto& port) {
             port.ClearVPorts();
             port.AddVPort(CVPortEntry(wwn(3)));
         }},
        {"node name of the virtual port", DIFFERENT,
         [](auto& port) {
             port.ClearVPorts();
             CVPortEntry vport(wwn(3), wwn(9));
             vport.AddTarget(fcTarget(wwn(4)));
             port.AddVPort(vport);
         }},
        {"virtual functions", DIFFERENT, [](auto& port) { port.AddVF(wwn(9)); }},
        {"flag for valid information", EQUAL, [](auto& port) { port.SetHbaInfoValid(true); }},
        {"mark", EQUAL, [](auto& port) { port.SetDiscoveryMark(9); }},
        {"special features", EQUAL, [](auto& port) { port.SetSpecialFeatures(FUNCTION_NIC); }},
        {"old target count", EQUAL, [](auto& port) { port.SetOldTargetCount(9); }},
        {"retries for targets", EQUAL, [](auto& port) { port.ResetTargetMapRetries(); }},
        {"bind type", EQUAL, [](auto& port) { port.SetTargetBindType(0); }},
        {"iSCSI names", EQUAL, [](auto& port) { port.GetISCSINames().SetNames("a", "b", "c"); }},
    };
    const CHbaEntry port = createRemotePort();
    for (const auto& row : changes) {
        CHbaEntry changed = port;
        EXPECT_TRUE(port == changed) << "a copy must equal its original";
        row.change(changed);
        EXPECT_EQ(port == changed, row.isEqual) << "after a change of the " << row.property;
    }
}

TEST(HbaList, CopiesEntriesThatFitAndReturnsNumberOfOthers)
{
    // The port has the targets 1 to 5. It also has two virtual ports: the first one has the targets 11 to 15, and the
    // second one has no targets.
    const HBA_NAME firstVPort = wwn(1), firstVPortNode = wwn(2), secondVPort = wwn(3), unknownVPort = wwn(9);
    CHbaEntry port;
    CVPortEntry vport(firstVPort, firstVPortNode);
    for (uint8_t number = 1; number <= 5; ++number) {
        port.AddTarget(fcTarget(wwn(number)));
        vport.AddTarget(fcTarget(wwn(number + 10)));
    }
    port.AddVPort(vport);
    port.AddVPort(CVPortEntry(secondVPort));

    // GetTargets() and GetVPortTargets() return the number of targets that did not fit. `count` is the capacity before
    // the call, and the number of copied targets after it.
    const struct {
        uint32_t capacity, copied, left;
    } rows[] = {{.capacity = 0, .copied = 0, .left = 5},
                {.capacity = 2, .copied = 2, .left = 3},
                {.capacity = 5, .copied = 5, .left = 0},
                {.capacity = 8, .copied = 5, .left = 0}};
    for (const auto& [capacity, copied, left] : rows) {
        SCOPED_TRACE(testing::Message() << "capacity " << capacity);
        std::vector<RM_NodeInfoEntry> targets(capacity);
        uint32_t count = capacity;
        EXPECT_EQ(port.GetTargets(targets.data(), &count), left);
        EXPECT_EQ(count, copied);
        for (uint32_t i = 0; i < copied; ++i)
            EXPECT_EQ(targets[i].wwpn, wwn(i + 1));

        count = capacity;
        EXPECT_EQ(port.GetVPortTargets(firstVPort, targets.data(), &count), left);
        EXPECT_EQ(count, copied);
        for (uint32_t i = 0; i < copied; ++i)
            EXPECT_EQ(targets[i].wwpn, wwn(i + 11));
    }

    // An unknown virtual port has no targets.
    uint32_t count = 4;
    EXPECT_EQ(port.GetVPortTargets(unknownVPort, nullptr, &count), 0u);
    EXPECT_EQ(count, 0u);

    // The buffer has space for one of the two virtual ports.
    discovery_vport_info vports[1];
    count = 1;
    EXPECT_EQ(port.GetVPorts(vports, &count), 1u) << "one virtual port does not fit";
    EXPECT_EQ(vports[0].wwpn, firstVPort);
    EXPECT_EQ(vports[0].wwnn, firstVPortNode);
    EXPECT_EQ(vports[0].targetCount, 5u);
}

TEST(HbaList, CopiesEitherAllVirtualFunctionsOrNone)
{
    // The buffer has space for the addresses of three virtual functions.
    constexpr int COPIED = 0, TOO_SMALL = 1;
    alignas(discovery_vf_addrs) uint8_t buffer[sizeof(discovery_vf_addrs) + 3 * sizeof(HBA_NAME)] = {};
    auto* addresses = reinterpret_cast<discovery_vf_addrs*>(buffer);

    // The port has no virtual functions.
    CHbaEntry port;
    EXPECT_EQ(port.GetVirtualFunctionAddrs(addresses), COPIED);
    EXPECT_EQ(addresses->count, 0u);

    // The port has three virtual functions, but the caller has space for only two. The caller must receive no address,
    // but the number of functions.
    for (uint8_t number : {3, 1, 2})
        port.AddVF(wwn(number));
    addresses->count = 2;
    EXPECT_EQ(port.GetVirtualFunctionAddrs(addresses), TOO_SMALL);
    EXPECT_EQ(addresses->count, 3u);
    EXPECT_EQ(addresses->addresses[0], HBA_NAME{});

    // Now the count is 3, so all functions fit. They are sorted by their addresses.
    EXPECT_EQ(port.GetVirtualFunctionAddrs(addresses), COPIED);
    EXPECT_EQ(addresses->addresses[2], wwn(3));
}

TEST(HbaList, NewPortHasDefaultValuesAndTheProxyAddressOfItsHost)
{
    CHbaEntry port(wwn(1));
    EXPECT_EQ(port.GetTargetBindType(), uint32_t(BIND_AUTOMAP | BIND_TO_WWPN));
    EXPECT_EQ(port.GetLinkStatus(), uint32_t(HBA_PORTSTATE_ONLINE));

    // The targets of a new port are read again three times. Each call reduces the number of retries that are left.
    for (uint32_t retriesLeft : {3, 2, 1, 0, 0})
        EXPECT_EQ(port.GetTargetMapRetries(), retriesLeft);

    // iSCSI names are null until they are set. Long names are cut.
    constexpr size_t MAX_NAME_LENGTH = 255;
    EXPECT_EQ(port.GetISCSINames().GetAlias(), nullptr);
    port.GetISCSINames().SetNames(std::string(300, 'x').c_str(), "", nullptr);
    EXPECT_EQ(port.GetISCSINames().GetInitiatorName(), std::string(MAX_NAME_LENGTH, 'x'));
    EXPECT_STREQ(port.GetISCSINames().GetDefaultName(), "");
    EXPECT_EQ(port.GetISCSINames().GetAlias(), nullptr);

    // The proxy address of a remote port contains the kind of the host, the TCP port (little-endian) and the IPv4
    // address. For an IPv6 host, it is the address that the caller passes.
    const HBA_NAME ipv6Proxy = {HOST_OUT_OF_BAND, HOST_IN_TABLE, 0, 0, 7};
    const struct {
        const char* host;
        RM_IP_INFO ip;
        HBA_NAME expectedProxy;
    } cases[] = {
        {.host = "host with an agent",
         .ip = {.address = {10, 1, 2, 3}, .port = 0x5B25},
         .expectedProxy = {HOST_OUT_OF_BAND, 0, 0x25, 0x5B, 10, 1, 2, 3}},
        {.host = "host with a CIM server",
         .ip = {.address = {10, 1, 2, 3}, .port = 0x1764, .flags = RM_IP_CIM},
         .expectedProxy = {HOST_CIM, 0, 0x64, 0x17, 10, 1, 2, 3}},
        {.host = "IPv6 host",
         .ip = {.address = {0xFE, 0x80}, .port = 0x5B25, .flags = RM_IP_V6},
         .expectedProxy = ipv6Proxy},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.host);
        const CHbaEntry remotePort(portInfo(wwn(1)), ipv6Proxy, row.ip);
        EXPECT_EQ(remotePort.GetProxyAddress(), row.expectedProxy);
        EXPECT_EQ(memcmp(remotePort.GetProxyIpInfo(), &row.ip, sizeof row.ip), 0) << "the IP address has changed";
        EXPECT_TRUE(remotePort.ProxyOnly());
        EXPECT_FALSE(remotePort.IsLocalPort());
    }
}

TEST(HbaList, HostsAreSortedByNameAndContainTheirPorts)
{
    // "alpha" is the local host. "large" has more ports than a host entry can contain.
    CHbaList ports;
    ports.AddEntry(CHbaEntry(portInfo(wwn(1), "beta"), REMOTE_PORT));
    ports.AddEntry(CHbaEntry(portInfo(wwn(2), "alpha"), LOCAL_PORT));
    ports.AddEntry(CHbaEntry(portInfo(wwn(3), "beta"), REMOTE_PORT));
    for (int i = 0; i < 300; ++i)
        ports.AddEntry(CHbaEntry(portInfo(wwn(i % 256, 0x20 + i / 256), "large"), REMOTE_PORT));

    CSystemList hosts = CreateSystemListFromHbaList(ports);
    EXPECT_EQ(hosts.GetCount(), 3u);
    const CSystemEntry* host = hosts.GetFirstEntry();
    EXPECT_EQ(host->GetSystemName(), "alpha");
    EXPECT_TRUE(host->IsLocalSystem());

    host = hosts.GetNextEntry();
    EXPECT_EQ(host->GetSystemName(), "beta");
    EXPECT_FALSE(host->IsLocalSystem());
    EXPECT_EQ(host->GetHbaCount(), 2u);
    EXPECT_EQ(host->GetHbaEntry(1)->GetKey(), wwn(3));
    EXPECT_EQ(host->GetHbaEntry(2), nullptr) << "the index is beyond the last port";

    EXPECT_EQ(hosts.GetNextEntry()->GetHbaCount(), uint32_t(DISC_MAX_SYSTEM_HBAS));
}

TEST(HbaList, ListOfStoragePortsRecordsChanges)
{
    // Adding a new port marks the list as changed.
    CDiscoWWPNList ports;
    const auto readAndClearChangedFlag = [&] {
        const bool isChanged = ports.IsListChanged();
        ports.SetListChanged(false);
        return isChanged;
    };
    EXPECT_TRUE(ports.AddEntry(CDiscoWWPNEntry(wwn(1))));
    EXPECT_TRUE(readAndClearChangedFlag());

    // A new cycle begins. Adding a known port changes nothing, and does not mark the port as found. Removing an unknown
    // port changes nothing either.
    ports.ResetCycleDiscoveredPorts();
    EXPECT_FALSE(ports.AddEntry(CDiscoWWPNEntry(wwn(1))));
    EXPECT_FALSE(ports.RemoveEntry(wwn(2)));
    EXPECT_FALSE(readAndClearChangedFlag());
    EXPECT_TRUE(ports.FindEntry(wwn(1))->IsDiscovered());
    EXPECT_FALSE(ports.FindEntry(wwn(1))->IsDiscoveredDuringCycle()) << "the new cycle has not found the port yet";

    EXPECT_TRUE(ports.RemoveEntry(wwn(1)));
    EXPECT_TRUE(readAndClearChangedFlag());
}

TEST(HbaListThreads, CanUseOneEntryAtTheSameTime)
{
    // Three threads add 100 targets, virtual ports and virtual functions each to the same entry, while three other
    // threads read, copy, compare and merge it. Nothing may be lost.
    constexpr int WRITERS = 3, READERS = 3, ENTRIES_PER_WRITER = 100;
    CHbaEntry port(wwn(1));
    std::vector<std::thread> threads;
    for (uint8_t writer = 1; writer <= WRITERS; ++writer)
        threads.emplace_back([&port, writer] {
            for (int number = 0; number < ENTRIES_PER_WRITER; ++number) {
                const HBA_NAME uniqueName = wwn(number, writer);
                port.AddTarget(fcTarget(uniqueName));
                CVPortEntry vport(uniqueName);
                vport.AddTarget(fcTarget(wwn(number)));
                port.AddVPort(vport);
                port.AddVF(uniqueName);
            }
        });
    for (int reader = 0; reader < READERS; ++reader)
        threads.emplace_back([&port] {
            for (int i = 0; i < 30; ++i) {
                RM_NodeInfoEntry targets[4];
                discovery_vport_info vports[4];
                uint32_t count = 4;
                port.GetTargets(targets, &count);
                count = 4;
                port.GetVPorts(vports, &count);
                count = 4;
                port.GetVPortTargets(wwn(5, 1), targets, &count);
                CHbaEntry copy = port;
                copy.MergeHbaEntry(port);
                (void)(copy == port);  // a writer may have changed the port meanwhile, so any result is right
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(port.GetTargetCount(), uint32_t(WRITERS * ENTRIES_PER_WRITER));
    EXPECT_EQ(port.GetVPortCount(), uint32_t(WRITERS * ENTRIES_PER_WRITER));
    EXPECT_EQ(port.GetVFCount(), uint32_t(WRITERS * ENTRIES_PER_WRITER));
}

TEST(HbaListThreads, CanFillAListWhileItIsMerged)
{
    // Workers take ports from one list, and add them to a list of results. At the same time, other threads merge the
    // results into the main list, and copy a port from there.
    constexpr int PORTS = 200, WORKERS = 4;
    CHbaList ports, results, mainList;
    for (int i = 0; i < PORTS; ++i)
        ports.AddEntry(CHbaEntry(wwn(i)));
    std::atomic<int> finishedPorts = 0;
    std::vector<std::thread> threads;
    for (int worker = 0; worker < WORKERS; ++worker)
        threads.emplace_back([&] {
            while (CHbaEntry* port = ports.InterlockedGetNextEntry()) {
                port->AddTarget(fcTarget(wwn(1)));
                std::lock_guard lock(results);
                results.AddEntry(*port);
                ++finishedPorts;
            }
        });
    threads.emplace_back([&] {
        do {
            mainList.MergeLists(results, IN_BAND, CYCLE_RUNNING);
        } while (finishedPorts < PORTS);
    });
    threads.emplace_back([&] {
        do {
            const auto port = mainList.CopyEntry(wwn(5));
            EXPECT_TRUE(!port || port->GetTargetCount() == 1) << "a port must be listed only with its target";
        } while (finishedPorts < PORTS);
    });
    for (std::thread& thread : threads)
        thread.join();

    // Each port was taken by exactly one worker, and the last merge completes the main list.
    mainList.MergeLists(results, IN_BAND, CYCLE_ENDED);
    EXPECT_EQ(finishedPorts, PORTS);
    EXPECT_EQ(mainList.GetCount(), uint32_t(PORTS));
}
