// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
//
// These tests need a real clock, without --clock-speed. The daemon disconnects a client that does not read within a
// time limit. With a faster clock, this could happen on a busy machine.
#include "daemon/Requests.h"

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <set>

#include "common/Settings.h"
#include "daemon/tests/DaemonTest.h"
#include "daemon/tests/FakeDiscovery.h"
#include "simulation/testing/TestAccounts.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

class Requests : public testing::Test {
protected:
    Requests()
    {
        std::ofstream(DISC_SETTINGS_FILE).flush();  // clears the settings of the previous test
        fakediscovery::clearPortsHostsAndCalls();
    }

    // Starts a daemon, and skips the calls that it makes during its start.
    void startDaemon(int (*run)() = runDaemonInForeground)
    {
        m_daemon.emplace(run);
        ASSERT_TRUE(m_daemon->waitUntilServing());
        ASSERT_EQ(fakediscovery::waitForDaemonCall(), fakediscovery::REGISTER_CALL);
        ASSERT_THAT(fakediscovery::waitForDaemonCall(), HasSubstr("StartupEx"));
    }
    void stopDaemon() { m_daemon.reset(); }

    // Creates a port whose WWPN begins with this byte.
    static PushedPort createPort(uint8_t name, uint32_t features = 0)
    {
        PushedPort port;
        port.info.info.wwpn = {{name}};
        port.info.specialFeatures = features;
        return port;
    }
    // Lets discovery find so many ports that a push of them does not fit into the buffer of a socket.
    static void letDiscoveryFindManyPorts()
    {
        constexpr size_t COUNT = 2000;
        fakediscovery::ports.assign(COUNT, createPort(1));
    }

private:
    std::optional<RunningDaemon> m_daemon;
};

constexpr uint32_t ISCSI_FUNCTION = FUNCTION_CNA | FUNCTION_ISCSI, NIC_FUNCTION = FUNCTION_CNA | FUNCTION_NIC;

// Returns a virtual port with one target. The WWPN of the virtual port begins with this byte. targetCount is the number
// of targets in its record, which can be wrong.
PushedVport createVport(uint8_t firstByte, uint32_t targetCount, const RM_NodeInfoEntry& target)
{
    PushedVport vport;
    vport.info = {.wwpn = {{firstByte}}, .wwnn = {{0x20}}, .targetCount = targetCount};
    vport.targets = {target};
    return vport;
}

RM_NodeInfoEntry createTarget(const char* name)
{
    RM_NodeInfoEntry target{};
    strcpy(target.OSDeviceName, name);
    return target;
}

// Returns the records as they are in memory, one after another.
template <typename... Records>
std::string bytesOf(const Records&... records)
{
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&records), sizeof records), ...);
    return bytes;
}

// Returns all bytes until the daemon closes the connection.
std::string receiveAll(Client&& client)
{
    std::string received;
    while (const auto byte = client.receive<char>())
        received += *byte;
    return received;
}

TEST_F(Requests, ListContainsAllDataOfThePorts)
{
    // Client::receivePush() contains the same code as the daemon, and could not find a mistake in the order of the
    // data. So compare the bytes.

    // The records of this Fibre Channel port and of its second virtual port count one target more than there is. This
    // happens if discovery has just lost a target.
    const auto a = createTarget("a"), b = createTarget("b"), c = createTarget("c"), d = createTarget("d");
    PushedPort fc = createPort(1);
    fc.info.targetCount = 3;
    fc.targets = {a, b};
    fc.info.vportCount = 2;
    fc.vports = {
        createVport(7, /* targetCount */ 1, c),
        createVport(9, /* targetCount */ 2, d),
    };

    // Two iSCSI ports. One of them has no initiator name, so its other names are not sent either.
    PushedPort iscsi = createPort(2, ISCSI_FUNCTION), withoutInitiatorName = createPort(3, ISCSI_FUNCTION);
    strcpy(iscsi.iscsiNames.initiatorName, "iqn.initiator");
    strcpy(withoutInitiatorName.iscsiNames.alias, "half a name");

    // A NIC with three virtual functions, of which two have an address
    PushedPort nic = createPort(4, NIC_FUNCTION);
    nic.info.virtualFunctionCount = 3;
    nic.addresses = {{{1}}, {{2}}};

    fakediscovery::ports = {fc, iscsi, withoutInitiatorName, nic};
    startDaemon();
    std::string received = receiveAll(Client(DISC_REQ_GET_LIST));

    // The daemon sends the number of targets that it has really read. The reason of the last discovery callback must be
    // 0, because there was no callback yet.
    fc.info.targetCount = 2;
    fc.vports[1].info.targetCount = 1;

    // After the reason and the number of ports, each port is followed by its lists. The third address of the NIC is 0.
    const uint32_t reason = 0, portCount = 4, addressCount = 2;
    const std::pair<const char*, std::string> expectedParts[] = {
        {"reason and number of ports", bytesOf(reason, portCount)},
        {"Fibre Channel port", bytesOf(fc.info)},
        {"targets of the Fibre Channel port", bytesOf(a, b)},
        {"virtual ports", bytesOf(fc.vports[0].info, fc.vports[1].info)},
        {"targets of the virtual ports", bytesOf(c, d)},
        {"iSCSI port", bytesOf(iscsi.info)},
        {"names of the iSCSI port", bytesOf(iscsi.iscsiNames)},
        {"iSCSI port without an initiator name", bytesOf(withoutInitiatorName.info)},
        {"empty names of this port", bytesOf(discovery_iscsi_names{})},
        {"NIC", bytesOf(nic.info)},
        {"addresses of its virtual functions", bytesOf(addressCount, HBA_NAME{{1}}, HBA_NAME{{2}}, HBA_NAME{})},
    };
    for (const auto& [title, bytes] : expectedParts) {
        EXPECT_TRUE(received.starts_with(bytes)) << "this part of the list is wrong: " << title;
        received.erase(0, bytes.size());
    }
    EXPECT_EQ(received.size(), 0u) << "the daemon has sent more than the list";
}

