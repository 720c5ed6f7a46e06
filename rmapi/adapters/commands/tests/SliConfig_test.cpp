// run: simhost
#include "rmapi/adapters/commands/SliConfig.h"

#include <gmock/gmock.h>

#include <string>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/adapters/Control.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using SliConfig = StartedAdapterTest;

constexpr int commandId(uint8_t subsystem, uint8_t opcode)
{
    return subsystem << 8 | opcode;
}

const sim::PortSettings& writtenTo(const sim::Port& port)
{
    return port.record<sim::PortSettings>("settings");
}

}  // namespace

TEST(SliConfigStatus, EveryOutcomeHasItsStatus)
{
    constexpr struct {
        int kdl;
        uint32_t mailbox, response, additional;
        RM_STATUS status;
    } ROWS[] = {
        // the driver is content
        {0, 0, 0, 0, 0},
        {0, 0, 0, 77, 0},
        {0, 0, 5, 103, 0},
        {0, 0, 5, 0, 148},
        {0, 1, 126, 0, 148},
        // it could not ask the adapter
        {1, 0, 0, 0, 28},
        {3, 0xFA, 0, 0, 28},
        {253, 0xFD, 0, 103, 28},
        {255, 0xFF, 0, 0, 28},
        // the adapter refused
        {2, 1, 1, 103, 870},
        {2, 0x4001, 1, 103, 0},
        {2, 1, 126, 0, 60},
        {2, 1, 126, 103, 60},
        {2, 1, 4, 0, 7},
        {2, 1, 1, 167, 15},
        {2, 1, 2, 30, 251},
        {2, 1, 2, 31, 28},
        {2, 1, 1, 28, 204},
        {2, 1, 3, 0, 248},
        {2, 1, 1, 75, 251},
        {2, 1, 1, 0, 28},
        {2, 1, 0, 0, 28},
        {2, 1, 5, 103, 28},
        {2, 1, 68, 0, 251},
        {2, 0, 68, 0, 251},
        {2, 0x4001, 68, 0, 251},
        {2, 0x12, 68, 103, 251},
        {2, 0x4001, 126, 0, 28},
        {2, 0x4001, 2, 103, 28},
        {2, 0, 0, 0, 28},
        {2, 0, 1, 103, 28},
        // the command never ran
        {2, 0x12, 0, 0, 28},
        {2, 0x12, 126, 0, 28},
        {2, 0x12, 1, 103, 0},
    };
    for (const auto& row : ROWS) {
        EXPECT_EQ(SC_ProcessSliConfigResponseStatus(row.kdl, row.mailbox, row.response, row.additional), row.status)
            << row.kdl << " " << row.mailbox << " " << row.response << "/" << row.additional;
    }
}

TEST_F(SliConfig, EachCommandReportsARefusalAndLeavesTheOutput)
{
    constexpr RM_STATUS REFUSED = 248;
    static uint8_t bytes[1536];
    static uint32_t number;
    static ProfileDescriptor descriptors[2];
    const struct {
        int command;
        RM_STATUS (*run)(int board);
    } rows[] = {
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
        EXPECT_EQ(row.run(board), REFUSED);
    }
    EXPECT_EQ(std::count(bytes, std::end(bytes), 0x5A), 1536);
    EXPECT_EQ(number, 0x5Au);
}

TEST_F(SliConfig, ThoseThatAskTheDriverFirstSendNothingWithoutTheExtendedMailbox)
{
    sim::Port& port = this->port(0xE200);
    port->features &= ~KDL_FEATURE_EXTENDED_MAILBOX;
    ControllerBootAttributes boot{};
    uint8_t bytes[1024];
    uint32_t number = 0;
    uint8_t names[4] = {1, 1, 1, 1};
    EXPECT_EQ(SC_PerformCommonGetCntlAddlAttributes(port->board, &boot), 2u);
    EXPECT_EQ(SLI_CFG_GetFlashPart(port->board, &number), 2u);
    EXPECT_EQ(SC_GetVPD_V0(port->board, bytes, sizeof bytes, &number), 2u);
    EXPECT_EQ(SC_GetVPD_V1(port->board, 0, bytes, sizeof bytes, &number), 2u);
    EXPECT_EQ(SLI_CFG_GetPortNumber(port->board), -1);
    EXPECT_EQ(SLI_CFG_GetPortName(port->board, names, 0), 1u);
    EXPECT_EQ(sim::callCount(port->board, "KDL_IssueMboxWithRetryV2"), 0u);
}

