// Rules for all kinds of boot settings: which settings each family of adapters has, and which values a link allows.
#pragma once

#include "RmBoot.h"
#include "rmapi/adapters/boards/Families.h"

constexpr int32_t TOPOLOGY_POINT_TO_POINT = 3;

bool isPointToPointOnly(int board);
bool usesPellixSpeedCodes(int board);
bool supportsFabricAssignedBoot(int board);
// Checks whether the adapter can boot from NVMe devices. Returns RM_STATUS_OK with `isSupported` false if the board has
// no port name, or the status of checkFeature().
[[nodiscard]] RM_STATUS checkNvmeBootSupport(int board, bool& isSupported);

// Reads whether the adapter offers its boot code when the host starts. `wakeup` receives the image of region 4, also
// for adapters that store this setting elsewhere. isBootEnabled() evaluates the image.
RM_STATUS readBootState(int board, uint8_t* wakeup);
bool isBootEnabled(int board, const uint8_t* wakeup);

// Completes a record that was read from images: sets AdapterBootEnabled, and marks the settings that the adapter does
// not have as BOOT_NOT_APPLICABLE.
template <typename Record>
void applyBoardRules(Record& record, int board, const uint8_t* wakeup)
{
    record.AdapterBootEnabled.Value = isBootEnabled(board, wakeup);
    if (isPointToPointOnly(board) || isDirezovCnaUsingBoardNum(board))
        record.DefaultAlpa.Value = BOOT_NOT_APPLICABLE;
    if (IsDrusselUsingBoardNum(board))
        record.LinkSpeed.Value = record.Topology.Value = BOOT_NOT_APPLICABLE;
}

// Checks the last byte of a D_ID, which must be a valid loop address. Zero means "no D_ID", and is valid.
bool isValidDid(uint32_t did);
// Checks the settings of the link. If there is no loop address (BOOT_NOT_APPLICABLE), all speeds and topologies are
// valid. Acquires the port's semaphore.
bool isValidLink(HBA_NAME port, int32_t alPa, int32_t speed, int32_t topology);

// Returns the result of a validation: RM_STATUS_OK or RM_STATUS_ERROR_PARAM_VALUE. Checks the link only if all other
// settings are valid, because this check sends commands to the adapter.
template <typename Record>
RM_STATUS checkRecordAndLink(HBA_NAME port, const Record& record, bool areOtherItemsValid)
{
    return areOtherItemsValid &&
                   isValidLink(port, record.DefaultAlpa.Value, record.LinkSpeed.Value, record.Topology.Value)
               ? RM_STATUS_OK
               : RM_STATUS_ERROR_PARAM_VALUE;
}
