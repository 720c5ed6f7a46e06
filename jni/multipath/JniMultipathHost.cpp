// Reads the type of the multipath driver and the number of an adapter, and reads or changes the heartbeat of paths.
#include <span>

#include "jni/multipath/JniMultipath.h"

// Returns the PlatformType of the host, or 0 if it has no multipath driver.
jint Java_RmApiJni_JniGetMpHostEnabled(JNIEnv* env, jobject, jbyteArray host, jbyteArray port)
{
    return runNative(env, {.failureResult = 0},
                     [&](Java& java) { return RendlowDriver(java.readHostAndWwpn(host, port)).readPlatformType(); });
}

// Returns the number that the driver uses for the port, or -1. Unlike other natives, this native does not select the
// host for later calls.
jint Java_RmApiJni_JniGetMpAdapterNumber(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg)
{
    constexpr jint NONE = -1;
    return runNative(env, {.failureResult = NONE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        int32_t instance = 0;
        return RM_mplGetAdapterDriverDeviceInstance(host, port, &instance) == RM_STATUS_OK ? instance : NONE;
    });
}

// Finds the value of a parameter. If there are several parameters with this name, the function returns the last value.
static std::optional<uint32_t> findParameterValue(std::span<const mplCfgParamEntry> parameters, std::string_view name)
{
    std::optional<uint32_t> value;
    for (const mplCfgParamEntry& parameter : parameters)
        if (getTextView(parameter.name) == name)
            value = parameter.value;
    return value;
}

// Reads the interval of the heartbeat, and how many heartbeats may fail.
jint Java_RmApiJni_JniMpGetHeartbeatIntervals(JNIEnv* env, jobject, jbyteArray port, jobject holder)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) -> jint {
        const auto setIntervals = java.method<void(jint, jint)>(RESULT_CLASS, "SetMpHeartbeatIntervals");
        const RendlowDriver driver(java.readWwnFromBytes(port));

        mplCfgParamEntry parameters[MPL_MAX_CFG_PARAMS] = {};
        uint32_t count = MPL_MAX_CFG_PARAMS;
        if (RM_mplGetCfgParam(driver.host(), driver.port(), parameters, &count) != RM_STATUS_OK ||
            count > MPL_MAX_CFG_PARAMS)
            return RM_STATUS_ERROR;
        const auto interval = findParameterValue({parameters, count}, "hbeat-interval");
        const auto maxFailures = findParameterValue({parameters, count}, "hbeat-fail");
        if (!interval || !maxFailures)
            return RM_STATUS_ERROR;
        setIntervals(holder, *interval, *maxFailures);
        return RM_STATUS_OK;
    });
}

// Sets the interval of the heartbeat, and how many heartbeats may fail.
jint Java_RmApiJni_JniMpSetHeartbeatIntervals(JNIEnv* env, jobject, jbyteArray port, jint interval, jint maxFailures)
{
    return runNative(env, MULTIPATH_OPTIONS, [&](Java& java) {
        return RendlowDriver(java.readWwnFromBytes(port))
            .call(RM_mplSetCfgParam, uint32_t(interval), uint32_t(maxFailures));
    });
}
