// run: simhost --scenario converged.scn
// run: threads
#include <thread>

#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/tests/converged/Asking.h"
#include "simulation/testing/Timing.h"

using converged::ISCSI, converged::OLDER_ADAPTER;

class Refresh : public ModelTest {
protected:
    // A new version of firmware and driver, a refresh, and the versions that the model then has.
    std::string afterUpdate(const char* version, uint32_t group, RM_STATUS expected = 0)
    {
        service.at(OLDER_ADAPTER).set("ActiveFirmwareVersion", version);
        service.at(ISCSI).set("Driver/DriverVersion", version);
        EXPECT_EQ(RizRefreshCNAAttrs(ISCSI_FUNCTION, group), expected);
        return text(ISCSI_FUNCTION, FirmwareVersion) + " " + text(ISCSI_FUNCTION, DriverVersion);
    }

    // Both caches become so many seconds old.
    static void age(int seconds)
    {
        findConvergedAdapter(ISCSI_FUNCTION)->m_LastPropsTime = time(nullptr) - seconds;
        findConvergedFunction(ISCSI_FUNCTION)->m_LastRefreshTime = time(nullptr) - seconds;
    }
};

TEST_F(Refresh, WhatWasReadLastsThreeSeconds)
{
    constexpr std::chrono::milliseconds SURELY_FRESH{1900};  // ages are counted in whole seconds
    std::vector<std::string> seen;
    ASSERT_TRUE(canBeDoneWithin(SURELY_FRESH, [&] {
        seen = {afterUpdate("a", CNA_GROUP_ALL), afterUpdate("b", CNA_GROUP_ALL)};
        readCapability(FIRST_NIC, FEATURE_REFRESH_ATTRS);  // counts once, and not for the adapter
        seen.push_back(afterUpdate("c", CNA_GROUP_ALL));
        seen.push_back(afterUpdate("d", CNA_GROUP_ALL));
        seen.push_back(afterUpdate("e", CNA_GROUP_DISCOVERY));
        age(3);
    }));
    EXPECT_EQ(seen, (std::vector<std::string>{"a a", "a a", "a c", "a c", "a e"}));
    EXPECT_EQ(afterUpdate("f", CNA_GROUP_ADAPTER), "f e");
    age(3);
    EXPECT_EQ(afterUpdate("g", CNA_GROUP_PHYSICAL), "f g");
    age(-3600);  // the clock has been set back
    EXPECT_EQ(afterUpdate("h", CNA_GROUP_ALL), "h h");
    age(3);
    EXPECT_EQ(afterUpdate("i", 3, 1), "h h");
}

TEST_F(Refresh, AFailureKeepsTheValuesAndIsNotRemembered)
{
    EXPECT_EQ(afterUpdate("a", CNA_GROUP_ALL), "a a");
    age(3);
    service.injectFault({.verb = "get", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(afterUpdate("b", CNA_GROUP_ALL, 1), "a a");
    EXPECT_EQ(afterUpdate("b", CNA_GROUP_DISCOVERY, 64), "a a");
    service.removeAllFaults();
    service.at(OLDER_ADAPTER).set("ControllerStatus", "Dead");
    EXPECT_EQ(afterUpdate("c", CNA_GROUP_DISCOVERY, 1), "a a");
    service.at(OLDER_ADAPTER).set("ControllerStatus", "Alive");
    service.at(OLDER_ADAPTER).set("FirmwareStatus", "ready");
    EXPECT_EQ(afterUpdate("d", CNA_GROUP_ALL), "d d");
    EXPECT_EQ(readAttributeNumber(ISCSI_FUNCTION, FirmwareStatus), "2");
}

TEST_F(Refresh, ReadersSeeWholeValues)
{
    const std::string versions[] = {"1", std::string(31, '2')};
    afterUpdate("1", CNA_GROUP_ALL);
    service.recordRequests(false);
    CnaAdapter* adapter = findConvergedAdapter(ISCSI_FUNCTION);
    const HBA_NAME names[] = {ISCSI_FUNCTION, SECOND_NIC, THIRD_NIC, FCOE_FUNCTION};
    const auto read = [&](std::stop_token done, HBA_NAME name) {
        for (uint32_t tag = 513; !done.stop_requested(); tag = tag < 866 ? tag + 1 : 513) {
            char speed[255];
            text(name, tag);
            readAttributeNumber(name, tag);
            readCapability(name, tag % FEATURE_COUNT);
            RizCNAGetPortSpeed(name, speed, tag, nullptr);
            EXPECT_EQ(RizGetWwpn(RizGetBoardNumber(&name), &name), 0);
            EXPECT_EQ(std::ranges::count(versions, text(ISCSI_FUNCTION, DriverVersion)), 1);
            EXPECT_EQ(std::ranges::count(versions, text(name, FirmwareVersion)), 1);
        }
    };
    const auto refresh = [&](uint32_t group) {
        for (int round = 0; round < 30; ++round) {
            if (const auto tree = service.lock()) {
                service.at(OLDER_ADAPTER).set("ActiveFirmwareVersion", versions[round % 2]);
                service.at(ISCSI).set("Driver/DriverVersion", versions[round % 2]);
            }
            if (const auto fields = lockFields(adapter))
                adapter->m_LastPropsTime = 0;
            for (const HBA_NAME& name : names)
                RizRefreshCNAAttrs(name, group);
            adapter->WriteDebug(nullptr);
        }
    };
    std::vector<std::jthread> readers, refreshers;
    for (const HBA_NAME& name : names)
        readers.emplace_back(read, name);
    for (const uint32_t group : {CNA_GROUP_ALL, CNA_GROUP_DISCOVERY, CNA_GROUP_LINK})
        refreshers.emplace_back(refresh, group);
    refreshers.clear();
}

TEST_F(Refresh, ASlowOneHoldsUpNoReader)
{
    service.injectFault({.verb = "get", .name = "DriverName", .status = 0, .delayMs = 120'000});
    std::atomic<bool> ended = false;
    std::jthread slow([&] {
        RizRefreshCNAAttrs(ISCSI_FUNCTION, CNA_GROUP_ALL);
        ended = true;
    });
    while (!std::ranges::count(service.calls(), sim::Call{"get DriverName"}))
        std::this_thread::yield();
    EXPECT_EQ(text(ISCSI_FUNCTION, DriverName), "friscsi");
    EXPECT_EQ(readCapability(ISCSI_FUNCTION, FEATURE_REFRESH_ATTRS), 0u);
    EXPECT_FALSE(ended);
    service.removeAllFaults();  // ends the delay
}
