#include "jni/cna/JniCnaDcb.h"

#include "RmAttributes.h"

PortAddress readHostAndWwpnOrMac(Java& java, jobject host, jobject port, jint portKind)
{
    const auto getMac = java.method<Mac()>("Wwn", "getMac");
    if (portKind != PORT_KIND_WITHOUT_WWN)
        return java.readHostAndWwpn(host, port);
    // A port without a world-wide name is identified by its MAC address.
    const HBA_NAME hostAddress = java.readWwn(host);
    const jobject mac = getMac(port);
    if (!mac)
        throw JavaFailure{BRIDGE_EXCEPTION};
    return {hostAddress, java.readMac(mac)};
}

QcnSupport readQcnSupport(const PortAddress& address)
{
    constexpr uint32_t FEATURE_QCN = FEATURE_CNA_445;  // the capability 445 says whether the port supports QCN
    // Only ports with RoCE can support QCN. So for other ports, the second capability is not read.
    for (const uint32_t capability : {uint32_t{FEATURE_ROCE}, FEATURE_QCN}) {
        uint32_t value = 0;
        const RM_STATUS status = RM_GetHBAFeature(address.host, address.port, capability, &value);
        if (status != RM_STATUS_OK || value != 1)
            return {status, false};
    }
    return {RM_STATUS_OK, true};
}

void traceDcbFeature(const RM_CEE_FEATURE& feature)
{
    const std::pair<const char*, uint32_t> fields[] = {{"fName", feature.nFeatureId}, {"enabled", feature.bEnabled},
                                                       {"willing", feature.bWilling}, {"advertise", feature.bAdvertise},
                                                       {"error", feature.bError},     {"sync", feature.bSync}};
    for (const auto& [name, value] : fields)
        jniTrace("\n %s from feature=====%d", name, value);
}

// Stores 1 in `holder` if the port has data center bridging (DCB). Stores 0 if it has none, or if this cannot be read.
jint Java_RmApiJni_JniGetCnaDcbAvailability(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder)
{
    return runNative(env, [&](Java& java) {
        const IntHolder available = java.wrapIntHolder(holder);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_CEE_DCBX dcbx{};
        available.set(jint(RM_CNA_GetDcbxPortVars(host, port, &dcbx) == RM_STATUS_OK && dcbx.DCBXState != CEE_NO_DCB));
        return RM_STATUS_OK;
    });
}
