// CTest runs this file on a simulated host: --scenario converged.scn --clock-speed 100
#include <gmock/gmock.h>

#include "common/HexText.h"
#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/tests/converged/ReadAttributes.h"

using converged::OLDER_ADAPTER, converged::PORT, converged::SECOND_PORT;
using testing::ElementsAre, testing::HasSubstr;

class Operations : public ModelTest {
protected:
    static constexpr bool CONTINUE_ON_ERRORS = false, STOP_ON_ERRORS = true;
    // Runs a loopback test on the second port. The member `results` receives the results.
    RM_STATUS runLoopback(int test, uint32_t cycles, bool stopOnErrors = CONTINUE_ON_ERRORS,
                          std::string_view pattern = "")
    {
        // This buffer is only as large as necessary. So the address sanitizer reports a read beyond the end of the
        // pattern.
        const auto buffer = std::make_unique<char[]>(std::min<size_t>(pattern.size() + 1, RM_DIAG_PATTERN_SIZE));
        std::ranges::copy(pattern, buffer.get());
        constexpr uint32_t FINITE = 0;
        results = {};
        return RizCNALoopback(SECOND_NIC, RM_DIAG_TEST(test), cycles, stopOnErrors, FINITE, buffer.get(), &results);
    }

    static RM_STATUS setBeacon(HBA_NAME function, RM_BEACON_STATE state)
    {
        constexpr uint8_t SET = 1;
        return RizCNABeaconing(function, SET, &state);
    }
    static RM_BEACON_STATE readBeacon(HBA_NAME function)
    {
        constexpr uint8_t READ = 0;
        RM_BEACON_STATE state = 0;
        EXPECT_EQ(RizCNABeaconing(function, READ, &state), RM_STATUS_OK);
        return state;
    }

    rm_diag_results results{};
    rmvntagconfigInfo provisionFile = {.path = "/tmp/profile"};
};

TEST_F(Operations, AllFunctionsOfAPortShareItsBeacon)
{
    // FCOE_FUNCTION and THIRD_NIC belong to the first port, and ISCSI_FUNCTION to the second port. Only one beacon of
    // an adapter can be on.
    EXPECT_EQ(setBeacon(FCOE_FUNCTION, RM_BEACON_ON), RM_STATUS_OK);
    EXPECT_EQ(readBeacon(THIRD_NIC), RM_BEACON_ON);
    EXPECT_EQ(readBeacon(ISCSI_FUNCTION), RM_BEACON_OFF);
    EXPECT_EQ(setBeacon(ISCSI_FUNCTION, RM_BEACON_ON), RM_STATUS_ERROR_BEACON_ONE_PORT);

    // All states except RM_BEACON_ON switch the beacon off. The port must remain enabled.
    EXPECT_EQ(setBeacon(FIRST_NIC, RM_BEACON_UNKNOWN), RM_STATUS_OK);
    EXPECT_EQ(readBeacon(THIRD_NIC), RM_BEACON_OFF);
    EXPECT_EQ(service.at(PORT).text("PortState"), "Enabled");

    // The service cannot read the state of the beacon. In this case, the library does not change the beacon.
    service.injectFault({.name = "BeaconState"});
    EXPECT_EQ(readBeacon(THIRD_NIC), RM_BEACON_UNKNOWN);
    EXPECT_EQ(setBeacon(THIRD_NIC, RM_BEACON_ON), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(Operations, RunsEachKindOfLoopbackTest)
{
    // The arguments of the action are the pattern, the number of bytes and the number of cycles. A network test also
    // has the ports that send and receive: "1,1" means that the second port sends to itself.
    //
    // Patterns with one or two characters are repeated. An empty pattern selects the default pattern "12345678".
    constexpr uint32_t CYCLES = 7;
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
        SCOPED_TRACE(row.action);
        EXPECT_EQ(runLoopback(row.test, CYCLES, CONTINUE_ON_ERRORS, row.pattern), RM_STATUS_OK);
        EXPECT_THAT(takeWritesAndActions(), HasSubstr(row.action));
        EXPECT_EQ(results.DiagState, RM_DIAG_STATE_RUNNING) << "only the caller ends this state";
        EXPECT_EQ(results.ComplCycles, CYCLES);
        EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);
    }

    // A test without cycles, and a test that does not exist, fail without a call to the management service.
    constexpr int UNKNOWN_TEST = 7;
    EXPECT_EQ(runLoopback(RM_DIAG_TEST_MAC_LOOPBACK, 0), RM_STATUS_ERROR);
    EXPECT_EQ(runLoopback(UNKNOWN_TEST, 5), RM_STATUS_ERROR);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR_NO_SUCH_TEST);
    EXPECT_EQ(results.CycleErrors, 1u);
    EXPECT_EQ(takeWritesAndActions(), "");
}