TEST_F(SliConfig, AttributesOfAnAdapter)
{
    sim::Port& port = this->port(0xF400, 1);
    const int board = port->board;
    port.changeSetting("oem", "1");
    port.changeSetting("boot-file", "LONGNAMEOFFILE.IPL");

    ControllerBootAttributes boot{};
    ASSERT_EQ(SC_PerformCommonGetCntlAddlAttributes(board, &boot), 0u);
    for (const char* version : {boot.universalVersion, boot.x86BiosVersion, boot.efiVersion, boot.fcodeVersion})
        EXPECT_STREQ(version, port->optionRomVersion);
    EXPECT_STREQ(boot.iplFileName, "LONGNAMEOFFILE.");

    uint32_t flashPart = 0;
    EXPECT_EQ(SLI_CFG_GetFlashPart(board, &flashPart), 0u);
    EXPECT_EQ(flashPart, 3u);
    EXPECT_EQ(SLI_CFG_GetOEMIndicator(board), 1);
    EXPECT_EQ(SLI_CFG_GetOEMIndicator(this->port(0xF500)->board), 0);
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), 1);
    sim::injectFault({.board = board, .command = 0x13A});  // a success without content
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), 1);
    sim::injectFault({.board = board, .command = 0x13A, .times = 2});
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), 0) << "the answer can look like the question";

    uint8_t names[4];
    ASSERT_EQ(SLI_CFG_GetPortName(board, names, 0), 0u);
    EXPECT_EQ(std::string(names, names + 4), std::string("01\0\0", 4));
    ASSERT_EQ(SLI_CFG_GetPortName(board, names, 1), 0u);
    EXPECT_EQ(std::string(names, names + 4), "0123");
    sim::injectFault({.board = board, .command = 0x14D, .result = 2, .status = 1, .responseStatus = 3});
    EXPECT_EQ(SLI_CFG_GetPortName(board, names, 1), 248u);
    EXPECT_EQ(std::string(names, names + 4), std::string(4, '\0'));
    sim::injectFault({.board = board, .command = 0x13A, .result = 2, .status = 1, .responseStatus = 3});
    EXPECT_EQ(SLI_CFG_GetPortNumber(board), -1);

    PhyConfig phy;
    ASSERT_EQ(SC_GetPhyConfig(board, &phy), 0u);
    EXPECT_THAT(phy.values, testing::ElementsAre(2, 1, 0x30004, port->speed, 0x108, 0x10E, 0x10C));
}

TEST_F(SliConfig, VpdNeedsRoomForAllOfIt)
{
    sim::Port& port = this->port(0xE300);
    const auto isWhole = [&](const uint8_t* data, uint32_t length) {
        const std::string text(data, data + length);
        return text.starts_with("\x82") && text.find(port->modelDescription) == 3 && text.ends_with("\x78");
    };
    uint8_t data[1024];
    uint32_t length = 77;
    EXPECT_EQ(SC_GetVPD_V0(port->board, data, 1023, &length), 29u);
    EXPECT_EQ(sim::callCount(port->board, "KDL_IssueMboxWithRetryV2"), 0u);
    ASSERT_EQ(SC_GetVPD_V0(port->board, data, 1024, &length), 0u);
    EXPECT_TRUE(isWhole(data, length));
    ASSERT_EQ(SC_GetVPD_V1(port->board, 1, data, 1024, &length), 0u);
    EXPECT_TRUE(isWhole(data, length));
    sim::injectFault({.board = port->board, .command = 0x15B, .result = 2, .status = 1, .responseStatus = 3});
    EXPECT_EQ(SC_GetVPD_V0(port->board, data, 1024, &length), 248u);
    EXPECT_EQ(length, 0u);

    port.changeSetting("vpd.PN", std::string(250, 'P'));
    port.changeSetting("vpd.EC", std::string(250, 'E'));
    port.changeSetting("vpd.V1", std::string(250, '1'));
    port.changeSetting("vpd.V3", std::string(250, '3'));
    EXPECT_EQ(SC_GetVPD_V0(port->board, data, 1024, &length), 29u);
}

