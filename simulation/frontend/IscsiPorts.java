// These classes replace classes of the real front end (see StandIn). Their objects contain the attributes, the network
// settings and the initiators of iSCSI functions.

class IscsiHbaAttributes extends StandIn {
    public void SetIscsiHbaAttributes(String serialNumber, String operationalFirmware, String firmwareVersion,
        int health, String bootCodeVersion, String optionRomVersion, String model, String driverName,
        String driverVersion, int deviceId, int subsystemId, int vendorId, int subsystemVendorId, int adapterKind,
        int bootState)
    {
        store("SetIscsiHbaAttributes", serialNumber, operationalFirmware, firmwareVersion, health, bootCodeVersion,
            optionRomVersion, model, driverName, driverVersion, deviceId, subsystemId, vendorId, subsystemVendorId,
            adapterKind, bootState);
    }
}

class IscsiPortAttributes extends StandIn {
    public void SetIscsiPortAttributes(Mac mac, int zero, int attribute784, int attribute785, int attribute786,
        byte supportedSpeed, byte speed, byte portState, byte reportedState, int attribute801)
    {
        store("SetIscsiPortAttributes", mac, zero, attribute784, attribute785, attribute786, supportedSpeed, speed,
            portState, reportedState, attribute801);
    }

    public Mac getMac() { return load("getMac"); }
}

class IscsiPortStatistics extends StandIn {
    public void SetIscsiPortStatistics(int nodeRoles, int portalCount, int nodeCount, int sessionCount,
        int sessionFailureCount, int sessionDigestErrors, int sessionConnectionTimeout, int formatErrors,
        int loginFailures, int lastFailureTime, int loginAcceptResponses, int loginOtherFailureResponses,
        int loginRedirectResponses, int loginAuthFailureResponses, int loginAuthFailures, int loginNegFailures,
        int logoutNormals, int logoutOthers, int portRowStatus, int portalRole, int portalProtocol, int portalTag,
        String lastFailureType, String lastSessionFailureType, String lastFailureTargetAddress,
        String lastSessionRemoteNodeName, String lastFailureTargetName)
    {
        store("SetIscsiPortStatistics", nodeRoles, portalCount, nodeCount, sessionCount, sessionFailureCount,
            sessionDigestErrors, sessionConnectionTimeout, formatErrors, loginFailures, lastFailureTime,
            loginAcceptResponses, loginOtherFailureResponses, loginRedirectResponses, loginAuthFailureResponses,
            loginAuthFailures, loginNegFailures, logoutNormals, logoutOthers, portRowStatus, portalRole, portalProtocol,
            portalTag, lastFailureType, lastSessionFailureType, lastFailureTargetAddress, lastSessionRemoteNodeName,
            lastFailureTargetName);
    }
}

class IscsiLunInfo extends StandIn {
    public void SetIscsiLunInfo(int lunNumber, int lunWord) { store("SetIscsiLunInfo", lunNumber, lunWord); }

    public void SetIscsiLunInfo(
        String serialNumber, String blockSize, String capacity, String modelNumber, String vendorName, String lunName)
    {
        store("SetIscsiLunInfo", serialNumber, blockSize, capacity, modelNumber, vendorName, lunName);
    }

    public int getLunNumber() { return load("getLunNumber"); }
}

class IscsiNicConfig extends StandIn {
    public void SetIscsiNicConfigBrief(TcpIpInfo ipv4Address, TcpIpInfo subnetMask, TcpIpInfo ipv4DefaultGateway,
        TcpIpInfo ipv6LinkLocalAddress, TcpIpInfo ipv6RoutableAddress1, TcpIpInfo ipv6RoutableAddress2,
        TcpIpInfo ipv6Gateway, int vlanID, byte priority, boolean dhcpEnabled, boolean ipv4Available,
        boolean ipv6Available, boolean ipv6AutoAssign, byte nicByteB, byte nicByteA, boolean vlanEnabled)
    {
        store("SetIscsiNicConfigBrief", ipv4Address, subnetMask, ipv4DefaultGateway, ipv6LinkLocalAddress,
            ipv6RoutableAddress1, ipv6RoutableAddress2, ipv6Gateway, vlanID, priority, dhcpEnabled, ipv4Available,
            ipv6Available, ipv6AutoAssign, nicByteB, nicByteA, vlanEnabled);
    }

    public TcpIpInfo getIpv4Address() { return load("getIpv4Address"); }
    public TcpIpInfo getSubnetMask() { return load("getSubnetMask"); }
    public TcpIpInfo getIpv4DefaultGateway() { return load("getIpv4DefaultGateway"); }
    public TcpIpInfo getIpv6LinkLocalAddress() { return load("getIpv6LinkLocalAddress"); }
    public TcpIpInfo getIpv6RoutableAddress1() { return load("getIpv6RoutableAddress1"); }
    public TcpIpInfo getIpv6RoutableAddress2() { return load("getIpv6RoutableAddress2"); }
    public TcpIpInfo getIpv6Gateway() { return load("getIpv6Gateway"); }
    public int getVLANID() { return load("getVLANID"); }
    public byte getPriority() { return load("getPriority"); }
    public boolean isDHCPEnabled() { return load("isDHCPEnabled"); }
    public boolean isVLANEnabled() { return load("isVLANEnabled"); }
    public boolean isIpv4Available() { return load("isIpv4Available"); }
    public boolean isIpv6Available() { return load("isIpv6Available"); }
    public boolean isIpv6AutoAssign() { return load("isIpv6AutoAssign"); }
}

