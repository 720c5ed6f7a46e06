// Channels and profiles of converged adapters.
import java.util.ArrayList;

class ChannelInfo extends StandIn {
    public void setChannelInfo(
        int currentMode, int configuredMode, int configuredEnabled, int currentEnabled, int supportedModes)
    {
        keep("setChannelInfo", currentMode, configuredMode, configuredEnabled, currentEnabled, supportedModes);
    }

    public ArrayList<ChannelEntry> getChannelList() { return give("getChannelList"); }
}

class ChannelEntry extends StandIn {
    public void SetQEVChannelEntry(int functionNumber, int functionType, Wwn address, int logicalLinkStatus, int lpvid,
        int bandwidthMinimumInt, int bandwidthMaximumInt)
    {
        keep("SetQEVChannelEntry", functionNumber, functionType, address, logicalLinkStatus, lpvid, bandwidthMinimumInt,
            bandwidthMaximumInt);
    }

    public void SetVNICChannelEntry(int functionNumber, int functionType, Wwn address, int logicalLinkStatus,
        String name, int innerVlanID, int lpvid, int bandwidthMinimumInt, int bandwidthMaximumInt)
    {
        keep("SetVNICChannelEntry", functionNumber, functionType, address, logicalLinkStatus, name, innerVlanID, lpvid,
            bandwidthMinimumInt, bandwidthMaximumInt);
    }

    public void SetVOZChannelEntry(int functionNumber, int functionType, Wwn address, int logicalLinkStatus,
        String name, int lpvid, int bandwidthMinimumInt, int bandwidthMaximumInt)
    {
        keep("SetVOZChannelEntry", functionNumber, functionType, address, logicalLinkStatus, name, lpvid,
            bandwidthMinimumInt, bandwidthMaximumInt);
    }

    public Wwn getAddress() { return give("getAddress"); }
    public int getFunctionType() { return give("getFunctionType"); }
    public int getFunctionNumber() { return give("getFunctionNumber"); }
    public int getLogicalLinkStatus() { return give("getLogicalLinkStatus"); }
    public int getLpvid() { return give("getLpvid"); }
    public int getInnerVlanID() { return give("getInnerVlanID"); }
    public int getBandwidthMinimumInt() { return give("getBandwidthMinimumInt"); }
    public int getBandwidthMaximumInt() { return give("getBandwidthMaximumInt"); }
}

class AdapterConfigInfo extends StandIn {
    public void SetAdapterConfigInfo(int version, int hbaCount, int portCount, int maxFcoePfCount, int maxIscsiPfCount,
        boolean capability1, boolean capability2, boolean capability3, boolean capability4, boolean capability5,
        int[] protocolLimits, boolean rebootRequired, boolean capability6)
    {
        keep("SetAdapterConfigInfo", version, hbaCount, portCount, maxFcoePfCount, maxIscsiPfCount, capability1,
            capability2, capability3, capability4, capability5, protocolLimits, rebootRequired, capability6);
    }

    public AdapterConfig getActiveConfig() { return give("getActiveConfig"); }
    public AdapterConfig getRebootConfig() { return give("getRebootConfig"); }
    public ArrayList<ProfileConfig> getProfileList() { return give("getProfileList"); }
}

class AdapterConfig extends StandIn {
    public void SetAdapterConfig(int profileID, boolean sriovSummary, boolean flag1, int portCount, int functionCount,
        int maxFuncCount, int iplMaxFunctionCount, boolean sriovMixed)
    {
        keep("SetAdapterConfig", profileID, sriovSummary, flag1, portCount, functionCount, maxFuncCount,
            iplMaxFunctionCount, sriovMixed);
    }

    public int getProfileID() { return give("getProfileID"); }
    public ArrayList<PortConfig> getPortConfigs() { return give("getPortConfigs"); }
}

class PortConfig extends StandIn {
    public void setMCType(int mcType) { keep("setMCType", mcType); }

    public int getMCType() { return give("getMCType"); }
    public ArrayList<FunctionConfig> getFunctionConfigs() { return give("getFunctionConfigs"); }
}

class FunctionConfig extends StandIn {
    public void SetFunctionConfig(int functionProtocol, boolean mayBeNone, boolean nic, boolean roce, boolean iscsi,
        boolean fcoe, boolean sriovEnabled, int functionNumber, Wwn mac)
    {
        keep("SetFunctionConfig", functionProtocol, mayBeNone, nic, roce, iscsi, fcoe, sriovEnabled, functionNumber,
            mac);
    }

    public int getFunctionProtocol() { return give("getFunctionProtocol"); }
    public boolean isSriovEnabled() { return give("isSriovEnabled"); }
}

class ProfileConfig extends StandIn {
    public void SetProfileConfig(int profileId, String description, boolean roce, boolean nicOnly)
    {
        keep("SetProfileConfig", profileId, description, roce, nicOnly);
    }
}
