// The version of copyModuleOptionsToParamList() for libadmlocal.
#include "rmapi/config/driver/DriverParamsRecords.h"

// Does nothing. On VMware, libdudivarid runs another program to read the options of the driver, but libadmlocal must
// not run programs.
RM_STATUS copyModuleOptionsToParamList(HBA_NAME, uint32_t)
{
    return RM_STATUS_OK;
}
