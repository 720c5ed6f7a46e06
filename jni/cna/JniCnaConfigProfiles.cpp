// Natives for the functions that a converged adapter has now, and will have after the next restart. A profile is a set
// of functions that the user can select.
#include <array>

#include "jni/cna/JniCnaConfig.h"
#include "jni/support/JniSupportFetch.h"
#include "jni/support/JniSupportMembers.h"

namespace {

// ---- Java classes. An AdapterConfigInfo has two AdapterConfigs: the active and the configured functions. An
// AdapterConfig contains a list of ports, and each port a list of functions.

struct ConfigTypes {
    Java& java;
    const JavaClass info = java.lookUpClass("AdapterConfigInfo"), config = java.lookUpClass("AdapterConfig"),
                    port = java.lookUpClass("PortConfig"), function = java.lookUpClass("FunctionConfig"),
                    profile = java.lookUpClass("ProfileConfig");

    const Method<Object<"AdapterConfig">()> getActive = lookUp(info, "getActiveConfig"),
                                            getConfigured = lookUp(info, "getRebootConfig");
    const Method<ArrayList()> getPorts = lookUp(config, "getPortConfigs"),
                              getFunctions = lookUp(port, "getFunctionConfigs"),
                              getProfiles = lookUp(info, "getProfileList");
    const Constructor<> newProfile = lookUpJavaConstructor(profile);
    const Method<void(jint, String, jboolean, jboolean)> setProfile = lookUp(profile, "SetProfileConfig");
};

// ---- Creating Java objects from records

// Returns how many PCI functions can use each protocol. Only demo adapters have these limits. The `key` of an entry is
// the number of the entry that contains its limit, counted from 1.
std::array<uint32_t, PROTOCOL_LIMIT_COUNT> getMaxPciFunctionsPerProtocol(const RM_ADAPTER_CONFIG_INFO& record)
{
    std::array<uint32_t, PROTOCOL_LIMIT_COUNT> limits{};
    for (size_t i = 0; i < limits.size(); ++i)
        if (const uint32_t key = record.protocolLimits[i].key; key >= 1 && key <= PROTOCOL_LIMIT_COUNT)
            limits[i] = record.protocolLimits[key - 1].value;
    return limits;
}

// Stores the configuration of an adapter and the list of its profiles in Java objects.
struct ConfigFiller : ConfigTypes {
    using SetInfo = void(jint, jint, jint, jint, jint, jboolean, jboolean, jboolean, jboolean, jboolean, IntArray,
                         jboolean, jboolean);
    using SetConfig = void(jint, jboolean, jboolean, jint, jint, jint, jint, jboolean);
    using SetFunction = void(jint, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jint, Wwn);

    const Method<SetInfo> setInfo = lookUp(info, "SetAdapterConfigInfo");
    const Method<SetConfig> setConfig = lookUp(config, "SetAdapterConfig");
    const Constructor<> newPort = lookUpJavaConstructor(port), newFunction = lookUpJavaConstructor(function);
    const Method<void(jint)> setMode = lookUp(port, "setMCType");
    const Method<SetFunction> setFunction = lookUp(function, "SetFunctionConfig");

    jobject createFunction(const RM_FUNCTION_CONFIG& record) const
    {
        const auto hasFlag = [&](uint8_t flag) { return (record.flags & flag) != 0; };
        const jobject object = newFunction();
        setFunction(object, record.protocol, hasFlag(FUNCTION_MAY_BE_OFF), hasFlag(FUNCTION_NIC_AVAILABLE),
                    hasFlag(FUNCTION_ROCE_AVAILABLE), hasFlag(FUNCTION_ISCSI_AVAILABLE),
                    hasFlag(FUNCTION_FCOE_AVAILABLE), hasFlag(SRIOV_Enabled), record.functionNumber,
                    convertMacToWwn(record.mac));
        return object;
    }

    jobject createPort(const RM_PORT_CONFIG& record) const
    {
        const jobject object = newPort();
        setMode(object, record.mcType);
        java.wrapList(getFunctions(object)).fill(getUsedFunctions(record), [&](const auto& element) {
            return createFunction(element);
        });
        return object;
    }

    void fillConfig(jobject object, const RM_PROFILE_CONFIG& record) const
    {
        const auto hasFlag = [&](uint32_t flag) { return (record.flags & flag) != 0; };
        setConfig(object, record.profileId, hasFlag(PROFILE_SRIOV_ENABLED), hasFlag(PROFILE_FRONT_END_FLAG),
                  jint(getProfilePorts(record).size()), jint(getUsedFunctions(record.PortList.Port[0]).size()),
                  getNumberFromProfileFlags(record, PROFILE_MAX_FUNCTIONS),
                  getNumberFromProfileFlags(record, PROFILE_IPL_MAX_FUNCTIONS), hasFlag(PROFILE_SRIOV_MIXED));
        java.wrapList(getPorts(object)).fill(getProfilePorts(record), [&](const auto& element) {
            return createPort(element);
        });
    }

