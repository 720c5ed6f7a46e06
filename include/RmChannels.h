/**
 * @file
 * Channels of converged adapters of remote hosts.
 *
 * A channel is one of the PCI functions into which a port of a converged adapter is split. The operating system sees
 * each channel as an adapter of its own: a network card (NIC), an iSCSI adapter or an FCoE adapter. The channels of a
 * port share its link. Each of them has its own MAC address, VLAN and share of the bandwidth.
 *
 * The channel mode of an adapter says how its ports are split, and what can be changed for each channel. All ports of
 * an adapter have the same mode.
 *
 * These functions do not support ports of this host, because the management service for converged adapters does not
 * exist on this platform.
 *
 * # Parameters
 *
 * - `host` is the address of a remote host (see RmHost.h).
 * - `port` is the WWPN of an FCoE port, or the MAC address of a NIC or iSCSI port, as RM_GetAllNodeAddr() lists it.
 *
 * # Common failures
 *
 * - RM_STATUS_ERROR_HW_NOT_SUPPORTED or RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED: the adapter does not support channels.
 * - RM_STATUS_ERROR_MAL: the adapter has refused the request.
 * - RM_STATUS_ERROR_INVALID_ARG: a pointer is null.
 * - The failures that RmHost.h explains.
 */
#ifndef RM_CHANNELS_H
#define RM_CHANNELS_H

#include "RmTypes.h"

/* The channel modes. The comments say what RM_SetChannelMgmtPortInfo() can change for each channel. Some modes allow
 * the same changes. Only the documentation of the adapter says how such modes differ, and which of them you need.
 * RM_GetChannelMgmtCNAInfo() reads which modes an adapter supports. */
enum RM_ChannelMode {
    CHANNEL_MODE_NONE = 0,      /* no channels: the ports are not split */
    CHANNEL_MODE_QEV = 1,       /* channels whose VLAN and bandwidth can be changed */
    CHANNEL_MODE_VNIC1 = 2,     /* channels whose inner VLAN can be changed */
    CHANNEL_MODE_VNIC2 = 3,     /* the same can be changed as in CHANNEL_MODE_QEV */
    CHANNEL_MODE_VOZ = 4,       /* channels whose settings cannot be changed */
    CHANNEL_MODE_NPAR = 5,      /* channels whose function type and bandwidth can be changed */
    CHANNEL_MODE_ZJFLEX = 6,    /* channels whose settings cannot be changed; no function can set this mode */
    CHANNEL_MODE_ZJQEV = 7,     /* like CHANNEL_MODE_QEV, but only RM_SetAdapterPortConfig() can set this mode */
    CHANNEL_MODE_ZJFLEXQBG = 8, /* channels whose settings cannot be changed; no function can set this mode */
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

/* The channel mode of an adapter, now and after the next restart of its host. */
typedef struct RM_CHANNEL_CNA_INFO {
    int32_t currentMode;        /* a value of RM_ChannelMode */
    uint32_t currentEnabled;    /* 1 if the adapter uses channels now */
    uint32_t configuredEnabled; /* 1 if the adapter uses channels after the next restart of its host */
    uint32_t supportedModes;    /* bits of RM_ChannelModeBit */
    int32_t configuredMode;     /* a value of RM_ChannelMode; the mode after the next restart of the host */
    uint32_t reserved[3];
} RM_CHANNEL_CNA_INFO;

/* Bits for the fields of RM_CHANNEL_ENTRY that can be changed.
 *
 * To disable a channel, set both its bandwidths to 0. To enable it, set both above 0, because older agents disable a
 * channel whose minimum is 0. Do not use CHANNEL_LINK_STATE for this, because only older agents support it. */
enum RM_ChannelParameter {
    CHANNEL_LINK_STATE = 0x01, /* logicalLinkStatus */
    CHANNEL_LPVID = 0x04,      /* lpvid; only for NICs: RmFcoe.h and RmIscsiNetwork.h set the VLANs of other channels */
    CHANNEL_BANDWIDTH = 0x08,  /* minBandwidth and maxBandwidth */
    CHANNEL_PROTOCOL = 0x10,   /* functionType; that of the first and of the fourth channel cannot be changed */
    CHANNEL_INNER_VLAN = 0x20, /* innerVlanId; only for NICs */
};

/* What kind of adapter a channel is for the operating system. No function can set CHANNEL_ROCE. */
enum RM_ChannelFunctionType { CHANNEL_NIC = 1, CHANNEL_FCOE = 2, CHANNEL_ISCSI = 4, CHANNEL_ROCE = 8 };

/* A channel. */
typedef struct RM_CHANNEL_ENTRY {
    uint32_t reserved;
    uint32_t functionType;      /* a value of RM_ChannelFunctionType, or 0 for another type */
    uint32_t functionNumber;    /* the number of the PCI function */
    uint32_t logicalLinkStatus; /* 1 if the link is enabled; can remain 1 for a disabled channel in CHANNEL_MODE_NPAR */
    uint8_t mac[6];
    uint8_t reserved2[2];
    /* The VLAN ID of the channel, at most 4094. In CHANNEL_MODE_VNIC1, frames have two VLAN IDs: this is the outer one,
     * and `innerVlanId` the inner one. */
    uint32_t lpvid;
    uint32_t minBandwidth; /* in percent of the port's bandwidth; the sum over all channels is at most 100 */
    uint32_t maxBandwidth; /* in percent of the port's bandwidth; a channel is off if both bandwidths are 0 */
    char name[32];         /* a name of 32 characters has no terminating zero */
    uint32_t innerVlanId;  /* only in mode CHANNEL_MODE_VNIC1 */
    uint32_t reserved3[15];
} RM_CHANNEL_ENTRY;

#define CHANNELS_OF_A_PORT 16

/* The channels of a port. */
typedef struct RM_CHANNEL_PORT_INFO {
    uint32_t parameterMask; /* bits of RM_ChannelParameter: what can be changed, or what to change */
    uint32_t channelCount;
    RM_CHANNEL_ENTRY channels[CHANNELS_OF_A_PORT];
    uint32_t spare;
} RM_CHANNEL_PORT_INFO;

static_assert(sizeof(RM_CHANNEL_CNA_INFO) == 32 && sizeof(RM_CHANNEL_PORT_INFO) == 2124, "travels between hosts");
static_assert(sizeof(RM_CHANNEL_ENTRY) == 132 && offsetof(RM_CHANNEL_ENTRY, innerVlanId) == 68,
              "travels between hosts");

/* ---- Functions ---- */

/**
 * Reads the channel mode of an adapter of a remote host, and the modes that the adapter supports.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param info Receives the present mode, the mode after the next restart of the host, and the modes that can be set.
 * @return RM_STATUS_OK if the mode has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the adapter belongs to this host;
 *         or a common failure (see RmChannels.h).
 */
RM_API RM_STATUS RM_GetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_CNA_INFO* info);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_GetChannelMgmtCNAInfo(HBA_NAME port, RM_CHANNEL_CNA_INFO* info);

