// Commands to the converged FCoE chip of a board.
#pragma once

#include "RmTypes.h"

enum ChipMode : uint32_t { CHIP_NORMAL = 0, CHIP_MAINTENANCE = 1 };
enum ChipImage : uint32_t { CHIP_OPERATIONAL_IMAGE = 0, CHIP_GOLDEN_IMAGE = 1 };

// 4 for another mode or image.
RM_API RM_STATUS CRM_ZozoviCmd_SetMode(int board, uint32_t mode);
RM_API RM_STATUS CRM_ZozoviCmd_Reset(int board, uint32_t image);
