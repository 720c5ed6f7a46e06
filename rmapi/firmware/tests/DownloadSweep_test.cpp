// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 100
// Repeats each kind of download once for each of its driver calls, and lets this call fail. After RM_STATUS_OK, the
// adapter must run the new firmware. After a failure, there are two cases:
//
// - If the old firmware is still in flash, the adapter must be able to start with it.
// - Otherwise, the adapter must not be reset. The same download must repair it, and a file without the missing part
//   must be refused.
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/firmware/Download.h"
#include "rmapi/firmware/Programs.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/Sweep.h"

namespace {

class DownloadSweep : public FirmwareTest {
protected:
    enum WritingMethod {
        BESIDE_OLD_PROGRAMS,  // the adapter can restart after every failure
        OVER_OLD_PROGRAMS,    // after some failures, the adapter can only restart after another download
    };
    struct Plan {
        uint16_t device;
        const char* name;
        std::string file;
        WritingMethod method;
        std::string expectedFirmware, expectedBootCode;  // the versions that the adapter runs after the download
        std::function<void(const sim::Port&)> prepare = [](const sim::Port&) {};
        image::KeyIndex key = {};  // for adapters that accept only signed firmware
    };

    static RM_STATUS downloadWithLock(const sim::Port& adapter, const std::string& path)
    {
        const AdapterLock lock(adapter->board);
        const RMDL_DownloadRequest request{path.c_str(), uint32_t(adapter->board)};
        return RMDL_Download(&request);
    }
    static void clearPortNotes(const sim::Port& adapter)
    {
        constexpr uint8_t ALL_MARKS = 0xFF;
        const AdapterLock lock(adapter->board);
        clearCrashRecoveryMarks(adapter->board, ALL_MARKS);
        endPart(adapter->board, ALL_PARTS);
    }
    // After a download of signed firmware, the library resets the adapter only if it is still restarting after 500
    // reads of a register. With this clock speed, the usual restart takes about as long as these reads. With a longer
    // restart, the library always resets the adapter.
    static void restoreInitialStateWithLongRestart(const sim::Port& adapter)
    {
        simulatedAdapters().restoreInitialState();
        adapter.changeSetting("restart-ms", "1500");
    }
    static bool canRestart(const sim::Port& adapter)
    {
        const sim::NextStart& start = sim::getFirmwareForNextStart(adapter);
        return !start.isPending || start.comesUp;
    }

    // Repeats the download once for each of its driver calls, and lets this call fail. After a failure,
    // checkFailedDownload() checks and repairs the adapter.
    void checkDownloadWithEachCallFailing(const Plan& plan) const
    {
        const sim::Port& adapter = port(plan.device);
        const std::string path = folder.write(plan.name, plan.file);
        const auto expectUpdated = [&] {
            EXPECT_EQ(adapter->firmwareVersion, plan.expectedFirmware);
            EXPECT_EQ(adapter->optionRomVersion, plan.expectedBootCode);
        };
        const auto prepareAdapter = [&] {
            restoreInitialStateWithLongRestart(adapter);
            clearPortNotes(adapter);
            plan.prepare(adapter);
        };
        const auto checkAdapter = [&](const sim::Outcome& outcome) {
            const bool needsReboot = outcome.status == RM_STATUS_ERROR_REBOOT_REQUIRED;  // the new firmware is in flash
            if (outcome.status == RM_STATUS_OK)
                expectUpdated();
            else if (!needsReboot)
                checkFailedDownload(plan, path, outcome);
            EXPECT_TRUE(restartPort(adapter)) << "the adapter must be able to start";
            expectUpdated();
        };
        sim::testWithEachCallFailing({
            .prepare = prepareAdapter,
            .operation = [&] { return downloadWithLock(adapter, path); },
            .check = checkAdapter,
            .maxSimilarCalls = 6,
            // The download makes these two calls only to find out whether the adapter is ready. They do not fail here.
            .filter = [](const sim::Call& call) { return call.name != "ReadCtlReg" && call.name != "ReadMem"; },
        });
    }

