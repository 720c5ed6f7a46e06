// run: simhost
// run: threads
//
// These tests run without --speed. Otherwise the daemon could close connections on a busy machine, because it limits
// the time of a push.
#include "daemon/Requests.h"

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <set>

#include "common/Settings.h"
#include "daemon/tests/DaemonTest.h"
#include "daemon/tests/DirectedDiscovery.h"
#include "simulation/testing/TestAccounts.h"
#include "simulation/testing/TestFolder.h"

using testing::HasSubstr;
using testing::Not;

namespace {

class Requests : public testing::Test {
protected:
    Requests()
    {
        std::ofstream(DISC_SETTINGS_FILE).flush();
        directed::reset();
    }

    void start(const char* argument = "-debug")
    {
        m_daemon.emplace([argument] { return runDaemonWith(argument); });
        ASSERT_TRUE(m_daemon->waitUntilServing());
        ASSERT_EQ(directed::waitForNextCall(), "RegisterCallBack 9");
        ASSERT_THAT(directed::waitForNextCall(), HasSubstr("StartupEx"));
    }

    static PushedPort createPort(uint8_t name)
    {
        PushedPort port;
        port.info.info.wwpn = {{name}};
        return port;
    }

    std::optional<RunningDaemon> m_daemon;
};

RM_NodeInfoEntry createTarget(const char* name)
{
    RM_NodeInfoEntry target{};
    strcpy(target.OSDeviceName, name);
    return target;
}

std::string readSettings()
{
    std::string content;
    readWholeFile(DISC_SETTINGS_FILE, content);
    return content;
}

template <typename... Records>
std::string bytesOf(const Records&... records)
{
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&records), sizeof records), ...);
    return bytes;
}

std::string receiveAll(Client&& client)
{
    std::string received;
    while (const auto byte = client.receive<char>())
        received += *byte;
    return received;
}

// The expected bytes are written out here. Client::receivePush() cannot find mistakes in the layout, because it uses
// the daemon's own code.
TEST_F(Requests, ListContainsAllDataOfThePorts)
{
    const auto a = createTarget("a"), b = createTarget("b"), c = createTarget("c"), d = createTarget("d");
    PushedPort fc = createPort(1);
    fc.info.targetCount = 3;  // one more than in the list, as if a target had just been lost
    fc.targets = {a, b};
    fc.info.vportCount = 2;
    fc.vports = {{{{{7}}, {{8}}, 1}, {c}}, {{{{9}}, {{8}}, 2}, {d}}};

    PushedPort iscsi = createPort(2), withoutInitiatorName = createPort(3);
    iscsi.info.specialFeatures = withoutInitiatorName.info.specialFeatures = FUNCTION_CNA | FUNCTION_ISCSI;
    strcpy(iscsi.iscsiNames.initiatorName, "iqn.initiator");
    strcpy(withoutInitiatorName.iscsiNames.alias, "half a name");

    PushedPort nic = createPort(4);
    nic.info.specialFeatures = FUNCTION_CNA | FUNCTION_NIC;
    nic.info.virtualFunctionCount = 3;
    nic.addresses = {{{1}}, {{2}}};

    directed::ports = {fc, iscsi, withoutInitiatorName, nic};
    start();
    const std::string received = receiveAll(Client(DISC_REQ_GET_LIST));

    fc.info.targetCount = 2;
    fc.vports[1].info.targetCount = 1;
    const uint32_t reason = 0, portCount = 4, addressCount = 2;
    const std::string expected =
        bytesOf(reason, portCount, fc.info, a, b, fc.vports[0].info, fc.vports[1].info, c, d) +
        bytesOf(iscsi.info, iscsi.iscsiNames, withoutInitiatorName.info, discovery_iscsi_names{}) +
        bytesOf(nic.info, addressCount, HBA_NAME{{1}}, HBA_NAME{{2}}, HBA_NAME{});
    EXPECT_EQ(received.size(), expected.size());
    EXPECT_TRUE(received == expected);
}

