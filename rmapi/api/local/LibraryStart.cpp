#include "rmapi/api/local/LibraryStart.h"

#include <cstdio>
#include <cstring>

#include "common/Log.h"
#include "common/Semaphores.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"

// ---- What every start does

// Other threads may be reading the path: it is only written when it has changed.
static bool readPath(RM_STATUS (*read)(char* path), const char* name, char (&path)[256])
{
    char present[sizeof path];
    strcpy(present, path);
    if (read(present) != RM_STATUS_OK) {
        rm_printf("\nRM_InitLib: Error calling %s", name);
        return false;
    }
    if (strcmp(present, path) != 0)
        strcpy(path, present);
    return true;
}

bool readDirectories()
{
    if (!readPath(getInstallDirPath, "getInstallDirPath", gInstallDir) ||
        !readPath(getOptDirPath, "getOptDirPath", gOptDir))
        return false;
    initDirPaths();
    return true;
}

// ---- What the first one does

bool readRepository()
{
    if (!readPath(getRepository, "getRepository", clientRepository))
        return false;
    snprintf(REP_DIR_DEFAULT, sizeof REP_DIR_DEFAULT, "%s", clientRepository);
    return true;
}

void openLog()
{
    setDefaultOptions();
    if (OpenIniFile() == 1)
        ProcessIniFile();
    OpenLogFile();
    rm_fprintf(LogFp, " (dudivarid)");
}

RM_STATUS startAdapters()
{
    RM_STATUS status = RM_STATUS_OK;
    if (loadHbaLibrary() != RM_STATUS_OK) {
        rm_printf("\nRM_InitLib: Error loading HbaApi");
        status = RM_STATUS_ERROR;
    }
    RizInitBoardMap(enumerateAdapters());
    if (createHbaSemaphore() != 0) {
        rm_printf("\nRM_InitLib: Error creating semaphores.");
        status = RM_STATUS_ERROR;
    }
    return status;
}