    // Checks the adapter after a failed download, and then repairs it.
    void checkFailedDownload(const Plan& plan, const std::string& path, const sim::Outcome& outcome) const
    {
        const sim::Port& adapter = port(plan.device);
        EXPECT_EQ(countResets(adapter), 0u) << "an adapter that cannot start must not be reset";
        EXPECT_TRUE(plan.method == OVER_OLD_PROGRAMS || restartPort(adapter)) << "the old firmware must still work";

        // An adapter that cannot start lacks a part of its firmware. A program of the type Test does not contain this
        // part. So the download of such a program must fail.
        const std::string testProgram = folder.write(
            "test.prg",
            image::createPrgImage({.type = Test, .id = 0x11, .version = "1.10a1", .size = 512, .key = plan.key}));
        const bool isComplete = canRestart(adapter);
        const RM_STATUS testProgramStatus = downloadWithLock(adapter, testProgram);

        // The status is not defined if the write of the wake-up record has failed: this write can take effect
        // nevertheless. Newer adapters do not accept programs of the type Test at all.
        const bool isStatusUndefined = isComplete && outcome.failedCall.command == MBX_UPDATE_CONFIG;
        if (plan.device != DIREZOV_G5 && !isStatusUndefined) {
            EXPECT_EQ(testProgramStatus, isComplete ? RM_STATUS_OK : RM_STATUS_ERROR);
        }

        // The same download repairs the adapter.
        EXPECT_EQ(downloadWithLock(adapter, path), RM_STATUS_OK);
    }

    // The versions of the new releases, and of the firmware that Pellix adapters have before the download
    static constexpr char NEW_FIRMWARE[] = "3.21a5", NEW_BOOT_CODE[] = "6.13b2";
    static constexpr char OLD_FIRMWARE[] = "2.02a2", OLD_BOOT_CODE[] = "5.30a7";
    static constexpr size_t KEY = 2;  // the number of the key that the signed firmware needs
    static inline const image::Release SMALL{.version = NEW_FIRMWARE, .bootVersion = NEW_BOOT_CODE, .programSize = 512},
        SMALL_SIGNED{.version = NEW_FIRMWARE, .bootVersion = NEW_BOOT_CODE, .key = KEY, .programSize = 512};
};

}  // namespace

TEST_F(DownloadSweep, SingleProgramsAreWrittenOrTheAdapterKeepsItsFirmware)
{
    // checkDownloadWithEachCallFailing() repeats each download once for each of its driver calls, and lets this call
    // fail. The adapter must then run the new program, or be able to start with the old one.

    // The flash has space for the old and the new program. So the adapter must be able to restart after each failure
    // (BESIDE_OLD_PROGRAMS). The three files contain firmware, boot code, and signed firmware.
    checkDownloadWithEachCallFailing({.device = PELLIX,
                                      .name = "a.prg",
                                      .file = createPrgImage(PELLIX, Firmware),
                                      .method = BESIDE_OLD_PROGRAMS,
                                      .expectedFirmware = NEW_FIRMWARE,
                                      .expectedBootCode = OLD_BOOT_CODE});
    checkDownloadWithEachCallFailing({.device = PELLIX,
                                      .name = "a.prg",
                                      .file = createPrgImage(PELLIX, BootBios),
                                      .method = BESIDE_OLD_PROGRAMS,
                                      .expectedFirmware = OLD_FIRMWARE,
                                      .expectedBootCode = NEW_BOOT_CODE});
    checkDownloadWithEachCallFailing({.device = PELLIX_S,
                                      .name = "a.prg",
                                      .file = createPrgImage(PELLIX_S, Firmware, SIGNED_RELEASE),
                                      .method = BESIDE_OLD_PROGRAMS,
                                      .expectedFirmware = NEW_FIRMWARE,
                                      .expectedBootCode = OLD_BOOT_CODE,
                                      .key = KEY});

    // Here, the flash is too small for both programs, so the download first deletes the old program. After some
    // failures, the adapter can restart only after another download (OVER_OLD_PROGRAMS).
    checkDownloadWithEachCallFailing(
        {.device = PELLIX,
         .name = "a.prg",
         .file = createPrgImage(PELLIX, Firmware),
         .method = OVER_OLD_PROGRAMS,
         .expectedFirmware = NEW_FIRMWARE,
         .expectedBootCode = OLD_BOOT_CODE,
         .prepare = [](const sim::Port& port) { port.changeSetting("flash-capacity", "0x21000"); }});
}

