// Writes the log files of the inventory and of the list of converged adapters, and converts values into text for them.
#pragma once

#include <locale>
#include <sstream>
#include <string>

#include "RmTypes.h"
#include "common/Files.h"

std::string getLogDirectory();
// Returns true if the log files are enabled: a line of rm.conf must contain the text "LOG_MODE=0x00008000". Only the
// first `searchedLength` characters of each line are searched.
bool isFileLogEnabledInSettings(size_t searchedLength = std::string::npos);

// A log file. Several threads can write to it at the same time, and their blocks of text do not mix. If the file cannot
// be opened, the functions do nothing.
class HBAFeatureLogFile {
public:
    explicit HBAFeatureLogFile(const std::string& path);

    bool isLogValid() const { return bool(m_File); }
    void writeHeader(const std::string& title);
    void entry(const std::string& text);
    void comment(const std::string& text);
    static std::string todayDate();  // date and time, with a line end
    void writerTerminator() {}

private:
    void write(const std::string& block);

    Descriptor m_File;
};

// Converts all parts into text, and joins them.
template <typename... Parts>
std::string joinAsText(const Parts&... parts)
{
    std::ostringstream line;
    line.imbue(std::locale::classic());  // the locale of the program could add separators to numbers
    (line << ... << parts);
    return line.str();
}

// Writes a line that consists of several parts. Does nothing if log is null.
//
//     logEntry(m_pLog.get(), "[InitFeatureList]m_AdapterCount = ", count);
template <typename... Parts>
void logEntry(HBAFeatureLogFile* log, const Parts&... parts)
{
    if (log)
        log->entry(joinAsText(parts...));
}

// Writes a line between two lines of asterisks. Does nothing if log is null.
template <typename... Parts>
void logComment(HBAFeatureLogFile* log, const Parts&... parts)
{
    if (log)
        log->comment(joinAsText(parts...));
}

struct Convert {
    static std::string toString(unsigned char value);  // hexadecimal
    // Returns the bytes as text, up to the first zero. But 6 bytes that begin with two zeros are a MAC address, and
    // become hexadecimal digits.
    static std::string toString(const uint8_t* bytes, size_t length);
    static std::string toString(const HBA_NAME* name);
    static std::string MACtoString(const uint8_t* mac);
    static int32_t StringToInt32(const std::string& text);  // a decimal number, or a hexadecimal one after "0x"
    static int GenerateRandomNear(int value);               // returns the value plus a random number from 0 to 9
    static bool isValidMACAddress(const uint8_t* mac);      // false if all bytes are zero
};

// Returns the number of a type of network interface, such as "SFP_1GB_TYPE", or 0 if the name is unknown.
int MapInterfaceType(const char* name);
