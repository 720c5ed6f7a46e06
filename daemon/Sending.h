// Functions that send data to a client of the daemon. If not all bytes could be sent, they log this and return false.
// `caller` and `name` say in the log which function sends which data.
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
