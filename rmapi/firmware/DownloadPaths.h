// Writes a firmware file to an adapter. How this is done depends on the kind of the file and on the generation of the
// adapter.
#pragma once

#include "RmTypes.h"

struct BoardKind {
    explicit BoardKind(int board);

    bool isConverged;       // true for a function of any converged adapter
    bool isNewerFc;         // true for a Fibre Channel adapter that stores its firmware as an object in flash
    bool isNewerConverged;  // true for a converged adapter of the Direzov family
    bool isOlderFc;         // true for any other adapter
};

// Writes a firmware file to an adapter of any family. If the flash is full, deletes programs and tries again. The
// caller must hold the semaphores of the adapter. Returns
// - RM_STATUS_OK if the firmware is in flash,
// - RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS if the adapter has already restarted with the new firmware; this is no
//   failure,
// - an ObjectActivation (ObjectStore.h) if a newer adapter needs a reset to activate the firmware,
// - a status code, a code of Images.h, or the failure of a mailbox command (Mailbox.h) if the download has failed.
uint32_t UpdateDraxilFirmware(int board, const char* path);
// Writes a firmware file to a converged adapter. Always fails, because DownloadCNAImage() (Ufi.h) is not supported.
RM_STATUS DownloadCNAFirmware(int board, const char* path);
