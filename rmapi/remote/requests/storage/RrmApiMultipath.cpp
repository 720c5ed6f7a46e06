// Requests to a multipath driver whose data fit into one reply. The requests for lists are in RrmApiMultipathLists.cpp.
#include "rmapi/remote/requests/storage/RrmApiMultipath.h"

#include "rmapi/remote/requests/storage/MultipathRequest.h"

// The arguments are: name in the log, opcode, size of the request, capacity of the reply, timeout, and the offset of
// the driver's status in the reply. The size of ADD_PATHS, REMOVE_PATHS, EXPORT_PATHS and IMPORT_PATHS is without the
// paths.
constexpr MultipathRow ROUTE_COUNT = makeRowWithExactReply("remoteMpGetCount", 0x191, 108, 112, QUICK);
constexpr MultipathRow FREE_PATH_COUNT = makeRowWithExactReply("remoteMpGetCount", 0x197, 108, 112, QUICK);
constexpr MultipathRow DEVICE_FREE_PATH_COUNT = makeRowWithExactReply("remoteMpGetCount", 0x195, 180, 112, QUICK);
constexpr MultipathRow DEVICE_EXPORTED_PATH_COUNT = makeRowWithExactReply("remoteMpGetCount", 0x1AC, 180, 112, QUICK);
constexpr MultipathRow ADD_PATHS = makeRowWithExactReply("RRM_MpAddPathsToRoute", 0x199, 188, 112, SLOW, 4);
constexpr MultipathRow REMOVE_PATHS = makeRowWithExactReply("RRM_MpRemovePathsFromRoute", 0x19A, 188, 112, SLOW, 4);
constexpr MultipathRow CREATE_ROUTE = makeRowWithExactReply("RRM_MpCreateRoute", 0x19B, 10348, 116, SLOW, 8);
constexpr MultipathRow DELETE_ROUTE = makeRowWithExactReply("RRM_MpDeleteRoute", 0x19C, 180, 116, SLOW);
constexpr MultipathRow GET_CONTROL = makeRowWithMaxReply("RRM_MpGetRouteControl", 0x19D, 180, 1348, SLOW);
constexpr MultipathRow SET_CONTROL = makeRowWithExactReply("RRM_MpSetRouteControl", 0x19E, 1420, 108, SLOW);
constexpr MultipathRow GET_PATH_STATUS = makeRowWithExactReply("RRM_MpGetPathStatus", 0x19F, 252, 156, SLOW);
constexpr MultipathRow SET_PATH_STATUS = makeRowWithExactReply("RRM_MpSetPathStatus", 0x1A0, 300, 108, SLOW);
constexpr MultipathRow GET_PATH_INFO = makeRowWithExactReply("RRM_MpGetPathInfo", 0x1A1, 252, 248, SLOW);
constexpr MultipathRow EXPORT_PATHS = makeRowWithExactReply("remoteMpImportExportPath", 0x1A3, 192, 112, SLOW);
constexpr MultipathRow IMPORT_PATHS = makeRowWithExactReply("remoteMpImportExportPath", 0x1A4, 192, 112, SLOW);
constexpr MultipathRow DRIVER_KIND = makeRowWithExactReply("RRM_IsHostRendlowEnabled", 0x1A5, 112, 244, QUICK, 4);
constexpr MultipathRow PORT_INSTANCE =
    makeRowWithExactReply("RRM_mplGetAdapterDriverDeviceInstance", 0x1A7, 116, 116, SLOW, 4);
constexpr MultipathRow PORT_NAME = makeRowWithExactReply("RRM_mplGetAdapterWwn", 0x1A8, 112, 120, SLOW, 4);
constexpr MultipathRow UDEV_NAME = makeRowWithMaxReply("RRM_getUdevDeviceName", 0x1A9, 144, 372, SLOW, 4);
constexpr MultipathRow GET_PARAMETERS = makeRowWithMaxReply("RRM_mplGetCfgParam", 0x1AA, 112, 1304, SLOW, 4);
constexpr MultipathRow SET_HEARTBEAT = makeRowWithMaxReply("RRM_mplSetCfgParam", 0x1AB, 116, 112, SLOW, 4);

// Offsets in a payload that begins with one or two identifiers: of the identifiers, and of the record behind them.
constexpr uint32_t FIRST = 4, SECOND = FIRST + sizeof(mplIdentifier), THIRD = SECOND + sizeof(mplIdentifier);

// ---- Counts

static RM_STATUS remoteMpGetCount(const HBA_NAME& host, const HBA_NAME& port, int32_t* count,
                                  const mplIdentifier* device, const MultipathRow& row)
{
    MultipathRequest request(row, host, port);
    const bool hasDevice = row.request.size > CT_GS3_HEADER_SIZE + FIRST;
    if (hasDevice)
        request.writeWords(FIRST, device);
    return request.sendAndRead(4, count);
}

RM_STATUS RRM_mplGetRouteListCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return remoteMpGetCount(host, port, count, nullptr, ROUTE_COUNT);
}

