// Boot settings of a port. A native that reads the settings fills these objects. A native that writes them reads the
// values of the same objects.
import java.util.ArrayList;
import java.util.function.Supplier;

class BootParams extends StandIn {
    BootParams()
    {
        put("bootDevices", eight(BootDeviceParams::new));
        put("nvmeBootDevices", eight(NvmeBootDeviceParams::new));
    }

    public void setConfigured(boolean configured) { keep("setConfigured", configured); }

    public void setBootParamsX86(boolean setting1, boolean setting2, int setting3, int setting4, int setting5,
        int setting6, boolean setting7, int setting8, boolean setting9, boolean setting10, boolean setting11,
        boolean setting12)
    {
        keep("setBootParamsX86", setting1, setting2, setting3, setting4, setting5, setting6, setting7, setting8,
            setting9, setting10, setting11, setting12);
    }

    public void setBootParamsEfi(boolean setting1, boolean setting2, int setting3, int setting4, int setting5,
        int setting6, int setting7, int setting8, int setting9, int setting10, boolean setting11)
    {
        keep("setBootParamsEfi", setting1, setting2, setting3, setting4, setting5, setting6, setting7, setting8,
            setting9, setting10, setting11);
    }

    public void setBootParamsEfiV2(boolean setting1, boolean setting2, int setting3, int setting4, int setting5,
        int setting6, int setting7, int setting8, int setting9, int setting10, boolean setting11, boolean setting12)
    {
        keep("setBootParamsEfiV2", setting1, setting2, setting3, setting4, setting5, setting6, setting7, setting8,
            setting9, setting10, setting11, setting12);
    }

    public void setBootParamsOpenBoot(
        boolean setting1, boolean setting2, int setting3, int setting4, int setting5, int setting6, boolean setting7)
    {
        keep("setBootParamsOpenBoot", setting1, setting2, setting3, setting4, setting5, setting6, setting7);
    }

    public ArrayList<BootDeviceParams> getBootDevices() { return give("getBootDevices"); }
    public ArrayList<NvmeBootDeviceParams> getNvmeBootDevices() { return give("getNvmeBootDevices"); }
    public BootParam getAdapterBootEnabled() { return give("getAdapterBootEnabled"); }
    public BootParam getBootFromSanEnabled() { return give("getBootFromSanEnabled"); }
    public BootParam getTopology() { return give("getTopology"); }
    public BootParam getLinkSpeed() { return give("getLinkSpeed"); }
    public BootParam getDefaultAlpa() { return give("getDefaultAlpa"); }
    public BootParam getPlogiRetryTimer() { return give("getPlogiRetryTimer"); }
    public BootParam getAutoBootSectorEnabled() { return give("getAutoBootSectorEnabled"); }
    public BootParam getAutoScan() { return give("getAutoScan"); }
    public BootParam getEdd30Enabled() { return give("getEdd30Enabled"); }
    public BootParam getEnvVarEnabled() { return give("getEnvVarEnabled"); }
    public BootParam getSpinupDelayEnabled() { return give("getSpinupDelayEnabled"); }
    public BootParam getStartUnitCommandEnabled() { return give("getStartUnitCommandEnabled"); }
    public BootParam getFABLEnabled() { return give("getFABLEnabled"); }
    public BootParam getBootTargetScan() { return give("getBootTargetScan"); }
    public BootParam getDevicePathSelection() { return give("getDevicePathSelection"); }
    public BootParam getMaxLunsPerTarget() { return give("getMaxLunsPerTarget"); }
    public BootParam getResetDelayTimer() { return give("getResetDelayTimer"); }
    public BootParam getSfsEnabled() { return give("getSfsEnabled"); }
    public BootParam getNvmeBfsEnabled() { return give("getNvmeBfsEnabled"); }

    public boolean isAdapterBootEnabled(boolean changed)
    {
        return setting("isAdapterBootEnabled", "adapterBootEnabled", changed);
    }

    public boolean isBootFromSanEnabled(boolean changed)
    {
        return setting("isBootFromSanEnabled", "bootFromSanEnabled", changed);
    }

    public int getTopologyValue(boolean changed) { return setting("getTopologyValue", "topology", changed); }
    public int getLinkSpeedValue(boolean changed) { return setting("getLinkSpeedValue", "linkSpeed", changed); }
    public int getDefaultAlpaValue(boolean changed) { return setting("getDefaultAlpaValue", "defaultAlpa", changed); }

