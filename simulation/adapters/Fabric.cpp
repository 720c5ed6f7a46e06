#include "simulation/adapters/Fabric.h"

#include <map>
#include <utility>

#include "simulation/adapters/FcPort.h"

namespace sim {
namespace {

// Offsets of fields in the preamble of a request or reply.
constexpr size_t SERVICE_OFFSET = 4;
constexpr size_t COMMAND_OFFSET = 8;
constexpr size_t REASON_OFFSET = 13;
constexpr size_t EXPLANATION_OFFSET = 14;

std::map<std::pair<uint16_t, uint16_t>, CtFunction>& ctHandlers()
{
    // The key consists of the codes of the service and of the command.
    static std::map<std::pair<uint16_t, uint16_t>, CtFunction> registered;
    return registered;
}

}  // namespace

// The destructor registers the previous function again. So a test can replace a reply for a limited time.
CtHandler::CtHandler(uint16_t service, uint16_t command, CtFunction function)
    : m_command(service, command), m_previousFunction(std::exchange(ctHandlers()[m_command], std::move(function)))
{
}

CtHandler::~CtHandler()
{
    ctHandlers()[m_command] = std::move(m_previousFunction);
}

size_t sendCtRequest(Port& port, const void* request, size_t size, void* reply, size_t bufferSize)
{
    if (!isOnline(port) || size < CT_PREAMBLE || bufferSize < CT_PREAMBLE)
        return 0;
    const auto* requestBytes = static_cast<const uint8_t*>(request);
    auto* replyBytes = static_cast<uint8_t*>(reply);
    ByteReader payload(requestBytes + CT_PREAMBLE, size - CT_PREAMBLE);
    ByteWriter replyWriter(replyBytes + CT_PREAMBLE, bufferSize - CT_PREAMBLE);
    const auto handler = ctHandlers().find(
        {loadBe<uint16_t>(requestBytes + SERVICE_OFFSET), loadBe<uint16_t>(requestBytes + COMMAND_OFFSET)});
    const bool isSupported = handler != ctHandlers().end() && handler->second;
    const CtReject reject = isSupported ? handler->second(port, payload, replyWriter) : CtReject{CT_NOT_SUPPORTED};

    memcpy(replyBytes, requestBytes, CT_PREAMBLE);
    storeBe(replyBytes + COMMAND_OFFSET, reject.reason ? CT_REJECT : CT_ACCEPT);
    replyBytes[REASON_OFFSET] = reject.reason;
    replyBytes[EXPLANATION_OFFSET] = reject.explanation;
    return CT_PREAMBLE + (reject.reason ? 0 : replyWriter.position());
}

}  // namespace sim
