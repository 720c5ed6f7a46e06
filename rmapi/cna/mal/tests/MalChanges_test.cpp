// Tests the changes of controllers, ports and NIC functions, and the access to properties and actions by their paths.
#include "RmCna.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/MalPaths.h"
#include "rmapi/cna/mal/MalPort.h"
#include "simulation/testing/MalOperations.h"
#include "simulation/testing/TestFolder.h"

using namespace converged;

namespace {

constexpr HBA_NAME MAC = {{6, 0xAB, 0, 0, 0, 0x1F}};
constexpr HBA_NAME ALL_ONES = {{255, 255, 255, 255, 255, 255}};
constexpr char NO_REQUESTS[] = "";

// A code that the service can return, and that the library does not interpret.
constexpr int32_t OTHER_SERVICE_CODE = 77;

// A status, and the changes that the library has requested from the service. In the text, "~" stands for an omitted
// parameter.
using Result = std::pair<RM_STATUS, std::string>;

class MalChanges : public MalOperations {
protected:
    // Call this with the status of an operation. Returns this status and the requests that the operation has sent.
    Result withRequests(RM_STATUS status) { return {status, service.takeChanges()}; }

    Result setNic(const MAL_NicPhysicalSettings& settings)
    {
        return withRequests(MAL_SetNicPhysicalProperties(nic, &settings));
    }
    Result setPort(int32_t portTag, const MAL_PortSettings& settings)
    {
        return withRequests(MAL_SetPortPhysicalProperties(portTag, &settings));
    }

    const int32_t controller = tag(OLDER_ADAPTER), port = tag(PORT), nic = tag(NIC);
    TestFolder folder;
};

}  // namespace

