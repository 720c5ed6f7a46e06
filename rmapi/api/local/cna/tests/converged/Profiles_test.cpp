// run: simhost --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/channels/MalProfiles.h"
#include "rmapi/cna/mal/MalPersonality.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

RM_FUNCTION_CONFIG& function(RM_ADAPTER_CONFIG_INFO& config, int port, int index)
{
    return config.Configured.PortList.Port[port].funcConfig.Function[index];
}

// The protocols of each port's functions as digits.
std::string protocolsOf(const RM_PROFILE_CONFIG& profile)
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
    static RM_ADAPTER_CONFIG_INFO read()
    {
        RM_ADAPTER_CONFIG_INFO config{};
        EXPECT_EQ(RM_GetAdapterPortConfig(LOCAL_HOST, ROCE_NIC, &config), 0u);
        return config;
    }
    static RM_STATUS write(RM_ADAPTER_CONFIG_INFO& config)
    {
        return RM_SetAdapterPortConfig(LOCAL_HOST, ROCE_NIC, &config);
    }
    service::Node& profiles() { return service.at("Bandcore3/ProfileManagement"); }
    service::Node& configured() { return profiles().at("ConfiguredProfile"); }

    void useFunctionsOfAri()
    {
        configured().set("MaxFunctionNumber", "15");
        setProtocol(configured().at("Port1/Function3"), "NIC");
        setProtocol(configured().at("Port1/Function4"), "NIC");
    }
};

}  // namespace

TEST_F(LocalProfiles, BothProfilesAreRead)
{
    configured().set("Port1/MCType", "zjflexqbg");
    configured().set("Port1/Function1/Protocol", "iscsi");
    profiles().set("ActiveProfile/Port1/Function1/Protocol", "iscsi");
    configured().set("Port0/Function0/Protocol", "NIC");
    RM_ADAPTER_CONFIG_INFO config = read();
    EXPECT_THAT((std::array{config.version, config.portCount, config.MaxFCoEPFCount, config.MaxiSCSIPFCount,
                            config.capabilities, config.Active.flags, config.Configured.flags}),
                ElementsAre(5, 2, 1, 2, 0x46, 0x1, 0x4000 | 16 << 8 | 8 << 2));
    EXPECT_EQ(protocolsOf(config.Active) + protocolsOf(config.Configured), "40000 12000 10000 10000 ");
    EXPECT_EQ(config.Configured.PortList.Port[0].mcType, CHANNEL_MODE_ZJFLEXQBG);
    EXPECT_EQ(config.Active.PortList.Port[1].portNumber, 2);
    EXPECT_EQ(function(config, 1, 4).functionNumber, 11u);
    EXPECT_THAT((std::array{function(config, 0, 0).flags, function(config, 1, 0).flags, function(config, 1, 2).flags}),
                ElementsAre(0x03, 0x33, 0x1D));

    for (const auto& [offered, first, third] : {std::tuple{"ZJFlex,NPAR,QEV", 0x23, 0x1D}, {"N/A", 0x23, 0x0D}}) {
        service.at("Bandcore3/ChannelManagement").set("SupportedMCTypes", offered);
        config = read();
        EXPECT_THAT((std::array{function(config, 1, 0).flags, function(config, 1, 2).flags}),
                    ElementsAre(first, third));
    }
}

TEST_F(LocalProfiles, AProfileIsActiveAfterTheReboot)
{
    RM_ADAPTER_CONFIG_INFO config = read();
    config.Configured.profileId = 17;
    function(config, 0, 0).protocol = PROTOCOL_NIC;
    function(config, 0, 2).protocol = PROTOCOL_ISCSI;
    EXPECT_EQ(write(config), 0u);
    config = read();
    EXPECT_EQ(protocolsOf(config.Active) + protocolsOf(config.Configured), "40000 10000 10200 10000 ");
    EXPECT_EQ(config.rebootRequired + (config.capabilities & CONFIG_REBOOT_REQUIRED), 2u);
    reboot(service.root());
    config = read();
    EXPECT_EQ(protocolsOf(config.Active), "10200 10000 ");
    EXPECT_EQ(config.Active.profileId + config.rebootRequired, 17u);

    service.clearCalls();
    EXPECT_EQ(RM_SetAdapterPortConfigDefaults(LOCAL_HOST, ROCE_NIC), 0u);
    EXPECT_EQ(service.takeChanges(), "SetFactoryDefaults() SetMaxFunctionNumber(~)");
}

