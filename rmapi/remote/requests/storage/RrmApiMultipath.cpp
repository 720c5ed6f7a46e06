// Requests to the multipath driver of a remote host. The requests for lists are in RrmApiMultipathLists.cpp.
#include "rmapi/remote/requests/storage/RrmApiMultipath.h"

#include "rmapi/remote/requests/storage/MultipathRequest.h"

// The arguments are the name in the log, opcode, request size, reply size, timeout, and offset of the driver's status.
// The sizes of ADD_PATHS, REMOVE_PATHS, EXPORT_PATHS and IMPORT_PATHS do not include the paths.
constexpr MultipathFormat ROUTE_COUNT = makeFormatWithExactReply("remoteMpGetCount", 0x191, 108, 112, QUICK);
constexpr MultipathFormat FREE_PATH_COUNT = makeFormatWithExactReply("remoteMpGetCount", 0x197, 108, 112, QUICK);
constexpr MultipathFormat DEVICE_FREE_PATH_COUNT = makeFormatWithExactReply("remoteMpGetCount", 0x195, 180, 112, QUICK);
constexpr MultipathFormat DEVICE_EXPORTED_PATH_COUNT =
    makeFormatWithExactReply("remoteMpGetCount", 0x1AC, 180, 112, QUICK);
constexpr MultipathFormat ADD_PATHS = makeFormatWithExactReply("RRM_MpAddPathsToRoute", 0x199, 188, 112, SLOW, 4);
constexpr MultipathFormat REMOVE_PATHS =
    makeFormatWithExactReply("RRM_MpRemovePathsFromRoute", 0x19A, 188, 112, SLOW, 4);
constexpr MultipathFormat CREATE_ROUTE = makeFormatWithExactReply("RRM_MpCreateRoute", 0x19B, 10348, 116, SLOW, 8);
constexpr MultipathFormat DELETE_ROUTE = makeFormatWithExactReply("RRM_MpDeleteRoute", 0x19C, 180, 116, SLOW);
constexpr MultipathFormat GET_CONTROL = makeFormatWithMaxReply("RRM_MpGetRouteControl", 0x19D, 180, 1348, SLOW);
constexpr MultipathFormat SET_CONTROL = makeFormatWithExactReply("RRM_MpSetRouteControl", 0x19E, 1420, 108, SLOW);
constexpr MultipathFormat GET_PATH_STATUS = makeFormatWithExactReply("RRM_MpGetPathStatus", 0x19F, 252, 156, SLOW);
constexpr MultipathFormat SET_PATH_STATUS = makeFormatWithExactReply("RRM_MpSetPathStatus", 0x1A0, 300, 108, SLOW);
constexpr MultipathFormat GET_PATH_INFO = makeFormatWithExactReply("RRM_MpGetPathInfo", 0x1A1, 252, 248, SLOW);
constexpr MultipathFormat EXPORT_PATHS = makeFormatWithExactReply("remoteMpImportExportPath", 0x1A3, 192, 112, SLOW);
constexpr MultipathFormat IMPORT_PATHS = makeFormatWithExactReply("remoteMpImportExportPath", 0x1A4, 192, 112, SLOW);
constexpr MultipathFormat DRIVER_KIND = makeFormatWithExactReply("RRM_IsHostRendlowEnabled", 0x1A5, 112, 244, QUICK, 4);
constexpr MultipathFormat PORT_INSTANCE =
    makeFormatWithExactReply("RRM_mplGetAdapterDriverDeviceInstance", 0x1A7, 116, 116, SLOW, 4);
constexpr MultipathFormat PORT_NAME = makeFormatWithExactReply("RRM_mplGetAdapterWwn", 0x1A8, 112, 120, SLOW, 4);
constexpr MultipathFormat UDEV_NAME = makeFormatWithMaxReply("RRM_getUdevDeviceName", 0x1A9, 144, 372, SLOW, 4);
constexpr MultipathFormat GET_PARAMETERS = makeFormatWithMaxReply("RRM_mplGetCfgParam", 0x1AA, 112, 1304, SLOW, 4);
constexpr MultipathFormat SET_HEARTBEAT = makeFormatWithMaxReply("RRM_mplSetCfgParam", 0x1AB, 116, 112, SLOW, 4);

