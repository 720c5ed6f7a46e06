// run: simhost --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/channels/MalProfiles.h"
#include "rmapi/cna/mal/MalPersonality.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

RM_FUNCTION_CONFIG& getFunction(RM_ADAPTER_CONFIG_INFO& config, int port, int index)
{
    return config.Configured.PortList.Port[port].funcConfig.Function[index];
}

// Returns the protocols of all functions as digits (see RM_CnaProtocol), with a blank after each port.
std::string formatProtocols(const RM_PROFILE_CONFIG& profile)
{
    std::string text;
    for (const RM_PORT_CONFIG& port : std::span(profile.PortList.Port, profile.PortList.count)) {
        for (const RM_FUNCTION_CONFIG& each : std::span(port.funcConfig.Function, port.functionCount))
            text += std::to_string(each.protocol);
        text += " ";
    }
    return text;
}

class LocalProfiles : public LocalConverged {
protected:
    static constexpr uint8_t USE_ID = 0, USE_DEFAULTS = 1;  // how a link configuration is selected
    static constexpr uint32_t FIND_PROFILE = 0;             // select the profile that fits the protocols
    static constexpr int NIC_AND_ISCSI = 17, UNKNOWN_PROFILE = 99;

    static RM_ADAPTER_CONFIG_INFO read()
    {
        RM_ADAPTER_CONFIG_INFO config{};
        EXPECT_EQ(RM_GetAdapterPortConfig(LOCAL_HOST, ROCE_NIC, &config), RM_STATUS_OK);
        return config;
    }
    static RM_STATUS write(RM_ADAPTER_CONFIG_INFO& config)
    {
        return RM_SetAdapterPortConfig(LOCAL_HOST, ROCE_NIC, &config);
    }
    service::Node& profiles() { return service.at("Bandcore3/ProfileManagement"); }
    service::Node& configured() { return profiles().at("ConfiguredProfile"); }

    // Configures functions that exist only with more than 8 functions for each port.
    void useAdditionalFunctions()
    {
        configured().set("MaxFunctionNumber", "15");
        setProtocol(configured().at("Port1/Function3"), "NIC");
        setProtocol(configured().at("Port1/Function4"), "NIC");
    }
};

}  // namespace

TEST_F(LocalProfiles, IncludeTheActiveAndTheConfiguredProfile)
{
    constexpr int NIC = FUNCTION_NIC_AVAILABLE, ROCE = FUNCTION_ROCE_AVAILABLE, ISCSI = FUNCTION_ISCSI_AVAILABLE,
                  FCOE = FUNCTION_FCOE_AVAILABLE, OFF = FUNCTION_MAY_BE_OFF;
    constexpr uint32_t LARGEST_FUNCTION_COUNT = 16 << 8, FUNCTION_COUNT = 8 << 2;  // in the flags of a profile
    configured().set("Port1/MCType", "zjflexqbg");
    configured().set("Port1/Function1/Protocol", "iscsi");
    profiles().set("ActiveProfile/Port1/Function1/Protocol", "iscsi");
    configured().set("Port0/Function0/Protocol", "NIC");
    RM_ADAPTER_CONFIG_INFO config = read();
    EXPECT_THAT((std::array{config.version, config.portCount, config.MaxFCoEPFCount, config.MaxiSCSIPFCount,
                            config.capabilities, config.Active.flags, config.Configured.flags}),
                ElementsAre(5, 2, 1, 2, CONFIG_STORAGE | CONFIG_CONCURRENT_STORAGE | CONFIG_ROCE, PROFILE_SRIOV_ENABLED,
                            PROFILE_SRIOV_MIXED | LARGEST_FUNCTION_COUNT | FUNCTION_COUNT));
    EXPECT_EQ(formatProtocols(config.Active) + formatProtocols(config.Configured), "40000 12000 10000 10000 ");
    EXPECT_EQ(config.Configured.PortList.Port[0].mcType, CHANNEL_MODE_ZJFLEXQBG);
    EXPECT_EQ(config.Active.PortList.Port[1].portNumber, 2);
    EXPECT_EQ(getFunction(config, 1, 4).functionNumber, 11u);
    EXPECT_THAT(
        (std::array{getFunction(config, 0, 0).flags, getFunction(config, 1, 0).flags, getFunction(config, 1, 2).flags}),
        ElementsAre(NIC | ROCE, NIC | ROCE | OFF | SRIOV_Enabled, NIC | ISCSI | FCOE | OFF));

    // A function can only be switched off if the adapter supports certain channel modes.
    for (const auto& [channelModes, firstFlags, thirdFlags] :
         {std::tuple{"ZJFlex,NPAR,QEV", NIC | ROCE | SRIOV_Enabled, NIC | ISCSI | FCOE | OFF},
          {"N/A", NIC | ROCE | SRIOV_Enabled, NIC | ISCSI | FCOE}}) {
        service.at("Bandcore3/ChannelManagement").set("SupportedMCTypes", channelModes);
        config = read();
        EXPECT_THAT((std::array{getFunction(config, 1, 0).flags, getFunction(config, 1, 2).flags}),
                    ElementsAre(firstFlags, thirdFlags));
    }
}

