#include "simulation/driverlibrary/config/SliConfig.h"

#include <algorithm>
#include <map>
#include <vector>

#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/config/ConfigResponse.h"

namespace sim {
namespace {

// Byte offsets in the mailbox. Requests with the flag EMBEDDED are in the mailbox itself, and all others in the data
// area after it.
constexpr size_t FORM = 4;            // byte with the flag EMBEDDED
constexpr size_t PAYLOAD_LENGTH = 8;  // length of header and payload, but at most LARGEST_EMBEDDED
constexpr size_t EMBEDDED_HEADER = 24;
constexpr size_t DATA_AREA = 256;

constexpr uint8_t EMBEDDED = 0x01;
constexpr uint32_t LARGEST_EMBEDDED = 232;
constexpr size_t HEADER_SIZE = 16;

// Byte offsets in the header of a request or a response.
constexpr size_t OPCODE = 0;
constexpr size_t SUBSYSTEM = 1;
constexpr size_t REQUEST_LENGTH = 8;
constexpr size_t VERSION = 12;
constexpr size_t RESPONSE_STATUS = 4;
constexpr size_t ADDITIONAL_STATUS = 5;
constexpr size_t RESPONSE_LENGTH = 8;
constexpr size_t WHOLE_RESPONSE_LENGTH = 12;

// Returns the registered handlers. The key is subsystem << 8 | opcode. Handlers register themselves so early that a
// global variable may not exist yet.
std::map<int, ConfigFunction>& getRegisteredHandlers()
{
    static std::map<int, ConfigFunction> all;
    return all;
}

// Returns where the request begins: in the mailbox itself (an embedded request), or in the data area after it.
size_t getConfigHeaderOffset(const Mailbox& mailbox)
{
    return mailbox.bytes[FORM] & EMBEDDED ? EMBEDDED_HEADER : DATA_AREA;
}

// Replaces the request in the mailbox by the response. Does not write the status of the response.
void writeResponseToMailbox(Mailbox& mailbox, const ConfigCommand& command)
{
    const size_t header = getConfigHeaderOffset(mailbox);
    const size_t payload = header + HEADER_SIZE;
    const size_t payloadSize = std::min(command.responseSize, command.responseCapacity);
    const uint8_t opcode = mailbox.bytes[header + OPCODE], subsystem = mailbox.bytes[header + SUBSYSTEM];
    std::fill(mailbox.bytes + header, mailbox.bytes + payload, uint8_t{0});
    mailbox.bytes[header + OPCODE] = opcode;
    mailbox.bytes[header + SUBSYSTEM] = subsystem;
    mailbox.put32(header + RESPONSE_LENGTH, static_cast<uint32_t>(payloadSize));
    if (command.fullResponseSize > payloadSize)
        mailbox.put32(header + WHOLE_RESPONSE_LENGTH, static_cast<uint32_t>(command.fullResponseSize));
    std::copy_n(command.response, payloadSize, mailbox.bytes + payload);
    // After an embedded response, the data area keeps its content, because the handler may have written data there.
    const size_t end = header == EMBEDDED_HEADER ? DATA_AREA : mailbox.size;
    fillRestWithMeaninglessBytes(mailbox.bytes, payload + payloadSize, end);
}

// Returns the command for a handler. `request` contains the header and the payload, up to the end of the mailbox.
ConfigCommand makeConfigCommand(Mailbox& mailbox, const std::vector<uint8_t>& request, std::vector<uint8_t>& response)
{
    const size_t header = getConfigHeaderOffset(mailbox);
    ConfigCommand command{};
    command.request = request.data() + HEADER_SIZE;
    command.requestSize = request.size() - HEADER_SIZE;
    command.claimedRequestLength = mailbox.u32(header + REQUEST_LENGTH);
    command.version = request[VERSION];
    command.response = response.data();
    command.responseCapacity = response.size();
    // After an embedded request, the data area is free for other data. The handlers for flash objects read and write
    // the content of an object there.
    if (header == EMBEDDED_HEADER && mailbox.size > DATA_AREA) {
        command.extra = mailbox.bytes + DATA_AREA;
        command.extraSize = mailbox.size - DATA_AREA;
    }
    return command;
}

uint16_t handleSliConfigCommand(Port& port, Mailbox& mailbox)
{
    const size_t header = getConfigHeaderOffset(mailbox);
    const size_t payload = header + HEADER_SIZE;
    if (port->sliMode < 4 || payload > mailbox.size)
        return MAILBOX_UNKNOWN_COMMAND;
    // The mailbox contains the length of header and payload. For long requests, it contains LARGEST_EMBEDDED instead.
    const uint64_t claimedSize = HEADER_SIZE + uint64_t{mailbox.u32(header + REQUEST_LENGTH)};
    if (mailbox.u32(PAYLOAD_LENGTH) < std::min<uint64_t>(claimedSize, LARGEST_EMBEDDED))
        return MAILBOX_FAILED;

    const std::vector<uint8_t> request(mailbox.bytes + header, mailbox.bytes + mailbox.size);
    std::vector<uint8_t> response(mailbox.size - payload);
    ConfigCommand command = makeConfigCommand(mailbox, request, response);
    const auto handler = getRegisteredHandlers().find(getConfigCommandCode(mailbox));
    const uint8_t status =
        handler == getRegisteredHandlers().end() ? refuseUnsupported(command) : handler->second(port, command);

    writeResponseToMailbox(mailbox, command);
    putConfigCommandStatus(mailbox, status, command.additionalStatus);
    return status ? MAILBOX_FAILED : MAILBOX_OK;
}

const MailboxHandler handler(SLI_CONFIG, handleSliConfigCommand);

}  // namespace

int getConfigCommandCode(const Mailbox& mailbox)
{
    const size_t header = getConfigHeaderOffset(mailbox);
    const bool isTooShort = header + HEADER_SIZE > mailbox.size;
    if (isTooShort)
        return -1;
    return mailbox.bytes[header + SUBSYSTEM] << 8 | mailbox.bytes[header + OPCODE];
}

void putConfigCommandStatus(Mailbox& mailbox, uint8_t status, uint16_t additional)
{
    const size_t header = getConfigHeaderOffset(mailbox);
    const bool isTooShort = header + HEADER_SIZE > mailbox.size;
    if (isTooShort)
        return;
    mailbox.bytes[header + RESPONSE_STATUS] = status;
    mailbox.put16(header + ADDITIONAL_STATUS, additional);
}

// Registers the function as the handler of this configuration command.
ConfigHandler::ConfigHandler(uint8_t subsystem, uint8_t opcode, ConfigFunction function)
{
    getRegisteredHandlers()[subsystem << 8 | opcode] = function;
}

}  // namespace sim
