// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 100
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/KillSweep.h"

class DownloadKills : public FirmwareTest {};

TEST_F(DownloadKills, KilledDownloadLeavesAdapterRunningAndOutOfLoopback)
{
    // After a download was killed, the next process must not reset the adapter, even if the port has the mark
    // RESET_DUE. The adapter may not be able to start: the flash has no space for a second program, so the download
    // first deletes the old program.
    constexpr int DRIVER_FAILURE = 1;
    sim::Port& adapter = port(PELLIX);
    const std::string file = createPrgImage(PELLIX, Firmware, {.version = "3.21a5", .programSize = 512});
    const auto downloadFile = [&] { return downloadFirmware(adapter, "a.prg", file); };

    // The port has no link, so the download switches it to loopback mode.
    const auto prepareAdapter = [&] {
        simulatedAdapters().restoreInitialState();
        adapter.changeSetting("flash-capacity", "0x21000");
        sim::setLink(adapter, sim::LinkState::Unplugged);
        // Only a process that holds the port can set the mark. The second argument is the time until which SlotLock
        // waits for the port. The port is free, so no wait is necessary.
        SlotLock(unsigned(adapter->board), SlotLock::Clock::now()).setCrashRecoveryMarks(RESET_DUE);
    };
    // The library would already reset the port before the download, and clear the mark RESET_DUE. This reset uses
    // SetBrdEnv(), which fails here. So the next process still finds the mark.
    const auto downloadWhileResetFails = [&] {
        sim::injectFault({.call = "SetBrdEnv", .times = sim::ALL_CALLS, .result = DRIVER_FAILURE});
        return downloadFile();
    };
    // This check runs in the next process, which has already read the attributes of the adapter. The outcome contains
    // the status of this read.
    const auto checkAdapter = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_OK);
        EXPECT_EQ(adapter->link, sim::LinkState::Unplugged) << "the port must leave loopback";
        // The download itself calls KDL_ResetAdapter at its end, when the new program is complete. If it was killed at
        // this call, callCount() includes the call. Nobody else may reset the adapter.
        const bool wasKilledAtReset = outcome.failedCall.name == "KDL_ResetAdapter";
        EXPECT_EQ(sim::callCount(adapter->board, "KDL_ResetAdapter"), wasKilledAtReset ? 1u : 0u);

        // The same download repairs the adapter.
        EXPECT_EQ(downloadFile(), RM_STATUS_OK);
        EXPECT_TRUE(restartPort(adapter)) << "the adapter must be able to start";
        EXPECT_EQ(adapter->firmwareVersion, NEW_RELEASE.version);
    };
    const size_t kills = sim::testWithProcessKilledAtEachCall({
        .prepare = prepareAdapter,
        .operation = downloadWhileResetFails,
        .check = checkAdapter,
        // All calls of SetBrdEnv fail, and so cannot change the adapter.
        .filter = [](const sim::Call& call) { return call.name != "SetBrdEnv"; },
    });
    EXPECT_GT(kills, 10u);
}

TEST_F(DownloadKills, OldFirmwareCanBeRestoredAfterAKilledUpdate)
{
    // The process of an update is killed at different moments. After that, another process can restore the old
    // firmware, even if a user tries to download a different file first.
    constexpr size_t PROGRAM_SIZE = 512;
    const sim::Port& adapter = port(PELLIX);
    const std::string oldVersion = adapter->firmwareVersion;
    const image::Release oldRelease{.version = oldVersion, .bootVersion = "5.30a7", .programSize = PROGRAM_SIZE},
        newRelease{.version = "3.21a5", .bootVersion = "6.13b2", .programSize = PROGRAM_SIZE};
    const std::string oldFile = folder.write("old.all", image::createCompleteFirmwareFile(PELLIX, oldRelease));
    const std::string newFile = folder.write("new.all", image::createCompleteFirmwareFile(PELLIX, newRelease));
    const std::string testProgram = image::createPrgImage({.type = Test, .id = 0x11, .version = "1.10a1"});

    // Repeats the update, and kills its process before or after each call that can change the adapter. After each kill,
    // a new process makes the check.
    sim::testWithProcessKilledAtEachCall({
        .operation = [&] { return RM_LocalDownloadFirmware(wwpnOf(adapter), newFile.c_str()); },
        .check =
            [&](const sim::Outcome&) {
                // This download fails if the adapter is half-written, and otherwise succeeds. In both cases, the next
                // download must succeed.
                downloadFirmware(adapter, "test.prg", testProgram);
                EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(adapter), oldFile.c_str()), RM_STATUS_OK);

                // The kernel and the firmware that the adapter runs have the old version again.
                uint32_t kernelId = 0;
                EXPECT_EQ(DumpMemory(adapter->board, &kernelId, sim::KERNEL_ID_AT, 1), 0);
                EXPECT_EQ(sim::decodeVersion(kernelId), oldVersion);
                EXPECT_EQ(adapter->firmwareVersion, oldVersion);
            },
    });
}
