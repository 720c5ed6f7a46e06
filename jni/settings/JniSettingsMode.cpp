// Reads and changes the management mode of this host: whether it manages other hosts, and whether they can manage it.
// Each mode is a combination of values in two settings files.
#include <unistd.h>

#include "common/DiscSettings.h"
#include "common/HostAddress.h"
#include "common/Settings.h"
#include "common/security/GroupPermissions.h"
#include "jni/settings/JniSettings.h"

namespace {

// ---- The settings that form a mode

struct Setting {
    const char* file;
    const char* name;
    const char* yes = "enabled";  // this text is stored for true
    const char* no = "disabled";  // this text is stored for false

    std::string read() const
    {
        char value[256];
        if (getKeyValue(file, name, value, sizeof value) == RM_STATUS_ERROR_OPENING_RESOURCE)
            throwIfCallerMayRead(file);
        return value;
    }
    bool isYes() const { return read() == yes; }
    bool isNo() const { return read() == no; }
    bool write(const char* value) const { return replaceKeyValue(file, name, value) == RM_STATUS_OK; }
    bool write(bool value) const { return write(value ? yes : no); }
};

constexpr Setting ALLOWS_REMOTE_MANAGEMENT = {MAIN_SETTINGS_FILE, "ServerRemoteOperation"};
constexpr Setting SECURE_MANAGEMENT = {MAIN_SETTINGS_FILE, "SecureManagement"};
constexpr Setting MANAGEMENT_HOST = {MAIN_SETTINGS_FILE, "ManagementHost", "true", "false"};
constexpr Setting MANAGEMENT_HOST_ADDRESS = {MAIN_SETTINGS_FILE, "MngmtHostIpAddress"};
constexpr Setting DAEMONS_ENABLED = {MAIN_SETTINGS_FILE, "DaemonsEnabled"};
constexpr Setting EXCLUDED_FROM_MANAGEMENT = {MAIN_SETTINGS_FILE, "ExclusiveHostMgmnt", "true", "false"};
constexpr Setting MANAGES_REMOTE_HOSTS = {DISC_SETTINGS_FILE, "ClientRemoteOperation"};
constexpr Setting READ_ONLY = {DISC_SETTINGS_FILE, "ClientReadOnlyOperation"};
constexpr Setting MODIFIABLE = {DISC_SETTINGS_FILE, "ClientOperationMode", "enabled", "locked"};

// ---- The modes

enum Mode : jint {
    LOCAL = 1,        // this host manages only its own adapters
    MANAGED,          // other hosts can manage this host
    FULL,             // this host manages other hosts, and they can manage this host
    MANAGING,         // this host manages other hosts, but they cannot manage this host
    SECURED,          // secure management
    WITHOUT_DAEMONS,  // like LOCAL, but the management services do not run
};

struct ModeSettings {
    bool allowsRemoteManagement = false;
    bool isSecure = false;
    bool managesRemoteHosts = false;
    bool isManagementHost = false;
    bool hasDaemons = true;
};

// The settings of each mode, in the order of the enum: from LOCAL to WITHOUT_DAEMONS
constexpr ModeSettings MODES[] = {
    {},
    {.allowsRemoteManagement = true},
    {.allowsRemoteManagement = true, .managesRemoteHosts = true},
    {.managesRemoteHosts = true, .isManagementHost = true},
    {.isSecure = true, .managesRemoteHosts = true},
    {.hasDaemons = false},
};

bool isKnownMode(jint number)
{
    return number >= LOCAL && number <= WITHOUT_DAEMONS;
}

// Returns the mode to which the stored settings belong, or `fallback` if they do not belong to any mode.
Mode findStoredManagementMode(bool isManagementHost, bool hasDaemons, Mode fallback)
{
    if (SECURE_MANAGEMENT.isYes())
        return SECURED;
    if (isManagementHost)
        return MANAGING;
    const bool allowsRemoteManagement = ALLOWS_REMOTE_MANAGEMENT.isYes();
    // By default, a host manages remote hosts. So a missing value also counts as a yes.
    if (!MANAGES_REMOTE_HOSTS.isNo())
        return allowsRemoteManagement ? FULL : fallback;
    if (allowsRemoteManagement)
        return MANAGED;
    return hasDaemons ? LOCAL : WITHOUT_DAEMONS;
}

struct ManagementSettings {
    jint mode = 0;
    bool isReadOnly = false, isModifiable = false, isExcluded = false;
    jint port = 0;
    std::string address;  // the address of the management host

