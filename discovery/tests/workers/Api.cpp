#include "discovery/tests/workers/Api.h"

#include <arpa/inet.h>

#include <algorithm>
#include <atomic>
#include <ranges>
#include <utility>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmBindings.h"
#include "RmCim.h"
#include "RmHost.h"
#include "RmLibrary.h"
#include "RmStorage.h"
#include "RmVirtualPorts.h"
#include "common/AttributeList.h"
#include "common/Bytes.h"

Api api;

std::string formatStatuses(const std::vector<RM_STATUS>& statuses)
{
#define STATUS_NAME(name, code, text) {name, #name},
    static const std::map<RM_STATUS, std::string> names = {RM_STATUS_TABLE(STATUS_NAME)};
#undef STATUS_NAME
    std::string result;
    for (const RM_STATUS status : statuses)
        result += (result.empty() ? "" : ", ") + names.at(status);
    return result;
}

// Adds the call to Api::calls, and returns its next status from Api::callStatuses.
static RM_STATUS recordCallAndGetStatus(const char* call)
{
    api.calls.push_back(call);
    if (api.duringCall)
        api.duringCall();
    std::vector<RM_STATUS>& statuses = api.callStatuses[call];
    const RM_STATUS status = statuses.empty() ? RM_STATUS_OK : statuses.front();
    if (statuses.size() > 1)  // the last status is repeated
        statuses.erase(statuses.begin());
    return status;
}

// Records a call, and copies as many entries as fit into the list of the caller. The list begins with its capacity,
// which is replaced by the number of existing entries.
template <typename List, typename Entry>
static RM_STATUS fillList(const char* call, List* list, const std::vector<Entry>& entries)
{
    const uint32_t capacity = loadLe<uint32_t>(list);
    api.capacities.push_back(capacity);
    const RM_STATUS status = recordCallAndGetStatus(call);
    // A list that is too small is filled as far as possible. After all other failures, the list does not change.
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_BUFFER_TOO_SMALL)
        return status;
    storeLe(list, uint32_t(entries.size()) + api.surplusCount);  // the surplus is 0, unless a test needs a wrong count
    std::copy_n(entries.begin(), std::min<size_t>(capacity, entries.size()),
                reinterpret_cast<Entry*>(reinterpret_cast<char*>(list) + sizeof(List)));
    const bool isTooSmall = entries.size() > capacity;
    if (status == RM_STATUS_OK && isTooSmall && api.isTooSmallReported)
        return RM_STATUS_ERROR_MORE_DATA;
    return status;
}

static RM_STATUS fillAttributeBlock(const char* call, RM_AttributeBlock* block, uint32_t* size,
                                    const std::map<uint16_t, Api::Value>& attributes)
{
    const RM_STATUS status = recordCallAndGetStatus(call);
    AttributeWriter writer(block, *size);
    for (const auto& [tag, value] : attributes) {
        if (const auto* number = std::get_if<uint32_t>(&value))
            writer.addNumber32(tag, *number);
        else if (const auto* text = std::get_if<std::string>(&value))
            writer.addText(tag, *text);
        else
            writer.addBytes(tag, &std::get<HBA_NAME>(value), sizeof(HBA_NAME));
    }
    *size = writer.listLength();
    return status;
}

