// Runs the tests of a port of a converged adapter. During a test, other threads can read its results or cancel the test
// (see rmapi/diag/Results.h).
#include <algorithm>
#include <cstring>

#include "common/Bytes.h"
#include "rmapi/cna/mal/MalDiag.h"
#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/diag/Results.h"

// ---- Loopback

namespace {

// The loopback tests. A test runs its cycles in several chunks, and checks before each chunk whether another thread has
// cancelled it.
constexpr struct Loopback {
    RM_DIAG_TEST test;
    const char* name;
    uint8_t mode;        // MalLoopback, or 0 for the test that transfers data only inside the controller
    uint32_t byteCount;  // the size of the data in each cycle
    int cyclesPerChunk;  // run() adds a random number from 0 to 9, so that the chunks have different sizes
} LOOPBACKS[] = {
    {RM_DIAG_TEST_DDR_DMA_LOOPBACK, "HostToDDRDMA", 0, 4096, 500},
    {RM_DIAG_TEST_MAC_LOOPBACK, "MACLoopback", MAL_MAC_LOOPBACK, 4056, 500},
    {RM_DIAG_TEST_PHY_LOOPBACK, "PHYLoopback", MAL_PHY_LOOPBACK, 8192, 2500},
    {RM_DIAG_TEST_EXTERNAL_LOOPBACK, "ExternalLoopback", MAL_EXTERNAL_LOOPBACK, 8192, 2500},
};

constexpr uint32_t CYCLES_PER_BIG_LOOP = 10000;  // an endless test runs this number of cycles again and again

const Loopback* findLoopback(RM_DIAG_TEST test)
{
    const Loopback* found = std::ranges::find(LOOPBACKS, test, &Loopback::test);
    return found == std::end(LOOPBACKS) ? nullptr : found;
}

// Repeats a pattern of one or two characters until it has RM_DIAG_PATTERN_SIZE characters. Longer patterns remain
// unchanged. An empty pattern selects the default pattern.
std::string repeatPatternToFullLength(const std::string& pattern)
{
    constexpr char DEFAULT_PATTERN[] = "12345678";  // has the full length
    constexpr size_t MAX_REPEATED_LENGTH = 2;
    if (pattern.empty())
        return DEFAULT_PATTERN;
    std::string expandedPattern = pattern;
    while (pattern.size() <= MAX_REPEATED_LENGTH && expandedPattern.size() < RM_DIAG_PATTERN_SIZE)
        expandedPattern += pattern;
    return expandedPattern;
}

class LoopbackRun {
public:
    LoopbackRun(const CnaPort& port, const Loopback* kind, uint32_t stopOnErrors, const std::string& pattern,
                rm_diag_results& results)
        : m_port(port),
          m_kind(kind),
          m_stopOnErrors(stopOnErrors),
          m_pattern(repeatPatternToFullLength(pattern)),
          m_results(results)
    {
    }

    void run(uint32_t cycles, bool infinite)
    {
        uint32_t remainingCycles = infinite ? CYCLES_PER_BIG_LOOP : cycles;
        while (remainingCycles > 0 && !isCanceled(m_results)) {
            // An unknown test is refused here, and not before the loop: if no cycle is requested, or the test is
            // already cancelled, `m_results` must not change.
            if (!m_kind) {
                atomicWord(m_results.DiagStatus) = RM_DIAG_STATUS_ERROR_NO_SUCH_TEST;
                ++atomicWord(m_results.CycleErrors);
                return;
            }
            const auto cyclesPerChunk = uint32_t(Convert::GenerateRandomNear(m_kind->cyclesPerChunk));
            const uint32_t cyclesOfChunk = std::min(remainingCycles, cyclesPerChunk);
            remainingCycles -= cyclesOfChunk;
            runTestChunk(cyclesOfChunk);
            countResults(cyclesOfChunk);
            if (m_hasFailed && m_control.StopOnError)
                return;
            if (infinite && remainingCycles == 0) {  // an endless test begins again
                remainingCycles = CYCLES_PER_BIG_LOOP;
                ++m_bigLoops;
            }
        }
    }

    // Returns RM_STATUS_ERROR if a chunk has failed, or if no chunk has run.
    RM_STATUS status() const
    {
        const bool hasRun = m_control.RunTest != 0;  // the first chunk sets RunTest to 1, and it remains 1
        return hasRun && !m_hasFailed ? RM_STATUS_OK : RM_STATUS_ERROR;
    }