/**
 * Changes the channel mode of an adapter of a remote host. The mode says how the ports are split into channels, which
 * the operating system sees as separate adapters. The change takes effect after the next restart of the host.
 *
 * The new mode decides at once which values RM_SetChannelMgmtPortInfo() can change. So undo changes in reverse order.
 * If the ports were not split before, they may have no channels until the restart: then change the channels after it.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port Any port of the adapter, as RM_GetAllNodeAddr() lists it.
 * @param info `configuredEnabled` is 1 to use channels, and 0 to use none. `configuredMode` is the new mode, a value of
 *        RM_ChannelMode. It has no effect if `configuredEnabled` is 0. RM_GetChannelMgmtCNAInfo() reads in
 *        `supportedModes` which modes the adapter has. The other fields are ignored.
 * @return RM_STATUS_OK if the adapter has stored the new mode;
 *         RM_STATUS_ERROR_PARAM_VALUE if the mode is not valid;
 *         RM_STATUS_ERROR_PORT_TOO_SLOW if a port of the adapter is set to a speed below 10 Gbit/s;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the adapter belongs to this host;
 *         or a common failure (see RmChannels.h).
 */
RM_API RM_STATUS RM_SetChannelMgmtCNAInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);

/** Not supported: returns RM_STATUS_ERROR_HW_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_SetChannelMgmtCNAInfo(HBA_NAME port, const RM_CHANNEL_CNA_INFO* info);

/**
 * Lists the channels of a port of a remote host. These are the PCI functions into which the port is split.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param info Receives the channels. `parameterMask` says with bits of RM_ChannelParameter which of their values can be
 *        changed in the configured channel mode, which is the mode after the next restart of the host.
 * @return RM_STATUS_OK if the channels have been read;
 *         RM_STATUS_ERROR if the port has no channels. Some agents return an empty list instead;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmChannels.h).
 */
RM_API RM_STATUS RM_GetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, RM_CHANNEL_PORT_INFO* info);

/** Not supported: returns RM_STATUS_ERROR_HW_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_GetChannelMgmtPortInfo(HBA_NAME port, RM_CHANNEL_PORT_INFO* info);

/**
 * Changes the channels of a port of a remote host. These are the PCI functions into which the port is split.
 *
 * The call interrupts the traffic of channels that it disables or moves to another VLAN, even if the host boots from
 * them. It can take two and a half minutes. After a failure, some of the channels may have changed.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN or MAC address of the port, as RM_GetAllNodeAddr() lists it.
 * @param info Read the record with RM_GetChannelMgmtPortInfo() first, and change values in it. Keep all channels in
 *        their order, because the call ignores `functionNumber`. Then set `parameterMask` to the values that you have
 *        changed, for example CHANNEL_BANDWIDTH (see RM_ChannelParameter). Do not set bits that were not set before:
 *        the adapter may then remove VLANs or change protocols, although the call succeeds.
 * @return RM_STATUS_OK if all channels have been changed. The call ignores function types that cannot be set;
 *         RM_STATUS_ERROR_MAL if the adapter refuses a value;
 *         RM_STATUS_ERROR_HW_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmChannels.h).
 */
RM_API RM_STATUS RM_SetChannelMgmtPortInfo(HBA_NAME host, HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);

/** Not supported: returns RM_STATUS_ERROR_HW_NOT_SUPPORTED for every port of this host. */
RM_API RM_STATUS LRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info);

#endif
