// Firmware files of the FCoE chip.
#pragma once

#include "RmTypes.h"

// 0 with the type of the image and the length of the file; 35, or 400 to 409 for what is wrong with it.
uint32_t VerifyZozoviFirmwareFile(const char* path, uint32_t* imageType, uint32_t* fileLength);
RM_STATUS MapZozoviFwDownloadStatus(uint32_t code);  // such a code as a status

// Checks the file, with those codes, writes it and restarts the chip with it; after a failure once more, from the
// golden image. 251 without a chip that takes firmware, 64 when a port of the adapter is busy, 1 when the chip fails.
RM_API RM_STATUS CRM_ZozoviDownload(int board, const char* path, uint32_t unusedFlags);
