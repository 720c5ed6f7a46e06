// run: simhost
// run: threads
//
// Time does not run faster here: on a busy machine the daemon would drop clients that these tests only let wait.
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
        directed::prepare();
    }

    void start(const char* argument = "-debug")
    {
        m_daemon.emplace([argument] { return runDaemonWith(argument); });
        ASSERT_TRUE(m_daemon->waitUntilServing());
        ASSERT_EQ(directed::waitForNextCall(), "RegisterCallBack 9");
        ASSERT_THAT(directed::waitForNextCall(), HasSubstr("StartupEx"));
    }

    static PushedPort portNamed(uint8_t name)
    {
        PushedPort port;
        port.info.info.wwpn = {{name}};
        return port;
    }

    std::optional<RunningDaemon> m_daemon;
};

RM_NodeInfoEntry targetNamed(const char* name)
{
    RM_NodeInfoEntry target{};
    strcpy(target.OSDeviceName, name);
    return target;
}

std::string settings()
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

// Written out, since the daemon and the client's end of the tests share the code for the layout.
TEST_F(Requests, ListHoldsAllThatBelongsToThePorts)
{
    const auto a = targetNamed("a"), b = targetNamed("b"), c = targetNamed("c"), d = targetNamed("d");
    PushedPort fc = portNamed(1);
    fc.info.targetCount = 3;  // one has gone in the meantime
    fc.targets = {a, b};
    fc.info.vportCount = 2;
    fc.vports = {{{{{7}}, {{8}}, 1}, {c}}, {{{{9}}, {{8}}, 2}, {d}}};

    PushedPort iscsi = portNamed(2), nameless = portNamed(3);
    iscsi.info.specialFeatures = nameless.info.specialFeatures = FUNCTION_CNA | FUNCTION_ISCSI;
    strcpy(iscsi.iscsiNames.initiatorName, "iqn.initiator");
    strcpy(nameless.iscsiNames.alias, "half a name");

    PushedPort nic = portNamed(4);
    nic.info.specialFeatures = FUNCTION_CNA | FUNCTION_NIC;
    nic.info.virtualFunctionCount = 3;
    nic.addresses = {{{1}}, {{2}}};

    directed::ports = {fc, iscsi, nameless, nic};
    start();
    const std::string received = receiveAll(Client(DISC_REQ_GET_LIST));

    fc.info.targetCount = 2;
    fc.vports[1].info.targetCount = 1;
    const uint32_t reason = 0, portCount = 4, addressCount = 2;
    const std::string expected = bytesOf(reason, portCount, fc.info, a, b, fc.vports[0].info, fc.vports[1].info, c, d) +
                                 bytesOf(iscsi.info, iscsi.iscsiNames, nameless.info, discovery_iscsi_names{}) +
                                 bytesOf(nic.info, addressCount, HBA_NAME{{1}}, HBA_NAME{{2}}, HBA_NAME{});
    EXPECT_EQ(received.size(), expected.size());
    EXPECT_TRUE(received == expected);
}

TEST_F(Requests, ListThatCannotBeReadWholeIsNotSentAndLocksNobodyOut)
{
    PushedPort silent = portNamed(1), boundless = portNamed(1);
    silent.info.specialFeatures = FUNCTION_CNA | FUNCTION_NIC;
    silent.info.virtualFunctionCount = 3;
    boundless.info.targetCount = directed::TOO_MANY_TARGETS;
    const auto getsNothing = [](Client&& client) { return client.isClosedByDaemon(60000) && client.waitForEnd(); };
    for (const PushedPort& port : {silent, boundless}) {
        directed::prepare();
        directed::ports = {port, portNamed(2)};
        start();
        for (int i = 0; i < 2; ++i)
            EXPECT_TRUE(getsNothing(Client(DISC_REQ_GET_LIST)));

        RegisteredClient registered;
        directed::triggerCallback(DISC_REASON_EVERY);
        EXPECT_TRUE(getsNothing(std::move(registered))) << "its registration has ended";
        m_daemon.reset();
    }
}

