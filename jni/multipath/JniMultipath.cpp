// Stores the host and the device that the front end has selected, and reads lists from the multipath driver
// of the selected host.
#include "jni/multipath/JniMultipath.h"

#include <mutex>

#include "jni/support/JniSupportFetch.h"

std::string readTextArgument(Java& java, jbyteArray bytes, jint length, jint limit)
{
    java.throwIfNull(bytes);
    if (length < 0 || length > limit)
        throw JavaFailure{RM_STATUS_ERROR};
    return java.readText(bytes, length).c_str();  // copies the text up to its first NUL
}

void FailureAction::printMessageAndThrow(RM_STATUS status) const
{
    if (message)
        printToStdout(message, status);
    if (code != USE_CALL_STATUS)
        throw JavaFailure{code};
    // If the call has succeeded, but its result cannot be used, RM_STATUS_OK must not be returned.
    throw JavaFailure{jint(status ? status : RM_STATUS_ERROR)};
}

// ---- The selection of the front end

namespace {

// The host and the device that the front end has selected. All natives share this selection.
struct SharedSelection {
    std::mutex lock;  // guards `selection`
    Selection selection;
};

// The object is never destroyed, because Java threads can still use it after the static objects of this
// library have been destroyed.
SharedSelection& getSharedSelection()
{
    static auto& shared = *new SharedSelection;
    return shared;
}

}  // namespace

RendlowDriver::RendlowDriver(const HBA_NAME& port) : m_port(port)
{
    SharedSelection& shared = getSharedSelection();
    const std::lock_guard guard(shared.lock);
    // This native works with a copy of the selection. So it keeps its host and device, even if another thread changes
    // the selection.
    m_selection = shared.selection;
}

RendlowDriver::RendlowDriver(const PortAddress& address) : m_port(address.port)
{
    SharedSelection& shared = getSharedSelection();
    const std::lock_guard guard(shared.lock);
    // Select the host for this call from Java, and for later calls.
    shared.selection.gProxyAddr = address.host;
    m_selection = shared.selection;
}

// Stores the device for the running native, and for later calls from Java. The multipath driver calls the identifier of
// a device its validation ID.
void RendlowDriver::selectDevice(const mplIdentifier& device)
{
    m_selection.gValidationId = device;
    m_selection.gValidationIdString = mpFormatDevId(device);
    SharedSelection& shared = getSharedSelection();
    const std::lock_guard guard(shared.lock);
    shared.selection.gValidationIdString = m_selection.gValidationIdString;
    shared.selection.gValidationId = device;
}

void RendlowDriver::selectDeviceByText(const std::string& text)
{
    // The front end can also pass a path, which does not select a device. A path such as "hba:<16 digits>:tgt:<16
    // digits>:lun:7" has 46 characters before the number of its LUN.
    constexpr size_t MIN_PATH_LENGTH = 47, MAX_PATH_LENGTH = 50;
    if (text.size() >= MIN_PATH_LENGTH && text.size() <= MAX_PATH_LENGTH)
        return;
    // Store the text twice: in m_selection for the native method that is running, and in the shared selection for later
    // calls from Java.
    m_selection.gValidationIdString = text;
    SharedSelection& shared = getSharedSelection();
    const std::lock_guard guard(shared.lock);
    shared.selection.gValidationIdString = text;
}

// ---- Reading

constexpr const char* NO_MESSAGE = nullptr;
// Passed in place of a device, to list all free paths or all exported paths.
constexpr const mplIdentifier& ALL_DEVICES = mplNullIdentifier;

// The driver returns this status if the buffer is too small for a list of exported paths.
constexpr RM_STATUS BUFFER_TOO_SMALL = RM_STATUS_ERROR_NOT_SUPPORTED;

// Returns a value of PlatformType, which says how the driver identifies paths. RM_IsHostRendlowEnabled() reports this
// type together with the version of the driver.
int32_t RendlowDriver::readPlatformType(const FailureAction& onFailure) const
{
    int32_t type = 0;
    char version[256];  // RM_IsHostRendlowEnabled() fills this buffer, but no native needs the version
    if (const RM_STATUS failed = RM_IsHostRendlowEnabled(host(), port(), &type, version))
        onFailure.printMessageAndThrow(failed);
    return type;
}

// Calls a function that counts entries, and returns the number. Ends the native if the call fails, or if the number is
// negative or above MAX_DRIVER_ENTRIES.
static uint32_t readEntryCount(Callback<RM_STATUS(int32_t*)> countEntries, const FailureAction& onFailure)
{
    int32_t count = 0;
    const RM_STATUS failed = countEntries(&count);
    // If only the number is invalid, `failed` is RM_STATUS_OK. The native then returns RM_STATUS_ERROR to Java.
    if (failed || uint32_t(count) > MAX_DRIVER_ENTRIES)
        onFailure.printMessageAndThrow(failed);
    return uint32_t(count);
}

// Reads a list into a buffer for `capacity` entries. Without retry codes, fetchList() never makes a second call.
template <typename List, typename Entries, typename Read>
static auto readListWithOneCall(Entries List::*entries, size_t countOffset, uint32_t capacity,
                                const char* noMemoryMessage, const Read& read)
try {
    return fetchList(entries, {.firstCapacity = capacity, .retryCodes = {}, .countOffset = countOffset}, read);
} catch (const std::bad_alloc&) {
    if (noMemoryMessage)
        printToStdout(noMemoryMessage, int(capacity));
    throw;
}

