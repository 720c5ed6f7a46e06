// Functions for the virtual machines of this host. They are not supported on Linux.
#include "rmapi/config/vports/VirtualMachinesUnsupported.h"

// Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_VMGetHostInfo(HBA_NAME, RM_VM_HOST_INFO* info)
{
    return VMGetHostInfo(info);
}

// Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_ListVM(HBA_NAME, RM_VM_LIST* list)
{
    return ListVM(list);
}

// Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetVMInfo(HBA_NAME, const wchar_t* identifier, RM_VM_INFO* info)
{
    return GetVMInfo(identifier, info);
}

// Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetVMFromVPort(HBA_NAME, const RM_VPORT_KEY* key, RM_VM_NAME* machine)
{
    return GetVMFromVPort(machine, key);
}

// Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetVPortFromVM(HBA_NAME, const char* name, RM_VPORT_LIST* list)
{
    return GetVPortFromVM(name, list);
}
