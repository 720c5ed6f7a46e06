// run: simhost --scenario converged.scn --speed 100
#include <gmock/gmock.h>

#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/tests/converged/Asking.h"

using converged::OLDER_ADAPTER, converged::PORT, converged::SECOND_PORT;
using testing::ElementsAre, testing::HasSubstr;

class Operations : public ModelTest {
protected:
    // Runs a loopback test on the second port. `results` contains the results.
    RM_STATUS runLoopback(int test, uint32_t cycles, bool stopOnErrors = false, std::string_view pattern = "")
    {
        // This buffer is only as large as necessary. So the address sanitizer reports a read beyond the end of the
        // pattern.
        const auto buffer = std::make_unique<char[]>(std::min<size_t>(pattern.size() + 1, RM_DIAG_PATTERN_SIZE));
        std::ranges::copy(pattern, buffer.get());
        results = {};
        return RizCNALoopback(SECOND_NIC, RM_DIAG_TEST(test), cycles, stopOnErrors, 0, buffer.get(), &results);
    }

    static RM_STATUS setBeacon(HBA_NAME function, RM_BEACON_STATE state)
    {
        return RizCNABeaconing(function, 1, &state);
    }
    static RM_BEACON_STATE readBeacon(HBA_NAME function)
    {
        RM_BEACON_STATE state = 0;
        EXPECT_EQ(RizCNABeaconing(function, 0, &state), RM_STATUS_OK);
        return state;
    }

    rm_diag_results results{};
    rmvntagconfigInfo provisionFile = {.path = "/tmp/profile"};
};

