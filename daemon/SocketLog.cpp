#include "daemon/SocketLog.h"

#include <fcntl.h>
#include <pthread.h>
#include <stdio_ext.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <ctime>

#include "common/DiscSettings.h"

std::atomic<FILE*> g_pLogFp = nullptr;
std::atomic<int32_t> g_nLogMode = 0;

// Disables the log in a forked child, and empties the buffer, which would be written at exit. The child may have closed
// the file descriptor, whose number may now belong to another file.
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] {
    if (FILE* const inherited = g_pLogFp.exchange(nullptr))
        __fpurge(inherited);
});

// Opens the log file that the settings name, or disables the log. mode is 0 if the log is disabled.
void configLogging(std::atomic<FILE*>& file, std::atomic<int32_t>& mode)
{
    int32_t newMode;
    Descriptor newFile = openConfiguredLog("LOG_MODE", "LOG_PATH", newMode);
    bool isOpen = false;
    if (FILE* const stream = file; newFile && stream) {
        // Other threads may be using the stream. So keep it, and let its descriptor refer to the new file.
        isOpen = dup3(newFile.get(), fileno(stream), O_CLOEXEC) >= 0;
    } else if (newFile) {
        file = fdopen(newFile.get(), "a");
        isOpen = file != nullptr;
        if (isOpen)
            newFile.release();  // now the stream owns the descriptor
    }
    mode = isOpen ? newMode : 0;
}

static void writeCurrentTime(FILE* file)
{
    const time_t now = time(nullptr);
    struct tm local;
    if (localtime_r(&now, &local))
        fprintf(file, "(%02d-%02d-%04d %02d:%02d:%02d) ", local.tm_mon + 1, local.tm_mday, local.tm_year + 1900,
                local.tm_hour, local.tm_min, local.tm_sec);
}

// Locks the stream while writing, so that lines of several threads do not mix.
static void writeLine(const char* prefix, const char* format, va_list arguments, const char* errorText)
{
    FILE* file = g_pLogFp;
    flockfile(file);
    writeCurrentTime(file);
    fputs(prefix, file);
    vfprintf(file, format, arguments);
    if (*errorText)
        fprintf(file, ": %s", errorText);
    putc('\n', file);
    fflush(file);
    funlockfile(file);
}

void LogMsg(const char* format, ...)
{
    if (!isLogging())
        return;
    va_list arguments;
    va_start(arguments, format);
    writeLine(LOG_PREFIXES.message, format, arguments, "");
    va_end(arguments);
}

// Writes a part of a line. Unlike LogMsg(), this function adds neither the time nor a line end.
void LogMsg2(const char* format, ...)
{
    if (!isLogging())
        return;
    FILE* file = g_pLogFp;
    va_list arguments;
    va_start(arguments, format);
    vfprintf(file, format, arguments);
    va_end(arguments);
    fflush(file);
}

void LogErr(int error, const char* format, ...)
{
    if (!isLogging())
        return;
    const int savedErrno = errno;  // callers may still use errno after this call
    char errorText[256];
    va_list arguments;
    va_start(arguments, format);
    writeLine(LOG_PREFIXES.error, format, arguments, error ? strerror_r(error, errorText, sizeof errorText) : "");
    va_end(arguments);
    errno = savedErrno;
}
