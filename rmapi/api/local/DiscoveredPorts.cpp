// The public functions that describe ports in the fabric. They can describe only ports that a local port has found.
#include <cstring>
#include <string>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "common/Bytes.h"
#include "common/FieldText.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/api/local/AdapterInfo.h"
#include "rmapi/fabric/CtMessage.h"
#include "rmapi/fabric/Fabric.h"

RM_STATUS RM_IsDovoveNodeName(HBA_NAME host, HBA_NAME node)
{
    return RM_STATUS(IsDovoveNodeName(host, node));
}

// Not supported: the list is always empty. Programs call RM_GetDiscoveredPortInfo() for each port instead.
RM_STATUS RM_GetAllDiscoveredPortsInfo(void*, uint32_t* count)
{
    if (!count)
        return RM_STATUS_ERROR_INVALID_ARG;
    *count = 0;
    return RM_STATUS_OK;
}

// Reads the attributes of a port in the fabric. If the HBA API reports stale data, tries once to refresh them. If the
// refresh fails, returns the old data.
static RM_STATUS readDiscoveredPort(HBA_HANDLE adapter, uint32_t index, HBA_PORTATTRIBUTES& port)
{
    const HBA_STATUS status =
        readAndRefreshIfStale(adapter, [&] { return HBA_GetDiscoveredPortAttributes(adapter, 0, index, &port); });
    return status == HBA_STATUS_ERROR_STALE_DATA ? RM_STATUS_OK : status;
}

RM_STATUS RM_GetDiscoveredPortInfo(const RM_DiscoveredPort* port, void* attributes)
{
    if (!port || !attributes)
        return RM_STATUS_ERROR_INVALID_ARG;
    // The field word2 has no meaning. But RmAdapterInfo.h promises this failure if the field is 0.
    if (!hasCallerSetWord2(*port))
        return RM_STATUS_ERROR_NO_LOCAL_HBA;
    HBA_HANDLE handle;
    if (const int failed = OpenLocalAdapter(int(port->adapterIndex), &handle))
        return RM_STATUS(failed);
    const LocalAdapterHandle adapter(handle);
    HBA_PORTATTRIBUTES found{};
    const RM_STATUS status = readDiscoveredPort(handle, port->portIndex, found);
    if (status == RM_STATUS_OK)
        memcpy(attributes, &found, sizeof found);
    return status;
}

// Reads the symbolic name that a port has registered with the name server of the fabric. If the name server refuses the
// request, `name` does not change.
static RM_STATUS readSymbolicPortName(HBA_HANDLE adapter, uint32_t fcId, std::string& name)
{
    constexpr uint8_t DIRECTORY_SERVICE = 0xFC, NAME_SERVER = 0x02;
    constexpr uint16_t GET_SYMBOLIC_PORT_NAME = 0x0118;
    constexpr uint32_t FC_ID_MASK = 0xFFFFFF;
    const CtPreamble toNameServer{
        .revision = 1, .gsSubtype = NAME_SERVER, .gsType = DIRECTORY_SERVICE, .command = GET_SYMBOLIC_PORT_NAME};
    uint8_t request[CT_PREAMBLE_SIZE + sizeof fcId];
    memcpy(request, &toNameServer, sizeof toNameServer);
    convertCtByteOrder(request, CT_PREAMBLE_SIZE / sizeof(uint32_t));
    storeBe(request + CT_PREAMBLE_SIZE, fcId & FC_ID_MASK);
    uint8_t reply[1024] = {};
    if (const HBA_STATUS failed = HBA_SendCTPassThru(adapter, request, sizeof request, reply, sizeof reply))
        return failed;
    if (parseCtPreamble(reply).command == CT_ACCEPT) {
        ByteReader payload(reply + CT_PREAMBLE_SIZE, sizeof reply - CT_PREAMBLE_SIZE);
        const uint8_t length = payload.u8();
        name = payload.text(length);
    }
    return RM_STATUS_OK;
}

// Reads the attributes of a local port. For any other port, returns RM_STATUS_ERROR_NOT_SUPPORTED, because the fabric
// does not report its host.
static RM_STATUS readAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    if (RizGetBoardNumber(&port) == -1)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    const uint32_t capacity = *size;
    const RM_STATUS status = LRM_GetDiscoveryAttributes(port, block, size);
    if (status != RM_STATUS_ERROR_NOT_SUPPORTED)
        return status;
    // Without the block for discovery, read the larger block of the adapter. It also contains the model, the serial
    // number and the type of the port.
    *size = capacity;
    return LRM_GetHBAAttributes(port, block, size);
}

