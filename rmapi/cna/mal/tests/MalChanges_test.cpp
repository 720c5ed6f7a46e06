// Changes of controllers, ports and NIC functions, and access by path.
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/MalPaths.h"
#include "rmapi/cna/mal/MalPort.h"
#include "simulation/testing/MalOperations.h"
#include "simulation/testing/TestFolder.h"

using namespace converged;

namespace {

constexpr HBA_NAME MAC = {{6, 0xAB, 0, 0, 0, 0x1F}};

class MalChanges : public MalOperations {
protected:
    // The status, and what was asked of the service.
    std::string after(RM_STATUS status) { return std::to_string(status) + " " + service.takeChanges(); }

    std::string setNic(const MAL_NicPhysicalSettings& settings)
    {
        return after(MAL_SetNicPhysicalProperties(nic, &settings));
    }
    std::string setPort(int32_t which, const MAL_PortSettings& settings)
    {
        return after(MAL_SetPortPhysicalProperties(which, &settings));
    }

    const int32_t controller = tag(OLDER_ADAPTER), port = tag(PORT), nic = tag(NIC);
    TestFolder folder;
};

}  // namespace

TEST_F(MalChanges, NicSettings)
{
    EXPECT_EQ(setNic({.MaxBitsPerSecond = 0, .MACAddress = {255, 255, 255, 255, 255, 255}}), "0 ");
    EXPECT_EQ(setNic({.MaxBitsPerSecond = 40, .SRIOVState = 3}), "21 ");
    EXPECT_EQ(setNic({0, 40, {6, 0xAB, 0, 0, 0, 1}, 1, 0}),
              "0 SRIOVState=Enabled VEPAState=Disabled MacAddress=06-ab-00-00-00-01 MaxBitsPerSecond=40");

    EXPECT_EQ(after(MAL_SetNetbootParams(nic, nullptr, 0)), "0 SetNetworkBoot(Disabled,~)");
    EXPECT_EQ(after(MAL_SetNetbootParams(nic, "iBFT", 7)), "0 SetNetworkBoot(Enabled,iBFT)");
    EXPECT_EQ(after(MAL_SetVLANProps(nic, 4000, 6)), "0 ConfigureVLAN(4000,6)");
    EXPECT_EQ(after(MAL_SetVLANProps(nic, 0xFFFFFFFF, 6)), "114 ConfigureVLAN(4294967295,6)");
    failNextAction(0);
    EXPECT_EQ(MAL_SetVLANProps(nic, 5, 6), 0u);

    service.clearCalls();
    EXPECT_EQ(after(MAL_SetVolatileMACAddress(nic, MAC)), "0 VolatileMACAddress=06-ab-00-00-00-1f");
    EXPECT_EQ(after(MAL_SetNonVolatileMACAddress(nic, MAC)), "0 PermanentMacAddress=06-ab-00-00-00-1f");
    EXPECT_EQ(MAL_SetVolatileMACAddress(nic, {}), 106u);
    EXPECT_EQ(MAL_SetNonVolatileMACAddress(nic, {{255, 255, 255, 255, 255, 255}}), 106u);
    EXPECT_TRUE(service.calls().empty());
}

TEST_F(MalChanges, OnePortOfAnAdapterBeacons)
{
    EXPECT_EQ(setPort(port, {5, 2}), "0 ");
    EXPECT_EQ(setPort(port, {1, 0}), "0 PortState=Disabled Beacon(60,0,Enabled)");
    EXPECT_EQ(setPort(tag(SECOND_PORT), {.Beacon = 1}), "147 Beacon(60,0,Enabled)");
    EXPECT_EQ(setPort(port, {.Beacon = 0}), "0 Beacon(0,0,Disabled)");
    EXPECT_EQ(setPort(tag(SECOND_PORT), {.Beacon = 1}), "0 Beacon(60,0,Enabled)");
}

TEST_F(MalChanges, PortSpeed)
{
    EXPECT_EQ(after(MAL_SetPhyPortSpeedSettings(port, "1Gb", 4, 1)), "4 ");
    EXPECT_EQ(after(MAL_SetPhyPortSpeedSettings(nic, "1Gb", 4, 1)), "114 ");
    EXPECT_EQ(after(MAL_SetPhyPortSpeedSettings(port, "", 2, -1)), "430 SetPortSpeed(~,Auto-Negotiate,~)");
    EXPECT_EQ(after(MAL_SetPhyPortSpeedSettings(port, "1Gb", 3, -128)), "431 SetPortSpeed(1Gb,Force,~)");
    EXPECT_EQ(after(MAL_SetPhyPortSpeedSettings(port, "40Gb", 3, 0)), "434 SetPortSpeed(40Gb,Force,0)");
    EXPECT_EQ(after(MAL_SetPhyPortSpeedSettings(port, "1Gb", 3, 7)), "0 SetPortSpeed(1Gb,Force,7)");
    for (const auto& [code, status] :
         {std::pair{6, 432u}, {7, 432u}, {223, 432u}, {222, 433u}, {226, 248u}, {229, 248u}, {240, 0u}, {0, 114u}}) {
        failNextAction(code);
        EXPECT_EQ(MAL_SetPhyPortSpeedSettings(port, nullptr, 1, -1), status) << code;
    }

    MalPhySpeedSettings settings{};
    ASSERT_EQ(MAL_GetPhyPortSpeedSettings(port, &settings), 0u);
    EXPECT_EQ(
        std::string(settings.ConfiguredSpeed) + " " + settings.ForceSpeedsSupported + " " + settings.ANSpeedsSupported,
        "1Gb 10Gb,1Gb 10Gb,1Gb,10Gb/1Gb");
    EXPECT_EQ(settings.mode, 3u);
    EXPECT_EQ(settings.DACCableLength, 7);
    service.at(PORT).set("ConfiguredSpeed", "N/A");
    EXPECT_EQ(MAL_GetPhyPortSpeedSettings(port, &settings), 251u);
}

