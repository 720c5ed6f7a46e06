/**
 * @file
 * Diagnostics: tests of a port, its registers and its beacon, and dumps.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 *
 * Functions that only converged adapters support fail for ports of this host, because the management service for these
 * adapters does not exist on this platform.
 *
 * RmHost.h explains the failures that most functions share, and which adapters are "older" and "newer". If a remote
 * host does not reply, functions that start or cancel a test, read a port, control its beacon or transfer dump files
 * return RM_STATUS_ERROR, without the reason. A test may have started all the same. "After a program was killed" below
 * says how to end an infinite test without its handle.
 *
 * # Tests
 *
 * A test runs in the background. A function that starts a test puts it into the queue of its port, and returns a handle
 * at once. Each port runs one test at a time. Call RM_DiagGetResults() with the handle until the test has finished, for
 * example once a second. RM_DiagGetResultsDPort() and RM_DiagGetResultsFTR() replace it for two kinds of test.
 *
 * RM_GetHBAFeature() reads 1 if a port supports a test (see RmAttributes.h): FEATURE_POSTTEST, FEATURE_INTLOOP,
 * FEATURE_EXTLOOP, FEATURE_PCILOOP, FEATURE_ECHOTEST, FEATURE_CNA_DDRDMA_TEST, FEATURE_CNA_MACLOOP_TEST,
 * FEATURE_CNA_PHYLOOP_TEST, FEATURE_MDIO_TEST or FEATURE_TDR_TEST. Check this first: some tests also start on a port
 * that does not support them, and then fail as on a defective port. If a port of this host has FEATURE_CNA_DDRDMA_TEST,
 * the loopbacks that it supports fail like this, even on a good adapter. Infinite tests also need FEATURE_INFINITETEST,
 * and tests that send your text FEATURE_PATTERNTEST.
 *
 * What the tests do to the disks behind the port:
 * - Loopback (also an internal one), power-on self test and D_Port test: the disks cannot be reached until the test has
 *   finished. Test such a port only if all its disks are unused, or have another path. Three functions show them:
 *   RM_GetFcpTargetMapping(), RM_VPListTargets() for virtual ports, and RM_GetAllNodeInfoV2() for NVMe targets.
 * - PCI loopback, echo and trace route: the disks can be used as before.
 *
 * While a test runs, other functions for the port can fail: after 3 seconds with RM_STATUS_ERROR_HBA_BUSY, or at once
 * with RM_STATUS_ERROR_TEST_RUNNING. But a D_Port test does not keep the port busy: RM_ResetHBA() ends it, and other
 * tests can disturb it.
 *
 * The library keeps the last 32 tests of each port. The next test takes the place of the oldest finished one, and gets
 * the same handle. RM_ExitLib() cancels all tests on ports of this host, and their handles become invalid. Tests on a
 * remote host run in its agent, and continue until they have finished or are canceled.
 *
 * # After a program was killed
 *
 * If a program is killed or ends by _exit() while it tests, dumps, resets or enables a port of this host, the port can
 * stay out of service: then the disks behind it cannot be reached. So call RM_GetPortAttributes() for each port of this
 * host when the program starts again. This call brings the port back into service. RM_InitLib() alone does not.
 *
 * Tests on a remote host continue. Store their handles in a file, so that the program can later cancel the tests with
 * RM_DiagCancelDiagnostic(). To end an infinite test without its handle, restart the management agent of the remote
 * host, and then call RM_GetPortAttributes() for the port.
 *
 * # Dumps
 *
 * A dump is a set of files with the state of an adapter, for the analysis of failures by the manufacturer. Each host
 * stores its dumps in its dump directory.
 */
#ifndef RM_DIAG_H
#define RM_DIAG_H

#include "RmTypes.h"

/* ---- Tests ------------------------------------------------------------------------------------------------------- */

/* The kind of a test, which RM_DiagGetResults() returns in the field DiagTest. */
typedef enum RM_DIAG_TEST {
    RM_DIAG_TEST_POST = 1, /* the power-on self test */
    /* A loopback inside the adapter. A Fibre Channel port also reports an external loopback as this test, as soon as it
     * runs. */
    RM_DIAG_TEST_LOOPBACK = 2,
    RM_DIAG_TEST_PCI_LOOPBACK = 3,
    RM_DIAG_TEST_ECHO = 4,
    RM_DIAG_TEST_DDR_DMA_LOOPBACK = 8,
    RM_DIAG_TEST_MAC_LOOPBACK = 9,
    RM_DIAG_TEST_PHY_LOOPBACK = 10,
    RM_DIAG_TEST_EXTERNAL_LOOPBACK = 11,
    RM_DIAG_TEST_MDIO = 12,     /* the self test of a PHY */
    RM_DIAG_TEST_TDR = 13,      /* the cable test */
    RM_DIAG_TEST_DOWNLOAD = 14, /* a firmware download, which an agent runs as a test */
    RM_DIAG_TEST_DPORT = 15,
    RM_DIAG_TEST_FTR = 16 /* the trace route through the fabric */
} RM_DIAG_TEST;

/* How far a test has got. */
enum RM_DiagState {
    RM_DIAG_STATE_WAITING = 1, /* the test waits for earlier tests, or for another operation on the port */
    RM_DIAG_STATE_RUNNING = 2,
    RM_DIAG_STATE_PAUSED = 3,
    RM_DIAG_STATE_CANCELING = 4,
    RM_DIAG_STATE_CANCELED = 5,
    RM_DIAG_STATE_COMPLETE = 6, /* the test has finished, passed or not */
    /* Internal states of a D_Port test. RM_DiagGetResultsDPort() returns status codes instead. */
    RM_DIAG_STATE_DPORT_STARTING = 7,
    RM_DIAG_STATE_DPORT_NOT_ENTERED = 8, /* the adapter could not start the test */
    RM_DIAG_STATE_DPORT_IN_USE = 9       /* another D_Port test was running on the port */
};

/* Whether a test has passed. */
enum RM_DiagStatus {
    RM_DIAG_STATUS_OK = 0,              /* passed, or no error so far */
    RM_DIAG_STATUS_ERROR = 1,           /* failed for a reason that has no code of its own */
    RM_DIAG_STATUS_ERROR_LINK_DOWN = 2, /* for an external loopback: the loopback plug is missing */
    RM_DIAG_STATUS_ERROR_TIMEOUT = 4,   /* the adapter did not enter the loopback mode or execute a command in time */
    RM_DIAG_STATUS_ERROR_TRANSMIT = 5,
    RM_DIAG_STATUS_ERROR_MISCOMPARE = 6, /* the data that came back differ from those that were sent */
    RM_DIAG_STATUS_ERROR_MAILBOX = 7,    /* the adapter or its driver could not carry out a command */
    RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED = 8,
    RM_DIAG_STATUS_ERROR_ECHO_FAILED = 9,
    RM_DIAG_STATUS_ECHO_TARGET_UNREACHABLE = 10,
    /* The adapter is too hot. After a power-on self test, the port can stay out of service: reset it with RM_ResetHBA()
     * when the adapter has cooled down. */
    RM_DIAG_STATUS_ERROR_OVERHEAT = 11,
    /* A cycle of a loopback failed. The number in the name is the error code of the driver. */
    RM_DIAG_STATUS_ERROR_CYCLE_3 = 12,
    RM_DIAG_STATUS_ERROR_CYCLE_4 = 13,
    RM_DIAG_STATUS_ERROR_CYCLE_5 = 14,
    RM_DIAG_STATUS_ERROR_CYCLE_7 = 15,
    RM_DIAG_STATUS_ERROR_CYCLE_8 = 16,
    RM_DIAG_STATUS_ERROR_DRIVER_BUSY = 17,
    /* A loopback needed to reset the port, but the reset failed. The port can be out of service: reset it later with
     * RM_ResetHBA(). */
    RM_DIAG_STATUS_ERROR_RESET_REFUSED = 18,  /* the driver refused the reset */
    RM_DIAG_STATUS_ERROR_RESET_OVERHEAT = 19, /* the adapter had stopped because it was too hot */
    RM_DIAG_STATUS_ERROR_NO_SUCH_TEST = 20,
    RM_DIAG_STATUS_ECHO_INVALID_DATA = 24
};

/* The progress and the result of a test. */
typedef struct rm_diag_results {
    uint32_t DiagTest;  /* RM_DIAG_TEST */
    uint32_t DiagState; /* RM_DiagState */
    uint32_t RequestedCycles;
    uint32_t ComplCycles;   /* the number of cycles that are done, with and without errors */
    uint32_t TimeToExecute; /* in milliseconds; 0 until the test has finished */
    uint32_t DiagStatus;    /* RM_DiagStatus; of a trace route: 0 if the route is complete, otherwise an error code */
    /* Of a firmware download: its RM_STATUS. Of a cable test: the first word of _RM_TDR_RESULTS, which also fills the
     * next four fields. */
    uint32_t AddlErrInfo;
    uint32_t CycleErrors; /* the number of cycles with an error */
    uint32_t XmitErrors;
    uint32_t RecvErrors;      /* of a Fibre Channel loopback: cycles in which wrong data came back */
    uint32_t DataMiscompares; /* only for converged adapters */
    /* The number of the link that RM_DiagTrunkedLoopBackTest() tests. It counts all links of the adapter, and not only
     * those of the trunk: from 1 while the test is waiting, and from 0 as soon as it has started. 0 for other tests. */
    uint32_t TrunkLink;
} rm_diag_results;

