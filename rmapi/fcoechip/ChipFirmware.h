// Firmware files of the FCoE chip, and their download.
#pragma once

#include "RmTypes.h"

// Checks a firmware file, and reads its image type and its length. Returns a code from 400 to 409 if the file is faulty
// (see ChipFirmware.cpp), and RM_STATUS_ERROR_MEMORY if it is too large for the memory.
uint32_t VerifyZozoviFirmwareFile(const char* path, uint32_t* imageType, uint32_t* fileLength);
// Converts a code that VerifyZozoviFirmwareFile() has returned to an RM_STATUS.
RM_STATUS MapZozoviFwDownloadStatus(uint32_t code);

// Checks a firmware file, writes it to the chip, and restarts the chip. If the write fails, the function starts the
// golden image, which is the chip's firmware for repairs, and tries once more. Returns
// - a code from 400 to 409 if the file is faulty,
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter has no chip, or does not support the download,
// - RM_STATUS_ERROR_HBA_BUSY if another program uses a port of the adapter,
// - RM_STATUS_ERROR if the chip fails.
RM_API RM_STATUS CRM_ZozoviDownload(int board, const char* path, uint32_t unusedFlags);
