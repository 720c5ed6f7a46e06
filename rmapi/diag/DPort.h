// The D_Port test: the adapter and the switch test the link between them. Meanwhile the port is out of service.
//
// Diag_RunDPortTest() starts the test and returns. The adapter then tests the link, until finishDPortTest() reads the
// results. The state in the results changes as follows:
//
//   RM_DIAG_STATE_DPORT_STARTING ──► RM_DIAG_STATE_RUNNING ──► finishDPortTest()
//        │
//        └──► the test did not start: RM_DIAG_STATE_COMPLETE (the port does not support the test), CANCELED,
//             DPORT_NOT_ENTERED or DPORT_IN_USE
//
// A cancel changes DPORT_STARTING and RUNNING to RM_DIAG_STATE_CANCELING.
#pragma once

#include <optional>
#include <string_view>

#include "RmDiag.h"

// After the start of a test, callers wait for this time, so that the first request for results finds the test running.
constexpr uint32_t DPORT_START_PAUSE = 1'000'000;  // in microseconds

// Returns whether the switch may start D_Port tests of the port at any time. The user cannot start a test then.
bool isDynamicDPortEnabled(int board);

// Starts the test. The caller must hold the semaphore of the port. Other threads may access the record meanwhile (see
// Results.h). If the state afterwards is RM_DIAG_STATE_RUNNING or RM_DIAG_STATE_CANCELING, the port stays out of
// service, and marked as running a D_Port test, until finishDPortTest() ends the test.
RM_STATUS Diag_RunDPortTest(int board, _RM_DIAG_RESULTS_DPORT* record);
// Makes the adapter stop the test. The caller must still call finishDPortTest(). Always returns RM_STATUS_OK.
RM_STATUS Diag_CancelDPortTest(int board);
void setDPortStartFailed(_RM_DIAG_RESULTS_DPORT& record, RM_DiagState state);

// Reads the results from the adapter. The caller must hold the semaphore of the port. Returns nothing if the test is
// still running and mayContinue is true. Otherwise, ends the test, brings the port back into service, and returns the
// final status of the test.
std::optional<RM_STATUS> finishDPortTest(int board, _RM_DIAG_RESULTS_DPORT& record, bool mayContinue);

// Copies the results to a record of a caller, with at most DPORT_MOST_PHASES phases. The other phases of the caller's
// record do not change.
void copyDPortResults(_RM_DIAG_RESULTS_DPORT* to, const _RM_DIAG_RESULTS_DPORT* from);

// The texts by which a transceiver identifies itself.
struct TransceiverLabel {
    std::string_view vendor, part, revision, vendorText;
    uint8_t identification;
};
bool isCertifiedForDPort(const TransceiverLabel& label);  // only certified transceivers may run the test
