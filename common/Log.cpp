#include "common/Log.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdarg>
#include <ctime>
#include <string>

#include "common/FilesLinks.h"
#include "common/LetterCase.h"
#include "common/Settings.h"

OPTIONS Options;
FILE* LogFp;
char LogFnFull[256];
char IniFnFull[256];
static FILE* IniFp;

const char ERR01_FILE_OPEN_ERR[] = "\nFile Open Error:   file=%s";
const char ERR02_FILE_CREATE_ERR[] = "\nFile Create Error: file=%s";
const char ERR03_FILE_CLOSE_ERR[] = "\nFile Close Error:  file=%s";
const char ERR10_UNKNOWN_TOKEN[] = "\nError, Unknown Token: file=%s, line=%d, token=%s";
const char ERR11_MALLOC_ERR[] = "\nMalloc Error: ID=%d";
const char INFO01_FILE_OPEN_OK[] = "\nFile Open OK:   file=%s";
const char INFO02_FILE_CREATE_OK[] = "\nFile Create OK: file=%s";
const char INFO03_FILE_CLOSE_OK[] = "\nFile Close OK:  file=%s";
const char INFO04_FILE_READ[] = "\n\nFile Rd: reqSize=%04x, actSize=%04x, EofStat=%02x, ErrStat=%02x";
const char INFO05_FILE_WRITE[] = "\n\nFile Wr: reqSize=%04x, actSize=%04x, ErrStat=%02x";
const char TRACE01_MALLOC[] = "Trace Malloc: %2d, %8s, %08lx, %06lx";
const char TRACE02_FREE[] = "Trace Free:   %2d, %8s, %08lx";

void rm_printf(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vprintf(format, arguments);
    va_end(arguments);
}

void rm_fprintf(FILE* stream, const char* format, ...)
{
    if (!stream)
        return;
    va_list arguments;
    va_start(arguments, format);
    vfprintf(stream, format, arguments);
    va_end(arguments);
    fflush(stream);
}

void LogMessage(FILE* stream, const char* text)
{
    rm_fprintf(stream, "\n%s", text);
}

static void writeStamp(FILE* stream)
{
    const time_t now = time(nullptr);
    tm local{};
    if (!localtime_r(&now, &local)) {
        fprintf(stream, "\n(%19s) ", "");
        return;
    }
    fprintf(stream, "\n(%02d-%02d-%04d %02d:%02d:%02d) pid=%d, th=%d, ", local.tm_mon + 1, local.tm_mday,
            local.tm_year + 1900, local.tm_hour, local.tm_min, local.tm_sec, getpid(), int(pthread_self()));
}

void LogMessage2(FILE* stream, const char* format, ...)
{
    if (!stream)
        return;
    va_list arguments;
    va_start(arguments, format);
    flockfile(stream);  // the line stays whole among those of other threads
    writeStamp(stream);
    vfprintf(stream, format, arguments);
    fflush(stream);
    funlockfile(stream);
    va_end(arguments);
}

static char visible(uint8_t byte, char first)
{
    return byte >= uint8_t(first) && byte <= '~' ? char(byte) : '.';
}

void LogWords(FILE* stream, const void* buffer, uint32_t size, const char* caption)
{
    constexpr uint32_t LINE = 32;
    if (!stream)
        return;
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    flockfile(stream);
    fprintf(stream, "\n%s (%08lx)", caption, (unsigned long)buffer);
    for (uint32_t start = 0; start < size; start += std::min(LINE, size - start)) {
        const uint32_t count = std::min(LINE, size - start);
        char text[LINE + 1] = "";
        fprintf(stream, "\n  %04x:", start);
        for (uint32_t i = 0; i < LINE; ++i) {
            if (i % 4 == 0)
                fputc(' ', stream);
            if (i >= count) {
                fputs("  ", stream);
                continue;
            }
            fprintf(stream, "%02x", bytes[start + i]);
            text[i] = visible(bytes[start + i], ' ');
        }
        fprintf(stream, " %s", text);
    }
    fflush(stream);
    funlockfile(stream);
}

void DumpBytes(const void* buffer, uint32_t size)
{
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    rm_printf("\nByte Dump");
    for (uint32_t i = 0; i < size; ++i) {
        if (i % 16 == 0)
            rm_printf("\n%04x:", i);
        rm_printf(" %02x", bytes[i]);
    }
}

void DumpWords(const uint32_t* buffer, uint32_t count)
{
    rm_printf("\nWord Dump");
    for (uint32_t i = 0; i < count; ++i) {
        if (i % 4 == 0)
            rm_printf("\n%04x:", i * 4);
        rm_printf(" %08x", buffer[i]);
    }
}

void DumpBytesAscii(const void* buffer, uint32_t size)
{
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    char text[17] = "";
    rm_printf("\nByte Dump");
    for (uint32_t i = 0; i < size; ++i) {
        const uint32_t column = i % 16;
        if (column == 0)
            rm_printf("\n%04x:", i);
        rm_printf(" %02x", bytes[i]);
        text[column] = visible(bytes[i], '!');
        text[column + 1] = 0;
        if (column == 15 || i + 1 == size)
            rm_printf(" %*s%s", int(3 * (15 - column)), "", text);
    }
}

