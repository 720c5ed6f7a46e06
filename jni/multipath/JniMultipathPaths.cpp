// Natives that read and change the status of one path, or move this path. They ignore their argument for the host, and
// always use the selected host.
#include "jni/multipath/JniMultipath.h"

// ---- Status and information

// Returns the path with this text. If there is none, prints a message that contains `routeText`, and ends the native.
static mplPathEntry findPathOrThrow(const Paths& paths, const std::string& text, const std::string& routeText)
{
    for (const mplPathEntry& path : paths) {
        const std::string name = mpFormatDevId(path.pathId);
        // The first message is misleading, because `text` can still match a later path. But the output of natives must
        // not change.
        if (name.size() != text.size() || text.size() > MAX_PATH_TEXT_LENGTH)
            printToStdout("\nError: bad pathId passed in by user.");
        else if (name == text)
            return path;
    }
    printToStdout("\nError: no matching paths for route %s.\n", routeText.c_str());
    throw JavaFailure{RM_STATUS_ERROR};
}

static mplPathStatus readPathStatus(const RendlowDriver& driver, const mplPathEntry& path)
{
    mplPathStatus status{.size = sizeof status};
    throwIfFailed(driver.call(RM_mplGetPathStatus, &path.pathId, &path.validationId, &status));
    return status;
}

// Reads the status of a path. The path must belong to the route of the device that an earlier native has selected.
jint Java_RmApiJni_JniMpGetPathStatus(JNIEnv* env, jobject, jbyteArray port, jbyteArray /*host*/, jbyteArray pathArg,
                                      jint pathLength, jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        const auto setStatus = java.method<void(jint, jint, jint, jint, jint, jint, jint, jint, jint, jint)>(
            RESULT_CLASS, "SetTargetMpPathStatus");
        const RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);

        const Routes routes = driver.readMultipathRoutesOrThrow();
        const mplRouteEntry* route = findRoute(routes, BY_DEVICE, driver.selectedDeviceText());
        if (!route) {
            printToStdout("\nerror back from retrieveRouteIdIndex.");
            return RM_STATUS_ERROR;
        }
        const Paths paths =
            driver.readValidPathsOrThrow(*route, {.message = "\nError: back from RM_mplGetPathListCount; status = %d.\n"
                                                             "\nnumber of paths for this route = 0.\n"});
        // The last argument of findPathOrThrow() only appears in its message. It stands for the text of the route, but
        // this native receives only the text of the path.
        const mplPathEntry path = findPathOrThrow(paths, text, text);
        const mplPathStatus status = readPathStatus(driver, path);
        // The multipath driver defines what the four counters and the other five values mean.
        const auto& counters = status.counters;
        const auto& values = status.values;
        setStatus(holder, status.state, counters[0], counters[1], counters[2], counters[3], values[0], values[1],
                  values[2], values[3], values[4]);
        return RM_STATUS_OK;
    });
}

// Changes one item of the status. Item 1 is the state of the path. The items 2, 4, 8 and 16 are its counters, which can
// only be set to 0.
static void changeStateOrResetCounter(mplPathStatus& status, jint item, bool isEnabled)
{
    constexpr uint32_t ENABLED = 1, DISABLED = 5;
    status.item = uint32_t(item);
    constexpr jint STATE = 1, FIRST_COUNTER = 2;
    if (item == STATE)
        status.state = isEnabled ? ENABLED : DISABLED;
    for (size_t i = 0; i < std::size(status.counters); ++i)
        if (item == FIRST_COUNTER << i)
            status.counters[i] = 0;
}

// Selects a device, and changes the status of one of its paths. `item` says what changes: the state of the path, or one
// of its counters (see changeStateOrResetCounter()).
jint Java_RmApiJni_JniMpSetPathStatus(JNIEnv* env, jobject, jbyteArray port, jbyteArray /*host*/, jbyteArray deviceArg,
                                      jint deviceLength, jbyteArray pathArg, jint pathLength, jint item, jboolean value)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string pathText = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);
        const std::string deviceText = readTextArgument(java, deviceArg, deviceLength, MAX_NAME_LENGTH);

        // If the routes cannot be counted, the native prints nothing.
        constexpr FailureAction ON_LIST_FAILURE = {.message = "\nError: back from RM_mplGetRouteList; status = %d.\n"};
        const Routes routes = driver.readMultipathRoutesOrThrow(RETURN_ERROR, ON_LIST_FAILURE);
        // `deviceText` can also be the text of a path. Then the device that an earlier native has selected remains
        // selected.
        driver.selectDeviceByText(deviceText);
        const mplRouteEntry* route = findRoute(routes, BY_DEVICE, driver.selectedDeviceText());
        if (!route) {
            printToStdout("\nError: back from retrieveRouteIdIndex; status = %d.\n", RM_STATUS_ERROR);
            return RM_STATUS_ERROR;
        }
        const Paths paths = driver.readValidPathsOrThrow(
            *route, {.message = "\nError: back from RM_mplGetPathListCount; status = %d.\n"});
        const mplPathEntry path = findPathOrThrow(paths, pathText, deviceText);
        mplPathStatus status = readPathStatus(driver, path);
        changeStateOrResetCounter(status, item, value);
        return driver.call(RM_mplSetPathStatus, &path.pathId, &path.validationId, &status);
    });
}

