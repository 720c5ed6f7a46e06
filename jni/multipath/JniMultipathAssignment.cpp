// Creates a route to the device that the front end has selected, and adds paths to this route.
#include <charconv>
#include <cstdlib>

#include "RmBindings.h"
#include "common/ProcessWide.h"
#include "jni/multipath/JniMultipath.h"
#include "jni/support/JniSupportFetch.h"

// ---- Persistent bindings. Some platforms identify paths by SCSI addresses, which contain the number of the target.
// This number must not change. So the target needs a persistent binding to its WWPN.

// The codes that a native returns if a path cannot be used because of its binding
enum BindingStatus : jint {
    NOT_BOUND = 140,  // the target of the first path has no binding; 141 for the second path, and 142 for the third
    HAS_OTHER_BINDING = 144,            // the target has a binding, but not to its WWPN
    WWPN_BINDINGS_NOT_SUPPORTED = 145,  // the port of the remote host does not support bindings to WWPNs
};

// Reads the number after a letter, which the text must contain. If no digits follow the letter, the number is 0.
// Returns false if the number is greater than `maxNumber`.
static bool parseNumberAfter(char letter, std::string_view text, uint32_t maxNumber, uint32_t* number)
{
    uint32_t read = 0;
    const std::errc error = std::from_chars(text.data() + text.find(letter) + 1, text.data() + text.size(), read).ec;
    if (error == std::errc::result_out_of_range || read > maxNumber)
        return false;
    *number = read;
    return true;
}

// Reads the numbers of adapter and target from a text such as "frfc0t5d1". Returns 0, or 1 if the text is invalid.
static int parseRoutePath(std::string_view text, uint32_t* adapter, uint32_t* target)
{
    constexpr size_t MIN_LENGTH = 6, MAX_LENGTH = 32;
    constexpr uint32_t MAX_ADAPTER = 256, MAX_TARGET = 2048;
    if (text.size() < MIN_LENGTH || text.size() > MAX_LENGTH || text.find('c') == text.npos ||
        text.find('t') == text.npos)
        return 1;
    const bool isValid =
        parseNumberAfter('c', text, MAX_ADAPTER, adapter) && parseNumberAfter('t', text, MAX_TARGET, target);
    return isValid ? 0 : 1;
}

// Returns RM_STATUS_OK if the target is bound to its WWPN, HAS_OTHER_BINDING if it has another binding, and
// `notBoundStatus` if it has no binding. Returns RM_STATUS_ERROR_BUFFER_ALLOC if the bindings cannot be read.
static jint checkBindingToWwpn(const HBA_NAME& host, const HBA_NAME& port, uint32_t target, jint notBoundStatus)
try {
    const auto bindings =
        fetchList(&RM_BindingList::entries,
                  {.firstCapacity = 16, .retryCodes = {RM_STATUS_ERROR_MORE_DATA, RM_STATUS_ERROR_BUFFER_TOO_SMALL}},
                  [&](RM_BindingList* list) { return RM_GetPersistentBinding(host, port, BINDINGS_CURRENT, list); });
    if (bindings.status) {
        printToStdout("\nverifyPathPersistentBinding: Error: bad status back from RM_GetPersistentBinding = %x.\n",
                      bindings.status);
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    }
    const auto binding = std::ranges::find(bindings.entries, target, &RM_NodeInfoEntry::targetID);
    if (binding == bindings.entries.end())
        return notBoundStatus;
    return binding->Type == NODE_BY_WWPN ? jint{RM_STATUS_OK} : HAS_OTHER_BINDING;
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_BUFFER_ALLOC;
}

