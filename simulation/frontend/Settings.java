// Management mode, options, credentials and driver parameters.

class ManagementMode extends StandIn {
    public void setManagementMode(int mode, boolean readOnly, boolean userModifiable, int tcpPortNumber,
        String mgmtHostAddress, boolean excludedFromMgmt)
    {
        keep("setManagementMode", mode, readOnly, userModifiable, tcpPortNumber, mgmtHostAddress, excludedFromMgmt);
    }

    public int getMode() { return give("getMode"); }
    public int getTcpPortNumber() { return give("getTcpPortNumber"); }
    public boolean isReadOnly() { return give("isReadOnly"); }
    public boolean isUserModifiable() { return give("isUserModifiable"); }
    public boolean isExcludedFromMgmt() { return give("isExcludedFromMgmt"); }
    public String getMgmtHostAddress() { return give("getMgmtHostAddress"); }
}

class RMOptions extends StandIn {
    public void SetRMOptions(boolean groupByHostNameOption, boolean groupByFabricAddressOption,
        boolean localHBAsOnlyOption, boolean advancedModeOption, boolean toolTipsOption, int screenPosX, int screenPosY,
        int frameWidth, int frameHeight, double mainSplitterPosition)
    {
        keep("SetRMOptions", groupByHostNameOption, groupByFabricAddressOption, localHBAsOnlyOption, advancedModeOption,
            toolTipsOption, screenPosX, screenPosY, frameWidth, frameHeight, mainSplitterPosition);
    }

    public boolean getGroupByHostNameOption() { return give("getGroupByHostNameOption"); }
    public boolean getGroupByFabricAddressOption() { return give("getGroupByFabricAddressOption"); }
    public boolean getLocalHBAsOnlyOption() { return give("getLocalHBAsOnlyOption"); }
    public boolean getAdvancedModeOption() { return give("getAdvancedModeOption"); }
    public boolean getToolTipsOption() { return give("getToolTipsOption"); }
    public int getScreenPosX() { return give("getScreenPosX"); }
    public int getScreenPosY() { return give("getScreenPosY"); }
    public int getFrameWidth() { return give("getFrameWidth"); }
    public int getFrameHeight() { return give("getFrameHeight"); }
    public double getMainSplitterPosition() { return give("getMainSplitterPosition"); }
}

class CIMHostCredentials extends StandIn {
    public CIMHostCredentials(int port, String userName, String passWord, String nameSpace)
    {
        super(port, userName, passWord, nameSpace);
    }

    public String getHostName() { return give("getHostName"); }
    public String getIpAddressStr() { return give("getIpAddressStr"); }
    public int getProtocol() { return give("getProtocol"); }
    public int getPort() { return give("getPort"); }
    public String getUserName() { return give("getUserName"); }
    public String getPassWord() { return give("getPassWord"); }
    public String getNameSpace() { return give("getNameSpace"); }
}

class DiscoverySettings extends StandIn {
    public void SetDiscoverySettings(boolean serverStartedAtBoot, int refreshRate, int refreshRateOOB,
        int hbaExpirationTime, CIMHostCredentials cimHostCredentials)
    {
        keep("SetDiscoverySettings", serverStartedAtBoot, refreshRate, refreshRateOOB, hbaExpirationTime,
            cimHostCredentials);
    }

    public boolean isServerStartedAtBoot() { return give("isServerStartedAtBoot"); }
    public int getRefreshRate() { return give("getRefreshRate"); }
    public int getRefreshRateOOB() { return give("getRefreshRateOOB"); }
    public int getHbaExpirationTime() { return give("getHbaExpirationTime"); }
    public CIMHostCredentials getCIMHostCredentials() { return give("getCIMHostCredentials"); }
}

class DriverParam extends StandIn {
    public void setDriverParam(String driverParamName, long driverParamValue, long defaultValue, long lowest,
        long highest, int activation, int flags, int isBoolean, boolean isHexadecimal, String help)
    {
        keep("setDriverParam", driverParamName, driverParamValue, defaultValue, lowest, highest, activation, flags,
            isBoolean, isHexadecimal, help);
    }

    public String getDriverParamName() { return give("getDriverParamName"); }
    public long getDriverParamValue() { return give("getDriverParamValue"); }
    public boolean getDriverParamTemporary() { return give("getDriverParamTemporary"); }
    public boolean getDriverParamGlobal() { return give("getDriverParamGlobal"); }
    public boolean isSelected() { return give("isSelected"); }

    public String getNameValuePair()
    {
        return giveOr(
            "getNameValuePair", () -> String.format("%s=0x%x", value("driverParamName"), value("driverParamValue")));
    }
}

class SecureManagement extends StandIn {
    public void setSecureMgmtGroup(int group) { keep("setSecureMgmtGroup", group); }
}
