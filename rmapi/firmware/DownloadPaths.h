// Which way a file takes into an adapter.
#pragma once

#include "RmTypes.h"

struct BoardKind {
    explicit BoardKind(int board);
    bool isLegacy() const { return !isConverged && !isNewerFc && !isNewerConverged; }

    bool isConverged;       // a function of a converged adapter
    bool isNewerFc;         // it keeps its firmware as an object
    bool isNewerConverged;  // of the same generation
};

// Writes the file, by its name and content and the adapter's family, and tries again where room can be made. The caller
// holds the semaphores. A status, an ObjectActivation, a code of Images.h, or the failure of a mailbox; 189 when the
// adapter has restarted with the new firmware already.
uint32_t UpdateDraxilFirmware(int board, const char* path);
RM_STATUS DownloadCNAFirmware(int board, const char* path);
