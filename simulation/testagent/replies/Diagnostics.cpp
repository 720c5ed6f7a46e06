// Requests for diagnostic tests, for diagnostic data that can be read without a test, and for the beacon.
#include <cstring>

#include "RmDiag.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// Writes `count` numbers of 32 bits, one after the other.
static void writeWords(Reply& reply, size_t offset, const void* words, size_t count)
{
    for (size_t i = 0; i < count; ++i) {
        uint32_t word;
        memcpy(&word, static_cast<const uint8_t*>(words) + 4 * i, sizeof word);
        reply.writeNumber(offset + 4 * i, word);
    }
}

// ---- Start a test

// These codes of tests occur only in requests. They start newer functions, which also have a data pattern and can run
// endlessly. All other codes are values of RM_DIAG_TEST.
static constexpr uint32_t INTERNAL_LOOPBACK_V2 = 5, PCI_LOOPBACK_V2 = 6, ECHO_V2 = 7;

static RM_STATUS startTest(const Request& request, uint32_t* handle)
{
    constexpr uint32_t UNUSED = 0;
    const uint32_t code = request.number(4), cycles = request.number(8);
    const bool stopOnError = request.number(12), isInternal = request.number(16);
    const HBA_NAME destination = request.name(20), port = request.name(28);
    const bool isInfinite = request.number(44);
    const std::string patternText = request.text(48, 8);
    const char* pattern = patternText.c_str();
    const auto startLoopback = [&](uint32_t type) {
        return LRM_DiagLoopBackTestV3(port, type, cycles, stopOnError, handle, isInfinite, pattern);
    };
    switch (code) {
        case RM_DIAG_TEST_POST:
            return LRM_DiagRunPOST(port, handle);
        case RM_DIAG_TEST_LOOPBACK:
            return LRM_DiagLoopBackTest(port, isInternal, cycles, stopOnError, handle);
        case RM_DIAG_TEST_PCI_LOOPBACK:
            return LRM_DiagPciLoopBackTest(port, cycles, stopOnError, handle);
        case RM_DIAG_TEST_ECHO:
            return LRM_DiagEchoTest(port, destination, cycles, stopOnError, handle);
        case INTERNAL_LOOPBACK_V2:
            return startLoopback(RM_DIAG_LB_INTERNAL);
        case PCI_LOOPBACK_V2:
            return LRM_DiagPciLoopBackTestV2(port, cycles, stopOnError, handle, isInfinite, pattern);
        case ECHO_V2:
            return LRM_DiagEchoTestV2(port, destination, cycles, stopOnError, handle, isInfinite, pattern);
        case RM_DIAG_TEST_DDR_DMA_LOOPBACK:
            return startLoopback(RM_DIAG_LB_DDR_DMA);
        case RM_DIAG_TEST_MAC_LOOPBACK:
            return startLoopback(RM_DIAG_LB_MAC);
        case RM_DIAG_TEST_PHY_LOOPBACK:
            return startLoopback(RM_DIAG_LB_PHY);
        case RM_DIAG_TEST_EXTERNAL_LOOPBACK:
            return startLoopback(RM_DIAG_LB_EXTERNAL);
        case RM_DIAG_TEST_TDR:
            return LRM_DiagRunTDR(port, handle, nullptr);
        case RM_DIAG_TEST_DPORT:
            return LRM_DiagDPortTest(port, UNUSED, handle);
        case RM_DIAG_TEST_FTR:
            return LRM_DiagRunFTR(port, destination, handle);
        default:
            return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
}

// Request 0x125: byte 4 contains the code of the test. The reply contains the handle of the test at byte 4.
static void startTestAndReplyHandle(const Request& request, Reply& reply)
{
    uint32_t handle;
    const RM_STATUS status = startTest(request, &handle);
    if (!reply.refuseOnFailure(status))
        reply.writeNumber(4, handle);
}
static const Handler startHandler(0x125, startTestAndReplyHandle);

// Request 0x131 starts a loopback test on one lane of a trunk. Byte 8 contains the lane.
static void startLoopbackOnLane(const Request& request, Reply& reply)
{
    const uint8_t type = request.number(4) == INTERNAL_LOOPBACK_V2 ? RM_DIAG_LB_INTERNAL : RM_DIAG_LB_EXTERNAL;
    const auto lane = uint8_t(request.number(8));
    const uint32_t cycles = request.number(12);
    const bool stopOnError = request.number(16) != 0, isInfinite = request.number(48) != 0;
    const std::string pattern = request.text(52, 8);
    uint32_t handle;
    const RM_STATUS status = LRM_DiagTrunkedLoopBackTest(request.name(32), type, lane, cycles, stopOnError, &handle,
                                                         isInfinite, pattern.c_str());
    if (!reply.refuseOnFailure(status))
        reply.writeNumber(4, handle);
}
static const Handler startOnLaneHandler(0x131, startLoopbackOnLane);

// ---- Requests about a running or finished test. The handle of the test is at byte 4, the port at byte 8.

// Refuses the request if `status` is a failure. Returns whether the reply contains results. While a test is running,
// the request is refused with RM_STATUS_ERROR_TEST_RUNNING, but the reply contains the results so far.
static bool replyTestStatusAndCheckForResults(Reply& reply, RM_STATUS status)
{
    const bool isRefused = reply.refuseOnFailure(status);
    return !isRefused || status == RM_STATUS_ERROR_TEST_RUNNING;
}

// Request 0x128: the results are twelve words from byte 4 on. For a cable test (TDR), the seventh word consists of four
// single bytes, so its byte order is not converted.
static void replyTestResults(const Request& request, Reply& reply)
{
    rm_diag_results results;
    if (!replyTestStatusAndCheckForResults(reply, LRM_DiagGetResults(request.name(8), request.number(4), &results)))
        return;
    writeWords(reply, 4, &results, 12);
    if (results.DiagTest == RM_DIAG_TEST_TDR)
        reply.writeBytes(28, &results.AddlErrInfo, 4);
}
static const Handler resultsHandler(0x128, replyTestResults);

// Request 0x720: the reply contains a record _RM_DIAG_RESULTS_DPORT (see RmDiag.h) of 512 bytes at byte 8.
static void replyDPortResults(const Request& request, Reply& reply)
{
    _RM_DIAG_RESULTS_DPORT record{};
    if (reply.refuseOnFailure(LRM_DiagGetResultsDPort(request.name(8), request.number(4), &record)))
        return;
    constexpr size_t USED_RESULTS = 11;  // the last word of rm_diag_results, TrunkLink, has no meaning for this test
    writeWords(reply, 8, &record.results, USED_RESULTS);
    reply.writeNumber(56, uint32_t(record.OverallTestResult) << 24 | uint32_t(record.NumPhases) << 16);
    reply.writeNumber(60, record.RoundTripLatency);
    reply.writeNumber(64, record.LinkDistance);
    reply.writeNumber(68, uint32_t(record.FrameSize) << 16 | record.BuffersRequired);
    for (size_t i = 0; i < record.NumPhases; ++i) {
        const RM_DPortPhase& phase = record.phases[i];
        const size_t entry = 72 + 12 * i;
        reply.writeNumber(entry,
                          uint32_t(phase.PhaseResult) << 24 | uint32_t(phase.Phase) << 16 | uint32_t(phase.flags) << 8);
        reply.writeNumber(entry + 4, phase.PhaseLatency);
        reply.writeNumber(entry + 8, phase.RemDetErrs);
    }
    constexpr size_t LAST_WORD = 516;  // reserved; writing it makes the reply long enough for the whole record
    reply.writeNumber(LAST_WORD, 0);
}
static const Handler dportResultsHandler(0x720, replyDPortResults);

// Request 0x721: the results begin with the same twelve words as for other tests. Each hop has 44 bytes: three entries
// of 12 bytes, and 8 reserved bytes.
static void replyTraceRouteResults(const Request& request, Reply& reply)
{
    rm_diag_results results;
    _RM_DiagResultsFTR route;
    if (!replyTestStatusAndCheckForResults(reply,
                                           LRM_DiagGetResultsFTR(request.name(8), request.number(4), &results, &route)))
        return;
    writeWords(reply, 4, &results, 12);
    reply.writeNumber(52, route.reserved);
    reply.writeCount(56, route.HopCount);
    for (size_t hop = 0; hop < route.HopCount; ++hop) {
        for (size_t i = 0; i < 3; ++i) {
            const size_t entry = 60 + 44 * hop + 12 * i;
            reply.writeBytes(entry, &route.hops[hop].entries[i].port, 8);
            reply.writeNumber(entry + 8, route.hops[hop].entries[i].value);
        }
    }
    constexpr size_t LAST_WORD = 944;  // reserved; writing it makes the reply long enough for all 20 hops
    reply.writeNumber(LAST_WORD, 0);
}
static const Handler routeHandler(0x721, replyTraceRouteResults);

static void cancelTest(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_DiagCancelDiagnostic(request.name(8), request.number(4)));
}
static const Handler cancelHandler(0x129, cancelTest);

