// CTest runs this file on a simulated host.
#include "rmapi/adapters/commands/SliConfig.h"

#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <vector>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "simulation/adapters/Control.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/config/ConfigResponse.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using SliConfig = StartedAdapterTest;

constexpr char SEND_COMMAND[] = "KDL_IssueMboxWithRetryV2";  // the function that sends configuration commands

// Returns the code by which faults and call counts identify a command.
constexpr int commandId(sim::ConfigSubsystem subsystem, uint8_t opcode)
{
    return subsystem << 8 | opcode;
}
constexpr int GET_PORT_NUMBER = commandId(sim::CONFIG_COMMON, 0x3A),
              GET_PORT_NAME = commandId(sim::CONFIG_COMMON, 0x4D), GET_VPD = commandId(sim::CONFIG_COMMON, 0x5B),
              GET_PROFILE = commandId(sim::CONFIG_COMMON, 0xA4), SET_DPORT_MODE = commandId(sim::CONFIG_FCOE, 0x27),
              READ_EEPROM = commandId(sim::CONFIG_VENDOR, 0x03);

constexpr char ANY_FUNCTION[] = "";  // makes sim::callCount() count the calls of all functions

// Makes the adapter refuse the next command whose code is `command`. The function that sends the command then returns
// RM_STATUS_ERROR_HW_NOT_SUPPORTED. If commandsBefore is not 0, this number of commands succeeds first.
void refuseNext(int board, int command, uint32_t commandsBefore = 0)
{
    sim::injectFault({.board = board,
                      .command = command,
                      .skip = commandsBefore,
                      .result = KDL_MAILBOX_FAILED,
                      .status = sim::MAILBOX_FAILED,
                      .responseStatus = sim::CONFIG_BAD_FIELD});
}

// Returns a reference to the settings in the memory of the simulated adapter. Commands to the adapter can change them.
const sim::PortSettings& getCurrentSettings(const sim::Port& port)
{
    return port.record<sim::PortSettings>("settings");
}

}  // namespace

