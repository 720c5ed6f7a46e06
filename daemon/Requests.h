// The daemon's side of a connection.
#pragma once

#include "common/Files.h"

// Serves the request that the client sends and closes the connection. A registered client keeps the thread as long as
// the registration lasts.
void ResponseThread(Descriptor connection);
