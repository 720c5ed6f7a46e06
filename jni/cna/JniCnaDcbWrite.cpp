// The native that writes the settings for data center bridging (DCB). Each part that the user has modified, such as
// DCBX or LLDP, is written separately, and its Java object receives the status.
#include <algorithm>

#include "jni/cna/JniCnaDcb.h"
#include "jni/support/JniSupportMembers.h"

namespace {

// ---- Java classes

struct FeatureType {
    const JavaClass type;
    const Method<jint()> getName = lookUp(type, "getFeatureName");
    const Method<jboolean()> isEnabled = lookUp(type, "isEnabled"), isWilling = lookUp(type, "isWilling"),
                             isAdvertise = lookUp(type, "isAdvertise"), isError = lookUp(type, "isError"),
                             isSync = lookUp(type, "isSync");
};

struct PartType {
    const JavaClass type;
    const Method<jboolean()> getModified = lookUp(type, "isModified");
    const Method<void(jint)> setCommitStatus = lookUp(type, "setCommitStatus");

    bool isModified(jobject part) const { return part && getModified(part); }
};

struct DcbxType : PartType {
    const Method<jboolean()> isEnabled = lookUp(type, "isEnabled");
    const Method<jint()> getMode = lookUp(type, "getDCBXMode"),
                         getOperatingVersion = lookUp(type, "getOperatingVersion"),
                         getMaxVersion = lookUp(type, "getMaxVersion");
};

struct LldpType : PartType {
    const Method<jboolean()> transmits = lookUp(type, "isTransmitEnabled"), receives = lookUp(type, "isReceiveEnabled"),
                             sendsPortDescription = lookUp(type, "isTransmitPortDescEnabled"),
                             sendsSystemDescription = lookUp(type, "isTransmitSystemDescEnabled"),
                             sendsSystemName = lookUp(type, "isTransmitSystemNameEnabled"),
                             sendsSystemCapabilities = lookUp(type, "isTransmitSystemCapEnabled");
};

struct NegotiatedType : PartType {
    const Method<CeeFeatureInfo()> getFeature = lookUp(type, "getFeature");
};

struct PfcType : NegotiatedType {
    const Method<IntArray()> getPriorities = lookUp(type, "getPriorityList");
};

struct TlvType : PfcType {
    const Method<jint()> getSelector = lookUp(type, "getProtocolSelector"), getProtocol = lookUp(type, "getProtocolId");
};

struct GroupsType : NegotiatedType {
    const Method<IntArray()> getBandwidths = lookUp(type, "getBandwidthList"),
                             getGroup15 = lookUp(type, "getPriorityGroup15");
    const Method<ArrayOf<IntArray>()> getMatrix = lookUp(type, "getPriorityMatrix");
};

struct InfoType {
    const JavaClass type;
    const Method<CeeLLDPInfo()> getLldp = lookUp(type, "getLLDPObj");
    const Method<CeeDCBXInfo()> getDcbx = lookUp(type, "getDCBXObj");
    const Method<CeePFCInfo()> getPfc = lookUp(type, "getPfcConfig"), getActivePfc = lookUp(type, "getPfcActive");
    const Method<CeeTLVInfo(jint)> getTlv = lookUp(type, "getTlvConfig"), getActiveTlv = lookUp(type, "getTlvActive");
    const Method<CeeQCNInfo()> getQcn = lookUp(type, "getQcnConfig");
    const Method<CeePriorityGroup()> getGroups = lookUp(type, "getPriorityGroupConfig"),
                                     getActiveGroups = lookUp(type, "getPriorityGroupActive");
};

// ---- Application TLVs. A port has a list of these TLVs. Each entry of the list assigns priorities to a protocol.

constexpr size_t EDITED_TLV_COUNT = 2;  // the user can only edit the first two entries

// Returns the complete new list of the port: the edited entries, and then the other entries of the port, without:
// - unused entries, because the adapter ignores all entries after an unused entry
// - entries with the same protocol as an edited entry
RM_CEE_APP_TLV mergeTlvEntries(const RM_CEE_APP_TLV& edited, const RM_CEE_APP_TLV& present)
{
    const auto editedEntries = std::span(edited.entries).first<EDITED_TLV_COUNT>();
    const auto otherEntries = std::span(present.entries).subspan<EDITED_TLV_COUNT>();
    const auto isUsed = [](const RM_CEE_APP_ENTRY& entry) { return entry.ProtocolID != 0; };
    const auto hasEditedProtocol = [&](const RM_CEE_APP_ENTRY& entry) {
        return std::ranges::any_of(editedEntries, [&](const RM_CEE_APP_ENTRY& editedEntry) {
            return editedEntry.ProtocolSelector == entry.ProtocolSelector && editedEntry.ProtocolID == entry.ProtocolID;
        });
    };
    RM_CEE_APP_TLV all{.feature = edited.feature};
    RM_CEE_APP_ENTRY* const next = std::ranges::copy_if(editedEntries, all.entries, isUsed).out;
    std::ranges::copy_if(otherEntries, next,
                         [&](const RM_CEE_APP_ENTRY& entry) { return isUsed(entry) && !hasEditedProtocol(entry); });
    return all;
}

// ---- The parts

class DcbWriter {
public:
    DcbWriter(Java& java, const PortAddress& address) : m_java(java), m_address(address) {}

