// Counts the adapters, ports, targets and so on of each host and of the whole site.
#pragma once

#include <set>

#include "rmapi/reports/documents/Cells.h"

namespace report {

using sNameList = std::set<std::string>;

// The numbers of objects of one host, or of all hosts (the site). A fabric, target or virtual machine that several
// ports report is counted only once.
struct Counts {
    size_t adapters = 0, ports = 0, vports = 0, iscsiTargets = 0;
    sNameList fabrics, targets, vms;
};

// Adds the fabric of a port to the counts of its host and of the site.
void SetFabricNameCSV(const Record& port, Counts& host, Counts& site);

// Stores the numbers of objects in the records of the hosts and of the site. The CSV document does not count iSCSI
// ports, NIC ports and iSCSI targets.
void fillInCountsOfHostsAndPorts(Record& site, Document document);

}  // namespace report
