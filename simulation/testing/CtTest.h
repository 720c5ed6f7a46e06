// The fixture of tests that ask an agent on another host. Their file begins with "// run: simhost --net NAME=10.1.0.1".
#pragma once

#include <string>
#include <utility>

#include "common/HexText.h"
#include "common/Log.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/TestAgent.h"
#include "simulation/testing/TestFolder.h"

class CtTest : public testing::Test {
protected:
    CtTest() { OOB_RizOBTcpSockInit(); }
    ~CtTest() override { OOB_RizOBTcpSockUninit(); }

    static constexpr HBA_NAME PORT = {{0x10, 0x00, 0x02, 0xD0, 0xF0, 0x01, 0x02, 0x03}};
};

// Bytes written out by hand: pairs of digits, blanks between them as it pleases.
inline std::string parseHex(const std::string& digits)
{
    std::string packed, result;
    for (const char digit : digits)
        if (digit != ' ')
            packed += digit;
    for (size_t i = 0; i + 1 < packed.size(); i += 2)
        result += char(std::stoi(packed.substr(i, 2), nullptr, 16));
    return result;
}

inline std::string formatHex(const std::string& bytes)
{
    return hexText(bytes.data(), bytes.size());
}

inline std::string formatHex(const HBA_NAME& name)
{
    return formatHex({reinterpret_cast<const char*>(name.wwn), sizeof name.wwn});
}

// Of this process.
inline int countOpenSockets()
{
    int count = 0;
    for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code gone;
        count += std::filesystem::read_symlink(descriptor.path(), gone).string().starts_with("socket:");
    }
    return count;
}

// What the function writes into the log under these trace bits.
template <typename Function>
std::string captureLog(uint32_t traceBits, Function function)
{
    TestFolder folder;
    FILE* log = fopen(folder.path("log").c_str(), "w");
    FILE* former = std::exchange(LogFp, log);
    const uint32_t bits = std::exchange(Options.traceFlags, traceBits);
    function();
    Options.traceFlags = bits;
    LogFp = former;
    fclose(log);
    return folder.read("log");
}

// The order by which an agent accepts a request with just this payload, written out.
inline std::string formatAcceptOrder(const std::string& opcode, const std::string& payload)
{
    const std::string header = parseHex("02000000 0a102000 80024000") + std::string(92, 0);
    return "answer " + opcode + " " + formatHex(header + parseHex(payload));
}
