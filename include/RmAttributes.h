/**
 * @file
 * Attributes, statistics and capabilities of ports and hosts.
 *
 * - An attribute is a property such as the serial number of an adapter. Statistics are the counters of a port. Both
 *   come in blocks. Each entry of a block consists of a tag, a length and a value. The tag is a number that identifies
 *   the attribute. RM_GetAttributeValue() finds a value by its tag.
 * - A capability says whether a port supports an operation, such as a test or a firmware download.
 *
 * The numbers of the tags and capabilities must not change, because hosts exchange them.
 */
#ifndef RM_ATTRIBUTES_H
#define RM_ATTRIBUTES_H

#include "RmTypes.h"

/* The type of an attribute's value. Copy numbers with memcpy(), because a value can have an unaligned address. */
enum RM_AttributeType {
    RM_ATTRIBUTE_TEXT,   /* a text with a terminating NUL. Further NULs fill it up to a multiple of 4 bytes */
    RM_ATTRIBUTE_U32,    /* a number in host byte order */
    RM_ATTRIBUTE_U64,    /* a number in host byte order */
    RM_ATTRIBUTE_BYTES8, /* a name or an address */
    RM_ATTRIBUTE_BYTES32 /* a bitmap of FC-4 types */
};

/* The attributes of each kind of block. Each entry is X(name, number, type), with the type written without its prefix
 * RM_ATTRIBUTE_. The block of RM_GetDiscoveryAttributes() contains some attributes of the adapter and some of the port.
 * To learn what kind of port a port is, read CNAType in the block of the port.
 *
 * The names say what most attributes are. These need an explanation:
 *
 * Of a host:
 * - ServerRepositoryDir and ServerRepositoryDirCopy both contain the path of the directory for firmware files.
 * - ServerOsType is 0x40000 for Linux. RemoteManagerVersion is the version of this software on the host.
 *
 * Of an adapter:
 * - Two ports of a host belong to the same adapter if they have the same SerialNumber and the same PciBusNumber, and
 *   their values of PciFunctionNumber differ, but only in bits 0 to 2. If an attribute is missing, treat the ports as
 *   separate adapters. Different adapters on a card can have the same SerialNumber and AdapterIdString.
 * - CnaHbaAttr559 is the number of the physical port. Ports of the same converged adapter can share a physical port.
 * - MacAddress is the address that a NIC or iSCSI port uses at present. Do not pass it to functions as `port`: they
 *   expect the address that RM_GetAllNodeAddr() lists, which can be another one.
 * - FirmwareVersion is the firmware that the adapter is running. FirmwareVersionOnFlash is the firmware that it will
 *   run after its next reset, or only after a reboot of the host (see RM_DownloadFirmwareA()). Newer adapters have
 *   versions such as 14.2.1.7, and older adapters such as 2.10a3. To compare two versions, compare their parts from
 *   left to right, and digits as numbers: 14.10.0.0 is newer than 14.9.0.0. Compare only versions for the same model.
 *   Older adapters (see RmHost.h) do not have FirmwareVersionOnFlash: RM_DiagGetLoadListParams() lists the programs in
 *   their flash memory.
 * - HBATemperature contains three temperatures in degrees Celsius: the present one in bits 0 to 7, the critical limit
 *   in bits 8 to 15, and the warning limit in bits 16 to 23. 0 means that the temperature is not known. 0xFFFFFF means
 *   that the adapter has stopped because it is too hot.
 * - ResetNeededState is 1 if new firmware waits for a reset of the port or for a reboot of the host. Call RM_ResetHBA()
 *   for each port of the adapter. If a state is still 1 then, reboot the host. The state is 2 if the adapter reports
 *   that only other changes wait for a reset, and otherwise 0xFFFFFFFF. An adapter does not have to report all changes.
 * - BootBiosState says whether the host can boot from the port: 0 no, 1 yes, 2 if the adapter has no boot code.
 * - BootBiosVersion is the version of the boot BIOS, which lets the host boot from the port. On converged adapters,
 *   BootCodeVersion is the version of the code with which the adapter itself starts.
 * - SecureFwState says whether secure firmware is enabled: 0 no, 1 yes, 2 or missing if this cannot be read, 0xFFFFFFFF
 *   if the adapter does not support it.
 * - FirmwareStatus is 1 ready, 3 working, 4 degraded, 5 critical or 6 failed. Only converged adapters have it.
 * - SliMode is the version of the interface between driver and firmware (SLI). It is 4 for newer adapters.
 * - TargetMode is not 0 if the port runs in target mode: it serves disks to other hosts.
 * - VNTagState is 0 if VN-Tags are disabled. They mark the frames of virtual interfaces.
 * - Only the driver defines the bits of DriverFeatureList. The meaning of AttributeLevel and OemIndicator is not known.
 * - After a failed read, FamilyCode is 0, IeeeAddress ff:ff:ff:ff:ff:ff, and ModelDescription only names the family.
 *
 * Of a port:
 * - PortSpeed and PortSupportedSpeed have a bit for each speed in Gbit/s: 0x1 for 1, 0x2 for 2, 0x4 for 10, 0x8 for 4,
 *   0x10 for 8, 0x20 for 16, 0x40 for 32, and 0x80 for 64. 0x8000 means that no speed has been negotiated.
 * - PortType is one of the values HBA_PORTTYPE_* (see HbaApi.h). RM_PortStateValue explains PortState, and
 *   RM_FunctionTypeValue explains FunctionType and CNAType.
 * - PhysicalPortState has the same value as PortState. But for a port of a converged adapter, its management service
 *   defines the values.
 * - PortSpeedText is the speed of the link, for example "10 Gbit/sec". MinBandwidthText and MaxBandwidthText say how
 *   much of it the port has at least and at most. Only ports of converged adapters have these texts.
 * - PortFcId is the Fibre Channel address of the port. Its bits 16 to 23 are the domain ID of the switch. To find the
 *   cable's other end, search the logins of this switch for the address or the WWPN. PortMaxFrameSize is in bytes.
 * - PfcThrottleState says whether the transmit throttle for priority flow control (PFC) is enabled: 1 no, 2 yes. Only
 *   FCoE ports have it. The adapter defines how the throttle limits the traffic.
 * - SriovState, IscsiBootBiosState, VepaState and FecEnabled are 0 if the feature is disabled, and 1 if it is enabled.
 *   FecEnabled (forward error correction) is 0xFFFFFFFF if this cannot be read.
 *
 * Of the statistics:
 * - TxWords and RxWords count words of 4 bytes, and TxKBCount and RxKBCount the same data in units of 1024 bytes.
 * - ActiveRPIs and ActiveXRIs are not sums: they are the present numbers of logins and of exchanges.
 * - SecondsSinceLastReset is the time since the counters were reset, as far as the driver knows. If a counter becomes
 *   smaller, ignore the difference: a restart of the host, for example, can reset some counters and keep others, and
 *   some have only 32 bits.
 *
 * Attributes whose names begin with "Cna" or "Nic" and end with a number belong to converged adapters. Their management
 * service defines the meaning. */
