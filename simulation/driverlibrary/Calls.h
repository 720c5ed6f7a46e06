// What every public call does around its own work.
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

// The port behind a board number; null when there is none, or when the caller may not see it.
Port* findBoardPort(int board);

// Runs work(port) with the port locked and returns its result, unless a test wants another answer:
//
//     return onBoard(board, __func__, [&](Port& port) { ... return KDL_OK; });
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
        const int own = work(*port);
        result = faulty ? result : own;
    }
    applyFaultAfterCall(fault);
    if (faulty && fault.status)
        errno = static_cast<int>(fault.status);
    return result;
}

// Nobody may count on what stands behind an answer, up to the end of the room for it.
inline void fillUnusedBytes(void* answer, size_t size, size_t bufferSize)
{
    if (size < bufferSize)
        memset(static_cast<uint8_t*>(answer) + size, 0xA5, bufferSize - size);
}

// Nor on what stands behind the end of a text.
template <size_t N>
void copyTextAndFill(char (&to)[N], std::string_view text)
{
    copyText(to, text);
    fillUnusedBytes(to, strlen(to) + 1, N);
}

// Fills a caller's list, whose count says how much room there is, and tells there how many entries there are. Some
// lists have spare bytes behind their room.
template <typename List, typename Entry>
int fillList(List& list, const std::vector<Entry>& all, size_t spare = 0)
{
    const size_t room = list.count;
    list.count = static_cast<uint32_t>(all.size());
    const size_t told = std::min(room, all.size());
    std::copy_n(all.begin(), told, list.entries);
    fillUnusedBytes(list.entries, told * sizeof(Entry), room * sizeof(Entry) + spare);
    return all.size() <= room ? KDL_OK : KDL_MORE_DATA;
}

}  // namespace sim
