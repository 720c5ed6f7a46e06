/* Diagnostics: tests of a port, what can be read of it without one, and dumps. */
#ifndef RM_DIAG_H
#define RM_DIAG_H

#include "RmTypes.h"

/* ---- Tests ------------------------------------------------------------------------------------------------------- */

typedef enum RM_DIAG_TEST {
    RM_DIAG_TEST_POST = 1,
    RM_DIAG_TEST_LOOPBACK = 2, /* the internal one; on a Fibre Channel adapter every loopback that has begun */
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
    RM_DIAG_STATE_COMPLETE = 6, /* in a D_Port record: it failed before the adapter began */
    /* Only in D_Port records. */
    RM_DIAG_STATE_DPORT_STARTING = 7,
    RM_DIAG_STATE_DPORT_NOT_ENTERED = 8,
    RM_DIAG_STATE_DPORT_IN_USE = 9
};

enum RM_DiagStatus {
    RM_DIAG_STATUS_OK = 0,
    RM_DIAG_STATUS_ERROR = 1,
    RM_DIAG_STATUS_ERROR_LINK_DOWN = 2,
    RM_DIAG_STATUS_ERROR_TIMEOUT = 4, /* of entering loopback, or of a mailbox */
    RM_DIAG_STATUS_ERROR_TRANSMIT = 5,
    RM_DIAG_STATUS_ERROR_MISCOMPARE = 6,
    RM_DIAG_STATUS_ERROR_MAILBOX = 7,
    RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED = 8,
    RM_DIAG_STATUS_ERROR_ECHO_FAILED = 9,
    RM_DIAG_STATUS_ECHO_TARGET_UNREACHABLE = 10,
    RM_DIAG_STATUS_ERROR_OVERHEAT = 11,
    RM_DIAG_STATUS_ERROR_CYCLE_3 = 12, /* by what the driver answered for a cycle */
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
    uint32_t TimeToExecute; /* ms, once it has ended */
    uint32_t DiagStatus;    /* RM_DiagStatus; of a trace route its own result */
    uint32_t AddlErrInfo;   /* the status of a download. From here on the cable test has its _RM_TDR_RESULTS */
    uint32_t CycleErrors;
    uint32_t XmitErrors;
    uint32_t RecvErrors;
    uint32_t DataMiscompares;
    uint32_t TrunkLink; /* of a trunked loopback: counted from 1 while it waits, from 0 once it has begun */
} rm_diag_results;

static_assert(sizeof(rm_diag_results) == 48, "travels between hosts");

#define RM_DIAG_UNTIL_CANCELED 0xFFFFFFFFu /* as a number of cycles */
#define RM_DIAG_PATTERN_SIZE 8

typedef uint32_t RM_DIAG_LB_TYPE;
enum { RM_DIAG_LB_EXTERNAL, RM_DIAG_LB_INTERNAL, RM_DIAG_LB_DDR_DMA, RM_DIAG_LB_MAC, RM_DIAG_LB_PHY };

/* What a loopback keeps of the port's counters: nothing, how they grew, or all after setting them back. */
enum { RM_DIAG_STATS_NONE, RM_DIAG_STATS_DIFFERENCE, RM_DIAG_STATS_CLEARED };

typedef struct RM_LOOPBACK_PARAMS {
    uint32_t reserved;
    RM_DIAG_LB_TYPE type;
    uint32_t NumCycles;
    uint32_t reserved2;
    uint32_t* handle;
    uint32_t statisticsMode;
    char Pattern[RM_DIAG_PATTERN_SIZE];
    uint8_t StopFlag;
    uint8_t Infinite;
    uint8_t reserved3[2];
} RM_LOOPBACK_PARAMS, LoopbackTestParams;

static_assert(offsetof(RM_LOOPBACK_PARAMS, handle) == 16 && sizeof(RM_LOOPBACK_PARAMS) == 32 + sizeof(void*),
              "callers fill it");

