#include "rmapi/cna/mal/MalPhy.h"

#include "simulation/testing/TestService.h"

using namespace converged;

// Tests the functions for ports with a twisted-pair interface (10GBASE-T).

TEST(MalPhy, WritesTheSpeedOfSignalsInTheCable)
{
    // There is no management service yet, so the call fails.
    constexpr int32_t ANY_TAG = 6;
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(ANY_TAG, 70), RM_STATUS_ERROR_MAL);

    // Only TWISTED_PAIR_PORT has a twisted-pair interface, so the call fails for PORT.
    TestService service;
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(TWISTED_PAIR_PORT), 70), RM_STATUS_OK);
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(PORT), 80), RM_STATUS_ERROR_MAL);

    // The adapter is busy, so the value 90 is not written.
    service.injectFault({.verb = "set", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(MAL_10GBaseT_SetCableNVP(service.tag(TWISTED_PAIR_PORT), 90), RM_STATUS_ERROR_HBA_BUSY);

    // Only the first value has been written.
    EXPECT_EQ(service.at(TWISTED_PAIR_PORT).text("BaseT10G/NVPValue"), "70");
}

TEST(MalPhy, ReadsAttributes)
{
    // Each member of the record must receive its own property of the simulated port. All properties have different
    // values.
    TestService service;
    Mal10GBaseTAttributes all{};
    ASSERT_EQ(MAL_10GBaseT_GetAttributes(service.tag(TWISTED_PAIR_PORT), &all), RM_STATUS_OK);
    const struct {
        const char* member;
        uint32_t value, expected;
    } members[] = {
        {"status", std::bit_cast<uint32_t>(all.status), 0x2A240865},
        {"TimeSinceLinkHigh", all.TimeSinceLinkHigh, 2},
        {"TimeSinceLinkLow", all.TimeSinceLinkLow, 86400},
        {"AverageMSEPairA", all.AverageMSEPairA, 111},
        {"AverageMSEPairB", all.AverageMSEPairB, 112},
        {"AverageMSEPairC", all.AverageMSEPairC, 113},
        {"AverageMSEPairD", all.AverageMSEPairD, 114},
        {"LDPCFrameHigh", all.LDPCFrameHigh, 3},
        {"LDPCFrameLow", all.LDPCFrameLow, 905},
        {"PHYCRC8High", all.PHYCRC8High, 4},
        {"PHYCRC8Low", all.PHYCRC8Low, 77},
        {"Temperature", all.Temperature, 48},
        {"PairASNR", all.PairASNR, 0x81A1},
        {"PairBSNR", all.PairBSNR, 0x81B2},
        {"PairCSNR", all.PairCSNR, 0x81C3},
        {"PairDSNR", all.PairDSNR, 0x81D4},
        {"NVPValue", all.NVPValue, 67},
        {"PhyLinkDownReason", all.PhyLinkDownReason, 5},
    };
    for (const auto& row : members)
        EXPECT_EQ(row.value, row.expected) << row.member;

    // Also check single bit fields of the member `status`.
    EXPECT_EQ(all.status.EstimatedLength, 42u);
    EXPECT_EQ(all.status.LinkSpeed1, 1u);
    EXPECT_EQ(all.status.Advert10GBaseT, 1u);
    EXPECT_EQ(all.status.MasterSlave1, 1u);
    EXPECT_EQ(all.status.XAUILinkState, 1u);
    EXPECT_EQ(all.status.LinkState, 1u);

    // MAL_10GBaseT_GetAttributes() succeeds without the property NVPValue, but not without PhyLinkDownReason.
    service.injectFault({.name = "NVPValue"});
    EXPECT_EQ(MAL_10GBaseT_GetAttributes(service.tag(TWISTED_PAIR_PORT), &all), RM_STATUS_OK);
    service.injectFault({.name = "PhyLinkDownReason"});
    EXPECT_EQ(MAL_10GBaseT_GetAttributes(service.tag(TWISTED_PAIR_PORT), &all), RM_STATUS_ERROR_MAL);
}

TEST(MalPhy, ReadsAndClearsCounters)
{
    TestService service;
    const int32_t port = service.tag(TWISTED_PAIR_PORT);
    const auto readCounters = [&] {
        constexpr uint32_t INITIAL_VALUE = 7;
        Mal10GBaseTStatistics all = {.MDI10GLinkupTimeCounter = INITIAL_VALUE};
        EXPECT_EQ(MAL_10GBaseT_GetStatistics(port, &all), RM_STATUS_OK);
        EXPECT_EQ(all.MDI10GLinkupTimeCounter, INITIAL_VALUE) << "this counter is never read";
        return std::vector<uint64_t>{all.MDIPLLEventCounter, all.EMI10GEventCounter, all.PHYFrameCounter};
    };

    // The firmware reports that it cannot clear the counters.
    service.at(TWISTED_PAIR_PORT).set("BaseT10G/IsClearCountersSupported", "No");
    EXPECT_EQ(MAL_10GBaseT_ClearCounters(port), RM_STATUS_ERROR_FW_NOT_SUPPORTED);
    EXPECT_EQ(readCounters(), (std::vector<uint64_t>{14, 9, 5000000022}));

    // If the property IsClearCountersSupported cannot be read, the library sends the request to clear the counters. The
    // simulated firmware then clears them.
    service.injectFault({.name = "IsClearCountersSupported"});
    EXPECT_EQ(MAL_10GBaseT_ClearCounters(port), RM_STATUS_OK);
    EXPECT_EQ(readCounters(), (std::vector<uint64_t>{0, 0, 0}));
}
