// CTest runs this file on a simulated host: --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/channels/MalProfiles.h"
#include "rmapi/cna/mal/MalPersonality.h"
#include "simulation/testing/ConvergedTest.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Returns a PCI function of the configured profile. `port` and `index` begin with 0.
RM_FUNCTION_CONFIG& getConfiguredFunction(RM_ADAPTER_CONFIG_INFO& config, int port, int index)
{
    return config.Configured.PortList.Port[port].funcConfig.Function[index];
}

// Returns the protocols of all functions, for example "RoCE - - | NIC iSCSI -" for two ports with three functions each.
std::string formatProtocols(const RM_PROFILE_CONFIG& profile)
{
    constexpr const char* NAMES[] = {"-", "NIC", "iSCSI", "FCoE", "RoCE"};  // by RM_FunctionProtocol
    std::string text;
    for (const RM_PORT_CONFIG& port : std::span(profile.PortList.Port, profile.PortList.count)) {
        text += text.empty() ? "" : " |";
        for (const RM_FUNCTION_CONFIG& function : std::span(port.funcConfig.Function, port.functionCount))
            text += (text.empty() ? "" : " ") + std::string(NAMES[function.protocol]);
    }
    return text;
}

class LocalProfiles : public LocalConverged {
protected:
    static constexpr uint8_t USE_ID = 0, USE_DEFAULTS = 1;  // select a link configuration by its id, or the default
    // RM_SetPortProtocols() ignores the id of a profile if the caller also passes protocols. It then searches for a
    // profile that has these protocols.
    static constexpr uint32_t IGNORED_ID = 0;
    static constexpr int NIC_AND_ISCSI = 17, NIC_AND_FCOE = 18, UNKNOWN_PROFILE = 99;  // ids of profiles

    static RM_ADAPTER_CONFIG_INFO readConfig()
    {
        RM_ADAPTER_CONFIG_INFO config{};
        EXPECT_EQ(RM_GetAdapterPortConfig(LOCAL_HOST, ROCE_NIC, &config), RM_STATUS_OK);
        return config;
    }
    static RM_STATUS writeConfig(RM_ADAPTER_CONFIG_INFO& config)
    {
        return RM_SetAdapterPortConfig(LOCAL_HOST, ROCE_NIC, &config);
    }
    service::Node& profiles() { return service.at("Bandcore3/ProfileManagement"); }
    service::Node& configuredProfile() { return profiles().at("ConfiguredProfile"); }

    // Configures 16 functions, and gives a protocol to the last two functions of the second port, which have the
    // numbers 7 and 11. If the adapter is set back to 8 functions, function 7 still exists.
    void useAdditionalFunctions()
    {
        configuredProfile().set("MaxFunctionNumber", "15");
        setProtocolInProfile(configuredProfile().at("Port1/Function3"), "NIC");
        setProtocolInProfile(configuredProfile().at("Port1/Function4"), "NIC");
    }
};

}  // namespace

// These tests use the newest adapter. It has two ports with five functions each. At first, only the first function of
// each port has a protocol.

