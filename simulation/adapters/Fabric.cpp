#include "simulation/adapters/Fabric.h"

#include <map>
#include <utility>

#include "simulation/adapters/FcPort.h"

namespace sim {
namespace {

// Places in the preamble.
constexpr size_t SERVICE = 4;
constexpr size_t COMMAND = 8;
constexpr size_t REASON = 13;
constexpr size_t EXPLANATION = 14;

std::map<std::pair<uint16_t, uint16_t>, CtFunction>& handlers()
{
    static std::map<std::pair<uint16_t, uint16_t>, CtFunction> all;
    return all;
}

}  // namespace

CtHandler::CtHandler(uint16_t service, uint16_t command, CtFunction function)
    : m_command(service, command), m_previousFunction(std::exchange(handlers()[m_command], std::move(function)))
{
}

CtHandler::~CtHandler()
{
    handlers()[m_command] = std::move(m_previousFunction);
}

size_t sendCtRequest(Port& port, const void* request, size_t size, void* reply, size_t room)
{
    if (!isOnline(port) || size < CT_PREAMBLE || room < CT_PREAMBLE)
        return 0;
    const auto* sent = static_cast<const uint8_t*>(request);
    auto* answered = static_cast<uint8_t*>(reply);
    ByteReader payload(sent + CT_PREAMBLE, size - CT_PREAMBLE);
    ByteWriter answer(answered + CT_PREAMBLE, room - CT_PREAMBLE);
    const auto handler = handlers().find({loadBe<uint16_t>(sent + SERVICE), loadBe<uint16_t>(sent + COMMAND)});
    const bool isKnown = handler != handlers().end() && handler->second;
    const CtReject reject = isKnown ? handler->second(port, payload, answer) : CtReject{CT_NOT_SUPPORTED};

    memcpy(answered, sent, CT_PREAMBLE);
    storeBe(answered + COMMAND, reject.reason ? CT_REJECT : CT_ACCEPT);
    answered[REASON] = reject.reason;
    answered[EXPLANATION] = reject.explanation;
    return CT_PREAMBLE + (reject.reason ? 0 : answer.position());
}

}  // namespace sim
