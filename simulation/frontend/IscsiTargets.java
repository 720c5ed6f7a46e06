// These classes replace classes of the real front end (see StandIn). Their objects contain iSCSI targets, and the
// portals and sessions of these targets.

class IscsiTargetList extends StandIn {
    IscsiTargetList() { put("entries", new StandInList<IscsiTargetListEntry>()); }

    public void SetListSizeInfo(int listWord, int entryCount) { store("SetListSizeInfo", listWord, entryCount); }

    public void SetListEntry(String name, String alias, byte connected, byte hasSessions, byte thirdFlag)
    {
        storeEntry(IscsiTargetListEntry::new, "SetListEntry", name, alias, connected, hasSessions, thirdFlag);
    }

    public int getRefreshTargets() { return load("getRefreshTargets"); }
}

class IscsiTargetListEntry extends StandIn {
    public String getName() { return load("getName"); }
    public String getAlias() { return load("getAlias"); }
}

class IscsiIpEntityList extends StandIn {
    IscsiIpEntityList() { put("entries", new StandInList<IscsiIpEntity>()); }

    public void SetListSizeInfo(int listWord, int entryCount, int snsState)
    {
        store("SetListSizeInfo", listWord, entryCount, snsState);
    }

    public void SetListEntry(int groupTag, int ipVersion, int tcpPort, byte[] ipAddr)
    {
        storeEntry(IscsiIpEntity::new, "SetListEntry", groupTag, ipVersion, tcpPort, ipAddr);
    }
}

class IscsiIpEntity extends StandIn {
    public byte getIpAddrByte(int index) { return load("getIpAddrByte", index); }
    public int getGroupTag() { return load("getGroupTag"); }
    public int getIpVersion() { return load("getIpVersion"); }
    public int getTcpPort() { return load("getTcpPort"); }
}

class IscsiTargetInfo extends StandIn {
    public void SetIscsiTargetInfo(
        Wwn proxyAddress, String name, String alias, boolean hasSessions, boolean connected, Mac initiator)
    {
        store("SetIscsiTargetInfo", proxyAddress, name, alias, hasSessions, connected, initiator);
    }

    public void SetIscsiTargetEto(boolean etoSupported, int eto, int etoMin, int etoMax)
    {
        store("SetIscsiTargetEto", etoSupported, eto, etoMin, etoMax);
    }

    public void SetIscsiTargetLoginInfo(int authenticationMethod, String targetChapName, String initiatorChapName,
        String targetChapSecret, String initiatorChapSecret, boolean targetChapNameValid,
        boolean initiatorChapNameValid, boolean targetChapSecretValid, boolean initiatorChapSecretValid,
        boolean initialR2T, boolean immediateData, int headerDigest, int dataDigest)
    {
        store("SetIscsiTargetLoginInfo", authenticationMethod, targetChapName, initiatorChapName, targetChapSecret,
            initiatorChapSecret, targetChapNameValid, initiatorChapNameValid, targetChapSecretValid,
            initiatorChapSecretValid, initialR2T, immediateData, headerDigest, dataDigest);
    }

    public String getName() { return load("getName"); }
    public byte getIpAddrByte(int index) { return load("getIpAddrByte", index); }
    public int getGroupTag() { return load("getGroupTag"); }
    public int getIpVersion() { return load("getIpVersion"); }
    public int getTcpPort() { return load("getTcpPort"); }
    public int getEto() { return load("getEto"); }
    public byte getAutoLogin() { return load("getAutoLogin"); }
    public byte getEnableBoot() { return load("getEnableBoot"); }
    public int getAuthenticationMethod() { return load("getAuthenticationMethod"); }
    public int getUserSpecified() { return load("getUserSpecified"); }
    public int getHeaderDigest() { return load("getHeaderDigest"); }
    public int getDataDigest() { return load("getDataDigest"); }
    public byte getImmediateData() { return load("getImmediateData"); }
    public byte getInitialR2T() { return load("getInitialR2T"); }
    public String getTargetChapName() { return load("getTargetChapName"); }
    public String getInitiatorChapName() { return load("getInitiatorChapName"); }
    public String getTargetChapSecret() { return load("getTargetChapSecret"); }
    public String getInitiatorChapSecret() { return load("getInitiatorChapSecret"); }
    public boolean getTargetChapNameValid() { return load("getTargetChapNameValid"); }
    public boolean getInitiatorChapNameValid() { return load("getInitiatorChapNameValid"); }
    public boolean getTargetChapSecretValid() { return load("getTargetChapSecretValid"); }
    public boolean getInitiatorChapSecretValid() { return load("getInitiatorChapSecretValid"); }
}

class IscsiSendTargetPortalProperties extends StandIn {
    public void SetIscsiSendTargetPortalProperties(int first, int authMethod, String initiatorChapName,
        String targetChapName, String initiatorChapSecret, String targetChapSecret, boolean initialR2T,
        boolean immediateData, int headerDigest, int dataDigest)
    {
        store("SetIscsiSendTargetPortalProperties", first, authMethod, initiatorChapName, targetChapName,
            initiatorChapSecret, targetChapSecret, initialR2T, immediateData, headerDigest, dataDigest);
    }

