// Descriptions of ports, which are made from the attributes of a port.
//
// The functions of RmAdapterInfo.h for ports of this host and for ports in the fabric share this code.
#pragma once

#include "RmAdapterInfo.h"
#include "common/AttributeList.h"

// Clears a description, and marks the PCI function and the PCI bus as unknown.
void clearPortInfo(HBA_info_v4& info);

// Fills the description and the state of a port of this host. The caller sets the WWPN. `version` is the version of
// HBA_info that the caller needs: only versions 3 and 4 contain flags, and only version 4 contains the adapter id.
void fillLocalPortInfo(const AttributeValues& block, int version, RM_LocalPort& port, HBA_info_v4& info);

// Fills the description of a port in the fabric. The caller sets the WWPN, the WWNN and the name of the fabric.
void fillDiscoveredPortInfo(const AttributeValues& block, HBA_info_v4& info);
