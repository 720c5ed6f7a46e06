/* Results of diagnostic tests. */
#ifndef RM_DIAG_H
#define RM_DIAG_H

#include "RmTypes.h"

/* D_Port test. */
typedef struct RM_DPortPhase {
    uint8_t PhaseResult;
    uint8_t Phase;
    uint8_t flags; /* bit 0: error counters follow in place of the latency */
    uint8_t reserved;
    uint32_t PhaseLatency; /* or LocDetErrs */
    uint32_t RemDetErrs;
} RM_DPortPhase;

#define DPORT_MAX_PHASES 37

typedef struct _RM_DIAG_RESULTS_DPORT {
    uint8_t results[48]; /* laid out as rm_diag_results */
    uint8_t OverallTestResult;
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

typedef struct RM_EVENTLOG_CONFIG_ALL {
    uint32_t MaxLogEntries;
    uint32_t LogEntrySize;
    uint32_t MaxLoggingFunctions;
    uint32_t MaxLoggingPorts;
    uint32_t destinations; /* bit 0 UART, bit 1 RAM */
    char LoggingType[32];
    RM_EVENTLOG_MODULE modules[64];
} RM_EVENTLOG_CONFIG_ALL;

static_assert(sizeof(RM_EVENTLOG_DEST) == 20 && sizeof(RM_EVENTLOG_MODULE) == 112, "travels between hosts");
static_assert(sizeof(RM_EVENTLOG_CONFIG_ALL) == 7220, "travels between hosts");

#endif
