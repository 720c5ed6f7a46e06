// run: simhost
#include <fcntl.h>

#include <latch>
#include <semaphore>

#include "clients/scanclient/tests/ClientTest.h"
#include "common/Settings.h"
#include "daemon/SocketLog.h"
#include "platform/testing/ForkedChild.h"
#include "platform/testing/TestFolder.h"

using ForkedClient = ClientTest;

TEST_F(ForkedClient, BeginsAnewAndReadsOnUntilThen)
{
    static std::counting_semaphore<> called(0);
    static std::latch released(1);
    const auto takeTime = [](uint32_t reason, void* callbacks) {
        called.release();
        released.wait();
        Callbacks::callback(reason, callbacks);
    };
    ScriptedDaemon daemon({portBytes(1)}, 7);
    HBADisc_RegisterCallBack(takeTime, 4, &m_callbacks);
    ASSERT_TRUE(HBADisc_Startup(0));
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    daemon.setPorts({portBytes(2), portBytes(3)});
    daemon.push(5);
    called.acquire();

    hba_discovery_info info;
    EXPECT_EQ(HBADisc_GetFirstHba(&info), 2);
    EXPECT_TRUE(inChild([] {
        HBADisc_Terminate();
        return listedPorts().empty();
    }));
    std::thread change([&] {
        EXPECT_TRUE(daemon.waitForRegistrations(2));
        daemon.setPorts({portBytes(4)});
        daemon.push(5);
    });
    EXPECT_TRUE(inChild([&] {
        if (HBADisc_GetNextHba(&info) != 1 || listedPorts() != std::vector{2, 3})
            return false;
        Callbacks heard;
        HBADisc_RegisterCallBack(Callbacks::callback, 4, &heard);
        if (!HBADisc_Startup(0) || heard.take(1).at(0).ports != std::vector{4})
            return false;
        HBADisc_Terminate();
        return listedPorts().empty();
    }));
    change.join();
    EXPECT_EQ(HBADisc_GetNextHba(&info), 1);
    released.count_down();
    while (m_callbacks.take(1).back().ports != std::vector{4}) {
    }
    constexpr int REGISTER = 3, UNREGISTER = 4;
    for (const int request : {REGISTER, REGISTER, UNREGISTER})
        EXPECT_EQ(daemon.nextRequest().substr(0, 4), bytesOf(request)) << "each ends its own registration";
}

TEST_F(ForkedClient, ReadsOnWhereItsParentStood)
{
    const ScriptedDaemon daemon({portBytes(1), portBytes(2, {.targets = 1}) + targetBytes("sda"), portBytes(3)});
    ASSERT_TRUE(HBADisc_Startup(0));
    hba_discovery_info info;
    EXPECT_EQ(HBADisc_GetFirstHba(&info), 3);
    EXPECT_EQ(HBADisc_GetNextHba(&info), 1);
    EXPECT_TRUE(inChild([&] {
        RM_NodeInfoEntry target{};
        uint32_t count = 1;
        return HBADisc_GetTargetMappings(info.info.wwpn, &target, &count) == 0 && count == 1 &&
               target.OSDeviceName == std::string("sda") && HBADisc_GetNextHba(&info) == 1 &&
               info.info.wwpn.wwn[7] == 3 && HBADisc_GetNextHba(&info) == 0;
    }));
}

// As after daemon().
TEST_F(ForkedClient, HearsOnceItRegistersWhenItsParentHadStarted)
{
    ScriptedDaemon daemon({portBytes(1)});
    ASSERT_TRUE(HBADisc_Startup(0));
    HBADisc_PauseDiscovery();
    std::thread pushes([&] {
        EXPECT_TRUE(daemon.waitForRegistrations(1));
        daemon.push(DISC_REASON_EVERY);
        daemon.setPorts({portBytes(2)});
        daemon.push(DISC_REASON_EVERY | DISC_REASON_CHANGED);
    });
    EXPECT_TRUE(inChild([] {
        Callbacks heard;
        HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_FORCED | DISC_REASON_CHANGED, &heard);
        const std::vector<Callbacks::Call> calls = heard.take(2);
        HBADisc_Terminate();
        return calls == std::vector<Callbacks::Call>{{DISC_REASON_FORCED, {1}}, {DISC_REASON_CHANGED, {2}}};
    }));
    pushes.join();
}

TEST_F(ForkedClient, StartsItselfWhereItsParentWasStartingOrHadEnded)
{
    constexpr int ON_DEMAND = 2, REGISTER = 3;
    ScriptedDaemon daemon({portBytes(1)});
    const auto expectThatItStarts = [&] {
        EXPECT_TRUE(inChild([] {
            Callbacks heard;
            HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_CHANGED, &heard);
            HBADisc_StartDiscoveryCycle();  // comes after a registration under way
            const bool isStarted = HBADisc_Startup(0);
            HBADisc_StartDiscoveryCycle();
            HBADisc_Terminate();
            return isStarted;
        }));
        for (const int request : {ON_DEMAND, REGISTER, ON_DEMAND})
            EXPECT_EQ(daemon.nextRequest().substr(0, 4), bytesOf(request));
        EXPECT_EQ(daemon.nextRequest().size(), 12u) << "the end of the registration";
    };
    daemon.holdNextList();
    std::thread start([] { EXPECT_TRUE(HBADisc_Startup(0)); });
    EXPECT_TRUE(daemon.waitForHeldList());
    expectThatItStarts();
    EXPECT_TRUE(daemon.sendHeldList());
    start.join();
    HBADisc_Terminate();
    expectThatItStarts();
}

// It may have closed what it inherited, and have files of its own there.
TEST_F(ForkedClient, OpensTheLogAnewAndLeavesItsOwnFilesAlone)
{
    constexpr char LOG[] = "/tmp/client.log", OWN[] = "/tmp/own";
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", "1");
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_PATH", LOG);
    const ScriptedDaemon daemon;
    ASSERT_TRUE(HBADisc_Startup(0));
    const int place = fileno(g_pLogFp);
    fputs("what a thread is writing", g_pLogFp);
    EXPECT_TRUE(inChild([&] {
        const Descriptor own(open(OWN, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        if (dup2(own.get(), place) != place)
            return false;
        HBADisc_ChangeDiscoveryInterval(30);
        const bool isLogged = contentOf(LOG).find("ChangeDiscoveryInterval: writen") != std::string::npos;
        const bool isStarted = HBADisc_Startup(0);
        fflush(nullptr);  // as its end does
        return isLogged && isStarted && contentOf(OWN).empty() && write(place, "own", 3) == 3;
    }));
    EXPECT_EQ(contentOf(OWN), "own");
    replaceKeyValue(DISC_SETTINGS_FILE, "LOG_MODE", "0");
}