/* Cable test, for the pairs A to D. */
typedef struct _RM_TDR_RESULTS {
    uint8_t results[4];
    uint32_t lengths[4];
} _RM_TDR_RESULTS;

static_assert(sizeof(_RM_TDR_RESULTS) == 20, "stands in the last words of rm_diag_results");

/* D_Port test: the adapter and the switch test the link between them. */
#define DPORT_PHASE_HAS_ERRORS 0x01

typedef struct RM_DPortPhase {
    uint8_t PhaseResult;
    uint8_t Phase;
    uint8_t flags; /* DPORT_PHASE_HAS_ERRORS: error counters follow in place of the latency */
    uint8_t reserved;
    uint32_t PhaseLatency; /* or LocDetErrs */
    uint32_t RemDetErrs;
} RM_DPortPhase;

#define DPORT_MAX_PHASES 37  /* that the record has room for */
#define DPORT_MOST_PHASES 32 /* that it ever holds */

typedef struct _RM_DIAG_RESULTS_DPORT {
    rm_diag_results results;   /* only state and status are used */
    uint8_t OverallTestResult; /* of a test that did not start: the status that tells why */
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

/* Trace route through the fabric. */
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

/* A start queues the test and gives its handle at once; one test at a time runs on a port. The handle stays good until
 * 32 further tests of the port have been started, or the library ends, which cancels all tests.
 *
 * 4 without a handle or with 0 cycles; 9 for a port in target mode, 251 for one that cannot run the test, 63 when it
 * has no diagnostics or 32 unfinished tests, 1 when the system has no thread for it. An infinite test runs until it is
 * cancelled, whatever its cycles. A pattern is a text of at most 8 characters, which need no end when there are 8; null
 * or empty: the usual data. */
RM_API RM_STATUS RM_DiagRunPOST(HBA_NAME host, HBA_NAME port, uint32_t* handle);
RM_API RM_STATUS RM_DiagLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles,
                                     uint8_t stopOnError, uint32_t* handle);
RM_API RM_STATUS RM_DiagLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles,
                                       uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);
RM_API RM_STATUS RM_DiagLoopBackTestV3(HBA_NAME host, HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles,
                                       uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);
/* Only for ports of this host, 2 for others. The cycles of an infinite test are changed in the record. */
RM_API RM_STATUS RM_DiagLoopBackTestV4(HBA_NAME host, HBA_NAME port, RM_LOOPBACK_PARAMS* params);
/* On one link of the port's trunk, counted from 1. It is never infinite. */
RM_API RM_STATUS RM_DiagTrunkedLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                            uint8_t stopOnError, uint32_t* handle, int32_t infinite,
                                            const char* pattern);
RM_API RM_STATUS RM_DiagPciLoopBackTest(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle);
RM_API RM_STATUS RM_DiagPciLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError,
                                          uint32_t* handle, uint8_t infinite, const char* pattern);
/* Also 4 for a destination of zeros. */
RM_API RM_STATUS RM_DiagEchoTest(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles,
                                 uint8_t stopOnError, uint32_t* handle);
RM_API RM_STATUS RM_DiagEchoTestV2(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles,
                                   uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);
/* Takes a second. The link stays out of service until RM_DiagGetResultsDPort has given another answer than 60, also
 * after a cancel. 205: the port runs dynamic D_Port. */
RM_API RM_STATUS RM_DiagDPortTest(HBA_NAME host, HBA_NAME port, uint32_t unused, uint32_t* handle);
RM_API RM_STATUS RM_DiagMDIOSelfTest(HBA_NAME host, HBA_NAME port, uint32_t* handle); /* 2 for other hosts */
RM_API RM_STATUS RM_DiagRunTDR(HBA_NAME host, HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);
RM_API RM_STATUS RM_DiagRunFTR(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t* handle);

/* 60 while the test waits or runs, and the record tells how far it is; 61 for a handle that names no test of the port.
 * How the test went stands in the record, not in the status. */
