/**
 * @file
 * Channels: the PCI functions into which a port of a converged adapter is split. They share the bandwidth of the port.
 *
 * These functions support ports of remote hosts. They fail for every port of this host, because the management service
 * for converged adapters does not exist on this platform.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
#ifndef RM_CHANNELS_H
#define RM_CHANNELS_H

#include "RmTypes.h"

/* The channel mode of an adapter. */
enum RM_ChannelMode {
    CHANNEL_MODE_NONE = 0,
    CHANNEL_MODE_QEV = 1,
    CHANNEL_MODE_VNIC1 = 2,
    CHANNEL_MODE_VNIC2 = 3,
    CHANNEL_MODE_VOZ = 4,
    CHANNEL_MODE_NPAR = 5,
    CHANNEL_MODE_ZJFLEX = 6, /* this mode and the next two are only reported */
    CHANNEL_MODE_ZJQEV = 7,
    CHANNEL_MODE_ZJFLEXQBG = 8,
};

/* Bits for the channel modes that an adapter supports. */
enum RM_ChannelModeBit {
    CHANNEL_OFFERS_QEV = 0x01,
    CHANNEL_OFFERS_VNIC1 = 0x02,
    CHANNEL_OFFERS_VNIC2 = 0x04,
    CHANNEL_OFFERS_VOZ = 0x08,
    CHANNEL_OFFERS_NPAR = 0x10,
    CHANNEL_OFFERS_ZJQEV = 0x20,
};

/* The channel mode of an adapter. A change uses only configuredEnabled and configuredMode. */
typedef struct RM_CHANNEL_CNA_INFO {
    int32_t currentMode; /* a value of RM_ChannelMode */
    uint32_t currentEnabled;
    uint32_t configuredEnabled;
    uint32_t supportedModes; /* bits of RM_ChannelModeBit */
    int32_t configuredMode;  /* the mode after the next reboot */
    uint32_t reserved[3];
} RM_CHANNEL_CNA_INFO;

/* Parameters of channels that can be changed. */
enum RM_ChannelParameter {
    CHANNEL_LINK_STATE = 0x01, /* used only between hosts */
    CHANNEL_LPVID = 0x04,
    CHANNEL_BANDWIDTH = 0x08,
    CHANNEL_PROTOCOL = 0x10,
    CHANNEL_INNER_VLAN = 0x20,
};

enum RM_ChannelFunctionType { CHANNEL_NIC = 1, CHANNEL_FCOE = 2, CHANNEL_ISCSI = 4, CHANNEL_ROCE = 8 };

typedef struct RM_CHANNEL_ENTRY {
    uint32_t reserved;
    uint32_t functionType; /* a value of RM_ChannelFunctionType, or 0 for another type */
    uint32_t functionNumber;
    uint32_t logicalLinkStatus; /* 1 if the link of the channel is enabled */
    uint8_t mac[6];
    uint8_t reserved2[2];
    uint32_t lpvid; /* the VLAN ID (LPVID); in modes without LPVIDs, the outer VLAN ID */
    uint32_t minBandwidth;
    uint32_t maxBandwidth; /* a channel is off if both bandwidths are 0 */
    char name[32];         /* a name of 32 characters has no terminating zero */
    uint32_t innerVlanId;  /* only in mode CHANNEL_MODE_VNIC1 */
    uint32_t reserved3[15];
} RM_CHANNEL_ENTRY;

#define CHANNELS_OF_A_PORT 16

typedef struct RM_CHANNEL_PORT_INFO {
    uint32_t parameterMask; /* bits of RM_ChannelParameter */
    uint32_t channelCount;
    RM_CHANNEL_ENTRY channels[CHANNELS_OF_A_PORT];
    uint32_t spare;
} RM_CHANNEL_PORT_INFO;

static_assert(sizeof(RM_CHANNEL_CNA_INFO) == 32 && sizeof(RM_CHANNEL_PORT_INFO) == 2124, "travels between hosts");
static_assert(sizeof(RM_CHANNEL_ENTRY) == 132 && offsetof(RM_CHANNEL_ENTRY, innerVlanId) == 68,
              "travels between hosts");

/* ---- Functions ---- */

/**
 * Reads the channel mode of an adapter, and the modes that it supports.
 *
 * @return RM_STATUS_OK if the mode has been read;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED or RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support
 *         channels;
 *         RM_STATUS_ERROR_INVALID_ARG if `info` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_CNA_INFO* info);

/** Like RM_GetChannelMgmtCNAInfo(), for a port of this host. */
RM_API RM_STATUS LRM_GetChannelMgmtCNAInfo(HBA_NAME port, RM_CHANNEL_CNA_INFO* info);

/**
 * Changes the channel mode of an adapter. The change takes effect after the next reboot of the host.
 *
 * @param info `configuredEnabled` is 1 to use channels, and 0 to use none. `configuredMode` is the new mode.
 * @return RM_STATUS_OK if the adapter has stored the new mode;
 *         RM_STATUS_ERROR_PARAM_VALUE if the mode is not valid;
 *         RM_STATUS_ERROR_PORT_TOO_SLOW if a port of the adapter is set to a speed below 10 Gbit/s;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED or RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support
 *         channels;
 *         RM_STATUS_ERROR_INVALID_ARG if `info` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);

/** Like RM_SetChannelMgmtCNAInfo(), for a port of this host. */
RM_API RM_STATUS LRM_SetChannelMgmtCNAInfo(HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);

/**
 * Lists the channels of a port.
 *
 * @param info Receives the channels. `parameterMask` tells which parameters the channel mode allows to change.
 * @return RM_STATUS_OK if the channels have been read;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED or RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support
 *         channels;
 *         RM_STATUS_ERROR_INVALID_ARG if `info` is null;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_PORT_INFO* info);

/** Like RM_GetChannelMgmtPortInfo(), for a port of this host. */
RM_API RM_STATUS LRM_GetChannelMgmtPortInfo(HBA_NAME port, RM_CHANNEL_PORT_INFO* info);

/**
 * Changes the channels of a port. The call can take up to a minute.
 *
 * If the call fails, it may have changed some of the channels. If a channel gets another VLAN, its host may restart the
 * network interface on this channel.
 *
 * @param info The new values. `parameterMask` tells which parameters to change, with bits of RM_ChannelParameter.
 * @return RM_STATUS_OK if all channels have been changed;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED or RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support
 *         channels;
 *         RM_STATUS_ERROR_INVALID_ARG if `info` is null;
 *         another status code if the adapter refuses a value;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);

/** Like RM_SetChannelMgmtPortInfo(), for a port of this host. */
RM_API RM_STATUS LRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);

#endif
