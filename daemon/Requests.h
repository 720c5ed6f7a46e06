// Replies to the requests of the daemon's clients. SocketProtocol.h describes the requests.
#pragma once

#include "common/Files.h"

// The function of a response thread: reads one request from the client, replies, and closes the connection. After
// DISC_REQ_REGISTER, it returns only when the registration ends.
void ResponseThread(Descriptor connection);
