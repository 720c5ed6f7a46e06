// Reads and writes the results of a running test. No lock guards the record, although other threads may read it or
// cancel the test. So all threads must access its fields through atomicWord():
//
//     while (!isCanceled(*results))
//         ++atomicWord(results->ComplCycles);
//
// The function that runs a test must not write DiagState, because another thread may cancel the test meanwhile.
#pragma once

#include <atomic>

#include "RmDiag.h"

// Returns an object that reads and writes a field of the results atomically. The fields themselves cannot be atomic,
// because rm_diag_results is also a record of the public C API.
inline std::atomic_ref<uint32_t> atomicWord(uint32_t& word)
{
    return std::atomic_ref(word);
}

inline bool isCanceled(rm_diag_results& results)
{
    return atomicWord(results.DiagState) == RM_DIAG_STATE_CANCELING;
}

// Changes the state of a test from one state to another. If the present state is not `from`, changes nothing and
// returns false.
inline bool compareAndSetTestState(rm_diag_results& results, uint32_t from, uint32_t to)
{
    return atomicWord(results.DiagState).compare_exchange_strong(from, to);
}

// Stores the status of a failure. If the record already contains a failure, keeps the earlier one.
inline void setStatusIfFirstFailure(rm_diag_results& results, uint32_t status)
{
    uint32_t expectedStatus = RM_DIAG_STATUS_OK;
    atomicWord(results.DiagStatus).compare_exchange_strong(expectedStatus, status);
}

// Copies the results of a test that may still be running. The state is read first: if it is final, so are the counters.
inline rm_diag_results copyResults(rm_diag_results& results)
{
    const auto read = [](uint32_t& word) { return atomicWord(word).load(); };
    return {read(results.DiagTest),    read(results.DiagState),       read(results.RequestedCycles),
            read(results.ComplCycles), read(results.TimeToExecute),   read(results.DiagStatus),
            read(results.AddlErrInfo), read(results.CycleErrors),     read(results.XmitErrors),
            read(results.RecvErrors),  read(results.DataMiscompares), read(results.TrunkLink)};
}