TEST_F(LocalProfiles, DescribeThePortsAndFunctionsOfTheAdapter)
{
    // The second function of the second port is disabled, but it has a protocol in both profiles.
    profiles().set("ActiveProfile/Port1/Function1/Protocol", "iscsi");
    configuredProfile().set("Port1/Function1/Protocol", "iscsi");
    configuredProfile().set("Port0/Function0/Protocol", "NIC");  // in the active profile, this function has RoCE
    configuredProfile().set("Port1/MCType", "zjflexqbg");        // the other port reports no channel mode
    RM_ADAPTER_CONFIG_INFO config = readConfig();

    // The adapter
    EXPECT_EQ(config.version, 5u);
    EXPECT_EQ(config.portCount, 2u);
    EXPECT_EQ(config.MaxFCoEPFCount, 1u);
    EXPECT_EQ(config.MaxiSCSIPFCount, 2u);
    EXPECT_EQ(config.capabilities, uint32_t(CONFIG_STORAGE | CONFIG_CONCURRENT_STORAGE | CONFIG_ROCE));

    // The flags of the profiles. The adapter has 8 functions (in the bits from 2 on), and can have up to 16 functions
    // (in the bits from 8 on).
    constexpr uint32_t EIGHT_FUNCTIONS = 8 << 2, UP_TO_SIXTEEN_FUNCTIONS = 16 << 8;
    EXPECT_EQ(config.Active.flags, uint32_t(PROFILE_SRIOV_ENABLED));
    EXPECT_EQ(config.Configured.flags, PROFILE_SRIOV_MIXED | UP_TO_SIXTEEN_FUNCTIONS | EIGHT_FUNCTIONS);

    // The ports and functions of the profiles. Only in the configured profile, the disabled function appears without
    // its protocol.
    EXPECT_EQ(formatProtocols(config.Active), "RoCE - - - - | NIC iSCSI - - -");
    EXPECT_EQ(formatProtocols(config.Configured), "NIC - - - - | NIC - - - -");
    EXPECT_EQ(config.Configured.PortList.Port[0].mcType, CHANNEL_MODE_ZJFLEXQBG) << "all ports have the same mode";
    EXPECT_EQ(config.Active.PortList.Port[1].portNumber, 2);
    EXPECT_EQ(getConfiguredFunction(config, 1, 4).functionNumber, 11u) << "the number that the service reports";

    // The flags of a function say which protocols it can have, and whether it can be switched off. The first function
    // of the first port can never be switched off.
    constexpr int NIC = FUNCTION_NIC_AVAILABLE, ROCE = FUNCTION_ROCE_AVAILABLE, ISCSI = FUNCTION_ISCSI_AVAILABLE,
                  FCOE = FUNCTION_FCOE_AVAILABLE, OFF = FUNCTION_MAY_BE_OFF;
    EXPECT_EQ(getConfiguredFunction(config, 0, 0).flags, NIC | ROCE);
    EXPECT_EQ(getConfiguredFunction(config, 1, 0).flags, NIC | ROCE | OFF | SRIOV_Enabled);
    EXPECT_EQ(getConfiguredFunction(config, 1, 2).flags, NIC | ISCSI | FCOE | OFF);

    // The flag OFF depends on the first channel mode that the adapter supports.
    const struct {
        const char* channelModes;
        int flagsOfFirstFunction, flagsOfThirdFunction;
    } CASES[] = {
        // ZJFlex does not count. In mode NPAR, the first function of each port cannot be switched off.
        {"ZJFlex,NPAR,QEV", NIC | ROCE | SRIOV_Enabled, NIC | ISCSI | FCOE | OFF},
        // Without channel modes, no function can be switched off.
        {"N/A", NIC | ROCE | SRIOV_Enabled, NIC | ISCSI | FCOE},
    };
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.channelModes);
        service.at("Bandcore3/ChannelManagement").set("SupportedMCTypes", row.channelModes);
        config = readConfig();
        EXPECT_EQ(getConfiguredFunction(config, 1, 0).flags, row.flagsOfFirstFunction);
        EXPECT_EQ(getConfiguredFunction(config, 1, 2).flags, row.flagsOfThirdFunction);
    }
}

TEST_F(LocalProfiles, BecomeActiveWithTheNextReboot)
{
    // Another profile is configured. The active profile is still the old one.
    RM_ADAPTER_CONFIG_INFO config = readConfig();
    config.Configured.profileId = NIC_AND_ISCSI;
    getConfiguredFunction(config, 0, 0).protocol = PROTOCOL_NIC;
    getConfiguredFunction(config, 0, 2).protocol = PROTOCOL_ISCSI;
    EXPECT_EQ(writeConfig(config), RM_STATUS_OK);
    config = readConfig();
    // The text contains the protocols of the five functions of each port.
    EXPECT_EQ(formatProtocols(config.Active), "RoCE - - - - | NIC - - - -");
    EXPECT_EQ(formatProtocols(config.Configured), "NIC - iSCSI - - | NIC - - - -");
    EXPECT_EQ(config.rebootRequired, 1u);
    EXPECT_TRUE(config.capabilities & CONFIG_REBOOT_REQUIRED) << "this flag must say the same";

    // After the reboot, the configured profile is active.
    reboot(service.root());
    config = readConfig();
    EXPECT_EQ(formatProtocols(config.Active), "NIC - iSCSI - - | NIC - - - -");
    EXPECT_EQ(config.Active.profileId, NIC_AND_ISCSI);
    EXPECT_EQ(config.rebootRequired, 0u);

    // The default profile is restored. "~" stands for an absent argument: the number of functions becomes the default,
    // too.
    service.clearCalls();
    EXPECT_EQ(RM_SetAdapterPortConfigDefaults(LOCAL_HOST, ROCE_NIC), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "SetFactoryDefaults() SetMaxFunctionNumber(~)");
}

