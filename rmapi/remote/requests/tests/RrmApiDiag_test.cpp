// CTest runs this file on a simulated host: --scenario none --net rrm-diag=10.71.0.1
#include <functional>

#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "rmapi/remote/requests/RrmApiDiagReads.h"
#include "rmapi/remote/requests/RrmApiDiagTests.h"

namespace {

// Opcodes that only the tests in this file need. All other opcodes are in Opcodes.h.
constexpr char SET_NVP[] = "11e", READ_WAKEUP[] = "184", READ_BEACON[] = "186", SET_BEACON[] = "187",
               SET_TIMED_BEACON[] = "207";

// A request that starts a test. These are the fields of its payload.
struct TestStart {
    uint32_t test;                      // the kind of test, for example LOOPBACK
    std::optional<uint32_t> lane = {};  // only in requests for one lane of a trunk
    uint32_t cycles = 0;
    bool stopsAtError = false;
    bool isInternal = false;
    HBA_NAME destination = {};
    bool isEndless = false;
    std::string pattern = {};
};

class DiagRequests : public CtTest {
protected:
    // Returns the expected payload of the request, without its first word.
    std::string formatStart(const TestStart& start) const
    {
        const auto formatFlag = [](bool isSet) { return formatWord(isSet ? 0xFFFFFFFF : 0); };
        return formatWord(start.test) + (start.lane ? formatWord(*start.lane) : "") + formatWord(start.cycles) +
               formatFlag(start.stopsAtError) + formatFlag(start.isInternal) + formatHex(start.destination) +
               portAndHost + formatFlag(start.isEndless) + formatTextField(start.pattern, 8);
    }

    // The remote host has this address, and no adapters (the scenario "none").
    sim::TestAgent agent{"rrm-diag=10.71.0.2", "", "none"};
    const HBA_NAME host = agent.host();
    const std::string portAndHost = formatHex(PORT) + formatHex(host);
    // The tests pass these records to the functions that read data. The functions write the data into the records.
    rm_diag_results results{};
    _RM_DiagResultsFTR route{};
    _RM_DIAG_RESULTS_DPORT dport{};
    RM_FLASHLOADLIST_PARAMS list{};
    _RM_LOOPMAP map{};
};

}  // namespace