RM_STATUS RRM_mplGetFreePathListCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return remoteMpGetCount(host, port, count, nullptr, FREE_PATH_COUNT);
}

RM_STATUS RRM_mplGetDevicePathListCount(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* device, int32_t* count,
                                        int32_t selector)
{
    return remoteMpGetCount(host, port, count, device, selector ? DEVICE_FREE_PATH_COUNT : DEVICE_EXPORTED_PATH_COUNT);
}

// ---- Routes

static size_t getSize(const mplPathList& list)
{
    return sizeof list + list.pathCount * sizeof(mplPathEntry);
}

static MultipathRow addPathsToSize(MultipathRow row, uint32_t count)
{
    row.request.size += count * uint32_t(sizeof(mplPathEntry));
    return row;
}

static RM_STATUS checkPathsOfRoute(const mplPathList* list)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    return list->pathCount >= 1 && list->pathCount <= MPL_MAX_PATHS ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA;
}

constexpr uint32_t CONTROL_HEADER_SIZE = offsetof(mplRouteControl, primary);

static uint32_t getControlSize(uint32_t type)
{
    if (type == MPL_CONTROL_ONE_PATH)
        return CONTROL_HEADER_SIZE + sizeof(mplPrimaryPath);
    return type == MPL_CONTROL_PATH_SET ? sizeof(mplRouteControl) : CONTROL_HEADER_SIZE;
}

// Returns the size of the caller's record, which depends on its type. The record can be shorter than the struct.
static size_t getSize(const mplRouteControl* control)
{
    return control ? getControlSize(loadLe<uint32_t>(control)) : 0;
}

static RM_STATUS changePathsOfRoute(const MultipathRow& row, const HBA_NAME& host, const HBA_NAME& port,
                                    const mplPathList* list)
{
    if (const RM_STATUS failed = checkPathsOfRoute(list))
        return failed;
    return MultipathRequest(addPathsToSize(row, list->pathCount), host, port)
        .writeWords(4, list, getSize(*list))
        .sendAndReadStatus();
}

RM_STATUS RRM_mplAddPathListToRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return changePathsOfRoute(ADD_PATHS, host, port, list);
}

RM_STATUS RRM_mplRemovePathListFromRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return changePathsOfRoute(REMOVE_PATHS, host, port, list);
}

RM_STATUS RRM_mplCreateRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list,
                             const _RM_MPL_ROUTE_CONTROL* control)
{
    if (const RM_STATUS failed = checkPathsOfRoute(list))
        return failed;
    constexpr uint32_t PATHS = 4, CONTROL = 8196;  // offsets in the payload
    return MultipathRequest(CREATE_ROUTE, host, port)
        .writeWords(PATHS, list, getSize(*list))
        .writeWords(CONTROL, control, getSize(control))
        .sendAndReadStatus();
}

RM_STATUS RRM_mplDeleteRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route)
{
    return MultipathRequest(DELETE_ROUTE, host, port).writeWords(FIRST, route).sendAndReadStatus();
}

RM_STATUS RRM_mplGetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                 _RM_MPL_ROUTE_CONTROL* control, uint32_t size)
{
    MultipathRequest request(GET_CONTROL, host, port);
    request.require(control).require(size >= CONTROL_HEADER_SIZE && size <= sizeof *control, RM_STATUS_ERROR_BAD_DATA);
    uint32_t type = 0;
    request.writeWords(FIRST, route).sendAndRead(4, &type);
    request.require(getControlSize(type) <= size, RM_STATUS_ERROR_BAD_DATA);
    return request.sendAndRead(4, control, getControlSize(type));
}

RM_STATUS RRM_mplSetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                 const _RM_MPL_ROUTE_CONTROL* control)
{
    return MultipathRequest(SET_CONTROL, host, port)
        .writeWords(FIRST, route)
        .writeWords(SECOND, control, getSize(control))
        .sendAndReadStatus();
}

// ---- Paths

RM_STATUS RRM_mplGetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                               const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_STATUS* status)
{
    return MultipathRequest(GET_PATH_STATUS, host, port)
        .writeWords(FIRST, first)
        .writeWords(SECOND, second)
        .sendAndRead(4, status);
}

RM_STATUS RRM_mplSetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                               const _RM_MPL_DEVICE_ID* second, const _RM_MPL_PATH_STATUS* status)
{
    return MultipathRequest(SET_PATH_STATUS, host, port)
        .writeWords(FIRST, first)
        .writeWords(SECOND, second)
        .writeWords(THIRD, status)
        .sendAndReadStatus();
}

RM_STATUS RRM_mplGetPathInfo(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* first,
                             const _RM_MPL_DEVICE_ID* second, _RM_MPL_PATH_INFO* info)
{
    return MultipathRequest(GET_PATH_INFO, host, port)
        .writeWords(FIRST, first)
        .writeWords(SECOND, second)
        .sendAndRead(4, info);
}

