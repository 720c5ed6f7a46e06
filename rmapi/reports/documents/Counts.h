// Counts the adapters, ports, targets and so on of each host and of the whole site.
#pragma once

#include <set>

#include "rmapi/reports/documents/Cells.h"

namespace report {

using sNameList = std::set<std::string>;

// A fabric or target that several ports of a host see counts once for the host. If several hosts see it, it counts once
// for the site.
struct Counts {
    size_t adapters = 0, ports = 0, vports = 0, vms = 0, iscsiTargets = 0;
    sNameList fabrics, targets;
};

// Adds the fabric of a port to the counts of its host and of the site.
void SetFabricNameCSV(const Record& port, Counts& host, Counts& site);

// Sets the fields of the site and its hosts that contain numbers. In the CSV document, these numbers do not include
// iSCSI ports, NIC ports and iSCSI targets.
void fillSummaryFields(Record& site, Document document);

}  // namespace report
