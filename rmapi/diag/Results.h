// The record of a running test is shared: its body writes it, callers read it and cancel through it, all without a
// lock. So everybody goes word by word:
//
//     while (!isCanceled(*results))
//         ++sharedWord(results->ComplCycles);
//
// A body does not write the state itself. It is RM_DIAG_STATE_RUNNING when the body begins, and only the end of the
// test replaces RM_DIAG_STATE_CANCELING.
#pragma once

#include <atomic>

#include "RmDiag.h"

inline std::atomic_ref<uint32_t> atomicWord(uint32_t& word)
{
    return std::atomic_ref(word);
}

inline bool isCanceled(rm_diag_results& results)
{
    return atomicWord(results.DiagState) == RM_DIAG_STATE_CANCELING;
}

// False when the state was another one.
inline bool changeState(rm_diag_results& results, uint32_t from, uint32_t to)
{
    return atomicWord(results.DiagState).compare_exchange_strong(from, to);
}

// Unless an earlier failure stands in the record.
inline void setFirstFailure(rm_diag_results& results, uint32_t status)
{
    uint32_t none = RM_DIAG_STATUS_OK;
    atomicWord(results.DiagStatus).compare_exchange_strong(none, status);
}

// The state is read before the counters: a record that has ended has its last values.
inline rm_diag_results copyResults(rm_diag_results& results)
{
    const auto read = [](uint32_t& word) { return atomicWord(word).load(); };
    return {read(results.DiagTest),    read(results.DiagState),       read(results.RequestedCycles),
            read(results.ComplCycles), read(results.TimeToExecute),   read(results.DiagStatus),
            read(results.AddlErrInfo), read(results.CycleErrors),     read(results.XmitErrors),
            read(results.RecvErrors),  read(results.DataMiscompares), read(results.TrunkLink)};
}
