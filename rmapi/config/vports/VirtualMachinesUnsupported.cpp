#include "rmapi/config/vports/VirtualMachinesUnsupported.h"

#define NOT_OFFERED(name, ...)                \
    RM_STATUS name(__VA_ARGS__)               \
    {                                         \
        return RM_STATUS_ERROR_NOT_SUPPORTED; \
    }

NOT_OFFERED(VMGetHostInfo, RM_VM_HOST_INFO*)
NOT_OFFERED(ListVM, RM_VM_LIST*)
NOT_OFFERED(GetVMInfo, const wchar_t*, RM_VM_INFO*)
NOT_OFFERED(GetVMFromVPort, RM_VM_NAME*, const RM_VPORT_KEY*)
NOT_OFFERED(GetVPortFromVM, const char*, RM_VPORT_LIST*)

NOT_OFFERED(CreateDataFile, int, void*, void*)
NOT_OFFERED(DeleteDataFile, int)
NOT_OFFERED(BuildVMInfoList, void*)
NOT_OFFERED(GetVMSystemInfo, void*, void*, int)
NOT_OFFERED(GetVMVPList, void*, void*)
NOT_OFFERED(GetVMFromVPList, void*, void*, void*)
NOT_OFFERED(GetVMDataFromIndex, void*, void*, int)
NOT_OFFERED(longStr2HexWwn, void*, void*)
NOT_OFFERED(str2vwwn, void*, void*)
NOT_OFFERED(AddNode, void*, void*)

void InitList(void*) {}

void DestroyList(void*) {}

int IsMounted(HBA_NAME, HBA_NAME)
{
    return 0;
}
