// The fixture of tests that send requests to an agent on a remote host. A test file must begin with this comment, which
// CMake reads:
//
//     // CTest runs this file on a simulated host: --net NAME=10.1.0.1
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

// Converts hexadecimal digits to bytes. Blanks between the digits are ignored.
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

inline int countOpenSockets()
{
    int count = 0;
    for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code error;
        count += std::filesystem::read_symlink(descriptor.path(), error).string().starts_with("socket:");
    }
    return count;
}

// Runs the function with these trace flags, and returns what the function has written to the log.
template <typename Function>
std::string captureLog(uint32_t traceFlags, Function function)
{
    TestFolder folder;
    FILE* log = fopen(folder.path("log").c_str(), "w");
    FILE* formerLog = std::exchange(LogFp, log);
    const uint32_t formerFlags = std::exchange(Options.traceFlags, traceFlags);
    function();
    Options.traceFlags = formerFlags;
    LogFp = formerLog;
    fclose(log);
    return folder.read("log");
}

// Runs the function with a log that starts the library whenever a line with the flag TRACE_ADAPTER arrives. If the test
// stops the library while the function waits for an adapter, the library runs again directly after the next request has
// failed: waitForLibraryStart() writes such a line.
template <typename Function>
RM_STATUS runWithLogThatStartsLibrary(Function function)
{
    cookie_io_functions_t functions{};
    functions.write = [](void*, const char*, size_t size) {
        OOB_RizOBTcpSockInit();
        return ssize_t(size);
    };
    FILE* log = fopencookie(nullptr, "w", functions);
    FILE* formerLog = std::exchange(LogFp, log);
    const uint32_t formerFlags = std::exchange(Options.traceFlags, TRACE_ADAPTER);
    const RM_STATUS status = function();
    Options.traceFlags = formerFlags;
    LogFp = formerLog;
    fclose(log);
    return status;
}

// Returns an order for the test agent: it accepts requests with this opcode, and sends this payload (in hexadecimal
// digits) in its reply.
inline std::string formatOrderToReplyWithPayload(const std::string& opcode, const std::string& payload)
{
    // The header of a reply contains the revision 2, the type 0x0A10, the options 0x20, the command "accept" (0x8002),
    // the maximum size 0x4000, and then only zeros.
    const std::string acceptHeader = parseHex("02000000 0a102000 80024000") + std::string(92, 0);
    return "reply " + opcode + " " + formatHex(acceptHeader + parseHex(payload));
}
