// Stands in for the 32-bit libHBAAPI, and knows one vendor's library.
#include "HbaApi.h"

#include <dlfcn.h>
#include <stdio.h>
#include <vendorhbaapi.h>

static HBA_ENTRYPOINTSV2 vendor;

HBA_STATUS HBA_LoadLibrary(void)
{
    char path[4096] = "";
    FILE* settings = fopen("/etc/hba.conf", "r");
    if (!settings)
        return HBA_STATUS_ERROR;
    const int found = fscanf(settings, "%*s %4095s", path);
    fclose(settings);
    void* library = found == 1 ? dlopen(path, RTLD_NOW) : NULL;
    const HBARegisterLibraryV2Func enter =
        library ? (HBARegisterLibraryV2Func)dlsym(library, "HBA_RegisterLibraryV2") : NULL;
    if (!enter || enter(&vendor) != HBA_STATUS_OK)
        return HBA_STATUS_ERROR;
    return vendor.LoadLibraryHandler();
}

HBA_STATUS HBA_FreeLibrary(void)
{
    return HBA_STATUS_OK;
}

HBA_UINT32 HBA_GetNumberOfAdapters(void)  // also asked before the vendor's library is loaded
{
    return vendor.GetNumberOfAdaptersHandler ? vendor.GetNumberOfAdaptersHandler() : 0;
}

#define HAND_ON(result, name, parameters, arguments) \
    result HBA_##name parameters                     \
    {                                                \
        return vendor.name##Handler arguments;       \
    }

HAND_ON(HBA_STATUS, GetAdapterName, (HBA_UINT32 i, char* name), (i, name))
HAND_ON(HBA_HANDLE, OpenAdapter, (char* name), (name))
HAND_ON(void, CloseAdapter, (HBA_HANDLE h), (h))
HAND_ON(void, RefreshInformation, (HBA_HANDLE h), (h))
HAND_ON(HBA_STATUS, GetAdapterAttributes, (HBA_HANDLE h, HBA_ADAPTERATTRIBUTES* a), (h, a))
HAND_ON(HBA_STATUS, GetAdapterPortAttributes, (HBA_HANDLE h, HBA_UINT32 i, HBA_PORTATTRIBUTES* a), (h, i, a))
HAND_ON(HBA_STATUS, GetPortStatistics, (HBA_HANDLE h, HBA_UINT32 i, HBA_PORTSTATISTICS* s), (h, i, s))
HAND_ON(HBA_STATUS, GetDiscoveredPortAttributes, (HBA_HANDLE h, HBA_UINT32 i, HBA_UINT32 target, HBA_PORTATTRIBUTES* a),
        (h, i, target, a))
HAND_ON(HBA_STATUS, GetPortAttributesByWWN, (HBA_HANDLE h, HBA_WWN w, HBA_PORTATTRIBUTES* a), (h, w, a))
HAND_ON(HBA_STATUS, GetFcpTargetMapping, (HBA_HANDLE h, HBA_FCPTARGETMAPPING* m), (h, m))
HAND_ON(HBA_STATUS, GetBindingCapability, (HBA_HANDLE h, HBA_WWN w, HBA_BIND_CAPABILITY* c), (h, w, c))
HAND_ON(HBA_STATUS, GetPersistentBindingV2, (HBA_HANDLE h, HBA_WWN w, HBA_FCPBINDING2* b), (h, w, b))
HAND_ON(HBA_STATUS, SetPersistentBindingV2, (HBA_HANDLE h, HBA_WWN w, const HBA_FCPBINDING2* b), (h, w, b))
HAND_ON(HBA_STATUS, RemovePersistentBinding, (HBA_HANDLE h, HBA_WWN w, const HBA_FCPBINDING2* b), (h, w, b))
HAND_ON(HBA_STATUS, RemoveAllPersistentBindings, (HBA_HANDLE h, HBA_WWN w), (h, w))
HAND_ON(HBA_STATUS, SendCTPassThru, (HBA_HANDLE h, void* request, HBA_UINT32 length, void* reply, HBA_UINT32 room),
        (h, request, length, reply, room))

HBA_STATUS HBA_SendScsiInquiry(HBA_HANDLE h, HBA_WWN w, HBA_UINT64 lun, HBA_UINT8 evpd, HBA_UINT32 page, void* reply,
                               HBA_UINT32 room, void* sense, HBA_UINT32 senseRoom)
{
    return vendor.ScsiInquiryHandler(h, w, lun, evpd, page, reply, room, sense, senseRoom);
}

HBA_STATUS HBA_SendReportLUNs(HBA_HANDLE h, HBA_WWN w, void* reply, HBA_UINT32 room, void* sense, HBA_UINT32 senseRoom)
{
    return vendor.ReportLUNsHandler(h, w, reply, room, sense, senseRoom);
}

HBA_STATUS HBA_SendReadCapacity(HBA_HANDLE h, HBA_WWN w, HBA_UINT64 lun, void* reply, HBA_UINT32 room, void* sense,
                                HBA_UINT32 senseRoom)
{
    return vendor.ReadCapacityHandler(h, w, lun, reply, room, sense, senseRoom);
}
