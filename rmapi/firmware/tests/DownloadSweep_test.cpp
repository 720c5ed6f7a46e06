// run: simhost --scenario firmware.scn --speed 100
// Each kind of download with each of its commands failing. It answers 0 only when the new firmware then runs. Otherwise
// the adapter comes up whole; where flash is rewritten in place it is not reset, another file changes nothing about
// that, and the same download repairs it.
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
    enum Way { BESIDE, IN_PLACE };
    struct Plan {
        uint16_t device;
        const char* name;
        std::string file;
        Way way;
        std::string firmware, bootCode;  // that run afterwards
        std::function<void(const sim::Port&)> prepare = [](const sim::Port&) {};
        image::KeyIndex key = {};
    };

    static RM_STATUS downloadHolding(const sim::Port& adapter, const std::string& path)
    {
        const AdapterLock lock(adapter->board);
        const RMDL_DownloadRequest request{path.c_str(), uint32_t(adapter->board)};
        return RMDL_Download(&request);
    }
    static void clearNotes(const sim::Port& adapter)
    {
        const AdapterLock lock(adapter->board);
        clearPortMarks(adapter->board, 0xFF);
        endPart(adapter->board, ALL_PARTS);
    }
    static bool wouldComeUp(const sim::Port& adapter)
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
            .prepare = [&] { store().reset(), clearNotes(adapter), plan.prepare(adapter); },
            .operation = [&] { return downloadHolding(adapter, path); },
            .check =
                [&](const sim::Outcome& outcome) {
                    if (outcome.status == 0) {
                        EXPECT_TRUE(isUpdated());
                    } else if (outcome.status != 247) {
                        EXPECT_EQ(countResets(adapter), 0u);
                        EXPECT_TRUE(plan.way == IN_PLACE || restartPort(adapter));
                        // The wake-up record may be the new one although its last writing has failed.
                        const bool isWhole = wouldComeUp(adapter), isDoubtful = outcome.failedCall.command == 0x1B;
                        const RM_STATUS other = downloadHolding(adapter, tool);
                        if (plan.device != 0xE200 && !(isWhole && isDoubtful)) {
                            EXPECT_EQ(other, isWhole ? 0u : 1u);
                        }
                        EXPECT_EQ(downloadHolding(adapter, path), 0u);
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

TEST_F(DownloadSweep, Programs)
{
    sweep({0xF100, "a.prg", createPrgImage(0xF100, Firmware), BESIDE, "3.21a5", "5.30a7"});
    sweep({0xF100, "a.prg", createPrgImage(0xF100, BootBios), BESIDE, "2.02a2", "6.13b2"});
    sweep({0xF180, "a.prg", createPrgImage(0xF180, Firmware, SIGNED_RELEASE), BESIDE, "3.21a5", "5.30a7", [](auto&) {},
           2});
    sweep({0xF100, "a.prg", createPrgImage(0xF100, Firmware), IN_PLACE, "3.21a5", "5.30a7",
           [](const sim::Port& port) { port.changeSetting("flash-capacity", "0x21000"); }});
}

TEST_F(DownloadSweep, ProgramsOfAnImage)
{
    sweep({0xF100, "a.dwc", image::createDwcImage(0xF100, SMALL), BESIDE, "3.21a5", "6.13b2"});
    sweep({0xF180, "a.dwc", image::createDwcImage(0xF180, SMALL_SIGNED), BESIDE, "3.21a5", "6.13b2", [](auto&) {}, 2});
}

TEST_F(DownloadSweep, ProgramsThatOnlyTheListNames)
{
    const auto list = [](const sim::Port& port) { port.changeSetting("vpd.V3", "T2:E3 T6:E3 T7:E3 TB:E3"); };
    list(port(0xF100));
    startLocalAdapters();
    sweep({0xF100, "a.dwc", image::createDwcImage(0xFE00, {"3.21a5", "", {}, 64}), BESIDE, "3.21a5", "5.30a7", list});
}

// Whatever cannot be read, programs that the list does not name stay out.
TEST_F(DownloadSweep, ProgramsThatTheListDoesNotName)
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
                                              EXPECT_NE(outcome.status, 0u);
                                              EXPECT_EQ(countFlashChanges(adapter), 0u);
                                          },
                                      .expectedStatus = 194,
                                      .sampleAbove = 4,
                                      .isLasting = true,
                                      .filter = [&](const sim::Call& call) { return call.board == adapter->board; }});
    }
}

