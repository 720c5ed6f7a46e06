// Creates the reply to each message: checks the security of the request, calls its handler, and
// follows the orders of the test.
#include "simulation/testagent/Agent.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "common/security/SecureMgmt.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

std::mutex& mutexOfTestAgent()
{
    static std::mutex lock;
    return lock;
}

static constexpr uint8_t UNKNOWN_COMMAND = 0x01;

static std::map<uint16_t, HandlerFunction>& handlersByOpcode()
{
    static std::map<uint16_t, HandlerFunction> handlers;
    return handlers;
}

Handler::Handler(uint16_t opcode, HandlerFunction function)
{
    handlersByOpcode()[opcode] = function;
}

bool hasHandler(uint16_t opcode)
{
    return handlersByOpcode().contains(opcode);
}

// Returns the overriding handlers by their opcode. An opcode can have several of them, for example one for NIC
// functions and one for iSCSI functions.
static std::multimap<uint16_t, OverridingHandler::Function>& overridingHandlers()
{
    static std::multimap<uint16_t, OverridingHandler::Function> handlers;
    return handlers;
}

OverridingHandler::OverridingHandler(uint16_t opcode, Function function)
{
    overridingHandlers().emplace(opcode, std::move(function));
}

// Calls the overriding handlers of the opcode one after the other, until one of them has handled the request. Returns
// false if none of them has handled the request.
static bool tryOverridingHandlers(const Request& request, Reply& reply)
{
    const auto [first, end] = overridingHandlers().equal_range(request.opcode());
    return std::any_of(first, end, [&](const auto& handler) { return handler.second(request, reply); });
}

// ---- Secure management

// Converts the first `size` bytes of the message between network byte order and the byte order of this host.
static void convertHeaderByteOrder(Bytes& message, size_t size)
{
    for (size_t i = 0; i + 4 <= std::min(size, message.size()); i += 4)
        std::reverse(message.begin() + ptrdiff_t(i), message.begin() + ptrdiff_t(i) + 4);
}

// Checks whether secure management allows the request. If the request is allowed, the security data are normally
// removed from the message. A few kinds of requests keep them.
static RM_STATUS checkAndRemoveSecurityData(Bytes& message)
{
    const size_t headerSize = Request(message).headerSize();
    // SM_EnforceSecurityServer() expects the header in the byte order of this host.
    convertHeaderByteOrder(message, headerSize);
    uint32_t size = uint32_t(message.size());
    const RM_STATUS status = SM_EnforceSecurityServer(message.data(), &size);
    // Without the security data, the message is shorter, and has the plain header.
    const bool wereDataRemoved = size < message.size();
    message.resize(size);
    convertHeaderByteOrder(message, wereDataRemoved ? PLAIN_HEADER_SIZE : headerSize);
    return status;
}

// Returns the vendor byte (see Message.h) by which a reply reports that secure management has refused the request.
static uint8_t convertSecurityStatusToVendorByte(RM_STATUS refusal)
{
    constexpr uint8_t WRONG_DIGEST = 0x22, NO_ADMINISTRATOR = 0x23;
    switch (refusal) {
        case RM_STATUS_ERROR_REPLAY_DIGEST:
            return WRONG_DIGEST;
        case RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS:
            return NO_ADMINISTRATOR;
        default:
            return uint8_t(refusal);
    }
}

// ---- Replies

static Reply callHandler(const Request& request, RM_STATUS securityStatus)
{
    Reply reply(request);
    const auto handler = handlersByOpcode().find(request.opcode());
    // Secure management comes first. Overriding handlers come before the normal handler of the opcode.
    if (securityStatus != RM_STATUS_OK)
        reply.refuse(VENDOR_SPECIFIC, 0, convertSecurityStatusToVendorByte(securityStatus));
    else if (tryOverridingHandlers(request, reply))
        return reply;  // for example, the request was for a converged adapter
    else if (handler == handlersByOpcode().end())
        reply.refuse(UNKNOWN_COMMAND);
    else
        handler->second(request, reply);
    return reply;
}

static Reply createRefusal(const Request& request, const Refusal& refusal)
{
    Reply reply(request);
    reply.refuse(refusal.reason, refusal.explanation, refusal.vendor);
    // Some refusals also contain the reason as a word in their payload.
    if (refusal.position)
        reply.writeMessageWord(refusal.position, refusal.word);
    return reply;
}

// Creates the reply to a message. `opcodeOrders` are the orders of the test for requests with this opcode, see
// Orders.h.
static Bytes createReply(Bytes message, const OpcodeOrders& opcodeOrders)
{
    if (opcodeOrders.fixedReply)
        return *opcodeOrders.fixedReply;
    if (opcodeOrders.refusal)
        return createRefusal(Request(std::move(message)), *opcodeOrders.refusal).message();
    const RM_STATUS securityStatus = checkAndRemoveSecurityData(message);
    return callHandler(Request(std::move(message)), securityStatus).message();
}

// Returns the test's orders (see Orders.h) that apply to the current request. Some orders begin or end after a number
// of requests with the same opcode, so the function also counts the request.
static OpcodeOrders countRequestAndGetOrdersFromTest(uint16_t opcode)
{
    OpcodeOrders& opcodeOrders = getTestOrders().opcodes[opcode];
    if (opcodeOrders.normalRepliesLeft > 0) {
        --opcodeOrders.normalRepliesLeft;
        return {};
    }
    if (opcodeOrders.requestsLeft) {
        --*opcodeOrders.requestsLeft;
        if (*opcodeOrders.requestsLeft < 0)
            opcodeOrders = {};
    }
    return opcodeOrders;
}

// Keeps the opcodes of all requests, but only the newest messages themselves, because messages need much more memory.
static void recordReceivedRequest(const Bytes& message)
{
    constexpr size_t MAX_MESSAGES = 1000;
    getTestOrders().receivedOpcodes.push_back(Request(message).opcode());
    std::deque<Bytes>& messages = getTestOrders().receivedRequests;
    messages.push_back(message);
    if (messages.size() > MAX_MESSAGES)
        messages.pop_front();
}

void replyToMessage(Bytes message, std::function<void(const Bytes& reply)> send)
{
    constexpr uint8_t FILL_BYTE = 0xEE;
    std::unique_lock lock(mutexOfTestAgent());
    recordReceivedRequest(message);
    OpcodeOrders opcodeOrders = countRequestAndGetOrdersFromTest(Request(message).opcode());
    // A test can let the agent ignore only requests that contain the name of a certain port.
    if (opcodeOrders.silentPort) {
        const bool containsPort = !std::ranges::search(message, opcodeOrders.silentPort->wwn).empty();
        opcodeOrders.isSilent = containsPort;
    }
    opcodeOrders.delayMs += getTestOrders().delayMs;
    // A test can let the agent fall silent after a number of replies.
    if (getTestOrders().repliesLeft) {
        --*getTestOrders().repliesLeft;
        if (*getTestOrders().repliesLeft < 0)
            opcodeOrders.isSilent = true;
    }
    Bytes reply = createReply(std::move(message), opcodeOrders);
    // A test can let the agent send replies that are too short or too long.
    if (getTestOrders().replyLength)
        reply.resize(getTestOrders().replyLength, FILL_BYTE);
    lock.unlock();

    if (opcodeOrders.isSilent)
        return;
    if (!opcodeOrders.delayMs)
        return send(reply);
    std::thread([=] {
        std::this_thread::sleep_for(std::chrono::milliseconds(opcodeOrders.delayMs));
        send(reply);
    }).detach();
}

}  // namespace agent