TEST_F(DownloadSweep, ImagesAreWrittenOrTheAdapterKeepsItsFirmware)
{
    // The old programs stay in flash until the new ones are complete. The test repeats each download once for each of
    // its driver calls, and lets this call fail.
    checkDownloadWithEachCallFailing({.device = PELLIX,
                                      .name = "a.dwc",
                                      .file = image::createDwcImage(PELLIX, SMALL),
                                      .method = BESIDE_OLD_PROGRAMS,
                                      .expectedFirmware = NEW_FIRMWARE,
                                      .expectedBootCode = NEW_BOOT_CODE});
    checkDownloadWithEachCallFailing({.device = PELLIX_S,
                                      .name = "a.dwc",
                                      .file = image::createDwcImage(PELLIX_S, SMALL_SIGNED),
                                      .method = BESIDE_OLD_PROGRAMS,
                                      .expectedFirmware = NEW_FIRMWARE,
                                      .expectedBootCode = NEW_BOOT_CODE,
                                      .key = KEY});
}

TEST_F(DownloadSweep, ProgramsInTheListOfTheAdapterAreWritten)
{
    // This Pellix adapter accepts only the programs in its list. These are programs of another family (Caskel): "T2:E3"
    // is the type 2 (firmware) with the id E3. The downloaded file contains no boot code.
    const auto acceptProgramsOfCaskel = [](const sim::Port& port) {
        port.changeSetting("vpd.V3", "T2:E3 T6:E3 T7:E3 TB:E3");
    };
    // The list must already exist when the library starts. Each repetition removes the list, so `prepare` must set it
    // again.
    acceptProgramsOfCaskel(port(PELLIX));
    initializeLocalAdapters();
    checkDownloadWithEachCallFailing(
        {.device = PELLIX,
         .name = "a.dwc",
         .file = image::createDwcImage(CASKEL, {.version = NEW_FIRMWARE, .programSize = 64}),
         .method = BESIDE_OLD_PROGRAMS,
         .expectedFirmware = NEW_FIRMWARE,
         .expectedBootCode = OLD_BOOT_CODE,
         .prepare = acceptProgramsOfCaskel});
}

TEST_F(DownloadSweep, ProgramsThatAreNotInTheListAreRefused)
{
    // The adapter accepts only the programs in its list. Other programs must be refused, whichever driver call fails
    // while the library reads this list.
    const char* const LIST_OF_ADAPTER = "vpd.V3";  // a field of the product data
    const sim::Port& adapter = port(PELLIX);
    const auto acceptOnlyOtherPrograms = [&] {
        simulatedAdapters().restoreInitialState();
        adapter.changeSetting(LIST_OF_ADAPTER, "T2:E3 T3:E3");  // firmware and boot code of another family
        RizClearCNAMgmt();                                      // so that the library reads the product data again
        sim::resetCallCounts();
    };
    const std::string prgPath = folder.write("a.prg", createPrgImage(PELLIX, Firmware)),
                      dwcPath = folder.write("a.dwc", image::createDwcImage(PELLIX, SMALL));
    for (const std::string& path : {prgPath, dwcPath}) {
        SCOPED_TRACE(path);
        const RMDL_DownloadRequest request{path.c_str(), uint32_t(adapter->board)};
        sim::testWithEachCallFailing({
            .prepare = acceptOnlyOtherPrograms,
            .operation = [&] { return RMDL_Download(&request); },
            .check =
                [&](const sim::Outcome& outcome) {
                    EXPECT_NE(outcome.status, RM_STATUS_OK);
                    EXPECT_EQ(countFlashChanges(adapter), 0u);
                },
            .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE,  // if no call fails
            // This saves time: if the download makes the same call more than four times, only the first, the middle and
            // the last of these calls fail.
            .maxSimilarCalls = 4,
            .isLasting = true,
            .filter = [&](const sim::Call& call) { return call.board == adapter->board; },
        });
    }
}