TEST_F(SliConfig, EepromIsReadPieceByPiece)
{
    const sim::Port& port = this->port(0xE200, 1);
    const int read = commandId(19, 3);
    uint8_t data[1536];
    uint32_t length = sizeof data;
    ASSERT_EQ(SC_GetFRUVPD(port->board, data, &length), 0u);
    EXPECT_EQ(length, 1536u);
    const std::string serial(data + 84, data + 96);
    EXPECT_EQ(serial.substr(6) + serial.substr(0, 6), std::string(port->serialNumber).append(2, ' '));
    EXPECT_EQ(std::string(data + 1066, data + 1102).substr(0, strlen(port->firmwareVersion)), port->firmwareVersion);

    sim::resetCallCounts();
    length = 1000;
    EXPECT_EQ(SC_GetFRUVPD(port->board, data, &length), 191u);
    EXPECT_EQ(sim::callCount(port->board, "", read), 8u);

    length = sizeof data;
    sim::injectFault({.board = port->board, .command = read, .skip = 1, .result = 2, .status = 1, .responseStatus = 3});
    EXPECT_EQ(SC_GetFRUVPD(port->board, data, &length), 2u);
    sim::injectFault({.board = port->board, .command = read, .responseStatus = 5});
    EXPECT_EQ(SC_GetFRUVPD(port->board, data, &length), 148u);
}

TEST_F(SliConfig, BootSettingAndRomPresentation)
{
    const sim::Port& port = this->port(0xE200, 1);
    const int board = port->board;
    uint8_t boot = 0;
    ASSERT_EQ(SC_PerformCommonGetBootConfig(board, &boot), 0u);
    EXPECT_EQ(boot, 1);
    ASSERT_EQ(SC_PerformCommonSetBootConfig(board, 0), 0u);
    ASSERT_EQ(SC_PerformCommonGetBootConfig(board, &boot), 0u);
    EXPECT_EQ(boot, 0);

    // The wanted descriptor is the fourth of five: it takes a second read.
    uint8_t enabled = 0, fixed = 1;
    ASSERT_EQ(SC_GetXROMPresentation(board, &enabled, &fixed), 0u);
    EXPECT_EQ(enabled, 1);
    EXPECT_EQ(fixed, 0);
    EXPECT_EQ(sim::callCount(board, "", 0x1A4), 2u);

    ProfileDescriptor before[5], after[5];
    uint32_t count = 5;
    ASSERT_EQ(SC_CommonGetProfileConfig_V0(board, 0, 0, 0, before, &count), 0u);
    ASSERT_EQ(SC_SetXROMPresentation(board, port->pciFunction, 0), 0u);
    ASSERT_EQ(SC_GetXROMPresentation(board, &enabled, &fixed), 0u);
    EXPECT_EQ(enabled, 0);
    ASSERT_EQ(SC_CommonGetProfileConfig_V0(board, 0, 0, 0, after, &count), 0u);
    before[3].bytes[23] = 0x60;
    EXPECT_EQ(memcmp(before, after, sizeof before), 0);

    for (uint32_t other : {port->pciFunction + 1u, 0xFFFFFFFFu})
        EXPECT_EQ(SC_SetXROMPresentation(board, other, 1), 1u);
    EXPECT_EQ(SC_CommonSetProfileConfig_V0(board, 0, 0, before, 3), 2u);
    count = 2;
    EXPECT_EQ(SC_CommonGetProfileConfig_V0(board, 0, 0, 0, after, &count), 7u);
    EXPECT_EQ(count, 5u);
}

