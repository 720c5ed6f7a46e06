// Natives that read the data of the transceivers of a port. A port that belongs to a trunk has several transceivers.
#include <algorithm>

#include "RmParams.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportMembers.h"

namespace {

// Passes the data of transceivers to Java objects.
class TransceiverObjects {
public:
    explicit TransceiverObjects(Java& java) : m_type(java.lookUpClass("HbaDigitalDiagnostics")) {}

    void fill(jobject holder, const RM_SFF_DATA& data) const
    {
        constexpr size_t EXTENDED_COMPLIANCE = 36;  // offset in page A0, as defined by SFF-8472
        const RM_SFF_SUMMARY& module = data.summary;
        const jint company[] = {module.VendorOui[0], module.VendorOui[1], module.VendorOui[2]};
        const bool isExtended = data.version > 1;  // version 1 does not have all fields: Java then receives 0 for them
        m_set(holder, module.VendorName, module.VendorSN, module.DateCode, module.VendorPN, module.VendorRev, company,
              jint{module.Identifier}, jint{module.ExtIdentifier}, jint{module.Connector}, jlong{module.Wavelength},
              isExtended ? module.FcSpeeds : 0, module.TxPower, module.RxPower, module.Vcc, module.Temperature,
              module.TxBiasCurrent, module.SerialIdValid, module.DiagnosticsValid, module.VendorValid, data.version,
              isExtended ? data.pageA0[EXTENDED_COMPLIANCE] : 0);
    }

    jobject create(const RM_SFF_DATA& data) const
    {
        const jobject object = m_newObject();
        fill(object, data);
        return object;
    }

private:
    using Setter = void(String, String, String, String, String, IntArray, jint, jint, jint, jlong, jint, jfloat, jfloat,
                        jfloat, jfloat, jfloat, jboolean, jboolean, jboolean, jint, jint);
    const JavaClass m_type;
    const Constructor<> m_newObject = lookUpJavaConstructor(m_type);
    const Method<Setter> m_set = lookUp(m_type, "SetDigitalDiagnostics");
};

}  // namespace

// Reads the data of the transceiver of a port. Fails if the port belongs to a trunk.
jint Java_RmApiJni_JniGetSffData(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder,
                                 jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) {
        const TransceiverObjects transceivers(java);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_SFF_DATA data{};
        uint32_t size = sizeof data;
        const RM_STATUS status = RM_GetSffData(host, port, &data, &size);
        if (status == RM_STATUS_OK)
            transceivers.fill(holder, data);
        return status;
    });
}

static uint32_t countLinksOfPort(const RM_TRUNK_INFO& trunk)
{
    switch (trunk.trunkMode) {
        case TRUNK_TWO_LINKS:
            return 2;
        case TRUNK_FOUR_LINKS:
            return 4;
        default:
            return trunk.linkCount / trunk.portCount;  // without a trunk, all ports have the same number of links
    }
}

// Reads the data of the transceivers of a port that belongs to a trunk.
jint Java_RmApiJni_JniGetTrunkedSffData(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg,
                                        jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) -> jint {
        const TransceiverObjects transceivers(java);
        const JavaList list = java.wrapList(listArg);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_TRUNK_INFO trunk{};
        if (const RM_STATUS failed = RM_GetTrunkInfo(host, port, &trunk))
            return failed;
        if (trunk.portCount == 0)
            return RM_STATUS_ERROR;

        // Each link has a transceiver. The record calls a link a lane. It has space for all links of the adapter,
        // although the port can have fewer.
        const uint32_t capacity = std::min<uint32_t>(trunk.linkCount, TRUNK_MAX_LINKS);
        RM_TRUNKED_SFF_DATA data{.laneCount = std::min(countLinksOfPort(trunk), capacity)};
        uint32_t size = uint32_t(sizeof data.laneCount + capacity * sizeof(RM_SFF_DATA));
        if (const RM_STATUS failed = RM_GetTrunkedSffData(host, port, &trunk, &data, &size))
            return failed;
        list.fill(std::span(data.lanes, std::min(data.laneCount, capacity)),
                  [&](const RM_SFF_DATA& transceiver) { return transceivers.create(transceiver); });
        return RM_STATUS_OK;
    });
}