// Returns true if the daemon closes the connection within a minute, and has sent nothing before.
bool isClosedWithoutReply(Client&& client)
{
    // isClosedByDaemon() has a time limit, but ignores unread data. waitUntilClosed() then returns false if the daemon
    // has sent something.
    return client.isClosedByDaemon(60s) && client.waitUntilClosed();
}

TEST_F(Requests, ClosesConnectionIfListCannotBeRead)
{
    // In the first round, discovery cannot read the addresses of a port. In the second round, there is not enough
    // memory for the targets of a port.
    PushedPort withoutAddresses = createPort(1, NIC_FUNCTION), withTooManyTargets = createPort(1);
    withoutAddresses.info.virtualFunctionCount = 3;
    withTooManyTargets.info.targetCount = fakediscovery::TOO_MANY_TARGETS;
    for (const PushedPort& port : {withoutAddresses, withTooManyTargets}) {
        SCOPED_TRACE(port.info.targetCount ? "too many targets" : "no addresses");
        fakediscovery::clearPortsHostsAndCalls();
        fakediscovery::ports = {port, createPort(2)};
        startDaemon();

        // The daemon cannot read the list of ports, so it closes the connection of a client that requests the list. The
        // second request shows that the daemon still works after the first one.
        EXPECT_TRUE(isClosedWithoutReply(Client(DISC_REQ_GET_LIST)));
        EXPECT_TRUE(isClosedWithoutReply(Client(DISC_REQ_GET_LIST)));

        // After a callback, a registered client normally receives a push. Here, the daemon closes the connection
        // instead.
        RegisteredClient registered;
        fakediscovery::triggerCallback(DISC_REASON_EVERY);
        EXPECT_TRUE(isClosedWithoutReply(std::move(registered)));
        stopDaemon();
    }
}

TEST_F(Requests, EachRegisteredClientReceivesAPushAfterEachCallback)
{
    fakediscovery::ports = {createPort(1)};
    startDaemon();
    RegisteredClient first, second;
    EXPECT_NE(first.id, second.id);
    // Discovery calls the callback of the daemon twice. Each time, both clients must receive a push with the reason of
    // this callback.
    for (const uint32_t reason : {DISC_REASON_EVERY | DISC_REASON_CHANGED, DISC_REASON_EVERY | DISC_REASON_DIRECTED}) {
        fakediscovery::triggerCallback(reason);
        EXPECT_EQ(first.receiveReason(), reason);
        EXPECT_EQ(second.receiveReason(), reason);
    }

    // If a client only requests the list once, the reply contains the reason of the last callback.
    EXPECT_EQ(Client(DISC_REQ_GET_LIST).receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_DIRECTED));

    // The registration of the first client ends. This must not affect the second client. An unknown id has no effect.
    const RegistrationId unknownId = first.id + 1000;
    Client(DISC_REQ_UNREGISTER, unknownId);
    Client(DISC_REQ_UNREGISTER, first.id);
    EXPECT_TRUE(first.waitUntilClosed());
    fakediscovery::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(second.receiveReason(), uint32_t(DISC_REASON_EVERY));
}