TEST_F(Requests, EachCallbackReachesEachRegisteredClient)
{
    directed::ports = {portNamed(1)};
    start();
    RegisteredClient first, second;
    EXPECT_NE(first.id, second.id);
    for (const uint32_t reason : {DISC_REASON_EVERY | DISC_REASON_CHANGED, DISC_REASON_EVERY | DISC_REASON_DIRECTED}) {
        directed::triggerCallback(reason);
        EXPECT_EQ(first.receiveReason(), reason);
        EXPECT_EQ(second.receiveReason(), reason);
    }
    EXPECT_EQ(Client(DISC_REQ_GET_LIST).receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_DIRECTED));

    Client(DISC_REQ_UNREGISTER).send(first.id + 1000);  // nobody's
    Client(DISC_REQ_UNREGISTER).send(first.id);
    EXPECT_TRUE(first.waitForEnd());
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(second.receiveReason(), uint32_t(DISC_REASON_EVERY));
}

// A client that ends its registration late must not end that of somebody else.
TEST_F(Requests, RegistrationIdsNeverComeAgain)
{
    std::set<RegistrationId> ids;
    for (int life = 0; life < 2; ++life) {
        start();
        for (int i = 0; i < 10; ++i) {
            RegisteredClient client;
            EXPECT_TRUE(ids.insert(client.id).second);
            Client(DISC_REQ_UNREGISTER).send(client.id);
            EXPECT_TRUE(client.waitForEnd());
        }
        m_daemon.reset();
    }
}

TEST_F(Requests, CallbacksDuringAPushAreNotLost)
{
    directed::ports.assign(2000, portNamed(1));  // more than a socket holds
    start();
    RegisteredClient client, quick;
    const auto callBack = [&](uint32_t reason) {
        directed::triggerCallback(reason);
        EXPECT_EQ(quick.receiveReason(), reason) << "nobody else gets what is kept for one";
    };
    callBack(DISC_REASON_EVERY);
    ASSERT_TRUE(client.hasInput(10000)) << "the push has begun";
    callBack(DISC_REASON_EVERY | DISC_REASON_CHANGED);
    callBack(DISC_REASON_FORCED);
    callBack(DISC_REASON_EVERY);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY));
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_CHANGED | DISC_REASON_FORCED));
    EXPECT_FALSE(client.hasInput(1000)) << "and each is told once";
}

TEST_F(Requests, ClientThatNeverReadsHoldsNobodyUpAndIsDropped)
{
    directed::ports.assign(2000, portNamed(1));
    start();
    RegisteredClient deaf, first, second;
    for (uint32_t reason = 1; reason <= 3; ++reason) {
        directed::triggerCallback(reason);
        EXPECT_EQ(first.receiveReason(), reason);
        EXPECT_EQ(second.receiveReason(), reason);
    }
    ASSERT_TRUE(deaf.isClosedByDaemon(60000));
    EXPECT_FALSE(deaf.receivePush()) << "cut off in its first push";
}

TEST_F(Requests, IntervalsAreChangedAndStored)
{
    std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:0x3c\n";
    start();
    Client same(DISC_REQ_CHANGE_INTERVAL);
    same.send(int32_t(60));
    EXPECT_TRUE(same.waitForEnd());
    Client change(DISC_REQ_CHANGE_INTERVAL);
    change.send(int32_t(3));
    EXPECT_TRUE(change.waitForEnd());
    EXPECT_EQ(directed::waitForNextCall(), "ChangeDiscoveryInterval 3");
    Client oobChange(DISC_REQ_CHANGE_OOB_INTERVAL);
    oobChange.send(int32_t(120));
    EXPECT_TRUE(oobChange.waitForEnd());
    EXPECT_EQ(directed::waitForNextCall(), "ChangeOOBDiscoveryInterval 120");
    EXPECT_EQ(settings(), "DISC_INTERVAL:3\nOOB_DISC_INTERVAL:120\n");
    EXPECT_FALSE(directed::hasCalls());
}

TEST_F(Requests, HostTexts)
{
    start();
    Client add(DISC_REQ_ADD_OOB_HOST);
    add.send(int32_t(5));
    add.send("hostXYZ", 5);
    EXPECT_EQ(add.receive<int32_t>(), 0);
    EXPECT_EQ(directed::waitForNextCall(), "AddOOBHost host") << "ended within its length";

    Client remove(DISC_REQ_REMOVE_OOB_HOST);
    remove.send(MAX_HOST_TEXT_SIZE);
    remove.send(std::string(MAX_HOST_TEXT_SIZE, 'x').data(), MAX_HOST_TEXT_SIZE);
    EXPECT_EQ(remove.receive<int32_t>(), 1);
    EXPECT_EQ(directed::waitForNextCall(), "RemoveOOBHost " + std::string(MAX_HOST_TEXT_SIZE - 1, 'x'));

    for (const int32_t length : {0, -1, MAX_HOST_TEXT_SIZE + 1, INT32_MAX}) {
        Client client(DISC_REQ_ADD_OOB_HOST);
        client.send(length);
        EXPECT_TRUE(client.waitForEnd()) << length;
    }
    EXPECT_FALSE(directed::hasCalls());
}

