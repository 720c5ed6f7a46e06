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

// A child may close what it inherits and have a file of its own there. So it never writes to the stream again, nor does
// its end write out what another thread had put into the buffer.
static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] {
    if (FILE* const inherited = g_pLogFp.exchange(nullptr))
        __fpurge(inherited);
});

void configLogging(std::atomic<FILE*>& file, std::atomic<int32_t>& mode)
{
    int32_t wanted;
    Descriptor opened = openConfiguredLog("LOG_MODE", "LOG_PATH", wanted);
    bool isOpen = false;
    if (FILE* const stream = file; opened && stream) {
        isOpen = dup3(opened.get(), fileno(stream), O_CLOEXEC) >= 0;
    } else if (opened) {
        file = fdopen(opened.get(), "a");
        isOpen = file != nullptr;
        if (isOpen)
            opened.release();
    }
    mode = isOpen ? wanted : 0;
}

static void writeTime(FILE* file)
{
    const time_t now = time(nullptr);
    struct tm local;
    if (localtime_r(&now, &local))
        fprintf(file, "(%02d-%02d-%04d %02d:%02d:%02d) ", local.tm_mon + 1, local.tm_mday, local.tm_year + 1900,
                local.tm_hour, local.tm_min, local.tm_sec);
}

// The stream's own lock keeps a line together.
static void writeLine(const char* beginning, const char* format, va_list arguments, const char* errorText)
{
    FILE* file = g_pLogFp;
    flockfile(file);
    writeTime(file);
    fputs(beginning, file);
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
    const int kept = errno;
    char buffer[256];
    va_list arguments;
    va_start(arguments, format);
    writeLine(LOG_PREFIXES.error, format, arguments, error ? strerror_r(error, buffer, sizeof buffer) : "");
    va_end(arguments);
    errno = kept;
}
