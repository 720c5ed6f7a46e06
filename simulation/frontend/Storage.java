// These classes replace classes of the real front end (see StandIn). Their objects contain multipath routes, DH-CHAP
// settings, and the attributes of LUNs.
import java.util.Objects;

class RendlowTemplate extends StandIn {
    public void SetMpRouteInfo(int platformType, String routeName, int pathCount, String pathNames, int primaryIndex)
    {
        store("SetMpRouteInfo", platformType, routeName, pathCount, pathNames, primaryIndex);
    }

    public void SetMpRoutePathInfo(
        int platformType, int freeCount, String freeNames, int exportedCount, String exportedNames)
    {
        store("SetMpRoutePathInfo", platformType, freeCount, freeNames, exportedCount, exportedNames);
    }

    public void SetPlatformMpRouteInfo(int platformType, int routeCount, String routeNames)
    {
        store("SetPlatformMpRouteInfo", platformType, routeCount, routeNames);
    }

    public void SetTargetMpPlatPathListInfo(
        int platformType, int freeCount, String freeNames, int exportedCount, String exportedNames)
    {
        store("SetTargetMpPlatPathListInfo", platformType, freeCount, freeNames, exportedCount, exportedNames);
    }

    public void SetTargetMpRouteCntrl(String routeName, int controlType, int option0, int option1, int option2,
        int option3, int option4, int slot0InUse, int slot1InUse, int slot2InUse, int option5)
    {
        store("SetTargetMpRouteCntrl", routeName, controlType, option0, option1, option2, option3, option4, slot0InUse,
            slot1InUse, slot2InUse, option5);
    }

    public void SetTargetMpPathStatus(int pathState, int word3, int word4, int word5, int word6, int word7, int word8,
        int word9, int word10, int word11)
    {
        store("SetTargetMpPathStatus", pathState, word3, word4, word5, word6, word7, word8, word9, word10, word11);
    }

    public void SetTargetMpPathInfo(
        String text1, String text2, String text3, int value1, int value2, int value3, int value4)
    {
        store("SetTargetMpPathInfo", text1, text2, text3, value1, value2, value3, value4);
    }

    public void SetMpPathRouteIndication(int hasRoute) { store("SetMpPathRouteIndication", hasRoute); }

    public void SetMpHeartbeatIntervals(int heartbeatInterval, int heartbeatFail)
    {
        store("SetMpHeartbeatIntervals", heartbeatInterval, heartbeatFail);
    }

    public void setUdevName(String udevName) { store("setUdevName", udevName); }
}

class AuthenticateEntry extends StandIn {
    public void setAuthenticateEntry(Wwn localEntity, Wwn remoteEntity, int timeout, int mode, boolean bidirectional,
        int typePriority, boolean hashPriority, String dhPriority, int reauthInterval, int status)
    {
        store("setAuthenticateEntry", localEntity, remoteEntity, timeout, mode, bidirectional, typePriority,
            hashPriority, dhPriority, reauthInterval, status);
    }

    public void setAuthenticateEntrySecrets(int localSecretLen, int localSecretType, String localSecret,
        int remoteSecretLen, int remoteSecretType, String remoteSecret)
    {
        store("setAuthenticateEntrySecrets", localSecretLen, localSecretType, localSecret, remoteSecretLen,
            remoteSecretType, remoteSecret);
    }

    public void setAuthenticateEntryState(int authState, int failureReason, int stateInfo1, int stateInfo2,
        int stateInfo3, int localSide, int remoteSide, int stateWord1, int stateWord2)
    {
        store("setAuthenticateEntryState", authState, failureReason, stateInfo1, stateInfo2, stateInfo3, localSide,
            remoteSide, stateWord1, stateWord2);
    }

    public void setLocalEntity(Wwn localEntity) { store("setLocalEntity", localEntity); }
    public void setRemoteEntity(Wwn remoteEntity) { store("setRemoteEntity", remoteEntity); }
    public void setStatus(int status) { store("setStatus", status); }

    public int getTimeout() { return load("getTimeout"); }
    public int getMode() { return load("getMode"); }
    public int getReauthInterval() { return load("getReauthInterval"); }
    public boolean getBidirectional() { return load("getBidirectional"); }
    public boolean getHashPriority() { return load("getHashPriority"); }
    public String getDhPriority() { return load("getDhPriority"); }
    public boolean getReauthenticate() { return loadOrDefault("getReauthenticate", () -> value("reauthInterval")); }
    public byte[] getLocalEntityWwn() { return loadOrDefault("getLocalEntityWwn", () -> valueOrZeros("localEntity")); }
    public byte[] getRemoteEntityWwn()
    {
        return loadOrDefault("getRemoteEntityWwn", () -> valueOrZeros("remoteEntity"));
    }
    public int getNewLocalSecretType()
    {
        return loadOrDefault("getNewLocalSecretType", () -> value("localSecretType"));
    }
    public int getNewLocalSecretLen() { return loadOrDefault("getNewLocalSecretLen", () -> value("localSecretLen")); }
    public byte[] getNewLocalSecretBytes()
    {
        return loadOrDefault("getNewLocalSecretBytes", () -> valueOrZeros("localSecret"));
    }
    public int getNewRemoteSecretType()
    {
        return loadOrDefault("getNewRemoteSecretType", () -> value("remoteSecretType"));
    }
    public int getNewRemoteSecretLen()
    {
        return loadOrDefault("getNewRemoteSecretLen", () -> value("remoteSecretLen"));
    }
    public byte[] getNewRemoteSecretBytes()
    {
        return loadOrDefault("getNewRemoteSecretBytes", () -> valueOrZeros("remoteSecret"));
    }

    private Object valueOrZeros(String name) { return Objects.requireNonNullElseGet(value(name), Wwn::new); }
}

class HbaAuthenticateTemplate extends StandIn {
    public void setAuthConfigList(int count, byte[] names) { store("setAuthConfigList", count, names); }
}

class LunInfo extends StandIn {
    public void SetLunInfo(byte[] fcpLun, int scsiOSLun) { store("SetLunInfo", fcpLun, scsiOSLun); }

    public void SetLunInfo(byte[] fcpLun, int scsiOSLun, int number, String text)
    {
        store("SetLunInfo", fcpLun, scsiOSLun, number, text);
    }

    public void SetLunInfo(
        String vendor, String product, String revision, long lastBlock, long blockLength, String deviceName)
    {
        store("SetLunInfo", vendor, product, revision, lastBlock, blockLength, deviceName);
    }

    public void setMasked(boolean masked, int list) { store("setMasked", masked, list); }
    public void setLunMaskable(boolean maskable) { store("setLunMaskable", maskable); }
    public void setLunType(int lunType) { store("setLunType", lunType); }
    public void setOasStatus(int oasStatus) { store("setOasStatus", oasStatus); }
    public void setFramePriority(byte framePriority) { store("setFramePriority", framePriority); }
    public void setUdevName(String udevName) { store("setUdevName", udevName); }

    public byte getFcpLunByte(int index) { return load("getFcpLunByte", index); }
    public int getScsiOSLun() { return load("getScsiOSLun"); }
}
