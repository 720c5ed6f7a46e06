// How a host and one of its devices are routed.
#include "jni/multipath/JniMultipath.h"

constexpr char NOTHING[] = " ";  // in place of a name or a list
constexpr FailureAction NO_DRIVER = {RM_STATUS_ERROR_NOT_SUPPORTED};
constexpr jint UNKNOWN_DEVICE = 5;

// ---- Paths outside of routes

namespace {

struct LoosePaths {
    Paths free, exported;
};

// The platform type; the number and the names of the free paths; those of the exported ones.
using SetLoosePaths = void(jint, jint, String, jint, String);

}  // namespace

// Exported paths that cannot be read count as none.
static LoosePaths readLoosePaths(const RendlowDriver& driver)
{
    LoosePaths loose{driver.readFreePaths(), driver.readExportedPaths(1).paths};
    mpFilterPathList(loose.exported);
    return loose;
}

static std::string namesOf(const Paths& paths)
{
    return paths.empty() ? NOTHING : joinTexts(paths, &mplPathEntry::pathId);
}

static void tell(const Method<SetLoosePaths>& set, jobject holder, int32_t platform, const LoosePaths& loose)
{
    set(holder, platform, jint(loose.free.size()), namesOf(loose.free), jint(loose.exported.size()),
        namesOf(loose.exported));
}

// ---- The host

jint Java_RmApiJni_JniGetHostMpConfig(JNIEnv* env, jobject, jbyteArray host, jbyteArray port, jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) {
        const JavaClass type = java.lookUpClass(TEMPLATE_CLASS);
        const auto setRoutes = type.method<void(jint, jint, String)>("SetPlatformMpRouteInfo");
        const auto setPaths = type.method<SetLoosePaths>("SetTargetMpPlatPathListInfo");
        java.requireNotNull(holder);
        const RendlowDriver driver(java.address(host, port));

        const int32_t platform = driver.readPlatformType(NO_DRIVER);
        if (std::optional<Routes> routes = driver.readRoutes()) {
            mpFilterRouteList(*routes);
            setRoutes(holder, platform, jint(routes->size()), joinTexts(*routes, &mplRouteEntry::routeId));
        } else {
            setRoutes(holder, platform, 0, NOTHING);
        }
        tell(setPaths, holder, platform, readLoosePaths(driver));
        return RM_STATUS_OK;
    });
}

// ---- A device

namespace {

// The front end has two views of a device, and each expects its own texts for one without a route.
struct ViewStyle {
    const char* nameWithoutAnyRoute;  // on the whole host
    const char* nameWithoutRoute;
    const char* pathsWithoutRoute;
    bool survivesUdevSetter;
};
constexpr ViewStyle BY_KEY = {"  ", ",", "  ", true};
constexpr ViewStyle BY_TARGET = {"  ", "  ", "", false};

class DeviceView {
public:
    DeviceView(Java& java, jobject holder, const ViewStyle& style) : m_java(java), m_holder(holder), m_style(style)
    {
        const JavaClass type = java.lookUpClass(TEMPLATE_CLASS);
        m_setRoute = type.method<SetRoute>("SetMpRouteInfo");
        m_setUdevName = type.method<void(String)>("setUdevName");
        m_setLoosePaths = type.method<SetLoosePaths>("SetMpRoutePathInfo");
        java.requireNotNull(holder);
    }

    // The device that is chosen.
    void show(const RendlowDriver& driver, int32_t platform) const
    {
        showRoute(driver, platform);
        LoosePaths loose = readLoosePaths(driver);
        for (Paths* paths : {&loose.free, &loose.exported})
            std::erase_if(*paths, [&](const auto& path) { return mpFormatDevId(path.validationId) != driver.key(); });
        tell(m_setLoosePaths, m_holder, platform, loose);
    }

private:
    // The platform type, the route's name; the number and the names of its paths, and the place of the primary one.
    using SetRoute = void(jint, String, jint, String, jint);

    void showRoute(const RendlowDriver& driver, int32_t platform) const
    {
        const auto set = [&](const std::string& name, size_t count, const std::string& paths, jint primary) {
            m_java.runCatchingException([&] { m_setRoute(m_holder, platform, name, jint(count), paths, primary); });
        };
        std::optional<Routes> routes = driver.readRoutes();
        if (!routes)
            return set(m_style.nameWithoutAnyRoute, 0, m_style.pathsWithoutRoute, 0);
        mpFilterRouteList(*routes);
        const mplRouteEntry* route = findRoute(*routes, BY_DEVICE, driver.key());
        if (!route)
            return set(m_style.nameWithoutRoute, 0, m_style.pathsWithoutRoute, 0);

        const Paths paths = driver.readUsablePaths(*route);
        showUdevName(platform == PLATFORM_UDEV ? findUdevName(driver, paths) : "");
        set(mpFormatDevId(route->routeId), paths.size(), namesOf(paths), primaryOf(paths));
    }

    void showUdevName(const std::string& name) const
    {
        const auto set = [&] { m_setUdevName(m_holder, name.empty() ? NOTHING : name); };
        if (m_style.survivesUdevSetter)
            m_java.runCatchingException(set);
        else
            set();
    }

    // The last that says so.
    static jint primaryOf(const Paths& paths)
    {
        size_t place = paths.size() - 1;
        while (place > 0 && !(paths[place].pathFlags & MPL_PATH_PRIMARY))
            --place;
        return jint(place);
    }

