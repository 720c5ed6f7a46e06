// These classes replace classes of the real front end (see StandIn). Native methods store the attributes and statistics
// of adapters and ports in their objects. RmAttributes.h explains the attributes.

class HbaAttributes extends StandIn {
    public void SetHbaAttributes(Wwn nodeWWN, String hostName, String manufacturer, String serialNumber, String model,
        String vpdModelName, String modelDescription, String nodeSymbolicName, String hardwareVersion,
        String driverVersion, String bootCodeVersion, String firmwareVersion, String operationalName,
        String firmwareVersionOnFlash, String sli1FwName, String sli2FwName, String sli3FwName, int vendorId,
        String driverName, int bootBiosState, String bootBiosVersion, int deviceId, int diagVersion,
        String opFwRevision, String kernelVersion, boolean driverFeatureListBit0, boolean driverFeatureListBit1,
        boolean driverFeatureListBit2, boolean driverFeatureListBit7, boolean driverFeatureListBit3,
        boolean attributeLevelBit0, boolean attributeLevelBit1, boolean driverFeatureListBit10, int temperature,
        int temperatureState, int sliMode, int functionType, String spFwVersion, String spFwName, String ulpFwVersion,
        String ulpFwName, int firmwareStatus, int subsystemVendorId, int subsystemDeviceId,
        String fcUniversalBIOSVersion, String fCx86BIOSVersion, String fcefibiosVersion, String fcfcodeVersion,
        String fCoEUniversalVersion, String fCoEx86BIOSVersion, String fCoEEFIVersion, String fCoEFCODEVersion,
        String uefibiosVersion, String uefinicVersion, String uefifcodeVersion, String uefIiSCSIVersion,
        String iplFilename, String ncsiVersion, int vnTagState, int pciBusNumber, String pciExpressLinkSpeed,
        String pciExpressBusWidth, int adapterIdString, int pciFunctionNumber, String nicHbaAttr592,
        String nicHbaAttr593, int oemIndicator, int secureFwState, int resetNeededState)
    {
        store("SetHbaAttributes", nodeWWN, hostName, manufacturer, serialNumber, model, vpdModelName, modelDescription,
            nodeSymbolicName, hardwareVersion, driverVersion, bootCodeVersion, firmwareVersion, operationalName,
            firmwareVersionOnFlash, sli1FwName, sli2FwName, sli3FwName, vendorId, driverName, bootBiosState,
            bootBiosVersion, deviceId, diagVersion, opFwRevision, kernelVersion, driverFeatureListBit0,
            driverFeatureListBit1, driverFeatureListBit2, driverFeatureListBit7, driverFeatureListBit3,
            attributeLevelBit0, attributeLevelBit1, driverFeatureListBit10, temperature, temperatureState, sliMode,
            functionType, spFwVersion, spFwName, ulpFwVersion, ulpFwName, firmwareStatus, subsystemVendorId,
            subsystemDeviceId, fcUniversalBIOSVersion, fCx86BIOSVersion, fcefibiosVersion, fcfcodeVersion,
            fCoEUniversalVersion, fCoEx86BIOSVersion, fCoEEFIVersion, fCoEFCODEVersion, uefibiosVersion, uefinicVersion,
            uefifcodeVersion, uefIiSCSIVersion, iplFilename, ncsiVersion, vnTagState, pciBusNumber, pciExpressLinkSpeed,
            pciExpressBusWidth, adapterIdString, pciFunctionNumber, nicHbaAttr592, nicHbaAttr593, oemIndicator,
            secureFwState, resetNeededState);
    }

    public void SetNpivSupport(boolean adapterSupports, boolean npivEnabled, boolean interfaceAllows,
        boolean adapterHasResources, boolean linkUp, boolean onFabric, boolean fabricSupports,
        boolean fabricHasResources, boolean secondWordBit1, boolean secondWordBit2)
    {
        store("SetNpivSupport", adapterSupports, npivEnabled, interfaceAllows, adapterHasResources, linkUp, onFabric,
            fabricSupports, fabricHasResources, secondWordBit1, secondWordBit2);
    }
}

