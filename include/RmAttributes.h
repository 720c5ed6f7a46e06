/* Tags of the attribute blocks and of the capability list. The numbers travel between hosts; a number means something
 * only within its kind of block. */
#ifndef RM_ATTRIBUTES_H
#define RM_ATTRIBUTES_H

#include "RmTypes.h"

enum RM_AttributeTag {
    /* Server attributes */
    ServerHostName = 257,
    ServerRepositoryDir = 258,
    ServerRepositoryDirCopy = 259,
    RemoteManagerVersion = 260,
    ServerOsType = 262,
    ServerAttr263 = 263,
    OperatingSystem = 264,
    ServerLocalPortCount = 266,

    /* Adapter attributes */
    HostName = 513,
    Manufacturer = 514,
    SerialNumber = 515,
    Model = 516,
    ModelDescription = 517,
    NodeWWN = 518,
    NodeSymbolicName = 519,
    HardwareVersion = 520,
    BootCodeVersion = 521,
    FirmwareVersion = 522,
    VendorId = 523,
    NumberOfPorts = 524,
    DriverName = 525,
    DeviceId = 526,
    FamilyCode = 527,
    OperationalName = 528,
    Sli1FwName = 529,
    Sli2FwName = 530,
    IeeeAddress = 531,
    BootBiosState = 532,
    DriverVersion = 533,
    BootBiosVersion = 534,
    FabricName = 535,
    VpdModelName = 537,
    DiagVersion = 544,
    OpFwRevision = 545,
    KernelVersion = 546,
    VpdV3Text = 547,
    Sli3FwName = 548,
    SliMode = 549,
    DriverFeatureList = 550,
    HBATemperature = 551,
    AttributeLevel = 552,
    VpdPortNumber = 553,
    TargetMode = 554,
    PciBusNumber = 555,
    FunctionType = 556,
    SubsystemDeviceId = 557,
    CnaHbaAttr558 = 558,
    CnaHbaAttr559 = 559,
    PciFunctionNumber = 560,
    SubsystemVendorId = 561,
    FirmwareStatus = 562,
    SpFwVersion = 563,
    SpFwName = 564,
    UlpFwVersion = 565,
    UlpFwName = 566,
    NicHbaAttr567 = 567,
    NicHbaAttr568 = 568,
    NicHbaAttr569 = 569,
    NicHbaAttr570 = 570,
    MacAddress = 571,
    IPLFilename = 572,
    NCSIVersion = 573,
    FCoEUniversalVersion = 574,
    FCoEx86BIOSVersion = 575,
    FCoEEFIVersion = 576,
    FCoEFCODEVersion = 577,
    UEFIBIOSVersion = 578,
    UEFINICVersion = 579,
    UEFIFCODEVersion = 580,
    UEFIiSCSIVersion = 581,
    PCIExpressLinkSpeed = 582,
    PCIExpressBusWidth = 583,
    VNTagState = 584,
    ExtendedAttrSupport = 585,
    AdapterIdString = 586,
    FCUniversalBIOSVersion = 587,
    FCx86BIOSVersion = 588,
    FCEFIBIOSVersion = 589,
    FCFCODEVersion = 590,
    FirmwareVersionOnFlash = 591,
    NicHbaAttr592 = 592,
    NicHbaAttr593 = 593,
    RevisionId = 594,
    CnaHbaAttr595 = 595,
    CnaHbaAttr596 = 596,
    OemIndicator = 597,
    SecureFwState = 598,
    ResetNeededState = 599,

    /* Port attributes */
    PortNodeWWN = 769,
    PortWWN = 770,
    PortSymbolicName = 771,
    PortFcId = 772,
    PortType = 773,
    PortState = 774,
    PortSupportedClassofService = 775,
    PortSupportedFc4Types = 776,
    PortActiveFc4Types = 777,
    PortSupportedSpeed = 778,
    PortSpeed = 779,
    PortMaxFrameSize = 780,
    OSDeviceName = 781,
    NumberofDiscoveredPorts = 782,
    PortFabricName = 783,
    CnaPortAttr784 = 784,
    CnaPortAttr785 = 785,
    CnaPortAttr786 = 786,
    CNAType = 800,
    CnaPortAttr801 = 801,
    PhysicalPortState = 802,
    NicPortText803 = 803,
    CnaPortText804 = 804,
    NicPortAttr805 = 805,
    NicPortText806 = 806,
    NicPortText807 = 807,
    NicPortText808 = 808,
    NicPortText809 = 809,
    NicPortText810 = 810,
    NicPortText811 = 811,
    NicPortText812 = 812,
    NicPortText813 = 813,
    NicPortText814 = 814,
    PortSpeedText = 815,
    MaxBandwidthText = 816,
    MacAddressText = 817,
    CnaPortAttr818 = 818,
    CnaPortText819 = 819,
    CnaPortAttr820 = 820,
    CnaPortText821 = 821,
    CnaPortText822 = 822,
    PfcThrottleState = 823,
    CnaPortStat824 = 824,
    CnaPortStat825 = 825,
    CnaPortStat826 = 826,
    CnaPortStat827 = 827,
    CnaPortStat828 = 828,
    CnaPortStat829 = 829,
    CnaPortStat830 = 830,
    CnaPortStat831 = 831,
    CnaPortStat832 = 832,
    CnaPortStat833 = 833,
    CnaPortStat834 = 834,
    CnaPortStat835 = 835,
    CnaPortStat836 = 836,
    CnaPortStat837 = 837,
    CnaPortStat838 = 838,
    CnaPortStat839 = 839,
    CnaPortStat840 = 840,
    CnaPortStat841 = 841,
    CnaPortText842 = 842,
    NicPortText843 = 843,
    NicPortText844 = 844,
    CnaPortText845 = 845,
    CnaPortText846 = 846,
    CnaPortText847 = 847,
    CnaPortText848 = 848,
    ForcedLinkSpeed = 849,
    CnaPortAttr850 = 850,
    CnaPortAttr851 = 851,
    CnaPortAttr852 = 852,
    SriovState = 853,
    IscsiBootBiosState = 854,
    CnaPortStat855 = 855,
    MinBandwidthText = 856,
    NicPortText857 = 857,
    FecEnabled = 864,
    VepaState = 865,
    CnaPortAttr866 = 866,

