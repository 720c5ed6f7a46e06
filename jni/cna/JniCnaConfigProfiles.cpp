// Which functions the ports of an adapter have now and after the next reboot, and the profiles that it offers.
#include <array>

#include "jni/cna/JniCnaConfig.h"
#include "jni/support/JniSupportMembers.h"
#include "jni/support/JniSupportRoom.h"

namespace {

// ---- The front end's classes. Each holds a list of the next.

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
    const Constructor<> newProfile = lookUp(profile);
    const Method<void(jint, String, jboolean, jboolean)> setProfile = lookUp(profile, "SetProfileConfig");
};

// ---- To Java

// Where each pair has a key, the value of the pair that this key names.
std::array<uint32_t, PROTOCOL_LIMIT_COUNT> limitsOf(const RM_ADAPTER_CONFIG_INFO& record)
{
    std::array<uint32_t, PROTOCOL_LIMIT_COUNT> limits{};
    for (size_t i = 0; i < limits.size(); ++i)
        if (const uint32_t key = record.protocolLimits[i].key; key >= 1 && key <= PROTOCOL_LIMIT_COUNT)
            limits[i] = record.protocolLimits[key - 1].value;
    return limits;
}

struct ConfigFiller : ConfigTypes {
    using SetInfo = void(jint, jint, jint, jint, jint, jboolean, jboolean, jboolean, jboolean, jboolean, IntArray,
                         jboolean, jboolean);
    using SetConfig = void(jint, jboolean, jboolean, jint, jint, jint, jint, jboolean);
    using SetFunction = void(jint, jboolean, jboolean, jboolean, jboolean, jboolean, jboolean, jint, Wwn);

    const Method<SetInfo> setInfo = lookUp(info, "SetAdapterConfigInfo");
    const Method<SetConfig> setConfig = lookUp(config, "SetAdapterConfig");
    const Constructor<> newPort = lookUp(port), newFunction = lookUp(function);
    const Method<void(jint)> setMode = lookUp(port, "setMCType");
    const Method<SetFunction> setFunction = lookUp(function, "SetFunctionConfig");

    jobject functionOf(const RM_FUNCTION_CONFIG& record) const
    {
        const auto has = [&](uint8_t flag) { return (record.flags & flag) != 0; };
        const jobject object = newFunction();
        setFunction(object, record.protocol, has(FUNCTION_MAY_BE_OFF), has(FUNCTION_NIC_AVAILABLE),
                    has(FUNCTION_ROCE_AVAILABLE), has(FUNCTION_ISCSI_AVAILABLE), has(FUNCTION_FCOE_AVAILABLE),
                    has(SRIOV_Enabled), record.functionNumber, paddedMac(record.mac));
        return object;
    }

    jobject portOf(const RM_PORT_CONFIG& record) const
    {
        const jobject object = newPort();
        setMode(object, record.mcType);
        java.list(getFunctions(object)).fill(getUsedFunctions(record), [&](const auto& each) { return functionOf(each); });
        return object;
    }

    void fillConfig(jobject object, const RM_PROFILE_CONFIG& record) const
    {
        const auto has = [&](uint32_t flag) { return (record.flags & flag) != 0; };
        setConfig(object, record.profileId, has(PROFILE_SRIOV_ENABLED), has(PROFILE_FRONT_END_FLAG),
                  jint(getUsedPorts(record).size()), jint(getUsedFunctions(record.PortList.Port[0]).size()),
                  getProfileField(record, PROFILE_MAX_FUNCTIONS), getProfileField(record, PROFILE_IPL_MAX_FUNCTIONS),
                  has(PROFILE_SRIOV_MIXED));
        java.list(getPorts(object)).fill(getUsedPorts(record), [&](const auto& each) { return portOf(each); });
    }

    void fillInfo(jobject object, const RM_ADAPTER_CONFIG_INFO& record) const
    {
        const auto has = [&](uint32_t capability) { return (record.capabilities & capability) != 0; };
        setInfo(object, record.version, record.portNodes, record.portCount, record.MaxFCoEPFCount,
                record.MaxiSCSIPFCount, has(CONFIG_STORAGE), has(CONFIG_CONCURRENT_STORAGE),
                has(CONFIG_TWO_STORAGE_FUNCTIONS), has(CONFIG_FRONT_END_FLAG_1), has(CONFIG_FRONT_END_FLAG_2),
                limitsOf(record), record.rebootRequired != 0, has(CONFIG_ROCE));
        fillConfig(getActive(object), record.Active);
        fillConfig(getConfigured(object), record.Configured);
    }

