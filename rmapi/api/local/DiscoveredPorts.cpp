// Ports that local adapters discovered in their fabrics.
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

RM_STATUS RM_GetAllDiscoveredPortsInfo(void*, uint32_t* count)
{
    if (!count)
        return RM_STATUS_ERROR_INVALID_ARG;
    *count = 0;
    return RM_STATUS_OK;
}

// Data that stay old after a refresh are taken as they are.
static RM_STATUS readDiscoveredPort(HBA_HANDLE adapter, uint32_t index, HBA_PORTATTRIBUTES& port)
{
    const HBA_STATUS status =
        readWithRefresh(adapter, [&] { return HBA_GetDiscoveredPortAttributes(adapter, 0, index, &port); });
    return status == HBA_STATUS_ERROR_STALE_DATA ? RM_STATUS_OK : status;
}

RM_STATUS RM_GetDiscoveredPortInfo(const RM_DiscoveredPort* port, void* attributes)
{
    if (!port || !attributes)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (port->word2 == 0)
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

// What the port registered with the name server of its fabric; empty when it did not.
static RM_STATUS readRegisteredName(HBA_HANDLE adapter, uint32_t fcId, std::string& name)
{
    constexpr uint16_t GSPN_ID = 0x0118;
    const CtPreamble toNameServer{.revision = 1, .gsSubtype = 0x02, .gsType = 0xFC, .command = GSPN_ID};
    uint8_t request[CT_PREAMBLE_SIZE + sizeof fcId];
    memcpy(request, &toNameServer, sizeof toNameServer);
    convertCtByteOrder(request, CT_PREAMBLE_SIZE / sizeof(uint32_t));
    storeBe(request + CT_PREAMBLE_SIZE, fcId & 0xFFFFFF);
    uint8_t reply[1024] = {};
    if (const HBA_STATUS failed = HBA_SendCTPassThru(adapter, request, sizeof request, reply, sizeof reply))
        return failed;
    if (parseCtPreamble(reply).command == CT_ACCEPT) {
        ByteReader answer(reply + CT_PREAMBLE_SIZE, sizeof reply - CT_PREAMBLE_SIZE);
        name = answer.text(answer.u8());
    }
    return RM_STATUS_OK;
}

// The port's own host is the only one that can tell more of it, and nothing says which one that is. So only ports of
// this host are described.
static RM_STATUS readAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    if (RizGetBoardNumber(&port) == -1)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    const uint32_t room = *size;
    const RM_STATUS status = LRM_GetDiscoveryAttributes(port, block, size);
    if (status != RM_STATUS_ERROR_NOT_SUPPORTED)
        return status;
    *size = room;
    return LRM_GetHBAAttributes(port, block, size);
}

static RM_STATUS findAdapter(int hbaIndex, uint32_t index, HBA_PORTATTRIBUTES& port)
{
    HBA_HANDLE handle;
    if (const int failed = OpenLocalAdapter(hbaIndex, &handle))
        return RM_STATUS(failed);
    const LocalAdapterHandle adapter(handle);
    if (const RM_STATUS failed = readDiscoveredPort(handle, index, port))
        return failed;

    std::string name(fieldText(port.PortSymbolicName));
    if (name.empty())
        if (const RM_STATUS failed = readRegisteredName(handle, port.PortFcId, name))
            return failed;
    const bool isVirtual = strcasestr(name.c_str(), "vport");
    return isVirtual ? RM_STATUS_ERROR_NOT_DOVOVE_PORT : RM_STATUS_OK;
}

static RM_STATUS findDiscoveredPort(int hbaIndex, const RM_DiscoveredPort& port, HBA_info_v4& info)
{
    clearPortInfo(info);
    if (port.word2 == 0)
        return RM_STATUS_ERROR_NO_LOCAL_HBA;
    if (hbaIndex < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    HBA_PORTATTRIBUTES found{};
    if (const RM_STATUS failed = findAdapter(hbaIndex, port.portIndex, found))
        return failed;
    info.wwpn = toHbaName(found.PortWWN);
    info.wwnn = toHbaName(found.NodeWWN);
    info.fabricName = toHbaName(found.FabricName);
    if (RM_IsDovoveNodeName({}, info.wwnn) != RM_STATUS_OK)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;

    alignas(RM_AttributeBlock) uint8_t bytes[4096];
    uint32_t size = sizeof bytes;
    const RM_STATUS status = readAttributes(info.wwpn, reinterpret_cast<RM_AttributeBlock*>(bytes), &size);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_HBA_OVERHEAT)  // whose block is complete
        return status;
    fillDiscoveredPortInfo({bytes, size}, info);
    return RM_STATUS_OK;
}

// Each version of the summary begins with the one before. The first two count the adapters as the HBA API does.
template <typename Info>
static RM_STATUS getDiscoveredInfo(int version, const RM_DiscoveredPort* port, Info* info)
{
    if (!port || !info)
        return RM_STATUS_ERROR_INVALID_ARG;
    const int index = int(port->adapterIndex);
    const int hbaIndex = version < 3 ? index : RizBrdNumToHbaApiBrdNum(index);
    HBA_info_v4 whole;
    const RM_STATUS status = findDiscoveredPort(hbaIndex, *port, whole);
    memcpy(info, &whole, sizeof *info);
    return status;
}

RM_STATUS RM_GetDiscoveredAdapterInfo(const RM_DiscoveredPort* port, HBA_info* info)
{
    return getDiscoveredInfo(1, port, info);
}

RM_STATUS RM_GetDiscoveredAdapterInfoV2(const RM_DiscoveredPort* port, HBA_info_v2* info)
{
    return getDiscoveredInfo(2, port, info);
}

RM_STATUS RM_GetDiscoveredAdapterInfoV3(const RM_DiscoveredPort* port, HBA_info_v3* info)
{
    return getDiscoveredInfo(3, port, info);
}

RM_STATUS RM_GetDiscoveredAdapterInfoV4(const RM_DiscoveredPort* port, HBA_info_v4* info)
{
    return getDiscoveredInfo(4, port, info);
}
