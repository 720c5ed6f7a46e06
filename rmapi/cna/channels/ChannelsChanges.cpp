// Changing the channels of a port.
#include <algorithm>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/cna/channels/Channels.h"
#include "rmapi/cna/channels/Steps.h"

// ---- The host's interface on a channel

// Empty for one that is down, and is to stay so.
static std::string interfaceInUse(const uint8_t (&mac)[6])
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
    const std::string name = interfaceInUse(mac);
    if (name.empty() || name.starts_with('-'))  // that would be an option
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
    MalChannelInfo now;

    RM_STATUS setLink(MalState state) const { return MAL_SetChannelMgmtLogicalLinkState(tag, state); }
    RM_STATUS setBandwidth(int32_t minimum, int32_t maximum) const
    {
        return MAL_SetChannelMgmtBandwidth(tag, minimum, maximum);
    }
};

// Each step goes over all channels before the next begins.
class ChannelChange {
public:
    ChannelChange(const RM_CHANNEL_CNA_INFO& modes, const PortChannels& channels, const RM_CHANNEL_PORT_INFO& wanted)
        : m_current(modes.currentMode), m_configured(modes.configuredMode), m_channels(channels), m_wanted(wanted)
    {
    }

    RM_STATUS apply() const;

private:
    using Step = RM_STATUS (ChannelChange::*)(const Channel& channel) const;

    RM_STATUS run(Step step, bool readsAnew) const;
    bool asks(uint32_t parameters) const { return m_wanted.parameterMask & parameters; }

    RM_STATUS protocol(const Channel& channel) const;
    RM_STATUS freeBandwidth(const Channel& channel) const;
    RM_STATUS bandwidth(const Channel& channel) const;
    RM_STATUS switchOff(const Channel& channel) const;
    RM_STATUS vlan(const Channel& channel) const;
    RM_STATUS vlanOfNic(const Channel& channel) const;

    const int32_t m_current, m_configured;  // RM_ChannelMode
    const PortChannels& m_channels;
    const RM_CHANNEL_PORT_INFO& m_wanted;
};

RM_STATUS ChannelChange::apply() const
{
    constexpr struct {
        uint32_t parameters;
        Step step;
        bool readsAnew = true;
    } STEPS[] = {{CHANNEL_PROTOCOL, &ChannelChange::protocol, false},
                 {CHANNEL_BANDWIDTH, &ChannelChange::freeBandwidth},
                 {CHANNEL_BANDWIDTH, &ChannelChange::bandwidth},
                 {CHANNEL_LPVID | CHANNEL_INNER_VLAN, &ChannelChange::vlan}};
    for (const auto& [parameters, step, readsAnew] : STEPS)
        if (asks(parameters))
            if (const RM_STATUS failed = run(step, readsAnew))
                return failed;
    return RM_STATUS_OK;
}

RM_STATUS ChannelChange::run(Step step, bool readsAnew) const
{
    for (size_t i = 0; i < std::min<size_t>(m_channels.tags.size(), m_wanted.channelCount); ++i) {
        Channel channel{i, m_channels.tags[i], m_wanted.channels[i], m_channels.infos[i]};
        if (readsAnew)
            if (const RM_STATUS failed = MAL_GetChannelMgmtChannelInfo(channel.tag, &channel.now))
                return failed;
        if (const RM_STATUS failed = (this->*step)(channel))
            return failed;
    }
    return RM_STATUS_OK;
}

RM_STATUS ChannelChange::protocol(const Channel& channel) const
{
    constexpr size_t FIXED_UNDER_NPAR[] = {0, 3};
    if (m_configured == CHANNEL_MODE_NPAR && std::ranges::count(FIXED_UNDER_NPAR, channel.index))
        return RM_STATUS_OK;
    for (const Protocol& protocol : protocols())
        if (protocol.channelType == channel.wanted.functionType && *protocol.channelWord)
            return MAL_SetChannelMgmtPortType(channel.tag, protocol.channelWord);
    return RM_STATUS_OK;
}