    void log(HBAFeatureLogFile* log) const
    {
        const rm_diag_results results = copyResults(m_results);
        if (results.DiagState == RM_DIAG_STATE_CANCELING)
            logEntry(log, "[CNALoopback]pResults->DiagState == RM_DIAG_STATE_CANCELING. Canceling test...");
        // clang-format off
        logEntry(log, "[CNALoopback] returnStat= ", m_lastStatus, " .rmStatus= ", status(),
                 " .BigLoopCount=", m_bigLoops,
                 "\n\n   DIZA_DiagCtl.ComplCycles=", m_control.ComplCycles,
                 "\n   DIZA_DiagCtl.ErrorCycles=", m_control.ErrorCycles,
                 "\n   DIZA_DiagCtl.DataMiscompares=", m_control.DataMiscompares,
                 "\n   DIZA_DiagCtl.RecvErrors=", m_control.RecvErrors,
                 "\n   DIZA_DiagCtl.XmitErrors=", m_control.XmitErrors,
                 "\n   DIZA_DiagCtl.ByteCount=", m_control.ByteCount,
                 "\n   DIZA_DiagCtl.TestPattern=", m_control.TestPattern,
                 "\n   DIZA_DiagCtl.LBTest=", Convert::toString(m_control.LBTest),
                 "\n   DIZA_DiagCtl.RunTest=", Convert::toString(m_control.RunTest));
        logEntry(log, "   pResults->DiagStatus=", results.DiagStatus,
                 "\n   pResults->DiagState=", results.DiagState,
                 "\n   pResults->DiagTest=", results.DiagTest,
                 "\n   pResults->ComplCycles=", results.ComplCycles,
                 "\n   pResults->CycleErrors=", results.CycleErrors,
                 "\n   pResults->DataMiscompares=", results.DataMiscompares,
                 "\n   pResults->RecvErrors=", results.RecvErrors,
                 "\n   pResults->XmitErrors=", results.XmitErrors,
                 "\n   pResults->AddlErrInfo=", results.AddlErrInfo,
                 "\n   pResults->TimeToExecute=", results.TimeToExecute);
        // clang-format on
    }

private:
    void runTestChunk(uint32_t cycles)
    {
        m_control.RunTest = 1;
        m_control.StopOnError = uint8_t(m_stopOnErrors);
        m_control.LBTest = m_kind->mode;
        copyText(m_control.TestPattern, m_pattern);
        m_control.ByteCount = m_kind->byteCount;
        m_control.NumCycles = cycles;
        const int32_t controller = m_port.m_pAdapter->GetHandle();
        const auto number = uint8_t(copyUnderLock(m_port.m_pAdapter, m_port.m_PortNumber));
        m_lastStatus = m_kind->mode ? RunNUVINWLoopbackTest(controller, number, &m_control)
                                    : RunDIZADmaTest(controller, &m_control);
    }

    // The service does not report how many cycles of a chunk have failed. So the first failed chunk counts as `cycles`
    // errors, unless the test stops at errors. Each later failed chunk counts as one error. The reason for this
    // difference is not known.
    void countResults(uint32_t cycles)
    {
        const auto errors = atomicWord(m_results.CycleErrors);
        const bool isFirstFailure = errors == 0;
        const bool countsAllCycles = isFirstFailure && !m_stopOnErrors;
        if (m_lastStatus == RM_STATUS_OK)
            atomicWord(m_results.ComplCycles) += cycles;
        else
            errors += countsAllCycles ? cycles : 1;

        // At present, the next four additions have no effect: the service does not report these numbers, so they are 0.
        errors += m_control.ErrorCycles;
        atomicWord(m_results.DataMiscompares) += m_control.DataMiscompares;
        atomicWord(m_results.RecvErrors) += m_control.RecvErrors;
        atomicWord(m_results.XmitErrors) += m_control.XmitErrors;
        if (!m_hasFailed)  // keep the status of the first failure
            atomicWord(m_results.DiagStatus) = getDiagStatus();
        m_hasFailed |= m_lastStatus != RM_STATUS_OK;
    }

    RM_DiagStatus getDiagStatus() const
    {
        if (m_lastStatus == RM_STATUS_OK)
            return RM_DIAG_STATUS_OK;
        if (m_control.RecvErrors || m_control.DataMiscompares)
            return RM_DIAG_STATUS_ERROR_MISCOMPARE;
        return m_control.XmitErrors ? RM_DIAG_STATUS_ERROR_TRANSMIT : RM_DIAG_STATUS_ERROR;
    }

    const CnaPort& m_port;
    const Loopback* const m_kind;  // null if the caller has requested an unknown test
    const uint32_t m_stopOnErrors;
    const std::string m_pattern;
    rm_diag_results& m_results;
    DIZA_DiagCtl m_control{};
    RM_STATUS m_lastStatus = RM_STATUS_OK;
    bool m_hasFailed = false;
    uint32_t m_bigLoops = 0;
};

}  // namespace

