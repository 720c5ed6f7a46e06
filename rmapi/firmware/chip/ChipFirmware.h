// Firmware files of the FCoE chip.
#pragma once

#include "RmTypes.h"

// 0 with the type of the image and the length of the file; 35, or 400 to 409 for what is wrong with it.
uint32_t VerifyZozoviFirmwareFile(const char* path, uint32_t* imageType, uint32_t* fileLength);
RM_STATUS MapZozoviFwDownloadStatus(uint32_t code);  // such a code as a status
