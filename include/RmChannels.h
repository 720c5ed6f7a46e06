/* Channels: a port of a converged adapter split into PCI functions that share its bandwidth. */
#ifndef RM_CHANNELS_H
#define RM_CHANNELS_H

#include "RmTypes.h"

enum RM_ChannelMode {
    CHANNEL_MODE_NONE = 0,
    CHANNEL_MODE_QEV = 1,
    CHANNEL_MODE_VNIC1 = 2,
    CHANNEL_MODE_VNIC2 = 3,
    CHANNEL_MODE_VOZ = 4,
    CHANNEL_MODE_NPAR = 5,
    CHANNEL_MODE_ZJFLEX = 6, /* this and the following are only reported */
    CHANNEL_MODE_ZJQEV = 7,
    CHANNEL_MODE_ZJFLEXQBG = 8,
};

enum RM_ChannelModeBit {
    CHANNEL_OFFERS_QEV = 0x01,
    CHANNEL_OFFERS_VNIC1 = 0x02,
    CHANNEL_OFFERS_VNIC2 = 0x04,
    CHANNEL_OFFERS_VOZ = 0x08,
    CHANNEL_OFFERS_NPAR = 0x10,
    CHANNEL_OFFERS_ZJQEV = 0x20,
};

/* The mode of the whole adapter. A change takes the two "configured" words. */
typedef struct RM_CHANNEL_CNA_INFO {
    int32_t currentMode; /* RM_ChannelMode */
    uint32_t currentEnabled;
    uint32_t configuredEnabled;
    uint32_t supportedModes; /* RM_ChannelModeBit */
    int32_t configuredMode;  /* in force after the next reboot */
    uint32_t reserved[3];
} RM_CHANNEL_CNA_INFO;

enum RM_ChannelParameter {
    CHANNEL_LINK_STATE = 0x01, /* between hosts only */
    CHANNEL_LPVID = 0x04,
    CHANNEL_BANDWIDTH = 0x08,
    CHANNEL_PROTOCOL = 0x10,
    CHANNEL_INNER_VLAN = 0x20,
};

enum RM_ChannelFunctionType { CHANNEL_NIC = 1, CHANNEL_FCOE = 2, CHANNEL_ISCSI = 4, CHANNEL_ROCE = 8 };

typedef struct RM_CHANNEL_ENTRY {
    uint32_t reserved;
    uint32_t functionType; /* RM_ChannelFunctionType, 0 for any other */
    uint32_t functionNumber;
    uint32_t logicalLinkStatus; /* 1 enabled */
    uint8_t mac[6];
    uint8_t reserved2[2];
    uint32_t lpvid; /* in the modes without one: the outer VLAN id */
    uint32_t minBandwidth;
    uint32_t maxBandwidth; /* both 0: the channel is switched off */
    char name[32];         /* may fill its field */
    uint32_t innerVlanId;  /* in mode VNIC1 */
    uint32_t reserved3[15];
} RM_CHANNEL_ENTRY;

#define CHANNELS_OF_A_PORT 16

typedef struct RM_CHANNEL_PORT_INFO {
    uint32_t parameterMask; /* RM_ChannelParameter. Read: what the mode lets change; written: what to change */
    uint32_t channelCount;
    RM_CHANNEL_ENTRY channels[CHANNELS_OF_A_PORT];
    uint32_t spare;
} RM_CHANNEL_PORT_INFO;

static_assert(sizeof(RM_CHANNEL_CNA_INFO) == 32 && sizeof(RM_CHANNEL_PORT_INFO) == 2124, "travels between hosts");
static_assert(sizeof(RM_CHANNEL_ENTRY) == 132 && offsetof(RM_CHANNEL_ENTRY, innerVlanId) == 68,
              "travels between hosts");

/* ---- Calls. The records are the caller's. 4: no record, 248 and 251: the adapter or the port has no channels. ---- */

RM_API RM_STATUS RM_GetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_CNA_INFO* info);
/* 21: no such mode, 710: a port of the adapter is too slow for channels. */
RM_API RM_STATUS RM_SetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS RM_GetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_PORT_INFO* info);
/* Channel by channel: after a failure some may have changed. */
RM_API RM_STATUS RM_SetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);

/* ---- The same for ports of this host ---- */

RM_API RM_STATUS LRM_GetChannelMgmtCNAInfo(HBA_NAME port, RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS LRM_SetChannelMgmtCNAInfo(HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);
RM_API RM_STATUS LRM_GetChannelMgmtPortInfo(HBA_NAME port, RM_CHANNEL_PORT_INFO* info);
RM_API RM_STATUS LRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);

#endif
