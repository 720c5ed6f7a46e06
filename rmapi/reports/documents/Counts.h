// The summary of each host and of the whole site.
#pragma once

#include <set>

#include "rmapi/reports/documents/Cells.h"

namespace report {

using sNameList = std::set<std::string>;

// Fabrics and targets count once for each host that sees them, and once for the site.
struct Counts {
    size_t adapters = 0, ports = 0, vports = 0, vms = 0, iscsiTargets = 0;
    sNameList fabrics, targets;
};

void SetFabricNameCSV(const Record& port, Counts& host, Counts& site);

// Sets the fields of the site and its hosts. The CSV counts neither iSCSI and NIC ports nor iSCSI targets.
void fillSummaryFields(Record& site, Document document);

}  // namespace report
