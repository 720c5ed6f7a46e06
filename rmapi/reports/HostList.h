// The search for hosts and their ports.
#pragma once

#include "rmapi/reports/records/Model.h"

namespace report {

// Gives the site its hosts, with all that they tell: those of the host list, those with a CIM server, then those that
// the ports of this host tell of. Returns their number.
size_t GetHostList(Record& site);

// Asks a host of the host files for its ports. Only a host that answers gets the name of its line.
void GetHostInfo(_HOSTINFO& host);

}  // namespace report