// Reads information about the path whose identifier has this text. If the identifiers of several paths have the same
// text, the function returns the first information that can be read.
static std::optional<mplPathInfo> readPathInfo(const RendlowDriver& driver, const Paths& paths, const std::string& text)
{
    for (const mplPathEntry& path : paths) {
        mplPathInfo info{.size = sizeof info};
        const bool hasThisText = text.size() <= MAX_PATH_TEXT_LENGTH && mpFormatDevId(path.pathId) == text;
        if (hasThisText && driver.call(RM_mplGetPathInfo, &path.pathId, &path.validationId, &info) == RM_STATUS_OK)
            return info;
    }
    return std::nullopt;
}

// Reads information about a path. The path must belong to the route of the device that the front end has selected.
jint Java_RmApiJni_JniMpGetPathInfo(JNIEnv* env, jobject, jbyteArray port, jbyteArray /*host*/, jbyteArray pathArg,
                                    jint pathLength, jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        const auto setInfo =
            java.method<void(String, String, String, jint, jint, jint, jint)>(RESULT_CLASS, "SetTargetMpPathInfo");
        const RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_KEY_LENGTH);

        const Routes routes = driver.readMultipathRoutesOrThrow();
        const mplRouteEntry* route = findRoute(routes, BY_DEVICE, driver.selectedDeviceText());
        if (!route) {
            printToStdout(" error getting path info for path  %s.\n", text.c_str());
            return RM_STATUS_ERROR;
        }
        const auto [failed, paths] = driver.readPathsOfRoute(*route, NO_PATH_MEMORY_MESSAGE);
        if (failed)  // then `paths` is empty, so readPathInfo() finds nothing, and the native fails
            printToStdout("error getting path list for path  %s.\n", text.c_str());
        const std::optional<mplPathInfo> info = readPathInfo(driver, paths, text);
        if (!info)
            return RM_STATUS_ERROR;
        // The multipath driver defines what the texts and numbers mean.
        setInfo(holder, info->shortText, info->middleText, info->longText, info->values[0], info->values[1],
                info->values[2], info->values[3]);
        return RM_STATUS_OK;
    });
}

// ---- Moves

// Removes a path from its route, and exports it. The operating system then uses the path directly.
jint Java_RmApiJni_JniMpRemovePathFromRoute(JNIEnv* env, jobject, jbyteArray port, jbyteArray /*host*/,
                                            jbyteArray pathArg, jint pathLength)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        const RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);

        // The path can belong to any route of the host.
        for (const mplRouteEntry& route : driver.readMultipathRoutesOrThrow()) {
            Paths paths = driver.readPathsOfRoute(route).paths;
            mpFilterPathList(paths);  // removes invalid paths
            if (const mplPathEntry* path = findPath(paths, text)) {
                const PathList list(route.routeId, {*path});
                // Between the two steps, the path is free, and the remote host cannot use it. So the process must not
                // end before both steps have finished. If a step fails, export the path if it is free now.
                const PathMove delaysProcessEnd;  // until the native returns
                RM_STATUS status = driver.call(RM_mplRemovePathListFromRoute, list);
                if (status == RM_STATUS_OK)
                    status = driver.call(RM_mplExportPaths, list);
                if (status != RM_STATUS_OK)
                    exportPathsToHostAfterFailedMove(driver, path->validationId, {*path});
                return status;
            }
        }
        return RM_STATUS_ERROR;
    });
}

// Calls `move`, which is RM_mplExportPaths or RM_mplImportPaths, for the path that `text` identifies. Returns the
// status of the call, or RM_STATUS_ERROR if `paths` does not contain this path.
static jint exportOrImportPath(const RendlowDriver& driver, decltype(RM_mplExportPaths)* move, const Paths& paths,
                               const std::string& text)
{
    const mplPathEntry* path = findPath(paths, text);
    return path ? jint(driver.call(move, PathList(mplNullIdentifier, {*path}))) : RM_STATUS_ERROR;
}

// Exports a free path, which nobody uses. Afterwards the operating system uses the path directly.
jint Java_RmApiJni_JniExportMpPath(JNIEnv* env, jobject, jbyteArray port, jbyteArray /*host*/, jbyteArray pathArg,
                                   jint pathLength)
{
    return runNative(env, {.noMemoryCode = NO_PATH_MEMORY_STATUS}, [&](Java& java) {
        const RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);
        return exportOrImportPath(driver, RM_mplExportPaths, driver.readFreePaths(), text);
    });
}

// Imports an exported path, which the operating system uses directly. Afterwards nobody uses the path, and it can
// become part of a route.
jint Java_RmApiJni_JniImportMpPath(JNIEnv* env, jobject, jbyteArray port, jbyteArray /*host*/, jbyteArray pathArg,
                                   jint pathLength)
{
    return runNative(env, {.noMemoryCode = NO_PATH_MEMORY_STATUS}, [&](Java& java) -> jint {
        const RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);
        auto [failed, paths] = driver.readExportedPaths(MAX_DRIVER_ENTRIES);
        if (failed)
            return failed;
        mpFilterPathList(paths);  // removes invalid paths
        return exportOrImportPath(driver, RM_mplImportPaths, paths, text);
    });
}
