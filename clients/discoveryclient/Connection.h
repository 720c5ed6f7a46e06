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

// Texts for the two log lines about a field of a request. The first line is logged before the field is written, and the
// second line afterwards. For example, {"nHostLen", " = <5>", " = 5"} causes the lines "... trying to write nHostLen =
// <5>." and "... trying to write nHostLen = 5 completed".
struct FieldLogText {
    const char* name;
    std::string textBeforeWrite;
    std::string textAfterWrite = textBeforeWrite;
};

// Writes a field of a request to the daemon, and logs this. Returns false if the field was not written completely. The
// lines in the log begin with caller, the name of the calling function.
bool sendFieldAndLog(const Descriptor& socket, const char* caller, const FieldLogText& field, const void* data,
                     size_t size);
