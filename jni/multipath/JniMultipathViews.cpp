// Natives that read which routes and paths a host or a device has.
#include "jni/multipath/JniMultipath.h"

constexpr char NOTHING[] = " ";  // the front end expects this text for an empty name or list
constexpr FailureAction RETURN_NOT_SUPPORTED = {RM_STATUS_ERROR_NOT_SUPPORTED};
constexpr jint UNKNOWN_DEVICE = 5;  // natives return this code if they do not find the device of a path

// ---- Paths that belong to no route

namespace {

struct UnroutedPaths {
    Paths free, exported;
};

// The arguments of this Java method: platform type, number of free paths, their names, number of
// exported paths, their names
using SetUnroutedPaths = void(jint, jint, String, jint, String);

}  // namespace

// Reads all paths that belong to no route: free paths, which nobody uses, and exported paths, which the operating
// system uses directly. If the exported paths cannot be read, their list is empty.
static UnroutedPaths readPathsWithoutRoute(const RendlowDriver& driver)
{
    UnroutedPaths unrouted{driver.readFreePaths(), driver.readExportedPaths().paths};
    // Remove only invalid exported paths. The front end also shows free paths that are invalid.
    mpFilterPathList(unrouted.exported);
    return unrouted;
}

static std::string formatPathNames(const Paths& paths)
{
    return paths.empty() ? NOTHING : joinTexts(paths, &mplPathEntry::pathId);
}

static void passUnroutedPathsToJava(const Method<SetUnroutedPaths>& set, jobject holder, int32_t platform,
                                    const UnroutedPaths& unrouted)
{
    set(holder, platform, jint(unrouted.free.size()), formatPathNames(unrouted.free), jint(unrouted.exported.size()),
        formatPathNames(unrouted.exported));
}

// ---- The host

// Selects a host. Lists its routes, and the paths that belong to no route.
jint Java_RmApiJni_JniGetHostMpConfig(JNIEnv* env, jobject, jbyteArray host, jbyteArray port, jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) {
        const JavaClass type = java.lookUpClass(RESULT_CLASS);
        const auto setRoutes = type.method<void(jint, jint, String)>("SetPlatformMpRouteInfo");
        const auto setPaths = type.method<SetUnroutedPaths>("SetTargetMpPlatPathListInfo");
        java.throwIfNull(holder);
        const RendlowDriver driver(java.readHostAndWwpn(host, port));

        const int32_t platform = driver.readPlatformType(RETURN_NOT_SUPPORTED);
        if (std::optional<Routes> routes = driver.readMultipathRoutes()) {
            mpFilterRouteList(*routes);  // removes invalid routes
            setRoutes(holder, platform, jint(routes->size()), joinTexts(*routes, &mplRouteEntry::routeId));
        } else {
            setRoutes(holder, platform, 0, NOTHING);
        }
        passUnroutedPathsToJava(setPaths, holder, platform, readPathsWithoutRoute(driver));
        return RM_STATUS_OK;
    });
}

// ---- A device

namespace {

// The texts that Java receives for a device without a route. Two natives show a device: JniGetMpRouteConfig and
// JniGetTargetMpRouteInfo. The front end expects different texts from them.
struct ViewStyle {
    const char* nameWithoutRoutesOnHost;  // instead of nameWithoutRoute, if the host has no routes at all
    const char* nameWithoutRoute;
    const char* pathsWithoutRoute;
    bool ignoresUdevException;  // if setUdevName() throws an exception, the native continues
};
constexpr ViewStyle STYLE_OF_ROUTE_CONFIG = {
    .nameWithoutRoutesOnHost = "  ", .nameWithoutRoute = ",", .pathsWithoutRoute = "  ", .ignoresUdevException = true};
constexpr ViewStyle STYLE_OF_TARGET_ROUTE_INFO = {
    .nameWithoutRoutesOnHost = "  ", .nameWithoutRoute = "  ", .pathsWithoutRoute = "", .ignoresUdevException = false};

// Passes the routes and paths of a device to a Java object of the class RendlowTemplate. `style` belongs to the native
// that shows the device.
class DeviceView {
public:
    DeviceView(Java& java, jobject holder, const ViewStyle& style) : m_java(java), m_holder(holder), m_style(style)
    {
        const JavaClass type = java.lookUpClass(RESULT_CLASS);
        m_setRoute = type.method<SetRoute>("SetMpRouteInfo");
        m_setUdevName = type.method<void(String)>("setUdevName");
        m_setUnroutedPaths = type.method<SetUnroutedPaths>("SetMpRoutePathInfo");
        java.throwIfNull(holder);
    }

