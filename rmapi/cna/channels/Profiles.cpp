#include "rmapi/cna/channels/Profiles.h"

#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/cna/channels/Channels.h"
#include "rmapi/cna/channels/Steps.h"
#include "rmapi/cna/mal/MalPersonality.h"

// ---- The profiles that an adapter offers

using Share = MalProfileSummary::ProtocolFunctionCount;

static std::span<const MalProfileSummary> summariesIn(const MalProfileInfo& info)
{
    return {info.profiles, info.profileCount};
}

static std::span<const Share> sharesOf(const MalProfileSummary& profile)
{
    return {profile.protocols, profile.protocolCount};
}

static RM_PROFILE_ENTRY entryFor(const MalProfileSummary& profile, bool allowsRoce)
{
    const auto countOf = [&](uint32_t protocol) {
        return uint32_t(std::ranges::count(sharesOf(profile), protocol, &Share::protocol));
    };
    RM_PROFILE_ENTRY entry{.id = profile.ProfileId};
    copyText(entry.description, profile.ProfileDescription);
    if (countOf(PROTOCOL_NIC) == profile.protocolCount)
        entry.flags |= PROFILE_NIC_ONLY;
    if (countOf(PROTOCOL_ROCE) && allowsRoce)
        entry.flags |= PROFILE_OFFERS_ROCE;
    return entry;
}

RM_STATUS CRM_ListProfiles(HBA_NAME port, RM_PROFILE_LIST* list)
{
    constexpr uint32_t FIRST_FOR_USERS = 16, LAST_FOR_USERS = 99;
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!list)
        return RM_STATUS_ERROR_NO_RESOURCE;
    MalProfileInfo info{};
    if (const RM_STATUS failed = MAL_GetProfileInfo(PortTags(port).adapter, &info))
        return failed;
    list->activeProfile = info.active.ProfileId;
    list->configuredProfile = info.configured.ProfileId;
    if (list->count < info.profileCount) {
        list->count = info.profileCount;
        return RM_STATUS_ERROR_MORE_DATA;
    }
    RM_CHANNEL_CNA_INFO modes;
    if (const RM_STATUS failed = CRM_GetChannelMgmtCNAInfo(port, &modes))
        return failed;

    list->count = 0;
    for (const MalProfileSummary& profile : summariesIn(info))
        if (profile.ProfileId >= FIRST_FOR_USERS && profile.ProfileId <= LAST_FOR_USERS)
            list->entries[list->count++] = entryFor(profile, info.active.ports[0].MaxRoCEPFCount != 0);
    return RM_STATUS_OK;
}

// ---- Choosing one

static bool isWithinBounds(const RM_PORT_PROTOCOLS& mix)
{
    return mix.portCount <= ADAPTER_CONFIG_MAX_PORTS &&
           std::ranges::all_of(std::span(mix.ports, mix.portCount),
                               [](const auto& port) { return port.functionCount <= ADAPTER_CONFIG_MAX_FUNCTIONS; });
}

static uint32_t functionsWith(uint32_t protocol, const RM_PORT_PROTOCOLS& mix)
{
    uint32_t count = 0;
    for (const auto& port : std::span(mix.ports, mix.portCount))
        count += uint32_t(std::count(port.protocols, port.protocols + port.functionCount, protocol));
    return count;
}

static uint32_t functionsWith(uint32_t protocol, const MalProfileSummary& profile)
{
    const auto shares = sharesOf(profile);
    const auto share = std::ranges::find(shares, protocol, &Share::protocol);
    return share == shares.end() ? 0 : share->FunctionCount;
}

// NIC functions may be left over, those for storage may not.
static bool fits(const MalProfileSummary& profile, const RM_PORT_PROTOCOLS& mix)
{
    return functionsWith(PROTOCOL_NIC, profile) >= functionsWith(PROTOCOL_NIC, mix) &&
           functionsWith(PROTOCOL_ISCSI, profile) == functionsWith(PROTOCOL_ISCSI, mix) &&
           functionsWith(PROTOCOL_FCOE, profile) == functionsWith(PROTOCOL_FCOE, mix);
}

static RM_STATUS writeMix(int32_t adapter, uint32_t profileId, const RM_PORT_PROTOCOLS& mix)
{
    MalProfilePorts wanted{.ProfileId = profileId, .portCount = mix.portCount};
    for (uint32_t i = 0; i < mix.portCount; ++i) {
        wanted.ports[i].functionCount = mix.ports[i].functionCount;
        for (uint32_t j = 0; j < mix.ports[i].functionCount; ++j)
            wanted.ports[i].functions[j].protocol = mix.ports[i].protocols[j];
    }
    return MAL_SetPortProtocols(adapter, &wanted);
}

RM_STATUS CRM_SetPortProtocols(HBA_NAME port, const RM_PORT_PROTOCOLS* mix, uint32_t profileId)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (mix && !isWithinBounds(*mix))
        return RM_STATUS_ERROR_INVALID_ARG;
    const int32_t adapter = PortTags(port).adapter;
    MalProfileInfo info{};
    if (const RM_STATUS failed = MAL_GetProfileInfo(adapter, &info))
        return failed;
    for (const MalProfileSummary& profile : summariesIn(info)) {
        if (mix && fits(profile, *mix))
            return writeMix(adapter, profile.ProfileId, *mix);
        if (!mix && profile.ProfileId == profileId)
            return MAL_SetProfileID(adapter, profileId);
    }
    return mix ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR;
}

// ---- Link configurations

static void storeLinkConfigs(RM_LINK_RECONFIG_INFO& info, const MalLinkReconfigInfo& read)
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
        storeLinkConfigs(*info, read);
    return info->count ? status : RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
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
