// iSCSI targets, their portals and their sessions. An entry of a list can be passed to natives that expect one target.

class IscsiTargetList extends StandIn {
    IscsiTargetList() { put("entries", new StandInList<IscsiTargetListEntry>()); }

    public void SetListSizeInfo(int listWord, int entryCount) { keep("SetListSizeInfo", listWord, entryCount); }

    public void SetListEntry(String name, String alias, byte connected, byte hasSessions, byte thirdFlag)
    {
        keepEntry(IscsiTargetListEntry::new, "SetListEntry", name, alias, connected, hasSessions, thirdFlag);
    }

    public int getRefreshTargets() { return give("getRefreshTargets"); }
}

class IscsiTargetListEntry extends StandIn {
    public String getName() { return give("getName"); }
    public String getAlias() { return give("getAlias"); }
}

class IscsiIpEntityList extends StandIn {
    IscsiIpEntityList() { put("entries", new StandInList<IscsiIpEntity>()); }

    public void SetListSizeInfo(int listWord, int entryCount, int snsState)
    {
        keep("SetListSizeInfo", listWord, entryCount, snsState);
    }

    public void SetListEntry(int groupTag, int ipVersion, int tcpPort, byte[] ipAddr)
    {
        keepEntry(IscsiIpEntity::new, "SetListEntry", groupTag, ipVersion, tcpPort, ipAddr);
    }
}

class IscsiIpEntity extends StandIn {
    public byte getIpAddrByte(int index) { return give("getIpAddrByte", index); }
    public int getGroupTag() { return give("getGroupTag"); }
    public int getIpVersion() { return give("getIpVersion"); }
    public int getTcpPort() { return give("getTcpPort"); }
}

class IscsiTargetInfo extends StandIn {
    public void SetIscsiTargetInfo(
        Wwn proxyAddress, String name, String alias, boolean hasSessions, boolean connected, Mac initiator)
    {
        keep("SetIscsiTargetInfo", proxyAddress, name, alias, hasSessions, connected, initiator);
    }

    public void SetIscsiTargetEto(boolean etoSupported, int eto, int etoMin, int etoMax)
    {
        keep("SetIscsiTargetEto", etoSupported, eto, etoMin, etoMax);
    }

    public void SetIscsiTargetLoginInfo(int authenticationMethod, String targetChapName, String initiatorChapName,
        String targetChapSecret, String initiatorChapSecret, boolean targetChapNameValid,
        boolean initiatorChapNameValid, boolean targetChapSecretValid, boolean initiatorChapSecretValid,
        boolean initialR2T, boolean immediateData, int headerDigest, int dataDigest)
    {
        keep("SetIscsiTargetLoginInfo", authenticationMethod, targetChapName, initiatorChapName, targetChapSecret,
            initiatorChapSecret, targetChapNameValid, initiatorChapNameValid, targetChapSecretValid,
            initiatorChapSecretValid, initialR2T, immediateData, headerDigest, dataDigest);
    }

    public String getName() { return give("getName"); }
    public byte getIpAddrByte(int index) { return give("getIpAddrByte", index); }
    public int getGroupTag() { return give("getGroupTag"); }
    public int getIpVersion() { return give("getIpVersion"); }
    public int getTcpPort() { return give("getTcpPort"); }
    public int getEto() { return give("getEto"); }
    public byte getAutoLogin() { return give("getAutoLogin"); }
    public byte getEnableBoot() { return give("getEnableBoot"); }
    public int getAuthenticationMethod() { return give("getAuthenticationMethod"); }
    public int getUserSpecified() { return give("getUserSpecified"); }
    public int getHeaderDigest() { return give("getHeaderDigest"); }
    public int getDataDigest() { return give("getDataDigest"); }
    public byte getImmediateData() { return give("getImmediateData"); }
    public byte getInitialR2T() { return give("getInitialR2T"); }
    public String getTargetChapName() { return give("getTargetChapName"); }
    public String getInitiatorChapName() { return give("getInitiatorChapName"); }
    public String getTargetChapSecret() { return give("getTargetChapSecret"); }
    public String getInitiatorChapSecret() { return give("getInitiatorChapSecret"); }
    public boolean getTargetChapNameValid() { return give("getTargetChapNameValid"); }
    public boolean getInitiatorChapNameValid() { return give("getInitiatorChapNameValid"); }
    public boolean getTargetChapSecretValid() { return give("getTargetChapSecretValid"); }
    public boolean getInitiatorChapSecretValid() { return give("getInitiatorChapSecretValid"); }
}

class IscsiSendTargetPortalProperties extends StandIn {
    public void SetIscsiSendTargetPortalProperties(int first, int authMethod, String initiatorChapName,
        String targetChapName, String initiatorChapSecret, String targetChapSecret, boolean initialR2T,
        boolean immediateData, int headerDigest, int dataDigest)
    {
        keep("SetIscsiSendTargetPortalProperties", first, authMethod, initiatorChapName, targetChapName,
            initiatorChapSecret, targetChapSecret, initialR2T, immediateData, headerDigest, dataDigest);
    }