TEST_F(LocalProfiles, BecomeActiveWithTheNextReboot)
{
    RM_ADAPTER_CONFIG_INFO config = read();
    config.Configured.profileId = NIC_AND_ISCSI;
    getFunction(config, 0, 0).protocol = PROTOCOL_NIC;
    getFunction(config, 0, 2).protocol = PROTOCOL_ISCSI;
    EXPECT_EQ(write(config), RM_STATUS_OK);
    config = read();
    EXPECT_EQ(formatProtocols(config.Active) + formatProtocols(config.Configured), "40000 10000 10200 10000 ");
    EXPECT_EQ(config.rebootRequired + (config.capabilities & CONFIG_REBOOT_REQUIRED), 2u);
    reboot(service.root());
    config = read();
    EXPECT_EQ(formatProtocols(config.Active), "10200 10000 ");
    EXPECT_EQ(config.Active.profileId + config.rebootRequired, uint32_t(NIC_AND_ISCSI));

    service.clearCalls();
    EXPECT_EQ(RM_SetAdapterPortConfigDefaults(LOCAL_HOST, ROCE_NIC), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "SetFactoryDefaults() SetMaxFunctionNumber(~)");
}

TEST_F(LocalProfiles, AreCorrectedIfTheyContainUnsupportedValues)
{
    service.at("Bandcore3/ChannelManagement").set("SupportedMCTypes", "QEV,ZJQEV");
    RM_ADAPTER_CONFIG_INFO config = read();
    config.Configured.profileId = config.Configured.PortList.Port[1].mcType = -1;
    config.Configured.PortList.Port[0].mcType = CHANNEL_MODE_QEV;
    for (int i = 1; i < 5; ++i)
        getFunction(config, 0, i).protocol = getFunction(config, 1, i).protocol = -1;
    EXPECT_EQ(write(config), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(),
              "MCType=ZJQEV Protocol=ROCE SRIOVState=Disabled Protocol=NIC SRIOVState=Disabled SaveProfile()");
    EXPECT_EQ(config.Configured.PortList.Port[0].mcType, CHANNEL_MODE_ZJQEV);
    EXPECT_EQ(getFunction(config, 1, 0).flags & SRIOV_Enabled, 0);
}

