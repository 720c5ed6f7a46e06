// run: simhost --scenario firmware.scn --speed 100
// Repeats each kind of download, each time with another failing command. If the download returns RM_STATUS_OK, the
// adapter must run the new firmware. Otherwise the adapter must still be able to start. If the download replaces the
// old firmware in flash, the adapter cannot start, so it must not be reset. Then only the same download repairs it, and
// not another file.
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
    enum WritingMethod { BESIDE_OLD_PROGRAMS, OVER_OLD_PROGRAMS };
    struct Plan {
        uint16_t device;
        const char* name;
        std::string file;
        WritingMethod method;
        std::string firmware, bootCode;  // the versions that the adapter runs after the download
        std::function<void(const sim::Port&)> prepare = [](const sim::Port&) {};
        image::KeyIndex key = {};
    };

    static RM_STATUS downloadWithLock(const sim::Port& adapter, const std::string& path)
    {
        const AdapterLock lock(adapter->board);
        const RMDL_DownloadRequest request{path.c_str(), uint32_t(adapter->board)};
        return RMDL_Download(&request);
    }
    static void clearPortNotes(const sim::Port& adapter)
    {
        const AdapterLock lock(adapter->board);
        clearPortMarks(adapter->board, 0xFF);
        endPart(adapter->board, ALL_PARTS);
    }
    static bool canRestart(const sim::Port& adapter)
    {
        const sim::NextStart& start = sim::nextStartOf(adapter);
        return !start.isPending || start.comesUp;
    }

    void sweep(const Plan& plan) const
    {
        const sim::Port& adapter = port(plan.device);
        const std::string path = folder.write(plan.name, plan.file),
                          tool = folder.write("tool.prg", image::createPrgImage({Test, 0x11, "1.10a1", 512, plan.key}));
        const auto isUpdated = [&] {
            return adapter->firmwareVersion == plan.firmware && adapter->optionRomVersion == plan.bootCode;
        };
        sim::testWithEachCallFailing({
            .prepare =
                [&] {
                    store().reset();
                    clearPortNotes(adapter);
                    plan.prepare(adapter);
                },
            .operation = [&] { return downloadWithLock(adapter, path); },
            .check =
                [&](const sim::Outcome& outcome) {
                    if (outcome.status == RM_STATUS_OK) {
                        EXPECT_TRUE(isUpdated());
                    } else if (outcome.status != RM_STATUS_ERROR_REBOOT_REQUIRED) {
                        EXPECT_EQ(countResets(adapter), 0u);
                        EXPECT_TRUE(plan.method == OVER_OLD_PROGRAMS || restartPort(adapter));

                        // Another file is only accepted if the adapter can restart. The last write of the wake-up
                        // record can take effect although it fails: then the result of the other file is not defined.
                        const bool isComplete = canRestart(adapter);
                        const bool isRecordWrite = outcome.failedCall.command == MBX_UPDATE_CONFIG;
                        const RM_STATUS toolStatus = downloadWithLock(adapter, tool);
                        if (plan.device != 0xE200 && !(isComplete && isRecordWrite)) {
                            EXPECT_EQ(toolStatus, isComplete ? RM_STATUS_OK : RM_STATUS_ERROR);
                        }

                        // The same download repairs the adapter.
                        EXPECT_EQ(downloadWithLock(adapter, path), RM_STATUS_OK);
                    }
                    EXPECT_TRUE(restartPort(adapter));
                    EXPECT_TRUE(isUpdated());
                },
            .sampleAbove = 6,
            .filter = [](const sim::Call& call) { return call.name != "ReadCtlReg" && call.name != "ReadMem"; },
        });
    }

    static inline const image::Release SMALL{"3.21a5", "6.13b2", {}, 512}, SMALL_SIGNED{"3.21a5", "6.13b2", 2, 512};
};

}  // namespace

