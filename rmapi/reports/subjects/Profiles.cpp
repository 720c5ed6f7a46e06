#include "rmapi/reports/subjects/Profiles.h"

#include <utility>

#include "rmapi/reports/records/HostCalls.h"

namespace report {

// Returns the list that contains the ports of a converged adapter.
static List getPortListId(const sAdapter& adapter)
{
    if (adapter.fcoeAdapter)
        return List::fcPorts;
    return adapter.iscsiAdapter ? List::iscsiPorts : List::nicPorts;
}

// Returns the names of the first ports of a converged adapter. If it has only NIC functions, all functions of physical
// port 0 except for the first are missing, for an unknown reason.
static std::vector<HBA_NAME> listPortNames(const sAdapter& adapter, size_t maxCount)
{
    std::vector<HBA_NAME> names;
    bool hasPortZero = false;
    for (const Port& port : adapter.each<Port>(getPortListId(adapter))) {
        const bool isNicOfPortZero = adapter.nicOnlyAdapter && port.physicalPort == 0;
        if (isNicOfPortZero && hasPortZero)
            continue;
        hasPortZero |= isNicOfPortZero;
        if (names.size() < maxCount)
            names.push_back(port.name);
    }
    return names;
}

// ---- Channels

Text formatChannelAddress(Value value)
{
    // An FCoE channel has a WWN of 8 bytes here, all others have a MAC address of 6 bytes.
    const auto address = loadLe<HBA_NAME>(&value.bytes()[offsetof(RM_CHANNEL_ENTRY, mac)]);
    return value.as<RM_CHANNEL_ENTRY>().functionType == CHANNEL_FCOE ? formatNameAsWwn(address)
                                                                     : formatNameAsMac(address);
}

Text formatVlanOfChannel(Value value)
{
    const auto channel = value.as<RM_CHANNEL_ENTRY>();
    return channel.functionType == CHANNEL_NIC ? std::to_string(int32_t(channel.lpvid)) : NA;
}

// Adds the channels of the adapter to its record. Reports call these channels QEV.
void HBA_INFOGetQEVParams(sAdapter& adapter, _HOSTINFO& host)
{
    constexpr size_t MAX_PORTS = 4;
    for (const HBA_NAME& port : listPortNames(adapter, MAX_PORTS)) {
        const auto mode = readRecord<RM_CHANNEL_CNA_INFO>(host, RM_GetChannelMgmtCNAInfo, port);
        const auto list = readRecord<RM_CHANNEL_PORT_INFO>(host, RM_GetChannelMgmtPortInfo, port);
        if (!mode || !list)
            continue;
        // The record of the first channel also contains the mode of the port.
        Record& firstChannel = adapter.add(List::qevList);
        firstChannel.fillFrom(QEV_MODE, *mode);
        adapter.set({ADAPTER, "QEVEnabled"}, firstChannel.get({QEV_MODE, "QEVStatus"}));
        for (uint32_t i = 0; i < list->channelCount && i < CHANNELS_OF_A_PORT; ++i) {
            Record& channel = i == 0 ? firstChannel : adapter.add(List::qevList);
            channel.fillFrom(QEV_LIST, list->channels[i]);
        }
    }
}

// ---- Profiles

// Lists the protocols of the functions of a port, such as "NIC,iSCSI,".
static std::string formatProtocols(const RM_PORT_CONFIG& port)
{
    constexpr const char* NAMES[] = {"", "NIC,", "iSCSI,", "FCoE,", "RoCE,"};
    std::string text;
    for (uint32_t i = 0; i < port.functionCount && i < ADAPTER_CONFIG_MAX_FUNCTIONS; ++i)
        if (const auto protocol = uint32_t(port.funcConfig.Function[i].protocol); protocol < std::size(NAMES))
            text += NAMES[protocol];
    return text;
}

static void fillAdapterProfile(Record& profile, const RM_PROFILE_CONFIG& config)
{
    profile.fillFrom(PROFILE, config);
    for (uint32_t i = 0; i < config.PortList.count && i < std::size(PROFILE_PORTS); ++i)
        profile.addRecordWithLabelAndText(List::profilePorts, PROFILE_PORTS[i].title,
                                          formatProtocols(config.PortList.Port[i]));
}

void HBA_INFOGetProfileManagementDetails(sAdapter& adapter, _HOSTINFO& host)
{
    // The function tries at most this number of ports, until one of them returns the profiles. The reason for the
    // different limits is not known.
    constexpr size_t MAX_FCOE_PORTS = 6, MAX_OTHER_PORTS = 2;
    for (const HBA_NAME& port : listPortNames(adapter, adapter.fcoeAdapter ? MAX_FCOE_PORTS : MAX_OTHER_PORTS)) {
        const auto config = readRecord<RM_ADAPTER_CONFIG_INFO>(host, RM_GetAdapterPortConfig, port);
        if (!config)
            continue;
        Record& profiles = adapter.add(List::profileList);
        profiles.fillFrom(PROF_MNGMT, *config);
        fillAdapterProfile(profiles.add(List::activeProfile), config->Active);
        fillAdapterProfile(profiles.add(List::configuredProfile), config->Configured);
        return;  // one port is sufficient, because each port reports the profiles of the whole adapter
    }
}

// ---- Personalities

// Reads the personalities that an adapter supports, and which of them is the current and the configured one.
void GetAdapterPersonalityData(sAdapter& adapter, _HOSTINFO& host, const HBA_NAME& port)
{
    constexpr uint32_t MAX_PERSONALITIES = 32;
    using Name = std::array<char, sizeof RM_PersonalityInfo::names[0]>;
    if (std::exchange(adapter.personalityRead, true))
        return;  // another port of the adapter has already read them
    const ListReply<RM_PersonalityInfo, Name> list(MAX_PERSONALITIES, host, RM_GetAdapterPersonalityInfo, port);
    const auto names = list.entries();
    const auto getName = [&](size_t i) { return i < names.size() ? Value(&names[i], sizeof(Name)).text() : ""; };
    const size_t count = std::min<size_t>(names.size(), MAX_PERSONALITIES);
    std::string supported;
    for (size_t i = 0; i < count; ++i)
        supported += (i ? "," : "") + getName(i);
    adapter.set({ADAPTER, "NumberofPersonalities"}, std::to_string(count));
    adapter.set({ADAPTER, "CurrentPersonality"}, getName(list->CurrentPersonalityInd));
    adapter.set({ADAPTER, "ConfiguredPersonality"}, getName(list->ConfigPersonalityInd));
    adapter.set({ADAPTER, "SupportedPersonalities"}, supported);
}

}  // namespace report