TEST_F(LocalProfiles, AreNotSavedIfAValueIsRefused)
{
    using Config = RM_ADAPTER_CONFIG_INFO;
    constexpr uint8_t UNKNOWN_PROTOCOL = 9;
    const std::pair<void (*)(Config&), RM_STATUS> CASES[] = {
        {[](Config& config) { config.Configured.profileId = UNKNOWN_PROFILE; }, RM_STATUS_ERROR_MAL},
        {[](Config& config) { getFunction(config, 0, 1).protocol = PROTOCOL_FCOE; }, RM_STATUS_ERROR_MAL},
        {[](Config& config) { getFunction(config, 0, 1).protocol = UNKNOWN_PROTOCOL; }, RM_STATUS_ERROR_MAL},
        {[](Config& config) { config.Configured.PortList.Port[1].mcType = CHANNEL_MODE_VOZ; },
         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {[](Config& config) { config.Configured.PortList.Port[0].mcType = CHANNEL_MODE_QEV; },
         RM_STATUS_ERROR_PORT_TOO_SLOW},
    };
    service.at(converged::TWISTED_PAIR_PORT).set("ConfiguredSpeed", "1Gb");
    for (const auto& [change, status] : CASES) {
        Config config = read();
        change(config);
        EXPECT_EQ(write(config), status);
        EXPECT_THAT(service.takeChanges(), Not(HasSubstr("SaveProfile")));
    }

    // Values that have not changed are not written. So these faults have no effect.
    Config config = read();
    service.injectFault({.verb = "set", .name = "ProfileID"});
    service.injectFault({.verb = "set", .name = "Protocol"});
    EXPECT_EQ(write(config), RM_STATUS_OK);
}

TEST_F(LocalProfiles, HaveEightOrSixteenFunctions)
{
    for (const int32_t count : {0, 12, 17, -2, INT32_MIN})
        EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, count), RM_STATUS_ERROR_INVALID_ARG) << count;
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, -1), RM_STATUS_OK);
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 16), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "SetMaxFunctionNumber(15)");

    // With 8 functions, the protocols of the additional functions are removed.
    useAdditionalFunctions();
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 8), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(read().Configured), "40000 10010 ");
    EXPECT_EQ(configured().number("MaxFunctionNumber"), 7u);

    // The same happens when the ports are no longer split into channels.
    useAdditionalFunctions();
    configured().set("Port0/MCType", "NPAR");
    RM_ADAPTER_CONFIG_INFO config = read();
    config.Configured.PortList.Port[0].mcType = config.Configured.PortList.Port[1].mcType = CHANNEL_MODE_NONE;
    EXPECT_EQ(write(config), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(read().Configured), "40000 10010 ");
    EXPECT_EQ(configured().number("MaxFunctionNumber"), 7u);

    // This adapter does not support another number of functions.
    configured().set("SettableMaxFunctionNumber", "No");
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 16), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(read().Configured.flags & PROFILE_MAX_FUNCTIONS, 0u);
}

TEST_F(LocalProfiles, AreListed)
{
    const SizedList<RM_PROFILE_LIST> small(&RM_PROFILE_LIST::count, 4, &RM_PROFILE_LIST::entries);
    EXPECT_EQ(RM_ListProfiles(LOCAL_HOST, ROCE_NIC, small), RM_STATUS_ERROR_MORE_DATA);
    const SizedList<RM_PROFILE_LIST> list(&RM_PROFILE_LIST::count, small->count, &RM_PROFILE_LIST::entries);
    ASSERT_EQ(RM_ListProfiles(LOCAL_HOST, ROCE_NIC, list), RM_STATUS_OK);
    std::string text;
    for (const RM_PROFILE_ENTRY& entry : std::span(list->entries, list->count))
        text += std::to_string(entry.id) + " " + entry.description + " " + std::to_string(entry.flags) + ";";
    EXPECT_EQ(text, "16 NIC only 2;17 NIC and iSCSI 0;18 NIC and FCoE 0;21 NIC with RoCE 1;");
    EXPECT_EQ(list->activeProfile, 21u);

    // The record of the management service has a capacity of 32 profiles.
    MalProfileInfo info{};
    while (profiles().childrenOfType("Profile").size() < 33)
        profiles().add("Profile").mergeFrom(profiles().at("Profile0"));
    EXPECT_EQ(MAL_GetProfileInfo(service.tag(converged::NEWEST_ADAPTER), &info), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(info.valid, 0u);
}

TEST_F(LocalProfiles, AreSelectedByTheProtocolsOfThePorts)
{
    // Two ports with three functions each. The third port is not used.
    RM_PORT_PROTOCOLS protocols = {
        2,
        {{3, {PROTOCOL_ROCE, PROTOCOL_NIC, PROTOCOL_FCOE}}, {3, {PROTOCOL_NIC, PROTOCOL_NONE, PROTOCOL_FCOE}}, {99}}};
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &protocols, FIND_PROFILE), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "SetProfileId(18) SetPortProtocols(,NIC,FCoE,NIC,,FCoE)");
    protocols.ports[1].protocols[2] = PROTOCOL_ISCSI;
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &protocols, FIND_PROFILE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    for (const uint32_t ports : {3, 17}) {
        protocols.portCount = ports;
        EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &protocols, FIND_PROFILE), RM_STATUS_ERROR_INVALID_ARG);
    }
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, nullptr, 19), RM_STATUS_ERROR);
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, nullptr, NIC_AND_ISCSI), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "SetProfileId(17)");
}

