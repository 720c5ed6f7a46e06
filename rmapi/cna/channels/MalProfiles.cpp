#include "rmapi/cna/channels/MalProfiles.h"

#include <algorithm>

#include "common/Bytes.h"
#include "rmapi/cna/channels/Modes.h"
#include "rmapi/cna/mal/MalActions.h"
#include "rmapi/cna/mal/MalRows.h"

MalNode findProfileManagementNode(int32_t controller)
{
    return MalNode(controller) / "ProfileManagement";
}

MalNode findConfiguredProfileNode(int32_t controller)
{
    return findProfileManagementNode(controller) / MAL_CONFIGURED_PROFILE;
}

// ---- Reading

// Reads the child nodes of `parent` that have the type `type`, but at most CAPACITY of them: stores their number in
// `count`, and calls `readEntry` for each of them.
template <typename Entry, size_t CAPACITY, typename ReadEntry>
static RM_STATUS readChildren(const MalNode& parent, const char* type, uint32_t& count, Entry (&entries)[CAPACITY],
                              ReadEntry readEntry)
{
    std::vector<int32_t> tags;
    RM_STATUS status = parent.listChildTags(type, tags, CAPACITY);
    if (status == RM_STATUS_OK)
        count = uint32_t(tags.size());
    for (size_t i = 0; status == RM_STATUS_OK && i < tags.size(); ++i)
        status = readEntry(MalNode(tags[i]), entries[i]);
    return status;
}

static RM_STATUS readProtocol(const MalNode& node, const char* property, uint32_t& protocol)
{
    constexpr uint32_t NAME_SIZE = 10;  // has space for the longest name, "NIC+RoCE"
    std::string name;
    const RM_STATUS status = node.get(property, name, NAME_SIZE);
    if (status == RM_STATUS_OK)
        protocol = parseProtocolMatchingCase(name);
    return status;
}

static RM_STATUS readProtocolAndFunctionCount(const MalNode& node, MalProfileSummary::ProtocolFunctionCount& count)
{
    const RM_STATUS status = readProtocol(node, "ProtocolName", count.protocol);
    return status ? status : readProperties(node, {{MAL_INTEGERS, {MEMBERS(&count, FunctionCount)}}});
}

static RM_STATUS readProfileSummary(const MalNode& node, MalProfileSummary& summary)
{
    std::string description;
    if (const RM_STATUS failed = node.get("ProfileDescription", description, sizeof summary.ProfileDescription))
        return failed;
    copyText(summary.ProfileDescription, description);
    if (const RM_STATUS failed = readProperties(node, {{MAL_INTEGERS, {MEMBERS(&summary, ProfileId)}}}))
        return failed;
    // Each child node contains a protocol, and the number of functions that use it.
    return readChildren(node, "Protocol", summary.protocolCount, summary.protocols, readProtocolAndFunctionCount);
}

static RM_STATUS readProfileSummaries(const MalNode& management, MalProfileInfo& info)
{
    constexpr char PROFILE[] = "Profile";
    std::vector<uint32_t> numbers;
    RM_STATUS status = management.listChildNumbers(PROFILE, numbers);
    if (numbers.size() > MAL_MAX_PROFILES)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    info.profileCount = uint32_t(numbers.size());
    for (size_t i = 0; status == RM_STATUS_OK && i < numbers.size(); ++i)
        status = readProfileSummary(management.findChildByNumber(PROFILE, numbers[i]), info.profiles[i]);
    return status;
}

static RM_STATUS readPortFunctions(const MalNode& node, MalProfilePort& port)
{
    return readChildren(node, "Function", port.functionCount, port.functions, [](const MalNode& function, auto& entry) {
        return readProtocol(function, "Protocol", entry.protocol);
    });
}

static RM_STATUS readFunctionsAndRoceLimit(const MalNode& node, MalProfilePort& port)
{
    const RM_STATUS status = readProperties(node, {{MAL_INTEGERS, {MEMBERS(&port, MaxRoCEPFCount)}}});
    return status ? status : readPortFunctions(node, port);
}

