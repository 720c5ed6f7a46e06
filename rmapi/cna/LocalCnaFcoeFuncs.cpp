#include "rmapi/cna/LocalCnaFcoeFuncs.h"

#include <algorithm>
#include <memory>
#include <span>

#include "common/FreeMemory.h"
#include "common/HexText.h"
#include "common/LetterCase.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/Timed.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/LogLine.h"
#include "rmapi/cna/model/CnaMgmt.h"

static constexpr uint8_t VERSION = 1;  // the version of the driver library's records that this file uses

// Finds the board number of a port. Also checks the caller's record: returns RM_STATUS_ERROR_NULL_BUFFER if `record` is
// null.
static RM_STATUS checkNotNullAndFindBoard(const HBA_NAME& port, const void* record, int& board)
{
    if (!record)
        return RM_STATUS_ERROR_NULL_BUFFER;
    board = RizGetBoardNumber(&port);
    return board < 0 ? RM_STATUS_ERROR_WWN_FORMAT : RM_STATUS_OK;
}

static RM_STATUS checkFcoeSupport(const HBA_NAME& port)
{
    return lacksFeature(port, FEATURE_FCOE) ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
}

// Like checkNotNullAndFindBoard(), but also checks that the port supports FCoE.
static RM_STATUS checkNotNullAndFindFcoeBoard(const HBA_NAME& port, const void* record, int& board)
{
    const RM_STATUS status = checkNotNullAndFindBoard(port, record, board);
    return status ? status : checkFcoeSupport(port);
}

// KDL_OK, KDL_FAILED and KDL_NOT_SUPPORTED have the same numbers as the matching RM_STATUS codes. The caller receives
// all other codes unchanged.
static RM_STATUS convertDriverStatus(int status)
{
    return RM_STATUS(status);
}

// ---- Traces

template <size_t N>
static std::string formatHex(const uint8_t (&bytes)[N], const char* separator = "")
{
    return upperCase(hexText(bytes, N, separator));
}

// Writes the FIP parameters of a port to the log.
void printKDLParams(const char* title, int status, const KdlFipParams* params)
{
    if (!isTracing(TRACE_DETAIL))
        return;
    logLine("***%s***", title);
    logLine("Status=%d", status);
    logLine("version=%d", params->version);
    logLine("FCMap=%s", formatHex(params->fcMap).c_str());
    logLine("VLanValid=%d", params->vlanValid);
    logLine("VLanId=%d\n****", params->vlan);
}

void printKDLConnectListParams(const char* title, int status, const KdlFcfConnectList* list)
{
    if (!isTracing(TRACE_DETAIL))
        return;
    logLine("\n***%s***", title);
    logLine("Status=%d", status);
    logLine("version=%d", list->version);
    logLine("numberOfEntries=%d", list->count);
    logLine("maxNumOfEntries=%d", list->capacity);
    logLine("*Entry:0*");
    logLine("flags=%d", list->flags);
    logLine("vlan_id=%d", list->vlan);
    logLine("fabric_name=%s", formatHex(list->fabric.wwn).c_str());
    logLine("switch_name=%s", formatHex(list->switchName.wwn).c_str());
}

// Writes a list of forwarders to the log. `capacity` is the number of entries that `list` has space for. If the list
// was too small, `list.count` is larger than this number.
static void logForwarders(const char* title, int status, const KdlFcfList& list, uint16_t capacity)
{
    if (!isTracing(TRACE_DETAIL))
        return;
    logLine("\n***%s***", title);
    logLine("Status=%d", status);
    logLine("No Of Entries = %d", list.count);
    logLine("Version = %d", list.version);
    for (int i = 0; i < std::min(list.count, capacity); ++i) {
        const KdlFcf& forwarder = list.entries[i];
        logLine("#Entry No %d", i);
        logLine("fabric_name=%s", formatHex(forwarder.fabric.wwn, ":").c_str());
        logLine("switch_name=%s", formatHex(forwarder.switchName.wwn).c_str());
        logLine("FCMap = %s", formatHex(forwarder.fcMap).c_str());
        logLine("LKA_Period = %u", forwarder.keepAlive);
        logLine("Mac = %s", formatHex(forwarder.mac).c_str());
        logLine("Priority = %u", forwarder.priority);
        logLine("State = %d", forwarder.state);
    }
    logLine("ActiveFCFs=%d", list.active);
}

