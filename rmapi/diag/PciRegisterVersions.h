// What the reads of PCI registers have in common, on this host and on others.
#pragma once

#include <algorithm>

#include "RmDiag.h"

// The end of a read of the second generation: unless its status is final, the
// registers are read as in the first one, by readOlder(RM_PCI_REGISTERS*). Converged NIC and iSCSI functions have none.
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

// How many bytes of registers an adapter of this kind has.
constexpr uint32_t getRegistersSize(int32_t expressKind)
{
    return expressKind > RM_PCI_LAST_CONVENTIONAL_KIND ? sizeof(RM_PCI_REGISTERS_V2::words) : sizeof(RM_PCI_REGISTERS);
}
