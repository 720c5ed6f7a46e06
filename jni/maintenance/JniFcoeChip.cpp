// Natives for the FCoE chip of older converged adapters: its parameters, its priority groups (which share the bandwidth
// of the link), and the settings for FIP, the protocol that finds FCoE switches.
#include "RmChip.h"
#include "jni/support/JniSupport.h"

// ---- Parameters

// Reads the parameters of the FCoE chip of an older converged adapter.
jint Java_RmApiJni_JniGetZozoviParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info,
                                      jboolean isNewThread)
{
    using SetParams = void(jint, jint, jint, jchar, jint, jint, jint, jint, jint, jint, jint, jint, jint);
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) {
        const auto setInfo = java.method<SetParams>("CeeInfo", "SetCeeInfo");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        ZozoviParams chip{};
        const RM_STATUS status = RM_GetZozoviParams(host, port, &chip);
        // The version consists of four bytes. Byte 1 is a letter, which Java receives after the three numbers.
        const auto getVersionByte = [&](int byte) { return jint(uint8_t(chip.FwVersion >> 8 * byte)); };
        if (status == RM_STATUS_OK)
            setInfo(info, getVersionByte(3), getVersionByte(2), getVersionByte(0), jchar(getVersionByte(1)),
                    chip.DcxPresent, chip.CurrentPauseType, chip.ConfigPauseType, chip.CurrentPPPPriority,
                    chip.ConfigPPPPriority, chip.CurrentFCoEPriority, chip.ConfigFCoEPriority, chip.CurrentUifPortType,
                    chip.ConfigUifPortType);
        return status;
    });
}

// Reads the additional parameters of the FCoE chip.
jint Java_RmApiJni_JniGetZozoviAddnlParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info,
                                           jboolean isNewThread)
{
    return runNative(env, {.trace = NO_TRACE, .registersThread = isNewThread}, [&](Java& java) {
        const auto setInfo = java.method<void(jint, jint, jint)>("CeeAddnlInfo", "SetAddnlCeeInfo");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_CEE_ADDL_PARAMS params{.version = 1};
        const RM_STATUS status = RM_CEE_GetAddlParams(host, port, &params);
        if (status == RM_STATUS_OK)
            setInfo(info, params.version, jint(params.PfcFlag), params.DcbxMode);
        return status;
    });
}

// Sets one parameter of the FCoE chip.
jint Java_RmApiJni_JniSetZozoviParam(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint id, jint value)
{
    jniTrace(" JNI: Java_RmApiJni_JniSetZozoviParam\n");  // this trace has no "()", unlike those of runNative()
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_SetZozoviParam(host, port, uint32_t(id), uint32_t(value));
    });
}

// ---- Priority groups

// Reads the priority groups of the FCoE chip, which share the bandwidth of the link.
jint Java_RmApiJni_JniGetEtsPgParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info,
                                     jboolean isNewThread)
{
    using SetGroups =
        void(jint, jint, jint, jint, ByteArray, ByteArray, ByteArray, ByteArray, ByteArray, ByteArray, ByteArray);
    return runNative(env, {.trace = NO_TRACE, .registersThread = isNewThread}, [&](Java& java) {
        const auto setInfo = java.method<SetGroups>("FcoePgGetInfo", "SetFcoePgGetInfo");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_ETS_PG_INFO ets{};
        const RM_STATUS status = RM_GetEtsPgInfo(host, port, &ets);
        // The Java method also has parameters for `fixed` and `fixed2`. These two arrays contain constants, which are
        // the same for each adapter (see RM_ETS_PG_INFO).
        if (status == RM_STATUS_OK)
            setInfo(info, ets.groupCount, ets.inSync, ets.operational.groupCount, ets.configured.groupCount,
                    ets.priorities, ets.fixed, ets.fixed2, ets.operational.PgBitMap, ets.operational.PgBandwidth,
                    ets.configured.PgBitMap, ets.configured.PgBandwidth);
        return status;
    });
}

