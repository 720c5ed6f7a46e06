// Simulates the configuration commands for the link of a port: registers of the forward error correction (FEC),
// diagnostic state, D_Port test, and trunks.
#include <mutex>

#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/LinkTests.h"
#include "simulation/driverlibrary/config/ConfigResponse.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"

namespace sim {
namespace {

// ---- Registers of the forward error correction

struct FecRegisters {
    uint8_t filled;
    uint64_t uncorrected;
    uint32_t corrected[16];  // a counter for each lane
};

uint8_t readFecRegisters(Port& port, ConfigCommand& command)
{
    constexpr size_t UNCORRECTED = 72, CORRECTED = 80;  // byte offsets in the response
    // Adapters that do not support trunks do not have these registers.
    if (!getAbilities(port).trunks)
        return refuseUnsupported(command);
    constexpr size_t REQUEST_SIZE = 88;
    ByteReader in = makeRequestReader(command, REQUEST_SIZE);
    // In this request, the first byte contains only the number of the port, without the kind of its link.
    const bool isThisPort = isRequestForPort(port, in.u8(), NO_LINK_KIND);
    const bool clear = in.u8() & 1;
    if (!isThisPort || !in.ok())
        return CONFIG_BAD_FIELD;

    FecRegisters& registers = port.record<FecRegisters>("fec registers");
    if (!registers.filled) {
        // The first values are invented. They are all different, so that a test notices if a program confuses two.
        constexpr uint32_t UNCORRECTED_ERRORS = 5, ERRORS_OF_FIRST_LANE = 100;
        registers.filled = 1;
        registers.uncorrected = UNCORRECTED_ERRORS;
        for (uint32_t lane = 0; lane < std::size(registers.corrected); ++lane)
            registers.corrected[lane] = ERRORS_OF_FIRST_LANE + lane;
    }
    std::vector<uint8_t> content(CORRECTED + sizeof registers.corrected);
    storeLe(&content[UNCORRECTED], registers.uncorrected);
    memcpy(&content[CORRECTED], registers.corrected, sizeof registers.corrected);
    if (clear) {
        registers.uncorrected = 0;
        std::fill(std::begin(registers.corrected), std::end(registers.corrected), 0);
    }
    return fillResponse(command, content);
}
const ConfigHandler onFecRegisters(CONFIG_LINK, 0x3F, readFecRegisters);

// ---- Diagnostic state and D_Port test

// Brings the link into the diagnostic state, which a D_Port test needs, or ends this state.
uint8_t setLinkDiagnosticState(Port& port, ConfigCommand& command)
{
    constexpr uint8_t STATE = 1, CHANGE_STATE = 4;  // flags
    constexpr size_t REQUEST_SIZE = 4;
    if (!getAbilities(port).fibreChannel)
        return refuseUnsupported(command);
    ByteReader in = makeRequestReader(command, REQUEST_SIZE);
    const uint8_t flags = in.u8();
    in.skip(1);  // an unused byte
    if (!isRequestForPort(port, in.u8()) || !in.ok())
        return CONFIG_BAD_FIELD;
    if (flags & CHANGE_STATE) {
        LinkTests& tests = getLinkTests(port);
        tests.diagnostics = flags & STATE;
        tests.dport = {};
        updateLinkStateForLinkTests(port);
    }
    return CONFIG_DONE;
}
const ConfigHandler onLinkDiagnostics(CONFIG_FCOE, 0x22, setLinkDiagnosticState);

// Starts or stops a D_Port test, or sets or reports whether the switch controls these tests (dynamic mode).
uint8_t handleDportTestRequest(Port& port, ConfigCommand& command)
{
    enum Mode : uint8_t { SET_DYNAMIC = 1, TEST = 2, QUERY = 3 };
    constexpr uint8_t STOP = 0x01, DYNAMIC = 0x10;                         // flags of the request
    constexpr uint8_t RESPONSE_SUPPORTED = 0x01, RESPONSE_DYNAMIC = 0x02;  // flags of the response
    constexpr size_t REQUEST_SIZE = 20;
    if (!getAbilities(port).fibreChannel)
        return refuseUnsupported(command);
    ByteReader in = makeRequestReader(command, REQUEST_SIZE);
    const uint8_t flags = in.u8();
    in.skip(3);  // unused bytes
    if (!isRequestForPort(port, in.u8()) || !in.ok())
        return CONFIG_BAD_FIELD;

    PortSettings& settings = getPortSettings(port);
    const bool startsTest = !(flags & STOP);
    const int mode = flags >> 1 & 7;  // bits 1 to 3
    switch (mode) {
        case SET_DYNAMIC:
            settings.dynamicDPort = (flags & DYNAMIC) != 0;
            return CONFIG_DONE;
        case TEST:
            // A test can start only while the link is in the diagnostic state.
            if (startsTest && !getLinkTests(port).diagnostics)
                return CONFIG_FAILED;
            getLinkTests(port).dport = {.running = startsTest, .finished = 0, .resultRequests = 0};
            return CONFIG_DONE;
        case QUERY: {
            const uint8_t state = settings.dynamicDPort ? RESPONSE_SUPPORTED | RESPONSE_DYNAMIC : RESPONSE_SUPPORTED;
            return fillResponse(command, {state, 0, 0, 0});
        }
        default:
            return CONFIG_BAD_FIELD;
    }
}
const ConfigHandler onDportMode(CONFIG_FCOE, 0x27, handleDportTestRequest);

// The results of a D_Port test consist of a header, and of a record for each phase of the test.
constexpr size_t DPORT_HEADER_SIZE = 16, DPORT_PHASE_SIZE = 12;

// Writes invented results for a test with this number of phases. If remoteErrors is not 0, the test has failed, and
// each phase 4 reports this number of errors.
void writeDportResults(std::vector<uint8_t>& content, uint8_t phaseCount, uint32_t remoteErrors)
{
    constexpr uint8_t PASSED = 1, FAILED = 2, HAS_ERROR_COUNTERS = 1;
    struct Phase {
        uint8_t result, phase, flags;
        uint32_t latencyOrLocalErrors, remoteErrors;
    };
    const Phase lastPhase =
        remoteErrors ? Phase{FAILED, 4, HAS_ERROR_COUNTERS, 0, remoteErrors} : Phase{PASSED, 4, 0, 60, 0};
    const Phase phases[] = {{PASSED, 1, 0, 12, 0}, {PASSED, 2, 0, 14, 0}, {PASSED, 3, 0, 55, 0}, lastPhase};
    ByteWriter out(content.data(), content.size());
    out.u8(remoteErrors ? FAILED : PASSED);
    out.u8(phaseCount);
    out.u16le(0);
    out.u32le(1200);  // round trip time in ns
    out.u32le(20);    // length of the cable in m
    out.u16le(2112);  // frame size
    out.u16le(8);     // number of buffers
    for (uint8_t i = 0; i < phaseCount; ++i) {
        const Phase& phase = phases[i % std::size(phases)];
        out.u8(phase.result);
        out.u8(phase.phase);
        out.u8(phase.flags);
        out.u8(0);
        out.u32le(phase.latencyOrLocalErrors);
        out.u32le(phase.remoteErrors);
    }
}

// Reports the results of a D_Port test, or CONFIG_BUSY while the test is running. The test ends after "dport-questions"
// requests for its results. It finds no errors, unless the setting "dport-errors" contains their number.
uint8_t readDportResults(Port& port, ConfigCommand& command)
{
    if (!getAbilities(port).fibreChannel)
        return refuseUnsupported(command);
    if (ByteReader in = makeRequestReader(command, 4); !isRequestForPort(port, in.u8()) || !in.ok())
        return CONFIG_BAD_FIELD;
    if (const LinkState link = getLinkStateWithoutTests(port); link == LinkState::Unplugged || link == LinkState::Down)
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_SWITCH);