static_assert(sizeof(rm_diag_results) == 48, "travels between hosts");

#define RM_DIAG_UNTIL_CANCELED 0xFFFFFFFFu /* a number of cycles: the test runs until it is canceled */
#define RM_DIAG_PATTERN_SIZE 8

/* The types of loopback. RM_DiagLoopBackTestV3() says which ports support them. */
typedef uint32_t RM_DIAG_LB_TYPE;
enum {
    RM_DIAG_LB_EXTERNAL, /* through a loopback plug in the port */
    RM_DIAG_LB_INTERNAL, /* inside the adapter */
    RM_DIAG_LB_DDR_DMA,  /* from the host's memory to that of the adapter, and back */
    RM_DIAG_LB_MAC,      /* inside the adapter: the MAC returns the data before they reach the PHY */
    RM_DIAG_LB_PHY       /* inside the adapter: the PHY, which drives the cable, returns the data */
};

/* Which counters of the port a loopback test records for RM_GetDiagLBPortStats():
 * - RM_DIAG_STATS_NONE: none.
 * - RM_DIAG_STATS_DIFFERENCE: how much each counter has increased during the test.
 * - RM_DIAG_STATS_CLEARED: the values at the end of the test, which begins with RM_ResetPortStatistics(). */
enum { RM_DIAG_STATS_NONE, RM_DIAG_STATS_DIFFERENCE, RM_DIAG_STATS_CLEARED };

/* The parameters of RM_DiagLoopBackTestV4(). */
typedef struct RM_LOOPBACK_PARAMS {
    uint32_t reserved;
    RM_DIAG_LB_TYPE type;
    uint32_t NumCycles; /* at least 1 */
    uint32_t reserved2;
    uint32_t* handle;                   /* points to the variable that receives the handle of the test */
    uint32_t statisticsMode;            /* RM_DIAG_STATS_* */
    char Pattern[RM_DIAG_PATTERN_SIZE]; /* see `pattern` of RM_DiagLoopBackTestV3() */
    uint8_t StopFlag;                   /* 1: the test stops at the first error */
    uint8_t Infinite;                   /* 1: the test runs until it is canceled */
    uint8_t reserved3[2];
} RM_LOOPBACK_PARAMS, LoopbackTestParams;

static_assert(offsetof(RM_LOOPBACK_PARAMS, handle) == 16 && sizeof(RM_LOOPBACK_PARAMS) == 32 + sizeof(void*),
              "callers fill it");

/* The result of a cable test, for each of the wire pairs A to D. The library passes on what the adapter reports, and
 * does not know the meaning of the numbers. */
typedef struct _RM_TDR_RESULTS {
    uint8_t results[4];
    uint32_t lengths[4]; /* estimated lengths */
} _RM_TDR_RESULTS;

static_assert(sizeof(_RM_TDR_RESULTS) == 20, "stands in the last words of rm_diag_results");

#define DPORT_PHASE_HAS_ERRORS 0x01 /* the phase reports error counters instead of a latency */

/* One phase of a D_Port test (see RM_DiagDPortTest()). The library passes on the numbers of the adapter, and does not
 * know its codes for results and phases. Only the documentation of the adapter explains them. */
typedef struct RM_DPortPhase {
    uint8_t PhaseResult; /* the adapter's code for the result of the phase */
    uint8_t Phase;       /* the adapter's code for the phase */
    uint8_t flags;       /* DPORT_PHASE_HAS_ERRORS; ignore the other bits */
    uint8_t reserved;
    /* With DPORT_PHASE_HAS_ERRORS: the number of errors that the local port has detected. Otherwise the latency, whose
     * unit the adapter defines. */
    uint32_t PhaseLatency;
    uint32_t RemDetErrs; /* with DPORT_PHASE_HAS_ERRORS: the number of errors that the remote port has detected */
} RM_DPortPhase;

#define DPORT_MAX_PHASES 37  /* the capacity of the record */
#define DPORT_MOST_PHASES 32 /* the largest number of phases that a test reports */

/* The result of a D_Port test. */
typedef struct _RM_DIAG_RESULTS_DPORT {
    rm_diag_results results; /* only DiagState and DiagStatus are used */
    /* The adapter's code for the result: 0 if the test has not run to its end. Only the documentation of the adapter
     * says which codes mean that the test has passed. */
    uint8_t OverallTestResult;
    uint8_t NumPhases; /* the number of entries in `phases` */
    uint8_t reserved[2];
    /* The adapter does not report the units of the next three numbers. They are not verified, but nanoseconds, meters
     * and bytes are likely. */
    uint32_t RoundTripLatency;
    uint32_t LinkDistance;
    uint16_t FrameSize;
    uint16_t BuffersRequired; /* the number of buffer credits that a link of this length needs */
    RM_DPortPhase phases[DPORT_MAX_PHASES];
    uint8_t reserved2[4];
} _RM_DIAG_RESULTS_DPORT;

static_assert(sizeof(_RM_DIAG_RESULTS_DPORT) == 512, "travels between hosts");
static_assert(offsetof(_RM_DIAG_RESULTS_DPORT, phases) == 64, "travels between hosts");

/* A name (WWN) on the route that a trace route has found, and a number that the fabric reports with it. The meaning of
 * the number is not known. */
typedef struct RM_TraceEntry {
    HBA_NAME port;
    uint32_t value;
} RM_TraceEntry;

/* One switch on the route. The fabric describes it by three names with numbers. The library passes them on in the order
 * of the fabric, and does not know which of them is the switch itself. */
typedef struct RM_TraceHop {
    RM_TraceEntry entries[3];
    uint8_t reserved[8];
} RM_TraceHop;

#define TRACE_MAX_HOPS 20

/* The result of a trace route. */
typedef struct _RM_DiagResultsFTR {
    uint32_t reserved;
    uint32_t HopCount; /* the number of entries in `hops` */
    RM_TraceHop hops[TRACE_MAX_HOPS];
    uint8_t reserved2[8];
} _RM_DiagResultsFTR;

static_assert(sizeof(RM_TraceHop) == 44 && sizeof(_RM_DiagResultsFTR) == 896, "travels between hosts");

/**
 * Starts a power-on self test (POST): the port restarts and tests itself. The disks behind the port cannot be reached
 * until the test has finished.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagRunPOST(HBA_NAME host, HBA_NAME port, uint32_t* handle);

/** Starts a power-on self test of a port of this host, like RM_DiagRunPOST(). */
RM_API RM_STATUS LRM_DiagRunPOST(HBA_NAME port, uint32_t* handle);

/**
 * Starts a loopback test: the port sends data to itself and compares what comes back. The disks behind the port cannot
 * be reached until the test has finished, even for a loopback inside the adapter.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param internal 1 for a loopback inside the adapter, 0 for an external one, which needs a loopback plug in the port.
 * @param cycles Number of cycles, at least 1, for example 10.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles,
                                     uint8_t stopOnError, uint32_t* handle);

/**
 * Starts a loopback test on a port of this host, like RM_DiagLoopBackTest().
 *
 * @param internal 1 for a loopback inside the adapter, 0 for an external one, which needs a loopback plug in the port.
 * @param cycles Number of cycles, for example 10. 0 starts a test that ends at once.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for LRM_DiagGetResults() and LRM_DiagCancelDiagnostic().
 */
RM_API RM_STATUS LRM_DiagLoopBackTest(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                      uint32_t* handle);

/**
 * Starts a loopback test, like RM_DiagLoopBackTest(), but the test can also send a text that you choose, and can run
 * until it is canceled. The disks behind the port cannot be reached until the test has finished.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param internal 1 for a loopback inside the adapter, 0 for an external one, which needs a loopback plug.
 * @param cycles Number of cycles, at least 1. For an infinite test, pass RM_DIAG_UNTIL_CANCELED.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @param infinite 1 for an infinite test, which runs until RM_DiagCancelDiagnostic() is called. 0 for a normal test.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles,
                                       uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Starts a loopback test on a port of this host, like RM_DiagLoopBackTestV2().
 *
 * @param internal 1 for a loopback inside the adapter, 0 for an external one, which needs a loopback plug in the port.
 * @param cycles Number of cycles, for example 10, or RM_DIAG_UNTIL_CANCELED for an infinite test. 0 starts a test that
 *        ends at once.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for LRM_DiagGetResults() and LRM_DiagCancelDiagnostic().
 * @param infinite 1 for an infinite test, which runs until LRM_DiagCancelDiagnostic() is called. 0 for a normal test.
 * @param pattern Text of up to 8 characters that the test sends. If it is null or empty, the test sends its usual data.
 */
