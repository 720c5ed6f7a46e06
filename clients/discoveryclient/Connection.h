// Connections to the discovery daemon. Each connection carries one request.
#pragma once

#include <functional>
#include <string>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

// Connects to the daemon and sends the request code. Returns the connection, or an empty descriptor on failure. Starts
// the daemon if none is running, and waits until it accepts connections, which may take minutes.
//
// onConnection is called before the request code is sent, so before the daemon can act on the request.
Descriptor ConnectToServer(
    DaemonRequest request, const std::function<void()>& onConnection = [] {});

// Like ConnectToServer(), but neither starts a daemon nor waits for one.
Descriptor ConnectToRunningServer(DaemonRequest request);

// Returns the process id of the daemon, or 0 if it was not found. Finds only a child of process 1, so it does not find
// a daemon that runs in the foreground.
pid_t GetDiscServerPid();

// The log's texts for a field of a request, for example {"nHostLen", " = <5>", " = 5"}.
struct FieldLogText {
    const char* name;
    std::string value;                 // logged before the field is written
    std::string valueWritten = value;  // logged afterwards
};

// Writes a field of a request. Returns false if it was not written completely. The log lines begin with caller.
bool writeField(const Descriptor& socket, const char* caller, const FieldLogText& field, const void* data, size_t size);
