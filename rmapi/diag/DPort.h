// The D_Port test: the adapter and the switch test the link between them. The port is out of service until
// readResultsAndEndDPortTest() ends the test. The state in the results changes as follows:
//
//   RM_DIAG_STATE_DPORT_STARTING ──► RM_DIAG_STATE_RUNNING ──► readResultsAndEndDPortTest() ends the test
//
// If the test does not start, the state shows the reason:
//
//   RM_DIAG_STATE_COMPLETE           The port does not support the test.
//   RM_DIAG_STATE_CANCELED           The test was canceled before the adapter started it.
//   RM_DIAG_STATE_DPORT_IN_USE       The port already runs a D_Port test.
//   RM_DIAG_STATE_DPORT_NOT_ENTERED  The start has failed for any other reason.
#pragma once

#include <optional>
#include <string_view>

#include "RmDiag.h"

// The pause in microseconds between the start of a test and the first request for its results. If a caller requested
// the results earlier, the test might not be running yet.
constexpr uint32_t DPORT_START_PAUSE = 1'000'000;

// Returns whether the switch may start D_Port tests of the port by itself (dynamic D_Port). If this is the case, the
// user cannot start a test.
bool isDynamicDPortEnabled(int board);

// Starts the test. The caller must hold the semaphore of the port. If the state afterwards is RM_DIAG_STATE_RUNNING or
// RM_DIAG_STATE_CANCELING, the caller must later call readResultsAndEndDPortTest(). Until then, the port stays out of
// service.
RM_STATUS Diag_RunDPortTest(int board, _RM_DIAG_RESULTS_DPORT* record);
// Makes the adapter stop the test. The caller must still call readResultsAndEndDPortTest(). Always returns
// RM_STATUS_OK.
RM_STATUS Diag_CancelDPortTest(int board);
// Records that a test did not start: stores RM_DIAG_STATUS_ERROR and the given state, which shows the reason.
void storeDPortStartFailure(_RM_DIAG_RESULTS_DPORT& record, RM_DiagState state);

// Says what happens to a test that the adapter has not finished yet.
enum class UnfinishedTest : bool { End, Continue };

// Reads the results, ends the test, and brings the port back into service. The caller must hold the semaphore of the
// port. Returns std::nullopt if a running test continues (see UnfinishedTest).
std::optional<RM_STATUS> readResultsAndEndDPortTest(int board, _RM_DIAG_RESULTS_DPORT& record,
                                                    UnfinishedTest unfinishedTest);
// Like readResultsAndEndDPortTest(), but only ends a test that has certainly finished, was canceled, or was ended by a
// reset of the port. If the results cannot be read, the test continues.
std::optional<RM_STATUS> endDPortTestIfFinished(int board, _RM_DIAG_RESULTS_DPORT& record);

// Copies the results to the record of a caller, which has space for DPORT_MOST_PHASES phases. Does not change unused
// phase records, or fields that a D_Port test does not use.
void copyDPortResults(_RM_DIAG_RESULTS_DPORT* to, const _RM_DIAG_RESULTS_DPORT* from);

// The data by which a transceiver identifies itself
struct TransceiverIdentity {
    std::string_view vendor, part, revision, vendorText;
    // Byte 18 of the transceiver's data. Some transceivers are certified only with certain values of this byte.
    uint8_t identification;
};
// Returns whether the transceiver is certified for the D_Port test. The test does not start with any other transceiver.
bool isCertifiedForDPortTest(const TransceiverIdentity& transceiver);
