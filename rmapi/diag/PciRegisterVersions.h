// Helpers for the two generations of PCI register records. Local and remote reads use them.
#pragma once

#include <algorithm>

#include "RmDiag.h"

// Completes a read of RM_PCI_REGISTERS_V2 that has returned this status. If the read has failed, calls
// readOlder(RM_PCI_REGISTERS*), and copies these registers of the first generation.
//
// The status stays as it is if the adapter is overheated or in target mode, because the second read would fail, too,
// and if the port is a NIC or iSCSI function, because such functions have no registers of the first generation.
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

// Returns the size of an adapter's registers in bytes. The argument is the value of RM_PCI_REGISTERS_V2::expressKind.
constexpr uint32_t getRegistersSize(int32_t expressKind)
{
    return expressKind > RM_PCI_LAST_CONVENTIONAL_KIND ? sizeof(RM_PCI_REGISTERS_V2::words) : sizeof(RM_PCI_REGISTERS);
}