    bool operator==(const ManagementSettings&) const = default;
};

jint readTcpPortOfAgent(jint fallback)
{
    uint16_t port;
    const RM_STATUS status = getTcpPortNumber(&port);
    if (status == RM_STATUS_OK)
        return port;
    if (status == RM_STATUS_ERROR_FILE_NOT_FOUND)  // the file is missing or cannot be read
        throwIfCallerMayRead(DISC_SETTINGS_FILE);
    jniTrace("Error calling getTcpPortNumber\n");
    return fallback;
}

// ---- Reading

// Returns true if the call of `read` succeeds and stores the value 1. The call fails if it cannot read the file, or if
// it cannot write the default of a missing setting. setting.isYes() ends the native only in the first case.
bool isSettingEnabled(RM_STATUS (*read)(uint32_t*), const Setting& setting)
{
    uint32_t flag = 0;
    return read(&flag) == RM_STATUS_OK ? flag == 1 : setting.isYes();
}

// Reads the settings that the front end shows. Throws a JavaFailure if a file cannot be read. `shown` then contains
// only the settings that were read before.
void readSettingsForFrontEnd(ManagementSettings& shown)
{
    shown.isReadOnly = READ_ONLY.isYes();
    shown.isModifiable = !MODIFIABLE.isNo();  // by default, the user can modify the mode
    shown.port = readTcpPortOfAgent(DEFAULT_OOB_PORT);
    const bool isManagementHost = isSettingEnabled(getManagementHostMode, MANAGEMENT_HOST);
    if (JNI_DEBUG)
        for (const Setting& key : {ALLOWS_REMOTE_MANAGEMENT, MODIFIABLE, READ_ONLY, MANAGES_REMOTE_HOSTS,
                                   SECURE_MANAGEMENT, DAEMONS_ENABLED})
            jniTrace("%s: %s\n", key.name, key.read().c_str());
    shown.isExcluded = isSettingEnabled(getExclusiveHostMgmnt, EXCLUDED_FROM_MANAGEMENT);
    shown.address = MANAGEMENT_HOST_ADDRESS.read();
    constexpr Mode MODE_IF_UNCLEAR = LOCAL;  // if the settings do not belong to any mode
    shown.mode = findStoredManagementMode(isManagementHost, DAEMONS_ENABLED.isYes(), MODE_IF_UNCLEAR);
}

// Reads the settings that a change replaces. For missing or invalid values, the result can differ from that of
// readSettingsForFrontEnd(). The purpose of this difference is not known, so keep it.
ManagementSettings readSettingsBeforeChange()
{
    constexpr Mode MODE_IF_UNCLEAR = FULL;  // if the settings do not belong to any mode
    constexpr jint PORT_IF_UNKNOWN = 0;
    return {.mode = findStoredManagementMode(MANAGEMENT_HOST.isYes(), !DAEMONS_ENABLED.isNo(), MODE_IF_UNCLEAR),
            .isReadOnly = READ_ONLY.isYes(),
            .isModifiable = !MODIFIABLE.isNo(),
            .isExcluded = EXCLUDED_FROM_MANAGEMENT.isYes(),
            .port = readTcpPortOfAgent(PORT_IF_UNKNOWN),
            .address = MANAGEMENT_HOST_ADDRESS.read()};
}

// ---- Changing

// Returns RM_STATUS_OK if the address is empty, or is the address of another host.
RM_STATUS checkManagementHostAddress(const char* address)
{
    if (!*address)
        return RM_STATUS_OK;
    if (!RIZ_ValidateHostAddress(address))
        return RM_STATUS_ERROR_INVALID_ARG;
    return RIZ_IsLocalHostAddress(address) == 1 ? RM_STATUS_ERROR_NO_ENTITY : RM_STATUS_OK;
}

RM_STATUS readNewSettings(Java& java, jobject object, ManagementSettings& newSettings)
{
    const JavaClass type = java.lookUpClass("ManagementMode");
    type.throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
    const auto getMode = type.method<jint()>("getMode");
    const auto getPort = type.method<jint()>("getTcpPortNumber");
    const auto isReadOnly = type.method<jboolean()>("isReadOnly");
    const auto isModifiable = type.method<jboolean()>("isUserModifiable");
    const auto isExcluded = type.method<jboolean()>("isExcludedFromMgmt");
    const auto getAddress = type.method<String()>("getMgmtHostAddress");

    newSettings = {.mode = getMode(object),
                   .isReadOnly = isReadOnly(object),
                   .isModifiable = isModifiable(object),
                   .port = getPort(object)};
    // Port 0 is also valid: the daemon then does not search for hosts out of band.
    if (newSettings.port != 0 && !isValidAgentPort(newSettings.port))
        newSettings.port = DEFAULT_OOB_PORT;
    // The address of the management host, and the flag that excludes this host from management, are only useful if
    // other hosts can manage this host.
    if (newSettings.mode != MANAGED && newSettings.mode != FULL)
        return RM_STATUS_OK;
    constexpr size_t MAX_ADDRESS_LENGTH = 255;
    newSettings.address = getAddress(object).truncate(MAX_ADDRESS_LENGTH).view();
    if (const RM_STATUS invalid = checkManagementHostAddress(newSettings.address.c_str()))
        return invalid;
    newSettings.isExcluded = isExcluded(object);
    return RM_STATUS_OK;
}

// Stores the settings of a mode, and the address of the management host. Stops at the first setting that cannot be
// stored.
bool writeSettingsOfManagementMode(const ModeSettings& settings, const std::string& address)
{
    return ALLOWS_REMOTE_MANAGEMENT.write(settings.allowsRemoteManagement) &&
           SECURE_MANAGEMENT.write(settings.isSecure) && MANAGES_REMOTE_HOSTS.write(settings.managesRemoteHosts) &&
           MANAGEMENT_HOST.write(settings.isManagementHost) && MANAGEMENT_HOST_ADDRESS.write(address.c_str()) &&
           DAEMONS_ENABLED.write(settings.hasDaemons);
}

// Stores the settings, and the port only if it differs from `currentPort`. Stops at the first setting that cannot be
// stored.
bool writeManagementSettings(const ManagementSettings& newSettings, jint currentPort)
{
    if (!MODIFIABLE.write(newSettings.isModifiable) || !READ_ONLY.write(newSettings.isReadOnly) ||
        !EXCLUDED_FROM_MANAGEMENT.write(newSettings.isExcluded))
        return false;
    // An unknown mode is not an error: the stored mode then remains unchanged. MODES begins with the mode LOCAL.
    if (isKnownMode(newSettings.mode) &&
        !writeSettingsOfManagementMode(MODES[newSettings.mode - LOCAL], newSettings.address))
        return false;
    return newSettings.port == currentPort || setDiscConfigIntValue(newSettings.port, AGENT_PORT_KEY) == 0;
}

// ---- Access of the management groups. In the mode SECURED, their members can write the settings files.

bool isRoot()
{
    return geteuid() == 0;
}

// Checks whether this process can give the management groups the access that the new management mode requires. The
// native calls this function before it changes the mode.
RM_STATUS checkIfGroupAccessCanBeUpdated(bool groupsNeedAccess, bool isAccessChanging)
{
    if (isAccessChanging && !hasManagementGroup())
        return RM_STATUS_ERROR_NO_MANAGEMENT_GROUP;
    // Only root can change the access of the groups.
    if (!isRoot() && groupsNeedAccess != canManagementGroupsWriteSettings())
        return RM_STATUS_ERROR_WRITING_FILE;
    return RM_STATUS_OK;
}

// Gives the management groups access to the settings files, or takes it away. The native also calls this function if
// the access is not changing, because an earlier change may have been interrupted.
RM_STATUS updateGroupAccessToSettings(bool groupsNeedAccess, bool isAccessChanging)
{
    RM_STATUS status = RM_STATUS_OK;
    if (groupsNeedAccess)
        status = AddGroupPrivileges();
    else if (canManagementGroupsWriteSettings())
        status = RemoveGroupPrivileges();
    // On a system without management groups, this fails. It only matters if the access is changing.
    return status == RM_STATUS_ERROR_NO_MANAGEMENT_GROUP && !isAccessChanging ? RM_STATUS_OK : status;
}

// ---- Changing the mode

// Restarts the management services if the settings have changed. In the mode WITHOUT_DAEMONS, the services continue
// until the next boot.
//
// Also decides whether the agent starts at the next boot. For the discovery daemon, JniSettingsDiscovery.cpp does this.
void applySettingsToServices(const ManagementSettings& before, const ManagementSettings& after)
{
    constexpr char AGENT[] = "zadovaziro.service";
    if (after.mode == WITHOUT_DAEMONS)
        return setServiceEnabled(AGENT, false);
    if (after.port != before.port)
        restartServices();  // also restarts the discovery daemon, which reads the port only when it starts
    else if (after != before)
        restartServicesExceptDiscovery();
    if (before.mode == WITHOUT_DAEMONS)
        setServiceEnabled(AGENT, true);
}

RM_STATUS SetManagementModeUnix(Java& java, jobject object)
{
    ManagementSettings newSettings;
    if (const RM_STATUS invalid = readNewSettings(java, object, newSettings))
        return invalid;
    const ManagementSettings before = readSettingsBeforeChange();
    // `after` describes the host after the change. It differs from `newSettings` only if Java has passed an unknown
    // mode, because writeManagementSettings() then does not change the stored mode.
    ManagementSettings after = newSettings;
    if (!isKnownMode(after.mode))
        after.mode = before.mode;

    // In the mode SECURED, the members of the management groups can write the settings files.
    const bool groupsNeedAccess = after.mode == SECURED;
    const bool isAccessChanging = groupsNeedAccess != (before.mode == SECURED);
    if (const RM_STATUS failed = checkIfGroupAccessCanBeUpdated(groupsNeedAccess, isAccessChanging))
        return failed;
    if (!writeManagementSettings(newSettings, before.port))
        return RM_STATUS_ERROR_WRITING_FILE;
    // For other users than root, checkIfGroupAccessCanBeUpdated() has checked that the access need not change.
    const RM_STATUS accessStatus =
        isRoot() ? updateGroupAccessToSettings(groupsNeedAccess, isAccessChanging) : RM_STATUS_OK;
    // Restart the services even after a failure. The new settings are already stored, so a second attempt would find no
    // difference, and not restart the services.
    applySettingsToServices(before, after);
    if (accessStatus == RM_STATUS_OK)
        java.traceNativeName(" SUCCESS");
    return accessStatus;
}

}  // namespace

