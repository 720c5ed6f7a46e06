// These classes replace classes of the real front end (see StandIn). Their objects contain settings of the FCoE chip.

class CeeInfo extends StandIn {
    public void SetCeeInfo(int versionByte3, int versionByte2, int versionByte0, char versionLetter, int dcxPresent,
        int pauseType, int defaultPauseType, int pausePriority, int defaultPausePriority, int classOfService,
        int defaultClassOfService, int uplinkPortType, int defaultUplinkPortType)
    {
        store("SetCeeInfo", versionByte3, versionByte2, versionByte0, versionLetter, dcxPresent, pauseType,
            defaultPauseType, pausePriority, defaultPausePriority, classOfService, defaultClassOfService,
            uplinkPortType, defaultUplinkPortType);
    }
}

class CeeAddnlInfo extends StandIn {
    public void SetAddnlCeeInfo(int version, int byteAt4, int wordAt8)
    {
        store("SetAddnlCeeInfo", version, byteAt4, wordAt8);
    }
}

class FcoePgGetInfo extends StandIn {
    public void SetFcoePgGetInfo(int wordAt0, int wordAt4, int wordAt8, int wordAt28, byte[] bytesAt48,
        byte[] bytesAt56, byte[] bytesAt64, byte[] bytesAt12, byte[] bytesAt20, byte[] bytesAt32, byte[] bytesAt40)
    {
        store("SetFcoePgGetInfo", wordAt0, wordAt4, wordAt8, wordAt28, bytesAt48, bytesAt56, bytesAt64, bytesAt12,
            bytesAt20, bytesAt32, bytesAt40);
    }
}

class FcoePgInfo extends StandIn {
    public byte getPgBitMap(int index) { return load("getPgBitMap", index); }
    public byte getPgBandwidth(int index) { return load("getPgBandwidth", index); }
}

class FcoeFipInfo extends StandIn {
    public void SetFcoeFipInfo(int version, int fcMap, int vlanId, byte supportedAddrMode, byte preferredAddrMode,
        byte fipMode, byte[] fabricName, byte[] switchName)
    {
        store("SetFcoeFipInfo", version, fcMap, vlanId, supportedAddrMode, preferredAddrMode, fipMode, fabricName,
            switchName);
    }

    public byte getFipMode() { return load("getFipMode"); }
    public byte getSupportedAddrMode() { return load("getSupportedAddrMode"); }
    public byte getPreferredAddrMode() { return load("getPreferredAddrMode"); }
    public byte getSwitchNameByte(int index) { return load("getSwitchNameByte", index); }
    public byte getFabricNameByte(int index) { return load("getFabricNameByte", index); }
    public int getFcMap() { return load("getFcMap"); }
    public int getVersion() { return load("getVersion"); }
    public int getVlanId() { return load("getVlanId"); }
}