    auto& test = getLinkTests(port).dport;
    if (test.running && test.resultRequests < port.getNumericSetting("dport-questions", 2)) {
        ++test.resultRequests;
        return CONFIG_BUSY;
    }
    if (test.running)
        test = {.running = 0, .finished = 1, .resultRequests = 0};

    constexpr uint32_t DEFAULT_PHASES = 4;
    const auto phaseCount = static_cast<uint8_t>(port.getNumericSetting("dport-phases", DEFAULT_PHASES));
    std::vector<uint8_t> content(DPORT_HEADER_SIZE + phaseCount * DPORT_PHASE_SIZE);
    if (test.finished)  // if there was no test, the response consists of zeros
        writeDportResults(content, phaseCount, port.getNumericSetting("dport-errors", 0));
    return fillResponse(command, content);
}
const ConfigHandler onDportResults(CONFIG_FCOE, 0x28, readDportResults);

// ---- Trunks

uint8_t setTrunkMode(Port& port, ConfigCommand& command)
{
    const Trunks trunks = getTrunks(port);
    if (!trunks.linkCount)
        return refuseUnsupported(command);
    constexpr size_t REQUEST_SIZE = 12;
    ByteReader in = makeRequestReader(command, REQUEST_SIZE);
    const uint8_t mode = in.u8();
    // Mode 1 needs two links for each port, and mode 2 needs four links.
    constexpr uint8_t TWO_LINKS = 1;
    const int highestMode = trunks.linkCount / 2;
    const size_t portCount = portsOfAdapter(port).size();
    const bool hasTwoLinksPerPort = trunks.linkCount > 2 ? portCount > 1 : portCount == 1;
    if (!in.ok() || mode > highestMode || (mode == TWO_LINKS && !hasTwoLinksPerPort))
        return CONFIG_BAD_FIELD;
    if (mode == trunks.configuredMode)
        return refuse(command, CONFIG_FAILED, ADDITIONAL_ALREADY_SET);
    std::lock_guard lock(firstPortOfAdapter(port));
    getSharedAdapterState(port).trunkMode = mode;
    return CONFIG_DONE;
}
const ConfigHandler onTrunkMode(CONFIG_FCOE, 0x42, setTrunkMode);

}  // namespace
}  // namespace sim
