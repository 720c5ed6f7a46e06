// CTest runs this file on a simulated host.
#include <fcntl.h>

#include <latch>
#include <semaphore>

#include "clients/discoveryclient/tests/ClientTest.h"
#include "common/Settings.h"
#include "daemon/SocketLog.h"
#include "simulation/testing/ForkedChild.h"
#include "simulation/testing/TestFolder.h"

// A forked child inherits the list of ports, but none of the threads and registrations. The lambdas for runInChild()
// run in a forked child.
class ForkedClient : public ClientTest {
protected:
    using Requests = std::vector<std::string>;

    // The results of HBADisc_GetNextHba()
    static constexpr int NEXT_PORT_FOUND = 1, END_OF_ITERATION = 0;
};

TEST_F(ForkedClient, ChildKeepsInheritedListUntilItStartsClientItself)
{
    // The parent forks while one of its threads is in a callback. This thread has received a push with the ports 2 and
    // 3.
    static std::counting_semaphore<> callbackEntered(0);
    static std::latch callbackMayReturn(1);
    const auto slowCallback = [](uint32_t reason, void* callbacks) {
        callbackEntered.release();
        callbackMayReturn.wait();
        Callbacks::callback(reason, callbacks);
    };
    ScriptedDaemon daemon({portBytes(1)}, FIRST_CYCLE_HAS_ENDED);
    HBADisc_RegisterCallBack(slowCallback, DISC_REASON_CHANGED, &m_callbacks);
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    daemon.setPorts({portBytes(2), portBytes(3)});
    daemon.push(CYCLE_WITH_CHANGE);
    callbackEntered.acquire();

    // The parent begins an iteration over its two ports.
    constexpr int PORT_COUNT = 2;
    hba_discovery_info info;
    EXPECT_EQ(HBADisc_GetFirstHba(&info), PORT_COUNT);

    // The first child ends the client, which clears the list of this child.
    EXPECT_TRUE(runInChild([] {
        HBADisc_Terminate();
        return listedPorts().empty();
    })) << "the child still has ports after HBADisc_Terminate()";

    // The second child continues the iteration of its parent. Then it starts the client itself, and must receive the
    // new list with port 4.
    std::thread pushAfterSecondRegistration([&] {
        EXPECT_TRUE(daemon.waitForRegistrations(2));
        daemon.setPorts({portBytes(4)});
        daemon.push(CYCLE_WITH_CHANGE);
    });
    EXPECT_TRUE(runInChild([&] {
        if (HBADisc_GetNextHba(&info) != NEXT_PORT_FOUND || listedPorts() != std::vector{2, 3})
            return false;
        Callbacks callbacksInChild;
        HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_CHANGED, &callbacksInChild);
        if (!HBADisc_Startup(UNUSED_INTERVAL) || callbacksInChild.takeCalls(1).at(0).ports != std::vector{4})
            return false;
        HBADisc_Terminate();
        return listedPorts().empty();
    })) << "the child has lost the inherited list, or cannot start the client";
    pushAfterSecondRegistration.join();

    // The parent continues its iteration. Its callback returns from the call for the ports 2 and 3, and must then
    // receive port 4.
    EXPECT_EQ(HBADisc_GetNextHba(&info), NEXT_PORT_FOUND);
    callbackMayReturn.count_down();
    std::vector<int> reportedPorts;
    while (reportedPorts != std::vector{4})  // skips the call for the ports 2 and 3
        reportedPorts = m_callbacks.takeCalls(1).back().ports;

    // The first request comes from the parent, and the others from the second child. The first child has sent none.
    EXPECT_EQ(takeRequestNames(daemon, 3), (Requests{"REGISTER", "REGISTER", "UNREGISTER"}));
}

TEST_F(ForkedClient, ChildContinuesIterationOfItsParent)
{
    // The parent has read the first two of three ports. The child must be able to read the target of the second port,
    // and then continue with the third port.
    const ScriptedDaemon daemon({portBytes(1), portBytes(2, {.targets = 1}) + targetBytes("sda"), portBytes(3)});
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    hba_discovery_info info;
    EXPECT_EQ(HBADisc_GetFirstHba(&info), 3);
    EXPECT_EQ(HBADisc_GetNextHba(&info), NEXT_PORT_FOUND);
    EXPECT_TRUE(runInChild([&] {
        RM_NodeInfoEntry target{};
        uint32_t count = 1;
        const bool hasTarget = HBADisc_GetTargetMappings(info.info.wwpn, &target, &count) == 0 && count == 1 &&
                               target.OSDeviceName == std::string("sda");
        const bool hasThirdPort = HBADisc_GetNextHba(&info) == NEXT_PORT_FOUND && info.info.wwpn.wwn[7] == 3;
        return hasTarget && hasThirdPort && HBADisc_GetNextHba(&info) == END_OF_ITERATION;
    })) << "the child must find the target \"sda\" of the second port, then the third port, and no further port";
}