TEST_F(Requests, ClosesConnectionIfListCannotBeRead)
{
    PushedPort withoutAddresses = createPort(1), withTooManyTargets = createPort(1);
    withoutAddresses.info.specialFeatures = FUNCTION_CNA | FUNCTION_NIC;
    withoutAddresses.info.virtualFunctionCount = 3;
    withTooManyTargets.info.targetCount = directed::TOO_MANY_TARGETS;
    const auto isClosedWithoutReply = [](Client&& client) {
        return client.isClosedByDaemon(60000) && client.waitUntilClosed();
    };
    for (const PushedPort& port : {withoutAddresses, withTooManyTargets}) {
        directed::reset();
        directed::ports = {port, createPort(2)};
        start();
        for (int i = 0; i < 2; ++i)
            EXPECT_TRUE(isClosedWithoutReply(Client(DISC_REQ_GET_LIST)));

        RegisteredClient registered;
        directed::triggerCallback(DISC_REASON_EVERY);
        EXPECT_TRUE(isClosedWithoutReply(std::move(registered)));
        m_daemon.reset();
    }
}

TEST_F(Requests, EachRegisteredClientReceivesAPushAfterEachCallback)
{
    directed::ports = {createPort(1)};
    start();
    RegisteredClient first, second;
    EXPECT_NE(first.id, second.id);
    for (const uint32_t reason : {DISC_REASON_EVERY | DISC_REASON_CHANGED, DISC_REASON_EVERY | DISC_REASON_DIRECTED}) {
        directed::triggerCallback(reason);
        EXPECT_EQ(first.receiveReason(), reason);
        EXPECT_EQ(second.receiveReason(), reason);
    }
    EXPECT_EQ(Client(DISC_REQ_GET_LIST).receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_DIRECTED));

    // The end of a registration must not affect the other client. An unknown id has no effect.
    Client(DISC_REQ_UNREGISTER).send(first.id + 1000);
    Client(DISC_REQ_UNREGISTER).send(first.id);
    EXPECT_TRUE(first.waitUntilClosed());
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(second.receiveReason(), uint32_t(DISC_REASON_EVERY));
}

// Otherwise a client could end the registration of another client, for example after a restart of the daemon.
TEST_F(Requests, RegistrationIdsAreNeverUsedAgain)
{
    std::set<RegistrationId> ids;
    for (int daemonNumber = 0; daemonNumber < 2; ++daemonNumber) {
        start();
        for (int i = 0; i < 10; ++i) {
            RegisteredClient client;
            EXPECT_TRUE(ids.insert(client.id).second);
            Client(DISC_REQ_UNREGISTER).send(client.id);
            EXPECT_TRUE(client.waitUntilClosed());
        }
        m_daemon.reset();
    }
}

TEST_F(Requests, NextPushCombinesTheReasonsOfCallbacksDuringAPush)
{
    directed::ports.assign(2000, createPort(1));  // a push of so many ports does not fit into the buffer of a socket
    start();
    RegisteredClient client, fastClient;
    const auto triggerCallbackAndCheckFastClient = [&](uint32_t reason) {
        directed::triggerCallback(reason);
        EXPECT_EQ(fastClient.receiveReason(), reason) << "a client that reads must receive each reason alone";
    };
    triggerCallbackAndCheckFastClient(DISC_REASON_EVERY);
    ASSERT_TRUE(client.hasInput(10000));  // the first push has begun
    triggerCallbackAndCheckFastClient(DISC_REASON_EVERY | DISC_REASON_CHANGED);
    triggerCallbackAndCheckFastClient(DISC_REASON_FORCED);
    triggerCallbackAndCheckFastClient(DISC_REASON_EVERY);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY));
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_CHANGED | DISC_REASON_FORCED));
    EXPECT_FALSE(client.hasInput(1000)) << "each reason must be reported only once";
}

TEST_F(Requests, ClientThatNeverReadsIsDisconnectedAndDelaysNoOther)
{
    directed::ports.assign(2000, createPort(1));
    start();
    RegisteredClient notReading, first, second;
    for (uint32_t reason = 1; reason <= 3; ++reason) {
        directed::triggerCallback(reason);
        EXPECT_EQ(first.receiveReason(), reason);
        EXPECT_EQ(second.receiveReason(), reason);
    }
    ASSERT_TRUE(notReading.isClosedByDaemon(60000));
    EXPECT_FALSE(notReading.receivePush()) << "the first push must be incomplete";
}

