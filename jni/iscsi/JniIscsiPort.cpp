// An iSCSI function as a port: its attributes and statistics, whether it is in service and whether it boots.
#include "RmDiag.h"
#include "RmPortControl.h"
#include "jni/iscsi/JniIscsi.h"
#include "jni/support/JniSupportAttributes.h"

// ---- Attributes

static constexpr uint32_t BLOCK_ROOM = 2048;
static constexpr jint UNKNOWN_HEALTH = 2;

static constexpr AttributeRow OF_ADAPTER[] = {
    row::required(row::text(SerialNumber)),
    row::text(OperationalName),
    row::required(row::text(FirmwareVersion)),
    row::number(FirmwareStatus, UNKNOWN_HEALTH),
    row::text(BootBiosVersion),
    row::text(BootCodeVersion),
    row::required(row::text(Model)),
    row::text(DriverName),
    row::text(DriverVersion),
    row::required(row::number(DeviceId)),
    row::required(row::number(SubsystemDeviceId)),
    row::required(row::number(VendorId)),
    row::required(row::number(SubsystemVendorId)),
    row::required(row::number(FunctionType)),
    row::number(BootBiosState),
};

static constexpr AttributeRow OF_PORT[] = {
    row::given<Mac>(),
    row::given<jint>(),  // always 0
    row::number(CnaPortAttr784),
    row::number(CnaPortAttr785),
    row::number(CnaPortAttr786),
    row::lowByte(PortSupportedSpeed),
    row::lowByte(PortSpeed),
    row::lowByte(PortState),
    row::lowByte(PhysicalPortState),
    row::number(CnaPortAttr801),
};

jint Java_RmApiJni_JniGetIscsiHbaAttributes(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, {.trace = "JniGetIscsiAdapterAttributes"}, [&](Java& java) {
        const AttributeSetter setAttributes(java.lookUpClass("IscsiHbaAttributes"), "SetIscsiHbaAttributes", OF_ADAPTER);
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        AttributeBlock block(BLOCK_ROOM);
        const RM_STATUS status = block.read(RM_GetHBAAttributes, host, port);
        if (status == RM_STATUS_OK)
            setAttributes(holder, block.values());
        return status;
    });
}

jint Java_RmApiJni_JniGetIscsiPortAttributes(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("IscsiPortAttributes");
        const auto getMac = type.method<Mac()>("getMac");
        const AttributeSetter setAttributes(type, "SetIscsiPortAttributes", OF_PORT);
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        AttributeBlock block(BLOCK_ROOM);
        if (const RM_STATUS failed = block.read(RM_GetPortAttributes, host, port))
            return failed;

        const jobject mac = getMac(holder);
        const std::optional<HBA_NAME> key = block.values().findName(PortWWN);
        if (!key)
            return BRIDGE_NO_ATTRIBUTE;
        java.setMac(mac, *key);
        setAttributes(holder, block.values(), {Argument<Mac>(mac), Argument<jint>(0)});
        return RM_STATUS_OK;
    });
}

// ---- Statistics

jint Java_RmApiJni_JniIscsiGetPortStatistics(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    using SetStatistics = void(jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint,
                               jint, jint, jint, jint, jint, jint, jint, String, String, String, String, String);
    return runNative(env, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("IscsiPortStatistics");
        requireByteGetters(java, "JniIscsiIscsiGetPortStatistics", "JniIscsiIscsiGetPortStatistics");
        const auto setStatistics = type.method<SetStatistics>(
            "SetIscsiPortStatistics", noMemberMessage("JniIscsiGetPortStatistics", "SetIscsiPortStatistics").c_str());
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        _RM_ISCSI_PORT_STATISTICS all{};
        if (const RM_STATUS failed = RM_iSCSI_GetPortStatistics(host, port, &all))
            return failed;
        setStatistics(holder, all.NodeRoles, all.PortalCount, all.NodeCount, all.SessionCount, all.SessionFailureCount,
                      all.SessionDigestErrors, all.SessionConnectionTimeout, all.FormatErrors, all.LoginFailures,
                      all.LastFailureTime, all.LoginAcceptResponses, all.LoginOtherFailureResponses,
                      all.LoginRedirectResponses, all.LoginAuthFailureResponses, all.LoginAuthFailures,
                      all.LoginNegFailures, all.LogoutNormals, all.LogoutOthers, all.PortRowStatus, all.PortalRole,
                      all.PortalProtocol, all.PortalTag, all.LastFailureType, all.LastSessionFailureType,
                      all.LastFailureTargetAddress, all.LastSessionRemoteNodeName, all.LastFailureTargetName);
        return RM_STATUS_OK;
    });
}

// ---- Service and booting

// It asks nobody, and always says "disabled". The true state is among the attributes of the port.
jint Java_RmApiJni_JniGetPortState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject state)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto setEnabled = java.method<void(jboolean)>("PortState", "setPortEnabled");
        readFunctionAddress(java, hostArg, portArg);
        setEnabled(state, false);
        return RM_STATUS_OK;
    });
}

// For ports of any kind, so a Wwn or a Mac names this one.
jint Java_RmApiJni_JniSetPortState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject state)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("PortState");
        const auto isEnabled = type.method<jboolean()>("isPortEnabled");
        const auto setActivation = type.method<void(jint)>("setDynamicProperty");
        const HBA_NAME host = java.wwn(hostArg);
        HBA_NAME port{};
        const jint failed = java.runCatchingFailure([&] { port = java.wwn(portArg); });
        if (failed == BRIDGE_NO_OBJECT)
            port = java.mac(portArg);
        else if (failed)
            return failed;
        uint8_t activation = 0;
        const RM_STATUS status = RM_SetPortEnabled(host, port, isEnabled(state), &activation);
        if (status == RM_STATUS_OK)
            setActivation(state, jint(activation));
        return status;
    });
}

jint Java_RmApiJni_JniIscsiSetPortBootEnable(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject valueArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const IntHolder value = java.intHolder(valueArg);
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        const uint32_t boots = readBootValue(value);
        return RM_SetAdapterAttribute(host, port, IscsiBootBiosState, &boots, sizeof boots);
    });
}