    /* Port statistics */
    SecondsSinceLastReset = 1025,
    ExCountOrig = 1026,
    ExCountResp = 1027,
    TxSequences = 1028,
    RxSequences = 1029,
    TxFrames = 1030,
    RxFrames = 1031,
    TxWords = 1032,
    RxWords = 1033,
    TxKBCount = 1034,
    RxKBCount = 1035,
    LIPCount = 1036,
    NOSCount = 1037,
    ErrorFrames = 1038,
    DumpedFrames = 1039,
    LinkFailures = 1040,
    LossOfSync = 1041,
    LossOfSignal = 1042,
    PrimSeqProtErrs = 1043,
    InvalidTxWords = 1044,
    InvalidCRCs = 1045,
    LinkTransitions = 1046,
    ActiveRPIs = 1047,
    ActiveXRIs = 1048,
    ReceiveP_BSY = 1049,
    ReceiveF_BSY = 1056,
    PrimitiveSeqTimeouts = 1057,
    ElasticBufOverruns = 1058,
    ArbitrationTimeouts = 1059,
    CnaStat1060 = 1060,
    CnaStat1061 = 1061,
    CnaStat1062 = 1062,
    CnaStat1063 = 1063,
    CnaStat1064 = 1064,
    LinkStatusCount84 = 1065,
    LinkStatusCount88 = 1072,
    FecWideCounter = 1073,
    FecRegister01 = 1074,
    FecRegister02 = 1075,
    FecRegister03 = 1076,
    FecRegister04 = 1077,
    FecRegister05 = 1078,
    FecRegister06 = 1079,
    FecRegister07 = 1080,
    FecRegister08 = 1081,
    FecRegister09 = 1088,
    FecRegister10 = 1089,
    FecRegister11 = 1090,
    FecRegister12 = 1091,
    FecRegister13 = 1092,
    FecRegister14 = 1093,
    FecRegister15 = 1094,
    FecRegister16 = 1095,

    /* Attributes of a LUN */
    LunInquiryData = 1537,
    LunCapacityData = 1538,
    LunOSDeviceName = 1539,
    LunBlockLength = 1540,
    LunLastBlock = 1541,
};

/* Tags that consumers fetch, in their order, ended by 0. */
RM_API_DATA const uint16_t HBAAttrIDs[54];
RM_API_DATA const uint16_t PortAttrIDs[50];
RM_API_DATA const uint16_t PortStatisticIDs[34];

/* Capabilities of a port: X(constant, number, name). A value is 0 not supported, 1 supported, 2 second level. */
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
    /* Numbers that are answered but have no name. */
    FEATURE_CNA_417 = 417,
    FEATURE_CNA_421 = 421,
    FEATURE_EXTENDED_CNA_COUNTERS = 426,
    FEATURE_MORVANE = 436,
    FEATURE_CNA_441 = 441,
    FEATURE_CNA_443 = 443,
    FEATURE_READ_ONLY_ROOT = 444,
    FEATURE_CNA_445 = 445,
    FEATURE_COUNT = 512
};
#undef RM_CAPABILITY_CONSTANT

#define FEATURE_VALUE_UNNAMED 255

/* Values of FunctionType, and of CNAType for functions that are neither iSCSI nor NIC. */
enum RM_FunctionTypeValue {
    FUNCTION_TYPE_FC = 0,
    FUNCTION_TYPE_FCOE = 2,
    FUNCTION_TYPE_FC_SLI4 = 4,
    FUNCTION_TYPE_FC_ZEVUDE = 7
};

/* Codes of a forced link speed. */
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

#endif
