// From a message to its reply.
#include "simulation/testagent/Agent.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "common/security/SecureMgmt.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

std::mutex& agentLock()
{
    static std::mutex lock;
    return lock;
}

static constexpr uint8_t UNKNOWN_COMMAND = 0x01;

static std::map<uint16_t, HandlerFunction>& handlers()
{
    static std::map<uint16_t, HandlerFunction> handlers;
    return handlers;
}

Handler::Handler(uint16_t opcode, HandlerFunction function)
{
    handlers()[opcode] = function;
}

bool hasHandler(uint16_t opcode)
{
    return handlers().contains(opcode);
}

static std::multimap<uint16_t, SpecialHandler::Function>& specialHandlers()
{
    static std::multimap<uint16_t, SpecialHandler::Function> handlers;
    return handlers;
}

SpecialHandler::SpecialHandler(uint16_t opcode, Function function)
{
    specialHandlers().emplace(opcode, std::move(function));
}

static bool isSpecial(const Request& request, Reply& reply)
{
    const auto [first, end] = specialHandlers().equal_range(request.opcode());
    return std::any_of(first, end, [&](const auto& handler) { return handler.second(request, reply); });
}

// ---- Secure management

// Between the order of the wire and that of this host, in which the check wants the header.
static void reverseWords(Bytes& message, size_t size)
{
    for (size_t i = 0; i + 4 <= std::min(size, message.size()); i += 4)
        std::reverse(message.begin() + ptrdiff_t(i), message.begin() + ptrdiff_t(i) + 4);
}

// A request that may run is in its plain form afterwards, apart from the few that keep the secured one.
static RM_STATUS checkSecurity(Bytes& message)
{
    const size_t headerSize = Request(message).headerSize();
    reverseWords(message, headerSize);
    uint32_t size = uint32_t(message.size());
    const RM_STATUS status = SM_EnforceSecurityServer(message.data(), &size);
    const bool isPlainAgain = size < message.size();
    message.resize(size);
    reverseWords(message, isPlainAgain ? 104 : headerSize);
    return status;
}

static uint8_t vendorByteOf(RM_STATUS refused)
{
    switch (refused) {
        case RM_STATUS_ERROR_REPLAY_DIGEST:
            return 0x22;
        case RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS:
            return 0x23;
        default:
            return uint8_t(refused);
    }
}

// ---- Replies

static Reply replyTo(const Request& request, RM_STATUS security)
{
    Reply reply(request);
    const auto handler = handlers().find(request.opcode());
    if (security != RM_STATUS_OK)
        reply.refuse(VENDOR_SPECIFIC, 0, vendorByteOf(security));
    else if (isSpecial(request, reply))
        return reply;
    else if (handler == handlers().end())
        reply.refuse(UNKNOWN_COMMAND);
    else
        handler->second(request, reply);
    return reply;
}

static Reply refused(const Request& request, const Refusal& refusal)
{
    Reply reply(request);
    reply.refuse(refusal.reason, refusal.explanation, refusal.vendor);
    if (refusal.position)
        reply.wordAt(refusal.position, refusal.word);
    return reply;
}

static Bytes answerTo(Bytes message, const OpcodeOrders& told)
{
    if (told.fixedReply)
        return *told.fixedReply;
    if (told.refusal)
        return refused(Request(std::move(message)), *told.refusal).message();
    const RM_STATUS security = checkSecurity(message);
    return replyTo(Request(std::move(message)), security).message();
}

static OpcodeOrders ordersFor(uint16_t opcode)
{
    OpcodeOrders& told = orders().opcodes[opcode];
    if (told.normalRepliesLeft > 0) {
        --told.normalRepliesLeft;
        return {};
    }
    if (told.requestsLeft && --*told.requestsLeft < 0)
        told = {};
    return told;
}

static void remember(const Bytes& message)
{
    constexpr size_t MAX_REMEMBERED = 1000;
    std::deque<Bytes>& received = orders().receivedRequests;
    received.push_back(message);
    orders().receivedOpcodes.push_back(Request(message).opcode());
    if (received.size() > MAX_REMEMBERED)
        received.pop_front();
}

void replyToMessage(Bytes message, std::function<void(const Bytes& reply)> send)
{
    std::unique_lock lock(agentLock());
    remember(message);
    OpcodeOrders told = ordersFor(Request(message).opcode());
    if (told.silentPort)
        told.isSilent = !std::ranges::search(message, told.silentPort->wwn).empty();
    told.delayMs += orders().delayMs;
    told.isSilent |= orders().repliesLeft && --*orders().repliesLeft < 0;
    Bytes reply = answerTo(std::move(message), told);
    if (orders().length)
        reply.resize(orders().length, 0xEE);
    lock.unlock();

    if (told.isSilent)
        return;
    if (!told.delayMs)
        return send(reply);
    std::thread([=] {
        std::this_thread::sleep_for(std::chrono::milliseconds(told.delayMs));
        send(reply);
    }).detach();
}

}  // namespace agent
