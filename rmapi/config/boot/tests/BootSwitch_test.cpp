// run: simhost --speed 50
#include "rmapi/config/boot/BootSwitch.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/config/boot/tests/BootSamples.h"
#include "simulation/driverlibrary/mailbox/Programs.h"
#include "simulation/testing/AttributeBlocksTest.h"
#include "simulation/testing/Sweep.h"

constexpr int GET_PROFILE = 0x1A4, SET_PROFILE = 0x1A5;  // commands that read and change the expansion ROM
constexpr uint32_t DISABLE = 0, ENABLE = 1;
constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};

class BootBiosTest : public AttributeBlocksTest {
protected:
    // Returns 1 if the boot code is enabled, as the library reports it.
    static uint64_t readState(const sim::Port& port)
    {
        return buildBlock(buildHbaAttributes, port).number(BootBiosState);
    }
    // Returns whether the host sees the expansion ROM of the adapter.
    static bool isRomShown(const sim::Port& port)
    {
        uint8_t shown = 0, fixed = 0;
        EXPECT_EQ(SC_GetXROMPresentation(port->board, &shown, &fixed), RM_STATUS_OK);
        return shown;
    }
};

TEST_F(BootBiosTest, CanBeDisabledAndEnabledOnEachFamily)
{
    // The simulated adapter of this family lacks two things that the others have. Without product data, the attribute
    // block would not contain the state. Without a boot program, there would be nothing to enable.
    port(DRAXIL).changeSetting("vpd", "");
    auto& programs = port(DRAXIL).record<sim::Programs>("programs");
    programs.list[programs.count++] = {{0x03431630, 7}, 0x1000, ""};
    startLocalAdapters();

    for (uint16_t family :
         {DRAXIL, PELLIX, SILVAR, CASKEL, TAMREL, DIREZOV_G5, DIREZOV_G6, DIREZOV_FCOE, ZEVUDE, ZEVUDE_PLUS}) {
        SCOPED_TRACE(testing::Message() << std::hex << family);
        const sim::Port& port = this->port(family);
        for (uint32_t wanted : {DISABLE, ENABLE, ENABLE, DISABLE, DISABLE, ENABLE}) {
            EXPECT_EQ(SetBootBiosState(wwpnOf(port), wanted), RM_STATUS_OK);
            EXPECT_EQ(readState(port), wanted);
            // Older adapters always show their expansion ROM.
            if (port->sliMode < 4)
                continue;
            EXPECT_EQ(isRomShown(port), wanted == ENABLE);
        }
    }
}

TEST_F(BootBiosTest, ReportsWhichStepFailed)
{
    // An adapter rejects a command. The state stays the same, and the next attempt succeeds.
    constexpr struct {
        uint32_t wanted;
        int command;
        RM_STATUS status;
    } CASES[] = {{DISABLE, MBX_UPDATE_CONFIG, RM_STATUS_ERROR_DISABLE_BOOT_BIOS},
                 {ENABLE, MBX_UPDATE_CONFIG, RM_STATUS_ERROR_UPDATE_WAKEUP},
                 {ENABLE, MBX_DUMP_MEMORY, RM_STATUS_ERROR_READ_WAKEUP}};
    const sim::Port& port = this->port(PELLIX);
    for (const auto& each : CASES) {
        ASSERT_EQ(SetBootBiosState(wwpnOf(port), !each.wanted), RM_STATUS_OK);
        sim::injectFault({.board = port->board, .command = each.command, .times = 0, .result = 2, .status = 1});
        EXPECT_EQ(SetBootBiosState(wwpnOf(port), each.wanted), each.status);
        sim::removeAllFaults();
        EXPECT_EQ(readState(port), !each.wanted);
        EXPECT_EQ(SetBootBiosState(wwpnOf(port), each.wanted), RM_STATUS_OK);
    }

    // Ports that do not support the change: no boot program, an adapter that cannot boot a host, and no such port.
    EXPECT_EQ(SetBootBiosState(wwpnOf(this->port(DRAXIL)), ENABLE), RM_STATUS_ERROR_NO_BOOT_BIOS);
    EXPECT_EQ(SetBootBiosState(wwpnOf(this->port(BRONDEL_FCOE)), ENABLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(SetBootBiosState(UNKNOWN_PORT, ENABLE), RM_STATUS_ERROR_INVALID_HANDLE);

    // The port is busy.
    const AdapterLock lock(port->board);
    EXPECT_EQ(SetBootBiosState(wwpnOf(port), DISABLE), RM_STATUS_ERROR_HBA_BUSY);
}

TEST_F(BootBiosTest, IncompleteChangeIsCompletedByTheNextCall)
{
    const sim::Port& port = this->port(DIREZOV_G5);
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), ENABLE), RM_STATUS_OK);
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), DISABLE), RM_STATUS_OK);

    // The boot code is enabled, but its ROM cannot be shown.
    sim::injectFault({.board = port->board, .command = SET_PROFILE, .times = 0, .responseStatus = 1});
    EXPECT_NE(SetBootBiosState(wwpnOf(port), ENABLE), RM_STATUS_OK);
    sim::removeAllFaults();

    // The state of the ROM cannot be read, so the next call must not report success.
    sim::injectFault({.board = port->board, .command = GET_PROFILE, .times = 0, .result = 1});
    EXPECT_NE(SetBootBiosState(wwpnOf(port), ENABLE), RM_STATUS_OK);
    sim::removeAllFaults();

    EXPECT_EQ(SetBootBiosState(wwpnOf(port), ENABLE), RM_STATUS_OK);
    EXPECT_TRUE(isRomShown(port));
}

