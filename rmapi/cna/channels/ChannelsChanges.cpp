// Changes the channels of a port: their protocols, bandwidths and VLANs.
#include <algorithm>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/cna/channels/Channels.h"
#include "rmapi/cna/channels/Steps.h"

// ---- The network interface that the host has on a channel

// Finds the network interface with this MAC address. Ignores an interface that is down, because a restart would bring
// it up.
static std::string findActiveInterface(const uint8_t (&mac)[6])
{
    HBA_NAME function{};  // the name of a NIC function begins with its MAC address
    std::ranges::copy(mac, function.wwn);
    const PortAttributeBlock block(buildPortAttributes, function);
    Attribute state{}, name{};
    if (block.status() || !block.find(/* name of the interface */ NicPortText803, name))
        return {};
    // An interface without a state counts as up.
    if (block.find(PortState, state) && ByteReader(state.value, state.length).u32le() != HBA_PORTSTATE_ONLINE)
        return {};
    return ByteReader(name.value, name.length).text(name.length);
}

static void restartInterface(const uint8_t (&mac)[6])
{
    const std::string name = findActiveInterface(mac);
    const bool looksLikeOption = name.starts_with('-');  // ifdown and ifup would not treat it as a name
    if (name.empty() || looksLikeOption)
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
    MalChannelInfo present;  // the settings that the channel has before the current step

    RM_STATUS setLink(MalState state) const { return MAL_SetChannelMgmtLogicalLinkState(tag, state); }
    RM_STATUS setBandwidth(int32_t minimum, int32_t maximum) const
    {
        return MAL_SetChannelMgmtBandwidth(tag, minimum, maximum);
    }
    // A channel counts as unused if no bandwidth is reserved for it.
    bool isInUse() const { return present.MinBandwidth != 0; }
};

// Changes the channels of a port in several steps. A step changes one kind of settings of all channels.
class ChannelChange {
public:
    ChannelChange(const RM_CHANNEL_CNA_INFO& modes, const PortChannels& channels, const RM_CHANNEL_PORT_INFO& wanted)
        : m_currentMode(modes.currentMode),
          m_configuredMode(modes.configuredMode),
          m_channels(channels),
          m_wanted(wanted)
    {
    }

    RM_STATUS applyToAllChannels() const;

private:
    using Step = RM_STATUS (ChannelChange::*)(const Channel& channel) const;

    RM_STATUS runForAllChannels(Step step, bool refreshFirst) const;
    // Returns true if the caller wants to change one of these parameters (bits of RM_ChannelParameter).
    bool isChangeRequested(uint32_t parameters) const { return m_wanted.parameterMask & parameters; }

    RM_STATUS writeProtocol(const Channel& channel) const;
    RM_STATUS reduceMinimumBandwidth(const Channel& channel) const;
    RM_STATUS writeBandwidthAndLinkState(const Channel& channel) const;
    RM_STATUS switchChannelOff(const Channel& channel) const;
    RM_STATUS writeAndActivateVlanId(const Channel& channel) const;
    RM_STATUS writeNicVlanId(const Channel& channel) const;
    bool isNewVlanId(const Channel& channel) const;
    RM_STATUS makeHostUseNewVlanId(const Channel& channel) const;

    const int32_t m_currentMode;     // an RM_ChannelMode
    const int32_t m_configuredMode;  // the RM_ChannelMode that the adapter will have after the next reboot
    const PortChannels& m_channels;
    const RM_CHANNEL_PORT_INFO& m_wanted;
};

RM_STATUS ChannelChange::applyToAllChannels() const
{
    constexpr struct {
        uint32_t parameters;  // the step is only necessary if the caller wants to change one of these parameters
        Step step;
        bool refreshFirst = true;  // read the settings of the channels again, because an earlier step may change them
    } STEPS[] = {{CHANNEL_PROTOCOL, &ChannelChange::writeProtocol, false},
                 {CHANNEL_BANDWIDTH, &ChannelChange::reduceMinimumBandwidth},
                 {CHANNEL_BANDWIDTH, &ChannelChange::writeBandwidthAndLinkState},
                 {CHANNEL_LPVID | CHANNEL_INNER_VLAN, &ChannelChange::writeAndActivateVlanId}};
    for (const auto& [parameters, step, refreshFirst] : STEPS)
        if (isChangeRequested(parameters))
            if (const RM_STATUS failed = runForAllChannels(step, refreshFirst))
                return failed;
    return RM_STATUS_OK;
}

