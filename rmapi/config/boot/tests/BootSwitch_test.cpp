// CTest runs this file on a simulated host: --clock-speed 50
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

// Commands that read and change the profile of an adapter. This profile says whether the host sees the expansion ROM.
constexpr int READ_ROM_VISIBILITY = 0x1A4, CHANGE_ROM_VISIBILITY = 0x1A5;
constexpr uint32_t DISABLE = 0, ENABLE = 1;
constexpr uint32_t ALL_CALLS = 0;  // for sim::Fault::times
constexpr uint32_t FAILED = 1;     // a status of a command to the adapter
constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};

class BootBiosTest : public AttributeBlocksTest {
protected:
    // Returns the state of the boot code that the library reports: 1 if the boot code is enabled, or else 0.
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
    // The simulated adapter DRAXIL has no boot program. Add one.
    auto& programs = port(DRAXIL).record<sim::Programs>("programs");
    constexpr sim::ProgramId ID = {0x03431630, 7};  // the highest byte, 3, is the type PROGRAM_BOOT_BIOS
    const sim::Program bootProgram = {.id = ID, .size = 0x1000, .description = "", .isDamaged = false};
    programs.list[programs.count++] = bootProgram;
    initializeLocalAdapters();

    for (uint16_t family :
         {DRAXIL, PELLIX, SILVAR, CASKEL, TAMREL, DIREZOV_G5, DIREZOV_G6, DIREZOV_FCOE, ZEVUDE, ZEVUDE_PLUS}) {
        const sim::Port& port = this->port(family);
        SCOPED_TRACE(port->modelDescription);

        // Each state is also set while the adapter already has this state.
        for (uint32_t state : {DISABLE, ENABLE, ENABLE, DISABLE, DISABLE, ENABLE}) {
            EXPECT_EQ(SetBootBiosState(wwpnOf(port), state), RM_STATUS_OK);
            EXPECT_EQ(readState(port), state);
            if (port->sliMode >= 4) {  // older adapters always show their expansion ROM
                EXPECT_EQ(isRomShown(port), state == ENABLE);
            }
        }
    }
}

TEST_F(BootBiosTest, ReportsWhichStepFailed)
{
    // An adapter rejects a command. The boot code keeps its old state, and the next attempt succeeds. The boot code is
    // enabled if it is in the wake-up record.
    constexpr struct {
        const char* title;
        uint32_t newState;
        int rejectedCommand;
        RM_STATUS expectedStatus;
    } CASES[] = {
        {"disable, the wake-up record cannot be written", DISABLE, MBX_UPDATE_CONFIG,
         RM_STATUS_ERROR_DISABLE_BOOT_BIOS},
        {"enable, the wake-up record cannot be written", ENABLE, MBX_UPDATE_CONFIG, RM_STATUS_ERROR_UPDATE_WAKEUP},
        {"enable, the wake-up record cannot be read", ENABLE, MBX_DUMP_MEMORY, RM_STATUS_ERROR_READ_WAKEUP},
    };
    const sim::Port& port = this->port(PELLIX);
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.title);
        const uint32_t oldState = row.newState == ENABLE ? DISABLE : ENABLE;
        ASSERT_EQ(SetBootBiosState(wwpnOf(port), oldState), RM_STATUS_OK);
        sim::injectFault({.board = port->board,
                          .command = row.rejectedCommand,
                          .times = ALL_CALLS,
                          .result = KDL_MAILBOX_FAILED,
                          .status = FAILED});
        EXPECT_EQ(SetBootBiosState(wwpnOf(port), row.newState), row.expectedStatus);
        sim::removeAllFaults();
        EXPECT_EQ(readState(port), oldState);
        EXPECT_EQ(SetBootBiosState(wwpnOf(port), row.newState), RM_STATUS_OK);
    }

    // These ports do not support the change: the first has no boot program, the second cannot boot a host, and the
    // third does not exist.
    EXPECT_EQ(SetBootBiosState(wwpnOf(this->port(DRAXIL)), ENABLE), RM_STATUS_ERROR_NO_BOOT_BIOS);
    EXPECT_EQ(SetBootBiosState(wwpnOf(this->port(BRONDEL_FCOE)), ENABLE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(SetBootBiosState(UNKNOWN_PORT, ENABLE), RM_STATUS_ERROR_INVALID_HANDLE);

    // The port is busy, because the test holds its semaphore.
    const AdapterLock lock(port->board);
    EXPECT_EQ(SetBootBiosState(wwpnOf(port), DISABLE), RM_STATUS_ERROR_HBA_BUSY);
}

TEST_F(BootBiosTest, IncompleteChangeIsCompletedByTheNextCall)
{
    // Enable and disable the boot code. Afterwards, its ROM is hidden.
    const sim::Port& port = this->port(DIREZOV_G5);
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), ENABLE), RM_STATUS_OK);
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), DISABLE), RM_STATUS_OK);

    // The next call enables the boot code, but cannot show its ROM.
    sim::injectFault(
        {.board = port->board, .command = CHANGE_ROM_VISIBILITY, .times = ALL_CALLS, .responseStatus = FAILED});
    EXPECT_NE(SetBootBiosState(wwpnOf(port), ENABLE), RM_STATUS_OK) << "the ROM is still hidden";
    sim::removeAllFaults();

    // The state of the ROM cannot be read, so the next call must not report success.
    sim::injectFault({.board = port->board, .command = READ_ROM_VISIBILITY, .times = ALL_CALLS, .result = KDL_FAILED});
    EXPECT_NE(SetBootBiosState(wwpnOf(port), ENABLE), RM_STATUS_OK) << "the state of the ROM is unknown";
    sim::removeAllFaults();

    // When all commands succeed again, the call shows the ROM.
    EXPECT_EQ(SetBootBiosState(wwpnOf(port), ENABLE), RM_STATUS_OK);
    EXPECT_TRUE(isRomShown(port));
}