TEST_F(LocalProfiles, AreCorrectedIfTheyContainUnsupportedValues)
{
    // The adapter has the mode ZJQEV, which replaces QEV. One of its functions has RoCE, so no function can have
    // virtual functions (SR-IOV).
    service.at("Bandcore3/ChannelManagement").set("SupportedMCTypes", "QEV,ZJQEV");
    constexpr int32_t UNCHANGED = -1;  // for values that the library must not write
    RM_ADAPTER_CONFIG_INFO config = readConfig();
    config.Configured.profileId = UNCHANGED;
    config.Configured.PortList.Port[0].mcType = CHANNEL_MODE_QEV;
    config.Configured.PortList.Port[1].mcType = UNCHANGED;
    for (int i = 1; i < 5; ++i)
        getConfiguredFunction(config, 0, i).protocol = getConfiguredFunction(config, 1, i).protocol = UNCHANGED;
    EXPECT_EQ(writeConfig(config), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(),
              "MCType=ZJQEV Protocol=ROCE SRIOVState=Disabled Protocol=NIC SRIOVState=Disabled SaveProfile()");

    // The caller receives the corrected values. At first, the second port had SR-IOV.
    EXPECT_EQ(config.Configured.PortList.Port[0].mcType, CHANNEL_MODE_ZJQEV);
    EXPECT_EQ(getConfiguredFunction(config, 1, 0).flags & SRIOV_Enabled, 0);
}

TEST_F(LocalProfiles, AreNotSavedIfTheyContainAnInvalidValue)
{
    // Each row changes one value of a valid configuration. The rows for protocols change the second function of the
    // first port: getConfiguredFunction(config, 0, 1).
    using Config = RM_ADAPTER_CONFIG_INFO;
    constexpr uint8_t UNKNOWN_PROTOCOL = 9;
    const struct {
        const char* title;
        void (*change)(Config&);
        RM_STATUS status;
    } CASES[] = {
        {"unknown profile", [](Config& config) { config.Configured.profileId = UNKNOWN_PROFILE; }, RM_STATUS_ERROR_MAL},
        {"protocol that the function does not support",
         [](Config& config) { getConfiguredFunction(config, 0, 1).protocol = PROTOCOL_FCOE; }, RM_STATUS_ERROR_MAL},
        {"unknown protocol", [](Config& config) { getConfiguredFunction(config, 0, 1).protocol = UNKNOWN_PROTOCOL; },
         RM_STATUS_ERROR_MAL},
        {"channel mode that the adapter does not support",
         [](Config& config) { config.Configured.PortList.Port[1].mcType = CHANNEL_MODE_VOZ; },
         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {"channels, although a port is slow",
         [](Config& config) { config.Configured.PortList.Port[0].mcType = CHANNEL_MODE_QEV; },
         RM_STATUS_ERROR_PORT_TOO_SLOW},
    };
    service.at(converged::TWISTED_PAIR_PORT).set("ConfiguredSpeed", "1Gb");
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.title);
        Config config = readConfig();
        row.change(config);
        EXPECT_EQ(writeConfig(config), row.status);
        EXPECT_THAT(service.takeWritesAndActions(), Not(HasSubstr("SaveProfile")));
    }

    // A profile is written without any change. The management service would refuse a new profile id or protocol. But
    // the library does not send unchanged values, so the call succeeds.
    Config config = readConfig();
    service.injectFault({.verb = "set", .name = "ProfileID"});
    service.injectFault({.verb = "set", .name = "Protocol"});
    EXPECT_EQ(writeConfig(config), RM_STATUS_OK);
}

