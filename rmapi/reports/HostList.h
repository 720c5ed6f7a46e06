// Finds the hosts of a report and their ports.
#pragma once

#include "rmapi/reports/records/Model.h"

namespace report {

// Adds all hosts to the site (the top record of a report) in this order, and reads their data:
// 1. the hosts of the host list
// 2. the hosts with a CIM server
// 3. the local host, and the hosts that local ports have discovered
// Returns the number of hosts.
size_t GetHostList(Record& site);

// Reads the ports of a host that is listed in a host file. If the host replies, also sets host.hostName to the name of
// the host in this file.
void GetHostInfo(_HOSTINFO& host);

}  // namespace report