TEST_F(Requests, RegistrationIdsAreNeverUsedAgain)
{
    // If an id were used again, a client could end the registration of another client, for example after a restart of
    // the daemon.

    // Start two daemons, one after the other. The second one must not use the ids of the first one either.
    std::set<RegistrationId> earlierIds;
    for (int daemonNumber = 0; daemonNumber < 2; ++daemonNumber) {
        startDaemon();
        for (int i = 0; i < 10; ++i) {
            RegisteredClient client;
            EXPECT_FALSE(earlierIds.contains(client.id));
            earlierIds.insert(client.id);
            Client(DISC_REQ_UNREGISTER, client.id);
            EXPECT_TRUE(client.waitUntilClosed());
        }
        stopDaemon();
    }
}

TEST_F(Requests, NextPushCombinesTheReasonsOfCallbacksDuringAPush)
{
    // With many ports, a push is too large for the buffer of a socket. So the daemon can finish it only if the client
    // reads.
    letDiscoveryFindManyPorts();
    startDaemon();
    RegisteredClient slowClient, fastClient;

    // The daemon begins a push to the slow client, which does not read this push yet.
    fakediscovery::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(fastClient.receiveReason(), uint32_t(DISC_REASON_EVERY));
    ASSERT_TRUE(slowClient.hasInput(10s));

    // During this push, three more callbacks follow. The fast client receives a push for each of them.
    constexpr uint32_t REASONS[] = {DISC_REASON_EVERY | DISC_REASON_CHANGED, DISC_REASON_FORCED, DISC_REASON_EVERY};
    for (const uint32_t reason : REASONS) {
        fakediscovery::triggerCallback(reason);
        EXPECT_EQ(fastClient.receiveReason(), reason);
    }

    // Now the slow client reads. It receives the first push, and then one push with the reasons of all three callbacks.
    EXPECT_EQ(slowClient.receiveReason(), uint32_t(DISC_REASON_EVERY));
    EXPECT_EQ(slowClient.receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_CHANGED | DISC_REASON_FORCED));
    EXPECT_FALSE(slowClient.hasInput(1s)) << "there must be no further push";
}

TEST_F(Requests, ClientThatNeverReadsIsDisconnectedAndDelaysNoOtherClient)
{
    // With many ports, a push is too large for the buffer of a socket. So the daemon can finish it only if the client
    // reads.
    letDiscoveryFindManyPorts();
    startDaemon();
    RegisteredClient notReading, first, second;

    // Three pushes follow, with different reasons. Two clients must receive all of them, although the third client
    // never reads.
    for (const uint32_t reason : {1, 2, 3}) {
        fakediscovery::triggerCallback(reason);
        EXPECT_EQ(first.receiveReason(), reason);
        EXPECT_EQ(second.receiveReason(), reason);
    }

    // After a time limit, the daemon closes the connection of the third client.
    ASSERT_TRUE(notReading.isClosedByDaemon(60s));
    EXPECT_FALSE(notReading.receivePush()) << "the first push must be incomplete";
}

TEST_F(Requests, ChangesAndStoresIntervals)
{
    std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:0x3c\n";  // 60 seconds
    startDaemon();

    // A client sets the interval that the settings already contain. Discovery must not be called.
    EXPECT_TRUE(Client(DISC_REQ_CHANGE_INTERVAL, int32_t(60)).waitUntilClosed());
    EXPECT_FALSE(fakediscovery::hasMoreDaemonCalls());

    // Clients set new intervals. The daemon passes them to discovery, and writes them to the settings.
    EXPECT_TRUE(Client(DISC_REQ_CHANGE_INTERVAL, int32_t(3)).waitUntilClosed());
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), "ChangeDiscoveryInterval 3");
    EXPECT_TRUE(Client(DISC_REQ_CHANGE_OOB_INTERVAL, int32_t(120)).waitUntilClosed());
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), "ChangeOOBDiscoveryInterval 120");
    EXPECT_EQ(readFileContent(DISC_SETTINGS_FILE), "DISC_INTERVAL:3\nOOB_DISC_INTERVAL:120\n");
    EXPECT_FALSE(fakediscovery::hasMoreDaemonCalls());
}

