// Giving paths to the chosen device's route, or to a new one.
#include <charconv>
#include <cstdlib>

#include "RmBindings.h"
#include "common/ProcessWide.h"
#include "jni/multipath/JniMultipath.h"
#include "jni/support/JniSupportRoom.h"

// ---- Where paths are named by numbers, a target must keep its number: it has to be bound by its port name.

enum BindingRefusal : jint {
    NOT_BOUND = 140,  // and the two behind it, for a second and third path
    NOT_BOUND_BY_PORT_NAME = 144,
    NO_BINDING_BY_PORT_NAME = 145,
};

static bool readNumberBehind(char letter, std::string_view text, uint32_t most, uint32_t* number)
{
    uint32_t read = 0;  // also without digits
    const std::errc error = std::from_chars(text.data() + text.find(letter) + 1, text.data() + text.size(), read).ec;
    if (error == std::errc::result_out_of_range || read > most)
        return false;
    *number = read;
    return true;
}

// As in "frfc0t5d1". 0, or 1.
static int parseRoutePath(std::string_view text, uint32_t* adapter, uint32_t* target)
{
    constexpr size_t SHORTEST = 6, LONGEST = 32;
    constexpr uint32_t MOST_ADAPTERS = 256, MOST_TARGETS = 2048;
    if (text.size() < SHORTEST || text.size() > LONGEST || text.find('c') == text.npos || text.find('t') == text.npos)
        return 1;
    return !readNumberBehind('c', text, MOST_ADAPTERS, adapter) || !readNumberBehind('t', text, MOST_TARGETS, target);
}

static jint checkBinding(const HBA_NAME& host, const HBA_NAME& port, uint32_t target, jint notBound)
try {
    const auto bindings =
        fetchList(&RM_BindingList::entries,
                  {.first = 16, .retryCodes = {RM_STATUS_ERROR_MORE_DATA, RM_STATUS_ERROR_BUFFER_TOO_SMALL}},
                  [&](RM_BindingList* list) { return RM_GetPersistentBinding(host, port, BINDINGS_CURRENT, list); });
    if (bindings.status) {
        jniPrint("\nverifyPathPersistentBinding: Error: bad status back from RM_GetPersistentBinding = %x.\n",
                 bindings.status);
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    }
    const auto binding = std::ranges::find(bindings.entries, target, &RM_NodeInfoEntry::targetID);
    if (binding == bindings.entries.end())
        return notBound;
    return binding->Type == NODE_BY_WWPN ? jint{RM_STATUS_OK} : NOT_BOUND_BY_PORT_NAME;
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_BUFFER_ALLOC;
}

