// Deletes routes, and reads and changes their control record, which says how a route uses its paths. These natives
// ignore their argument for the host, and always use the selected host.
#include "jni/multipath/JniMultipath.h"

// Deletes a route, and exports its paths. The operating system then uses the paths directly.
jint Java_RmApiJni_JniMpDeleteRoute(JNIEnv* env, jobject, jbyteArray port, jbyteArray /*host*/, jbyteArray nameArg,
                                    jint nameLength)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        const RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string name = readTextArgument(java, nameArg, nameLength, MAX_NAME_LENGTH);

        Routes routes = driver.readMultipathRoutesOrThrow();
        mpFilterRouteList(routes);  // removes invalid routes
        const mplRouteEntry* route = findRoute(routes, BY_NAME, name);
        if (!route) {
            if (!routes.empty())
                printToStdout("\nerror: unknown RouteId = %s.\n", name.c_str());
            return RM_STATUS_ERROR;
        }
        auto [failed, paths] = driver.readPathsOfRoute(*route);
        if (failed)
            return RM_STATUS_ERROR;
        if (paths.empty())  // the route has no paths left, so there is nothing to export
            return driver.call(RM_mplDeleteRoute, &route->routeId);
        mpFilterPathList(paths);  // removes invalid paths
        if (paths.empty())
            return RM_STATUS_ERROR;
        // All paths of a route lead to the same device. The driver calls its identifier a validation ID.
        const mplIdentifier& device = paths[0].validationId;
        const PathList list(mplNullIdentifier, paths);
        const PathMove delaysProcessEnd;  // the process must not end while the paths are free
        RM_STATUS status = driver.call(RM_mplDeleteRoute, &route->routeId);
        if (status == RM_STATUS_OK)
            status = driver.call(RM_mplExportPaths, list);
        else
            printToStdout("\nError: back from RM_mplDeleteRoute; status = %d.\n", status);
        if (status != RM_STATUS_OK)
            exportPathsToHostAfterFailedMove(driver, device, paths);
        return status;
    });
}

// ---- The control record

// Reads the control record of a route. If the driver fills only the beginning of the record, the rest contains zeros.
static mplRouteControl readRouteControlSettings(const RendlowDriver& driver, const mplRouteEntry& route,
                                                const FailureAction& onFailure)
{
    mplRouteControl control{.set = {}};  // this is the largest member of a union, so no old bytes remain
    if (const RM_STATUS failed = driver.call(RM_mplGetRouteControl, &route.routeId, &control, uint32_t(sizeof control)))
        onFailure.printMessageAndThrow(failed);
    return control;
}

// Selects a device, and reads the control record of its route.
jint Java_RmApiJni_JniMpGetRouteCntrl(JNIEnv* env, jobject, jbyteArray port, jbyteArray deviceArg, jint deviceLength,
                                      jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) {
        // The front end expects this code if the device has no route, or if the control record cannot be read.
        constexpr FailureAction ON_ROUTE_FAILURE = {.code = 5};
        const auto setControl = java.method<void(String, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint)>(
            RESULT_CLASS, "SetTargetMpRouteCntrl");
        RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string deviceText = readTextArgument(java, deviceArg, deviceLength, MAX_KEY_LENGTH);
        java.throwIfNull(holder);

        const Routes routes = driver.readMultipathRoutesOrThrow();
        driver.selectDeviceByText(deviceText);
        const mplRouteEntry* route = findRoute(routes, BY_DEVICE, driver.selectedDeviceText());
        if (!route)
            ON_ROUTE_FAILURE.printMessageAndThrow();
        const mplRouteControl control = readRouteControlSettings(driver, *route, ON_ROUTE_FAILURE);
        // The multipath driver defines what its six options mean.
        const auto option = [&](int bit) { return control.optionBits >> bit & 1; };
        // A route can use a set of paths, which has eight slots for paths.
        const auto isSlotUsed = [&](int index) {
            return control.controlType == MPL_CONTROL_PATH_SET ? control.set.slots[index].slotInUse : 0;
        };
        // Java receives only the first three slots. They stand between the fifth and the sixth option.
        setControl(holder, mpFormatDevId(route->routeId), control.controlType, option(0), option(1), option(2),
                   option(3), option(4), isSlotUsed(0), isSlotUsed(1), isSlotUsed(2), option(5));
        return RM_STATUS_OK;
    });
}

// Switches an option of the control record on if `value` is odd, and off if it is even. For one of the
// EXCLUSIVE_OPTIONS, the value 1 also switches the other two off.
static void changeMultipathRouteOption(mplRouteControl& control, jint setting, jint value)
{
    constexpr uint8_t EXCLUSIVE_OPTIONS = 0x04 | 0x08 | 0x10;
    // Only the multipath driver defines what these options mean.
    constexpr struct Option {
        jint setting;
        uint8_t bit;
    } OPTIONS[] = {{16, 0x01}, {64, 0x02}, {128, 0x04}, {256, 0x08}, {512, 0x10}, {1024, 0x20}};

    const Option* option = std::ranges::find(OPTIONS, setting, &Option::setting);
    if (option == std::end(OPTIONS))
        return;
    const bool replacesOthers = value == 1 && option->bit & EXCLUSIVE_OPTIONS;
    const uint8_t bitsToClear = replacesOthers ? EXCLUSIVE_OPTIONS : option->bit;
    control.optionBits = uint8_t((control.optionBits & ~bitsToClear) | (value & 1 ? option->bit : 0));
}

