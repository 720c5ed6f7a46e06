// The names of the PCI functions in simulation/scenarios/converged.scn. Calls of the management API identify a function
// by its name.
#pragma once

#include "RmTypes.h"

// Functions of the older converged adapter. Its first port has two NICs and an FCoE function, its second port has a NIC
// and an iSCSI function.
constexpr HBA_NAME FIRST_NIC = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x10}};
constexpr HBA_NAME THIRD_NIC = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x14}};  // a virtual NIC of the first port
constexpr HBA_NAME FCOE_FUNCTION = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};
constexpr HBA_NAME SECOND_NIC = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x11}};
constexpr HBA_NAME ISCSI_FUNCTION = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x13}};
// Functions of the newer converged adapter, which supports profiles.
constexpr HBA_NAME ROCE_NIC = {{0x02, 0xD0, 0xF0, 0x53, 0, 0x20}};
constexpr HBA_NAME SRIOV_NIC = {{0x02, 0xD0, 0xF0, 0x53, 0, 0x21}};  // on a 10GBASE-T port

constexpr HBA_NAME FC_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 1}};
