// The D_Port test: adapter and switch test their link on their own, and the port is out of service meanwhile.
//
//   starting ──► running ──► (finishDPortTest)          a cancel makes either of them canceling
//      └──► complete (it cannot run here), not entered, in use, canceled
#pragma once

#include <optional>
#include <string_view>

#include "RmDiag.h"

constexpr uint32_t DPORT_START_PAUSE =
    1'000'000;  // microseconds that a start waits, so that the first poll finds it begun

bool isDynamicDPortEnabled(int board);  // the port tests its link when the switch asks for it, and takes no test of ours

// Starts the test, under the port's semaphore; the state in the record, which is shared (Results.h), tells how far it
// got. With running and canceling the board stays marked and the link out of service, until the test is finished.
RM_STATUS Diag_RunDPortTest(int board, _RM_DIAG_RESULTS_DPORT* record);
RM_STATUS Diag_CancelDPortTest(int board);  // 0; the test still has to be finished
void setDPortStartFailed(_RM_DIAG_RESULTS_DPORT& record, RM_DiagState state);

// Asks the adapter for its results, under the semaphore. Nothing while the test runs and may go on; else the port is
// back in service, and this is the test's status.
std::optional<RM_STATUS> finishDPortTest(int board, _RM_DIAG_RESULTS_DPORT& record, bool mayContinue);

// What callers get of a record, at most DPORT_MOST_PHASES; the rest of theirs stays as it is.
void copyDPortResults(_RM_DIAG_RESULTS_DPORT* to, const _RM_DIAG_RESULTS_DPORT* from);

// What a transceiver says of itself. Only those that are known to stand the test may take it.
struct TransceiverLabel {
    std::string_view vendor, part, revision, vendorText;
    uint8_t identification;
};
bool isCertifiedForDPort(const TransceiverLabel& label);
