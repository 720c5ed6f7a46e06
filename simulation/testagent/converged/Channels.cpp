// Channels of a function's port, and the mode of its adapter.
#include <algorithm>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

enum Mode : uint32_t { NONE, QEV, VNIC1, VNIC2, VOZ, NPAR, ZJFLEX, ZJQEV };
enum Change : uint32_t { LINKS = 0x01, LPVID = 0x04, BANDWIDTH = 0x08, PROTOCOL = 0x10, INNER_VLAN = 0x20 };

// ---- The mode

// 0x601
static RM_STATUS tellMode(const Function& function, const Request&, Reply& reply)
{
    constexpr uint32_t BITS[std::size(CHANNEL_MODES)] = {0, 0x01, 0x02, 0x04, 0x08, 0x10, 0, 0x20};  // by mode
    uint32_t offered = 0;
    for (const std::string& mode :
         service::splitList(function.controller.text("ChannelManagement/SupportedMCTypes"), ','))
        offered |= BITS[parseChannelMode(mode)];
    if (!offered)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const uint32_t current = channelMode(function, false), configured = channelMode(function, true);
    reply.number(8, current);
    reply.number(12, current != NONE);
    reply.number(16, configured != NONE);
    reply.number(20, offered);
    reply.number(24, configured);
    return RM_STATUS_OK;
}

// 0x602: on or off at byte 32, the mode at 40.
static RM_STATUS setMode(const Function& function, const Request& request, Reply&)
{
    const uint32_t isOn = request.number(32), mode = request.number(40);
    if (isOn > 1 || (isOn && (mode == NONE || mode > NPAR)))
        return RM_STATUS_ERROR_PARAM_VALUE;
    return statusOf(service::configureChannelMode(function.controller, isOn ? CHANNEL_MODES[mode] : "N/A"));
}

// ---- The channels: 132 bytes each, behind the mask and their count

static constexpr size_t ENTRY = 132, MOST = 16;
static constexpr const char* TYPES[] = {"NIC", "FCoE", "iSCSI", "NIC+RoCE"};  // by their bits

static std::span<Node* const> channelsOf(const Function& function, size_t most = MOST)
{
    const std::vector<Node*>& channels = function.port.at("ChannelManagement").childrenOfType("Channel");
    return {channels.data(), std::min({channels.size(), most, MOST})};
}

static uint32_t changesIn(uint32_t mode)
{
    if (mode == QEV || mode == VNIC2 || mode == ZJQEV)
        return LPVID | BANDWIDTH;
    return mode == VNIC1 ? INNER_VLAN : mode == NPAR ? BANDWIDTH | PROTOCOL : 0u;
}

static void putChannel(Reply& reply, size_t entry, const Node& channel, uint32_t mode)
{
    const bool hasLpvid = changesIn(mode) & BANDWIDTH;
    const HBA_NAME mac = parseMac(channel.text("MACAddress"));
    reply.number(entry + 4, (1u << indexOfWord(channel.text("Type"), TYPES)) & 0xF);
    putNumbers(reply, entry + 8, channel, {"FunctionNumber"});
    putFlags(reply, entry + 12, channel, {"LogicalLinkState"});
    reply.bytes(entry + 16, &mac, sizeof mac);
    putNumbers(reply, entry + 24, channel, {hasLpvid ? "LPVID" : "OuterVLANID", "MinBandwidth", "MaxBandwidth"});
    reply.text(entry + 36, channel.text("vNICName").empty() ? "N/A" : channel.text("vNICName"), 32);
    putNumbers(reply, entry + 68, channel, {mode == VNIC1 ? "LPVID" : nullptr});
}

// 0x603
static RM_STATUS listChannels(const Function& function, const Request&, Reply& reply)
{
    const uint32_t mode = channelMode(function, true);
    const std::span<Node* const> channels = channelsOf(function);
    reply.number(8, changesIn(mode));
    reply.count(12, uint32_t(channels.size()));
    for (size_t i = 0; i < channels.size(); ++i)
        putChannel(reply, 16 + ENTRY * i, *channels[i], mode);
    return RM_STATUS_OK;
}

static size_t entryOf(size_t channel)
{
    return 32 + ENTRY * channel;
}

// An agent that lacks the capability changes the bandwidth of enabled channels only, and leaves their links alone.
static RM_STATUS setBandwidths(const Function& function, std::span<Node* const> channels, const Request& request)
{
    const bool managesLinks = !orders().missingCapabilities.contains(FEATURE_CNA_CHANNEL_MANAGEMENT);
    const bool isNpar = channelMode(function, false) == NPAR || channelMode(function, true) == NPAR;
    std::vector<service::Bandwidth> bandwidths;
    for (const Node* channel : channels) {
        if (!managesLinks && !channel->flag("LogicalLinkState"))
            return RM_STATUS_ERROR_MAL;
        const size_t entry = entryOf(bandwidths.size());
        bandwidths.push_back({request.number(entry + 28), request.number(entry + 32)});
    }
    if (const service::StatusCode refused = service::configureBandwidths(function.port, bandwidths))
        return statusOf(refused);
    for (Node* channel : channels)
        if (const bool isUsed = channel->number("MaxBandwidth"); managesLinks && (isUsed || !isNpar))
            channel->set("LogicalLinkState", isUsed ? "Enabled" : "Disabled");
    return RM_STATUS_OK;
}

// 0x604
static RM_STATUS setChannels(const Function& function, const Request& request, Reply&)
{
    const uint32_t changes = request.number(24), mode = channelMode(function, true);
    const std::span<Node* const> channels = channelsOf(function, request.number(28));
    if (changes & BANDWIDTH)
        if (const RM_STATUS refused = setBandwidths(function, channels, request))
            return refused;
    for (size_t i = 0; i < channels.size(); ++i) {
        Node& channel = *channels[i];
        const size_t entry = entryOf(i);
        const bool isAlwaysNic = mode == NPAR && (i == 0 || i == 3);
        for (size_t bit = 0; bit < 3; ++bit)
            if ((changes & PROTOCOL) && !isAlwaysNic && request.number(entry + 4) == 1u << bit)
                channel.set("Type", TYPES[bit]);
        if (changes & LINKS)
            channel.set("LogicalLinkState", request.number(entry + 12) ? "Enabled" : "Disabled");
        const bool takesLpvid = (changes & INNER_VLAN) || ((changes & LPVID) && mode != VNIC1 && mode != VOZ);
        if (takesLpvid && channel.text("Type").starts_with("NIC"))
            channel.setNumber("LPVID", request.number(entry + (changes & INNER_VLAN ? 68 : 24)));
    }
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {
    {0x601, 8, tellMode},
    {0x602, 8, setMode},
    {0x603, 8, listChannels},
    {0x604, 8, setChannels},
};

}  // namespace agent
