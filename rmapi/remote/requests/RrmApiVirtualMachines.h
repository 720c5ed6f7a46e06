// Requests for the virtual machines of a remote host, and for the virtual ports that they use.
#pragma once

#include "RmVirtualMachines.h"

RM_API RM_STATUS RRM_VMGetHostInfo(HBA_NAME host, HBA_NAME port, RM_VM_HOST_INFO* info);
// Sends several requests if the list can be longer than one reply. If a request fails, list->count is the number of
// entries that were received before the failure.
RM_API RM_STATUS RRM_ListVM(HBA_NAME host, HBA_NAME port, RM_VM_LIST* list);
RM_API RM_STATUS RRM_GetVMInfo(HBA_NAME host, HBA_NAME port, const wchar_t* identifier, RM_VM_INFO* info);
RM_API RM_STATUS RRM_GetVMFromVPort(HBA_NAME host, HBA_NAME port, const RM_VPORT_KEY* key, RM_VM_NAME* machine);
RM_API RM_STATUS RRM_GetVPortFromVM(HBA_NAME host, HBA_NAME port, const char* name, RM_VPORT_LIST* list);