TEST_F(ForkedClient, ChildGetsCallbacksWithoutStartIfParentHadStarted)
{
    // A program can start the client, and then call daemon(), which forks, to run in the background. The pause of the
    // parent must not affect the child.
    ScriptedDaemon daemon({portBytes(1)});
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    HBADisc_PauseDiscovery();

    // After the child has registered, the daemon pushes the old list, and then a changed list. The client reports the
    // first push after a start as FORCED, even if nothing has changed.
    std::thread pushes([&] {
        EXPECT_TRUE(daemon.waitForRegistrations(1));
        daemon.push(CYCLE_WITHOUT_CHANGE);
        daemon.setPorts({portBytes(2)});
        daemon.push(CYCLE_WITH_CHANGE);
    });
    EXPECT_TRUE(runInChild([] {
        Callbacks callbacksInChild;
        HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_FORCED | DISC_REASON_CHANGED, &callbacksInChild);
        const std::vector<Callbacks::Call> calls = callbacksInChild.takeCalls(2);
        HBADisc_Terminate();
        return calls == std::vector<Callbacks::Call>{{.reason = DISC_REASON_FORCED, .ports = {1}},
                                                     {.reason = DISC_REASON_CHANGED, .ports = {2}}};
    })) << "the child has received other callbacks";
    pushes.join();
}

// Runs in a child. Requests one cycle before the start of the client, and another cycle afterwards. Returns true if the
// client could start.
static bool startClientAndRequestCycles()
{
    Callbacks callbacks;
    HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_CHANGED, &callbacks);
    HBADisc_StartDiscoveryCycle();
    const bool isStarted = HBADisc_Startup(UNUSED_INTERVAL);
    HBADisc_StartDiscoveryCycle();  // waits until the daemon has accepted the registration
    HBADisc_Terminate();
    return isStarted;
}

TEST_F(ForkedClient, ChildCanStartClientWhileParentIsStartingItAndAfterParentHasEndedIt)
{
    // The client must register only after its start, and so between the two cycles that startClientAndRequestCycles()
    // requests.
    ScriptedDaemon daemon({portBytes(1)});
    const Requests expectedRequests = {"START_CYCLE", "REGISTER", "START_CYCLE", "UNREGISTER"};

    // The parent is still in HBADisc_Startup(), because the daemon has not sent the list yet.
    daemon.holdNextList();
    std::thread startInParent([] { EXPECT_TRUE(HBADisc_Startup(UNUSED_INTERVAL)); });
    EXPECT_TRUE(daemon.waitForHeldList());
    EXPECT_TRUE(runInChild(startClientAndRequestCycles)) << "the child cannot start while its parent is starting";
    EXPECT_EQ(takeRequestNames(daemon, expectedRequests.size()), expectedRequests);
    EXPECT_TRUE(daemon.sendHeldList());
    startInParent.join();

    // The parent has ended the client. A child must still be able to start the client.
    HBADisc_Terminate();
    EXPECT_TRUE(runInChild(startClientAndRequestCycles)) << "the child cannot start after the end in its parent";
    EXPECT_EQ(takeRequestNames(daemon, expectedRequests.size()), expectedRequests);
}

TEST_F(ForkedClient, ChildOpensLogAgainAndDoesNotWriteToItsOtherFiles)
{
    // A child may close the files that it has inherited. The descriptor number of the inherited log can then belong to
    // another file of the child.
    constexpr char LOG_FILE[] = "/tmp/client.log", OTHER_FILE[] = "/tmp/own";
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", "1");
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_PATH", LOG_FILE);
    const ScriptedDaemon daemon;
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    const int logDescriptor = fileno(g_pLogFp);
    fputs("text in the buffer of the log file during the fork", g_pLogFp);

    // In the child, the descriptor number of the log belongs to OTHER_FILE. The client must open the log again and
    // write to it. It must neither write to OTHER_FILE nor close it.
    EXPECT_TRUE(runInChild([&] {
        const Descriptor otherFile(open(OTHER_FILE, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        if (dup2(otherFile.get(), logDescriptor) != logDescriptor)
            return false;
        HBADisc_ChangeDiscoveryInterval(30);  // logs its call of the function writen()
        const bool isLogged = readFileContent(LOG_FILE).find("ChangeDiscoveryInterval: writen") != std::string::npos;
        const bool isStarted = HBADisc_Startup(UNUSED_INTERVAL);
        fflush(nullptr);  // writes the buffers of all open files, like the end of a process
        const bool isOtherFileEmpty = readFileContent(OTHER_FILE).empty();
        const bool isOtherFileOpen = write(logDescriptor, "own", 3) == 3;
        return isLogged && isStarted && isOtherFileEmpty && isOtherFileOpen;
    })) << "the child has not logged, has written to its other file, or has closed it";
    EXPECT_EQ(readFileContent(OTHER_FILE), "own");
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", "0");
}