TEST_F(DiagRequests, SendsRequestsInTheAgreedFormat)
{
    // Each row of the table below contains a call and its request. The agent refuses all requests, because only their
    // format matters. formatStart() returns the payload of a request that starts a test.
    constexpr HBA_NAME DESTINATION{{1, 2, 3, 4, 5, 6, 7, 8}};
    constexpr uint8_t INTERNAL = 1, STOP = 1, CONTINUE = 0, ENDLESS = 1, LIMITED = 0;
    constexpr uint32_t CYCLES = 5, LANE = 2, HANDLE = 0x01020304, UNCHANGED = 77;
    constexpr uint32_t MANY_CYCLES = 0x105;  // more than one byte can contain
    // The numbers of the tests, as agents expect them
    constexpr uint32_t SELF_TEST = 1, LOOPBACK = 2, PCI_LOOPBACK = 3, ECHO_TEST = 4, INTERNAL_LOOPBACK = 5,
                       PCI_LOOPBACK_WITH_PATTERN = 6, ECHO_WITH_PATTERN = 7, MAC_LOOPBACK = 9, EXTERNAL_LOOPBACK = 11,
                       CABLE_TEST = 13, DPORT_TEST = 15, TRACE_ROUTE = 16;
    constexpr size_t UNUSED_AFTER_NVP = 252;
    const std::string sentHandle = formatWord(HANDLE);
    uint32_t handle = UNCHANGED;
    RM_PCI_REGISTERS registers;
    RM_WAKEUP_PARAMS wakeup;
    const struct {
        const char* title;
        std::function<RM_STATUS()> call;
        const char* opcode;
        std::string payload;  // without its first word, PAYLOAD_MARK
    } rows[] = {
        {"self test", [&] { return RRM_DiagRunPOST(host, PORT, &handle); }, opcodes::START_TEST,
         formatStart({.test = SELF_TEST, .cycles = 1})},
        {"loopback", [&] { return RRM_DiagLoopBackTest(host, PORT, INTERNAL, MANY_CYCLES, CONTINUE, &handle); },
         opcodes::START_TEST, formatStart({.test = LOOPBACK, .cycles = MANY_CYCLES, .isInternal = true})},
        {"loopback with a pattern",
         [&] { return RRM_DiagLoopBackTestV2(host, PORT, INTERNAL, CYCLES, STOP, &handle, ENDLESS, "ab"); },
         opcodes::START_TEST,
         formatStart({.test = INTERNAL_LOOPBACK,
                      .cycles = CYCLES,
                      .stopsAtError = true,
                      .isInternal = true,
                      .isEndless = true,
                      .pattern = "ab"})},
        {"external loopback",
         [&] {
             return RRM_DiagLoopBackTestV3(host, PORT, RM_DIAG_LB_EXTERNAL, CYCLES, CONTINUE, &handle, LIMITED,
                                           nullptr);
         },
         opcodes::START_TEST, formatStart({.test = EXTERNAL_LOOPBACK, .cycles = CYCLES})},
        {"MAC loopback",
         [&] {
             return RRM_DiagLoopBackTestV3(host, PORT, RM_DIAG_LB_MAC, CYCLES, CONTINUE, &handle, LIMITED, nullptr);
         },
         opcodes::START_TEST, formatStart({.test = MAC_LOOPBACK, .cycles = CYCLES})},
        {"loopback on one lane",
         [&] {
             return RRM_DiagTrunkedLoopBackTest(host, PORT, RM_DIAG_LB_INTERNAL, LANE, CYCLES, CONTINUE, &handle,
                                                ENDLESS, "ab");
         },
         opcodes::START_TEST_ON_LANE,
         formatStart({.test = INTERNAL_LOOPBACK,
                      .lane = LANE,
                      .cycles = CYCLES,
                      .isInternal = true,
                      .isEndless = true,
                      .pattern = "ab"})},
        {"PCI loopback", [&] { return RRM_DiagPciLoopBackTest(host, PORT, CYCLES, STOP, &handle); },
         opcodes::START_TEST, formatStart({.test = PCI_LOOPBACK, .cycles = CYCLES, .stopsAtError = true})},
        {"PCI loopback with a pattern",
         [&] { return RRM_DiagPciLoopBackTestV2(host, PORT, CYCLES, CONTINUE, &handle, ENDLESS, "ab"); },
         opcodes::START_TEST,
         formatStart({.test = PCI_LOOPBACK_WITH_PATTERN, .cycles = CYCLES, .isEndless = true, .pattern = "ab"})},
        {"echo", [&] { return RRM_DiagEchoTest(host, PORT, DESTINATION, CYCLES, STOP, &handle); }, opcodes::START_TEST,
         formatStart({.test = ECHO_TEST, .cycles = CYCLES, .stopsAtError = true, .destination = DESTINATION})},
        {"echo with a pattern",
         [&] { return RRM_DiagEchoTestV2(host, PORT, DESTINATION, CYCLES, CONTINUE, &handle, ENDLESS, "ab"); },
         opcodes::START_TEST,
         formatStart({.test = ECHO_WITH_PATTERN,
                      .cycles = CYCLES,
                      .destination = DESTINATION,
                      .isEndless = true,
                      .pattern = "ab"})},
        // The third argument of this function has no effect.
        {"D_Port test", [&] { return RRM_DiagDPortTest(host, PORT, 9, &handle); }, opcodes::START_TEST,
         formatStart({.test = DPORT_TEST, .cycles = 1})},
        {"cable test", [&] { return RRM_DiagRunTDR(host, PORT, &handle, nullptr); }, opcodes::START_TEST,
         formatStart({.test = CABLE_TEST})},
        {"trace route", [&] { return RRM_DiagRunFTR(host, PORT, DESTINATION, &handle); }, opcodes::START_TEST,
         formatStart({.test = TRACE_ROUTE, .destination = DESTINATION})},

        {"results", [&] { return RRM_DiagGetResults(host, PORT, HANDLE, &results); }, opcodes::TEST_RESULTS,
         sentHandle + portAndHost},
        {"D_Port results", [&] { return RRM_DiagGetResultsDPort(host, PORT, HANDLE, &dport); }, opcodes::DPORT_RESULTS,
         sentHandle + portAndHost},
        {"route", [&] { return RRM_DiagGetResultsFTR(host, PORT, HANDLE, &results, &route); }, opcodes::ROUTE_OF_TEST,
         sentHandle + portAndHost},
        {"cancel", [&] { return RRM_DiagCancelDiagnostic(host, PORT, HANDLE); }, opcodes::CANCEL_TEST,
         sentHandle + portAndHost},

        // NVP is the speed of signals in the cable, in percent of the speed of light. The request ends with unused
        // bytes.
        {"speed in the cable", [&] { return RRM_DiagSetNVP(host, PORT, 70); }, SET_NVP,
         formatWord(70) + portAndHost + formatZeros(UNUSED_AFTER_NVP)},
        {"registers", [&] { return RRM_DiagReadPCIRegisters(host, PORT, &registers); }, opcodes::PCI_REGISTERS,
         formatWord(0) + formatWord(sizeof registers) + portAndHost},
        {"load list", [&] { return RRM_DiagGetLoadListParams(host, PORT, &list); }, opcodes::FLASH_PROGRAMS,
         portAndHost},
        {"wake-up record", [&] { return RRM_DiagGetWakeupParams(host, PORT, &wakeup); }, READ_WAKEUP, portAndHost},
        {"loop map", [&] { return RRM_DiagGetLoopMap(host, PORT, &map); }, opcodes::LOOP_MAP, portAndHost},
        {"beacon state", [&] { return RRM_DiagBeaconState(host, PORT, &handle); }, READ_BEACON, portAndHost},
        {"beacon", [&] { return RRM_DiagBeacon(host, PORT, 3); }, SET_BEACON, formatWord(3) + portAndHost},
        // This is the only request with little-endian numbers.
        {"beacon for a time", [&] { return RRM_DiagBeaconV2(host, PORT, 3, 0x0102); }, SET_TIMED_BEACON,
         "03000000" + portAndHost + "02010000"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        agent.replyNormally();
        agent.sendOrder(formatRefuseOrder(row.opcode, {}));
        EXPECT_EQ(row.call(), RM_STATUS_ERROR) << "a refusal without a status must be a failure";
        const std::string request = agent.receivedRequests().at(0);
        EXPECT_EQ(readOpcode(request), row.opcode);
        EXPECT_EQ(formatHex(request.substr(CT_GS3_HEADER_SIZE)), PAYLOAD_MARK + row.payload);
    }
    EXPECT_EQ(handle, UNCHANGED) << "a refused request must not change the handle";

    // The functions refuse unknown types of loopback tests. For a single lane of a trunk, they refuse all types except
    // the external and the internal loopback.
    constexpr uint32_t UNKNOWN_TYPE = 7;
    agent.replyNormally();
    EXPECT_EQ(RRM_DiagLoopBackTestV3(host, PORT, UNKNOWN_TYPE, CYCLES, CONTINUE, &handle, LIMITED, nullptr),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(
        RRM_DiagTrunkedLoopBackTest(host, PORT, RM_DIAG_LB_DDR_DMA, 1, CYCLES, CONTINUE, &handle, LIMITED, nullptr),
        RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_TRUE(agent.receivedRequests().empty());
}

TEST_F(DiagRequests, CopiesResultsOfRunningAndFinishedTests)
{
    // A reply contains an unused word, the kind of the test, and then the fields in otherResults.
    const std::string unusedWord = formatZeros(4), loopback = formatWord(2), cableTest = formatWord(13);
    const std::string state = formatWord(2), requestedCycles = formatWord(5), finishedCycles = formatWord(3);
    const std::string time = formatWord(0), status = formatWord(0), errorInfo = formatWord(0x01020304);
    const std::string otherResults =
        state + requestedCycles + finishedCycles + time + status + errorInfo + formatZeros(20);
    const auto refuseWithPayload = [](RM_STATUS vendorByte, const std::string& payload) {
        return formatReplyOrder(
            opcodes::TEST_RESULTS,
            {.isAccepted = false, .reason = REASON_VENDOR, .vendorByte = uint8_t(vendorByte), .payload = payload});
    };
    constexpr uint32_t HANDLE = 1;

    // The test is still running. The agent reports this as a refusal, but also sends the results so far.
    agent.sendOrder(refuseWithPayload(RM_STATUS_ERROR_TEST_RUNNING, unusedWord + loopback + otherResults));
    EXPECT_EQ(RRM_DiagGetResults(host, PORT, HANDLE, &results), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(results.ComplCycles, 3u);
    EXPECT_EQ(results.AddlErrInfo, 0x01020304u);

    // A cable test has finished. Its error information is not a number, but a byte for each wire pair.
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::TEST_RESULTS, unusedWord + cableTest + otherResults));
    EXPECT_EQ(RRM_DiagGetResults(host, PORT, HANDLE, &results), RM_STATUS_OK);
    EXPECT_EQ(hexText(&results.AddlErrInfo, 4), "01020304") << "the bytes for the wire pairs must keep their order";

    // Other failures and incomplete results do not change the record.
    const struct {
        const char* scenario;
        std::string order;
        RM_STATUS status;
    } rows[] = {
        {"unknown test", refuseWithPayload(RM_STATUS_ERROR_NO_SUCH_TEST, unusedWord + loopback + otherResults),
         RM_STATUS_ERROR_NO_SUCH_TEST},
        {"running test without results", refuseWithPayload(RM_STATUS_ERROR_TEST_RUNNING, unusedWord),
         RM_STATUS_ERROR_TEST_RUNNING},
        {"incomplete results", formatOrderToReplyWithPayload(opcodes::TEST_RESULTS, unusedWord + loopback),
         RM_STATUS_ERROR_BAD_DATA},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(row.order);
        EXPECT_EQ(RRM_DiagGetResults(host, PORT, HANDLE, &results), row.status);
        EXPECT_EQ(results.DiagTest, uint32_t(RM_DIAG_TEST_TDR)) << "the results of the cable test must remain";
    }

    agent.replyNormally();
    agent.sendOrder(formatRefuseOrder(opcodes::TEST_RESULTS, {.reason = REASON_BUSY}));
    EXPECT_EQ(RRM_DiagGetResults(host, PORT, HANDLE, &results), RM_STATUS_ERROR_HBA_BUSY);
}

TEST_F(DiagRequests, CopiesOnlyTheValidFieldsOfDPortResults)
{
    // A phase consists of its result, number, flags, a reserved byte, latency and errors. The errors are valid only if
    // the lowest bit of the flags is set.
    const std::string state = formatWord(5), overallResult = "01", phaseCount = "02";
    const std::string roundTrip = formatWord(1200), distance = formatWord(20), frameSize = "0840", buffers = "0008";
    const std::string firstPhase = "0102fe00" + formatWord(12) + formatWord(9);
    const std::string secondPhase = "0304ff00" + formatWord(1) + formatWord(3);
    constexpr size_t SIZE_OF_OTHER_PHASES = 424;
    agent.sendOrder(formatOrderToReplyWithPayload(
        opcodes::DPORT_RESULTS, formatZeros(12) + state + formatZeros(40) + overallResult + phaseCount + "0000" +
                                    roundTrip + distance + frameSize + buffers + firstPhase + secondPhase +
                                    formatZeros(SIZE_OF_OTHER_PHASES)));
    memset(&dport, 0x5A, sizeof dport);  // fields that are not copied keep this value
    ASSERT_EQ(RRM_DiagGetResultsDPort(host, PORT, 1, &dport), RM_STATUS_OK);
    EXPECT_EQ(dport.results.DiagState, 5u);

    // The record from the field TrunkLink on, up to the beginning of the third phase. Its numbers are little-endian.
    const struct {
        const char* fields;
        const char* bytes;
    } rows[] = {
        {"TrunkLink", "5a5a5a5a"},
        {"overall result, number of phases", "01 02 5a5a"},
        {"round trip, distance, frame size, buffers", "b0040000 14000000 4008 0800"},
        {"result, number and flags of the first phase", "01 02 5a 5a"},
        {"latency of the first phase; its errors are not valid", "0c000000 5a5a5a5a"},
        // 5b is the old value 5a, in which only the lowest bit has changed.
        {"result, number and flags of the second phase; only the lowest bit of the flags is copied", "03 04 5b 5a"},
        {"latency and errors of the second phase", "01000000 03000000"},
        {"a third phase does not exist", "5a5a5a5a"},
    };
    const auto* position = reinterpret_cast<const uint8_t*>(&dport.results.TrunkLink);
    for (const auto& row : rows) {
        const std::string expected = parseHex(row.bytes);
        EXPECT_EQ(hexText(position, expected.size()), formatHex(expected)) << row.fields;
        position += expected.size();
    }
}

TEST_F(DiagRequests, LimitsReceivedCountsToTheSizeOfTheRecord)
{
    // The agent sends counts that are too large. The address sanitizer reports each access past the end of a record.
    constexpr uint32_t HANDLE = 1;

    // Each payload begins with an unused word.
    const std::string unusedWord = formatZeros(4);

    // The agent reports 255 (0xff) D_Port phases, but a test has at most 32. This payload has a second unused word.
    // Zeros fill the rest of the record.
    const std::string commonResults = formatZeros(sizeof(rm_diag_results));
    const std::string overallResult = "01", phaseCount = "ff", unused = "0000";
    constexpr size_t COUNTS_SIZE = 4;  // of the three fields above
    constexpr size_t REST_OF_DPORT = sizeof(_RM_DIAG_RESULTS_DPORT) - sizeof(rm_diag_results) - COUNTS_SIZE;
    agent.sendOrder(formatOrderToReplyWithPayload(
        opcodes::DPORT_RESULTS,
        unusedWord + unusedWord + commonResults + overallResult + phaseCount + unused + formatZeros(REST_OF_DPORT)));
    EXPECT_EQ(RRM_DiagGetResultsDPort(host, PORT, HANDLE, &dport), RM_STATUS_OK);
    EXPECT_EQ(dport.NumPhases, 32);

    // The agent reports too many hops of a route. The record has space for 20.
    const std::string reserved = formatZeros(4), tooMany = "ffffffff";
    constexpr size_t HEAD_SIZE = 2 * sizeof(uint32_t);  // of the two words above
    constexpr size_t REST_OF_ROUTE = sizeof(_RM_DiagResultsFTR) - HEAD_SIZE;
    agent.sendOrder(formatOrderToReplyWithPayload(
        opcodes::ROUTE_OF_TEST, unusedWord + commonResults + reserved + tooMany + formatZeros(REST_OF_ROUTE)));
    EXPECT_EQ(RRM_DiagGetResultsFTR(host, PORT, HANDLE, &results, &route), RM_STATUS_OK);
    EXPECT_EQ(route.HopCount, 20u);

    // A loop map with too many entries is rejected as bad data.
    constexpr uint32_t MAX_LOOP_ENTRIES = 128, LOOP_ENTRY_SIZE = 4;
    agent.sendOrder(formatOrderToReplyWithPayload(
        opcodes::LOOP_MAP,
        unusedWord + formatWord(MAX_LOOP_ENTRIES + 1) + formatZeros(MAX_LOOP_ENTRIES * LOOP_ENTRY_SIZE)));
    EXPECT_EQ(RRM_DiagGetLoopMap(host, PORT, &map), RM_STATUS_ERROR_BAD_DATA);

    // A load list (of flash programs) with too many entries is rejected with the general error.
    constexpr uint32_t MAX_PROGRAMS = 64, PROGRAM_SIZE = 100;
    agent.sendOrder(formatOrderToReplyWithPayload(
        opcodes::FLASH_PROGRAMS, unusedWord + formatWord(MAX_PROGRAMS + 1) + formatZeros(MAX_PROGRAMS * PROGRAM_SIZE)));
    EXPECT_EQ(RRM_DiagGetLoadListParams(host, PORT, &list), RM_STATUS_ERROR);

    // The load list reports two entries, but contains only one.
    agent.sendOrder(
        formatOrderToReplyWithPayload(opcodes::FLASH_PROGRAMS, unusedWord + formatWord(2) + formatZeros(PROGRAM_SIZE)));
    EXPECT_EQ(RRM_DiagGetLoadListParams(host, PORT, &list), RM_STATUS_ERROR_BAD_DATA);

    // The rejected replies have not changed the records.
    EXPECT_EQ(map.count, 0u);
    EXPECT_EQ(list.count, 0u);
}

TEST_F(DiagRequests, ReadsRegistersOfAnOlderAgentWithTheOlderRequest)
{
    // The type of the adapter cannot be read, because the host has no adapters. So the library reads only the 64
    // registers that older agents also send.
    constexpr uint32_t FIRST_REGISTER = 0xE200FD0F;
    constexpr size_t LAST_REGISTER = 78;  // index
    const std::string unusedWord = formatZeros(4), otherRegisters = formatZeros(63 * 4);
    RM_PCI_REGISTERS_V2 registers;
    memset(&registers, 0x5A, sizeof registers);
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::PCI_REGISTERS,
                                                  unusedWord + formatWord(FIRST_REGISTER) + otherRegisters));
    EXPECT_EQ(RRM_DiagReadPCIRegistersV2(host, PORT, &registers), RM_STATUS_OK);
    EXPECT_EQ(registers.words[0], FIRST_REGISTER);
    EXPECT_EQ(registers.words[LAST_REGISTER], 0u) << "registers that were not read must be 0";
    EXPECT_EQ(registers.expressKind, 0) << "the kind of PCI Express must be unknown";
}

