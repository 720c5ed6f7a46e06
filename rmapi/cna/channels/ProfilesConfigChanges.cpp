// Writes the configured profile of an adapter, and sets its number of PCI functions: 8, or more with ARI (alternative
// routing-ID interpretation).
//
// Each of these changes can require the other:
// - Before the number is reduced, the profile must disable the surplus functions.
// - If a new profile ends the mode NPAR, the adapter gets its default number again.
#include <algorithm>
#include <utility>

#include "common/Log.h"
#include "rmapi/cna/channels/Profiles.h"
#include "rmapi/cna/channels/Steps.h"
#include "rmapi/cna/mal/MalActions.h"

static constexpr int32_t KEEP_VALUE = -1;     // a member with this value is not written
static constexpr int32_t DEFAULT_COUNT = -1;  // selects the default number of functions
static constexpr uint32_t FUNCTIONS_WITHOUT_ARI = 8;

static std::span<RM_FUNCTION_CONFIG> functionsOf(RM_PORT_CONFIG& port)
{
    return {port.funcConfig.Function, std::min<size_t>(port.functionCount, ADAPTER_CONFIG_MAX_FUNCTIONS)};
}

// ---- Single properties

// Writes a property. Some adapters refuse the write if the property already has the new value. So if a write is
// refused, this function calls `hasNewValue`, and returns RM_STATUS_OK if `hasNewValue` returns true.
template <typename HasNewValue>
static RM_STATUS writePropertyOrCheckItHasValue(const MalNode& node, const char* name, const std::string& text,
                                                HasNewValue hasNewValue)
{
    const MalNode property = node.find(name, MAL_PROPERTY);
    const RM_STATUS status = node.set(property, text);
    const bool isRefused = status && !property.status();
    return isRefused && hasNewValue() ? RM_STATUS_OK : status;
}

static RM_STATUS writeProfileId(const MalNode& profile, int32_t id)
{
    if (profile.status() || id == KEEP_VALUE)
        return profile.status();
    // If the adapter refuses the write, writePropertyOrCheckItHasValue() calls this lambda. The refusal is no failure
    // if the profile already has the id.
    const auto hasNewId = [&] {
        int32_t present = 0;
        return readNumberProperty(profile, "ProfileID", present) == RM_STATUS_OK && present == id;
    };
    return writePropertyOrCheckItHasValue(profile, "ProfileID", std::to_string(id), hasNewId);
}

static RM_STATUS writeProtocol(const MalNode& function, int32_t protocol)
{
    // If the adapter refuses the write, writePropertyOrCheckItHasValue() calls this lambda. The refusal is no failure
    // if the PCI function already has the protocol.
    const auto hasNewProtocol = [&] {
        std::string name;
        bool isDisabled = false;
        if (readProfileText(function, "Protocol", name) ||
            readAndCompareProfileText(function, "State", "Disabled", isDisabled))
            return false;
        return protocol == int32_t(isDisabled ? PROTOCOL_NONE : parseProtocolIgnoringCase(name));
    };
    return writePropertyOrCheckItHasValue(function, "Protocol", findProtocolByCode(uint32_t(protocol)).profileWord,
                                          hasNewProtocol);
}

static RM_STATUS writeChannelMode(const MalNode& port, int32_t mode)
{
    constexpr int32_t MODE_NOT_OFFERED = 294;  // the service records this code if the adapter lacks the mode
    if (mode == KEEP_VALUE)
        return RM_STATUS_OK;
    const MalNode property = port.find("MCType", MAL_PROPERTY);
    if (property.status())
        return property.status();
    if (port.set(property, findModeByCode(mode).profileWord) == RM_STATUS_OK)
        return RM_STATUS_OK;
    const MalLastStatus last = readMalLastStatus();
    if (last.fetchStatus != MAL_SUCCESS)
        return last.fetchStatus;
    return last.hasCode(MODE_NOT_OFFERED) ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR_MAL;
}

// ---- The profile

// Writes the protocol and the SR-IOV setting of a function. An adapter cannot use SR-IOV if any of its functions uses
// RoCE.
static RM_STATUS writeFunctionProtocolAndSriov(const MalNode& node, RM_FUNCTION_CONFIG& function, bool hasRoceFunction)
{
    if (function.protocol == KEEP_VALUE)
        return RM_STATUS_OK;
    if (const RM_STATUS failed = writeProtocol(node, function.protocol))
        return failed;
    if (hasRoceFunction) {
        trace(TRACE_MAL, "CRM_SetAdapterPortConfig: RoCE profile, SR-IOV disabled on function %d",
              function.functionNumber);
        function.flags &= ~SRIOV_Enabled;
    }
    return node.set("SRIOVState", MAL_ENABLED_DISABLED.wordFor(function.flags & SRIOV_Enabled));
}