RM_STATUS CnaPort::CNALoopback(RM_DIAG_TEST test, uint32_t cycles, uint32_t stopOnErrors, uint32_t infinite,
                               const char* pattern, rm_diag_results* results)
{
    if (!results || !pattern)
        return RM_STATUS_ERROR;
    const Loopback* kind = findLoopback(test);
    const std::string givenPattern(pattern, strnlen(pattern, RM_DIAG_PATTERN_SIZE));
    const HBA_NAME wwpn = copyUnderLock(m_pAdapter, m_FCoEWWPN);
    logComment(m_pLog, "CNALoopback. TestType= ", int(test), "(", kind ? kind->name : "Unknown", ")",
               " .Time: ", HBAFeatureLogFile::todayDate());
    logEntry(m_pLog, "[CNALoopback] ObjectPort/MAC: ", Convert::toString(&wwpn), "\n   bcTag=0x",
             formatHexNumber(m_pAdapter->GetHandle()), " , portTag=0x", formatHexNumber(m_PortTag),
             "\n   NumCycles=", cycles, " ,StopOnErrors=", stopOnErrors, " ,Infinite=", infinite,
             " ,Pattern=", givenPattern);

    // If another thread has already cancelled the test, do not overwrite the state RM_DIAG_STATE_CANCELING.
    if (const uint32_t state = atomicWord(results->DiagState); state != RM_DIAG_STATE_CANCELING)
        compareAndSetTestState(*results, state, RM_DIAG_STATE_RUNNING);
    LoopbackRun loopback(*this, kind, stopOnErrors, givenPattern, *results);
    loopback.run(cycles, infinite != 0);
    loopback.log(m_pLog);
    return loopback.status();
}

// ---- Twisted-pair ports

static uint32_t convertSelfTestResultToDiagStatus(uint32_t result)
{
    // The results that the port can report, and the matching values of rm_diag_results::DiagStatus. The meaning of the
    // failures 1 and 4 is unknown, so RmDiag.h has no names for their statuses.
    constexpr std::pair<uint32_t, uint32_t> STATUSES[] = {{0, RM_DIAG_STATUS_OK}, {1, 22}, {4, 21}};
    for (const auto& [knownResult, status] : STATUSES)
        if (result == knownResult)
            return status;
    return RM_DIAG_STATUS_ERROR;
}

RM_STATUS CnaPort::CNAMDIOSelfTest(rm_diag_results* results)
{
    atomicWord(results->DiagStatus) = RM_DIAG_STATUS_ERROR;
    logEntry(m_pLog, "PhysicalPort::CNAMDIOSelfTest(): executing...");
    uint32_t result = 0;
    if (const RM_STATUS failed = RunMDIOSelfTest(GetHandle(), &result))
        return failed;
    atomicWord(results->DiagStatus) = convertSelfTestResultToDiagStatus(result);
    return RM_STATUS_OK;
}

// Tests the cable of a twisted-pair port. "TDR" stands for time-domain reflectometry.
RM_STATUS CnaPort::CNATDRTest(rm_diag_results* results, _RM_TDR_RESULTS* tdr)
{
    if (!tdr)
        return RM_STATUS_ERROR;
    logEntry(m_pLog, "PortDiscoConfig::CNATDRTest(): executing...");
    *tdr = {};
    atomicWord(results->DiagStatus) = RM_DIAG_STATUS_ERROR;
    Mal10GBaseTTdrResult cable{};
    if (const RM_STATUS failed =
            LogIfFailed(RunTDRTest(GetHandle(), &cable), "PortDiscoConfig::CNATDRTest(): RunTDRTest() returned "))
        return failed;

    *tdr = {{uint8_t(cable.PairAResult), uint8_t(cable.PairBResult), uint8_t(cable.PairCResult),
             uint8_t(cable.PairDResult)},
            {cable.PairALengthEstimation, cable.PairBLengthEstimation, cable.PairCLengthEstimation,
             cable.PairDLengthEstimation}};
    // Some callers only use `results`, which has no members for a cable. So its last members contain the data of the
    // four pairs. Other threads may read `results` during the test, but not `tdr`.
    atomicWord(results->AddlErrInfo) = loadLe<uint32_t>(tdr->results);
    atomicWord(results->CycleErrors) = tdr->lengths[0];
    atomicWord(results->XmitErrors) = tdr->lengths[1];
    atomicWord(results->RecvErrors) = tdr->lengths[2];
    atomicWord(results->DataMiscompares) = tdr->lengths[3];
    atomicWord(results->DiagStatus) = RM_DIAG_STATUS_OK;
    return RM_STATUS_OK;
}
