// run: simhost --speed 300
#include <sys/mount.h>

#include "common/locks/Semaphores.h"
#include "platform/testing/Sweep.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"

class DumpFailures : public DumpTest {
protected:
    static void startAfresh()
    {
        store().reset();
        clearDumps();
    }
};

TEST_F(DumpFailures, AnOlderPortEndsOnline)
{
    for (const uint16_t kind : {0xF100, 0xFE05}) {
        const sim::Port& adapter = port(kind);
        sim::sweep({.prepare = startAfresh,
                    .operation = [&] { return dump(adapter); },
                    .check =
                        [&](const sim::Outcome& outcome) {
                            EXPECT_TRUE(isOnline(adapter));
                            EXPECT_TRUE(AdapterLock(adapter->board));
                            EXPECT_FALSE(kind == 0xFE05 && sim::fcoeChipOf(adapter).maintenance);
                            EXPECT_TRUE(outcome.status || theFile(".dmp").ends_with('\x82'));
                        },
                    .sampleAbove = 8});
    }
    const sim::Port& adapter = port(0xF100);
    sim::inject({.call = "KDL_SetDumpEnv", .skip = 4, .result = -1});
    sim::inject({.call = "KDL_ResetAdapter", .result = 1});
    EXPECT_EQ(dump(adapter), 12u);
}

TEST_F(DumpFailures, TheDriversDumpLeavesAnOlderPortToItsDriverOrOnline)
{
    const sim::Port& adapter = port(0xFE00);
    sim::sweep({.prepare = startAfresh,
                .operation = [&] { return dumpForDriver(adapter); },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_TRUE(outcome.status == 0 || isOnline(adapter));
                        EXPECT_TRUE(AdapterLock(adapter->board));
                        EXPECT_TRUE(theFile(".dmp").ends_with('\x82'));
                    },
                .sampleAbove = 8,
                .only = [](const sim::Call& call) { return call.command < 0; }});
}

TEST_F(DumpFailures, TheDriversDumpResetsTheChipOnEveryWayOut)
{
    const sim::Port& adapter = port(0xFE05);
    sim::inject({.call = "HBA_GetAdapterAttributes", .result = 1});
    EXPECT_EQ(dumpForDriver(adapter), 1u);
    EXPECT_FALSE(sim::fcoeChipOf(adapter).maintenance);
    EXPECT_EQ(sim::fcoeChipOf(adapter).resets, 1u);
}

TEST_F(DumpFailures, AWaitingDumpIsInAFileOrStillOnTheAdapter)
{
    const sim::Port& adapter = port(0xF400);
    const auto isWhole = [](const std::string& name) {
        return contentOf(name).ends_with(std::string("\xD5\xD5\xD5\xD5\x82\0\0\0", 8));
    };
    for (const auto operation : {dump, dumpForDriver})
        sim::sweep({.prepare =
                        [&] {
                            startAfresh();
                            crash(adapter, 4000);
                        },
                    .operation = [&] { return operation(adapter); },
                    .check =
                        [&](const sim::Outcome& outcome) {
                            EXPECT_TRUE(std::ranges::any_of(files(".bin"), isWhole) ||
                                        (outcome.status && waits(adapter)));
                            EXPECT_TRUE(outcome.status || !waits(adapter));
                            EXPECT_TRUE(AllPortsLock(nameOf(adapter)));
                        },
                    .sampleAbove = 4});
}

TEST_F(DumpFailures, WhatKeepsFailingIsTriedOnce)
{
    constexpr int DELETE_OBJECT = 0x1AE;
    const sim::Port& adapter = port(0xF400);
    sim::inject({.call = "KDL_SetDumpEnv", .result = KDL_ENV_FIRMWARE_DUMP});
    EXPECT_EQ(dump(adapter), 37u);
    EXPECT_EQ(extensions(), ".txt");

    crash(adapter, 4000);
    sim::inject({.command = DELETE_OBJECT, .times = 0, .result = 2, .status = 1, .response = 1});
    for (const auto operation : {dump, dumpForDriver}) {
        clearDumps();
        EXPECT_NE(operation(adapter), 0u);
        EXPECT_EQ(extensions(), ".bin.txt");
    }
}

TEST_F(DumpFailures, OnAFullFileSystemTheDumpStaysOnTheAdapter)
{
    const sim::Port& adapter = port(0xF400);
    crash(adapter, 100'000);
    ASSERT_EQ(mount("tmpfs", DUMP_PATH_DEFAULT, "tmpfs", 0, "size=16k"), 0);
    EXPECT_EQ(dump(adapter), 179u);
    EXPECT_EQ(dumpForDriver(adapter), 179u);
    EXPECT_TRUE(waits(adapter));
    EXPECT_THAT(files(".bin"), testing::IsEmpty());
    EXPECT_EQ(dump(port(0xF100)), 179u);
    EXPECT_TRUE(isOnline(port(0xF100)));
    EXPECT_EQ(umount(DUMP_PATH_DEFAULT), 0);
}

TEST_F(DumpFailures, ABusyAdapterIsLeftAlone)
{
    const sim::Port& adapter = port(0xFE00);
    const AdapterLock held(adapter->board);
    EXPECT_EQ(dump(adapter), 64u);
    EXPECT_EQ(extensions(), "");
    EXPECT_EQ(dumpForDriver(adapter), 64u);
    EXPECT_EQ(theFile(".dmp"), std::string("\x80\0\0\0\x82", 5));
    EXPECT_EQ(sim::callCount(adapter->board, "KDL_SetDumpEnv"), 0u);
}
