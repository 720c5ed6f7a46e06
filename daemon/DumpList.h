// Writes the discovered ports and hosts to the daemon's log.
#pragma once

#include "hbadisc.h"

// Logs all discovered ports with their targets and virtual ports, and all hosts. Does nothing if logging is disabled.
void DumpList();

// Logs the data of a CIM host in one line, without the password. caller is the name that begins the line, and
// connection is the socket of the client.
void LogCimHost(const char* caller, const CIMCredentials& host, int connection);
