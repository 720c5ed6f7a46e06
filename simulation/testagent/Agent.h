// The simulated management agent: its TCP ports, and the function that creates the replies.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>

#include "simulation/testagent/Message.h"

namespace agent {

// TCP ports of the agent.
constexpr uint16_t TRANSPORT_PORT = 23333;  // for requests; the transport library receives them
constexpr uint16_t PLAIN_PORT = 23334;      // for requests; the agent receives them without the transport library
constexpr uint16_t CONTROL_PORT = 23335;    // for the orders of tests, see Orders.h

// Returns the lock that protects the orders of the test and the data of the handlers. The lock is held while a handler
// runs, and while an order is carried out.
std::mutex& mutexOfTestAgent();

// The connection of the request that this thread is handling. It is 0 if the request came through PLAIN_PORT.
inline thread_local uint32_t connectionOfRequest = 0;

// Creates the reply to a message, and passes the reply to `send`. Depending on the orders of the test, this happens at
// once, later from another thread, or not at all.
void replyToMessage(Bytes message, std::function<void(const Bytes& reply)> send);

// Starts a thread that replies to messages on PLAIN_PORT, without the transport library. So tests can make the agent
// send a wrong length, for example. The thread runs until the process ends.
void startPlainTcpPort();
// Starts a thread that reads the orders of tests on CONTROL_PORT, one line for each connection, and replies to them.
// The thread runs until the process ends.
void startTcpPortForTestCommands();

}  // namespace agent
