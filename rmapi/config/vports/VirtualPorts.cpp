#include "rmapi/config/vports/VirtualPorts.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <span>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/FreeMemory.h"
#include "common/HexText.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Sysfs.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/driver/DriverParams.h"

// ---- Finding the board

// Finds the board of a port. Returns RM_STATUS_ERROR_NULL_BUFFER if arePointersValid is false, which means that the
// caller has received a null pointer.
static RM_STATUS checkPointersAndFindBoard(const HBA_NAME& port, bool arePointersValid, int& board, const char* call)
{
    if (!arePointersValid)
        return RM_STATUS_ERROR_NULL_BUFFER;
    board = RizGetBoardNumber(&port);
    if (board >= 0)
        return RM_STATUS_OK;
    trace(TRACE_DETAIL, "%s, no board for port %s", call, formatWwn(port).c_str());
    return RM_STATUS_ERROR_INVALID_HANDLE;
}

// Finds the board of a port that supports virtual ports, and fails for other ports. Returns RM_STATUS_ERROR_NULL_BUFFER
// if arePointersValid is false, which means that the caller has received a null pointer.
RM_STATUS checkPointersAndFindVportCapableBoard(const HBA_NAME& port, bool arePointersValid, int& board,
                                                const char* call)
{
    if (const RM_STATUS failed = checkPointersAndFindBoard(port, arePointersValid, board, call))
        return failed;
    return lacksFeature(port, FEATURE_VPORT) ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
}

// Finds the board of a port that supports virtual ports and is not in target mode. arePointersValid is false if the
// caller has received a null pointer.
RM_STATUS checkPointersAndFindInitiatorBoard(const HBA_NAME& port, bool arePointersValid, int& board, const char* call)
{
    if (IsTargetModeUsingWWN(&port))
        return RM_STATUS_ERROR_TARGET_MODE;
    return checkPointersAndFindVportCapableBoard(port, arePointersValid, board, call);
}

// ---- Converting results of the driver into status codes
//
// Each function of the driver library has its own result codes. The tables below contain the status code
// for each result.

namespace {
struct ResultStatus {
    int result;
    RM_STATUS status;
};
}  // namespace

// A result of KDL_VPCreate(): the port does not meet all requirements for virtual ports. See
// findMissingVportRequirement().
constexpr int NOT_READY = 1;

constexpr ResultStatus CREATE_RESULTS[] = {
    {2, RM_STATUS_ERROR_HBA_WITHOUT_VPORTS},
    {3, RM_STATUS_ERROR_HBA_OR_FABRIC_RESOURCES},
    {4, RM_STATUS_ERROR_HBA_OR_FABRIC_RESOURCES},
    {5, RM_STATUS_ERROR_VPORT_EXISTS},
    {6, RM_STATUS_ERROR_VIRTUAL_WWPN},
    {7, RM_STATUS_ERROR_VPORT_LINK_DOWN},
    {8, RM_STATUS_ERROR_HBA_WITHOUT_VPORTS},
    {9, RM_STATUS_ERROR_HBA_OR_FABRIC_RESOURCES},
    {10, RM_STATUS_ERROR_ACCESS_KEY},
    {11, RM_STATUS_ERROR_INVALID_HANDLE},
    {12, RM_STATUS_ERROR_HBA_WITHOUT_VPORTS},
};
constexpr ResultStatus DELETE_RESULTS[] = {
    {2, RM_STATUS_ERROR_HBA_WITHOUT_VPORTS}, {3, RM_STATUS_ERROR_INVALID_HANDLE}, {4, RM_STATUS_ERROR_VIRTUAL_WWPN},
    {5, RM_STATUS_ERROR_VIRTUAL_WWPN},       {6, RM_STATUS_ERROR_VIRTUAL_WWPN},   {7, RM_STATUS_ERROR_VPORT_LINK_DOWN},
    {10, RM_STATUS_ERROR_ACCESS_KEY},        {15, RM_STATUS_ERROR_FOREIGN_VPORT},
};
constexpr ResultStatus LIST_RESULTS[] = {{2, RM_STATUS_ERROR_HBA_WITHOUT_VPORTS}, {3, RM_STATUS_ERROR_INVALID_HANDLE}};
constexpr ResultStatus READ_RESULTS[] = {
    {2, RM_STATUS_ERROR_HBA_WITHOUT_VPORTS}, {3, RM_STATUS_ERROR_INVALID_HANDLE}, {4, RM_STATUS_ERROR_VIRTUAL_WWPN}};

// Returns RM_STATUS_ERROR if the table does not contain the result.
static RM_STATUS convertDriverResultToStatus(int result, std::span<const ResultStatus> table)
{
    const auto found = std::ranges::find(table, result, &ResultStatus::result);
    return found == table.end() ? RM_STATUS_ERROR : found->status;
}

