// Replaces the 32-bit HBA API library of the SNIA if the build cannot download it. Unlike the real library, this file
// loads only the first vendor library in /etc/hba.conf.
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
    const HBARegisterLibraryV2Func registerLibrary =
        library ? (HBARegisterLibraryV2Func)dlsym(library, "HBA_RegisterLibraryV2") : NULL;
    if (!registerLibrary || registerLibrary(&vendor) != HBA_STATUS_OK)
        return HBA_STATUS_ERROR;
    return vendor.LoadLibraryHandler();
}

HBA_STATUS HBA_FreeLibrary(void)
{
    return HBA_STATUS_OK;
}

// Returns 0 if HBA_LoadLibrary() has not been called yet.
HBA_UINT32 HBA_GetNumberOfAdapters(void)
{
    return vendor.GetNumberOfAdaptersHandler ? vendor.GetNumberOfAdaptersHandler() : 0;
}

// Defines a function of the HBA API. For example, HBA_OpenAdapter() only calls vendor.OpenAdapterHandler().
#define DEFINE_FORWARDING_FUNCTION(result, name, parameters, arguments) \
    result HBA_##name parameters                                        \
    {                                                                   \
        return vendor.name##Handler arguments;                          \
    }

DEFINE_FORWARDING_FUNCTION(HBA_STATUS, GetAdapterName, (HBA_UINT32 i, char* name), (i, name))
DEFINE_FORWARDING_FUNCTION(HBA_HANDLE, OpenAdapter, (char* name), (name))
DEFINE_FORWARDING_FUNCTION(void, CloseAdapter, (HBA_HANDLE h), (h))
DEFINE_FORWARDING_FUNCTION(void, RefreshInformation, (HBA_HANDLE h), (h))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, GetAdapterAttributes, (HBA_HANDLE h, HBA_ADAPTERATTRIBUTES* a), (h, a))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, GetAdapterPortAttributes, (HBA_HANDLE h, HBA_UINT32 i, HBA_PORTATTRIBUTES* a),
                           (h, i, a))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, GetPortStatistics, (HBA_HANDLE h, HBA_UINT32 i, HBA_PORTSTATISTICS* s),
                           (h, i, s))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, GetDiscoveredPortAttributes,
                           (HBA_HANDLE h, HBA_UINT32 i, HBA_UINT32 target, HBA_PORTATTRIBUTES* a), (h, i, target, a))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, GetPortAttributesByWWN, (HBA_HANDLE h, HBA_WWN w, HBA_PORTATTRIBUTES* a),
                           (h, w, a))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, GetFcpTargetMapping, (HBA_HANDLE h, HBA_FCPTARGETMAPPING* m), (h, m))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, GetBindingCapability, (HBA_HANDLE h, HBA_WWN w, HBA_BIND_CAPABILITY* c),
                           (h, w, c))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, GetPersistentBindingV2, (HBA_HANDLE h, HBA_WWN w, HBA_FCPBINDING2* b), (h, w, b))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, SetPersistentBindingV2, (HBA_HANDLE h, HBA_WWN w, const HBA_FCPBINDING2* b),
                           (h, w, b))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, RemovePersistentBinding, (HBA_HANDLE h, HBA_WWN w, const HBA_FCPBINDING2* b),
                           (h, w, b))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, RemoveAllPersistentBindings, (HBA_HANDLE h, HBA_WWN w), (h, w))
DEFINE_FORWARDING_FUNCTION(HBA_STATUS, SendCTPassThru,
                           (HBA_HANDLE h, void* request, HBA_UINT32 length, void* reply, HBA_UINT32 bufferSize),
                           (h, request, length, reply, bufferSize))

// The macro cannot define the next three functions, because the names of their handlers do not contain "Send".

HBA_STATUS HBA_SendScsiInquiry(HBA_HANDLE h, HBA_WWN w, HBA_UINT64 lun, HBA_UINT8 evpd, HBA_UINT32 page, void* reply,
                               HBA_UINT32 bufferSize, void* sense, HBA_UINT32 senseSize)
{
    return vendor.ScsiInquiryHandler(h, w, lun, evpd, page, reply, bufferSize, sense, senseSize);
}

HBA_STATUS HBA_SendReportLUNs(HBA_HANDLE h, HBA_WWN w, void* reply, HBA_UINT32 bufferSize, void* sense,
                              HBA_UINT32 senseSize)
{
    return vendor.ReportLUNsHandler(h, w, reply, bufferSize, sense, senseSize);
}

HBA_STATUS HBA_SendReadCapacity(HBA_HANDLE h, HBA_WWN w, HBA_UINT64 lun, void* reply, HBA_UINT32 bufferSize,
                                void* sense, HBA_UINT32 senseSize)
{
    return vendor.ReadCapacityHandler(h, w, lun, reply, bufferSize, sense, senseSize);
}