// Writes a list of FCoE forwarders to the log.
void printFCFList(const char* title, int status, const KdlFcfList* list)
{
    logForwarders(title, status, *list, list->count);
}

// ---- FIP parameters

RM_STATUS RIZ_CNA_FCOE_GetFIPParams(HBA_NAME port, FCoEFIPParams* params)
{
    int board = 0;
    if (const RM_STATUS failed = checkNotNullAndFindFcoeBoard(port, params, board))
        return failed;
    KdlFipParams driverParams{.version = VERSION};
    printKDLParams("Before KDL GetFIPParam", KDL_OK, &driverParams);
    const int status =
        callAndLogDuration(board, "KDL_FCoEGetParams", [&] { return KDL_FCoEGetParams(board, &driverParams); });
    printKDLParams("After KDL GetFIPParam", status, &driverParams);
    if (status != KDL_OK)
        return convertDriverStatus(status);
    params->version = driverParams.version;
    std::ranges::copy(driverParams.fcMap, params->FCMap);
    params->VLanValid = driverParams.vlanValid;
    params->VLanId = driverParams.vlan;
    return RM_STATUS_OK;
}

RM_STATUS RIZ_CNA_FCOE_SetFIPParams(HBA_NAME port, const FCoEFIPParams* params)
{
    int board = 0;
    if (const RM_STATUS failed = checkNotNullAndFindFcoeBoard(port, params, board))
        return failed;
    KdlFipParams wanted{.version = VERSION, .vlanValid = params->VLanValid, .vlan = params->VLanId};
    std::ranges::copy(params->FCMap, wanted.fcMap);
    printKDLParams("Before KDL SetFIPParam", KDL_OK, &wanted);
    const int status =
        callAndLogDuration(board, "KDL_FCoESetParams", [&] { return KDL_FCoESetParams(board, &wanted); });
    printKDLParams("After KDL SetFIPParam", status, &wanted);
    return convertDriverStatus(status);
}

// ---- The connect list: the fabric and the switch at which a port may log in. The driver library supports one entry.

// This name stands for any fabric or any switch.
static constexpr HBA_NAME WILDCARD_NAME = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
static constexpr uint8_t ENTRY_COUNT = 1;

static HBA_NAME replaceZeroNameByWildcard(const HBA_NAME& name)
{
    return name == HBA_NAME{} ? WILDCARD_NAME : name;
}

RM_STATUS RIZ_CNA_FCOE_GetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list)
{
    int board = 0;
    if (const RM_STATUS failed = checkNotNullAndFindFcoeBoard(port, list, board))
        return failed;
    KdlFcfConnectList driverList{.version = VERSION, .count = ENTRY_COUNT};
    printKDLConnectListParams("Before KDL GetFCFConnectList", KDL_OK, &driverList);
    const int status = callAndLogDuration(board, "KDL_FCoEGetFCFConnectList",
                                          [&] { return KDL_FCoEGetFCFConnectList(board, &driverList); });
    printKDLConnectListParams("After KDL GetFCFConnectList", status, &driverList);
    if (status != KDL_OK)
        return convertDriverStatus(status);

    // An empty list allows every fabric and switch. Callers read the first entry even then, so it receives wildcards.
    // For compatibility, the flag FCF_CONNECT_SWITCH_NAME is not cleared.
    if (driverList.count == 0) {
        driverList.fabric = driverList.switchName = WILDCARD_NAME;
        driverList.flags &= ~FCF_CONNECT_FABRIC_NAME;
        driverList.vlan = 0;
    }
    list->version = driverList.version;
    list->numberOfEntries = std::min(driverList.count, ENTRY_COUNT);
    list->maxNumOfEntries = driverList.capacity;
    RM_FCF_CONNECT_ENTRY& entry = list->entries[0];
    entry.flags = driverList.flags;
    entry.vlan_id = driverList.vlan;
    entry.fabric_name = replaceZeroNameByWildcard(driverList.fabric);
    entry.switch_name = replaceZeroNameByWildcard(driverList.switchName);
    return RM_STATUS_OK;
}

// Sets `nameFlag` if the port may only log in at the fabric or switch with this name. Clears the flag if the name
// is WILDCARD_NAME or all zeros. An invalid name does not change the flag.
static void updateNameRequiredFlag(uint32_t& flags, uint32_t nameFlag, const HBA_NAME& name)
{
    if (replaceZeroNameByWildcard(name) == WILDCARD_NAME)
        flags &= ~nameFlag;
    else if (ValidateWwn(&name) == RM_STATUS_OK)
        flags |= nameFlag;
}

