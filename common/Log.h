// The log file of the process, the debug options, and functions that print bytes. Each trace flag switches on one kind
// of messages:
//
//     trace(TRACE_DETAIL, "RM_acquireSemaphore: timeout or error acquiring semaphore %x.", descriptor);
//
// To write one line in several steps, use isTracing(), LogMessage() and rm_fprintf().
#pragma once

#include <cstdio>

#include "RmTypes.h"

// The trace flags, which the setting LOG_MODE in rm.conf switches on.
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

// The options in the file rm.conf
struct OPTIONS {
    uint32_t debugMode;
    uint32_t traceFlags;
    uint32_t param[4];
    // How many 32-bit words a mailbox command that reads a flash region sends and receives. Both numbers are at most
    // 128.
    uint32_t regionReadInputWords;
    uint32_t regionReadOutputWords;
    // These two options have no effect. They exist so that rm.conf may still contain them.
    uint32_t regionWriteInputWords;
    uint32_t regionWriteOutputWords;
    uint8_t fillByte;
};

extern OPTIONS Options;
RM_API_DATA FILE* LogFp;     // null until the log is open; all functions below accept null
extern char LogFnFull[256];  // the path of the log file
extern char IniFnFull[256];  // the path of rm.conf

inline bool isTracing(uint32_t bits)
{
    return __builtin_expect((Options.traceFlags & bits) != 0, 0);
}

RM_API void rm_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));
// The functions below do nothing if the stream is null. They flush the stream, so that no message is lost if the
// process dies.
RM_API void rm_fprintf(FILE* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
RM_API void LogMessage(FILE* stream, const char* text);  // starts a new line with this text
// Starts a new line with time, process and thread, followed by the message.
RM_API void LogMessage2(FILE* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
// Writes a caption, and the bytes of a buffer as hexadecimal words and as characters.
RM_API void LogWords(FILE* stream, const void* buffer, uint32_t size, const char* caption);
// These functions print the bytes of a buffer to standard output.
RM_API void DumpBytes(const void* buffer, uint32_t size);
RM_API void DumpWords(const uint32_t* buffer, uint32_t count);
RM_API void DumpBytesAscii(const void* buffer, uint32_t size);

#define trace(bits, ...)                     \
    do {                                     \
        if (isTracing(bits))                 \
            LogMessage2(LogFp, __VA_ARGS__); \
    } while (0)

// The start of the library calls these functions in this order, but ProcessIniFile() only if OpenIniFile() has returned
// 1. After another start, OpenLogFile() keeps the stream LogFp, because other threads may still write to it.
void restoreDefaultOptions();  // sets all members of Options to their defaults
int OpenIniFile();
void ProcessIniFile();  // reads rm.conf into Options
void OpenLogFile();

// These functions measure how long something takes. A process has only one timer. The fraction is in units of 1024
// nanoseconds, nearly a microsecond. The result is wrong if the system time changes.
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
