// run: simhost --speed 20
// run: threads
#include "daemon/Requests.h"

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>

#include "common/Settings.h"
#include "common/TestAccounts.h"
#include "daemon/testing/DaemonTest.h"
#include "daemon/testing/DirectedDiscovery.h"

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
        ASSERT_EQ(directed::nextCall(), "RegisterCallBack 9");
        ASSERT_THAT(directed::nextCall(), HasSubstr("StartupEx"));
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

TEST_F(Requests, ListHoldsAllThatBelongsToThePorts)
{
    PushedPort fc = portNamed(1);
    fc.info.targetCount = 3;  // one has gone in the meantime
    fc.targets = {targetNamed("first"), targetNamed("second")};
    fc.info.vportCount = 2;
    fc.vports = {{{{{7}}, {{8}}, 0}, {}}, {{{{9}}, {{8}}, 1}, {targetNamed("of the second")}}};

    PushedPort iscsi = portNamed(2);
    iscsi.info.specialFeatures = FUNCTION_CNA | FUNCTION_ISCSI;
    strcpy(iscsi.iscsiNames.initiatorName, "iqn.initiator");

    PushedPort nic = portNamed(3);
    nic.info.specialFeatures = FUNCTION_CNA | FUNCTION_NIC;
    nic.info.virtualFunctionCount = 3;
    nic.addresses = {{{1}}, {{2}}};

    directed::ports = {fc, iscsi, nic, portNamed(4)};
    start();

    Client client(DISC_REQ_GET_LIST);
    const auto push = client.receivePush();
    ASSERT_TRUE(push);
    EXPECT_TRUE(client.atEnd()) << "exactly what the counts announce";
    EXPECT_EQ(push->reason, 0u) << "no callback yet";
    ASSERT_EQ(push->ports.size(), 4u);
    ASSERT_EQ(push->ports[0].targets.size(), 2u);
    EXPECT_STREQ(push->ports[0].targets[1].OSDeviceName, "second");
    ASSERT_EQ(push->ports[0].vports.size(), 2u);
    ASSERT_EQ(push->ports[0].vports[1].targets.size(), 1u);
    EXPECT_STREQ(push->ports[0].vports[1].targets[0].OSDeviceName, "of the second");
    EXPECT_STREQ(push->ports[1].iscsiNames.initiatorName, "iqn.initiator");
    EXPECT_EQ(push->ports[2].addressCount, 2u);
    ASSERT_EQ(push->ports[2].addresses.size(), 3u);
    EXPECT_EQ(push->ports[2].addresses[1].wwn[0], 2);
    EXPECT_EQ(push->ports[3].info.info.wwpn.wwn[0], 4);
}

TEST_F(Requests, ListThatCannotBeReadWholeIsNotSentAndLocksNobodyOut)
{
    PushedPort nic = portNamed(1);
    nic.info.specialFeatures = FUNCTION_CNA | FUNCTION_NIC;
    nic.info.virtualFunctionCount = 3;
    directed::ports = {nic, portNamed(2)};
    start();
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(Client(DISC_REQ_GET_LIST).atEnd());

    RegisteredClient registered;
    directed::callBack(DISC_REASON_EVERY);
    EXPECT_TRUE(registered.atEnd()) << "its registration has ended";
}

TEST_F(Requests, EachCallbackReachesEachRegisteredClient)
{
    directed::ports = {portNamed(1)};
    start();
    RegisteredClient first, second;
    EXPECT_NE(first.id, second.id);
    for (const uint32_t reason : {DISC_REASON_EVERY | DISC_REASON_CHANGED, DISC_REASON_EVERY | DISC_REASON_DIRECTED}) {
        directed::callBack(reason);
        EXPECT_EQ(first.receiveReason(), reason);
        EXPECT_EQ(second.receiveReason(), reason);
    }
    EXPECT_EQ(Client(DISC_REQ_GET_LIST).receiveReason(), uint32_t(DISC_REASON_EVERY | DISC_REASON_DIRECTED));

    Client(DISC_REQ_UNREGISTER).send(first.id + 1000);  // nobody's
    Client(DISC_REQ_UNREGISTER).send(first.id);
    EXPECT_TRUE(first.atEnd());
    directed::callBack(DISC_REASON_EVERY);
    EXPECT_EQ(second.receiveReason(), uint32_t(DISC_REASON_EVERY));
}

TEST_F(Requests, CallbacksDuringAPushAreNotLost)
{
    directed::ports.assign(2000, portNamed(1));  // more than a socket holds
    start();
    RegisteredClient client;
    directed::callBack(DISC_REASON_EVERY);
    ASSERT_TRUE(client.hasInput(10000)) << "the push has begun";
    directed::callBack(DISC_REASON_EVERY | DISC_REASON_CHANGED);
    directed::callBack(DISC_REASON_FORCED);
    directed::callBack(DISC_REASON_EVERY);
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
        directed::callBack(reason);
        EXPECT_EQ(first.receiveReason(), reason);
        EXPECT_EQ(second.receiveReason(), reason);
    }
    ASSERT_TRUE(deaf.isLeft(60000));
    EXPECT_FALSE(deaf.receivePush()) << "cut off in its first push";
}