RM_STATUS RM_GetDiscoveryAttributes(HBA_NAME, HBA_NAME, RM_AttributeBlock* block, uint32_t* size)
{
    return fillAttributeBlock("GetDiscoveryAttributes", block, size, api.attributes);
}
RM_STATUS RM_GetHBAAttributes(HBA_NAME, HBA_NAME, RM_AttributeBlock* block, uint32_t* size)
{
    return fillAttributeBlock("GetHBAAttributes", block, size, api.adapterAttributes);
}
RM_STATUS RM_GetAdapterType(uint32_t, char* model)
{
    strcpy(model, "model for the adapter type");
    return RM_STATUS_OK;
}
RM_STATUS RM_GetDriverType(HBA_NAME, HBA_NAME, uint32_t* type)
{
    *type = api.driverType;
    return recordCallAndGetStatus("GetDriverType");
}
RM_STATUS RM_GetBindingSupport(HBA_NAME, HBA_NAME, int, int32_t* support)
{
    *support = BIND_TO_WWNN;
    return recordCallAndGetStatus("GetBindingSupport");
}
RM_STATUS RM_GetAllNodeInfo(HBA_NAME, HBA_NAME, RM_NodeInfo* list)
{
    return fillList("GetAllNodeInfo", list, api.nodes);
}
RM_STATUS RM_iSCSI_GetTargets(HBA_NAME, HBA_NAME, uint8_t, _RM_ISCSI_TARGET_LIST* list)
{
    return fillList("iSCSI_GetTargets", list, api.iscsiTargets);
}
RM_STATUS RM_iSCSI_GetInitiatorProperties(HBA_NAME, HBA_NAME, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                          _RM_ISCSI_DEFAULT_LOGIN_OPTIONS*)
{
    copyText(properties->InitiatoriScsiName, "iqn.initiator");
    copyText(properties->InitiatorAlias, "alias");
    copyText(properties->DefaultiScsiName, "iqn.default");
    return recordCallAndGetStatus("iSCSI_GetInitiatorProperties");
}
RM_STATUS RM_VPList(HBA_NAME, HBA_NAME, RM_VPORT_LIST* list)
{
    return fillList("VPList", list, api.vports);
}
RM_STATUS RM_VPListTargets(HBA_NAME, HBA_NAME, HBA_NAME, RM_VPORT_TARGET_LIST* list)
{
    return fillList("VPListTargets", list, api.vportTargets);
}
RM_STATUS RM_GetVirtualFunctionList(HBA_NAME, HBA_NAME, RM_VF_LIST* list)
{
    return fillList("GetVirtualFunctionList", list, api.virtualFunctions);
}

// ---- Hosts

RM_STATUS RM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list)
{
    constexpr size_t LAST_BYTE_OF_IP = 7;  // bytes 4 to 7 of a host address are its IPv4 address
    if (const RM_STATUS failed = api.getHostStatus ? api.getHostStatus(host.wwn[LAST_BYTE_OF_IP]) : RM_STATUS_OK)
        return failed;
    // If the list is too small, this call reports RM_STATUS_ERROR_BUFFER_TOO_SMALL, unlike the other calls.
    const RM_STATUS status = fillList("GetAllNodeAddr", list, api.ports);
    return status == RM_STATUS_ERROR_MORE_DATA ? RM_STATUS_ERROR_BUFFER_TOO_SMALL : status;
}
RM_STATUS RM_IsLocalHBA(HBA_NAME, uint32_t* local)
{
    *local = api.arePortsLocal;
    return RM_STATUS_OK;
}
RM_STATUS RM_GetPortAttributes(HBA_NAME, HBA_NAME, RM_AttributeBlock* block, uint32_t* size)
{
    return fillAttributeBlock("GetPortAttributes", block, size, api.portAttributes);
}
RM_STATUS RM_GetServerAttributes(HBA_NAME, HBA_NAME, RM_AttributeBlock* block, uint32_t* size)
{
    return fillAttributeBlock("GetServerAttributes", block, size, api.serverAttributes);
}
RM_STATUS RM_RemoteOOBHostAddrV2(const char* host, uint16_t port, RM_IP_INFO* info)
{
    *info = {.port = port};
    return inet_pton(AF_INET, host, info->address) == 1 ? RM_STATUS_OK : RM_STATUS_ERROR_INVALID_ARG;
}

