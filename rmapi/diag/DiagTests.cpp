#include "rmapi/diag/DiagTests.h"

#include <sys/time.h>

#include <algorithm>

#include "common/Settings.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/diag/Results.h"
#include "rmapi/diag/Runs.h"
#include "rmapi/firmware/Download.h"

static int64_t readClockMs()
{
    timeval now;
    return gettimeofday(&now, nullptr) == 0 ? int64_t(now.tv_sec) * 1000 + now.tv_usec / 1000 : 0;
}

CRizElapsedTime::CRizElapsedTime() : m_start(readClockMs()) {}

int64_t CRizElapsedTime::GetElapsedTime() const
{
    return std::max<int64_t>(readClockMs() - m_start, 0);
}

// ---- Functions of all tests

CRizDiagBase::CRizDiagBase(RM_DIAG_TEST kind, HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint8_t infinite,
                           const char* pattern)
    : m_port(port),
      m_cycles(cycles),
      m_stopOnError(stopOnError),
      m_infinite(infinite),
      m_results{.DiagTest = kind, .DiagState = RM_DIAG_STATE_WAITING, .RequestedCycles = cycles}
{
    patternView(pattern).copy(m_pattern, RM_DIAG_PATTERN_SIZE);
}

void CRizDiagBase::SetRunningState()
{
    atomicWord(m_results.DiagState) = RM_DIAG_STATE_RUNNING;
}

// Runs the test, and stores its duration and its final state.
void CRizDiagBase::Run()
{
    const CRizElapsedTime time;
    PerformTest();
    atomicWord(m_results.TimeToExecute) = uint32_t(time.GetElapsedTime());
    SetCanceledOrCompleteState();
}

// Changes the state to RM_DIAG_STATE_CANCELED if the test was canceled, and otherwise to RM_DIAG_STATE_COMPLETE.
void CRizDiagBase::SetCanceledOrCompleteState()
{
    // If another thread changes the state after State() has read it, changeState() fails, and the loop tries again.
    bool isChanged = false;
    while (!isChanged) {
        const uint32_t state = State();
        const uint32_t endState = state == RM_DIAG_STATE_CANCELING ? RM_DIAG_STATE_CANCELED : RM_DIAG_STATE_COMPLETE;
        isChanged = compareAndSetTestState(m_results, state, endState);
    }
}

int CRizDiagBase::Cancel()
{
    for (const uint32_t state : {RM_DIAG_STATE_RUNNING, RM_DIAG_STATE_PAUSED})
        compareAndSetTestState(m_results, state, RM_DIAG_STATE_CANCELING);
    return SUCCEEDED;
}

void CRizDiagBase::CancelBeforeStart()
{
    atomicWord(m_results.DiagState) = RM_DIAG_STATE_CANCELED;
}

void CRizDiagBase::FailWithoutRunning()
{
    atomicWord(m_results.DiagStatus) = RM_DIAG_STATUS_ERROR;
    SetCanceledOrCompleteState();
}

uint32_t CRizDiagBase::State() const
{
    return atomicWord(m_results.DiagState);
}

bool CRizDiagBase::HasEnded() const
{
    const uint32_t state = State();
    return state == RM_DIAG_STATE_CANCELED || state == RM_DIAG_STATE_COMPLETE;
}

rm_diag_results CRizDiagBase::GetDiagResults() const
{
    return copyResults(m_results);
}

// Selects the statistics that a loopback saves. `mode` is one of RM_DIAG_STATS_*. The saved statistics are 0 until a
// loopback has run.
void CRizDiagBase::ConfigureStatForLoopBack(uint32_t mode)
{
    m_statisticsMode = mode;
    m_statistics = {};
    m_additionalStatistics = {};
}

void CRizDiagBase::GetDiagStatResults(HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional) const
{
    if (m_statisticsMode == RM_DIAG_STATS_NONE || !HasEnded())
        return;
    *statistics = m_statistics;
    *additional = m_additionalStatistics;
}

bool CRizDiagBase::IsConverged() const
{
    return IsDrusselUsingBoardNum(m_board);
}

void CRizDiagBase::SetResultsToErrorIfFailed(RM_STATUS status)
{
    if (status != RM_STATUS_OK && !isCanceled(m_results))
        setStatusIfFirstFailure(m_results, RM_DIAG_STATUS_ERROR);
}

// ---- Loopbacks

static RM_DIAG_TEST getTestKind(RM_DIAG_LB_TYPE type)
{
    static constexpr RM_DIAG_TEST KINDS[] = {RM_DIAG_TEST_EXTERNAL_LOOPBACK, RM_DIAG_TEST_LOOPBACK,
                                             RM_DIAG_TEST_DDR_DMA_LOOPBACK, RM_DIAG_TEST_MAC_LOOPBACK,
                                             RM_DIAG_TEST_PHY_LOOPBACK};
    return type < std::size(KINDS) ? KINDS[type] : RM_DIAG_TEST_LOOPBACK;
}

