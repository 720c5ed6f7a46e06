// Connections to the discovery daemon. Each carries one request.
#pragma once

#include <functional>
#include <string>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

// A connection on which the request code has been written; none on any failure. Starts the daemon when there is none,
// and may then take minutes. onConnection runs before the daemon can know of the request.
Descriptor ConnectToServer(
    DaemonRequest request, const std::function<void()>& onConnection = [] {});

// The same, but only when a daemon listens already.
Descriptor ConnectToRunningServer(DaemonRequest request);

// The daemon's process, or 0. One that runs in the foreground does not count.
pid_t GetDiscServerPid();

// How the log shows a part of a request: "nHostLen", " = <5>" before it is written, " = 5" afterwards.
struct FieldText {
    const char* name;
    std::string value;
    std::string valueWritten = value;
};

// Writes a part of a request; false when it did not go out whole. The log line begins with the caller.
bool writeField(const Descriptor& socket, const char* caller, const FieldText& field, const void* data, size_t size);
