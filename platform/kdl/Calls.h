// What every public call does around its own work.
#pragma once

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <vector>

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

// Fills a caller's list, whose count says how much room there is, and tells there how many entries there are.
template <typename List, typename Entry>
int fillList(List& list, const std::vector<Entry>& all)
{
    const size_t room = list.count;
    list.count = static_cast<uint32_t>(all.size());
    std::copy_n(all.begin(), std::min(room, all.size()), list.entries);
    return all.size() <= room ? KDL_OK : KDL_MORE_DATA;
}

}  // namespace sim
