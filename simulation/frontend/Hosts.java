// These classes replace classes of the real front end (see StandIn). Their objects contain remote hosts, searches for
// remote hosts, and batch jobs, which change the ports of several hosts.
import java.util.ArrayList;

class HostInfo extends StandIn {
    public void setIpAddress(byte[] ipAddress) { store("setIpAddress", ipAddress); }

    public void SetHostInfo(
        String hostName, String repository, String attribute259, String libraryVersion, String osVersion, int portCount)
    {
        store("SetHostInfo", hostName, repository, attribute259, libraryVersion, osVersion, portCount);
    }
}

class Host extends StandIn {
    public String getHostName() { return load("getHostName"); }
}

class OOBHost extends StandIn {
    public void setOOBHost(String hostName, String address) { store("setOOBHost", hostName, address); }
}

class HostRange extends StandIn {
    public long getStartAddr() { return load("getStartAddr"); }
    public long getEndAddr() { return load("getEndAddr"); }
}

class HostRangeDiscoveryControl extends StandIn {
    public void setStatistics(long totalAddrs, long addrsProcessed, long newHosts, int status)
    {
        store("setStatistics", totalAddrs, addrsProcessed, newHosts, status);
    }
}

class BatchInfo extends StandIn {
    public void setJobID(int jobID) { store("setJobID", jobID); }

    public int getBatchOpType() { return load("getBatchOpType"); }
    public String getFileName() { return load("getFileName"); }
    public ArrayList<Port> getHbaList() { return load("getHbaList"); }
}

class Port extends StandIn {
    public boolean isSelected() { return load("isSelected"); }
    public boolean skipProcessing() { return load("skipProcessing"); }
    public boolean isGlobal() { return load("isGlobal"); }
    public Wwn getPortWWN() { return load("getPortWWN"); }
    public Wwn getProxyAddress() { return load("getProxyAddress"); }
    public String getHostName() { return load("getHostName"); }
}

class BatchEvent extends StandIn {
    public void setBatchEvent(
        int jobID, int reason, String hostName, Wwn portWWN, boolean global, int status, String parameter)
    {
        store("setBatchEvent", jobID, reason, hostName, portWWN, global, status, parameter);
    }
}