RM_API RM_STATUS RM_DiagGetResults(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results);
RM_API RM_STATUS RM_DiagGetResultsFTR(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results,
                                      _RM_DiagResultsFTR* route);
/* Also ends the test and brings the link back. The record is written only with 0. Why a test did not run: 248 a blade,
 * 13 the transceiver cannot be read, 16 it is not certified, 28 the adapter refused, 64 another D_Port test runs. */
RM_API RM_STATUS RM_DiagGetResultsDPort(HBA_NAME host, HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);
/* The port's counters after a loopback that was asked to keep them, as an attribute block. size: the room, then what is
 * used; 191 when it is too small. Only for ports of this host, 2 for others. */
RM_API RM_STATUS RM_GetDiagLBPortStats(HBA_NAME host, HBA_NAME port, uint32_t handle, uint32_t* block, uint32_t* size);
/* A running test ends a little later, in state RM_DIAG_STATE_CANCELED. 3 or 61 for a bad handle, 1 for a download. */
RM_API RM_STATUS RM_DiagCancelDiagnostic(HBA_NAME host, HBA_NAME port, uint32_t handle);

/* Settings of 10GBASE-T ports: the nominal velocity of propagation in the cable, which the cable test reckons with, and
 * the line rate (2 for other hosts). */
RM_API RM_STATUS RM_DiagSetNVP(HBA_NAME host, HBA_NAME port, uint32_t nvp);
RM_API RM_STATUS RM_SetAdvertisedLineRate(HBA_NAME host, HBA_NAME port, uint64_t rate);

RM_API RM_STATUS LRM_DiagRunPOST(HBA_NAME port, uint32_t* handle);
RM_API RM_STATUS LRM_DiagLoopBackTest(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                      uint32_t* handle);
RM_API RM_STATUS LRM_DiagLoopBackTestV2(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle, int32_t infinite, const char* pattern);
RM_API RM_STATUS LRM_DiagLoopBackTestV3(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError,
                                        uint32_t* handle, int32_t infinite, const char* pattern);
RM_API RM_STATUS LRM_DiagLoopBackTestV4(HBA_NAME port, RM_LOOPBACK_PARAMS* params);
RM_API RM_STATUS LRM_DiagTrunkedLoopBackTest(HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                             uint8_t stopOnError, uint32_t* handle, int32_t infinite,
                                             const char* pattern);
RM_API RM_STATUS LRM_DiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);
RM_API RM_STATUS LRM_DiagPciLoopBackTestV2(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                           uint8_t infinite, const char* pattern);
RM_API RM_STATUS LRM_DiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                                  uint32_t* handle);
RM_API RM_STATUS LRM_DiagEchoTestV2(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                                    uint32_t* handle, int32_t infinite, const char* pattern);
RM_API RM_STATUS LRM_DiagDPortTest(HBA_NAME port, uint32_t unused, uint32_t* handle);
RM_API RM_STATUS LRM_DiagMDIOSelfTest(HBA_NAME port, uint32_t* handle);
RM_API RM_STATUS LRM_DiagRunTDR(HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);
RM_API RM_STATUS LRM_DiagRunFTR(HBA_NAME port, HBA_NAME destination, uint32_t* handle);
RM_API RM_STATUS LRM_DiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results);
RM_API RM_STATUS LRM_DiagGetResultsFTR(HBA_NAME port, uint32_t handle, rm_diag_results* results,
                                       _RM_DiagResultsFTR* route);
RM_API RM_STATUS LRM_DiagGetResultsDPort(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);
RM_API RM_STATUS LRM_GetDiagLBPortStats(HBA_NAME port, uint32_t handle, uint32_t* block, uint32_t* size);
RM_API RM_STATUS LRM_DiagCancelDiagnostic(HBA_NAME port, uint32_t handle);
RM_API RM_STATUS LRM_DiagSetNVP(HBA_NAME port, uint32_t nvp);
RM_API RM_STATUS LRM_SetAdvertisedLineRate(HBA_NAME port, uint64_t rate);