    // Writes all modified parts. The status of each part is stored in its Java object, and not returned.
    RM_STATUS writeModifiedParts(jobject info) const
    {
        writeDcbxIfModified(m_info.getDcbx(info));
        writeLldpIfModified(m_info.getLldp(info));
        writePfcIfModified(m_info.getPfc(info));
        const jobject firstTlv = m_info.getTlv(info, 0);
        writeTlvsIfModified(firstTlv, m_info.getTlv(info, 1));
        // If readQcnSupport() fails, the Java object for congestion notification (QCN) receives the status of this
        // failure.
        const QcnSupport support = readQcnSupport(m_address);
        if (support.isSupported || support.status != RM_STATUS_OK)
            writeQcnIfModified(m_info.getQcn(info), support.status);
        // The reason for this result is not known, but the front end may rely on it.
        return writeGroupsIfModified(m_info.getGroups(info)) ? RM_STATUS_OK : support.status;
    }

private:
    // The functions setCee...() do not change the port. They only fill a record with the values of the Java object
    // `from`. The functions write...() send such records to the port.

    void setCeeFeatureData(jobject from, RM_CEE_FEATURE& feature) const
    {
        feature = {.nFeatureId = uint32_t(m_feature.getName(from)),
                   .bEnabled = m_feature.isEnabled(from),
                   .bWilling = m_feature.isWilling(from),
                   .bAdvertise = m_feature.isAdvertise(from),
                   .bError = m_feature.isError(from),
                   .bSync = m_feature.isSync(from)};
        jniTrace("\n printing Feature data");
        traceDcbFeature(feature);
    }

    void setCeePriorityBitMap(jintArray from, uint32_t& bitmap) const
    {
        jint priorities[PRIORITY_COUNT];
        m_java.readInts(from, priorities);
        bitmap = 0;
        for (size_t i = 0; i < PRIORITY_COUNT; ++i) {
            jniTrace("\npriorityValue[%d] === %d", int(i), priorities[i]);
            bitmap |= uint32_t(priorities[i]) << i;
        }
        jniTrace("\n pPriorityBitmap === %x", bitmap);
    }

    void setCeePriorityGroupMatrix(jobjectArray from, std::span<uint32_t> groups) const
    {
        for (size_t group = 0; group < groups.size(); ++group)
            setCeePriorityBitMap(jintArray(m_java.getElement(from, group)), groups[group]);
    }

    void setCeePGBandWidthList(jintArray from, std::span<uint32_t> bandwidths) const
    {
        auto* const signedBandwidths = reinterpret_cast<jint*>(bandwidths.data());  // readInts() needs this type
        m_java.readInts(from, {signedBandwidths, bandwidths.size()});
    }

