// Firmware files of the FCoE chip, and their download.
#pragma once

#include "RmTypes.h"

// Checks a firmware file, and reads the type of its image and its length. If the file is faulty, returns a code from
// 400 to 409 that describes the fault (see ChipFirmware.cpp). Returns RM_STATUS_ERROR_MEMORY if the file is too large
// for the memory.
uint32_t VerifyZozoviFirmwareFile(const char* path, uint32_t* imageType, uint32_t* fileLength);
// Converts a code that VerifyZozoviFirmwareFile() has returned to an RM_STATUS.
RM_STATUS MapZozoviFwDownloadStatus(uint32_t code);

// Checks a firmware file, writes it to the chip, and restarts the chip. If the write fails, the function starts the
// golden image, which is the chip's firmware for repairs, and tries once more. Returns
// - RM_STATUS_OK if the chip has been restarted with the new firmware,
// - a code from 400 to 409 if the file is faulty,
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter has no chip, or does not support the download,
// - RM_STATUS_ERROR_HBA_BUSY if another program uses a port of the adapter,
// - RM_STATUS_ERROR if the chip fails.
RM_API RM_STATUS CRM_ZozoviDownload(int board, const char* path, uint32_t unusedFlags);
