// Functions for tests that compare requests with the expected bytes, or write replies of the test agent. Texts consist
// of hexadecimal digits, and numbers are big-endian.
#pragma once

#include <optional>
#include <string>

#include "simulation/testing/CtTest.h"

// ---- Parts of a payload

constexpr char PAYLOAD_MARK[] = "000000c9";  // the first word of the payload of each request

inline std::string formatWord(uint32_t number)
{
    char digits[9];
    snprintf(digits, sizeof digits, "%08x", number);
    return digits;
}

inline std::string formatZeros(size_t byteCount)
{
    return std::string(2 * byteCount, '0');
}

// Removes the blanks between hexadecimal digits.
inline std::string removeBlanks(const std::string& digits)
{
    return formatHex(parseHex(digits));
}

// Returns the characters of a text, and then zeros up to the width of its field.
inline std::string formatTextField(const std::string& text, size_t width)
{
    return formatHex(text) + formatZeros(width - text.size());
}

// ---- Requests

inline uint16_t parseOpcode(const std::string& opcode)
{
    return uint16_t(std::stoi(opcode, nullptr, 16));
}

// Returns the opcode of a request that the agent has received.
inline std::string readOpcode(const std::string& request)
{
    constexpr size_t POSITION = 8, SIZE = 2;
    return formatHex(request.substr(POSITION, SIZE)).substr(1);  // each opcode begins with a 0, which Opcodes.h omits
}

// ---- Orders for the test agent
//
// An order is a line of text by which a test changes how the agent replies (see simulation/testagent/Orders.h). Send it
// with sim::TestAgent::sendOrder().

// Values of the reason byte in a refusal.
constexpr uint8_t REASON_UNKNOWN_COMMAND = 0x01;
constexpr uint8_t REASON_BUSY = 0x05;
constexpr uint8_t REASON_OTHER = 0x09;
constexpr uint8_t REASON_MORE_DATA = 0x16;  // the list of the caller is too small
constexpr uint8_t REASON_VENDOR = 0xFF;     // another field of the reply says why the agent refuses the request

// Describes why an agent refuses a request. The command decides whether the agent reports its status in `explanation`,
// in `vendorByte` or in `statusWord`.
struct Refusal {
    uint8_t reason = REASON_VENDOR;
    uint32_t explanation = 0;
    uint32_t vendorByte = 0;
    std::optional<uint32_t> statusWord = {};
    size_t statusWordPosition = 112;  // in the whole reply, in bytes
};

// Returns an order for the test agent: it refuses all requests with this opcode.
inline std::string formatRefuseOrder(const std::string& opcode, const Refusal& refusal)
{
    std::ostringstream order;
    order << "refuse " << opcode << std::hex << ' ' << int(refusal.reason) << ' ' << refusal.explanation << ' '
          << refusal.vendorByte;
    if (refusal.statusWord)
        order << ' ' << std::dec << refusal.statusWordPosition << ' ' << std::hex << *refusal.statusWord;
    return order.str();
}

// A reply whose content the test defines. The agent sends it in place of its usual reply.
struct WrittenReply {
    bool isAccepted = true;
    uint8_t reason = 0;
    uint8_t explanation = 0;
    uint8_t vendorByte = 0;
    bool hasLongHeader = false;  // the header has 240 bytes if this is true, and 104 bytes if it is false
    std::string payload = {};
};

// Returns an order for the test agent: it sends exactly this reply to all requests with this opcode.
inline std::string formatReplyOrder(const std::string& opcode, const WrittenReply& reply)
{
    constexpr size_t SHORT_HEADER = 104, LONG_HEADER = 240, PREAMBLE = 16;
    // The first two words of a GS4 or GS3 header: the revision, the type of the service, and the options.
    const std::string kind = reply.hasLongHeader ? "03000000 0a102400" : "02000000 0a102000";
    // The third word: CT_ACCEPT or CT_REJECT, and the maximum size of a message.
    const std::string response = reply.isAccepted ? "80024000" : "80014000";
    const std::string preamble =
        parseHex(kind + response) + char(0) + char(reply.reason) + char(reply.explanation) + char(reply.vendorByte);
    return "reply " + opcode + " " + formatHex(preamble) +
           formatZeros((reply.hasLongHeader ? LONG_HEADER : SHORT_HEADER) - PREAMBLE) + removeBlanks(reply.payload);
}

// Returns an order that limits the previous orders for this opcode: the test agent applies them only to the next
// `requestCount` requests, and then replies normally.
inline std::string formatLimitOrder(const std::string& opcode, int requestCount)
{
    return "times " + opcode + " " + std::to_string(requestCount);
}

// Returns an order that delays the previous orders for this opcode: the test agent replies normally to the next
// `requestCount` requests, and then applies the orders.
inline std::string formatSkipOrder(const std::string& opcode, int requestCount)
{
    return "after " + opcode + " " + std::to_string(requestCount);
}
