// Settings of a port and of its adapter. Whether the adapter has a setting is the library's to say.
#include <strings.h>

#include <algorithm>

#include "RmAttributes.h"
#include "RmCna.h"
#include "RmDiag.h"
#include "RmParams.h"
#include "RmServices.h"
#include "common/Bytes.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportRoom.h"

constexpr size_t LONGEST_TEXT = 255;

// ---- Attributes that can be set

static jint setNumber(JNIEnv* env, jobject hostArg, jobject portArg, uint16_t tag, jobject holder)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        const jint value = java.intHolder(holder).get();
        return RM_SetAdapterAttribute(host, port, tag, &value, sizeof value);
    });
}

jint Java_RmApiJni_JniSetPfcThrottle(JNIEnv* env, jobject, jobject host, jobject port, jobject value)
{
    return setNumber(env, host, port, PfcThrottleState, value);
}

jint Java_RmApiJni_JniSetVnTagState(JNIEnv* env, jobject, jobject host, jobject port, jobject value)
{
    return setNumber(env, host, port, VNTagState, value);
}

jint Java_RmApiJni_JniSetSRIOVState(JNIEnv* env, jobject, jobject host, jobject port, jobject value)
{
    return setNumber(env, host, port, SriovState, value);
}

jint Java_RmApiJni_JniSetVEPAState(JNIEnv* env, jobject, jobject host, jobject port, jobject value)
{
    return setNumber(env, host, port, VepaState, value);
}

jint Java_RmApiJni_JniSetVnTagInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring path)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        rmvntagconfigInfo file{.kind = RM_VNTAG_CONFIG_FILE};
        copyText(file.path, java.text(path).view());
        return RM_SetVNTagConfigInfo(host, port, &file);
    });
}

jint Java_RmApiJni_JniResetPortStatistics(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_ResetPortStatistics(host, port);
    });
}

// ---- Speeds

jint Java_RmApiJni_JniSetConfPortSpeed(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring speedArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        const JavaText speed = java.text(speedArg, LONGEST_TEXT);
        return RM_SetAdapterAttribute(host, port, ForcedLinkSpeed, speed.c_str(), uint32_t(speed.view().size() + 1));
    });
}

jint Java_RmApiJni_JniSetPhyPortSpeedSettings(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring speed,
                                              jint mode, jint cableLength)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_SetPhyPortSpeedSettings(host, port, java.text(speed, LONGEST_TEXT).c_str(), mode, cableLength);
    });
}

// ---- Parameters of the firmware

jint Java_RmApiJni_JniGetFwParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    constexpr uint32_t MOST_PARAMS = 9;
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaList list = java.list(listArg);
        const JavaClass type = java.lookUpClass("FirmwareParameters");
        const auto makeParam = type.constructor<>();
        const auto setParam = type.method<void(String, jint, jint)>("setFirmwareParams");
        const auto [host, port] = java.address(hostArg, portArg);
        const auto params = fetchEntries<RM_FwParam>(
            {.first = MOST_PARAMS, .retryCodes = {}},
            [&](RM_FwParam* room, uint32_t* count) { return RM_GetFwParams(host, port, room, count); });
        list.fill(params.entries, [&](const RM_FwParam& param) {
            const jobject object = makeParam();
            setParam(object, param.name, 0, param.value);
            return object;
        });
        return params.status;
    });
}

jint Java_RmApiJni_JniSetFwParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring name,
                                  jstring valueArg)
{
    constexpr size_t LONGEST_NAME = 16;
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        RM_FwParam param{};
        copyText(param.name, java.text(name, LONGEST_NAME).view());
        const JavaText value = java.text(valueArg, LONGEST_TEXT);
        const bool isNumber = strcasecmp(param.name, "topology") == 0;
        param.value = isNumber ? atoi(value.c_str()) : strcasecmp(value.c_str(), "Enabled") == 0;
        return RM_SetFwParam(host, port, &param);
    });
}

// ---- Priorities

jint Java_RmApiJni_JniGetPriorityLevelList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    constexpr uint32_t LOW = 1, MEDIUM = 2;
    return runNative(env, [&](Java& java) -> jint {
        const auto setCurrent = java.method<void(jint)>("PriorityLevelInfo", "setCurrentVozudPriority");
        const auto getRanges = java.method<ArrayList()>("PriorityLevelInfo", "getPriorityLevelRangeList");
        const JavaClass rangeType = java.lookUpClass("PriorityLevelRangeEntry");
        const auto makeRange = rangeType.constructor<>();
        const auto setRange = rangeType.method<void(jbyte, jbyte, jint)>("SetPriorityLevelRangeEntry");

        const auto [host, port] = java.address(hostArg, portArg);
        _RM_PRIORITY_LEVEL_LIST offered{};
        if (const RM_STATUS failed = RM_GetPriorityLevelList(host, port, &offered))
            return failed;
        setCurrent(info, offered.driverValue);
        if (offered.levelCount > std::size(offered.levels))
            return RM_STATUS_ERROR;
        // A fabric has a low level only when it has all three.
        const uint32_t first = offered.levelCount == std::size(offered.levels) ? LOW : MEDIUM;
        java.list(getRanges(info)).fillByIndex(offered.levelCount, [&](size_t index) {
            const jobject range = makeRange();
            setRange(range, jbyte(offered.levels[index] >> 8), jbyte(offered.levels[index]), jint(first + index));
            return range;
        });
        return RM_STATUS_OK;
    });
}

static bool keepsItsPriority(HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t DRIVER_TYPES[] = {0, 2, 12};
    uint32_t type = 0;
    return RM_GetDriverType(host, port, &type) == RM_STATUS_OK && std::ranges::count(DRIVER_TYPES, type);
}

jint Java_RmApiJni_JniSetVozudPriority(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jlong priority)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        char request[64];
        snprintf(request, sizeof request, "VOzudPriority=0x%llx", static_cast<unsigned long long>(priority));
        return RM_SetDriverParam(host, port, request, keepsItsPriority(host, port) ? SET_PARAM_PERMANENT : 0);
    });
}