static RM_STATUS writeChannelModeAndFunctions(int32_t tag, RM_PORT_CONFIG& port, bool hasRoceFunction)
{
    if (const RM_STATUS failed = writeChannelMode(MalNode(tag), port.mcType))
        return failed;
    TagList functions(MAL_EnumeratePMPortFunctions, tag);
    functions.truncate(ADAPTER_CONFIG_MAX_FUNCTIONS);
    RM_STATUS status = functions.status;
    for (size_t i = 0; status == RM_STATUS_OK && i < functions.size(); ++i)
        status = writeFunctionProtocolAndSriov(MalNode(functions[i]), port.funcConfig.Function[i], hasRoceFunction);
    return status;
}

static bool hasRoce(RM_PORT_CONFIG& port)
{
    return std::ranges::count(functionsOf(port), int32_t{PROTOCOL_ROCE}, &RM_FUNCTION_CONFIG::protocol);
}

// Lists the first ADAPTER_CONFIG_MAX_PORTS ports of the configured profile. The list has the status RM_STATUS_ERROR_MAL
// if the profile has no ports.
static TagList listPortsOfConfiguredProfile(int32_t adapter)
{
    TagList tags(MAL_EnumeratePMPorts, adapter, MAL_CONFIGURED_PROFILE);
    if (tags.empty() && !tags.status)
        tags.status = RM_STATUS_ERROR_MAL;
    tags.truncate(ADAPTER_CONFIG_MAX_PORTS);
    return tags;
}

static RM_STATUS readConfiguredChannelMode(int32_t adapter, RM_ChannelMode& mode)
{
    // All ports of an adapter have the same mode, so the first port is sufficient. If the profile has no ports, the
    // list has a failed status.
    const TagList tags = listPortsOfConfiguredProfile(adapter);
    if (tags.status)
        return tags.status;
    std::string name;
    const RM_STATUS status = MalNode(tags[0]).get("MCType", name);
    mode = findModeAtStartOf(name).code;
    return status;
}

static RM_STATUS writePortConfigs(int32_t adapter, RM_PROFILE_CONFIG& profile)
{
    const TagList tags = listPortsOfConfiguredProfile(adapter);
    if (tags.status)
        return tags.status;
    const std::span ports(profile.PortList.Port, tags.size());
    // If any port has a RoCE function, writeFunctionProtocolAndSriov() disables SR-IOV on all ports.
    const bool hasRoceFunction = std::ranges::any_of(ports, hasRoce);
    for (size_t i = 0; i < ports.size(); ++i)
        if (const RM_STATUS failed = writeChannelModeAndFunctions(tags[i], ports[i], hasRoceFunction))
            return failed;
    return RM_STATUS_OK;
}

// Checks whether the ports are fast enough for a channel mode. Also replaces the mode QEV by its variant ZJQEV if the
// adapter supports ZJQEV.
static RM_STATUS checkAndAdjustChannelMode(int32_t adapter, int32_t& mode)
{
    const TagList ports(MAL_EnumerateHbas, adapter, MAL_PORT_CONFIGURATIONS);
    if (ports.status)
        return ports.status;
    MalChannelMgmtCnaInfo modes{};
    if (const RM_STATUS failed = MAL_GetChannelMgmtCnaInfo(adapter, &modes))
        return failed;
    if (mode == CHANNEL_MODE_QEV &&
        std::ranges::count(parseOfferedModes(modes.SupportedMCTypes), CHANNEL_MODE_ZJQEV, &ChannelMode::code))
        mode = CHANNEL_MODE_ZJQEV;
    return mode > CHANNEL_MODE_NONE ? checkPortSpeedsAllowChannels(ports) : RM_STATUS_OK;
}

RM_STATUS CRM_SetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config)
{
    if (!config)
        return RM_STATUS_ERROR_INVALID_ARG;
    RM_PROFILE_CONFIG& profile = config->Configured;
    int32_t& mode = profile.PortList.Port[0].mcType;  // all ports of an adapter have the same channel mode
    const PortTags tags(port);
    if (tags.status)
        return tags.status;
    if (const RM_STATUS failed = checkAndAdjustChannelMode(tags.adapter, mode))
        return failed;
    // If the new profile ends the mode NPAR, the number of functions is reset below. So read the present mode before it
    // changes.
    RM_ChannelMode formerMode = CHANNEL_MODE_NONE;
    const bool hasSettableFunctionCount = profile.flags & PROFILE_MAX_FUNCTIONS;
    if (mode == CHANNEL_MODE_NONE && hasSettableFunctionCount)
        if (const RM_STATUS failed = readConfiguredChannelMode(tags.adapter, formerMode))
            return failed;
    if (const RM_STATUS failed = writeProfileId(findConfiguredProfileNode(tags.adapter), profile.profileId))
        return failed;
    if (const RM_STATUS failed = writePortConfigs(tags.adapter, profile))
        return failed;
    if (const RM_STATUS failed = MAL_PM_SaveProfile(tags.adapter))
        return failed;
    // When the mode NPAR ends, the adapter gets its default number of functions again.
    const bool endsNpar = formerMode == CHANNEL_MODE_NPAR;
    return endsNpar ? CRM_SetAriFuncs(port, DEFAULT_COUNT) : RM_STATUS_OK;
}

