#include "rmapi/cna/channels/Profiles.h"

#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/cna/channels/Channels.h"
#include "rmapi/cna/channels/Steps.h"
#include "rmapi/cna/mal/MalPersonality.h"

// ---- The profiles that an adapter offers

using ProtocolFunctionCount = MalProfileSummary::ProtocolFunctionCount;

static std::span<const MalProfileSummary> profilesIn(const MalProfileInfo& info)
{
    return {info.profiles, info.profileCount};
}

static std::span<const ProtocolFunctionCount> functionCountsByProtocol(const MalProfileSummary& profile)
{
    return {profile.protocols, profile.protocolCount};
}

static RM_PROFILE_ENTRY convertToProfileEntry(const MalProfileSummary& profile, bool allowsRoce)
{
    // An entry of a profile consists of a protocol, and the number of functions that use this protocol.
    const auto countProtocolEntries = [&](uint32_t protocol) {
        return uint32_t(
            std::ranges::count(functionCountsByProtocol(profile), protocol, &ProtocolFunctionCount::protocol));
    };
    RM_PROFILE_ENTRY entry{.id = profile.ProfileId};
    copyText(entry.description, profile.ProfileDescription);
    const bool hasOnlyNicEntries = countProtocolEntries(PROTOCOL_NIC) == profile.protocolCount;
    if (hasOnlyNicEntries)
        entry.flags |= PROFILE_NIC_ONLY;
    if (countProtocolEntries(PROTOCOL_ROCE) && allowsRoce)
        entry.flags |= PROFILE_OFFERS_ROCE;
    return entry;
}

RM_STATUS CRM_ListProfiles(HBA_NAME port, RM_PROFILE_LIST* list)
{
    // Only profiles with these IDs are listed. It is not known what the other profiles are for.
    constexpr uint32_t FIRST_LISTED_ID = 16, LAST_LISTED_ID = 99;
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!list)
        return RM_STATUS_ERROR_NO_RESOURCE;
    MalProfileInfo info{};
    // For an unknown port, the tag is 0, so that the read fails.
    if (const RM_STATUS failed = MAL_GetProfileInfo(PortTags(port).adapter, &info))
        return failed;
    list->activeProfile = info.active.ProfileId;
    list->configuredProfile = info.configured.ProfileId;
    // `list->count` is the number of entries that the list has space for.
    if (list->count < info.profileCount) {
        list->count = info.profileCount;
        return RM_STATUS_ERROR_MORE_DATA;
    }
    // This call only checks that the adapter supports channels. Without channels, it has no profiles to list.
    RM_CHANNEL_CNA_INFO unusedModes;
    if (const RM_STATUS failed = CRM_GetChannelMgmtCNAInfo(port, &unusedModes))
        return failed;

    const bool allowsRoce = info.active.ports[0].MaxRoCEPFCount != 0;
    list->count = 0;
    for (const MalProfileSummary& profile : profilesIn(info))
        if (profile.ProfileId >= FIRST_LISTED_ID && profile.ProfileId <= LAST_LISTED_ID)
            list->entries[list->count++] = convertToProfileEntry(profile, allowsRoce);
    return RM_STATUS_OK;
}

// ---- Selecting a profile

static bool areFunctionCountsValid(const RM_PORT_PROTOCOLS& wanted)
{
    return wanted.portCount <= ADAPTER_CONFIG_MAX_PORTS &&
           std::ranges::all_of(std::span(wanted.ports, wanted.portCount),
                               [](const auto& port) { return port.functionCount <= ADAPTER_CONFIG_MAX_FUNCTIONS; });
}

static uint32_t countFunctions(uint32_t protocol, const RM_PORT_PROTOCOLS& wanted)
{
    uint32_t count = 0;
    for (const auto& port : std::span(wanted.ports, wanted.portCount))
        count += uint32_t(std::count(port.protocols, port.protocols + port.functionCount, protocol));
    return count;
}

static uint32_t countFunctions(uint32_t protocol, const MalProfileSummary& profile)
{
    const auto counts = functionCountsByProtocol(profile);
    const auto found = std::ranges::find(counts, protocol, &ProtocolFunctionCount::protocol);
    return found == counts.end() ? 0 : found->FunctionCount;
}

