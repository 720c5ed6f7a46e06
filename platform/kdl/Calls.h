// What every public call does around its own work.
#pragma once

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <vector>

#include "common/Bytes.h"
#include "platform/adapters/Faults.h"
#include "platform/adapters/Store.h"
#include "rmapi/adapters/commands/Kdl.h"

namespace sim {

// The port behind a board number; null when there is none, or when the caller may not see it.
Port* boardPort(int board);

// Runs work(port) with the port locked and returns its result, unless a test wants another answer:
//
//     return onBoard(board, __func__, [&](Port& port) { ... return KDL_OK; });
template <typename Work>
int onBoard(int board, const char* call, Work work)
{
    Port* port = boardPort(board);
    if (!port)
        return KDL_FAILED;
    Fault fault;
    const bool faulty = faultFor(board, call, -1, fault);
    int result = fault.result;
    if (!faulty || fault.execute) {
        std::lock_guard lock(*port);
        const int own = work(*port);
        result = faulty ? result : own;
    }
    afterEffect(fault);
    if (faulty && fault.status)
        errno = static_cast<int>(fault.status);
    return result;
}

// Nobody may count on what stands behind an answer, up to the end of the room for it.
inline void spoil(void* answer, size_t size, size_t room)
{
    if (size < room)
        memset(static_cast<uint8_t*>(answer) + size, 0xA5, room - size);
}

// Nor on what stands behind the end of a text.
template <size_t N>
void tellText(char (&to)[N], std::string_view text)
{
    copyText(to, text);
    spoil(to, strlen(to) + 1, N);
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
    spoil(list.entries, told * sizeof(Entry), room * sizeof(Entry) + spare);
    return all.size() <= room ? KDL_OK : KDL_MORE_DATA;
}

}  // namespace sim
