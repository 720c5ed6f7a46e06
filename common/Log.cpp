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

static void writeTimeAndThread(FILE* stream)
{
    const time_t now = time(nullptr);
    tm local{};
    if (!localtime_r(&now, &local)) {
        fprintf(stream, "\n(%19s) ", "");  // blanks instead of the time
        return;
    }
    fprintf(stream, "\n(%02d-%02d-%04d %02d:%02d:%02d) pid=%d, th=%d, ", local.tm_mon + 1, local.tm_mday,
            local.tm_year + 1900, local.tm_hour, local.tm_min, local.tm_sec, getpid(), int(pthread_self()));
}

// Like LogMessage(), but formats the text, and writes the time and the thread before it.
void LogMessage2(FILE* stream, const char* format, ...)
{
    if (!stream)
        return;
    va_list arguments;
    va_start(arguments, format);
    flockfile(stream);  // prevents other threads from writing into this line
    writeTimeAndThread(stream);
    vfprintf(stream, format, arguments);
    fflush(stream);
    funlockfile(stream);
    va_end(arguments);
}

// Returns the byte itself if it is a visible ASCII character, and otherwise a dot. firstVisible is ' ' if blanks count
// as visible, and otherwise '!'.
static char getCharacterOrDot(uint8_t byte, char firstVisible)
{
    return byte >= uint8_t(firstVisible) && byte <= '~' ? char(byte) : '.';
}

