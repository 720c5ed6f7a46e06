#include "rmapi/cna/channels/Channels.h"

#include <strings.h>

#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/FeatureLog.h"
#include "rmapi/cna/channels/Steps.h"
#include "rmapi/cna/mal/MalPort.h"

// ---- The mode of an adapter

static RM_STATUS checkChannelSupport(HBA_NAME port)
{
    uint32_t isSupported = 0;
    if (const RM_STATUS failed = _IntGetHBAFeature(port, FEATURE_CNA_QEV, &isSupported))
        return failed;
    return isSupported ? RM_STATUS_OK : RM_STATUS_ERROR_HW_NOT_SUPPORTED;
}

// Sets `areModesInProfiles` to true if the adapter stores its channel modes in its profiles. Adapters with
// FEATURE_MORVANE do this.
static RM_STATUS readWhetherChannelModesAreInProfiles(HBA_NAME port, bool& areModesInProfiles)
{
    uint32_t value = 0;
    const RM_STATUS status = _IntGetHBAFeature(port, FEATURE_MORVANE, &value);
    areModesInProfiles = value != 0;
    return status;
}

RM_STATUS CRM_GetChannelMgmtCNAInfo(HBA_NAME port, RM_CHANNEL_CNA_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    const PortTags tags(port);
    if (tags.status)
        return tags.status;
    bool areModesInProfiles = false;
    if (const RM_STATUS failed = readWhetherChannelModesAreInProfiles(port, areModesInProfiles))
        return failed;
    if (!areModesInProfiles)
        if (const RM_STATUS failed = checkChannelSupport(port))
            return failed;
    // "Morv" stands for Morvane, the family of adapters that store their modes in their profiles.
    const auto readModes = areModesInProfiles ? MAL_GetChannelMgmtCnaInfoMorv : MAL_GetChannelMgmtCnaInfo;
    MalChannelMgmtCnaInfo modes{};
    if (const RM_STATUS failed = readModes(tags.adapter, &modes))
        return failed;

    *info = {};
    // If an adapter stores its modes in its profiles, the call also succeeds without any supported mode.
    const bool hasNoModes = strncasecmp(modes.SupportedMCTypes, CHANNELS_OFF, strlen(CHANNELS_OFF)) == 0;
    if (!areModesInProfiles && hasNoModes)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    for (const ChannelMode* mode : parseOfferedModes(modes.SupportedMCTypes))
        info->supportedModes |= mode->availableBit;
    info->currentMode = findModeAtStartOf(modes.CurrentManagementType).code;
    info->currentEnabled = info->currentMode != CHANNEL_MODE_NONE;
    info->configuredMode = findModeAtStartOf(modes.ConfiguredManagementType).code;
    info->configuredEnabled = info->configuredMode != CHANNEL_MODE_NONE;
    return RM_STATUS_OK;
}

PortWithModes::PortWithModes(HBA_NAME function) : PortTags(function)
{
    RM_STATUS failed = checkChannelSupport(function);
    if (!failed)
        failed = CRM_GetChannelMgmtCNAInfo(function, &modes);
    if (failed)
        status = failed;
}

// Selects the channel mode that the adapter uses after the next reboot.
RM_STATUS CRM_SetChannelMgmtCNAInfo(HBA_NAME port, const RM_CHANNEL_CNA_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    const PortWithModes portWithModes(port);
    if (portWithModes.status)
        return portWithModes.status;
    if (info->configuredEnabled > 1)
        return RM_STATUS_ERROR_PARAM_VALUE;
    if (info->configuredEnabled)
        if (const RM_STATUS refused = checkPortSpeedsAllowChannels(
                TagList(MAL_EnumerateHbas, portWithModes.adapter, MAL_PORT_CONFIGURATIONS)))
            return refused;
    MalChannelMgmtCnaInfo wanted{};
    copyText(wanted.ConfiguredManagementType,
             info->configuredEnabled ? findModeByCode(info->configuredMode).controllerWord : CHANNELS_OFF);
    return MAL_SetChannelMgmtCnaInfo(portWithModes.adapter, &wanted);
}

// ---- The channels of a port

// Returns true for interfaces with a speed of 1 Gbit/s. They cannot have channels.
static bool isGigabitInterface(const char* type)
{
    // These are numbers that MapInterfaceType() returns.
    constexpr int SFP_1GB = 3, BASET_1000 = 8, BASEX_1000 = 9, SGMII = 10;
    constexpr int GIGABIT_INTERFACES[] = {SFP_1GB, BASET_1000, BASEX_1000, SGMII};
    return std::ranges::count(GIGABIT_INTERFACES, MapInterfaceType(type));
}

static void fillChannelEntry(RM_CHANNEL_ENTRY& entry, const MalChannelInfo& channel, const ChannelMode& mode)
{
    entry.functionType = findProtocolByChannelType(channel.Type).channelType;
    entry.functionNumber = channel.FunctionNumber;
    entry.logicalLinkStatus = channel.LogicalLinkState;
    std::ranges::copy(channel.MACAddress, entry.mac);
    // In the mode VNIC1, a channel has an outer and an inner VLAN id. The property "LPVID" then contains the inner one.
    entry.lpvid = mode.hasLpvid ? channel.LPVID : channel.OuterVLANID;
    entry.innerVlanId = mode.code == CHANNEL_MODE_VNIC1 ? channel.LPVID : 0;
    entry.minBandwidth = channel.MinBandwidth;
    entry.maxBandwidth = channel.MaxBandwidth;
    // The service may return a space in place of a missing name.
    const bool isNamed = channel.vNICName[0] && channel.vNICName[0] != ' ';
    copyText(entry.name, std::string_view(isNamed ? channel.vNICName : "N/A"));
}

// Reads the channels of a port.
RM_STATUS CRM_GetChannelMgmtPortInfo(HBA_NAME port, RM_CHANNEL_PORT_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    const PortWithModes portWithModes(port);
    PortChannels channels;
    if (const RM_STATUS failed = portWithModes.status ? portWithModes.status : channels.read(portWithModes.port))
        return failed;
    MAL_PortProperties properties{};
    MAL_GetGroup_PortDiscoveryAndConfiguration(portWithModes.port, &properties);
    if (isGigabitInterface(properties.InterfaceType))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;

    const ChannelMode& mode = findModeByCode(portWithModes.modes.configuredMode);
    info->parameterMask = mode.changeableParameters;
    info->channelCount = uint32_t(channels.tags.size());
    for (uint32_t i = 0; i < info->channelCount; ++i)
        fillChannelEntry(info->channels[i], channels.infos[i], mode);
    return RM_STATUS_OK;
}