RM_API RM_STATUS LRM_DiagLoopBackTestV2(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Starts a loopback test of any type. The test can also send a text that you choose, and can run until it is canceled.
 * The disks behind the port cannot be reached until the test has finished.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param type The place where the data turn back:
 *        - RM_DIAG_LB_EXTERNAL: in a loopback plug, which must be in the port.
 *        - RM_DIAG_LB_INTERNAL: inside the adapter (only Fibre Channel ports).
 *        - RM_DIAG_LB_DDR_DMA: in the memory of the adapter (only converged adapters).
 *        - RM_DIAG_LB_MAC: in the MAC of the adapter, before the data reach the PHY (only converged adapters).
 *        - RM_DIAG_LB_PHY: in the PHY, the chip that drives the cable (only converged adapters).
 * @param cycles Number of cycles, at least 1. For an infinite test, pass RM_DIAG_UNTIL_CANCELED.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @param infinite 1 for an infinite test, which runs until RM_DiagCancelDiagnostic() is called. 0 for a normal test.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagLoopBackTestV3(HBA_NAME host, HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles,
                                       uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Starts a loopback test of any type on a port of this host, like RM_DiagLoopBackTestV3().
 *
 * @param type RM_DIAG_LB_EXTERNAL for any port with a loopback plug, or RM_DIAG_LB_INTERNAL for a Fibre Channel port.
 *        RM_DIAG_LB_DDR_DMA, RM_DIAG_LB_MAC or RM_DIAG_LB_PHY for a converged adapter.
 * @param cycles Number of cycles, for example 10, or RM_DIAG_UNTIL_CANCELED for an infinite test. 0 starts a test that
 *        ends at once.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for LRM_DiagGetResults() and LRM_DiagCancelDiagnostic().
 * @param infinite 1 for an infinite test, which runs until LRM_DiagCancelDiagnostic() is called. 0 for a normal test.
 * @param pattern Text of up to 8 characters that the test sends. If it is null or empty, the test sends its usual data.
 */
RM_API RM_STATUS LRM_DiagLoopBackTestV3(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Starts a loopback test of any type on a port of this host. The test can also record what the port counts during the
 * test, for example frames and errors. RM_GetDiagLBPortStats() reads these counters after the test. The disks behind
 * the port cannot be reached until the test has finished.
 *
 * @param host Pass all zeros, because only ports of this host are supported.
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param params The parameters of the test: set all fields that are not reserved. `type` selects the loopback, for
 *        example RM_DIAG_LB_INTERNAL (see RM_DiagLoopBackTestV3()). `handle` points to the variable that receives the
 *        handle. To record the counters, set `statisticsMode` to RM_DIAG_STATS_DIFFERENCE, and otherwise to
 *        RM_DIAG_STATS_NONE. For an infinite test, set `Infinite` to 1 and `NumCycles` to RM_DIAG_UNTIL_CANCELED. The
 *        test does not need the record after the call.
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to a remote host;
 *         RM_STATUS_ERROR_INVALID_ARG if `params` or its `handle` is null, or `NumCycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagLoopBackTestV4(HBA_NAME host, HBA_NAME port, RM_LOOPBACK_PARAMS* params);

/**
 * Starts a loopback test on a port of this host, like RM_DiagLoopBackTestV4(). LRM_GetDiagLBPortStats() reads the
 * counters after the test.
 *
 * @param params The parameters of the test, as for RM_DiagLoopBackTestV4(). If `NumCycles` is 0, the test ends at once.
 */
RM_API RM_STATUS LRM_DiagLoopBackTestV4(HBA_NAME port, RM_LOOPBACK_PARAMS* params);

/**
 * Starts a loopback test on one link of a port's trunk. A trunk combines several links of an adapter into one port. It
 * is possible that the disks behind the port cannot be reached until the test has finished.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param type RM_DIAG_LB_INTERNAL, or RM_DIAG_LB_EXTERNAL if there is a loopback plug in the socket of the link.
 * @param lane Number of the link in the trunk of this port, counted from 1. A trunk has four links if `trunkMode` from
 *        RM_GetTrunkInfo() is TRUNK_FOUR_LINKS, and otherwise two.
 * @param cycles Number of cycles, at least 1.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @param infinite Pass 0. The test always ends after `cycles` cycles.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @return RM_STATUS_OK if the test has been queued. It runs in the background, and fails if the port has no trunk;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagTrunkedLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                            uint8_t stopOnError, uint32_t* handle, int32_t infinite,
                                            const char* pattern);

/**
 * Starts a loopback test on one link of a trunk, like RM_DiagTrunkedLoopBackTest(), for a port of this host.
 *
 * @param type RM_DIAG_LB_EXTERNAL for a loopback through a plug in the socket of the link, RM_DIAG_LB_INTERNAL for one
 *        inside the adapter.
 * @param lane Number of the link in the trunk of this port: 1 or 2, or up to 4 if the trunk has four links.
 * @param cycles Number of cycles, for example 10. 0 starts a test that ends at once.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for LRM_DiagGetResults() and LRM_DiagCancelDiagnostic().
 * @param infinite Pass 0. The test always ends after `cycles` cycles.
 * @param pattern Text of up to 8 characters that the test sends. If it is null or empty, the test sends its usual data.
 */
RM_API RM_STATUS LRM_DiagTrunkedLoopBackTest(HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                             uint8_t stopOnError, uint32_t* handle, int32_t infinite,
                                             const char* pattern);

/**
 * Starts a PCI loopback test: the adapter reads data from the host's memory and writes it back. The disks behind the
 * port can be used during the test.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param cycles Number of cycles, at least 1.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagPciLoopBackTest(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle);

/**
 * Starts a PCI loopback test on a port of this host, like RM_DiagPciLoopBackTest().
 *
 * @param cycles Number of cycles, for example 10. 0 starts a test that ends at once.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for LRM_DiagGetResults() and LRM_DiagCancelDiagnostic().
 */
RM_API RM_STATUS LRM_DiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);

/**
 * Starts a PCI loopback test, like RM_DiagPciLoopBackTest(), but the test can also send a text that you choose, and can
 * run until it is canceled. The disks behind the port can be used during the test.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param cycles Number of cycles, at least 1. For an infinite test, pass RM_DIAG_UNTIL_CANCELED.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @param infinite 1 for an infinite test, which runs until RM_DiagCancelDiagnostic() is called. 0 for a normal test.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null or `cycles` is 0;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagPciLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError,
                                          uint32_t* handle, uint8_t infinite, const char* pattern);

/**
 * Starts a PCI loopback test on a port of this host, like RM_DiagPciLoopBackTestV2().
 *
 * @param cycles Number of cycles, for example 10, or RM_DIAG_UNTIL_CANCELED for an infinite test. 0 starts a test that
 *        ends at once.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for LRM_DiagGetResults() and LRM_DiagCancelDiagnostic().
 * @param infinite 1 for an infinite test, which runs until LRM_DiagCancelDiagnostic() is called. 0 for a normal test.
 * @param pattern Text of up to 8 characters that the test sends. If it is null or empty, the test sends its usual data.
 */
RM_API RM_STATUS LRM_DiagPciLoopBackTestV2(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                           uint8_t infinite, const char* pattern);

/**
 * Starts an echo test: another port in the fabric sends back the data that this port sends. The disks behind the port
 * can be used during the test.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param destination WWPN of the other port, for example of a target that RM_GetAllNodeInfo() lists. It must support
 *        the command ECHO. Only the test shows whether it does: if not, `DiagStatus` in the results is
 *        RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED.
 * @param cycles Number of cycles, at least 1.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null, `cycles` is 0 or `destination` is all zeros;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagEchoTest(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles,
                                 uint8_t stopOnError, uint32_t* handle);

/**
 * Starts an echo test between a port of this host and another port, like RM_DiagEchoTest().
 *
 * @param destination WWPN of the other port, for example of a target that LRM_GetAllNodeInfo() lists.
 * @param cycles Number of cycles, for example 10. 0 starts a test that ends at once.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for LRM_DiagGetResults() and LRM_DiagCancelDiagnostic().
 */
RM_API RM_STATUS LRM_DiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                                  uint32_t* handle);

/**
 * Starts an echo test, like RM_DiagEchoTest(), but the test can also send a text that you choose, and can run until it
 * is canceled. The disks behind the port can be used during the test.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param destination WWPN of the other port, for example of a target that RM_GetAllNodeInfo() lists. It must support
 *        the command ECHO. Only the test shows whether it does: if not, `DiagStatus` in the results is
 *        RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED.
 * @param cycles Number of cycles, at least 1. For an infinite test, pass RM_DIAG_UNTIL_CANCELED.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @param infinite 1 for an infinite test, which runs until RM_DiagCancelDiagnostic() is called. 0 for a normal test.
 * @param pattern Text of up to 8 characters that the test sends. 8 characters need no terminating NUL. If the pattern
 *        is null or empty, the test sends its usual data.
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_INVALID_ARG if `handle` is null, `cycles` is 0 or `destination` is all zeros;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagEchoTestV2(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles,
                                   uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Starts an echo test between a port of this host and another port, like RM_DiagEchoTestV2().
 *
 * @param destination WWPN of the other port, for example of a target that LRM_GetAllNodeInfo() lists.
 * @param cycles Number of cycles, for example 10, or RM_DIAG_UNTIL_CANCELED for an infinite test. 0 starts a test that
 *        ends at once.
 * @param stopOnError 1 if the test stops at the first error, 0 if it continues.
 * @param handle Receives the handle for LRM_DiagGetResults() and LRM_DiagCancelDiagnostic().
 * @param infinite 1 for an infinite test, which runs until LRM_DiagCancelDiagnostic() is called. 0 for a normal test.
 * @param pattern Text of up to 8 characters that the test sends. If it is null or empty, the test sends its usual data.
 */
RM_API RM_STATUS LRM_DiagEchoTestV2(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                                    uint32_t* handle, int32_t infinite, const char* pattern);

/**
 * Starts a D_Port test, in which the adapter and the switch test the link between them, with its transceivers and its
 * cable. The call takes one second.
 *
 * The test takes the link out of service, so the disks behind the port cannot be reached. The link comes back only when
 * RM_DiagGetResultsDPort() reports the end of the test. So call that function also after you have canceled the test.
 * The link of a port of this host also comes back when the last RM_ExitLib() stops the library, or at exit(). If the
 * handle of a remote test is lost, call RM_ResetHBA().
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param unused Has no effect.
 * @param handle Receives the handle for RM_DiagGetResultsDPort() and RM_DiagCancelDiagnostic().
 * @return RM_STATUS_OK if the test has been queued. RM_DiagGetResultsDPort() reports whether the port can run it;
 *         RM_STATUS_ERROR_DYNAMIC_DPORT if the switch controls the D_Port tests of this port (dynamic D_Port);
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagDPortTest(HBA_NAME host, HBA_NAME port, uint32_t unused, uint32_t* handle);

/**
 * Starts a D_Port test of the link between a port of this host and its switch, like RM_DiagDPortTest().
 *
 * @param unused Has no effect.
 * @param handle Receives the handle for LRM_DiagGetResultsDPort() and LRM_DiagCancelDiagnostic().
 */
RM_API RM_STATUS LRM_DiagDPortTest(HBA_NAME port, uint32_t unused, uint32_t* handle);

/**
 * Starts the self test of a 10GBASE-T port's PHY (the chip that drives the cable), for ports of this host only.
 *
 * @param host Pass all zeros, because ports of remote hosts are not supported.
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @return RM_STATUS_OK if the test has been queued. It runs in the background, and fails on a Fibre Channel port;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to a remote host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagMDIOSelfTest(HBA_NAME host, HBA_NAME port, uint32_t* handle);

/** Starts the self test of a 10GBASE-T port's PHY, like RM_DiagMDIOSelfTest(). */
RM_API RM_STATUS LRM_DiagMDIOSelfTest(HBA_NAME port, uint32_t* handle);

/**
 * Starts a cable test (TDR, time-domain reflectometry) on a 10GBASE-T port.
 *
 * RM_DiagGetResults() returns the result in the field AddlErrInfo and the four fields after it. Copy these 20 bytes to
 * a record of type _RM_TDR_RESULTS.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param handle Receives the handle for RM_DiagGetResults() and RM_DiagCancelDiagnostic().
 * @param unused Has no effect.
 * @return RM_STATUS_OK if the test has been queued. It runs in the background, and fails on a Fibre Channel port;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagRunTDR(HBA_NAME host, HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);

/** Starts a cable test on a 10GBASE-T port of this host, like RM_DiagRunTDR(). `unused` has no effect. */
RM_API RM_STATUS LRM_DiagRunTDR(HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);

/**
 * Starts a trace route: the fabric reports through which switches the data to another port travel.
 * RM_DiagGetResultsFTR() returns the route. The disks behind the port can be used during the test. Only newer Fibre
 * Channel adapters (with SLI-4) can run it.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param destination WWPN of the port at the end of the route, for example of a target that RM_GetAllNodeInfo() lists.
 * @param handle Receives the handle for RM_DiagGetResultsFTR() and RM_DiagCancelDiagnostic().
 * @return RM_STATUS_OK if the test has been queued. It runs in the background;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port cannot run this test;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port cannot run any test, or already has 32 unfinished tests;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagRunFTR(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t* handle);

/**
 * Starts a trace route from a port of this host to another port, like RM_DiagRunFTR().
 *
 * @param destination WWPN of the port at the end of the route, for example of a target that LRM_GetAllNodeInfo() lists.
 * @param handle Receives the handle for LRM_DiagGetResultsFTR() and LRM_DiagCancelDiagnostic().
 */
RM_API RM_STATUS LRM_DiagRunFTR(HBA_NAME port, HBA_NAME destination, uint32_t* handle);

/**
 * Reads the progress or the result of a test.
 *
 * The test has passed if `DiagState` in the record is RM_DIAG_STATE_COMPLETE, and `DiagStatus` is RM_DIAG_STATUS_OK.
 * The status code that the call returns does not say whether the test has passed. RM_DiagGetResults() does not show the
 * result of a D_Port test: call RM_DiagGetResultsDPort() instead.
 *
 * For a port of this host, the call returns at once. If a remote host does not reply, the call can take 5 minutes.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param handle The handle from the start of the test.
 * @param results Receives the record, also while the test is waiting or running.
 * @return RM_STATUS_OK if the test has finished or is being canceled;
 *         RM_STATUS_ERROR_TEST_RUNNING if the test is waiting or running. Call again later;
 *         RM_STATUS_ERROR_NO_SUCH_TEST if the port has no test with this handle;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetResults(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results);

/**
 * Reads the progress or the result of a test on a port of this host, like RM_DiagGetResults().
 *
 * @param handle The handle from the start of the test, for example from LRM_DiagLoopBackTest().
 * @param results Receives all fields, also while the test is waiting or running.
 */
RM_API RM_STATUS LRM_DiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results);

/**
 * Reads the progress or the result of a trace route.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param handle The handle from RM_DiagRunFTR().
 * @param results Receives the progress, also while the test is waiting or running.
 * @param route Receives the route when the test has finished: the first `HopCount` entries of `hops`, one for each
 *        switch. An entry contains three names (WWNs). The fabric does not say which of them is the switch, so show all
 *        three to the user. Ignore the number with each name, because its meaning is not known.
 * @return RM_STATUS_OK if the test has finished or is being canceled. The route is complete if `DiagState` is
 *         RM_DIAG_STATE_COMPLETE and `DiagStatus` is 0;
 *         RM_STATUS_ERROR_TEST_RUNNING if the test is waiting or running. Call again later;
 *         RM_STATUS_ERROR_NO_SUCH_TEST if the port has no test with this handle;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetResultsFTR(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results,
                                      _RM_DiagResultsFTR* route);

/**
 * Reads the progress or the result of a trace route from a port of this host, like RM_DiagGetResultsFTR().
 *
 * @param handle The handle from LRM_DiagRunFTR().
 * @param results Receives the progress, also while the test is waiting or running.
 * @param route Receives the route when the test has finished.
 */
RM_API RM_STATUS LRM_DiagGetResultsFTR(HBA_NAME port, uint32_t handle, rm_diag_results* results,
                                       _RM_DiagResultsFTR* route);

/**
 * Reads the result of a D_Port test. When the test has finished, the call also puts the link back into service.
 *
 * Call the function again, for example once a second, while it returns RM_STATUS_ERROR_TEST_RUNNING. One call can take
 * more than a minute, and 5 minutes if a remote host does not reply.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param handle The handle from RM_DiagDPortTest().
 * @param results Receives the record, but only if the call returns RM_STATUS_OK. `results.DiagState` is
 *        RM_DIAG_STATE_CANCELED if the test was canceled. Ignore any other state. Only the documentation of the adapter
 *        explains `OverallTestResult`. Without it, look for errors in `phases` (see RM_DPortPhase).
 * @return RM_STATUS_OK if the test has finished, passed or not, or was canceled;
 *         RM_STATUS_ERROR_TEST_RUNNING if the test is still running. Call again later;
 *         RM_STATUS_ERROR_HBA_BUSY if the port is in use. If the call has taken more than a minute, call again later.
 *         If it has returned at once, an earlier D_Port test of the port had not ended: start a new test later;
 *         RM_STATUS_ERROR_NO_SUCH_TEST if the port has no D_Port test with this handle;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED, RM_STATUS_ERROR_SFP_NOT_SUPPORTED or RM_STATUS_ERROR_SWITCH_NOT_SUPPORTED
 *         if the adapter, its transceiver or the switch does not support the test;
 *         RM_STATUS_ERROR_TRANSCEIVER_UNREADABLE if the transceiver cannot be read, or if the port has a trunk;
 *         RM_STATUS_ERROR_VPORT_LINK_DOWN, RM_STATUS_ERROR_LINK_UNAVAILABLE or RM_STATUS_ERROR_NO_SWITCH_CONNECTION if
 *         the port has no link to a switch;
 *         RM_STATUS_ERROR_INTERNAL_CALL if the adapter refused the test, as older ones do, or was reset meanwhile;
 *         or a common failure (see RmHost.h). If a remote host has not replied, call again.
 */
RM_API RM_STATUS RM_DiagGetResultsDPort(HBA_NAME host, HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);

/**
 * Reads the result of a D_Port test on a port of this host, and then puts the link back into service, like
 * RM_DiagGetResultsDPort().
 *
 * @param handle The handle from LRM_DiagDPortTest().
 * @param results Receives the result, but only if the call returns RM_STATUS_OK.
 */
RM_API RM_STATUS LRM_DiagGetResultsDPort(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);

/**
 * Reads what a port has counted during a loopback test, for example frames and errors. The test must have been started
 * with RM_DiagLoopBackTestV4().
 *
 * All counters are 0 if the test is still running, if it was started with RM_DIAG_STATS_NONE, and for some converged
 * adapters.
 *
 * @param host Pass all zeros, because only ports of this host are supported.
 * @param port The port that RM_DiagLoopBackTestV4() has tested.
 * @param handle The handle from RM_DiagLoopBackTestV4().
 * @param block Receives the counters as an attribute block. RM_GetAttributeValue() finds a counter by its tag, for
 *        example TxFrames. The tags are the same as for RM_GetPortStatistics(). 4096 bytes are always enough.
 * @param size Before the call, the size of `block` in bytes. After the call, the number of bytes used.
 * @return RM_STATUS_OK if the block is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the block is too small. `size` is then unchanged;
 *         RM_STATUS_ERROR_NO_SUCH_TEST if the port has no test with this handle;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to a remote host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiagLBPortStats(HBA_NAME host, HBA_NAME port, uint32_t handle, uint32_t* block, uint32_t* size);

/**
 * Reads what a port of this host has counted during a loopback test, like RM_GetDiagLBPortStats().
 *
 * @param handle The handle from LRM_DiagLoopBackTestV4().
 * @param block Receives the counters as an attribute block, in which RM_GetAttributeValue() finds a counter. 4096 bytes
 *        are always enough.
 * @param size Before the call, the size of `block` in bytes. After the call, the number of bytes used.
 */
RM_API RM_STATUS LRM_GetDiagLBPortStats(HBA_NAME port, uint32_t handle, uint32_t* block, uint32_t* size);

/**
 * Cancels a test. A running test may end a little later: RM_DiagGetResults() reports RM_DIAG_STATE_CANCELED when the
 * test has ended. After you have canceled a D_Port test, also call RM_DiagGetResultsDPort(), because that function puts
 * the link of the port back into service.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param handle The handle from the start of the test.
 * @return RM_STATUS_OK if the test will end, or has already finished;
 *         RM_STATUS_ERROR_INVALID_HANDLE or RM_STATUS_ERROR_NO_SUCH_TEST if the port has no test with this handle;
 *         RM_STATUS_ERROR if the remote host does not reply;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagCancelDiagnostic(HBA_NAME host, HBA_NAME port, uint32_t handle);

/** Cancels a test on a port of this host, like RM_DiagCancelDiagnostic(). */
RM_API RM_STATUS LRM_DiagCancelDiagnostic(HBA_NAME port, uint32_t handle);

/**
 * Sets the nominal velocity of propagation (NVP) for the cable test of a 10GBASE-T port. The test uses this value to
 * estimate lengths.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param nvp The velocity in percent of the speed of light, for example 70. It depends on the type of cable.
 * @return RM_STATUS_OK if the value has been set;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host, or not to a converged adapter;
 *         RM_STATUS_ERROR_MAL if the port is not a 10GBASE-T port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagSetNVP(HBA_NAME host, HBA_NAME port, uint32_t nvp);

/**
 * Sets the signal velocity with which the cable test of a 10GBASE-T port estimates lengths, like RM_DiagSetNVP(), for a
 * port of this host.
 */
RM_API RM_STATUS LRM_DiagSetNVP(HBA_NAME port, uint32_t nvp);

/** Not supported: does not change the line rate, and always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS RM_SetAdvertisedLineRate(HBA_NAME host, HBA_NAME port, uint64_t rate);

/** Not supported: does not change the line rate, and always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_SetAdvertisedLineRate(HBA_NAME port, uint64_t rate);

/* ---- Reads and the beacon ---------------------------------------------------------------------------------------- */

/* The conventional PCI configuration space: a header of type 0, followed by the registers of the device. */
typedef struct RM_PCI_REGISTERS {
    uint32_t words[64];
} RM_PCI_REGISTERS;

#define RM_PCI_LAST_CONVENTIONAL_KIND 3 /* the last generation of adapters without PCI Express registers */

/* The PCI registers of an adapter of any generation. `expressKind` says what `words` contains:
 * - 0 to 3 (RM_PCI_LAST_CONVENTIONAL_KIND): the first 64 words of the PCI configuration space.
 * - 4 and 5: the first 79 words of the PCI configuration space.
 * - 6 to 8: selected registers. Words 0 to 15 are the standard header of the configuration space. The other registers
 *   are PCI capabilities, which begin at these words: power management at 22, MSI at 24, MSI-X at 30, VPD at 33, PCI
 *   Express at 37, advanced error reporting at 64, and power budgeting at 75. A capability that the adapter does not
 *   have is 0. */
typedef struct RM_PCI_REGISTERS_V2 {
    uint32_t words[79];
    int32_t expressKind; /* says which registers `words` contains */
} RM_PCI_REGISTERS_V2;

static_assert(sizeof(RM_PCI_REGISTERS) == 256 && sizeof(RM_PCI_REGISTERS_V2) == 320, "travels between hosts");

/* A program in the flash memory of an older adapter. */
typedef struct RM_FLASHLOADLIST_ENTRY {
    /* The address of the next entry in the adapter's memory, an unused word, the address of the program, and its length
     * in bytes. */
    uint32_t words[4];
    uint32_t programId[2];
    char description[24];
    uint32_t isWakeupImage; /* 1 if the adapter starts with this program */
    char type[24];
    char revision[24];
} RM_FLASHLOADLIST_ENTRY;

#define RM_FLASHLOADLIST_MAX 64

/* The programs in the flash memory of an older adapter. */
typedef struct RM_FLASHLOADLIST_PARAMS {
    uint32_t count;
    RM_FLASHLOADLIST_ENTRY entries[RM_FLASHLOADLIST_MAX];
} RM_FLASHLOADLIST_PARAMS;

static_assert(sizeof(RM_FLASHLOADLIST_ENTRY) == 100 && sizeof(RM_FLASHLOADLIST_PARAMS) == 6404,
              "travels between hosts");

/* Which programs of its flash memory an older adapter loads when it starts. */
typedef struct RM_WAKEUP_PARAMS {
    /* The ids of the programs, 2 words each (the `programId` of RM_FLASHLOADLIST_ENTRY): words 0 and 1 the firmware, 3
     * and 4 the boot BIOS, 5 to 12 the firmware parts for SLI-1 to SLI-4, 13 and 14 the expansion ROM. If the first
     * word of an id is 0, the adapter loads no such program. Word 2 is reserved. */
    uint32_t words[15];
    uint32_t hasExpansionRom; /* 1 if adapters of this family have an expansion ROM, otherwise 0 */
} RM_WAKEUP_PARAMS;

static_assert(sizeof(RM_WAKEUP_PARAMS) == 64, "travels between hosts");

enum { RM_LOOPMAP_OTHER_PORT = 1, RM_LOOPMAP_THIS_PORT = 2 };

/* A port on an arbitrated loop. */
typedef struct RM_LOOPMAP_ENTRY {
    uint8_t kind; /* RM_LOOPMAP_OTHER_PORT or RM_LOOPMAP_THIS_PORT */
    uint8_t alpa; /* the address of the port on the loop (AL_PA) */
    uint16_t reserved;
} RM_LOOPMAP_ENTRY;

#define RM_LOOPMAP_MAX 128

/* The ports on an arbitrated loop, in the order of the loop. */
typedef struct _RM_LOOPMAP {
    uint32_t count;
    RM_LOOPMAP_ENTRY entries[RM_LOOPMAP_MAX];
} _RM_LOOPMAP;

static_assert(sizeof(_RM_LOOPMAP) == 516, "travels between hosts");

/* The state of a beacon, which is a light that helps to find the port in its rack. */
typedef uint32_t RM_BEACON_STATE;
enum { RM_BEACON_UNKNOWN = 1, RM_BEACON_OFF = 2, RM_BEACON_ON = 3 };

/**
 * Reads the conventional PCI registers of an adapter.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param registers Receives the first 256 bytes of the PCI configuration space.
 * @return RM_STATUS_OK if the registers have been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no diagnostics;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagReadPCIRegisters(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS* registers);

/**
 * Reads the conventional PCI registers of an adapter of this host, like RM_DiagReadPCIRegisters().
 *
 * @param registers Receives the first 256 bytes of the PCI configuration space. You need not set any field before the
 *        call.
 */
RM_API RM_STATUS LRM_DiagReadPCIRegisters(HBA_NAME port, RM_PCI_REGISTERS* registers);

/**
 * Reads the PCI registers of an adapter, including the most important PCI Express registers.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param registers Receives the registers in `words`. The field `expressKind` says which registers these are:
 *        - 0 to 3: only the conventional registers, which are the first 64 words (32 bits each) of the PCI
 *          configuration space. The adapter has no PCI Express registers, or they cannot be read.
 *        - 4 and 5: the first 79 words of the PCI configuration space. The list of capabilities in this space says
 *          where the PCI Express registers begin.
 *        - 6 to 8: the first 16 words of the PCI configuration space, and then selected registers. For example, the PCI
 *          Express capability begins at `words[37]`. The comment of RM_PCI_REGISTERS_V2 lists the selected registers.
 * @return RM_STATUS_OK if registers have been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_NULL_BUFFER if `registers` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagReadPCIRegistersV2(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS_V2* registers);

/**
 * Reads the PCI registers of an adapter of this host, like RM_DiagReadPCIRegistersV2().
 *
 * @param registers Receives the registers in `words`, which begin with the standard header of the PCI configuration
 *        space. `expressKind` says which registers follow (see RM_PCI_REGISTERS_V2).
 */
RM_API RM_STATUS LRM_DiagReadPCIRegistersV2(HBA_NAME port, RM_PCI_REGISTERS_V2* registers);

/**
 * Lists the programs in the flash memory of an older adapter (before SLI-4).
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param list Receives the programs in `entries`, and their number in `count`. The record has space for all programs.
 * @return RM_STATUS_OK if the list has been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter has no such list;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetLoadListParams(HBA_NAME host, HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);

/**
 * Lists the programs in the flash memory of an older adapter of this host, like RM_DiagGetLoadListParams().
 *
 * @param list Receives the programs in `entries`, and their number in `count`. You need not set any field before the
 *        call.
 */
RM_API RM_STATUS LRM_DiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);

/**
 * Reads which parts of its firmware an older adapter (before SLI-4) loads when it starts.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param params Receives the ids of these parts (see RM_WAKEUP_PARAMS). RM_DiagGetLoadListParams() lists all parts with
 *        their ids and descriptions.
 * @return RM_STATUS_OK if `params` has been filled;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not have these ids, for example a newer adapter;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetWakeupParams(HBA_NAME host, HBA_NAME port, RM_WAKEUP_PARAMS* params);

/** Reads which parts of its firmware an older adapter of this host loads, like RM_DiagGetWakeupParams(). */
RM_API RM_STATUS LRM_DiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params);

/**
 * Lists the ports on the arbitrated loop to which a port is connected. Only older adapters (before SLI-4) support this
 * call.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param map Receives the addresses (AL_PA) of the ports in `entries`, and their number in `count`. The record has
 *        space for all ports of a loop, and the caller need not set any field. `count` is 0 if the port is not
 *        connected to a loop.
 * @return RM_STATUS_OK if the list has been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support arbitrated loops, or belongs to a newer
 *         adapter;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagGetLoopMap(HBA_NAME host, HBA_NAME port, _RM_LOOPMAP* map);

/**
 * Lists the ports on the arbitrated loop to which a port of this host is connected, like RM_DiagGetLoopMap().
 *
 * @param map Receives the addresses of the ports in `entries`, and their number in `count`. You need not set any field
 *        before the call.
 */
RM_API RM_STATUS LRM_DiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map);

/**
 * Switches the beacon of a port on or off. The beacon is a light that helps to find the port in its rack.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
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

/** Switches the beacon of a port of this host on or off, like RM_DiagBeacon(). */
RM_API RM_STATUS LRM_DiagBeacon(HBA_NAME port, RM_BEACON_STATE state);

/**
 * Switches the beacon of a port on or off, like RM_DiagBeacon(), but can switch it on for a limited time. The beacon is
 * a light that helps to find the port in its rack.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param state RM_BEACON_ON switches the beacon on. Any other value switches it off.
 * @param seconds Time until the beacon switches itself off. 0 means no limit. Pass 0 if you switch the beacon off.
 * @return RM_STATUS_OK if the beacon has been switched;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the port does not belong to a newer Fibre Channel adapter (with SLI-4);
 *         RM_STATUS_ERROR_BEACON_ONE_PORT if the beacon of another port of this adapter is on. Switch that beacon off
 *         first;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no beacon;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagBeaconV2(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);

/**
 * Switches the beacon of a port of this host on or off, like RM_DiagBeaconV2(). But if the port does not belong to a
 * newer Fibre Channel adapter, the call does not fail: it ignores `seconds`, and the beacon stays on until it is
 * switched off.
 *
 * @param state RM_BEACON_ON switches the beacon on. Any other value switches it off.
 * @param seconds Time until the beacon switches itself off. 0 means no limit. Pass 0 if you switch the beacon off.
 */
RM_API RM_STATUS LRM_DiagBeaconV2(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);

/**
 * Reads whether the beacon of a port is on.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param state Receives RM_BEACON_ON or RM_BEACON_OFF, or RM_BEACON_UNKNOWN if the adapter does not report the state of
 *        a beacon.
 * @return RM_STATUS_OK if the state has been read;
 *         RM_STATUS_ERROR_TEST_RUNNING if a test is running on the port;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_NO_DIAGNOSTICS if the port has no beacon;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DiagBeaconState(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE* state);

/** Reads whether the beacon of a port of this host is on, like RM_DiagBeaconState(). */
RM_API RM_STATUS LRM_DiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state);

/** Not supported: always returns an error, because this library does not manage enclosures. `found` is unchanged. */
RM_API RM_STATUS RM_GetAdapterFiSpySwitch(HBA_NAME port, HBA_NAME* found);

/* ---- Dumps ------------------------------------------------------------------------------------------------------- */

#define RM_DUMP_NAME_SIZE 256

/* The names of the files in a dump directory. The caller allocates memory for the entries behind the record. */
typedef struct RM_DUMP_FILE_LIST {
    uint32_t count; /* before a call the capacity of the list, after it the number of files in the directory */
    uint32_t reserved;
    char names[][RM_DUMP_NAME_SIZE];
} RM_DUMP_FILE_LIST;

static_assert(sizeof(RM_DUMP_FILE_LIST) == 8, "names begin at byte 8");

/**
 * Reads how many dumps of each adapter a host keeps.
 *
 * @param host Address of the host, or all zeros for this host (see RmHost.h).
 * @param port Has no effect. It can be all zeros.
 * @param count Receives the number, which is 10 unless RM_SetDumpRetentionCount() has changed it.
 * @return RM_STATUS_OK if the number has been read;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the setting of this host cannot be read;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDumpRetentionCount(HBA_NAME host, HBA_NAME port, int32_t* count);

/** Reads how many dumps of each adapter this host keeps, like RM_GetDumpRetentionCount(). `port` has no effect. */
RM_API RM_STATUS LRM_GetDumpRetentionCount(HBA_NAME port, int32_t* count);

/**
 * Sets how many dumps of each adapter a host keeps. When this number has been reached, a new dump replaces the oldest
 * dumps, except read-only files.
 *
 * @param host Address of the host, or all zeros for this host (see RmHost.h).
 * @param port Has no effect. It can be all zeros.
 * @param count The number of dumps, from 1 to 500. The default is 10. Do not pass other numbers: 0 has the same effect
 *        as 1, and a number above 500 has the same effect as 10.
 * @return RM_STATUS_OK if the number has been saved;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the setting of this host cannot be changed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetDumpRetentionCount(HBA_NAME host, HBA_NAME port, uint32_t count);

/** Sets how many dumps of each adapter this host keeps, like RM_SetDumpRetentionCount(). `port` has no effect. */
RM_API RM_STATUS LRM_SetDumpRetentionCount(HBA_NAME port, uint32_t count);

/**
 * Reads the path of the directory in which a host stores its dumps.
 *
 * @param host Address of the host, or all zeros for this host (see RmHost.h).
 * @param port Has no effect. It can be all zeros.
 * @param directory Receives the path, without a slash at its end.
 * @param size Size of `directory` in bytes. Pass at least 262, which is enough for every path.
 * @return RM_STATUS_OK if the path has been copied;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if `directory` is too small;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDumpDirectoryA(HBA_NAME host, HBA_NAME port, char* directory, uint32_t size);

/**
 * Reads the path of the directory in which this host stores its dumps, like RM_GetDumpDirectoryA(). `port` has no
 * effect.
 *
 * @param directory Receives the path.
 * @param size Size of `directory` in bytes. 262 bytes are always enough.
 */
RM_API RM_STATUS LRM_GetDumpDirectoryA(HBA_NAME port, char* directory, uint32_t size);

/** Not supported: always returns an error. Use RM_GetDumpDirectoryA(). */
RM_API RM_STATUS RM_GetDumpDirectoryW(HBA_NAME host, HBA_NAME port, wchar_t* directory, uint32_t size);

/** Not supported: always returns RM_STATUS_ERROR. Use LRM_GetDumpDirectoryA(). */
RM_API RM_STATUS LRM_GetDumpDirectoryW(HBA_NAME port, wchar_t* directory, uint32_t size);

/**
 * Changes the directory in which a remote host stores its dumps.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Has no effect. It can be all zeros.
 * @param directory The path of a directory on the remote host, at most 255 characters. Create the directory first,
 *        because it is not known whether the remote host does so.
 * @return RM_STATUS_OK if the remote host has accepted the path;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is this host. Its directory cannot be changed;
 *         RM_STATUS_ERROR_INVALID_ARG if the path is null or too long;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetDumpDirectory(HBA_NAME host, HBA_NAME port, const char* directory);

/** Not supported: the dump directory of this host cannot be changed. Always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_SetDumpDirectory(HBA_NAME port, const char* directory);

/**
 * Deletes the dumps and firmware logs of a port's adapter from the dump directory of its host, except read-only files.
 *
 * The dumps of an older adapter (see RmHost.h) are found by the WWPN of its port. If another adapter gets this WWPN
 * (see RmNames.h), they count as dumps of that adapter. So make the files read-only if you still need them.
 *
 * If the serial number of an adapter cannot be read during a dump, for example because the adapter is too hot, the
 * names of the files contain "NO_SERIAL_NUM". The host keeps these files until somebody deletes them.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @return RM_STATUS_OK, also if there were no dumps;
 *         RM_STATUS_ERROR_MAILBOX_FAILED if the serial number of the adapter cannot be read. The call has deleted no
 *         file, because the names of the files contain this number;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DeleteDumpFiles(HBA_NAME host, HBA_NAME port);

/** Deletes the dumps and firmware logs of an adapter of this host, like RM_DeleteDumpFiles(). */
RM_API RM_STATUS LRM_DeleteDumpFiles(HBA_NAME port);

/**
 * Lists the files in the dump directory of a host, for all adapters, except dumps that are still being written.
 *
 * @param host Address of the host, or all zeros for this host (see RmHost.h).
 * @param port Has no effect. It can be all zeros.
 * @param list Receives the names. Before the call, set `count` to the number of names for which the list has memory.
 *        After the call, it is the number of files.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_FILE_NOT_FOUND if the directory does not exist. The first dump creates it;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list);

/** Lists the files in the dump directory of this host, like RM_GetDumpFileNames(). `port` has no effect. */
RM_API RM_STATUS LRM_GetDumpFileNames(HBA_NAME port, RM_DUMP_FILE_LIST* list);

/**
 * Writes a dump of a port's adapter into the dump directory of its host. A dump contains the state of an adapter, for
 * the analysis of failures.
 *
 * The disks behind the port of an older adapter (before SLI-4) cannot be reached while its dump is written. On a newer
 * adapter, the firmware writes the dump, and decides whether the disk traffic continues.
 *
 * The call can take minutes. RM_GetDumpFileNames() then also lists the new files. Their names contain the time.
 *
 * If the host already keeps as many dumps of the adapter as it may (see RM_SetDumpRetentionCount()), the call first
 * deletes the oldest ones, which are lost even if the new dump fails. To keep a dump, make its files read-only.
 *
 * For some converged adapters, the dump is only a text with the attributes of the port. On a remote host,
 * RM_GenerateEfdDump() also saves the log of their processor.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @return RM_STATUS_OK if the dump has been written, even if the adapter did not report all data;
 *         RM_STATUS_ERROR_HBA_BUSY if other operations used the adapter for ten minutes;
 *         RM_STATUS_ERROR_CREATE_DUMP or RM_STATUS_ERROR_WRITING_FILE if the files cannot be created or written;
 *         RM_STATUS_ERROR_LIBKDL if the dump has been written, but the adapter did not come back into service. Reset
 *         the port with RM_ResetHBA();
 *         RM_STATUS_ERROR_DUMP_FAILED or RM_STATUS_ERROR if the adapter did not produce a dump, for example because it
 *         is too hot. A text file about the adapter remains;
 *         RM_STATUS_ERROR_OOB_TIMEOUT if a remote host did not reply in time, and no new dump appeared in its directory
 *         within 90 seconds;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GenerateDump(HBA_NAME host, HBA_NAME port);

/** Writes a dump of an adapter of this host, like RM_GenerateDump(). `host` has no effect. */
RM_API RM_STATUS LRM_GenerateDump(HBA_NAME host, HBA_NAME port);

/**
 * Copies a file from the dump directory of a remote host into the dump directory of this host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Has no effect. It can be all zeros.
 * @param name A name from RM_GetDumpFileNames(), without a directory. The copy gets the same name. It replaces a file
 *        that already has this name on this host.
 * @return RM_STATUS_OK if the file has been copied;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is this host;
 *         RM_STATUS_ERROR_INVALID_ARG if `name` is not a plain file name;
 *         RM_STATUS_ERROR_WRITING_FILE if the copy cannot be written;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDumpFile(HBA_NAME host, HBA_NAME port, const char* name);

/**
 * Writes the failure-analysis data (FAT) of this host's converged adapters, and the logs of their processors, into the
 * dump directory (see RM_GetDumpDirectoryA()).
 *
 * @param host Has no effect, except that CIM hosts are not supported (see RmCim.h).
 * @return RM_STATUS_OK, even if no adapter has such data or a file could not be written;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is a CIM host.
 */
RM_API RM_STATUS RM_RetrieveFATDump(HBA_NAME host);

/** Writes the failure-analysis data (FAT) of this host's converged adapters, like RM_RetrieveFATDump(). */
RM_API RM_STATUS LRM_RetrieveFATDump(void);

/**
 * Writes the failure-analysis data (FAT) of one converged adapter into the dump directory, whose path
 * RM_GetDumpDirectoryA() reads. The name of the file consists of the name of the host, the serial number of the
 * adapter, the time and ".fat".
 *
 * After the file has been written, the adapter deletes its own copy of the data.
 *
 * @param host Pass all zeros, because ports of remote hosts are not supported.
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @return RM_STATUS_OK if the file has been written;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter has no such data;
 *         RM_STATUS_ERROR_CREATE_DUMP if the dump directory cannot be created;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_RetrieveFATDump2(HBA_NAME host, HBA_NAME port);

/** Writes the failure-analysis data (FAT) of one converged adapter of this host, like RM_RetrieveFATDump2(). */
RM_API RM_STATUS LRM_RetrieveFATDump2(HBA_NAME port);

/* ---- Settings and dumps of converged adapters -------------------------------------------------------------------- */

#define RM_VNTAG_CONFIG_FILE 1

/* The parameter of RM_SetVNTagConfigInfo(). */
typedef struct rmvntagconfigInfo {
    uint8_t kind; /* RM_VNTAG_CONFIG_FILE */
    uint8_t reserved[3];
    char path[512];
} rmvntagconfigInfo;

static_assert(sizeof(rmvntagconfigInfo) == 516, "callers fill it");

/* A destination to which the firmware of a converged adapter writes its log, and what it writes there. In a mask, bit 0
 * stands for the first port or PCI function. */
typedef struct RM_EVENTLOG_DEST {
    uint32_t PortMask;        /* the ports about which the firmware writes */
    uint32_t PCIFunctionMask; /* the PCI functions about which the firmware writes */
    uint32_t traceLevel;      /* see RM_Set_BC_EventLogTraceLevel() */
    char Mode[8];             /* "UART", "RAM", "NVRAM" or "TFTP"; 8 characters have no terminating NUL */
} RM_EVENTLOG_DEST;

/* A module of the firmware. */
typedef struct RM_EVENTLOG_MODULE {
    RM_EVENTLOG_DEST destinations[4]; /* the list ends at an empty Mode */
    char ModuleString[32];            /* the name; 32 characters have no terminating NUL */
} RM_EVENTLOG_MODULE;

#define EVENTLOG_MAX_MODULES 64

/* What the firmware of a converged adapter logs. */
typedef struct RM_EVENTLOG_CONFIG_ALL {
    uint32_t MaxLogEntries; /* the capacity of the log */
    uint32_t LogEntrySize;  /* the size of a log entry; the firmware does not report the unit */
    uint32_t modeCount;     /* the number of destinations */
    uint32_t moduleCount;   /* the number of entries in `modules` */
    uint32_t destinations;  /* supported destinations: bit 0 UART, bit 1 RAM */
    char LoggingType[32];   /* the type of the log, as text; only the firmware defines the types */
    RM_EVENTLOG_MODULE modules[EVENTLOG_MAX_MODULES];
} RM_EVENTLOG_CONFIG_ALL;

static_assert(sizeof(RM_EVENTLOG_DEST) == 20 && sizeof(RM_EVENTLOG_MODULE) == 112, "travels between hosts");
static_assert(sizeof(RM_EVENTLOG_CONFIG_ALL) == 7220, "travels between hosts");

/**
 * Changes an attribute of a port or its adapter.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param tag The attribute: ForcedLinkSpeed or FecEnabled for newer Fibre Channel adapters (with SLI-4); VNTagState,
 *        PfcThrottleState, SriovState, IscsiBootBiosState or VepaState for converged adapters (see RmAttributes.h).
 * @param value The new value. Its type depends on `tag`:
 *        - ForcedLinkSpeed: "Auto Detect", or a speed in the form "16 Gbit/sec". The attribute PortSupportedSpeed of
 *          RM_GetPortAttributes() says which speeds the port has. Set no other speed: the call can accept it, but the
 *          link may then stay down. To be sure that the port uses the new speed, reset it (see RM_ResetHBA()). For a
 *          converged adapter, use RM_SetPhyPortSpeedSettings() instead (see RmCna.h).
 *        - PfcThrottleState: a uint32_t, which is 2 to enable the throttle, and 1 to disable it.
 *        - The other attributes: a uint32_t, which is 1 to enable the feature, and 0 to disable it.
 * @param size Size of `value` in bytes: 4 for a uint32_t. For a text, its length with the terminating NUL.
 * @return RM_STATUS_OK if the attribute has been changed;
 *         RM_STATUS_ERROR_REBOOT_REQUIRED if it has been changed, but the new value takes effect after a restart of the
 *         host;
 *         RM_STATUS_ERROR_INVALID_ARG if the attribute cannot be changed, if a text is not a speed, or if `size` is
 *         wrong;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED or RM_STATUS_ERROR_INTERNAL_CALL if the port does not have it;
 *         RM_STATUS_ERROR_VEPA if VepaState cannot be changed because SriovState is 0. To disable both, begin with
 *         VepaState;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetAdapterAttribute(HBA_NAME host, HBA_NAME port, uint32_t tag, const void* value, uint32_t size);

/** Changes an attribute of a port of this host or its adapter, like RM_SetAdapterAttribute(). */
RM_API RM_STATUS LRM_SetAdapterAttribute(HBA_NAME port, uint32_t tag, const void* value, uint32_t size);

/**
 * Loads a VN-Tag configuration file into a converged adapter. VN-Tags mark the frames of virtual interfaces.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param info `kind` is RM_VNTAG_CONFIG_FILE, and `path` is the path of the file on this host. Only the documentation
 *        of the adapter says what the file must contain.
 * @return RM_STATUS_OK if the adapter has accepted the file;
 *         RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be opened;
 *         RM_STATUS_ERROR_INVALID_FILE if the file has fewer than 120 or more than 16320 bytes;
 *         RM_STATUS_ERROR_INVALID_ARG if `kind` is not RM_VNTAG_CONFIG_FILE, or the path is empty;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetVNTagConfigInfo(HBA_NAME host, HBA_NAME port, rmvntagconfigInfo* info);

/** Loads a VN-Tag configuration file into a converged adapter of this host, like RM_SetVNTagConfigInfo(). */
RM_API RM_STATUS LRM_SetVNTagConfigInfo(HBA_NAME port, rmvntagconfigInfo* info);

/**
 * Reads the log settings of a converged adapter's firmware. They say which messages each module of the firmware writes
 * to the log, and where the log is: for example in the memory of the adapter, or on a TFTP server. The call does not
 * read the log itself.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param config Receives the settings. The caller need not set any field.
 * @return RM_STATUS_OK if the settings have been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host, or if its adapter has no such settings;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Get_BC_EventLogConfigDataAll(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. For Fibre Channel ports, see RmFirmwareLog.h. */
RM_API RM_STATUS LRM_Get_BC_EventLogConfigDataAll(HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);

/**
 * Changes what one module of a converged adapter's firmware logs.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param module The new settings of the module. First read the settings of all modules with
 *        RM_Get_BC_EventLogConfigDataAll(). The record that you receive has an array `modules`. Find the module by its
 *        name, `ModuleString`, change its `destinations`, and pass a pointer to its entry. Each destination has these
 *        fields:
 *        - `Mode`: where the log is written, which is "UART", "RAM", "NVRAM" or "TFTP". Any other text, for example an
 *          empty one, marks the end of the list: the call ignores this destination and those after it.
 *        - `traceLevel`: which messages are written. 1 means none. Otherwise, keep the level that you have read, unless
 *          technical support asks for another (see RM_Set_BC_EventLogTraceLevel()).
 *        - `PortMask` and `PCIFunctionMask`: the ports and PCI functions whose messages are written. Bit 0 stands for
 *          the first port or function, bit 1 for the second.
 * @return RM_STATUS_OK if the settings have been changed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host, or if its adapter has no such settings;
 *         RM_STATUS_ERROR_PARAM_VALUE if the adapter has no module with this name, if `destinations[0].Mode` is none of
 *         these texts, or if a mask has a bit that does not stand for a port or a PCI function;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Set_BC_EventLogConfigDataModule(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_MODULE* module);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. For Fibre Channel ports, see RmFirmwareLog.h. */
RM_API RM_STATUS LRM_Set_BC_EventLogConfigDataModule(HBA_NAME port, RM_EVENTLOG_MODULE* module);

/**
 * Sets the trace level of a converged adapter's firmware, for all its modules. The trace level says which messages a
 * module writes to its log.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param level 1 turns the log off. 2 to 11 turn it on, and stand for the firmware's own levels 0, 1, 4, 5, 8, 16, 32,
 *        48, 64 and 128, in this order. Use the level that technical support asks for, because only the documentation
 *        of the adapter explains them. To restore the usual levels, call RM_Set_BC_DefaultLoggingConfig() instead.
 * @param uart 1 to set the level for the log that goes to the serial interface, otherwise 0.
 * @param ram 1 to set the level for the log in the RAM of the adapter, otherwise 0.
 * @param nvram 1 to set the level for the log in NVRAM, otherwise 0.
 * @param tftp 1 to set the level for the log that goes to a TFTP server, otherwise 0.
 * @return RM_STATUS_OK if the level has been set;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host, or if its adapter has no such settings;
 *         RM_STATUS_ERROR_PARAM_VALUE if no destination is selected;
 *         RM_STATUS_ERROR if the level is unknown;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Set_BC_EventLogTraceLevel(HBA_NAME host, HBA_NAME port, uint32_t level, uint32_t uart, uint32_t ram,
                                              uint32_t nvram, uint32_t tftp);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. For Fibre Channel ports, see RmFirmwareLog.h. */
RM_API RM_STATUS LRM_Set_BC_EventLogTraceLevel(HBA_NAME port, uint32_t level, uint32_t uart, uint32_t ram,
                                               uint32_t nvram, uint32_t tftp);

/**
 * Sets the log configuration of a converged adapter's firmware back to its defaults.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @return RM_STATUS_OK if the defaults have been restored;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host, or if its adapter has no such settings;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Set_BC_DefaultLoggingConfig(HBA_NAME host, HBA_NAME port);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. For Fibre Channel ports, see RmFirmwareLog.h. */
RM_API RM_STATUS LRM_Set_BC_DefaultLoggingConfig(HBA_NAME port);

/**
 * Writes the log of a converged adapter's processor, and a text file with the attributes of the adapter, into the dump
 * directory of its host (see RM_GetDumpDirectoryA()).
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param mode The memory of the adapter from which the log is read: 0 for "FLASH", 1 for "RAM", 2 for "DDR". Pass 0,
 *        unless technical support asks for another log: only the documentation of the adapter says how the logs differ.
 * @param unused Has no effect.
 * @return RM_STATUS_OK if the dump has been written;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host, or if its adapter has no such log;
 *         RM_STATUS_ERROR_NO_ENTITY if the adapter has no log in this memory;
 *         RM_STATUS_ERROR_INVALID_ARG if `mode` is unknown;
 *         RM_STATUS_ERROR_CREATE_DUMP if the files cannot be created;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GenerateEfdDump(HBA_NAME host, HBA_NAME port, uint32_t mode, uint32_t unused);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GenerateEfdDump(HBA_NAME port, uint32_t mode, uint32_t unused);

/**
 * Writes a core dump of a converged adapter's controller into the dump directory (see RM_GetDumpDirectoryA()), for
 * ports of this host only.
 *
 * @param host Pass all zeros, because ports of remote hosts are not supported.
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param reason Pass "dead" if the controller has failed, and otherwise "". With "dead", the call can stop the
 *        automatic core dumps of the management agent, so that the agent does not dump the same controller. The agent
 *        then writes no core dumps, for any adapter, until you restart the agent.
 * @return RM_STATUS_OK if the dump has been written;
 *         RM_STATUS_ERROR_REBOOT_REQUIRED if the dump has been written, and the host must be restarted;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         RM_STATUS_ERROR_MAL if the service for converged adapters is not available on this host;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter does not support core dumps;
 *         RM_STATUS_ERROR_CREATE_DUMP if the file cannot be created;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GenerateCoreDump(HBA_NAME host, HBA_NAME port, const char* reason);

/**
 * Writes a core dump of a converged adapter's controller into the dump directory, like RM_GenerateCoreDump().
 *
 * @param reason Pass "dead" if the controller has failed, and otherwise "". "dead" can stop the automatic core dumps of
 *        the management agent (see RM_GenerateCoreDump()).
 */
RM_API RM_STATUS LRM_GenerateCoreDump(HBA_NAME port, const char* reason);

#endif
