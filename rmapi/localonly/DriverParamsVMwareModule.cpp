// No tool is asked for the driver's options on VMware: the values stay those that the driver library reported.
#include "rmapi/config/driver/DriverParamsRecords.h"

RM_STATUS setBufferedModuleOptions(HBA_NAME, uint32_t)
{
    return RM_STATUS_OK;
}