class HbaPortAttributes extends StandIn {
    public void SetHbaPortAttributes(Wwn portNodeWWN, Wwn portWWN, int portFcId, int portType, int portState,
        int physicalPortState, String portSupportedClassofService, byte[] portSupportedFc4Types,
        byte[] portActiveFc4Types, String portSymbolicName, String osDeviceName, int portSupportedSpeed, int portSpeed,
        String cnaPortText842, int portMaxFrameSize, Wwn portFabricName, int numberofDiscoveredPorts, int cnaType,
        int cnaPortAttr784, int cnaPortAttr785, int cnaPortAttr786, int cnaPortAttr801, int nicPortAttr805,
        String nicPortText803, String cnaPortText804, String macAddressText, String portSpeedText,
        String minBandwidthText, String maxBandwidthText, String nicPortText812, String nicPortText813,
        String nicPortText814, String nicPortText844, String nicPortText843, String nicPortText857,
        boolean cnaPortAttr818, String cnaPortText819, int cnaPortAttr820, String cnaPortText822, String cnaPortText821,
        int pfcThrottleState, boolean cnaPortStat824, boolean cnaPortStat840, boolean cnaPortStat841,
        int cnaPortStat825, int cnaPortStat826, int cnaPortStat827, int cnaPortStat828, int cnaPortStat829,
        int cnaPortStat830, int cnaPortStat831, int cnaPortStat832, int cnaPortStat833, int cnaPortStat834,
        int cnaPortStat835, int cnaPortStat836, int cnaPortStat839, int cnaPortStat855, int cnaPortStat837,
        int cnaPortStat838, String cnaPortText846, String cnaPortText845, int cnaPortAttr852, String cnaPortText847,
        String cnaPortText848, String forcedLinkSpeed, int cnaPortAttr850, int cnaPortAttr851, int sriovState,
        int vepaState, boolean iscsiBootBiosState, int cnaPortAttr866)
    {
        store("SetHbaPortAttributes", portNodeWWN, portWWN, portFcId, portType, portState, physicalPortState,
            portSupportedClassofService, portSupportedFc4Types, portActiveFc4Types, portSymbolicName, osDeviceName,
            portSupportedSpeed, portSpeed, cnaPortText842, portMaxFrameSize, portFabricName, numberofDiscoveredPorts,
            cnaType, cnaPortAttr784, cnaPortAttr785, cnaPortAttr786, cnaPortAttr801, nicPortAttr805, nicPortText803,
            cnaPortText804, macAddressText, portSpeedText, minBandwidthText, maxBandwidthText, nicPortText812,
            nicPortText813, nicPortText814, nicPortText844, nicPortText843, nicPortText857, cnaPortAttr818,
            cnaPortText819, cnaPortAttr820, cnaPortText822, cnaPortText821, pfcThrottleState, cnaPortStat824,
            cnaPortStat840, cnaPortStat841, cnaPortStat825, cnaPortStat826, cnaPortStat827, cnaPortStat828,
            cnaPortStat829, cnaPortStat830, cnaPortStat831, cnaPortStat832, cnaPortStat833, cnaPortStat834,
            cnaPortStat835, cnaPortStat836, cnaPortStat839, cnaPortStat855, cnaPortStat837, cnaPortStat838,
            cnaPortText846, cnaPortText845, cnaPortAttr852, cnaPortText847, cnaPortText848, forcedLinkSpeed,
            cnaPortAttr850, cnaPortAttr851, sriovState, vepaState, iscsiBootBiosState, cnaPortAttr866);
    }
}

class HbaPortStatistics extends StandIn {
    public void SetHbaPortStatistics(long secondsSinceLastReset, long txFrames, long txWords, long rxFrames,
        long rxWords, long lipCount, long nosCount, long errorFrames, long dumpedFrames, long linkFailures,
        long lossOfSync, long lossOfSignal, long primSeqProtErrs, long invalidTxWords, long invalidCRCs, long txKBCount,
        long rxKBCount, long txSequences, long rxSequences, long exCountOrig, long exCountResp, long activeXRIs,
        long activeRPIs, long receiveP_BSY, long receiveF_BSY, long linkTransitions, long primitiveSeqTimeouts,
        long elasticBufOverruns, long arbitrationTimeouts, long comstarFirstSum, long comstarSecondSum,
        long comstarKilobytesAt288, long comstarKilobytesAt280, long comstarTotal, long comstarAt356, long comstarAt332,
        long comstarAt328, long comstarAt352, long comstarAt336, long comstarAt360, long comstarAt364,
        long comstarAt376, long comstarAt368, long comstarAt372, long cnaStat1060, long cnaStat1061, long cnaStat1062,
        long cnaStat1063, long cnaStat1064)
    {
        store("SetHbaPortStatistics", secondsSinceLastReset, txFrames, txWords, rxFrames, rxWords, lipCount, nosCount,
            errorFrames, dumpedFrames, linkFailures, lossOfSync, lossOfSignal, primSeqProtErrs, invalidTxWords,
            invalidCRCs, txKBCount, rxKBCount, txSequences, rxSequences, exCountOrig, exCountResp, activeXRIs,
            activeRPIs, receiveP_BSY, receiveF_BSY, linkTransitions, primitiveSeqTimeouts, elasticBufOverruns,
            arbitrationTimeouts, comstarFirstSum, comstarSecondSum, comstarKilobytesAt288, comstarKilobytesAt280,
            comstarTotal, comstarAt356, comstarAt332, comstarAt328, comstarAt352, comstarAt336, comstarAt360,
            comstarAt364, comstarAt376, comstarAt368, comstarAt372, cnaStat1060, cnaStat1061, cnaStat1062, cnaStat1063,
            cnaStat1064);
    }
}

class HbaDigitalDiagnostics extends StandIn {
    public void SetDigitalDiagnostics(String vendorName, String serialNumber, String dateCode, String partNumber,
        String revision, int[] oui, int identifier, int extendedIdentifier, int connector, long wavelength,
        int speedCode, float txPower, float rxPower, float voltage, float temperature, float biasCurrent,
        boolean pageValid, boolean hasDiagnostics, boolean vendorValid, int version, int pageByte36)
    {
        store("SetDigitalDiagnostics", vendorName, serialNumber, dateCode, partNumber, revision, oui, identifier,
            extendedIdentifier, connector, wavelength, speedCode, txPower, rxPower, voltage, temperature, biasCurrent,
            pageValid, hasDiagnostics, vendorValid, version, pageByte36);
    }
}

class HbaVPDInfo extends StandIn {
    public void addVPDAttr(byte[] keyword, byte[] value) { store("addVPDAttr", keyword, value); }
}

class HbaFeature extends StandIn {
    public void setHbaFeature(int feature) { store("setHbaFeature", feature); }
    public void setHbaFeatureList(int[] features) { store("setHbaFeatureList", features); }
}

class PersonalityInfo extends StandIn {
    public void setPersonalityInfo(String name, boolean current, boolean configured)
    {
        store("setPersonalityInfo", name, current, configured);
    }
}