TEST(SliConfigStatus, ConvertsEachOutcomeToStatus)
{
    // The status code for the caller depends on the result of the driver library, the status of the mailbox, and the
    // status and the reason of the adapter. ALREADY_SET means that the adapter already has the requested setting.
    //
    // Statuses of the mailbox. ACCEPTED means that the adapter has processed the command.
    constexpr uint32_t FAILED = 1, ACCEPTED = 0x4001, UNKNOWN_COMMAND = 0x12, TOO_HOT = 0xFA, MAILBOX_BUSY = 0xFD,
                       DRIVER_BUSY = 0xFF;
    // Statuses of the adapter
    constexpr uint32_t REFUSED = 1, BUSY = 126, MORE_DATA = 4, NOT_SUPPORTED = 2, BAD_FIELD = 3, OLD_FIRMWARE = 68,
                       STATUS_WITHOUT_RULE = 5;
    // Reasons of the adapter
    constexpr uint32_t ALREADY_SET = 103, NO_SWITCH = 167, OLD_SWITCH = 28, UNKNOWN_FEATURE = 30, NO_FEATURE = 75,
                       REASON_WITHOUT_RULE = 77, REASON_AFTER_UNKNOWN_FEATURE = UNKNOWN_FEATURE + 1;
    constexpr struct {
        int driverResult;
        uint32_t mailboxStatus, adapterStatus, reason;
        RM_STATUS expected;
    } ROWS[] = {
        // The driver library reports success.
        {KDL_OK, 0, 0, 0, RM_STATUS_OK},
        {KDL_OK, 0, 0, REASON_WITHOUT_RULE, RM_STATUS_OK},
        {KDL_OK, 0, STATUS_WITHOUT_RULE, ALREADY_SET, RM_STATUS_OK},
        {KDL_OK, 0, STATUS_WITHOUT_RULE, 0, RM_STATUS_ERROR_MAILBOX_FAILED},
        {KDL_OK, FAILED, BUSY, 0, RM_STATUS_ERROR_MAILBOX_FAILED},
        // The driver library could not send the command.
        {KDL_FAILED, 0, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_OVERHEATED, TOO_HOT, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {MAILBOX_BUSY, MAILBOX_BUSY, 0, ALREADY_SET, RM_STATUS_ERROR_INTERNAL_CALL},
        {DRIVER_BUSY, DRIVER_BUSY, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        // The mailbox has the status FAILED. Then the status and the reason of the adapter determine the result. Here
        // ALREADY_SET is a failure, because the callers of SC_Perform_FCSetTrunkMode() need the status.
        {KDL_MAILBOX_FAILED, FAILED, REFUSED, ALREADY_SET, RM_STATUS_ERROR_TRUNKING_SAME_MODE},
        {KDL_MAILBOX_FAILED, FAILED, BUSY, 0, RM_STATUS_ERROR_TEST_RUNNING},
        {KDL_MAILBOX_FAILED, FAILED, BUSY, ALREADY_SET, RM_STATUS_ERROR_TEST_RUNNING},
        {KDL_MAILBOX_FAILED, FAILED, MORE_DATA, 0, RM_STATUS_ERROR_MORE_DATA},
        {KDL_MAILBOX_FAILED, FAILED, REFUSED, NO_SWITCH, RM_STATUS_ERROR_NO_SWITCH_CONNECTION},
        {KDL_MAILBOX_FAILED, FAILED, NOT_SUPPORTED, UNKNOWN_FEATURE, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, FAILED, NOT_SUPPORTED, REASON_AFTER_UNKNOWN_FEATURE, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, FAILED, REFUSED, OLD_SWITCH, RM_STATUS_ERROR_SWITCH_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, FAILED, BAD_FIELD, 0, RM_STATUS_ERROR_HW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, FAILED, REFUSED, NO_FEATURE, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, FAILED, REFUSED, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, FAILED, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, FAILED, STATUS_WITHOUT_RULE, ALREADY_SET, RM_STATUS_ERROR_INTERNAL_CALL},
        // The mailbox has the status ACCEPTED. Then only the adapter status REFUSED with the reason ALREADY_SET is a
        // success.
        {KDL_MAILBOX_FAILED, ACCEPTED, REFUSED, ALREADY_SET, RM_STATUS_OK},
        {KDL_MAILBOX_FAILED, ACCEPTED, BUSY, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, ACCEPTED, NOT_SUPPORTED, ALREADY_SET, RM_STATUS_ERROR_INTERNAL_CALL},
        // The mailbox has failed, but has no status.
        {KDL_MAILBOX_FAILED, 0, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 0, REFUSED, ALREADY_SET, RM_STATUS_ERROR_INTERNAL_CALL},
        // The firmware is too old for the command. The status of the mailbox does not matter.
        {KDL_MAILBOX_FAILED, FAILED, OLD_FIRMWARE, 0, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, 0, OLD_FIRMWARE, 0, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, ACCEPTED, OLD_FIRMWARE, 0, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, UNKNOWN_COMMAND, OLD_FIRMWARE, ALREADY_SET, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        // The mailbox has any other status. Then ALREADY_SET is a success, unless the firmware is too old.
        {KDL_MAILBOX_FAILED, UNKNOWN_COMMAND, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, UNKNOWN_COMMAND, BUSY, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, UNKNOWN_COMMAND, REFUSED, ALREADY_SET, RM_STATUS_OK},
    };
    for (const auto& row : ROWS) {
        EXPECT_EQ(SC_ProcessSliConfigResponseStatus(row.driverResult, row.mailboxStatus, row.adapterStatus, row.reason),
                  row.expected)
            << "driver result " << row.driverResult << ", mailbox status " << row.mailboxStatus << ", adapter status "
            << row.adapterStatus << ", reason " << row.reason;
    }
}

TEST_F(SliConfig, ReportsRefusalAndDoesNotChangeOutput)
{
    using enum sim::ConfigSubsystem;
    constexpr uint8_t UNCHANGED = 0x5A;
    const int board = port(ZEVUDE)->board;
    std::vector<uint8_t> output(1536, UNCHANGED);
    uint8_t* const bytes = output.data();
    uint32_t number = UNCHANGED, count = 2;
    ProfileDescriptor descriptors[2];

    // The adapter replies to each command that a field is wrong. Each function must return
    // RM_STATUS_ERROR_HW_NOT_SUPPORTED, and must not change its output variables. Functions that send two commands have
    // two rows.
    const struct {
        int refusedCommand;
        std::function<RM_STATUS()> call;
    } rows[] = {
        {commandId(CONFIG_COMMON, 0x42), [&] { return SC_PerformCommonGetBootConfig(board, bytes); }},
        {commandId(CONFIG_COMMON, 0x43), [&] { return SC_PerformCommonSetBootConfig(board, 1); }},
        {commandId(CONFIG_COMMON, 0x79),
         [&] {
             return SC_PerformCommonGetCntlAddlAttributes(board, reinterpret_cast<ControllerBootAttributes*>(bytes));
         }},
        {commandId(CONFIG_COMMON, 0x20), [&] { return SLI_CFG_GetFlashPart(board, &number); }},
        {commandId(CONFIG_LINK, 0x3F), [&] { return SC_CommonGetFECErrRegs(board, bytes, 0); }},
        {GET_PROFILE, [&] { return SC_CommonGetProfileConfig_V0(board, 0, 0, 0, descriptors, &count); }},
        {GET_PROFILE, [&] { return SC_GetXROMPresentation(board, bytes, bytes + 1); }},
        {GET_PROFILE, [&] { return SC_SetXROMPresentation(board, 0, 1); }},
        {commandId(CONFIG_COMMON, 0xA5), [&] { return SC_CommonSetProfileConfig_V0(board, 0, 0, descriptors, 1); }},
        {commandId(CONFIG_COMMON, 0xA5), [&] { return SC_SetXROMPresentation(board, 0, 1); }},
        {commandId(CONFIG_COMMON, 0x66), [&] { return SC_GetPhyConfig(board, reinterpret_cast<PhyConfig*>(bytes)); }},
        {commandId(CONFIG_COMMON, 0xBF), [&] { return SC_CommonSetFeature(board, SLI_FEATURE_EFI_BOOT, 4, bytes); }},
        {commandId(CONFIG_FCOE, 0x22),
         [&] { return SC_Perform_FcoeSetLinkDiagState(board, LinkDiagnosticState::ENTER); }},
        {SET_DPORT_MODE,
         [&] { return SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_TEST, DPORT_START, nullptr, nullptr); }},
        {commandId(CONFIG_FCOE, 0x28),
         [&] { return SC_Perform_FcoeGetDPortResults(board, reinterpret_cast<_RM_DIAG_RESULTS_DPORT*>(bytes)); }},
        {commandId(CONFIG_FCOE, 0x42), [&] { return SC_Perform_FCSetTrunkMode(board, 1); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows << ", command 0x" << std::hex << row.refusedCommand);
        refuseNext(board, row.refusedCommand);
        EXPECT_EQ(row.call(), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    }
    EXPECT_EQ(output, std::vector<uint8_t>(output.size(), UNCHANGED));
    EXPECT_EQ(number, UNCHANGED);
}

TEST_F(SliConfig, SendsNothingIfDriverLacksExtendedMailbox)
{
    // The functions below need the extended mailbox. The driver of this port does not support it. Most functions return
    // RM_STATUS_ERROR_NOT_SUPPORTED in this case. The last two have other results.
    sim::Port& port = this->port(DIREZOV_G5);
    port->features &= ~KDL_FEATURE_EXTENDED_MAILBOX;
    const int board = port->board;
    ControllerBootAttributes boot{};
    uint8_t bytes[1024];
    uint32_t number = 0;
    uint8_t names[4];
    EXPECT_EQ(SC_PerformCommonGetCntlAddlAttributes(board, &boot), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(SLI_CFG_GetFlashPart(board, &number), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(SC_GetVPD_V0(board, bytes, sizeof bytes, &number), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(SC_GetVPD_V1(board, 0, bytes, sizeof bytes, &number), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), -1);
    EXPECT_EQ(SLI_CFG_GetPortName(board, names, 0), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(board, SEND_COMMAND), 0u);
}

TEST_F(SliConfig, ReadsAttributesOfAdapter)
{
    sim::Port& port = this->port(ZEVUDE, 1);
    const int board = port->board;
    port.changeSetting("oem", "1");
    port.changeSetting("boot-file", "LONGNAMEOFFILE.IPL");

    // The function returns the versions of the boot code and the name of a file, which is shortened to 15 characters.
    ControllerBootAttributes boot{};
    ASSERT_EQ(SC_PerformCommonGetCntlAddlAttributes(board, &boot), RM_STATUS_OK);
    for (const char* version : {boot.universalVersion, boot.x86BiosVersion, boot.efiVersion, boot.fcodeVersion})
        EXPECT_STREQ(version, port->optionRomVersion);
    EXPECT_STREQ(boot.iplFileName, "LONGNAMEOFFILE.");

    // The simulated adapters have flash chips with the id 3. The test has set the OEM indicator only for this port,
    // which is the second port of its adapter.
    constexpr uint32_t SIMULATED_FLASH_PART = 3;
    uint32_t flashPart = 0;
    EXPECT_EQ(SLI_CFG_GetFlashPart(board, &flashPart), RM_STATUS_OK);
    EXPECT_EQ(flashPart, SIMULATED_FLASH_PART);
    EXPECT_EQ(SLI_CFG_GetOEMIndicator(board), 1);
    EXPECT_EQ(SLI_CFG_GetOEMIndicator(this->port(ZEVUDE_PLUS)->board), 0);
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), 1);

    // The driver library reports success, but the adapter has not written a response. So the buffer still contains the
    // request. The function notices this, and sends the command again.
    sim::injectFault({.board = board, .command = GET_PORT_NUMBER, .times = 1, .result = KDL_OK});
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), 1);
    // The same happens twice. The function does not send the command a third time, because a response can also look
    // like its request. So it returns 0, the number that the request contains.
    sim::injectFault({.board = board, .command = GET_PORT_NUMBER, .times = 2, .result = KDL_OK});
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), 0);

    // The function returns one character for each port, or for each link. The adapter has two ports, and four links.
    constexpr int PORTS = 0, LINKS = 1;
    uint8_t names[4];
    ASSERT_EQ(SLI_CFG_GetPortName(board, names, PORTS), RM_STATUS_OK);
    EXPECT_THAT(names, testing::ElementsAre('0', '1', 0, 0));
    ASSERT_EQ(SLI_CFG_GetPortName(board, names, LINKS), RM_STATUS_OK);
    EXPECT_THAT(names, testing::ElementsAre('0', '1', '2', '3'));

    // The adapter refuses the commands that read the names and the port number. Then the names must be zeros.
    refuseNext(board, GET_PORT_NAME);
    EXPECT_EQ(SLI_CFG_GetPortName(board, names, LINKS), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_THAT(names, testing::Each(0));
    refuseNext(board, GET_PORT_NUMBER);
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), -1);

    // PhyConfig contains the fields in another order than the reply. Only the meaning of the types and of the speed is
    // known. The names of the other fields contain their offsets in the reply.
    constexpr uint32_t TRANSCEIVER_TYPE = 2, INTERFACE_TYPE = 1, FIELD_4 = 0x30004, FIELD_8 = 0x108, FIELD_12 = 0x10C,
                       FIELD_14 = 0x10E;
    PhyConfig phy;
    ASSERT_EQ(SC_GetPhyConfig(board, &phy), RM_STATUS_OK);
    EXPECT_THAT(phy.values, testing::ElementsAre(TRANSCEIVER_TYPE, INTERFACE_TYPE, FIELD_4, port->speed, FIELD_8,
                                                 FIELD_14, FIELD_12));
}