// Finds out why a port cannot have virtual ports. Returns the status code for the first requirement that the port does
// not meet.
static RM_STATUS findMissingVportRequirement(int board)
{
    static constexpr std::pair<uint32_t, RM_STATUS> REQUIREMENTS[] = {
        {KDL_NPIV_SUPPORTED, RM_STATUS_ERROR_HBA_WITHOUT_VPORTS},
        {KDL_NPIV_ENABLED, RM_STATUS_ERROR_NPIV_DISABLED},
        {KDL_NPIV_SLI3, RM_STATUS_ERROR_SLI3_IN_USE},
        {KDL_NPIV_ADAPTER_RESOURCES, RM_STATUS_ERROR_HBA_RESOURCES},
        {KDL_NPIV_LINK_UP, RM_STATUS_ERROR_VPORT_LINK_DOWN},
        {KDL_NPIV_FABRIC, RM_STATUS_ERROR_NO_FABRIC},
        {KDL_NPIV_FABRIC_SUPPORTS, RM_STATUS_ERROR_FABRIC_WITHOUT_VPORTS},
        {KDL_NPIV_FABRIC_RESOURCES, RM_STATUS_ERROR_FABRIC_RESOURCES},
    };
    uint32_t readiness = 0;
    KDL_NPIVReadyTest(board, &readiness);
    for (const auto& [bit, status] : REQUIREMENTS)
        if (!(readiness & bit))
            return status;
    return RM_STATUS_ERROR;
}

RM_STATUS VPReadyStatus(HBA_NAME port, uint32_t* readiness, int32_t* supported)
{
    int board;
    if (const RM_STATUS failed = checkPointersAndFindBoard(port, readiness && supported, board, __func__))
        return failed;
    *readiness = 0;
    KDL_NPIVReadyTest(board, readiness);
    trace(TRACE_DETAIL, "VPReadyStatus, board %d, readychecklist %08X", board, *readiness);
    *supported = (*readiness & KDL_NPIV_SUPPORTED) != 0;
    return RM_STATUS_OK;
}

// ---- One virtual port

// Returns true if this library supports the version of the record. Otherwise writes a trace. `call` is the name of the
// calling function.
static bool hasKnownVersion(const RM_VPORT_ATTRIBUTES& attributes, const char* call = __builtin_FUNCTION())
{
    if (attributes.version >= 1 && attributes.version <= RM_VPORT_VERSION)
        return true;
    trace(TRACE_DETAIL, "%s, Bad struct version", call);
    return false;
}

// Copies the attributes that both KDL_VPCreate() and KDL_VPGetAttrib() return. Only the driver defines the meaning of
// members whose names begin with "driver".
static void copyBasicVportAttributesFromDriver(const KdlVport& from, RM_VPORT_ATTRIBUTES& to)
{
    to.version = from.version;
    to.wwpn = from.wwpn;
    to.wwnn = from.wwnn;
    copyText(to.name, from.name);
    to.fcId = from.value;  // the Fibre Channel address of the virtual port
    to.state = from.state;
    to.driverByte = from.driverByte;
    to.driverValue = from.driverValue;
    if (from.version < 2)
        return;
    to.driverValue2 = from.driverValue2;
    to.readiness = from.readiness;
}

RM_STATUS VPGetAttributes(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes)
{
    int board;
    if (const RM_STATUS failed = checkPointersAndFindVportCapableBoard(port, attributes != nullptr, board))
        return failed;
    if (!hasKnownVersion(*attributes))
        return RM_STATUS_ERROR_VPORT_VERSION;
    KdlVport record{.version = RM_VPORT_VERSION};
    if (const int failed = KDL_VPGetAttrib(board, &virtualPort, &record)) {
        trace(TRACE_DETAIL, "VPGetAttributes, KDL_VPGetAttrib failed, status: %d board: %d VP: %s", failed, board,
              formatWwn(virtualPort).c_str());
        return convertDriverResultToStatus(failed, READ_RESULTS);
    }
    copyBasicVportAttributesFromDriver(record, *attributes);
    // Only the driver defines the meaning of the next values.
    std::ranges::copy(record.driverBytes, attributes->driverBytes);  // the first two bytes
    attributes->driverBytes[2] = record.lastDriverByte;
    attributes->driverByte2 = record.driverByte2;
    if (record.version >= 3)
        attributes->flags = record.driverFlags;
    return RM_STATUS_OK;
}

// States of a virtual port. The login has failed in the states from 3 to 6, and also if the port is still in
// STATE_INITIALIZING after the waiting time.
enum VportState : uint8_t { STATE_NOT_REPORTED = 0, FIRST_FAILED_STATE = 3, STATE_INITIALIZING = 7 };

