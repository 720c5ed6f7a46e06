// Requests for the virtual machines of a host.
#pragma once

#include "RmVirtualMachines.h"

RM_API RM_STATUS RRM_VMGetHostInfo(HBA_NAME host, HBA_NAME port, RM_VM_HOST_INFO* info);
// After a page that failed, the count is that of the entries which have come.
RM_API RM_STATUS RRM_ListVM(HBA_NAME host, HBA_NAME port, RM_VM_LIST* list);
RM_API RM_STATUS RRM_GetVMInfo(HBA_NAME host, HBA_NAME port, const wchar_t* identifier, RM_VM_INFO* info);
RM_API RM_STATUS RRM_GetVMFromVPort(HBA_NAME host, HBA_NAME port, const RM_VPORT_KEY* key, RM_VM_NAME* machine);
RM_API RM_STATUS RRM_GetVPortFromVM(HBA_NAME host, HBA_NAME port, const char* name, RM_VPORT_LIST* list);