CRizDiagLoopbackTest::CRizDiagLoopbackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError,
                                           uint8_t infinite, const char* pattern, uint32_t statisticsMode)
    : CRizDiagBase(getTestKind(type), port, cycles, stopOnError, infinite, pattern), m_type(type)
{
    // With an unknown mode, the test saves no statistics.
    const bool isKnownMode = statisticsMode <= RM_DIAG_STATS_CLEARED;
    if (isKnownMode)
        ConfigureStatForLoopBack(statisticsMode);
}

void CRizDiagLoopbackTest::PerformTest()
{
    const RM_DIAG_TEST kind = getTestKind(m_type);
    if (!IsConverged())
        RunFibreChannelLoopback();
    else if (kind == RM_DIAG_TEST_LOOPBACK)  // the internal loopback, which only Fibre Channel adapters have
        atomicWord(m_results.DiagStatus) = RM_DIAG_STATUS_ERROR_NO_SUCH_TEST;
    else
        SetResultsToErrorIfFailed(
            RizCNALoopback(m_port, kind, m_cycles, m_stopOnError, m_infinite, m_pattern, &m_results));
}

// Any type other than RM_DIAG_LB_INTERNAL runs an external loopback. The kind in the results is always
// RM_DIAG_TEST_LOOPBACK, because RM_DIAG_TEST_EXTERNAL_LOOPBACK is only for converged adapters.
void CRizDiagLoopbackTest::RunFibreChannelLoopback()
{
    const bool readsStatistics = m_statisticsMode != RM_DIAG_STATS_NONE;
    atomicWord(m_results.DiagTest) = RM_DIAG_TEST_LOOPBACK;
    Diag_RunLoopbackTest(m_board, m_type == RM_DIAG_LB_INTERNAL, m_cycles, m_stopOnError, &m_results, m_infinite,
                         m_pattern, m_statisticsMode, readsStatistics ? &m_statistics : nullptr,
                         readsStatistics ? &m_additionalStatistics : nullptr);
}

CRizDiagTrunkedLoopbackTest::CRizDiagTrunkedLoopbackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link,
                                                         uint32_t cycles, uint8_t stopOnError, uint8_t infinite,
                                                         const char* pattern)
    : CRizDiagLoopbackTest(port, type, cycles, stopOnError, infinite, pattern, RM_DIAG_STATS_NONE)
{
    m_results.TrunkLink = link;
}

void CRizDiagPciLoopBackTest::PerformTest()
{
    Diag_RunPCILoopbackTest(m_board, m_cycles, m_stopOnError, &m_results, m_infinite, m_pattern);
}

// ---- Other tests

void CRizDiagPOST::PerformTest()
{
    Diag_RunPostTest(m_board, &m_results);  // the power-on self test; m_results receives its status
}

void CRizDiagEchoTest::PerformTest()
{
    Diag_RunEchoTest(m_board, &m_destination, m_cycles, m_stopOnError, &m_results, m_infinite, m_pattern);
}

// Runs the download like CRizDiagBase::Run(), but does not measure the duration. In the results of a download,
// TimeToExecute is always 0.
void CRizDiagDownloadFW::Run()
{
    PerformTest();
    SetCanceledOrCompleteState();
}

void CRizDiagDownloadFW::PerformTest()
{
    // The download makes the adapter busy. A caller on a remote host must receive the handle of the test before this
    // happens. So the download starts after a delay.
    constexpr uint32_t START_DELAY = 2'000'000;  // in microseconds
    RM_STATUS status = RM_STATUS_ERROR_INVALID_ARG;
    if (m_hasFile) {
        riz_usleep(START_DELAY);
        status = RMDL_DownloadFirmware(&m_port, m_file.c_str());
    }
    atomicWord(m_results.AddlErrInfo) = status;
}

void CRizDiagMDIOSelfTest::PerformTest()
{
    SetResultsToErrorIfFailed(IsConverged() ? RizCNAMDIOSelfTest(m_port, &m_results) : RM_STATUS_ERROR);
}

void CRizDiagTDRTest::PerformTest()
{
    _RM_TDR_RESULTS unusedCopy{};  // RizCNATDRTest() also stores these values in m_results
    SetResultsToErrorIfFailed(IsConverged() ? RizCNATDRTest(m_port, &m_results, &unusedCopy) : RM_STATUS_ERROR);
}

// Traces the route to the destination (FTR stands for "frame trace route").
void CRizDiagFTRTest::PerformTest()
{
    void* const UNUSED = nullptr;
    Diag_RunFTRTest(m_board, m_destination, m_ftrToken, UNUSED, UNUSED, &m_results, &m_route);
}

// Cancels the trace route. Even if it has already finished, its state becomes RM_DIAG_STATE_CANCELED. All other tests
// keep the state RM_DIAG_STATE_COMPLETE in this case.
int CRizDiagFTRTest::Cancel()
{
    CRizDiagBase::Cancel();
    compareAndSetTestState(m_results, RM_DIAG_STATE_COMPLETE, RM_DIAG_STATE_CANCELED);
    return SUCCEEDED;
}

void CRizDiagFTRTest::GetFTRResults(_RM_DiagResultsFTR* route) const
{
    if (HasEnded())
        *route = m_route;
}
