// Diagnostic tests, the reads that need none, and the beacon.
#include <cstring>

#include "RmDiag.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// Writes numbers of 32 bits, one after the other.
static void putWords(Reply& reply, size_t offset, const void* words, size_t count)
{
    for (size_t i = 0; i < count; ++i) {
        uint32_t word;
        memcpy(&word, static_cast<const uint8_t*>(words) + 4 * i, sizeof word);
        reply.number(offset + 4 * i, word);
    }
}

// ---- Starts

static RM_STATUS startTest(const Request& request, uint32_t* handle)
{
    const HBA_NAME destination = request.name(20), port = request.name(28);
    const uint32_t code = request.number(4), cycles = request.number(8);
    const bool stop = request.number(12), internal = request.number(16), infinite = request.number(44);
    const std::string text = request.text(48, 8);
    const char* pattern = text.c_str();
    const auto loopback = [&](uint32_t type) {
        return LRM_DiagLoopBackTestV3(port, type, cycles, stop, handle, infinite, pattern);
    };
    switch (code) {
        case 1:
            return LRM_DiagRunPOST(port, handle);
        case 2:
            return LRM_DiagLoopBackTest(port, internal, cycles, stop, handle);
        case 3:
            return LRM_DiagPciLoopBackTest(port, cycles, stop, handle);
        case 4:
            return LRM_DiagEchoTest(port, destination, cycles, stop, handle);
        case 5:
            return loopback(RM_DIAG_LB_INTERNAL);
        case 6:
            return LRM_DiagPciLoopBackTestV2(port, cycles, stop, handle, infinite, pattern);
        case 7:
            return LRM_DiagEchoTestV2(port, destination, cycles, stop, handle, infinite, pattern);
        case 8:
            return loopback(RM_DIAG_LB_DDR_DMA);
        case 9:
            return loopback(RM_DIAG_LB_MAC);
        case 10:
            return loopback(RM_DIAG_LB_PHY);
        case 11:
            return loopback(RM_DIAG_LB_EXTERNAL);
        case 13:
            return LRM_DiagRunTDR(port, handle, nullptr);
        case 15:
            return LRM_DiagDPortTest(port, 0, handle);
        case 16:
            return LRM_DiagRunFTR(port, destination, handle);
        default:
            return RM_STATUS_ERROR_NOT_SUPPORTED;
    }
}

// 0x125: which test at byte 4; its handle goes back at byte 4.
static void start(const Request& request, Reply& reply)
{
    if (uint32_t handle; !reply.refuseOnFailure(startTest(request, &handle)))
        reply.number(4, handle);
}
static const Handler startHandler(0x125, start);

// 0x131: a loopback on the lane at byte 8.
static void startOnLane(const Request& request, Reply& reply)
{
    const uint8_t type = request.number(4) == 5 ? RM_DIAG_LB_INTERNAL : RM_DIAG_LB_EXTERNAL;
    uint32_t handle;
    if (!reply.refuseOnFailure(LRM_DiagTrunkedLoopBackTest(request.name(32), type, uint8_t(request.number(8)),
                                                           request.number(12), request.number(16) != 0, &handle,
                                                           request.number(48) != 0, request.text(52, 8).c_str())))
        reply.number(4, handle);
}
static const Handler startOnLaneHandler(0x131, startOnLane);

// ---- By the handle at byte 4, of the port at byte 8

// A test that still runs is told by a refusal, which has the record all the same.
static bool tellsResults(Reply& reply, RM_STATUS status)
{
    return !reply.refuseOnFailure(status) || status == RM_STATUS_ERROR_TEST_RUNNING;
}

// 0x128: twelve words from byte 4. The seventh of a cable test is four bytes.
static void tellResults(const Request& request, Reply& reply)
{
    rm_diag_results results;
    if (!tellsResults(reply, LRM_DiagGetResults(request.name(8), request.number(4), &results)))
        return;
    putWords(reply, 4, &results, 12);
    if (results.DiagTest == RM_DIAG_TEST_TDR)
        reply.bytes(28, &results.AddlErrInfo, 4);
}
static const Handler resultsHandler(0x128, tellResults);

// 0x720: 512 bytes from byte 8.
static void tellDPortResults(const Request& request, Reply& reply)
{
    _RM_DIAG_RESULTS_DPORT record{};
    if (reply.refuseOnFailure(LRM_DiagGetResultsDPort(request.name(8), request.number(4), &record)))
        return;
    putWords(reply, 8, &record.results, 11);
    reply.number(56, uint32_t(record.OverallTestResult) << 24 | uint32_t(record.NumPhases) << 16);
    reply.number(60, record.RoundTripLatency);
    reply.number(64, record.LinkDistance);
    reply.number(68, uint32_t(record.FrameSize) << 16 | record.BuffersRequired);
    for (size_t i = 0; i < record.NumPhases; ++i) {
        const RM_DPortPhase& phase = record.phases[i];
        reply.number(72 + 12 * i,
                     uint32_t(phase.PhaseResult) << 24 | uint32_t(phase.Phase) << 16 | uint32_t(phase.flags) << 8);
        reply.number(76 + 12 * i, phase.PhaseLatency);
        reply.number(80 + 12 * i, phase.RemDetErrs);
    }
    reply.number(516, 0);
}
static const Handler dportResultsHandler(0x720, tellDPortResults);

