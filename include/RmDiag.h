/**
 * @file
 * Diagnostics: tests of a port, its registers and its beacon, and dumps.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 *
 * RmHost.h explains the failures that most functions share. If a remote host does not reply, functions that start or
 * cancel a test, read a port, control its beacon or transfer dump files return RM_STATUS_ERROR, without the reason.
 */
#ifndef RM_DIAG_H
#define RM_DIAG_H

#include "RmTypes.h"

/* ---- Tests ------------------------------------------------------------------------------------------------------- */

typedef enum RM_DIAG_TEST {
    RM_DIAG_TEST_POST = 1,
    RM_DIAG_TEST_LOOPBACK = 2, /* internal; a Fibre Channel port reports every running loopback as this test */
    RM_DIAG_TEST_PCI_LOOPBACK = 3,
    RM_DIAG_TEST_ECHO = 4,
    RM_DIAG_TEST_DDR_DMA_LOOPBACK = 8,
    RM_DIAG_TEST_MAC_LOOPBACK = 9,
    RM_DIAG_TEST_PHY_LOOPBACK = 10,
    RM_DIAG_TEST_EXTERNAL_LOOPBACK = 11,
    RM_DIAG_TEST_MDIO = 12,
    RM_DIAG_TEST_TDR = 13,
    RM_DIAG_TEST_DOWNLOAD = 14,
    RM_DIAG_TEST_DPORT = 15,
    RM_DIAG_TEST_FTR = 16
} RM_DIAG_TEST;

enum RM_DiagState {
    RM_DIAG_STATE_WAITING = 1,
    RM_DIAG_STATE_RUNNING = 2,
    RM_DIAG_STATE_PAUSED = 3,
    RM_DIAG_STATE_CANCELING = 4,
    RM_DIAG_STATE_CANCELED = 5,
    RM_DIAG_STATE_COMPLETE = 6, /* in a D_Port record: the test failed before the adapter started it */
    /* These states occur only in D_Port records. */
    RM_DIAG_STATE_DPORT_STARTING = 7,
    RM_DIAG_STATE_DPORT_NOT_ENTERED = 8,
    RM_DIAG_STATE_DPORT_IN_USE = 9
};

enum RM_DiagStatus {
    RM_DIAG_STATUS_OK = 0,
    RM_DIAG_STATUS_ERROR = 1,
    RM_DIAG_STATUS_ERROR_LINK_DOWN = 2,
    RM_DIAG_STATUS_ERROR_TIMEOUT = 4, /* of a change of the loopback mode, or of a mailbox command */
    RM_DIAG_STATUS_ERROR_TRANSMIT = 5,
    RM_DIAG_STATUS_ERROR_MISCOMPARE = 6,
    RM_DIAG_STATUS_ERROR_MAILBOX = 7,
    RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED = 8,
    RM_DIAG_STATUS_ERROR_ECHO_FAILED = 9,
    RM_DIAG_STATUS_ECHO_TARGET_UNREACHABLE = 10,
    RM_DIAG_STATUS_ERROR_OVERHEAT = 11,
    /* A cycle of a loopback failed. The number in the name is the error code of the driver. */
    RM_DIAG_STATUS_ERROR_CYCLE_3 = 12,
    RM_DIAG_STATUS_ERROR_CYCLE_4 = 13,
    RM_DIAG_STATUS_ERROR_CYCLE_5 = 14,
    RM_DIAG_STATUS_ERROR_CYCLE_7 = 15,
    RM_DIAG_STATUS_ERROR_CYCLE_8 = 16,
    RM_DIAG_STATUS_ERROR_DRIVER_BUSY = 17,
    RM_DIAG_STATUS_ERROR_RESET_REFUSED = 18,
    RM_DIAG_STATUS_ERROR_RESET_OVERHEAT = 19,
    RM_DIAG_STATUS_ERROR_NO_SUCH_TEST = 20,
    RM_DIAG_STATUS_ECHO_INVALID_DATA = 24
};

typedef struct rm_diag_results {
    uint32_t DiagTest;  /* RM_DIAG_TEST */
    uint32_t DiagState; /* RM_DiagState */
    uint32_t RequestedCycles;
    uint32_t ComplCycles;
    uint32_t TimeToExecute; /* in milliseconds; 0 until the test has finished */
    uint32_t DiagStatus;    /* RM_DiagStatus; of a trace route: 0 if the route is complete, otherwise an error code */
    /* Of a firmware download: its RM_STATUS. Of a cable test: the first word of _RM_TDR_RESULTS, which also fills the
     * next four fields. */
    uint32_t AddlErrInfo;
    uint32_t CycleErrors;
    uint32_t XmitErrors;
    uint32_t RecvErrors;
    uint32_t DataMiscompares;
    uint32_t TrunkLink; /* of a trunked loopback: the link, counted from 1 while the test waits, then from 0 */
} rm_diag_results;

static_assert(sizeof(rm_diag_results) == 48, "travels between hosts");

#define RM_DIAG_UNTIL_CANCELED 0xFFFFFFFFu /* a number of cycles: the test runs until it is canceled */
#define RM_DIAG_PATTERN_SIZE 8

typedef uint32_t RM_DIAG_LB_TYPE;
enum { RM_DIAG_LB_EXTERNAL, RM_DIAG_LB_INTERNAL, RM_DIAG_LB_DDR_DMA, RM_DIAG_LB_MAC, RM_DIAG_LB_PHY };

/* The counters of the port that a loopback saves for RM_GetDiagLBPortStats(): none; their increase during the test; or
 * their values at the end, after a reset to 0 at the start. */
enum { RM_DIAG_STATS_NONE, RM_DIAG_STATS_DIFFERENCE, RM_DIAG_STATS_CLEARED };