/* ---- Reads and the beacon ---------------------------------------------------------------------------------------- */

/* The configuration space of PCI: its header of type 0, and what the device has behind it. */
typedef struct RM_PCI_REGISTERS {
    uint32_t words[64];
} RM_PCI_REGISTERS;

#define RM_PCI_LAST_CONVENTIONAL_KIND 3

typedef struct RM_PCI_REGISTERS_V2 {
    uint32_t words[79];  /* the header, then selected registers of PCI Express; of conventional kinds 64 as above */
    int32_t expressKind; /* the adapter's generation, 0 to 8 */
} RM_PCI_REGISTERS_V2;

static_assert(sizeof(RM_PCI_REGISTERS) == 256 && sizeof(RM_PCI_REGISTERS_V2) == 320, "travels between hosts");

/* The programs in an older adapter's flash. */
typedef struct RM_FLASHLOADLIST_ENTRY {
    uint32_t words[4]; /* next node, -, address, length */
    uint32_t programId[2];
    char description[24];
    uint32_t isWakeupImage; /* the adapter starts with it */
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

/* The ids of the programs with which an older adapter starts. */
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

/* 4 without a record; 60 while a test runs on the port, 64 when it is busy otherwise, 231 when it is overheated, 9 for
 * a port in target mode, 251 or 63 for one that has no such thing. */
RM_API RM_STATUS RM_DiagReadPCIRegisters(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS* registers);
/* 186 without a record. When the registers cannot be read so, they are those of the call above, with kind 0. */
RM_API RM_STATUS RM_DiagReadPCIRegistersV2(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS_V2* registers);
RM_API RM_STATUS RM_DiagGetLoadListParams(HBA_NAME host, HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);
RM_API RM_STATUS RM_DiagGetWakeupParams(HBA_NAME host, HBA_NAME port, RM_WAKEUP_PARAMS* params);
RM_API RM_STATUS RM_DiagGetLoopMap(HBA_NAME host, HBA_NAME port, _RM_LOOPMAP* map);
/* Any state but RM_BEACON_ON switches it off. 147: it shines on another port of the adapter. */
RM_API RM_STATUS RM_DiagBeacon(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state);
/* For so many seconds; 0: until it is switched off. 248: the port is no Fibre Channel port of SLI-4. */
RM_API RM_STATUS RM_DiagBeaconV2(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);
RM_API RM_STATUS RM_DiagBeaconState(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE* state);
/* The enclosure-services port to which a port of this host is attached without a fabric. 1: there is none. */
RM_API RM_STATUS RM_GetAdapterFiSpySwitch(HBA_NAME port, HBA_NAME* found);

RM_API RM_STATUS LRM_DiagReadPCIRegisters(HBA_NAME port, RM_PCI_REGISTERS* registers);
RM_API RM_STATUS LRM_DiagReadPCIRegistersV2(HBA_NAME port, RM_PCI_REGISTERS_V2* registers);
RM_API RM_STATUS LRM_DiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);
RM_API RM_STATUS LRM_DiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params);
RM_API RM_STATUS LRM_DiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map);
RM_API RM_STATUS LRM_DiagBeacon(HBA_NAME port, RM_BEACON_STATE state);
RM_API RM_STATUS LRM_DiagBeaconV2(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);
RM_API RM_STATUS LRM_DiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state);

/* ---- Dumps ------------------------------------------------------------------------------------------------------- */

#define RM_DUMP_NAME_SIZE 256

typedef struct RM_DUMP_FILE_LIST {
    uint32_t count; /* the room, then how many files there are */
    uint32_t reserved;
    char names[][RM_DUMP_NAME_SIZE];
} RM_DUMP_FILE_LIST;

static_assert(sizeof(RM_DUMP_FILE_LIST) == 8, "names begin at byte 8");

