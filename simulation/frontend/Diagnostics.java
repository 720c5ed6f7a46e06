// These classes replace classes of the real front end (see StandIn). Their objects contain diagnostic tests and their
// results, registers and other diagnostic data, and the settings of the event log of converged adapters.
import java.util.ArrayList;

/** `testType` is an RM_DIAG_TEST (see RmDiag.h). If `errorAction` is 1, the test stops at the first error. */
class DiagnosticTest extends StandIn {
    public void setTestHandle(int testHandle) { store("setTestHandle", testHandle); }

    public void setStatus(int diagState, int timeToExecute, int diagStatus, int complCycles, int cycleErrors,
        int addlErrInfo, int xmitErrors, int recvErrors)
    {
        store("setStatus", diagState, timeToExecute, diagStatus, complCycles, cycleErrors, addlErrInfo, xmitErrors,
            recvErrors);
    }

    public void setTDRStatus(int diagState, byte tdrByte0, byte tdrByte1, byte tdrByte2, byte tdrByte3, int tdrWord0,
        int tdrWord1, int tdrWord2, int tdrWord3)
    {
        store(
            "setTDRStatus", diagState, tdrByte0, tdrByte1, tdrByte2, tdrByte3, tdrWord0, tdrWord1, tdrWord2, tdrWord3);
    }

    public int getTestType() { return load("getTestType"); }
    public int getTestCycles() { return load("getTestCycles"); }
    public int getPhysPort() { return load("getPhysPort"); }
    public int getTestHandle() { return load("getTestHandle"); }
    public byte getInternalLoopbackFlag() { return load("getInternalLoopbackFlag"); }
    public byte getErrorAction() { return load("getErrorAction"); }
    public Wwn getTestTarget() { return load("getTestTarget"); }
    public boolean isInfinite() { return load("isInfinite"); }
    public String getTestPattern() { return load("getTestPattern"); }
    public ArrayList<FTRHopInfo> getFTRHopList() { return load("getFTRHopList"); }
}

class FTRHopInfo extends StandIn {
    public void setFTRHopInfo(Wwn name1, int number1, Wwn name2, int number2, Wwn name3, int number3)
    {
        store("setFTRHopInfo", name1, number1, name2, number2, name3, number3);
    }
}

class DPortTest extends StandIn {
    public void setTestHandle(int testHandle) { store("setTestHandle", testHandle); }

    public void update(int status, int result, int shortAt60, int shortAt62, int wordAt52, int wordAt56)
    {
        store("update", status, result, shortAt60, shortAt62, wordAt52, wordAt56);
    }

    public void setTestPhases(DPortPhase[] testPhases) { store("setTestPhases", (Object) testPhases); }

    public int getTestHandle() { return load("getTestHandle"); }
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
        store("SetPciRegisters", vendorId, deviceId, command, status, revisionId, programmingInterface, subclass,
            baseClass, cacheLineSize, latencyTimer, headerType, selfTest, baseAddresses, cardBusPointer,
            subsystemVendorId, subsystemId, expansionRomBase, capabilitiesPointer, interruptLine, interruptPin,
            minimumGrant, maximumLatency, furtherWords, busKind);
    }
}

class LoadListParamsEntry extends StandIn {
    public void SetLoadListParamsEntry(int word2, int word3, int word0, int word1, int[] imageId, String programType,
        String revision, String imageName, int wakeup)
    {
        store("SetLoadListParamsEntry", word2, word3, word0, word1, imageId, programType, revision, imageName, wakeup);
    }
}

class WakeupParams extends StandIn {
    public void SetWakeupParams(int[] initial, int flags, int[] bootBios, int[] sli1, int[] sli2, int[] sli3,
        int[] sli4, int[] expansionRom, int hasExpansionRom)
    {
        store("SetWakeupParams", initial, flags, bootBios, sli1, sli2, sli3, sli4, expansionRom, hasExpansionRom);
    }
}

class LoopMapEntry extends StandIn {
    public void SetLoopMapEntry(byte kind, byte address) { store("SetLoopMapEntry", kind, address); }
}

class BCEventLogInfo extends StandIn {
    public void setBCEventLogInfo(int globalValue1, int globalValue2, String text, int destinations)
    {
        store("setBCEventLogInfo", globalValue1, globalValue2, text, destinations);
    }

    public ArrayList<BCEventLogModuleInfo> getFatModuleList() { return load("getFatModuleList"); }
}

class BCEventLogModuleInfo extends StandIn {
    public void setBCEventLogModuleInfo(String moduleName, int destinations, int uartPortMask, int uartFunctionMask,
        int uartTraceLevel, int ramPortMask, int ramFunctionMask, int ramTraceLevel, int nvramPortMask,
        int nvramFunctionMask, int nvramTraceLevel, int tftpPortMask, int tftpFunctionMask, int tftpTraceLevel)
    {
        store("setBCEventLogModuleInfo", moduleName, destinations, uartPortMask, uartFunctionMask, uartTraceLevel,
            ramPortMask, ramFunctionMask, ramTraceLevel, nvramPortMask, nvramFunctionMask, nvramTraceLevel,
            tftpPortMask, tftpFunctionMask, tftpTraceLevel);
    }

    public String getModuleName() { return load("getModuleName"); }
    public int getUartPortMask() { return load("getUartPortMask"); }
    public int getUartFunctionMask() { return load("getUartFunctionMask"); }
    public int getUartTraceLevel() { return load("getUartTraceLevel"); }
    public int getRamPortMask() { return load("getRamPortMask"); }
    public int getRamFunctionMask() { return load("getRamFunctionMask"); }
    public int getRamTraceLevel() { return load("getRamTraceLevel"); }
    public int getNvramPortMask() { return load("getNvramPortMask"); }
    public int getNvramFunctionMask() { return load("getNvramFunctionMask"); }
    public int getNvramTraceLevel() { return load("getNvramTraceLevel"); }
    public int getTftpPortMask() { return load("getTftpPortMask"); }
    public int getTftpFunctionMask() { return load("getTftpFunctionMask"); }
    public int getTftpTraceLevel() { return load("getTftpTraceLevel"); }
}
