// The log files of the adapter inventory and of the converged-adapter model, and conversions of values to text.
#pragma once

#include <fstream>
#include <string>

#include "RmTypes.h"
#include "common/Threads.h"

// Blocks of different threads never mix. A line is composed by its writer in a stream of his own.
class HBAFeatureLogFile {
public:
    explicit HBAFeatureLogFile(const std::string& path);

    bool isLogValid() const { return m_bLogValid; }
    void writeHeader(const std::string& title);
    void entry(const std::string& text);
    void comment(const std::string& text);
    static std::string todayDate();
    void writerTerminator() {}

private:
    CRizThreadLock m_Lock;
    std::ofstream m_File;
    bool m_bLogValid = false;
};

struct Convert {
    static std::string toString(unsigned char value);
    static std::string toString(const uint8_t* bytes, size_t length);
    static std::string toString(const HBA_NAME* name);
    static std::string MACtoString(const uint8_t* mac);
    static int32_t StringToInt32(const std::string& text);
    static int GenerateRandomNear(int value);
    static bool isValidMACAddress(const uint8_t* mac);
};

int MapInterfaceType(const char* name);
