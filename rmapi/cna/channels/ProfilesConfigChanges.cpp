// Writing the configured profile, and how many functions an adapter shows (ARI). Each can need the other: fewer
// functions need a profile without those that go, and leaving NPAR brings the default number back.
#include <algorithm>
#include <utility>

#include "common/Log.h"
#include "rmapi/cna/channels/Profiles.h"
#include "rmapi/cna/channels/Steps.h"
#include "rmapi/cna/mal/MalActions.h"

static constexpr int32_t LEFT_ALONE = -1, DEFAULT_COUNT = -1;
static constexpr uint32_t FUNCTIONS_WITHOUT_ARI = 8;

static std::span<RM_FUNCTION_CONFIG> functionsOf(RM_PORT_CONFIG& port)
{
    return {port.funcConfig.Function, std::min<size_t>(port.functionCount, ADAPTER_CONFIG_MAX_FUNCTIONS)};
}

// ---- Single properties

// Some adapters refuse to take what they have.
template <typename Holds>
static RM_STATUS writeUnlessHeld(const MalNode& node, const char* name, const std::string& text, Holds holds)
{
    const MalNode property = node.find(name, MAL_PROPERTY);
    const RM_STATUS status = node.set(property, text);
    return status && !property.status() && holds() ? RM_STATUS_OK : status;
}

static RM_STATUS writeProfileId(const MalNode& profile, int32_t id)
{
    if (profile.status() || id == LEFT_ALONE)
        return profile.status();
    return writeUnlessHeld(profile, "ProfileID", std::to_string(id), [&] {
        int32_t held = 0;
        return readNumber(profile, "ProfileID", held) == RM_STATUS_OK && held == id;
    });
}

static RM_STATUS writeProtocol(const MalNode& function, int32_t protocol)
{
    return writeUnlessHeld(function, "Protocol", findProtocolByCode(uint32_t(protocol)).profileWord, [&] {
        std::string name;
        bool isOff = false;
        if (readProfileWord(function, "Protocol", name) || readAndCompareWord(function, "State", "Disabled", isOff))
            return false;
        return protocol == int32_t(isOff ? PROTOCOL_NONE : parseProtocol(name));
    });
}

static RM_STATUS writeMode(const MalNode& port, int32_t mode)
{
    constexpr int32_t MODE_NOT_OFFERED = 294;
    if (mode == LEFT_ALONE)
        return RM_STATUS_OK;
    const MalNode property = port.find("MCType", MAL_PROPERTY);
    if (property.status() || port.set(property, findModeByCode(mode).profileWord) == RM_STATUS_OK)
        return property.status();
    const MalLastStatus last = readMalLastStatus();
    if (last.fetchStatus != MAL_SUCCESS)
        return last.fetchStatus;
    return last.hasCode(MODE_NOT_OFFERED) ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR_MAL;
}

// ---- The profile

// An adapter cannot have both RoCE and virtual functions.
static RM_STATUS writeFunction(const MalNode& node, RM_FUNCTION_CONFIG& function, bool withRoce)
{
    if (function.protocol == LEFT_ALONE)
        return RM_STATUS_OK;
    if (const RM_STATUS failed = writeProtocol(node, function.protocol))
        return failed;
    if (withRoce) {
        trace(TRACE_MAL, "CRM_SetAdapterPortConfig: RoCE profile, SR-IOV disabled on function %d",
              function.functionNumber);
        function.flags &= ~SRIOV_Enabled;
    }
    return node.set("SRIOVState", MAL_ENABLED_DISABLED.wordFor(function.flags & SRIOV_Enabled));
}

static RM_STATUS writePort(int32_t tag, RM_PORT_CONFIG& port, bool withRoce)
{
    if (const RM_STATUS failed = writeMode(MalNode(tag), port.mcType))
        return failed;
    TagList functions(MAL_EnumeratePMPortFunctions, tag);
    functions.truncate(ADAPTER_CONFIG_MAX_FUNCTIONS);
    RM_STATUS status = functions.status;
    for (size_t i = 0; status == RM_STATUS_OK && i < functions.size(); ++i)
        status = writeFunction(MalNode(functions[i]), port.funcConfig.Function[i], withRoce);
    return status;
}

static bool hasRoce(RM_PORT_CONFIG& port)
{
    return std::ranges::count(functionsOf(port), int32_t{PROTOCOL_ROCE}, &RM_FUNCTION_CONFIG::protocol);
}

// Those of the configured profile that the API has room for.
static TagList profilePortsOf(int32_t adapter)
{
    TagList tags(MAL_EnumeratePMPorts, adapter, MAL_CONFIGURED_PROFILE);
    if (tags.empty() && !tags.status)
        tags.status = RM_STATUS_ERROR_MAL;
    tags.truncate(ADAPTER_CONFIG_MAX_PORTS);
    return tags;
}

static RM_STATUS readMode(int32_t adapter, RM_ChannelMode& mode)
{
    const TagList tags = profilePortsOf(adapter);
    if (tags.status)
        return tags.status;
    std::string name;
    const RM_STATUS status = MalNode(tags[0]).get("MCType", name);
    mode = findModeAtStart(name).code;
    return status;
}

static RM_STATUS writePorts(int32_t adapter, RM_PROFILE_CONFIG& profile)
{
    const TagList tags = profilePortsOf(adapter);
    if (tags.status)
        return tags.status;
    const std::span ports(profile.PortList.Port, tags.size());
    const bool withRoce = std::ranges::any_of(ports, hasRoce);
    for (size_t i = 0; i < ports.size(); ++i)
        if (const RM_STATUS failed = writePort(tags[i], ports[i], withRoce))
            return failed;
    return RM_STATUS_OK;
}

