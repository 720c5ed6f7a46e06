// The public functions that list the ports of this host, and describe each port.
#include <sys/utsname.h>

#include <cstring>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmStorage.h"
#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/api/local/AdapterInfo.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/storage/Bindings.h"

// ---- Numbers and names

uint32_t RM_GetNumberOfLocalAdapters()
{
    return GetNumberOfHbaAdapters();
}

// Lists the board numbers of the ports of this host.
RM_STATUS RM_GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards)
{
    return GetAllLocalHBAInstances(count, boards);
}

RM_STATUS RM_IsDovovePort(const uint8_t port[8])
{
    if (!port)
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto name = loadLe<HBA_NAME>(port);
    return IsDovovePort(&name) ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS RM_IsLocalHBA(HBA_NAME port, uint32_t* local)
{
    if (!local)
        return RM_STATUS_ERROR_INVALID_ARG;
    *local = RizGetBoardNumber(&port) != -1;
    return RM_STATUS_OK;
}

// Does nothing, because no adapter stays open: the functions in this file close each adapter before they return.
RM_STATUS RM_CloseAdapter()
{
    return RM_STATUS_OK;
}

RM_STATUS LRM_GetBoardNumber(HBA_NAME port, uint32_t* board)
{
    if (!board)
        return RM_STATUS_ERROR_INVALID_ARG;
    const int found = RizGetBoardNumber(&port);
    if (found < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    *board = uint32_t(found);
    return RM_STATUS_OK;
}

// Lists the WWPNs of this host's ports.
RM_STATUS LRM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list)
{
    return list ? GetAllNodeAddr(host, list) : RM_STATUS_ERROR_INVALID_ARG;
}

// Not supported: ignores the list, whose format is not known, and always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS LRM_GetAllFCTargetPorts(HBA_NAME port, void* list)
{
    trace(TRACE_ENTRY, "LRM_GetAllFCTargetPorts:");
    return RIZ_GetAllFCTargetPorts(port, list);
}

// ---- Descriptions from the attributes of a port

// Sets hasFlag to true if the driver uses the port for NVMe in addition to FCP. A port that is used only for NVMe does
// not have the flag FUNCTION_NVME.
static RM_STATUS checkIfPortIsUsedForNvmeAndFcp(HBA_NAME port, bool& hasFlag)
{
    constexpr uint32_t FCP_AND_NVME = 3;  // a value of the driver parameter enable-fc4-type
    uint32_t supported = 0, types = 0;
    if (const RM_STATUS failed = LRM_GetHBAFeature(port, FEATURE_NVME_SUPPORTED, &supported))
        return failed;
    if (supported != 1)
        return RM_STATUS_OK;
    const RM_STATUS status = GetDriverParamValue(port, "enable-fc4-type", &types);
    if (status == RM_STATUS_ERROR_PARAM_INTERNAL)
        return RM_STATUS_OK;  // older drivers do not have this parameter: then hasFlag remains false
    hasFlag = types == FCP_AND_NVME;
    return status;
}

// Reads the state and the description of a port. `version` is the version of HBA_info that the caller needs: versions 1
// and 2 do not contain flags.
static RM_STATUS readLocalPort(InfoVersion version, int board, RM_LocalPort& port, HBA_info_v4& info)
{
    port.word0 = 0;  // not used
    port.discoveredPorts = 0;
    port.portState = port.physicalState = port.reserved = port.overheated = 0;
    initializePortInfo(info);
    if (RizGetWwpn(board, &info.wwpn) != RM_STATUS_OK)
        return RM_STATUS_ERROR_NO_LOCAL_HBA;

    alignas(RM_AttributeBlock) uint8_t bytes[2048];
    uint32_t size = sizeof bytes;
    const RM_STATUS status = LRM_GetDiscoveryAttributes(info.wwpn, reinterpret_cast<RM_AttributeBlock*>(bytes), &size);
    if (status == RM_STATUS_ERROR_HBA_OVERHEAT)
        port.overheated = PORT_OVERHEATED;  // the block is complete nevertheless
    else if (status != RM_STATUS_OK)
        return status;
    const AttributeValues block(bytes, size);
    fillLocalPortInfoFromAttributes(block, version, port, info);
    const bool isFamilyKnown = block.findNumber32(FamilyCode).has_value();
    if (!isFamilyKnown)
        return RM_STATUS_ERROR;  // the type of the adapter depends on its family
    // Versions 1 and 2 have no flags, and only Fibre Channel ports can have the flag for NVMe.
    if (version < INFO_V3 || info.functionFlags & FUNCTION_CNA)
        return RM_STATUS_OK;

    bool hasNvmeFlag = false;
    const RM_STATUS nvmeStatus = checkIfPortIsUsedForNvmeAndFcp(info.wwpn, hasNvmeFlag);
    if (hasNvmeFlag)
        info.functionFlags |= FUNCTION_NVME;
    return nvmeStatus;
}

// Reads the description of a local port. Each version of HBA_info begins with the members of the previous one. So the
// caller's record receives the beginning of the newest version.
template <typename Info>
static RM_STATUS getLocalPortInfo(InfoVersion version, RM_LocalPort* port, Info* info)
{
    if (!port || !info)
        return RM_STATUS_ERROR_INVALID_ARG;
    const int index = int(port->adapterIndex);
    // Before version 3, adapterIndex is an index of the HBA API. From version 3 on, it is a board number.
    const int board = version < INFO_V3 ? RizHbaApiBrdNumToBrdNum(index) : index;
    HBA_info_v4 newestInfo;  // readLocalPort() initializes this record even if it fails
    const RM_STATUS status = readLocalPort(version, board, *port, newestInfo);
    memcpy(info, &newestInfo, sizeof *info);
    return status;
}

RM_STATUS RM_GetLocalHBAInfo(RM_LocalPort* port, HBA_info* info)
{
    return getLocalPortInfo(INFO_V1, port, info);
}

RM_STATUS RM_GetLocalHBAInfoV2(RM_LocalPort* port, HBA_info_v2* info)
{
    return getLocalPortInfo(INFO_V2, port, info);
}

RM_STATUS RM_GetLocalHBAInfoV3(RM_LocalPort* port, HBA_info_v3* info)
{
    return getLocalPortInfo(INFO_V3, port, info);
}

RM_STATUS RM_GetLocalHBAInfoV4(RM_LocalPort* port, HBA_info_v4* info)
{
    return getLocalPortInfo(INFO_V4, port, info);
}

// ---- Descriptions from the HBA API

// Copies the model from the product data. If they cannot be read, derives the model from the type of the adapter.
static void fillModelDescription(int board, HBA_info& info)
{
    KdlVpdInfo vpd{.version = 1};
    if (TVXKDLGetVPD(board, &vpd, sizeof vpd) == KDL_OK && vpd.model[0])
        copyText(info.modelDescription, vpd.model);
    else
        GetAdapterType(info.adapterType, info.modelDescription);
}

static RM_STATUS readAdapterAndPortAttributes(int hbaIndex, HBA_ADAPTERATTRIBUTES& adapter, HBA_PORTATTRIBUTES& port)
{
    HBA_HANDLE handle;
    if (const int failed = OpenLocalAdapter(hbaIndex, &handle))
        return RM_STATUS(failed);
    const LocalAdapterHandle opened(handle);
    if (const HBA_STATUS failed =
            readAndRefreshIfStale(handle, [&] { return HBA_GetAdapterAttributes(handle, &adapter); }))
        return failed;
    return readAndRefreshIfStale(handle, [&] { return HBA_GetAdapterPortAttributes(handle, 0, &port); });
}

RM_STATUS RM_GetLocalAdapterInfo(RM_LocalPort* port, HBA_info* info)
{
    if (!port || !info)
        return RM_STATUS_ERROR_INVALID_ARG;
    // The field word2 has no meaning. But RmAdapterInfo.h promises this failure if the field is 0.
    if (!hasCallerSetWord2(*port))
        return RM_STATUS_ERROR_NO_LOCAL_HBA;
    HBA_ADAPTERATTRIBUTES adapter{};
    HBA_PORTATTRIBUTES portAttributes{};
    if (const RM_STATUS failed = readAdapterAndPortAttributes(int(port->adapterIndex), adapter, portAttributes))
        return failed;
    const HBA_NAME wwpn = toHbaName(portAttributes.PortWWN);
    if (!IsDovovePort(&wwpn))
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    const int board = RizGetBoardNumber(&wwpn);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;

    port->word3 = 0;  // not used
    port->discoveredPorts = portAttributes.NumberofDiscoveredPorts;
    *info = {
        .wwpn = wwpn, .wwnn = toHbaName(portAttributes.NodeWWN), .fabricName = toHbaName(portAttributes.FabricName)};
    info->adapterType = (AdapterFamily(board) & ADAPTER_TYPE_CODE) | ADAPTER_TYPE_LOCAL;
    utsname host;
    copyText(info->hostName, uname(&host) == 0 ? host.nodename : "UNKNOWN HOST");
    copyText(info->manufacturer, adapter.Manufacturer);
    fillModelDescription(board, *info);
    return RM_STATUS_OK;
}
