// run: simhost --scenario converged.scn --speed 100
#include <gmock/gmock.h>

#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/tests/converged/Asking.h"

using converged::OLDER_ADAPTER, converged::PORT, converged::SECOND_PORT;
using testing::ElementsAre, testing::HasSubstr;

class Operations : public ModelTest {
protected:
    RM_STATUS loopback(int test, uint32_t cycles, bool stop = false, std::string_view pattern = "")
    {
        // Exactly its bytes, as callers hold it.
        const auto exact = std::make_unique<char[]>(std::min<size_t>(pattern.size() + 1, RM_DIAG_PATTERN_SIZE));
        std::ranges::copy(pattern, exact.get());
        results = {};
        return RizCNALoopback(SECOND_NIC, RM_DIAG_TEST(test), cycles, stop, 0, exact.get(), &results);
    }

    static RM_STATUS setBeacon(HBA_NAME function, RM_BEACON_STATE state)
    {
        return RizCNABeaconing(function, 1, &state);
    }
    static RM_BEACON_STATE beacon(HBA_NAME function)
    {
        RM_BEACON_STATE state = 0;
        EXPECT_EQ(RizCNABeaconing(function, 0, &state), 0u);
        return state;
    }

    rm_diag_results results{};
    rmvntagconfigInfo provision = {.path = "/tmp/profile"};
};

TEST_F(Operations, TheBeaconIsThatOfThePort)
{
    EXPECT_EQ(setBeacon(FCOE_FUNCTION, RM_BEACON_ON), 0u);
    EXPECT_EQ(beacon(THIRD_NIC), RM_BEACON_ON);
    EXPECT_EQ(beacon(ISCSI_FUNCTION), RM_BEACON_OFF);
    EXPECT_EQ(setBeacon(ISCSI_FUNCTION, RM_BEACON_ON), 147u);
    EXPECT_EQ(setBeacon(FIRST_NIC, RM_BEACON_UNKNOWN), 0u);
    EXPECT_EQ(beacon(THIRD_NIC), RM_BEACON_OFF);
    EXPECT_EQ(service.at(PORT).text("PortState"), "Enabled");

    service.injectFault({.name = "BeaconState"});
    EXPECT_EQ(beacon(THIRD_NIC), RM_BEACON_UNKNOWN);
    EXPECT_EQ(setBeacon(THIRD_NIC, RM_BEACON_ON), 251u);
}

TEST_F(Operations, LoopbacksOfEachKind)
{
    const std::tuple<int, const char*, const char*> rows[] = {
        {8, "", "HostToDDRDMATest(12345678,4096,7)"},
        {9, "A", "NetworkLoopBackTest(AAAAAAAA,4056,7,1,1,MacLoopBack)"},
        {10, "AB", "NetworkLoopBackTest(ABABABAB,8192,7,1,1,PhyLoopBack)"},
        {11, "ABC", "NetworkLoopBackTest(ABC,8192,7,1,1,OnePortLoopBack)"},
        {8, "abcdefgh", "HostToDDRDMATest(abcdefgh,4096,7)"},
    };
    for (const auto& [test, pattern, action] : rows) {
        EXPECT_EQ(loopback(test, 7, false, pattern), 0u);
        EXPECT_THAT(takeChanges(), HasSubstr(action));
        EXPECT_THAT((std::array{results.DiagState, results.ComplCycles, results.DiagStatus}), ElementsAre(2, 7, 0));
    }
    EXPECT_EQ(loopback(9, 0), 1u);
    EXPECT_EQ(loopback(7, 5), 1u);
    EXPECT_THAT((std::array{results.DiagStatus, results.CycleErrors}), ElementsAre(20, 1));
    EXPECT_EQ(takeChanges(), "");
}