// ---- The number of functions

static RM_STATUS readWhetherFunctionCountCanBeSet(const MalNode& profile, bool& settable)
{
    return readAndCompareProfileText(profile, "SettableMaxFunctionNumber", "Yes", settable);
}

// Restores the factory defaults of the profiles, and the default number of functions.
RM_STATUS CRM_SetAdapterPortConfigDefaults(HBA_NAME port)
{
    const PortTags tags(port);
    if (tags.status)
        return tags.status;
    if (const RM_STATUS failed = MAL_PM_SetFactoryDefaults(tags.adapter))
        return failed;
    bool settable = false;
    if (const RM_STATUS failed = readWhetherFunctionCountCanBeSet(findConfiguredProfileNode(tags.adapter), settable))
        return failed;
    if (!settable)
        return RM_STATUS_OK;
    const RM_STATUS status = MAL_SetMaxFunctionNumber(tags.adapter, DEFAULT_COUNT);
    trace(TRACE_ENTRY, "%s: MAL_SetMaxFunctionNumber returned %d", __func__, status);
    return status;
}

// Disables the functions that the adapter only has with ARI: all functions after the first eight.
static RM_STATUS disableAriFunctions(HBA_NAME port)
{
    RM_ADAPTER_CONFIG_INFO config{};
    if (const RM_STATUS failed = CRM_GetAdapterPortConfig(port, &config))
        return failed;
    bool isChanged = false;
    for (RM_PORT_CONFIG& portConfig : config.Configured.PortList.Port)
        for (RM_FUNCTION_CONFIG& function : functionsOf(portConfig))
            if (function.functionNumber >= FUNCTIONS_WITHOUT_ARI) {
                const int32_t former = std::exchange(function.protocol, PROTOCOL_NONE);
                isChanged |= former != PROTOCOL_NONE;
            }
    return isChanged ? CRM_SetAdapterPortConfig(port, &config) : RM_STATUS_OK;
}

// Sets how many functions the adapter has. More than 8 functions are only possible with ARI.
RM_STATUS CRM_SetAriFuncs(HBA_NAME port, int32_t count)
{
    trace(TRACE_DETAIL, "%s: count = %d", __func__, count);
    const PortTags tags(port);
    if (tags.status)
        return tags.status;
    const MalNode profile = findConfiguredProfileNode(tags.adapter);
    bool settable = false;
    if (const RM_STATUS failed = readWhetherFunctionCountCanBeSet(profile, settable))
        return failed;
    if (!settable)
        return RM_STATUS_ERROR_NOT_SUPPORTED;

    // Like the service, use the number of the last function instead of the count: 7 for 8 functions.
    constexpr uint32_t LAST_WITHOUT_ARI = FUNCTIONS_WITHOUT_ARI - 1;
    const bool isDefault = count == DEFAULT_COUNT;
    const uint32_t wantedLast = isDefault ? LAST_WITHOUT_ARI : uint32_t(count) - 1;
    int32_t lastPossible = 0, presentLast = 0;
    if (const RM_STATUS failed = readNumberProperty(profile, "IPLMaxFunctionNumber", lastPossible))
        return failed;
    if (!isDefault && wantedLast > uint32_t(lastPossible))
        return RM_STATUS_ERROR_INVALID_ARG;
    if (const RM_STATUS failed = readNumberProperty(profile, "MaxFunctionNumber", presentLast))
        return failed;
    if (wantedLast == uint32_t(presentLast))
        return RM_STATUS_OK;

    // The adapter can only change to 8 functions, or to the largest possible number.
    if (wantedLast != LAST_WITHOUT_ARI && wantedLast != uint32_t(lastPossible))
        return RM_STATUS_ERROR_INVALID_ARG;
    if (wantedLast == LAST_WITHOUT_ARI)  // the profile must not use the surplus functions
        if (const RM_STATUS failed = disableAriFunctions(port))
            return failed;
    // MAL_SetMaxFunctionNumber() accepts DEFAULT_COUNT in place of the number of the last function.
    return MAL_SetMaxFunctionNumber(tags.adapter, isDefault ? DEFAULT_COUNT : int32_t(wantedLast));
}