TEST_F(Requests, AddsAndRemovesHostsAndRejectsWrongLengths)
{
    startDaemon();

    // The request contains the length of a host name, and then the name. The daemon must replace the last byte by a
    // NUL.
    const std::string withoutNul = "hostX";
    Client add(DISC_REQ_ADD_OOB_HOST, int32_t(withoutNul.size()));
    add.send(withoutNul.data(), withoutNul.size());
    EXPECT_EQ(add.receive<int32_t>(), fakediscovery::ADD_HOST_RESULT);
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), "AddOOBHost host");

    // The daemon must accept a name of the maximum length.
    constexpr int32_t MAX_LENGTH = 1024;
    Client remove(DISC_REQ_REMOVE_OOB_HOST, MAX_LENGTH);
    remove.send(std::string(MAX_LENGTH, 'x').data(), MAX_LENGTH);
    EXPECT_EQ(remove.receive<int32_t>(), fakediscovery::REMOVE_HOST_RESULT);
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), "RemoveOOBHost " + std::string(MAX_LENGTH - 1, 'x'));

    // After a wrong length, the daemon must close the connection without waiting for the name.
    for (const int32_t length : {0, -1, MAX_LENGTH + 1, INT32_MAX})
        EXPECT_TRUE(Client(DISC_REQ_ADD_OOB_HOST, length).waitUntilClosed()) << length;
    EXPECT_FALSE(fakediscovery::hasMoreDaemonCalls());
}

TEST_F(Requests, ListsAddsAndRemovesCimHosts)
{
    // The list of CIM hosts begins with the reason of the last discovery callback, and with the number of hosts. The
    // reason is 0, because discovery has not called the callback yet.
    fakediscovery::cimHosts = {{"10.0.0.1", 5988}, {"10.0.0.2", 5989}};  // addresses and TCP ports
    startDaemon();
    const uint32_t reason = 0, count = 2;
    EXPECT_EQ(receiveAll(Client(DISC_REQ_GET_CIM_LIST)),
              bytesOf(reason, count, fakediscovery::cimHosts[0], fakediscovery::cimHosts[1]));

    // The daemon passes these requests to discovery, and replies with the results. It must replace the last character
    // of a password that fills its whole field by a NUL.
    CIMCredentials host = {"10.0.0.3", 5988};
    memset(host.password, 'p', sizeof host.password);
    EXPECT_EQ(Client(DISC_REQ_ADD_CIM_HOST, host).receive<int32_t>(), fakediscovery::ADD_CIM_HOST_RESULT);
    EXPECT_EQ(fakediscovery::waitForDaemonCall(),
              "AddCimHost 10.0.0.3 5988 " + std::string(sizeof host.password - 1, 'p'));
    EXPECT_EQ(Client(DISC_REQ_REMOVE_CIM_HOST, host).receive<int32_t>(), fakediscovery::REMOVE_HOST_RESULT);
}

TEST_F(Requests, SendsEmptyCimListAndStartsCyclesAndDirectedDiscovery)
{
    constexpr HBA_NAME KNOWN_PORT = {{0xab}}, UNKNOWN_PORT = {{0xac}};
    fakediscovery::ports = {createPort(KNOWN_PORT.wwn[0])};
    startDaemon();

    // There are no CIM hosts, so the daemon sends only the reason of the last discovery callback, and the number of
    // hosts. The reason is 0, because there was no callback yet.
    const uint32_t reason = 0, hostCount = 0;
    EXPECT_EQ(receiveAll(Client(DISC_REQ_GET_CIM_LIST)), bytesOf(reason, hostCount));

    // A client starts a cycle.
    constexpr int32_t CYCLE_STARTED = 1;
    EXPECT_EQ(Client(DISC_REQ_ON_DEMAND).receive<int32_t>(), CYCLE_STARTED);
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), "StartDiscoveryCycle");

    // A client requests that discovery reads the targets of a known port again. Discovery then calls its callback, and
    // after that, registered clients receive a push.
    RegisteredClient registered;
    constexpr int32_t TARGETS = DISC_UPDATE_TARGETS;  // 2
    EXPECT_TRUE(Client(DISC_REQ_DIRECTED_DISCOVERY, KNOWN_PORT, TARGETS).waitUntilClosed());
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), "DirectedDiscoveryUpdate ab 2");  // KNOWN_PORT.wwn[0] and TARGETS
    fakediscovery::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(registered.receiveReason(), uint32_t(DISC_REASON_EVERY));

    // If the port is unknown, discovery does not call its callback. So the daemon must send a push by itself, with the
    // reasons that discovery reports at the end of a directed update.
    EXPECT_TRUE(Client(DISC_REQ_DIRECTED_DISCOVERY, UNKNOWN_PORT, TARGETS).waitUntilClosed());
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), "DirectedDiscoveryUpdate ac 2");
    EXPECT_EQ(registered.receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_DIRECTED));

    // After a request with an unknown code, the daemon closes the connection.
    for (const int32_t unknownRequest : {0, 9, 14, -1})
        EXPECT_TRUE(Client(unknownRequest).waitUntilClosed()) << unknownRequest;
}

