// The common log of the discovery daemon and its client library. The discovery settings LOG_PATH and LOG_MODE control
// it. Do not log passwords.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>

// Each line of the log contains one of these texts between its time and its message. They show whether the daemon or a
// client has written the line.
struct LogPrefixes {
    const char* message;
    const char* error;
};
extern const LogPrefixes LOG_PREFIXES;

extern std::atomic<FILE*> g_pLogFp;      // null if no log has been opened
extern std::atomic<int32_t> g_nLogMode;  // the discovery setting LOG_MODE: 0 disables the log, other values enable it

// Reads the settings, and enables or disables the log. Always pass g_pLogFp and g_nLogMode, which the functions below
// use.
//
// The stream is never closed, because other threads may be using it. In a forked child, logging is disabled until the
// child calls this function.
void configLogging(std::atomic<FILE*>& file, std::atomic<int32_t>& mode);

inline bool isLogging()
{
    return g_nLogMode && g_pLogFp;
}

// Writes a line with the time.
void LogMsg(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Writes the text without time, prefix and newline.
void LogMsg2(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Writes an error with the time. If error is an errno value and not 0, its description follows. Does not change errno.
void LogErr(int error, const char* format, ...) __attribute__((format(printf, 2, 3)));
