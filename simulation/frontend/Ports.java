// These classes replace classes of the real front end (see StandIn). Their objects contain settings, names and bindings
// of ports, virtual ports, and virtual machines.
import java.util.ArrayList;

class LinkReconfigList extends StandIn {
    LinkReconfigList() { put("entries", new StandInList<LinkReconfigEntry>()); }

    public void SetConfigList(int activeId, int configuredId, int count)
    {
        store("SetConfigList", activeId, configuredId, count);
    }

    public void AddLCEntry(int id, String description, int index)
    {
        storeEntry(LinkReconfigEntry::new, "AddLCEntry", id, description, index);
    }
}

class LinkReconfigEntry extends StandIn {}

class FirmwareParameters extends StandIn {
    public void setFirmwareParams(String name, int zero, int value) { store("setFirmwareParams", name, zero, value); }
}

class PriorityLevelInfo extends StandIn {
    public void setCurrentVozudPriority(int currentPriority) { store("setCurrentVozudPriority", currentPriority); }

    public ArrayList<PriorityLevelRangeEntry> getPriorityLevelRangeList() { return load("getPriorityLevelRangeList"); }
}

class PriorityLevelRangeEntry extends StandIn {
    public void SetPriorityLevelRangeEntry(byte first, byte second, int level)
    {
        store("SetPriorityLevelRangeEntry", first, second, level);
    }
}

class TrunkInfo extends StandIn {
    public void setTrunkInfo(
        int portCount, int linkCount, int mode, boolean modesAgree, boolean trunked, int[][] portNames)
    {
        store("setTrunkInfo", portCount, linkCount, mode, modesAgree, trunked, portNames);
    }

    public ArrayList<TrunkEntry> getTrunkList() { return load("getTrunkList"); }
}

class TrunkEntry extends StandIn {
    public void setTrunkEntry(boolean bit0, boolean bit1, boolean bit2, boolean bit3, boolean bit4, boolean bit5,
        boolean bit6, boolean bit7, int value)
    {
        store("setTrunkEntry", bit0, bit1, bit2, bit3, bit4, bit5, bit6, bit7, value);
    }
}

class WWNMgmtInfo extends StandIn {
    public void setWWNMgmtReadInfo(Wwn wwpn, Wwn wwnn, Wwn pendingWwpn, Wwn pendingWwnn, Wwn nonVolatileWwpn,
        Wwn nonVolatileWwnn, Wwn currentWwpn, Wwn currentWwnn, Wwn factoryWwpn, Wwn factoryWwnn,
        boolean currentIsVolatile, boolean changePending, boolean pendingOfFirstKind, boolean rebootNeeded,
        boolean restartNeeded, boolean volatileSupported, int status)
    {
        store("setWWNMgmtReadInfo", wwpn, wwnn, pendingWwpn, pendingWwnn, nonVolatileWwpn, nonVolatileWwnn, currentWwpn,
            currentWwnn, factoryWwpn, factoryWwnn, currentIsVolatile, changePending, pendingOfFirstKind, rebootNeeded,
            restartNeeded, volatileSupported, status);
    }

    public void setWWNMgmtChangeInfo(int status) { store("setWWNMgmtChangeInfo", status); }
}

class BindingCapability extends StandIn {
    public void SetBindingCapability(boolean canBindToWwpn, boolean canBindToWwnn, boolean canBindToDid,
        boolean automappingEnabled, boolean bindingConfigured)
    {
        store(
            "SetBindingCapability", canBindToWwpn, canBindToWwnn, canBindToDid, automappingEnabled, bindingConfigured);
    }

    public void SetScsiRanges(int lowestBus, int highestBus, int lowestTarget, int highestTarget, int seventhWord)
    {
        store("SetScsiRanges", lowestBus, highestBus, lowestTarget, highestTarget, seventhWord);
    }

