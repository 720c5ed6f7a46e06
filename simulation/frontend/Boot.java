// These classes replace classes of the real front end (see StandIn). Their objects contain the boot settings of a port.
// Some native methods read the settings from the port, and store them in these objects. Other native methods read the
// objects, and write the settings to the port.
import java.util.ArrayList;
import java.util.function.Supplier;

class BootParams extends StandIn {
    BootParams()
    {
        put("bootDevices", createEightDevices(BootDeviceParams::new));
        put("nvmeBootDevices", createEightDevices(NvmeBootDeviceParams::new));
    }

    public void setConfigured(boolean configured) { store("setConfigured", configured); }

    public void setBootParamsX86(boolean setting1, boolean setting2, int setting3, int setting4, int setting5,
        int setting6, boolean setting7, int setting8, boolean setting9, boolean setting10, boolean setting11,
        boolean setting12)
    {
        store("setBootParamsX86", setting1, setting2, setting3, setting4, setting5, setting6, setting7, setting8,
            setting9, setting10, setting11, setting12);
    }

    public void setBootParamsEfi(boolean setting1, boolean setting2, int setting3, int setting4, int setting5,
        int setting6, int setting7, int setting8, int setting9, int setting10, boolean setting11)
    {
        store("setBootParamsEfi", setting1, setting2, setting3, setting4, setting5, setting6, setting7, setting8,
            setting9, setting10, setting11);
    }

    public void setBootParamsEfiV2(boolean setting1, boolean setting2, int setting3, int setting4, int setting5,
        int setting6, int setting7, int setting8, int setting9, int setting10, boolean setting11, boolean setting12)
    {
        store("setBootParamsEfiV2", setting1, setting2, setting3, setting4, setting5, setting6, setting7, setting8,
            setting9, setting10, setting11, setting12);
    }

    public void setBootParamsOpenBoot(
        boolean setting1, boolean setting2, int setting3, int setting4, int setting5, int setting6, boolean setting7)
    {
        store("setBootParamsOpenBoot", setting1, setting2, setting3, setting4, setting5, setting6, setting7);
    }

    public ArrayList<BootDeviceParams> getBootDevices() { return load("getBootDevices"); }
    public ArrayList<NvmeBootDeviceParams> getNvmeBootDevices() { return load("getNvmeBootDevices"); }
    public BootParam getAdapterBootEnabled() { return load("getAdapterBootEnabled"); }
    public BootParam getBootFromSanEnabled() { return load("getBootFromSanEnabled"); }
    public BootParam getTopology() { return load("getTopology"); }
    public BootParam getLinkSpeed() { return load("getLinkSpeed"); }
    public BootParam getDefaultAlpa() { return load("getDefaultAlpa"); }
    public BootParam getPlogiRetryTimer() { return load("getPlogiRetryTimer"); }
    public BootParam getAutoBootSectorEnabled() { return load("getAutoBootSectorEnabled"); }
    public BootParam getAutoScan() { return load("getAutoScan"); }
    public BootParam getEdd30Enabled() { return load("getEdd30Enabled"); }
    public BootParam getEnvVarEnabled() { return load("getEnvVarEnabled"); }
    public BootParam getSpinupDelayEnabled() { return load("getSpinupDelayEnabled"); }
    public BootParam getStartUnitCommandEnabled() { return load("getStartUnitCommandEnabled"); }
    public BootParam getFABLEnabled() { return load("getFABLEnabled"); }
    public BootParam getBootTargetScan() { return load("getBootTargetScan"); }
    public BootParam getDevicePathSelection() { return load("getDevicePathSelection"); }
    public BootParam getMaxLunsPerTarget() { return load("getMaxLunsPerTarget"); }
    public BootParam getResetDelayTimer() { return load("getResetDelayTimer"); }
    public BootParam getSfsEnabled() { return load("getSfsEnabled"); }
    public BootParam getNvmeBfsEnabled() { return load("getNvmeBfsEnabled"); }

    public boolean isAdapterBootEnabled(boolean changed)
    {
        return loadParameter("isAdapterBootEnabled", "adapterBootEnabled", changed);
    }

    public boolean isBootFromSanEnabled(boolean changed)
    {
        return loadParameter("isBootFromSanEnabled", "bootFromSanEnabled", changed);
    }

    public int getTopologyValue(boolean changed) { return loadParameter("getTopologyValue", "topology", changed); }
    public int getLinkSpeedValue(boolean changed) { return loadParameter("getLinkSpeedValue", "linkSpeed", changed); }
    public int getDefaultAlpaValue(boolean changed)
    {
        return loadParameter("getDefaultAlpaValue", "defaultAlpa", changed);
    }

    public int getPlogiRetryTimerValue(boolean changed)
    {
        return loadParameter("getPlogiRetryTimerValue", "plogiRetryTimer", changed);
    }