// Request 0x11E sets the propagation velocity that the cable test uses. The velocity is at byte 4, the port at byte 8.
static void setCableSignalVelocity(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_DiagSetNVP(request.name(8), request.number(4)));
}
static const Handler velocityHandler(0x11E, setCableSignalVelocity);

// ---- Data that can be read without a test. Unless a comment says otherwise, byte 4 of the request contains the port.
// The data begin at byte 4 of the reply.

// Request 0x188: the port is at byte 12. Byte 8 contains the number of bytes to read. If it is above 256, the reply
// also contains the first 60 bytes of the extended registers.
static void replyPciRegisters(const Request& request, Reply& reply)
{
    RM_PCI_REGISTERS conventional;
    RM_PCI_REGISTERS_V2 express{};
    if (request.number(8) <= 256) {
        if (!reply.refuseOnFailure(LRM_DiagReadPCIRegisters(request.name(12), &conventional)))
            writeWords(reply, 4, conventional.words, std::size(conventional.words));
    } else if (!reply.refuseOnFailure(LRM_DiagReadPCIRegistersV2(request.name(12), &express))) {
        writeWords(reply, 4, express.words, std::size(express.words));
    }
}
static const Handler registersHandler(0x188, replyPciRegisters);

// Request 0x189 lists the programs in the flash of an adapter. The reply contains their number, and always 64 entries
// of 100 bytes.
static void listProgramsInFlash(const Request& request, Reply& reply)
{
    RM_FLASHLOADLIST_PARAMS list{};
    if (reply.refuseOnFailure(LRM_DiagGetLoadListParams(request.name(4), &list)))
        return;
    reply.writeCount(4, list.count);
    size_t offset = 8;
    for (const RM_FLASHLOADLIST_ENTRY& entry : list.entries) {
        writeWords(reply, offset, entry.words, 4);
        writeWords(reply, offset + 16, entry.programId, 2);
        reply.writeBytes(offset + 24, entry.description, 24);
        reply.writeNumber(offset + 48, entry.isWakeupImage);
        reply.writeBytes(offset + 52, entry.type, 24);
        reply.writeBytes(offset + 76, entry.revision, 24);
        offset += 100;
    }
}
static const Handler loadListHandler(0x189, listProgramsInFlash);