#define RM_SERVER_ATTRIBUTES(X)           \
    X(ServerHostName, 257, TEXT)          \
    X(ServerRepositoryDir, 258, TEXT)     \
    X(ServerRepositoryDirCopy, 259, TEXT) \
    X(RemoteManagerVersion, 260, TEXT)    \
    X(ServerOsType, 262, U32)             \
    X(ServerAttr263, 263, U32)            \
    X(OperatingSystem, 264, TEXT)         \
    X(ServerLocalPortCount, 266, U32)

#define RM_HBA_ATTRIBUTES(X)             \
    X(HostName, 513, TEXT)               \
    X(Manufacturer, 514, TEXT)           \
    X(SerialNumber, 515, TEXT)           \
    X(Model, 516, TEXT)                  \
    X(ModelDescription, 517, TEXT)       \
    X(NodeWWN, 518, BYTES8)              \
    X(NodeSymbolicName, 519, TEXT)       \
    X(HardwareVersion, 520, TEXT)        \
    X(BootCodeVersion, 521, TEXT)        \
    X(FirmwareVersion, 522, TEXT)        \
    X(VendorId, 523, U32)                \
    X(NumberOfPorts, 524, U32)           \
    X(DriverName, 525, TEXT)             \
    X(DeviceId, 526, U32)                \
    X(FamilyCode, 527, U32)              \
    X(OperationalName, 528, TEXT)        \
    X(Sli1FwName, 529, TEXT)             \
    X(Sli2FwName, 530, TEXT)             \
    X(IeeeAddress, 531, BYTES8)          \
    X(BootBiosState, 532, U32)           \
    X(DriverVersion, 533, TEXT)          \
    X(BootBiosVersion, 534, TEXT)        \
    X(FabricName, 535, BYTES8)           \
    X(VpdModelName, 537, TEXT)           \
    X(DiagVersion, 544, U32)             \
    X(OpFwRevision, 545, TEXT)           \
    X(KernelVersion, 546, TEXT)          \
    X(VpdV3Text, 547, TEXT)              \
    X(Sli3FwName, 548, TEXT)             \
    X(SliMode, 549, U32)                 \
    X(DriverFeatureList, 550, U64)       \
    X(HBATemperature, 551, U32)          \
    X(AttributeLevel, 552, U32)          \
    X(VpdPortNumber, 553, TEXT)          \
    X(TargetMode, 554, U32)              \
    X(PciBusNumber, 555, U32)            \
    X(FunctionType, 556, U32)            \
    X(SubsystemDeviceId, 557, U32)       \
    X(CnaHbaAttr558, 558, U32)           \
    X(CnaHbaAttr559, 559, U32)           \
    X(PciFunctionNumber, 560, U32)       \
    X(SubsystemVendorId, 561, U32)       \
    X(FirmwareStatus, 562, U32)          \
    X(SpFwVersion, 563, TEXT)            \
    X(SpFwName, 564, TEXT)               \
    X(UlpFwVersion, 565, TEXT)           \
    X(UlpFwName, 566, TEXT)              \
    X(NicHbaAttr567, 567, TEXT)          \
    X(NicHbaAttr568, 568, TEXT)          \
    X(NicHbaAttr569, 569, TEXT)          \
    X(NicHbaAttr570, 570, U32)           \
    X(MacAddress, 571, BYTES8)           \
    X(IPLFilename, 572, TEXT)            \
    X(NCSIVersion, 573, TEXT)            \
    X(FCoEUniversalVersion, 574, TEXT)   \
    X(FCoEx86BIOSVersion, 575, TEXT)     \
    X(FCoEEFIVersion, 576, TEXT)         \
    X(FCoEFCODEVersion, 577, TEXT)       \
    X(UEFIBIOSVersion, 578, TEXT)        \
    X(UEFINICVersion, 579, TEXT)         \
    X(UEFIFCODEVersion, 580, TEXT)       \
    X(UEFIiSCSIVersion, 581, TEXT)       \
    X(PCIExpressLinkSpeed, 582, TEXT)    \
    X(PCIExpressBusWidth, 583, TEXT)     \
    X(VNTagState, 584, U32)              \
    X(ExtendedAttrSupport, 585, U32)     \
    X(AdapterIdString, 586, TEXT)        \
    X(FCUniversalBIOSVersion, 587, TEXT) \
    X(FCx86BIOSVersion, 588, TEXT)       \
    X(FCEFIBIOSVersion, 589, TEXT)       \
    X(FCFCODEVersion, 590, TEXT)         \
    X(FirmwareVersionOnFlash, 591, TEXT) \
    X(NicHbaAttr592, 592, TEXT)          \
    X(NicHbaAttr593, 593, TEXT)          \
    X(RevisionId, 594, U32)              \
    X(CnaHbaAttr595, 595, U32)           \
    X(CnaHbaAttr596, 596, TEXT)          \
    X(OemIndicator, 597, U32)            \
    X(SecureFwState, 598, U32)           \
    X(ResetNeededState, 599, U32)