// Checks that the target of a path is bound to its WWPN. Otherwise the number of the target in `text` could later
// belong to another target. Returns RM_STATUS_OK, or the code that the native must return.
//
// `pathIndex` is the position of the path if a native receives several paths.
static jint verifyPathPersistentBinding(const RendlowDriver& driver, std::string_view text, int pathIndex)
{
    constexpr uint32_t MAX_ADAPTER = 128, MAX_TARGET = 1024;
    uint32_t adapter = 0, target = 0;
    if (parseRoutePath(text, &adapter, &target) || adapter > MAX_ADAPTER || target > MAX_TARGET)
        return RM_STATUS_ERROR;
    HBA_NAME port{};
    if (driver.call(RM_mplGetAdapterWwn, int32_t(adapter), &port) != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    int32_t support = 0;
    if (RM_GetBindingSupport(driver.host(), port, BINDINGS_CURRENT, &support) != RM_STATUS_OK ||
        !(support & BIND_TO_WWPN))
        return WWPN_BINDINGS_NOT_SUPPORTED;
    // If the target has no binding, the front end expects 141 for the second path, and 142 for the third path. For all
    // other paths, it expects NOT_BOUND (140).
    const bool hasOwnCode = pathIndex == 1 || pathIndex == 2;
    const jint notBoundStatus = NOT_BOUND + (hasOwnCode ? pathIndex : 0);
    return checkBindingToWwpn(driver.host(), port, target, notBoundStatus);
}

// Throws a JavaFailure, which ends the native method, if the target of the path is not bound to its WWPN. `operation`
// appears in the message.
static void throwIfTargetNotBoundToWwpn(const RendlowDriver& driver, const std::string& path, const char* operation)
{
    constexpr int FIRST_PATH = 0;  // the natives of this file receive only one path
    if (const jint failure = verifyPathPersistentBinding(driver, path, FIRST_PATH)) {
        printToStdout("\n%s: Error: bad status back from verifyPathPersistentBinding = %x.\n", operation, failure);
        throw JavaFailure{failure};
    }
}

// ---- Moving paths

namespace {

struct Moves {
    std::mutex gate;  // waitForPathMovesAndLock() holds this mutex while it waits, so that no new move begins
    std::shared_mutex inProgress;  // each move holds this mutex in shared mode until it has finished
};

constinit ProcessWide<Moves, AfterFork::Recreate> gMoves;

// A move needs a shared lock. A unique lock waits until all moves have finished, and prevents new moves.
template <typename Lock>
Lock acquirePathMoveLock()
{
    // A thread that waits for its unique lock holds `gate`. So no new move can begin in the meantime.
    const std::lock_guard gate(gMoves.get().gate);
    return Lock(gMoves.get().inProgress);
}

}  // namespace

PathMove::PathMove() : m_lock(acquirePathMoveLock<std::shared_lock<std::shared_mutex>>())
{
    // Let exit() wait until all moves have finished. The lambda runs before the network connections are closed, which
    // the moves need, because exit() calls functions in the reverse order of their registration. release() leaves the
    // mutex locked, so that no further move can begin.
    //
    // The static variable registers the lambda only once.
    [[maybe_unused]] static const int isRegistered = atexit([] { waitForPathMovesAndLock().release(); });
}

// acquirePathMoveLock() returns a unique lock here. Such a lock waits until all moves have finished.
std::unique_lock<std::shared_mutex> PathMove::waitForPathMovesAndLock()
{
    return acquirePathMoveLock<std::unique_lock<std::shared_mutex>>();
}

// Reads the free paths to a device. Returns an empty list if they cannot be read.
static Paths readFreePathsToDevice(const RendlowDriver& driver, const mplIdentifier& device)
try {
    const uint32_t count = driver.countPaths(device, RendlowDriver::FREE, RETURN_ERROR);
    return driver.readPathsToDevice(device, RendlowDriver::FREE, count, RETURN_ERROR);
} catch (const JavaFailure&) {
    return {};
}

// After a native method has failed to move `paths`, exports those that are free now. `primaryOfNewRoute` is null unless
// the native wanted to create a route.
void exportPathsToHostAfterFailedMove(const RendlowDriver& driver, const mplIdentifier& device, Paths paths,
                                      const mplPathEntry* primaryOfNewRoute)
{
    // Each path belongs to a route, or is exported, or is free. The remote host cannot use free paths. So find the
    // paths that are free now, and export them.
    const Paths freePaths = readFreePathsToDevice(driver, device);
    const auto isNotFree = [&](const mplPathEntry& path) { return !findPath(freePaths, mpFormatDevId(path.pathId)); };
    // The primary path of a new route is only free if the paths have been imported, but the route has not been created.
    // Otherwise there is nothing to export.
    if (primaryOfNewRoute && isNotFree(*primaryOfNewRoute))
        return;
    std::erase_if(paths, isNotFree);  // if one path in a list cannot be exported, the driver exports none of them
    if (!paths.empty())
        driver.call(RM_mplExportPaths, PathList(device, paths));
}

// ---- A new route

// Creates a route from the paths, but at most from MPL_MAX_PATHS. The other paths remain free: if they were exported,
// the operating system would see the disk twice. The path with the index `primary` becomes the primary path. The route
// has the same name as this path.
static RM_STATUS createMultipathRoute(const RendlowDriver& driver, Paths paths, size_t primary)
{
    constexpr uint8_t INITIAL_OPTIONS = 0x01 | 0x02;  // the multipath driver defines their meaning
    constexpr uint32_t CONTROL_SIZE = offsetof(mplRouteControl, primary) + sizeof(mplPrimaryPath);
    // The primary path must be the first one. If it already is, its flags stay as the driver has reported them.
    if (primary != 0) {
        std::swap(paths[0], paths[primary]);
        paths[0].pathFlags |= MPL_PATH_PRIMARY;
        paths[primary].pathFlags &= ~MPL_PATH_PRIMARY;
    }
    paths.resize(std::min<size_t>(paths.size(), MPL_MAX_PATHS));
    const mplRouteControl control = {.controlType = MPL_CONTROL_ONE_PATH,
                                     .optionBits = INITIAL_OPTIONS,
                                     // RM_mplCreateRoute() expects these two numbers in the reserved fields.
                                     .reserved = {CONTROL_SIZE, uint32_t(paths.size())},
                                     .primary = {paths[0].pathId, paths[0].validationId}};
    const RM_STATUS failed = driver.call(RM_mplCreateRoute, PathList(paths[0].pathId, paths), &control);
    if (failed)
        printToStdout("\nCreateRoute: Error: back from RM_mplCreateRoute; status = %d.\n", failed);
    return failed;
}

static constexpr FailureAction ON_COUNT_FAILURE = {
    USE_CALL_STATUS, "\nCreateRoute: Error: Unable to get count of exported paths; status = %x.\n"};
static constexpr FailureAction ON_LIST_FAILURE = {
    .noMemoryMessage = "\nCreateRoute: ZOZIRO_mplGetPathList: malloc error on exclusion path list; # paths = %d.\n"};

// Creates a route to the selected device from its exported paths. The path that Java passes becomes the primary path.
jint Java_RmApiJni_JniMpCreateRoute(JNIEnv* env, jobject, jbyteArray port, jint bindingsToCheck, jbyteArray pathArg,
                                    jint pathLength)
{
    return runNative(env, {.noMemoryCode = NO_PATH_MEMORY_STATUS}, [&](Java& java) -> jint {
        const RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);

        // With SCSI addresses, the text of a path contains the number of the target. This number must not change, so
        // the target needs a binding.
        const bool mustCheckBinding = bindingsToCheck >= 1;  // the exact number has no effect
        if (driver.readPlatformType() == PLATFORM_SCSI_ADDRESSES && mustCheckBinding)
            throwIfTargetNotBoundToWwpn(driver, text, "CreateRoute");
        const uint32_t count = driver.countPaths(driver.selectedDevice(), RendlowDriver::EXPORTED, ON_COUNT_FAILURE);
        Paths paths =
            driver.readPathsToDevice(driver.selectedDevice(), RendlowDriver::EXPORTED, count, ON_LIST_FAILURE);
        mpFilterPathList(paths);  // removes invalid paths
        // Java can also pass only the beginning of a path's text.
        const mplPathEntry* primary = findPathByPrefix(paths, text);
        if (!primary) {
            printToStdout("\nCreateRoute: Error: path %s not available for this target.\n", text.c_str());
            return RM_STATUS_ERROR;
        }
        // A route can only be created from free paths. So import the exported paths first: the operating system of the
        // remote host then no longer uses them, and they are free.
        const PathMove delaysProcessEnd;  // the process must not end while the paths are free
        if (const RM_STATUS failed = driver.call(RM_mplImportPaths, PathList(driver.selectedDevice(), paths))) {
            exportPathsToHostAfterFailedMove(driver, driver.selectedDevice(), paths, primary);
            return RM_STATUS_ERROR;
        }
        const RM_STATUS status = createMultipathRoute(driver, paths, size_t(primary - paths.data()));
        if (status != RM_STATUS_OK)
            exportPathsToHostAfterFailedMove(driver, driver.selectedDevice(), paths, primary);
        return status;
    });
}