    void fillProfiles(jobject object, std::span<const RM_PROFILE_ENTRY> entries) const
    {
        constexpr uint32_t FIRST_FOR_USERS = 16;
        java.list(getProfiles(object)).fill(entries, [&](const RM_PROFILE_ENTRY& entry) -> jobject {
            if (entry.id < FIRST_FOR_USERS)
                return nullptr;
            const jobject element = newProfile();
            setProfile(element, entry.id, entry.description, (entry.flags & PROFILE_OFFERS_ROCE) != 0,
                       (entry.flags & PROFILE_NIC_ONLY) != 0);
            return element;
        });
    }
};

// ---- From Java. What it does not carry stays as the record has it.

struct ConfigGetters : ConfigTypes {
    const Method<jint()> getProfileId = lookUp(config, "getProfileID"), getMode = lookUp(port, "getMCType"),
                         getProtocol = lookUp(function, "getFunctionProtocol");
    const Method<jboolean()> hasSriov = lookUp(function, "isSriovEnabled");

    // The front end expects 1003 when a value of a port or function cannot be had.
    template <typename Result>
    auto valueOf(const Method<Result()>& get, jobject object) const
    {
        return java.runStep({.code = BRIDGE_NO_OBJECT}, [&] { return get(object); });
    }

    // The number of elements. A list that is longer than the room is refused.
    template <typename Record, size_t ROOM>
    uint32_t takeList(jobject list, Record (&records)[ROOM]) const
    {
        uint32_t count = 0;
        java.list(list).forEach([&](jobject element) {
            if (count == ROOM)
                throw JavaFailure{RM_STATUS_ERROR_INVALID_ARG};
            take(element, records[count++]);
        });
        return count;
    }

    void take(jobject object, RM_FUNCTION_CONFIG& record) const
    {
        record.protocol = valueOf(getProtocol, object);
        record.flags = uint8_t((record.flags & ~SRIOV_Enabled) | (valueOf(hasSriov, object) ? SRIOV_Enabled : 0));
    }

    void take(jobject object, RM_PORT_CONFIG& record) const
    {
        record.mcType = valueOf(getMode, object);
        record.functionCount = takeList(getFunctions(object), record.funcConfig.Function);
    }

    void take(jobject object, RM_PROFILE_CONFIG& record) const
    {
        record.profileId = getProfileId(object);
        takeList(getPorts(object), record.PortList.Port);
    }
};

}  // namespace

jint Java_RmApiJni_JniGetAdapterConfigInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) {
        const ConfigFiller filler{{java}};
        const auto records = createCnaRecords(java, hostArg, portArg);
        records->updateSriovFlags();
        RM_ADAPTER_CONFIG_INFO config{};
        if (const RM_STATUS failed = records->readConfig(config))
            return failed;
        filler.fillInfo(holder, config);

        const auto profiles =
            fetchList(&RM_PROFILE_LIST::entries, {.first = 256, .countOffset = offsetof(RM_PROFILE_LIST, count)},
                      [&](RM_PROFILE_LIST* list) { return records->listProfiles(list); });
        if (profiles.status == RM_STATUS_OK)
            filler.fillProfiles(holder, profiles.entries);
        return profiles.status;
    });
}

jint Java_RmApiJni_JniSetAdapterConfigInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) {
        const ConfigGetters getters{{java}};
        const auto records = createCnaRecords(java, hostArg, portArg);
        RM_ADAPTER_CONFIG_INFO config{};
        if (const RM_STATUS failed = records->readConfig(config))
            return failed;
        getters.take(getters.getConfigured(holder), config.Configured);
        return records->writeConfig(config);
    });
}

jint Java_RmApiJni_JniSetAriFuncs(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint count)
{
    return runNative(env, {.trace = NO_TRACE},
                  [&](Java& java) { return createCnaRecords(java.address(hostArg, portArg))->setFunctionCount(count); });
}

jint Java_RmApiJni_JniSetAdapterConfigDefaults(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, {.trace = NO_TRACE},
                  [&](Java& java) { return createCnaRecords(java.address(hostArg, portArg))->restoreConfig(); });
}