TEST_F(Operations, ALoopbackTestFailsAlthoughLaterChunksPass)
{
    // The library runs a test in chunks of a random size: 505 ± 5 cycles for the MAC loopback, and 2505 ± 5 for the PHY
    // loopback.
    constexpr uint32_t MAC_CHUNK = 505, PHY_CHUNK = 2505, TOLERANCE = 5;
    const auto failChunks = [&](uint32_t first, uint32_t count) {
        service.injectFault({.verb = "do", .name = "NetworkLoopBackTest", .skip = first, .times = count});
    };

    // The first of three chunks fails. All its cycles count as errors.
    failChunks(0, 1);
    EXPECT_EQ(runLoopback(RM_DIAG_TEST_MAC_LOOPBACK, 1200), RM_STATUS_ERROR);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_NEAR(results.CycleErrors, MAC_CHUNK, TOLERANCE);
    EXPECT_EQ(results.ComplCycles + results.CycleErrors, 1200u);

    // All three chunks fail. After the first one, each chunk counts as one error.
    failChunks(0, 3);
    EXPECT_EQ(runLoopback(RM_DIAG_TEST_MAC_LOOPBACK, 1200), RM_STATUS_ERROR);
    EXPECT_NEAR(results.CycleErrors, MAC_CHUNK + 2, TOLERANCE);

    // The second chunk fails, and the test stops. Then the failed chunk counts as one error, and only the cycles of the
    // first chunk are completed. The port must not remain in loopback mode.
    failChunks(1, 1);
    EXPECT_EQ(runLoopback(RM_DIAG_TEST_PHY_LOOPBACK, 9000, STOP_ON_ERRORS), RM_STATUS_ERROR);
    EXPECT_NEAR(results.ComplCycles, PHY_CHUNK, TOLERANCE);
    EXPECT_EQ(results.CycleErrors, 1u);
    EXPECT_EQ(service.at(SECOND_PORT).text(".Loopback"), "");
}

