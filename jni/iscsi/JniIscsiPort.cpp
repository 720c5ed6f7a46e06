// Natives that read the attributes and the statistics of an iSCSI function. They also enable and disable the function,
// and set whether the host can boot from it.
#include "RmDiag.h"
#include "RmPortControl.h"
#include "jni/iscsi/JniIscsi.h"
#include "jni/support/JniSupportAttributes.h"

// ---- Attributes

static constexpr uint32_t BLOCK_SIZE = 2048;  // in bytes
static constexpr jint UNKNOWN_HEALTH = 2;     // Java receives this value if FirmwareStatus is missing

static constexpr AttributeRow ADAPTER_ROWS[] = {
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

static constexpr AttributeRow PORT_ROWS[] = {
    row::valuePassedByCaller<Mac>(),
    row::valuePassedByCaller<jint>(),  // always ALWAYS_ZERO
    row::number(CnaPortAttr784),      row::number(CnaPortAttr785), row::number(CnaPortAttr786),
    row::lowByte(PortSupportedSpeed), row::lowByte(PortSpeed),     row::lowByte(PortState),
    row::lowByte(PhysicalPortState),  row::number(CnaPortAttr801),
};

// Traces show this native under a different name, which must not change.
jint Java_RmApiJni_JniGetIscsiHbaAttributes(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, {.trace = "JniGetIscsiAdapterAttributes"}, [&](Java& java) {
        const AttributeSetter setAttributes(java.lookUpClass("IscsiHbaAttributes"), "SetIscsiHbaAttributes",
                                            ADAPTER_ROWS);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        AttributeBlock block(BLOCK_SIZE);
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
        const AttributeSetter setAttributes(type, "SetIscsiPortAttributes", PORT_ROWS);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        AttributeBlock block(BLOCK_SIZE);
        if (const RM_STATUS failed = block.read(RM_GetPortAttributes, host, port))
            return failed;

        const jobject mac = getMac(holder);
        // For an iSCSI function, this attribute contains the MAC address.
        const std::optional<HBA_NAME> address = block.values().findWwn(PortWWN);
        if (!address)
            return BRIDGE_NO_ATTRIBUTE;
        java.setMac(mac, *address);
        constexpr jint ALWAYS_ZERO = 0;  // the second argument of SetIscsiPortAttributes()
        setAttributes(holder, block.values(), {Argument<Mac>(mac), Argument<jint>(ALWAYS_ZERO)});
        return RM_STATUS_OK;
    });
}

// ---- Statistics

// The messages about missing methods of the Java classes Wwn and Mac contain this misspelled name. It must not change,
// because somebody may search for the messages.
static constexpr char MISSPELLED_NAME[] = "JniIscsiIscsiGetPortStatistics";

jint Java_RmApiJni_JniIscsiGetPortStatistics(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    using SetStatistics = void(jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint,
                               jint, jint, jint, jint, jint, jint, jint, String, String, String, String, String);
    return runNative(env, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("IscsiPortStatistics");
        throwIfFrontEndLacksWwnGetter(java, MISSPELLED_NAME);
        throwIfFrontEndLacksMacGetter(java, MISSPELLED_NAME);
        const auto setStatistics = type.method<SetStatistics>(
            "SetIscsiPortStatistics",
            formatMissingMemberMessage("JniIscsiGetPortStatistics", "SetIscsiPortStatistics").c_str());
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        _RM_ISCSI_PORT_STATISTICS statistics{};
        if (const RM_STATUS failed = RM_iSCSI_GetPortStatistics(host, port, &statistics))
            return failed;
        setStatistics(
            holder, statistics.NodeRoles, statistics.PortalCount, statistics.NodeCount, statistics.SessionCount,
            statistics.SessionFailureCount, statistics.SessionDigestErrors, statistics.SessionConnectionTimeout,
            statistics.FormatErrors, statistics.LoginFailures, statistics.LastFailureTime,
            statistics.LoginAcceptResponses, statistics.LoginOtherFailureResponses, statistics.LoginRedirectResponses,
            statistics.LoginAuthFailureResponses, statistics.LoginAuthFailures, statistics.LoginNegFailures,
            statistics.LogoutNormals, statistics.LogoutOthers, statistics.PortRowStatus, statistics.PortalRole,
            statistics.PortalProtocol, statistics.PortalTag, statistics.LastFailureType,
            statistics.LastSessionFailureType, statistics.LastFailureTargetAddress,
            statistics.LastSessionRemoteNodeName, statistics.LastFailureTargetName);
        return RM_STATUS_OK;
    });
}

// ---- Enabling the function, and booting from it

// Not supported: always reports that the port is disabled. JniGetIscsiPortAttributes() reads the real state, which is
// the attribute PortState.
jint Java_RmApiJni_JniGetPortState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject state)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto setEnabled = java.method<void(jboolean)>("PortState", "setPortEnabled");
        readHostAndMac(java, hostArg, portArg);  // only checks that both arguments are valid
        setEnabled(state, false);
        return RM_STATUS_OK;
    });
}

// Enables or disables a port of any kind. So `portArg` can be a Java Wwn or a Java Mac.
jint Java_RmApiJni_JniSetPortState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject state)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("PortState");
        const auto isEnabled = type.method<jboolean()>("isPortEnabled");
        const auto setActivation = type.method<void(jint)>("setDynamicProperty");
        const HBA_NAME host = java.readWwn(hostArg);
        HBA_NAME port{};
        const jint failed = java.runCatchingFailure([&] { port = java.readWwn(portArg); });
        if (failed == BRIDGE_NO_OBJECT)  // `portArg` is not a Java Wwn
            port = java.readMac(portArg);
        else if (failed)
            return failed;
        uint8_t activation = 0;  // an RM_ParamActivation: says when the change takes effect
        const RM_STATUS status = RM_SetPortEnabled(host, port, isEnabled(state), &activation);
        if (status == RM_STATUS_OK)
            setActivation(state, jint(activation));
        return status;
    });
}

jint Java_RmApiJni_JniIscsiSetPortBootEnable(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject valueArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const IntHolder value = java.wrapIntHolder(valueArg);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const uint32_t boots = readBootEnabledFlagFromJava(value);
        return RM_SetAdapterAttribute(host, port, IscsiBootBiosState, &boots, sizeof boots);
    });
}
