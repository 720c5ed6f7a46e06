// Functions that libdudivarid offers mainly for remote hosts. They exist here so that a program can be linked with
// either library, but they only work for local ports, or not at all.
#include "RmFirmware.h"
#include "RmHost.h"
#include "RmReport.h"
#include "rmapi/firmware/Verification.h"

// Checks whether a firmware file fits a port. Ignores the address of the host, because libadmlocal manages only this
// host.
RM_STATUS RM_VerifyFirmwareA(HBA_NAME, HBA_NAME port, const char* path)
{
    return verifyFirmwareFile(
        port, path,
        {.readFeature = [&](auto... arguments) { return LRM_GetHBAFeature(port, arguments...); },
         .readAttributes = [&](auto... arguments) { return LRM_GetHBAAttributes(port, arguments...); },
         .usesCheckForConvergedAdapters = true,
         .sraFailureTrace = "[RM_VerifyFirmwareA] RM_GetSra != RM_STATUS_OK: "});
}

RM_STATUS RM_VerifyFirmwareW(HBA_NAME host, HBA_NAME port, const char* path)
{
    // Although the name ends with W, the path does not consist of wide characters.
    return RM_VerifyFirmwareA(host, port, path);
}

// ---- Not supported

// Builds no address of a remote host, because libadmlocal manages only this host.
RM_STATUS RM_RemoteOOBHostAddr(const char*, uint16_t, HBA_NAME*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Builds no address of a remote host, because libadmlocal manages only this host.
RM_STATUS RM_RemoteOOBHostAddrV2(const char*, uint16_t, RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Creates no report. It would describe the hosts of the SAN, and libadmlocal manages only this host.
RM_STATUS RM_GenerateSANReport(const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- Calls that do nothing and return RM_STATUS_OK

RM_STATUS RM_SetOOBTimeout(uint32_t)
{
    return RM_STATUS_OK;  // libadmlocal sends no requests to remote hosts, so it needs no timeout
}

RM_STATUS RM_SendHBAFileA(HBA_NAME, HBA_NAME, const char*, const char*)
{
    return RM_STATUS_OK;  // libadmlocal manages only this host, which already has the file
}

RM_STATUS RM_SendHBAFileW(HBA_NAME, HBA_NAME, const char*, const char*)
{
    return RM_STATUS_OK;  // libadmlocal manages only this host, which already has the file
}
