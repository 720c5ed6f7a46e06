// run: simhost --speed 50
#include "rmapi/remote/transport/tests/OobTest.h"

// Earlier agents never free the place of a connection themselves.
TEST(OobCacheIdle, OnlyTheLatestToEachHostStaysOpenForMoreThanAMinute)
{
    const PlainListener listener;
    ASSERT_EQ(OOB_RizOBTcpSockInit(), OOB_OK);
    const auto open = [](int host) {
        uint32_t handle = 0;
        EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, {{127, 0, 0, uint8_t(host)}, TEST_PORT}), OOB_OK);
        return handle;
    };
    const uint32_t first = open(1), second = open(1), third = open(1), ofAnother = open(2);
    for (const uint32_t handle : {first, second, third, ofAnother})
        OOB_RizOBTcpSockCloseRemoteHost(handle);
    std::this_thread::sleep_for(std::chrono::seconds(61));

    OOB_RizOBTcpSockCloseRemoteHost(open(3));
    EXPECT_NE(Exchange(first, "?").queued, OOB_QUEUED);
    EXPECT_NE(Exchange(second, "?").queued, OOB_QUEUED);
    EXPECT_EQ(open(1), third);
    EXPECT_EQ(open(2), ofAnother);
    OOB_RizOBTcpSockUninit();
}
