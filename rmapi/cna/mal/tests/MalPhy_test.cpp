#include "rmapi/cna/mal/MalPhy.h"

#include "simulation/testing/TestService.h"

using namespace converged;

TEST(MalPhy, WritesTheSpeedOfSignalsInTheCable)
{
    constexpr int32_t ANY_TAG = 6;
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(ANY_TAG, 70), RM_STATUS_ERROR_MAL) << "there is no service";

    TestService service;
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(TWISTED_PAIR_PORT), 70), RM_STATUS_OK);
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(PORT), 80), RM_STATUS_ERROR_MAL) << "not a twisted-pair port";
    service.injectFault({.verb = "set", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(TWISTED_PAIR_PORT), 90), RM_STATUS_ERROR_HBA_BUSY);

    // Only the first value has been written.
    EXPECT_EQ(service.at(TWISTED_PAIR_PORT).text("BaseT10G/NVPValue"), "70");
}

TEST(MalPhy, ReadsAttributes)
{
    // Each member of the record receives its property.
    TestService service;
    Mal10GBaseTAttributes all{};
    ASSERT_EQ(MAL_10GBaseT_GetAttributes(service.tag(TWISTED_PAIR_PORT), &all), RM_STATUS_OK);
    EXPECT_EQ((std::bit_cast<std::array<uint32_t, 18>>(all)),
              (std::array<uint32_t, 18>{0x2A240865, 2, 86400, 111, 112, 113, 114, 3, 905, 4, 77, 48, 0x81A1, 0x81B2,
                                        0x81C3, 0x81D4, 67, 5}));

    // The first word consists of bit fields.
    const Mal10GBaseTDiagStatus& bits = all.status;
    EXPECT_EQ(bits.EstimatedLength, 42u);
    EXPECT_TRUE(bits.LinkSpeed1 && bits.Advert10GBaseT && bits.MasterSlave1 && bits.XAUILinkState && bits.LinkState);

    // Only NVPValue can be missing.
    service.injectFault({.name = "NVPValue"});
    EXPECT_EQ(MAL_10GBaseT_GetAttributes(service.tag(TWISTED_PAIR_PORT), &all), RM_STATUS_OK);
    service.injectFault({.name = "PhyLinkDownReason"});
    EXPECT_EQ(MAL_10GBaseT_GetAttributes(service.tag(TWISTED_PAIR_PORT), &all), RM_STATUS_ERROR_MAL);
}

TEST(MalPhy, ReadsAndClearsCounters)
{
    constexpr uint32_t UNREAD = 7;  // MDI10GLinkupTimeCounter keeps this value, because it is never read
    TestService service;
    const int32_t port = service.tag(TWISTED_PAIR_PORT);
    const auto readCounters = [&] {
        Mal10GBaseTStatistics all = {.MDI10GLinkupTimeCounter = UNREAD};
        EXPECT_EQ(MAL_10GBaseT_GetStatistics(port, &all), RM_STATUS_OK);
        return std::vector<uint64_t>{all.MDIPLLEventCounter, all.MDI10GLinkupTimeCounter, all.EMI10GEventCounter,
                                     all.PHYFrameCounter};
    };

    // The firmware reports that it cannot clear the counters.
    service.at(TWISTED_PAIR_PORT).set("BaseT10G/IsClearCountersSupported", "No");
    EXPECT_EQ(MAL_10GBaseT_ClearCounters(port), RM_STATUS_ERROR_FW_NOT_SUPPORTED);
    EXPECT_EQ(readCounters(), (std::vector<uint64_t>{14, UNREAD, 9, 5000000022}));

    // If this report cannot be read, the library tries to clear the counters.
    service.injectFault({.name = "IsClearCountersSupported"});
    EXPECT_EQ(MAL_10GBaseT_ClearCounters(port), RM_STATUS_OK);
    EXPECT_EQ(readCounters(), (std::vector<uint64_t>{0, UNREAD, 0, 0}));
}
