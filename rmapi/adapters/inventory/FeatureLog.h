// The log files of the adapter inventory and of the converged-adapter model, and conversions of values to text.
#pragma once

#include <locale>
#include <sstream>
#include <string>

#include "RmTypes.h"
#include "common/Files.h"

std::string getLogDirectory();
// The debug options must hold one very text, anywhere in so many characters at the begin of a line.
bool isFileLogEnabled(size_t searched = std::string::npos);

// Blocks of different threads never mix. A file that cannot be opened gives a log without effect.
class HBAFeatureLogFile {
public:
    explicit HBAFeatureLogFile(const std::string& path);

    bool isLogValid() const { return bool(m_File); }
    void writeHeader(const std::string& title);
    void entry(const std::string& text);
    void comment(const std::string& text);
    static std::string todayDate();  // with a line end
    void writerTerminator() {}

private:
    void write(const std::string& block);

    Descriptor m_File;
};

// Joins the parts in a stream of the caller's own; without a log nothing is composed:
//
//     logEntry(m_pLog.get(), "[InitFeatureList]m_AdapterCount = ", count);
template <typename... Parts>
std::string joinAsText(const Parts&... parts)
{
    std::ostringstream line;
    line.imbue(std::locale::classic());  // the program's own may group digits
    (line << ... << parts);
    return line.str();
}

template <typename... Parts>
void logEntry(HBAFeatureLogFile* log, const Parts&... parts)
{
    if (log)
        log->entry(joinAsText(parts...));
}

template <typename... Parts>
void logComment(HBAFeatureLogFile* log, const Parts&... parts)
{
    if (log)
        log->comment(joinAsText(parts...));
}

struct Convert {
    static std::string toString(unsigned char value);                  // hexadecimal
    static std::string toString(const uint8_t* bytes, size_t length);  // a text, or a MAC address that begins with 0
    static std::string toString(const HBA_NAME* name);
    static std::string MACtoString(const uint8_t* mac);
    static int32_t StringToInt32(const std::string& text);  // decimal, hexadecimal with "0x"
    static int GenerateRandomNear(int value);               // up to 9 above it
    static bool isValidMACAddress(const uint8_t* mac);
};

int MapInterfaceType(const char* name);  // 0: unknown
