// run: simhost --scenario firmware.scn --speed 100
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/KillSweep.h"

class DownloadKills : public FirmwareTest {};

// The flash of this adapter is so small that the download replaces the old program. If the process is killed in
// between, the adapter still runs, but would not survive a reset. When the download begins, the port already needs a
// reset.
TEST_F(DownloadKills, KilledDownloadLeavesAdapterRunningAndOutOfLoopback)
{
    sim::Port& adapter = port(0xF100);
    const std::string file = createPrgImage(0xF100, Firmware, {"3.21a5", "6.13b2", {}, 512});
    const auto update = [&] { return downloadFirmware(adapter, "a.prg", file); };
    const size_t kills = sim::testWithEachCallKilled({
        .prepare =
            [&] {
                store().reset();
                adapter.changeSetting("flash-capacity", "0x21000");
                sim::setLink(adapter, sim::LinkState::Unplugged);
                HolderLock(unsigned(adapter->board), HolderLock::Clock::now()).setMarks(RESET_DUE);
            },
        .operation =
            [&] {
                // The reset that the port already needs fails.
                sim::injectFault({.call = "SetBrdEnv", .times = 0, .result = 1});
                return update();
            },
        .check =
            [&](const sim::Outcome& outcome) {
                EXPECT_EQ(outcome.status, RM_STATUS_OK);
                EXPECT_EQ(adapter->link, sim::LinkState::Unplugged);
                EXPECT_EQ(sim::callCount(adapter->board, "KDL_ResetAdapter"),
                          outcome.failedCall.name == "KDL_ResetAdapter");
                EXPECT_EQ(update(), RM_STATUS_OK);
                EXPECT_TRUE(restartPort(adapter));
                EXPECT_EQ(adapter->firmwareVersion, NEW_RELEASE.version);
            },
        .filter = [](const sim::Call& call) { return call.name != "SetBrdEnv"; },
    });
    EXPECT_GT(kills, 10u);
}

// After a killed update, another process can restore the old firmware, even if a user tries another file before that.
TEST_F(DownloadKills, OldFirmwareCanBeRestoredAfterAKilledUpdate)
{
    const sim::Port& adapter = port(0xF100);
    const std::string before = adapter->firmwareVersion,
                      old = folder.write("old.all", image::createAllFile(0xF100, {before, "5.30a7", {}, 512})),
                      update = folder.write("new.all", image::createAllFile(0xF100, {"3.21a5", "6.13b2", {}, 512}));
    sim::testWithEachCallKilled({
        .operation = [&] { return RM_LocalDownloadFirmware(wwpnOf(adapter), update.c_str()); },
        .check =
            [&](const sim::Outcome&) {
                downloadFirmware(adapter, "tool.prg", image::createPrgImage({Test, 0x11, "1.10a1"}));
                EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(adapter), old.c_str()), RM_STATUS_OK);
                uint32_t kernel = 0;
                EXPECT_EQ(DumpMemory(adapter->board, &kernel, sim::KERNEL_ID_AT, 1), 0);
                EXPECT_EQ(sim::decodeVersion(kernel) + " " + adapter->firmwareVersion, before + " " + before);
            },
    });
}