TEST_F(SliConfig, RequiresBufferForWholeVpd)
{
    constexpr uint32_t REQUIRED_SIZE = 1024;
    sim::Port& port = this->port(DIREZOV_G6);
    const int board = port->board;
    uint8_t data[REQUIRED_SIZE];
    uint32_t length = 77;  // any value, because SC_GetVPD_V0() replaces it

    // SC_GetVPD_V0() requires a buffer of this size, whatever size the data have. If the buffer is one byte smaller,
    // the function does not send the command.
    EXPECT_EQ(SC_GetVPD_V0(board, data, REQUIRED_SIZE - 1, &length), RM_STATUS_ERROR_SMALL_BUFFER);
    EXPECT_EQ(sim::callCount(board, SEND_COMMAND), 0u);

    // The data begin with a tag, a length of two bytes and the description of the model. They finish with an end tag.
    const std::string begin =
        "\x82" + std::string(1, char(strlen(port->modelDescription))) + '\0' + port->modelDescription;
    constexpr char END[] = "\x78";
    const auto getData = [&] { return std::string(data, data + length); };
    ASSERT_EQ(SC_GetVPD_V0(board, data, REQUIRED_SIZE, &length), RM_STATUS_OK);
    EXPECT_THAT(getData(), testing::AllOf(testing::StartsWith(begin), testing::EndsWith(END)));
    constexpr uint8_t ANY_FUNCTION_NUMBER = 1;
    ASSERT_EQ(SC_GetVPD_V1(board, ANY_FUNCTION_NUMBER, data, REQUIRED_SIZE, &length), RM_STATUS_OK);
    EXPECT_THAT(getData(), testing::AllOf(testing::StartsWith(begin), testing::EndsWith(END)));

    // The adapter refuses the command. Then the length must be 0.
    refuseNext(board, GET_VPD);
    EXPECT_EQ(SC_GetVPD_V0(board, data, REQUIRED_SIZE, &length), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(length, 0u);

    // The adapter has more data than fit into a buffer of the required size.
    port.changeSetting("vpd.PN", std::string(250, 'P'));
    port.changeSetting("vpd.EC", std::string(250, 'E'));
    port.changeSetting("vpd.V1", std::string(250, '1'));
    port.changeSetting("vpd.V3", std::string(250, '3'));
    EXPECT_EQ(SC_GetVPD_V0(board, data, REQUIRED_SIZE, &length), RM_STATUS_ERROR_SMALL_BUFFER);
}

TEST_F(SliConfig, ReadsEepromInPieces)
{
    // SC_GetFRUVPD() reads the whole EEPROM. Each command reads a piece of 128 bytes.
    constexpr uint32_t EEPROM_SIZE = 1536;
    const sim::Port& port = this->port(DIREZOV_G5, 1);
    const int board = port->board;
    uint8_t data[EEPROM_SIZE];
    uint32_t length = sizeof data;
    ASSERT_EQ(SC_GetFRUVPD(board, data, &length), RM_STATUS_OK);
    EXPECT_EQ(length, EEPROM_SIZE);

    // The serial number is at byte 84: 10 characters and two blanks. Its second half is stored before the first half.
    const std::string secondHalf(data + 84, data + 90), firstHalf(data + 90, data + 96);
    EXPECT_EQ(firstHalf + secondHalf, std::string(port->serialNumber).append(2, ' '));

    // The firmware version is at byte 1066.
    const std::string firmware(data + 1066, data + 1102);
    EXPECT_THAT(firmware, testing::StartsWith(port->firmwareVersion));

    // A buffer of 1000 bytes has space for seven whole pieces. The function fails when it has read the eighth piece.
    sim::resetCallCounts();
    length = 1000;
    EXPECT_EQ(SC_GetFRUVPD(board, data, &length), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(sim::callCount(board, ANY_FUNCTION, READ_EEPROM), 8u);

    // The adapter returns one piece, and refuses the command for the second piece.
    constexpr uint32_t PIECES_BEFORE = 1;
    length = sizeof data;
    refuseNext(board, READ_EEPROM, PIECES_BEFORE);
    EXPECT_EQ(SC_GetFRUVPD(board, data, &length), RM_STATUS_ERROR_NOT_SUPPORTED);

    // The driver library reports success, but the adapter reports a failure.
    sim::injectFault({.board = board, .command = READ_EEPROM, .result = KDL_OK, .responseStatus = 5});
    EXPECT_EQ(SC_GetFRUVPD(board, data, &length), RM_STATUS_ERROR_MAILBOX_FAILED);
}

TEST_F(SliConfig, ChangesBootSettingAndRomPresentation)
{
    const sim::Port& port = this->port(DIREZOV_G5, 1);
    const int board = port->board;

    // The first setting says whether the host can boot from the port. It is enabled at first.
    uint8_t boot = 0;
    ASSERT_EQ(SC_PerformCommonGetBootConfig(board, &boot), RM_STATUS_OK);
    EXPECT_EQ(boot, 1);
    ASSERT_EQ(SC_PerformCommonSetBootConfig(board, 0), RM_STATUS_OK);
    ASSERT_EQ(SC_PerformCommonGetBootConfig(board, &boot), RM_STATUS_OK);
    EXPECT_EQ(boot, 0);

    // The second setting says whether the host can see the expansion ROM. It is in the fourth of five descriptors in
    // the profile of the port. The first command reads only two descriptors, so a second command is needed.
    constexpr uint32_t DESCRIPTORS = 5;
    uint8_t enabled = 0, fixed = 1;
    ASSERT_EQ(SC_GetXROMPresentation(board, &enabled, &fixed), RM_STATUS_OK);
    EXPECT_EQ(enabled, 1);
    EXPECT_EQ(fixed, 0);
    EXPECT_EQ(sim::callCount(board, ANY_FUNCTION, GET_PROFILE), 2u);

    // Disable the ROM. This changes only one byte of the profile. So the profile is read before and after the change,
    // and compared.
    constexpr size_t FUNCTION_DESCRIPTOR = 3, ROM_SETTING = 23;  // index of the descriptor, offset of the setting
    constexpr uint8_t ROM_OFF = 0x40, ROM_CHANGEABLE = 0x20;
    ProfileDescriptor expected[DESCRIPTORS], after[DESCRIPTORS];
    uint32_t count = DESCRIPTORS;
    ASSERT_EQ(SC_CommonGetProfileConfig_V0(board, 0, 0, 0, expected, &count), RM_STATUS_OK);
    expected[FUNCTION_DESCRIPTOR].bytes[ROM_SETTING] = ROM_OFF | ROM_CHANGEABLE;
    ASSERT_EQ(SC_SetXROMPresentation(board, port->pciFunction, 0), RM_STATUS_OK);
    ASSERT_EQ(SC_GetXROMPresentation(board, &enabled, &fixed), RM_STATUS_OK);
    EXPECT_EQ(enabled, 0);
    ASSERT_EQ(SC_CommonGetProfileConfig_V0(board, 0, 0, 0, after, &count), RM_STATUS_OK);
    for (size_t i = 0; i < DESCRIPTORS; ++i)
        EXPECT_THAT(after[i].bytes, testing::ElementsAreArray(expected[i].bytes)) << "descriptor " << i;

    // These PCI functions do not belong to the port.
    for (const uint32_t other : {port->pciFunction + 1u, 0xFFFFFFFFu})
        EXPECT_EQ(SC_SetXROMPresentation(board, other, 1), RM_STATUS_ERROR);

    // One command can write two descriptors, but not three.
    EXPECT_EQ(SC_CommonSetProfileConfig_V0(board, 0, 0, expected, 3), RM_STATUS_ERROR_NOT_SUPPORTED);

    // The caller's list has space for only two of the five descriptors. `count` receives the number of all
    // descriptors.
    count = 2;
    EXPECT_EQ(SC_CommonGetProfileConfig_V0(board, 0, 0, 0, after, &count), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(count, DESCRIPTORS);
}

TEST_F(SliConfig, ChangesRomPresentationOnlyIfItIsNotFixed)
{
    // The setting says whether the host sees the expansion ROM of the port. Exactly one of the bits ON and OFF should
    // be set.
    constexpr int ON = 0x80, OFF = 0x40, CHANGEABLE = 0x20;
    constexpr uint8_t UNDEFINED = 9;  // an invalid value, which SC_GetXROMPresentation() must replace
    constexpr struct {
        const char* title;
        int setting;
        RM_STATUS readStatus;
        struct {
            uint8_t enabled, fixed;
        } expected;
        RM_STATUS writeStatus;
    } ROWS[] = {
        {"on and fixed", ON, RM_STATUS_OK, {.enabled = 1, .fixed = 1}, RM_STATUS_ERROR_NOT_SUPPORTED},
        // Without ON and OFF, the setting cannot be changed, although it is not fixed.
        {"neither on nor off", CHANGEABLE, RM_STATUS_ERROR_STATE_VALUE, {}, RM_STATUS_ERROR_NOT_SUPPORTED},
        {"both on and off", ON | OFF | CHANGEABLE, RM_STATUS_ERROR_STATE_VALUE, {}, RM_STATUS_OK},
        {"off", OFF | CHANGEABLE, RM_STATUS_OK, {}, RM_STATUS_OK},
    };
    for (const auto& row : ROWS) {
        SCOPED_TRACE(row.title);
        simulatedAdapters().restoreInitialState();
        const sim::Port& port = this->port(DIREZOV_G6);
        port.changeSetting("rom", std::to_string(row.setting));
        uint8_t enabled = UNDEFINED, fixed = UNDEFINED;
        EXPECT_EQ(SC_GetXROMPresentation(port->board, &enabled, &fixed), row.readStatus);
        EXPECT_EQ(enabled, row.expected.enabled);
        EXPECT_EQ(fixed, row.expected.fixed);
        EXPECT_EQ(SC_SetXROMPresentation(port->board, port->pciFunction, 1), row.writeStatus);
    }
}

TEST_F(SliConfig, SetsFeatures)
{
    // The test sets features of the port, and then reads them from the memory of the simulated adapter.
    const sim::Port& port = this->port(DIREZOV_G6);
    const auto setFeature = [&](SliFeature feature, uint32_t value) {
        return SC_CommonSetFeature(port->board, feature, sizeof value, &value);
    };
    const sim::PortSettings& settings = getCurrentSettings(port);
    EXPECT_EQ(setFeature(SLI_FEATURE_FORCED_LINK_SPEED, 16), RM_STATUS_OK);
    EXPECT_EQ(settings.forcedSpeed, 16);
    EXPECT_EQ(setFeature(SLI_FEATURE_FA_PWWN, 1), RM_STATUS_OK);
    EXPECT_EQ(settings.fabricAssignsWwpn, 1);
    constexpr uint32_t UNKNOWN_SPEED = 15;
    EXPECT_EQ(setFeature(SLI_FEATURE_FORCED_LINK_SPEED, UNKNOWN_SPEED), RM_STATUS_ERROR_HW_NOT_SUPPORTED);

    // A separate function sets the parameters for booting from an NVMe device. It refuses a record of 64 KB, because a
    // command cannot contain so many bytes.
    constexpr uint32_t TOO_LONG = 0x10000;
    uint8_t record[284] = {};
    EXPECT_EQ(SC_CommonSetFeatureNvmeBootDevice(port->board, SLI_FEATURE_NVME_BOOT, sizeof record, record),
              RM_STATUS_OK);
    EXPECT_EQ(SC_CommonSetFeatureNvmeBootDevice(port->board, SLI_FEATURE_NVME_BOOT, TOO_LONG, record),
              RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(SliConfig, RunsDPortTest)
{
    // D_Port is a test of the link between the port and its switch.
    const sim::Port& port = this->port(ZEVUDE, 1);
    const int board = port->board;

    // The dynamic setting allows the switch to start the test. The setting is switched on, and then read.
    constexpr int IGNORED = 1;  // this argument matters only for DPORT_MODE_TEST
    uint8_t valid = 0, dynamic = 1;
    ASSERT_EQ(SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_SET_DYNAMIC, IGNORED, nullptr, &dynamic), RM_STATUS_OK);
    dynamic = 0;
    ASSERT_EQ(SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_QUERY, IGNORED, &valid, &dynamic), RM_STATUS_OK);
    EXPECT_EQ(valid, 1);
    EXPECT_EQ(dynamic, 1);

    // The setting cannot be read. Then both results are 0.
    sim::injectFault({.board = board, .command = SET_DPORT_MODE, .result = KDL_FAILED});
    EXPECT_EQ(SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_QUERY, IGNORED, &valid, &dynamic),
              RM_STATUS_ERROR_INTERNAL_CALL);
    EXPECT_EQ(valid, 0);
    EXPECT_EQ(dynamic, 0);

    // The port can only be tested while its link is in the diagnostic state, in which the link is down.
    EXPECT_EQ(SC_Perform_FcoeSetLinkDiagState(board, LinkDiagnosticState::ENTER), RM_STATUS_OK);
    EXPECT_EQ(port->link, sim::LinkState::Down);
    EXPECT_EQ(SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_TEST, DPORT_START, nullptr, nullptr), RM_STATUS_OK);

    // The simulated adapter returns the results at the third query. The first two queries must not change the record.
    constexpr uint8_t UNCHANGED = 0x5A;
    _RM_DIAG_RESULTS_DPORT results;
    memset(&results, UNCHANGED, sizeof results);
    EXPECT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(results.OverallTestResult, UNCHANGED);

    // The D_Port test has four phases. So the function must not change the data of a fifth phase in the record. The
    // last phase has errors.
    port.changeSetting("dport-errors", "3");
    ASSERT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), RM_STATUS_OK);
    EXPECT_EQ(results.results.TrunkLink, 0x5A5A5A5Au) << "the function must not write the first part of the record";
    EXPECT_EQ(results.OverallTestResult, 2);
    EXPECT_EQ(results.NumPhases, 4);
    EXPECT_EQ(results.RoundTripLatency, 1200u);
    EXPECT_EQ(results.LinkDistance, 20u);
    EXPECT_EQ(results.FrameSize, 2112);
    EXPECT_EQ(results.BuffersRequired, 8);
    EXPECT_EQ(results.phases[2].PhaseLatency, 55u);
    EXPECT_EQ(results.phases[3].RemDetErrs, 3u);
    EXPECT_EQ(results.phases[4].Phase, UNCHANGED);

    // The adapter has results for 40 phases, but a response can contain only 32. The simulated phases have the numbers
    // 1, 2, 3, 4, 1 and so on.
    constexpr int MAX_PHASES = 32;
    port.changeSetting("dport-phases", "40");
    ASSERT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), RM_STATUS_OK);
    EXPECT_EQ(results.NumPhases, MAX_PHASES);
    EXPECT_EQ(results.phases[MAX_PHASES - 1].Phase, 4);
    EXPECT_EQ(results.phases[MAX_PHASES].Phase, UNCHANGED);

    EXPECT_EQ(SC_Perform_FcoeSetLinkDiagState(board, LinkDiagnosticState::LEAVE), RM_STATUS_OK);
    EXPECT_EQ(port->link, sim::LinkState::Up);
}

