// These classes replace classes of the real front end (see StandIn). Their objects contain the management mode, options
// of the front end, settings of discovery, credentials, and driver parameters.

class ManagementMode extends StandIn {
    public void setManagementMode(int mode, boolean readOnly, boolean userModifiable, int tcpPortNumber,
        String mgmtHostAddress, boolean excludedFromMgmt)
    {
        store("setManagementMode", mode, readOnly, userModifiable, tcpPortNumber, mgmtHostAddress, excludedFromMgmt);
    }

    public int getMode() { return load("getMode"); }
    public int getTcpPortNumber() { return load("getTcpPortNumber"); }
    public boolean isReadOnly() { return load("isReadOnly"); }
    public boolean isUserModifiable() { return load("isUserModifiable"); }
    public boolean isExcludedFromMgmt() { return load("isExcludedFromMgmt"); }
    public String getMgmtHostAddress() { return load("getMgmtHostAddress"); }
}

class RMOptions extends StandIn {
    public void SetRMOptions(boolean groupByHostNameOption, boolean groupByFabricAddressOption,
        boolean localHBAsOnlyOption, boolean advancedModeOption, boolean toolTipsOption, int screenPosX, int screenPosY,
        int frameWidth, int frameHeight, double mainSplitterPosition)
    {
        store("SetRMOptions", groupByHostNameOption, groupByFabricAddressOption, localHBAsOnlyOption,
            advancedModeOption, toolTipsOption, screenPosX, screenPosY, frameWidth, frameHeight, mainSplitterPosition);
    }

    public boolean getGroupByHostNameOption() { return load("getGroupByHostNameOption"); }
    public boolean getGroupByFabricAddressOption() { return load("getGroupByFabricAddressOption"); }
    public boolean getLocalHBAsOnlyOption() { return load("getLocalHBAsOnlyOption"); }
    public boolean getAdvancedModeOption() { return load("getAdvancedModeOption"); }
    public boolean getToolTipsOption() { return load("getToolTipsOption"); }
    public int getScreenPosX() { return load("getScreenPosX"); }
    public int getScreenPosY() { return load("getScreenPosY"); }
    public int getFrameWidth() { return load("getFrameWidth"); }
    public int getFrameHeight() { return load("getFrameHeight"); }
    public double getMainSplitterPosition() { return load("getMainSplitterPosition"); }
}

class CIMHostCredentials extends StandIn {
    public CIMHostCredentials(int port, String userName, String passWord, String nameSpace)
    {
        super(port, userName, passWord, nameSpace);
    }

    public String getHostName() { return load("getHostName"); }
    public String getIpAddressStr() { return load("getIpAddressStr"); }
    public int getProtocol() { return load("getProtocol"); }
    public int getPort() { return load("getPort"); }
    public String getUserName() { return load("getUserName"); }
    public String getPassWord() { return load("getPassWord"); }
    public String getNameSpace() { return load("getNameSpace"); }
}

class DiscoverySettings extends StandIn {
    public void SetDiscoverySettings(boolean serverStartedAtBoot, int refreshRate, int refreshRateOOB,
        int hbaExpirationTime, CIMHostCredentials cimHostCredentials)
    {
        store("SetDiscoverySettings", serverStartedAtBoot, refreshRate, refreshRateOOB, hbaExpirationTime,
            cimHostCredentials);
    }

    public boolean isServerStartedAtBoot() { return load("isServerStartedAtBoot"); }
    public int getRefreshRate() { return load("getRefreshRate"); }
    public int getRefreshRateOOB() { return load("getRefreshRateOOB"); }
    public int getHbaExpirationTime() { return load("getHbaExpirationTime"); }
    public CIMHostCredentials getCIMHostCredentials() { return load("getCIMHostCredentials"); }
}

/** If `driverParamTemporary` is false, JniSetDriverParam() uses the flag SET_PARAM_PERMANENT (see RmParams.h). */
class DriverParam extends StandIn {
    public void setDriverParam(String driverParamName, long driverParamValue, long defaultValue, long lowest,
        long highest, int activation, int flags, int isBoolean, boolean isHexadecimal, String help)
    {
        store("setDriverParam", driverParamName, driverParamValue, defaultValue, lowest, highest, activation, flags,
            isBoolean, isHexadecimal, help);
    }

    public String getDriverParamName() { return load("getDriverParamName"); }
    public long getDriverParamValue() { return load("getDriverParamValue"); }
    public boolean getDriverParamTemporary() { return load("getDriverParamTemporary"); }
    public boolean getDriverParamGlobal() { return load("getDriverParamGlobal"); }
    public boolean isSelected() { return load("isSelected"); }

    public String getNameValuePair()
    {
        return loadOrDefault(
            "getNameValuePair", () -> String.format("%s=0x%x", value("driverParamName"), value("driverParamValue")));
    }
}

class SecureManagement extends StandIn {
    public void setSecureMgmtGroup(int group) { store("setSecureMgmtGroup", group); }
}