TEST_F(DownloadSweep, SingleProgramsAreWrittenOrTheAdapterKeepsItsFirmware)
{
    sweep({0xF100, "a.prg", createPrgImage(0xF100, Firmware), BESIDE_OLD_PROGRAMS, "3.21a5", "5.30a7"});
    sweep({0xF100, "a.prg", createPrgImage(0xF100, BootBios), BESIDE_OLD_PROGRAMS, "2.02a2", "6.13b2"});
    sweep({0xF180, "a.prg", createPrgImage(0xF180, Firmware, SIGNED_RELEASE), BESIDE_OLD_PROGRAMS, "3.21a5", "5.30a7",
           [](auto&) {}, 2});
    // The flash is too small to contain the old and the new program.
    sweep({0xF100, "a.prg", createPrgImage(0xF100, Firmware), OVER_OLD_PROGRAMS, "3.21a5", "5.30a7",
           [](const sim::Port& port) { port.changeSetting("flash-capacity", "0x21000"); }});
}

TEST_F(DownloadSweep, ImagesAreWrittenOrTheAdapterKeepsItsFirmware)
{
    sweep({0xF100, "a.dwc", image::createDwcImage(0xF100, SMALL), BESIDE_OLD_PROGRAMS, "3.21a5", "6.13b2"});
    sweep({0xF180, "a.dwc", image::createDwcImage(0xF180, SMALL_SIGNED), BESIDE_OLD_PROGRAMS, "3.21a5", "6.13b2",
           [](auto&) {}, 2});
}

TEST_F(DownloadSweep, ProgramsInTheListOfTheAdapterAreWritten)
{
    const auto setProgramList = [](const sim::Port& port) { port.changeSetting("vpd.V3", "T2:E3 T6:E3 T7:E3 TB:E3"); };
    setProgramList(port(0xF100));
    startLocalAdapters();
    sweep({0xF100, "a.dwc", image::createDwcImage(0xFE00, {"3.21a5", "", {}, 64}), BESIDE_OLD_PROGRAMS, "3.21a5",
           "5.30a7", setProgramList});
}

// Programs that the list of the adapter does not contain are refused, even if a part of the product data cannot be
// read.
TEST_F(DownloadSweep, ProgramsThatAreNotInTheListAreRefused)
{
    const sim::Port& adapter = port(0xF100);
    const std::string prgPath = folder.write("a.prg", createPrgImage(0xF100, Firmware)),
                      dwcPath = folder.write("a.dwc", image::createDwcImage(0xF100, SMALL));
    for (const std::string& path : {prgPath, dwcPath}) {
        const RMDL_DownloadRequest request{path.c_str(), uint32_t(adapter->board)};
        sim::testWithEachCallFailing({.prepare =
                                          [&] {
                                              store().reset();
                                              adapter.changeSetting("vpd.V3", "T2:E3 T3:E3");
                                              RizClearCNAMgmt();
                                              sim::resetCallCounts();
                                          },
                                      .operation = [&] { return RMDL_Download(&request); },
                                      .check =
                                          [&](const sim::Outcome& outcome) {
                                              EXPECT_NE(outcome.status, RM_STATUS_OK);
                                              EXPECT_EQ(countFlashChanges(adapter), 0u);
                                          },
                                      .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE,
                                      .sampleAbove = 4,
                                      .isLasting = true,
                                      .filter = [&](const sim::Call& call) { return call.board == adapter->board; }});
    }
}

TEST_F(DownloadSweep, HalfWrittenAreasAreRepairedByTheSameDownload)
{
    sweep({0xF100, "a.all", image::createAllFile(0xF100, SMALL), OVER_OLD_PROGRAMS, "3.21a5", "6.13b2"});
    sweep({0xF900, "a.dwc", image::createDwcImage(0xF900, SMALL), OVER_OLD_PROGRAMS, "3.21a5", "6.13b2"});
    sweep({0xF180, "a.all", image::createAllFile(0xF180, SMALL_SIGNED), OVER_OLD_PROGRAMS, "3.21a5", "6.13b2",
           [](const sim::Port& port) { copyText(port->firmwareVersion, "2.02a1"); }, 2});
}