// Offsets in the payload of a request. Many requests begin with one or two identifiers, and a record can follow.
constexpr uint32_t FIRST_ID = FIRST_FIELD;
constexpr uint32_t AFTER_FIRST_ID = FIRST_ID + sizeof(mplIdentifier);
constexpr uint32_t AFTER_SECOND_ID = AFTER_FIRST_ID + sizeof(mplIdentifier);

// ---- Counts

// Pass this constant to remoteMpGetCount() in place of a device, to count the routes or paths of the whole host.
constexpr const mplIdentifier* ALL_DEVICES = nullptr;

// Counts routes or paths. `format` says what is counted, for example ROUTE_COUNT.
static RM_STATUS remoteMpGetCount(const HBA_NAME& host, const HBA_NAME& port, int32_t* count,
                                  const mplIdentifier* device, const MultipathFormat& format)
{
    MultipathRequest request(format, host, port);
    // A request for a count of the whole host contains no device: its payload consists only of the word
    // CT_REQUEST_MARK.
    const bool hasDevice = format.request.size > CT_GS3_HEADER_SIZE + FIRST_ID;
    if (hasDevice)
        request.writeRecordAsWords(FIRST_ID, device);
    return request.readReply(FIRST_FIELD, count);
}

RM_STATUS RRM_mplGetRouteListCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return remoteMpGetCount(host, port, count, ALL_DEVICES, ROUTE_COUNT);
}

// Counts the paths that neither the multipath driver nor the operating system uses.
RM_STATUS RRM_mplGetFreePathListCount(HBA_NAME host, HBA_NAME port, int32_t* count)
{
    return remoteMpGetCount(host, port, count, ALL_DEVICES, FREE_PATH_COUNT);
}

// Counts the paths to a storage device: the exported paths if `selector` is 0, and otherwise the free paths.
RM_STATUS RRM_mplGetDevicePathListCount(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* device, int32_t* count,
                                        int32_t selector)
{
    return remoteMpGetCount(host, port, count, device, selector ? DEVICE_FREE_PATH_COUNT : DEVICE_EXPORTED_PATH_COUNT);
}

// ---- Routes

static size_t getPathListSizeInBytes(const mplPathList& list)
{
    return sizeof list + list.pathCount * sizeof(mplPathEntry);
}

// Returns a copy of `format` with a larger request, which has space for `count` paths.
static MultipathFormat makeFormatWithSpaceForPaths(MultipathFormat format, uint32_t count)
{
    format.request.size += count * uint32_t(sizeof(mplPathEntry));
    return format;
}

static RM_STATUS checkPathCount(const mplPathList* list)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    return list->pathCount >= 1 && list->pathCount <= MPL_MAX_PATHS ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA;
}

constexpr uint32_t CONTROL_HEADER_SIZE = offsetof(mplRouteControl, primary);

// Returns the size of a route control record, which says how a route uses its paths. The record ends with one path,
// with a set of paths, or after its header.
static uint32_t getRouteControlSizeForType(uint32_t type)
{
    if (type == MPL_CONTROL_ONE_PATH)
        return CONTROL_HEADER_SIZE + sizeof(mplPrimaryPath);
    return type == MPL_CONTROL_PATH_SET ? sizeof(mplRouteControl) : CONTROL_HEADER_SIZE;
}

// Returns the size of the caller's record, which depends on the type in its first word. The record may not be aligned.
static size_t getRouteControlSize(const mplRouteControl* control)
{
    return control ? getRouteControlSizeForType(loadLe<uint32_t>(control)) : 0;
}

