// These classes replace classes of the real front end (see StandIn). Their objects contain settings for Data Center
// Bridging (DCB) and FIP. A native method that writes DCB settings ignores an object if its value "modified" is false.

class CnaCeeInfo extends StandIn {
    public void setCnaCeeInfo(CeeLLDPInfo lldpObj, CeeDCBXInfo dcbxObj, CeePFCInfo pfcActive, CeePFCInfo pfcConfig,
        CeeTLVInfo[] tlvActive, CeeTLVInfo[] tlvConfig, CeePriorityGroup priorityGroupActive,
        CeePriorityGroup priorityGroupConfig, CeeQCNInfo qcnActive, CeeQCNInfo qcnConfig)
    {
        store("setCnaCeeInfo", lldpObj, dcbxObj, pfcActive, pfcConfig, tlvActive, tlvConfig, priorityGroupActive,
            priorityGroupConfig, qcnActive, qcnConfig);
    }

    public CeeLLDPInfo getLLDPObj() { return load("getLLDPObj"); }
    public CeeDCBXInfo getDCBXObj() { return load("getDCBXObj"); }
    public CeePFCInfo getPfcActive() { return load("getPfcActive"); }
    public CeePFCInfo getPfcConfig() { return load("getPfcConfig"); }
    public CeeTLVInfo getTlvActive(int index) { return load("getTlvActive", index); }
    public CeeTLVInfo getTlvConfig(int index) { return load("getTlvConfig", index); }
    public CeePriorityGroup getPriorityGroupActive() { return load("getPriorityGroupActive"); }
    public CeePriorityGroup getPriorityGroupConfig() { return load("getPriorityGroupConfig"); }
    public CeeQCNInfo getQcnConfig() { return load("getQcnConfig"); }
}

class CeeFeatureInfo extends StandIn {
    public CeeFeatureInfo(
        int featureName, boolean enabled, boolean willing, boolean advertise, boolean sync, boolean error)
    {
        super(featureName, enabled, willing, advertise, sync, error);
    }

    public int getFeatureName() { return load("getFeatureName"); }
    public boolean isEnabled() { return load("isEnabled"); }
    public boolean isWilling() { return load("isWilling"); }
    public boolean isAdvertise() { return load("isAdvertise"); }
    public boolean isSync() { return load("isSync"); }
    public boolean isError() { return load("isError"); }
}

class CeeLLDPInfo extends StandIn {
    public CeeLLDPInfo(boolean transmitEnabled, boolean transmitPortDescEnabled, boolean transmitSystemDescEnabled,
        boolean transmitSystemNameEnabled, boolean transmitSystemCapEnabled, boolean receiveEnabled)
    {
        super(transmitEnabled, transmitPortDescEnabled, transmitSystemDescEnabled, transmitSystemNameEnabled,
            transmitSystemCapEnabled, receiveEnabled);
    }

    public void setCommitStatus(int commitStatus) { store("setCommitStatus", commitStatus); }

    public boolean isTransmitEnabled() { return load("isTransmitEnabled"); }
    public boolean isTransmitPortDescEnabled() { return load("isTransmitPortDescEnabled"); }
    public boolean isTransmitSystemDescEnabled() { return load("isTransmitSystemDescEnabled"); }
    public boolean isTransmitSystemNameEnabled() { return load("isTransmitSystemNameEnabled"); }
    public boolean isTransmitSystemCapEnabled() { return load("isTransmitSystemCapEnabled"); }
    public boolean isReceiveEnabled() { return load("isReceiveEnabled"); }
    public boolean isModified() { return load("isModified"); }
}

class CeeDCBXInfo extends StandIn {
    public CeeDCBXInfo(boolean enabled, int dcbxMode, int operatingVersion, int maxVersion)
    {
        super(enabled, dcbxMode, operatingVersion, maxVersion);
    }

    public void setCommitStatus(int commitStatus) { store("setCommitStatus", commitStatus); }

