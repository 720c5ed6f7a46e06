// Creates the adapters of a host from the ports that were found. Ports with the same serial number are on one adapter.
#pragma once

#include "rmapi/reports/records/Model.h"

namespace report {

// Creates the records of adapters and ports from host.foundPorts, which can contain repeated names. An adapter with
// both FCoE and iSCSI functions gets two records.
void createAdapters(_HOSTINFO& host);

// Adds a port to the adapter by calling one of the functions below. The kind of the adapter decides which function is
// called. The first port of an adapter determines this kind.
void CreatePort(sAdapter& adapter, const HBA_info_v3& info);

// Each of these functions adds a port to one kind of adapter. The NIC functions of FCoE and iSCSI adapters are added to
// the storage port with the same physical port number, if there is one.
void CreateFCPort(sAdapter& adapter, const HBA_info_v3& info);
void CreateFCoEPort(sAdapter& adapter, const HBA_info_v3& info);
void CreateNICPort(sAdapter& adapter, const HBA_info_v3& info);
void CreateiScsiPort(sAdapter& adapter, const HBA_info_v3& info);
void CreateQuostinPort(sAdapter& adapter, const HBA_info_v3& info);
// Adds a logical HBA to the iSCSI port that has the same MAC address and physical port number. Returns false if there
// is no such port.
bool AddiScsiLogicalHBA(sAdapter& adapter, const HBA_NAME& function, uint16_t physicalPort);

}  // namespace report