// Reads a list of paths. `owner` is the route or the device to which the paths belong, or ALL_DEVICES.
static auto fetchPathList(const mplIdentifier& owner, uint32_t capacity, const char* noMemoryMessage,
                          Callback<RM_STATUS(mplPathList*)> read)
{
    return readListWithOneCall(&mplPathList::entries, offsetof(mplPathList, pathCount), capacity, noMemoryMessage,
                               [&](mplPathList* list) {
                                   list->routeId = owner;
                                   return read(list);
                               });
}

// Like fetchPathList(), but returns only the status and a copy of the paths.
static PathsResult readPaths(const mplIdentifier& owner, uint32_t capacity, const char* noMemoryMessage,
                             Callback<RM_STATUS(mplPathList*)> read)
{
    const auto list = fetchPathList(owner, capacity, noMemoryMessage, read);
    return {list.status, {list.entries.begin(), list.entries.end()}};
}

// Returns the paths in `result`. If `result` contains a failure, throws a JavaFailure, which ends the native method.
static Paths getPathsOrThrow(PathsResult result, const FailureAction& onFailure)
{
    if (result.status)
        onFailure.printMessageAndThrow(result.status);
    return std::move(result.paths);
}

std::optional<Routes> RendlowDriver::readMultipathRoutes(const FailureAction& onCountFailure,
                                                         const FailureAction& onListFailure) const
{
    const uint32_t count =
        readEntryCount([&](int32_t* number) { return call(RM_mplGetRouteListCount, number); }, onCountFailure);
    if (count == 0)
        return std::nullopt;  // the host has no routes
    const auto read = readListWithOneCall(&mplRouteList::entries, offsetof(mplRouteList, routeCount), count,
                                          onListFailure.noMemoryMessage,
                                          [&](mplRouteList* list) { return call(RM_mplGetRouteList, list); });
    if (read.status)
        onListFailure.printMessageAndThrow(read.status);
    return Routes(read.entries.begin(), read.entries.end());
}

Routes RendlowDriver::readMultipathRoutesOrThrow(const FailureAction& onCountFailure,
                                                 const FailureAction& onListFailure,
                                                 const FailureAction& onNoRoutes) const
{
    std::optional<Routes> routes = readMultipathRoutes(onCountFailure, onListFailure);
    if (!routes)  // the driver has no routes
        onNoRoutes.printMessageAndThrow();
    return std::move(*routes);
}

PathsResult RendlowDriver::readPathsOfRoute(const mplRouteEntry& route, const char* noMemoryMessage) const
{
    return readPaths(route.routeId, MPL_MAX_PATHS, noMemoryMessage,
                     [&](mplPathList* list) { return call(RM_mplGetPathList, list); });
}

Paths RendlowDriver::readValidPathsOrThrow(const mplRouteEntry& route, const FailureAction& onFailure) const
{
    Paths paths = getPathsOrThrow(readPathsOfRoute(route, onFailure.noMemoryMessage), onFailure);
    mpFilterPathList(paths);  // removes invalid paths
    if (paths.empty())
        onFailure.printMessageAndThrow();
    return paths;
}

Paths RendlowDriver::readFreePaths() const
{
    const uint32_t capacity =
        readEntryCount([&](int32_t* number) { return call(RM_mplGetFreePathListCount, number); }, RETURN_ERROR);
    if (capacity == 0)
        return {};
    const auto read = [&](mplPathList* list) { return call(RM_mplGetFreePathList, list); };
    return getPathsOrThrow(readPaths(ALL_DEVICES, capacity, NO_MESSAGE, read), RETURN_ERROR);
}

PathsResult RendlowDriver::readExportedPaths(uint32_t maxCount) const
{
    constexpr uint32_t ONE_PATH = 1;
    return countAndReadExportedPaths(ONE_PATH, maxCount);
}

PathsResult RendlowDriver::readExportedPathsForSearch() const
{
    constexpr uint32_t NO_PATHS = 0;
    return countAndReadExportedPaths(NO_PATHS, UINT32_MAX);
}

PathsResult RendlowDriver::countAndReadExportedPaths(uint32_t firstCapacity, uint32_t maxCount) const
{
    const auto read = [&](mplPathList* list) { return call(RM_mplGetExportedPaths, list); };
    // The first call only finds out the number of paths. So it may fail because its buffer is too small.
    const auto firstRead = fetchPathList(ALL_DEVICES, firstCapacity, NO_MESSAGE, read);
    const uint32_t count = firstRead.list->pathCount;
    const bool isCounted = firstRead.status == RM_STATUS_OK || firstRead.status == BUFFER_TOO_SMALL;
    if (!isCounted || count > maxCount)
        return {firstRead.status};  // this is BUFFER_TOO_SMALL if there are more than `maxCount` paths
    return count == 0 ? PathsResult{} : readPaths(ALL_DEVICES, count, NO_MESSAGE, read);
}

uint32_t RendlowDriver::countPaths(const mplIdentifier& device, DevicePaths which, const FailureAction& onFailure) const
{
    return readEntryCount([&](int32_t* number) { return call(RM_mplGetDevicePathListCount, &device, number, which); },
                          onFailure);
}

Paths RendlowDriver::readPathsToDevice(const mplIdentifier& device, DevicePaths which, uint32_t count,
                                       const FailureAction& onFailure) const
{
    // readPaths() stores `device` in the list, before it calls this function.
    const auto read = [&](mplPathList* list) { return call(RM_mplGetDevicePathList, list, which); };
    return getPathsOrThrow(readPaths(device, count, onFailure.noMemoryMessage, read), onFailure);
}