TEST_F(Requests, ChangesAndStoresIntervals)
{
    std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:0x3c\n";
    start();

    // The interval that the settings already contain. This must not cause a call.
    Client unchanged(DISC_REQ_CHANGE_INTERVAL);
    unchanged.send(int32_t(60));
    EXPECT_TRUE(unchanged.waitUntilClosed());

    // New intervals.
    Client inBandChange(DISC_REQ_CHANGE_INTERVAL);
    inBandChange.send(int32_t(3));
    EXPECT_TRUE(inBandChange.waitUntilClosed());
    EXPECT_EQ(directed::waitForNextCall(), "ChangeDiscoveryInterval 3");
    Client oobChange(DISC_REQ_CHANGE_OOB_INTERVAL);
    oobChange.send(int32_t(120));
    EXPECT_TRUE(oobChange.waitUntilClosed());
    EXPECT_EQ(directed::waitForNextCall(), "ChangeOOBDiscoveryInterval 120");
    EXPECT_EQ(readSettings(), "DISC_INTERVAL:3\nOOB_DISC_INTERVAL:120\n");
    EXPECT_FALSE(directed::hasMoreCalls());
}

TEST_F(Requests, AddsAndRemovesHostsAndRejectsWrongLengths)
{
    start();
    Client add(DISC_REQ_ADD_OOB_HOST);
    add.send(int32_t(5));
    add.send("hostXYZ", 5);
    EXPECT_EQ(add.receive<int32_t>(), directed::ADD_HOST_RESULT);
    EXPECT_EQ(directed::waitForNextCall(), "AddOOBHost host") << "the last byte must be replaced by a NUL";

    // The longest text.
    Client remove(DISC_REQ_REMOVE_OOB_HOST);
    remove.send(MAX_HOST_TEXT_SIZE);
    remove.send(std::string(MAX_HOST_TEXT_SIZE, 'x').data(), MAX_HOST_TEXT_SIZE);
    EXPECT_EQ(remove.receive<int32_t>(), directed::REMOVE_HOST_RESULT);
    EXPECT_EQ(directed::waitForNextCall(), "RemoveOOBHost " + std::string(MAX_HOST_TEXT_SIZE - 1, 'x'));

    // Wrong lengths.
    for (const int32_t length : {0, -1, MAX_HOST_TEXT_SIZE + 1, INT32_MAX}) {
        Client client(DISC_REQ_ADD_OOB_HOST);
        client.send(length);
        EXPECT_TRUE(client.waitUntilClosed()) << length;
    }
    EXPECT_FALSE(directed::hasMoreCalls());
}

TEST_F(Requests, ListsAddsAndRemovesCimHosts)
{
    directed::cimHosts = {{"10.0.0.1", 5988}, {"10.0.0.2", 5989}};
    start();
    const uint32_t reason = 0, count = 2;
    EXPECT_EQ(receiveAll(Client(DISC_REQ_GET_CIM_LIST)),
              bytesOf(reason, count, directed::cimHosts[0], directed::cimHosts[1]));

    // The password has no terminating NUL, so the daemon must replace the last character.
    CIMCredentials host = {"10.0.0.3", 5988};
    memset(host.password, 'p', sizeof host.password);
    Client add(DISC_REQ_ADD_CIM_HOST);
    add.send(host);
    EXPECT_EQ(add.receive<int32_t>(), directed::ADD_CIM_HOST_RESULT);
    EXPECT_EQ(directed::waitForNextCall(), "AddCimHost 10.0.0.3 5988 " + std::string(sizeof host.password - 1, 'p'));
    Client remove(DISC_REQ_REMOVE_CIM_HOST);
    remove.send(host);
    EXPECT_EQ(remove.receive<int32_t>(), directed::REMOVE_HOST_RESULT);
}

TEST_F(Requests, StartsCyclesAndDirectedDiscovery)
{
    constexpr int32_t CYCLE_STARTED = 1;
    directed::ports = {createPort(0xab)};
    start();
    EXPECT_EQ(receiveAll(Client(DISC_REQ_GET_CIM_LIST)), std::string(8, 0)) << "reason and host count must be 0";
    EXPECT_EQ(Client(DISC_REQ_ON_DEMAND).receive<int32_t>(), CYCLE_STARTED);
    EXPECT_EQ(directed::waitForNextCall(), "StartDiscoveryCycle");
    RegisteredClient client;
    const auto requestUpdate = [](uint8_t port) {
        Client request(DISC_REQ_DIRECTED_DISCOVERY);
        request.send(HBA_NAME{{port}});
        request.send(int32_t(DISC_UPDATE_TARGETS));
        EXPECT_TRUE(request.waitUntilClosed());
        return directed::waitForNextCall();
    };

    // For a known port, the push follows the callback of discovery.
    EXPECT_EQ(requestUpdate(0xab), "DirectedDiscoveryUpdate ab 2");
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY));

    // For an unknown port, there is no callback, and the daemon sends the push at once.
    EXPECT_EQ(requestUpdate(0xac), "DirectedDiscoveryUpdate ac 2");
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_DIRECTED));

    for (const int32_t unknownRequest : {0, 9, 14, -1})
        EXPECT_TRUE(Client(unknownRequest).waitUntilClosed()) << unknownRequest;
}

