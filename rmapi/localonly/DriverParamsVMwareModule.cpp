// The version of readModuleOptionsIntoBuffer() for libadmlocal. On VMware, libdudivarid runs another program to read
// the options of the driver. libadmlocal must not do this, so the parameters keep the values that the driver library
// has reported.
#include "rmapi/config/driver/DriverParamsRecords.h"

RM_STATUS readModuleOptionsIntoBuffer(HBA_NAME, uint32_t)
{
    return RM_STATUS_OK;
}
