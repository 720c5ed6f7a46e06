// Requests for the channels of a port, and for the channel mode of its adapter. The operating system sees each channel
// as a separate adapter (see RmChannels.h).
#include <algorithm>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

enum Mode : uint32_t { NONE, QEV, VNIC1, VNIC2, VOZ, NPAR, ZJFLEX, ZJQEV };
// Bits for the fields of a channel that can be changed.
enum Change : uint32_t { LINKS = 0x01, LPVID = 0x04, BANDWIDTH = 0x08, PROTOCOL = 0x10, INNER_VLAN = 0x20 };

// ---- Channel mode of the adapter

// Request 0x601: the reply contains the current mode at byte 8, a bitmap of the supported modes at byte 20, and the
// configured mode at byte 24.
static RM_STATUS replyChannelMode(const Function& function, const Request&, Reply& reply)
{
    // The bit of each channel mode in the bitmap of supported modes. The index in this array is the mode.
    constexpr uint32_t BITS[std::size(CHANNEL_MODES)] = {0, 0x01, 0x02, 0x04, 0x08, 0x10, 0, 0x20};
    uint32_t supportedModes = 0;
    for (const std::string& mode :
         service::splitList(function.controller.text("ChannelManagement/SupportedMCTypes"), ','))
        supportedModes |= BITS[parseChannelMode(mode)];
    if (!supportedModes)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const uint32_t current = getCurrentChannelMode(function), configured = getConfiguredChannelMode(function);
    reply.writeNumber(8, current);
    reply.writeNumber(12, current != NONE);
    reply.writeNumber(16, configured != NONE);
    reply.writeNumber(20, supportedModes);
    reply.writeNumber(24, configured);
    return RM_STATUS_OK;
}

// Request 0x602: byte 32 contains 1 if the adapter shall split its ports into channels, or 0 if not. Byte 40 contains
// the channel mode.
static RM_STATUS setChannelMode(const Function& function, const Request& request, Reply&)
{
    const uint32_t enable = request.number(32), mode = request.number(40);
    if (enable > 1 || (enable && (mode == NONE || mode > NPAR)))
        return RM_STATUS_ERROR_PARAM_VALUE;
    if (enable && hasSlowPort(function.controller))
        return RM_STATUS_ERROR_PORT_TOO_SLOW;
    return convertStatus(service::configureChannelMode(function.controller, enable ? CHANNEL_MODES[mode] : "N/A"));
}

// ---- Channels. A list contains a mask of the fields that can be changed, the number of channels, and 132 bytes for
// each channel.

static constexpr size_t CHANNEL_SIZE = 132, MAX_CHANNELS = 16;
// Offsets in the record of a channel.
static constexpr size_t TYPE_OFFSET = 4, FUNCTION_NUMBER_OFFSET = 8, LINK_OFFSET = 12, MAC_OFFSET = 16,
                        LPVID_OFFSET = 24, MIN_BANDWIDTH_OFFSET = 28, MAX_BANDWIDTH_OFFSET = 32, NAME_OFFSET = 36,
                        INNER_VLAN_OFFSET = 68;
// Function types of channels. Messages contain a bitmap with one bit for each type, in this order.
static constexpr const char* TYPES[] = {"NIC", "FCoE", "iSCSI", "NIC+RoCE"};

static std::span<Node* const> getChannels(const Function& function, size_t maxCount = MAX_CHANNELS)
{
    const std::vector<Node*>& channels = function.port.at("ChannelManagement").childrenOfType("Channel");
    return {channels.data(), std::min({channels.size(), maxCount, MAX_CHANNELS})};
}

static uint32_t getChangeableChannelFields(uint32_t mode)
{
    if (mode == QEV || mode == VNIC2 || mode == ZJQEV)
        return LPVID | BANDWIDTH;
    if (mode == VNIC1)
        return INNER_VLAN;
    return mode == NPAR ? BANDWIDTH | PROTOCOL : 0u;
}

// Writes the record of a channel. The content of its two fields for VLAN ids depends on the channel mode:
//
//     channel mode                             LPVID_OFFSET     INNER_VLAN_OFFSET
//     modes in which bandwidths can be set     "LPVID"          0
//     VNIC1                                    "OuterVLANID"    "LPVID"
//     other modes                              "OuterVLANID"    0
static void writePortChannel(Reply& reply, size_t entry, const Node& channel, uint32_t mode)
{
    const bool hasLpvid = getChangeableChannelFields(mode) & BANDWIDTH;
    const HBA_NAME mac = parseMacAsPortName(channel.text("MACAddress"));
    const size_t type = findWordIndex(channel.text("Type"), TYPES);
    const uint32_t typeBit = type < std::size(TYPES) ? 1u << type : 0;  // an unknown type has no bit
    reply.writeNumber(entry + TYPE_OFFSET, typeBit);
    writeNumbers(reply, entry + FUNCTION_NUMBER_OFFSET, channel, {"FunctionNumber"});
    writeFlags(reply, entry + LINK_OFFSET, channel, {"LogicalLinkState"});
    reply.writeBytes(entry + MAC_OFFSET, &mac, sizeof mac);
    writeNumbers(reply, entry + LPVID_OFFSET, channel,
                 {hasLpvid ? "LPVID" : "OuterVLANID", "MinBandwidth", "MaxBandwidth"});
    reply.writeText(entry + NAME_OFFSET, channel.text("vNICName").empty() ? "N/A" : channel.text("vNICName"), 32);
    writeNumbers(reply, entry + INNER_VLAN_OFFSET, channel, {mode == VNIC1 ? "LPVID" : nullptr});
}