TEST_F(Requests, AcceptsOnlyRootAndMembersOfManagementGroups)
{
    addAccount("member", "-G vtmuser", "secret");
    addAccount("stranger", "", "secret");
    start("");
    EXPECT_FALSE(canUserReadPortList("member")) << "without secure management, only root is authorized";
    m_daemon.reset();

    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), RM_STATUS_OK);
    directed::reset();
    start("");
    EXPECT_TRUE(canUserReadPortList("root"));
    EXPECT_TRUE(canUserReadPortList("member"));
    EXPECT_FALSE(canUserReadPortList("stranger"));
}

TEST_F(Requests, LogContainsPortsButNoPasswords)
{
    std::ofstream(DISC_SETTINGS_FILE) << "LOG_MODE:1\nLOG_PATH:/tmp/daemon.log\n";
    PushedPort port = createPort(1);
    port.info.specialFeatures = FUNCTION_HAS_ADAPTER_ID;  // portId then contains numbers, not a text
    port.info.portId.numbers = {5};
    port.info.targetCount = 1;
    port.targets = {createTarget("/dev/dumped")};
    port.targets[0].wwpn = {{0x50, 0x2a}};
    directed::ports = {port};
    directed::cimHosts = {{"10.0.0.1", 5988, "somebody", "", "", "hidden"}};
    start();
    RegisteredClient client;
    directed::triggerCallback(DISC_REASON_CHANGED);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_CHANGED));
    receiveAll(Client(DISC_REQ_GET_CIM_LIST));
    m_daemon.reset();

    std::string log;
    ASSERT_TRUE(readWholeFile("/tmp/daemon.log", log));
    for (const char* text : {") DD: main: interval = 45\n", "DiscoveryCallback: #0 reason = 0x4\n",
                             "    Port WWN:        01:00:00:00:00:00:00:00\n", "    Port Number:     5\n",
                             "        PortWWN: 502a000000000000\n", "        OS Name: /dev/dumped\n",
                             "  System Name:   dumped-host\n", "somebody", "KillSignalHandler: Signal Caught!"})
        EXPECT_THAT(log, HasSubstr(text));
    EXPECT_THAT(log, Not(HasSubstr("hidden")));
}

TEST_F(Requests, LogSaysWhereACommunicationFailed)
{
    constexpr char LOG[] = "/tmp/broken.log";
    std::ofstream(DISC_SETTINGS_FILE) << "LOG_MODE:1\nLOG_PATH:" << LOG << "\n";
    directed::ports = {createPort(1)};
    directed::cimHosts = {{"10.0.0.1", 5988}};
    start();
    Client(DISC_REQ_UNREGISTER).send('x');
    receiveAll(Client(DISC_REQ_GET_CIM_LIST));
    RegisteredClient();  // registers, and closes its connection at once
    directed::triggerCallback(DISC_REASON_EVERY);

    const auto appears = [&](const char* text) {
        for (int attempt = 0; attempt < 1000 && contentOf(LOG).find(text) == std::string::npos; ++attempt)
            usleep(50000);
        return contentOf(LOG).find(text) != std::string::npos;
    };
    for (const char* text :
         {"DD: ResponseThread: Calling readn for 4 bytes on socket ",
          "DD: ProcessUnregisterRequest: readn failed: trying to read tid.",
          "DD: SendCimListToClient: Got from HBADisc_GetCimEntries(), ppCC[0]->IpAddress = 10.0.0.1\n",
          "DD: SendListToClient: only wrote -1 bytes out of 4 bytes for CBReason\n",
          "DD: ProcessRegisterRequest: SendListToClient failed\n"})
        EXPECT_TRUE(appears(text)) << text;
}

}  // namespace
