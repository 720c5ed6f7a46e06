// How this host takes part in remote management: six modes, each a combination of keys in two settings files.
#include <unistd.h>

#include "common/DiscSettings.h"
#include "common/HostAddress.h"
#include "common/Settings.h"
#include "common/security/GroupPermissions.h"
#include "jni/settings/JniSettings.h"

namespace {

// ---- The keys

struct Key {
    const char* file;
    const char* name;
    const char* yes = "enabled";
    const char* no = "disabled";

    std::string read() const
    {
        char value[256];
        getKeyValue(file, name, value, sizeof value);
        return value;
    }
    bool isYes() const { return read() == yes; }
    bool isNo() const { return read() == no; }
    bool write(const char* value) const { return replaceKeyValue(file, name, value) == RM_STATUS_OK; }
    bool write(bool value) const { return write(value ? yes : no); }
};

constexpr Key SERVES_OTHERS = {MAIN_SETTINGS_FILE, "ServerRemoteOperation"};
constexpr Key SECURE = {MAIN_SETTINGS_FILE, "SecureManagement"};
constexpr Key MANAGEMENT_HOST = {MAIN_SETTINGS_FILE, "ManagementHost", "true", "false"};
constexpr Key HOST_ADDRESS = {MAIN_SETTINGS_FILE, "MngmtHostIpAddress"};
constexpr Key DAEMONS = {MAIN_SETTINGS_FILE, "DaemonsEnabled"};
constexpr Key EXCLUDED = {MAIN_SETTINGS_FILE, "ExclusiveHostMgmnt", "true", "false"};
constexpr Key MANAGES_OTHERS = {DISC_SETTINGS_FILE, "ClientRemoteOperation"};
constexpr Key READ_ONLY = {DISC_SETTINGS_FILE, "ClientReadOnlyOperation"};
constexpr Key MODIFIABLE = {DISC_SETTINGS_FILE, "ClientOperationMode", "enabled", "locked"};

// ---- The modes

enum Mode : jint { LOCAL = 1, MANAGED, FULL, MANAGING, SECURED, WITHOUT_DAEMONS };

struct ModeKeys {
    bool servesOthers, isSecure, managesOthers, isManagementHost, hasDaemons;
};

constexpr ModeKeys MODES[] = {
    {false, false, false, false, true},   // LOCAL
    {true, false, false, false, true},    // MANAGED
    {true, false, true, false, true},     // FULL
    {false, false, true, true, true},     // MANAGING
    {false, true, true, false, true},     // SECURED
    {false, false, false, false, false},  // WITHOUT_DAEMONS
};

bool isMode(jint number)
{
    return number >= LOCAL && number <= WITHOUT_DAEMONS;
}

// What the front end is shown and what a change starts from differ where the keys fit no mode.
Mode modeOfKeys(bool isManagementHost, bool hasDaemons, Mode otherwise)
{
    if (SECURE.isYes())
        return SECURED;
    if (isManagementHost)
        return MANAGING;
    const bool servesOthers = SERVES_OTHERS.isYes();
    if (!MANAGES_OTHERS.isNo())
        return servesOthers ? FULL : otherwise;
    if (servesOthers)
        return MANAGED;
    return hasDaemons ? LOCAL : WITHOUT_DAEMONS;
}

struct Management {
    jint mode = 0;
    bool isReadOnly = false, isModifiable = false, isExcluded = false;
    jint port = 0;
    std::string address;  // of the management host

