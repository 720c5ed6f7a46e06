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

// The status of an operation, and the requests that the service has received: "PROPERTY=VALUE" writes a property, and
// "NAME(...)" runs an action. "~" stands for an omitted parameter.
using Result = std::pair<RM_STATUS, std::string>;

class MalChanges : public MalOperations {
protected:
    // Pass the status that an operation has returned. The function adds the requests that the operation has sent.
    Result getStatusAndRequests(RM_STATUS status) { return {status, service.takeWritesAndActions()}; }

    Result setNic(const MAL_NicPhysicalSettings& settings)
    {
        return getStatusAndRequests(MAL_SetNicPhysicalProperties(nic, &settings));
    }
    Result setPort(int32_t portTag, const MAL_PortSettings& settings)
    {
        return getStatusAndRequests(MAL_SetPortPhysicalProperties(portTag, &settings));
    }

    const int32_t controller = tag(OLDER_ADAPTER), port = tag(PORT), nic = tag(NIC);
    TestFolder folder;
};

}  // namespace

TEST_F(MalChanges, WritesSettingsOfANicFunction)
{
    // An address whose bits are all 1 means "do not change the address". A limit of 0 means "do not change the limit".
    EXPECT_EQ(setNic({.MaxBitsPerSecond = 0, .MACAddress = {255, 255, 255, 255, 255, 255}}),
              Result(RM_STATUS_OK, NO_REQUESTS));

    // The state of SR-IOV is not valid, so no setting is written.
    constexpr int32_t INVALID_STATE = 3;
    EXPECT_EQ(setNic({.MaxBitsPerSecond = 40, .SRIOVState = INVALID_STATE}),
              Result(RM_STATUS_ERROR_PARAM_VALUE, NO_REQUESTS));

    // Write all settings.
    EXPECT_EQ(
        setNic({.unused = 0,
                .MaxBitsPerSecond = 40,
                .MACAddress = {6, 0xAB, 0, 0, 0, 1},
                .SRIOVState = MAL_ENABLED,
                .VEPAState = MAL_DISABLED}),
        Result(RM_STATUS_OK, "SRIOVState=Enabled VEPAState=Disabled MacAddress=06-ab-00-00-00-01 MaxBitsPerSecond=40"));

    // Disable and enable booting from the network. Any number except 0 enables it. In the first request, "~" stands for
    // the boot method, which the caller omits.
    constexpr int DISABLE = 0, ENABLE = 7;
    EXPECT_EQ(getStatusAndRequests(MAL_SetNetbootParams(nic, nullptr, DISABLE)),
              Result(RM_STATUS_OK, "SetNetworkBoot(Disabled,~)"));
    EXPECT_EQ(getStatusAndRequests(MAL_SetNetbootParams(nic, "iBFT", ENABLE)),
              Result(RM_STATUS_OK, "SetNetworkBoot(Enabled,iBFT)"));

    // Set the VLAN for booting. The service refuses an ID that is too large.
    constexpr uint32_t VLAN_ID = 4000, TOO_LARGE_ID = 0xFFFFFFFF, PRIORITY = 6;
    EXPECT_EQ(getStatusAndRequests(MAL_SetVLANProps(nic, VLAN_ID, PRIORITY)),
              Result(RM_STATUS_OK, "ConfigureVLAN(4000,6)"));
    EXPECT_EQ(getStatusAndRequests(MAL_SetVLANProps(nic, TOO_LARGE_ID, PRIORITY)),
              Result(RM_STATUS_ERROR_MAL, "ConfigureVLAN(4294967295,6)"));

    // The service returns a failure for the next action, but records the code MAL_SUCCESS. For this action, the library
    // trusts the recorded code more than the status (see MAL_IGNORE_FAILURE_WITHOUT_CODE), and returns success.
    failNextAction(MAL_SUCCESS);
    EXPECT_EQ(MAL_SetVLANProps(nic, VLAN_ID, PRIORITY), RM_STATUS_OK);

    // Set the MAC address for booting, and the permanent MAC address.
    service.clearCalls();
    EXPECT_EQ(getStatusAndRequests(MAL_SetVolatileMACAddress(nic, MAC)),
              Result(RM_STATUS_OK, "VolatileMACAddress=06-ab-00-00-00-1f"));
    EXPECT_EQ(getStatusAndRequests(MAL_SetNonVolatileMACAddress(nic, MAC)),
              Result(RM_STATUS_OK, "PermanentMacAddress=06-ab-00-00-00-1f"));

    // An address whose bits are all 0 or all 1 is not valid. The library refuses it without a call to the service.
    EXPECT_EQ(MAL_SetVolatileMACAddress(nic, {}), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(MAL_SetNonVolatileMACAddress(nic, ALL_ONES), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_TRUE(service.calls().empty());
}

TEST_F(MalChanges, OnlyOneBeaconOfAnAdapterCanBeOn)
{
    // The same call changes the state of a port (enabled or disabled) and its beacon, a lamp that helps to find the
    // port. If both values are not valid, the call changes nothing.
    constexpr int32_t INVALID_BEACON = 5, INVALID_STATE = 2;
    EXPECT_EQ(setPort(port, {.Beacon = INVALID_BEACON, .PortState = INVALID_STATE}), Result(RM_STATUS_OK, NO_REQUESTS));

    // Disable the first port, and switch its beacon on for 60 seconds. The arguments of the action are the duration, an
    // interval, and the new state.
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
    constexpr int8_t NO_LENGTH = -1, ALSO_NO_LENGTH = -128;  // a negative length of the cable is not sent
    const auto setSpeed = [&](int32_t portTag, const char* speed, int mode, int8_t cableLength) {
        return getStatusAndRequests(MAL_SetPhyPortSpeedSettings(portTag, speed, mode, cableLength));
    };

    // The library does not send these requests. The first one has an unknown mode. In the second one, the tag does not
    // belong to a port, which is checked first.
    EXPECT_EQ(setSpeed(port, "1Gb", INVALID_MODE, 1), Result(RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS));
    EXPECT_EQ(setSpeed(nic, "1Gb", INVALID_MODE, 1), Result(RM_STATUS_ERROR_MAL, NO_REQUESTS));

    // The service refuses these settings: the speed or the length of the cable is missing ("~"), or the port does not
    // support the speed.
    EXPECT_EQ(setSpeed(port, "", PHY_SPEED_AUTO, NO_LENGTH),
              Result(RM_STATUS_ERROR_SPEED_REQUIRED, "SetPortSpeed(~,Auto-Negotiate,~)"));
    EXPECT_EQ(setSpeed(port, "1Gb", PHY_SPEED_FORCE, ALSO_NO_LENGTH),
              Result(RM_STATUS_ERROR_CABLE_LENGTH_REQUIRED, "SetPortSpeed(1Gb,Force,~)"));
    EXPECT_EQ(setSpeed(port, "40Gb", PHY_SPEED_FORCE, 0),
              Result(RM_STATUS_ERROR_PORT_SPEED_NOT_SUPPORTED, "SetPortSpeed(40Gb,Force,0)"));

    // These settings are valid.
    EXPECT_EQ(setSpeed(port, "1Gb", PHY_SPEED_FORCE, 7), Result(RM_STATUS_OK, "SetPortSpeed(1Gb,Force,7)"));

    // The action fails, and the library converts the code that the service has recorded (see SPEED_FAILURES in
    // MalPort.cpp). Only code 240 counts as a success.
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

    // The port still has the valid settings from above: 1 Gbit/s, without negotiation, and a cable with a length of 7.
    // The failed actions have not changed them.
    MalPhySpeedSettings settings{};
    ASSERT_EQ(MAL_GetPhyPortSpeedSettings(port, &settings), RM_STATUS_OK);
    EXPECT_STREQ(settings.ConfiguredSpeed, "1Gb");
    EXPECT_STREQ(settings.ForceSpeedsSupported, "10Gb,1Gb");
    EXPECT_STREQ(settings.ANSpeedsSupported, "10Gb,1Gb,10Gb/1Gb");
    EXPECT_EQ(settings.mode, PHY_SPEED_FORCE);
    EXPECT_EQ(settings.DACCableLength, 7);

    // Now the port has no speed settings.
    service.at(PORT).set("ConfiguredSpeed", "N/A");
    EXPECT_EQ(MAL_GetPhyPortSpeedSettings(port, &settings), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(MalChanges, SetsTheThrottleAndVnTagsOfAPort)
{
    int32_t throttle = 0;
    EXPECT_EQ(MAL_SetTxThrottle(port, 33), RM_STATUS_OK);
    EXPECT_EQ(MAL_GetTxThrottle(port, &throttle), RM_STATUS_OK);
    EXPECT_EQ(throttle, 33);

    // Enable VN-tags. Any number except 0 enables them. A second call changes nothing, so it does not need a reboot.
    // The second port has no VN-tags.
    constexpr int32_t ENABLE = 1, ALSO_ENABLE = 5;
    EXPECT_EQ(MAL_SetVNTagState(port, ENABLE), RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(MAL_SetVNTagState(port, ALSO_ENABLE), RM_STATUS_OK);
    EXPECT_EQ(MAL_SetVNTagState(tag(SECOND_PORT), ENABLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // Configure the VN-tags of PCI function 4. Its profile is VNTagProfile3, which the library must find although
    // VNTagProfile1 cannot be found. PCI function 2 has no profile, and the second port has no VN-tags.
    constexpr int32_t FUNCTION = 4, FUNCTION_WITHOUT_PROFILE = 2;
    hideNameFromClients("VNTagProfile1");
    EXPECT_EQ(MAL_VNTagConfigProvisionInfo(port, FUNCTION, "/etc/profile.cfg"), RM_STATUS_OK);
    EXPECT_EQ(service.at(PORT).text("VNTagProfile3/.Provisioned"), "/etc/profile.cfg");
    EXPECT_EQ(MAL_VNTagConfigProvisionInfo(port, FUNCTION_WITHOUT_PROFILE, "x"), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(MAL_VNTagConfigProvisionInfo(tag(SECOND_PORT), FUNCTION, "x"), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(MalChanges, SavesFatDataOnlyIfTheControllerHasSuchData)
{
    // FAT data describe failures of the firmware.
    EXPECT_EQ(MAL_GetFatData(controller, folder.path("fat").c_str()), RM_STATUS_OK);
    EXPECT_EQ(folder.read("fat"), "FAT data of KZ50217001\n");

    // Clear the data. The library then reports that there are none, and does not request them from the service.
    EXPECT_EQ(MAL_ClearFatData(controller), RM_STATUS_OK);
    service.clearCalls();
    EXPECT_EQ(getStatusAndRequests(MAL_GetFatData(controller, "/nowhere")), Result(MAL_NO_FAT_DATA, NO_REQUESTS));
}

TEST_F(MalChanges, UpdatesFirmwareRunsFirmwareCommandsAndErasesConfigurations)
{
    // Update the firmware. If the service cannot read the file, the library returns the code of the service.
    constexpr RM_STATUS FILE_ERROR = 319;
    const std::string image = folder.write("image", "12.0.1\n");
    EXPECT_EQ(MAL_UpgradeFlash(controller, image.c_str()), RM_STATUS_OK);
    EXPECT_EQ(service.at(OLDER_ADAPTER).text("FirmwareVersionOnFlash"), "12.0.1");
    EXPECT_EQ(MAL_UpgradeFlash(controller, "/nowhere"), FILE_ERROR);

    // Run a command of the firmware. The service writes the result to a file.
    constexpr char NO_COMMAND[] = "";
    EXPECT_EQ(MAL_Run_FwCli(controller, NO_COMMAND, "x"), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(MAL_Run_FwCli(controller, "version", folder.path("answer").c_str()), RM_STATUS_OK);
    EXPECT_EQ(folder.read("answer"), "version of KZ50217001\n");

    // The actions for a NIC function and a controller need an empty parameter: "()". The action for an iSCSI function
    // needs no parameter: "(~)". The configuration of a controller is only erased at the next reboot.
    constexpr uint8_t EMPTY_PARAMETER = 0, NO_PARAMETER = 0xFF;
    service.clearCalls();
    EXPECT_EQ(getStatusAndRequests(MAL_EraseConfig(nic, "EraseNICConfiguration", EMPTY_PARAMETER)),
              Result(RM_STATUS_OK, "EraseNICConfiguration()"));
    EXPECT_EQ(getStatusAndRequests(MAL_EraseConfig(tag(ISCSI), "EraseConfiguration", NO_PARAMETER)),
              Result(RM_STATUS_OK, "EraseConfiguration(~)"));
    EXPECT_EQ(getStatusAndRequests(MAL_EraseConfig(controller, "EraseAllConfiguration", EMPTY_PARAMETER)),
              Result(RM_STATUS_ERROR_REBOOT_REQUIRED, "EraseAllConfiguration()"));

    // MAL_EraseConfiguration() and MAL_ResetFactoryDefaults() also erase configurations. If MAL_ResetFactoryDefaults()
    // fails, it returns the code that the service has recorded.
    EXPECT_EQ(getStatusAndRequests(MAL_EraseConfiguration(tag(ISCSI))), Result(RM_STATUS_OK, "EraseConfiguration(~)"));
    EXPECT_EQ(getStatusAndRequests(MAL_ResetFactoryDefaults(controller)),
              Result(RM_STATUS_OK, "ResetFactoryDefaults(~)"));
    failNextAction(OTHER_SERVICE_CODE);
    EXPECT_EQ(MAL_ResetFactoryDefaults(controller), RM_STATUS(OTHER_SERVICE_CODE));

    // Now the library cannot read the code that the service records for an action.
    constexpr RM_STATUS FAILED_ACTION = 1;
    service.injectFault({.verb = "status"});
    EXPECT_EQ(MAL_UpgradeFlash(controller, image.c_str()), MAL_NO_UPGRADE_STATUS) << "although the update succeeds";
    failNextAction(OTHER_SERVICE_CODE);
    EXPECT_EQ(MAL_ResetFactoryDefaults(controller), FAILED_ACTION) << "must be the status of the action";
}

TEST_F(MalChanges, ReadsAndWritesPropertiesByPath)
{
    // Find a node by its path. Slashes and backslashes separate the names. Two separators in succession count as one.
    int32_t found = 0, parent = 0, serviceCode = 9;
    EXPECT_EQ(_GetDizaTagFromPath("\\Bandcore1//NICPhysicalHBA4/", &found, &parent), RM_STATUS_OK);
    EXPECT_EQ(found, nic);
    EXPECT_EQ(parent, controller);

    // A path must begin with a slash, and have at least three characters and one name.
    for (const char* malformedPath : {"/B", "Bandcore1/EventLog", "///", ""})
        EXPECT_EQ(_GetDizaTagFromPath(malformedPath, &found, &parent), RM_STATUS_ERROR_INVALID_ARG) << malformedPath;

    // No node has this path.
    EXPECT_EQ(_GetDizaTagFromPath("/Bandcore1/Nothing", &found, &parent), RM_STATUS_ERROR_TARGET_NOT_FOUND);
    EXPECT_EQ(found, 0);

    // Read a text with 10 characters. The buffer has no space for the final zero, so the first call fails. It stores
    // the required size, which the second call uses.
    char value[11] = "unread";
    uint32_t size = 10;
    EXPECT_EQ(MAL_GetPropValFromPath("/Bandcore1/SerialNumber", value, &size, &serviceCode), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(size, 11u);
    EXPECT_STREQ(value, "unread");
    EXPECT_EQ(MAL_GetPropValFromPath("/Bandcore1/SerialNumber", value, &size, &serviceCode), RM_STATUS_OK);
    EXPECT_STREQ(value, "KZ50217001");
    EXPECT_EQ(serviceCode, MAL_SUCCESS);

    // Write the first two characters of the text "123". Then try to write the serial number, which is read-only.
    EXPECT_EQ(getStatusAndRequests(MAL_SetPropValFromPath("/DIZADebugLevel", "123", 2, &serviceCode)),
              Result(RM_STATUS_OK, "DIZADebugLevel=12"));
    EXPECT_EQ(MAL_SetPropValFromPath("/Bandcore1/SerialNumber", "1", 1, &serviceCode), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(serviceCode, service::READ_ONLY);
}

TEST_F(MalChanges, RunsActionsByPath)
{
    // The caller passes the parameters of the action "SetPortSpeed" as "NAME=VALUE", in any order. The library sorts
    // them, and passes "~" for each parameter that is missing.
    const struct {
        const char* title;
        std::vector<const char*> parameters;
        Result expected;
    } cases[] = {
        // Names can have upper or lower case. The library splits each parameter at "=". The first two parts that are
        // not empty are the name and the value.
        {"three parameters",
         {"cablelength=3=4", "MODE==Force", "Speed=1Gb"},
         {RM_STATUS_OK, "SetPortSpeed(1Gb,Force,3,~,~,~)"}},
        {"unknown name", {"Mode=Default", "Colour=red"}, {RM_STATUS_OK, "SetPortSpeed(~,Default,~,~,~,~)"}},
        {"without the required mode", {"Speed=1Gb"}, {RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS}},
        {"without a value", {"Mode"}, {RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS}},
        {"too many for this action", {"Mode=Default", "a=1", "b=2", "c=3"}, {RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS}},
        {"too many for any action",
         std::vector<const char*>(7, "Mode=Default"),
         {RM_STATUS_ERROR_INVALID_ARG, NO_REQUESTS}},
        {"value that the service refuses", {"Mode=Fast"}, {RM_STATUS_ERROR_MAL, "SetPortSpeed(~,Fast,~,~,~,~)"}},
    };
    int32_t serviceCode = 0;
    for (const auto& [title, parameters, expected] : cases) {
        const RM_STATUS status = MAL_DoActionFromPath("/Bandcore1/PortDiscoveryAndConfiguration0/SetPortSpeed",
                                                      uint32_t(parameters.size()), parameters.data(), &serviceCode);
        EXPECT_EQ(getStatusAndRequests(status), expected) << title;
    }
    EXPECT_EQ(serviceCode, service::INVALID_VALUE) << "must be the code of the last case";
}

TEST_F(MalChanges, ReportsEachFailedCall)
{
    // Each operation is repeated, and each time a different call to the management service fails. The operation must
    // report this failure, unless its list `tolerated` contains the call.
    constexpr char READ_LAST_STATUS[] = "status ";
    const std::string image = folder.write("image", "12.0.1\n"), file = folder.path("file");
    const MAL_NicPhysicalSettings nicSettings = {.unused = 0,
                                                 .MaxBitsPerSecond = 40,
                                                 .MACAddress = {6, 0xAB, 0, 0, 0, 1},
                                                 .SRIOVState = MAL_ENABLED,
                                                 .VEPAState = MAL_DISABLED};
    const MAL_PortSettings portSettings = {.Beacon = MAL_ENABLED, .PortState = MAL_DISABLED};
    int32_t code;
    testWithEachCallFailing({
        {"NIC function", [&] { return MAL_SetNicPhysicalProperties(nic, &nicSettings); }},
        {"network boot", [&] { return MAL_SetNetbootParams(nic, "PXE", 1); }},
        {"VLAN", [&] { return MAL_SetVLANProps(nic, 1, 2); }},
        {"address for booting", [&] { return MAL_SetVolatileMACAddress(nic, MAC); }},
        {"permanent address", [&] { return MAL_SetNonVolatileMACAddress(nic, MAC); }},
        {"port", [&] { return MAL_SetPortPhysicalProperties(port, &portSettings); }},
        {"speed", [&] { return MAL_SetPhyPortSpeedSettings(port, "1Gb", PHY_SPEED_FORCE, 2); }},
        {"throttle", [&] { return MAL_SetTxThrottle(port, 2); }},
        // This change needs a reboot.
        {.name = "VN-tags",
         .operation = [&] { return MAL_SetVNTagState(port, 1); },
         .success = RM_STATUS_ERROR_REBOOT_REQUIRED},
        // PCI function 4 has the profile VNTagProfile3. The library searches all profiles, but only needs this one.
        {.name = "configure VN-tags",
         .operation = [&] { return MAL_VNTagConfigProvisionInfo(port, 4, "x"); },
         .tolerated = {"find VNTagProfile1"}},
        {"clear event log", [&] { return MAL_ClearEventLog(controller); }},
        // If the library cannot read whether there are FAT data, it requests them nevertheless.
        {.name = "save FAT data",
         .operation = [&] { return MAL_GetFatData(controller, file.c_str()); },
         .tolerated = {"find FATDataValid", "get FATDataValid"}},
        {"clear FAT data", [&] { return MAL_ClearFatData(controller); }},
        {"update firmware", [&] { return MAL_UpgradeFlash(controller, image.c_str()); }},
        // The library only needs the last status of the service if the action fails.
        {.name = "factory defaults",
         .operation = [&] { return MAL_ResetFactoryDefaults(controller); },
         .tolerated = {READ_LAST_STATUS}},
        // The library only writes the last status of the service to the log.
        {.name = "erase controller",
         .operation = [&] { return MAL_EraseConfig(controller, "EraseAllConfiguration", 0); },
         .tolerated = {READ_LAST_STATUS},
         .success = RM_STATUS_ERROR_REBOOT_REQUIRED},
        {"erase iSCSI", [&] { return MAL_EraseConfiguration(tag(ISCSI)); }},
        {"firmware command", [&] { return MAL_Run_FwCli(controller, "version", file.c_str()); }},
        {"debug level", [&] { return MAL_SetDizaDebugLevel(3); }},
        {"property by path", [&] { return MAL_SetPropValFromPath("/DIZADebugLevel", "1", 1, &code); }},
        {"action by path",
         [&] { return MAL_DoActionFromPath("/Bandcore1/EventLog/ClearEventLog", 0, nullptr, &code); }},
    });
}