TEST_F(MalChanges, VnTagsAndThrottle)
{
    int32_t value = 0;
    EXPECT_EQ(MAL_SetTxThrottle(port, 33), 0u);
    EXPECT_EQ(MAL_GetTxThrottle(port, &value), 0u);
    EXPECT_EQ(value, 33);

    EXPECT_EQ(MAL_SetVNTagState(port, 1), 247u);
    EXPECT_EQ(MAL_SetVNTagState(port, 5), 0u);
    EXPECT_EQ(MAL_SetVNTagState(tag(SECOND_PORT), 1), 251u);

    hideName("VNTagProfile1");
    EXPECT_EQ(MAL_VNTagConfigProvisionInfo(port, 4, "/etc/profile.cfg"), 0u);
    EXPECT_EQ(service.at(PORT).text("VNTagProfile3/.Provisioned"), "/etc/profile.cfg");
    EXPECT_EQ(MAL_VNTagConfigProvisionInfo(port, 2, "x"), 114u);
    EXPECT_EQ(MAL_VNTagConfigProvisionInfo(tag(SECOND_PORT), 4, "x"), 251u);
}

TEST_F(MalChanges, FatDataIsFetchedWhileItIsValid)
{
    EXPECT_EQ(MAL_GetFatData(controller, folder.path("fat").c_str()), 0u);
    EXPECT_EQ(folder.read("fat"), "FAT data of KZ50217001\n");
    EXPECT_EQ(MAL_ClearFatData(controller), 0u);
    service.clearCalls();
    EXPECT_EQ(after(MAL_GetFatData(controller, "/nowhere")), "600 ");
}

TEST_F(MalChanges, FirmwareAndErasing)
{
    const std::string image = folder.write("image", "12.0.1\n");
    EXPECT_EQ(MAL_UpgradeFlash(controller, image.c_str()), 0u);
    EXPECT_EQ(service.at(OLDER_ADAPTER).text("FirmwareVersionOnFlash"), "12.0.1");
    EXPECT_EQ(MAL_UpgradeFlash(controller, "/nowhere"), 319u);

    EXPECT_EQ(MAL_Run_FwCli(controller, "", "x"), 4u);
    EXPECT_EQ(MAL_Run_FwCli(controller, "version", folder.path("answer").c_str()), 0u);
    EXPECT_EQ(folder.read("answer"), "version of KZ50217001\n");

    service.clearCalls();
    EXPECT_EQ(after(MAL_EraseConfig(nic, "EraseNICConfiguration", 0)), "0 EraseNICConfiguration()");
    EXPECT_EQ(after(MAL_EraseConfig(tag(ISCSI), "EraseConfiguration", 0xFF)), "0 EraseConfiguration(~)");
    EXPECT_EQ(after(MAL_EraseConfig(controller, "EraseAllConfiguration", 0)), "247 EraseAllConfiguration()");
    EXPECT_EQ(after(MAL_EraseConfiguration(tag(ISCSI))), "0 EraseConfiguration(~)");
    EXPECT_EQ(after(MAL_ResetFactoryDefaults(controller)), "0 ResetFactoryDefaults(~)");
    failNextAction(77);
    EXPECT_EQ(MAL_ResetFactoryDefaults(controller), 77u);

    service.injectFault({.verb = "status"});
    EXPECT_EQ(MAL_UpgradeFlash(controller, image.c_str()), 55u);
    failNextAction(77);
    EXPECT_EQ(MAL_ResetFactoryDefaults(controller), 1u);
}

