// These classes replace classes of the real front end (see StandIn). Their objects contain the channels and profiles of
// converged adapters.
import java.util.ArrayList;

class ChannelInfo extends StandIn {
    public void setChannelInfo(
        int currentMode, int configuredMode, int configuredEnabled, int currentEnabled, int supportedModes)
    {
        store("setChannelInfo", currentMode, configuredMode, configuredEnabled, currentEnabled, supportedModes);
    }

    public ArrayList<ChannelEntry> getChannelList() { return load("getChannelList"); }
}

class ChannelEntry extends StandIn {
    public void SetQEVChannelEntry(int functionNumber, int functionType, Wwn address, int logicalLinkStatus, int lpvid,
        int bandwidthMinimumInt, int bandwidthMaximumInt)
    {
        store("SetQEVChannelEntry", functionNumber, functionType, address, logicalLinkStatus, lpvid,
            bandwidthMinimumInt, bandwidthMaximumInt);
    }

    public void SetVNICChannelEntry(int functionNumber, int functionType, Wwn address, int logicalLinkStatus,
        String name, int innerVlanID, int lpvid, int bandwidthMinimumInt, int bandwidthMaximumInt)
    {
        store("SetVNICChannelEntry", functionNumber, functionType, address, logicalLinkStatus, name, innerVlanID, lpvid,
            bandwidthMinimumInt, bandwidthMaximumInt);
    }

    public void SetVOZChannelEntry(int functionNumber, int functionType, Wwn address, int logicalLinkStatus,
        String name, int lpvid, int bandwidthMinimumInt, int bandwidthMaximumInt)
    {
        store("SetVOZChannelEntry", functionNumber, functionType, address, logicalLinkStatus, name, lpvid,
            bandwidthMinimumInt, bandwidthMaximumInt);
    }

    public Wwn getAddress() { return load("getAddress"); }
    public int getFunctionType() { return load("getFunctionType"); }
    public int getFunctionNumber() { return load("getFunctionNumber"); }
    public int getLogicalLinkStatus() { return load("getLogicalLinkStatus"); }
    public int getLpvid() { return load("getLpvid"); }
    public int getInnerVlanID() { return load("getInnerVlanID"); }
    public int getBandwidthMinimumInt() { return load("getBandwidthMinimumInt"); }
    public int getBandwidthMaximumInt() { return load("getBandwidthMaximumInt"); }
}

class AdapterConfigInfo extends StandIn {
    public void SetAdapterConfigInfo(int version, int hbaCount, int portCount, int maxFcoePfCount, int maxIscsiPfCount,
        boolean capability1, boolean capability2, boolean capability3, boolean capability4, boolean capability5,
        int[] protocolLimits, boolean rebootRequired, boolean capability6)
    {
        store("SetAdapterConfigInfo", version, hbaCount, portCount, maxFcoePfCount, maxIscsiPfCount, capability1,
            capability2, capability3, capability4, capability5, protocolLimits, rebootRequired, capability6);
    }

    public AdapterConfig getActiveConfig() { return load("getActiveConfig"); }
    public AdapterConfig getRebootConfig() { return load("getRebootConfig"); }
    public ArrayList<ProfileConfig> getProfileList() { return load("getProfileList"); }
}

class AdapterConfig extends StandIn {
    public void SetAdapterConfig(int profileID, boolean sriovSummary, boolean flag1, int portCount, int functionCount,
        int maxFuncCount, int iplMaxFunctionCount, boolean sriovMixed)
    {
        store("SetAdapterConfig", profileID, sriovSummary, flag1, portCount, functionCount, maxFuncCount,
            iplMaxFunctionCount, sriovMixed);
    }

    public int getProfileID() { return load("getProfileID"); }
    public ArrayList<PortConfig> getPortConfigs() { return load("getPortConfigs"); }
}

class PortConfig extends StandIn {
    public void setMCType(int mcType) { store("setMCType", mcType); }

    public int getMCType() { return load("getMCType"); }
    public ArrayList<FunctionConfig> getFunctionConfigs() { return load("getFunctionConfigs"); }
}

class FunctionConfig extends StandIn {
    public void SetFunctionConfig(int functionProtocol, boolean mayBeNone, boolean nic, boolean roce, boolean iscsi,
        boolean fcoe, boolean sriovEnabled, int functionNumber, Wwn mac)
    {
        store("SetFunctionConfig", functionProtocol, mayBeNone, nic, roce, iscsi, fcoe, sriovEnabled, functionNumber,
            mac);
    }

    public int getFunctionProtocol() { return load("getFunctionProtocol"); }
    public boolean isSriovEnabled() { return load("isSriovEnabled"); }
}

class ProfileConfig extends StandIn {
    public void SetProfileConfig(int profileId, String description, boolean roce, boolean nicOnly)
    {
        store("SetProfileConfig", profileId, description, roce, nicOnly);
    }
}