// 0x721: the twelve words, the number of hops at byte 56, and from byte 60 hops of 44 bytes.
static void tellRoute(const Request& request, Reply& reply)
{
    rm_diag_results results;
    _RM_DiagResultsFTR route;
    if (!tellsResults(reply, LRM_DiagGetResultsFTR(request.name(8), request.number(4), &results, &route)))
        return;
    putWords(reply, 4, &results, 12);
    reply.number(52, route.reserved);
    reply.count(56, route.HopCount);
    for (size_t hop = 0; hop < route.HopCount; ++hop) {
        for (size_t i = 0; i < 3; ++i) {
            reply.bytes(60 + 44 * hop + 12 * i, &route.hops[hop].entries[i].port, 8);
            reply.number(68 + 44 * hop + 12 * i, route.hops[hop].entries[i].value);
        }
    }
    reply.number(944, 0);
}
static const Handler routeHandler(0x721, tellRoute);

static void cancel(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_DiagCancelDiagnostic(request.name(8), request.number(4)));
}
static const Handler cancelHandler(0x129, cancel);

// 0x11E: the velocity in place of a handle.
static void setVelocity(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_DiagSetNVP(request.name(8), request.number(4)));
}
static const Handler velocityHandler(0x11E, setVelocity);

// ---- Reads: the port stands at byte 4, the answer from byte 4

// 0x188: the length at byte 8, the port at 12.
static void tellRegisters(const Request& request, Reply& reply)
{
    RM_PCI_REGISTERS conventional;
    RM_PCI_REGISTERS_V2 express{};
    if (request.number(8) <= 256) {
        if (!reply.refuseOnFailure(LRM_DiagReadPCIRegisters(request.name(12), &conventional)))
            putWords(reply, 4, conventional.words, 64);
    } else if (!reply.refuseOnFailure(LRM_DiagReadPCIRegistersV2(request.name(12), &express))) {
        putWords(reply, 4, express.words, 79);
    }
}
static const Handler registersHandler(0x188, tellRegisters);

// 0x189: a count, and 64 places of 100 bytes.
static void tellLoadList(const Request& request, Reply& reply)
{
    RM_FLASHLOADLIST_PARAMS list{};
    if (reply.refuseOnFailure(LRM_DiagGetLoadListParams(request.name(4), &list)))
        return;
    reply.count(4, list.count);
    size_t offset = 8;
    for (const RM_FLASHLOADLIST_ENTRY& entry : list.entries) {
        putWords(reply, offset, entry.words, 4);
        putWords(reply, offset + 16, entry.programId, 2);
        reply.bytes(offset + 24, entry.description, 24);
        reply.number(offset + 48, entry.isWakeupImage);
        reply.bytes(offset + 52, entry.type, 24);
        reply.bytes(offset + 76, entry.revision, 24);
        offset += 100;
    }
}
static const Handler loadListHandler(0x189, tellLoadList);

// 0x184: sixteen words.
static void tellWakeup(const Request& request, Reply& reply)
{
    if (RM_WAKEUP_PARAMS params; !reply.refuseOnFailure(LRM_DiagGetWakeupParams(request.name(4), &params)))
        putWords(reply, 4, &params, 16);
}
static const Handler wakeupHandler(0x184, tellWakeup);

// 0x185: a count, and 128 words with the kind in their lowest byte and the address above it.
static void tellLoopMap(const Request& request, Reply& reply)
{
    _RM_LOOPMAP map{};
    if (reply.refuseOnFailure(LRM_DiagGetLoopMap(request.name(4), &map)))
        return;
    reply.count(4, map.count);
    for (size_t i = 0; i < 128; ++i)
        reply.number(8 + 4 * i, uint32_t(map.entries[i].alpa) << 8 | map.entries[i].kind);
}
static const Handler loopMapHandler(0x185, tellLoopMap);

// ---- Beacon

static void tellBeacon(const Request& request, Reply& reply)
{
    if (RM_BEACON_STATE state; !reply.refuseOnFailure(LRM_DiagBeaconState(request.name(4), &state)))
        reply.number(4, state);
}
static const Handler beaconStateHandler(0x186, tellBeacon);

// 0x187: the state at byte 4, the port at 8.
static void setBeacon(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_DiagBeacon(request.name(8), request.number(4)));
}
static const Handler beaconHandler(0x187, setBeacon);

// 0x207: the same with seconds at byte 24; both numbers come with their lowest byte first.
static void setTimedBeacon(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(
        LRM_DiagBeaconV2(request.name(8), request.byte(4), uint16_t(request.byte(25) << 8 | request.byte(24))));
}
static const Handler timedBeaconHandler(0x207, setTimedBeacon);

}  // namespace agent
