// The log of the discovery daemon and of its client library: one file for both, named by LOG_PATH and switched on by
// LOG_MODE in the discovery settings. Nothing is formatted while it is off. It never carries passwords.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>

// How the lines of one side begin, behind the time. The daemon and the client library each define theirs.
struct LogPrefixes {
    const char* message;
    const char* error;
};
extern const LogPrefixes LOG_PREFIXES;

extern std::atomic<FILE*> g_pLogFp;      // null: off
extern std::atomic<int32_t> g_nLogMode;  // 0: off

// Logs from now on as the settings say. The first stream stays for the life of the process, since other threads may be
// writing: later calls put another file under it. A forked child has no log until it calls this itself.
void configLogging(std::atomic<FILE*>& file, std::atomic<int32_t>& mode);

inline bool isLogging()
{
    return g_nLogMode && g_pLogFp;
}

// A line with the time; a text as it is; a line with the time and, unless error is 0, the system's text for it. The
// last one leaves errno alone.
void LogMsg(const char* format, ...) __attribute__((format(printf, 1, 2)));
void LogMsg2(const char* format, ...) __attribute__((format(printf, 1, 2)));
void LogErr(int error, const char* format, ...) __attribute__((format(printf, 2, 3)));
