// These classes replace classes of the real front end (see StandIn). Their objects contain events of discovery, and the
// ports and targets that the events report.
import java.util.ArrayList;

/** `eventID` is an HbaListEvent (see hbalist.h). */
class DiscoveryEvent extends StandIn {
    public void setEventID(int eventID) { store("setEventID", eventID); }
    public void setPort(PortInfo port) { store("setPort", port); }

    public ArrayList<StandIn> getTargetList() { return load("getTargetList"); }
    public ArrayList<VportInfo> getVportList() { return load("getVportList"); }
    public ArrayList<VFInfo> getVFList() { return load("getVFList"); }
}

class PortInfo extends StandIn {
    public void SetPortInfo(Wwn proxyAddress, Wwn portWWN, Wwn nodeWWN, Wwn fabricName, int flags, String hostName,
        String mfgName, String hbaTypeString, int one, boolean proxyOnly, int linkA, int bindType, long localIp,
        int features, String hbaSerialNumber, String slot, boolean bit29, int number3, int number4)
    {
        store("SetPortInfo", proxyAddress, portWWN, nodeWWN, fabricName, flags, hostName, mfgName, hbaTypeString, one,
            proxyOnly, linkA, bindType, localIp, features, hbaSerialNumber, slot, bit29, number3, number4);
    }

    public void SetPortInfo(Wwn proxyAddress, Wwn portWWN, Wwn nodeWWN, Wwn fabricName, int flags, String hostName,
        String mfgName, String hbaTypeString, int one, boolean proxyOnly, int linkA, int linkB, int bindType,
        long localIp, int features, String hbaSerialNumber, boolean bit29, int number1, int number2, int number3,
        int number4)
    {
        store("SetPortInfo", proxyAddress, portWWN, nodeWWN, fabricName, flags, hostName, mfgName, hbaTypeString, one,
            proxyOnly, linkA, linkB, bindType, localIp, features, hbaSerialNumber, bit29, number1, number2, number3,
            number4);
    }

    public void SetPortInfo(Wwn proxyAddress, Mac portMac, Mac nodeMac, String initiatorName, String defaultName,
        String initiatorAlias, int flags, String hostName, String mfgName, String hbaTypeString, int one,
        boolean proxyOnly, int linkA, int linkB, long localIp, int features, String hbaSerialNumber, int number1,
        int number2, int number3, int number4)
    {
        store("SetPortInfo", proxyAddress, portMac, nodeMac, initiatorName, defaultName, initiatorAlias, flags,
            hostName, mfgName, hbaTypeString, one, proxyOnly, linkA, linkB, localIp, features, hbaSerialNumber, number1,
            number2, number3, number4);
    }

    public void SetPortInfo(Wwn proxyAddress, Mac portMac, Mac nodeMac, int flags, String hostName, String mfgName,
        String hbaTypeString, int one, boolean proxyOnly, int linkA, int linkB, long localIp, int features,
        String hbaSerialNumber, int number1, int number2, int number3, int number4)
    {
        store("SetPortInfo", proxyAddress, portMac, nodeMac, flags, hostName, mfgName, hbaTypeString, one, proxyOnly,
            linkA, linkB, localIp, features, hbaSerialNumber, number1, number2, number3, number4);
    }

    public void SetPortWWN(Wwn portWWN) { store("SetPortWWN", portWWN); }
    public void setFlags(int flags) { store("setFlags", flags); }
    public void setHbaTypeString(String hbaTypeString) { store("setHbaTypeString", hbaTypeString); }
    public void setHostName(String hostName) { store("setHostName", hostName); }
    public void setMfgName(String mfgName) { store("setMfgName", mfgName); }
    public void setHbaSerialNumber(String hbaSerialNumber) { store("setHbaSerialNumber", hbaSerialNumber); }
    public void setPortNumber(String portNumber) { store("setPortNumber", portNumber); }
    public void setHbaAlias(String hbaAlias) { store("setHbaAlias", hbaAlias); }

    public String getHbaAlias() { return load("getHbaAlias"); }
    public IPInfo getIPInfo() { return load("getIPInfo"); }
    public String getWwpnString() { return loadOrDefault("getWwpnString", () -> Address.textOf(value("portWWN"))); }
}

class ScsiTargetInfo extends StandIn {
    public void SetScsiTargetInfo(Wwn proxyAddress, Wwn initiator, Wwn nodeWwn, Wwn portWwn, int scsiBusNumber,
        int scsiTargetNumber, int osLun, int fcId, long fcpLun, String deviceName, boolean bit0, boolean bit1,
        boolean bit2, boolean bit3, boolean bit4)
    {
        store("SetScsiTargetInfo", proxyAddress, initiator, nodeWwn, portWwn, scsiBusNumber, scsiTargetNumber, osLun,
            fcId, fcpLun, deviceName, bit0, bit1, bit2, bit3, bit4);
    }
}

class VportInfo extends StandIn {
    public void SetVportInfo(Wwn proxyAddress, Wwn physicalPortWWN, Wwn portWWN, Wwn nodeWWN)
    {
        store("SetVportInfo", proxyAddress, physicalPortWWN, portWWN, nodeWWN);
    }

    public void SetVportInfo(int fcId, String name, boolean flag) { store("SetVportInfo", fcId, name, flag); }
    public void SetVportInfo(int fcId, String name) { store("SetVportInfo", fcId, name); }
    public void SetPortWWN(Wwn portWWN) { store("SetPortWWN", portWWN); }
    public void SetNodeWWN(Wwn nodeWWN) { store("SetNodeWWN", nodeWWN); }
    public void SetProxyAddress(Wwn proxyAddress) { store("SetProxyAddress", proxyAddress); }

    public Wwn getPhysicalPortWWN() { return load("getPhysicalPortWWN"); }
    public Wwn getPortWWN() { return load("getPortWWN"); }
    public ArrayList<ScsiTargetInfo> getTargetList() { return load("getTargetList"); }
}

class VFInfo extends StandIn {
    public void setVFInfo(Wwn proxyAddress, Mac physicalFunction, Mac virtualFunction)
    {
        store("setVFInfo", proxyAddress, physicalFunction, virtualFunction);
    }

    public void setVFInfo(int value, int portState, String speed) { store("setVFInfo", value, portState, speed); }
}