TEST_F(Requests, AcceptsOnlyRootAndMembersOfManagementGroups)
{
    addAccount("member", "-G vtmuser", "secret");
    addAccount("stranger", "", "secret");

    // Without secure management, only root is authorized.
    startDaemon(runDaemonInBackground);
    EXPECT_FALSE(canUserReadPortList("member"));
    stopDaemon();

    // With secure management, members of the management groups are authorized too.
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    fakediscovery::clearPortsHostsAndCalls();
    startDaemon(runDaemonInBackground);
    EXPECT_TRUE(canUserReadPortList("root"));
    EXPECT_TRUE(canUserReadPortList("member"));
    EXPECT_FALSE(canUserReadPortList("stranger"));
}

TEST_F(Requests, LogContainsPortsButNoPasswords)
{
    // Logging is enabled. Discovery finds a port with a target, and a CIM host with the password "hidden".
    std::ofstream(DISC_SETTINGS_FILE) << "LOG_MODE:1\nLOG_PATH:/tmp/daemon.log\n";
    PushedPort port = createPort(1, FUNCTION_HAS_ADAPTER_ID);  // with this feature, portId contains numbers, not a text
    port.info.portId.numbers.portNumber = 5;
    port.info.targetCount = 1;
    port.targets = {createTarget("/dev/dumped")};
    port.targets[0].wwpn = {{0x50, 0x2a}};
    fakediscovery::ports = {port};
    fakediscovery::cimHosts = {{"10.0.0.1", 5988, "somebody", "", "", "hidden"}};

    // The daemon logs its start, a callback with the port, the CIM host, and its end.
    startDaemon();
    RegisteredClient client;
    fakediscovery::triggerCallback(DISC_REASON_CHANGED);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_CHANGED));
    receiveAll(Client(DISC_REQ_GET_CIM_LIST));
    stopDaemon();

    const std::string log = readFileContent("/tmp/daemon.log");
    const char* const expectedTexts[] = {
        ") DD: main: interval = 45\n",
        "DiscoveryCallback: #0 reason = 0x4\n",
        "    Port WWN:        01:00:00:00:00:00:00:00\n",
        "    Port Number:     5\n",
        "        PortWWN: 502a000000000000\n",
        "        OS Name: /dev/dumped\n",
        "  System Name:   dumped-host\n",
        "somebody",
        "KillSignalHandler: Signal Caught!",
    };
    for (const char* text : expectedTexts)
        EXPECT_THAT(log, HasSubstr(text));
    EXPECT_THAT(log, Not(HasSubstr("hidden")));
}

// Waits up to 50 seconds until the file contains the text.
bool waitForText(const char* path, const char* text)
{
    const auto containsText = [=] { return readFileContent(path).find(text) != std::string::npos; };
    for (int attempt = 0; attempt < 1000 && !containsText(); ++attempt)
        usleep(50000);
    return containsText();
}

TEST_F(Requests, LogSaysWhereACommunicationFailed)
{
    constexpr char LOG[] = "/tmp/broken.log";
    std::ofstream(DISC_SETTINGS_FILE) << "LOG_MODE:1\nLOG_PATH:" << LOG << "\n";
    fakediscovery::ports = {createPort(1)};
    fakediscovery::cimHosts = {{"10.0.0.1", 5988}};
    startDaemon();
    EXPECT_TRUE(waitForText(LOG, "DD: ResponseThread: Calling readn for 4 bytes on socket "));

    // A client requests the end of a registration, but sends only one byte of the id, and closes its connection.
    Client(DISC_REQ_UNREGISTER, 'x');
    EXPECT_TRUE(waitForText(LOG, "DD: ProcessUnregisterRequest: readn failed: trying to read tid."));

    // A client reads the CIM hosts. Nothing fails here, and the log contains the address of the host.
    receiveAll(Client(DISC_REQ_GET_CIM_LIST));
    EXPECT_TRUE(
        waitForText(LOG, "DD: SendCimListToClient: Got from HBADisc_GetCimEntries(), ppCC[0]->IpAddress = 10.0.0.1\n"));

    // A client registers, and closes its connection before its first push.
    RegisteredClient();
    fakediscovery::triggerCallback(DISC_REASON_EVERY);
    EXPECT_TRUE(waitForText(LOG, "DD: SendListToClient: only wrote -1 bytes out of 4 bytes for CBReason\n"));
    EXPECT_TRUE(waitForText(LOG, "DD: ProcessRegisterRequest: SendListToClient failed\n"));
}

}  // namespace