static RM_STATUS changePathsOfRoute(const MultipathFormat& format, const HBA_NAME& host, const HBA_NAME& port,
                                    const mplPathList* list)
{
    if (const RM_STATUS failed = checkPathCount(list))
        return failed;
    return MultipathRequest(makeFormatWithSpaceForPaths(format, list->pathCount), host, port)
        .writeRecordAsWords(FIRST_FIELD, list, getPathListSizeInBytes(*list))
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

// Creates a route, which combines several paths to the same storage device.
RM_STATUS RRM_mplCreateRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list,
                             const _RM_MPL_ROUTE_CONTROL* control)
{
    if (const RM_STATUS failed = checkPathCount(list))
        return failed;
    constexpr uint32_t PATHS = 4, CONTROL = 8196;  // offsets in the payload
    return MultipathRequest(CREATE_ROUTE, host, port)
        .writeRecordAsWords(PATHS, list, getPathListSizeInBytes(*list))
        .writeRecordAsWords(CONTROL, control, getRouteControlSize(control))
        .sendAndReadStatus();
}

RM_STATUS RRM_mplDeleteRoute(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route)
{
    return MultipathRequest(DELETE_ROUTE, host, port).writeRecordAsWords(FIRST_ID, route).sendAndReadStatus();
}

// Reduces the number of paths in the set to the number of slots. RM_mplSetRouteControl() lets callers store any number,
// but other callers use this number as the limit of a loop over the slots. The record may not be aligned.
static void limitPathCountToSlots(mplRouteControl* control)
{
    uint8_t* const pathCount = reinterpret_cast<uint8_t*>(control) + offsetof(mplRouteControl, set.pathCount);
    storeLe(pathCount, std::min<uint32_t>(loadLe<uint32_t>(pathCount), MPL_MAX_PATHS));
}

// Reads how a route uses its paths.
RM_STATUS RRM_mplGetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                 _RM_MPL_ROUTE_CONTROL* control, uint32_t size)
{
    MultipathRequest request(GET_CONTROL, host, port);
    request.markFailedIfNull(control).markFailedUnless(size >= CONTROL_HEADER_SIZE && size <= sizeof *control,
                                                       RM_STATUS_ERROR_BAD_DATA);
    // The first word of the record is its type, which decides the size. The first readReply() sends the request. After
    // a failure, the calls below do nothing.
    uint32_t type = 0;
    request.writeRecordAsWords(FIRST_ID, route).readReply(FIRST_FIELD, &type);
    request.markFailedUnless(getRouteControlSizeForType(type) <= size, RM_STATUS_ERROR_BAD_DATA);
    request.readReply(FIRST_FIELD, control, getRouteControlSizeForType(type));
    if (request.status() == RM_STATUS_OK && type == MPL_CONTROL_PATH_SET)
        limitPathCountToSlots(control);
    return request.status();
}

// Changes how a route uses its paths.
RM_STATUS RRM_mplSetRouteControl(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* route,
                                 const _RM_MPL_ROUTE_CONTROL* control)
{
    return MultipathRequest(SET_CONTROL, host, port)
        .writeRecordAsWords(FIRST_ID, route)
        .writeRecordAsWords(AFTER_FIRST_ID, control, getRouteControlSize(control))
        .sendAndReadStatus();
}

// ---- Paths

// Reads the state and the counters of a path.
RM_STATUS RRM_mplGetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* path,
                               const _RM_MPL_DEVICE_ID* device, _RM_MPL_PATH_STATUS* status)
{
    return MultipathRequest(GET_PATH_STATUS, host, port)
        .writeRecordAsWords(FIRST_ID, path)
        .writeRecordAsWords(AFTER_FIRST_ID, device)
        .readReply(FIRST_FIELD, status);
}

// Enables or disables a path, or resets one of its counters.
RM_STATUS RRM_mplSetPathStatus(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* path,
                               const _RM_MPL_DEVICE_ID* device, const _RM_MPL_PATH_STATUS* status)
{
    return MultipathRequest(SET_PATH_STATUS, host, port)
        .writeRecordAsWords(FIRST_ID, path)
        .writeRecordAsWords(AFTER_FIRST_ID, device)
        .writeRecordAsWords(AFTER_SECOND_ID, status)
        .sendAndReadStatus();
}