TEST_F(DownloadSweep, HalfWrittenAreasAreRepairedByTheSameDownload)
{
    // These files replace whole areas of flash. checkDownloadWithEachCallFailing() interrupts each download at every
    // driver call, and checks that the next download repairs the adapter.
    checkDownloadWithEachCallFailing({.device = PELLIX,
                                      .name = "a.all",
                                      .file = image::createCompleteFirmwareFile(PELLIX, SMALL),
                                      .method = OVER_OLD_PROGRAMS,
                                      .expectedFirmware = NEW_FIRMWARE,
                                      .expectedBootCode = NEW_BOOT_CODE});
    checkDownloadWithEachCallFailing({.device = DRAXIL,
                                      .name = "a.dwc",
                                      .file = image::createDwcImage(DRAXIL, SMALL),
                                      .method = OVER_OLD_PROGRAMS,
                                      .expectedFirmware = NEW_FIRMWARE,
                                      .expectedBootCode = NEW_BOOT_CODE});
    // The early firmware of this adapter (version 2.0) is so large that the flash has no space for new programs beside
    // the old ones. So all programs are replaced at once.
    checkDownloadWithEachCallFailing(
        {.device = PELLIX_S,
         .name = "a.all",
         .file = image::createCompleteFirmwareFile(PELLIX_S, SMALL_SIGNED),
         .method = OVER_OLD_PROGRAMS,
         .expectedFirmware = NEW_FIRMWARE,
         .expectedBootCode = NEW_BOOT_CODE,
         .prepare = [](const sim::Port& port) { copyText(port->firmwareVersion, "2.02a1"); },
         .key = KEY});
}

TEST_F(DownloadSweep, AdapterWithoutAnOverlayIsRepaired)
{
    // A first download deletes the SLI-1 overlay of the adapter, but cannot write the new one. The adapter cannot
    // start, because the wake-up record still names the old overlay. The tested download must repair it, even if one of
    // its driver calls fails and the download must be repeated.
    const auto loseOverlay = [&](const sim::Port& port) {
        const std::string overlay = image::createPrgImage({.type = Sli1, .id = 0x73, .version = NEW_FIRMWARE});
        port.changeSetting("flash-capacity", "0x1000");
        ASSERT_EQ(downloadFirmware(port, "sli1.prg", overlay), RM_STATUS_ERROR);
        port.changeSetting("flash-capacity", "0x400000");
        ASSERT_FALSE(canRestart(port));
    };
    checkDownloadWithEachCallFailing({.device = PELLIX,
                                      .name = "a.dwc",
                                      .file = image::createDwcImage(PELLIX, SMALL),
                                      .method = OVER_OLD_PROGRAMS,
                                      .expectedFirmware = NEW_FIRMWARE,
                                      .expectedBootCode = NEW_BOOT_CODE,
                                      .prepare = loseOverlay});
}