// Request 0x603: the reply contains a mask of the changeable fields at byte 8, the number of channels at byte 12, and
// the channels from byte 16 on.
static RM_STATUS listPortChannels(const Function& function, const Request&, Reply& reply)
{
    const uint32_t mode = getConfiguredChannelMode(function);
    const std::span<Node* const> channels = getChannels(function);
    reply.writeNumber(8, getChangeableChannelFields(mode));
    reply.writeCount(12, uint32_t(channels.size()));
    for (size_t i = 0; i < channels.size(); ++i)
        writePortChannel(reply, 16 + CHANNEL_SIZE * i, *channels[i], mode);
    return RM_STATUS_OK;
}

// Returns the offset of a channel in request 0x604.
static size_t getOffsetOfChannelInRequest(size_t channel)
{
    return 32 + CHANNEL_SIZE * channel;
}

// Sets the bandwidths of the channels. Channels with a maximum above 0 are switched on. The others are switched off,
// except in the mode NPAR.
//
// If a test has removed the capability to manage channels, no channel is switched, and all channels must be on.
static RM_STATUS setBandwidths(const Function& function, std::span<Node* const> channels, const Request& request)
{
    const bool canSwitchChannels = !getTestOrders().missingCapabilities.contains(FEATURE_CNA_CHANNEL_MANAGEMENT);
    const bool isNpar = getCurrentChannelMode(function) == NPAR || getConfiguredChannelMode(function) == NPAR;
    std::vector<service::Bandwidth> bandwidths;
    for (const Node* channel : channels) {
        if (!canSwitchChannels && !channel->flag("LogicalLinkState"))
            return REFUSED_BY_ADAPTER;
        const size_t entry = getOffsetOfChannelInRequest(bandwidths.size());
        bandwidths.push_back(
            {request.number(entry + MIN_BANDWIDTH_OFFSET), request.number(entry + MAX_BANDWIDTH_OFFSET)});
    }
    if (const service::StatusCode refused = service::configureBandwidths(function.port, bandwidths))
        return convertStatus(refused);
    if (!canSwitchChannels)
        return RM_STATUS_OK;
    for (Node* channel : channels) {
        const bool isUsed = channel->number("MaxBandwidth");
        if (isUsed || !isNpar)
            channel->set("LogicalLinkState", isUsed ? "Enabled" : "Disabled");
    }
    return RM_STATUS_OK;
}

// `typeBit` contains the new type as a bit. The number of this bit is the index in TYPES.
static void setChannelType(Node& channel, uint32_t typeBit)
{
    constexpr size_t SETTABLE_TYPES = 3;
    for (size_t i = 0; i < SETTABLE_TYPES; ++i)
        if (typeBit == 1u << i)
            channel.set("Type", TYPES[i]);
}

// Sets the inner VLAN id or the LPVID, whichever the request changes. The property "LPVID" stores both kinds of VLAN
// ids. `entry` is the offset of the channel in the request. The adapter refuses numbers that are not VLAN ids.
static RM_STATUS setChannelVlanId(Node& channel, const Request& request, size_t entry, uint32_t changes, uint32_t mode)
{
    const bool hasLpvid = mode != VNIC1 && mode != VOZ;
    const bool changesInnerVlan = changes & INNER_VLAN, changesLpvid = (changes & LPVID) && hasLpvid;
    if ((!changesInnerVlan && !changesLpvid) || !channel.text("Type").starts_with("NIC"))
        return RM_STATUS_OK;
    constexpr uint32_t HIGHEST_VLAN_ID = 4094;
    const uint32_t id = request.number(entry + (changesInnerVlan ? INNER_VLAN_OFFSET : LPVID_OFFSET));
    if (id > HIGHEST_VLAN_ID)
        return REFUSED_BY_ADAPTER;
    channel.setNumber("LPVID", id);
    return RM_STATUS_OK;
}

// Request 0x604 changes the fields whose bits are set, see the enumeration Change.
static RM_STATUS setPortChannelSettings(const Function& function, const Request& request, Reply&)
{
    constexpr size_t CHANGED_FIELDS = 24, CHANNEL_COUNT = 28;  // offsets; the channels follow
    const uint32_t changes = request.number(CHANGED_FIELDS), mode = getConfiguredChannelMode(function);
    const std::span<Node* const> channels = getChannels(function, request.number(CHANNEL_COUNT));
    if (changes & BANDWIDTH)
        if (const RM_STATUS refused = setBandwidths(function, channels, request))
            return refused;
    for (size_t i = 0; i < channels.size(); ++i) {
        Node& channel = *channels[i];
        const size_t entry = getOffsetOfChannelInRequest(i);
        // In the mode NPAR, the protocol of the first and of the fourth channel cannot be changed.
        const bool hasFixedProtocol = mode == NPAR && (i == 0 || i == 3);
        if ((changes & PROTOCOL) && !hasFixedProtocol)
            setChannelType(channel, request.number(entry + TYPE_OFFSET));
        if (changes & LINKS)
            channel.set("LogicalLinkState", request.number(entry + LINK_OFFSET) ? "Enabled" : "Disabled");
        if (const RM_STATUS refused = setChannelVlanId(channel, request, entry, changes, mode))
            return refused;
    }
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {
    {0x601, 8, replyChannelMode},
    {0x602, 8, setChannelMode},
    {0x603, 8, listPortChannels},
    {0x604, 8, setPortChannelSettings},
};

}  // namespace agent