RM_STATUS ChannelChange::runForAllChannels(Step step, bool refreshFirst) const
{
    for (size_t i = 0; i < std::min<size_t>(m_channels.tags.size(), m_wanted.channelCount); ++i) {
        Channel channel{i, m_channels.tags[i], m_wanted.channels[i], m_channels.infos[i]};
        if (refreshFirst)
            if (const RM_STATUS failed = MAL_GetChannelMgmtChannelInfo(channel.tag, &channel.present))
                return failed;
        if (const RM_STATUS failed = (this->*step)(channel))
            return failed;
    }
    return RM_STATUS_OK;
}

RM_STATUS ChannelChange::writeProtocol(const Channel& channel) const
{
    constexpr size_t FIXED_UNDER_NPAR[] = {0, 3};  // the protocol of these channels cannot change in the mode NPAR
    if (m_configuredMode == CHANNEL_MODE_NPAR && std::ranges::count(FIXED_UNDER_NPAR, channel.index))
        return RM_STATUS_OK;
    // RoCE has no `channelWord`, because it cannot be selected for a channel. If the caller wants RoCE, the channel
    // keeps its present protocol.
    for (const Protocol& protocol : protocols())
        if (protocol.channelType == channel.wanted.functionType && *protocol.channelWord)
            return MAL_SetChannelMgmtPortType(channel.tag, protocol.channelWord);
    return RM_STATUS_OK;
}

// Reduces the minimum bandwidth of a channel before any channel receives its new minimum. Otherwise the sum of old and
// new minimums could exceed 100 percent, which the adapter refuses.
RM_STATUS ChannelChange::reduceMinimumBandwidth(const Channel& channel) const
{
    constexpr int32_t SMALLEST_MINIMUM = 1;
    if (channel.wanted.minBandwidth == 0)
        return channel.setBandwidth(0, channel.present.MaxBandwidth);
    if (channel.present.MinBandwidth > SMALLEST_MINIMUM)
        return channel.setBandwidth(SMALLEST_MINIMUM, channel.present.MaxBandwidth);
    return RM_STATUS_OK;
}

// Enables the link of the channel and sets the new bandwidth, or switches the channel off if the new bandwidth is 0.
RM_STATUS ChannelChange::writeBandwidthAndLinkState(const Channel& channel) const
{
    if (channel.wanted.minBandwidth == 0 && channel.wanted.maxBandwidth == 0)
        return switchChannelOff(channel);
    if (channel.present.LogicalLinkState != MAL_ENABLED)  // disabled, or MAL_STATE_UNKNOWN
        if (const RM_STATUS failed = channel.setLink(MAL_ENABLED))
            return failed;
    return channel.setBandwidth(int32_t(channel.wanted.minBandwidth), int32_t(channel.wanted.maxBandwidth));
}

// Sets the bandwidth to 0, which the adapter accepts only while the link is enabled. Then disables the link, which is
// not necessary in the mode NPAR.
RM_STATUS ChannelChange::switchChannelOff(const Channel& channel) const
{
    if (channel.present.LogicalLinkState == MAL_DISABLED && channel.present.MaxBandwidth == 0)
        return RM_STATUS_OK;
    if (m_currentMode == CHANNEL_MODE_NPAR || m_configuredMode == CHANNEL_MODE_NPAR)
        return channel.setBandwidth(0, 0);
    if (channel.present.LogicalLinkState != MAL_ENABLED)
        if (const RM_STATUS failed = channel.setLink(MAL_ENABLED))
            return failed;
    const RM_STATUS status = channel.setBandwidth(0, 0);
    return status ? status : channel.setLink(MAL_DISABLED);
}

RM_STATUS ChannelChange::writeAndActivateVlanId(const Channel& channel) const
{
    const RM_FunctionProtocol protocol = findProtocolByChannelType(channel.present.Type).code;
    const bool isNic = protocol == PROTOCOL_NIC || protocol == PROTOCOL_ROCE;
    // The VLAN of a storage function cannot be changed. So only enable the link if the channel is in use.
    if (!isNic)
        return channel.isInUse() ? channel.setLink(MAL_ENABLED) : RM_STATUS_OK;
    if (const RM_STATUS failed = writeNicVlanId(channel))
        return failed;
    return channel.isInUse() && isNewVlanId(channel) ? makeHostUseNewVlanId(channel) : RM_STATUS_OK;
}

