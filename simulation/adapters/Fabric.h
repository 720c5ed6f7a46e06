// The services of the simulated fabric. CT requests that leave through a port, sent by the HBA API or by the driver
// library, are answered by one handler for each command, registered in the file of its subject:
//
//     // GSNN_NN: the symbolic name that a node registered.
//     static CtReject nodeName(Port& port, ByteReader& request, ByteWriter& answer) { ... return {}; }
//     static const CtHandler handler(CT_NAME_SERVER, 0x0139, nodeName);
//
// A handler runs with the port locked and sees what follows the 16-byte preamble, in wire order.
#pragma once

#include <functional>
#include <utility>

#include "common/Bytes.h"
#include "simulation/adapters/Store.h"

namespace sim {

// Addresses of the fabric's own ports, which the driver lists among the remote ones: name server and login.
inline constexpr uint32_t FABRIC_ADDRESSES[] = {0xFFFFFC, 0xFFFFFE};

inline constexpr size_t CT_PREAMBLE = 16;
inline constexpr uint16_t CT_REJECT = 0x8001;
inline constexpr uint16_t CT_ACCEPT = 0x8002;

// Type and subtype of a service.
inline constexpr uint16_t CT_NAME_SERVER = 0xFC02;
inline constexpr uint16_t CT_FABRIC_TRACE = 0xFA01;
inline constexpr uint16_t CT_FABRIC_OBJECTS = 0xFA08;

struct CtReject {
    uint8_t reason = 0;  // 0: accepted
    uint8_t explanation = 0;
};
inline constexpr uint8_t CT_LOGICAL_ERROR = 0x03;
inline constexpr uint8_t CT_UNABLE_TO_PERFORM = 0x09;
inline constexpr uint8_t CT_NOT_SUPPORTED = 0x0B;

using CtFunction = std::function<CtReject(Port& port, ByteReader& request, ByteWriter& answer)>;

// Answers as long as it lives. So a test may put an answer of its own in place of the usual one.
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

// Sends a request with its preamble. Returns the size of the reply, of which no more is written than there is room for;
// 0 when there is no reply, because the port has no link or one of the buffers cannot even hold a preamble.
size_t sendCtRequest(Port& port, const void* request, size_t size, void* reply, size_t bufferSize);

}  // namespace sim
