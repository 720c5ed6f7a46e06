// Functions for the two versions of the record with PCI registers: RM_PCI_REGISTERS and RM_PCI_REGISTERS_V2. The code
// for local ports and the code for remote ports both call these functions.
#pragma once

#include <algorithm>

#include "RmDiag.h"

// Reads the registers in the older version if they cannot be read in the newer version. The caller has already tried to
// read RM_PCI_REGISTERS_V2, and passes the status of this read. After a failure, the function calls
// readOlder(RM_PCI_REGISTERS*), and copies the older record into the newer one.
//
// In these cases, readOlder() would fail, too. So the function returns the status of the first read at once:
// - The adapter is overheated.
// - The adapter is in target mode.
// - The port is a NIC or iSCSI port.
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