TEST_F(MalChanges, PropertiesByPath)
{
    int32_t found = 0, parent = 0, code = 9;
    EXPECT_EQ(_GetDizaTagFromPath("\\Bandcore1//NICPhysicalHBA4/", &found, &parent), 0u);
    EXPECT_EQ(std::pair(found, parent), std::pair(nic, controller));
    for (const char* malformed : {"/B", "Bandcore1/EventLog", "///", ""})
        EXPECT_EQ(_GetDizaTagFromPath(malformed, &found, &parent), 4u) << malformed;
    EXPECT_EQ(_GetDizaTagFromPath("/Bandcore1/Nothing", &found, &parent), 27u);
    EXPECT_EQ(found, 0);

    char value[11] = "unread";
    uint32_t room = 10;
    EXPECT_EQ(MAL_GetPropValFromPath("/Bandcore1/SerialNumber", value, &room, &code), 7u);
    EXPECT_EQ(room, 11u);
    EXPECT_STREQ(value, "unread");
    EXPECT_EQ(MAL_GetPropValFromPath("/Bandcore1/SerialNumber", value, &room, &code), 0u);
    EXPECT_STREQ(value, "KZ50217001");
    EXPECT_EQ(code, 0);

    EXPECT_EQ(after(MAL_SetPropValFromPath("/DIZADebugLevel", "123", 2, &code)), "0 DIZADebugLevel=12");
    EXPECT_EQ(MAL_SetPropValFromPath("/Bandcore1/SerialNumber", "1", 1, &code), 114u);
    EXPECT_EQ(code, service::READ_ONLY);
}

TEST_F(MalChanges, ActionsByPath)
{
    const std::pair<std::vector<const char*>, std::string> cases[] = {
        {{"cablelength=3=4", "MODE==Force", "Speed=1Gb"}, "0 SetPortSpeed(1Gb,Force,3,~,~,~)"},
        {{"Mode=Default", "Colour=red"}, "0 SetPortSpeed(~,Default,~,~,~,~)"},
        {{"Speed=1Gb"}, "4 "},
        {{"Mode"}, "4 "},
        {{"Mode=Default", "a=1", "b=2", "c=3"}, "4 "},
        {std::vector<const char*>(7, "Mode=Default"), "4 "},
        {{"Mode=Fast"}, "114 SetPortSpeed(~,Fast,~,~,~,~)"},
    };
    int32_t code = 0;
    for (const auto& [texts, expected] : cases)
        EXPECT_EQ(after(MAL_DoActionFromPath("/Bandcore1/PortDiscoveryAndConfiguration0/SetPortSpeed",
                                             uint32_t(texts.size()), texts.data(), &code)),
                  expected);
    EXPECT_EQ(code, service::INVALID_VALUE);
}

TEST_F(MalChanges, NoFailureIsLost)
{
    const std::string image = folder.write("image", "12.0.1\n"), file = folder.path("file");
    const MAL_NicPhysicalSettings ofNic = {0, 40, {6, 0xAB, 0, 0, 0, 1}, 1, 0};
    const MAL_PortSettings ofPort = {1, 0};
    int32_t code;
    testWithEachCallFailing({
        {"NIC", [&] { return MAL_SetNicPhysicalProperties(nic, &ofNic); }},
        {"boot", [&] { return MAL_SetNetbootParams(nic, "PXE", 1); }},
        {"VLAN", [&] { return MAL_SetVLANProps(nic, 1, 2); }},
        {"volatile", [&] { return MAL_SetVolatileMACAddress(nic, MAC); }},
        {"permanent", [&] { return MAL_SetNonVolatileMACAddress(nic, MAC); }},
        {"port", [&] { return MAL_SetPortPhysicalProperties(port, &ofPort); }},
        {"speed", [&] { return MAL_SetPhyPortSpeedSettings(port, "1Gb", 3, 2); }},
        {"throttle", [&] { return MAL_SetTxThrottle(port, 2); }},
        {"VN-tags", [&] { return MAL_SetVNTagState(port, 1); }, {}, 247},
        {"provision", [&] { return MAL_VNTagConfigProvisionInfo(port, 4, "x"); }, {"find VNTagProfile1"}},
        {"events", [&] { return MAL_ClearEventLog(controller); }},
        {"FAT", [&] { return MAL_GetFatData(controller, file.c_str()); }, {"find FATDataValid", "get FATDataValid"}},
        {"no FAT", [&] { return MAL_ClearFatData(controller); }},
        {"flash", [&] { return MAL_UpgradeFlash(controller, image.c_str()); }},
        {"factory", [&] { return MAL_ResetFactoryDefaults(controller); }, {"status "}},
        {"erase", [&] { return MAL_EraseConfig(controller, "EraseAllConfiguration", 0); }, {"status "}, 247},
        {"erase iSCSI", [&] { return MAL_EraseConfiguration(tag(ISCSI)); }},
        {"command", [&] { return MAL_Run_FwCli(controller, "version", file.c_str()); }},
        {"debug", [&] { return MAL_SetDizaDebugLevel(3); }},
        {"value", [&] { return MAL_SetPropValFromPath("/DIZADebugLevel", "1", 1, &code); }},
        {"action", [&] { return MAL_DoActionFromPath("/Bandcore1/EventLog/ClearEventLog", 0, nullptr, &code); }},
    });
}
