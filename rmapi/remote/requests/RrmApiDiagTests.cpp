#include "rmapi/remote/requests/RrmApiDiagTests.h"

#include <algorithm>

#include "common/Settings.h"
#include "rmapi/diag/DPort.h"
#include "rmapi/diag/Runs.h"
#include "rmapi/remote/ct/Request.h"

// ---- Starting and cancelling tests

namespace {

constexpr RequestStyle COMMAND = {.noReplyStatus = RM_STATUS_ERROR};
constexpr RequestStyle DPORT_COMMAND = {.noReplyStatus = RM_STATUS_ERROR,
                                        .traceFormats = {.failed = "%s failed. Status=%d"}};

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat).
constexpr RequestFormat START_TEST = {COMMAND, 0x125, 160, 112, {28, 36}};
constexpr RequestFormat START_DPORT_TEST = {DPORT_COMMAND, 0x125, 160, 112, {28, 36}};
constexpr RequestFormat START_TEST_ON_LANE = {COMMAND, 0x131, 164, 112, {32, 40}};
constexpr RequestFormat CANCEL = {COMMAND, 0x129, 128, 108};
constexpr RequestFormat SET_NVP = {{}, 0x11E, 380, 108};

// These codes request the newer form of some tests, which accepts a test pattern. The codes of all other tests are the
// values of RM_DIAG_TEST.
enum : uint32_t { INTERNAL_LOOPBACK = 5, PCI_LOOPBACK_V2 = 6, ECHO_V2 = 7 };

struct TestRequest {
    uint32_t code;
    uint32_t cycles = 0;
    bool stopOnError = false;
    bool internal = false;
    HBA_NAME destination = {};
    bool infinite = false;
    const char* pattern = nullptr;
    uint8_t lane = 0;
};

// Sends the request that starts a test, and reads the handle of the test. `format` is one of the START formats above.
RM_STATUS startTest(const RequestFormat& format, HBA_NAME host, HBA_NAME port, const TestRequest& test,
                    uint32_t* handle, const char* callerName = __builtin_FUNCTION())
{
    const auto toWireBoolean = [](bool value) { return value ? UINT32_MAX : 0; };  // agents expect 0xFFFFFFFF for true
    char pattern[RM_DIAG_PATTERN_SIZE] = {};
    patternView(test.pattern).copy(pattern, sizeof pattern);

    // Offsets in the payload. The formats above contain the offsets of the port and the host.
    constexpr uint32_t CODE = 4, RECEIVED_HANDLE = 4;
    constexpr uint32_t CYCLES = 8, STOP_ON_ERROR = 12, INTERNAL = 16, DESTINATION = 20, INFINITE = 44, PATTERN = 48;
    // Only START_TEST_ON_LANE has a field for the lane of a trunk. It follows the code of the test, so all further
    // fields have larger offsets.
    constexpr uint32_t LANE = 8;
    const bool hasLane = format.opcode == START_TEST_ON_LANE.opcode;
    const auto afterLane = [hasLane](uint32_t offset) { return hasLane ? offset + sizeof(uint32_t) : offset; };

    Request request(format, host, port, callerName);
    if (hasLane)
        request.writeWord(LANE, test.lane);
    request.writeWord(CODE, test.code)
        .writeWord(afterLane(CYCLES), test.cycles)
        .writeWord(afterLane(STOP_ON_ERROR), toWireBoolean(test.stopOnError))
        .writeWord(afterLane(INTERNAL), toWireBoolean(test.internal))
        .writeName(afterLane(DESTINATION), test.destination)
        .writeWord(afterLane(INFINITE), toWireBoolean(test.infinite))
        .writeBytes(afterLane(PATTERN), pattern, sizeof pattern);
    return request.readWord(RECEIVED_HANDLE, handle);  // also sends the request
}

// The kinds of loopback tests. The index is a value of RM_DIAG_LB_TYPE.
constexpr struct {
    uint32_t code;
    const char* name;
} LOOPBACKS[] = {
    {RM_DIAG_TEST_EXTERNAL_LOOPBACK, "external loopback"},
    {INTERNAL_LOOPBACK, "internal loopback"},
    {RM_DIAG_TEST_DDR_DMA_LOOPBACK, "Host to DDR DMA loopback"},
    {RM_DIAG_TEST_MAC_LOOPBACK, "MAC loopback"},
    {RM_DIAG_TEST_PHY_LOOPBACK, "PHY loopback"},
};

RM_STATUS logAndRejectLoopbackType(RM_DIAG_LB_TYPE type)
{
    LogMessage2(LogFp, "BAD loopback type %d", type);
    return RM_STATUS_ERROR_INVALID_ARG;
}