// Writes the inner VLAN id or the LPVID of a NIC channel. The service has only one property for both ids.
RM_STATUS ChannelChange::writeNicVlanId(const Channel& channel) const
{
    if (isChangeRequested(CHANNEL_INNER_VLAN))
        return MAL_SetChannelMgmtLPVID(channel.tag, int32_t(channel.wanted.innerVlanId));
    const bool modeHasLpvid = m_configuredMode != CHANNEL_MODE_VNIC1 && m_configuredMode != CHANNEL_MODE_VOZ;
    return modeHasLpvid ? MAL_SetChannelMgmtLPVID(channel.tag, int32_t(channel.wanted.lpvid)) : RM_STATUS_OK;
}

// Returns true if the caller wants another id than the channel had before this step.
bool ChannelChange::isNewVlanId(const Channel& channel) const
{
    const int32_t presentId = channel.present.LPVID;  // the inner VLAN id or the LPVID
    return (isChangeRequested(CHANNEL_LPVID) && int32_t(channel.wanted.lpvid) != presentId) ||
           (isChangeRequested(CHANNEL_INNER_VLAN) && int32_t(channel.wanted.innerVlanId) != presentId);
}

// Makes the host use the new id. The host must restart its network interface only if the current mode has this kind of
// id.
RM_STATUS ChannelChange::makeHostUseNewVlanId(const Channel& channel) const
{
    const bool isInnerIdActive = m_currentMode == CHANNEL_MODE_VNIC1;
    const bool isLpvidActive = m_currentMode == CHANNEL_MODE_QEV || m_currentMode == CHANNEL_MODE_VNIC2;
    const bool needsRestart = (isChangeRequested(CHANNEL_INNER_VLAN) && isInnerIdActive) ||
                              (isChangeRequested(CHANNEL_LPVID) && isLpvidActive);
    if (!needsRestart)
        return channel.setLink(MAL_ENABLED);
    restartInterface(m_channels.infos[channel.index].MACAddress);
    return RM_STATUS_OK;
}

// Reads the channel mode of a profile from its first port, because all ports of a profile have the same mode.
RM_STATUS readChannelModeFromProfile(int32_t adapter, const char* profile, int32_t& mode)
{
    trace(TRACE_MAL, "CRM_SetChannelMgmtPortInfo: listing the ports of %s", profile);
    const TagList ports(MAL_EnumeratePMPorts, adapter, profile);
    if (ports.empty())
        return ports.status ? ports.status : RM_STATUS_ERROR_MAL;
    std::string name;  // begins with the name of the mode; other text can follow
    const RM_STATUS status = readProfileText(MalNode(ports[0]), "MCType", name);
    mode = findModeAtStartOf(name).code;
    return status;
}

RM_STATUS readChannelModesFromProfiles(int32_t adapter, RM_CHANNEL_CNA_INFO& modes)
{
    const RM_STATUS status = readChannelModeFromProfile(adapter, MAL_ACTIVE_PROFILE, modes.currentMode);
    return status ? status : readChannelModeFromProfile(adapter, MAL_CONFIGURED_PROFILE, modes.configuredMode);
}

}  // namespace

RM_STATUS CRM_SetChannelMgmtPortInfo(HBA_NAME port, const RM_CHANNEL_PORT_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    PortWithModes portWithModes(port);
    if (portWithModes.status)
        return portWithModes.status;
    // Adapters with FEATURE_MORVANE store their modes in their profiles. These modes replace those that PortWithModes
    // has read.
    if (hasFeature(port, FEATURE_MORVANE))
        if (const RM_STATUS failed = readChannelModesFromProfiles(portWithModes.adapter, portWithModes.modes))
            return failed;
    PortChannels channels;
    if (const RM_STATUS failed = channels.read(portWithModes.port))
        return failed;
    return ChannelChange(portWithModes.modes, channels, *info).applyToAllChannels();
}
