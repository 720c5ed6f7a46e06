#include "rmapi/reports/documents/Counts.h"

#include "rmapi/reports/subjects/Targets.h"

namespace report {

// Adds the fabric of a port to both counts. This function is for the CSV and the XML document, despite its name.
void SetFabricNameCSV(const Record& port, Counts& host, Counts& site)
{
    const std::string& name = port.get({FC_PORT, "FabricName"});
    // The name is empty if the attributes of the port could not be read, and NA if the port is not connected to a
    // fabric.
    if (name.empty() || name == NA)
        return;
    host.fabrics.insert(name);
    site.fabrics.insert(name);
}

// Adds the ports of an adapter, their targets and so on to the counts of its host. Fabrics and targets are also added
// to the counts of the site, where each of them counts only once.
static void countPortsAndTargets(const Record& adapter, Document document, Counts& host, Counts& site)
{
    for (const Record& port : adapter.each(List::fcPorts)) {
        SetFabricNameCSV(port, host, site);  // adds the fabric of the port to the counts, for both documents
        for (const Record& target : port.each(List::targets)) {
            host.targets.insert(target.get(targetPortWwn));
            site.targets.insert(target.get(targetPortWwn));
        }
        host.vports += port.count(List::vports);
        // Several ports can list the same virtual machine. The label is the identifier of the machine.
        for (const Record& machine : port.each(List::vms))
            host.vms.insert(machine.label);
    }
    host.ports += adapter.count(List::fcPorts);
    // The CSV document does not count iSCSI ports, NIC ports and iSCSI targets.
    if (document == Document::csv)
        return;
    host.ports += adapter.count(List::iscsiPorts) + adapter.count(List::nicPorts);
    // The document shows the number of iSCSI targets only for the whole site.
    for (const Record& port : adapter.each(List::iscsiPorts))
        for (const Record& hba : port.each(List::logicalHbas))
            site.iscsiTargets += hba.count(List::targets);
}

// An adapter with both FCoE and iSCSI functions has two records with the same serial number. It counts only once.
static size_t countAdapters(const Record& host)
{
    sNameList serialNumbers;
    size_t number = 0;
    for (const sAdapter& adapter : host.each<sAdapter>(List::adapters)) {
        const std::string& serialNumber = adapter.get({ADAPTER, "SerialNumber"});
        const bool canHaveTwoRecords = (adapter.fcoeAdapter || adapter.iscsiAdapter) && serialNumber != NA;
        const bool isSecondRecord = canHaveTwoRecords && !serialNumbers.insert(serialNumber).second;
        if (!isSecondRecord)
            ++number;
    }
    return number;
}

static void setNumber(Record& record, const Fields& field, size_t number)
{
    record.set(field, std::to_string(number));
}

static void fillInNameAndCountsOfHost(_HOSTINFO& host, Document document, Counts& site)
{
    Counts counts{.adapters = countAdapters(host)};  // of this host
    for (const Record& adapter : host.each(List::adapters))
        countPortsAndTargets(adapter, document, counts, site);
    // countPortsAndTargets() adds only fabrics and targets to the counts of the site.
    site.adapters += counts.adapters;
    site.ports += counts.ports;

    host.set({HOST, "HostName"}, host.hostName);
    host.set({HOST, "HostIPAddress"}, host.ipAddress);
    host.set({HOST, "IPAddress"}, host.ipAddress.empty() ? "localhost" : host.ipAddress);
    setNumber(host, {HOST, "NumberOfAdapters"}, counts.adapters);
    setNumber(host, {HOST, "NumberOfAdapterPorts"}, counts.ports);
    setNumber(host, {HOST, "NumberOfFabrics"}, counts.fabrics.size());
    setNumber(host, {HOST, "NumberOfTargetPorts"}, counts.targets.size());
    setNumber(host, {HOST, "NumberOfVPorts"}, counts.vports);
    setNumber(host, {HOST, "NumberOfVirtualMachines"}, counts.vms.size());
}

void fillInCountsOfHostsAndPorts(Record& site, Document document)
{
    Counts counts;
    for (_HOSTINFO& host : site.each<_HOSTINFO>(List::hosts))
        fillInNameAndCountsOfHost(host, document, counts);
    setNumber(site, {SITE, "NumberOfHosts"}, site.count(List::hosts));
    setNumber(site, {SITE, "NumberOfFabrics"}, counts.fabrics.size());
    setNumber(site, {SITE, "NumberOfAdapters"}, counts.adapters);
    setNumber(site, {SITE, "NumberOfAdapterPorts"}, counts.ports);
    // A Fibre Channel target counts only once, even if several ports see it. An iSCSI target counts once for each
    // logical HBA that sees it.
    setNumber(site, {SITE, "NumberOfTargetPorts"}, counts.targets.size() + counts.iscsiTargets);
}

}  // namespace report
