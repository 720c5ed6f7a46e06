// libadmlocal does not read the options of the driver on VMware, because it would have to run another program for this.
// The parameters keep the values that the driver library has reported.
#include "rmapi/config/driver/DriverParamsRecords.h"

RM_STATUS setBufferedModuleOptions(HBA_NAME, uint32_t)
{
    return RM_STATUS_OK;
}
