// Settings of the FCoE chip.

class CeeInfo extends StandIn {
    public void SetCeeInfo(int versionByte3, int versionByte2, int versionByte0, char versionLetter, int dcxPresent,
        int pauseType, int defaultPauseType, int pausePriority, int defaultPausePriority, int classOfService,
        int defaultClassOfService, int uplinkPortType, int defaultUplinkPortType)
    {
        keep("SetCeeInfo", versionByte3, versionByte2, versionByte0, versionLetter, dcxPresent, pauseType,
            defaultPauseType, pausePriority, defaultPausePriority, classOfService, defaultClassOfService,
            uplinkPortType, defaultUplinkPortType);
    }
}

class CeeAddnlInfo extends StandIn {
    public void SetAddnlCeeInfo(int version, int byteAt4, int wordAt8)
    {
        keep("SetAddnlCeeInfo", version, byteAt4, wordAt8);
    }
}

class FcoePgGetInfo extends StandIn {
    public void SetFcoePgGetInfo(int wordAt0, int wordAt4, int wordAt8, int wordAt28, byte[] bytesAt48,
        byte[] bytesAt56, byte[] bytesAt64, byte[] bytesAt12, byte[] bytesAt20, byte[] bytesAt32, byte[] bytesAt40)
    {
        keep("SetFcoePgGetInfo", wordAt0, wordAt4, wordAt8, wordAt28, bytesAt48, bytesAt56, bytesAt64, bytesAt12,
            bytesAt20, bytesAt32, bytesAt40);
    }
}

class FcoePgInfo extends StandIn {
    public byte getPgBitMap(int index) { return give("getPgBitMap", index); }
    public byte getPgBandwidth(int index) { return give("getPgBandwidth", index); }
}

class FcoeFipInfo extends StandIn {
    public void SetFcoeFipInfo(int version, int fcMap, int vlanId, byte supportedAddrMode, byte preferredAddrMode,
        byte fipMode, byte[] fabricName, byte[] switchName)
    {
        keep("SetFcoeFipInfo", version, fcMap, vlanId, supportedAddrMode, preferredAddrMode, fipMode, fabricName,
            switchName);
    }

    public byte getFipMode() { return give("getFipMode"); }
    public byte getSupportedAddrMode() { return give("getSupportedAddrMode"); }
    public byte getPreferredAddrMode() { return give("getPreferredAddrMode"); }
    public byte getSwitchNameByte(int index) { return give("getSwitchNameByte", index); }
    public byte getFabricNameByte(int index) { return give("getFabricNameByte", index); }
    public int getFcMap() { return give("getFcMap"); }
    public int getVersion() { return give("getVersion"); }
    public int getVlanId() { return give("getVlanId"); }
}