    public int getPlogiRetryTimerValue(boolean changed)
    {
        return setting("getPlogiRetryTimerValue", "plogiRetryTimer", changed);
    }

    public boolean isAutoBootSectorEnabled(boolean changed)
    {
        return setting("isAutoBootSectorEnabled", "autoBootSectorEnabled", changed);
    }

    public int getAutoScanValue(boolean changed) { return setting("getAutoScanValue", "autoScan", changed); }
    public boolean isEdd30Enabled(boolean changed) { return setting("isEdd30Enabled", "edd30Enabled", changed); }
    public boolean isEnvVarEnabled(boolean changed) { return setting("isEnvVarEnabled", "envVarEnabled", changed); }

    public boolean isSpinupDelayEnabled(boolean changed)
    {
        return setting("isSpinupDelayEnabled", "spinupDelayEnabled", changed);
    }

    public boolean isStartUnitCommandEnabled(boolean changed)
    {
        return setting("isStartUnitCommandEnabled", "startUnitCommandEnabled", changed);
    }

    public boolean isFABLEnabled(boolean changed) { return setting("isFABLEnabled", "fablEnabled", changed); }

    public int getBootTargetScanValue(boolean changed)
    {
        return setting("getBootTargetScanValue", "bootTargetScan", changed);
    }

    public int getDevicePathSelectionValue(boolean changed)
    {
        return setting("getDevicePathSelectionValue", "devicePathSelection", changed);
    }

    public int getMaxLunsPerTargetValue(boolean changed)
    {
        return setting("getMaxLunsPerTargetValue", "maxLunsPerTarget", changed);
    }

    public int getResetDelayTimerValue(boolean changed)
    {
        return setting("getResetDelayTimerValue", "resetDelayTimer", changed);
    }

    public boolean isSfsEnabled(boolean changed) { return setting("isSfsEnabled", "sfsEnabled", changed); }
    public boolean isNvmeBfsEnabled(boolean changed) { return setting("isNvmeBfsEnabled", "nvmeBfsEnabled", changed); }

    private <T> T setting(String getter, String holder, boolean changed)
    {
        return giveFrom(getter, () -> this.<BootParam>value(holder).value("value"), changed);
    }

    private static ArrayList<StandIn> eight(Supplier<StandIn> kind)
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
        keep("setBootParamBoolean", value, defaultValue);
    }

    public void setBootParam(int value, int defaultValue, int maximum, int minimum)
    {
        keep("setBootParam", value, defaultValue, maximum, minimum);
    }
}

class BootDeviceParams extends StandIn {
    public void setBootDeviceParamsX86(Wwn targetWwpn, int targetDid, int lun)
    {
        keep("setBootDeviceParamsX86", targetWwpn, targetDid, lun);
    }

    public void setBootDeviceParamsEfi(Wwn targetWwpn, int targetDid, long lun)
    {
        keep("setBootDeviceParamsEfi", targetWwpn, targetDid, lun);
    }

    public void setBootDeviceParamsOpenBoot(Wwn targetWwpn, int targetDid, int lun, byte[] eightByteLun, int targetId)
    {
        keep("setBootDeviceParamsOpenBoot", targetWwpn, targetDid, lun, eightByteLun, targetId);
    }

    public Wwn getTargetWwpn(boolean changed) { return give("getTargetWwpn", changed); }
    public int getTargetDid(boolean changed) { return give("getTargetDid", changed); }
    public int getLun(boolean changed) { return give("getLun", changed); }
    public int getTargetId(boolean changed) { return give("getTargetId", changed); }
    public byte[] getEightByteLun(boolean changed) { return give("getEightByteLun", changed); }

    public byte getLunByte(int index, boolean changed)
    {
        return giveFrom("getLunByte", () -> element("eightByteLun", index), index, changed);
    }
}

class NvmeBootDeviceParams extends StandIn {
    public void setNVMeBootDeviceParams(Wwn nvmeWwpn, Wwn nvmeWwnn, int nameSpaceID, String subsysNQNString)
    {
        keep("setNVMeBootDeviceParams", nvmeWwpn, nvmeWwnn, nameSpaceID, subsysNQNString);
    }

    public Wwn getNvmeWwpn(boolean changed) { return give("getNvmeWwpn", changed); }
    public Wwn getNvmeWwnn(boolean changed) { return give("getNvmeWwnn", changed); }
    public int getNameSpaceID(boolean changed) { return give("getNameSpaceID", changed); }
    public String getSubsysNQNString(boolean changed) { return give("getSubsysNQNString", changed); }
}