TEST_F(SliConfig, SetsTrunkModeAndReadsErrorRegisters)
{
    const int board = port(ZEVUDE)->board;

    // The new mode is in the last byte of the topology. The adapter refuses a mode that it already has.
    constexpr int FOUR_LINKS = 2;
    uint8_t topology[52];
    ASSERT_EQ(SC_Perform_FCSetTrunkMode(board, FOUR_LINKS), RM_STATUS_OK);
    ASSERT_EQ(ReadTopology(board, topology), 0);
    EXPECT_EQ(topology[51], FOUR_LINKS);
    EXPECT_EQ(SC_Perform_FCSetTrunkMode(board, FOUR_LINKS), RM_STATUS_ERROR_TRUNKING_SAME_MODE);

    // The first call reads the error registers, and sets them to 0. So the second call reads 0. The numbers 5 and 115
    // are the values of the simulated adapter.
    constexpr size_t REGISTERS_SIZE = 144, UNCORRECTED_ERRORS = 72, CORRECTED_ERRORS_OF_LAST_LANE = 140;
    constexpr uint8_t UNCHANGED = 0x5A;
    constexpr int RESET = 1, KEEP = 0;
    uint8_t registers[REGISTERS_SIZE + 1];
    registers[REGISTERS_SIZE] = UNCHANGED;
    ASSERT_EQ(SC_CommonGetFECErrRegs(board, registers, RESET), RM_STATUS_OK);
    EXPECT_EQ(loadLe<uint64_t>(registers + UNCORRECTED_ERRORS), 5u);
    EXPECT_EQ(loadLe<uint32_t>(registers + CORRECTED_ERRORS_OF_LAST_LANE), 115u);
    EXPECT_EQ(registers[REGISTERS_SIZE], UNCHANGED);
    ASSERT_EQ(SC_CommonGetFECErrRegs(board, registers, KEEP), RM_STATUS_OK);
    EXPECT_EQ(loadLe<uint64_t>(registers + UNCORRECTED_ERRORS), 0u);
}
