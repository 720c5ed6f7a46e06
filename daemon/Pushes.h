// What the daemon pushes to its clients: the discovered ports and the CIM hosts.
#pragma once

#include <atomic>
#include <cstdint>

extern std::atomic<uint32_t> CBReason;  // of the latest discovery callback, for pushes that a client asks for

// 0, or -1 when the push could not be completed: nothing may follow it on the connection. The list is copied first;
// discovery and other clients never wait for this one.
int SendListToClient(int connection, uint32_t reason);
int SendCimListToClient(int connection, uint32_t reason);