RM_STATUS RIZ_CNA_FCOE_SetFCFConnectList(HBA_NAME port, RM_FCF_CONNECT_LIST* list)
{
    constexpr uint32_t ALWAYS_SET = 0x02 | 0x04;  // the meaning of these flags is unknown
    int board = 0;
    if (const RM_STATUS failed = checkNotNullAndFindFcoeBoard(port, list, board))
        return failed;
    RM_FCF_CONNECT_ENTRY& entry = list->entries[0];  // the driver library supports only one entry
    updateNameRequiredFlag(entry.flags, FCF_CONNECT_SWITCH_NAME, entry.switch_name);
    updateNameRequiredFlag(entry.flags, FCF_CONNECT_FABRIC_NAME, entry.fabric_name);
    entry.flags |= ALWAYS_SET;

    const KdlFcfConnectList wanted{.version = list->version,
                                   .count = std::min(list->numberOfEntries, ENTRY_COUNT),
                                   .capacity = list->maxNumOfEntries,
                                   .flags = uint16_t(entry.flags),
                                   .vlan = entry.vlan_id,
                                   .fabric = entry.fabric_name,
                                   .switchName = entry.switch_name};
    printKDLConnectListParams("Before KDL SetFCFConnectList", KDL_OK, &wanted);
    const int status = callAndLogDuration(board, "KDL_FCoESetFCFConnectList",
                                          [&] { return KDL_FCoESetFCFConnectList(board, &wanted); });
    printKDLConnectListParams("After KDL SetFCFConnectList", status, &wanted);
    return convertDriverStatus(status);
}

// ---- The forwarders that a port has found

// Reads the state of the link again, and returns true if the link is down. Returns false if the state cannot be read.
static bool isLinkDownAfterRefresh(const HBA_NAME& port)
{
    uint32_t state = 0;
    RizRefreshCNAAttrs(port, CNA_GROUP_LINK);
    return RizGetCNAAttrInt32(port, PortState, &state) == RM_STATUS_OK &&
           (state == HBA_PORTSTATE_LINKDOWN || state == FC_PORT_HELD_DOWN);
}

static void fillForwarderEntry(RM_FCF_ENTRY& entry, const KdlFcf& forwarder)
{
    entry.fabric_name = forwarder.fabric;
    entry.switch_name = forwarder.switchName;
    std::ranges::copy(forwarder.mac, entry.Mac);
    entry.State = forwarder.state;
    std::ranges::copy(forwarder.data, entry.data);
    std::ranges::copy(forwarder.fcMap, entry.FCMap);
    entry.LKA_Period = forwarder.keepAlive;
    entry.Priority = uint16_t(forwarder.priority);
}

RM_STATUS RIZ_CNA_FCOE_GetFcfList(HBA_NAME port, RM_FCF_LIST* list)
{
    int board = 0;
    if (const RM_STATUS failed = checkNotNullAndFindBoard(port, list, board))
        return failed;
    if (isLinkDownAfterRefresh(port))
        return RM_STATUS_ERROR_LINK_DOWN;
    if (const RM_STATUS failed = checkFcoeSupport(port))
        return failed;

    // The list of the driver library has a count of 16 bits.
    const auto capacity = uint16_t(std::min<uint32_t>(list->count, UINT16_MAX));
    const std::unique_ptr<KdlFcfList, FreeMemory> driverList(
        static_cast<KdlFcfList*>(calloc(1, sizeof(KdlFcfList) + capacity * sizeof(KdlFcf))));
    if (!driverList)
        return RM_STATUS_ERROR_MEMORY;
    driverList->version = VERSION;
    driverList->count = capacity;
    logForwarders("Before GetKDL FCF List", KDL_OK, *driverList, capacity);
    const int status =
        callAndLogDuration(board, "KDL_FCoEGetFCFList", [&] { return KDL_FCoEGetFCFList(board, driverList.get()); });
    logForwarders("After Get KDL FCF List", status, *driverList, capacity);
    if (status != KDL_OK) {
        list->count = driverList->count;  // if the list was too small, this is the capacity that is needed
        return RM_STATUS_ERROR_LIBKDL;
    }

    list->count = std::min(driverList->count, capacity);
    list->ActiveFCFs = driverList->active;
    for (uint32_t i = 0; i < list->count; ++i)
        fillForwarderEntry(list->entries[i], driverList->entries[i]);
    return RM_STATUS_OK;
}
