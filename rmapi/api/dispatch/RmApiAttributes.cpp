// The public functions for attributes and statistics. Each function calls its implementation for local ports, for
// remote ports or for CIM hosts (see Dispatch.h).
#include "RmAttributes.h"
#include "RmLibrary.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiAttributes.h"
#include "rmapi/remote/requests/RrmApiPorts.h"

RM_STATUS RM_GetHBAAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return Call(host, port, block, size)
        .require(isValidBuffer(block, size), RM_STATUS_ERROR_INVALID_ARG)
        .runLocalRemoteOrCim(LRM_GetHBAAttributes, RRM_GetHBAAttributes, CIM_GetHBAAttributes);
}

RM_STATUS RM_GetPortAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return Call(host, port, block, size)
        .require(isValidBuffer(block, size), RM_STATUS_ERROR_INVALID_ARG)
        .runLocalRemoteOrCim(LRM_GetPortAttributes, RRM_GetPortAttributes, CIM_GetPortAttributes);
}

RM_STATUS RM_GetPortStatistics(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return Call(host, port, block, size)
        .require(isValidBuffer(block, size), RM_STATUS_ERROR_INVALID_ARG)
        .runLocalRemoteOrCim(LRM_GetPortStatistics, RRM_GetPortStatistics, CIM_GetPortStatistics);
}

RM_STATUS RM_GetDiscoveryAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    return Call(host, port, block, size)
        .require(isValidBuffer(block, size), RM_STATUS_ERROR_INVALID_ARG)
        .runLocalRemoteOrCim(LRM_GetDiscoveryAttributes, RRM_GetDiscoveryAttributes, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_GetServerAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    if (!isValidBuffer(block, size))
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatchByHost(
        host, [&] { return LRM_GetServerAttributes(port, block, size); },
        [&] { return RRM_GetServerAttributes(host, port, block, size); },
        [&] { return CIM_GetSystemAttributes(host, port, block, size); });
}

RM_STATUS RM_GetDriverType(HBA_NAME host, HBA_NAME port, uint32_t* type)
{
    return Call(host, port, type).runLocalRemoteOrCim(LRM_GetDriverType, RRM_GetDriverType, CIM_GetDriverType);
}

// Reads the versions of the software on this host, for example of this library and of the driver library. `texts`
// receives seven strings of 64 bytes each.
RM_STATUS RM_GetAllVersions(HBA_NAME host, char texts[448])
{
    // There is no request for the versions of a remote host. So return the versions of this host, unless `host` is a
    // CIM host.
    return isCimHost(host) ? CIM_GetAllVersions(host, texts) : LRM_GetAllVersions(texts);
}

RM_STATUS RM_ResetPortStatistics(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port).runLocalOrRemote(LRM_ResetPortStatistics, RRM_ResetPortStatistics);
}

RM_STATUS RM_Clear10GBaseTCounter(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port).runLocalOrRemote(LRM_Clear10GBaseTCounter, RRM_Clear10GBaseTCounter);
}

// ---- Functions for remote ports only

// RM_SetHBAAttributes(), RM_SetPortAttributes() and RM_SetServerAttributes() return this status for a local port,
// because its attributes cannot be set.
static constexpr RM_STATUS NOT_FOR_LOCAL_PORTS = RM_STATUS(-1);

// Not supported: changes nothing. RRM_SetHBAAttributes() ignores its arguments, and returns RM_STATUS_OK.
RM_STATUS RM_SetHBAAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block)
{
    return Call(host, port, block).runLocalOrRemote(NOT_FOR_LOCAL_PORTS, RRM_SetHBAAttributes);
}

// Not supported: changes nothing. RRM_SetPortAttributes() ignores its arguments, and returns RM_STATUS_OK.
RM_STATUS RM_SetPortAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block)
{
    return Call(host, port, block).runLocalOrRemote(NOT_FOR_LOCAL_PORTS, RRM_SetPortAttributes);
}

// Not supported: changes nothing. RRM_SetServerAttributes() ignores its arguments, and returns RM_STATUS_OK.
RM_STATUS RM_SetServerAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block)
{
    return Call(host, port, block).runLocalOrRemote(NOT_FOR_LOCAL_PORTS, RRM_SetServerAttributes);
}

// RM_GetHBAAttributes2(), RM_GetPortAttributes2() and RM_GetPortStatistics2() are not supported. They return this
// status for a local port, and RM_STATUS_ERROR_NOT_SUPPORTED for a remote port.
static constexpr RM_STATUS LOCAL_PORT_REFUSED = RM_STATUS_ERROR_INVALID_WWN;

// Not supported: RRM_GetHBAAttributes2() returns an error, too. RM_GetHBAAttributes() replaces this function.
RM_STATUS RM_GetHBAAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    if (!size)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatchByPort(port, LOCAL_PORT_REFUSED, [&] { return RRM_GetHBAAttributes2(port, block, size); });
}

// Not supported: RRM_GetPortAttributes2() returns an error, too. RM_GetPortAttributes() replaces this function.
RM_STATUS RM_GetPortAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    if (!size)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatchByPort(port, LOCAL_PORT_REFUSED, [&] { return RRM_GetPortAttributes2(port, block, size); });
}

// Not supported: RRM_GetPortStatistics2() returns an error, too. RM_GetPortStatistics() replaces this function.
RM_STATUS RM_GetPortStatistics2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    if (!size)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatchByPort(port, LOCAL_PORT_REFUSED, [&] { return RRM_GetPortStatistics2(port, block, size); });
}

// ---- Functions without effect

// Does nothing, despite its name. A software resource is a firmware file in a repository, and RM_SendHBAFileA() creates
// this file.
RM_STATUS CreateSoftwareResource()
{
    return RM_STATUS_OK;
}

// ---- LUNs

RM_STATUS RM_GetLunAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t fcpLun, RM_AttributeBlock* block,
                              uint32_t* size)
{
    return Call(host, port, target, fcpLun, block, size)
        .runLocalRemoteOrCim(LRM_GetLunAttributes, RRM_GetLunAttributes, CIM_GetLunAttributes);
}

// Not supported: RRM_MountRemoteLun() does nothing, and returns RM_STATUS_ERROR_NOT_AVAILABLE.
RM_STATUS RM_MountRemoteLun(HBA_NAME host, HBA_NAME port, uint32_t target, uint64_t fcpLun, uint8_t mount)
{
    return RRM_MountRemoteLun(host, port, target, fcpLun, mount);
}
