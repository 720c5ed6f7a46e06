// Functions for the two versions of the record with PCI registers: RM_PCI_REGISTERS and RM_PCI_REGISTERS_V2. The code
// for local ports and the code for remote ports both call these functions.
#pragma once

#include <algorithm>

#include "RmDiag.h"

// Reads the registers in the older version if the newer version could not be read. `status` is the status of the read
// of RM_PCI_REGISTERS_V2. Copies the older record into the newer one.
//
// Returns `status` at once if readOlder() would fail, too: the adapter is overheated or in target mode, or the port is
// a NIC or iSCSI port.
template <typename IsNicOrIscsi, typename ReadOlder>
RM_STATUS readOlderRegistersOnFailure(RM_STATUS status, RM_PCI_REGISTERS_V2* registers, IsNicOrIscsi isNicOrIscsi,
                                      ReadOlder readOlder)
{
    if (status == RM_STATUS_OK || status == RM_STATUS_ERROR_HBA_OVERHEAT || status == RM_STATUS_ERROR_TARGET_MODE ||
        isNicOrIscsi())
        return status;
    RM_PCI_REGISTERS older{};
    status = readOlder(&older);
    *registers = {};
    std::ranges::copy(older.words, registers->words);
    return status;
}

// Returns how many bytes of registers an adapter has. The argument is the value of RM_PCI_REGISTERS_V2::expressKind.
constexpr uint32_t getRegistersSize(int32_t expressKind)
{
    return expressKind > RM_PCI_LAST_CONVENTIONAL_KIND ? sizeof(RM_PCI_REGISTERS_V2::words) : sizeof(RM_PCI_REGISTERS);
}