TEST_F(LocalProfiles, HaveEightOrSixteenFunctions)
{
    // The adapter can have 8 or 16 functions. All other numbers are refused. DEFAULT_COUNT stands for 8, which is
    // already the setting of the adapter. So nothing is written for it.
    constexpr int32_t DEFAULT_COUNT = -1;
    for (const int32_t invalidCount : {0, 12, 17, -2, INT32_MIN})
        EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, invalidCount), RM_STATUS_ERROR_INVALID_ARG) << invalidCount;
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, DEFAULT_COUNT), RM_STATUS_OK);
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 16), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "SetMaxFunctionNumber(15)") << "the functions have the numbers 0 to 15";

    // The last two functions of the second port get a protocol. They have the numbers 7 and 11. With 8 functions, which
    // have the numbers 0 to 7, the protocol of function 11 is removed.
    useAdditionalFunctions();
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 8), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(readConfig().Configured), "RoCE - - - - | NIC - - NIC -");
    EXPECT_EQ(configuredProfile().number("MaxFunctionNumber"), 7u);

    // When the ports are no longer split into channels, the adapter also returns to 8 functions. So the protocol of
    // function 11 is removed again.
    useAdditionalFunctions();
    configuredProfile().set("Port0/MCType", "NPAR");
    RM_ADAPTER_CONFIG_INFO config = readConfig();
    config.Configured.PortList.Port[0].mcType = config.Configured.PortList.Port[1].mcType = CHANNEL_MODE_NONE;
    EXPECT_EQ(writeConfig(config), RM_STATUS_OK);
    EXPECT_EQ(formatProtocols(readConfig().Configured), "RoCE - - - - | NIC - - NIC -");
    EXPECT_EQ(configuredProfile().number("MaxFunctionNumber"), 7u);

    // Now the adapter no longer supports a change of this number.
    configuredProfile().set("SettableMaxFunctionNumber", "No");
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 16), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(readConfig().Configured.flags & PROFILE_MAX_FUNCTIONS, 0u);
}

TEST_F(LocalProfiles, AreListed)
{
    // The library does not list one of the five profiles, because its id is too low. The list nevertheless needs space
    // for five profiles. The first list is too small, and receives only this number.
    const SizedList<RM_PROFILE_LIST> smallList(&RM_PROFILE_LIST::count, 4, &RM_PROFILE_LIST::entries);
    EXPECT_EQ(RM_ListProfiles(LOCAL_HOST, ROCE_NIC, smallList), RM_STATUS_ERROR_MORE_DATA);
    const SizedList<RM_PROFILE_LIST> list(&RM_PROFILE_LIST::count, smallList->count, &RM_PROFILE_LIST::entries);
    ASSERT_EQ(RM_ListProfiles(LOCAL_HOST, ROCE_NIC, list), RM_STATUS_OK);
    std::string text;
    for (const RM_PROFILE_ENTRY& entry : std::span(list->entries, list->count))
        text += std::to_string(entry.id) + " " + entry.description + ", flags " + std::to_string(entry.flags) + "\n";
    EXPECT_EQ(text,
              "16 NIC only, flags 2\n"
              "17 NIC and iSCSI, flags 0\n"
              "18 NIC and FCoE, flags 0\n"
              "21 NIC with RoCE, flags 1\n");
    EXPECT_EQ(list->activeProfile, 21u);

    // The adapter has more profiles than the record of the management service can hold.
    constexpr size_t CAPACITY = 32;
    MalProfileInfo info{};
    while (profiles().childrenOfType("Profile").size() < CAPACITY + 1)
        profiles().add("Profile").copyPropertiesAndChildrenFrom(profiles().at("Profile0"));
    EXPECT_EQ(MAL_GetProfileInfo(service.tag(converged::NEWEST_ADAPTER), &info), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(info.valid, 0u);
}

TEST_F(LocalProfiles, AreSelectedByTheProtocolsOfThePorts)
{
    // Only the profile NIC_AND_FCOE fits the requested protocols. The third port in the record is not used. The
    // management service receives an empty text for RoCE, as for a function without a protocol.
    constexpr uint32_t INVALID_COUNT = 99;
    RM_PORT_PROTOCOLS protocols = {
        .portCount = 2,
        .ports = {{.functionCount = 3, .protocols = {PROTOCOL_ROCE, PROTOCOL_NIC, PROTOCOL_FCOE}},
                  {.functionCount = 3, .protocols = {PROTOCOL_NIC, PROTOCOL_NONE, PROTOCOL_FCOE}},
                  {.functionCount = INVALID_COUNT}}};
    static_assert(NIC_AND_FCOE == 18);
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &protocols, IGNORED_ID), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "SetProfileId(18) SetPortProtocols(,NIC,FCoE,NIC,,FCoE)");

    // No profile has FCoE and iSCSI.
    protocols.ports[1].protocols[2] = PROTOCOL_ISCSI;
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &protocols, IGNORED_ID), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // portCount is larger than the number of the adapter's ports, or than the capacity of the record.
    for (const uint32_t tooManyPorts : {3, ADAPTER_CONFIG_MAX_PORTS + 1}) {
        protocols.portCount = tooManyPorts;
        EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &protocols, IGNORED_ID), RM_STATUS_ERROR_INVALID_ARG);
    }

    // The caller selects a profile by its id, and passes no protocols.
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, nullptr, UNKNOWN_PROFILE), RM_STATUS_ERROR);
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, nullptr, NIC_AND_ISCSI), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "SetProfileId(17)");
}