// Where an adapter has its own form of QEV, that is the one meant.
static RM_STATUS checkMode(int32_t adapter, int32_t& mode)
{
    const TagList nodes(MAL_EnumerateHbas, adapter, MAL_PORT_CONFIGURATIONS);
    MalChannelMgmtCnaInfo modes{};
    if (const RM_STATUS failed = nodes.status ? nodes.status : MAL_GetChannelMgmtCnaInfo(adapter, &modes))
        return failed;
    if (mode == CHANNEL_MODE_QEV &&
        std::ranges::count(parseOfferedModes(modes.SupportedMCTypes), CHANNEL_MODE_ZJQEV, &ChannelMode::code))
        mode = CHANNEL_MODE_ZJQEV;
    return mode > CHANNEL_MODE_NONE ? checkSpeedsForChannels(nodes) : RM_STATUS_OK;
}

RM_STATUS CRM_SetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config)
{
    if (!config)
        return RM_STATUS_ERROR_INVALID_ARG;
    RM_PROFILE_CONFIG& profile = config->Configured;
    int32_t& mode = profile.PortList.Port[0].mcType;
    const PortTags tags(port);
    if (const RM_STATUS failed = tags.status ? tags.status : checkMode(tags.adapter, mode))
        return failed;
    RM_ChannelMode formerMode = CHANNEL_MODE_NONE;
    if (mode == CHANNEL_MODE_NONE && profile.flags & PROFILE_MAX_FUNCTIONS)
        if (const RM_STATUS failed = readMode(tags.adapter, formerMode))
            return failed;
    if (const RM_STATUS failed = writeProfileId(findConfiguredProfileNode(tags.adapter), profile.profileId))
        return failed;
    if (const RM_STATUS failed = writePorts(tags.adapter, profile))
        return failed;
    if (const RM_STATUS failed = MAL_PM_SaveProfile(tags.adapter))
        return failed;
    return formerMode == CHANNEL_MODE_NPAR ? CRM_SetAriFuncs(port, DEFAULT_COUNT) : RM_STATUS_OK;
}

// ---- The number of functions

static RM_STATUS isCountSettable(const MalNode& profile, bool& settable)
{
    return readAndCompareWord(profile, "SettableMaxFunctionNumber", "Yes", settable);
}

RM_STATUS CRM_SetAdapterPortConfigDefaults(HBA_NAME port)
{
    const PortTags tags(port);
    if (const RM_STATUS failed = tags.status ? tags.status : MAL_PM_SetFactoryDefaults(tags.adapter))
        return failed;
    bool settable = false;
    if (const RM_STATUS status = isCountSettable(findConfiguredProfileNode(tags.adapter), settable); status || !settable)
        return status;
    const RM_STATUS status = MAL_SetMaxFunctionNumber(tags.adapter, DEFAULT_COUNT);
    trace(TRACE_ENTRY, "%s: MAL_SetMaxFunctionNumber returned %d", __func__, status);
    return status;
}

static RM_STATUS disableFunctionsOfAri(HBA_NAME port)
{
    RM_ADAPTER_CONFIG_INFO config{};
    if (const RM_STATUS failed = CRM_GetAdapterPortConfig(port, &config))
        return failed;
    bool changed = false;
    for (RM_PORT_CONFIG& each : config.Configured.PortList.Port)
        for (RM_FUNCTION_CONFIG& function : functionsOf(each))
            if (function.functionNumber >= FUNCTIONS_WITHOUT_ARI)
                changed |= std::exchange(function.protocol, PROTOCOL_NONE) != PROTOCOL_NONE;
    return changed ? CRM_SetAdapterPortConfig(port, &config) : RM_STATUS_OK;
}

RM_STATUS CRM_SetAriFuncs(HBA_NAME port, int32_t count)
{
    trace(TRACE_DETAIL, "%s: count = %d", __func__, count);
    const PortTags tags(port);
    if (tags.status)
        return tags.status;
    const MalNode profile = findConfiguredProfileNode(tags.adapter);
    bool settable = false;
    if (const RM_STATUS status = isCountSettable(profile, settable); status || !settable)
        return status ? status : RM_STATUS_ERROR_NOT_SUPPORTED;

    const bool isDefault = count == DEFAULT_COUNT;
    const uint32_t wanted = isDefault ? FUNCTIONS_WITHOUT_ARI : uint32_t(count), highest = wanted - 1;
    int32_t highestPossible = 0, highestNow = 0;
    if (const RM_STATUS failed = readNumber(profile, "IPLMaxFunctionNumber", highestPossible))
        return failed;
    if (!isDefault && highest > uint32_t(highestPossible))
        return RM_STATUS_ERROR_INVALID_ARG;
    if (const RM_STATUS status = readNumber(profile, "MaxFunctionNumber", highestNow);
        status || highest == uint32_t(highestNow))
        return status;

    if (wanted == FUNCTIONS_WITHOUT_ARI) {
        if (const RM_STATUS failed = disableFunctionsOfAri(port))
            return failed;
    } else if (highest != uint32_t(highestPossible)) {
        return RM_STATUS_ERROR_INVALID_ARG;
    }
    return MAL_SetMaxFunctionNumber(tags.adapter, isDefault ? DEFAULT_COUNT : int32_t(highest));
}
