// Reads the virtual functions of local NIC functions. RmCna.h describes these calls.
#pragma once

#include "RmCna.h"

RM_API RM_STATUS CRM_GetSriovVfAddrList(HBA_NAME port, RM_VF_LIST* list);
RM_API RM_STATUS CRM_GetSriovVfProps(HBA_NAME port, HBA_NAME address, RM_VF_PROPERTIES* properties);
