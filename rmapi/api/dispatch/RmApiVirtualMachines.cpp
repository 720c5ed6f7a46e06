// The public functions for virtual machines. Each function calls its implementation for local ports, for remote ports
// or for CIM hosts (see Dispatch.h).
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/requests/RrmApiVirtualMachines.h"

RM_STATUS RM_VMGetHostInfo(HBA_NAME host, HBA_NAME port, RM_VM_HOST_INFO* info)
{
    return Call(host, port, info).requireNonNull(info).runLocalOrRemote(LRM_VMGetHostInfo, RRM_VMGetHostInfo);
}

RM_STATUS RM_ListVM(HBA_NAME host, HBA_NAME port, RM_VM_LIST* list)
{
    return Call(host, port, list).requireNonNull(list).runLocalOrRemote(LRM_ListVM, RRM_ListVM);
}

RM_STATUS RM_GetVMInfo(HBA_NAME host, HBA_NAME port, const wchar_t* identifier, RM_VM_INFO* info)
{
    return Call(host, port, identifier, info)
        .requireNonNull(identifier, info)
        .runLocalOrRemote(LRM_GetVMInfo, RRM_GetVMInfo);
}

RM_STATUS RM_GetVMFromVPort(HBA_NAME host, HBA_NAME port, const RM_VPORT_KEY* key, RM_VM_NAME* machine)
{
    return Call(host, port, key, machine)
        .requireNonNull(key, machine)
        .runLocalOrRemote(LRM_GetVMFromVPort, RRM_GetVMFromVPort);
}

RM_STATUS RM_GetVPortFromVM(HBA_NAME host, HBA_NAME port, const char* name, RM_VPORT_LIST* list)
{
    return Call(host, port, name, list)
        .requireNonNull(name, list)
        .runLocalOrRemote(LRM_GetVPortFromVM, RRM_GetVPortFromVM);
}
