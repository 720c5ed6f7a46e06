#include "RmAttributes.h"

// The attributes that each kind of block can contain. Each list ends with 0.
// clang-format off
const uint16_t HBAAttrIDs[] = {
    HostName, Manufacturer, SerialNumber, Model, ModelDescription, NodeWWN, NodeSymbolicName, HardwareVersion,
    BootCodeVersion, FirmwareVersion, VendorId, NumberOfPorts, DriverName, DeviceId, FamilyCode, OperationalName,
    Sli1FwName, Sli2FwName, Sli3FwName, IeeeAddress, BootBiosState, BootBiosVersion, DriverVersion, KernelVersion,
    HBATemperature, FunctionType, SubsystemDeviceId, CnaHbaAttr558, CnaHbaAttr559, PciFunctionNumber,
    SubsystemVendorId, VNTagState, FirmwareStatus, SpFwVersion, SpFwName, UlpFwVersion, UlpFwName, IPLFilename,
    NCSIVersion, FCoEUniversalVersion, FCoEx86BIOSVersion, FCoEEFIVersion, FCoEFCODEVersion, UEFIBIOSVersion,
    UEFINICVersion, UEFIFCODEVersion, UEFIiSCSIVersion, FCUniversalBIOSVersion, FCx86BIOSVersion, FCEFIBIOSVersion,
    FCFCODEVersion, PCIExpressLinkSpeed, PCIExpressBusWidth, 0,
};

const uint16_t PortAttrIDs[] = {
    PortNodeWWN, PortWWN, PortSymbolicName, PortFcId, PortType, PhysicalPortState, PortState,
    PortSupportedClassofService, PortSupportedFc4Types, PortActiveFc4Types, PortSupportedSpeed, PortSpeed,
    PortMaxFrameSize, OSDeviceName, NumberofDiscoveredPorts, PortFabricName, CnaPortAttr784, CnaPortAttr785,
    CnaPortAttr786, CNAType, CnaPortAttr801, NicPortText803, CnaPortText804, CnaPortAttr818, CnaPortText819,
    CnaPortAttr820, CnaPortText821, CnaPortText822, PfcThrottleState, CnaPortStat840, CnaPortStat841,
    CnaPortStat825, CnaPortStat824, CnaPortStat832, CnaPortStat826, CnaPortStat827, CnaPortStat828, CnaPortStat829,
    CnaPortStat830, CnaPortStat831, CnaPortStat833, CnaPortStat834, CnaPortStat835, CnaPortStat836, CnaPortStat839,
    CnaPortStat837, CnaPortStat838, SriovState, CnaPortStat855, 0,
};

const uint16_t PortStatisticIDs[] = {
    ExCountOrig, ExCountResp, TxSequences, RxSequences, TxFrames, RxFrames, TxWords, RxWords, TxKBCount, RxKBCount,
    LIPCount, NOSCount, ErrorFrames, DumpedFrames, LinkFailures, LossOfSync, LossOfSignal, PrimSeqProtErrs,
    InvalidTxWords, InvalidCRCs, LinkTransitions, ActiveRPIs, ActiveXRIs, ReceiveP_BSY, ReceiveF_BSY,
    PrimitiveSeqTimeouts, ElasticBufOverruns, ArbitrationTimeouts, CnaStat1060, CnaStat1061, CnaStat1062,
    CnaStat1063, CnaStat1064, 0,
};
