// From the ports that were found to adapters: ports with one serial number share one, which takes its kind from them.
#pragma once

#include "rmapi/reports/records/Model.h"

namespace report {

// Of the host's foundPorts, each once. An adapter with both FCoE and iSCSI functions gets a record for each kind.
void createAdapters(_HOSTINFO& host);

void CreatePort(sAdapter& adapter, const HBA_info_v3& info);

// A function that is not of the adapter's kind becomes a NIC function of the port with its number, if there is one.
void CreateFCPort(sAdapter& adapter, const HBA_info_v3& info);
void CreateFCoEPort(sAdapter& adapter, const HBA_info_v3& info);
void CreateNICPort(sAdapter& adapter, const HBA_info_v3& info);
void CreateiScsiPort(sAdapter& adapter, const HBA_info_v3& info);
void CreateQuostinPort(sAdapter& adapter, const HBA_info_v3& info);
// False when no port has its MAC address.
bool AddiScsiLogicalHBA(sAdapter& adapter, const HBA_NAME& function, uint16_t physicalPort);

}  // namespace report