typedef struct RM_LOOPBACK_PARAMS {
    uint32_t reserved;
    RM_DIAG_LB_TYPE type;
    uint32_t NumCycles;
    uint32_t reserved2;
    uint32_t* handle;
    uint32_t statisticsMode; /* RM_DIAG_STATS_* */
    char Pattern[RM_DIAG_PATTERN_SIZE];
    uint8_t StopFlag; /* 1: the test stops at the first error */
    uint8_t Infinite; /* 1: the test runs until it is canceled */
    uint8_t reserved3[2];
} RM_LOOPBACK_PARAMS, LoopbackTestParams;

static_assert(offsetof(RM_LOOPBACK_PARAMS, handle) == 16 && sizeof(RM_LOOPBACK_PARAMS) == 32 + sizeof(void*),
              "callers fill it");

/* The result of a cable test, for each of the wire pairs A to D. */
typedef struct _RM_TDR_RESULTS {
    uint8_t results[4];
    uint32_t lengths[4]; /* estimated */
} _RM_TDR_RESULTS;

static_assert(sizeof(_RM_TDR_RESULTS) == 20, "stands in the last words of rm_diag_results");

#define DPORT_PHASE_HAS_ERRORS 0x01 /* the phase reports error counters instead of a latency */

/* One phase of a D_Port test, in which the adapter and the switch test the link between them. */
typedef struct RM_DPortPhase {
    uint8_t PhaseResult;
    uint8_t Phase;
    uint8_t flags; /* DPORT_PHASE_HAS_ERRORS */
    uint8_t reserved;
    uint32_t PhaseLatency; /* with DPORT_PHASE_HAS_ERRORS: errors that the local port has detected */
    uint32_t RemDetErrs;   /* only with DPORT_PHASE_HAS_ERRORS: errors that the remote port has detected */
} RM_DPortPhase;

#define DPORT_MAX_PHASES 37  /* the capacity of the record */
#define DPORT_MOST_PHASES 32 /* the largest number of phases that a test reports */

typedef struct _RM_DIAG_RESULTS_DPORT {
    rm_diag_results results;   /* only DiagState and DiagStatus are used */
    uint8_t OverallTestResult; /* if the test could not start: the status code with the reason */
    uint8_t NumPhases;
    uint8_t reserved[2];
    uint32_t RoundTripLatency;
    uint32_t LinkDistance;
    uint16_t FrameSize;
    uint16_t BuffersRequired;
    RM_DPortPhase phases[DPORT_MAX_PHASES];
    uint8_t reserved2[4];
} _RM_DIAG_RESULTS_DPORT;

static_assert(sizeof(_RM_DIAG_RESULTS_DPORT) == 512, "travels between hosts");
static_assert(offsetof(_RM_DIAG_RESULTS_DPORT, phases) == 64, "travels between hosts");

/* A port on the route that a trace route has found through the fabric. */
typedef struct RM_TraceEntry {
    HBA_NAME port;
    uint32_t value;
} RM_TraceEntry;

typedef struct RM_TraceHop {
    RM_TraceEntry entries[3];
    uint8_t reserved[8];
} RM_TraceHop;

#define TRACE_MAX_HOPS 20

typedef struct _RM_DiagResultsFTR {
    uint32_t reserved;
    uint32_t HopCount;
    RM_TraceHop hops[TRACE_MAX_HOPS];
    uint8_t reserved2[8];
} _RM_DiagResultsFTR;

static_assert(sizeof(RM_TraceHop) == 44 && sizeof(_RM_DiagResultsFTR) == 896, "travels between hosts");

/* How tests run: a function that starts a test puts it into the queue of its port and returns a handle at once. Each
 * port runs one test at a time. RM_DiagGetResults() reports the progress and the result.
 *
 * The library keeps the last 32 tests of each port. The next test takes the place of the oldest finished one, and gets
 * the same handle. RM_ExitLib() cancels all tests, and their handles become invalid.
 *
 * The functions for ports of this host, which begin with LRM_, accept 0 cycles. Such a test ends at once. */

/**
 * Starts a power-on self test (POST). The adapter is restarted for it.
 *
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagRunPOST(HBA_NAME host, HBA_NAME port, uint32_t* handle);

/** Like RM_DiagRunPOST(), for a port of this host. */
RM_API RM_STATUS LRM_DiagRunPOST(HBA_NAME port, uint32_t* handle);

/**
 * Starts a loopback test: the port sends data to itself and compares what comes back.
 *
 * @param internal 1 for a loopback inside the adapter, 0 for an external one, which needs a loopback plug.
 * @param cycles Number of cycles, at least 1.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles,
                                     uint8_t stopOnError, uint32_t* handle);

/** Like RM_DiagLoopBackTest(), for a port of this host. */
RM_API RM_STATUS LRM_DiagLoopBackTest(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                      uint32_t* handle);

/**
 * Like RM_DiagLoopBackTest(), with a pattern and an unlimited duration.
 *
 * @param internal 1 for a loopback inside the adapter, 0 for an external one, which needs a loopback plug.
 * @param cycles Number of cycles, at least 1. It has no effect on an infinite test.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param infinite 1 if the test runs until RM_DiagCancelDiagnostic() is called, or else 0.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles,
                                       uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Like RM_DiagLoopBackTestV2(), for a port of this host.
 *
 * @param cycles Must be RM_DIAG_UNTIL_CANCELED for an infinite test.
 */