// Returns true if the virtual port may still log in. This includes a port whose state the driver has not reported yet.
static bool isLoggingIn(const KdlVport& record)
{
    return record.state == STATE_NOT_REPORTED || record.state == STATE_INITIALIZING;
}

using Clock = std::chrono::steady_clock;

// Returns how many seconds to wait for the login of a new virtual port: one second more than the driver parameter
// "nodev-tmo", or 0 without this parameter.
static uint64_t readLoginTimeout(int board, const HBA_NAME& port)
{
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    uint32_t count = 0;
    // Try again for one second if this fails: sometimes an adapter does not reply for a moment.
    const auto end = Clock::now() + std::chrono::seconds(1);
    while (GetCfgParamUnix(board, port, params, &count) != RM_STATUS_OK && Clock::now() < end)
        riz_usleep(ONE_SECOND / 2);
    for (const RM_DriverParam& param : std::span(params, count))
        if (std::string_view(param.name).starts_with("nodev-tmo"))
            return uint64_t{param.current} + 1;
    return 0;
}

// Waits until the virtual port has logged in to the fabric, or has failed to do so. Gives up if the adapter does not
// reply for 3 seconds.
static void waitForLogin(int board, const HBA_NAME& port, KdlVport& record)
{
    constexpr std::chrono::seconds MAX_TIME_WITHOUT_REPLY{3};
    uint64_t secondsLeft = readLoginTimeout(board, port);
    auto lastReplyTime = Clock::now();
    while (secondsLeft > 0 && isLoggingIn(record) && Clock::now() - lastReplyTime < MAX_TIME_WITHOUT_REPLY) {
        riz_usleep(ONE_SECOND);
        KdlVport current{.version = RM_VPORT_VERSION};
        if (KDL_VPGetAttrib(board, &record.wwpn, &current) != KDL_OK)
            continue;
        lastReplyTime = Clock::now();
        --secondsLeft;
        record.state = current.state;
        record.readiness = current.readiness;
    }
}

RM_STATUS VPCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    int board;
    if (const RM_STATUS failed = checkPointersAndFindInitiatorBoard(port, attributes && name, board))
        return failed;
    if (!hasKnownVersion(*attributes))
        return RM_STATUS_ERROR_VPORT_VERSION;
    const std::string names = formatWwn(attributes->wwpn) + " " + formatWwn(attributes->wwnn);
    KdlVport record{.version = RM_VPORT_VERSION, .wwpn = attributes->wwpn, .wwnn = attributes->wwnn};
    if (const int failed = KDL_VPCreate(board, name, &record)) {
        trace(TRACE_DETAIL, "VPCreate, KDL_VPCreate failed, status: %d board: %d VP: %s %s", failed, board,
              names.c_str(), name);
        return failed == NOT_READY ? findMissingVportRequirement(board)
                                   : convertDriverResultToStatus(failed, CREATE_RESULTS);
    }
    if (isLoggingIn(record))
        waitForLogin(board, port, record);
    trace(TRACE_DETAIL, "VPCreate, KDL_VPCreate succeeded, status: %d board: %d VP: state: %d %s", KDL_OK, board,
          record.state, names.c_str());
    copyBasicVportAttributesFromDriver(record, *attributes);
    // The last of these states is STATE_INITIALIZING: the login has not finished in time, which is a failure too.
    const bool hasLoginFailed = record.state >= FIRST_FAILED_STATE && record.state <= STATE_INITIALIZING;
    return hasLoginFailed ? RM_STATUS_ERROR_VPORT_FAILED : RM_STATUS_OK;
}

RM_STATUS VPDelete(HBA_NAME port, HBA_NAME virtualPort)
{
    constexpr uint32_t MODE = 2, RESERVED = 0;  // the only valid arguments; their meaning is unknown
    constexpr bool ARE_POINTERS_VALID = true;   // this function has no pointer arguments
    int board;
    if (const RM_STATUS failed = checkPointersAndFindInitiatorBoard(port, ARE_POINTERS_VALID, board))
        return failed;
    const int failed = KDL_VPDeleteV2(board, &virtualPort, MODE, RESERVED);
    return failed ? convertDriverResultToStatus(failed, DELETE_RESULTS) : RM_STATUS_OK;
}

// ---- Lists