TEST_F(Operations, TestsTwistedPairPortsAndTheirCables)
{
    // SRIOV_NIC is on a twisted-pair port. If the result of the port's self-test is 0, the port has passed the test.
    // The meaning of the results 1 and 4 is unknown, so the public header has no names for their statuses 22 and 21.
    const struct {
        int portResult;
        uint32_t diagStatus;
    } selfTests[] = {{0, RM_DIAG_STATUS_OK}, {1, 22}, {4, 21}, {2, RM_DIAG_STATUS_ERROR}};
    for (const auto& row : selfTests) {
        service.at(converged::TWISTED_PAIR_PORT).setNumber("BaseT10G/.SelfTest/SelfTestResult", row.portResult);
        EXPECT_EQ(RizCNAMDIOSelfTest(SRIOV_NIC, &results), RM_STATUS_OK);
        EXPECT_EQ(results.DiagStatus, row.diagStatus) << "port result " << row.portResult;
    }

    // Test the cable. It has four pairs of wires, and each pair has a result and an estimated length. The library also
    // copies these values to the last members of `results`.
    _RM_TDR_RESULTS cable;
    EXPECT_EQ(RizCNATDRTest(SRIOV_NIC, &results, &cable), RM_STATUS_OK);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK);
    EXPECT_THAT(cable.results, ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(cable.lengths, ElementsAre(41, 42, 17, 43));
    EXPECT_EQ(hexText(&results.AddlErrInfo, sizeof cable), hexText(&cable, sizeof cable));

    // The port of ROCE_NIC has no twisted-pair interface.
    EXPECT_EQ(RizCNATDRTest(ROCE_NIC, &results, &cable), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_THAT(cable.lengths, testing::Each(0));
}

TEST_F(Operations, SpeedThrottleAndVnTagsDependOnTheGenerationOfTheAdapter)
{
    constexpr uint32_t THROTTLE = 9, TOO_LARGE_THROTTLE = 99;
    constexpr int CABLE_LENGTH = 2;
    const auto setSpeed = [](RM_PHY_SPEED_MODE mode) {
        return RizCNASetPhyPortSpeed(THIRD_NIC, "1Gb", mode, CABLE_LENGTH);
    };

    // An adapter of the third generation has settings for the speed, but no throttle and no VN-tags.
    constexpr RM_PHY_SPEED_MODE UNKNOWN_MODE = 4;
    EXPECT_EQ(RizCNASetPfcThrottle(FCOE_FUNCTION, THROTTLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RizCNASetVNTagConfigInfo(THIRD_NIC, &provisionFile), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(setSpeed(UNKNOWN_MODE), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(takeWritesAndActions(), "");
    EXPECT_EQ(setSpeed(PHY_SPEED_FORCE), RM_STATUS_OK);
    EXPECT_EQ(service.at(PORT).text("ConfiguredSpeed"), "1Gb");
    EXPECT_EQ(service.at(PORT).text("DACCableLength"), "2");

    // An adapter of the second generation has a throttle and VN-tags, but no settings for the speed. All functions of a
    // port share its throttle. If the service refuses a value, the status is always
    // RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED.
    changeToSecondGeneration();
    EXPECT_EQ(setSpeed(PHY_SPEED_FORCE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    uint32_t throttle = 0;
    EXPECT_EQ(RizCNASetPfcThrottle(FCOE_FUNCTION, THROTTLE), RM_STATUS_OK);
    EXPECT_EQ(RizCNASetPfcThrottle(FCOE_FUNCTION, TOO_LARGE_THROTTLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RizCNAGetPfcThrottle(FIRST_NIC, &throttle), RM_STATUS_OK);
    EXPECT_EQ(throttle, THROTTLE);

    // Only NIC functions have VN-tags.
    EXPECT_EQ(RizCNASetVNTagConfigInfo(FCOE_FUNCTION, &provisionFile), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RizCNASetVNTagConfigInfo(THIRD_NIC, &provisionFile), RM_STATUS_OK);
    EXPECT_EQ(service.at(PORT).text("VNTagProfile3/.Provisioned"), "/tmp/profile");
}

TEST_F(Operations, ErasesTheConfigurationOfTheNamedObject)
{
    // The caller can erase the configuration of a function, of its port or of its adapter. The configuration of an
    // iSCSI function is erased at once, and all others at the next reboot. FCoE functions have no configuration.
    constexpr uint32_t UNKNOWN_KIND = 104;
    const struct {
        const char* title;
        HBA_NAME function;
        uint32_t kind;
        RM_STATUS status;
        const char* erasedNode;  // null if nothing must be erased
    } rows[] = {
        {"adapter", THIRD_NIC, ERASE_ADAPTER_CONFIG, RM_STATUS_ERROR_REBOOT_REQUIRED, OLDER_ADAPTER},
        {"port", ISCSI_FUNCTION, ERASE_PORT_CONFIG, RM_STATUS_ERROR_REBOOT_REQUIRED, SECOND_PORT},
        {"NIC function", THIRD_NIC, ERASE_FUNCTION_CONFIG, RM_STATUS_ERROR_REBOOT_REQUIRED, converged::NIC},
        {"iSCSI function", ISCSI_FUNCTION, ERASE_FUNCTION_CONFIG, RM_STATUS_OK, converged::ISCSI},
        {"FCoE function", FCOE_FUNCTION, ERASE_FUNCTION_CONFIG, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, nullptr},
        {"unknown kind", THIRD_NIC, UNKNOWN_KIND, RM_STATUS_ERROR_INVALID_ARG, nullptr},
        {"Fibre Channel port", FC_PORT, ERASE_ADAPTER_CONFIG, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        EXPECT_EQ(RizCNAEraseConfig(row.function, row.kind), row.status);
        if (row.erasedNode) {
            EXPECT_NE(takeWritesAndActions(), "");
            EXPECT_TRUE(service.at(row.erasedNode).hasProperty(".Erased"));
        } else {
            EXPECT_EQ(takeWritesAndActions(), "");
        }
    }

    // The service returns the status "will be erased at the next reboot". But the code that it records says that the
    // configuration has not been erased. The library must report this failure.
    constexpr uint32_t ERASED_AT_REBOOT = 55;
    constexpr int32_t NOT_ERASED = 41;
    service.injectFault({.verb = "do", .status = ERASED_AT_REBOOT, .code = NOT_ERASED});
    EXPECT_EQ(RizCNAEraseConfig(ISCSI_FUNCTION, ERASE_FUNCTION_CONFIG), RM_STATUS_ERROR_MAL);

    // Assign the function to port 5, which does not exist. Without a port, the configurations of the port and of the
    // adapter cannot be erased.
    service.at(converged::NIC).set("PortNumber", "5");
    rebuildModel();
    EXPECT_EQ(RizCNAEraseConfig(THIRD_NIC, ERASE_ADAPTER_CONFIG), RM_STATUS_ERROR);
    EXPECT_EQ(RizCNAEraseConfig(THIRD_NIC, ERASE_PORT_CONFIG), RM_STATUS_ERROR);
}

TEST_F(Operations, ReadsThePciConfigurationSpace)
{
    // Most bytes of the simulated PCI configuration space contain their own offset.
    constexpr size_t SPACE_SIZE = 256, DEVICE_ID = 2, LAST_BYTE = 255;
    const struct {
        const char* title;
        HBA_NAME function;
        uint8_t deviceIdByte;
    } rows[] = {{"NIC", THIRD_NIC, 0x10}, {"iSCSI", ISCSI_FUNCTION, 0x12}};
    std::vector<uint8_t> space(SPACE_SIZE);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        EXPECT_EQ(RizCNAReadPCIRegisters(row.function, space.data(), SPACE_SIZE), RM_STATUS_OK);
        EXPECT_EQ(space[DEVICE_ID], row.deviceIdByte);
        EXPECT_EQ(space[LAST_BYTE], LAST_BYTE);
    }

    // These buffer sizes are refused: 252 is too small, 258 is not a multiple of 4, and 320 is too large.
    for (const uint32_t size : {252, 258, 320})
        EXPECT_EQ(RizCNAReadPCIRegisters(THIRD_NIC, space.data(), size), RM_STATUS_ERROR_INVALID_ARG) << size;

    // FCoE functions do not support this call.
    EXPECT_EQ(RizCNAReadPCIRegisters(FCOE_FUNCTION, space.data(), SPACE_SIZE), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(Operations, ReadingTheEventLogRemovesAllItsEntries)
{
    // Create a record for the event log that has space for one entry.
    constexpr uint32_t CAPACITY = 1, ERROR_CODE = 26;
    alignas(_RM_CNA_EVENT_LOG) uint8_t memory[sizeof(_RM_CNA_EVENT_LOG) + CAPACITY * sizeof(RM_CNA_EVENT_ENTRY)] = {};
    auto* log = reinterpret_cast<_RM_CNA_EVENT_LOG*>(memory);

    // The library keeps a list of events for each adapter. Two entries are too many for the record, so the call fails,
    // and only returns their number. It must remove all entries from the list in this case, too.
    const struct {
        uint32_t entryCount;
        RM_STATUS status;
    } rows[] = {{0, RM_STATUS_OK}, {2, RM_STATUS_ERROR_MORE_DATA}, {1, RM_STATUS_OK}};
    std::vector<EventLog_Entry>& entries = findConvergedAdapter(FIRST_NIC)->m_EventLog.m_Entries;
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.entryCount << " entries");
        entries.resize(row.entryCount);
        for (EventLog_Entry& entry : entries)
            entry.ErrorCode = ERROR_CODE;
        log->count = CAPACITY;
        EXPECT_EQ(RizGetCNAEventLog(FIRST_NIC, log), row.status);
        EXPECT_EQ(log->count, row.entryCount);
        EXPECT_TRUE(entries.empty());
    }
    EXPECT_EQ(log->entries[0].ErrorCode, ERROR_CODE);

    // Clear the event log that the adapter itself stores.
    EXPECT_EQ(RizClearCNAEventLog(FCOE_FUNCTION), RM_STATUS_OK);
    EXPECT_TRUE(service.at(OLDER_ADAPTER).at("EventLog").childrenOfType("EventLogEntry").empty());
}

TEST_F(Operations, ReportEachFailedCall)
{
    // Only the second generation has a throttle and VN-tags. The library reads the generation only once, so this change
    // remains effective after service.reset().
    changeToSecondGeneration();

    // Each operation is repeated, and each time a different call to the management service fails. The operation may
    // only succeed if it has changed the setting. An empty value means that the operation deletes the property.
    //
    // The simulated service creates the properties ".Erased" and ".Provisioned", so that the test can see the change.
    // The dot hides them from the library.
    constexpr RM_STATUS AT_REBOOT = RM_STATUS_ERROR_REBOOT_REQUIRED;
    constexpr int NO_CABLE_LENGTH = -1;
    const struct {
        const char* title;
        std::function<RM_STATUS()> operation;
        const char *node, *property, *value;  // the property that the operation changes, and its new value
        RM_STATUS success = RM_STATUS_OK;
    } rows[] = {
        {"beacon", [] { return setBeacon(FIRST_NIC, RM_BEACON_ON); }, PORT, "BeaconState", "Enabled"},
        {"throttle", [] { return RizCNASetPfcThrottle(FIRST_NIC, 9); }, PORT, "TxThrottle", "9"},
        {"speed", [] { return RizCNASetPhyPortSpeed(SRIOV_NIC, "100Mb", PHY_SPEED_FORCE, NO_CABLE_LENGTH); },
         converged::TWISTED_PAIR_PORT, "ConfiguredSpeed", "100Mb"},
        {"VN-tags", [&] { return RizCNASetVNTagConfigInfo(THIRD_NIC, &provisionFile); }, PORT,
         "VNTagProfile3/.Provisioned", "/tmp/profile"},
        {"erase adapter", [] { return RizCNAEraseConfig(FIRST_NIC, ERASE_ADAPTER_CONFIG); }, OLDER_ADAPTER, ".Erased",
         "yes", AT_REBOOT},
        {"erase port", [] { return RizCNAEraseConfig(FIRST_NIC, ERASE_PORT_CONFIG); }, PORT, ".Erased", "yes",
         AT_REBOOT},
        {"erase NIC function", [] { return RizCNAEraseConfig(THIRD_NIC, ERASE_FUNCTION_CONFIG); }, converged::NIC,
         ".Erased", "yes", AT_REBOOT},
        {"erase iSCSI function", [] { return RizCNAEraseConfig(ISCSI_FUNCTION, ERASE_FUNCTION_CONFIG); },
         converged::ISCSI, ".Erased", "yes"},
        {"personality", [] { return RizCNAChangeAdapterPersonality(FIRST_NIC, "iSCSI"); }, OLDER_ADAPTER,
         "Personality/ConfiguredPersonality", "iSCSI"},
        {"event log", [] { return RizClearCNAEventLog(FIRST_NIC); }, OLDER_ADAPTER, "EventLog/EventLogEntry0/Severity",
         ""},
        {"loopback test", [&] { return runLoopback(RM_DIAG_TEST_MAC_LOOPBACK, 7); }, OLDER_ADAPTER,
         "Diagnostics/TotalCompleteCycles", "7"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const auto check = [&](const sim::Outcome& outcome) {
            // If the setting has not changed, the operation must not report a success: RM_STATUS_OK, or AT_REBOOT for
            // some operations.
            if (service.at(row.node).text(row.property) != row.value) {
                EXPECT_NE(outcome.status, RM_STATUS_OK);
                EXPECT_NE(outcome.status, row.success);
            }
            // Now all calls to the service work again.
            EXPECT_EQ(row.operation(), row.success) << "the next call must succeed";
        };
        sim::testWithEachCallFailing({
            .prepare = [&] { service.reset(); },
            .operation = row.operation,
            .check = check,
            .sources = {&service},
            .expectedStatus = row.success,
        });
    }
}

TEST_F(Operations, SortsListsOfSpeeds)
{
    // The numbers before the unit "Gb" must be returned from the highest to the lowest.
    constexpr uint32_t MAX_COUNT = 4;
    const std::string list = "10gb,40gb,1gb";
    std::vector<uint32_t> speeds;
    findConvergedFunction(FIRST_NIC)->m_pPort->ANspeedVals(MAX_COUNT, "Gb", &list, &speeds);
    EXPECT_THAT(speeds, ElementsAre(40, 10, 1));
}

TEST_F(Operations, ReadsAndChangesThePersonality)
{
    // The adapter has the current personality "NIC+FCoE", which is not in the list of available personalities below.
    // Select "iSCSI" for the next reboot.
    const std::string longestName(20, 'x');
    service::Node& personality = service.at(OLDER_ADAPTER).at("Personality");
    personality.set("AvailablePersonalities", "NIC/iSCSI/" + longestName);
    EXPECT_EQ(RizCNAChangeAdapterPersonality(FIRST_NIC, "iSCSI"), RM_STATUS_OK);

    // The list only has space for two names, so the first call fails, and stores the required number. The list does not
    // contain the current personality, so the index of this personality keeps its initial value.
    constexpr uint32_t NAME_SIZE = 64, UNCHANGED_INDEX = 0x55555555;
    alignas(RM_PersonalityInfo) char memory[sizeof(RM_PersonalityInfo) + 3 * NAME_SIZE];
    memset(memory, 0x55, sizeof memory);  // so a number that the library does not write is UNCHANGED_INDEX
    auto* info = reinterpret_cast<RM_PersonalityInfo*>(memory);
    info->NumberOfEntries = 2;
    EXPECT_EQ(RizCNAGetAdapterPersonalityInfo(FCOE_FUNCTION, info), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(RizCNAGetAdapterPersonalityInfo(FCOE_FUNCTION, info), RM_STATUS_OK);
    EXPECT_EQ(info->NumberOfEntries, 3u);
    EXPECT_EQ(info->CurrentPersonalityInd, UNCHANGED_INDEX);
    EXPECT_EQ(info->ConfigPersonalityInd, 1u);
    EXPECT_STREQ(info->names[0], "NIC");
    EXPECT_EQ(info->names[2], longestName);

    // The library passes the new name in a buffer of 20 bytes, with a final zero. So a longer name is cut to 19
    // characters. The service does not know the cut name.
    service.clearCalls();
    EXPECT_EQ(RizCNAChangeAdapterPersonality(FIRST_NIC, std::string(25, 'y').c_str()), RM_STATUS_ERROR_PERSONALITY);
    EXPECT_EQ(takeWritesAndActions(), "SetPersonality(" + std::string(19, 'y') + ")");
}