#define RM_PORT_ATTRIBUTES(X)                \
    X(PortNodeWWN, 769, BYTES8)              \
    X(PortWWN, 770, BYTES8)                  \
    X(PortSymbolicName, 771, TEXT)           \
    X(PortFcId, 772, U32)                    \
    X(PortType, 773, U32)                    \
    X(PortState, 774, U32)                   \
    X(PortSupportedClassofService, 775, U32) \
    X(PortSupportedFc4Types, 776, BYTES32)   \
    X(PortActiveFc4Types, 777, BYTES32)      \
    X(PortSupportedSpeed, 778, U32)          \
    X(PortSpeed, 779, U32)                   \
    X(PortMaxFrameSize, 780, U32)            \
    X(OSDeviceName, 781, TEXT)               \
    X(NumberofDiscoveredPorts, 782, U32)     \
    X(PortFabricName, 783, BYTES8)           \
    X(CnaPortAttr784, 784, U32)              \
    X(CnaPortAttr785, 785, U32)              \
    X(CnaPortAttr786, 786, U32)              \
    X(CNAType, 800, U32)                     \
    X(CnaPortAttr801, 801, U32)              \
    X(PhysicalPortState, 802, U32)           \
    X(NicPortText803, 803, TEXT)             \
    X(CnaPortText804, 804, TEXT)             \
    X(NicPortAttr805, 805, U32)              \
    X(NicPortText806, 806, TEXT)             \
    X(NicPortText807, 807, TEXT)             \
    X(NicPortText808, 808, TEXT)             \
    X(NicPortText809, 809, TEXT)             \
    X(NicPortText810, 810, TEXT)             \
    X(NicPortText811, 811, TEXT)             \
    X(NicPortText812, 812, TEXT)             \
    X(NicPortText813, 813, TEXT)             \
    X(NicPortText814, 814, TEXT)             \
    X(PortSpeedText, 815, TEXT)              \
    X(MaxBandwidthText, 816, TEXT)           \
    X(MacAddressText, 817, TEXT)             \
    X(CnaPortAttr818, 818, U32)              \
    X(CnaPortText819, 819, TEXT)             \
    X(CnaPortAttr820, 820, U32)              \
    X(CnaPortText821, 821, TEXT)             \
    X(CnaPortText822, 822, TEXT)             \
    X(PfcThrottleState, 823, U32)            \
    X(CnaPortStat824, 824, U32)              \
    X(CnaPortStat825, 825, U32)              \
    X(CnaPortStat826, 826, U32)              \
    X(CnaPortStat827, 827, U32)              \
    X(CnaPortStat828, 828, U32)              \
    X(CnaPortStat829, 829, U32)              \
    X(CnaPortStat830, 830, U32)              \
    X(CnaPortStat831, 831, U32)              \
    X(CnaPortStat832, 832, U64)              \
    X(CnaPortStat833, 833, U32)              \
    X(CnaPortStat834, 834, U32)              \
    X(CnaPortStat835, 835, U32)              \
    X(CnaPortStat836, 836, U32)              \
    X(CnaPortStat837, 837, U64)              \
    X(CnaPortStat838, 838, U64)              \
    X(CnaPortStat839, 839, U32)              \
    X(CnaPortStat840, 840, U32)              \
    X(CnaPortStat841, 841, U32)              \
    X(CnaPortText842, 842, TEXT)             \
    X(NicPortText843, 843, TEXT)             \
    X(NicPortText844, 844, TEXT)             \
    X(CnaPortText845, 845, TEXT)             \
    X(CnaPortText846, 846, TEXT)             \
    X(CnaPortText847, 847, TEXT)             \
    X(CnaPortText848, 848, TEXT)             \
    X(ForcedLinkSpeed, 849, TEXT)            \
    X(CnaPortAttr850, 850, U32)              \
    X(CnaPortAttr851, 851, U32)              \
    X(CnaPortAttr852, 852, U32)              \
    X(SriovState, 853, U32)                  \
    X(IscsiBootBiosState, 854, U32)          \
    X(CnaPortStat855, 855, U32)              \
    X(MinBandwidthText, 856, TEXT)           \
    X(NicPortText857, 857, TEXT)             \
    X(FecEnabled, 864, U32)                  \
    X(VepaState, 865, U32)                   \
    X(CnaPortAttr866, 866, U32)