// The old overlay was deleted, but the flash was too small for the new one. An image with complete firmware repairs the
// adapter.
TEST_F(DownloadSweep, AdapterWithoutAnOverlayIsRepaired)
{
    const auto loseOverlay = [&](const sim::Port& port) {
        port.changeSetting("flash-capacity", "0x1000");
        ASSERT_EQ(downloadFirmware(port, "sli1.prg", image::createPrgImage({Sli1, 0x73, "3.21a5"})), RM_STATUS_ERROR);
        port.changeSetting("flash-capacity", "0x400000");
        ASSERT_FALSE(canRestart(port));
    };
    sweep({0xF100, "a.dwc", image::createDwcImage(0xF100, SMALL), OVER_OLD_PROGRAMS, "3.21a5", "6.13b2", loseOverlay});
}

// An update has failed, or the adapter was not reset after it, so the adapter still runs the old version. Then another
// process can download the file of the old version, and the adapter has its old firmware again.
TEST_F(DownloadSweep, OldFirmwareCanBeRestoredAfterAFailedUpdate)
{
    for (const uint16_t device : {0xF100, 0xF180}) {
        const sim::Port& adapter = port(device);
        const auto createChain = [&](const char* firmware, const char* bootCode) {
            const image::KeyIndex key = device == 0xF180 ? image::KeyIndex(2) : image::KeyIndex();
            return folder.write(firmware + std::string(".all"),
                                image::createAllFile(device, {firmware, bootCode, key, 512}));
        };
        const auto readRunningVersions = [&] {
            uint32_t kernel = 0;
            EXPECT_EQ(DumpMemory(adapter->board, &kernel, sim::KERNEL_ID_AT, 1), 0);
            const sim::LoadedPrograms& loaded = flashOf(adapter).running;
            std::string versions = sim::decodeVersion(kernel) + " " + adapter->optionRomVersion;
            for (uint32_t i = 0; i < loaded.count; ++i)
                versions += " " + sim::decodeVersion(loaded.programs[i].id.first);
            return versions;
        };
        const std::string old = createChain(adapter->firmwareVersion, adapter->optionRomVersion),
                          update = createChain("3.21a5", "6.13b2");
        ASSERT_EQ(RM_LocalDownloadFirmware(wwpnOf(adapter), old.c_str()), RM_STATUS_OK);
        const std::string before = readRunningVersions();
        sim::testWithEachCallFailing({
            .operation = [&] { return RM_LocalDownloadFirmware(wwpnOf(adapter), update.c_str()); },
            .check =
                [&](const sim::Outcome& outcome) {
                    if (outcome.status == 0)
                        return;
                    EXPECT_TRUE(
                        runInOtherProcess([&] { return RM_LocalDownloadFirmware(wwpnOf(adapter), old.c_str()) == 0; }));
                    EXPECT_EQ(readRunningVersions(), before);
                },
            .sampleAbove = 3,
            .filter = [](const sim::Call& call) { return call.name != "ReadCtlReg" && call.name != "ReadMem"; },
        });
    }
}

// The adapter has no boot BIOS program. Otherwise the wake-up record would name this program instead of the boot area.
TEST_F(DownloadSweep, BootAreaIsWrittenOrRepaired)
{
    sweep({0xF100, "a.bwc", image::createBwcImage(0x79, "6.13b2", 0xF100, 512), OVER_OLD_PROGRAMS, "2.02a2", "6.13b2",
           [](const sim::Port& port) {
               ASSERT_EQ(DisableBootBios(port->board), RM_STATUS_OK);
               ASSERT_EQ(DeleteImageType(port->board, PROGRAM_BOOT_BIOS), 0u);
           }});
}

TEST_F(DownloadSweep, ObjectsAreWrittenOrTheAdapterKeepsItsFirmware)
{
    sweep({0xE200, "a.grp", image::createGrpImage(0xE200, "14.2.1.7", 8192), BESIDE_OLD_PROGRAMS, "14.2.1.7",
           "12.8.351.40"});
}