TEST_F(LocalProfiles, TheRecordIsCorrected)
{
    service.at("Bandcore3/ChannelManagement").set("SupportedMCTypes", "QEV,ZJQEV");
    RM_ADAPTER_CONFIG_INFO config = read();
    config.Configured.profileId = config.Configured.PortList.Port[1].mcType = -1;
    config.Configured.PortList.Port[0].mcType = CHANNEL_MODE_QEV;
    for (int i = 1; i < 5; ++i)
        function(config, 0, i).protocol = function(config, 1, i).protocol = -1;
    EXPECT_EQ(write(config), 0u);
    EXPECT_EQ(service.takeChanges(),
              "MCType=ZJQEV Protocol=ROCE SRIOVState=Disabled Protocol=NIC SRIOVState=Disabled SaveProfile()");
    EXPECT_EQ(config.Configured.PortList.Port[0].mcType, CHANNEL_MODE_ZJQEV);
    EXPECT_EQ(function(config, 1, 0).flags & SRIOV_Enabled, 0);
}

TEST_F(LocalProfiles, WhatIsRefusedIsNotSaved)
{
    using Config = RM_ADAPTER_CONFIG_INFO;
    const std::pair<void (*)(Config&), RM_STATUS> CASES[] = {
        {[](Config& config) { config.Configured.profileId = 99; }, 114},
        {[](Config& config) { function(config, 0, 1).protocol = PROTOCOL_FCOE; }, 114},
        {[](Config& config) { function(config, 0, 1).protocol = 9; }, 114},
        {[](Config& config) { config.Configured.PortList.Port[1].mcType = CHANNEL_MODE_VOZ; }, 251},
        {[](Config& config) { config.Configured.PortList.Port[0].mcType = CHANNEL_MODE_QEV; }, 710},
    };
    service.at(converged::TWISTED_PAIR_PORT).set("ConfiguredSpeed", "1Gb");
    for (const auto& [change, status] : CASES) {
        Config config = read();
        change(config);
        EXPECT_EQ(write(config), status);
        EXPECT_THAT(service.takeChanges(), Not(HasSubstr("SaveProfile")));
    }
    Config config = read();
    service.injectFault({.verb = "set", .name = "ProfileID"});
    service.injectFault({.verb = "set", .name = "Protocol"});
    EXPECT_EQ(write(config), 0u) << "it has these values already";
}

TEST_F(LocalProfiles, TheNumberOfFunctions)
{
    for (const int32_t count : {0, 12, 17, -2, INT32_MIN})
        EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, count), 4u) << count;
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, -1), 0u);
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 16), 0u);
    EXPECT_EQ(service.takeChanges(), "SetMaxFunctionNumber(15)");

    useFunctionsOfAri();
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 8), 0u);
    EXPECT_EQ(protocolsOf(read().Configured), "40000 10010 ");
    EXPECT_EQ(configured().number("MaxFunctionNumber"), 7u);

    useFunctionsOfAri();
    configured().set("Port0/MCType", "NPAR");
    RM_ADAPTER_CONFIG_INFO config = read();
    config.Configured.PortList.Port[0].mcType = config.Configured.PortList.Port[1].mcType = CHANNEL_MODE_NONE;
    EXPECT_EQ(write(config), 0u);
    EXPECT_EQ(protocolsOf(read().Configured), "40000 10010 ");
    EXPECT_EQ(configured().number("MaxFunctionNumber"), 7u);

    configured().set("SettableMaxFunctionNumber", "No");
    EXPECT_EQ(RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 16), 2u);
    EXPECT_EQ(read().Configured.flags & PROFILE_MAX_FUNCTIONS, 0u);
}

TEST_F(LocalProfiles, TheProfilesOnOffer)
{
    const SizedList<RM_PROFILE_LIST> small(&RM_PROFILE_LIST::count, 4, &RM_PROFILE_LIST::entries);
    EXPECT_EQ(RM_ListProfiles(LOCAL_HOST, ROCE_NIC, small), 7u);
    const SizedList<RM_PROFILE_LIST> list(&RM_PROFILE_LIST::count, small->count, &RM_PROFILE_LIST::entries);
    ASSERT_EQ(RM_ListProfiles(LOCAL_HOST, ROCE_NIC, list), 0u);
    std::string text;
    for (const RM_PROFILE_ENTRY& entry : std::span(list->entries, list->count))
        text += std::to_string(entry.id) + " " + entry.description + " " + std::to_string(entry.flags) + ";";
    EXPECT_EQ(text, "16 NIC only 2;17 NIC and iSCSI 0;18 NIC and FCoE 0;21 NIC with RoCE 1;");
    EXPECT_EQ(list->activeProfile, 21u);

    MalProfileInfo info{};
    while (profiles().childrenOfType("Profile").size() < 33)
        profiles().add("Profile").mergeFrom(profiles().at("Profile0"));
    EXPECT_EQ(MAL_GetProfileInfo(service.tag(converged::NEWEST_ADAPTER), &info), 191u);
    EXPECT_EQ(info.valid, 0u);
}