#define RM_STATISTICS_ATTRIBUTES(X)     \
    X(SecondsSinceLastReset, 1025, U64) \
    X(ExCountOrig, 1026, U64)           \
    X(ExCountResp, 1027, U64)           \
    X(TxSequences, 1028, U64)           \
    X(RxSequences, 1029, U64)           \
    X(TxFrames, 1030, U64)              \
    X(RxFrames, 1031, U64)              \
    X(TxWords, 1032, U64)               \
    X(RxWords, 1033, U64)               \
    X(TxKBCount, 1034, U64)             \
    X(RxKBCount, 1035, U64)             \
    X(LIPCount, 1036, U64)              \
    X(NOSCount, 1037, U64)              \
    X(ErrorFrames, 1038, U64)           \
    X(DumpedFrames, 1039, U64)          \
    X(LinkFailures, 1040, U64)          \
    X(LossOfSync, 1041, U64)            \
    X(LossOfSignal, 1042, U64)          \
    X(PrimSeqProtErrs, 1043, U64)       \
    X(InvalidTxWords, 1044, U64)        \
    X(InvalidCRCs, 1045, U64)           \
    X(LinkTransitions, 1046, U64)       \
    X(ActiveRPIs, 1047, U64)            \
    X(ActiveXRIs, 1048, U64)            \
    X(ReceiveP_BSY, 1049, U64)          \
    X(ReceiveF_BSY, 1056, U64)          \
    X(PrimitiveSeqTimeouts, 1057, U64)  \
    X(ElasticBufOverruns, 1058, U64)    \
    X(ArbitrationTimeouts, 1059, U64)   \
    X(CnaStat1060, 1060, U64)           \
    X(CnaStat1061, 1061, U64)           \
    X(CnaStat1062, 1062, U64)           \
    X(CnaStat1063, 1063, U64)           \
    X(CnaStat1064, 1064, U64)           \
    X(LinkStatusCount84, 1065, U64)     \
    X(LinkStatusCount88, 1072, U64)     \
    X(FecWideCounter, 1073, U64)        \
    X(FecRegister01, 1074, U32)         \
    X(FecRegister02, 1075, U32)         \
    X(FecRegister03, 1076, U32)         \
    X(FecRegister04, 1077, U32)         \
    X(FecRegister05, 1078, U32)         \
    X(FecRegister06, 1079, U32)         \
    X(FecRegister07, 1080, U32)         \
    X(FecRegister08, 1081, U32)         \
    X(FecRegister09, 1088, U32)         \
    X(FecRegister10, 1089, U32)         \
    X(FecRegister11, 1090, U32)         \
    X(FecRegister12, 1091, U32)         \
    X(FecRegister13, 1092, U32)         \
    X(FecRegister14, 1093, U32)         \
    X(FecRegister15, 1094, U32)         \
    X(FecRegister16, 1095, U32)

/* clang-format off */
#define RM_ATTRIBUTE_TAG(name, number, type) name = number,
enum RM_AttributeTag {
    RM_SERVER_ATTRIBUTES(RM_ATTRIBUTE_TAG)
    RM_HBA_ATTRIBUTES(RM_ATTRIBUTE_TAG)
    RM_PORT_ATTRIBUTES(RM_ATTRIBUTE_TAG)
    RM_STATISTICS_ATTRIBUTES(RM_ATTRIBUTE_TAG)

    /* Only in the block of RM_GetDiscoveryAttributes(): 1 if the host is a virtual machine. In other blocks, the same
     * number means FCUniversalBIOSVersion. */
    DiscoveryInVirtualMachine = 587,

    /* Attributes of a LUN (see RmLunAttributes.h) */
    LunInquiryData = 1537,
    LunCapacityData = 1538,
    LunOSDeviceName = 1539,
    LunBlockLength = 1540,
    LunLastBlock = 1541,
};
#undef RM_ATTRIBUTE_TAG
/* clang-format on */

/* The tags of the attributes that programs usually display, in the order of display: those of an adapter, of a port,
 * and of the statistics. A 0 ends each list. */
RM_API_DATA const uint16_t HBAAttrIDs[54];
RM_API_DATA const uint16_t PortAttrIDs[50];
RM_API_DATA const uint16_t PortStatisticIDs[34];

/* The capabilities of a port. Each entry is X(constant, number, name). A capability can have these values:
 * - 0 if the port does not have it, 1 if the port has it. The function that uses it can still be unsupported.
 * - 2 if the port has it, but in another form than most ports. For example, FEATURE_PCIREGS is 2 if only the
 *   conventional PCI registers can be read.
 * - A number of functions, if the name of the constant ends with _COUNT.
 * - FEATURE_VALUE_UNNAMED (255) if the capability is not defined for this kind of port. For example, FEATURE_ROCE has
 *   this value for Fibre Channel ports. Treat it like 0.
 *
 * The constants from FEATURE_TAMREL to FEATURE_ZEVUDE_PLUS are not operations: they say to which families of adapters
 * the port belongs. */
