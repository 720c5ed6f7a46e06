// Connections to the discovery daemon. Each connection carries one request.
#pragma once

#include <functional>
#include <string>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

// Connects to the daemon and sends the request code. If no daemon is running, the function starts one, which may take
// minutes. Returns an empty descriptor on failure.
//
// The function calls onConnection after it has connected, and before it sends the request code.
Descriptor ConnectToServer(
    DaemonRequest request, const std::function<void()>& onConnection = [] {});

// Like ConnectToServer(), but neither starts a daemon nor waits for one.
Descriptor ConnectToRunningServer(DaemonRequest request);

// Returns the process id of the daemon, or 0. Does not find a daemon that was started in a terminal, because its parent
// is not process 1.
pid_t GetDiscServerPid();

// Texts for the log lines before and after a field of a request is written. For example, {"nHostLen", " = <5>", " = 5"}
// causes "... trying to write nHostLen = <5>." and "... trying to write nHostLen = 5 completed".
struct FieldLogText {
    const char* name;
    std::string textBeforeWrite;
    std::string textAfterWrite = textBeforeWrite;
};

// Writes a field of a request to the daemon. Returns false if not all bytes were written. `caller` is the name of the
// calling function, for the log.
bool sendFieldAndLog(const Descriptor& socket, const char* caller, const FieldLogText& field, const void* data,
                     size_t size);