TEST_F(DiagRequests, ReadsRegistersForTheTypeOfTheAdapter)
{
    // The library finds the type of the adapter in its attributes. Here, the adapter is too hot. So the agent refuses
    // the request, but still sends the attributes: their number, and the tag, length and value of each one. An agent
    // sends all registers if its DiagVersion is at least 2.
    const std::string unusedWord = formatZeros(4);  // at the beginning of each payload
    const std::string diagVersion = "0220 0004 00000002", deviceId = "020e 0004 0000f100";
    agent.sendOrder(formatReplyOrder(opcodes::ADAPTER_ATTRIBUTES,
                                     {.isAccepted = false,
                                      .reason = REASON_VENDOR,
                                      .explanation = RM_STATUS_ERROR_HBA_OVERHEAT,
                                      .payload = unusedWord + formatWord(2) + diagVersion + deviceId}));
    // The agent also reports that the adapter supports the request for registers, and sends 79 registers. The values of
    // the registers do not matter.
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::FEATURE, unusedWord + formatWord(1)));
    const std::string deviceAndVendorId = "f100fd0f", otherRegisters = formatZeros(78 * 4);
    agent.sendOrder(
        formatOrderToReplyWithPayload(opcodes::PCI_REGISTERS, unusedWord + deviceAndVendorId + otherRegisters));
    constexpr int32_t KIND_OF_PELLIX = 5;  // the family of adapters with this device id
    RM_PCI_REGISTERS_V2 registers;
    EXPECT_EQ(RRM_DiagReadPCIRegistersV2(host, PORT, &registers), RM_STATUS_OK);
    EXPECT_EQ(registers.expressKind, KIND_OF_PELLIX);

    // The features cannot be read, so the call fails. The library must not use the older request for registers, because
    // the port may be a NIC or iSCSI function, which does not support that request.
    agent.replyNormallyTo(opcodes::FEATURE);  // cancels the order above
    constexpr uint32_t UNUSED_VENDOR_BYTE = 1;
    agent.sendOrder(
        formatRefuseOrder(opcodes::FEATURE, {.explanation = RM_STATUS_ERROR, .vendorByte = UNUSED_VENDOR_BYTE}));
    EXPECT_EQ(RRM_DiagReadPCIRegistersV2(host, PORT, &registers), RM_STATUS_ERROR);
}
