// Downloads of firmware files to local adapters, for libadmlocal.
//
// These functions expect the path of the original file, and find its copy in the repository, the folder for firmware
// files. The functions of libdudivarid with the same names expect the name or the path of the copy.
#include "RmFirmware.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/fcoechip/ChipFirmware.h"
#include "rmapi/firmware/Download.h"
#include "rmapi/firmware/Repository.h"

RM_STATUS LRM_DownloadFirmware(HBA_NAME port, const char* file, uint32_t)
{
    std::string path;
    if (const RM_STATUS refused = buildFirmwareFilePath(file, path))
        return refused;
    return RMDL_DownloadFirmware(&port, path.c_str());
}

// Downloads firmware to the FCoE chip of an adapter.
RM_STATUS LRM_ZozoviDownload(HBA_NAME port, const char* file, uint32_t flags)
{
    std::string path;
    if (const RM_STATUS refused = buildFirmwareFilePath(file, path))
        return refused;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    return MapZozoviFwDownloadStatus(CRM_ZozoviDownload(board, path.c_str(), flags));
}
