// The native that reads the settings for data center bridging (DCB). For most settings, Java receives two objects: the
// first contains the active setting, and the second contains the configured setting.
#include "jni/cna/JniCnaDcb.h"
#include "jni/support/JniSupportMembers.h"

namespace {

// Converts the DCB settings of a port to Java objects. The settings come from the management API as records.
class DcbConverter {
public:
    explicit DcbConverter(Java& java) : m_java(java) {}

    // Fills a Java CnaCeeInfo. `qcn` is null if the port does not support congestion notification.
    void fillInfo(jobject info, const RM_CEE_PARAMS& params, const RM_QCN_PARAMS* qcn) const
    {
        const jobject qcnActive = qcn ? createQcn(qcn->operational) : nullptr;
        const jobject qcnConfig = qcn ? createQcn(qcn->administered) : nullptr;
        const jobject lldp = createLldp(params.lldp), dcbx = createDcbx(params.dcbx);
        const jobject pfcActive = createPfc(params.pfcOperational), pfcConfig = createPfc(params.pfcAdministered);
        const jobjectArray tlvActive = readTLVArray(params.tlvOperational);
        const jobjectArray tlvConfig = readTLVArray(params.tlvAdministered);
        const jobject groupsActive = createGroups(params.pgOperational),
                      groupsConfig = createGroups(params.pgAdministered);
        m_setInfo(info, lldp, dcbx, pfcActive, pfcConfig, tlvActive, tlvConfig, groupsActive, groupsConfig, qcnActive,
                  qcnConfig);
    }

private:
    // Each function below converts a record, or a part of a record, to a new Java object.

    jintArray readCeePriorityArray(uint32_t bitmap) const
    {
        jint priorities[PRIORITY_COUNT];
        for (size_t i = 0; i < PRIORITY_COUNT; ++i)
            priorities[i] = bitmap >> i & 1;
        return jintArray(m_java.make<IntArray>(priorities));
    }

    jobjectArray readPriorityGroupMatrix(std::span<const uint32_t> groups) const
    {
        const jobjectArray matrix = m_rowType.newArray(groups.size());
        for (size_t group = 0; group < groups.size(); ++group) {
            jniTrace("\n priority bitmap for priorityGroup=%d ........", int(group));
            m_java.setElement(matrix, group, readCeePriorityArray(groups[group]));
        }
        return matrix;
    }

    jobject readCeeFeatureData(const RM_CEE_FEATURE& feature) const
    {
        traceDcbFeature(feature);
        return m_newFeature(feature.nFeatureId, feature.bEnabled != 0, feature.bWilling != 0, feature.bAdvertise != 0,
                            feature.bSync != 0, feature.bError != 0);
    }

    // Creates a Java array with an element for each application TLV. The element of an unused TLV is null.
    jobjectArray readTLVArray(const RM_CEE_APP_TLV& tlv) const
    {
        const jobjectArray array = m_tlvType.newArray(std::size(tlv.entries));
        for (size_t i = 0; i < std::size(tlv.entries); ++i) {
            const RM_CEE_APP_ENTRY& entry = tlv.entries[i];
            if (entry.ProtocolID != 0)
                m_java.setElement(array, i,
                                  m_newTlv(readCeeFeatureData(tlv.feature), entry.ProtocolSelector, entry.ProtocolID,
                                           readCeePriorityArray(entry.PriorityBitMap)));
        }
        return array;
    }

    jobject createLldp(const RM_CEE_LLDP& lldp) const
    {
        jniTrace("\n transmitFlag======%d\n receiveFlag======%d", lldp.TxState, lldp.RxState);
        jniTrace("\n portDescFlag======%d\n sysDescFlag======%d\n sysNameFlag======%d\n sysCapFlag======%d",
                 lldp.PortDescriptionTLV, lldp.SystemDescriptionTLV, lldp.SystemNameTLV, lldp.SystemCapabilitiesTLV);
        return m_newLldp(lldp.TxState != 0, lldp.PortDescriptionTLV != 0, lldp.SystemDescriptionTLV != 0,
                         lldp.SystemNameTLV != 0, lldp.SystemCapabilitiesTLV != 0, lldp.RxState != 0);
    }

    jobject createDcbx(const RM_CEE_DCBX& dcbx) const
    {
        jniTrace("\n dcbxState======%d\n dcbxMode======%d\n operatingVersion======%d\n maxVersion======%d",
                 dcbx.DCBXState, dcbx.DCBXMode, dcbx.OperatingVersion, dcbx.MaxVersion);
        return m_newDcbx(dcbx.DCBXState != 0, dcbx.DCBXMode, dcbx.OperatingVersion, dcbx.MaxVersion);
    }

    jobject createPfc(const RM_CEE_PFC& pfc) const
    {
        return m_newPfc(readCeeFeatureData(pfc.feature), readCeePriorityArray(pfc.PriorityBitMap));
    }

