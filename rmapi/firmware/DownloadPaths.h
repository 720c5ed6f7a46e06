// Chooses how a firmware file is written, by the kind of the file and the generation of the adapter.
#pragma once

#include "RmTypes.h"

struct BoardKind {
    explicit BoardKind(int board);
    bool isLegacy() const { return !isConverged && !isNewerFc && !isNewerConverged; }

    bool isConverged;       // a function of a converged adapter
    bool isNewerFc;         // a Fibre Channel adapter that keeps its firmware as an object in flash
    bool isNewerConverged;  // a converged adapter of the same generation as isNewerFc
};

// Writes a firmware file to an adapter. If the flash is full, the function deletes programs and tries again. The caller
// holds the semaphores. Returns
// - RM_STATUS_OK, or another status,
// - RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS if the adapter has already restarted with the new firmware,
// - an ObjectActivation if the new firmware needs a reset,
// - a code of Images.h, or the failure of a mailbox command.
uint32_t UpdateDraxilFirmware(int board, const char* path);
RM_STATUS DownloadCNAFirmware(int board, const char* path);
