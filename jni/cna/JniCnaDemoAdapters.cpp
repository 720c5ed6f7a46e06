// Creates the records of the demo adapters that the front end shows in demo mode.
#include <algorithm>

#include "MakerIds.h"
#include "jni/cna/JniCnaConfig.h"
#include "jni/cna/JniCnaDemo.h"

namespace {

// ---- Descriptions of the adapters

constexpr RM_PROFILE_ENTRY CATALOGUE[] = {
    {18, "ISCSI initiator + Target", 0},        {19, "FCOE initiator + Target, with DIF", 0},
    {20, "ROCE", PROFILE_OFFERS_ROCE},          {21, "ROCE NDKPI", PROFILE_OFFERS_ROCE},
    {22, "FCOE initiator + Target, noDIF", 0},  {23, "NIC-Only", PROFILE_NIC_ONLY},
    {24, "NIC-Only, No ETS", PROFILE_NIC_ONLY}, {25, "NIC-Only, high octane", PROFILE_NIC_ONLY},
};
constexpr RM_PROFILE_ENTRY FURTHER_PROFILES[] = {{30, "NIC", PROFILE_NIC_ONLY},
                                                 {31, "NIC-Only, high octane", PROFILE_NIC_ONLY}};
constexpr uint32_t DEFAULT_PROFILE = 20;

// Contains a text for each port, with a letter for the protocol of each function: N for NIC, I for iSCSI, F for FCoE,
// and - for a disabled function.
using Ports = std::array<std::string_view, std::extent_v<decltype(MockAdapterRecord::portInfo)>>;
constexpr std::string_view PROTOCOL_LETTERS = "-NIF";  // the index of a letter is its value of RM_FunctionProtocol

struct AdapterDescription {
    Ports active;
    RM_ChannelMode mode;
    uint32_t offeredModes;
    uint32_t capabilities;
    uint32_t profileCount;               // the adapter offers this number of profiles, the first ones of CATALOGUE
    bool hasFurtherProfiles = false;     // the adapter also offers FURTHER_PROFILES, and the first of these is active
    uint32_t profile = DEFAULT_PROFILE;  // number of the active profile; the configured profile is the same
    Ports configured = {};               // empty for a port whose functions do not change at the next restart
    uint32_t version = 2;
    uint32_t storageFunctions = 4;  // limit for the FCoE functions of one port, and also for its iSCSI functions
    uint32_t maxFunctions = 0;      // current and largest number of functions; 0 if the user cannot change the number
    std::array<uint32_t, 4> limits = {2, 2, 2, 2};  // for NIC, iSCSI, FCoE and RoCE; see `protocolLimits`
    bool hasSriov = false;
};

constexpr uint32_t BASIC = CONFIG_FRONT_END_FLAG_1, STORAGE = CONFIG_STORAGE | CONFIG_CONCURRENT_STORAGE;
constexpr uint32_t OFFERS_VNICS = CHANNEL_OFFERS_VNIC1 | CHANNEL_OFFERS_VNIC2 | CHANNEL_OFFERS_VOZ;

// clang-format off
constexpr AdapterDescription ADAPTERS[] = {
    {.active = {"NINN", "NFNN"}, .mode = CHANNEL_MODE_NONE, .offeredModes = CHANNEL_OFFERS_QEV,
     .capabilities = BASIC | CONFIG_STORAGE, .profileCount = 8, .configured = {"-INN"}, .storageFunctions = 2},
    {.active = {"NIFN", "NFIN", "NFIN", "NFIN"}, .mode = CHANNEL_MODE_NONE, .offeredModes = CHANNEL_OFFERS_QEV,
     .capabilities = BASIC | STORAGE, .profileCount = 7, .limits = {2, 2, 2, 1}},
    {.active = {"NNNN", "NNNN"}, .mode = CHANNEL_MODE_QEV, .offeredModes = CHANNEL_OFFERS_QEV,
     .capabilities = STORAGE, .profileCount = 6, .limits = {8, 2, 2, 2}},
    {.active = {"NI--", "NI--"}, .mode = CHANNEL_MODE_NONE, .offeredModes = CHANNEL_OFFERS_QEV,
     .capabilities = BASIC | STORAGE, .profileCount = 8, .configured = {"N---", "N---"}},
    {.active = {"NINNNNNN", "NFNNNNNN"}, .mode = CHANNEL_MODE_VNIC1, .offeredModes = OFFERS_VNICS,
     .capabilities = BASIC | STORAGE, .profileCount = 7, .limits = {16, 2, 2, 2}},
    {.active = {"NNNN", "NNNN", "NNNN", "NNNN"}, .mode = CHANNEL_MODE_VNIC2, .offeredModes = OFFERS_VNICS,
     .capabilities = BASIC | STORAGE, .profileCount = 7, .hasFurtherProfiles = true, .profile = 30, .limits = {16, 4, 4, 4}},
    {.active = {"NINN", "NFNN"}, .mode = CHANNEL_MODE_VOZ, .offeredModes = OFFERS_VNICS,
     .capabilities = BASIC | STORAGE, .profileCount = 7},
    {.active = {"NINN", "NFNN"}, .mode = CHANNEL_MODE_NPAR, .offeredModes = CHANNEL_OFFERS_NPAR,
     .capabilities = BASIC, .profileCount = 7, .version = 4, .maxFunctions = 8, .hasSriov = true},
    {.active = {"N---", "N---"}, .mode = CHANNEL_MODE_NONE, .offeredModes = CHANNEL_OFFERS_QEV,
     .capabilities = BASIC | STORAGE, .profileCount = 7, .profile = 23, .configured = {"NN--", "NN--"}, .maxFunctions = 8},
    {.active = {"NI", "NF", "NF", "NF"}, .mode = CHANNEL_MODE_NPAR, .offeredModes = CHANNEL_OFFERS_NPAR,
     .capabilities = BASIC, .profileCount = 7, .maxFunctions = 8},
    {.active = {"NINNNINN", "NINNNFNN"}, .mode = CHANNEL_MODE_NPAR, .offeredModes = CHANNEL_OFFERS_NPAR,
     .capabilities = BASIC, .profileCount = 7, .version = 4, .maxFunctions = 16},
    {.active = {"NNNN", "NNNN"}, .mode = CHANNEL_MODE_ZJFLEX, .offeredModes = CHANNEL_OFFERS_ZJQEV,
     .capabilities = STORAGE, .profileCount = 6, .limits = {8, 2, 2, 2}},
    {.active = {"NNNN", "NNNN"}, .mode = CHANNEL_MODE_ZJFLEXQBG, .offeredModes = 0,
     .capabilities = STORAGE, .profileCount = 6, .limits = {8, 2, 2, 2}},
};
// clang-format on

// ---- Records of the adapters

// Creates the profile with the active functions. The functions are numbered in this order: the first function of each
// port, the second function of each port, and so on.
RM_PROFILE_CONFIG createActiveDemoProfile(const AdapterDescription& adapter, size_t adapterIndex)
{
    RM_PROFILE_CONFIG profile{.profileId = int32_t(adapter.profile), .flags = PROFILE_SRIOV_ENABLED};
    // In spite of its name, PROFILE_MAX_FUNCTIONS is the mask of the present number of functions.
    // PROFILE_IPL_MAX_FUNCTIONS is the mask of the largest possible number. At first, a demo adapter has the largest
    // number.
    storeNumberInProfileFlags(profile, PROFILE_MAX_FUNCTIONS, adapter.maxFunctions);
    storeNumberInProfileFlags(profile, PROFILE_IPL_MAX_FUNCTIONS, adapter.maxFunctions);
    // `active` is an array of texts, one for each port, with a letter for the protocol of each function. The texts
    // after the last port are empty.
    const auto portCount = uint32_t(std::ranges::find(adapter.active, "") - adapter.active.begin());
    profile.PortList.count = portCount;
    for (uint32_t index = 0; index < portCount; ++index) {
        RM_PORT_CONFIG& port = profile.PortList.Port[index];
        port.mcType = adapter.mode;
        for (const char letter : adapter.active[index]) {
            const uint32_t number = port.functionCount * portCount + index;
            // A MAC address consists of the three bytes of the maker, and of three bytes that make it unique.
            constexpr uint8_t ANY_BYTE = 0xDE;
            port.funcConfig.Function[port.functionCount] = {
                .protocol = int32_t(PROTOCOL_LETTERS.find(letter)),
                .functionNumber = number,
                .mac = {uint8_t(MAKER_COMPANY_ID >> 16), uint8_t(MAKER_COMPANY_ID >> 8), uint8_t(MAKER_COMPANY_ID),
                        ANY_BYTE, uint8_t(adapterIndex), uint8_t(number)}};
            ++port.functionCount;
        }
    }
    return profile;
}

// Creates the profile that becomes active after the next restart, from a copy of the active profile. Unlike the active
// profile, it also says which protocols each function can use.
RM_PROFILE_CONFIG createProfileForNextRestart(const AdapterDescription& adapter, RM_PROFILE_CONFIG profile)
{
    const int commonFlags = FUNCTION_NIC_AVAILABLE | FUNCTION_MAY_BE_OFF | (adapter.hasSriov ? SRIOV_Enabled : 0);
    for (size_t port = 0; port < profile.PortList.count; ++port) {
        // See `Ports` for the letters. Functions without a letter keep the protocol of the active profile.
        const std::string_view letters = adapter.configured[port];
        const auto functions = getUsedFunctions(profile.PortList.Port[port]);
        for (size_t i = 0; i < functions.size(); ++i) {
            // On all demo adapters, the first function of a port offers RoCE, and the others offer storage protocols.
            functions[i].flags = uint8_t(
                commonFlags | (i == 0 ? FUNCTION_ROCE_AVAILABLE : FUNCTION_ISCSI_AVAILABLE | FUNCTION_FCOE_AVAILABLE));
            if (i < letters.size())
                functions[i].protocol = int32_t(PROTOCOL_LETTERS.find(letters[i]));
        }
    }
    return profile;
}

// Creates a channel for each function of a port. The VLANs and bandwidths are only examples.
RM_CHANNEL_PORT_INFO createDemoChannels(const RM_PORT_CONFIG& port)
{
    constexpr uint32_t MAX_BANDWIDTHS[] = {65, 75, 85, 95};  // in percent
    RM_CHANNEL_PORT_INFO info{.channelCount = port.functionCount};
    for (uint32_t i = 0; i < port.functionCount; ++i)
        info.channels[i] = {.functionNumber = port.funcConfig.Function[i].functionNumber,
                            .lpvid = 10 * (i + 1),
                            .minBandwidth = std::min(25u, 100 / port.functionCount),
                            .maxBandwidth = MAX_BANDWIDTHS[i % std::size(MAX_BANDWIDTHS)]};
    return info;
}

void fillAdapterConfig(RM_ADAPTER_CONFIG_INFO& config, const AdapterDescription& adapter, size_t adapterIndex)
{
    config.version = adapter.version;
    config.MaxFCoEPFCount = config.MaxiSCSIPFCount = adapter.storageFunctions;
    config.capabilities = adapter.capabilities;
    // Each limit has the number of its protocol as its key. The protocols have consecutive numbers, from NIC to RoCE.
    for (uint32_t i = 0; i < adapter.limits.size(); ++i)
        config.protocolLimits[i] = {PROTOCOL_NIC + i, adapter.limits[i]};
    config.Active = createActiveDemoProfile(adapter, adapterIndex);
    config.Configured = createProfileForNextRestart(adapter, config.Active);
    config.portNodes = config.portCount = config.Active.PortList.count;
}

void fillDemoAdapter(MockAdapterRecord& record, const AdapterDescription& adapter, size_t adapterIndex)
{
    record.cnaInfo.supportedModes = adapter.offeredModes;
    fillAdapterConfig(record.portConfig, adapter, adapterIndex);
    std::ranges::transform(getProfilePorts(record.portConfig.Active), record.portInfo, createDemoChannels);

    // Each adapter offers the first profiles of the catalogue. `end` points behind the last profile of the adapter.
    auto& profiles = record.profiles;
    RM_PROFILE_ENTRY* end = std::copy_n(CATALOGUE, adapter.profileCount, profiles.entries);
    if (adapter.hasFurtherProfiles)
        end = std::ranges::copy(FURTHER_PROFILES, end).out;
    profiles.count = uint32_t(end - profiles.entries);
    profiles.activeProfile = profiles.configuredProfile =
        adapter.hasFurtherProfiles ? FURTHER_PROFILES[0].id : DEFAULT_PROFILE;
}

}  // namespace

// Fills the table of demo adapters.
void initializeMockMorvaneStructures(MockAdapterList& adapters)
{
    adapters.fill({});
    for (size_t adapterIndex = 0; adapterIndex < std::size(ADAPTERS); ++adapterIndex)
        fillDemoAdapter(adapters[adapterIndex], ADAPTERS[adapterIndex], adapterIndex);
}
