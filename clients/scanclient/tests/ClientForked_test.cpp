// run: simhost
#include <latch>
#include <semaphore>

#include "clients/scanclient/tests/ClientTest.h"
#include "platform/testing/ForkedChild.h"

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
        if (HBADisc_GetNextHba(&info) || listedPorts() != std::vector{2, 3})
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