    void setCeePriorityGroupData(jobject from, RM_CEE_PG_SETTINGS& groups) const
    {
        setCeeFeatureData(m_groups.getFeature(from), groups.feature);
        setCeePGBandWidthList(m_groups.getBandwidths(from), groups.Bandwidth);
        setCeePriorityGroupMatrix(m_groups.getMatrix(from), groups.PriorityMembership);
        setCeePriorityBitMap(m_groups.getGroup15(from), groups.PG15PriorityMembership);
    }

    void setCeePFCData(jobject from, RM_CEE_PFC& pfc) const
    {
        setCeeFeatureData(m_pfc.getFeature(from), pfc.feature);
        setCeePriorityBitMap(m_pfc.getPriorities(from), pfc.PriorityBitMap);
    }

    void setCeeTlvData(jobject first, jobject second, RM_CEE_APP_TLV& tlv) const
    {
        const auto readEntry = [&](jobject from, jint protocol, RM_CEE_APP_ENTRY& entry) {
            entry = {.ProtocolSelector = uint32_t(m_tlv.getSelector(from)), .ProtocolID = uint32_t(protocol)};
            setCeePriorityBitMap(m_tlv.getPriorities(from), entry.PriorityBitMap);
        };
        setCeeFeatureData(m_tlv.getFeature(first), tlv.feature);
        readEntry(first, m_tlv.getProtocol(first), tlv.entries[0]);
        // The second entry is not used if its Java object is null, or if its protocol is 0.
        if (const jint protocol = second ? m_tlv.getProtocol(second) : 0)
            readEntry(second, protocol, tlv.entries[1]);
    }

    template <typename Record>
    RM_STATUS writePartAndTraceStatus(RM_STATUS (*call)(HBA_NAME, HBA_NAME, const Record*), const Record& record,
                                      const char* line) const
    {
        const RM_STATUS status = call(m_address.host, m_address.port, &record);
        jniTrace("\n %s=%d", line, status);
        return status;
    }

    void writeDcbxIfModified(jobject part) const
    {
        if (!m_dcbx.isModified(part))
            return;
        RM_CEE_DCBX dcbx{.DCBXState = m_dcbx.isEnabled(part)};
        dcbx.DCBXMode = m_dcbx.getMode(part);
        dcbx.OperatingVersion = m_dcbx.getOperatingVersion(part);
        dcbx.MaxVersion = m_dcbx.getMaxVersion(part);
        m_dcbx.setCommitStatus(
            part, writePartAndTraceStatus(RM_CNA_SetDcbxPortVars, dcbx, "RM_CNA_SetDcbxPortVars moduleStatus"));
    }

    void writeLldpIfModified(jobject part) const
    {
        if (!m_lldp.isModified(part))
            return;
        const RM_CEE_LLDP lldp{.TxState = m_lldp.transmits(part),
                               .RxState = m_lldp.receives(part),
                               .PortDescriptionTLV = m_lldp.sendsPortDescription(part),
                               .SystemDescriptionTLV = m_lldp.sendsSystemDescription(part),
                               .SystemNameTLV = m_lldp.sendsSystemName(part),
                               .SystemCapabilitiesTLV = m_lldp.sendsSystemCapabilities(part)};
        m_lldp.setCommitStatus(part, writePartAndTraceStatus(RM_CNA_SetLldp, lldp, "RM_CNA_SetLldp moduleStatus"));
    }

    void writePfcIfModified(jobject part) const
    {
        if (!m_pfc.isModified(part))
            return;
        RM_CEE_PFC pfc{};
        setCeePFCData(part, pfc);
        m_pfc.setCommitStatus(part, writePartAndTraceStatus(RM_CNA_SetPFC, pfc, "RM_CNA_SetPFC moduleStatus"));
    }

