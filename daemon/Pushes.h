// Sends pushes to clients of the daemon: lists of the discovered ports, and lists of the CIM hosts. SocketProtocol.h
// defines their format.
#pragma once

#include <atomic>
#include <cstdint>

// The reason of the latest discovery callback (HbaDiscReason flags). Replies to DISC_REQ_GET_LIST and
// DISC_REQ_GET_CIM_LIST contain this reason.
extern std::atomic<uint32_t> CBReason;

// Both functions return 0, or -1 if the push was not sent completely. The caller must then close the connection. A slow
// client delays neither discovery nor other clients.
int SendListToClient(int connection, uint32_t reason);
int SendCimListToClient(int connection, uint32_t reason);