    public boolean isEnabled() { return load("isEnabled"); }
    public int getDCBXMode() { return load("getDCBXMode"); }
    public int getOperatingVersion() { return load("getOperatingVersion"); }
    public int getMaxVersion() { return load("getMaxVersion"); }
    public boolean isModified() { return load("isModified"); }
}

class CeePFCInfo extends StandIn {
    public CeePFCInfo(CeeFeatureInfo feature, int[] priorityList) { super(feature, priorityList); }

    public void setCommitStatus(int commitStatus) { store("setCommitStatus", commitStatus); }

    public CeeFeatureInfo getFeature() { return load("getFeature"); }
    public int[] getPriorityList() { return load("getPriorityList"); }
    public boolean isModified() { return load("isModified"); }
}

class CeeTLVInfo extends StandIn {
    public CeeTLVInfo(CeeFeatureInfo feature, int protocolSelector, int protocolId, int[] priorityList)
    {
        super(feature, protocolSelector, protocolId, priorityList);
    }

    public void setCommitStatus(int commitStatus) { store("setCommitStatus", commitStatus); }

    public CeeFeatureInfo getFeature() { return load("getFeature"); }
    public int getProtocolSelector() { return load("getProtocolSelector"); }
    public int getProtocolId() { return load("getProtocolId"); }
    public int[] getPriorityList() { return load("getPriorityList"); }
    public boolean isModified() { return load("isModified"); }
}

class CeePriorityGroup extends StandIn {
    public CeePriorityGroup(
        CeeFeatureInfo feature, int[][] priorityMatrix, int[] priorityGroup15, int[] bandwidthList, int numPGSupported)
    {
        super(feature, priorityMatrix, priorityGroup15, bandwidthList, numPGSupported);
    }

    public void setCommitStatus(int commitStatus) { store("setCommitStatus", commitStatus); }

    public CeeFeatureInfo getFeature() { return load("getFeature"); }
    public int[] getBandwidthList() { return load("getBandwidthList"); }
    public int[][] getPriorityMatrix() { return load("getPriorityMatrix"); }
    public int[] getPriorityGroup15() { return load("getPriorityGroup15"); }
    public boolean isModified() { return load("isModified"); }
}

class CeeQCNInfo extends StandIn {
    public CeeQCNInfo(CeeFeatureInfo feature, int[] cnpvList, int[] readyList) { super(feature, cnpvList, readyList); }

    public void setCommitStatus(int commitStatus) { store("setCommitStatus", commitStatus); }

    public CeeFeatureInfo getFeature() { return load("getFeature"); }
    public boolean isModified() { return load("isModified"); }
}

class JxFcoeFipInfo extends StandIn {
    public void SetFcoeFipInfo(int version, int ceeVersion, int fcMap, int cinVlanId, int cinVlanIDValid, int ceeVlanId,
        int ceeVlanIDValid, byte[] fabricName, byte[] switchName, int ceeFlags)
    {
        store("SetFcoeFipInfo", version, ceeVersion, fcMap, cinVlanId, cinVlanIDValid, ceeVlanId, ceeVlanIDValid,
            fabricName, switchName, ceeFlags);
    }

    public byte getFabricNameByte(int index) { return load("getFabricNameByte", index); }
    public byte getSwitchNameByte(int index) { return load("getSwitchNameByte", index); }
    public int getCEEVlanId() { return load("getCEEVlanId"); }
    public int getCEEVlanIDValid() { return load("getCEEVlanIDValid"); }
    public int getCeeVersion() { return load("getCeeVersion"); }
    public int getFcMap() { return load("getFcMap"); }
    public int getVersion() { return load("getVersion"); }
    public int getCINVlanId() { return load("getCINVlanId"); }
    public int getCINVlanIDValid() { return load("getCINVlanIDValid"); }
    public int getCeeFlags() { return load("getCeeFlags"); }
    public boolean getCeeChangedFlag() { return load("getCeeChangedFlag"); }
    public boolean getCinChangedFlag() { return load("getCinChangedFlag"); }
}