TEST_F(Operations, AGoodChunkWipesOutNoFailure)
{
    const auto failChunks = [&](uint32_t skip, uint32_t times) {
        service.injectFault({.verb = "do", .name = "NetworkLoopBackTest", .skip = skip, .times = times});
    };
    failChunks(0, 1);
    EXPECT_EQ(loopback(9, 1200), 1u);
    EXPECT_EQ(results.DiagStatus, 1u);
    EXPECT_NEAR(results.CycleErrors, 505, 5);
    EXPECT_EQ(results.ComplCycles + results.CycleErrors, 1200u);

    failChunks(0, 3);
    EXPECT_EQ(loopback(9, 1200), 1u);
    EXPECT_NEAR(results.CycleErrors, 507, 5);  // later chunks count as one

    failChunks(1, 1);
    EXPECT_EQ(loopback(10, 9000, true), 1u);
    EXPECT_NEAR(results.ComplCycles, 2505, 5);
    EXPECT_EQ(results.CycleErrors, 1u);
    EXPECT_EQ(service.at(SECOND_PORT).text(".Loopback"), "");
}

TEST_F(Operations, TestsOfTwistedPairPorts)
{
    for (const auto& [found, verdict] : {std::pair{0, 0u}, {1, 22u}, {4, 21u}, {2, 1u}}) {
        service.at(converged::TWISTED_PAIR_PORT).setNumber("BaseT10G/.SelfTest/SelfTestResult", found);
        EXPECT_EQ(RizCNAMDIOSelfTest(SRIOV_NIC, &results), 0u);
        EXPECT_EQ(results.DiagStatus, verdict);
    }
    _RM_TDR_RESULTS cable;
    EXPECT_EQ(RizCNATDRTest(SRIOV_NIC, &results, &cable), 0u);
    EXPECT_THAT(cable.results, ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(cable.lengths, ElementsAre(41, 42, 17, 43));
    EXPECT_EQ(memcmp(&results.AddlErrInfo, &cable, sizeof cable), 0);
    EXPECT_EQ(results.DiagStatus, 0u);

    EXPECT_EQ(RizCNATDRTest(ROCE_NIC, &results, &cable), 114u);
    EXPECT_EQ(results.DiagStatus, 1u);
    EXPECT_THAT(cable.lengths, testing::Each(0));
}

TEST_F(Operations, TheGenerationDecidesWhatCanBeSet)
{
    uint32_t throttle = 0;
    EXPECT_EQ(RizCNASetPfcThrottle(FCOE_FUNCTION, 9), 251u);
    EXPECT_EQ(RizCNASetVNTagConfigInfo(THIRD_NIC, &provision), 251u);
    EXPECT_EQ(RizCNASetPhyPortSpeed(THIRD_NIC, "1Gb", 4, 2), 4u);
    EXPECT_EQ(takeChanges(), "");
    EXPECT_EQ(RizCNASetPhyPortSpeed(THIRD_NIC, "1Gb", PHY_SPEED_FORCE, 2), 0u);
    EXPECT_EQ(service.at(PORT).text("ConfiguredSpeed") + service.at(PORT).text("DACCableLength"), "1Gb2");

    makeSecondGeneration();
    EXPECT_EQ(RizCNASetPhyPortSpeed(THIRD_NIC, "1Gb", PHY_SPEED_FORCE, 2), 251u);
    EXPECT_EQ(RizCNASetPfcThrottle(FCOE_FUNCTION, 9), 0u);
    EXPECT_EQ(RizCNASetPfcThrottle(FCOE_FUNCTION, 99), 251u);
    EXPECT_EQ(RizCNAGetPfcThrottle(FIRST_NIC, &throttle), 0u);
    EXPECT_EQ(throttle, 9u);
    EXPECT_EQ(RizCNASetVNTagConfigInfo(FCOE_FUNCTION, &provision), 251u);
    EXPECT_EQ(RizCNASetVNTagConfigInfo(THIRD_NIC, &provision), 0u);
    EXPECT_EQ(service.at(PORT).text("VNTagProfile3/.Provisioned"), "/tmp/profile");
}

TEST_F(Operations, ErasingHitsWhatIsNamed)
{
    const std::tuple<HBA_NAME, uint32_t, RM_STATUS, const char*> rows[] = {
        {THIRD_NIC, 101, 247, OLDER_ADAPTER},          {ISCSI_FUNCTION, 102, 247, SECOND_PORT},
        {THIRD_NIC, 103, 247, converged::NIC}, {ISCSI_FUNCTION, 103, 0, converged::ISCSI},
        {FCOE_FUNCTION, 103, 251, nullptr},    {THIRD_NIC, 104, 4, nullptr},
        {FC_PORT, 101, 251, nullptr}};
    for (const auto& [name, kind, status, erased] : rows) {
        EXPECT_EQ(RizCNAEraseConfig(name, kind), status) << kind;
        EXPECT_EQ(takeChanges().empty(), !erased);
        EXPECT_TRUE(!erased || service.at(erased).hasProperty(".Erased")) << kind;
    }
    service.injectFault({.verb = "do", .status = 55, .code = 41});
    EXPECT_EQ(RizCNAEraseConfig(ISCSI_FUNCTION, 103), 114u);

    service.at(converged::NIC).set("PortNumber", "5");
    rebuildModel();
    EXPECT_EQ(RizCNAEraseConfig(THIRD_NIC, 101), 1u);
    EXPECT_EQ(RizCNAEraseConfig(THIRD_NIC, 102), 1u);
}

TEST_F(Operations, ConfigurationSpace)
{
    std::vector<uint8_t> space(256);
    for (const auto& [name, device] : {std::pair{THIRD_NIC, 0x10}, {ISCSI_FUNCTION, 0x12}}) {
        EXPECT_EQ(RizCNAReadPCIRegisters(name, space.data(), 256), 0u);
        EXPECT_THAT((std::array{space[2], space[255]}), ElementsAre(device, 255));
    }
    for (const uint32_t size : {252, 258, 320})
        EXPECT_EQ(RizCNAReadPCIRegisters(THIRD_NIC, space.data(), size), 4u);
    EXPECT_EQ(RizCNAReadPCIRegisters(FCOE_FUNCTION, space.data(), 256), 2u);
}

TEST_F(Operations, TheEventLogIsHandedOutOnce)
{
    alignas(_RM_CNA_EVENT_LOG) uint8_t memory[sizeof(_RM_CNA_EVENT_LOG) + sizeof(RM_CNA_EVENT_ENTRY)] = {};
    auto* log = reinterpret_cast<_RM_CNA_EVENT_LOG*>(memory);
    std::vector<EventLog_Entry>& entries = findConvergedAdapter(FIRST_NIC)->m_EventLog.m_Entries;
    for (const auto& [held, status] : {std::pair{0u, 0u}, {2u, 7u}, {1u, 0u}}) {
        entries.resize(held);
        for (EventLog_Entry& entry : entries)
            entry.ErrorCode = 26;
        log->count = 1;
        EXPECT_EQ(RizGetCNAEventLog(FIRST_NIC, log), status);
        EXPECT_EQ(log->count, held);
        EXPECT_TRUE(entries.empty());
    }
    EXPECT_EQ(log->entries[0].ErrorCode, 26u);
    EXPECT_EQ(RizClearCNAEventLog(FCOE_FUNCTION), 0u);
    EXPECT_TRUE(service.at(OLDER_ADAPTER).at("EventLog").childrenOfType("EventLogEntry").empty());
}

TEST_F(Operations, NoFailedCallGoesUnreported)
{
    makeSecondGeneration();
    const auto isSet = [&](const char* node, const char* property, const char* value) {
        return [=, this] { return service.at(node).text(property) == value; };
    };
    const struct {
        std::function<RM_STATUS()> operation;
        std::function<bool()> isDone;
        RM_STATUS success = 0;
    } rows[] = {
        {[] { return setBeacon(FIRST_NIC, RM_BEACON_ON); }, isSet(PORT, "BeaconState", "Enabled")},
        {[] { return RizCNASetPfcThrottle(FIRST_NIC, 9); }, isSet(PORT, "TxThrottle", "9")},
        {[] { return RizCNASetPhyPortSpeed(SRIOV_NIC, "100Mb", PHY_SPEED_FORCE, -1); },
         isSet(converged::TWISTED_PAIR_PORT, "ConfiguredSpeed", "100Mb")},
        {[&] { return RizCNASetVNTagConfigInfo(THIRD_NIC, &provision); },
         isSet(PORT, "VNTagProfile3/.Provisioned", "/tmp/profile")},
        {[] { return RizCNAEraseConfig(FIRST_NIC, 101); }, isSet(OLDER_ADAPTER, ".Erased", "yes"), 247},
        {[] { return RizCNAEraseConfig(FIRST_NIC, 102); }, isSet(PORT, ".Erased", "yes"), 247},
        {[] { return RizCNAEraseConfig(THIRD_NIC, 103); }, isSet(converged::NIC, ".Erased", "yes"), 247},
        {[] { return RizCNAEraseConfig(ISCSI_FUNCTION, 103); }, isSet(converged::ISCSI, ".Erased", "yes")},
        {[] { return RizCNAChangeAdapterPersonality(FIRST_NIC, "iSCSI"); },
         isSet(OLDER_ADAPTER, "Personality/ConfiguredPersonality", "iSCSI")},
        {[] { return RizClearCNAEventLog(FIRST_NIC); }, isSet(OLDER_ADAPTER, "EventLog/EventLogEntry0/Severity", "")},
        {[&] { return loopback(9, 7); }, isSet(OLDER_ADAPTER, "Diagnostics/TotalCompleteCycles", "7")},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_TRUE(row.isDone() || (outcome.status != 0 && outcome.status != row.success));
            EXPECT_EQ(row.operation(), row.success);
        };
        sim::testWithEachCallFailing({[&] { service.reset(); }, row.operation, check, {&service}, row.success});
    }
}