TestRequest makeLoopbackTestRequest(RM_DIAG_LB_TYPE type, uint32_t cycles, bool stopOnError, bool infinite,
                                    const char* pattern)
{
    return {.code = LOOPBACKS[type].code,
            .cycles = cycles,
            .stopOnError = stopOnError,
            .internal = type == RM_DIAG_LB_INTERNAL,
            .infinite = infinite,
            .pattern = pattern};
}

}  // namespace

// Starts the power-on self test (POST) of the port.
RM_STATUS RRM_DiagRunPOST(HBA_NAME host, HBA_NAME port, uint32_t* handle)
{
    return startTest(START_TEST, host, port, {.code = RM_DIAG_TEST_POST, .cycles = 1}, handle);
}

RM_STATUS RRM_DiagLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                               uint32_t* handle)
{
    return startTest(
        START_TEST, host, port,
        {.code = RM_DIAG_TEST_LOOPBACK, .cycles = cycles, .stopOnError = stopOnError != 0, .internal = internal != 0},
        handle);
}

// Like RRM_DiagLoopBackTest(), but with a pattern to send. `infinite` lets the test run until it is canceled.
RM_STATUS RRM_DiagLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                 uint32_t* handle, int32_t infinite, const char* pattern)
{
    trace(TRACE_ENTRY, "RRM_DiagLoopBackTestV2: calling RRM_DiagLoopBackTestV3");
    const RM_DIAG_LB_TYPE type = internal ? RM_DIAG_LB_INTERNAL : RM_DIAG_LB_EXTERNAL;
    // This function uses only the lowest byte of `infinite`. This is sufficient for the valid values, 0 and 1.
    return RRM_DiagLoopBackTestV3(host, port, type, cycles, stopOnError, handle, uint8_t(infinite), pattern);
}

// Like RRM_DiagLoopBackTestV2(), but for all types of loopback.
RM_STATUS RRM_DiagLoopBackTestV3(HBA_NAME host, HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles,
                                 uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (type >= std::size(LOOPBACKS))
        return logAndRejectLoopbackType(type);
    LogMessage2(LogFp, "%s", LOOPBACKS[type].name);
    return startTest(START_TEST, host, port, makeLoopbackTestRequest(type, cycles, stopOnError, infinite, pattern),
                     handle);
}

RM_STATUS RRM_DiagTrunkedLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                      uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern)
{
    // A single lane supports only these two of the five types.
    const bool isPossibleOnLane = type == RM_DIAG_LB_EXTERNAL || type == RM_DIAG_LB_INTERNAL;
    if (!isPossibleOnLane)
        return logAndRejectLoopbackType(type);
    TestRequest test = makeLoopbackTestRequest(type, cycles, stopOnError, infinite, pattern);
    test.lane = lane;
    return startTest(START_TEST_ON_LANE, host, port, test, handle);
}

RM_STATUS RRM_DiagPciLoopBackTest(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle)
{
    return startTest(START_TEST, host, port,
                     {.code = RM_DIAG_TEST_PCI_LOOPBACK, .cycles = cycles, .stopOnError = stopOnError != 0}, handle);
}

// Like RRM_DiagPciLoopBackTest(), but with a pattern to send, and with an endless mode.
RM_STATUS RRM_DiagPciLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError,
                                    uint32_t* handle, uint8_t infinite, const char* pattern)
{
    const TestRequest test = {.code = PCI_LOOPBACK_V2,
                              .cycles = cycles,
                              .stopOnError = stopOnError != 0,
                              .infinite = infinite != 0,
                              .pattern = pattern};
    return startTest(START_TEST, host, port, test, handle);
}

RM_STATUS RRM_DiagEchoTest(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                           uint32_t* handle)
{
    const TestRequest test = {
        .code = RM_DIAG_TEST_ECHO, .cycles = cycles, .stopOnError = stopOnError != 0, .destination = destination};
    return startTest(START_TEST, host, port, test, handle);
}

// Like RRM_DiagEchoTest(), but with a pattern to send, and with an endless mode.
RM_STATUS RRM_DiagEchoTestV2(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                             uint32_t* handle, int32_t infinite, const char* pattern)
{
    const TestRequest test = {.code = ECHO_V2,
                              .cycles = cycles,
                              .stopOnError = stopOnError != 0,
                              .destination = destination,
                              .infinite = infinite != 0,
                              .pattern = pattern};
    return startTest(START_TEST, host, port, test, handle);
}