// ---- Adding a path to a route

namespace {

struct ExtendableRoute {
    mplIdentifier name, device;
    Paths paths;
};

}  // namespace

// Finds the route whose first path leads to the selected device. If there is no such route, or if the route is full,
// the function throws a JavaFailure, and the native returns RM_STATUS_ERROR.
static ExtendableRoute findRouteOfSelectedDevice(const RendlowDriver& driver)
{
    for (const mplRouteEntry& route : driver.readMultipathRoutesOrThrow()) {
        Paths paths = driver.readPathsOfRoute(route).paths;
        mpFilterPathList(paths);  // removes invalid paths
        if (paths.empty() || mpFormatDevId(paths[0].validationId) != driver.selectedDeviceText())
            continue;
        if (paths.size() == MPL_MAX_PATHS)
            break;  // the route is full
        return {route.routeId, paths[0].validationId, paths};
    }
    throw JavaFailure{RM_STATUS_ERROR};
}

// Imports an exported path, which is then free. Returns the argument for RM_mplAddPathListToRoute(), or nothing if the
// import has failed. Both the list and its path must contain the device of the route.
static std::optional<PathList> importPathFromHost(const RendlowDriver& driver, const ExtendableRoute& route,
                                                  mplPathEntry path)
{
    if (driver.call(RM_mplImportPaths, PathList(route.device, {path})) != RM_STATUS_OK)
        return std::nullopt;
    path.validationId = route.device;
    return PathList(route.device, {path});
}

