// run: simhost
#include "rmapi/adapters/commands/SliConfig.h"

#include <gmock/gmock.h>

#include <string>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "simulation/adapters/Control.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using SliConfig = StartedAdapterTest;

constexpr int commandId(uint8_t subsystem, uint8_t opcode)
{
    return subsystem << 8 | opcode;
}

const sim::PortSettings& readSettings(const sim::Port& port)
{
    return port.record<sim::PortSettings>("settings");
}

}  // namespace

TEST(SliConfigStatus, ConvertsEachOutcomeToStatus)
{
    constexpr struct {
        int kdl;
        uint32_t mailbox, response, additional;
        RM_STATUS status;
    } ROWS[] = {
        // The driver library reports success.
        {KDL_OK, 0, 0, 0, RM_STATUS_OK},
        {KDL_OK, 0, 0, 77, RM_STATUS_OK},
        {KDL_OK, 0, 5, 103, RM_STATUS_OK},
        {KDL_OK, 0, 5, 0, RM_STATUS_ERROR_MAILBOX_FAILED},
        {KDL_OK, 1, 126, 0, RM_STATUS_ERROR_MAILBOX_FAILED},
        // The driver library could not send the command.
        {KDL_FAILED, 0, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_OVERHEATED, 0xFA, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {253, 0xFD, 0, 103, RM_STATUS_ERROR_INTERNAL_CALL},
        {255, 0xFF, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        // The adapter refused the command.
        {KDL_MAILBOX_FAILED, 1, 1, 103, RM_STATUS_ERROR_TRUNKING_SAME_MODE},
        {KDL_MAILBOX_FAILED, 0x4001, 1, 103, RM_STATUS_OK},
        {KDL_MAILBOX_FAILED, 1, 126, 0, RM_STATUS_ERROR_TEST_RUNNING},
        {KDL_MAILBOX_FAILED, 1, 126, 103, RM_STATUS_ERROR_TEST_RUNNING},
        {KDL_MAILBOX_FAILED, 1, 4, 0, RM_STATUS_ERROR_MORE_DATA},
        {KDL_MAILBOX_FAILED, 1, 1, 167, RM_STATUS_ERROR_NO_SWITCH_CONNECTION},
        {KDL_MAILBOX_FAILED, 1, 2, 30, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, 1, 2, 31, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 1, 1, 28, RM_STATUS_ERROR_SWITCH_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, 1, 3, 0, RM_STATUS_ERROR_HW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, 1, 1, 75, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, 1, 1, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 1, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 1, 5, 103, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 1, 68, 0, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, 0, 68, 0, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, 0x4001, 68, 0, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, 0x12, 68, 103, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {KDL_MAILBOX_FAILED, 0x4001, 126, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 0x4001, 2, 103, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 0, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 0, 1, 103, RM_STATUS_ERROR_INTERNAL_CALL},
        // The mailbox failed, and the response was not written.
        {KDL_MAILBOX_FAILED, 0x12, 0, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 0x12, 126, 0, RM_STATUS_ERROR_INTERNAL_CALL},
        {KDL_MAILBOX_FAILED, 0x12, 1, 103, RM_STATUS_OK},
    };
    for (const auto& row : ROWS) {
        EXPECT_EQ(SC_ProcessSliConfigResponseStatus(row.kdl, row.mailbox, row.response, row.additional), row.status)
            << row.kdl << " " << row.mailbox << " " << row.response << "/" << row.additional;
    }
}

TEST_F(SliConfig, ReportsRefusalAndDoesNotChangeOutput)
{
    static uint8_t bytes[1536];
    static uint32_t number;
    static ProfileDescriptor descriptors[2];
    const struct {
        int command;
        RM_STATUS (*run)(int board);
    } rows[] = {
        // The subsystem and the opcode are those that the adapter receives.
        {commandId(1, 0x42), [](int board) { return SC_PerformCommonGetBootConfig(board, bytes); }},
        {commandId(1, 0x43), [](int board) { return SC_PerformCommonSetBootConfig(board, 1); }},
        {commandId(1, 0x79),
         [](int board) {
             return SC_PerformCommonGetCntlAddlAttributes(board, reinterpret_cast<ControllerBootAttributes*>(bytes));
         }},
        {commandId(1, 0x20), [](int board) { return SLI_CFG_GetFlashPart(board, &number); }},
        {commandId(11, 0x3F), [](int board) { return SC_CommonGetFECErrRegs(board, bytes, 0); }},
        {commandId(1, 0xA4),
         [](int board) {
             uint32_t count = 2;
             return SC_CommonGetProfileConfig_V0(board, 0, 0, 0, descriptors, &count);
         }},
        {commandId(1, 0xA4), [](int board) { return SC_GetXROMPresentation(board, bytes, bytes + 1); }},
        {commandId(1, 0xA4), [](int board) { return SC_SetXROMPresentation(board, 0, 1); }},
        {commandId(1, 0xA5), [](int board) { return SC_CommonSetProfileConfig_V0(board, 0, 0, descriptors, 1); }},
        {commandId(1, 0xA5), [](int board) { return SC_SetXROMPresentation(board, 0, 1); }},
        {commandId(1, 0x66), [](int board) { return SC_GetPhyConfig(board, reinterpret_cast<PhyConfig*>(bytes)); }},
        {commandId(1, 0xBF), [](int board) { return SC_CommonSetFeature(board, SLI_FEATURE_EFI_BOOT, 4, bytes); }},
        {commandId(12, 0x22), [](int board) { return SC_Perform_FcoeSetLinkDiagState(board, 5); }},
        {commandId(12, 0x27), [](int board) { return SC_Perform_FcoeSetDPortMode(board, 2, 0, nullptr, nullptr); }},
        {commandId(12, 0x28),
         [](int board) {
             return SC_Perform_FcoeGetDPortResults(board, reinterpret_cast<_RM_DIAG_RESULTS_DPORT*>(bytes));
         }},
        {commandId(12, 0x42), [](int board) { return SC_Perform_FCSetTrunkMode(board, 1); }},
    };
    const int board = port(0xF400)->board;
    std::fill(bytes, std::end(bytes), 0x5A);
    number = 0x5A;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.command);
        sim::injectFault({.board = board, .command = row.command, .result = 2, .status = 1, .responseStatus = 3});
        EXPECT_EQ(row.run(board), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    }
    EXPECT_EQ(std::count(bytes, std::end(bytes), 0x5A), 1536);
    EXPECT_EQ(number, 0x5Au);
}

TEST_F(SliConfig, SendsNothingIfDriverLacksExtendedMailbox)
{
    sim::Port& port = this->port(0xE200);
    port->features &= ~KDL_FEATURE_EXTENDED_MAILBOX;
    ControllerBootAttributes boot{};
    uint8_t bytes[1024];
    uint32_t number = 0;
    uint8_t names[4] = {1, 1, 1, 1};
    EXPECT_EQ(SC_PerformCommonGetCntlAddlAttributes(port->board, &boot), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(SLI_CFG_GetFlashPart(port->board, &number), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(SC_GetVPD_V0(port->board, bytes, sizeof bytes, &number), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(SC_GetVPD_V1(port->board, 0, bytes, sizeof bytes, &number), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(SLI_CFG_GetPortNumber(port->board), -1);
    EXPECT_EQ(SLI_CFG_GetPortName(port->board, names, 0), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(port->board, "KDL_IssueMboxWithRetryV2"), 0u);
}

TEST_F(SliConfig, ReadsAttributesOfAdapter)
{
    sim::Port& port = this->port(0xF400, 1);
    const int board = port->board;
    port.changeSetting("oem", "1");
    port.changeSetting("boot-file", "LONGNAMEOFFILE.IPL");

    constexpr int GET_PORT_NUMBER = commandId(1, 0x3A), GET_PORT_NAME = commandId(1, 0x4D);
    ControllerBootAttributes boot{};
    ASSERT_EQ(SC_PerformCommonGetCntlAddlAttributes(board, &boot), RM_STATUS_OK);
    for (const char* version : {boot.universalVersion, boot.x86BiosVersion, boot.efiVersion, boot.fcodeVersion})
        EXPECT_STREQ(version, port->optionRomVersion);
    EXPECT_STREQ(boot.iplFileName, "LONGNAMEOFFILE.");

    uint32_t flashPart = 0;
    EXPECT_EQ(SLI_CFG_GetFlashPart(board, &flashPart), RM_STATUS_OK);
    EXPECT_EQ(flashPart, 3u);
    EXPECT_EQ(SLI_CFG_GetOEMIndicator(board), 1);
    EXPECT_EQ(SLI_CFG_GetOEMIndicator(this->port(0xF500)->board), 0);
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), 1);

    // The driver library reports success, but the adapter does not write a response.
    sim::injectFault({.board = board, .command = GET_PORT_NUMBER});
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), 1);
    sim::injectFault({.board = board, .command = GET_PORT_NUMBER, .times = 2});
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), 0)
        << "a response that is the same as the request must count the second time";

    // The adapter has two ports with four links.
    uint8_t names[4];
    ASSERT_EQ(SLI_CFG_GetPortName(board, names, 0), RM_STATUS_OK);
    EXPECT_EQ(std::string(names, names + 4), std::string("01\0\0", 4));
    ASSERT_EQ(SLI_CFG_GetPortName(board, names, 1), RM_STATUS_OK);
    EXPECT_EQ(std::string(names, names + 4), "0123");
    sim::injectFault({.board = board, .command = GET_PORT_NAME, .result = 2, .status = 1, .responseStatus = 3});
    EXPECT_EQ(SLI_CFG_GetPortName(board, names, 1), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(std::string(names, names + 4), std::string(4, '\0'));
    sim::injectFault({.board = board, .command = GET_PORT_NUMBER, .result = 2, .status = 1, .responseStatus = 3});
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), -1);

    PhyConfig phy;
    ASSERT_EQ(SC_GetPhyConfig(board, &phy), RM_STATUS_OK);
    EXPECT_THAT(phy.values, testing::ElementsAre(2, 1, 0x30004, port->speed, 0x108, 0x10E, 0x10C));
}