/* How many dumps of one adapter a host keeps. 200: its preferences cannot be used. */
RM_API RM_STATUS RM_GetDumpRetentionCount(HBA_NAME host, HBA_NAME port, int32_t* count);
RM_API RM_STATUS RM_SetDumpRetentionCount(HBA_NAME host, HBA_NAME port, uint32_t count);
/* 191: the room is too small. The wide form gives 1, and this host's directory cannot be changed: 2. */
RM_API RM_STATUS RM_GetDumpDirectoryA(HBA_NAME host, HBA_NAME port, char* directory, uint32_t size);
RM_API RM_STATUS RM_GetDumpDirectoryW(HBA_NAME host, HBA_NAME port, wchar_t* directory, uint32_t size);
RM_API RM_STATUS RM_SetDumpDirectory(HBA_NAME host, HBA_NAME port, const char* directory);
/* 148, and all stay: which are the adapter's own cannot be told while its serial number cannot be read. */
RM_API RM_STATUS RM_DeleteDumpFiles(HBA_NAME host, HBA_NAME port);
/* All files of the host's dump directory, but those of a dump that is still being written. 191: there are more than the
 * list has room for. */
RM_API RM_STATUS RM_GetDumpFileNames(HBA_NAME host, HBA_NAME port, RM_DUMP_FILE_LIST* list);
/* Writes a dump into the directory of the port's host; an older adapter is out of service meanwhile. When another host
 * takes too long to answer, the dump counts once its file is listed there, or the time-out is told after 90 s. */
RM_API RM_STATUS RM_GenerateDump(HBA_NAME host, HBA_NAME port);
/* Copies a file of another host's dump directory into that of this host; 2 for this host. */
RM_API RM_STATUS RM_GetDumpFile(HBA_NAME host, HBA_NAME port, const char* name);
/* FAT dumps of all converged controllers of this host, and of one (122 for a port of another host). */
RM_API RM_STATUS RM_RetrieveFATDump(HBA_NAME host);
RM_API RM_STATUS RM_RetrieveFATDump2(HBA_NAME host, HBA_NAME port);

