// The discovered ports and hosts as text in the daemon's log.
#pragma once

#include "hbadisc.h"

void DumpList();  // nothing while there is no log

// A line about a CIM host, without its password.
void LogCimHost(const char* caller, const CIMCredentials& host, int connection);
