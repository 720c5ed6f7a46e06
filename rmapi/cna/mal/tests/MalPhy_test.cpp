#include "rmapi/cna/mal/MalPhy.h"

#include "simulation/testing/TestService.h"

using namespace converged;

TEST(MalPhy, VelocityOfPropagationInTheCable)
{
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(6, 70), 114u);  // no service

    TestService service;
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(TWISTED_PAIR_PORT), 70), 0u);
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(PORT), 80), 114u);  // has no such interface
    service.injectFault({.verb = "set", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(TWISTED_PAIR_PORT), 90), 64u);
    EXPECT_EQ(service.at(TWISTED_PAIR_PORT).text("BaseT10G/NVPValue"), "70");
}

TEST(MalPhy, Attributes)
{
    TestService service;
    Mal10GBaseTAttributes all{};
    ASSERT_EQ(MAL_10GBaseT_GetAttributes(service.tag(TWISTED_PAIR_PORT), &all), 0u);
    EXPECT_EQ((std::bit_cast<std::array<uint32_t, 18>>(all)),
              (std::array<uint32_t, 18>{0x2A240865, 2, 86400, 111, 112, 113, 114, 3, 905, 4, 77, 48, 0x81A1, 0x81B2,
                                        0x81C3, 0x81D4, 67, 5}));
    const Mal10GBaseTDiagStatus& bits = all.status;
    EXPECT_EQ(bits.EstimatedLength, 42u);
    EXPECT_TRUE(bits.LinkSpeed1 && bits.Advert10GBaseT && bits.MasterSlave1 && bits.XAUILinkState && bits.LinkState);

    service.injectFault({.name = "NVPValue"});
    EXPECT_EQ(MAL_10GBaseT_GetAttributes(service.tag(TWISTED_PAIR_PORT), &all), 0u);
    service.injectFault({.name = "PhyLinkDownReason"});
    EXPECT_EQ(MAL_10GBaseT_GetAttributes(service.tag(TWISTED_PAIR_PORT), &all), 114u);
}

TEST(MalPhy, Counters)
{
    TestService service;
    const int32_t port = service.tag(TWISTED_PAIR_PORT);
    const auto counters = [&] {
        Mal10GBaseTStatistics all = {.MDI10GLinkupTimeCounter = 7};
        EXPECT_EQ(MAL_10GBaseT_GetStatistics(port, &all), 0u);
        return std::vector<uint64_t>{all.MDIPLLEventCounter, all.MDI10GLinkupTimeCounter, all.EMI10GEventCounter,
                                     all.PHYFrameCounter};
    };
    service.at(TWISTED_PAIR_PORT).set("BaseT10G/IsClearCountersSupported", "No");
    EXPECT_EQ(MAL_10GBaseT_ClearCounters(port), 14u);
    EXPECT_EQ(counters(), (std::vector<uint64_t>{14, 7, 9, 5000000022}));

    service.injectFault({.name = "IsClearCountersSupported"});  // then the adapter itself has to answer
    EXPECT_EQ(MAL_10GBaseT_ClearCounters(port), 0u);
    EXPECT_EQ(counters(), (std::vector<uint64_t>{0, 7, 0, 0}));
}
