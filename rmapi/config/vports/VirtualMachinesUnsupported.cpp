#include "rmapi/config/vports/VirtualMachinesUnsupported.h"

// Defines a function that is not supported on Linux.
#define UNSUPPORTED(name, ...)                \
    RM_STATUS name(__VA_ARGS__)               \
    {                                         \
        return RM_STATUS_ERROR_NOT_SUPPORTED; \
    }

UNSUPPORTED(VMGetHostInfo, RM_VM_HOST_INFO*)
UNSUPPORTED(ListVM, RM_VM_LIST*)
UNSUPPORTED(GetVMInfo, const wchar_t*, RM_VM_INFO*)
UNSUPPORTED(GetVMFromVPort, RM_VM_NAME*, const RM_VPORT_KEY*)
UNSUPPORTED(GetVPortFromVM, const char*, RM_VPORT_LIST*)

// The following functions exist only because other platforms need them. On Linux, nothing calls them.
UNSUPPORTED(CreateDataFile, int, void*, void*)
UNSUPPORTED(DeleteDataFile, int)
UNSUPPORTED(BuildVMInfoList, void*)
UNSUPPORTED(GetVMSystemInfo, void*, void*, int)
UNSUPPORTED(GetVMVPList, void*, void*)
UNSUPPORTED(GetVMFromVPList, void*, void*, void*)
UNSUPPORTED(GetVMDataFromIndex, void*, void*, int)
UNSUPPORTED(longStr2HexWwn, void*, void*)
UNSUPPORTED(str2vwwn, void*, void*)
UNSUPPORTED(AddNode, void*, void*)

void InitList(void*) {}

void DestroyList(void*) {}

int IsMounted(HBA_NAME, HBA_NAME)
{
    return 0;
}