    bool operator==(const Management&) const = default;
};

jint agentPortOr(jint fallback)
{
    if (uint16_t port; getTcpPortNumber(&port) == RM_STATUS_OK)
        return port;
    jniTrace("Error calling getTcpPortNumber\n");
    return fallback;
}

// ---- Reading

bool isSet(RM_STATUS (*read)(uint32_t*))
{
    uint32_t flag = 0;
    return read(&flag) == RM_STATUS_OK && flag == 1;
}

Management shownManagement()
{
    const bool isManagementHost = isSet(getManagementHostMode);
    if (JNI_DEBUG)
        for (const Key& key : {SERVES_OTHERS, MODIFIABLE, READ_ONLY, MANAGES_OTHERS, SECURE, DAEMONS})
            jniTrace("%s: %s\n", key.name, key.read().c_str());
    char address[256];
    if (getMgmntHostIpAddress(address) != RM_STATUS_OK)
        *address = 0;
    return {.mode = modeOfKeys(isManagementHost, DAEMONS.isYes(), LOCAL),
            .isReadOnly = READ_ONLY.isYes(),
            .isModifiable = !MODIFIABLE.isNo(),
            .isExcluded = isSet(getExclusiveHostMgmnt),
            .port = agentPortOr(DEFAULT_OOB_PORT),
            .address = address};
}

Management presentManagement()
{
    return {.mode = modeOfKeys(MANAGEMENT_HOST.isYes(), !DAEMONS.isNo(), FULL),
            .isReadOnly = READ_ONLY.isYes(),
            .isModifiable = !MODIFIABLE.isNo(),
            .isExcluded = EXCLUDED.isYes(),
            .port = agentPortOr(0),
            .address = HOST_ADDRESS.read()};
}

// ---- Changing

RM_STATUS checkManagementHost(const char* address)
{
    if (!*address)
        return RM_STATUS_OK;
    if (!RIZ_ValidateHostAddress(address))
        return RM_STATUS_ERROR_INVALID_ARG;
    return RIZ_IsLocalHostAddress(address) == 1 ? RM_STATUS_ERROR_NO_ENTITY : RM_STATUS_OK;
}

RM_STATUS readWanted(Java& java, jobject object, Management& wanted)
{
    const JavaClass type = java.lookUpClass("ManagementMode");
    type.constructor<>();
    const auto getMode = type.method<jint()>("getMode");
    const auto getPort = type.method<jint()>("getTcpPortNumber");
    const auto isReadOnly = type.method<jboolean()>("isReadOnly");
    const auto isModifiable = type.method<jboolean()>("isUserModifiable");
    const auto isExcluded = type.method<jboolean()>("isExcludedFromMgmt");
    const auto getAddress = type.method<String()>("getMgmtHostAddress");

    wanted = {.mode = getMode(object),
              .isReadOnly = isReadOnly(object),
              .isModifiable = isModifiable(object),
              .port = getPort(object)};
    if (wanted.port != 0 && !isValidAgentPort(wanted.port))
        wanted.port = DEFAULT_OOB_PORT;
    if (wanted.mode != MANAGED && wanted.mode != FULL)
        return RM_STATUS_OK;
    wanted.address = getAddress(object).truncate(255).view();
    if (const RM_STATUS refused = checkManagementHost(wanted.address.c_str()))
        return refused;
    wanted.isExcluded = isExcluded(object);
    return RM_STATUS_OK;
}

bool writeMode(const ModeKeys& keys, const std::string& address)
{
    return SERVES_OTHERS.write(keys.servesOthers) && SECURE.write(keys.isSecure) &&
           MANAGES_OTHERS.write(keys.managesOthers) && MANAGEMENT_HOST.write(keys.isManagementHost) &&
           HOST_ADDRESS.write(address.c_str()) && DAEMONS.write(keys.hasDaemons);
}

bool writeKeys(const Management& wanted, jint presentPort)
{
    return MODIFIABLE.write(wanted.isModifiable) && READ_ONLY.write(wanted.isReadOnly) &&
           EXCLUDED.write(wanted.isExcluded) &&
           (!isMode(wanted.mode) || writeMode(MODES[wanted.mode - LOCAL], wanted.address)) &&
           (wanted.port == presentPort || setDiscConfigIntValue(wanted.port, AGENT_PORT_KEY) == 0);
}

// Also where the mode stays what it was: an earlier change may have been cut off.
RM_STATUS adjustAccess(bool isForGroups)
{
    if (isForGroups)
        return AddGroupPrivileges();
    if (canGroupsWriteSettings())
        return RemoveGroupPrivileges();
    return RM_STATUS_OK;
}

// Going without daemons stops none that runs: they stay away from the next boot on.
void adjustServices(const Management& before, const Management& now)
{
    constexpr char AGENT[] = "zadovaziro.service";
    if (now.mode == WITHOUT_DAEMONS)
        return setServiceEnabled(AGENT, false);
    if (now.port != before.port)
        restartServices();
    else if (now != before)
        restartManagementServices();
    if (before.mode == WITHOUT_DAEMONS)
        setServiceEnabled(AGENT, true);
}

RM_STATUS SetManagementModeUnix(Java& java, jobject object)
{
    Management wanted;
    if (const RM_STATUS refused = readWanted(java, object, wanted))
        return refused;
    const Management before = presentManagement();
    Management now = wanted;
    if (!isMode(now.mode))
        now.mode = before.mode;  // its keys stay

    const bool isForGroups = now.mode == SECURED, isRoot = geteuid() == 0;
    const bool changesAccess = isForGroups != (before.mode == SECURED);
    if (changesAccess && !hasManagementGroup())
        return RM_STATUS_ERROR_NO_MANAGEMENT_GROUP;
    if (!isRoot && isForGroups != canGroupsWriteSettings())
        return RM_STATUS_ERROR_WRITING_FILE;
    if (!writeKeys(wanted, before.port))
        return RM_STATUS_ERROR_WRITING_FILE;
    const RM_STATUS failed = isRoot ? adjustAccess(isForGroups) : RM_STATUS_OK;
    // Also after a failure: the keys are written, and repeating the change would find nothing to restart for.
    adjustServices(before, now);
    if (failed && (changesAccess || failed != RM_STATUS_ERROR_NO_MANAGEMENT_GROUP))
        return failed;
    java.traceNativeName(" SUCCESS");
    return RM_STATUS_OK;
}

}  // namespace

jint Java_RmApiJni_JniGetManagementMode(JNIEnv* env, jobject, jobject holder)
{
    return runNative(env, {.noObjectCode = BRIDGE_NO_METHOD}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("ManagementMode");
        type.constructor<>();
        const auto setMode = type.method<void(jint, jboolean, jboolean, jint, String, jboolean)>("setManagementMode");
        java.requireNotNull(holder);
        const Management shown = shownManagement();
        setMode(holder, shown.mode, shown.isReadOnly, shown.isModifiable, shown.port, shown.address, shown.isExcluded);
        java.traceNativeName(" SUCCESS");
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniSetManagementMode(JNIEnv* env, jobject, jobject mode)
{
    return runNative(env, {.isAwaited = true}, [&](Java& java) { return SetManagementModeUnix(java, mode); });
}

jint Java_RmApiJni_JniGetRemoteEnabled(JNIEnv*, jobject, jint)
{
    return 1;
}

jstring Java_RmApiJni_JniGetAdapterSet(JNIEnv* env, jobject)
{
    return runTextNative(env, {.trace = NO_TRACE}, [](Java& java) {
        if (!createFileIfMissing(MAIN_SETTINGS_FILE))
            return std::string();
        const std::string adapters = Key{MAIN_SETTINGS_FILE, "AdapterSet"}.read();
        java.traceNativeName(" NOT DONE");
        return adapters;
    });
}
