// Remote hosts, and batch jobs for their ports.
import java.util.ArrayList;

class HostInfo extends StandIn {
    public void setIpAddress(byte[] ipAddress) { keep("setIpAddress", ipAddress); }

    public void SetHostInfo(
        String hostName, String repository, String attribute259, String libraryVersion, String osVersion, int portCount)
    {
        keep("SetHostInfo", hostName, repository, attribute259, libraryVersion, osVersion, portCount);
    }
}

class Host extends StandIn {
    public String getHostName() { return give("getHostName"); }
}

class OOBHost extends StandIn {
    public void setOOBHost(String hostName, String address) { keep("setOOBHost", hostName, address); }
}

class HostRange extends StandIn {
    public long getStartAddr() { return give("getStartAddr"); }
    public long getEndAddr() { return give("getEndAddr"); }
}

class HostRangeDiscoveryControl extends StandIn {
    public void setStatistics(long totalAddrs, long addrsProcessed, long newHosts, int status)
    {
        keep("setStatistics", totalAddrs, addrsProcessed, newHosts, status);
    }
}

class BatchInfo extends StandIn {
    public void setJobID(int jobID) { keep("setJobID", jobID); }

    public int getBatchOpType() { return give("getBatchOpType"); }
    public String getFileName() { return give("getFileName"); }
    public ArrayList<Port> getHbaList() { return give("getHbaList"); }
}

class Port extends StandIn {
    public boolean isSelected() { return give("isSelected"); }
    public boolean skipProcessing() { return give("skipProcessing"); }
    public boolean isGlobal() { return give("isGlobal"); }
    public Wwn getPortWWN() { return give("getPortWWN"); }
    public Wwn getProxyAddress() { return give("getProxyAddress"); }
    public String getHostName() { return give("getHostName"); }
}

class BatchEvent extends StandIn {
    public void setBatchEvent(
        int jobID, int reason, String hostName, Wwn portWWN, boolean global, int status, String parameter)
    {
        keep("setBatchEvent", jobID, reason, hostName, portWWN, global, status, parameter);
    }
}
