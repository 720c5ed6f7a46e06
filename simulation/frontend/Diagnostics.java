// Diagnostic tests, diagnostic data, and the event log of converged adapters.
import java.util.ArrayList;

class DiagnosticTest extends StandIn {
    public void setTestHandle(int testHandle) { keep("setTestHandle", testHandle); }

    public void setStatus(int diagState, int timeToExecute, int diagStatus, int complCycles, int cycleErrors,
        int addlErrInfo, int xmitErrors, int recvErrors)
    {
        keep("setStatus", diagState, timeToExecute, diagStatus, complCycles, cycleErrors, addlErrInfo, xmitErrors,
            recvErrors);
    }

    public void setTDRStatus(int diagState, byte tdrByte0, byte tdrByte1, byte tdrByte2, byte tdrByte3, int tdrWord0,
        int tdrWord1, int tdrWord2, int tdrWord3)
    {
        keep("setTDRStatus", diagState, tdrByte0, tdrByte1, tdrByte2, tdrByte3, tdrWord0, tdrWord1, tdrWord2, tdrWord3);
    }

    public int getTestType() { return give("getTestType"); }
    public int getTestCycles() { return give("getTestCycles"); }
    public int getPhysPort() { return give("getPhysPort"); }
    public int getTestHandle() { return give("getTestHandle"); }
    public byte getInternalLoopbackFlag() { return give("getInternalLoopbackFlag"); }
    public byte getErrorAction() { return give("getErrorAction"); }
    public Wwn getTestTarget() { return give("getTestTarget"); }
    public boolean isInfinite() { return give("isInfinite"); }
    public String getTestPattern() { return give("getTestPattern"); }
    public ArrayList<FTRHopInfo> getFTRHopList() { return give("getFTRHopList"); }
}

class FTRHopInfo extends StandIn {
    public void setFTRHopInfo(Wwn name1, int number1, Wwn name2, int number2, Wwn name3, int number3)
    {
        keep("setFTRHopInfo", name1, number1, name2, number2, name3, number3);
    }
}

class DPortTest extends StandIn {
    public void setTestHandle(int testHandle) { keep("setTestHandle", testHandle); }

    public void update(int status, int result, int shortAt60, int shortAt62, int wordAt52, int wordAt56)
    {
        keep("update", status, result, shortAt60, shortAt62, wordAt52, wordAt56);
    }

    public void setTestPhases(DPortPhase[] testPhases) { keep("setTestPhases", (Object) testPhases); }

    public int getTestHandle() { return give("getTestHandle"); }
}

class DPortPhase extends StandIn {
    public DPortPhase(int byte1, int byte0, int onlyValue, int firstValue, int secondValue)
    {
        super(byte1, byte0, onlyValue, firstValue, secondValue);
    }
}

class PciRegisters extends StandIn {
    public void SetPciRegisters(int vendorId, int deviceId, int command, int status, byte revisionId,
        byte programmingInterface, byte subclass, byte baseClass, byte cacheLineSize, byte latencyTimer,
        byte headerType, byte selfTest, int[] baseAddresses, int cardBusPointer, int subsystemVendorId, int subsystemId,
        int expansionRomBase, byte capabilitiesPointer, byte interruptLine, byte interruptPin, byte minimumGrant,
        byte maximumLatency, int[] furtherWords, int busKind)
    {
        keep("SetPciRegisters", vendorId, deviceId, command, status, revisionId, programmingInterface, subclass,
            baseClass, cacheLineSize, latencyTimer, headerType, selfTest, baseAddresses, cardBusPointer,
            subsystemVendorId, subsystemId, expansionRomBase, capabilitiesPointer, interruptLine, interruptPin,
            minimumGrant, maximumLatency, furtherWords, busKind);
    }
}

class LoadListParamsEntry extends StandIn {
    public void SetLoadListParamsEntry(int word2, int word3, int word0, int word1, int[] imageId, String programType,
        String revision, String imageName, int wakeup)
    {
        keep("SetLoadListParamsEntry", word2, word3, word0, word1, imageId, programType, revision, imageName, wakeup);
    }
}

class WakeupParams extends StandIn {
    public void SetWakeupParams(int[] initial, int flags, int[] bootBios, int[] sli1, int[] sli2, int[] sli3,
        int[] sli4, int[] expansionRom, int withoutExpansionRom)
    {
        keep("SetWakeupParams", initial, flags, bootBios, sli1, sli2, sli3, sli4, expansionRom, withoutExpansionRom);
    }
}

class LoopMapEntry extends StandIn {
    public void SetLoopMapEntry(byte kind, byte address) { keep("SetLoopMapEntry", kind, address); }
}

class BCEventLogInfo extends StandIn {
    public void setBCEventLogInfo(int globalValue1, int globalValue2, String text, int destinations)
    {
        keep("setBCEventLogInfo", globalValue1, globalValue2, text, destinations);
    }

    public ArrayList<BCEventLogModuleInfo> getFatModuleList() { return give("getFatModuleList"); }
}

class BCEventLogModuleInfo extends StandIn {
    public void setBCEventLogModuleInfo(String moduleName, int destinations, int uartPortMask, int uartFunctionMask,
        int uartTraceLevel, int ramPortMask, int ramFunctionMask, int ramTraceLevel, int nvramPortMask,
        int nvramFunctionMask, int nvramTraceLevel, int tftpPortMask, int tftpFunctionMask, int tftpTraceLevel)
    {
        keep("setBCEventLogModuleInfo", moduleName, destinations, uartPortMask, uartFunctionMask, uartTraceLevel,
            ramPortMask, ramFunctionMask, ramTraceLevel, nvramPortMask, nvramFunctionMask, nvramTraceLevel,
            tftpPortMask, tftpFunctionMask, tftpTraceLevel);
    }

    public String getModuleName() { return give("getModuleName"); }
    public int getUartPortMask() { return give("getUartPortMask"); }
    public int getUartFunctionMask() { return give("getUartFunctionMask"); }
    public int getUartTraceLevel() { return give("getUartTraceLevel"); }
    public int getRamPortMask() { return give("getRamPortMask"); }
    public int getRamFunctionMask() { return give("getRamFunctionMask"); }
    public int getRamTraceLevel() { return give("getRamTraceLevel"); }
    public int getNvramPortMask() { return give("getNvramPortMask"); }
    public int getNvramFunctionMask() { return give("getNvramFunctionMask"); }
    public int getNvramTraceLevel() { return give("getNvramTraceLevel"); }
    public int getTftpPortMask() { return give("getTftpPortMask"); }
    public int getTftpFunctionMask() { return give("getTftpFunctionMask"); }
    public int getTftpTraceLevel() { return give("getTftpTraceLevel"); }
}