#define RM_CAPABILITIES(X)                                                         \
    X(FEATURE_RESET, 1, "reset")                                                   \
    X(FEATURE_FWDOWNLOAD, 2, "fwdownload")                                         \
    X(FEATURE_BOOTFROMSAN, 3, "bootfromsan")                                       \
    X(FEATURE_CHANGEWWN, 4, "changewwn")                                           \
    X(FEATURE_TARGETMAP, 5, "targetmap")                                           \
    X(FEATURE_DRVPARAMS, 6, "drvparams")                                           \
    X(FEATURE_QUICKTEST, 7, "quicktest")                                           \
    X(FEATURE_POSTTEST, 8, "posttest")                                             \
    X(FEATURE_PCIREGS, 9, "pciregs")                                               \
    X(FEATURE_FLASHLOADLIST, 10, "flashloadlist")                                  \
    X(FEATURE_WAKEUPS, 11, "wakeups")                                              \
    X(FEATURE_BEACON, 12, "beacon")                                                \
    X(FEATURE_ADVDIAG, 13, "advdiag")                                              \
    X(FEATURE_PCILOOP, 14, "pciloop")                                              \
    X(FEATURE_INTLOOP, 15, "intloop")                                              \
    X(FEATURE_EXTLOOP, 16, "extloop")                                              \
    X(FEATURE_ECHOTEST, 17, "echotest")                                            \
    X(FEATURE_DHCHAP, 18, "dhchap")                                                \
    X(FEATURE_LUNMASKING, 19, "lunmasking")                                        \
    X(FEATURE_VPORT, 20, "vport")                                                  \
    X(FEATURE_CEEDOWNLOAD, 21, "ceedownload")                                      \
    X(FEATURE_CEECONFIG, 22, "ceeconfig")                                          \
    X(FEATURE_DIAGDUMP, 23, "diagdump")                                            \
    X(FEATURE_INFINITETEST, 24, "infinitetest")                                    \
    X(FEATURE_PATTERNTEST, 25, "patterntest")                                      \
    X(FEATURE_STATISTICS, 26, "statistics")                                        \
    X(FEATURE_TRANSCEIVER, 27, "transceiver")                                      \
    X(FEATURE_VPD, 28, "vpd")                                                      \
    X(FEATURE_LOOPMAP, 29, "loopmap")                                              \
    X(FEATURE_WWNMGMTDIALOG, 30, "wwnmgmtdialog")                                  \
    X(FEATURE_ENABLEBFS, 31, "enablebfs")                                          \
    X(FEATURE_PORTDISABLE, 32, "portdisable")                                      \
    X(FEATURE_OS_SUPPORT_SRIOV, 35, "os_support_sriov")                            \
    X(FEATURE_SECURE_MGMT, 36, "secure mgmt")                                      \
    X(FEATURE_BLADE, 101, "blade")                                                 \
    X(FEATURE_NVLOG, 102, "nvlog")                                                 \
    X(FEATURE_TEMPERATURE, 103, "temperature")                                     \
    X(FEATURE_COMSTAR, 104, "comstar")                                             \
    X(FEATURE_FCOE, 105, "fcoe")                                                   \
    X(FEATURE_ZOV_VORSTA, 106, "zov_vorsta")                                       \
    X(FEATURE_TAMREL, 107, "tamrel")                                               \
    X(FEATURE_PELLIXENTERPRISE, 108, "pellixenterprise")                           \
    X(FEATURE_PELLIXBLADE, 109, "pellixblade")                                     \
    X(FEATURE_SILVAR, 110, "silvar")                                               \
    X(FEATURE_QUOSTIN, 111, "quostin")                                             \
    X(FEATURE_QUENOR, 112, "quenor")                                               \
    X(FEATURE_PELLIX, 113, "pellix")                                               \
    X(FEATURE_DIREZOV_FC, 200, "direzov_FC")                                       \
    X(FEATURE_DIREZOV_CNA, 201, "direzov_CNA")                                     \
    X(FEATURE_DIREZOV_G6, 202, "direzov_G6")                                       \
    X(FEATURE_ZEVUDE, 300, "zevude")                                               \
    X(FEATURE_ZEVUDE_PLUS, 301, "zevude_plus")                                     \
    X(FEATURE_REFRESH_ATTRS, 380, "Refresh_Attrs")                                 \
    X(FEATURE_CNA, 400, "drussel")                                                 \
    X(FEATURE_CNA_ISCSI, 401, "jx_iSCSI")                                          \
    X(FEATURE_CNA_NIC, 402, "jx_NIC")                                              \
    X(FEATURE_CNA_FCOE, 403, "jx_FCoE")                                            \
    X(FEATURE_CNA_NIC_OR_ISCSI, 404, "jx_NIC_or_iSCSI")                            \
    X(FEATURE_CNA_COUNT, 405, "jx_bc_count")                                       \
    X(FEATURE_CNA_ISCSI_PHY_COUNT, 406, "jx_iSCSI_phy_count")                      \
    X(FEATURE_CNA_FCOE_COUNT, 407, "jx_FCoE_count")                                \
    X(FEATURE_CNA_NIC_COUNT, 408, "jx_NIC_count")                                  \
    X(FEATURE_CNA_FWDOWNLOAD, 410, "jx_fwdownload")                                \
    X(FEATURE_CNA_REBOOT, 411, "jx_reboot")                                        \
    X(FEATURE_CNA_NIC_FCOE_COMBO, 412, "jx_NIC_FCoE_combo")                        \
    X(FEATURE_CNA_NIC_ISCSI_COMBO, 413, "jx_NIC_iSCSI_combo")                      \
    X(FEATURE_CNA_DDRDMA_TEST, 414, "jx_DDRDMA_test")                              \
    X(FEATURE_CNA_MACLOOP_TEST, 415, "jx_macloop_test")                            \
    X(FEATURE_CNA_PHYLOOP_TEST, 416, "jx_phyloop_test")                            \
    X(FEATURE_CNA_PERSONALITY, 422, "jx_Personality")                              \
    X(FEATURE_CNA_EXTFATDUMP, 424, "jx_ExtFATDump")                                \
    X(FEATURE_CNA_CORE_DUMP, 430, "jx_core_dump")                                  \
    X(FEATURE_CNA_QEV, 431, "jx_qev")                                              \
    X(FEATURE_CNA_QEV_ENABLED, 432, "jx_qev_enabled")                              \
    X(FEATURE_CNA_CHANNEL_MANAGEMENT, 438, "jx_channel_management")                \
    X(FEATURE_FEC_ENABLE, 450, "fec_enable")                                       \
    X(FEATURE_OAS_SUPPORTED, 451, "oas_supported")                                 \
    X(FEATURE_QUORVAL_SUPPORTED, 452, "quorval_supported")                         \
    X(FEATURE_NVME_SUPPORTED, 453, "NVMe_supported")                               \
    X(FEATURE_SECURE_FW_SUPPORTED, 454, "secure_fw_supported")                     \
    X(FEATURE_FA_PWWN_SUPPORTED, 455, "fa_pwwn_supported")                         \
    X(FEATURE_GET_FW_PARAMS_SUPPORTED, 456, "get_fw_params_supported")             \
    X(FEATURE_IS_SLI4_FC_ADAPTER, 457, "is_sli4_fc_adapter")                       \
    X(FEATURE_DYNAMIC_DPORT_SUPPORTED, 458, "dynamic_dport_supported")             \
    X(FEATURE_TRUNKING_SUPPORTED, 460, "trunking_supported")                       \
    X(FEATURE_BEACON_DURATION_SUPPORTED, 461, "beacon_duration_supported")         \
    X(FEATURE_RAS_SUPPORTED, 462, "ras_supported")                                 \
    X(FEATURE_TRUNKING_DIAG_SUPPORTED, 463, "trunking_diag_supported")             \
    X(FEATURE_FABL_SUPPORTED, 464, "fabl_supported")                               \
    X(FEATURE_CONGESTION_PARAM_SUPPORTED, 465, "congestion_param_supported")       \
    X(FEATURE_PERSISTENT_TOPOLOGY_SUPPORTED, 466, "persistent_topology_supported") \
    X(FEATURE_LOOP_TOPOLOGY_SUPPORTED, 467, "loop_topology_supported")             \
    X(FEATURE_NVMEBOOTFROMSAN, 468, "nvmebootfromsan")