    public int getPersist() { return give("getPersist"); }
    public int getAuthMethod() { return give("getAuthMethod"); }
    public int getUserSpecified() { return give("getUserSpecified"); }
    public int getHeaderDigest() { return give("getHeaderDigest"); }
    public int getDataDigest() { return give("getDataDigest"); }
    public byte getImmediateData() { return give("getImmediateData"); }
    public byte getInitialR2T() { return give("getInitialR2T"); }
    public String getTargetChapName() { return give("getTargetChapName"); }
    public String getInitiatorChapName() { return give("getInitiatorChapName"); }
    public String getTargetChapSecret() { return give("getTargetChapSecret"); }
    public String getInitiatorChapSecret() { return give("getInitiatorChapSecret"); }
    public boolean getTargetChapNameValid() { return give("getTargetChapNameValid"); }
    public boolean getInitiatorChapNameValid() { return give("getInitiatorChapNameValid"); }
    public boolean getTargetChapSecretValid() { return give("getTargetChapSecretValid"); }
    public boolean getInitiatorChapSecretValid() { return give("getInitiatorChapSecretValid"); }
}

class IscsiSessionList extends StandIn {
    IscsiSessionList() { put("entries", new StandInList<IscsiSessionListEntry>()); }

    public void SetListSizeInfo(int listWord, int entryCount) { keep("SetListSizeInfo", listWord, entryCount); }

    public void SetListEntry(int sessionId, int sessionIdType, int ipVersion, int tcpPort, byte[] ipAddr)
    {
        keepEntry(IscsiSessionListEntry::new, "SetListEntry", sessionId, sessionIdType, ipVersion, tcpPort, ipAddr);
    }

    public String getTargetName() { return give("getTargetName"); }
}

class IscsiSessionListEntry extends StandIn {
    public int getSessionId() { return give("getSessionId"); }
    public int getSessionIdType() { return give("getSessionIdType"); }
    public int getIpVersion() { return give("getIpVersion"); }
    public int getTcpPort() { return give("getTcpPort"); }
    public byte getIpAddrByte(int index) { return give("getIpAddrByte", index); }
}

class IscsiSessionInfo extends StandIn {
    public void SetIscsiSessionNegotiatedLoginOptions(int maxConnections, int maxOutstandingR2T, int firstBurstLength,
        int maxBurstLength, int initialR2T, int immediateData, int defaultTime2Wait, int defaultTime2Retain,
        int dataPduInOrder, int errorRecoveryLevel, int dataSequenceInOrder)
    {
        keep("SetIscsiSessionNegotiatedLoginOptions", maxConnections, maxOutstandingR2T, firstBurstLength,
            maxBurstLength, initialR2T, immediateData, defaultTime2Wait, defaultTime2Retain, dataPduInOrder,
            errorRecoveryLevel, dataSequenceInOrder);
    }

    public void SetIscsiSessionStatistics(String targetAlias, int cmdPdus, int responsePdus, int transmitDataOctets,
        int receiveDataOctets, int digestErrors, int connectionTimeoutErrors, int sessionDirection)
    {
        keep("SetIscsiSessionStatistics", targetAlias, cmdPdus, responsePdus, transmitDataOctets, receiveDataOctets,
            digestErrors, connectionTimeoutErrors, sessionDirection);
    }

    public void SetIscsiConnNegotiatedLoginOptions(int connAuthMethod, int maxSendDataSegmentLength, int tcpMss,
        int connHeaderDigest, int connDataDigest, int connectionStatus, int connectionId)
    {
        keep("SetIscsiConnNegotiatedLoginOptions", connAuthMethod, maxSendDataSegmentLength, tcpMss, connHeaderDigest,
            connDataDigest, connectionStatus, connectionId);
    }

    public void SetConnectionTcpIpInfo(int destinationVersion, int destinationPort, byte[] destinationAddress,
        int sourceVersion, int sourcePort, byte[] sourceAddress, int redirectedVersion, int redirectedPort,
        byte[] redirectedAddress)
    {
        keep("SetConnectionTcpIpInfo", destinationVersion, destinationPort, destinationAddress, sourceVersion,
            sourcePort, sourceAddress, redirectedVersion, redirectedPort, redirectedAddress);
    }

    public void SetIscsiSessionInfo(long sessionKey, int sessionIsid, int sessionWord, int tsih, int bootSession,
        int sessionFlag, String initiatorName)
    {
        keep(
            "SetIscsiSessionInfo", sessionKey, sessionIsid, sessionWord, tsih, bootSession, sessionFlag, initiatorName);
    }

    public String getTargetName() { return give("getTargetName"); }
    public int getSessionId() { return give("getSessionId"); }
    public int getSessionIdType() { return give("getSessionIdType"); }
    public int getIpVersion() { return give("getIpVersion"); }
    public int getTcpPort() { return give("getTcpPort"); }
    public byte getIpAddrByte(int index) { return give("getIpAddrByte", index); }
}
