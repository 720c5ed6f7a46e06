// Helpers for the exported functions of the simulated driver library. They find and lock the port, simulate faults, and
// fill the buffers of the caller.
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

inline constexpr int NO_COMMAND = -1;  // for recordCallAndApplyFault(): the call sends no command to the adapter

// Locks the port, runs work(port), and returns its result, or the result of a fault that a test has defined for this
// call. Returns KDL_FAILED if there is no such board.
//
//     return runOnBoard(board, __func__, [&](Port& port) { ... return KDL_OK; });
template <typename Work>
int runOnBoard(int board, const char* call, Work work)
{
    Port* port = findBoardPort(board);
    if (!port)
        return KDL_FAILED;
    Fault fault;
    const bool mustFail = recordCallAndApplyFault(board, call, NO_COMMAND, fault);
    int result = KDL_OK;
    if (!mustFail || fault.callTakesEffect) {
        std::lock_guard lock(*port);
        result = work(*port);
    }
    killProcessIfFaultRequiresIt(fault);
    if (!mustFail)
        return result;
    // Some calls, such as AddBind(), report the reason for a failure in errno.
    if (fault.status)
        errno = static_cast<int>(fault.status);
    return fault.result;
}

// Fills the end of a buffer, after the `size` bytes that are used, with invented bytes. So a test fails if a program
// relies on them.
inline void fillRestWithMeaninglessBytes(void* response, size_t size, size_t bufferSize)
{
    constexpr int UNUSED_BYTE = 0xA5;
    if (size < bufferSize)
        memset(static_cast<uint8_t*>(response) + size, UNUSED_BYTE, bufferSize - size);
}

// Fills the caller's record with invented bytes, so that a test fails if a program relies on members that the driver
// does not set.
template <typename Record>
void fillWithMeaninglessBytes(Record& record)
{
    fillRestWithMeaninglessBytes(&record, 0, sizeof record);
}

// Copies a text. Fills the rest of the array with the byte 0xA5, because the real driver does not define it.
template <size_t N>
void copyTextAndFill(char (&to)[N], std::string_view text)
{
    copyText(to, text);
    fillRestWithMeaninglessBytes(to, strlen(to) + 1, N);
}

// Copies as many entries into the caller's list as fit. list.count is first the capacity of the list, and afterwards
// the number of all entries. Returns KDL_MORE_DATA if some did not fit.
//
// The buffer must have `spare` more bytes than the list. They are overwritten, so that a test can notice a buffer that
// is too small.
template <typename List, typename Entry>
int fillList(List& list, const std::vector<Entry>& all, size_t spare = 0)
{
    const size_t capacity = list.count;
    list.count = static_cast<uint32_t>(all.size());
    const size_t copied = std::min(capacity, all.size());
    std::copy_n(all.begin(), copied, list.entries);
    fillRestWithMeaninglessBytes(list.entries, copied * sizeof(Entry), capacity * sizeof(Entry) + spare);
    return all.size() <= capacity ? KDL_OK : KDL_MORE_DATA;
}

}  // namespace sim