#define RM_CAPABILITY_CONSTANT(constant, number, name) constant = number,
enum RM_Capability {
    RM_CAPABILITIES(RM_CAPABILITY_CONSTANT)
    /* Further capabilities, which only converged adapters have. They have no name for the log, such as "reset", so
     * RM_CAPABILITIES does not contain them. */
    FEATURE_CNA_417 = 417, /* remote hosts report it, but its meaning is not documented */
    FEATURE_CNA_421 = 421, /* the adapter belongs to the family Drussel, Brondel or Morvane */
    /* The adapter supports VN-tags. In the settings for the log of its firmware, PCIFunctionMask can have 8 bits
     * instead of 4 (see RM_EVENTLOG_DEST in RmDiag.h). */
    FEATURE_BRONDEL = 425,
    FEATURE_EXTENDED_CNA_COUNTERS = 426, /* RM_GetPortAttributes() also reads counters of the 10GBASE-T interface */
    FEATURE_MDIO_TEST = 427,
    FEATURE_TDR_TEST = 428,
    FEATURE_MORVANE = 436, /* the adapter belongs to the family Morvane */
    FEATURE_ROCE = 439,
    FEATURE_CNA_441 = 441,         /* remote hosts report it, but its meaning is not documented */
    FEATURE_UNLIMITED_GROUP = 442, /* one priority group has no bandwidth limit; for adapters with RoCE */
    FEATURE_CNA_443 = 443,         /* remote hosts report it, but its meaning is not documented */
    FEATURE_READ_ONLY_ROOT = 444,  /* the root file system of the host is read-only */
    FEATURE_CNA_445 = 445,         /* the port reports settings for congestion notification (QCN) */
    FEATURE_COUNT = 512
};
#undef RM_CAPABILITY_CONSTANT

#define FEATURE_VALUE_UNNAMED 255

/* Values of the attributes FunctionType and CNAType: what kind of port it is. */
enum RM_FunctionTypeValue {
    FUNCTION_TYPE_FC = 0,       /* a Fibre Channel port of an older adapter (see RmHost.h) */
    FUNCTION_TYPE_ISCSI = 1,    /* a port that reaches disks by iSCSI, over an IP network */
    FUNCTION_TYPE_FCOE = 2,     /* a port for Fibre Channel over Ethernet */
    FUNCTION_TYPE_NIC = 3,      /* a network card, for the normal network traffic of the host */
    FUNCTION_TYPE_FC_SLI4 = 4,  /* a Fibre Channel port of a newer adapter before generation 7 */
    FUNCTION_TYPE_ROCE = 6,     /* a network port with RDMA over Converged Ethernet */
    FUNCTION_TYPE_FC_ZEVUDE = 7 /* a Fibre Channel port of a newer adapter, from generation 7 on */
};

/* Values of the attribute PortState for a port that RM_SetPortEnabled() has taken out of service. The change is
 * complete only after a reset of the port or a restart of the host.
 *
 * For other ports, the attribute has one of these values (see HbaApi.h). FCoE ports of this host can lack it:
 * - HBA_PORTSTATE_ONLINE (2): the link is up, and the port is in service.
 * - HBA_PORTSTATE_LINKDOWN (6): the port has no link. Its cable is unplugged, the other end is off, or a D_Port test is
 *   running.
 * - HBA_PORTSTATE_OFFLINE (3): the driver has taken the port off line, for example during a reset.
 * - HBA_PORTSTATE_DIAGNOSTICS (5) or HBA_PORTSTATE_LOOPBACK (8): a diagnostic test has taken the port out of service.
 * - HBA_PORTSTATE_ERROR (7): the adapter has failed.
 * - HBA_PORTSTATE_UNKNOWN (1) or HBA_PORTSTATE_BYPASSED (4). */
enum RM_PortStateValue {
    FC_PORT_ONLINE_PERSIST_DOWN = 20, /* the link is still up. It goes down at the next reset or restart */
    FC_PORT_DOWN_PERSIST_DOWN = 21,   /* the link is down, but can still come up until the next reset or restart */
    FC_PORT_HELD_DOWN = 22 /* the link stays down until RM_SetPortEnabled() puts the port back into service */
};

/* The codes by which the adapter stores a fixed link speed. The functions of this API do not use these codes: they read
 * and set the speed as a text such as "16 Gbit/sec", in the attribute ForcedLinkSpeed. */
enum RM_LinkSpeedCode {
    LINK_SPEED_1G = 1,
    LINK_SPEED_2G = 2,
    LINK_SPEED_4G = 4,
    LINK_SPEED_8G = 8,
    LINK_SPEED_10G = 16,
    LINK_SPEED_16G = 17,
    LINK_SPEED_32G = 20,
    LINK_SPEED_64G = 23,
    LINK_SPEED_CODES_END = 32,
    LINK_SPEED_AUTO = 0xFFFF
};

/* ---- Attributes and statistics ---- */

/* A block of attributes. Most attributes that could not be read have no entry: see the list at the top. */
typedef struct RM_AttributeBlock {
    uint32_t count;    /* number of entries */
    uint8_t entries[]; /* use RM_GetAttributeValue() to read them */
} RM_AttributeBlock;