    public boolean canBindToWwpn() { return load("canBindToWwpn"); }
    public boolean canBindToWwnn() { return load("canBindToWwnn"); }
    public boolean canBindToDid() { return load("canBindToDid"); }
    public boolean isAutomappingEnabled() { return load("isAutomappingEnabled"); }
    public boolean isBindingConfigured() { return load("isBindingConfigured"); }
}

class TargetMapping extends StandIn {
    public void SetTargetMapping(Wwn nodeWwn, Wwn portWwn, int scsiBusNumber, int scsiTargetNumber, int osLun, int fcId,
        long fcpLun, String deviceName, int bindType, boolean bit0, boolean bit1, boolean bit2, boolean bit3,
        boolean bit4, int status)
    {
        store("SetTargetMapping", nodeWwn, portWwn, scsiBusNumber, scsiTargetNumber, osLun, fcId, fcpLun, deviceName,
            bindType, bit0, bit1, bit2, bit3, bit4, status);
    }

    public void setStatus(int status) { store("setStatus", status); }

    public int getFcId() { return load("getFcId"); }
    public int getScsiBusNumber() { return load("getScsiBusNumber"); }
    public int getScsiTargetNumber() { return load("getScsiTargetNumber"); }
    public int getBindType() { return load("getBindType"); }
    public boolean isNodeExist() { return load("isNodeExist"); }
    public String getNodeWwnString()
    {
        return loadOrDefault("getNodeWwnString", () -> Address.textOf(value("nodeWwn")));
    }
    public String getPortWwnString()
    {
        return loadOrDefault("getPortWwnString", () -> Address.textOf(value("portWwn")));
    }
    public int getConfigOpBindType() { return loadOrDefault("getConfigOpBindType", () -> value("bindType")); }

    public int getBoundScsiBusNumber(int bindType)
    {
        return loadOrDefault("getBoundScsiBusNumber", () -> value("scsiBusNumber"), bindType);
    }

    public int getBoundScsiTargetNumber(int bindType)
    {
        return loadOrDefault("getBoundScsiTargetNumber", () -> value("scsiTargetNumber"), bindType);
    }
}

class VportCreateInfo extends StandIn {
    public void setVportCreateInfo(Wwn vportWwpn, Wwn vportWwnn, boolean adapterSupports, boolean npivEnabled,
        boolean interfaceAllows, boolean adapterHasResources, boolean linkUp, boolean onFabric, boolean fabricSupports,
        boolean fabricHasResources)
    {
        store("setVportCreateInfo", vportWwpn, vportWwnn, adapterSupports, npivEnabled, interfaceAllows,
            adapterHasResources, linkUp, onFabric, fabricSupports, fabricHasResources);
    }

    public void setVportReadyStatusInfo(boolean adapterSupports, boolean npivEnabled, boolean interfaceAllows,
        boolean adapterHasResources, boolean linkUp, boolean onFabric, boolean fabricSupports,
        boolean fabricHasResources)
    {
        store("setVportReadyStatusInfo", adapterSupports, npivEnabled, interfaceAllows, adapterHasResources, linkUp,
            onFabric, fabricSupports, fabricHasResources);
    }

    public boolean getAutoCreate() { return load("getAutoCreate"); }
    public Wwn getVportWwpn() { return load("getVportWwpn"); }
    public Wwn getVportWwnn() { return load("getVportWwnn"); }
    public String getVportName() { return load("getVportName"); }
}

class VMHostInfo extends StandIn {
    public VMHostInfo(String firstText, String secondText, String thirdText, Long number)
    {
        super(firstText, secondText, thirdText, number);
    }
}

class VMHostInfoHolder extends StandIn {
    public void setVMHostInfo(VMHostInfo hostInfo) { store("setVMHostInfo", hostInfo); }
}

class VMInfo extends StandIn {
    public void setVMInfo(
        int firstNumber, VMHostInfo hostInfo, String firstText, int secondNumber, int thirdNumber, String secondText)
    {
        store("setVMInfo", firstNumber, hostInfo, firstText, secondNumber, thirdNumber, secondText);
    }
}
