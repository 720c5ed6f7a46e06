// Changes the channels of a port: their protocols, bandwidths and VLANs.
#include <algorithm>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/cna/channels/Channels.h"
#include "rmapi/cna/channels/Steps.h"

// ---- The host's interface on a channel

// Returns the name of the network interface with this MAC address. Returns an empty text if the interface is unknown or
// down: then it must not be restarted.
static std::string findActiveInterface(const uint8_t (&mac)[6])
{
    HBA_NAME function{};
    std::ranges::copy(mac, function.wwn);
    const PortAttributeBlock block(buildPortAttributes, function);
    Attribute state{}, name{};
    if (block.status() || !block.find(NicPortText803, name))
        return {};
    if (block.find(PortState, state) && ByteReader(state.value, state.length).u32le() != HBA_PORTSTATE_ONLINE)
        return {};
    return ByteReader(name.value, name.length).text(name.length);
}

static void restartInterface(const uint8_t (&mac)[6])
{
    const std::string name = findActiveInterface(mac);
    if (name.empty() || name.starts_with('-'))  // the programs below would read such a name as an option
        return;
    runProgram({"/sbin/ifdown", name});
    runProgram({"/sbin/ifup", name});
}

// ---- The change

namespace {

struct Channel {
    size_t index;
    int32_t tag;
    const RM_CHANNEL_ENTRY& wanted;
    MalChannelInfo present;  // the settings before the step

    RM_STATUS setLink(MalState state) const { return MAL_SetChannelMgmtLogicalLinkState(tag, state); }
    RM_STATUS setBandwidth(int32_t minimum, int32_t maximum) const
    {
        return MAL_SetChannelMgmtBandwidth(tag, minimum, maximum);
    }
};

// Changes the channels of a port in several steps. Each step changes all channels before the next step begins.
class ChannelChange {
public:
    ChannelChange(const RM_CHANNEL_CNA_INFO& modes, const PortChannels& channels, const RM_CHANNEL_PORT_INFO& wanted)
        : m_current(modes.currentMode), m_configured(modes.configuredMode), m_channels(channels), m_wanted(wanted)
    {
    }

    RM_STATUS apply() const;

private:
    using Step = RM_STATUS (ChannelChange::*)(const Channel& channel) const;

    RM_STATUS runForAllChannels(Step step, bool readsAgain) const;
    // Returns true if the caller wants to change one of these parameters (bits of RM_ChannelParameter).
    bool isRequested(uint32_t parameters) const { return m_wanted.parameterMask & parameters; }

    RM_STATUS writeProtocol(const Channel& channel) const;
    RM_STATUS reduceMinimum(const Channel& channel) const;
    RM_STATUS writeBandwidth(const Channel& channel) const;
    RM_STATUS switchOff(const Channel& channel) const;
    RM_STATUS writeVlan(const Channel& channel) const;
    RM_STATUS writeNicVlan(const Channel& channel) const;

