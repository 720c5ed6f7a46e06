// Multipath routes, DH-CHAP settings and LUNs.
import java.util.Objects;

class RendlowTemplate extends StandIn {
    public void SetMpRouteInfo(int platformType, String routeName, int pathCount, String pathNames, int primaryIndex)
    {
        keep("SetMpRouteInfo", platformType, routeName, pathCount, pathNames, primaryIndex);
    }

    public void SetMpRoutePathInfo(
        int platformType, int freeCount, String freeNames, int exportedCount, String exportedNames)
    {
        keep("SetMpRoutePathInfo", platformType, freeCount, freeNames, exportedCount, exportedNames);
    }

    public void SetPlatformMpRouteInfo(int platformType, int routeCount, String routeNames)
    {
        keep("SetPlatformMpRouteInfo", platformType, routeCount, routeNames);
    }

    public void SetTargetMpPlatPathListInfo(
        int platformType, int freeCount, String freeNames, int exportedCount, String exportedNames)
    {
        keep("SetTargetMpPlatPathListInfo", platformType, freeCount, freeNames, exportedCount, exportedNames);
    }

    public void SetTargetMpRouteCntrl(String routeName, int controlType, int option0, int option1, int option2,
        int option3, int option4, int slot0InUse, int slot1InUse, int slot2InUse, int option5)
    {
        keep("SetTargetMpRouteCntrl", routeName, controlType, option0, option1, option2, option3, option4, slot0InUse,
            slot1InUse, slot2InUse, option5);
    }

    public void SetTargetMpPathStatus(int pathState, int word3, int word4, int word5, int word6, int word7, int word8,
        int word9, int word10, int word11)
    {
        keep("SetTargetMpPathStatus", pathState, word3, word4, word5, word6, word7, word8, word9, word10, word11);
    }

    public void SetTargetMpPathInfo(
        String text1, String text2, String text3, int value1, int value2, int value3, int value4)
    {
        keep("SetTargetMpPathInfo", text1, text2, text3, value1, value2, value3, value4);
    }

    public void SetMpPathRouteIndication(int hasRoute) { keep("SetMpPathRouteIndication", hasRoute); }

    public void SetMpHeartbeatIntervals(int heartbeatInterval, int heartbeatFail)
    {
        keep("SetMpHeartbeatIntervals", heartbeatInterval, heartbeatFail);
    }

    public void setUdevName(String udevName) { keep("setUdevName", udevName); }
}

class AuthenticateEntry extends StandIn {
    public void setAuthenticateEntry(Wwn localEntity, Wwn remoteEntity, int timeout, int mode, boolean bidirectional,
        int typePriority, boolean hashPriority, String dhPriority, int reauthInterval, int status)
    {
        keep("setAuthenticateEntry", localEntity, remoteEntity, timeout, mode, bidirectional, typePriority,
            hashPriority, dhPriority, reauthInterval, status);
    }

    public void setAuthenticateEntrySecrets(int localSecretLen, int localSecretType, String localSecret,
        int remoteSecretLen, int remoteSecretType, String remoteSecret)
    {
        keep("setAuthenticateEntrySecrets", localSecretLen, localSecretType, localSecret, remoteSecretLen,
            remoteSecretType, remoteSecret);
    }

    public void setAuthenticateEntryState(int authState, int failureReason, int stateInfo1, int stateInfo2,
        int stateInfo3, int localSide, int remoteSide, int stateWord1, int stateWord2)
    {
        keep("setAuthenticateEntryState", authState, failureReason, stateInfo1, stateInfo2, stateInfo3, localSide,
            remoteSide, stateWord1, stateWord2);
    }

    public void setLocalEntity(Wwn localEntity) { keep("setLocalEntity", localEntity); }
    public void setRemoteEntity(Wwn remoteEntity) { keep("setRemoteEntity", remoteEntity); }
    public void setStatus(int status) { keep("setStatus", status); }

    public int getTimeout() { return give("getTimeout"); }
    public int getMode() { return give("getMode"); }
    public int getReauthInterval() { return give("getReauthInterval"); }
    public boolean getBidirectional() { return give("getBidirectional"); }
    public boolean getHashPriority() { return give("getHashPriority"); }
    public String getDhPriority() { return give("getDhPriority"); }
    public boolean getReauthenticate() { return giveOr("getReauthenticate", () -> value("reauthInterval")); }
    public byte[] getLocalEntityWwn() { return giveOr("getLocalEntityWwn", () -> orZeros("localEntity")); }
    public byte[] getRemoteEntityWwn() { return giveOr("getRemoteEntityWwn", () -> orZeros("remoteEntity")); }
    public int getNewLocalSecretType() { return giveOr("getNewLocalSecretType", () -> value("localSecretType")); }
    public int getNewLocalSecretLen() { return giveOr("getNewLocalSecretLen", () -> value("localSecretLen")); }
    public byte[] getNewLocalSecretBytes() { return giveOr("getNewLocalSecretBytes", () -> orZeros("localSecret")); }
    public int getNewRemoteSecretType() { return giveOr("getNewRemoteSecretType", () -> value("remoteSecretType")); }
    public int getNewRemoteSecretLen() { return giveOr("getNewRemoteSecretLen", () -> value("remoteSecretLen")); }
    public byte[] getNewRemoteSecretBytes() { return giveOr("getNewRemoteSecretBytes", () -> orZeros("remoteSecret")); }

    private Object orZeros(String name) { return Objects.requireNonNullElseGet(value(name), Wwn::new); }
}

class HbaAuthenticateTemplate extends StandIn {
    public void setAuthConfigList(int count, byte[] names) { keep("setAuthConfigList", count, names); }
}

class LunInfo extends StandIn {
    public void SetLunInfo(byte[] fcpLun, int scsiOSLun) { keep("SetLunInfo", fcpLun, scsiOSLun); }

    public void SetLunInfo(byte[] fcpLun, int scsiOSLun, int number, String text)
    {
        keep("SetLunInfo", fcpLun, scsiOSLun, number, text);
    }

    public void SetLunInfo(
        String vendor, String product, String revision, long lastBlock, long blockLength, String deviceName)
    {
        keep("SetLunInfo", vendor, product, revision, lastBlock, blockLength, deviceName);
    }

    public void setMasked(boolean masked, int list) { keep("setMasked", masked, list); }
    public void setLunMaskable(boolean maskable) { keep("setLunMaskable", maskable); }
    public void setLunType(int lunType) { keep("setLunType", lunType); }
    public void setOasStatus(int oasStatus) { keep("setOasStatus", oasStatus); }
    public void setFramePriority(byte framePriority) { keep("setFramePriority", framePriority); }
    public void setUdevName(String udevName) { keep("setUdevName", udevName); }

    public byte getFcpLunByte(int index) { return give("getFcpLunByte", index); }
    public int getScsiOSLun() { return give("getScsiOSLun"); }
}
