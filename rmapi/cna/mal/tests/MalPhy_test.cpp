#include "rmapi/cna/mal/MalPhy.h"

#include "platform/testing/TestService.h"

using namespace converged;

TEST(MalPhy, VelocityOfPropagationInTheCable)
{
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(6, 70), 114u);  // no service

    TestService service;
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(TWISTED_PAIR_PORT), 70), 0u);
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(PORT), 80), 114u);  // has no such interface
    service.inject({.verb = "set", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(TWISTED_PAIR_PORT), 90), 64u);
    EXPECT_EQ(service.at(TWISTED_PAIR_PORT).text("BaseT10G/NVPValue"), "70");
}
