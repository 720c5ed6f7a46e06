// The services of the simulated fabric, which reply to CT requests. Each command has a handler. The source file that
// defines the handler also registers it:
//
//     static CtReject replySymbolicNodeName(Port& port, ByteReader& request, ByteWriter& reply) { ... return {}; }
//     static const CtHandler nodeNameHandler(CT_NAME_SERVER, 0x0139, replySymbolicNodeName);
//
// The port is locked while a handler runs. The request and the reply begin after the preamble. All numbers are
// big-endian.
#pragma once

#include <functional>
#include <utility>

#include "common/Bytes.h"
#include "simulation/adapters/Store.h"

namespace sim {

// The addresses of the name server and of the login service. The driver lists them among the remote ports.
inline constexpr uint32_t FABRIC_ADDRESSES[] = {0xFFFFFC, 0xFFFFFE};

inline constexpr size_t CT_PREAMBLE = 16;
inline constexpr uint16_t CT_REJECT = 0x8001;
inline constexpr uint16_t CT_ACCEPT = 0x8002;

// Numbers of services. The upper byte is the type of the service, and the lower byte is its subtype.
inline constexpr uint16_t CT_NAME_SERVER = 0xFC02;
inline constexpr uint16_t CT_FABRIC_TRACE = 0xFA01;
inline constexpr uint16_t CT_FABRIC_OBJECTS = 0xFA08;

struct CtReject {
    uint8_t reason = 0;  // 0 if the request was accepted
    uint8_t explanation = 0;
};
inline constexpr uint8_t CT_LOGICAL_ERROR = 0x03;
inline constexpr uint8_t CT_UNABLE_TO_PERFORM = 0x09;
inline constexpr uint8_t CT_NOT_SUPPORTED = 0x0B;

using CtFunction = std::function<CtReject(Port& port, ByteReader& request, ByteWriter& reply)>;

// Registers the function that replies to a command, as long as this object exists. A test can create such an object to
// replace the usual reply.
class CtHandler {
public:
    CtHandler(uint16_t service, uint16_t command, CtFunction function);
    ~CtHandler();
    CtHandler(const CtHandler&) = delete;
    CtHandler& operator=(const CtHandler&) = delete;

private:
    std::pair<uint16_t, uint16_t> m_command;
    CtFunction m_previousFunction;
};

// Sends a request, which begins with its preamble. Returns the size of the complete reply, even if the buffer is
// smaller. Returns 0 if there is no reply.
size_t sendCtRequest(Port& port, const void* request, size_t size, void* reply, size_t bufferSize);

}  // namespace sim