RM_STATUS RRM_mplGetPathInfo(HBA_NAME host, HBA_NAME port, const _RM_MPL_DEVICE_ID* path,
                             const _RM_MPL_DEVICE_ID* device, _RM_MPL_PATH_INFO* info)
{
    return MultipathRequest(GET_PATH_INFO, host, port)
        .writeRecordAsWords(FIRST_ID, path)
        .writeRecordAsWords(AFTER_FIRST_ID, device)
        .readReply(FIRST_FIELD, info);
}

// Sends the request to import or to export the paths in the list. `importOrExport` is the format of this request:
// IMPORT_PATHS or EXPORT_PATHS. The two formats differ only in their opcode.
static RM_STATUS remoteMpImportExportPath(const HBA_NAME& host, const HBA_NAME& port, const mplPathList* list,
                                          const MultipathFormat& importOrExport)
{
    constexpr uint32_t MAX_REQUEST_SIZE = 16383;
    constexpr uint32_t LIST = 8;  // offset in the payload
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (list->pathCount > (MAX_REQUEST_SIZE - importOrExport.request.size) / sizeof(mplPathEntry))
        return RM_STATUS_ERROR_BAD_DATA;
    // Even if the list is empty, the request has space for one entry.
    return MultipathRequest(makeFormatWithSpaceForPaths(importOrExport, std::max(list->pathCount, 1u)), host, port)
        .writeRecordAsWords(LIST, list, getPathListSizeInBytes(*list))
        .sendAndReadStatus();
}

// Gives free paths to the operating system, which then uses them without the multipath driver.
RM_STATUS RRM_mplExportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return remoteMpImportExportPath(host, port, list, EXPORT_PATHS);
}

// Takes exported paths away from the operating system, so that the multipath driver can use them.
RM_STATUS RRM_mplImportPaths(HBA_NAME host, HBA_NAME port, const _RM_MPL_PATH_LIST* list)
{
    return remoteMpImportExportPath(host, port, list, IMPORT_PATHS);
}

// ---- The driver and its host

constexpr uint32_t VALUE_AFTER_STATUS = 8;  // offset in the payload of a reply that begins with the driver's status

// Reads the driver's status and a value from the reply. Returns the status. The caller receives the value even if the
// status is an error.
template <typename Value>
static RM_STATUS readStatusAndValue(MultipathRequest& request, Value* value)
{
    request.markFailedIfNull(value);
    if (request.sendAndCheckReplyLength() == RM_STATUS_OK)
        request.readWords(VALUE_AFTER_STATUS, value, sizeof *value / sizeof(uint32_t));
    return request.readDriverStatus();
}

// Reads the number that a driver has given to a port.
RM_STATUS RRM_mplGetAdapterDriverDeviceInstance(HBA_NAME host, HBA_NAME port, int32_t* instance)
{
    // The constructor does not write the port into requests to the multipath driver. But this request needs the port.
    return readStatusAndValue(MultipathRequest(PORT_INSTANCE, host, port).writeRecordAsWords(FIRST_FIELD, &port),
                              instance);
}

// Finds the port to which a driver has given the number `instance`.
RM_STATUS RRM_mplGetAdapterWwn(HBA_NAME host, HBA_NAME port, int32_t instance, HBA_NAME* name)
{
    return readStatusAndValue(MultipathRequest(PORT_NAME, host, port).writeRecordAsWords(FIRST_FIELD, &instance), name);
}

// Reads whether the remote host has a multipath driver, and the version of this driver.
RM_STATUS RRM_IsHostRendlowEnabled(HBA_NAME host, HBA_NAME port, int32_t* enabled, char* version)
{
    constexpr uint32_t VERSION = 12;  // offset in the payload of the reply
    constexpr size_t VERSION_SIZE = 128;
    MultipathRequest request(DRIVER_KIND, host, port);
    request.markFailedUnless(enabled && version);
    if (const RM_STATUS failed = request.sendAndCheckReplyLength())
        return failed;
    // If the driver reports a failure here, readReply() below does nothing, and the version becomes an empty text.
    readStatusAndValue(request, enabled);
    char text[VERSION_SIZE + 1] = {};
    request.readReply(VERSION, text, VERSION_SIZE);
    strcpy(version, text);
    return request.status();
}