void LogWords(FILE* stream, const void* buffer, uint32_t size, const char* caption)
{
    constexpr uint32_t BYTES_PER_LINE = 32;
    constexpr char FIRST_VISIBLE = ' ';
    if (!stream)
        return;
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    flockfile(stream);
    fprintf(stream, "\n%s (%08lx)", caption, (unsigned long)buffer);
    // The last step ends exactly at `size`, because `start` could overflow if BYTES_PER_LINE were always added.
    for (uint32_t start = 0; start < size; start += std::min(BYTES_PER_LINE, size - start)) {
        const uint32_t count = std::min(BYTES_PER_LINE, size - start);
        char text[BYTES_PER_LINE + 1] = "";
        fprintf(stream, "\n  %04x:", start);
        for (uint32_t i = 0; i < BYTES_PER_LINE; ++i) {
            if (i % 4 == 0)
                fputc(' ', stream);
            if (i >= count) {
                fputs("  ", stream);
                continue;
            }
            fprintf(stream, "%02x", bytes[start + i]);
            text[i] = getCharacterOrDot(bytes[start + i], FIRST_VISIBLE);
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
    constexpr uint32_t BYTES_PER_LINE = 16;
    constexpr uint32_t COLUMNS_PER_BYTE = 3;  // a byte is printed as a blank and two digits
    constexpr char FIRST_VISIBLE = '!';       // so a blank is printed as a dot
    char text[BYTES_PER_LINE + 1] = "";
    rm_printf("\nByte Dump");
    for (uint32_t i = 0; i < size; ++i) {
        const uint32_t column = i % BYTES_PER_LINE;
        if (column == 0)
            rm_printf("\n%04x:", i);
        rm_printf(" %02x", bytes[i]);
        text[column] = getCharacterOrDot(bytes[i], FIRST_VISIBLE);
        text[column + 1] = 0;
        // Print the text after the last byte of a line. Blanks replace missing bytes, so that all texts begin in the
        // same column.
        const uint32_t missingBytes = BYTES_PER_LINE - 1 - column;
        if (missingBytes == 0 || i + 1 == size)
            rm_printf(" %*s%s", int(COLUMNS_PER_BYTE * missingBytes), "", text);
    }
}

void restoreDefaultOptions()
{
    Options = {};
    // How many words of a mailbox are sent and received, see OPTIONS. The other options are 0.
    Options.regionReadInputWords = Options.regionWriteInputWords = 32;
    Options.regionReadOutputWords = Options.regionWriteOutputWords = 128;
}

// Opens the file with the options, rm.conf. Stores its path in IniFnFull, and the stream in IniFp.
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
    uint32_t maximum = UINT32_MAX;
};

// The size, in 32-bit words, of the buffer for mailbox commands that read regions in the flash. The options INSIZER and
// OUTSIZER must not be larger.
static constexpr uint32_t MAILBOX_WORDS = 128;

// The options of rm.conf, and the variables that store their values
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

// Removes the text before the first delimiter from the line, and returns it.
static std::string_view takeWord(std::string_view& line, std::string_view delimiters)
{
    const std::string_view word = line.substr(0, line.find_first_of(delimiters));
    line.remove_prefix(word.size());
    return word;
}

static void skipCharacters(std::string_view& line, std::string_view characters)
{
    line.remove_prefix(std::min(line.find_first_not_of(characters), line.size()));
}

// Parses a decimal number, or a hexadecimal number after "0x". Returns false if the text does not begin with a number.
static bool parseNumber(std::string_view text, uint64_t& number)
{
    const bool hex = text.starts_with("0x") || text.starts_with("0X");
    text.remove_prefix(hex ? 2 : 0);
    return std::from_chars(text.data(), text.data() + text.size(), number, hex ? 16 : 10).ec == std::errc();
}

static void setOption(const std::string& name, std::string_view value, int lineNumber)
{
    uint64_t number = 0;
    const bool isNumber = parseNumber(value, number);
    if (name == "REMOTE_HBA_WWPN")
        return;  // the option has no effect, but must not be reported as unknown
    if (name == "FILLBYTE") {
        if (isNumber)
            Options.fillByte = uint8_t(number);
        return;
    }
    const auto* key = std::find_if(std::begin(OPTION_KEYS), std::end(OPTION_KEYS),
                                   [&](const OptionKey& candidate) { return candidate.name == name; });
    if (key == std::end(OPTION_KEYS))
        rm_printf(ERR10_UNKNOWN_TOKEN, IniFnFull, lineNumber, name.c_str());
    else if (isNumber)
        *key->value = std::min(uint32_t(number), key->maximum);
}

void ProcessIniFile()
{
    // Members of the management groups can write rm.conf. Without this limit, an endless file would block the process.
    constexpr int MAX_LINES = 1 << 16;
    char piece[132];  // fgets() returns a longer line in several pieces
    for (int lineNumber = 1; lineNumber <= MAX_LINES && fgets(piece, sizeof piece, IniFp); ++lineNumber) {
        std::string_view line = piece;
        skipCharacters(line, " \t");
        if (line.starts_with('/'))
            continue;  // a comment
        const std::string name = upperCase(std::string(takeWord(line, "= \t\n")));
        if (name.empty())
            continue;
        skipCharacters(line, "= \t");
        setOption(name, takeWord(line, " \t\n"), lineNumber);
    }
    fclose(IniFp);
    IniFp = nullptr;
}

void OpenLogFile()
{
    // The stream is never closed, because threads from an earlier start of the library may still write to it. If the
    // log is opened again, dup3() connects the stream to the new file.
    static FILE* stream;

    LogFnFull[0] = 0;
    getLogFilePath(LogFnFull);
    const int fd = openUnlessLinkOfOtherUser(LogFnFull, O_WRONLY | O_APPEND | O_CREAT, 0644).release();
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
    if (LogFp != stream)  // do not write LogFp without need, because other threads may be reading it
        LogFp = stream;
    rm_fprintf(LogFp, "\n\nVTM VERSION:  %s", PRODUCT_VERSION);
}

static timespec timerStart, timerStop;  // in system time

void riz_start_timer()
{
    clock_gettime(CLOCK_REALTIME, &timerStart);
}

void riz_stop_timer()
{
    clock_gettime(CLOCK_REALTIME, &timerStop);
}

// Returns the time between the last calls of riz_start_timer() and riz_stop_timer(). The fraction is in units of 1024
// nanoseconds (see Log.h).
void diff_timer(uint32_t* seconds, uint32_t* fraction)
{
    constexpr long NANOSECONDS_PER_SECOND = 1000000000L;
    constexpr int UNIT_BITS = 10;  // a shift by 10 bits divides by 1024
    const bool borrow = timerStop.tv_nsec < timerStart.tv_nsec;
    *seconds = uint32_t(timerStop.tv_sec - timerStart.tv_sec - borrow);
    *fraction = uint32_t((timerStop.tv_nsec - timerStart.tv_nsec + borrow * NANOSECONDS_PER_SECOND) >> UNIT_BITS);
}