TEST_F(DownloadSweep, OldFirmwareCanBeRestoredAfterAFailedUpdate)
{
    // After each failed update, another process downloads the old version. Then the adapter must have all its old
    // programs again, even if the new firmware was already written.
    for (const uint16_t device : {PELLIX, PELLIX_S}) {
        SCOPED_TRACE(device == PELLIX ? "plain firmware" : "signed firmware");
        const sim::Port& adapter = port(device);
        const auto writeCompleteFirmwareFile = [&](const char* firmware, const char* bootCode) {
            constexpr size_t PROGRAM_SIZE = 512;
            const image::KeyIndex key = device == PELLIX_S ? image::KeyIndex(KEY) : image::KeyIndex();
            return folder.write(firmware + std::string(".all"),
                                image::createCompleteFirmwareFile(device, {firmware, bootCode, key, PROGRAM_SIZE}));
        };
        // Returns the versions of the kernel, of the boot code and of all programs that the adapter runs.
        const auto readRunningVersions = [&] {
            uint32_t kernelId = 0;
            EXPECT_EQ(DumpMemory(adapter->board, &kernelId, sim::KERNEL_ID_AT, 1), 0);
            const sim::LoadedPrograms& loaded = flashOf(adapter).running;
            std::string versions = sim::decodeVersion(kernelId) + " " + adapter->optionRomVersion;
            for (uint32_t i = 0; i < loaded.count; ++i)
                versions += " " + sim::decodeVersion(loaded.programs[i].id.first);
            return versions;
        };

        // First, the file of the old version is downloaded, so that all programs of the adapter come from this file.
        const std::string oldFile = writeCompleteFirmwareFile(adapter->firmwareVersion, adapter->optionRomVersion),
                          newFile = writeCompleteFirmwareFile(NEW_FIRMWARE, NEW_BOOT_CODE);
        ASSERT_EQ(RM_LocalDownloadFirmware(wwpnOf(adapter), oldFile.c_str()), RM_STATUS_OK);
        const std::string oldVersions = readRunningVersions();

        // Repeats the update once for each of its driver calls, and lets this call fail.
        sim::testWithEachCallFailing({
            .prepare = [&] { restoreInitialStateWithLongRestart(adapter); },
            .operation = [&] { return RM_LocalDownloadFirmware(wwpnOf(adapter), newFile.c_str()); },
            .check =
                [&](const sim::Outcome& outcome) {
                    if (outcome.status == RM_STATUS_OK)
                        return;  // the update has succeeded nevertheless, so there is nothing to restore
                    EXPECT_TRUE(runInOtherProcess([&] {
                        return RM_LocalDownloadFirmware(wwpnOf(adapter), oldFile.c_str()) == RM_STATUS_OK;
                    })) << "the old firmware must be accepted";
                    EXPECT_EQ(readRunningVersions(), oldVersions);
                },
            // This saves time: if the download makes the same call more than three times, only the first, the middle
            // and the last of these calls fail.
            .maxSimilarCalls = 3,
            // The download makes these two calls only to find out whether the adapter is ready. They do not fail here.
            .filter = [](const sim::Call& call) { return call.name != "ReadCtlReg" && call.name != "ReadMem"; },
        });
    }
}

TEST_F(DownloadSweep, BootAreaIsWrittenOrRepaired)
{
    // The boot BIOS program is removed, because the adapter would use it instead of the boot area. The new boot code
    // replaces the old one in the same place (OVER_OLD_PROGRAMS), so a failed download can leave the boot area
    // half-written.
    constexpr size_t SIZE = 512;
    constexpr uint8_t BOOT_ID = 0x79;  // the id of boot code for this adapter
    const auto removeBootProgram = [](const sim::Port& port) {
        ASSERT_EQ(DisableBootBios(port->board), RM_STATUS_OK);
        ASSERT_EQ(DeleteImageType(port->board, PROGRAM_BOOT_BIOS), 0u);
    };
    checkDownloadWithEachCallFailing({.device = PELLIX,
                                      .name = "a.bwc",
                                      .file = image::createBootCodeImage(BOOT_ID, NEW_BOOT_CODE, PELLIX, SIZE),
                                      .method = OVER_OLD_PROGRAMS,
                                      .expectedFirmware = OLD_FIRMWARE,
                                      .expectedBootCode = NEW_BOOT_CODE,
                                      .prepare = removeBootProgram});
}

TEST_F(DownloadSweep, ObjectsAreWrittenOrTheAdapterKeepsItsFirmware)
{
    // Newer adapters store their whole firmware as one object in their flash. After each failure, the adapter must run
    // the new firmware, or be able to start with the old one. The download does not change the boot code (12.8.351.40).
    constexpr size_t SIZE = 8192;
    checkDownloadWithEachCallFailing({.device = DIREZOV_G5,
                                      .name = "a.grp",
                                      .file = image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7", SIZE),
                                      .method = BESIDE_OLD_PROGRAMS,
                                      .expectedFirmware = "14.2.1.7",
                                      .expectedBootCode = "12.8.351.40"});
}
