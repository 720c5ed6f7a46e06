// Sends data to a client of the daemon, and logs this. Both functions return false if the client has not received all
// bytes. The line in the log contains `caller`, the name of the function that sends, and `name`, a description of
// the data. After a failure, the line begins with `failurePrefix`.
#pragma once

#include <cstdint>

#include "daemon/SocketLog.h"
#include "daemon/SocketProtocol.h"

inline bool sendBytes(int connection, const char* caller, const char* name, const void* data, size_t size,
                      const char* failurePrefix = "")
{
    constexpr int LIMIT_MS = 10000;  // if the client reads nothing for this time, sending fails
    const int written = writen(connection, data, size, LIMIT_MS);
    if (written == int(size))
        return true;
    LogMsg("%s%s: only wrote %d bytes out of %zu bytes for %s", failurePrefix, caller, written, size, name);
    return false;
}

template <typename Number>
bool sendNumber(int connection, const char* caller, const char* name, Number value, const char* failurePrefix = "")
{
    const auto shown = static_cast<long long>(value);
    LogMsg("%s: calling writen %s = %lld for %zu bytes on socket %d", caller, name, shown, sizeof value, connection);
    if (!sendBytes(connection, caller, name, &value, sizeof value, failurePrefix))
        return false;
    LogMsg("%s: writen %s = %lld for %zu bytes on socket %d completed", caller, name, shown, sizeof value, connection);
    return true;
}
