// The parts of the agent program.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>

#include "simulation/testagent/Message.h"

namespace agent {

constexpr uint16_t TRANSPORT_PORT = 23333;
constexpr uint16_t PLAIN_PORT = 23334;
constexpr uint16_t CONTROL_PORT = 23335;

// Held while a handler runs or an order is carried out.
std::mutex& agentLock();

// Makes the reply to a message and hands it to send, at once or later from another thread, or not at all.
void replyToMessage(Bytes message, std::function<void(const Bytes& reply)> send);

// The same service on a plain socket, for what the server side of the transport cannot do: close in mid-reply, announce
// a wrong length. Goes on until the process ends, like the next.
void startPlainPort();
// One line in, one answer out; see Orders.h.
void startControlPort();

}  // namespace agent