jint Java_RmApiJni_JniGetManagementMode(JNIEnv* env, jobject, jobject holder)
{
    // If the VM cannot create a Java text, the front end expects BRIDGE_NO_METHOD. Most other natives return
    // BRIDGE_NO_OBJECT in this case.
    return runNative(env, {.noObjectCode = BRIDGE_NO_METHOD}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("ManagementMode");
        type.throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
        const auto setMode = type.method<void(jint, jboolean, jboolean, jint, String, jboolean)>("setManagementMode");
        java.throwIfNull(holder);
        // The front end receives these values for settings that cannot be read. If it ignores the status, and the user
        // presses OK, the mode 0 keeps the stored mode.
        ManagementSettings shown = {.mode = 0, .isModifiable = true, .port = DEFAULT_OOB_PORT};
        const jint failed = java.runCatchingFailure([&] { readSettingsForFrontEnd(shown); });
        setMode(holder, shown.mode, shown.isReadOnly, shown.isModifiable, shown.port, shown.address, shown.isExcluded);
        if (!failed)
            java.traceNativeName(" SUCCESS");
        return failed;
    });
}

jint Java_RmApiJni_JniSetManagementMode(JNIEnv* env, jobject, jobject mode)
{
    // The process must not end while the native restarts the services, because they would remain stopped.
    return runNative(env, {.delaysProcessEnd = true}, [&](Java& java) { return SetManagementModeUnix(java, mode); });
}

// Always returns 1, which means "enabled". This native reads no settings, and exists only because the front end calls
// it. JniGetManagementMode() reads the real state.
jint Java_RmApiJni_JniGetRemoteEnabled(JNIEnv*, jobject, jint)
{
    return 1;
}

// Returns the setting that says which adapters the front end shows.
jstring Java_RmApiJni_JniGetAdapterSet(JNIEnv* env, jobject)
{
    return runNativeReturningText(env, {.trace = NO_TRACE}, [](Java& java) {
        // Like the functions in common/Settings.h, this native creates a missing settings file when it reads a value.
        if (!createFileIfMissing(MAIN_SETTINGS_FILE))
            return std::string();
        const std::string adapters = Setting{MAIN_SETTINGS_FILE, "AdapterSet"}.read();
        java.traceNativeName(" NOT DONE");  // the text is wrong, but the traces have always contained it
        return adapters;
    });
}