TEST_F(LocalProfiles, LinkConfigurationCanBeReadAndChanged)
{
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 0, USE_ID), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 6, USE_ID), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 7, USE_ID), RM_STATUS_OK);
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 0, USE_DEFAULTS), RM_STATUS_OK);
    RM_LINK_RECONFIG_INFO info{};
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, &info), RM_STATUS_OK);
    EXPECT_THAT((std::array{info.activeId, info.configuredId, info.count, info.entries[0].id, info.entries[1].id}),
                ElementsAre(7, 5, 2, 5, 7));
    EXPECT_STREQ(info.entries[1].description, "2 x 10 Gb");
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR_MAL);
}

TEST_F(LocalProfiles, AreIndependentOfThePersonality)
{
    const int32_t controller = service.tag(converged::NEWEST_ADAPTER);
    EXPECT_EQ(RM_ChangeAdapterPersonality(LOCAL_HOST, ROCE_NIC, "FCoE"), RM_STATUS_ERROR_PERSONALITY);
    EXPECT_EQ(RM_ChangeAdapterPersonality(LOCAL_HOST, ROCE_NIC, "Custom"), RM_STATUS_OK);

    // The list contains at most 48 names of 20 characters.
    std::string names = "a-name-of-twenty-two-c";
    for (int i = 0; i < 49; ++i)
        names += "/" + std::to_string(i);
    service.at("Bandcore3/Personality").set("AvailablePersonalities", names);
    PersonalityProp all;
    EXPECT_EQ(MAL_GetAdapterPersonalityInfo(controller, &all), RM_STATUS_OK);
    EXPECT_EQ(all.count, 48u);
    EXPECT_EQ(std::string(all.available[0], 20) + all.available[47] + all.configured, "a-name-of-twenty-two46Custom");
    // The management service has its own codes for failures.
    for (const auto& [code, status] : {std::pair{176, RM_STATUS(RM_STATUS_ERROR_AVAILABLE_PERSONALITIES)},
                                       {177, RM_STATUS_ERROR_CONFIGURED_PERSONALITY},
                                       {178, RM_STATUS_ERROR_MAL}}) {
        service.injectFault({.verb = "get", .name = "AvailablePersonalities", .times = 1, .code = code});
        EXPECT_EQ(MAL_GetAdapterPersonalityInfo(controller, &all), status);
    }
}

TEST_F(LocalProfiles, ReportEachFailure)
{
    RM_ADAPTER_CONFIG_INFO config = read(), withoutChannels = config;
    config.Configured.profileId = NIC_AND_ISCSI;
    config.Configured.PortList.Port[0].mcType = CHANNEL_MODE_QEV;
    getFunction(config, 0, 2).protocol = PROTOCOL_ISCSI;
    const auto useNpar = [&] {
        useAdditionalFunctions();
        configured().set("Port0/MCType", "NPAR");
    };
    const RM_PORT_PROTOCOLS protocols = {
        2, {{3, {PROTOCOL_NIC, PROTOCOL_NIC, PROTOCOL_FCOE}}, {3, {PROTOCOL_NIC, PROTOCOL_NONE, PROTOCOL_FCOE}}}};
    const auto removeMostFunctions = [&] {
        useAdditionalFunctions();
        profiles().at("ActiveProfile").removeAll("Port");
        configured().remove(configured().at("Port0"));
        for (const char* name : {"Function1", "Function2", "Function3"})
            configured().at("Port1").remove(configured().at("Port1").at(name));
    };
    testWithEachCallFailing(
        converged::NEWEST_ADAPTER,
        {{"profile", [&] { return write(config); }},
         {"end of NPAR", [&] { return write(withoutChannels); }, useNpar},
         {"functions", [] { return RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 8); }, removeMostFunctions},
         {"defaults", [] { return RM_SetAdapterPortConfigDefaults(LOCAL_HOST, ROCE_NIC); }},
         {"protocols", [&] { return RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &protocols, FIND_PROFILE); }},
         {"links", [] { return RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 5, USE_ID); }},
         {"personality", [] { return RM_ChangeAdapterPersonality(LOCAL_HOST, ROCE_NIC, "NIC"); }}});
}
