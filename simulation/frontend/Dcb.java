// Settings for Data Center Bridging (DCB) and FIP. A native only writes an object whose value "modified" is set.

class CnaCeeInfo extends StandIn {
    public void setCnaCeeInfo(CeeLLDPInfo lldpObj, CeeDCBXInfo dcbxObj, CeePFCInfo pfcActive, CeePFCInfo pfcConfig,
        CeeTLVInfo[] tlvActive, CeeTLVInfo[] tlvConfig, CeePriorityGroup priorityGroupActive,
        CeePriorityGroup priorityGroupConfig, CeeQCNInfo qcnActive, CeeQCNInfo qcnConfig)
    {
        keep("setCnaCeeInfo", lldpObj, dcbxObj, pfcActive, pfcConfig, tlvActive, tlvConfig, priorityGroupActive,
            priorityGroupConfig, qcnActive, qcnConfig);
    }

    public CeeLLDPInfo getLLDPObj() { return give("getLLDPObj"); }
    public CeeDCBXInfo getDCBXObj() { return give("getDCBXObj"); }
    public CeePFCInfo getPfcActive() { return give("getPfcActive"); }
    public CeePFCInfo getPfcConfig() { return give("getPfcConfig"); }
    public CeeTLVInfo getTlvActive(int index) { return give("getTlvActive", index); }
    public CeeTLVInfo getTlvConfig(int index) { return give("getTlvConfig", index); }
    public CeePriorityGroup getPriorityGroupActive() { return give("getPriorityGroupActive"); }
    public CeePriorityGroup getPriorityGroupConfig() { return give("getPriorityGroupConfig"); }
    public CeeQCNInfo getQcnConfig() { return give("getQcnConfig"); }
}

class CeeFeatureInfo extends StandIn {
    public CeeFeatureInfo(
        int featureName, boolean enabled, boolean willing, boolean advertise, boolean sync, boolean error)
    {
        super(featureName, enabled, willing, advertise, sync, error);
    }

    public int getFeatureName() { return give("getFeatureName"); }
    public boolean isEnabled() { return give("isEnabled"); }
    public boolean isWilling() { return give("isWilling"); }
    public boolean isAdvertise() { return give("isAdvertise"); }
    public boolean isSync() { return give("isSync"); }
    public boolean isError() { return give("isError"); }
}

class CeeLLDPInfo extends StandIn {
    public CeeLLDPInfo(boolean transmitEnabled, boolean transmitPortDescEnabled, boolean transmitSystemDescEnabled,
        boolean transmitSystemNameEnabled, boolean transmitSystemCapEnabled, boolean receiveEnabled)
    {
        super(transmitEnabled, transmitPortDescEnabled, transmitSystemDescEnabled, transmitSystemNameEnabled,
            transmitSystemCapEnabled, receiveEnabled);
    }

    public void setCommitStatus(int commitStatus) { keep("setCommitStatus", commitStatus); }

    public boolean isTransmitEnabled() { return give("isTransmitEnabled"); }
    public boolean isTransmitPortDescEnabled() { return give("isTransmitPortDescEnabled"); }
    public boolean isTransmitSystemDescEnabled() { return give("isTransmitSystemDescEnabled"); }
    public boolean isTransmitSystemNameEnabled() { return give("isTransmitSystemNameEnabled"); }
    public boolean isTransmitSystemCapEnabled() { return give("isTransmitSystemCapEnabled"); }
    public boolean isReceiveEnabled() { return give("isReceiveEnabled"); }
    public boolean isModified() { return give("isModified"); }
}

class CeeDCBXInfo extends StandIn {
    public CeeDCBXInfo(boolean enabled, int dcbxMode, int operatingVersion, int maxVersion)
    {
        super(enabled, dcbxMode, operatingVersion, maxVersion);
    }

    public void setCommitStatus(int commitStatus) { keep("setCommitStatus", commitStatus); }