// Changes the control record so that the route uses a set of paths. If the record already has such a set, marks `slot`
// as used, and keeps the other slots. Otherwise stores all paths of the route in the set.
static void changeRouteToUsePathSet(mplRouteControl& control, const Paths& paths, jint slot)
{
    if (control.controlType != MPL_CONTROL_PATH_SET) {
        control.set = {};
        std::ranges::transform(paths, control.set.slots, [](const mplPathEntry& path) {
            return mplPathSlot{.slotInUse = 1, .pathId = path.pathId, .validationId = path.validationId};
        });
    } else if (slot >= 0 && slot < MPL_MAX_PATHS) {
        control.set.slots[slot].slotInUse = 1;
    } else {
        printToStdout("\nError: bad route path # passed in = %d.\n", slot);
        throw JavaFailure{RM_STATUS_ERROR};
    }
    control.set.pathCount = uint32_t(paths.size());
}

// Changes the type of a route's control record. The record contains either a primary path (MPL_CONTROL_ONE_PATH), or a
// set of paths (MPL_CONTROL_PATH_SET). See changeRouteToUsePathSet() for `slot`.
static void changeRouteControlType(mplRouteControl& control, const RendlowDriver& driver, const mplRouteEntry& route,
                                   jint type, jint slot)
{
    constexpr FailureAction ON_PATHS_FAILURE = {.message = "\nError: back from RM_mplGetPathList; status = %d.\n",
                                                .noMemoryMessage = NO_PATH_MEMORY_MESSAGE};
    if (type == MPL_CONTROL_ONE_PATH) {
        const mplPathEntry first = driver.readValidPathsOrThrow(route, ON_PATHS_FAILURE).front();
        control.primary = {first.pathId, first.validationId};
    } else if (type == MPL_CONTROL_PATH_SET) {
        changeRouteToUsePathSet(control, driver.readValidPathsOrThrow(route, ON_PATHS_FAILURE), slot);
    }
    control.controlType = uint32_t(type);
}

static constexpr FailureAction ON_COUNT_FAILURE = {.message = "\nError: Unable to get count of routes; status = %x.\n"};
static constexpr FailureAction ON_LIST_FAILURE = {
    .message = "\nError: back from RM_mplGetRouteList; status = %d.\n",
    .noMemoryMessage = "\nError: failed malloc during RM_mplGetRouteList."};
static constexpr FailureAction ON_NO_ROUTES = {.message = "\nERROR: No routes configured on the specified platform."};
static constexpr FailureAction ON_CONTROL_FAILURE = {.message =
                                                         "\nError: back from RM_mplGetPathControl; status = %d.\n"};

// Changes one setting in the control record of a route. `setting` is 1 for the control type, or the number of an option
// (see changeMultipathRouteOption()). Only a change of the control type uses `slot` (see changeRouteControlType()).
jint Java_RmApiJni_JniMpSetRouteCntrl(JNIEnv* env, jobject, jbyteArray port, jbyteArray /*host*/, jbyteArray nameArg,
                                      jint nameLength, jint setting, jint value, jint slot)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        constexpr jint CONTROL_TYPE = 1;
        const RendlowDriver driver(java.readWwnFromBytes(port));
        if (nameLength > MAX_NAME_LENGTH)  // readTextArgument() then ends the native
            printToStdout("\nERROR: set routeCntrl: length of route name string is too big = %d.\n", nameLength);
        const std::string name = readTextArgument(java, nameArg, nameLength, MAX_NAME_LENGTH);

        const Routes routes = driver.readMultipathRoutesOrThrow(ON_COUNT_FAILURE, ON_LIST_FAILURE, ON_NO_ROUTES);
        const mplRouteEntry* route = findRoute(routes, BY_NAME, name);
        if (!route)
            return RM_STATUS_ERROR;
        mplRouteControl control = readRouteControlSettings(driver, *route, ON_CONTROL_FAILURE);
        if (setting == CONTROL_TYPE)
            changeRouteControlType(control, driver, *route, value, slot);
        else
            changeMultipathRouteOption(control, setting, value);
        return driver.call(RM_mplSetRouteControl, &route->routeId, &control);
    });
}

jint Java_RmApiJni_JniMpMakePathPrimaryPath(JNIEnv* env, jobject, jbyteArray port, jbyteArray /*host*/,
                                            jbyteArray nameArg, jint nameLength, jbyteArray pathArg, jint pathLength)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        constexpr jint HAS_NO_PRIMARY_PATH = 6;
        const RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_NAME_LENGTH);
        const std::string name = readTextArgument(java, nameArg, nameLength, MAX_NAME_LENGTH);

        const Routes routes = driver.readMultipathRoutesOrThrow();
        const mplRouteEntry* route = findRoute(routes, BY_NAME, name);
        if (!route)
            return RM_STATUS_ERROR;
        const Paths paths = driver.readValidPathsOrThrow(*route);
        const mplPathEntry* path = findPath(paths, text);
        if (!path)
            return RM_STATUS_ERROR;
        mplRouteControl control = readRouteControlSettings(driver, *route, RETURN_CALL_STATUS);
        if (control.controlType != MPL_CONTROL_ONE_PATH)
            return HAS_NO_PRIMARY_PATH;
        control.primary = {path->pathId, path->validationId};
        return driver.call(RM_mplSetRouteControl, &route->routeId, &control);
    });
}