static jint verifyPathPersistentBinding(const RendlowDriver& driver, std::string_view text, int pathIndex)
{
    constexpr uint32_t MOST_ADAPTERS = 128, MOST_TARGETS = 1024;
    uint32_t adapter = 0, target = 0;
    if (parseRoutePath(text, &adapter, &target) || adapter > MOST_ADAPTERS || target > MOST_TARGETS)
        return RM_STATUS_ERROR;
    HBA_NAME port{};
    if (driver.call(RM_mplGetAdapterWwn, int32_t(adapter), &port) != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    int32_t support = 0;
    if (RM_GetBindingSupport(driver.host(), port, BINDINGS_CURRENT, &support) != RM_STATUS_OK ||
        !(support & BIND_TO_WWPN))
        return NO_BINDING_BY_PORT_NAME;
    return checkBinding(driver.host(), port, target, NOT_BOUND + (pathIndex == 1 || pathIndex == 2 ? pathIndex : 0));
}

static void requireBinding(const RendlowDriver& driver, const std::string& path, const char* operation)
{
    if (const jint refused = verifyPathPersistentBinding(driver, path, 0)) {
        jniPrint("\n%s: Error: bad status back from verifyPathPersistentBinding = %x.\n", operation, refused);
        throw JavaFailure{refused};
    }
}

// ---- Moves of paths

namespace {

struct Moves {
    std::mutex gate;  // while an end waits, none begins
    std::shared_mutex underWay;
};

constinit ProcessWide<Moves, AfterFork::Recreate> gMoves;

template <typename Lock>
Lock lockMoves()
{
    const std::lock_guard gate(gMoves.get().gate);
    return Lock(gMoves.get().underWay);
}

}  // namespace

PathMove::PathMove() : m_lock(lockMoves<decltype(m_lock)>())
{
    // Registered this late, it runs before what the requests need is taken down.
    [[maybe_unused]] static const int waitsAtExit = atexit([] { waitForAllAndLock().release(); });
}

std::unique_lock<std::shared_mutex> PathMove::waitForAllAndLock()
{
    return lockMoves<std::unique_lock<std::shared_mutex>>();
}

static Paths freePathsOf(const RendlowDriver& driver, const mplIdentifier& device)
try {
    const uint32_t count = driver.countPaths(device, RendlowDriver::FREE, {});
    return driver.readDevicePaths(device, RendlowDriver::FREE, count, {});
} catch (const JavaFailure&) {
    return {};
}

void exportPathsAfterFailedMove(const RendlowDriver& driver, const mplIdentifier& device, Paths paths,
                                const mplPathEntry* chosen)
{
    const Paths free = freePathsOf(driver, device);
    const auto isTaken = [&](const mplPathEntry& path) { return !findPath(free, mpFormatDevId(path.pathId)); };
    if (chosen && isTaken(*chosen))
        return;
    std::erase_if(paths, isTaken);  // the driver exports all of a list or none
    if (!paths.empty())
        driver.call(RM_mplExportPaths, PathList(device, paths));
}

// ---- A new route

// It is named after its first path, which is the primary one.
static RM_STATUS createRoute(const RendlowDriver& driver, Paths paths, size_t first)
{
    constexpr uint8_t FIRST_OPTIONS = 0x01 | 0x02;
    constexpr uint32_t CONTROL_SIZE = offsetof(mplRouteControl, primary) + sizeof(mplPrimaryPath);
    if (first != 0) {
        std::swap(paths[0], paths[first]);
        paths[0].pathFlags |= MPL_PATH_PRIMARY;
        paths[first].pathFlags &= ~MPL_PATH_PRIMARY;
    }
    paths.resize(std::min<size_t>(paths.size(), MPL_MAX_PATHS));
    const mplRouteControl control = {.controlType = MPL_CONTROL_ONE_PATH,
                                     .optionBits = FIRST_OPTIONS,
                                     .reserved = {CONTROL_SIZE, uint32_t(paths.size())},
                                     .primary = {paths[0].pathId, paths[0].validationId}};
    const RM_STATUS failed = driver.call(RM_mplCreateRoute, PathList(paths[0].pathId, paths), &control);
    if (failed)
        jniPrint("\nCreateRoute: Error: back from RM_mplCreateRoute; status = %d.\n", failed);
    return failed;
}

jint Java_RmApiJni_JniMpCreateRoute(JNIEnv* env, jobject, jbyteArray port, jint slotsToCheck, jbyteArray pathArg,
                                    jint pathLength)
{
    return runNative(env, {.noMemoryCode = NO_PATH_MEMORY_STATUS}, [&](Java& java) -> jint {
        constexpr FailureAction NO_COUNT = {
            USE_CALL_STATUS, "\nCreateRoute: Error: Unable to get count of exported paths; status = %x.\n"};
        constexpr FailureAction NO_LIST = {
            .noMemoryMessage =
                "\nCreateRoute: ZOZIRO_mplGetPathList: malloc error on exclusion path list; # paths = %d.\n"};
        const RendlowDriver driver(java.name(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);

        if (driver.readPlatformType() == PLATFORM_SCSI_ADDRESSES && slotsToCheck >= 1)
            requireBinding(driver, text, "CreateRoute");
        const uint32_t count = driver.countPaths(driver.device(), RendlowDriver::EXPORTED, NO_COUNT);
        Paths paths = driver.readDevicePaths(driver.device(), RendlowDriver::EXPORTED, count, NO_LIST);
        mpFilterPathList(paths);
        const mplPathEntry* first = findPathByPrefix(paths, text);
        if (!first) {
            jniPrint("\nCreateRoute: Error: path %s not available for this target.\n", text.c_str());
            return RM_STATUS_ERROR;
        }
        const PathMove move;
        if (const RM_STATUS failed = driver.call(RM_mplImportPaths, PathList(driver.device(), paths))) {
            exportPathsAfterFailedMove(driver, driver.device(), paths, first);
            return RM_STATUS_ERROR;
        }
        const RM_STATUS status = createRoute(driver, paths, size_t(first - paths.data()));
        if (status != RM_STATUS_OK)
            exportPathsAfterFailedMove(driver, driver.device(), paths, first);
        return status;
    });
}

// ---- One more path

namespace {

struct RouteWithRoom {
    mplIdentifier name, device;
    Paths paths;
};

}  // namespace

// Here it is a route's first path that tells its device.
static RouteWithRoom routeOfChosenDevice(const RendlowDriver& driver)
{
    for (const mplRouteEntry& route : driver.readRoutesOrFail()) {
        Paths paths = driver.readRoutePaths(route).paths;
        mpFilterPathList(paths);
        if (paths.empty() || mpFormatDevId(paths[0].validationId) != driver.key())
            continue;
        if (paths.size() == MPL_MAX_PATHS)
            break;
        return {route.routeId, paths[0].validationId, paths};
    }
    throw JavaFailure{RM_STATUS_ERROR};
}

// An exported path is imported first, and then goes to the route under the name of its device.
static std::optional<PathList> importedPath(const RendlowDriver& driver, const RouteWithRoom& route, mplPathEntry path)
{
    if (driver.call(RM_mplImportPaths, PathList(route.device, {path})) != RM_STATUS_OK)
        return std::nullopt;
    path.validationId = route.device;
    return PathList(route.device, {path});
}

// A free one goes there under the route's own name.
static std::optional<PathList> freePath(const RendlowDriver& driver, const RouteWithRoom& route,
                                        const std::string& text, decltype(findPath)* find)
{
    constexpr size_t LONGEST = 63;
    const uint32_t count = driver.countPaths(route.device, RendlowDriver::FREE, {USE_CALL_STATUS});
    if (count == 0)
        return std::nullopt;
    const Paths paths = driver.readDevicePaths(route.device, RendlowDriver::FREE, count, {USE_CALL_STATUS});
    const mplPathEntry* path = text.size() <= LONGEST ? find(paths, text) : nullptr;
    return path ? std::optional(PathList(route.name, {*path})) : std::nullopt;
}

static RM_STATUS addPath(const RendlowDriver& driver, const RouteWithRoom& route, const std::string& text)
{
    const uint32_t count = driver.countPaths(route.device, RendlowDriver::EXPORTED, {USE_CALL_STATUS});
    Paths exported = driver.readDevicePaths(route.device, RendlowDriver::EXPORTED, count, {});
    // The whole text of a path that cannot be added, as "...:lun:1", is not the beginning of another, as "...:lun:12".
    const bool isWhole = findPath(exported, text) || findPath(route.paths, text);
    mpFilterPathList(exported);
    const mplPathEntry* const given = findPath(exported, text);
    const PathMove move;
    std::optional<PathList> path = given ? importedPath(driver, route, *given) : std::nullopt;
    if (!path)
        path = freePath(driver, route, text, isWhole ? findPath : findPathByPrefix);
    if (!path)
        return RM_STATUS_ERROR;
    const RM_STATUS status = driver.call(RM_mplAddPathListToRoute, *path);
    if (given && status != RM_STATUS_OK)
        exportPathsAfterFailedMove(driver, route.device, {*given});
    return status;
}

jint Java_RmApiJni_JniMpAddPathToRoute(JNIEnv* env, jobject, jbyteArray port, jbyteArray pathArg, jint pathLength)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        const RendlowDriver driver(java.name(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);

        if (driver.readPlatformType() == PLATFORM_SCSI_ADDRESSES)
            requireBinding(driver, text, "AddPathToRoute");
        return addPath(driver, routeOfChosenDevice(driver), text);
    });
}