TEST_F(Requests, CimHosts)
{
    directed::cimHosts = {{"10.0.0.1", 5988}, {"10.0.0.2", 5989}};
    start();
    const uint32_t reason = 0, count = 2;
    EXPECT_EQ(receiveAll(Client(DISC_REQ_GET_CIM_LIST)),
              bytesOf(reason, count, directed::cimHosts[0], directed::cimHosts[1]));

    CIMCredentials host = {"10.0.0.3", 5988};
    memset(host.password, 'p', sizeof host.password);
    Client add(DISC_REQ_ADD_CIM_HOST);
    add.send(host);
    EXPECT_EQ(add.receive<int32_t>(), -1);
    EXPECT_EQ(directed::waitForNextCall(), "AddCimHost 10.0.0.3 5988 " + std::string(sizeof host.password - 1, 'p'));
    Client remove(DISC_REQ_REMOVE_CIM_HOST);
    remove.send(host);
    EXPECT_EQ(remove.receive<int32_t>(), 1);
}

TEST_F(Requests, CyclesAndDirectedDiscovery)
{
    directed::ports = {portNamed(0xab)};
    start();
    EXPECT_EQ(receiveAll(Client(DISC_REQ_GET_CIM_LIST)), std::string(8, 0)) << "no hosts";
    EXPECT_EQ(Client(DISC_REQ_ON_DEMAND).receive<int32_t>(), 1);
    EXPECT_EQ(directed::waitForNextCall(), "StartDiscoveryCycle");
    RegisteredClient client;
    const auto update = [](uint8_t port) {
        Client request(DISC_REQ_DIRECTED_DISCOVERY);
        request.send(HBA_NAME{{port}});
        request.send(int32_t(DISC_UPDATE_TARGETS));
        EXPECT_TRUE(request.waitForEnd());
        return directed::waitForNextCall();
    };
    EXPECT_EQ(update(0xab), "DirectedDiscoveryUpdate ab 2");
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY)) << "its end is discovery's to tell";
    EXPECT_EQ(update(0xac), "DirectedDiscoveryUpdate ac 2");
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_DIRECTED)) << "there is no such port";
    for (const int32_t unknown : {0, 9, 14, -1})
        EXPECT_TRUE(Client(unknown).waitForEnd()) << unknown;
}

TEST_F(Requests, OnlyTheSuperuserAndManagementGroupsMayAsk)
{
    addAccount("member", "-G vtmuser", "secret");
    addAccount("stranger", "", "secret");
    start("");
    EXPECT_FALSE(isUserServed("member")) << "without secure management only the superuser";
    m_daemon.reset();

    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), 0u);
    directed::prepare();
    start("");
    EXPECT_TRUE(isUserServed("root"));
    EXPECT_TRUE(isUserServed("member"));
    EXPECT_FALSE(isUserServed("stranger"));
}

TEST_F(Requests, LogTellsOfPortsAndNeverOfPasswords)
{
    std::ofstream(DISC_SETTINGS_FILE) << "LOG_MODE:1\nLOG_PATH:/tmp/daemon.log\n";
    PushedPort port = portNamed(1);
    port.info.specialFeatures = FUNCTION_HAS_ADAPTER_ID;  // and so numbers in place of a text
    port.info.portId.numbers = {5};
    port.info.targetCount = 1;
    port.targets = {targetNamed("/dev/dumped")};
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

TEST_F(Requests, LogTellsWhereAnExchangeBrokeOff)
{
    constexpr char LOG[] = "/tmp/broken.log";
    std::ofstream(DISC_SETTINGS_FILE) << "LOG_MODE:1\nLOG_PATH:" << LOG << "\n";
    directed::ports = {portNamed(1)};
    directed::cimHosts = {{"10.0.0.1", 5988}};
    start();
    Client(DISC_REQ_UNREGISTER).send('x');
    receiveAll(Client(DISC_REQ_GET_CIM_LIST));
    RegisteredClient();  // and gone
    directed::triggerCallback(DISC_REASON_EVERY);

    const auto comes = [&](const char* text) {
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
        EXPECT_TRUE(comes(text)) << text;
}

}  // namespace
