// What the transceivers of a port tell of themselves.
#include <algorithm>

#include "RmParams.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportMembers.h"

namespace {

class Transceivers {
public:
    explicit Transceivers(Java& java) : m_type(java.lookUpClass("HbaDigitalDiagnostics")) {}

    void fill(jobject holder, const RM_SFF_DATA& data) const
    {
        constexpr size_t EXTENDED_COMPLIANCE = 36;
        const RM_SFF_SUMMARY& module = data.summary;
        const jint company[] = {module.VendorOui[0], module.VendorOui[1], module.VendorOui[2]};
        const bool isExtended = data.version > 1;
        m_set(holder, module.VendorName, module.VendorSN, module.DateCode, module.VendorPN, module.VendorRev, company,
              jint{module.Identifier}, jint{module.ExtIdentifier}, jint{module.Connector}, jlong{module.Wavelength},
              isExtended ? module.FcSpeeds : 0, module.TxPower, module.RxPower, module.Vcc, module.Temperature,
              module.TxBiasCurrent, module.SerialIdValid, module.DiagnosticsValid, module.VendorValid, data.version,
              isExtended ? data.pageA0[EXTENDED_COMPLIANCE] : 0);
    }

    jobject make(const RM_SFF_DATA& data) const
    {
        const jobject made = m_make();
        fill(made, data);
        return made;
    }

private:
    using Setter = void(String, String, String, String, String, IntArray, jint, jint, jint, jlong, jint, jfloat, jfloat,
                        jfloat, jfloat, jfloat, jboolean, jboolean, jboolean, jint, jint);
    const JavaClass m_type;
    const Constructor<> m_make = lookUp(m_type);
    const Method<Setter> m_set = lookUp(m_type, "SetDigitalDiagnostics");
};

}  // namespace

jint Java_RmApiJni_JniGetSffData(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder,
                                 jboolean ownThread)
{
    return runNative(env, {.threadFlag = ownThread}, [&](Java& java) {
        const Transceivers transceivers(java);
        const auto [host, port] = java.address(hostArg, portArg);
        RM_SFF_DATA data{};
        uint32_t size = sizeof data;
        const RM_STATUS status = RM_GetSffData(host, port, &data, &size);
        if (status == RM_STATUS_OK)
            transceivers.fill(holder, data);
        return status;
    });
}

jint Java_RmApiJni_JniGetTrunkedSffData(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg,
                                        jboolean ownThread)
{
    return runNative(env, {.threadFlag = ownThread}, [&](Java& java) -> jint {
        const Transceivers transceivers(java);
        const JavaList list = java.list(listArg);
        const auto [host, port] = java.address(hostArg, portArg);
        RM_TRUNK_INFO trunk{};
        if (const RM_STATUS failed = RM_GetTrunkInfo(host, port, &trunk))
            return failed;
        if (trunk.portCount == 0)
            return RM_STATUS_ERROR;

        const uint32_t room = std::min<uint32_t>(trunk.linkCount, TRUNK_MAX_LINKS);
        RM_TRUNKED_SFF_DATA data{.laneCount = std::min(trunk.linkCount / trunk.portCount, room)};
        uint32_t size = uint32_t(sizeof data.laneCount + room * sizeof(RM_SFF_DATA));
        if (const RM_STATUS failed = RM_GetTrunkedSffData(host, port, &trunk, &data, &size))
            return failed;
        list.fill(std::span(data.lanes, std::min(data.laneCount, room)),
                  [&](const RM_SFF_DATA& lane) { return transceivers.make(lane); });
        return RM_STATUS_OK;
    });
}