void setDefaultOptions()
{
    Options = {};
    Options.regionReadInputWords = Options.regionWriteInputWords = 32;
    Options.regionReadOutputWords = Options.regionWriteOutputWords = 128;
}

int OpenIniFile()
{
    IniFnFull[0] = 0;
    getIniFilePath(IniFnFull);
    IniFp = fopen(IniFnFull, "re");
    if (!IniFp)
        rm_printf(ERR01_FILE_OPEN_ERR, IniFnFull);
    return IniFp != nullptr;
}

struct OptionKey {
    std::string_view name;
    uint32_t* value;
    uint32_t limit = UINT32_MAX;
};

static constexpr uint32_t MAILBOX_WORDS = 128;  // what the buffers behind the sizes hold

static constexpr OptionKey OPTION_KEYS[] = {
    {"DBG_MODE", &Options.debugMode},
    {"LOG_MODE", &Options.traceFlags},
    {"PARAM01", &Options.param[0]},
    {"PARAM02", &Options.param[1]},
    {"PARAM03", &Options.param[2]},
    {"PARAM04", &Options.param[3]},
    {"INSIZER", &Options.regionReadInputWords, MAILBOX_WORDS},
    {"OUTSIZER", &Options.regionReadOutputWords, MAILBOX_WORDS},
    {"INSIZEW", &Options.regionWriteInputWords},
    {"OUTSIZEW", &Options.regionWriteOutputWords},
};

// Cuts the text up to the first of the delimiters off the line.
static std::string_view cutWord(std::string_view& line, std::string_view delimiters)
{
    const std::string_view word = line.substr(0, line.find_first_of(delimiters));
    line.remove_prefix(word.size());
    return word;
}

static void skip(std::string_view& line, std::string_view characters)
{
    line.remove_prefix(std::min(line.find_first_not_of(characters), line.size()));
}

// Decimal, or hexadecimal after "0x"; false without a digit.
static bool parseNumber(std::string_view text, uint64_t& number)
{
    const bool hex = text.starts_with("0x") || text.starts_with("0X");
    text.remove_prefix(hex ? 2 : 0);
    return std::from_chars(text.data(), text.data() + text.size(), number, hex ? 16 : 10).ec == std::errc();
}

static void setOption(const std::string& name, std::string_view value, int lineNumber)
{
    uint64_t number = 0;
    const bool valid = parseNumber(value, number);
    if (name == "REMOTE_HBA_WWPN")
        return;
    if (name == "FILLBYTE") {
        if (valid)
            Options.fillByte = uint8_t(number);
        return;
    }
    const auto* key = std::find_if(std::begin(OPTION_KEYS), std::end(OPTION_KEYS),
                                   [&](const OptionKey& candidate) { return candidate.name == name; });
    if (key == std::end(OPTION_KEYS))
        rm_printf(ERR10_UNKNOWN_TOKEN, IniFnFull, lineNumber, name.c_str());
    else if (valid)
        *key->value = std::min(uint32_t(number), key->limit);
}

void ProcessIniFile()
{
    constexpr int MOST_LINES = 1 << 16;  // members of the management groups may write the file, and make it endless
    char piece[132];
    for (int lineNumber = 1; lineNumber <= MOST_LINES && fgets(piece, sizeof piece, IniFp); ++lineNumber) {
        std::string_view line = piece;
        skip(line, " \t");
        if (line.starts_with('/'))
            continue;
        const std::string name = upperCase(std::string(cutWord(line, "= \t\n")));
        if (name.empty())
            continue;
        skip(line, "= \t");
        setOption(name, cutWord(line, " \t\n"), lineNumber);
    }
    fclose(IniFp);
    IniFp = nullptr;
}

void OpenLogFile()
{
    // Threads that an earlier start left behind may be writing to the stream at any time: it is never closed, a new
    // file is put behind it.
    static FILE* stream;

    LogFnFull[0] = 0;
    getLogFilePath(LogFnFull);
    const int fd = openWithoutForeignLinks(LogFnFull, O_WRONLY | O_APPEND | O_CREAT, 0644).release();
    if (fd < 0) {
        LogFp = nullptr;
        rm_printf(ERR01_FILE_OPEN_ERR, LogFnFull);
        return;
    }
    if (stream) {
        dup3(fd, fileno(stream), O_CLOEXEC);
        close(fd);
    } else {
        stream = fdopen(fd, "a");
    }
    if (LogFp != stream)
        LogFp = stream;
    rm_fprintf(LogFp, "\n\nVTM VERSION:  %s", PRODUCT_VERSION);
}

static timespec timerStart, timerStop;

void riz_start_timer()
{
    clock_gettime(CLOCK_REALTIME, &timerStart);
}

void riz_stop_timer()
{
    clock_gettime(CLOCK_REALTIME, &timerStop);
}

void diff_timer(uint32_t* seconds, uint32_t* fraction)
{
    const bool borrow = timerStop.tv_nsec < timerStart.tv_nsec;
    *seconds = uint32_t(timerStop.tv_sec - timerStart.tv_sec - borrow);
    *fraction = uint32_t((timerStop.tv_nsec - timerStart.tv_nsec + borrow * 1000000000L) >> 10);
}