    void fillInfo(jobject object, const RM_ADAPTER_CONFIG_INFO& record) const
    {
        const auto hasFlag = [&](uint32_t capability) { return (record.capabilities & capability) != 0; };
        setInfo(object, record.version, record.portNodes, record.portCount, record.MaxFCoEPFCount,
                record.MaxiSCSIPFCount, hasFlag(CONFIG_STORAGE), hasFlag(CONFIG_CONCURRENT_STORAGE),
                hasFlag(CONFIG_TWO_STORAGE_FUNCTIONS), hasFlag(CONFIG_FRONT_END_FLAG_1),
                hasFlag(CONFIG_FRONT_END_FLAG_2), getMaxPciFunctionsPerProtocol(record), record.rebootRequired != 0,
                hasFlag(CONFIG_ROCE));
        fillConfig(getActive(object), record.Active);
        fillConfig(getConfigured(object), record.Configured);
    }

    void fillProfiles(jobject object, std::span<const RM_PROFILE_ENTRY> entries) const
    {
        constexpr uint32_t FIRST_VISIBLE_PROFILE = 16;  // the front end does not show profiles with a lower number
        java.wrapList(getProfiles(object)).fill(entries, [&](const RM_PROFILE_ENTRY& entry) -> jobject {
            if (entry.id < FIRST_VISIBLE_PROFILE)
                return nullptr;
            const jobject element = newProfile();
            setProfile(element, entry.id, entry.description, (entry.flags & PROFILE_OFFERS_ROCE) != 0,
                       (entry.flags & PROFILE_NIC_ONLY) != 0);
            return element;
        });
    }
};

// ---- Reading records from Java objects. The fields that a Java object does not contain keep their values.

struct ConfigGetters : ConfigTypes {
    const Method<jint()> getProfileId = lookUp(config, "getProfileID"), getMode = lookUp(port, "getMCType"),
                         getProtocol = lookUp(function, "getFunctionProtocol");
    const Method<jboolean()> hasSriov = lookUp(function, "isSriovEnabled");

    // Calls a getter of a port or a function. If the getter throws an exception, the native ends with BRIDGE_NO_OBJECT,
    // because the front end expects this code.
    template <typename Result>
    auto getValue(const Method<Result()>& get, jobject object) const
    {
        return java.runStep({.code = BRIDGE_NO_OBJECT}, [&] { return get(object); });
    }

    // Reads the elements of a Java list, and returns their number. If there are too many for `records`, the native ends
    // with RM_STATUS_ERROR_INVALID_ARG.
    template <typename Record, size_t CAPACITY>
    uint32_t readList(jobject list, Record (&records)[CAPACITY]) const
    {
        uint32_t count = 0;
        java.wrapList(list).forEach([&](jobject element) {
            if (count == CAPACITY)
                throw JavaFailure{RM_STATUS_ERROR_INVALID_ARG};
            readObject(element, records[count]);
            ++count;
        });
        return count;
    }

    void readObject(jobject object, RM_FUNCTION_CONFIG& record) const
    {
        record.protocol = getValue(getProtocol, object);
        record.flags = uint8_t((record.flags & ~SRIOV_Enabled) | (getValue(hasSriov, object) ? SRIOV_Enabled : 0));
    }

    void readObject(jobject object, RM_PORT_CONFIG& record) const
    {
        record.mcType = getValue(getMode, object);
        record.functionCount = readList(getFunctions(object), record.funcConfig.Function);
    }

    void readObject(jobject object, RM_PROFILE_CONFIG& record) const
    {
        record.profileId = getProfileId(object);
        readList(getPorts(object), record.PortList.Port);  // ignore the new count: the number of ports is fixed
    }
};

}  // namespace

// Reads which functions the ports have now and after the next restart, and lists the profiles of the adapter.
jint Java_RmApiJni_JniGetAdapterConfigInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) {
        const ConfigFiller filler{{java}};
        const auto settings = openCnaSettings(java, hostArg, portArg);
        // This call has an effect only in demo mode. The management library updates these flags itself.
        settings->updateSriovFlags();
        RM_ADAPTER_CONFIG_INFO config{};
        if (const RM_STATUS failed = settings->readConfig(config))
            return failed;
        filler.fillInfo(holder, config);

        const auto profiles = fetchList(&RM_PROFILE_LIST::entries,
                                        {.firstCapacity = 256, .countOffset = offsetof(RM_PROFILE_LIST, count)},
                                        [&](RM_PROFILE_LIST* list) { return settings->listProfiles(list); });
        if (profiles.status == RM_STATUS_OK)
            filler.fillProfiles(holder, profiles.entries);
        return profiles.status;
    });
}

// Sets which PCI functions the ports will have after the next restart.
jint Java_RmApiJni_JniSetAdapterConfigInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) {
        const ConfigGetters getters{{java}};
        const auto settings = openCnaSettings(java, hostArg, portArg);
        // Java has only a part of the configuration, so begin with the present one.
        RM_ADAPTER_CONFIG_INFO config{};
        if (const RM_STATUS failed = settings->readConfig(config))
            return failed;
        getters.readObject(getters.getConfigured(holder), config.Configured);
        return settings->writeConfig(config);
    });
}

// Sets how many PCI functions the adapter has.
jint Java_RmApiJni_JniSetAriFuncs(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint count)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        return openCnaSettings(java.readHostAndWwpn(hostArg, portArg))->setFunctionCount(count);
    });
}

jint Java_RmApiJni_JniSetAdapterConfigDefaults(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        return openCnaSettings(java.readHostAndWwpn(hostArg, portArg))->restoreDefaultConfig();
    });
}