TEST_F(LocalProfiles, LinkConfigurationCanBeReadAndChanged)
{
    // A link configuration says how the adapter divides its connection into ports.
    constexpr uint32_t ONE_PORT = 5, TWO_PORTS = 7;  // ids of link configurations; ONE_PORT is the default
    for (const uint32_t unknownId : {0, 6})
        EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, unknownId, USE_ID), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, TWO_PORTS, USE_ID), RM_STATUS_OK);
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 0, USE_DEFAULTS), RM_STATUS_OK);

    // The older adapter has no link configurations.
    RM_LINK_RECONFIG_INFO info{};
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // The adapter has used TWO_PORTS from the beginning. The last change has configured the default, ONE_PORT, which
    // becomes active with the next reboot.
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, &info), RM_STATUS_OK);
    EXPECT_EQ(info.activeId, TWO_PORTS);
    EXPECT_EQ(info.configuredId, ONE_PORT);
    EXPECT_EQ(info.count, 2u);
    EXPECT_EQ(info.entries[0].id, ONE_PORT);
    EXPECT_EQ(info.entries[1].id, TWO_PORTS);
    EXPECT_STREQ(info.entries[1].description, "2 x 10 Gb");

    // The older adapter has no link configurations. The status depends on the old value of info.count:
    // RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if this value is 0, and otherwise RM_STATUS_ERROR_MAL.
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(LOCAL_HOST, FIRST_NIC, &info), RM_STATUS_ERROR_MAL);
}

TEST_F(LocalProfiles, PersonalityCanBeReadAndChanged)
{
    // A personality is a named choice of protocols for the whole adapter. It is a different setting from the profile.
    const int32_t controller = service.tag(converged::NEWEST_ADAPTER);
    EXPECT_EQ(RM_ChangeAdapterPersonality(LOCAL_HOST, ROCE_NIC, "FCoE"), RM_STATUS_ERROR_PERSONALITY)
        << "the adapter does not support this personality";
    EXPECT_EQ(RM_ChangeAdapterPersonality(LOCAL_HOST, ROCE_NIC, "Custom"), RM_STATUS_OK);

    // The service reports 50 names, and the first one has 22 characters. The caller receives only 48 names, and only 20
    // characters of each name.
    std::string names = "a-name-of-twenty-two-c";
    for (int i = 0; i < 49; ++i)
        names += "/" + std::to_string(i);
    service.at("Bandcore3/Personality").set("AvailablePersonalities", names);
    PersonalityProp personalities;
    EXPECT_EQ(MAL_GetAdapterPersonalityInfo(controller, &personalities), RM_STATUS_OK);
    EXPECT_EQ(personalities.count, 48u);
    EXPECT_EQ(std::string(personalities.available[0], 20), "a-name-of-twenty-two");
    EXPECT_STREQ(personalities.available[47], "46");
    EXPECT_STREQ(personalities.configured, "Custom");

    // The management service has its own codes for failures. The last code has no meaning for this call.
    const std::pair<int32_t, RM_STATUS> FAILURES[] = {{176, RM_STATUS_ERROR_AVAILABLE_PERSONALITIES},
                                                      {177, RM_STATUS_ERROR_CONFIGURED_PERSONALITY},
                                                      {178, RM_STATUS_ERROR_MAL}};
    for (const auto& [code, status] : FAILURES) {
        service.injectFault({.verb = "get", .name = "AvailablePersonalities", .times = 1, .code = code});
        EXPECT_EQ(MAL_GetAdapterPersonalityInfo(controller, &personalities), status) << "code " << code;
    }
}