    jobject createGroups(const RM_CEE_PG_SETTINGS& groups) const
    {
        for (int group = 0; group < CEE_PRIORITY_GROUP_COUNT; ++group)
            jniTrace("\n bandwidth value for priority=%d is........%d", group, groups.Bandwidth[group]);
        return m_newGroups(readCeeFeatureData(groups.feature), readPriorityGroupMatrix(groups.PriorityMembership),
                           readCeePriorityArray(groups.PG15PriorityMembership), groups.Bandwidth,
                           groups.NumPGSupported);
    }

    jobject createQcn(const RM_QCN_SETTING& qcn) const
    {
        return m_newQcn(readCeeFeatureData(qcn.feature), readCeePriorityArray(qcn.CNPVBitMap),
                        readCeePriorityArray(qcn.ReadyBitMap));
    }

    using SetInfo = void(CeeLLDPInfo, CeeDCBXInfo, CeePFCInfo, CeePFCInfo, ArrayOf<CeeTLVInfo>, ArrayOf<CeeTLVInfo>,
                         CeePriorityGroup, CeePriorityGroup, CeeQCNInfo, CeeQCNInfo);

    Java& m_java;
    const JavaClass m_rowType = m_java.lookUpClass("[I");  // the class of int[]
    const JavaClass m_tlvType = m_java.lookUpClass("CeeTLVInfo");
    const Method<SetInfo> m_setInfo = lookUp(m_java.lookUpClass("CnaCeeInfo"), "setCnaCeeInfo");
    const Constructor<jint, jboolean, jboolean, jboolean, jboolean, jboolean> m_newFeature =
        lookUpJavaConstructor(m_java.lookUpClass("CeeFeatureInfo"));
    const Constructor<jboolean, jboolean, jboolean, jboolean, jboolean, jboolean> m_newLldp =
        lookUpJavaConstructor(m_java.lookUpClass("CeeLLDPInfo"));
    const Constructor<jboolean, jint, jint, jint> m_newDcbx = lookUpJavaConstructor(m_java.lookUpClass("CeeDCBXInfo"));
    const Constructor<CeeFeatureInfo, IntArray> m_newPfc = lookUpJavaConstructor(m_java.lookUpClass("CeePFCInfo"));
    const Constructor<CeeFeatureInfo, jint, jint, IntArray> m_newTlv = lookUpJavaConstructor(m_tlvType);
    const Constructor<CeeFeatureInfo, ArrayOf<IntArray>, IntArray, IntArray, jint> m_newGroups =
        lookUpJavaConstructor(m_java.lookUpClass("CeePriorityGroup"));
    const Constructor<CeeFeatureInfo, IntArray, IntArray> m_newQcn =
        lookUpJavaConstructor(m_java.lookUpClass("CeeQCNInfo"));
};

// Reads the settings of the port, or the default settings. Returns false after a failure.
bool readDcbSettings(const PortAddress& address, bool wantsDefaults, RM_CEE_PARAMS& params)
{
    if (wantsDefaults)
        jniTrace(" JNI: Java_RmApiJni_JniGetCnaCeeInfo()->Getting CEE Defaults\n");
    params.defaults = wantsDefaults;
    const RM_STATUS status = RM_CNA_GetCEE_Params(address.host, address.port, &params);
    jniTrace(" JNI: Java_RmApiJni_JniGetCnaCeeInfo()->RM_CNA_GetCEE_Params status===%d...\n", status);
    return status == RM_STATUS_OK;
}

bool readQcnParams(const PortAddress& address, RM_QCN_PARAMS& params)
{
    const RM_STATUS status = RM_CNA_GetQCN_Params(address.host, address.port, &params);
    jniTrace("JNI: Java_RmApiJni_JniGetCnaCeeInfo()->RM_CNA_GetQCN_Params status===%d\n", status);
    return status == RM_STATUS_OK;
}

}  // namespace

// Reads the DCB settings of a port. If the management library cannot read them, the native does not return the status
// of the library, but always RM_STATUS_ERROR.
jint Java_RmApiJni_JniGetCnaCeeInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info, jint portKind,
                                    jboolean wantsDefaults)
{
    return runNative(env, {.noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) -> jint {
        const DcbConverter converter(java);
        const PortAddress address = readHostAndWwpnOrMac(java, hostArg, portArg, portKind);
        RM_CEE_PARAMS params{};
        if (!readDcbSettings(address, wantsDefaults, params))
            return RM_STATUS_ERROR;
        const auto [failed, hasQcn] = readQcnSupport(address);
        RM_QCN_PARAMS qcn{};
        if (failed || (hasQcn && !readQcnParams(address, qcn)))
            return RM_STATUS_ERROR;
        converter.fillInfo(info, params, hasQcn ? &qcn : nullptr);
        return RM_STATUS_OK;
    });
}
