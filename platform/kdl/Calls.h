// What every public call does around its own work.
#pragma once

#include <cerrno>
#include <mutex>

#include "platform/adapters/Faults.h"
#include "platform/adapters/Store.h"
#include "platform/kdl/Kdl.h"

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
    if (faulty && fault.status)
        errno = static_cast<int>(fault.status);
    return result;
}

}  // namespace sim