    public boolean isAutoBootSectorEnabled(boolean changed)
    {
        return loadParameter("isAutoBootSectorEnabled", "autoBootSectorEnabled", changed);
    }

    public int getAutoScanValue(boolean changed) { return loadParameter("getAutoScanValue", "autoScan", changed); }
    public boolean isEdd30Enabled(boolean changed) { return loadParameter("isEdd30Enabled", "edd30Enabled", changed); }
    public boolean isEnvVarEnabled(boolean changed)
    {
        return loadParameter("isEnvVarEnabled", "envVarEnabled", changed);
    }

    public boolean isSpinupDelayEnabled(boolean changed)
    {
        return loadParameter("isSpinupDelayEnabled", "spinupDelayEnabled", changed);
    }

    public boolean isStartUnitCommandEnabled(boolean changed)
    {
        return loadParameter("isStartUnitCommandEnabled", "startUnitCommandEnabled", changed);
    }

    public boolean isFABLEnabled(boolean changed) { return loadParameter("isFABLEnabled", "fablEnabled", changed); }

    public int getBootTargetScanValue(boolean changed)
    {
        return loadParameter("getBootTargetScanValue", "bootTargetScan", changed);
    }

    public int getDevicePathSelectionValue(boolean changed)
    {
        return loadParameter("getDevicePathSelectionValue", "devicePathSelection", changed);
    }

    public int getMaxLunsPerTargetValue(boolean changed)
    {
        return loadParameter("getMaxLunsPerTargetValue", "maxLunsPerTarget", changed);
    }

    public int getResetDelayTimerValue(boolean changed)
    {
        return loadParameter("getResetDelayTimerValue", "resetDelayTimer", changed);
    }

    public boolean isSfsEnabled(boolean changed) { return loadParameter("isSfsEnabled", "sfsEnabled", changed); }
    public boolean isNvmeBfsEnabled(boolean changed)
    {
        return loadParameter("isNvmeBfsEnabled", "nvmeBfsEnabled", changed);
    }

    private <T> T loadParameter(String getter, String holder, boolean changed)
    {
        return recordAndLoad(getter, () -> this.<BootParam>value(holder).value("value"), changed);
    }

    private static ArrayList<StandIn> createEightDevices(Supplier<StandIn> kind)
    {
        ArrayList<StandIn> devices = new StandInList<>();
        while (devices.size() < 8)
            devices.add(kind.get());
        return devices;
    }
}

class BootParam extends StandIn {
    public void setBootParamBoolean(boolean value, boolean defaultValue)
    {
        store("setBootParamBoolean", value, defaultValue);
    }

    public void setBootParam(int value, int defaultValue, int maximum, int minimum)
    {
        store("setBootParam", value, defaultValue, maximum, minimum);
    }
}

class BootDeviceParams extends StandIn {
    public void setBootDeviceParamsX86(Wwn targetWwpn, int targetDid, int lun)
    {
        store("setBootDeviceParamsX86", targetWwpn, targetDid, lun);
    }

    public void setBootDeviceParamsEfi(Wwn targetWwpn, int targetDid, long lun)
    {
        store("setBootDeviceParamsEfi", targetWwpn, targetDid, lun);
    }

    public void setBootDeviceParamsOpenBoot(Wwn targetWwpn, int targetDid, int lun, byte[] eightByteLun, int targetId)
    {
        store("setBootDeviceParamsOpenBoot", targetWwpn, targetDid, lun, eightByteLun, targetId);
    }

    public Wwn getTargetWwpn(boolean changed) { return load("getTargetWwpn", changed); }
    public int getTargetDid(boolean changed) { return load("getTargetDid", changed); }
    public int getLun(boolean changed) { return load("getLun", changed); }
    public int getTargetId(boolean changed) { return load("getTargetId", changed); }
    public byte[] getEightByteLun(boolean changed) { return load("getEightByteLun", changed); }

    public byte getLunByte(int index, boolean changed)
    {
        return recordAndLoad("getLunByte", () -> element("eightByteLun", index), index, changed);
    }
}

class NvmeBootDeviceParams extends StandIn {
    public void setNVMeBootDeviceParams(Wwn nvmeWwpn, Wwn nvmeWwnn, int nameSpaceID, String subsysNQNString)
    {
        store("setNVMeBootDeviceParams", nvmeWwpn, nvmeWwnn, nameSpaceID, subsysNQNString);
    }

    public Wwn getNvmeWwpn(boolean changed) { return load("getNvmeWwpn", changed); }
    public Wwn getNvmeWwnn(boolean changed) { return load("getNvmeWwnn", changed); }
    public int getNameSpaceID(boolean changed) { return load("getNameSpaceID", changed); }
    public String getSubsysNQNString(boolean changed) { return load("getSubsysNQNString", changed); }
}