TEST_F(SliConfig, RomPresentationThatCannotBeChanged)
{
    constexpr struct {
        const char* rom;
        RM_STATUS read;
        uint8_t enabled, fixed;
        RM_STATUS write;
    } ROWS[] = {{"0x80", 0, 1, 1, 2}, {"0x20", 109, 0, 0, 2}, {"0xE0", 109, 0, 0, 0}, {"0x60", 0, 0, 0, 0}};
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

TEST_F(SliConfig, FeaturesReachTheAdapter)
{
    const sim::Port& port = this->port(0xE300);
    const auto set = [&](SliFeature feature, uint32_t value) {
        return SC_CommonSetFeature(port->board, feature, sizeof value, &value);
    };
    const sim::PortSettings& settings = writtenTo(port);
    EXPECT_EQ(set(SLI_FEATURE_FORCED_LINK_SPEED, 16), 0u);
    EXPECT_EQ(settings.forcedSpeed, 16);
    EXPECT_EQ(set(SLI_FEATURE_FA_PWWN, 1), 0u);
    EXPECT_EQ(settings.fabricWwpn, 1);
    EXPECT_EQ(set(SLI_FEATURE_FORCED_LINK_SPEED, 15), 248u);

    uint8_t record[284] = {};
    EXPECT_EQ(SC_CommonSetFeatureNvmeBootDevice(port->board, SLI_FEATURE_NVME_BOOT, sizeof record, record), 0u);
    EXPECT_EQ(SC_CommonSetFeatureNvmeBootDevice(port->board, SLI_FEATURE_NVME_BOOT, 0x10000, record), 4u);
}

TEST_F(SliConfig, DPortTest)
{
    const sim::Port& port = this->port(0xF400, 1);
    const int board = port->board;
    uint8_t valid = 0, dynamic = 1;
    ASSERT_EQ(SC_Perform_FcoeSetDPortMode(board, 1, 1, nullptr, &dynamic), 0u);
    dynamic = 0;
    ASSERT_EQ(SC_Perform_FcoeSetDPortMode(board, 3, 1, &valid, &dynamic), 0u);
    EXPECT_EQ(valid, 1);
    EXPECT_EQ(dynamic, 1);
    sim::injectFault({.board = board, .command = commandId(12, 0x27), .result = 1});
    EXPECT_EQ(SC_Perform_FcoeSetDPortMode(board, 3, 1, &valid, &dynamic), 28u);
    EXPECT_EQ(valid, 0);
    EXPECT_EQ(dynamic, 0);

    EXPECT_EQ(SC_Perform_FcoeSetLinkDiagState(board, 5), 0u);
    EXPECT_EQ(port->link, sim::LinkState::Down);
    EXPECT_EQ(SC_Perform_FcoeSetDPortMode(board, 2, 0, nullptr, nullptr), 0u);
    _RM_DIAG_RESULTS_DPORT results;
    memset(&results, 0x5A, sizeof results);
    EXPECT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), 60u);
    EXPECT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), 60u);
    EXPECT_EQ(results.OverallTestResult, 0x5A);
    ASSERT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), 0u);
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

    // More than can come back.
    port.changeSetting("dport-phases", "40");
    ASSERT_EQ(SC_Perform_FcoeGetDPortResults(board, &results), 0u);
    EXPECT_EQ(results.NumPhases, 32);
    EXPECT_EQ(results.phases[31].Phase, 4);
    EXPECT_EQ(results.phases[32].Phase, 0x5A);

    EXPECT_EQ(SC_Perform_FcoeSetLinkDiagState(board, 4), 0u);
    EXPECT_EQ(port->link, sim::LinkState::Up);
}

TEST_F(SliConfig, TrunksAndErrorRegisters)
{
    const int board = port(0xF400)->board;
    ASSERT_EQ(SC_Perform_FCSetTrunkMode(board, 2), 0u);
    uint8_t topology[52];
    ASSERT_EQ(ReadTopology(board, topology), 0);
    EXPECT_EQ(topology[51], 2);
    EXPECT_EQ(SC_Perform_FCSetTrunkMode(board, 2), 870u);

    uint8_t registers[145];
    registers[144] = 0x5A;
    ASSERT_EQ(SC_CommonGetFECErrRegs(board, registers, 1), 0u);
    EXPECT_EQ(loadLe<uint64_t>(registers + 72), 5u);
    EXPECT_EQ(loadLe<uint32_t>(registers + 140), 115u);
    EXPECT_EQ(registers[144], 0x5A);
    ASSERT_EQ(SC_CommonGetFECErrRegs(board, registers, 0), 0u);
    EXPECT_EQ(loadLe<uint64_t>(registers + 72), 0u);
}