    const int32_t m_current, m_configured;  // values of RM_ChannelMode
    const PortChannels& m_channels;
    const RM_CHANNEL_PORT_INFO& m_wanted;
};

RM_STATUS ChannelChange::apply() const
{
    constexpr struct {
        uint32_t parameters;
        Step step;
        bool readsAgain = true;  // an earlier step may have changed the channels
    } STEPS[] = {{CHANNEL_PROTOCOL, &ChannelChange::writeProtocol, false},
                 {CHANNEL_BANDWIDTH, &ChannelChange::reduceMinimum},
                 {CHANNEL_BANDWIDTH, &ChannelChange::writeBandwidth},
                 {CHANNEL_LPVID | CHANNEL_INNER_VLAN, &ChannelChange::writeVlan}};
    for (const auto& [parameters, step, readsAgain] : STEPS)
        if (isRequested(parameters))
            if (const RM_STATUS failed = runForAllChannels(step, readsAgain))
                return failed;
    return RM_STATUS_OK;
}

RM_STATUS ChannelChange::runForAllChannels(Step step, bool readsAgain) const
{
    for (size_t i = 0; i < std::min<size_t>(m_channels.tags.size(), m_wanted.channelCount); ++i) {
        Channel channel{i, m_channels.tags[i], m_wanted.channels[i], m_channels.infos[i]};
        if (readsAgain)
            if (const RM_STATUS failed = MAL_GetChannelMgmtChannelInfo(channel.tag, &channel.present))
                return failed;
        if (const RM_STATUS failed = (this->*step)(channel))
            return failed;
    }
    return RM_STATUS_OK;
}

RM_STATUS ChannelChange::writeProtocol(const Channel& channel) const
{
    constexpr size_t FIXED_UNDER_NPAR[] = {0, 3};  // in the mode NPAR, these channels keep their protocol
    if (m_configured == CHANNEL_MODE_NPAR && std::ranges::count(FIXED_UNDER_NPAR, channel.index))
        return RM_STATUS_OK;
    for (const Protocol& protocol : protocols())
        if (protocol.channelType == channel.wanted.functionType && *protocol.channelWord)
            return MAL_SetChannelMgmtPortType(channel.tag, protocol.channelWord);
    return RM_STATUS_OK;
}

// Reduces the minimum bandwidth of a channel. The minimums of all channels of a port must not exceed 100 percent
// together. So this step reduces them all, before writeBandwidth() sets the new values. A channel that remains in use
// keeps 1 percent.
RM_STATUS ChannelChange::reduceMinimum(const Channel& channel) const
{
    constexpr int32_t SMALLEST_MINIMUM = 1;
    if (channel.wanted.minBandwidth == 0)
        return channel.setBandwidth(0, channel.present.MaxBandwidth);
    if (channel.present.MinBandwidth > SMALLEST_MINIMUM)
        return channel.setBandwidth(SMALLEST_MINIMUM, channel.present.MaxBandwidth);
    return RM_STATUS_OK;
}

// Enables the link of the channel and sets the new bandwidth. The link is also enabled if its state is unknown.
RM_STATUS ChannelChange::writeBandwidth(const Channel& channel) const
{
    if (channel.wanted.minBandwidth == 0 && channel.wanted.maxBandwidth == 0)
        return switchOff(channel);
    if (channel.present.LogicalLinkState != MAL_ENABLED)
        if (const RM_STATUS failed = channel.setLink(MAL_ENABLED))
            return failed;
    return channel.setBandwidth(int32_t(channel.wanted.minBandwidth), int32_t(channel.wanted.maxBandwidth));
}

// Sets the bandwidth to 0 and disables the link. The adapter accepts a new bandwidth only while the link is enabled, so
// the link may have to be enabled first. In the mode NPAR, a bandwidth of 0 is sufficient.
RM_STATUS ChannelChange::switchOff(const Channel& channel) const
{
    if (channel.present.LogicalLinkState == MAL_DISABLED && channel.present.MaxBandwidth == 0)
        return RM_STATUS_OK;
    if (m_current == CHANNEL_MODE_NPAR || m_configured == CHANNEL_MODE_NPAR)
        return channel.setBandwidth(0, 0);
    if (channel.present.LogicalLinkState != MAL_ENABLED)
        if (const RM_STATUS failed = channel.setLink(MAL_ENABLED))
            return failed;
    const RM_STATUS status = channel.setBandwidth(0, 0);
    return status ? status : channel.setLink(MAL_DISABLED);
}

RM_STATUS ChannelChange::writeVlan(const Channel& channel) const
{
    const RM_FunctionProtocol protocol = findProtocolByChannelType(channel.present.Type).code;
    if (protocol == PROTOCOL_NIC || protocol == PROTOCOL_ROCE)
        return writeNicVlan(channel);
    return channel.present.MinBandwidth ? channel.setLink(MAL_ENABLED) : RM_STATUS_OK;
}

RM_STATUS ChannelChange::writeNicVlan(const Channel& channel) const
{
    const bool inner = isRequested(CHANNEL_INNER_VLAN), outer = isRequested(CHANNEL_LPVID);
    const auto innerId = int32_t(channel.wanted.innerVlanId), outerId = int32_t(channel.wanted.lpvid);
    if (inner || (m_configured != CHANNEL_MODE_VNIC1 && m_configured != CHANNEL_MODE_VOZ))
        if (const RM_STATUS failed = MAL_SetChannelMgmtLPVID(channel.tag, inner ? innerId : outerId))
            return failed;

    const bool differs = (outer && outerId != channel.present.LPVID) || (inner && innerId != channel.present.LPVID);
    if (channel.present.MinBandwidth == 0 || !differs)
        return RM_STATUS_OK;
    // If the current mode of the adapter uses the changed VLAN, the interface of the host must be restarted.
    const bool isUsedNow = m_current == CHANNEL_MODE_VNIC1
                               ? inner
                               : outer && (m_current == CHANNEL_MODE_QEV || m_current == CHANNEL_MODE_VNIC2);
    if (!isUsedNow)
        return channel.setLink(MAL_ENABLED);
    restartInterface(m_channels.infos[channel.index].MACAddress);
    return RM_STATUS_OK;
}

// Reads the channel mode from a profile. All ports of a profile have the same mode, so the first port is sufficient.
RM_STATUS readModeFromProfile(int32_t adapter, const char* profile, int32_t& mode)
{
    trace(TRACE_MAL, "CRM_SetChannelMgmtPortInfo: listing the ports of %s", profile);
    const TagList ports(MAL_EnumeratePMPorts, adapter, profile);
    if (ports.empty())
        return ports.status ? ports.status : RM_STATUS_ERROR_MAL;
    std::string name;
    const RM_STATUS status = readProfileWord(MalNode(ports[0]), "MCType", name);
    mode = findModeAtStart(name).code;
    return status;
}

RM_STATUS readModesFromProfiles(int32_t adapter, RM_CHANNEL_CNA_INFO& modes)
{
    const RM_STATUS status = readModeFromProfile(adapter, MAL_ACTIVE_PROFILE, modes.currentMode);
    return status ? status : readModeFromProfile(adapter, MAL_CONFIGURED_PROFILE, modes.configuredMode);
}

}  // namespace

RM_STATUS CRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    PortWithModes present(port);
    if (present.status)
        return present.status;
    if (hasFeature(port, FEATURE_MORVANE))
        if (const RM_STATUS failed = readModesFromProfiles(present.adapter, present.modes))
            return failed;
    PortChannels channels;
    if (const RM_STATUS failed = channels.read(present.port))
        return failed;
    return ChannelChange(present.modes, channels, *info).apply();
}