// Request 0x184 reads which programs the adapter loads when it starts. The reply contains sixteen words, see
// RM_WAKEUP_PARAMS.
static void replyProgramsLoadedAtAdapterStart(const Request& request, Reply& reply)
{
    RM_WAKEUP_PARAMS params;
    const RM_STATUS status = LRM_DiagGetWakeupParams(request.name(4), &params);
    if (!reply.refuseOnFailure(status))
        writeWords(reply, 4, &params, 16);
}
static const Handler wakeupHandler(0x184, replyProgramsLoadedAtAdapterStart);

// Request 0x185: the reply contains the number of entries, and always 128 words. The lowest byte of a word contains
// the kind of the entry, the next byte the address.
static void replyLoopMap(const Request& request, Reply& reply)
{
    _RM_LOOPMAP map{};
    if (reply.refuseOnFailure(LRM_DiagGetLoopMap(request.name(4), &map)))
        return;
    reply.writeCount(4, map.count);
    for (size_t i = 0; i < 128; ++i)
        reply.writeNumber(8 + 4 * i, uint32_t(map.entries[i].alpa) << 8 | map.entries[i].kind);
}
static const Handler loopMapHandler(0x185, replyLoopMap);

// ---- Beacon

static void replyBeaconState(const Request& request, Reply& reply)
{
    RM_BEACON_STATE state;
    const RM_STATUS status = LRM_DiagBeaconState(request.name(4), &state);
    if (!reply.refuseOnFailure(status))
        reply.writeNumber(4, state);
}
static const Handler beaconStateHandler(0x186, replyBeaconState);

// Request 0x187: the new state is at byte 4, the port at byte 8.
static void setBeacon(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_DiagBeacon(request.name(8), request.number(4)));
}
static const Handler beaconHandler(0x187, setBeacon);

// Request 0x207: the new state is at byte 4, the port at byte 8, and the duration in seconds at byte 24. State and
// duration are little-endian.
static void setTimedBeacon(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(
        LRM_DiagBeaconV2(request.name(8), request.byte(4), uint16_t(request.byte(25) << 8 | request.byte(24))));
}
static const Handler timedBeaconHandler(0x207, setTimedBeacon);

}  // namespace agent
