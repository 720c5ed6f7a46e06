// Downloads from the repository. The library for this host alone has its own form of these.
#include "RmFirmware.h"
#include "rmapi/firmware/Download.h"
#include "rmapi/firmware/Repository.h"

RM_STATUS LRM_DownloadFirmware(HBA_NAME port, const char* name, uint32_t)
{
    std::string path;
    if (const RM_STATUS refused = pathInRepository(name, path))
        return refused;
    return RMDL_DownloadFirmware(&port, path.c_str());
}