    Java& m_java;
    const jobject m_holder;
    const ViewStyle& m_style;
    Method<SetRoute> m_setRoute;
    Method<void(String)> m_setUdevName;
    Method<SetLoosePaths> m_setLoosePaths;
};

}  // namespace

jint Java_RmApiJni_JniGetMpRouteConfig(JNIEnv* env, jobject, jbyteArray port, jbyteArray keyArg, jint keyLength,
                                       jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) {
        const DeviceView view(java, holder, BY_KEY);
        RendlowDriver driver(java.name(port));
        const std::string key = readTextArgument(java, keyArg, keyLength, MAX_KEY_LENGTH);

        const int32_t platform = driver.readPlatformType(NO_DRIVER);
        driver.chooseKey(key);
        view.show(driver, platform);
        return RM_STATUS_OK;
    });
}

static std::string pathTo(const RendlowDriver& driver, int32_t platform, const HBA_NAME& target, jint targetNumber,
                          jint lun)
{
    if (platform == PLATFORM_PORT_NAMES || platform == PLATFORM_UDEV)
        return formatFcPath(driver.port(), target, lun);
    if (platform != PLATFORM_SCSI_ADDRESSES)
        NO_DRIVER();
    int32_t instance = 0;
    if (GetAdapterNumber(driver, &instance) != RM_STATUS_OK)
        throw JavaFailure{UNKNOWN_DEVICE};
    return formatScsiPath(instance, targetNumber, lun);
}

jint Java_RmApiJni_JniGetTargetMpRouteInfo(JNIEnv* env, jobject, jbyteArray host, jbyteArray port, jbyteArray targetArg,
                                           jint targetNumber, jint lun, jint, jobject holder, jboolean refuse)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        const DeviceView view(java, holder, BY_TARGET);
        const HBA_NAME target = java.name(targetArg);
        RendlowDriver driver(java.address(host, port));
        if (refuse)
            return RM_STATUS_ERROR;

        const int32_t platform =
            driver.readPlatformType({NO_DRIVER.code, "\nDEBUG:failed rendlow enabled status request; status = %x.\n"});
        const std::string path = pathTo(driver, platform, target, targetNumber, lun);
        mplIdentifier device;
        if (GetValidationId(driver, path, &device, IN_ROUTES) && GetValidationId(driver, path, &device, AMONG_EXPORTED))
            return UNKNOWN_DEVICE;
        driver.chooseDevice(device);
        view.show(driver, platform);
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniMpIsPathTargetARouteTarget(JNIEnv* env, jobject, jbyteArray port, jbyteArray pathArg,
                                                 jint pathLength, jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        constexpr jint PATH_LIMIT = 256;
        const auto setIndication = java.method<void(jint)>(TEMPLATE_CLASS, "SetMpPathRouteIndication");
        RendlowDriver driver(java.name(port));
        const std::string text = readTextArgument(java, pathArg, pathLength, PATH_LIMIT);
        java.requireNotNull(holder);

        const Paths exported = driver.readExportedPaths(0).paths;
        if (exported.empty())
            return RM_STATUS_ERROR;
        const mplPathEntry* path = findByText(exported, &mplPathEntry::pathId, text);
        if (!path) {
            jniPrint("\nERROR: DEBUG: unable to match lun with MP API validation ID.");
            return UNKNOWN_DEVICE;
        }
        driver.chooseDevice(path->validationId);
        Routes routes = driver.readRoutes().value_or(Routes());
        mpFilterRouteList(routes);
        setIndication(holder, jint(findRoute(routes, BY_DEVICE, driver.key()) != nullptr));
        return RM_STATUS_OK;
    });
}

// ---- The udev name of a SCSI address

static jint tellUdevName(Java& java, const char* holderClass, const FailureAction& noDriver, jbyteArray port,
                         jbyteArray addressArg, jint addressLength, jobject holder)
{
    constexpr jint ADDRESS_LIMIT = 16;
    const auto setUdevName = java.method<void(String)>(holderClass, "setUdevName");
    const RendlowDriver driver(java.name(port));
    const std::string address = readTextArgument(java, addressArg, addressLength, ADDRESS_LIMIT);

    char name[UDEV_NAME_SIZE] = {};
    const bool isFound = driver.readPlatformType(noDriver) == PLATFORM_UDEV &&
                         RM_getUdevDeviceName(driver.host(), driver.port(), address.c_str(), name) == RM_STATUS_OK;
    setUdevName(holder, isFound ? textOf(name) : NOTHING);
    return isFound ? RM_STATUS_OK : RM_STATUS_ERROR;
}

jint Java_RmApiJni_JniGetUdevName(JNIEnv* env, jobject, jbyteArray port, jbyteArray address, jint length, jobject lun)
{
    return runNative(env, MULTIPATH_OPTIONS,
                     [&](Java& java) { return tellUdevName(java, "LunInfo", {}, port, address, length, lun); });
}

jint Java_RmApiJni_JniMpGetUdevName(JNIEnv* env, jobject, jbyteArray port, jbyteArray address, jint length,
                                    jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) {
        const FailureAction noDriver = {.message = "\nGetUdev: Error: failed call to get MP initialize."};
        return tellUdevName(java, TEMPLATE_CLASS, noDriver, port, address, length, holder);
    });
}