// Sets the priority groups of the FCoE chip, which share the bandwidth of the link.
jint Java_RmApiJni_JniSetEtsPgParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    // This trace contains neither the full name of the native nor "()". So runNative() cannot print it.
    jniTrace(" JNI: Java_RmApiJni_JniSetEtsPgParam\n");
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto getBitMap = java.method<jbyte(jint)>("FcoePgInfo", "getPgBitMap");
        const auto getBandwidth = java.method<jbyte(jint)>("FcoePgInfo", "getPgBandwidth");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        constexpr int GROUP_COUNT = 3;  // the front end always sets this number of groups
        RM_ETS_PG groups{.groupCount = GROUP_COUNT};
        readBytes(getBitMap, info, groups.PgBitMap);
        readBytes(getBandwidth, info, groups.PgBandwidth);
        return RM_SetEtsPgInfo(host, port, &groups);
    });
}

// ---- FIP

// The value of RM_CHIP_FIP_PARAMS::FipMode if FIP is on. The member `on` of the union is then valid, and otherwise
// `off`.
constexpr uint8_t FIP_ON = 1;

// Reads the settings of the FCoE chip for FIP, the protocol that finds FCoE switches.
jint Java_RmApiJni_JniGetFcoeFipsParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info,
                                        jboolean isNewThread)
{
    using SetFip = void(jint, jint, jint, jbyte, jbyte, jbyte, ByteArray, ByteArray);
    return runNative(env, {.trace = NO_TRACE, .registersThread = isNewThread}, [&](Java& java) -> jint {
        const auto setInfo = java.method<SetFip>("FcoeFipInfo", "SetFcoeFipInfo");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_CHIP_FIP_PARAMS fip;
        memset(&fip, 0, sizeof fip);  // clears the whole union of `on` and `off`
        fip.version = 1;
        if (const RM_STATUS failed = RM_GetFcoeFipParams(host, port, &fip))
            return failed;
        // If FIP is off, the chip reports only the FC-MAP and, in the field `value`, the VLAN ID. Java then receives 0
        // for the other settings.
        const bool isOn = fip.FipMode == FIP_ON;
        const uint32_t fcMap = isOn ? 0 : fip.off.FcMap;
        const RM_ChipFipOn values = isOn ? fip.on : RM_ChipFipOn{.VlanId = fip.off.value};
        setInfo(info, fip.version, fcMap, jint(values.VlanId), values.supportedAddressing, values.preferredAddressing,
                fip.FipMode, values.FabricName, values.SwitchName);
        return RM_STATUS_OK;
    });
}

// Sets the settings of the FCoE chip for FIP, the protocol that finds FCoE switches.
jint Java_RmApiJni_JniSetFcoeFipsParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("FcoeFipInfo");
        const auto getMode = type.method<jbyte()>("getFipMode");
        const auto getSupported = type.method<jbyte()>("getSupportedAddrMode");
        const auto getPreferred = type.method<jbyte()>("getPreferredAddrMode");
        const auto getSwitchByte = type.method<jbyte(jint)>("getSwitchNameByte");
        const auto getFabricByte = type.method<jbyte(jint)>("getFabricNameByte");
        const auto getFcMap = type.method<jint()>("getFcMap");
        const auto getVersion = type.method<jint()>("getVersion");
        const auto getVlanId = type.method<jint()>("getVlanId");

        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_CHIP_FIP_PARAMS fip;
        memset(&fip, 0, sizeof fip);
        fip.version = uint32_t(getVersion(info));
        fip.FipMode = uint8_t(getMode(info));
        if (fip.FipMode == FIP_ON) {
            fip.on.VlanId = uint16_t(getVlanId(info));
            fip.on.supportedAddressing = uint8_t(getSupported(info));
            fip.on.preferredAddressing = uint8_t(getPreferred(info));
            readBytes(getFabricByte, info, fip.on.FabricName.wwn);
            readBytes(getSwitchByte, info, fip.on.SwitchName.wwn);
        } else {
            fip.off.FcMap = uint32_t(getFcMap(info));
            fip.off.value = uint16_t(getVlanId(info));  // this field contains the VLAN ID
        }
        return RM_SetFcoeFipParams(host, port, &fip);
    });
}