TEST_F(Operations, AllFunctionsOfAPortShareItsBeacon)
{
    // THIRD_NIC belongs to the same port as the FCoE function, and ISCSI_FUNCTION to the other port.
    EXPECT_EQ(setBeacon(FCOE_FUNCTION, RM_BEACON_ON), RM_STATUS_OK);
    EXPECT_EQ(readBeacon(THIRD_NIC), RM_BEACON_ON);
    EXPECT_EQ(readBeacon(ISCSI_FUNCTION), RM_BEACON_OFF);
    EXPECT_EQ(setBeacon(ISCSI_FUNCTION, RM_BEACON_ON), RM_STATUS_ERROR_BEACON_ONE_PORT);

    // All states except RM_BEACON_ON switch the beacon off.
    EXPECT_EQ(setBeacon(FIRST_NIC, RM_BEACON_UNKNOWN), RM_STATUS_OK);
    EXPECT_EQ(readBeacon(THIRD_NIC), RM_BEACON_OFF);
    EXPECT_EQ(service.at(PORT).text("PortState"), "Enabled");

    // A beacon whose state cannot be read cannot be changed either.
    service.injectFault({.name = "BeaconState"});
    EXPECT_EQ(readBeacon(THIRD_NIC), RM_BEACON_UNKNOWN);
    EXPECT_EQ(setBeacon(THIRD_NIC, RM_BEACON_ON), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(Operations, RunsEachKindOfLoopbackTest)
{
    // The action shows the pattern, the number of bytes and the number of cycles. Short patterns are repeated.
    const struct {
        int test;
        const char *pattern, *action;
    } rows[] = {
        {RM_DIAG_TEST_DDR_DMA_LOOPBACK, "", "HostToDDRDMATest(12345678,4096,7)"},
        {RM_DIAG_TEST_MAC_LOOPBACK, "A", "NetworkLoopBackTest(AAAAAAAA,4056,7,1,1,MacLoopBack)"},
        {RM_DIAG_TEST_PHY_LOOPBACK, "AB", "NetworkLoopBackTest(ABABABAB,8192,7,1,1,PhyLoopBack)"},
        {RM_DIAG_TEST_EXTERNAL_LOOPBACK, "ABC", "NetworkLoopBackTest(ABC,8192,7,1,1,OnePortLoopBack)"},
        {RM_DIAG_TEST_DDR_DMA_LOOPBACK, "abcdefgh", "HostToDDRDMATest(abcdefgh,4096,7)"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(runLoopback(row.test, 7, false, row.pattern), RM_STATUS_OK);
        EXPECT_THAT(takeChanges(), HasSubstr(row.action));
        EXPECT_THAT((std::array{results.DiagState, results.ComplCycles, results.DiagStatus}),
                    ElementsAre(RM_DIAG_STATE_RUNNING, 7, RM_DIAG_STATUS_OK));
    }

    // A test without cycles, and a test that does not exist, fail without a call to the service.
    constexpr int UNKNOWN_TEST = 7;
    EXPECT_EQ(runLoopback(RM_DIAG_TEST_MAC_LOOPBACK, 0), RM_STATUS_ERROR);
    EXPECT_EQ(runLoopback(UNKNOWN_TEST, 5), RM_STATUS_ERROR);
    EXPECT_THAT((std::array{results.DiagStatus, results.CycleErrors}),
                ElementsAre(RM_DIAG_STATUS_ERROR_NO_SUCH_TEST, 1));
    EXPECT_EQ(takeChanges(), "");
}

// The size of a chunk is random: about 500 cycles for the MAC loopback, and about 2500 for the PHY loopback.
TEST_F(Operations, ALoopbackTestFailsAlthoughLaterChunksPass)
{
    const auto failChunks = [&](uint32_t skip, uint32_t times) {
        service.injectFault({.verb = "do", .name = "NetworkLoopBackTest", .skip = skip, .times = times});
    };

    // The first chunk fails.
    failChunks(0, 1);
    EXPECT_EQ(runLoopback(RM_DIAG_TEST_MAC_LOOPBACK, 1200), RM_STATUS_ERROR);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_NEAR(results.CycleErrors, 505, 5);
    EXPECT_EQ(results.ComplCycles + results.CycleErrors, 1200u);

    // Three chunks fail. All cycles of the first one count as errors, but only one error for each of the others.
    failChunks(0, 3);
    EXPECT_EQ(runLoopback(RM_DIAG_TEST_MAC_LOOPBACK, 1200), RM_STATUS_ERROR);
    EXPECT_NEAR(results.CycleErrors, 507, 5);

    // The second chunk fails, and the test stops. The port is no longer in loopback mode.
    failChunks(1, 1);
    EXPECT_EQ(runLoopback(RM_DIAG_TEST_PHY_LOOPBACK, 9000, true), RM_STATUS_ERROR);
    EXPECT_NEAR(results.ComplCycles, 2505, 5);
    EXPECT_EQ(results.CycleErrors, 1u);
    EXPECT_EQ(service.at(SECOND_PORT).text(".Loopback"), "");
}

TEST_F(Operations, TestsTwistedPairPortsAndTheirCables)
{
    // The results of the self-test, as the port and as the library report them. RmDiag.h has no names for 21 and 22.
    const struct {
        int portResult;
        uint32_t diagStatus;
    } selfTests[] = {{0, RM_DIAG_STATUS_OK}, {1, 22}, {4, 21}, {2, RM_DIAG_STATUS_ERROR}};
    for (const auto& row : selfTests) {
        service.at(converged::TWISTED_PAIR_PORT).setNumber("BaseT10G/.SelfTest/SelfTestResult", row.portResult);
        EXPECT_EQ(RizCNAMDIOSelfTest(SRIOV_NIC, &results), RM_STATUS_OK);
        EXPECT_EQ(results.DiagStatus, row.diagStatus);
    }

    // The test of the cable. `results` also contains the results and lengths, from AddlErrInfo on.
    _RM_TDR_RESULTS cable;
    EXPECT_EQ(RizCNATDRTest(SRIOV_NIC, &results, &cable), RM_STATUS_OK);
    EXPECT_THAT(cable.results, ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(cable.lengths, ElementsAre(41, 42, 17, 43));
    EXPECT_EQ(memcmp(&results.AddlErrInfo, &cable, sizeof cable), 0);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);

    // This port has no twisted-pair interface.
    EXPECT_EQ(RizCNATDRTest(ROCE_NIC, &results, &cable), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_THAT(cable.lengths, testing::Each(0));
}

TEST_F(Operations, SomeSettingsDependOnTheGenerationOfTheAdapter)
{
    // An adapter of the third generation has settings for the speed, but no throttle and no VN-tags.
    constexpr RM_PHY_SPEED_MODE UNKNOWN_MODE = 4;
    EXPECT_EQ(RizCNASetPfcThrottle(FCOE_FUNCTION, 9), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RizCNASetVNTagConfigInfo(THIRD_NIC, &provisionFile), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RizCNASetPhyPortSpeed(THIRD_NIC, "1Gb", UNKNOWN_MODE, 2), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(takeChanges(), "");
    EXPECT_EQ(RizCNASetPhyPortSpeed(THIRD_NIC, "1Gb", PHY_SPEED_FORCE, 2), RM_STATUS_OK);
    EXPECT_EQ(service.at(PORT).text("ConfiguredSpeed") + service.at(PORT).text("DACCableLength"), "1Gb2");

    // An adapter of the second generation has a throttle and VN-tags, but no settings for the speed.
    changeToSecondGeneration();
    EXPECT_EQ(RizCNASetPhyPortSpeed(THIRD_NIC, "1Gb", PHY_SPEED_FORCE, 2), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    uint32_t throttle = 0;
    EXPECT_EQ(RizCNASetPfcThrottle(FCOE_FUNCTION, 9), RM_STATUS_OK);
    EXPECT_EQ(RizCNASetPfcThrottle(FCOE_FUNCTION, 99), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED) << "99 is too large";
    EXPECT_EQ(RizCNAGetPfcThrottle(FIRST_NIC, &throttle), RM_STATUS_OK);
    EXPECT_EQ(throttle, 9u);

    // Only NIC functions have VN-tags.
    EXPECT_EQ(RizCNASetVNTagConfigInfo(FCOE_FUNCTION, &provisionFile), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RizCNASetVNTagConfigInfo(THIRD_NIC, &provisionFile), RM_STATUS_OK);
    EXPECT_EQ(service.at(PORT).text("VNTagProfile3/.Provisioned"), "/tmp/profile");
}

TEST_F(Operations, ErasesTheConfigurationOfTheNamedObject)
{
    constexpr uint32_t UNKNOWN_KIND = 104;
    const struct {
        HBA_NAME function;
        uint32_t kind;
        RM_STATUS status;
        const char* erasedNode;  // null if nothing must be erased
    } rows[] = {
        {THIRD_NIC, ERASE_ADAPTER_CONFIG, RM_STATUS_ERROR_REBOOT_REQUIRED, OLDER_ADAPTER},
        {ISCSI_FUNCTION, ERASE_PORT_CONFIG, RM_STATUS_ERROR_REBOOT_REQUIRED, SECOND_PORT},
        {THIRD_NIC, ERASE_FUNCTION_CONFIG, RM_STATUS_ERROR_REBOOT_REQUIRED, converged::NIC},
        {ISCSI_FUNCTION, ERASE_FUNCTION_CONFIG, RM_STATUS_OK, converged::ISCSI},
        {FCOE_FUNCTION, ERASE_FUNCTION_CONFIG, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, nullptr},
        {THIRD_NIC, UNKNOWN_KIND, RM_STATUS_ERROR_INVALID_ARG, nullptr},
        {FC_PORT, ERASE_ADAPTER_CONFIG, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, nullptr},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(RizCNAEraseConfig(row.function, row.kind), row.status) << row.kind;
        EXPECT_EQ(takeChanges().empty(), !row.erasedNode);
        EXPECT_TRUE(!row.erasedNode || service.at(row.erasedNode).hasProperty(".Erased")) << row.kind;
    }

    // The service first reports that a reboot is necessary (55), but then that it has not erased the configuration
    // (41).
    service.injectFault({.verb = "do", .status = 55, .code = 41});
    EXPECT_EQ(RizCNAEraseConfig(ISCSI_FUNCTION, ERASE_FUNCTION_CONFIG), RM_STATUS_ERROR_MAL);

    // There is no port with the number 5, so this function has no port.
    service.at(converged::NIC).set("PortNumber", "5");
    rebuildModel();
    EXPECT_EQ(RizCNAEraseConfig(THIRD_NIC, ERASE_ADAPTER_CONFIG), RM_STATUS_ERROR);
    EXPECT_EQ(RizCNAEraseConfig(THIRD_NIC, ERASE_PORT_CONFIG), RM_STATUS_ERROR);
}

TEST_F(Operations, ReadsThePciConfigurationSpace)
{
    constexpr size_t DEVICE_ID_OFFSET = 2;
    std::vector<uint8_t> space(256);
    for (const auto& [name, deviceIdByte] : {std::pair{THIRD_NIC, 0x10}, {ISCSI_FUNCTION, 0x12}}) {
        EXPECT_EQ(RizCNAReadPCIRegisters(name, space.data(), 256), RM_STATUS_OK);
        EXPECT_THAT((std::array{space[DEVICE_ID_OFFSET], space[255]}), ElementsAre(deviceIdByte, 255));
    }

    // These sizes are too small, not a multiple of 4, or too large. FCoE functions are not supported.
    for (const uint32_t size : {252, 258, 320})
        EXPECT_EQ(RizCNAReadPCIRegisters(THIRD_NIC, space.data(), size), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RizCNAReadPCIRegisters(FCOE_FUNCTION, space.data(), 256), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(Operations, EachEntryOfTheEventLogIsReturnedOnce)
{
    // The caller has space for one entry. The entries are removed even if this space is too small.
    const struct {
        uint32_t entryCount;
        RM_STATUS status;
    } rows[] = {{0, RM_STATUS_OK}, {2, RM_STATUS_ERROR_MORE_DATA}, {1, RM_STATUS_OK}};
    alignas(_RM_CNA_EVENT_LOG) uint8_t memory[sizeof(_RM_CNA_EVENT_LOG) + sizeof(RM_CNA_EVENT_ENTRY)] = {};
    auto* log = reinterpret_cast<_RM_CNA_EVENT_LOG*>(memory);
    std::vector<EventLog_Entry>& entries = findConvergedAdapter(FIRST_NIC)->m_EventLog.m_Entries;
    for (const auto& row : rows) {
        entries.resize(row.entryCount);
        for (EventLog_Entry& entry : entries)
            entry.ErrorCode = 26;
        log->count = 1;
        EXPECT_EQ(RizGetCNAEventLog(FIRST_NIC, log), row.status);
        EXPECT_EQ(log->count, row.entryCount);
        EXPECT_TRUE(entries.empty());
    }
    EXPECT_EQ(log->entries[0].ErrorCode, 26u);

    // Clear the log of the adapter.
    EXPECT_EQ(RizClearCNAEventLog(FCOE_FUNCTION), RM_STATUS_OK);
    EXPECT_TRUE(service.at(OLDER_ADAPTER).at("EventLog").childrenOfType("EventLogEntry").empty());
}

// Repeats each operation, and lets another call to the service fail each time. The operation must report the failure,
// unless the setting has been changed nevertheless.
TEST_F(Operations, ReportEachFailedCall)
{
    changeToSecondGeneration();
    const auto isSet = [&](const char* node, const char* property, const char* value) {
        return [=, this] { return service.at(node).text(property) == value; };
    };
    const struct {
        std::function<RM_STATUS()> operation;
        std::function<bool()> isDone;
        RM_STATUS success = RM_STATUS_OK;
    } rows[] = {
        {[] { return setBeacon(FIRST_NIC, RM_BEACON_ON); }, isSet(PORT, "BeaconState", "Enabled")},
        {[] { return RizCNASetPfcThrottle(FIRST_NIC, 9); }, isSet(PORT, "TxThrottle", "9")},
        {[] { return RizCNASetPhyPortSpeed(SRIOV_NIC, "100Mb", PHY_SPEED_FORCE, -1); },
         isSet(converged::TWISTED_PAIR_PORT, "ConfiguredSpeed", "100Mb")},
        {[&] { return RizCNASetVNTagConfigInfo(THIRD_NIC, &provisionFile); },
         isSet(PORT, "VNTagProfile3/.Provisioned", "/tmp/profile")},
        {[] { return RizCNAEraseConfig(FIRST_NIC, ERASE_ADAPTER_CONFIG); }, isSet(OLDER_ADAPTER, ".Erased", "yes"),
         RM_STATUS_ERROR_REBOOT_REQUIRED},
        {[] { return RizCNAEraseConfig(FIRST_NIC, ERASE_PORT_CONFIG); }, isSet(PORT, ".Erased", "yes"),
         RM_STATUS_ERROR_REBOOT_REQUIRED},
        {[] { return RizCNAEraseConfig(THIRD_NIC, ERASE_FUNCTION_CONFIG); }, isSet(converged::NIC, ".Erased", "yes"),
         RM_STATUS_ERROR_REBOOT_REQUIRED},
        {[] { return RizCNAEraseConfig(ISCSI_FUNCTION, ERASE_FUNCTION_CONFIG); },
         isSet(converged::ISCSI, ".Erased", "yes")},
        {[] { return RizCNAChangeAdapterPersonality(FIRST_NIC, "iSCSI"); },
         isSet(OLDER_ADAPTER, "Personality/ConfiguredPersonality", "iSCSI")},
        {[] { return RizClearCNAEventLog(FIRST_NIC); }, isSet(OLDER_ADAPTER, "EventLog/EventLogEntry0/Severity", "")},
        {[&] { return runLoopback(RM_DIAG_TEST_MAC_LOOPBACK, 7); },
         isSet(OLDER_ADAPTER, "Diagnostics/TotalCompleteCycles", "7")},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_TRUE(row.isDone() || (outcome.status != RM_STATUS_OK && outcome.status != row.success));
            EXPECT_EQ(row.operation(), row.success) << "the next call must succeed";
        };
        sim::testWithEachCallFailing({[&] { service.reset(); }, row.operation, check, {&service}, row.success});
    }
}

TEST_F(Operations, SortsListsOfSpeeds)
{
    const std::string list = "10gb,40gb,1gb";
    std::vector<uint32_t> speeds;
    findConvergedFunction(FIRST_NIC)->m_pPort->ANspeedVals(4, "Gb", &list, &speeds);
    EXPECT_THAT(speeds, ElementsAre(40, 10, 1));
}

TEST_F(Operations, ReadsAndChangesThePersonality)
{
    // The adapter supports three personalities. The current one is not among them.
    const std::string longestName(20, 'x');
    service::Node& personality = service.at(OLDER_ADAPTER).at("Personality");
    personality.set("AvailablePersonalities", "NIC/iSCSI/" + longestName);
    EXPECT_EQ(RizCNAChangeAdapterPersonality(FIRST_NIC, "iSCSI"), RM_STATUS_OK);

    // The first call fails because the list is too small, and stores the required number of entries.
    constexpr uint32_t UNCHANGED_INDEX = 0x55555555;
    alignas(RM_PersonalityInfo) char memory[sizeof(RM_PersonalityInfo) + 3 * 64];
    memset(memory, 0x55, sizeof memory);
    auto* info = reinterpret_cast<RM_PersonalityInfo*>(memory);
    info->NumberOfEntries = 2;
    EXPECT_EQ(RizCNAGetAdapterPersonalityInfo(FCOE_FUNCTION, info), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(RizCNAGetAdapterPersonalityInfo(FCOE_FUNCTION, info), RM_STATUS_OK);
    EXPECT_THAT((std::array{info->NumberOfEntries, info->CurrentPersonalityInd, info->ConfigPersonalityInd}),
                ElementsAre(3, UNCHANGED_INDEX, 1));
    EXPECT_STREQ(info->names[0], "NIC");
    EXPECT_EQ(info->names[2], longestName);

    // A name that is too long is cut to 19 characters.
    service.clearCalls();
    EXPECT_EQ(RizCNAChangeAdapterPersonality(FIRST_NIC, std::string(25, 'y').c_str()), RM_STATUS_ERROR_PERSONALITY);
    EXPECT_EQ(takeChanges(), "SetPersonality(" + std::string(19, 'y') + ")");
}