static RM_STATUS remoteMpImportExportPath(const HBA_NAME& host, const HBA_NAME& port, const mplPathList* list,
                                          const MultipathRow& row)
{
    constexpr uint32_t MAX_REQUEST_SIZE = 16383;
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (list->pathCount > (MAX_REQUEST_SIZE - row.request.size) / sizeof(mplPathEntry))
        return RM_STATUS_ERROR_BAD_DATA;
    // A request with an empty list contains one empty entry.
    return MultipathRequest(addPathsToSize(row, std::max(list->pathCount, 1u)), host, port)
        .writeWords(8, list, getSize(*list))
        .sendAndReadStatus();
}

RM_STATUS RRM_mplExportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return remoteMpImportExportPath(host, port, list, EXPORT_PATHS);
}

RM_STATUS RRM_mplImportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return remoteMpImportExportPath(host, port, list, IMPORT_PATHS);
}

// ---- The driver and its host

// Copies the value behind the driver's status, even if this status is a failure. Returns the driver's status.
template <typename Value>
static RM_STATUS readValueDespiteFailure(MultipathRequest& request, Value* value)
{
    request.require(value);
    if (request.sendAndCheckRowLength() == RM_STATUS_OK)
        request.readWords(8, value, sizeof *value / sizeof(uint32_t));
    return request.sendAndReadStatus();
}

RM_STATUS RRM_mplGetAdapterDriverDeviceInstance(HBA_NAME host, HBA_NAME port, int32_t* instance)
{
    return readValueDespiteFailure(MultipathRequest(PORT_INSTANCE, host, port).writeWords(4, &port), instance);
}

RM_STATUS RRM_mplGetAdapterWwn(HBA_NAME host, HBA_NAME port, int32_t instance, HBA_NAME* name)
{
    return readValueDespiteFailure(MultipathRequest(PORT_NAME, host, port).writeWords(4, &instance), name);
}

RM_STATUS RRM_IsHostRendlowEnabled(HBA_NAME host, HBA_NAME port, int32_t* enabled, char* version)
{
    constexpr size_t WIDTH = 128;
    MultipathRequest request(DRIVER_KIND, host, port);
    request.require(enabled && version);
    if (const RM_STATUS failed = request.sendAndCheckRowLength())
        return failed;
    readValueDespiteFailure(request, enabled);
    char text[WIDTH + 1] = {};
    request.sendAndRead(12, text, WIDTH);
    strcpy(version, text);
    return request.status();
}

RM_STATUS RRM_getUdevDeviceName(HBA_NAME host, HBA_NAME port, const char* device, char* udevName)
{
    constexpr uint32_t MIN_LENGTH = 2, MAX_REPLY_LENGTH = 249;
    if (!device || !udevName)
        return RM_STATUS_ERROR_INVALID_ARG;
    char field[32] = {};
    const uint32_t length = uint32_t(strnlen(device, sizeof field));
    if (length < MIN_LENGTH || length == sizeof field)
        return RM_STATUS_ERROR;
    memcpy(field, device, length);
    MultipathRequest request(UDEV_NAME, host, port);
    if (const RM_STATUS failed =
            request.writeWords(4, &length).writeWords(8, field, sizeof field).sendAndCheckRowLength())
        return failed;

    udevName[0] = 0;
    uint32_t received = 0;
    request.sendAndRead(8, &received);
    request.require(received >= MIN_LENGTH && received <= MAX_REPLY_LENGTH, RM_STATUS_ERROR);
    const size_t size = (size_t(received) + 3) & ~size_t(3);
    if (request.sendAndRead(12, udevName, size) == RM_STATUS_OK)
        storeLe<uint32_t>(udevName + size, 0);
    return request.status();
}

RM_STATUS RRM_mplGetCfgParam(HBA_NAME host, HBA_NAME port, _RM_MPL_CFG_PARAM* params, uint32_t* count)
{
    const auto isValidCount = [](uint32_t number) { return number >= 1 && number <= MPL_MAX_CFG_PARAMS; };
    if (!params || !count)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (!isValidCount(*count))
        return RM_STATUS_ERROR;
    MultipathRequest request(GET_PARAMETERS, host, port);
    uint32_t received = 0;
    request.writeWords(4, count).sendAndRead(8, &received);
    request.require(isValidCount(received), RM_STATUS_ERROR).require(received <= *count, MPL_BUFFER_TOO_SMALL);
    if (request.sendAndRead(12, params, received * sizeof *params) == RM_STATUS_OK)
        *count = received;
    return request.status();
}

RM_STATUS RRM_mplSetCfgParam(HBA_NAME host, HBA_NAME port, uint32_t first, uint32_t second)
{
    if (first > UINT8_MAX || second > UINT8_MAX) {
        trace(TRACE_MULTIPATH, "\nRRM_mplGetCfgParam: Bad hbeat intervals passed in = %d and %d.", int(first),
              int(second));
        return RM_STATUS_ERROR;
    }
    return MultipathRequest(SET_HEARTBEAT, host, port).writeWords(4, &first).writeWords(8, &second).sendAndReadStatus();
}
