// Functions for the virtual machines of this host, which are not supported on Linux. None of them uses its arguments.
// All functions with the return type RM_STATUS return RM_STATUS_ERROR_NOT_SUPPORTED.
#pragma once

#include "RmVirtualMachines.h"

RM_STATUS VMGetHostInfo(RM_VM_HOST_INFO* info);
RM_STATUS ListVM(RM_VM_LIST* list);
RM_STATUS GetVMInfo(const wchar_t* identifier, RM_VM_INFO* info);
RM_STATUS GetVMFromVPort(RM_VM_NAME* machine, const RM_VPORT_KEY* key);
RM_STATUS GetVPortFromVM(const char* name, RM_VPORT_LIST* list);

// Helper functions. On other platforms, the functions above call them. On Linux, nothing calls them. They only exist so
// that the library has the same functions on all platforms.
RM_STATUS CreateDataFile(int, void*, void*);
RM_STATUS DeleteDataFile(int);
RM_STATUS BuildVMInfoList(void*);
RM_STATUS GetVMSystemInfo(void*, void*, int);
RM_STATUS GetVMVPList(void*, void*);
RM_STATUS GetVMFromVPList(void*, void*, void*);
RM_STATUS GetVMDataFromIndex(void*, void*, int);
RM_STATUS longStr2HexWwn(void*, void*);
RM_STATUS str2vwwn(void*, void*);
RM_STATUS AddNode(void*, void*);
void InitList(void*);               // does nothing
void DestroyList(void*);            // does nothing
int IsMounted(HBA_NAME, HBA_NAME);  // always returns 0; it is not known what other platforms check here