// The next three functions always fail, because these tests have no hosts with a CIM server.
static constexpr RM_STATUS NO_CIM_HOST = RM_STATUS_ERROR;
RM_STATUS RM_GetCimHostEntry(const char*, CIMCredentials*)
{
    return NO_CIM_HOST;
}
RM_STATUS RM_HandleCimHostEntry(const CIMCredentials*, uint32_t)
{
    return NO_CIM_HOST;
}
RM_STATUS RM_RemoteCimHostAddrV2(const char*, uint16_t, RM_IP_INFO*)
{
    return RM_STATUS_ERROR_INVALID_ARG;
}

// Replaces the function of the management library, which also supports IPv6. These tests have no lookup table, so the
// function only computes the address of an IPv4 host.
RM_STATUS RM_AddOOBAddressToLookupTable(HBA_NAME* address, RM_IP_INFO info)
{
    constexpr size_t IP_OFFSET = 4, IPV4_LENGTH = 4;
    *address = {HOST_OUT_OF_BAND};
    memcpy(address->wwn + IP_OFFSET, info.address, IPV4_LENGTH);
    return RM_STATUS_OK;
}
RM_STATUS RM_RemoveOOBAddrFromLookupTable(RM_IP_INFO)
{
    return RM_STATUS_OK;
}
char* RM_IPtoStrA(const RM_IP_INFO* info, char* text)
{
    inet_ntop(AF_INET, info->address, text, INET_ADDRSTRLEN);
    return text;
}
RM_STATUS RM_SetOOBTimeout(uint32_t)
{
    return RM_STATUS_OK;
}
// Returns the old setting in `control`, and stores the new one unless it is CHANGE_NOTHING.
RM_STATUS RM_OOBHandleCacheControl(int32_t* control)
{
    constexpr int32_t CHANGE_NOTHING = -1;
    static std::atomic<int32_t> setting = OOB_CACHE_KEEP_OPEN;
    *control = *control == CHANGE_NOTHING ? setting.load() : setting.exchange(*control & OOB_CACHE_KEEP_OPEN);
    return RM_STATUS_OK;
}
RM_STATUS RM_GetAppInstallDirA(char* path, uint32_t)
{
    strcpy(path, "/tmp/");
    return RM_STATUS_OK;
}
// The next four functions replace the global locks of the management library. No other process changes the host files
// of these tests, so the functions lock nothing.
RM_STATUS RM_OpenGlobalLock(const char*, int32_t* handle)
{
    *handle = 0;
    return RM_STATUS_OK;
}
RM_STATUS RM_GetGlobalLock(int32_t)
{
    return RM_STATUS_OK;
}
RM_STATUS RM_ReleaseGlobalLock(int32_t)
{
    return RM_STATUS_OK;
}
RM_STATUS RM_CloseGlobalLock(int32_t)
{
    return RM_STATUS_OK;
}
RM_STATUS RM_GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards)
{
    const uint32_t capacity = *count;  // the caller passes its capacity, and receives the number of boards
    *count = uint32_t(api.localPorts.size()) + api.emptyBoards;
    if (capacity < *count)
        return RM_STATUS_ERROR_MORE_DATA;
    std::ranges::copy(std::views::keys(api.localPorts), boards);
    return recordCallAndGetStatus("GetAllLocalHBAInstances");
}
RM_STATUS RM_GetLocalHBAInfoV4(RM_LocalPort* request, HBA_info_v4* info)
{
    const Api::LocalPort& port = api.localPorts.at(request->adapterIndex);
    *info = port.info;
    request->portState = uint8_t(port.link);  // byte 0 of the link status; byte 1 is the state of the physical port
    request->physicalState = uint8_t(port.link >> 8);
    request->overheated = port.overheated;
    return recordCallAndGetStatus("GetLocalHBAInfoV4");
}
RM_STATUS RM_IsDovovePort(const uint8_t port[8])
{
    constexpr uint8_t FIRST_BYTE_OF_ADAPTER_PORTS = 0x10;  // in these tests, names of storage ports begin with 0x50
    return port[0] == FIRST_BYTE_OF_ADAPTER_PORTS ? RM_STATUS_OK : RM_STATUS_ERROR;
}
