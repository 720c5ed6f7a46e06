// Access to the results of a running test. The thread that runs the test writes the record, while other threads read it
// or cancel the test. There is no lock. Therefore all threads access the fields through atomicWord():
//
//     while (!isCanceled(*results))
//         ++atomicWord(results->ComplCycles);
//
// The function that runs a test must not write DiagState. The state is RM_DIAG_STATE_RUNNING when the function starts.
// A cancel changes the state to RM_DIAG_STATE_CANCELING, and CRizDiagBase sets the final state.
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

// Changes the state of a test. Returns false and changes nothing if the present state is not `from`.
inline bool changeState(rm_diag_results& results, uint32_t from, uint32_t to)
{
    return atomicWord(results.DiagState).compare_exchange_strong(from, to);
}

// Stores the status of a failure, unless the record already contains an earlier failure.
inline void setFirstFailure(rm_diag_results& results, uint32_t status)
{
    uint32_t expectedStatus = RM_DIAG_STATUS_OK;
    atomicWord(results.DiagStatus).compare_exchange_strong(expectedStatus, status);
}

// Copies the results of a test that may still be running. The state is copied before the counters. So if the copied
// state says that the test has ended, the copied counters are final.
inline rm_diag_results copyResults(rm_diag_results& results)
{
    const auto read = [](uint32_t& word) { return atomicWord(word).load(); };
    return {read(results.DiagTest),    read(results.DiagState),       read(results.RequestedCycles),
            read(results.ComplCycles), read(results.TimeToExecute),   read(results.DiagStatus),
            read(results.AddlErrInfo), read(results.CycleErrors),     read(results.XmitErrors),
            read(results.RecvErrors),  read(results.DataMiscompares), read(results.TrunkLink)};
}