// The minimums of a port never give more than all, so what is to be moved has to be given up first. A channel that
// stays in use keeps a little meanwhile.
RM_STATUS ChannelChange::freeBandwidth(const Channel& channel) const
{
    constexpr int32_t A_LITTLE = 1;
    if (channel.wanted.minBandwidth == 0)
        return channel.setBandwidth(0, channel.now.MaxBandwidth);
    if (channel.now.MinBandwidth > A_LITTLE)
        return channel.setBandwidth(A_LITTLE, channel.now.MaxBandwidth);
    return RM_STATUS_OK;
}

// A link whose state could not be read is set all the same, here and in the next.
RM_STATUS ChannelChange::bandwidth(const Channel& channel) const
{
    if (channel.wanted.minBandwidth == 0 && channel.wanted.maxBandwidth == 0)
        return switchOff(channel);
    if (channel.now.LogicalLinkState != MAL_ENABLED)
        if (const RM_STATUS failed = channel.setLink(MAL_ENABLED))
            return failed;
    return channel.setBandwidth(int32_t(channel.wanted.minBandwidth), int32_t(channel.wanted.maxBandwidth));
}

// A bandwidth is only taken while the link is enabled.
RM_STATUS ChannelChange::switchOff(const Channel& channel) const
{
    if (channel.now.LogicalLinkState == MAL_DISABLED && channel.now.MaxBandwidth == 0)
        return RM_STATUS_OK;
    if (m_current == CHANNEL_MODE_NPAR || m_configured == CHANNEL_MODE_NPAR)
        return channel.setBandwidth(0, 0);
    if (channel.now.LogicalLinkState != MAL_ENABLED)
        if (const RM_STATUS failed = channel.setLink(MAL_ENABLED))
            return failed;
    const RM_STATUS status = channel.setBandwidth(0, 0);
    return status ? status : channel.setLink(MAL_DISABLED);
}

RM_STATUS ChannelChange::vlan(const Channel& channel) const
{
    const RM_FunctionProtocol protocol = findProtocolByChannelType(channel.now.Type).code;
    if (protocol == PROTOCOL_NIC || protocol == PROTOCOL_ROCE)
        return vlanOfNic(channel);
    return channel.now.MinBandwidth ? channel.setLink(MAL_ENABLED) : RM_STATUS_OK;
}

RM_STATUS ChannelChange::vlanOfNic(const Channel& channel) const
{
    const bool inner = asks(CHANNEL_INNER_VLAN), outer = asks(CHANNEL_LPVID);
    const auto innerId = int32_t(channel.wanted.innerVlanId), outerId = int32_t(channel.wanted.lpvid);
    if (inner || (m_configured != CHANNEL_MODE_VNIC1 && m_configured != CHANNEL_MODE_VOZ))
        if (const RM_STATUS failed = MAL_SetChannelMgmtLPVID(channel.tag, inner ? innerId : outerId))
            return failed;

    const bool differs = (outer && outerId != channel.now.LPVID) || (inner && innerId != channel.now.LPVID);
    if (channel.now.MinBandwidth == 0 || !differs)
        return RM_STATUS_OK;
    const bool isInForce = m_current == CHANNEL_MODE_VNIC1
                               ? inner
                               : outer && (m_current == CHANNEL_MODE_QEV || m_current == CHANNEL_MODE_VNIC2);
    if (!isInForce)
        return channel.setLink(MAL_ENABLED);
    restartInterface(m_channels.infos[channel.index].MACAddress);
    return RM_STATUS_OK;
}

// The family that keeps its modes in its profiles has them on the first port that each lists.
RM_STATUS readModeOfProfile(int32_t adapter, const char* profile, int32_t& mode)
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

RM_STATUS readModesOfProfiles(int32_t adapter, RM_CHANNEL_CNA_INFO& modes)
{
    const RM_STATUS status = readModeOfProfile(adapter, MAL_ACTIVE_PROFILE, modes.currentMode);
    return status ? status : readModeOfProfile(adapter, MAL_CONFIGURED_PROFILE, modes.configuredMode);
}

}  // namespace

RM_STATUS CRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    ChannelledPort present(port);
    if (present.status)
        return present.status;
    if (hasFeature(port, FEATURE_MORVANE))
        if (const RM_STATUS failed = readModesOfProfiles(present.adapter, present.modes))
            return failed;
    PortChannels channels;
    if (const RM_STATUS failed = channels.read(present.port))
        return failed;
    return ChannelChange(present.modes, channels, *info).apply();
}