RM_STATUS RRM_DiagDPortTest(HBA_NAME host, HBA_NAME port, uint32_t /* unused */, uint32_t* handle)
{
    const RM_STATUS status = startTest(START_DPORT_TEST, host, port, {.code = RM_DIAG_TEST_DPORT, .cycles = 1}, handle);
    // Wait until the test is running. Otherwise, the caller could request its results too early. The pause is not
    // necessary if the test could not be started, but does no harm.
    riz_usleep(DPORT_START_PAUSE);
    return status;
}

// Not supported: this test can only be started for ports of this host (see RmDiag.h).
RM_STATUS RRM_DiagMDIOSelfTest(HBA_NAME, HBA_NAME, uint32_t*)
{
    trace(TRACE_ENTRY, "RRM_DiagMDIOSelfTest:");
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Starts a cable test (TDR, time-domain reflectometry), which runs in the background. RRM_DiagGetResults() reads its
// results. The last parameter of this function has no effect.
RM_STATUS RRM_DiagRunTDR(HBA_NAME host, HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* /* unused */)
{
    return startTest(START_TEST, host, port, {.code = RM_DIAG_TEST_TDR}, handle);
}

// Starts a trace route: the fabric reports through which switches the data to another port travel.
RM_STATUS RRM_DiagRunFTR(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t* handle)
{
    return startTest(START_TEST, host, port, {.code = RM_DIAG_TEST_FTR, .destination = destination}, handle);
}

RM_STATUS RRM_DiagCancelDiagnostic(HBA_NAME host, HBA_NAME port, uint32_t handle)
{
    return Request(CANCEL, host, port).writeWord(FIRST_FIELD, handle).send();
}

// ---- Results

SENT_FIELDS(rm_diag_results, FIELD_RANGE(DiagTest, TrunkLink))
SENT_FIELDS(RM_DPortPhase, FIELD_RANGE(PhaseResult, flags), FIELD_RANGE(PhaseLatency, RemDetErrs))
SENT_FIELDS(_RM_DIAG_RESULTS_DPORT, FIELD(results), FIELD_RANGE(OverallTestResult, NumPhases),
            FIELD_RANGE(RoundTripLatency, LinkDistance), FIELD_RANGE(FrameSize, BuffersRequired), FIELD(phases))
SENT_FIELDS(RM_TraceEntry, FIELD(port), FIELD(value))
SENT_FIELDS(RM_TraceHop, FIELD(entries))

namespace {

// Returns the status of a reply with test results. A busy agent reports this in the reason, and any other error in the
// vendor byte.
RM_STATUS getStatusFromTestResultsReply(const CtExchange& exchange)
{
    return exchange.isRejected() && exchange.reason() == CT_REASON_BUSY ? RM_STATUS_ERROR_HBA_BUSY
                                                                        : exchange.getStatusFromVendorByte();
}

struct ResultsRequest {
    RequestFormat format;
    // True if the agent also sends results while the test is still running.
    bool hasProgress;
    // True only for a trace route: a timeout also counts as a failed connection (see the limits in
    // readTestResultsWithRetries()).
    bool countsTimeoutsAsConnectionFailures = false;
};

constexpr RequestStyle QUERY = {.rule = getStatusFromTestResultsReply, .traceFormats = {.entry = nullptr}};
constexpr RequestStyle DPORT_QUERY = {.rule = getStatusFromTestResultsReply,
                                      .traceFormats = {.entry = nullptr, .failed = "%s failed. Status=%d"}};

constexpr ResultsRequest RESULTS = {.format = {QUERY, 0x128, 128, 160, {}, 60}, .hasProgress = true};
constexpr ResultsRequest DPORT_RESULTS = {.format = {DPORT_QUERY, 0x720, 128, 624, {}, 60}, .hasProgress = false};
constexpr ResultsRequest ROUTE_RESULTS = {
    .format = {QUERY, 0x721, 128, 1056, {}, 60}, .hasProgress = true, .countsTimeoutsAsConnectionFailures = true};

// Reads the results of a test. Repeats the request after a timeout or a failed connection, because a host can be
// unreachable for a moment during a test. decode(ByteReader) returns false if the results are incomplete.
template <typename Decode>
RM_STATUS readTestResultsWithRetries(const ResultsRequest& results, HBA_NAME host, HBA_NAME port, uint32_t handle,
                                     Decode decode, const char* callerName = __builtin_FUNCTION())
{
    constexpr int MAX_TIMEOUTS = 5, MAX_CONNECTION_FAILURES = 10;
    constexpr uint32_t PAUSE_MICROSECONDS = 250'000;
    trace(TRACE_ENTRY, "%s:", callerName);
    int timeouts = 0;            // how often the host received the request, but did not reply in time
    int connectionFailures = 0;  // how often the host could not be reached
    for (;;) {
        Request request(results.format, host, port, callerName);
        const RM_STATUS status = request.writeWord(FIRST_FIELD, handle).send();
        if (status == RM_STATUS_OK)
            return decode(request.readReplyPayloadFrom(FIRST_FIELD)) ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA;
        if (status == RM_STATUS_ERROR_TEST_RUNNING && results.hasProgress)
            decode(request.readReplyPayloadFrom(FIRST_FIELD));  // copies the results so far, if the reply is complete

        if (status == RM_STATUS_ERROR_OOB_TIMEOUT) {
            trace(TRACE_REMOTE, "%s returned RM_STATUS_ERROR_OOB_TIMEOUT, retrying...\n", callerName);
            ++timeouts;
            if (results.countsTimeoutsAsConnectionFailures)  // only for a trace route; the reason is not known
                ++connectionFailures;
            if (timeouts == MAX_TIMEOUTS || connectionFailures == MAX_CONNECTION_FAILURES)
                return status;
        } else if (status == RM_STATUS_ERROR_HOST_UNREACHABLE) {
            ++connectionFailures;
            if (connectionFailures == MAX_CONNECTION_FAILURES)
                return status;
            riz_usleep(PAUSE_MICROSECONDS);
        } else {
            // If the status is negative, only its lowest byte is returned. Programs may depend on this, so keep it.
            return int32_t(status) < 0 ? uint8_t(status) : status;
        }
    }
}

}  // namespace

RM_STATUS RRM_DiagGetResults(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results)
{
    if (!results)
        return RM_STATUS_ERROR_INVALID_ARG;
    return readTestResultsWithRetries(RESULTS, host, port, handle, [&](ByteReader reply) {
        const auto wire = reply.raw<rm_diag_results>();
        if (!reply.ok())
            return false;
        convertRecordByteOrder(results, &wire);
        // For this test, AddlErrInfo is not a number, but four bytes: one for each wire pair of the cable. So the order
        // of its bytes must not be converted.
        if (results->DiagTest == RM_DIAG_TEST_TDR)
            results->AddlErrInfo = wire.AddlErrInfo;
        return true;
    });
}

RM_STATUS RRM_DiagGetResultsDPort(HBA_NAME host, HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results)
{
    if (!results)
        return RM_STATUS_ERROR_INVALID_ARG;
    return readTestResultsWithRetries(DPORT_RESULTS, host, port, handle, [&](ByteReader reply) {
        reply.skip(sizeof(uint32_t));  // an unused word
        auto record = reply.raw<_RM_DIAG_RESULTS_DPORT>();
        if (!reply.ok())
            return false;
        convertRecordByteOrder(&record, &record);
        // Copies only the fields that have a meaning in the results of this test.
        copyDPortResults(results, &record);
        return true;
    });
}

// Reads the results of a trace route, which RRM_DiagRunFTR() has started.
RM_STATUS RRM_DiagGetResultsFTR(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results,
                                _RM_DiagResultsFTR* route)
{
    if (!results || !route)
        return RM_STATUS_ERROR_INVALID_ARG;
    return readTestResultsWithRetries(ROUTE_RESULTS, host, port, handle, [&](ByteReader reply) {
        const auto wire = reply.raw<rm_diag_results>();
        const uint32_t reserved = reply.u32be();
        const uint32_t hops = std::min<uint32_t>(reply.u32be(), TRACE_MAX_HOPS);
        const uint8_t* hop = reply.take(hops * sizeof(RM_TraceHop));
        if (!reply.ok())
            return false;
        convertRecordByteOrder(results, &wire);
        route->reserved = reserved;
        route->HopCount = hops;
        for (size_t i = 0; i < hops; ++i)
            convertFieldsByteOrder(&route->hops[i], hop + i * sizeof(RM_TraceHop), SentFields<RM_TraceHop>::FIELDS);
        return true;
    });
}

// ---- Settings of 10GBASE-T ports

// Sets the nominal velocity of propagation (NVP) in the cable. The cable test uses it to estimate lengths.
RM_STATUS RRM_DiagSetNVP(HBA_NAME host, HBA_NAME port, uint32_t nvp)
{
    return Request(SET_NVP, host, port).writeWord(FIRST_FIELD, nvp).send();
}

// Not supported for ports of remote hosts (see RmDiag.h).
RM_STATUS RRM_SetAdvertisedLineRate(HBA_NAME, HBA_NAME, uint64_t)
{
    trace(TRACE_ENTRY, "RRM_SetAdvertisedLineRate:");
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