TEST_F(Operations, SpeedListsAreSorted)
{
    const std::string list = "10gb,40gb,1gb";
    std::vector<uint32_t> speeds;
    findConvergedFunction(FIRST_NIC)->m_pPort->ANspeedVals(4, "Gb", &list, &speeds);
    EXPECT_THAT(speeds, ElementsAre(40, 10, 1));
}

TEST_F(Operations, Personalities)
{
    const std::string longest(20, 'x');
    service::Node& personality = service.at(OLDER_ADAPTER).at("Personality");
    personality.set("AvailablePersonalities", "NIC/iSCSI/" + longest);
    EXPECT_EQ(RizCNAChangeAdapterPersonality(FIRST_NIC, "iSCSI"), 0u);

    alignas(RM_PersonalityInfo) char memory[sizeof(RM_PersonalityInfo) + 3 * 64];
    memset(memory, 0x55, sizeof memory);
    auto* info = reinterpret_cast<RM_PersonalityInfo*>(memory);
    info->NumberOfEntries = 2;
    EXPECT_EQ(RizCNAGetAdapterPersonalityInfo(FCOE_FUNCTION, info), 7u);
    EXPECT_EQ(RizCNAGetAdapterPersonalityInfo(FCOE_FUNCTION, info), 0u);
    EXPECT_THAT((std::array{info->NumberOfEntries, info->CurrentPersonalityInd, info->ConfigPersonalityInd}),
                ElementsAre(3, 0x55555555, 1));  // the current one is not in the list
    EXPECT_STREQ(info->names[0], "NIC");
    EXPECT_EQ(info->names[2], longest);

    service.clearCalls();
    EXPECT_EQ(RizCNAChangeAdapterPersonality(FIRST_NIC, std::string(25, 'y').c_str()), 320u);
    EXPECT_EQ(takeChanges(), "SetPersonality(" + std::string(19, 'y') + ")");
}