RM_API RM_STATUS LRM_GetDumpRetentionCount(HBA_NAME port, int32_t* count);
RM_API RM_STATUS LRM_SetDumpRetentionCount(HBA_NAME port, uint32_t count);
RM_API RM_STATUS LRM_GetDumpDirectoryA(HBA_NAME port, char* directory, uint32_t size);
RM_API RM_STATUS LRM_GetDumpDirectoryW(HBA_NAME port, wchar_t* directory, uint32_t size);
RM_API RM_STATUS LRM_SetDumpDirectory(HBA_NAME port, const char* directory);
RM_API RM_STATUS LRM_DeleteDumpFiles(HBA_NAME port);
RM_API RM_STATUS LRM_GetDumpFileNames(HBA_NAME port, RM_DUMP_FILE_LIST* list);
RM_API RM_STATUS LRM_GenerateDump(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS LRM_RetrieveFATDump(void);
RM_API RM_STATUS LRM_RetrieveFATDump2(HBA_NAME port);

/* ---- Settings and dumps of converged adapters -------------------------------------------------------------------- */

#define RM_VNTAG_CONFIG_FILE 1

typedef struct rmvntagconfigInfo {
    uint8_t kind; /* RM_VNTAG_CONFIG_FILE */
    uint8_t reserved[3];
    char path[512];
} rmvntagconfigInfo;

static_assert(sizeof(rmvntagconfigInfo) == 516, "callers fill it");

/* What the modules of a converged adapter's firmware log, and where to. An empty name ends a list of destinations. */
typedef struct RM_EVENTLOG_DEST {
    uint32_t PortMask;
    uint32_t PCIFunctionMask;
    uint32_t traceLevel;
    char Mode[8]; /* not ended when it fills the field */
} RM_EVENTLOG_DEST;

typedef struct RM_EVENTLOG_MODULE {
    RM_EVENTLOG_DEST destinations[4];
    char ModuleString[32]; /* not ended when it fills the field */
} RM_EVENTLOG_MODULE;

#define EVENTLOG_MAX_MODULES 64

typedef struct RM_EVENTLOG_CONFIG_ALL {
    uint32_t MaxLogEntries;
    uint32_t LogEntrySize;
    uint32_t modeCount;
    uint32_t moduleCount;
    uint32_t destinations; /* bit 0 UART, bit 1 RAM */
    char LoggingType[32];
    RM_EVENTLOG_MODULE modules[EVENTLOG_MAX_MODULES];
} RM_EVENTLOG_CONFIG_ALL;

static_assert(sizeof(RM_EVENTLOG_DEST) == 20 && sizeof(RM_EVENTLOG_MODULE) == 112, "travels between hosts");
static_assert(sizeof(RM_EVENTLOG_CONFIG_ALL) == 7220, "travels between hosts");

/* One of the attributes that can be set. 4 for others and for a value of the wrong size, 251: the port lacks it. */
RM_API RM_STATUS RM_SetAdapterAttribute(HBA_NAME host, HBA_NAME port, uint32_t tag, const void* value, uint32_t size);
/* 200: the file cannot be opened, 428: it is not 120 to 16320 bytes long. */
RM_API RM_STATUS RM_SetVNTagConfigInfo(HBA_NAME host, HBA_NAME port, rmvntagconfigInfo* info);
/* 2: the adapter has no such log. 21 for a module that it does not know, and when no destination is selected. */
RM_API RM_STATUS RM_Get_BC_EventLogConfigDataAll(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);
RM_API RM_STATUS RM_Set_BC_EventLogConfigDataModule(HBA_NAME host, HBA_NAME port, RM_EVENTLOG_MODULE* module);
RM_API RM_STATUS RM_Set_BC_EventLogTraceLevel(HBA_NAME host, HBA_NAME port, uint32_t level, uint32_t uart, uint32_t ram,
                                              uint32_t nvram, uint32_t tftp);
RM_API RM_STATUS RM_Set_BC_DefaultLoggingConfig(HBA_NAME host, HBA_NAME port);
/* The log of the controller's processor, from its flash (mode 0), RAM (1) or DDR (2). */
RM_API RM_STATUS RM_GenerateEfdDump(HBA_NAME host, HBA_NAME port, uint32_t mode, uint32_t unused);
/* A reason that begins with "dead" says that the controller is. 122 for other hosts, or 114 where this one lacks
 * the service of converged adapters. */
RM_API RM_STATUS RM_GenerateCoreDump(HBA_NAME host, HBA_NAME port, const char* reason);

RM_API RM_STATUS LRM_SetAdapterAttribute(HBA_NAME port, uint32_t tag, const void* value, uint32_t size);
RM_API RM_STATUS LRM_SetVNTagConfigInfo(HBA_NAME port, rmvntagconfigInfo* info);
RM_API RM_STATUS LRM_Get_BC_EventLogConfigDataAll(HBA_NAME port, RM_EVENTLOG_CONFIG_ALL* config);
RM_API RM_STATUS LRM_Set_BC_EventLogConfigDataModule(HBA_NAME port, RM_EVENTLOG_MODULE* module);
RM_API RM_STATUS LRM_Set_BC_EventLogTraceLevel(HBA_NAME port, uint32_t level, uint32_t uart, uint32_t ram,
                                               uint32_t nvram, uint32_t tftp);
RM_API RM_STATUS LRM_Set_BC_DefaultLoggingConfig(HBA_NAME port);
RM_API RM_STATUS LRM_GenerateEfdDump(HBA_NAME port, uint32_t mode, uint32_t unused);
RM_API RM_STATUS LRM_GenerateCoreDump(HBA_NAME port, const char* reason);

#endif