    // Passes the routes and paths of the selected device to Java.
    void show(const RendlowDriver& driver, int32_t platform) const
    {
        passRouteToJava(driver, platform);
        UnroutedPaths unrouted = readPathsWithoutRoute(driver);
        for (Paths* paths : {&unrouted.free, &unrouted.exported})
            std::erase_if(*paths, [&](const auto& path) {
                return mpFormatDevId(path.validationId) != driver.selectedDeviceText();
            });
        passUnroutedPathsToJava(m_setUnroutedPaths, m_holder, platform, unrouted);
    }

private:
    // The arguments of this Java method: platform type, name of the route, number of paths, their names, index
    // of the primary path
    using SetRoute = void(jint, String, jint, String, jint);

    void passRouteToJava(const RendlowDriver& driver, int32_t platform) const
    {
        // If SetMpRouteInfo() throws a Java exception, the native continues, and still passes the other paths to Java.
        const auto set = [&](const std::string& name, size_t count, const std::string& paths, jint primary) {
            m_java.tryCallingJava([&] { m_setRoute(m_holder, platform, name, jint(count), paths, primary); });
        };
        std::optional<Routes> routes = driver.readMultipathRoutes();
        if (!routes)
            return set(m_style.nameWithoutRoutesOnHost, 0, m_style.pathsWithoutRoute, 0);
        mpFilterRouteList(*routes);  // removes invalid routes
        const mplRouteEntry* route = findRoute(*routes, BY_DEVICE, driver.selectedDeviceText());
        if (!route)
            return set(m_style.nameWithoutRoute, 0, m_style.pathsWithoutRoute, 0);

        const Paths paths = driver.readValidPathsOrThrow(*route);
        passUdevNameToJava(platform == PLATFORM_UDEV ? findUdevName(driver, paths) : "");
        set(mpFormatDevId(route->routeId), paths.size(), formatPathNames(paths), findPrimaryPath(paths));
    }

    void passUdevNameToJava(const std::string& name) const
    {
        // If setUdevName() throws a Java exception, only JniGetMpRouteConfig continues, and still passes the route and
        // the paths to Java.
        const auto set = [&] { m_setUdevName(m_holder, name.empty() ? NOTHING : name); };
        if (m_style.ignoresUdevException)
            m_java.tryCallingJava(set);
        else
            set();
    }

    // Returns the index of the last path that is marked as primary, or 0 if there is none. `paths` must not be empty.
    static jint findPrimaryPath(const Paths& paths)
    {
        size_t index = paths.size() - 1;
        while (index > 0 && !(paths[index].pathFlags & MPL_PATH_PRIMARY))
            --index;
        return jint(index);
    }

    Java& m_java;
    const jobject m_holder;
    const ViewStyle& m_style;
    Method<SetRoute> m_setRoute;
    Method<void(String)> m_setUdevName;
    Method<SetUnroutedPaths> m_setUnroutedPaths;
};

}  // namespace

// Selects a device by the text of its identifier. Lists the paths in the route to this device, and its other paths.
jint Java_RmApiJni_JniGetMpRouteConfig(JNIEnv* env, jobject, jbyteArray port, jbyteArray deviceArg, jint deviceLength,
                                       jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) {
        const DeviceView view(java, holder, STYLE_OF_ROUTE_CONFIG);
        RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string deviceText = readTextArgument(java, deviceArg, deviceLength, MAX_KEY_LENGTH);

        const int32_t platform = driver.readPlatformType(RETURN_NOT_SUPPORTED);
        // `deviceText` can also be the text of a path. Then the device that was selected before remains selected.
        driver.selectDeviceByText(deviceText);
        view.show(driver, platform);
        return RM_STATUS_OK;
    });
}

// Returns the text of a path to a LUN, in the format of this platform.
static std::string formatLunPathForPlatform(const RendlowDriver& driver, int32_t platform, const HBA_NAME& target,
                                            jint targetNumber, jint lun)
{
    if (platform == PLATFORM_PORT_NAMES || platform == PLATFORM_UDEV)
        return formatFcPath(driver.port(), target, lun);
    if (platform != PLATFORM_SCSI_ADDRESSES)
        throw JavaFailure{RM_STATUS_ERROR_NOT_SUPPORTED};
    int32_t instance = 0;
    if (GetAdapterNumber(driver, &instance) != RM_STATUS_OK)
        throw JavaFailure{UNKNOWN_DEVICE};
    return formatScsiPath(instance, targetNumber, lun);
}

