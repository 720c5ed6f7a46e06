#include "rmapi/cna/channels/MalChannels.h"

#include "common/Log.h"
#include "rmapi/cna/channels/MalProfiles.h"
#include "rmapi/cna/channels/Modes.h"
#include "rmapi/cna/mal/MalActions.h"
#include "rmapi/cna/mal/MalRows.h"
#include "rmapi/cna/mal/TagList.h"

// Runs an action. If the action fails, writes the error text of the management service to the log, even if no traces
// are enabled.
static RM_STATUS runActionAndLogFailure(const MalAction& action, const MalArguments& arguments)
{
    if (action.status())
        return action.status();  // the action was not found, so the service has no error text for it
    const RM_STATUS status = action.run(arguments);
    if (status != RM_STATUS_OK) {
        const MalLastStatus last = readMalLastStatus();
        LogMessage(LogFp, "MAL_SetChannelMgmtCnaInfo: \n");  // the log contains this heading for every action
        LogMessage(LogFp, last.text.c_str());
    }
    return status;
}

// ---- The mode of a controller

static MalNode findChannelManagementNode(int32_t controller)
{
    return MalNode(controller) / "ChannelManagement";
}

// Reads the channel modes of a controller.
RM_STATUS MAL_GetChannelMgmtCnaInfo(int32_t controller, MalChannelMgmtCnaInfo* info)
{
    return readProperties(
        findChannelManagementNode(controller),
        {{MAL_TEXTS, {MEMBERS(info, SupportedMCTypes, CurrentManagementType, ConfiguredManagementType)}}});
}

// Reads the channel modes of a controller that belongs to the Morvane family.
RM_STATUS MAL_GetChannelMgmtCnaInfoMorv(int32_t controller, MalChannelMgmtCnaInfo* info)
{
    // Adapters with FEATURE_MORVANE store the current and the configured channel mode in their profiles. All ports of a
    // profile have the same mode, so the first port is sufficient.
    const auto readMode = [controller](const char* profile, auto& mode) {
        return readProperties(findProfileManagementNode(controller) / profile / "Port0",
                              {{MAL_TEXTS, {{"MCType", mode}}}});
    };
    if (const RM_STATUS failed = readMode(MAL_ACTIVE_PROFILE, info->CurrentManagementType))
        return failed;
    if (const RM_STATUS failed = readMode(MAL_CONFIGURED_PROFILE, info->ConfiguredManagementType))
        return failed;
    return readProperties(findChannelManagementNode(controller), {{MAL_TEXTS, {MEMBERS(info, SupportedMCTypes)}}});
}

RM_STATUS MAL_SetChannelMgmtCnaInfo(int32_t controller, const MalChannelMgmtCnaInfo* info)
{
    const std::string mode = copyFieldText(info->ConfiguredManagementType);
    const bool isOn = mode != CHANNELS_OFF;
    // `controllerWord` is empty if the mode cannot be selected for a controller. The service only accepts exactly this
    // word, but findModeByName() ignores upper and lower case. So compare the texts again.
    const std::string_view selectableWord = findModeByName(mode).controllerWord;
    const bool canBeSelected = !selectableWord.empty() && mode == selectableWord;
    if (isOn && !canBeSelected)
        return RM_STATUS_ERROR_PARAM_VALUE;
    return runActionAndLogFailure(MalAction(findChannelManagementNode(controller), "ConfigureChannelManagement"),
                                  {MAL_ENABLED_DISABLED.wordFor(isOn), passArgumentIf(isOn, mode)});
}

// ---- Channels

RM_STATUS MAL_GetChannelMgmtChannelInfo(int32_t channel, MalChannelInfo* info)
{
    // Each member receives the property that has the same name.
    return readProperties(MalNode(channel),
                          {{MAL_INTEGERS, {MEMBERS(info, LPVID, OuterVLANID, MinBandwidth, MaxBandwidth)}},
                           {MAL_HEX, {MEMBERS(info, FunctionNumber)}},
                           {MAL_TEXTS, {MEMBERS(info, Type, vNICName)}},
                           {MAL_FLAGS, {MEMBERS(info, LogicalLinkState)}},
                           {MAL_MACS, {MEMBERS(info, MACAddress)}}});
}

// Reads the settings of all channels of a port.
RM_STATUS MAL_GetChannelMgmtPortInfo(int32_t port, MalChannelInfo channels[MAL_MAX_CHANNELS])
{
    TagList tags(MAL_EnumerateChannels, port);
    tags.truncate(MAL_MAX_CHANNELS);
    RM_STATUS status = tags.status;
    if (status == RM_STATUS_OK && tags.empty())
        return RM_STATUS_ERROR;
    for (size_t i = 0; status == RM_STATUS_OK && i < tags.size(); ++i)
        status = MAL_GetChannelMgmtChannelInfo(tags[i], &channels[i]);
    return status;
}

RM_STATUS MAL_SetChannelMgmtLogicalLinkState(int32_t channel, uint32_t state)
{
    const auto lowByte = uint8_t(state);  // the function ignores the other bytes, see MalChannels.h
    return writeFlagProperties(MalNode(channel), MAL_ENABLED_DISABLED, {{"LogicalLinkState", lowByte}},
                               MAL_ALWAYS_WRITE);
}

RM_STATUS MAL_SetChannelMgmtLPVID(int32_t channel, int32_t id)
{
    return MalNode(channel).set("LPVID", std::to_string(id));
}

RM_STATUS MAL_SetChannelMgmtPortType(int32_t channel, const char* type)
{
    return MalNode(channel).set("Type", type);
}

// Sets the lowest and the highest bandwidth of a channel, in percent of the port's bandwidth. "ChannelMgmt" only means
// that the function belongs to the management of channels.
RM_STATUS MAL_SetChannelMgmtBandwidth(int32_t channel, int32_t minimum, int32_t maximum)
{
    return runActionAndLogFailure(MalAction(MalNode(channel), "ConfigureQoS"), {minimum, maximum});
}
