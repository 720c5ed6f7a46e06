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

class BootBiosTest : public AttributeBlocksTest {
protected:
    static uint64_t state(const sim::Port& port) { return buildBlock(buildHbaAttributes, port).number(BootBiosState); }
    static bool isRomShown(const sim::Port& port)
    {
        uint8_t shown = 0, fixed = 0;
        EXPECT_EQ(SC_GetXROMPresentation(port->board, &shown, &fixed), 0U);
        return shown;
    }
};

TEST_F(BootBiosTest, GoesOffAndOnOnEachKind)
{
    // As the others have: product data, without which the block ends early, and a boot image.
    port(0xF900).changeSetting("vpd", "");
    auto& programs = port(0xF900).record<sim::Programs>("programs");
    programs.list[programs.count++] = {{0x03431630, 7}, 0x1000, ""};
    startLocalAdapters();
    for (uint16_t kind : {0xF900, 0xF100, 0xE100, 0xFE00, 0xFE05, 0xE200, 0xE300, 0xE260, 0xF400, 0xF500}) {
        SCOPED_TRACE(testing::Message() << std::hex << kind);
        const sim::Port& port = this->port(kind);
        for (uint32_t wanted : {0, 1, 1, 0, 0, 1}) {
            EXPECT_EQ(SetBootBiosState(wwpnOf(port), wanted), 0U);
            EXPECT_EQ(state(port), wanted);
            if (port->sliMode < 4)
                continue;
            EXPECT_EQ(isRomShown(port), wanted != 0);
        }
    }
}

TEST_F(BootBiosTest, FailuresAreTold)
{
    constexpr struct {
        uint32_t wanted;
        int command;
        RM_STATUS status;
    } CASES[] = {{0, MBX_UPDATE_CONFIG, 152}, {1, MBX_UPDATE_CONFIG, 153}, {1, MBX_DUMP_MEMORY, 154}};
    const sim::Port& port = this->port(0xF100);
    for (const auto& each : CASES) {
        ASSERT_EQ(SetBootBiosState(wwpnOf(port), !each.wanted), 0U);
        sim::injectFault({.board = port->board, .command = each.command, .times = 0, .result = 2, .status = 1});
        EXPECT_EQ(SetBootBiosState(wwpnOf(port), each.wanted), each.status);
        sim::removeAllFaults();
        EXPECT_EQ(state(port), !each.wanted);
        EXPECT_EQ(SetBootBiosState(wwpnOf(port), each.wanted), 0U);  // the adapter is free again
    }
    EXPECT_EQ(SetBootBiosState(wwpnOf(this->port(0xF900)), 1), 155U);  // it has no boot image
    EXPECT_EQ(SetBootBiosState(wwpnOf(this->port(0x0714)), 1), 251U);
    EXPECT_EQ(SetBootBiosState({{0x10, 0, 1}}, 1), 3U);

    const AdapterLock lock(port->board);
    EXPECT_EQ(SetBootBiosState(wwpnOf(port), 0), 64U);
}

TEST_F(BootBiosTest, ASwitchThatFailedHalfWayIsFinishedByTheNext)
{
    constexpr int GET_PROFILE = 0x1A4, SET_PROFILE = 0x1A5;
    const sim::Port& port = this->port(0xE200);
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), 1), 0U);
    ASSERT_EQ(SetBootBiosState(wwpnOf(port), 0), 0U);
    sim::injectFault({.board = port->board, .command = SET_PROFILE, .times = 0, .responseStatus = 1});
    EXPECT_NE(SetBootBiosState(wwpnOf(port), 1), 0U);
    sim::removeAllFaults();
    sim::injectFault({.board = port->board, .command = GET_PROFILE, .times = 0, .result = 1});
    EXPECT_NE(SetBootBiosState(wwpnOf(port), 1), 0U) << "nobody knows whether it is finished";
    sim::removeAllFaults();
    EXPECT_EQ(SetBootBiosState(wwpnOf(port), 1), 0U);
    EXPECT_TRUE(isRomShown(port));
}

// The host finds the boot code of an adapter only in a ROM that it sees.
TEST_F(BootBiosTest, BootSettingsShowTheRomThatTheSwitchHasHidden)
{
    for (const uint16_t kind : {0xE200, 0xE300, 0xF400, 0xF500}) {
        SCOPED_TRACE(testing::Message() << std::hex << kind);
        const sim::Port& port = this->port(kind);
        RM_BOOT_PARAMS_X86 x86;
        ASSERT_EQ(RM_GetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), 0U);
        const auto set = [&](int boots) {
            x86.AdapterBootEnabled.Value = boots;
            return RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86);
        };
        sim::testWithEachCallFailing({.prepare = [&] { ASSERT_EQ(SetBootBiosState(wwpnOf(port), 0), 0U); },
                                      .operation = [&] { return set(1); },
                                      .check =
                                          [&](const sim::Outcome& outcome) {
                                              EXPECT_TRUE(isRomShown(port) || (outcome.status && !state(port)));
                                              EXPECT_EQ(set(1), 0U) << "once more";
                                              EXPECT_TRUE(isRomShown(port) && state(port));
                                          },
                                      .sampleAbove = 8});
        EXPECT_EQ(set(0), 0U);
        EXPECT_TRUE(isRomShown(port)) << "others may have shown it";
    }
}

TEST_F(BootBiosTest, BootSettingsAreTakenWhateverTheRomAllows)
{
    constexpr int GET_PROFILE = 0x1A4;
    for (const char* rom : {"0x40", "0x80", "0x20", ""}) {  // fixed, in no state, and none that the adapter knows of
        SCOPED_TRACE(rom);
        store().reset();
        const sim::Port& port = this->port(0xE300);
        port.changeSetting("rom", rom);
        if (!*rom)
            sim::injectFault({.command = GET_PROFILE, .times = 0, .result = 2, .status = 1, .responseStatus = 1});
        RM_BOOT_PARAMS_X86 x86;
        for (const int boots : {0, 1}) {
            ASSERT_EQ(RM_GetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), 0U);
            x86.AdapterBootEnabled.Value = boots;
            EXPECT_EQ(RM_SetBootParamsX86(LOCAL_HOST, wwpnOf(port), &x86), 0U);
            EXPECT_EQ(state(port), uint64_t(boots));
        }
    }
}

TEST_F(BootBiosTest, NetworkBootIsForConvergedFunctions)
{
    EXPECT_EQ(SetNetbootParams(wwpnOf(port(0xE200)), 1, "PXE"), 251U);
    EXPECT_NE(SetNetbootParams(wwpnOf(port(0xE260)), 1, "PXE"), 251U);
    EXPECT_NE(SetNetbootParams({{0x10, 0, 1}}, 1, "PXE"), 0U);
}