TEST_F(SliConfig, RequiresBufferForWholeVpd)
{
    sim::Port& port = this->port(0xE300);
    const auto isWhole = [&](const uint8_t* data, uint32_t length) {
        const std::string text(data, data + length);
        return text.starts_with("\x82") && text.find(port->modelDescription) == 3 && text.ends_with("\x78");
    };
    uint8_t data[1024];
    uint32_t length = 77;
    EXPECT_EQ(SC_GetVPD_V0(port->board, data, 1023, &length), RM_STATUS_ERROR_SMALL_BUFFER);
    EXPECT_EQ(sim::callCount(port->board, "KDL_IssueMboxWithRetryV2"), 0u);
    ASSERT_EQ(SC_GetVPD_V0(port->board, data, 1024, &length), RM_STATUS_OK);
    EXPECT_TRUE(isWhole(data, length));
    ASSERT_EQ(SC_GetVPD_V1(port->board, 1, data, 1024, &length), RM_STATUS_OK);
    EXPECT_TRUE(isWhole(data, length));
    sim::injectFault({.board = port->board, .command = 0x15B, .result = 2, .status = 1, .responseStatus = 3});
    EXPECT_EQ(SC_GetVPD_V0(port->board, data, 1024, &length), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(length, 0u);

    // Data that need more than 1024 bytes
    port.changeSetting("vpd.PN", std::string(250, 'P'));
    port.changeSetting("vpd.EC", std::string(250, 'E'));
    port.changeSetting("vpd.V1", std::string(250, '1'));
    port.changeSetting("vpd.V3", std::string(250, '3'));
    EXPECT_EQ(SC_GetVPD_V0(port->board, data, 1024, &length), RM_STATUS_ERROR_SMALL_BUFFER);
}

TEST_F(SliConfig, ReadsEepromInPieces)
{
    const sim::Port& port = this->port(0xE200, 1);
    const int read = commandId(19, 3);
    uint8_t data[1536];
    uint32_t length = sizeof data;
    ASSERT_EQ(SC_GetFRUVPD(port->board, data, &length), RM_STATUS_OK);
    EXPECT_EQ(length, 1536u);
    const std::string serial(data + 84, data + 96);
    EXPECT_EQ(serial.substr(6) + serial.substr(0, 6), std::string(port->serialNumber).append(2, ' '));
    EXPECT_EQ(std::string(data + 1066, data + 1102).substr(0, strlen(port->firmwareVersion)), port->firmwareVersion);

    sim::resetCallCounts();
    length = 1000;
    EXPECT_EQ(SC_GetFRUVPD(port->board, data, &length), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(sim::callCount(port->board, "", read), 8u);

    length = sizeof data;
    sim::injectFault({.board = port->board, .command = read, .skip = 1, .result = 2, .status = 1, .responseStatus = 3});
    EXPECT_EQ(SC_GetFRUVPD(port->board, data, &length), RM_STATUS_ERROR_NOT_SUPPORTED);
    sim::injectFault({.board = port->board, .command = read, .responseStatus = 5});
    EXPECT_EQ(SC_GetFRUVPD(port->board, data, &length), RM_STATUS_ERROR_MAILBOX_FAILED);
}

TEST_F(SliConfig, ChangesBootSettingAndRomPresentation)
{
    const sim::Port& port = this->port(0xE200, 1);
    const int board = port->board;
    uint8_t boot = 0;
    ASSERT_EQ(SC_PerformCommonGetBootConfig(board, &boot), RM_STATUS_OK);
    EXPECT_EQ(boot, 1);
    ASSERT_EQ(SC_PerformCommonSetBootConfig(board, 0), RM_STATUS_OK);
    ASSERT_EQ(SC_PerformCommonGetBootConfig(board, &boot), RM_STATUS_OK);
    EXPECT_EQ(boot, 0);

    // The descriptor of the PCI function is the fourth of five. The first read returns only two of them, so a second
    // one is needed.
    uint8_t enabled = 0, fixed = 1;
    ASSERT_EQ(SC_GetXROMPresentation(board, &enabled, &fixed), RM_STATUS_OK);
    EXPECT_EQ(enabled, 1);
    EXPECT_EQ(fixed, 0);
    EXPECT_EQ(sim::callCount(board, "", 0x1A4), 2u);

    // Only the ROM setting in the fourth descriptor changes.
    constexpr size_t ROM_SETTING = 23;
    ProfileDescriptor before[5], after[5];
    uint32_t count = 5;
    ASSERT_EQ(SC_CommonGetProfileConfig_V0(board, 0, 0, 0, before, &count), RM_STATUS_OK);
    ASSERT_EQ(SC_SetXROMPresentation(board, port->pciFunction, 0), RM_STATUS_OK);
    ASSERT_EQ(SC_GetXROMPresentation(board, &enabled, &fixed), RM_STATUS_OK);
    EXPECT_EQ(enabled, 0);
    ASSERT_EQ(SC_CommonGetProfileConfig_V0(board, 0, 0, 0, after, &count), RM_STATUS_OK);
    before[3].bytes[ROM_SETTING] = 0x60;
    EXPECT_EQ(memcmp(before, after, sizeof before), 0);

    // Unknown PCI functions, too many descriptors, and a list that is too short
    for (uint32_t other : {port->pciFunction + 1u, 0xFFFFFFFFu})
        EXPECT_EQ(SC_SetXROMPresentation(board, other, 1), RM_STATUS_ERROR);
    EXPECT_EQ(SC_CommonSetProfileConfig_V0(board, 0, 0, before, 3), RM_STATUS_ERROR_NOT_SUPPORTED);
    count = 2;
    EXPECT_EQ(SC_CommonGetProfileConfig_V0(board, 0, 0, 0, after, &count), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(count, 5u);
}

TEST_F(SliConfig, ChangesRomPresentationOnlyIfItIsNotFixed)
{
    constexpr struct {
        const char* rom;
        RM_STATUS read;
        uint8_t enabled, fixed;
        RM_STATUS write;
    } ROWS[] = {{.rom = "0x80", .read = RM_STATUS_OK, .enabled = 1, .fixed = 1, .write = RM_STATUS_ERROR_NOT_SUPPORTED},
                {.rom = "0x20", .read = RM_STATUS_ERROR_STATE_VALUE, .write = RM_STATUS_ERROR_NOT_SUPPORTED},
                {.rom = "0xE0", .read = RM_STATUS_ERROR_STATE_VALUE, .write = RM_STATUS_OK},
                {.rom = "0x60", .read = RM_STATUS_OK, .write = RM_STATUS_OK}};
    for (const auto& row : ROWS) {
        store().reset();
        const sim::Port& port = this->port(0xE300);
        port.changeSetting("rom", row.rom);
        uint8_t enabled = 9, fixed = 9;
        EXPECT_EQ(SC_GetXROMPresentation(port->board, &enabled, &fixed), row.read) << row.rom;
        EXPECT_EQ(enabled, row.enabled) << row.rom;
        EXPECT_EQ(fixed, row.fixed) << row.rom;
        EXPECT_EQ(SC_SetXROMPresentation(port->board, port->pciFunction, 1), row.write) << row.rom;
    }
}

TEST_F(SliConfig, SetsFeatures)
{
    const sim::Port& port = this->port(0xE300);
    const auto set = [&](SliFeature feature, uint32_t value) {
        return SC_CommonSetFeature(port->board, feature, sizeof value, &value);
    };
    const sim::PortSettings& settings = readSettings(port);
    EXPECT_EQ(set(SLI_FEATURE_FORCED_LINK_SPEED, 16), RM_STATUS_OK);
    EXPECT_EQ(settings.forcedSpeed, 16);
    EXPECT_EQ(set(SLI_FEATURE_FA_PWWN, 1), RM_STATUS_OK);
    EXPECT_EQ(settings.fabricWwpn, 1);
    EXPECT_EQ(set(SLI_FEATURE_FORCED_LINK_SPEED, 15), RM_STATUS_ERROR_HW_NOT_SUPPORTED);

    uint8_t record[284] = {};
    EXPECT_EQ(SC_CommonSetFeatureNvmeBootDevice(port->board, SLI_FEATURE_NVME_BOOT, sizeof record, record),
              RM_STATUS_OK);
    EXPECT_EQ(SC_CommonSetFeatureNvmeBootDevice(port->board, SLI_FEATURE_NVME_BOOT, 0x10000, record),
              RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(SliConfig, RunsDPortTest)
{
    const sim::Port& port = this->port(0xF400, 1);
    const int board = port->board;
    uint8_t valid = 0, dynamic = 1;
    // The dynamic setting. After a failed query, both results are 0.
    ASSERT_EQ(SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_SET_DYNAMIC, 1, nullptr, &dynamic), RM_STATUS_OK);
    dynamic = 0;
    ASSERT_EQ(SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_QUERY, 1, &valid, &dynamic), RM_STATUS_OK);
    EXPECT_EQ(valid, 1);
    EXPECT_EQ(dynamic, 1);
    sim::injectFault({.board = board, .command = commandId(12, 0x27), .result = 1});
    EXPECT_EQ(SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_QUERY, 1, &valid, &dynamic), RM_STATUS_ERROR_INTERNAL_CALL);
    EXPECT_EQ(valid, 0);
    EXPECT_EQ(dynamic, 0);

    // The test itself. Its results are available at the third attempt.
    EXPECT_EQ(SC_Perform_FcoeSetLinkDiagState(board, LinkDiagnosticState::ENTER), RM_STATUS_OK);
    EXPECT_EQ(port->link, sim::LinkState::Down);
    EXPECT_EQ(SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_TEST, DPORT_START, nullptr, nullptr), RM_STATUS_OK);
    _RM_DIAG_RESULTS_DPORT results;
    memset(&results, 0x5A, sizeof results);
    EXPECT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(results.OverallTestResult, 0x5A);
    ASSERT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), RM_STATUS_OK);
    EXPECT_EQ(results.results.TrunkLink, 0x5A5A5A5Au);
    EXPECT_EQ(results.OverallTestResult, 1);
    EXPECT_EQ(results.NumPhases, 4);
    EXPECT_EQ(results.RoundTripLatency, 1200u);
    EXPECT_EQ(results.LinkDistance, 20u);
    EXPECT_EQ(results.FrameSize, 2112);
    EXPECT_EQ(results.BuffersRequired, 8);
    EXPECT_EQ(results.phases[2].PhaseLatency, 55u);
    EXPECT_EQ(results.phases[3].RemDetErrs, 3u);
    EXPECT_EQ(results.phases[4].Phase, 0x5A);

    // The adapter has more phases than a response can contain.
    port.changeSetting("dport-phases", "40");
    ASSERT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), RM_STATUS_OK);
    EXPECT_EQ(results.NumPhases, 32);
    EXPECT_EQ(results.phases[31].Phase, 4);
    EXPECT_EQ(results.phases[32].Phase, 0x5A);

    EXPECT_EQ(SC_Perform_FcoeSetLinkDiagState(board, LinkDiagnosticState::LEAVE), RM_STATUS_OK);
    EXPECT_EQ(port->link, sim::LinkState::Up);
}

TEST_F(SliConfig, SetsTrunkModeAndReadsErrorRegisters)
{
    const int board = port(0xF400)->board;
    ASSERT_EQ(SC_Perform_FCSetTrunkMode(board, 2), RM_STATUS_OK);
    uint8_t topology[52];
    ASSERT_EQ(ReadTopology(board, topology), 0);
    EXPECT_EQ(topology[51], 2);
    EXPECT_EQ(SC_Perform_FCSetTrunkMode(board, 2), RM_STATUS_ERROR_TRUNKING_SAME_MODE);

    uint8_t registers[145];
    registers[144] = 0x5A;
    ASSERT_EQ(SC_CommonGetFECErrRegs(board, registers, 1), RM_STATUS_OK);
    EXPECT_EQ(loadLe<uint64_t>(registers + 72), 5u);
    EXPECT_EQ(loadLe<uint32_t>(registers + 140), 115u);
    EXPECT_EQ(registers[144], 0x5A);
    ASSERT_EQ(SC_CommonGetFECErrRegs(board, registers, 0), RM_STATUS_OK);
    EXPECT_EQ(loadLe<uint64_t>(registers + 72), 0u);
}