RM_API RM_STATUS LRM_DiagLoopBackTestV2(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Like RM_DiagLoopBackTestV2(), for all types of loopback.
 *
 * @param type RM_DIAG_LB_EXTERNAL or another RM_DIAG_LB_* value.
 * @param cycles Number of cycles, at least 1. It has no effect on an infinite test.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param infinite 1 if the test runs until RM_DiagCancelDiagnostic() is called, or else 0.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagLoopBackTestV3(HBA_NAME host, HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles,
                                       uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Like RM_DiagLoopBackTestV3(), for a port of this host.
 *
 * @param cycles Must be RM_DIAG_UNTIL_CANCELED for an infinite test.
 */
RM_API RM_STATUS LRM_DiagLoopBackTestV3(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Like RM_DiagLoopBackTestV3(), for ports of this host only. The test can also save the counters of the port.
 *
 * @param params The parameters of the test. `handle` points to the variable that receives the handle. For an infinite
 *        test, the call sets `NumCycles` to RM_DIAG_UNTIL_CANCELED.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to a remote host;
 *         RM_STATUS_ERROR_INVALID_ARG if `params` or its `handle` is null, or `NumCycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagLoopBackTestV4(HBA_NAME host, HBA_NAME port, RM_LOOPBACK_PARAMS* params);

/**
 * Like RM_DiagLoopBackTestV4(), for a port of this host.
 *
 * @param params `NumCycles` must be RM_DIAG_UNTIL_CANCELED for an infinite test. The call does not change it.
 */
RM_API RM_STATUS LRM_DiagLoopBackTestV4(HBA_NAME port, RM_LOOPBACK_PARAMS* params);

/**
 * Starts a loopback test on one link of a port's trunk.
 *
 * A remote host does not ask for a login, even if secure management is enabled.
 *
 * @param type RM_DIAG_LB_EXTERNAL or RM_DIAG_LB_INTERNAL.
 * @param lane Number of the link in the trunk of this port, counted from 1.
 * @param cycles Number of cycles, at least 1.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param infinite Pass 0. The test always ends after the given number of cycles.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagTrunkedLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                            uint8_t stopOnError, uint32_t* handle, int32_t infinite,
                                            const char* pattern);

/** Like RM_DiagTrunkedLoopBackTest(), for a port of this host. */
RM_API RM_STATUS LRM_DiagTrunkedLoopBackTest(HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                             uint8_t stopOnError, uint32_t* handle, int32_t infinite,
                                             const char* pattern);

/**
 * Starts a PCI loopback test: the adapter reads data from the host's memory and writes it back.
 *
 * @param cycles Number of cycles, at least 1.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagPciLoopBackTest(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle);

/** Like RM_DiagPciLoopBackTest(), for a port of this host. */
RM_API RM_STATUS LRM_DiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);

/**
 * Like RM_DiagPciLoopBackTest(), with a pattern and an unlimited duration.
 *
 * @param cycles Number of cycles, at least 1. It has no effect on an infinite test.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param infinite 1 if the test runs until RM_DiagCancelDiagnostic() is called, or else 0.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagPciLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError,
                                          uint32_t* handle, uint8_t infinite, const char* pattern);

/**
 * Like RM_DiagPciLoopBackTestV2(), for a port of this host.
 *
 * @param cycles Must be RM_DIAG_UNTIL_CANCELED for an infinite test.
 */
RM_API RM_STATUS LRM_DiagPciLoopBackTestV2(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                           uint8_t infinite, const char* pattern);

/**
 * Starts an echo test: another port in the fabric sends back the data that this port sends.
 *
 * @param destination WWPN of the other port.
 * @param cycles Number of cycles, at least 1.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null, `cycles` is 0 or `destination` is all zeros;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagEchoTest(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles,
                                 uint8_t stopOnError, uint32_t* handle);

/** Like RM_DiagEchoTest(), for a port of this host. */
RM_API RM_STATUS LRM_DiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                                  uint32_t* handle);

/**
 * Like RM_DiagEchoTest(), with a pattern and an unlimited duration.
 *
 * @param destination WWPN of the other port.
 * @param cycles Number of cycles, at least 1. It has no effect on an infinite test.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param infinite 1 if the test runs until RM_DiagCancelDiagnostic() is called, or else 0.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null, `cycles` is 0 or `destination` is all zeros;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagEchoTestV2(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles,
                                   uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Like RM_DiagEchoTestV2(), for a port of this host.
 *
 * @param cycles Must be RM_DIAG_UNTIL_CANCELED for an infinite test.
 */
RM_API RM_STATUS LRM_DiagEchoTestV2(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                                    uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Starts a D_Port test, in which the adapter and the switch test the link between them. The call takes one second.
 *
 * The test takes the link out of service. The link comes back only when RM_DiagGetResultsDPort() reports the end of the
 * test. Call that function also after the test has been canceled.
 *
 * @param unused Has no effect.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued. RM_DiagGetResultsDPort() reports whether the port can run it;
 *         RM_STATUS_ERROR_DYNAMIC_DPORT if the switch controls the D_Port tests of this port (dynamic D_Port);
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagDPortTest(HBA_NAME host, HBA_NAME port, uint32_t unused, uint32_t* handle);

/** Like RM_DiagDPortTest(), for a port of this host. */
RM_API RM_STATUS LRM_DiagDPortTest(HBA_NAME port, uint32_t unused, uint32_t* handle);

/**
 * Starts the self test of a 10GBASE-T port's PHY, for ports of this host only.
 *
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to a remote host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagMDIOSelfTest(HBA_NAME host, HBA_NAME port, uint32_t* handle);

/** Like RM_DiagMDIOSelfTest(), for a port of this host. */
RM_API RM_STATUS LRM_DiagMDIOSelfTest(HBA_NAME port, uint32_t* handle);

/**
 * Starts a cable test (TDR) on a 10GBASE-T port.
 *
 * RM_DiagGetResults() returns the result: _RM_TDR_RESULTS begins at the field AddlErrInfo.
 *
 * @param handle Receives the handle of the test.
 * @param unused Has no effect.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagRunTDR(HBA_NAME host, HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);

/** Like RM_DiagRunTDR(), for a port of this host. */
RM_API RM_STATUS LRM_DiagRunTDR(HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);

/**
 * Starts a trace route through the fabric. RM_DiagGetResultsFTR() returns the route.
 *
 * @param destination WWPN of the port at the end of the route.
 * @param handle Receives the handle of the test.
 * @return RM_STATUS_OK if the test has been queued;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics, or already has 32 unfinished tests;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagRunFTR(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t* handle);

/** Like RM_DiagRunFTR(), for a port of this host. */
RM_API RM_STATUS LRM_DiagRunFTR(HBA_NAME port, HBA_NAME destination, uint32_t* handle);

/**
 * Reads the progress or the result of a test.
 *
 * The status code does not report whether the test has passed. For that, read `DiagStatus` in the record.
 *
 * @param handle The handle from the start of the test.
 * @param results Receives the record, also while the test is waiting or running.
 * @return RM_STATUS_OK if the test has finished or is being canceled;
 *         RM_STATUS_ERROR_TEST_RUNNING if the test is waiting or running. Call again later;
 *         RM_STATUS_ERROR_NO_SUCH_TEST if the port has no test with this handle;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetResults(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results);

/** Like RM_DiagGetResults(), for a port of this host. */
RM_API RM_STATUS LRM_DiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results);

/**
 * Like RM_DiagGetResults(), for a trace route.
 *
 * @param route Receives the route when the test has finished.
 */
RM_API RM_STATUS RM_DiagGetResultsFTR(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results,
                                      _RM_DiagResultsFTR* route);

/** Like RM_DiagGetResultsFTR(), for a port of this host. */
RM_API RM_STATUS LRM_DiagGetResultsFTR(HBA_NAME port, uint32_t handle, rm_diag_results* results,
                                       _RM_DiagResultsFTR* route);

/**
 * Reads the result of a D_Port test. When the test has finished, the call also puts the link back into service.
 *
 * @param handle The handle from RM_DiagDPortTest().
 * @param results Receives the record, but only if the call returns RM_STATUS_OK.
 * @return RM_STATUS_OK if the test has finished or was canceled. `OverallTestResult` is the result;
 *         RM_STATUS_ERROR_TEST_RUNNING if the test is still running. Call again later;
 *         RM_STATUS_ERROR_HBA_BUSY if the port was busy for more than a minute. Call again later. The same code means
 *         that the test did not start, because another D_Port test was running on the port;
 *         RM_STATUS_ERROR_NO_SUCH_TEST if the port has no D_Port test with this handle;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the adapter is a blade, which cannot run the test;
 *         RM_STATUS_ERROR_TRANSCEIVER_UNREADABLE if the transceiver cannot be read;
 *         RM_STATUS_ERROR_SFP_NOT_SUPPORTED if the transceiver is not certified for the test;
 *         RM_STATUS_ERROR_SWITCH_NOT_SUPPORTED if the switch does not support the test;
 *         RM_STATUS_ERROR_INTERNAL_CALL if the adapter refused the test, or was reset during the test;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetResultsDPort(HBA_NAME host, HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);

/** Like RM_DiagGetResultsDPort(), for a port of this host. */
RM_API RM_STATUS LRM_DiagGetResultsDPort(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);

/**
 * Reads the port counters that a loopback test has saved (see RM_DiagLoopBackTestV4()), for ports of this host only.
 *
 * All counters are 0 until the test has finished, and if the test saves no counters.
 *
 * @param block Receives an attribute block (see RmAttributes.h).
 * @param size Before the call, the size of `block` in bytes. After the call, the number of bytes used.
 * @return RM_STATUS_OK if the block is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the block is too small. `size` is then unchanged;
 *         RM_STATUS_ERROR_NO_SUCH_TEST if the port has no test with this handle;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to a remote host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiagLBPortStats(HBA_NAME host, HBA_NAME port, uint32_t handle, uint32_t* block, uint32_t* size);

/** Like RM_GetDiagLBPortStats(), for a port of this host. */
RM_API RM_STATUS LRM_GetDiagLBPortStats(HBA_NAME port, uint32_t handle, uint32_t* block, uint32_t* size);

/**
 * Cancels a test. A running test may end a little later: RM_DiagGetResults() then reports RM_DIAG_STATE_CANCELED.
 *
 * A remote host does not ask for a login, even if secure management is enabled.
 *
 * @param handle The handle from the start of the test.
 * @return RM_STATUS_OK if the test will end, or has already finished;
 *         RM_STATUS_ERROR_INVALID_HANDLE or RM_STATUS_ERROR_NO_SUCH_TEST if the port has no test with this handle;
 *         RM_STATUS_ERROR if the test is a firmware download that has started. It cannot be canceled;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagCancelDiagnostic(HBA_NAME host, HBA_NAME port, uint32_t handle);

/** Like RM_DiagCancelDiagnostic(), for a port of this host. */
RM_API RM_STATUS LRM_DiagCancelDiagnostic(HBA_NAME port, uint32_t handle);

/**
 * Sets the nominal velocity of propagation (NVP) of the cable on a 10GBASE-T port. The cable test uses this value to
 * estimate lengths.
 *
 * @param nvp The velocity in percent of the speed of light, for example 70.
 * @return RM_STATUS_OK if the value has been set;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if this host has no converged adapter;
 *         RM_STATUS_ERROR_MAL if the port is not a 10GBASE-T port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagSetNVP(HBA_NAME host, HBA_NAME port, uint32_t nvp);

/** Like RM_DiagSetNVP(), for a port of this host. */
RM_API RM_STATUS LRM_DiagSetNVP(HBA_NAME port, uint32_t nvp);

/**
 * Does not change the line rate. It only checks whether the port belongs to a converged adapter of this host.
 *
 * @param rate Has no effect.
 * @return RM_STATUS_OK if the port belongs to a converged adapter of this host;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if it belongs to a remote host, or if this host has no converged adapter.
 */
RM_API RM_STATUS RM_SetAdvertisedLineRate(HBA_NAME host, HBA_NAME port, uint64_t rate);

/** Like RM_SetAdvertisedLineRate(), for a port of this host. */
RM_API RM_STATUS LRM_SetAdvertisedLineRate(HBA_NAME port, uint64_t rate);

/* ---- Reads and the beacon ---------------------------------------------------------------------------------------- */

/* The conventional PCI configuration space: a header of type 0, followed by the registers of the device. */
typedef struct RM_PCI_REGISTERS {
    uint32_t words[64];
} RM_PCI_REGISTERS;

#define RM_PCI_LAST_CONVENTIONAL_KIND 3

typedef struct RM_PCI_REGISTERS_V2 {
    /* The header, followed by selected PCI Express registers. If expressKind is at most RM_PCI_LAST_CONVENTIONAL_KIND,
     * only 64 words are used, as in RM_PCI_REGISTERS. */
    uint32_t words[79];
    int32_t expressKind; /* the generation of the adapter, 0 to 8 */
} RM_PCI_REGISTERS_V2;

static_assert(sizeof(RM_PCI_REGISTERS) == 256 && sizeof(RM_PCI_REGISTERS_V2) == 320, "travels between hosts");

/* A program in the flash memory of an older adapter. */
typedef struct RM_FLASHLOADLIST_ENTRY {
    uint32_t words[4]; /* next node, unused, address, length */
    uint32_t programId[2];
    char description[24];
    uint32_t isWakeupImage; /* 1 if the adapter starts with this program */
    char type[24];
    char revision[24];
} RM_FLASHLOADLIST_ENTRY;

#define RM_FLASHLOADLIST_MAX 64

typedef struct RM_FLASHLOADLIST_PARAMS {
    uint32_t count;
    RM_FLASHLOADLIST_ENTRY entries[RM_FLASHLOADLIST_MAX];
} RM_FLASHLOADLIST_PARAMS;

static_assert(sizeof(RM_FLASHLOADLIST_ENTRY) == 100 && sizeof(RM_FLASHLOADLIST_PARAMS) == 6404,
              "travels between hosts");

/* The ids of the programs that an older adapter starts. */
typedef struct RM_WAKEUP_PARAMS {
    uint32_t words[15];
    uint32_t hasExpansionRom;
} RM_WAKEUP_PARAMS;

static_assert(sizeof(RM_WAKEUP_PARAMS) == 64, "travels between hosts");

enum { RM_LOOPMAP_OTHER_PORT = 1, RM_LOOPMAP_THIS_PORT = 2 };

typedef struct RM_LOOPMAP_ENTRY {
    uint8_t kind;
    uint8_t alpa;
    uint16_t reserved;
} RM_LOOPMAP_ENTRY;

#define RM_LOOPMAP_MAX 128

typedef struct _RM_LOOPMAP {
    uint32_t count;
    RM_LOOPMAP_ENTRY entries[RM_LOOPMAP_MAX];
} _RM_LOOPMAP;

static_assert(sizeof(_RM_LOOPMAP) == 516, "travels between hosts");

typedef uint32_t RM_BEACON_STATE;
enum { RM_BEACON_UNKNOWN = 1, RM_BEACON_OFF = 2, RM_BEACON_ON = 3 };

/**
 * Reads the conventional PCI registers of an adapter.
 *
 * @return RM_STATUS_OK if the registers have been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagReadPCIRegisters(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS* registers);

/** Like RM_DiagReadPCIRegisters(), for a port of this host. */
RM_API RM_STATUS LRM_DiagReadPCIRegisters(HBA_NAME port, RM_PCI_REGISTERS* registers);

/**
 * Reads the PCI registers of an adapter, including selected PCI Express registers.
 *
 * If this read fails, the call reads the conventional registers instead, like RM_DiagReadPCIRegisters(). `expressKind`
 * is then 0. The call does not try again for NIC and iSCSI functions, or if the adapter is too hot.
 *
 * @return RM_STATUS_OK if registers have been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_NULL_BUFFER if `registers` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagReadPCIRegistersV2(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS_V2* registers);

/** Like RM_DiagReadPCIRegistersV2(), for a port of this host. */
RM_API RM_STATUS LRM_DiagReadPCIRegistersV2(HBA_NAME port, RM_PCI_REGISTERS_V2* registers);

/**
 * Lists the programs in the flash memory of an older adapter.
 *
 * @return RM_STATUS_OK if the list has been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter has no such list;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetLoadListParams(HBA_NAME host, HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);

/** Like RM_DiagGetLoadListParams(), for a port of this host. */
RM_API RM_STATUS LRM_DiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);

/**
 * Reads which programs an older adapter starts.
 *
 * @return RM_STATUS_OK if the record has been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter has no such record;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetWakeupParams(HBA_NAME host, HBA_NAME port, RM_WAKEUP_PARAMS* params);

/** Like RM_DiagGetWakeupParams(), for a port of this host. */
RM_API RM_STATUS LRM_DiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params);

/**
 * Lists the ports on the arbitrated loop to which a port is connected.
 *
 * @return RM_STATUS_OK if the list has been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support arbitrated loops;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetLoopMap(HBA_NAME host, HBA_NAME port, _RM_LOOPMAP* map);

/** Like RM_DiagGetLoopMap(), for a port of this host. */
RM_API RM_STATUS LRM_DiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map);

/**
 * Switches the beacon of a port on or off. The beacon is a light that helps to find the port in its rack.
 *
 * @param state RM_BEACON_ON switches the beacon on. Any other value switches it off.
 * @return RM_STATUS_OK if the beacon has been switched;
 *         RM_STATUS_ERROR_BEACON_ONE_PORT if the beacon of another port of this adapter is on. Switch that beacon off
 *         first;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no beacon;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagBeacon(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state);

/** Like RM_DiagBeacon(), for a port of this host. */
RM_API RM_STATUS LRM_DiagBeacon(HBA_NAME port, RM_BEACON_STATE state);

/**
 * Like RM_DiagBeacon(), with a limited duration.
 *
 * A remote host does not ask for a login, even if secure management is enabled.
 *
 * @param seconds Time until the beacon switches itself off. 0 means no limit.
 * @return The status codes of RM_DiagBeacon(), and also:
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the port is not an SLI-4 Fibre Channel port.
 */
RM_API RM_STATUS RM_DiagBeaconV2(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);

/** Like RM_DiagBeaconV2(), for a port of this host. If the port does not support SLI-4, `seconds` has no effect. */
RM_API RM_STATUS LRM_DiagBeaconV2(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);

/**
 * Reads whether the beacon of a port is on.
 *
 * @param state Receives RM_BEACON_ON, RM_BEACON_OFF, or RM_BEACON_UNKNOWN if the port has no light.
 * @return RM_STATUS_OK if the state has been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagBeaconState(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE* state);

/** Like RM_DiagBeaconState(), for a port of this host. */
RM_API RM_STATUS LRM_DiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state);

/** Not supported: always returns an error, because this library does not manage enclosures. */
RM_API RM_STATUS RM_GetAdapterFiSpySwitch(HBA_NAME port, HBA_NAME* found);

/* ---- Dumps ------------------------------------------------------------------------------------------------------- */

#define RM_DUMP_NAME_SIZE 256

typedef struct RM_DUMP_FILE_LIST {
    uint32_t count; /* before a call the capacity of the list, after it the number of files in the directory */
    uint32_t reserved;
    char names[][RM_DUMP_NAME_SIZE];
} RM_DUMP_FILE_LIST;

static_assert(sizeof(RM_DUMP_FILE_LIST) == 8, "names begin at byte 8");

/**
 * Reads how many dumps of each adapter a host keeps.
 *
 * @param host The host whose setting is read. The port does not matter.
 * @return RM_STATUS_OK if the number has been read;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if this host cannot read its preferences;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDumpRetentionCount(HBA_NAME host, HBA_NAME port, int32_t* count);

/** Like RM_GetDumpRetentionCount(), for this host. `port` has no effect. */
RM_API RM_STATUS LRM_GetDumpRetentionCount(HBA_NAME port, int32_t* count);

/**
 * Sets how many dumps of each adapter a host keeps. A new dump replaces the oldest one.
 *
 * @param host The host whose setting is changed. The port does not matter.
 * @param count Up to 500. This host keeps 10 dumps if the number is larger.
 * @return RM_STATUS_OK if the number has been saved;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if this host cannot change its preferences;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetDumpRetentionCount(HBA_NAME host, HBA_NAME port, uint32_t count);

/** Like RM_SetDumpRetentionCount(), for this host. `port` has no effect. */
RM_API RM_STATUS LRM_SetDumpRetentionCount(HBA_NAME port, uint32_t count);

/**
 * Reads the path of the directory in which a host stores its dumps.
 *
 * @param host The host whose directory is read. The port does not matter.
 * @param size Size of `directory` in bytes. It must be at least the length of the path plus 6.
 * @return RM_STATUS_OK if the path has been copied;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if `directory` is too small;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDumpDirectoryA(HBA_NAME host, HBA_NAME port, char* directory, uint32_t size);

/** Like RM_GetDumpDirectoryA(), for this host. `port` has no effect. */
RM_API RM_STATUS LRM_GetDumpDirectoryA(HBA_NAME port, char* directory, uint32_t size);

/** Not supported: always returns an error. Use RM_GetDumpDirectoryA(). */
RM_API RM_STATUS RM_GetDumpDirectoryW(HBA_NAME host, HBA_NAME port, wchar_t* directory, uint32_t size);

/** Not supported: always returns RM_STATUS_ERROR. Use LRM_GetDumpDirectoryA(). */
RM_API RM_STATUS LRM_GetDumpDirectoryW(HBA_NAME port, wchar_t* directory, uint32_t size);

/**
 * Changes the directory in which a remote host stores its dumps.
 *
 * A remote host does not ask for a login, even if secure management is enabled.
 *
 * @param directory A path of at most 255 characters.
 * @return RM_STATUS_OK if the remote host has accepted the path;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is this host. Its directory cannot be changed;
 *         RM_STATUS_ERROR_INVALID_ARG if the path is null or too long;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetDumpDirectory(HBA_NAME host, HBA_NAME port, const char* directory);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_SetDumpDirectory(HBA_NAME port, const char* directory);

/**
 * Deletes the dumps of a port's adapter from the dump directory of its host. Read-only files are kept.
 *
 * @return RM_STATUS_OK, also if there were no dumps;
 *         RM_STATUS_ERROR_MAILBOX_FAILED if the serial number of the adapter cannot be read. No file is deleted then,
 *         because the names of the files contain this number;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DeleteDumpFiles(HBA_NAME host, HBA_NAME port);

/** Like RM_DeleteDumpFiles(), for a port of this host. */
RM_API RM_STATUS LRM_DeleteDumpFiles(HBA_NAME port);

/**
 * Lists the files in the dump directory of a host, for all adapters. Dumps that are still being written are left out.
 *
 * @param list `count` is the capacity before the call, and the number of files after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_FILE_NOT_FOUND if the directory does not exist. The first dump creates it;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list);

/** Like RM_GetDumpFileNames(), for this host. `port` has no effect. */
RM_API RM_STATUS LRM_GetDumpFileNames(HBA_NAME port, RM_DUMP_FILE_LIST* list);

/**
 * Writes a dump of a port's adapter into the dump directory of its host.
 *
 * An older adapter is out of service while its dump is written.
 *
 * @return RM_STATUS_OK if the dump has been written;
 *         RM_STATUS_ERROR_HBA_BUSY if other operations used the adapter for ten minutes;
 *         RM_STATUS_ERROR_CREATE_DUMP or RM_STATUS_ERROR_WRITING_FILE if the files cannot be created or written;
 *         RM_STATUS_ERROR_LIBKDL if the adapter did not come back into service;
 *         RM_STATUS_ERROR_DUMP_FAILED if the adapter did not produce a dump;
 *         RM_STATUS_ERROR_OOB_TIMEOUT if a remote host did not reply in time, and no new dump appeared in its directory
 *         within 90 seconds;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GenerateDump(HBA_NAME host, HBA_NAME port);

/** Like RM_GenerateDump(), for a port of this host. `host` has no effect. */
RM_API RM_STATUS LRM_GenerateDump(HBA_NAME host, HBA_NAME port);

/**
 * Copies a file from the dump directory of a remote host into the dump directory of this host.
 *
 * @param name A name from RM_GetDumpFileNames(), without a directory. The copy gets the same name.
 * @return RM_STATUS_OK if the file has been copied;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is this host;
 *         RM_STATUS_ERROR_INVALID_ARG if `name` is not a plain file name;
 *         RM_STATUS_ERROR_WRITING_FILE if the copy cannot be written;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDumpFile(HBA_NAME host, HBA_NAME port, const char* name);

/**
 * Writes the failure-analysis data (FAT) of this host's converged adapters into the dump directory, and the logs of
 * their processors.
 *
 * @param host Has no effect, except that CIM hosts are not supported.
 * @return RM_STATUS_OK, even if no adapter has such data or a file could not be written;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is a CIM host.
 */
RM_API RM_STATUS RM_RetrieveFATDump(HBA_NAME host);

/** Like RM_RetrieveFATDump(), without a host. */
RM_API RM_STATUS LRM_RetrieveFATDump(void);

/**
 * Writes the failure-analysis data (FAT) of one converged adapter into the dump directory.
 *
 * The adapter then deletes its own copy of the data.
 *
 * @return RM_STATUS_OK if the file has been written;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter has no such data;
 *         RM_STATUS_ERROR_CREATE_DUMP if the dump directory cannot be created;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_RetrieveFATDump2(HBA_NAME host, HBA_NAME port);

/** Like RM_RetrieveFATDump2(), for a port of this host. */
RM_API RM_STATUS LRM_RetrieveFATDump2(HBA_NAME port);

/* ---- Settings and dumps of converged adapters -------------------------------------------------------------------- */

#define RM_VNTAG_CONFIG_FILE 1

typedef struct rmvntagconfigInfo {
    uint8_t kind; /* RM_VNTAG_CONFIG_FILE */
    uint8_t reserved[3];
    char path[512];
} rmvntagconfigInfo;

static_assert(sizeof(rmvntagconfigInfo) == 516, "callers fill it");

/* A destination to which the firmware of a converged adapter writes its log, and what it writes there. */
typedef struct RM_EVENTLOG_DEST {
    uint32_t PortMask;
    uint32_t PCIFunctionMask;
    uint32_t traceLevel;
    char Mode[8]; /* "UART", "RAM", "NVRAM" or "TFTP"; 8 characters have no terminating NUL */
} RM_EVENTLOG_DEST;

/* A module of the firmware. */
typedef struct RM_EVENTLOG_MODULE {
    RM_EVENTLOG_DEST destinations[4]; /* the list ends at an empty Mode */
    char ModuleString[32];            /* the name; 32 characters have no terminating NUL */
} RM_EVENTLOG_MODULE;

#define EVENTLOG_MAX_MODULES 64

typedef struct RM_EVENTLOG_CONFIG_ALL {
    uint32_t MaxLogEntries;
    uint32_t LogEntrySize;
    uint32_t modeCount;
    uint32_t moduleCount;
    uint32_t destinations; /* supported destinations: bit 0 UART, bit 1 RAM */
    char LoggingType[32];
    RM_EVENTLOG_MODULE modules[EVENTLOG_MAX_MODULES];
} RM_EVENTLOG_CONFIG_ALL;

static_assert(sizeof(RM_EVENTLOG_DEST) == 20 && sizeof(RM_EVENTLOG_MODULE) == 112, "travels between hosts");
static_assert(sizeof(RM_EVENTLOG_CONFIG_ALL) == 7220, "travels between hosts");

/**
 * Changes an attribute of an adapter.
 *
 * @param tag VNTagState, PfcThrottleState, ForcedLinkSpeed, SriovState, IscsiBootBiosState, FecEnabled or VepaState
 *        (see RmAttributes.h).
 * @param value A text for ForcedLinkSpeed, and a uint32_t for the other attributes.
 * @param size Size of the value in bytes.
 * @return RM_STATUS_OK if the attribute has been changed;
 *         RM_STATUS_ERROR_REBOOT_REQUIRED if it has been changed, but the new value takes effect after a restart of the
 *         host;
 *         RM_STATUS_ERROR_INVALID_ARG if the attribute cannot be changed, or if `size` does not fit it;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not have this attribute;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetAdapterAttribute(HBA_NAME host, HBA_NAME port, uint32_t tag, const void* value, uint32_t size);

/** Like RM_SetAdapterAttribute(), for a port of this host. */
RM_API RM_STATUS LRM_SetAdapterAttribute(HBA_NAME port, uint32_t tag, const void* value, uint32_t size);

/**
 * Loads a VN-Tag configuration file into a converged adapter.
 *
 * @param info `kind` is RM_VNTAG_CONFIG_FILE, and `path` is the path of the file on this host.
 * @return RM_STATUS_OK if the adapter has accepted the file;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be opened;
 *         RM_STATUS_ERROR_INVALID_FILE if the file has fewer than 120 or more than 16320 bytes;
 *         RM_STATUS_ERROR_INVALID_ARG if `kind` is not RM_VNTAG_CONFIG_FILE, or the path is empty;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetVNTagConfigInfo(HBA_NAME host, HBA_NAME port, rmvntagconfigInfo* info);

/** Like RM_SetVNTagConfigInfo(), for a port of this host. */
RM_API RM_STATUS LRM_SetVNTagConfigInfo(HBA_NAME port, rmvntagconfigInfo* info);

/**
 * Reads what the firmware of a converged adapter logs, and where it writes the log.
 *
 * @return RM_STATUS_OK if the configuration has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter has no such log;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Get_BC_EventLogConfigDataAll(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);

/** Like RM_Get_BC_EventLogConfigDataAll(), for a port of this host. */
RM_API RM_STATUS LRM_Get_BC_EventLogConfigDataAll(HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);

/**
 * Changes what one module of a converged adapter's firmware logs.
 *
 * @param module The new configuration of the module that `ModuleString` names.
 * @return RM_STATUS_OK if the configuration has been changed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter has no such log;
 *         RM_STATUS_ERROR_PARAM_VALUE if the adapter has no module with this name, or if the first destination is not
 *         valid;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Set_BC_EventLogConfigDataModule(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_MODULE* module);

/** Like RM_Set_BC_EventLogConfigDataModule(), for a port of this host. */
RM_API RM_STATUS LRM_Set_BC_EventLogConfigDataModule(HBA_NAME port, RM_EVENTLOG_MODULE* module);

/**
 * Sets how much all modules of a converged adapter's firmware log.
 *
 * @param level Trace level, 0 to 11. 1 turns the log off.
 * @param uart 1 to set the level for this destination, or else 0. The same holds for `ram`, `nvram` and `tftp`.
 * @return RM_STATUS_OK if the level has been set;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter has no such log;
 *         RM_STATUS_ERROR_PARAM_VALUE if no destination is selected;
 *         RM_STATUS_ERROR if the level is unknown;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Set_BC_EventLogTraceLevel(HBA_NAME host, HBA_NAME port, uint32_t level, uint32_t uart, uint32_t ram,
                                              uint32_t nvram, uint32_t tftp);

/** Like RM_Set_BC_EventLogTraceLevel(), for a port of this host. */
RM_API RM_STATUS LRM_Set_BC_EventLogTraceLevel(HBA_NAME port, uint32_t level, uint32_t uart, uint32_t ram,
                                               uint32_t nvram, uint32_t tftp);

/**
 * Resets the log configuration of a converged adapter's firmware to its defaults.
 *
 * @return RM_STATUS_OK if the defaults have been restored;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter has no such log;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Set_BC_DefaultLoggingConfig(HBA_NAME host, HBA_NAME port);

/** Like RM_Set_BC_DefaultLoggingConfig(), for a port of this host. */
RM_API RM_STATUS LRM_Set_BC_DefaultLoggingConfig(HBA_NAME port);

/**
 * Writes the log of a converged adapter's processor into the dump directory of its host.
 *
 * @param mode The memory from which the log is read: 0 for flash, 1 for RAM, 2 for DDR.
 * @param unused Has no effect.
 * @return RM_STATUS_OK if the dump has been written;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter has no such log;
 *         RM_STATUS_ERROR_INVALID_ARG if `mode` is unknown;
 *         RM_STATUS_ERROR_CREATE_DUMP if the files cannot be created;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GenerateEfdDump(HBA_NAME host, HBA_NAME port, uint32_t mode, uint32_t unused);

/** Like RM_GenerateEfdDump(), for a port of this host. */
RM_API RM_STATUS LRM_GenerateEfdDump(HBA_NAME port, uint32_t mode, uint32_t unused);

/**
 * Writes a core dump of a converged adapter's controller into the dump directory, for ports of this host only.
 *
 * @param reason Text that is passed on to the service for converged adapters. If it begins with "dead", the agent of
 *        this host also stops its automatic core dumps.
 * @return RM_STATUS_OK if the dump has been written;
 *         RM_STATUS_ERROR_REBOOT_REQUIRED if the dump has been written, and the host must be restarted;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         RM_STATUS_ERROR_MAL if the service for converged adapters is not available on this host;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter does not support core dumps;
 *         RM_STATUS_ERROR_CREATE_DUMP if the file cannot be created;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GenerateCoreDump(HBA_NAME host, HBA_NAME port, const char* reason);

/** Like RM_GenerateCoreDump(), for a port of this host. */
RM_API RM_STATUS LRM_GenerateCoreDump(HBA_NAME port, const char* reason);

#endif