TEST_F(MalChanges, WritesSettingsOfANicFunction)
{
    // An address with only one bits means "do not change".
    EXPECT_EQ(setNic({.MaxBitsPerSecond = 0, .MACAddress = {255, 255, 255, 255, 255, 255}}),
              Result(RM_STATUS_OK, NO_REQUESTS));
    constexpr int32_t INVALID_STATE = 3;
    EXPECT_EQ(setNic({.MaxBitsPerSecond = 40, .SRIOVState = INVALID_STATE}),
              Result(RM_STATUS_ERROR_PARAM_VALUE, NO_REQUESTS));
    EXPECT_EQ(
        setNic({.unused = 0,
                .MaxBitsPerSecond = 40,
                .MACAddress = {6, 0xAB, 0, 0, 0, 1},
                .SRIOVState = MAL_ENABLED,
                .VEPAState = MAL_DISABLED}),
        Result(RM_STATUS_OK, "SRIOVState=Enabled VEPAState=Disabled MacAddress=06-ab-00-00-00-01 MaxBitsPerSecond=40"));

    // Settings for booting from the network.
    EXPECT_EQ(withRequests(MAL_SetNetbootParams(nic, nullptr, 0)), Result(RM_STATUS_OK, "SetNetworkBoot(Disabled,~)"));
    EXPECT_EQ(withRequests(MAL_SetNetbootParams(nic, "iBFT", 7)), Result(RM_STATUS_OK, "SetNetworkBoot(Enabled,iBFT)"));
    EXPECT_EQ(withRequests(MAL_SetVLANProps(nic, 4000, 6)), Result(RM_STATUS_OK, "ConfigureVLAN(4000,6)"));
    EXPECT_EQ(withRequests(MAL_SetVLANProps(nic, 0xFFFFFFFF, 6)),
              Result(RM_STATUS_ERROR_MAL, "ConfigureVLAN(4294967295,6)"));

    // A failed action with the code 0 counts as a success.
    failNextAction(MAL_SUCCESS);
    EXPECT_EQ(MAL_SetVLANProps(nic, 5, 6), RM_STATUS_OK);

    // MAC addresses. The service is not called with an address that is not valid.
    service.clearCalls();
    EXPECT_EQ(withRequests(MAL_SetVolatileMACAddress(nic, MAC)),
              Result(RM_STATUS_OK, "VolatileMACAddress=06-ab-00-00-00-1f"));
    EXPECT_EQ(withRequests(MAL_SetNonVolatileMACAddress(nic, MAC)),
              Result(RM_STATUS_OK, "PermanentMacAddress=06-ab-00-00-00-1f"));
    EXPECT_EQ(MAL_SetVolatileMACAddress(nic, {}), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(MAL_SetNonVolatileMACAddress(nic, ALL_ONES), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_TRUE(service.calls().empty());
}

TEST_F(MalChanges, OnlyOneBeaconOfAnAdapterCanBeOn)
{
    constexpr int32_t INVALID_BEACON = 5, INVALID_STATE = 2;  // mean "do not change"
    EXPECT_EQ(setPort(port, {.Beacon = INVALID_BEACON, .PortState = INVALID_STATE}), Result(RM_STATUS_OK, NO_REQUESTS));
    EXPECT_EQ(setPort(port, {.Beacon = MAL_ENABLED, .PortState = MAL_DISABLED}),
              Result(RM_STATUS_OK, "PortState=Disabled Beacon(60,0,Enabled)"));

    // The beacon of the second port can only be switched on after the beacon of the first port is off.
    EXPECT_EQ(setPort(tag(SECOND_PORT), {.Beacon = MAL_ENABLED}),
              Result(RM_STATUS_ERROR_BEACON_ONE_PORT, "Beacon(60,0,Enabled)"));
    EXPECT_EQ(setPort(port, {.Beacon = MAL_DISABLED}), Result(RM_STATUS_OK, "Beacon(0,0,Disabled)"));
    EXPECT_EQ(setPort(tag(SECOND_PORT), {.Beacon = MAL_ENABLED}), Result(RM_STATUS_OK, "Beacon(60,0,Enabled)"));
}

TEST_F(MalChanges, SetsAndReadsTheSpeedOfAPort)
{
    constexpr int INVALID_MODE = 4;
    constexpr int8_t NO_LENGTH = -1;
    const auto setSpeed = [&](int32_t portTag, const char* speed, int mode, int8_t cableLength) {
        return withRequests(MAL_SetPhyPortSpeedSettings(portTag, speed, mode, cableLength));
    };

    // The library does not send these requests to the service, because the mode is unknown, or because the tag does not
    // belong to a port.
    EXPECT_EQ(setSpeed(port, "1Gb", INVALID_MODE, 1), Result(RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS));
    EXPECT_EQ(setSpeed(nic, "1Gb", INVALID_MODE, 1), Result(RM_STATUS_ERROR_MAL, NO_REQUESTS));

    // The service refuses the first three settings.
    EXPECT_EQ(setSpeed(port, "", PHY_SPEED_AUTO, NO_LENGTH),
              Result(RM_STATUS_ERROR_SPEED_REQUIRED, "SetPortSpeed(~,Auto-Negotiate,~)"));
    EXPECT_EQ(setSpeed(port, "1Gb", PHY_SPEED_FORCE, -128),
              Result(RM_STATUS_ERROR_CABLE_LENGTH_REQUIRED, "SetPortSpeed(1Gb,Force,~)"));
    EXPECT_EQ(setSpeed(port, "40Gb", PHY_SPEED_FORCE, 0),
              Result(RM_STATUS_ERROR_PORT_SPEED_NOT_SUPPORTED, "SetPortSpeed(40Gb,Force,0)"));
    EXPECT_EQ(setSpeed(port, "1Gb", PHY_SPEED_FORCE, 7), Result(RM_STATUS_OK, "SetPortSpeed(1Gb,Force,7)"));

    // Other codes of the service, and the status that the library returns for each.
    const struct {
        int32_t serviceCode;
        RM_STATUS status;
    } failures[] = {
        {6, RM_STATUS_ERROR_PHY_VALUES},
        {7, RM_STATUS_ERROR_PHY_VALUES},
        {223, RM_STATUS_ERROR_PHY_VALUES},
        {222, RM_STATUS_ERROR_SET_PORT_SPEED},
        {226, RM_STATUS_ERROR_HW_NOT_SUPPORTED},
        {229, RM_STATUS_ERROR_HW_NOT_SUPPORTED},
        {240, RM_STATUS_OK},
        {0, RM_STATUS_ERROR_MAL},
    };
    for (const auto& [serviceCode, status] : failures) {
        failNextAction(serviceCode);
        EXPECT_EQ(MAL_SetPhyPortSpeedSettings(port, nullptr, PHY_SPEED_DEFAULT, NO_LENGTH), status) << serviceCode;
    }

    // The port has the settings of the only successful call.
    MalPhySpeedSettings settings{};
    ASSERT_EQ(MAL_GetPhyPortSpeedSettings(port, &settings), RM_STATUS_OK);
    EXPECT_EQ(
        std::string(settings.ConfiguredSpeed) + " " + settings.ForceSpeedsSupported + " " + settings.ANSpeedsSupported,
        "1Gb 10Gb,1Gb 10Gb,1Gb,10Gb/1Gb");
    EXPECT_EQ(settings.mode, PHY_SPEED_FORCE);
    EXPECT_EQ(settings.DACCableLength, 7);

    // A port without speed settings.
    service.at(PORT).set("ConfiguredSpeed", "N/A");
    EXPECT_EQ(MAL_GetPhyPortSpeedSettings(port, &settings), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(MalChanges, SetsTheThrottleAndVnTagsOfAPort)
{
    int32_t throttle = 0;
    EXPECT_EQ(MAL_SetTxThrottle(port, 33), RM_STATUS_OK);
    EXPECT_EQ(MAL_GetTxThrottle(port, &throttle), RM_STATUS_OK);
    EXPECT_EQ(throttle, 33);

    // Only a change of the state needs a reboot. The second port has no VN-tags.
    EXPECT_EQ(MAL_SetVNTagState(port, 1), RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(MAL_SetVNTagState(port, 5), RM_STATUS_OK) << "5 also means enabled";
    EXPECT_EQ(MAL_SetVNTagState(tag(SECOND_PORT), 1), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // The profile of function 4 is found, although the service cannot find another profile.
    hideName("VNTagProfile1");
    EXPECT_EQ(MAL_VNTagConfigProvisionInfo(port, 4, "/etc/profile.cfg"), RM_STATUS_OK);
    EXPECT_EQ(service.at(PORT).text("VNTagProfile3/.Provisioned"), "/etc/profile.cfg");
    EXPECT_EQ(MAL_VNTagConfigProvisionInfo(port, 2, "x"), RM_STATUS_ERROR_MAL) << "no profile for function 2";
    EXPECT_EQ(MAL_VNTagConfigProvisionInfo(tag(SECOND_PORT), 4, "x"), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(MalChanges, SavesFatDataOnlyWhileItIsValid)
{
    EXPECT_EQ(MAL_GetFatData(controller, folder.path("fat").c_str()), RM_STATUS_OK);
    EXPECT_EQ(folder.read("fat"), "FAT data of KZ50217001\n");

    EXPECT_EQ(MAL_ClearFatData(controller), RM_STATUS_OK);
    service.clearCalls();
    EXPECT_EQ(withRequests(MAL_GetFatData(controller, "/nowhere")), Result(MAL_NO_FAT_DATA, NO_REQUESTS));
}

TEST_F(MalChanges, UpdatesFirmwareAndErasesConfigurations)
{
    constexpr uint8_t EMPTY_PARAMETER = 0, NO_PARAMETER = 0xFF;
    constexpr RM_STATUS FILE_ERROR = 319;  // a code of the service

    // Update the firmware.
    const std::string image = folder.write("image", "12.0.1\n");
    EXPECT_EQ(MAL_UpgradeFlash(controller, image.c_str()), RM_STATUS_OK);
    EXPECT_EQ(service.at(OLDER_ADAPTER).text("FirmwareVersionOnFlash"), "12.0.1");
    EXPECT_EQ(MAL_UpgradeFlash(controller, "/nowhere"), FILE_ERROR);

    // Run a command of the firmware.
    EXPECT_EQ(MAL_Run_FwCli(controller, "", "x"), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_Run_FwCli(controller, "version", folder.path("answer").c_str()), RM_STATUS_OK);
    EXPECT_EQ(folder.read("answer"), "version of KZ50217001\n");

    // Erase configurations.
    service.clearCalls();
    EXPECT_EQ(withRequests(MAL_EraseConfig(nic, "EraseNICConfiguration", EMPTY_PARAMETER)),
              Result(RM_STATUS_OK, "EraseNICConfiguration()"));
    EXPECT_EQ(withRequests(MAL_EraseConfig(tag(ISCSI), "EraseConfiguration", NO_PARAMETER)),
              Result(RM_STATUS_OK, "EraseConfiguration(~)"));
    EXPECT_EQ(withRequests(MAL_EraseConfig(controller, "EraseAllConfiguration", EMPTY_PARAMETER)),
              Result(RM_STATUS_ERROR_REBOOT_REQUIRED, "EraseAllConfiguration()"));
    EXPECT_EQ(withRequests(MAL_EraseConfiguration(tag(ISCSI))), Result(RM_STATUS_OK, "EraseConfiguration(~)"));
    EXPECT_EQ(withRequests(MAL_ResetFactoryDefaults(controller)), Result(RM_STATUS_OK, "ResetFactoryDefaults(~)"));
    failNextAction(OTHER_SERVICE_CODE);
    EXPECT_EQ(MAL_ResetFactoryDefaults(controller), RM_STATUS(OTHER_SERVICE_CODE));

    // The service does not return the code of the last call.
    constexpr RM_STATUS FAILED_ACTION = 1;
    service.injectFault({.verb = "status"});
    EXPECT_EQ(MAL_UpgradeFlash(controller, image.c_str()), MAL_NO_UPGRADE_STATUS);
    failNextAction(OTHER_SERVICE_CODE);
    EXPECT_EQ(MAL_ResetFactoryDefaults(controller), FAILED_ACTION);
}

TEST_F(MalChanges, ReadsAndWritesPropertiesByPath)
{
    // Find a node by its path.
    int32_t found = 0, parent = 0, serviceCode = 9;
    EXPECT_EQ(_GetDizaTagFromPath("\\Bandcore1//NICPhysicalHBA4/", &found, &parent), RM_STATUS_OK);
    EXPECT_EQ(std::pair(found, parent), std::pair(nic, controller));
    for (const char* malformedPath : {"/B", "Bandcore1/EventLog", "///", ""})
        EXPECT_EQ(_GetDizaTagFromPath(malformedPath, &found, &parent), RM_STATUS_ERROR_INVALID_ARG) << malformedPath;
    EXPECT_EQ(_GetDizaTagFromPath("/Bandcore1/Nothing", &found, &parent), RM_STATUS_ERROR_TARGET_NOT_FOUND);
    EXPECT_EQ(found, 0);

    // Read a text with 10 characters: first into a buffer that is too small, and then into one with the required size.
    char value[11] = "unread";
    uint32_t size = 10;
    EXPECT_EQ(MAL_GetPropValFromPath("/Bandcore1/SerialNumber", value, &size, &serviceCode), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(size, 11u);
    EXPECT_STREQ(value, "unread");
    EXPECT_EQ(MAL_GetPropValFromPath("/Bandcore1/SerialNumber", value, &size, &serviceCode), RM_STATUS_OK);
    EXPECT_STREQ(value, "KZ50217001");
    EXPECT_EQ(serviceCode, MAL_SUCCESS);

    // Write the first two characters of a text. The service refuses to write the serial number.
    EXPECT_EQ(withRequests(MAL_SetPropValFromPath("/DIZADebugLevel", "123", 2, &serviceCode)),
              Result(RM_STATUS_OK, "DIZADebugLevel=12"));
    EXPECT_EQ(MAL_SetPropValFromPath("/Bandcore1/SerialNumber", "1", 1, &serviceCode), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(serviceCode, service::READ_ONLY);
}

TEST_F(MalChanges, RunsActionsByPath)
{
    const struct {
        std::vector<const char*> parameters;
        Result expected;
    } cases[] = {
        {{"cablelength=3=4", "MODE==Force", "Speed=1Gb"}, {RM_STATUS_OK, "SetPortSpeed(1Gb,Force,3,~,~,~)"}},
        {{"Mode=Default", "Colour=red"}, {RM_STATUS_OK, "SetPortSpeed(~,Default,~,~,~,~)"}},
        // The action requires the parameter "Mode".
        {{"Speed=1Gb"}, {RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS}},
        {{"Mode"}, {RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS}},
        // These are too many parameters: first for this action, and then for any action.
        {{"Mode=Default", "a=1", "b=2", "c=3"}, {RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS}},
        {std::vector<const char*>(7, "Mode=Default"), {RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS}},
        // The service refuses this value.
        {{"Mode=Fast"}, {RM_STATUS_ERROR_MAL, "SetPortSpeed(~,Fast,~,~,~,~)"}},
    };
    int32_t serviceCode = 0;
    for (const auto& [parameters, expected] : cases)
        EXPECT_EQ(withRequests(MAL_DoActionFromPath("/Bandcore1/PortDiscoveryAndConfiguration0/SetPortSpeed",
                                                    uint32_t(parameters.size()), parameters.data(), &serviceCode)),
                  expected);
    EXPECT_EQ(serviceCode, service::INVALID_VALUE);
}

// Repeats each operation, and lets another call to the service fail each time. The operation must report the failure,
// except for the calls that are listed with it.
TEST_F(MalChanges, ReportsEachFailedCall)
{
    const std::string image = folder.write("image", "12.0.1\n"), file = folder.path("file");
    const MAL_NicPhysicalSettings nicSettings = {.unused = 0,
                                                 .MaxBitsPerSecond = 40,
                                                 .MACAddress = {6, 0xAB, 0, 0, 0, 1},
                                                 .SRIOVState = MAL_ENABLED,
                                                 .VEPAState = MAL_DISABLED};
    const MAL_PortSettings portSettings = {.Beacon = MAL_ENABLED, .PortState = MAL_DISABLED};
    int32_t code;
    testWithEachCallFailing({
        {"NIC", [&] { return MAL_SetNicPhysicalProperties(nic, &nicSettings); }},
        {"boot", [&] { return MAL_SetNetbootParams(nic, "PXE", 1); }},
        {"VLAN", [&] { return MAL_SetVLANProps(nic, 1, 2); }},
        {"volatile", [&] { return MAL_SetVolatileMACAddress(nic, MAC); }},
        {"permanent", [&] { return MAL_SetNonVolatileMACAddress(nic, MAC); }},
        {"port", [&] { return MAL_SetPortPhysicalProperties(port, &portSettings); }},
        {"speed", [&] { return MAL_SetPhyPortSpeedSettings(port, "1Gb", PHY_SPEED_FORCE, 2); }},
        {"throttle", [&] { return MAL_SetTxThrottle(port, 2); }},
        {"VN-tags", [&] { return MAL_SetVNTagState(port, 1); }, {}, RM_STATUS_ERROR_REBOOT_REQUIRED},
        {"provision", [&] { return MAL_VNTagConfigProvisionInfo(port, 4, "x"); }, {"find VNTagProfile1"}},
        {"events", [&] { return MAL_ClearEventLog(controller); }},
        {"FAT", [&] { return MAL_GetFatData(controller, file.c_str()); }, {"find FATDataValid", "get FATDataValid"}},
        {"no FAT", [&] { return MAL_ClearFatData(controller); }},
        {"flash", [&] { return MAL_UpgradeFlash(controller, image.c_str()); }},
        {"factory", [&] { return MAL_ResetFactoryDefaults(controller); }, {"status "}},
        {"erase",
         [&] { return MAL_EraseConfig(controller, "EraseAllConfiguration", 0); },
         {"status "},
         RM_STATUS_ERROR_REBOOT_REQUIRED},
        {"erase iSCSI", [&] { return MAL_EraseConfiguration(tag(ISCSI)); }},
        {"command", [&] { return MAL_Run_FwCli(controller, "version", file.c_str()); }},
        {"debug", [&] { return MAL_SetDizaDebugLevel(3); }},
        {"value", [&] { return MAL_SetPropValFromPath("/DIZADebugLevel", "1", 1, &code); }},
        {"action", [&] { return MAL_DoActionFromPath("/Bandcore1/EventLog/ClearEventLog", 0, nullptr, &code); }},
    });
}
