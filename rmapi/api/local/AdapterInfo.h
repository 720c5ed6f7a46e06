// Fills the description of a port (HBA_info) from the attributes of the port. The functions of RmAdapterInfo.h use this
// code, both for ports of this host and for ports in the fabric.
#pragma once

#include "RmAdapterInfo.h"
#include "common/AttributeList.h"

// The versions of the record HBA_info. Each version begins with the members of the previous one.
enum InfoVersion { INFO_V1 = 1, INFO_V2, INFO_V3, INFO_V4 };

// Returns false if the caller has not set word2 in its record. The field has no meaning, but RmAdapterInfo.h promises
// that a call then fails.
template <typename Port>
bool hasCallerSetWord2(const Port& port)
{
    return port.word2 != 0;
}

// Makes a description empty, and marks the PCI function and the PCI bus as unknown.
void initializePortInfo(HBA_info_v4& info);

// Fills the description and the state of a local port, except the WWPN, which the caller must set. `version` is the
// version of HBA_info that the caller needs.
void fillLocalPortInfoFromAttributes(const AttributeValues& block, InfoVersion version, RM_LocalPort& port,
                                     HBA_info_v4& info);

// Fills the description of a port in the fabric, except the WWPN, the WWNN and the name of the fabric, which the caller
// must set.
void fillDiscoveredPortInfoFromAttributes(const AttributeValues& block, HBA_info_v4& info);
