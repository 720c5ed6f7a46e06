// Includes the SNIA Common HBA API, and converts its types. <hbaapi.h> needs <time.h>, but does not include it.
#pragma once

#include <time.h>

#include <hbaapi.h>

#include "RmTypes.h"

inline HBA_WWN toHbaWwn(const HBA_NAME& name)
{
    HBA_WWN wwn;
    __builtin_memcpy(wwn.wwn, name.wwn, sizeof wwn.wwn);
    return wwn;
}

inline HBA_NAME toHbaName(const HBA_WWN& wwn)
{
    HBA_NAME name;
    __builtin_memcpy(name.wwn, wwn.wwn, sizeof name.wwn);
    return name;
}

// Calls read(). If the HBA API reports that its data are stale, refreshes them and calls read() once more. Returns the
// status of the last call.
template <typename Read>
HBA_STATUS readAndRefreshIfStale(HBA_HANDLE handle, Read read)
{
    const HBA_STATUS status = read();
    if (status != HBA_STATUS_ERROR_STALE_DATA)
        return status;
    HBA_RefreshInformation(handle);
    return read();
}