// SetBootBiosState() hides the expansion ROM when it disables the boot code. If boot settings enable the boot code
// again, they must also show the ROM. Otherwise the host does not find the boot code.
TEST_F(BootBiosTest, BootSettingsShowAHiddenRom)
{
    for (const uint16_t family : {DIREZOV_G5, DIREZOV_G6, ZEVUDE, ZEVUDE_PLUS}) {
        SCOPED_TRACE(testing::Message() << std::hex << family);
        const sim::Port& port = this->port(family);
        RM_BOOT_PARAMS_X86 x86;
        ASSERT_EQ(RM_GetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
        const auto writeSettings = [&](int bootEnabled) {
            x86.AdapterBootEnabled.Value = bootEnabled;
            return RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86);
        };

        // When the boot code is enabled, the ROM must be shown, even if a call fails.
        sim::testWithEachCallFailing(
            {.prepare = [&] { ASSERT_EQ(SetBootBiosState(wwpnOf(port), DISABLE), RM_STATUS_OK); },
             .operation = [&] { return writeSettings(ENABLE); },
             .check =
                 [&](const sim::Outcome& outcome) {
                     EXPECT_TRUE(isRomShown(port) || (outcome.status && !readState(port)));
                     EXPECT_EQ(writeSettings(ENABLE), RM_STATUS_OK) << "must succeed when it is repeated";
                     EXPECT_TRUE(isRomShown(port) && readState(port));
                 },
             .sampleAbove = 8});

        EXPECT_EQ(writeSettings(DISABLE), RM_STATUS_OK);
        EXPECT_TRUE(isRomShown(port)) << "boot settings never hide the ROM, because another program can have shown it";
    }
}

TEST_F(BootBiosTest, BootSettingsAreWrittenAlsoIfTheRomCannotBeChanged)
{
    constexpr char HIDDEN_AND_FIXED[] = "0x40", SHOWN_AND_FIXED[] = "0x80", WITHOUT_STATE[] = "0x20",
                   UNKNOWN_TO_ADAPTER[] = "";
    for (const char* rom : {HIDDEN_AND_FIXED, SHOWN_AND_FIXED, WITHOUT_STATE, UNKNOWN_TO_ADAPTER}) {
        SCOPED_TRACE(rom);
        store().reset();
        const sim::Port& port = this->port(DIREZOV_G6);
        port.changeSetting("rom", rom);
        if (!*rom)
            sim::injectFault({.command = GET_PROFILE, .times = 0, .result = 2, .status = 1, .responseStatus = 1});
        RM_BOOT_PARAMS_X86 x86;

        for (const int bootEnabled : {0, 1}) {
            ASSERT_EQ(RM_GetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
            x86.AdapterBootEnabled.Value = bootEnabled;
            EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
            EXPECT_EQ(readState(port), uint64_t(bootEnabled));
        }
    }
}

TEST_F(BootBiosTest, NetworkBootIsOnlyForConvergedAdapters)
{
    EXPECT_EQ(SetNetbootParams(wwpnOf(port(DIREZOV_G5)), 1, "PXE"), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_NE(SetNetbootParams(wwpnOf(port(DIREZOV_FCOE)), 1, "PXE"), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_NE(SetNetbootParams(UNKNOWN_PORT, 1, "PXE"), RM_STATUS_OK);
}