// Returns the argument for RM_mplAddPathListToRoute() to add a free path, or nothing if there is no such path. If
// `isCompleteText` is false, `text` can also be the beginning of a path's text.
static std::optional<PathList> findFreePathToAdd(const RendlowDriver& driver, const ExtendableRoute& route,
                                                 const std::string& text, bool isCompleteText)
{
    const uint32_t count = driver.countPaths(route.device, RendlowDriver::FREE, RETURN_CALL_STATUS);
    if (count == 0)
        return std::nullopt;
    const Paths paths = driver.readPathsToDevice(route.device, RendlowDriver::FREE, count, RETURN_CALL_STATUS);
    constexpr size_t MAX_LENGTH = 63;  // longer texts are not found; those of normal paths are shorter
    if (text.size() > MAX_LENGTH)
        return std::nullopt;
    const mplPathEntry* path = isCompleteText ? findPath(paths, text) : findPathByPrefix(paths, text);
    // The documentation of RM_mplAddPathListToRoute() requires the identifier of the route here.
    return path ? std::optional(PathList(route.name, {*path})) : std::nullopt;
}

static RM_STATUS addPathToRoute(const RendlowDriver& driver, const ExtendableRoute& route, const std::string& text)
{
    const uint32_t count = driver.countPaths(route.device, RendlowDriver::EXPORTED, RETURN_CALL_STATUS);
    Paths exported = driver.readPathsToDevice(route.device, RendlowDriver::EXPORTED, count, RETURN_ERROR);
    // Java can pass only the beginning of a path's text. The native then adds the first free path that matches. But if
    // a path has exactly this text, even an invalid path, no other path may be added: "...:lun:1" is also the beginning
    // of "...:lun:12".
    const bool isCompleteText = findPath(exported, text) || findPath(route.paths, text);

    mpFilterPathList(exported);  // removes invalid paths, which cannot be added
    const mplPathEntry* const exportedPath = findPath(exported, text);
    const PathMove delaysProcessEnd;  // the process must not end while the path is free
    std::optional<PathList> pathToAdd = exportedPath ? importPathFromHost(driver, route, *exportedPath) : std::nullopt;
    // The path can also be free. This is even possible after a failed import, if only the reply to the request was
    // lost.
    if (!pathToAdd)
        pathToAdd = findFreePathToAdd(driver, route, text, isCompleteText);
    if (!pathToAdd)
        return RM_STATUS_ERROR;
    const RM_STATUS status = driver.call(RM_mplAddPathListToRoute, *pathToAdd);
    if (exportedPath && status != RM_STATUS_OK)
        exportPathsToHostAfterFailedMove(driver, route.device, {*exportedPath});
    return status;
}

// Adds a path to the route of the selected device.
jint Java_RmApiJni_JniMpAddPathToRoute(JNIEnv* env, jobject, jbyteArray port, jbyteArray pathArg, jint pathLength)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        const RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);

        // With SCSI addresses, the text of a path contains the number of the target. This number must not change, so
        // the target needs a binding.
        if (driver.readPlatformType() == PLATFORM_SCSI_ADDRESSES)
            throwIfTargetNotBoundToWwpn(driver, text, "AddPathToRoute");
        return addPathToRoute(driver, findRouteOfSelectedDevice(driver), text);
    });
}
