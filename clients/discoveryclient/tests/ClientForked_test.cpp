// run: simhost
#include <fcntl.h>

#include <latch>
#include <semaphore>

#include "clients/discoveryclient/tests/ClientTest.h"
#include "common/Settings.h"
#include "daemon/SocketLog.h"
#include "simulation/testing/ForkedChild.h"
#include "simulation/testing/TestFolder.h"

using ForkedClient = ClientTest;

// A process can use the client, fork, and use the client in the child as well. The child inherits the list of ports,
// but none of the threads and registrations. In these tests, lambdas for inChild() run in a forked child.

TEST_F(ForkedClient, ChildKeepsInheritedListUntilItStartsClientItself)
{
    // The parent is in a callback while it forks.
    static std::counting_semaphore<> callbackEntered(0);
    static std::latch callbackMayReturn(1);
    const auto slowCallback = [](uint32_t reason, void* callbacks) {
        callbackEntered.release();
        callbackMayReturn.wait();
        Callbacks::callback(reason, callbacks);
    };
    ScriptedDaemon daemon({portBytes(1)}, REQUESTED_CYCLE_WITH_CHANGE);
    HBADisc_RegisterCallBack(slowCallback, DISC_REASON_CHANGED, &m_callbacks);
    ASSERT_TRUE(HBADisc_Startup(0));
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    daemon.setPorts({portBytes(2), portBytes(3)});
    daemon.push(CYCLE_WITH_CHANGE);
    callbackEntered.acquire();

    hba_discovery_info info;
    EXPECT_EQ(HBADisc_GetFirstHba(&info), 2);
    EXPECT_TRUE(runInChild([] {
        HBADisc_Terminate();
        return listedPorts().empty();
    }));

    // The next child continues the iteration of its parent, and then starts the client itself.
    std::thread pushAfterSecondRegistration([&] {
        EXPECT_TRUE(daemon.waitForRegistrations(2));
        daemon.setPorts({portBytes(4)});
        daemon.push(CYCLE_WITH_CHANGE);
    });
    EXPECT_TRUE(runInChild([&] {
        if (HBADisc_GetNextHba(&info) != 1 || listedPorts() != std::vector{2, 3})
            return false;
        Callbacks callbacksInChild;
        HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_CHANGED, &callbacksInChild);
        if (!HBADisc_Startup(0) || callbacksInChild.takeCalls(1).at(0).ports != std::vector{4})
            return false;
        HBADisc_Terminate();
        return listedPorts().empty();
    }));
    pushAfterSecondRegistration.join();

    // The parent is not affected.
    EXPECT_EQ(HBADisc_GetNextHba(&info), 1);
    callbackMayReturn.count_down();
    while (m_callbacks.takeCalls(1).back().ports != std::vector{4}) {
    }
    for (const int32_t expectedCode : {ScriptedDaemon::REGISTER, ScriptedDaemon::REGISTER, ScriptedDaemon::UNREGISTER})
        EXPECT_EQ(daemon.nextRequestCode(), expectedCode) << "the child must end only its own registration";
}

TEST_F(ForkedClient, ChildContinuesIterationOfItsParent)
{
    const ScriptedDaemon daemon({portBytes(1), portBytes(2, {.targets = 1}) + targetBytes("sda"), portBytes(3)});
    ASSERT_TRUE(HBADisc_Startup(0));
    hba_discovery_info info;
    EXPECT_EQ(HBADisc_GetFirstHba(&info), 3);
    EXPECT_EQ(HBADisc_GetNextHba(&info), 1);
    EXPECT_TRUE(runInChild([&] {
        RM_NodeInfoEntry target{};
        uint32_t count = 1;
        const bool hasTarget = HBADisc_GetTargetMappings(info.info.wwpn, &target, &count) == 0 && count == 1 &&
                               target.OSDeviceName == std::string("sda");
        return hasTarget && HBADisc_GetNextHba(&info) == 1 && info.info.wwpn.wwn[7] == 3 &&
               HBADisc_GetNextHba(&info) == 0;
    }));
}

// A process can start the client first, and then call daemon() to run in the background. daemon() calls fork().
TEST_F(ForkedClient, ChildGetsCallbacksWithoutStartIfParentHadStarted)
{
    ScriptedDaemon daemon({portBytes(1)});
    ASSERT_TRUE(HBADisc_Startup(0));
    HBADisc_PauseDiscovery();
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
        return calls == std::vector<Callbacks::Call>{{DISC_REASON_FORCED, {1}}, {DISC_REASON_CHANGED, {2}}};
    }));
    pushes.join();
}

TEST_F(ForkedClient, ChildCanStartClientWhileParentIsStartingOrHasEnded)
{
    ScriptedDaemon daemon({portBytes(1)});
    const auto expectStartInChild = [&] {
        EXPECT_TRUE(runInChild([] {
            Callbacks callbacksInChild;
            HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_CHANGED, &callbacksInChild);
            HBADisc_StartDiscoveryCycle();
            const bool isStarted = HBADisc_Startup(0);
            HBADisc_StartDiscoveryCycle();  // waits until the daemon has accepted the registration
            HBADisc_Terminate();
            return isStarted;
        }));
        for (const int32_t expectedCode :
             {ScriptedDaemon::START_CYCLE, ScriptedDaemon::REGISTER, ScriptedDaemon::START_CYCLE})
            EXPECT_EQ(daemon.nextRequestCode(), expectedCode);
        constexpr size_t UNREGISTER_SIZE = 12;  // no other request has this size
        EXPECT_EQ(daemon.nextRequest().size(), UNREGISTER_SIZE);
    };

    // The parent is starting: it waits for the list.
    daemon.holdNextList();
    std::thread startInParent([] { EXPECT_TRUE(HBADisc_Startup(0)); });
    EXPECT_TRUE(daemon.waitForHeldList());
    expectStartInChild();
    EXPECT_TRUE(daemon.sendHeldList());
    startInParent.join();

    // The parent has ended the client.
    HBADisc_Terminate();
    expectStartInChild();
}

// A child may close the files that it has inherited, and open its own files with the same descriptors.
TEST_F(ForkedClient, ChildOpensLogAgainAndDoesNotWriteToItsOtherFiles)
{
    constexpr char LOG_FILE[] = "/tmp/client.log", OTHER_FILE[] = "/tmp/own";
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", "1");
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_PATH", LOG_FILE);
    const ScriptedDaemon daemon;
    ASSERT_TRUE(HBADisc_Startup(0));
    const int logDescriptor = fileno(g_pLogFp);
    fputs("text in the buffer of the log file during the fork", g_pLogFp);

    EXPECT_TRUE(runInChild([&] {
        const Descriptor otherFile(open(OTHER_FILE, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        if (dup2(otherFile.get(), logDescriptor) != logDescriptor)
            return false;
        HBADisc_ChangeDiscoveryInterval(30);
        const bool isLogged = contentOf(LOG_FILE).find("ChangeDiscoveryInterval: writen") != std::string::npos;
        const bool isStarted = HBADisc_Startup(0);
        fflush(nullptr);  // as at the end of the process
        return isLogged && isStarted && contentOf(OTHER_FILE).empty() && write(logDescriptor, "own", 3) == 3;
    }));
    EXPECT_EQ(contentOf(OTHER_FILE), "own");
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", "0");
}