namespace {
// Owns a list that the driver library fills. The driver library requires that some spare bytes follow the last entry.
// It is not known what it uses them for.
template <typename List>
class DriverList {
public:
    DriverList(uint32_t capacity, size_t spareBytes) : m_capacity(capacity)
    {
        // The driver library needs spare bytes after the last entry. They are counted as entries, so that calloc()
        // checks the total size for an overflow.
        constexpr size_t ENTRY_SIZE = sizeof m_list->entries[0];
        const size_t entries = size_t{capacity} + (spareBytes + ENTRY_SIZE - 1) / ENTRY_SIZE;
        const bool isSumTooLarge = entries < capacity;  // only possible if size_t has 32 bits
        m_list.reset(isSumTooLarge ? nullptr : static_cast<List*>(calloc(entries, ENTRY_SIZE)));
        if (m_list)
            m_list->count = capacity;
    }

    List* get() const { return m_list.get(); }  // null if there is not enough memory
    auto entries() const { return std::span(m_list->entries, std::min(m_list->count, m_capacity)); }
    bool isIncomplete(int result) const { return result == KDL_MORE_DATA || m_list->count > m_capacity; }

private:
    const uint32_t m_capacity;
    std::unique_ptr<List, FreeMemory> m_list;
};
}  // namespace

RM_STATUS VPList(HBA_NAME port, RM_VPORT_LIST* list)
{
    constexpr size_t SPARE_BYTES = 1264;  // the driver library needs them after the last entry
    int board;
    if (const RM_STATUS failed = checkPointersAndFindInitiatorBoard(port, list != nullptr, board))
        return failed;
    const DriverList<KdlVportList> found(list->count, SPARE_BYTES);
    if (!found.get())
        return RM_STATUS_ERROR_MEMORY;
    const int result = KDL_VPGetList(board, found.get());
    if (result != KDL_OK && result != KDL_MORE_DATA) {
        trace(TRACE_DETAIL, "VPList, KDL_VPGetList failed, status: %d board: %d", result, board);
        return convertDriverResultToStatus(result, LIST_RESULTS);
    }
    std::ranges::transform(found.entries(), list->entries, [](const KdlVportEntry& entry) {
        return RM_VPORT_ENTRY{entry.wwpn, entry.wwnn, entry.value, 0};
    });
    list->count = found.get()->count;
    return found.isIncomplete(result) ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_OK;
}

std::vector<HBA_NAME> listWwpnsOfLocalVirtualPorts()
{
    std::vector<HBA_NAME> wwpns;
    for (const std::string& host : listDirectory("/sys/class/fc_host")) {
        char text[32];
        HBA_NAME wwpn;
        const bool isRead =
            readSysfsNode(("/sys/class/fc_host/" + host + "/port_name").c_str(), text, sizeof text) == 0 &&
            strWwn2HbaName(&wwpn, text) == 0;
        if (isRead && isVirtualPortInSysfs(host))
            wwpns.push_back(wwpn);
    }
    return wwpns;
}

static bool isTarget(const KdlNode& node)
{
    constexpr uint32_t NO_TARGET = 0x8;
    // The driver also lists two services of the fabric, which have these fixed addresses.
    constexpr uint32_t LOGIN_SERVER = 0xFFFFFE, DIRECTORY_SERVER = 0xFFFFFC;
    return !(node.flags & NO_TARGET) && node.portId != LOGIN_SERVER && node.portId != DIRECTORY_SERVER;
}

static RM_FcpScsiEntry convertDriverNodeToTargetEntry(const KdlNode& node)
{
    RM_FcpScsiEntry entry{.ScsiBusNumber = node.scsiBus,
                          .ScsiTargetNumber = node.scsiTarget,
                          .ScsiOSLun = node.scsiLun,
                          .FcId = node.portId,
                          .NodeWWN = node.wwnn,
                          .PortWWN = node.wwpn,
                          .FcpLun = node.fcpLun};
    copyText(entry.OSDeviceName, node.osDeviceName);
    return entry;
}

RM_STATUS VPListTargets(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list)
{
    constexpr size_t SPARE_BYTES = 320;  // the driver library needs them after the last entry
    int board;
    if (const RM_STATUS failed = checkPointersAndFindInitiatorBoard(port, list != nullptr, board))
        return failed;
    const DriverList<KdlNodeList> found(list->count, SPARE_BYTES);
    if (!found.get())
        return RM_STATUS_ERROR_MEMORY;
    const int result = KDL_GetAllNodeInfoByWWN(board, &virtualPort, found.get());
    if (result != KDL_OK && result != KDL_MORE_DATA)
        return convertDriverResultToStatus(result, READ_RESULTS);
    list->count = 0;
    for (const KdlNode& node : found.entries())
        if (isTarget(node))
            list->entries[list->count++] = convertDriverNodeToTargetEntry(node);
    if (!found.isIncomplete(result))
        return RM_STATUS_OK;
    // The driver only reports how many nodes there are, and not how many of them are targets. A list with this capacity
    // is sufficient in any case.
    list->count = found.get()->count;
    return RM_STATUS_ERROR_MORE_DATA;
}