TEST_F(DownloadSweep, Areas)
{
    sweep({0xF100, "a.all", image::createAllFile(0xF100, SMALL), IN_PLACE, "3.21a5", "6.13b2"});
    sweep({0xF900, "a.dwc", image::createDwcImage(0xF900, SMALL), IN_PLACE, "3.21a5", "6.13b2"});
    sweep({0xF180, "a.all", image::createAllFile(0xF180, SMALL_SIGNED), IN_PLACE, "3.21a5", "6.13b2",
           [](const sim::Port& port) { copyText(port->firmwareVersion, "2.02a1"); }, 2});
}

// A single overlay found no room, although the old one was deleted for it. Whole firmware without one is the cure.
TEST_F(DownloadSweep, WithoutADeletedOverlay)
{
    const auto loseOverlay = [&](const sim::Port& port) {
        port.changeSetting("flash-capacity", "0x1000");
        ASSERT_EQ(downloadFirmware(port, "sli1.prg", image::createPrgImage({Sli1, 0x73, "3.21a5"})), 1u);
        port.changeSetting("flash-capacity", "0x400000");
        ASSERT_FALSE(wouldComeUp(port));
    };
    sweep({0xF100, "a.dwc", image::createDwcImage(0xF100, SMALL), IN_PLACE, "3.21a5", "6.13b2", loseOverlay});
}

// When an update has failed, or its reset was refused, the version before it still runs. Another process then downloads
// the chain of that version, and the adapter has all of it again.
TEST_F(DownloadSweep, WayBack)
{
    for (const uint16_t device : {0xF100, 0xF180}) {
        const sim::Port& adapter = port(device);
        const auto chainOf = [&](const char* firmware, const char* bootCode) {
            const image::KeyIndex key = device == 0xF180 ? image::KeyIndex(2) : image::KeyIndex();
            return folder.write(firmware + std::string(".all"),
                                image::createAllFile(device, {firmware, bootCode, key, 512}));
        };
        const auto whatRuns = [&] {
            uint32_t kernel = 0;
            EXPECT_EQ(DumpMemory(adapter->board, &kernel, sim::KERNEL_ID_AT, 1), 0);
            const sim::LoadedPrograms& loaded = flashOf(adapter).running;
            std::string versions = sim::decodeVersion(kernel) + " " + adapter->optionRomVersion;
            for (uint32_t i = 0; i < loaded.count; ++i)
                versions += " " + sim::decodeVersion(loaded.programs[i].id.first);
            return versions;
        };
        const std::string old = chainOf(adapter->firmwareVersion, adapter->optionRomVersion),
                          update = chainOf("3.21a5", "6.13b2");
        ASSERT_EQ(RM_LocalDownloadFirmware(wwpnOf(adapter), old.c_str()), 0u);
        const std::string before = whatRuns();
        sim::testWithEachCallFailing({
            .operation = [&] { return RM_LocalDownloadFirmware(wwpnOf(adapter), update.c_str()); },
            .check =
                [&](const sim::Outcome& outcome) {
                    if (outcome.status == 0)
                        return;
                    EXPECT_TRUE(
                        runInOtherProcess([&] { return RM_LocalDownloadFirmware(wwpnOf(adapter), old.c_str()) == 0; }));
                    EXPECT_EQ(whatRuns(), before);
                },
            .sampleAbove = 3,
            .filter = [](const sim::Call& call) { return call.name != "ReadCtlReg" && call.name != "ReadMem"; },
        });
    }
}

// A boot program that the wake-up record names would go before it.
TEST_F(DownloadSweep, BootArea)
{
    sweep({0xF100, "a.bwc", image::createBwcImage(0x79, "6.13b2", 0xF100, 512), IN_PLACE, "2.02a2", "6.13b2",
           [](const sim::Port& port) {
               ASSERT_EQ(DisableBootBios(port->board), 0u);
               ASSERT_EQ(DeleteImageType(port->board, PROGRAM_BOOT_BIOS), 0u);
           }});
}

TEST_F(DownloadSweep, Objects)
{
    sweep({0xE200, "a.grp", image::createGrpImage(0xE200, "14.2.1.7", 8192), BESIDE, "14.2.1.7", "12.8.351.40"});
}
