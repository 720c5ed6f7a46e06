#include "rmapi/reports/subjects/Profiles.h"

#include <utility>

#include "rmapi/reports/records/Asking.h"

namespace report {

// The first ports of a converged adapter. Of the NIC functions on port 0 one is enough.
static std::vector<HBA_NAME> portNames(const sAdapter& adapter, size_t most)
{
    const List list = adapter.fcoeAdapter ? List::fcPorts : adapter.iscsiAdapter ? List::iscsiPorts : List::nicPorts;
    std::vector<HBA_NAME> names;
    bool hasPortZero = false;
    for (const Port& port : adapter.each<Port>(list)) {
        const bool isAgain = adapter.nicOnlyAdapter && port.physicalPort == 0 && std::exchange(hasPortZero, true);
        if (!isAgain && names.size() < most)
            names.push_back(port.name);
    }
    return names;
}

// ---- Channels

Text asChannelAddress(Value value)
{
    const auto address = loadLe<HBA_NAME>(&value.bytes()[offsetof(RM_CHANNEL_ENTRY, mac)]);
    return value.as<RM_CHANNEL_ENTRY>().functionType == CHANNEL_FCOE ? wwnText(address) : macText(address);
}

Text asLpvid(Value value)
{
    const auto channel = value.as<RM_CHANNEL_ENTRY>();
    return channel.functionType == CHANNEL_NIC ? std::to_string(int32_t(channel.lpvid)) : NA;
}

void HBA_INFOGetQEVParams(sAdapter& adapter, _HOSTINFO& host)
{
    constexpr size_t MOST_PORTS = 4;
    for (const HBA_NAME& port : portNames(adapter, MOST_PORTS)) {
        const auto mode = read<RM_CHANNEL_CNA_INFO>(host, RM_GetChannelMgmtCNAInfo, port);
        const auto list = read<RM_CHANNEL_PORT_INFO>(host, RM_GetChannelMgmtPortInfo, port);
        if (!mode || !list)
            continue;
        Record& first = adapter.add(List::qevList);
        first.fillFrom(QEV_MODE, *mode);
        adapter.set({ADAPTER, "QEVEnabled"}, first.get({QEV_MODE, "QEVStatus"}));
        for (uint32_t i = 0; i < list->channelCount && i < CHANNELS_OF_A_PORT; ++i)
            (i == 0 ? first : adapter.add(List::qevList)).fillFrom(QEV_LIST, list->channels[i]);
    }
}

// ---- Profiles

static std::string protocolsOf(const RM_PORT_CONFIG& port)
{
    constexpr const char* NAMES[] = {"", "NIC,", "iSCSI,", "FCoE,", "RoCE,"};
    std::string text;
    for (uint32_t i = 0; i < port.functionCount && i < ADAPTER_CONFIG_MAX_FUNCTIONS; ++i)
        if (const auto protocol = uint32_t(port.funcConfig.Function[i].protocol); protocol < std::size(NAMES))
            text += NAMES[protocol];
    return text;
}

static void takeProfile(Record& profile, const RM_PROFILE_CONFIG& config)
{
    profile.fillFrom(PROFILE, config);
    for (uint32_t i = 0; i < config.PortList.count && i < std::size(PROFILE_PORTS); ++i)
        profile.addLabelled(List::profilePorts, PROFILE_PORTS[i].title, protocolsOf(config.PortList.Port[i]));
}

void HBA_INFOGetProfileManagementDetails(sAdapter& adapter, _HOSTINFO& host)
{
    constexpr size_t MOST_FCOE_PORTS = 6, MOST_OTHER_PORTS = 2;
    for (const HBA_NAME& port : portNames(adapter, adapter.fcoeAdapter ? MOST_FCOE_PORTS : MOST_OTHER_PORTS)) {
        const auto config = read<RM_ADAPTER_CONFIG_INFO>(host, RM_GetAdapterPortConfig, port);
        if (!config)
            continue;
        Record& profiles = adapter.add(List::profileList);
        profiles.fillFrom(PROF_MNGMT, *config);
        takeProfile(profiles.add(List::activeProfile), config->Active);
        takeProfile(profiles.add(List::configuredProfile), config->Configured);
        return;  // every port tells of the whole adapter
    }
}

// ---- Personalities

void GetAdapterPersonalityData(sAdapter& adapter, _HOSTINFO& host, const HBA_NAME& port)
{
    constexpr uint32_t MOST = 32;
    using Name = std::array<char, sizeof RM_PersonalityInfo::names[0]>;
    if (std::exchange(adapter.personalityRead, true))
        return;
    const ListReply<RM_PersonalityInfo, Name> list(MOST, host, RM_GetAdapterPersonalityInfo, port);
    const auto names = list.entries();
    const auto name = [&](size_t i) { return i < names.size() ? Value(&names[i], sizeof(Name)).text() : ""; };
    const size_t kept = std::min<size_t>(names.size(), MOST);
    std::string supported;
    for (size_t i = 0; i < kept; ++i)
        supported += (i ? "," : "") + name(i);
    adapter.set({ADAPTER, "NumberofPersonalities"}, std::to_string(kept));
    adapter.set({ADAPTER, "CurrentPersonality"}, name(list->CurrentPersonalityInd));
    adapter.set({ADAPTER, "ConfiguredPersonality"}, name(list->ConfigPersonalityInd));
    adapter.set({ADAPTER, "SupportedPersonalities"}, supported);
}

}  // namespace report