/**
 * Finds the value of an attribute in a block.
 *
 * The lists RM_SERVER_ATTRIBUTES, RM_HBA_ATTRIBUTES, RM_PORT_ATTRIBUTES and RM_STATISTICS_ATTRIBUTES say which type
 * each value has:
 * - TEXT: a `char*` with a terminating NUL.
 * - U32 or U64: a number of 32 or 64 bits, in the byte order of this host. Its address may be unaligned, so copy the
 *   number with memcpy().
 * - BYTES8 or BYTES32: 8 or 32 bytes, for example a WWPN.
 *
 * @param block An RM_AttributeBlock that another function has filled, for example RM_GetPortAttributes().
 * @param tag Tag of the attribute, a value of RM_AttributeTag.
 * @param length Receives the length of the value in bytes. It must not be null.
 * @param status Receives RM_STATUS_OK if the block contains the attribute, or else RM_STATUS_ERROR_INVALID_ARG. It can
 *        be null.
 * @return The value, which is a part of the block: do not free it. Null if the block does not contain the attribute.
 */
RM_API void* RM_GetAttributeValue(const void* block, uint32_t tag, uint16_t* length, uint32_t* status);

/**
 * Reads the attributes of a host, for example its name and its operating system. RM_SERVER_ATTRIBUTES lists all of
 * them.
 *
 * @param host Address of the host whose attributes are read, or all zeros for this host (see RmHost.h).
 * @param port Has no effect.
 * @param block Receives the attributes. RM_GetAttributeValue() finds the value of an attribute. 4096 bytes are usually
 *        enough.
 * @param size Before the call, the size of `block` in bytes. After the call, the number of bytes that are used.
 * @return RM_STATUS_OK if the attributes have been read;
 *         RM_STATUS_ERROR if the block is too small for the attributes of this host. `size` is then unchanged: try a
 *         block of twice the size;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the block is too small for the attributes of a remote host. `size` is
 *         then the size that is needed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetServerAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/** Reads the attributes of this host, like RM_GetServerAttributes(). */
RM_API RM_STATUS LRM_GetServerAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/**
 * Reads the attributes of a port's adapter, for example its serial number and its firmware version. RM_HBA_ATTRIBUTES
 * lists all of them.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param block Receives the attributes. RM_GetAttributeValue() finds the value of an attribute. 4096 bytes are usually
 *        enough.
 * @param size Before the call, the size of `block` in bytes. After the call, the number of bytes that are used.
 * @return RM_STATUS_OK if the attributes have been read;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot. The block contains the
 *         attributes that could still be read;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the block is too small. For a remote port, `size` is then the size that
 *         is needed. For a port of this host, it is unchanged: try a block of twice the size;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetHBAAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/** Reads the attributes of an adapter of this host, like RM_GetHBAAttributes(). */
RM_API RM_STATUS LRM_GetHBAAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/**
 * Reads the attributes of a port, for example the state and the speed of its link (PortState, PortSpeed).
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param block Receives the attributes. RM_GetAttributeValue() finds the value of an attribute.
 * @param size Before the call, the size of `block` in bytes, at least 4096. After the call, the number of bytes that
 *        are used.
 * @return RM_STATUS_OK if the attributes have been read;
 *         RM_STATUS_ERROR if the attributes cannot be read, usually because a diagnostic test or another operation is
 *         using the port. The call has then waited for 3 seconds. Try again later;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if a remote port has more attributes than fit into the block. `size` is then
 *         the size that is needed;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetPortAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/**
 * Reads the attributes of a port of this host, like RM_GetPortAttributes().
 *
 * @param port WWPN of the port.
 * @param block Receives the attributes.
 * @param size Before the call, the size of `block` in bytes. 4096 bytes are always enough. After the call, the number
 *        of bytes that are used. It is unchanged if the call fails.
 * @return RM_STATUS_OK if the attributes have been read;
 *         RM_STATUS_ERROR_INVALID_ARG if `block` or `size` is null;
 *         RM_STATUS_ERROR after any other failure, usually because another operation is using the port.
 */
RM_API RM_STATUS LRM_GetPortAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/**
 * Reads the statistics of a port, which are counters. RM_STATISTICS_ATTRIBUTES lists all of them.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param block Receives the counters. RM_GetAttributeValue() finds the value of a counter. 4096 bytes are usually
 *        enough. A counter is missing, or has the value 0xFFFFFFFFFFFFFFFF, if the driver does not support it, or if it
 *        could not be read this time.
 * @param size Before the call, the size of `block` in bytes. After the call, the number of bytes that are used. For a
 *        remote port, it is unchanged.
 * @return RM_STATUS_OK if the counters have been read;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the block is too small. `size` is then unchanged: try a block of twice
 *         the size;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port has no statistics;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetPortStatistics(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/** Reads the counters of a port of this host, like RM_GetPortStatistics(). */
RM_API RM_STATUS LRM_GetPortStatistics(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/**
 * Reads the attributes that identify a port and its adapter. They are only a part of what RM_GetHBAAttributes() and
 * RM_GetPortAttributes() read.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param block Receives the attributes. RM_GetAttributeValue() finds the value of an attribute. 4096 bytes are usually
 *        enough.
 * @param size Before the call, the size of `block` in bytes. After the call, the number of bytes that are used.
 * @return RM_STATUS_OK if the attributes have been read;
 *         RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot. The block is complete
 *         nevertheless;
 *         RM_STATUS_ERROR_BUFFER_TOO_SMALL if the block is too small. For a remote port, `size` is then the size that
 *         is needed. For a port of this host, it is unchanged: try a block of twice the size;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the agent of the remote host does not support the request. Use
 *         RM_GetHBAAttributes() instead;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDiscoveryAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/**
 * Reads the attributes that identify a port of this host and its adapter, like RM_GetDiscoveryAttributes().
 *
 * @param size Before the call, the size of `block` in bytes: 4096 are usually enough. After the call, the number of
 *        bytes that are used.
 */
RM_API RM_STATUS LRM_GetDiscoveryAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/**
 * Not supported: changes nothing, also if it returns RM_STATUS_OK. RM_SetAdapterAttribute() can change some attributes.
 *
 * @return RM_STATUS_OK for a port of a remote host;
 *         (RM_STATUS)-1, which is 4294967295, for a port of this host.
 */
RM_API RM_STATUS RM_SetHBAAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
/**
 * Not supported: changes nothing, also if it returns RM_STATUS_OK.
 *
 * @return RM_STATUS_OK for a port of a remote host;
 *         (RM_STATUS)-1, which is 4294967295, for a port of this host.
 */
RM_API RM_STATUS RM_SetPortAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
/**
 * Not supported: changes nothing, also if it returns RM_STATUS_OK.
 *
 * @return RM_STATUS_OK for a port of a remote host;
 *         (RM_STATUS)-1, which is 4294967295, for a port of this host.
 */
RM_API RM_STATUS RM_SetServerAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);