    // Writes the two application TLVs that the user can edit. A single call writes both, so there is only one status.
    // The Java object of the first TLV receives it.
    void writeTlvsIfModified(jobject first, jobject second) const
    {
        if (!m_tlv.isModified(first) && !m_tlv.isModified(second))
            return;
        RM_CEE_APP_TLV edited{}, present{};
        setCeeTlvData(first, second, edited);
        RM_STATUS status = RM_CNA_GetTLV(m_address.host, m_address.port, &present, CEE_ADMINISTERED);
        if (status == RM_STATUS_OK)
            status = writePartAndTraceStatus(RM_CNA_SetTLV, mergeTlvEntries(edited, present), "RM_CNA_SetTLV status");
        m_tlv.setCommitStatus(first, status);
    }

    // Enables or disables congestion notification, and keeps its priorities. `status` is the status of
    // readQcnSupport(). After a failure of readQcnSupport(), this function writes nothing. It only stores the status in
    // the Java object.
    void writeQcnIfModified(jobject part, RM_STATUS status) const
    {
        if (!m_qcn.isModified(part))
            return;
        if (status == RM_STATUS_OK) {
            const bool isEnabled = m_feature.isEnabled(m_qcn.getFeature(part));
            RM_QCN_PARAMS params{};
            status = RM_CNA_GetQCN_Params(m_address.host, m_address.port, &params);
            RM_CEE_FEATURE& feature = params.administered.feature;
            // If congestion notification is enabled, the port also accepts the settings of the switch (`bWilling`), and
            // sends its own settings to the switch (`bAdvertise`).
            feature.bEnabled = feature.bWilling = feature.bAdvertise = isEnabled;
            if (status == RM_STATUS_OK)  // otherwise `params` does not contain the present priorities
                status = writePartAndTraceStatus(RM_CNA_SetQCN_Params, params.administered,
                                                 "RM_CNA_SetQCN_Params moduleStatus");
        }
        m_qcn.setCommitStatus(part, status);
    }

    // Writes the priority groups. Returns false if the user has not modified them.
    bool writeGroupsIfModified(jobject part) const
    {
        if (!m_groups.isModified(part))
            return false;
        RM_CEE_PG_SETTINGS groups{};
        setCeePriorityGroupData(part, groups);
        m_groups.setCommitStatus(
            part, writePartAndTraceStatus(RM_CNA_SetPGSetting, groups, "RM_CNA_SetPGSetting moduleStatus"));
        return true;
    }

    Java& m_java;
    const PortAddress m_address;
    // These structs have no constructors. Each pair of inner braces initializes a base class.
    const InfoType m_info{m_java.lookUpClass("CnaCeeInfo")};
    const FeatureType m_feature{m_java.lookUpClass("CeeFeatureInfo")};
    const DcbxType m_dcbx{{m_java.lookUpClass("CeeDCBXInfo")}};
    const LldpType m_lldp{{m_java.lookUpClass("CeeLLDPInfo")}};
    const PfcType m_pfc{{{m_java.lookUpClass("CeePFCInfo")}}};
    const TlvType m_tlv{{{{m_java.lookUpClass("CeeTLVInfo")}}}};
    const NegotiatedType m_qcn{{m_java.lookUpClass("CeeQCNInfo")}};
    const GroupsType m_groups{{{m_java.lookUpClass("CeePriorityGroup")}}};
};

}  // namespace

// Writes those settings for data center bridging (DCB) that the user has modified.
jint Java_RmApiJni_JniSetCnaCeeInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info, jint portKind)
{
    return runNative(env, {.trace = NO_TRACE, .noMemoryCode = RM_STATUS_ERROR_MEMORY}, [&](Java& java) {
        // Traces show this native under a different name, which must not change.
        jniTrace("\n JNI: Java_RmApiJni_JniSetRMCnaCeeInfo");
        return DcbWriter(java, readHostAndWwpnOrMac(java, hostArg, portArg, portKind)).writeModifiedParts(info);
    });
}