// SetBootBiosState() hides the expansion ROM when it disables the boot code. Boot settings that enable the boot code
// must show the ROM again.
TEST_F(BootBiosTest, BootSettingsShowAHiddenRom)
{
    for (const uint16_t family : {DIREZOV_G5, DIREZOV_G6, ZEVUDE, ZEVUDE_PLUS}) {
        const sim::Port& port = this->port(family);
        SCOPED_TRACE(port->modelDescription);
        RM_BOOT_PARAMS_X86 x86;
        ASSERT_EQ(RM_GetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
        const auto writeSettings = [&](int bootEnabled) {
            x86.AdapterBootEnabled.Value = bootEnabled;
            return RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86);
        };

        // Runs after each write in which a call to the adapter has failed. The ROM must be visible, unless the write
        // has reported a failure and the boot code is still disabled.
        const auto check = [&](const sim::Outcome& outcome) {
            const bool mayRomBeHidden = outcome.status != RM_STATUS_OK && readState(port) == DISABLE;
            EXPECT_TRUE(isRomShown(port) || mayRomBeHidden) << "the host would not find the enabled boot code";
            EXPECT_EQ(writeSettings(ENABLE), RM_STATUS_OK);
            EXPECT_TRUE(isRomShown(port)) << "after the repeated write";
            EXPECT_EQ(readState(port), ENABLE);
        };
        // Repeat the write, and let a different call to the adapter fail each time.
        sim::testWithEachCallFailing({
            .prepare = [&] { ASSERT_EQ(SetBootBiosState(wwpnOf(port), DISABLE), RM_STATUS_OK); },
            .operation = [&] { return writeSettings(ENABLE); },
            .check = check,
            .maxSimilarCalls = 8,  // saves time: if a call is made more often, only some of its repetitions fail
        });

        // If another program has shown the ROM, it may still need it.
        EXPECT_EQ(writeSettings(DISABLE), RM_STATUS_OK);
        EXPECT_TRUE(isRomShown(port)) << "boot settings never hide the ROM, because another program can have shown it";
    }
}

TEST_F(BootBiosTest, BootSettingsAreWrittenAlsoIfTheRomCannotBeChanged)
{
    // The ROM is shown if the bit 0x80 is set, and hidden if 0x40 is set. This can only be changed if 0x20 is set.
    const struct {
        const char* title;
        const char* romState;
    } rows[] = {
        {"the ROM is always hidden", "0x40"},
        {"the ROM is always shown", "0x80"},
        {"the adapter reports no state", "0x20"},
        {"the adapter rejects the command that reads the state", ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        simulatedAdapters().restoreInitialState();
        const sim::Port& port = this->port(DIREZOV_G6);
        port.changeSetting("rom", row.romState);
        const bool isCommandRejected = strlen(row.romState) == 0;
        if (isCommandRejected)
            sim::injectFault({.command = READ_ROM_VISIBILITY,
                              .times = ALL_CALLS,
                              .result = KDL_MAILBOX_FAILED,
                              .status = FAILED,
                              .responseStatus = FAILED});

        // The boot code can be disabled and enabled in every state of the ROM.
        for (const uint32_t state : {DISABLE, ENABLE}) {
            RM_BOOT_PARAMS_X86 x86;
            ASSERT_EQ(RM_GetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
            x86.AdapterBootEnabled.Value = int(state);
            EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), RM_STATUS_OK);
            EXPECT_EQ(readState(port), state);
        }
    }
}

TEST_F(BootBiosTest, NetworkBootIsOnlyForConvergedAdapters)
{
    EXPECT_EQ(SetNetbootParams(wwpnOf(port(DIREZOV_G5)), ENABLE, "PXE"), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // The call for a converged adapter also fails, but for another reason: this host has no management service.
    EXPECT_NE(SetNetbootParams(wwpnOf(port(DIREZOV_FCOE)), ENABLE, "PXE"), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_NE(SetNetbootParams(UNKNOWN_PORT, ENABLE, "PXE"), RM_STATUS_OK);
}