    public int getPersist() { return load("getPersist"); }
    public int getAuthMethod() { return load("getAuthMethod"); }
    public int getUserSpecified() { return load("getUserSpecified"); }
    public int getHeaderDigest() { return load("getHeaderDigest"); }
    public int getDataDigest() { return load("getDataDigest"); }
    public byte getImmediateData() { return load("getImmediateData"); }
    public byte getInitialR2T() { return load("getInitialR2T"); }
    public String getTargetChapName() { return load("getTargetChapName"); }
    public String getInitiatorChapName() { return load("getInitiatorChapName"); }
    public String getTargetChapSecret() { return load("getTargetChapSecret"); }
    public String getInitiatorChapSecret() { return load("getInitiatorChapSecret"); }
    public boolean getTargetChapNameValid() { return load("getTargetChapNameValid"); }
    public boolean getInitiatorChapNameValid() { return load("getInitiatorChapNameValid"); }
    public boolean getTargetChapSecretValid() { return load("getTargetChapSecretValid"); }
    public boolean getInitiatorChapSecretValid() { return load("getInitiatorChapSecretValid"); }
}

class IscsiSessionList extends StandIn {
    IscsiSessionList() { put("entries", new StandInList<IscsiSessionListEntry>()); }

    public void SetListSizeInfo(int listWord, int entryCount) { store("SetListSizeInfo", listWord, entryCount); }

    public void SetListEntry(int sessionId, int sessionIdType, int ipVersion, int tcpPort, byte[] ipAddr)
    {
        storeEntry(IscsiSessionListEntry::new, "SetListEntry", sessionId, sessionIdType, ipVersion, tcpPort, ipAddr);
    }

    public String getTargetName() { return load("getTargetName"); }
}

class IscsiSessionListEntry extends StandIn {
    public int getSessionId() { return load("getSessionId"); }
    public int getSessionIdType() { return load("getSessionIdType"); }
    public int getIpVersion() { return load("getIpVersion"); }
    public int getTcpPort() { return load("getTcpPort"); }
    public byte getIpAddrByte(int index) { return load("getIpAddrByte", index); }
}

class IscsiSessionInfo extends StandIn {
    public void SetIscsiSessionNegotiatedLoginOptions(int maxConnections, int maxOutstandingR2T, int firstBurstLength,
        int maxBurstLength, int initialR2T, int immediateData, int defaultTime2Wait, int defaultTime2Retain,
        int dataPduInOrder, int errorRecoveryLevel, int dataSequenceInOrder)
    {
        store("SetIscsiSessionNegotiatedLoginOptions", maxConnections, maxOutstandingR2T, firstBurstLength,
            maxBurstLength, initialR2T, immediateData, defaultTime2Wait, defaultTime2Retain, dataPduInOrder,
            errorRecoveryLevel, dataSequenceInOrder);
    }

    public void SetIscsiSessionStatistics(String targetAlias, int cmdPdus, int responsePdus, int transmitDataOctets,
        int receiveDataOctets, int digestErrors, int connectionTimeoutErrors, int sessionDirection)
    {
        store("SetIscsiSessionStatistics", targetAlias, cmdPdus, responsePdus, transmitDataOctets, receiveDataOctets,
            digestErrors, connectionTimeoutErrors, sessionDirection);
    }

    public void SetIscsiConnNegotiatedLoginOptions(int connAuthMethod, int maxSendDataSegmentLength, int tcpMss,
        int connHeaderDigest, int connDataDigest, int connectionStatus, int connectionId)
    {
        store("SetIscsiConnNegotiatedLoginOptions", connAuthMethod, maxSendDataSegmentLength, tcpMss, connHeaderDigest,
            connDataDigest, connectionStatus, connectionId);
    }

    public void SetConnectionTcpIpInfo(int destinationVersion, int destinationPort, byte[] destinationAddress,
        int sourceVersion, int sourcePort, byte[] sourceAddress, int redirectedVersion, int redirectedPort,
        byte[] redirectedAddress)
    {
        store("SetConnectionTcpIpInfo", destinationVersion, destinationPort, destinationAddress, sourceVersion,
            sourcePort, sourceAddress, redirectedVersion, redirectedPort, redirectedAddress);
    }

    public void SetIscsiSessionInfo(long sessionKey, int sessionIsid, int sessionWord, int tsih, int bootSession,
        int sessionFlag, String initiatorName)
    {
        store(
            "SetIscsiSessionInfo", sessionKey, sessionIsid, sessionWord, tsih, bootSession, sessionFlag, initiatorName);
    }

    public String getTargetName() { return load("getTargetName"); }
    public int getSessionId() { return load("getSessionId"); }
    public int getSessionIdType() { return load("getSessionIdType"); }
    public int getIpVersion() { return load("getIpVersion"); }
    public int getTcpPort() { return load("getTcpPort"); }
    public byte getIpAddrByte(int index) { return load("getIpAddrByte", index); }
}
