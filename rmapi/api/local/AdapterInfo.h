// Fills the description of a port (HBA_info) from the attributes of the port. The functions of RmAdapterInfo.h use this
// code, both for ports of this host and for ports in the fabric.
#pragma once

#include "RmAdapterInfo.h"
#include "common/AttributeList.h"

// Checks the field word2 of the record with which a caller selects a port. RmAdapterInfo.h says that callers must set
// this field to 1. But this function rejects only the value 0.
template <typename Port>
bool isWord2Valid(const Port& port)
{
    return port.word2 != 0;
}

// Clears a description, and marks the PCI function and the PCI bus as unknown.
void clearPortInfo(HBA_info_v4& info);

// Fills the description and the state of a port of this host, except the WWPN, which the caller must set. `version` is
// the version of HBA_info that the caller needs: only versions 3 and 4 contain flags, and only version 4 contains the
// adapter id.
void fillLocalPortInfo(const AttributeValues& block, int version, RM_LocalPort& port, HBA_info_v4& info);

// Fills the description of a port in the fabric, except the WWPN, the WWNN and the name of the fabric, which the caller
// must set.
void fillDiscoveredPortInfo(const AttributeValues& block, HBA_info_v4& info);