static RM_STATUS readProfile(const MalNode& node, MalProfilePorts& profile,
                             RM_STATUS (*readPort)(const MalNode&, MalProfilePort&))
{
    const RM_STATUS status = readProperties(node, {{MAL_INTEGERS, {MEMBERS(&profile, ProfileId)}}});
    return status ? status : readChildren(node, "Port", profile.portCount, profile.ports, readPort);
}

RM_STATUS MAL_GetProfileInfo(int32_t controller, MalProfileInfo* info)
{
    constexpr uint32_t FIXED_VALUE = 4, YES_NO_SIZE = 5;
    info->valid = 0;
    const MalNode management = findProfileManagementNode(controller);
    if (management.status())
        return management.status();
    // This library does not use the member `fixed`. But other programs can call this exported function, and the record
    // that they receive always contains this value.
    std::ranges::fill(info->fixed, FIXED_VALUE);
    if (const RM_STATUS failed = readProfileSummaries(management, *info))
        return failed;
    if (const RM_STATUS failed = readProfile(management / MAL_ACTIVE_PROFILE, info->active, readFunctionsAndRoceLimit))
        return failed;
    if (const RM_STATUS failed = readProfile(management / MAL_CONFIGURED_PROFILE, info->configured, readPortFunctions))
        return failed;
    std::string rebootRequired;
    if (const RM_STATUS failed = management.get("RebootRequired", rebootRequired, YES_NO_SIZE))
        return failed;
    info->rebootRequired = rebootRequired == "Yes";
    info->valid = 1;
    return RM_STATUS_OK;
}

// Reads the settings of a function in a profile. "PM" stands for "ProfileManagement", a node in the management service.
RM_STATUS MAL_GetPMFunctionProfileSetting(int32_t tag, MalFunctionProfileSetting* setting)
{
    const MalNode function(tag);
    if (const RM_STATUS failed = readProtocol(function, "Protocol", setting->protocol))
        return failed;
    return readProperties(function,
                          {{MAL_MACS, {MEMBERS(setting, MACAddress)}}, {MAL_HEX, {MEMBERS(setting, FunctionNumber)}}});
}

// ---- Changing

RM_STATUS MAL_SetProfileID(int32_t controller, uint32_t id)
{
    return MalAction(findProfileManagementNode(controller), "SetProfileId").run({int32_t(id)});
}

// Returns the protocols of all functions of a port, separated by commas.
static std::string formatProtocolList(const MalProfilePort& port)
{
    std::string list;
    for (uint32_t i = 0; i < std::min(port.functionCount, MAL_MAX_PORT_FUNCTIONS); ++i)
        list.append(i ? "," : "").append(findProtocolByCode(port.functions[i].protocol).channelWord);
    return list;
}

RM_STATUS MAL_SetPortProtocols(int32_t controller, const MalProfilePorts* profile)
{
    MalArguments arguments;  // one argument for each port: its protocols
    for (uint32_t i = 0; i < std::min(profile->portCount, MAL_MAX_PARAMETERS); ++i)
        arguments.emplace_back(formatProtocolList(profile->ports[i]));
    // The action below changes the selected profile.
    if (const RM_STATUS failed = MAL_SetProfileID(controller, profile->ProfileId))
        return failed;
    return MalAction(findProfileManagementNode(controller), "SetPortProtocols").run(arguments);
}

RM_STATUS MAL_PM_SetFactoryDefaults(int32_t controller)
{
    return MalAction(findProfileManagementNode(controller), "SetFactoryDefaults").run();
}

// Makes the service save the configured profile, after its settings have been written.
RM_STATUS MAL_PM_SaveProfile(int32_t controller)
{
    return MalAction(findProfileManagementNode(controller), "SaveProfile").run();
}

RM_STATUS MAL_SetMaxFunctionNumber(int32_t controller, int32_t number)
{
    constexpr int32_t DEFAULT_NUMBER = -1;
    return MalAction(findConfiguredProfileNode(controller), "SetMaxFunctionNumber")
        .run({passArgumentIf(number != DEFAULT_NUMBER, number)});
}

// Writes the property "FFVName" of a node. What "FFV" stands for is not known.
RM_STATUS MAL_SetFFVName(int32_t node, const char* name)
{
    return MalNode(node).set("FFVName", name);
}
