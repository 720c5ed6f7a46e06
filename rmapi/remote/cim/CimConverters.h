// Converts the records of a CIM server into attribute blocks and product data.
//
// In the records, a text that fills its field has no NUL at its end. A number whose bits are all set is unknown.
#pragma once

#include "HbaApi.h"
#include "RmAttributes.h"

struct HBA_ATTRIBUTES {
    HBA_ADAPTERATTRIBUTES standard;
    uint32_t bootBiosState;
    uint32_t deviceId;
    uint32_t temperature;
    uint32_t familyCode;
    uint32_t sliMode;
    char operationalName[64];
    char sli1FwName[32];
    char sli2FwName[32];
    char sli3FwName[32];
    uint8_t ieeeAddress[8];
    char bootBiosVersion[64];
    char opFwRevision[64];
    char kernelVersion[64];
    char hostName[64];
    uint8_t fabricName[8];
    char vpdPortNumber[8];
    char spFwVersion[64];
    char spFwName[64];
    char ulpFwVersion[64];
    char ulpFwName[64];
    uint32_t kind;  // an RM_FunctionTypeValue
    uint32_t firmwareStatus;
    uint32_t physicalPort;
    uint32_t subsystemVendorId;
    uint32_t subsystemDeviceId;
    uint8_t reserved1[8];
    uint8_t macAddress[8];  // without a MAC address: the text "Not Available", which is longer and ends in reserved2
    uint8_t reserved2[68];
    uint32_t pciFunctionNumber;
    uint8_t reserved3[324];
    uint32_t diagVersion;
    uint8_t vnTagState;
    uint8_t reserved4[7];
    char adapterId[32];
    uint32_t pciBusNumber;
    char iplFilename[32];
    char ncsiVersion[32];
    // The next four fields contain versions of boot code for Fibre Channel or FCoE.
    char universalBiosVersion[32];
    char x86BiosVersion[32];
    char efiVersion[32];
    char fcodeVersion[32];
    char uefiBiosVersion[32];
    char uefiNicVersion[32];
    char uefiFcodeVersion[32];
    char uefiIscsiVersion[32];
    char pxeBiosVersion[32];
    char pciExpressLinkSpeed[32];
    char pciExpressBusWidth[32];
    uint8_t reserved5[204];
    char networkBootMethod[8];
    char networkBootMethods[64];
    uint32_t resetNeededState;
};

struct CIM_PortAttributes {
    uint8_t NodeWWN[8];
    uint8_t PortWWN[8];
    uint32_t PortFcId;
    uint32_t PortType;
    uint32_t PortState;
    uint32_t PortSupportedClassofService;
    uint8_t PortSupportedFc4Types[32];
    uint8_t PortActiveFc4Types[32];
    char PortSymbolicName[256];
    char OSDeviceName[256];
    uint32_t PortSupportedSpeed;
    uint32_t PortSpeed;
    char forcedLinkSpeed[32];
    uint32_t maxFrameSize;
    uint8_t fabricName[8];
    uint32_t discoveredPorts;
    uint8_t reserved[4];
    uint32_t fcoeState;
    char speedText[32];
    uint32_t kind;  // an RM_FunctionTypeValue
    char maxBandwidthText[32];
    uint8_t pfcThrottleState;
    uint8_t fecEnabled;
};

struct PORTSTATISTICS {
    HBA_PORTSTATISTICS standard;
    uint64_t exCountOrig;
    uint64_t exCountResp;
    uint64_t txSequences;
    uint64_t rxSequences;
    uint64_t txKBCount;
    uint64_t rxKBCount;
    uint64_t linkTransitions;
    uint64_t activeRpis;
    uint64_t activeXris;
    uint32_t stat1049;
    uint32_t stat1056;
    uint64_t primitiveSeqTimeouts;
    uint64_t elasticBufOverruns;
    uint64_t arbitrationTimeouts;
    uint64_t linkStatusCount84;
    uint64_t linkStatusCount88;
};

struct VPDData {
    using Text = char[256];
    Text identifier, PN, SN, V0;
    Text vendorFields[5];
    Text keywords[10];
    Text values[10];
};

struct FRUVPDData {
    uint8_t PA[128], SN[12], PN[12], MN[4], DM[4], UU[16], CF[1], RI[1], FN[12], FW[36];
};

// All functions below return RM_STATUS_OK, or RM_STATUS_ERROR_BUFFER_TOO_SMALL if the buffer is too small.

// These functions write attributes into a block of `capacity` bytes. *count receives the number of attributes, and
// *used the size of the block. FillHBAAttributes() keeps the existing attributes of the block. The other two functions
// replace them.
RM_STATUS FillHBAAttributes(const HBA_ATTRIBUTES& from, HBA_NAME port, RM_AttributeBlock* block, uint32_t* count,
                            uint16_t* used, uint16_t capacity);
RM_STATUS FillPortAttributes(const CIM_PortAttributes& from, RM_AttributeBlock* block, uint32_t* count, uint16_t* used,
                             uint16_t capacity);
RM_STATUS FillPortStatistics(const PORTSTATISTICS* from, RM_AttributeBlock* block, uint32_t* count, uint16_t* used,
                             uint16_t capacity);

// These functions write product data into a buffer, in the format of RmProductData.h. The last byte is 0.
RM_STATUS CIM_ConvertVPD(const VPDData& from, uint8_t* buffer, const uint32_t* capacity);
RM_STATUS CIM_ConvertFRUVPD(const FRUVPDData& from, uint8_t* buffer, const uint32_t* capacity);