TEST_F(LocalProfiles, ReportEachFailureOfTheManagementService)
{
    // Each change below is repeated many times, and each time another call to the management service fails. A change
    // that reports success must be complete. After a failure, the next attempt must succeed.
    RM_ADAPTER_CONFIG_INFO unchanged = readConfig(), newProfile = unchanged;
    newProfile.Configured.profileId = NIC_AND_ISCSI;
    newProfile.Configured.PortList.Port[0].mcType = CHANNEL_MODE_QEV;
    getConfiguredFunction(newProfile, 0, 2).protocol = PROTOCOL_ISCSI;
    const auto writeNewProfile = [&] { return writeConfig(newProfile); };

    // useNpar() configures the mode NPAR with 16 functions. endNpar() writes the original configuration, which ends
    // this mode.
    const auto useNpar = [&] {
        useAdditionalFunctions();
        configuredProfile().set("Port0/MCType", "NPAR");
    };
    const auto endNpar = [&] { return writeConfig(unchanged); };

    // Configures 16 functions, so that setEightFunctions() can change this number. To save time, the profile keeps only
    // the first and the last function of the second port: the change then makes fewer calls that can fail.
    const auto useSixteenFunctionsAndKeepTwo = [&] {
        useAdditionalFunctions();
        profiles().at("ActiveProfile").removeChildrenOfType("Port");
        configuredProfile().remove(configuredProfile().at("Port0"));
        for (const char* name : {"Function1", "Function2", "Function3"})
            configuredProfile().at("Port1").remove(configuredProfile().at("Port1").at(name));
    };
    const auto setEightFunctions = [] { return RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 8); };

    const auto selectProfileByProtocols = [] {
        const RM_PORT_PROTOCOLS protocols = {
            .portCount = 2,
            .ports = {{.functionCount = 3, .protocols = {PROTOCOL_NIC, PROTOCOL_NIC, PROTOCOL_FCOE}},
                      {.functionCount = 3, .protocols = {PROTOCOL_NIC, PROTOCOL_NONE, PROTOCOL_FCOE}}}};
        return RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &protocols, IGNORED_ID);
    };
    const auto restoreDefaults = [] { return RM_SetAdapterPortConfigDefaults(LOCAL_HOST, ROCE_NIC); };
    const auto setLinkConfiguration = [] {
        constexpr uint32_t ONE_PORT = 5;  // the id of the link configuration with one port
        return RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, ONE_PORT, USE_ID);
    };
    const auto changePersonality = [] { return RM_ChangeAdapterPersonality(LOCAL_HOST, ROCE_NIC, "NIC"); };

    testWithEachCallFailing(
        converged::NEWEST_ADAPTER,
        {{.title = "new profile", .operation = writeNewProfile},
         {.title = "end of NPAR", .operation = endNpar, .prepare = useNpar},
         {.title = "number of functions", .operation = setEightFunctions, .prepare = useSixteenFunctionsAndKeepTwo},
         {.title = "defaults", .operation = restoreDefaults},
         {.title = "protocols", .operation = selectProfileByProtocols},
         {.title = "link configuration", .operation = setLinkConfiguration},
         {.title = "personality", .operation = changePersonality}});
}