// Returns true if a profile has the functions that the caller wants. The profile can have additional NIC functions, but
// no additional storage functions.
static bool hasWantedFunctions(const MalProfileSummary& profile, const RM_PORT_PROTOCOLS& wanted)
{
    return countFunctions(PROTOCOL_NIC, profile) >= countFunctions(PROTOCOL_NIC, wanted) &&
           countFunctions(PROTOCOL_ISCSI, profile) == countFunctions(PROTOCOL_ISCSI, wanted) &&
           countFunctions(PROTOCOL_FCOE, profile) == countFunctions(PROTOCOL_FCOE, wanted);
}

static RM_STATUS writeProtocols(int32_t adapter, uint32_t profileId, const RM_PORT_PROTOCOLS& wanted)
{
    MalProfilePorts settings{.ProfileId = profileId, .portCount = wanted.portCount};
    for (uint32_t i = 0; i < wanted.portCount; ++i) {
        settings.ports[i].functionCount = wanted.ports[i].functionCount;
        for (uint32_t j = 0; j < wanted.ports[i].functionCount; ++j)
            settings.ports[i].functions[j].protocol = wanted.ports[i].protocols[j];
    }
    return MAL_SetPortProtocols(adapter, &settings);
}

RM_STATUS CRM_SetPortProtocols(HBA_NAME port, const RM_PORT_PROTOCOLS* wanted, uint32_t profileId)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (wanted && !areFunctionCountsValid(*wanted))
        return RM_STATUS_ERROR_INVALID_ARG;
    const int32_t adapter = PortTags(port).adapter;  // 0 for an unknown port, so that the read below fails
    MalProfileInfo info{};
    if (const RM_STATUS failed = MAL_GetProfileInfo(adapter, &info))
        return failed;
    // Select the first profile that has the functions in `wanted`. If `wanted` is null, select the profile by its id.
    for (const MalProfileSummary& profile : profilesIn(info)) {
        if (wanted && hasWantedFunctions(profile, *wanted))
            return writeProtocols(adapter, profile.ProfileId, *wanted);
        if (!wanted && profile.ProfileId == profileId)
            return MAL_SetProfileID(adapter, profileId);
    }
    return wanted ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR;
}

// ---- Link configurations

static void fillLinkConfigs(RM_LINK_RECONFIG_INFO& info, const MalLinkReconfigInfo& read)
{
    info.activeId = read.ActiveLinkConfigID;
    info.configuredId = read.ConfiguredLinkConfigID;
    info.count = 0;
    for (const MalLinkConfigEntry& config : read.entries) {
        if (config.linkConfigID == 0)
            continue;
        RM_LINK_CONFIG_ENTRY& entry = info.entries[info.count++];
        entry.id = config.linkConfigID;
        copyText(entry.description, config.LinkConfigDescription);
    }
}

RM_STATUS CRM_GetPortLinkReConfigInfo(HBA_NAME port, RM_LINK_RECONFIG_INFO* info)
{
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    const PortTags tags(port);
    if (tags.status)
        return tags.status;
    MalLinkReconfigInfo read{};
    const RM_STATUS status = MAL_GetPortLinkReconfigInfo(tags.adapter, &read);
    if (status == RM_STATUS_OK)
        fillLinkConfigs(*info, read);
    // After a failed read, `info->count` is still the number that the caller has passed. If it is 0, the caller does
    // not learn the status of the failed read.
    if (info->count == 0)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return status;
}

RM_STATUS CRM_SetPortLinkReConfigInfo(HBA_NAME port, uint32_t id, uint8_t factoryDefaults)
{
    RM_LINK_RECONFIG_INFO info{};
    if (const RM_STATUS failed = CRM_GetPortLinkReConfigInfo(port, &info))
        return failed;
    if (!factoryDefaults && !std::ranges::count(std::span(info.entries, info.count), id, &RM_LINK_CONFIG_ENTRY::id))
        return RM_STATUS_ERROR_INVALID_ARG;
    const PortTags tags(port);
    return tags.status ? tags.status : MAL_SetPortLinkReConfigInfo(tags.adapter, id, factoryDefaults);
}
