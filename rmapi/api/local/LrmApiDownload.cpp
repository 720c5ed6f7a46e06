// Functions that download firmware files to local adapters. The library for local ports (libadmlocal) does not contain
// this file. That library has its own version of these functions in rmapi/localonly.
#include "RmFirmware.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/fcoechip/ChipFirmware.h"
#include "rmapi/firmware/Download.h"
#include "rmapi/firmware/Repository.h"

// `name` is the name of a file in the repository. The last parameter has no effect.
RM_STATUS LRM_DownloadFirmware(HBA_NAME port, const char* name, uint32_t)
{
    std::string path;
    if (const RM_STATUS refused = convertNameToRepositoryPath(name, path))
        return refused;
    return RMDL_DownloadFirmware(&port, path.c_str());
}

// Downloads firmware to the FCoE chip.
RM_STATUS LRM_ZozoviDownload(HBA_NAME port, const char* path, uint32_t flags)
{
    return CRM_ZozoviDownload(RizGetBoardNumber(&port), path, flags);
}
