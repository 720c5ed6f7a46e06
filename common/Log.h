// The log file of the process, the debug options that choose what it holds, and dumps of bytes.
//
// A trace site costs one test when its bit is off:
//
//     trace(TRACE_DETAIL, "RM_acquireSemaphore: timeout or error acquiring semaphore %x.", descriptor);
//
// trace() writes a stamped line. Where several pieces form one line, test tracing(BIT) and use LogMessage and
// rm_fprintf with LogFp.
#pragma once

#include <cstdio>

#include "RmTypes.h"

// Trace flags (LOG_MODE in rm.conf).
enum TraceBit : uint32_t {
    TRACE_ENTRY = 0x1,
    TRACE_DETAIL = 0x2,
    TRACE_REPOSITORY = 0x4,
    TRACE_CT_MEMORY = 0x8,
    TRACE_CT_SHORT = 0x10,
    TRACE_CT_MEDIUM = 0x20,
    TRACE_CT_WHOLE = 0x40,
    TRACE_REMOTE = 0x100,
    TRACE_FCOE_CHIP = 0x400,
    TRACE_ISCSI_NIC = 0x800,
    TRACE_SEMAPHORE = 0x1000,
    TRACE_DUMP = 0x2000,
    TRACE_SECURITY = 0x4000,
    TRACE_ADAPTER = 0x8000,  // mailboxes, firmware, flash objects, names, port events
    TRACE_MAL = 0x80000,
    TRACE_ENCRYPTION_MGMT = 0x100000,
    TRACE_BOOT = 0x200000,
    TRACE_PHY = 0x400000,
    TRACE_LIBRARY_VERSION = 0x1000000,
};

struct OPTIONS {
    uint32_t debugMode;
    uint32_t traceFlags;
    uint32_t param[4];
    uint32_t regionReadInputWords;  // mailbox sizes of the boot settings' configuration regions, in words: at most 128
    uint32_t regionReadOutputWords;
    uint32_t regionWriteInputWords;
    uint32_t regionWriteOutputWords;
    uint8_t fillByte;
};

extern OPTIONS Options;
RM_API_DATA FILE* LogFp;  // null until the log is open; every writer accepts that
extern char LogFnFull[256];
extern char IniFnFull[256];

inline bool tracing(uint32_t bits)
{
    return __builtin_expect((Options.traceFlags & bits) != 0, 0);
}

// To standard output, for messages that are no log lines.
RM_API void rm_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));
// The writers below do nothing without a stream, and flush, so that the log is complete when the process dies.
RM_API void rm_fprintf(FILE* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
RM_API void LogMessage(FILE* stream, const char* text);  // a new line, as it stands
// A new line that begins with time, process and thread.
RM_API void LogMessage2(FILE* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
// A caption and the bytes as hexadecimal words and characters.
RM_API void LogWords(FILE* stream, const void* buffer, uint32_t size, const char* caption);
// The same kind of thing on standard output.
RM_API void DumpBytes(const void* buffer, uint32_t size);
RM_API void DumpWords(const uint32_t* buffer, uint32_t count);
RM_API void DumpBytesAscii(const void* buffer, uint32_t size);

#define trace(bits, ...)                     \
    do {                                     \
        if (tracing(bits))                   \
            LogMessage2(LogFp, __VA_ARGS__); \
    } while (0)

// Defaults of the options; then rm.conf when it opens (1); then the log file. Run by the first user of the library.
// OpenLogFile may be called again: LogFp stays the same stream, so threads may go on writing to it.
void setDefaultOptions();
int OpenIniFile();
void ProcessIniFile();
void OpenLogFile();

// One stopwatch for the process; the fraction counts units of 1024 ns.
void riz_start_timer();
void riz_stop_timer();
void diff_timer(uint32_t* seconds, uint32_t* fraction);

extern const char ERR01_FILE_OPEN_ERR[];
extern const char ERR02_FILE_CREATE_ERR[];
extern const char ERR03_FILE_CLOSE_ERR[];
extern const char ERR10_UNKNOWN_TOKEN[];
extern const char ERR11_MALLOC_ERR[];
extern const char INFO01_FILE_OPEN_OK[];
extern const char INFO02_FILE_CREATE_OK[];
extern const char INFO03_FILE_CLOSE_OK[];
extern const char INFO04_FILE_READ[];
extern const char INFO05_FILE_WRITE[];
extern const char TRACE01_MALLOC[];
extern const char TRACE02_FREE[];
