#include "rmapi/diag/RunFrame.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <string>

#include "common/Log.h"
#include "common/locks/SemaphoresHolders.h"
#include "rmapi/adapters/boards/BoardMap.h"

// ---- Marks: a bit for each kind of test

static std::atomic<uint32_t> inUse[MAX_BOARDS];
static std::once_flag DiagInitFlag;

static bool canBeMarked(int board)
{
    return board >= 0 && board < MAX_BOARDS;
}

void Diag_Init()
{
    std::call_once(DiagInitFlag, [] {
        for (std::atomic<uint32_t>& marks : inUse)
            marks = 0;
    });
}

// A link test goes on while nobody holds the port. Its lock keeps other processes from starting one too, and from
// ending ours. The entry belongs to whoever has set the mark.
static std::optional<HolderLock>& linkTestOf(int board)
{
    static auto& locks = *new std::array<std::optional<HolderLock>, MAX_BOARDS>;  // stays for threads that outlive main
    return locks[board];
}

static bool lockLinkTest(int board)
{
    using enum HolderLock::State;
    const auto state =
        linkTestOf(board).emplace(HolderLock::FIRST_LINK_TEST_SLOT + board, HolderLock::Clock::now()).state();
    return state == Held || state == NoFile;
}

bool SetInUse(int board, RM_DIAG_TEST kind)
{
    Diag_Init();
    if (!canBeMarked(board))
        return true;
    if (inUse[board].fetch_or(1u << kind) & 1u << kind)
        return false;
    if (kind != RM_DIAG_TEST_DPORT || lockLinkTest(board))
        return true;
    ClearInUse(board, kind);
    return false;
}

void ClearInUse(int board, RM_DIAG_TEST kind)
{
    if (!canBeMarked(board))
        return;
    if (kind == RM_DIAG_TEST_DPORT)
        linkTestOf(board).reset();
    inUse[board] &= ~(1u << kind);
}

void clearAllInUse()
{
    std::ranges::fill(inUse, 0);
}

bool IsSameTestRunning(int board, RM_DIAG_TEST kind)
{
    return canBeMarked(board) && inUse[board] & 1u << kind;
}

// ---- Frame

BodyFrame::BodyFrame(int board, RM_DIAG_TEST kind, rm_diag_results& results, const char* caller)
    : m_board(board), m_kind(kind), m_caller(caller), m_isMarkedInUse(SetInUse(board, kind))
{
    atomicWord(results.DiagStatus) = m_isMarkedInUse ? RM_DIAG_STATUS_OK : RM_DIAG_STATUS_ERROR;
    for (uint32_t* counter : {&results.ComplCycles, &results.CycleErrors, &results.XmitErrors, &results.RecvErrors})
        atomicWord(*counter) = 0;
}

BodyFrame::~BodyFrame()
{
    if (!m_isMarkedInUse)
        return;
    if (m_clearsInUse)
        ClearInUse(m_board, m_kind);
    trace(TRACE_ADAPTER, "[%s] Exit \n", m_caller);
}

void fillWithPattern(std::span<uint8_t> data, std::string_view pattern)
{
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = pattern.empty() ? uint8_t(i) : uint8_t(pattern[i % pattern.size()]);
}

void traceCycleCounts(const char* caller, uint32_t blocks, int testType, rm_diag_results& results)
{
    const rm_diag_results now = copyResults(results);
    trace(TRACE_ADAPTER, "[%s] Cycle count=(%d)x%d. %sCycleErrors=%d. RecvErrors=%d. XmitErrors=%d\n", caller, blocks,
          CYCLES_PER_TRACE, testType ? ("TestType=" + std::to_string(testType) + ". ").c_str() : "", now.CycleErrors,
          now.RecvErrors, now.XmitErrors);
}
