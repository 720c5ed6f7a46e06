// Helpers for the exported functions of the simulated driver library: finding and locking the port, simulating faults,
// and filling the caller's buffers.
#pragma once

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <vector>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/Store.h"

namespace sim {

// Returns the port with this board number. Returns null if there is none, or if the caller is not root.
Port* findBoardPort(int board);

// Runs work(port) with the port locked, and returns its result. If a test has set a fault for this call, the result of
// the fault is returned instead, and work runs only if the fault takes effect (see simulation/adapters/Faults.h).
// Returns KDL_FAILED if there is no such board.
//
//     return runOnBoard(board, __func__, [&](Port& port) { ... return KDL_OK; });
template <typename Work>
int runOnBoard(int board, const char* call, Work work)
{
    Port* port = findBoardPort(board);
    if (!port)
        return KDL_FAILED;
    Fault fault;
    const bool faulty = applyFaultBeforeCall(board, call, -1, fault);
    int result = fault.result;
    if (!faulty || fault.takesEffect) {
        std::lock_guard lock(*port);
        const int workResult = work(*port);
        result = faulty ? result : workResult;
    }
    applyFaultAfterCall(fault);
    if (faulty && fault.status)
        errno = static_cast<int>(fault.status);
    return result;
}

// Overwrites the bytes from size to bufferSize. The real driver leaves them undefined; the pattern makes a test fail if
// a program relies on them.
inline void fillUnusedBytes(void* answer, size_t size, size_t bufferSize)
{
    if (size < bufferSize)
        memset(static_cast<uint8_t*>(answer) + size, 0xA5, bufferSize - size);
}

// Copies a text, and overwrites the unused bytes after its end.
template <size_t N>
void copyTextAndFill(char (&to)[N], std::string_view text)
{
    copyText(to, text);
    fillUnusedBytes(to, strlen(to) + 1, N);
}

// Copies entries into the caller's list. Before the call, list.count is the capacity of the list; afterwards, it is the
// number of all entries, including those that did not fit. Returns KDL_MORE_DATA if some did not fit. Some lists have
// more bytes after their entries: spare is the number of these bytes.
template <typename List, typename Entry>
int fillList(List& list, const std::vector<Entry>& all, size_t spare = 0)
{
    const size_t capacity = list.count;
    list.count = static_cast<uint32_t>(all.size());
    const size_t copied = std::min(capacity, all.size());
    std::copy_n(all.begin(), copied, list.entries);
    fillUnusedBytes(list.entries, copied * sizeof(Entry), capacity * sizeof(Entry) + spare);
    return all.size() <= capacity ? KDL_OK : KDL_MORE_DATA;
}

}  // namespace sim
