// Rules for all kinds of boot settings: which settings each family of adapters has, and which values a link allows.
#pragma once

#include "RmBoot.h"
#include "rmapi/adapters/boards/Families.h"

constexpr int32_t TOPOLOGY_POINT_TO_POINT = 3;

bool supportsOnlyPointToPoint(int board);
bool usesPellixSpeedCodes(int board);
bool supportsFabricAssignedBootLun(int board);
// Checks whether the adapter can boot from NVMe devices. If the name of the port cannot be read, NVMe counts as not
// supported, and the function returns RM_STATUS_OK.
[[nodiscard]] RM_STATUS readNvmeBootSupport(int board, bool& isSupported);

// `bootState` is the image of region 4 (the wake-up record), or an equivalent image if the adapter does not use this
// region. It says whether the adapter offers its boot code when the host starts.
RM_STATUS readBootState(int board, uint8_t* bootState);
bool isBootEnabled(int board, const uint8_t* bootState);

// Completes a record after its other settings were read from the regions of the adapter. Sets AdapterBootEnabled, and
// sets the values of settings that the adapter does not have to BOOT_NOT_APPLICABLE.
template <typename Record>
void setBootStateAndMarkUnsupportedSettings(Record& record, int board, const uint8_t* bootState)
{
    record.AdapterBootEnabled.Value = isBootEnabled(board, bootState);
    if (supportsOnlyPointToPoint(board) || isDirezovCnaUsingBoardNum(board))
        record.DefaultAlpa.Value = BOOT_NOT_APPLICABLE;
    if (IsDrusselUsingBoardNum(board))  // true for all converged adapters
        record.LinkSpeed.Value = record.Topology.Value = BOOT_NOT_APPLICABLE;
}

// Checks the D_ID of a boot device (the address of the target in the fabric). Its last byte must be 0 or a valid loop
// address.
bool isValidDid(uint32_t did);
// Checks whether these settings of the link are valid for the port. Acquires the port's semaphore. If the port does not
// support loops (`alPa` is BOOT_NOT_APPLICABLE), accepts every speed and topology.
bool areValidLinkSettings(HBA_NAME port, int32_t alPa, int32_t speed, int32_t topology);

// Checks the speed, the topology and the loop address in a record. Returns RM_STATUS_OK or RM_STATUS_ERROR_PARAM_VALUE.
// This check sends commands to the adapter, so check all other settings first.
template <typename Record>
RM_STATUS checkLinkSettings(HBA_NAME port, const Record& record)
{
    const bool isValid =
        areValidLinkSettings(port, record.DefaultAlpa.Value, record.LinkSpeed.Value, record.Topology.Value);
    return isValid ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}
