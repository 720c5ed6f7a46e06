// Connections to the discovery daemon. Each connection carries one request.
#pragma once

#include <functional>
#include <string>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

// Connects to the daemon and sends the request code. Returns the connection, or an empty descriptor on failure. If no
// daemon is running, the function starts one, and waits until it accepts connections. This may take minutes.
//
// The function calls onConnection after it has connected, and before it sends the request code. So the daemon has not
// begun to process the request at this time.
Descriptor ConnectToServer(
    DaemonRequest request, const std::function<void()>& onConnection = [] {});

// Like ConnectToServer(), but neither starts a daemon nor waits for one.
Descriptor ConnectToRunningServer(DaemonRequest request);

// Returns the process id of the daemon, or 0 if no daemon was found. The function finds only a child of process 1, so
// it does not find a daemon that was started in a terminal.
pid_t GetDiscServerPid();

// Texts that describe a field of a request in the log, for example {"nHostLen", " = <5>", " = 5"}.
struct FieldLogText {
    const char* name;
    std::string value;                 // for the line before the field is written
    std::string valueWritten = value;  // for the line after the field has been written
};

// Writes a field of a request, and logs this. Returns false if the field was not written completely. The lines in the
// log begin with caller, the name of the calling function.
bool writeField(const Descriptor& socket, const char* caller, const FieldLogText& field, const void* data, size_t size);