/** Not supported: always returns an error. Use RM_GetHBAAttributes(). */
RM_API RM_STATUS RM_GetHBAAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
/** Not supported: always returns an error. Use RM_GetPortAttributes(). */
RM_API RM_STATUS RM_GetPortAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
/** Not supported: always returns an error. Use RM_GetPortStatistics(). */
RM_API RM_STATUS RM_GetPortStatistics2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

/**
 * Resets the statistics of a port to 0. The call supports only ports of this host.
 *
 * Older adapters (see RmHost.h) may keep their counters of link errors, for example LinkFailures and InvalidCRCs. To
 * find new errors on every port, compare the counters with their earlier values.
 *
 * @param host All zeros, for this host.
 * @param port WWPN of the port.
 * @return RM_STATUS_OK if the counters have been reset;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port belongs to a remote host;
 *         or a common failure (see RmHost.h). Some counters can then be 0 already, so read them again.
 */
RM_API RM_STATUS RM_ResetPortStatistics(HBA_NAME host, HBA_NAME port);

/** Resets the statistics of a port of this host to 0, like RM_ResetPortStatistics(). */
RM_API RM_STATUS LRM_ResetPortStatistics(HBA_NAME port);

/**
 * Resets the counters of a converged adapter's 10GBASE-T interface to 0.
 *
 * This call never needs a login with RM_AuthenticateUser(), unlike most changes on remote hosts.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @return RM_STATUS_OK if the counters have been reset;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port has no such interface;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_Clear10GBaseTCounter(HBA_NAME host, HBA_NAME port);

/** Resets the counters of a 10GBASE-T interface of this host to 0, like RM_Clear10GBaseTCounter(). */
RM_API RM_STATUS LRM_Clear10GBaseTCounter(HBA_NAME port);

/**
 * Finds the type of a port's driver. The type consists of the operating system and the main version of the driver.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param type Receives a value of RM_DriverType (see RmParams.h). For example, LINUX_FROM_8 is a driver for Linux from
 *        version 8 on.
 * @return RM_STATUS_OK if the type has been found;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetDriverType(HBA_NAME host, HBA_NAME port, uint32_t* type);

/**
 * Finds the operating system and the main version of the driver of a port of this host, like RM_GetDriverType().
 */
RM_API RM_STATUS LRM_GetDriverType(HBA_NAME port, uint32_t* type);

/** Does nothing: always returns RM_STATUS_OK. */
RM_API RM_STATUS CreateSoftwareResource(void);

/* ---- Capabilities ---- */

/**
 * Reads one capability of a port, for example whether the port supports firmware downloads.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param tag The capability, a value of RM_Capability.
 * @param value Receives 0 or FEATURE_VALUE_UNNAMED if the port does not have the capability. Any other value means that
 *        the port has it (see RM_CAPABILITIES). For a host with a CIM server (see RmCim.h), the value is unchanged.
 * @return RM_STATUS_OK if the capability has been read, and always for a host with a CIM server;
 *         RM_STATUS_ERROR_INVALID_ARG if `tag` is FEATURE_COUNT or larger;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetHBAFeature(HBA_NAME host, HBA_NAME port, uint32_t tag, uint32_t* value);

/** Reads one capability of a port of this host, like RM_GetHBAFeature(). */
RM_API RM_STATUS LRM_GetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value);

/**
 * Reads all capabilities of a port at once.
 *
 * The list does not contain the right values of FEATURE_OS_SUPPORT_SRIOV, FEATURE_SECURE_MGMT, FEATURE_READ_ONLY_ROOT
 * and FEATURE_DIREZOV_CNA. Read them with RM_GetHBAFeature().
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param count Number of bytes in `values`, at most FEATURE_COUNT.
 * @param values Receives one byte for each capability: `values[FEATURE_RESET]` is the value of FEATURE_RESET.
 *        - 1: the port has the capability.
 *        - 2: the port has the capability, but in another form than most ports. For example, FEATURE_PCIREGS is 2 if
 *          only the conventional PCI registers can be read.
 *        - 0: the port does not have the capability, or the value cannot be read.
 *        - FEATURE_VALUE_UNNAMED: the capability is not defined for this kind of port. Treat this value like 0.
 *
 *        If the name of a capability ends with _COUNT, its value is a number of functions.
 *
 *        For a host with a CIM server (see RmCim.h), the bytes are unchanged.
 * @return RM_STATUS_OK if the capabilities have been read, and always for a host with a CIM server;
 *         RM_STATUS_ERROR_INVALID_ARG if `count` is larger than FEATURE_COUNT;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetHBAFeatureList(HBA_NAME host, HBA_NAME port, uint32_t count, uint8_t* values);

/**
 * Reads all capabilities of a port of this host, like RM_GetHBAFeatureList().
 *
 * @param count Number of bytes in `values`, at most FEATURE_COUNT.
 * @param values Receives one byte for each capability: `values[FEATURE_RESET]` is the value of FEATURE_RESET. 0 and
 *        FEATURE_VALUE_UNNAMED mean that the port does not have the capability.
 */
RM_API RM_STATUS LRM_GetHBAFeatureList(HBA_NAME port, uint32_t count, uint8_t* values);

#endif
