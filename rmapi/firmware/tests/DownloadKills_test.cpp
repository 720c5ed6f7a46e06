// run: simhost --scenario firmware.scn --speed 100
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/KillSweep.h"

class DownloadKills : public FirmwareTest {};

// Its flash is rewritten in place: between two steps the adapter runs, but would not survive a reset. One is due when
// the download begins.
TEST_F(DownloadKills, LeaveAnOlderAdapterWithoutLinkRunningAndOutOfLoopback)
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
                sim::injectFault({.call = "SetBrdEnv", .times = 0, .result = 1});  // the due reset fails
                return update();
            },
        .check =
            [&](const sim::Outcome& outcome) {
                EXPECT_EQ(outcome.status, 0u);
                EXPECT_EQ(adapter->link, sim::LinkState::Unplugged);
                EXPECT_EQ(sim::callCount(adapter->board, "KDL_ResetAdapter"),
                          outcome.failedCall.name == "KDL_ResetAdapter");
                EXPECT_EQ(update(), 0u);
                EXPECT_TRUE(restartPort(adapter));
                EXPECT_EQ(adapter->firmwareVersion, NEW_RELEASE.version);
            },
        .filter = [](const sim::Call& call) { return call.name != "SetBrdEnv"; },
    });
    EXPECT_GT(kills, 10u);
}

// Another process brings the adapter back whole, to the version before, also when somebody tries another file first.
TEST_F(DownloadKills, LeaveTheWayBackFromAnUpdate)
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
                EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(adapter), old.c_str()), 0u);
                uint32_t kernel = 0;
                EXPECT_EQ(DumpMemory(adapter->board, &kernel, sim::KERNEL_ID_AT, 1), 0);
                EXPECT_EQ(sim::decodeVersion(kernel) + " " + adapter->firmwareVersion, before + " " + before);
            },
    });
}