class QosInfo extends StandIn {
    public void SetQosInfo(int maxBytesPerSecond, int maxIOsPerSecond, int maxBitsPerSecond)
    {
        store("SetQosInfo", maxBytesPerSecond, maxIOsPerSecond, maxBitsPerSecond);
    }

    public int getMaxBytesPerSecond() { return load("getMaxBytesPerSecond"); }
    public int getMaxIOsPerSecond() { return load("getMaxIOsPerSecond"); }
    public int getMaxBitsPerSecond() { return load("getMaxBitsPerSecond"); }
}

class PortState extends StandIn {
    public void setPortEnabled(boolean portEnabled) { store("setPortEnabled", portEnabled); }
    public void setDynamicProperty(int dynamicProperty) { store("setDynamicProperty", dynamicProperty); }

    public boolean isPortEnabled() { return load("isPortEnabled"); }
}

class RoutingInfo extends StandIn {
    public void setRoutingInfo(TcpIpInfo destination, TcpIpInfo subnetMask, TcpIpInfo gateway, int ipVersion)
    {
        store("setRoutingInfo", destination, subnetMask, gateway, ipVersion);
    }

    public TcpIpInfo getDestination() { return load("getDestination"); }
    public TcpIpInfo getSubnetMask() { return load("getSubnetMask"); }
    public TcpIpInfo getGateway() { return load("getGateway"); }
    public int getIpVersion() { return load("getIpVersion"); }
}

class ArpInfo extends StandIn {
    public void setArpInfo(TcpIpInfo ipAddress, Mac mac) { store("setArpInfo", ipAddress, mac); }

    public TcpIpInfo getIpAddress() { return load("getIpAddress"); }
    public Mac getMac() { return load("getMac"); }
}

class IscsiInitiatorProperties extends StandIn {
    public void SetIscsiInitiatorProperties(String initiatorScsiName, String initiatorAlias, String defaultScsiName,
        int authenticationMethod, String targetChapName, String initiatorChapName, String targetChapSecret,
        String initiatorChapSecret, boolean targetNameValid, boolean initiatorNameValid, boolean targetSecretValid,
        boolean initiatorSecretValid, boolean initialR2T, boolean immediateData, int headerDigest, int dataDigest)
    {
        store("SetIscsiInitiatorProperties", initiatorScsiName, initiatorAlias, defaultScsiName, authenticationMethod,
            targetChapName, initiatorChapName, targetChapSecret, initiatorChapSecret, targetNameValid,
            initiatorNameValid, targetSecretValid, initiatorSecretValid, initialR2T, immediateData, headerDigest,
            dataDigest);
    }

    public String getInitiatorScsiName() { return load("getInitiatorScsiName"); }
    public String getInitiatorAlias() { return load("getInitiatorAlias"); }
    public String getDefaultScsiName() { return load("getDefaultScsiName"); }
    public int getAuthenticationMethod() { return load("getAuthenticationMethod"); }
    public String getTargetChapName() { return load("getTargetChapName"); }
    public String getInitiatorChapName() { return load("getInitiatorChapName"); }
    public String getTargetChapSecret() { return load("getTargetChapSecret"); }
    public String getInitiatorChapSecret() { return load("getInitiatorChapSecret"); }
    public boolean getTargetNameValid() { return load("getTargetNameValid"); }
    public boolean getInitiatorNameValid() { return load("getInitiatorNameValid"); }
    public boolean getTargetSecretValid() { return load("getTargetSecretValid"); }
    public boolean getInitiatorSecretValid() { return load("getInitiatorSecretValid"); }
    public boolean getInitialR2T() { return load("getInitialR2T"); }
    public boolean getImmediateData() { return load("getImmediateData"); }
    public int getHeaderDigest() { return load("getHeaderDigest"); }
    public int getDataDigest() { return load("getDataDigest"); }
}

class IscsiInitiatorDefaultLoginOptions extends StandIn {
    public void SetIscsiInitiatorDefaultLoginOptions(int maxConnections, int maxOutstandingR2T, int firstBurstLength,
        int maxBurstLength, int maxRecvDataSegmentLength, int defaultTime2Wait, int defaultTime2Retain,
        int errorRecoveryLevel, int dataPduInOrder, int dataSequenceInOrder, boolean initialR2T, boolean immediateData,
        int headerDigest, int dataDigest)
    {
        store("SetIscsiInitiatorDefaultLoginOptions", maxConnections, maxOutstandingR2T, firstBurstLength,
            maxBurstLength, maxRecvDataSegmentLength, defaultTime2Wait, defaultTime2Retain, errorRecoveryLevel,
            dataPduInOrder, dataSequenceInOrder, initialR2T, immediateData, headerDigest, dataDigest);
    }
}