// Finds the udev name of a SCSI device, for example a path in /dev/disk/by-id. `device` is the SCSI address, for
// example "2:0:3:1". Texts are also sent as 32-bit words (see MultipathRequest.h).
RM_STATUS RRM_getUdevDeviceName(HBA_NAME host, HBA_NAME port, const char* device, char* udevName)
{
    constexpr uint32_t MIN_LENGTH = 2;                 // of both names, in characters
    constexpr uint32_t MAX_RECEIVED_LENGTH = 249;      // the limit that RmMultipath.h documents
    constexpr uint32_t DEVICE_LENGTH = 4, DEVICE = 8;  // offsets in the payload of the request
    constexpr uint32_t NAME_LENGTH = 8, NAME = 12;     // offsets in the payload of the reply
    constexpr size_t DEVICE_SIZE = 32;
    if (!device || !udevName)
        return RM_STATUS_ERROR_INVALID_ARG;
    char field[DEVICE_SIZE] = {};
    const uint32_t length = uint32_t(strnlen(device, sizeof field));
    if (length < MIN_LENGTH || length == sizeof field)
        return RM_STATUS_ERROR;
    memcpy(field, device, length);
    MultipathRequest request(UDEV_NAME, host, port);
    if (const RM_STATUS failed = request.writeRecordAsWords(DEVICE_LENGTH, &length)
                                     .writeRecordAsWords(DEVICE, field, sizeof field)
                                     .sendAndCheckReplyLength())
        return failed;

    udevName[0] = 0;
    uint32_t received = 0;
    request.readReply(NAME_LENGTH, &received);
    request.markFailedUnless(received >= MIN_LENGTH && received <= MAX_RECEIVED_LENGTH, RM_STATUS_ERROR);
    const size_t size = (size_t(received) + 3) & ~size_t(3);  // rounded up to whole words
    if (request.readReply(NAME, udevName, size) == RM_STATUS_OK)
        storeLe<uint32_t>(udevName + size, 0);  // ends the text
    return request.status();
}

// Reads the parameters of the multipath driver.
RM_STATUS RRM_mplGetCfgParam(HBA_NAME host, HBA_NAME port, _RM_MPL_CFG_PARAM* params, uint32_t* count)
{
    const auto isValidCount = [](uint32_t number) { return number >= 1 && number <= MPL_MAX_CFG_PARAMS; };
    if (!params || !count)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (!isValidCount(*count))
        return RM_STATUS_ERROR;
    constexpr uint32_t COUNT = 8, PARAMETERS = 12;  // offsets in the payload of the reply
    MultipathRequest request(GET_PARAMETERS, host, port);
    uint32_t received = 0;
    request.writeRecordAsWords(FIRST_FIELD, count).readReply(COUNT, &received);  // readReply() sends the request
    request.markFailedUnless(isValidCount(received), RM_STATUS_ERROR)
        .markFailedUnless(received <= *count, MPL_BUFFER_TOO_SMALL);
    if (request.readReply(PARAMETERS, params, received * sizeof *params) == RM_STATUS_OK)
        *count = received;
    return request.status();
}

// Changes the two heartbeat parameters of the multipath driver: "hbeat-interval" (`first`) and "hbeat-fail" (`second`).
RM_STATUS RRM_mplSetCfgParam(HBA_NAME host, HBA_NAME port, uint32_t first, uint32_t second)
{
    if (first > UINT8_MAX || second > UINT8_MAX) {
        // This line contains the name of another function, because texts in the log must not change.
        trace(TRACE_MULTIPATH, "\nRRM_mplGetCfgParam: Bad hbeat intervals passed in = %d and %d.", int(first),
              int(second));
        return RM_STATUS_ERROR;
    }
    constexpr uint32_t FIRST_PARAMETER = 4, SECOND_PARAMETER = 8;  // offsets in the payload
    return MultipathRequest(SET_HEARTBEAT, host, port)
        .writeRecordAsWords(FIRST_PARAMETER, &first)
        .writeRecordAsWords(SECOND_PARAMETER, &second)
        .sendAndReadStatus();
}