    public boolean isEnabled() { return give("isEnabled"); }
    public int getDCBXMode() { return give("getDCBXMode"); }
    public int getOperatingVersion() { return give("getOperatingVersion"); }
    public int getMaxVersion() { return give("getMaxVersion"); }
    public boolean isModified() { return give("isModified"); }
}

class CeePFCInfo extends StandIn {
    public CeePFCInfo(CeeFeatureInfo feature, int[] priorityList) { super(feature, priorityList); }

    public void setCommitStatus(int commitStatus) { keep("setCommitStatus", commitStatus); }

    public CeeFeatureInfo getFeature() { return give("getFeature"); }
    public int[] getPriorityList() { return give("getPriorityList"); }
    public boolean isModified() { return give("isModified"); }
}

class CeeTLVInfo extends StandIn {
    public CeeTLVInfo(CeeFeatureInfo feature, int protocolSelector, int protocolId, int[] priorityList)
    {
        super(feature, protocolSelector, protocolId, priorityList);
    }

    public void setCommitStatus(int commitStatus) { keep("setCommitStatus", commitStatus); }

    public CeeFeatureInfo getFeature() { return give("getFeature"); }
    public int getProtocolSelector() { return give("getProtocolSelector"); }
    public int getProtocolId() { return give("getProtocolId"); }
    public int[] getPriorityList() { return give("getPriorityList"); }
    public boolean isModified() { return give("isModified"); }
}

class CeePriorityGroup extends StandIn {
    public CeePriorityGroup(
        CeeFeatureInfo feature, int[][] priorityMatrix, int[] priorityGroup15, int[] bandwidthList, int numPGSupported)
    {
        super(feature, priorityMatrix, priorityGroup15, bandwidthList, numPGSupported);
    }

    public void setCommitStatus(int commitStatus) { keep("setCommitStatus", commitStatus); }

    public CeeFeatureInfo getFeature() { return give("getFeature"); }
    public int[] getBandwidthList() { return give("getBandwidthList"); }
    public int[][] getPriorityMatrix() { return give("getPriorityMatrix"); }
    public int[] getPriorityGroup15() { return give("getPriorityGroup15"); }
    public boolean isModified() { return give("isModified"); }
}

class CeeQCNInfo extends StandIn {
    public CeeQCNInfo(CeeFeatureInfo feature, int[] cnpvList, int[] readyList) { super(feature, cnpvList, readyList); }

    public void setCommitStatus(int commitStatus) { keep("setCommitStatus", commitStatus); }

    public CeeFeatureInfo getFeature() { return give("getFeature"); }
    public boolean isModified() { return give("isModified"); }
}

class JxFcoeFipInfo extends StandIn {
    public void SetFcoeFipInfo(int version, int ceeVersion, int fcMap, int cinVlanId, int cinVlanIDValid, int ceeVlanId,
        int ceeVlanIDValid, byte[] fabricName, byte[] switchName, int ceeFlags)
    {
        keep("SetFcoeFipInfo", version, ceeVersion, fcMap, cinVlanId, cinVlanIDValid, ceeVlanId, ceeVlanIDValid,
            fabricName, switchName, ceeFlags);
    }

    public byte getFabricNameByte(int index) { return give("getFabricNameByte", index); }
    public byte getSwitchNameByte(int index) { return give("getSwitchNameByte", index); }
    public int getCEEVlanId() { return give("getCEEVlanId"); }
    public int getCEEVlanIDValid() { return give("getCEEVlanIDValid"); }
    public int getCeeVersion() { return give("getCeeVersion"); }
    public int getFcMap() { return give("getFcMap"); }
    public int getVersion() { return give("getVersion"); }
    public int getCINVlanId() { return give("getCINVlanId"); }
    public int getCINVlanIDValid() { return give("getCINVlanIDValid"); }
    public int getCeeFlags() { return give("getCeeFlags"); }
    public boolean getCeeChangedFlag() { return give("getCeeChangedFlag"); }
    public boolean getCinChangedFlag() { return give("getCinChangedFlag"); }
}