TEST_F(Requests, IntervalsAreChangedAndStored)
{
    std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:0x3c\n";
    start();
    Client same(DISC_REQ_CHANGE_INTERVAL);
    same.send(int32_t(60));
    EXPECT_TRUE(same.atEnd());
    Client change(DISC_REQ_CHANGE_INTERVAL);
    change.send(int32_t(3));
    EXPECT_TRUE(change.atEnd());
    EXPECT_EQ(directed::nextCall(), "ChangeDiscoveryInterval 3");
    Client oobChange(DISC_REQ_CHANGE_OOB_INTERVAL);
    oobChange.send(int32_t(120));
    EXPECT_TRUE(oobChange.atEnd());
    EXPECT_EQ(directed::nextCall(), "ChangeOOBDiscoveryInterval 120");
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
    EXPECT_EQ(directed::nextCall(), "AddOOBHost host") << "ended within its length";

    Client remove(DISC_REQ_REMOVE_OOB_HOST);
    remove.send(LONGEST_HOST_TEXT);
    remove.send(std::string(LONGEST_HOST_TEXT, 'x').data(), LONGEST_HOST_TEXT);
    EXPECT_EQ(remove.receive<int32_t>(), 1);
    EXPECT_EQ(directed::nextCall(), "RemoveOOBHost " + std::string(LONGEST_HOST_TEXT - 1, 'x'));

    for (const int32_t length : {0, -1, LONGEST_HOST_TEXT + 1, INT32_MAX}) {
        Client client(DISC_REQ_ADD_OOB_HOST);
        client.send(length);
        EXPECT_TRUE(client.atEnd()) << length;
    }
    EXPECT_FALSE(directed::hasCalls());
}

TEST_F(Requests, CimHosts)
{
    directed::cimHosts = {{"10.0.0.1", 5988}, {"10.0.0.2", 5989}};
    start();
    Client list(DISC_REQ_GET_CIM_LIST);
    EXPECT_EQ(list.receive<uint32_t>(), 0u);
    EXPECT_EQ(list.receive<uint32_t>(), 2u);
    EXPECT_STREQ(list.receive<CIMCredentials>()->address, "10.0.0.1");
    EXPECT_STREQ(list.receive<CIMCredentials>()->address, "10.0.0.2");
    EXPECT_TRUE(list.atEnd());

    CIMCredentials host = {"10.0.0.3", 5988};
    memset(host.password, 'p', sizeof host.password);
    Client add(DISC_REQ_ADD_CIM_HOST);
    add.send(host);
    EXPECT_EQ(add.receive<int32_t>(), -1);
    EXPECT_EQ(directed::nextCall(), "AddCimHost 10.0.0.3 5988 " + std::string(sizeof host.password - 1, 'p'));
    Client remove(DISC_REQ_REMOVE_CIM_HOST);
    remove.send(host);
    EXPECT_EQ(remove.receive<int32_t>(), 1);
}

TEST_F(Requests, CyclesAndDirectedDiscovery)
{
    start();
    EXPECT_EQ(Client(DISC_REQ_ON_DEMAND).receive<int32_t>(), 1);
    EXPECT_EQ(directed::nextCall(), "StartDiscoveryCycle");
    Client update(DISC_REQ_DIRECTED_DISCOVERY);
    update.send(HBA_NAME{{0, 0, 0, 0, 0, 0, 0, 0xab}});
    update.send(int32_t(DISC_UPDATE_TARGETS));
    EXPECT_TRUE(update.atEnd());
    EXPECT_EQ(directed::nextCall(), "DirectedDiscoveryUpdate ab 2");
    for (const int32_t unknown : {0, 9, 14, -1})
        EXPECT_TRUE(Client(unknown).atEnd()) << unknown;
}

TEST_F(Requests, OnlyTheSuperuserAndManagementGroupsMayAsk)
{
    addAccount("member", "-G vtmuser", "secret");
    addAccount("stranger", "", "secret");
    start("");
    EXPECT_FALSE(isAnswered("member")) << "without secure management only the superuser";
    m_daemon.reset();

    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), 0u);
    directed::prepare();
    start("");
    EXPECT_TRUE(isAnswered("root"));
    EXPECT_TRUE(isAnswered("member"));
    EXPECT_FALSE(isAnswered("stranger"));
}

TEST_F(Requests, LogTellsOfPortsAndNeverOfPasswords)
{
    std::ofstream(DISC_SETTINGS_FILE) << "LOG_MODE:1\nLOG_PATH:/tmp/daemon.log\n";
    PushedPort port = portNamed(1);
    port.info.targetCount = 1;
    port.targets = {targetNamed("/dev/dumped")};
    directed::ports = {port};
    directed::cimHosts = {{"10.0.0.1", 5988, "somebody", "", "", "hidden"}};
    start();
    RegisteredClient client;
    directed::callBack(DISC_REASON_CHANGED);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_CHANGED));
    Client cimList(DISC_REQ_GET_CIM_LIST);
    while (cimList.receive<char>()) {
    }
    m_daemon.reset();

    std::string log;
    ASSERT_TRUE(readWholeFile("/tmp/daemon.log", log));
    for (const char* text : {") DD: main: interval = 45\n", "DiscoveryCallback: #0 reason = 0x4\n",
                             "    Port WWN:        01:00:00:00:00:00:00:00\n", "        OS Name: /dev/dumped\n",
                             "  System Name:   dumped-host\n", "somebody", "KillSignalHandler: Signal Caught!"})
        EXPECT_THAT(log, HasSubstr(text));
    EXPECT_THAT(log, Not(HasSubstr("hidden")));
}

}  // namespace
