#include "rmapi/storage/Dhchap.h"

#include <algorithm>
#include <iterator>

void mapDhchapStatus(uint32_t* status)
{
    // Most of these status codes have no names, because only the driver knows their meaning (see RmDhchap.h).
    static constexpr struct {
        uint32_t driverStatus;
        RM_STATUS status;
    } STATUSES[] = {
        {0x0000, 0},  {0x8001, 70}, {0x8002, 87}, {0x8003, 88}, {0x8004, 71}, {0x8005, 72}, {0x8006, 73}, {0x8007, 74},
        {0x8008, 75}, {0x8009, 76}, {0x800A, 77}, {0x800B, 78}, {0x800C, 79}, {0x800D, 80}, {0x800E, 81}, {0x800F, 82},
        {0x8010, 83}, {0x8011, 84}, {0x8030, 85}, {0x8031, 86}, {0x8032, 93}, {0x8033, 95}, {0x8034, 94}, {0x8040, 96},
    };
    const auto* row = std::find_if(std::begin(STATUSES), std::end(STATUSES),
                                   [=](const auto& candidate) { return candidate.driverStatus == *status; });
    *status = row == std::end(STATUSES) ? RM_STATUS_ERROR : row->status;
}
