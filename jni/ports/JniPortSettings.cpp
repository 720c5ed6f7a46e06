// Natives that read and change settings of a port and of its adapter. The management API checks whether the adapter
// supports a setting.
#include <strings.h>

#include <algorithm>

#include "RmAttributes.h"
#include "RmCna.h"
#include "RmDiag.h"
#include "RmParams.h"
#include "RmServices.h"
#include "common/Bytes.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

constexpr size_t MAX_TEXT_LENGTH = 255;

// ---- Attributes

// Sets an attribute of the adapter to the number in `holder`, a Java GenericInt.
static jint setNumberAttribute(JNIEnv* env, jobject hostArg, jobject portArg, uint16_t tag, jobject holder)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const jint value = java.wrapIntHolder(holder).get();
        return RM_SetAdapterAttribute(host, port, tag, &value, sizeof value);
    });
}

jint Java_RmApiJni_JniSetPfcThrottle(JNIEnv* env, jobject, jobject host, jobject port, jobject value)
{
    return setNumberAttribute(env, host, port, PfcThrottleState, value);
}

jint Java_RmApiJni_JniSetVnTagState(JNIEnv* env, jobject, jobject host, jobject port, jobject value)
{
    return setNumberAttribute(env, host, port, VNTagState, value);
}

jint Java_RmApiJni_JniSetSRIOVState(JNIEnv* env, jobject, jobject host, jobject port, jobject value)
{
    return setNumberAttribute(env, host, port, SriovState, value);
}

jint Java_RmApiJni_JniSetVEPAState(JNIEnv* env, jobject, jobject host, jobject port, jobject value)
{
    return setNumberAttribute(env, host, port, VepaState, value);
}

// Sends a file with settings for VNTag to the adapter.
jint Java_RmApiJni_JniSetVnTagInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring path)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        rmvntagconfigInfo file{.kind = RM_VNTAG_CONFIG_FILE};
        copyText(file.path, java.readText(path).view());
        return RM_SetVNTagConfigInfo(host, port, &file);
    });
}

jint Java_RmApiJni_JniResetPortStatistics(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_ResetPortStatistics(host, port);
    });
}

// ---- Speeds

// Sets the speed of a Fibre Channel port, such as "8 Gbit/sec".
jint Java_RmApiJni_JniSetConfPortSpeed(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring speedArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const JavaText speed = java.readText(speedArg, MAX_TEXT_LENGTH);
        return RM_SetAdapterAttribute(host, port, ForcedLinkSpeed, speed.c_str(), uint32_t(speed.view().size() + 1));
    });
}

jint Java_RmApiJni_JniSetPhyPortSpeedSettings(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring speed,
                                              jint mode, jint cableLength)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_SetPhyPortSpeedSettings(host, port, java.readText(speed, MAX_TEXT_LENGTH).c_str(), mode, cableLength);
    });
}

// ---- Parameters of the firmware

jint Java_RmApiJni_JniGetFwParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    constexpr uint32_t MAX_PARAMS = 9;  // if an adapter has more parameters, the native fails
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaList list = java.wrapList(listArg);
        const JavaClass type = java.lookUpClass("FirmwareParameters");
        const auto newParam = type.constructor<>();
        const auto setParam = type.method<void(String, jint, jint)>("setFirmwareParams");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const auto params = fetchEntries<RM_FwParam>(
            {.firstCapacity = MAX_PARAMS, .retryCodes = {}},
            [&](RM_FwParam* buffer, uint32_t* count) { return RM_GetFwParams(host, port, buffer, count); });
        // A local adapter that is too hot reports no values. Java would then receive 0 for each parameter, and could
        // store these zeros.
        if (std::ranges::count(params.entries, RM_STATUS_ERROR_HBA_OVERHEAT, &RM_FwParam::status))
            return RM_STATUS_ERROR_HBA_OVERHEAT;
        list.fill(params.entries, [&](const RM_FwParam& param) {
            const jobject object = newParam();
            constexpr jint UNUSED = 0;
            setParam(object, param.name, UNUSED, param.value);
            return object;
        });
        return params.status;
    });
}

jint Java_RmApiJni_JniSetFwParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring name,
                                  jstring valueArg)
{
    constexpr size_t MAX_PARAM_NAME_LENGTH = 16;
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_FwParam param{};
        copyText(param.name, java.readText(name, MAX_PARAM_NAME_LENGTH).view());
        const JavaText value = java.readText(valueArg, MAX_TEXT_LENGTH);
        // The value of "topology" is a number. The parameters for congestion, such as CGN-BW, can have a number. All
        // other values are the text "Enabled" or "Disabled".
        const bool isCongestionNumber = strncasecmp(param.name, "CGN-", 4) == 0 && isdigit(uint8_t(*value.c_str()));
        const bool isNumber = strcasecmp(param.name, "topology") == 0 || isCongestionNumber;
        param.value = isNumber ? atoi(value.c_str()) : strcasecmp(value.c_str(), "Enabled") == 0;
        return RM_SetFwParam(host, port, &param);
    });
}

// ---- Priority levels of the fabric

// Reads the priority of the port, and the priority levels that the fabric offers.
jint Java_RmApiJni_JniGetPriorityLevelList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    constexpr uint32_t LOW = 1, MEDIUM = 2;
    return runNative(env, [&](Java& java) -> jint {
        const auto setCurrent = java.method<void(jint)>("PriorityLevelInfo", "setCurrentVozudPriority");
        const auto getRanges = java.method<ArrayList()>("PriorityLevelInfo", "getPriorityLevelRangeList");
        const JavaClass rangeType = java.lookUpClass("PriorityLevelRangeEntry");
        const auto newRange = rangeType.constructor<>();
        const auto setRange = rangeType.method<void(jbyte, jbyte, jint)>("SetPriorityLevelRangeEntry");

        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        _RM_PRIORITY_LEVEL_LIST priorities{};
        if (const RM_STATUS failed = RM_GetPriorityLevelList(host, port, &priorities))
            return failed;
        setCurrent(info, priorities.driverValue);  // the priority of the port
        if (priorities.levelCount > std::size(priorities.levels))
            return RM_STATUS_ERROR;
        // If the fabric has three levels, they are low, medium and high. If it has fewer, the first level is medium.
        const uint32_t first = priorities.levelCount == std::size(priorities.levels) ? LOW : MEDIUM;
        java.wrapList(getRanges(info)).createAndInsertElements(priorities.levelCount, [&](size_t index) {
            const jobject range = newRange();
            // The two bytes of a level are the limits of its range.
            setRange(range, jbyte(priorities.levels[index] >> 8), jbyte(priorities.levels[index]), jint(first + index));
            return range;
        });
        return RM_STATUS_OK;
    });
}

// Returns true if the driver can permanently store the priority of a single port. No driver for Linux can do this.
static bool canDriverStorePortPriority(HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t TYPES_WITH_STORED_PRIORITY[] = {0, 2, 12};  // RM_DriverType has no names for these types
    uint32_t type = 0;
    return RM_GetDriverType(host, port, &type) == RM_STATUS_OK && std::ranges::count(TYPES_WITH_STORED_PRIORITY, type);
}

// Sets the priority of the port (see JniGetPriorityLevelList()).
jint Java_RmApiJni_JniSetVozudPriority(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jlong priority)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        char request[64];
        snprintf(request, sizeof request, "VOzudPriority=0x%llx", static_cast<unsigned long long>(priority));
        const int flags = canDriverStorePortPriority(host, port) ? SET_PARAM_PERMANENT : 0;
        return RM_SetDriverParam(host, port, request, flags);
    });
}
