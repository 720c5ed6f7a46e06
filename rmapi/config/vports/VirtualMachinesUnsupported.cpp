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

// These helper functions have work to do only on other platforms. On Linux, nothing calls them. They are only defined
// so that the library has the same functions on all platforms.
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

// On Linux, there are no lists of virtual machines that could be initialized or destroyed.
void InitList(void*) {}
void DestroyList(void*) {}

// Always returns 0. It is not known what other platforms check here.
int IsMounted(HBA_NAME, HBA_NAME)
{
    return 0;
}