TEST_F(LocalProfiles, AMixChoosesItsProfile)
{
    RM_PORT_PROTOCOLS mix = {2, {{3, {4, 1, 3}}, {3, {1, 0, 3}}, {99}}};
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &mix, 0), 0u);
    EXPECT_EQ(service.takeChanges(), "SetProfileId(18) SetPortProtocols(,NIC,FCoE,NIC,,FCoE)");
    mix.ports[1].protocols[2] = PROTOCOL_ISCSI;
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &mix, 0), 251u);
    for (const uint32_t ports : {3, 17}) {
        mix.portCount = ports;
        EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &mix, 0), 4u);
    }
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, nullptr, 19), 1u);
    EXPECT_EQ(RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, nullptr, 17), 0u);
    EXPECT_EQ(service.takeChanges(), "SetProfileId(17)");
}

TEST_F(LocalProfiles, LinkConfigurations)
{
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 0, 0), 4u);
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 6, 0), 4u);
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 7, 0), 0u);
    EXPECT_EQ(RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 0, 1), 0u);
    RM_LINK_RECONFIG_INFO info{};
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(LOCAL_HOST, FIRST_NIC, &info), 251u);
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, &info), 0u);
    EXPECT_THAT((std::array{info.activeId, info.configuredId, info.count, info.entries[0].id, info.entries[1].id}),
                ElementsAre(7, 5, 2, 5, 7));
    EXPECT_STREQ(info.entries[1].description, "2 x 10 Gb");
    EXPECT_EQ(RM_GetPortLinkReConfigInfo(LOCAL_HOST, FIRST_NIC, &info), 114u);
}

TEST_F(LocalProfiles, Personalities)
{
    const int32_t controller = service.tag(converged::NEWEST_ADAPTER);
    EXPECT_EQ(RM_ChangeAdapterPersonality(LOCAL_HOST, ROCE_NIC, "FCoE"), 320u);
    EXPECT_EQ(RM_ChangeAdapterPersonality(LOCAL_HOST, ROCE_NIC, "Custom"), 0u);

    std::string names = "a-name-of-twenty-two-c";
    for (int i = 0; i < 49; ++i)
        names += "/" + std::to_string(i);
    service.at("Bandcore3/Personality").set("AvailablePersonalities", names);
    PersonalityProp all;
    EXPECT_EQ(MAL_GetAdapterPersonalityInfo(controller, &all), 0u);
    EXPECT_EQ(all.count, 48u);
    EXPECT_EQ(std::string(all.available[0], 20) + all.available[47] + all.configured, "a-name-of-twenty-two46Custom");
    for (const auto& [code, status] : {std::pair{176, 311u}, {177, 312u}, {178, 114u}}) {
        service.injectFault({.verb = "get", .name = "AvailablePersonalities", .times = 1, .code = code});
        EXPECT_EQ(MAL_GetAdapterPersonalityInfo(controller, &all), status);
    }
}

TEST_F(LocalProfiles, EachCallFailsInTurn)
{
    RM_ADAPTER_CONFIG_INFO config = read(), withoutChannels = config;
    config.Configured.profileId = 17;
    config.Configured.PortList.Port[0].mcType = CHANNEL_MODE_QEV;
    function(config, 0, 2).protocol = PROTOCOL_ISCSI;
    const auto withNpar = [&] {
        useFunctionsOfAri();
        configured().set("Port0/MCType", "NPAR");
    };
    const RM_PORT_PROTOCOLS mix = {2, {{3, {1, 1, 3}}, {3, {1, 0, 3}}}};
    const auto withFewFunctions = [&] {
        useFunctionsOfAri();
        profiles().at("ActiveProfile").removeAll("Port");
        configured().remove(configured().at("Port0"));
        for (const char* name : {"Function1", "Function2", "Function3"})
            configured().at("Port1").remove(configured().at("Port1").at(name));
    };
    testWithEachCallFailing(converged::NEWEST_ADAPTER,
                            {{"profile", [&] { return write(config); }},
                             {"end of NPAR", [&] { return write(withoutChannels); }, withNpar},
                             {"functions", [] { return RM_SetAriFuncs(LOCAL_HOST, ROCE_NIC, 8); }, withFewFunctions},
                             {"defaults", [] { return RM_SetAdapterPortConfigDefaults(LOCAL_HOST, ROCE_NIC); }},
                             {"mix", [&] { return RM_SetPortProtocols(LOCAL_HOST, ROCE_NIC, &mix, 0); }},
                             {"links", [] { return RM_SetPortLinkReConfigInfo(LOCAL_HOST, ROCE_NIC, 5, 0); }},
                             {"personality", [] { return RM_ChangeAdapterPersonality(LOCAL_HOST, ROCE_NIC, "NIC"); }}});
}
