// What holds for all forms of boot settings: what each kind of adapter has of them, and what a port's link allows.
#pragma once

#include "RmBoot.h"
#include "rmapi/adapters/boards/Families.h"

constexpr int32_t TOPOLOGY_POINT_TO_POINT = 3;

bool isPointToPointOnly(int board);
bool hasPellixSpeedCodes(int board);
bool hasFabricAssignedBoot(int board);
[[nodiscard]] RM_STATUS checkNvmeBootSupport(int board, bool& isSupported);

// The wake-up parameters, as far as they tell whether the adapter boots, from wherever it keeps that.
RM_STATUS readBootState(int board, uint8_t* wakeup);
bool isBootEnabled(int board, const uint8_t* wakeup);

// Completes a record that holds what the images tell.
template <typename Record>
void applyBoardRules(Record& record, int board, const uint8_t* wakeup)
{
    record.AdapterBootEnabled.Value = isBootEnabled(board, wakeup);
    if (isPointToPointOnly(board) || isDirezovCnaUsingBoardNum(board))
        record.DefaultAlpa.Value = BOOT_NOT_APPLICABLE;
    if (IsDrusselUsingBoardNum(board))
        record.LinkSpeed.Value = record.Topology.Value = BOOT_NOT_APPLICABLE;
}

bool isValidDid(uint32_t did);
// A record without a loop address passes with any speed and topology. Takes the port's semaphore.
bool isValidLink(HBA_NAME port, int32_t alPa, int32_t speed, int32_t topology);

// The status of a validation: the link is looked at last, since that asks the adapter.
template <typename Record>
RM_STATUS checkRecordAndLink(HBA_NAME port, const Record& record, bool areOtherItemsValid)
{
    return areOtherItemsValid && isValidLink(port, record.DefaultAlpa.Value, record.LinkSpeed.Value, record.Topology.Value)
               ? RM_STATUS_OK
               : RM_STATUS_ERROR_PARAM_VALUE;
}