// Reads the attributes of a port in the fabric. Returns RM_STATUS_ERROR_NOT_DOVOVE_PORT if it is a virtual port.
static RM_STATUS readPhysicalPort(int hbaIndex, uint32_t index, HBA_PORTATTRIBUTES& port)
{
    HBA_HANDLE handle;
    if (const int failed = OpenLocalAdapter(hbaIndex, &handle))
        return RM_STATUS(failed);
    const LocalAdapterHandle adapter(handle);
    if (const RM_STATUS failed = readDiscoveredPort(handle, index, port))
        return failed;

    std::string name(fieldText(port.PortSymbolicName));
    if (name.empty())
        if (const RM_STATUS failed = readSymbolicPortName(handle, port.PortFcId, name))
            return failed;
    const bool isVirtual = strcasestr(name.c_str(), "vport");  // virtual ports have this word in their symbolic names
    return isVirtual ? RM_STATUS_ERROR_NOT_DOVOVE_PORT : RM_STATUS_OK;
}

// Describes a port in the fabric, if it belongs to this host. Ports of other hosts and of storage systems have no
// description.
static RM_STATUS readInfoOfDiscoveredPort(int hbaIndex, const RM_DiscoveredPort& port, HBA_info_v4& info)
{
    initializePortInfo(info);
    // The field word2 has no meaning. But RmAdapterInfo.h promises this failure if the field is 0.
    if (!hasCallerSetWord2(port))
        return RM_STATUS_ERROR_NO_LOCAL_HBA;
    if (hbaIndex < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    HBA_PORTATTRIBUTES found{};
    if (const RM_STATUS failed = readPhysicalPort(hbaIndex, port.portIndex, found))
        return failed;
    info.wwpn = toHbaName(found.PortWWN);
    info.wwnn = toHbaName(found.NodeWWN);
    info.fabricName = toHbaName(found.FabricName);
    constexpr HBA_NAME LOCAL_HOST = {};
    if (RM_IsDovoveNodeName(LOCAL_HOST, info.wwnn) != RM_STATUS_OK)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;

    alignas(RM_AttributeBlock) uint8_t bytes[4096];
    uint32_t size = sizeof bytes;
    const RM_STATUS status = readAttributes(info.wwpn, reinterpret_cast<RM_AttributeBlock*>(bytes), &size);
    // If an adapter is too hot, its attributes can still be read.
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_HBA_OVERHEAT)
        return status;
    fillDiscoveredPortInfoFromAttributes({bytes, size}, info);
    return RM_STATUS_OK;
}

// Reads the description of a port in the fabric. Each version of HBA_info begins with the members of the previous one.
// So the caller's record receives the beginning of the newest version.
template <typename Info>
static RM_STATUS getDiscoveredPortInfo(InfoVersion version, const RM_DiscoveredPort* port, Info* info)
{
    if (!port || !info)
        return RM_STATUS_ERROR_INVALID_ARG;
    const int index = int(port->adapterIndex);
    // Before version 3, adapterIndex is an index of the HBA API. From version 3 on, it is a board number.
    const int hbaIndex = version < INFO_V3 ? index : RizBrdNumToHbaApiBrdNum(index);
    HBA_info_v4 newestInfo;
    const RM_STATUS status = readInfoOfDiscoveredPort(hbaIndex, *port, newestInfo);
    memcpy(info, &newestInfo, sizeof *info);
    return status;
}

RM_STATUS RM_GetDiscoveredAdapterInfo(const RM_DiscoveredPort* port, HBA_info* info)
{
    return getDiscoveredPortInfo(INFO_V1, port, info);
}

RM_STATUS RM_GetDiscoveredAdapterInfoV2(const RM_DiscoveredPort* port, HBA_info_v2* info)
{
    return getDiscoveredPortInfo(INFO_V2, port, info);
}

RM_STATUS RM_GetDiscoveredAdapterInfoV3(const RM_DiscoveredPort* port, HBA_info_v3* info)
{
    return getDiscoveredPortInfo(INFO_V3, port, info);
}

RM_STATUS RM_GetDiscoveredAdapterInfoV4(const RM_DiscoveredPort* port, HBA_info_v4* info)
{
    return getDiscoveredPortInfo(INFO_V4, port, info);
}
