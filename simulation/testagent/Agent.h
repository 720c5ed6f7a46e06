// The main parts of the simulated management agent.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>

#include "simulation/testagent/Message.h"

namespace agent {

constexpr uint16_t TRANSPORT_PORT = 23333;
constexpr uint16_t PLAIN_PORT = 23334;
constexpr uint16_t CONTROL_PORT = 23335;

// Returns the lock that protects the orders of the test and the data of the handlers. The lock is held while a handler
// runs, and while an order is carried out.
std::mutex& agentMutex();

// Creates the reply to a message, and passes the reply to `send`. Depending on the orders of the test, this happens at
// once, later from another thread, or not at all.
void replyToMessage(Bytes message, std::function<void(const Bytes& reply)> send);

// Starts a thread that replies to messages on the plain port. For this TCP port, the agent does not use the transport
// library. So on this port, tests can make the agent close a connection in the middle of a reply, or send a wrong
// length. The thread runs until the process ends.
void startPlainPort();
// Starts a thread that reads the orders of tests, one line for each connection, and replies to them; see Orders.h. The
// thread runs until the process ends.
void startControlPort();

}  // namespace agent