// Selects the device to which a path leads, and lists all paths to this device. With `onlySelectHost`, only selects the
// host, and returns RM_STATUS_ERROR.
jint Java_RmApiJni_JniGetTargetMpRouteInfo(JNIEnv* env, jobject, jbyteArray host, jbyteArray port, jbyteArray targetArg,
                                           jint targetNumber, jint lun, jint /*unused*/, jobject holder,
                                           jboolean onlySelectHost)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        const DeviceView view(java, holder, STYLE_OF_TARGET_ROUTE_INFO);
        const HBA_NAME target = java.readWwnFromBytes(targetArg);
        RendlowDriver driver(java.readHostAndWwpn(host, port));  // also selects the host
        if (onlySelectHost)
            return RM_STATUS_ERROR;  // because no device was selected

        const int32_t platform =
            driver.readPlatformType({.code = RM_STATUS_ERROR_NOT_SUPPORTED,
                                     .message = "\nDEBUG:failed rendlow enabled status request; status = %x.\n"});
        const std::string path = formatLunPathForPlatform(driver, platform, target, targetNumber, lun);
        mplIdentifier device;
        const auto findDevice = [&](PathSource source) { return GetValidationId(driver, path, &device, source) == 0; };
        const bool isFound = findDevice(IN_ROUTES) || findDevice(AMONG_EXPORTED_PATHS);
        if (!isFound)
            return UNKNOWN_DEVICE;
        driver.selectDevice(device);
        view.show(driver, platform);
        return RM_STATUS_OK;
    });
}

// Selects the device to which an exported path leads, for later calls. Passes 1 to Java if there is a route to this
// device, and otherwise 0.
jint Java_RmApiJni_JniMpIsPathTargetARouteTarget(JNIEnv* env, jobject, jbyteArray port, jbyteArray pathArg,
                                                 jint pathLength, jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        constexpr jint MAX_LENGTH = 256;  // of the path's text, in characters
        const auto setIndication = java.method<void(jint)>(RESULT_CLASS, "SetMpPathRouteIndication");
        RendlowDriver driver(java.readWwnFromBytes(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, MAX_LENGTH);
        java.throwIfNull(holder);

        const Paths exported = driver.readExportedPathsForSearch().paths;
        if (exported.empty())
            return RM_STATUS_ERROR;
        const mplPathEntry* path = findByText(exported, &mplPathEntry::pathId, text);
        if (!path) {
            printToStdout("\nERROR: DEBUG: unable to match lun with MP API validation ID.");
            return UNKNOWN_DEVICE;
        }
        driver.selectDevice(path->validationId);
        Routes routes = driver.readMultipathRoutes().value_or(Routes());
        mpFilterRouteList(routes);  // removes invalid routes
        setIndication(holder, jint(findRoute(routes, BY_DEVICE, driver.selectedDeviceText()) != nullptr));
        return RM_STATUS_OK;
    });
}

// ---- The udev name of a SCSI address

// Finds the udev name for a SCSI address such as "3:0:5:1" (SCSI host, bus, target and LUN), and passes it to Java.
static jint passUdevNameOfAddressToJava(Java& java, const char* holderClass, const FailureAction& onDriverFailure,
                                        jbyteArray port, jbyteArray addressArg, jint addressLength, jobject holder)
{
    constexpr jint MAX_ADDRESS_LENGTH = 16;  // in characters
    const auto setUdevName = java.method<void(String)>(holderClass, "setUdevName");
    const RendlowDriver driver(java.readWwnFromBytes(port));
    const std::string address = readTextArgument(java, addressArg, addressLength, MAX_ADDRESS_LENGTH);

    char name[UDEV_NAME_SIZE] = {};
    const bool isFound = driver.readPlatformType(onDriverFailure) == PLATFORM_UDEV &&
                         RM_getUdevDeviceName(driver.host(), driver.port(), address.c_str(), name) == RM_STATUS_OK;
    setUdevName(holder, isFound ? getTextView(name) : NOTHING);
    return isFound ? RM_STATUS_OK : RM_STATUS_ERROR;
}

jint Java_RmApiJni_JniGetUdevName(JNIEnv* env, jobject, jbyteArray port, jbyteArray address, jint length, jobject lun)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) {
        return passUdevNameOfAddressToJava(java, "LunInfo", RETURN_ERROR, port, address, length, lun);
    });
}

jint Java_RmApiJni_JniMpGetUdevName(JNIEnv* env, jobject, jbyteArray port, jbyteArray address, jint length,
                                    jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) {
        const FailureAction onDriverFailure = {.message = "\nGetUdev: Error: failed call to get MP initialize."};
        return passUdevNameOfAddressToJava(java, RESULT_CLASS, onDriverFailure, port, address, length, holder);
    });
}
