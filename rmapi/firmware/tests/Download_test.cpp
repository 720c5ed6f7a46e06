// run: simhost --scenario firmware.scn --speed 50
#include "rmapi/firmware/Download.h"

#include <sys/stat.h>
#include <sys/wait.h>

#include <fstream>
#include <future>

#include "common/HexText.h"
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/api/local/PortRecovery.h"
#include "rmapi/firmware/FlashCommands.h"
#include "rmapi/firmware/Programs.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/ForkedChild.h"
#include "simulation/testing/SystemLog.h"
#include "simulation/testing/Timing.h"

using namespace std::chrono_literals;

namespace {

class Download : public FirmwareTest {
protected:
    static std::string textOf(const sim::Port& port)
    {
        std::string text = hexText(port->wwpn, 8, ":");
        std::ranges::transform(text, text.begin(), toupper);
        return text;
    }
    static std::string linesOf(const sim::SystemLog& log)
    {
        std::string text;
        for (const auto& line : log.take())
            text += std::to_string(line.level) + " " + line.text + "\n";
        return text;
    }

    const sim::Port& newer = port(0xE200);
    sim::Port& older = port(0xF100);
    const std::string grp = image::createGrpImage(0xE200, "14.2.1.7");
};

}  // namespace

TEST_F(Download, EachActivationHasItsResetAndStatus)
{
    constexpr bool PCI = true;
    const struct {
        uint16_t device;
        const char *activation, *others;
        bool resetsPci;
        RM_STATUS status;
        uint32_t resets;
    } rows[] = {
        {0xE200, "0", "0", PCI, 0, 0},   {0xE200, "0", "1", PCI, 162, 0}, {0xE200, "1", "0", PCI, 247, 0},
        {0xE200, "2", "0", PCI, 0, 1},   {0xE200, "2", "1", PCI, 0, 1},   {0xE200, "2", "1", !PCI, 162, 1},
        {0xF400, "3", "0", !PCI, 0, 1},  {0xF500, "5", "0", PCI, 0, 1},   {0xE300, "5", "0", !PCI, 247, 1},
        {0xE260, "3", "0", PCI, 247, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        store().reset();
        sim::resetCallCounts();
        const sim::Port& adapter = port(row.device);
        adapter.changeSetting("activation", row.activation);
        adapter.changeSetting("activation-csf", row.others);
        if (!row.resetsPci)
            adapter->features &= ~KDL_FEATURE_PCI_BUS_RESET;
        EXPECT_EQ(downloadFirmware(adapter, "new.grp", image::createGrpImage(row.device, "14.2.1.7")), row.status);
        EXPECT_EQ(countResets(adapter), row.resets);
        const sim::Port& last = port(row.device, row.device == 0xE200 || row.device == 0xF400);
        EXPECT_EQ(readAttribute(last, FirmwareVersion) == "14.2.1.7", row.status != 247);
    }
}

TEST_F(Download, ResetThatChangesNothingAsksForAReboot)
{
    sim::injectFault({.board = newer->board, .call = "KDL_ResetAdapter"});
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), 247u);
    newer.changeSetting("restart-ms", "0");  // a call that fails does not wait for the adapter
    sim::injectFault({.board = newer->board, .call = "KDL_ResetAdapter", .result = 1, .takesEffect = true});
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), 0u);
}

TEST_F(Download, FilesThatAreNotForThePort)
{
    const struct {
        uint16_t device;
        std::string name, content;
        RM_STATUS status;
    } rows[] = {
        {0xE200, "a.grp", "", 197},
        {0xE200, "a.all", image::createAllFile(0xF100, NEW_RELEASE), 194},
        {0xE260, "a.prg", createPrgImage(0xF100, Firmware), 194},
        {0x0714, "a.prg", createPrgImage(0xF100, Firmware), 194},
        {0xE100, "a.all", image::createAllFile(0xE100, NEW_RELEASE), 251},
        {0xF100, "a.grp", grp, 1},
        {0xF100, "a.prg", "", 1},
        {0xE200, std::string(250, 'a') + ".grp", grp, 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        std::ofstream(folder.path(row.name)) << row.content;
        EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(port(row.device)), folder.path(row.name).c_str()), row.status);
        EXPECT_EQ(countFlashChanges(port(row.device)) + countResets(port(row.device)), 0u);
    }
    EXPECT_EQ(downloadFirmware(newer, "a.grp", image::createGrpImage(0xE300, "14.2.1.7")), 194u);
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(newer), folder.path("none.grp").c_str()), 200u);
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(newer), nullptr), 4u);
    EXPECT_EQ(RM_LocalDownloadFirmware({{0x10, 0, 0, 0, 0, 0, 0, 9}}, "a.grp"), 190u);
}

TEST_F(Download, OnlyRegularFilesAreWaitedFor)
{
    for (const char* ending : {".prg", ".all", ".grp"}) {
        const std::string pipe = folder.path("pipe") + ending, device = folder.path("device") + ending,
                          directory = folder.path("directory") + ending;
        ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
        std::filesystem::create_symlink("/dev/zero", device);
        std::filesystem::create_directory(directory);
        const bool isObject = ending == std::string(".grp");
        const sim::Port& adapter = isObject ? newer : older;
        for (const std::string& path : {pipe, device, directory}) {
            SCOPED_TRACE(path);
            EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(adapter), path.c_str()), isObject ? 199u : 200u);
            const RM_STATUS status = RM_LocalDownloadFirmware(wwpnOf(adapter), path.c_str());
            EXPECT_TRUE(isObject ? status == 197 || status == 200 : status == 1) << status;
            EXPECT_TRUE(AdapterLock(adapter->board)) << "the port is free";
        }
        EXPECT_EQ(countFlashChanges(adapter), 0u);
    }
}

// The bytes that were checked, whatever becomes of the file when the first of them goes to flash.
TEST_F(Download, FileThatChangesMeanwhileIsWrittenAsItWas)
{
    const image::Release release{"3.21a5", "6.13b2", {}, 16384};  // more than one read brings
    const struct {
        sim::Port& adapter;
        const char* name;
        std::string content;
        int command;
        uint32_t erases;
    } rows[] = {
        {older, "a.prg", createPrgImage(0xF100, Firmware, release), MBX_LOAD_PROGRAM, 1},
        {older, "a.all", image::createAllFile(0xF100, release), MBX_LOAD_AREA, 4},
        {port(0xF900), "a.dwc", image::createDwcImage(0xF900, release), MBX_LOAD_FLASH, 5},
    };
    for (const auto& row : rows) {
        for (const bool isCut : {true, false}) {
            SCOPED_TRACE(testing::Message() << row.name << (isCut ? " is cut" : " is overwritten"));
            store().reset();
            const std::string path = folder.write(row.name, row.content);
            sim::HeldCall firstPiece({.board = row.adapter->board, .command = row.command, .skip = row.erases});
            auto status = std::async(std::launch::async,
                                     [&] { return RM_LocalDownloadFirmware(wwpnOf(row.adapter), path.c_str()); });
            firstPiece.waitUntilMade();
            if (isCut)
                std::filesystem::resize_file(path, 0);
            else
                std::ofstream(path, std::ios::in) << std::string(row.content.size(), 'x');
            firstPiece.release();
            EXPECT_EQ(status.get(), 0u);
            EXPECT_TRUE(restartPort(row.adapter));
            EXPECT_STREQ(row.adapter->firmwareVersion, "3.21a5");
        }
    }
}

// The kernel goes to flash first: programs that no longer fit behind it would leave a mixture, also when they only find
// room the second time.
TEST_F(Download, WhatWasFoundFittingIsWritten)
{
    older.changeSetting("vpd.V3", "T2:E3 T3:E3");  // other programs
    RizClearCNAMgmt();
    const int unread[] = {
        sim::injectFault({.board = older->board, .call = "GetVPDInfo", .times = 0, .result = KDL_FAILED}),
        sim::injectFault({.board = older->board,
                          .call = "KDL_IssueMboxWithRetryEx",
                          .times = 0,
                          .result = KDL_MAILBOX_FAILED,
                          .status = 1})};
    sim::injectFault({.board = older->board, .command = MBX_LOAD_PROGRAM, .result = 1, .status = FLASH_NO_SPACE});
    sim::HeldCall erase({.board = older->board, .command = MBX_LOAD_AREA});
    auto status = std::async(std::launch::async, [&] {
        return downloadFirmware(older, "a.all", image::createAllFile(0xF100, NEW_RELEASE));
    });
    erase.waitUntilMade();
    std::ranges::for_each(unread, sim::removeFault);
    erase.release();
    EXPECT_EQ(status.get(), 0u);
    EXPECT_EQ(older->firmwareVersion, NEW_RELEASE.version);
}

// Semaphores keep it off the older one until its parent has written that. The converged one has none.
TEST_F(Download, AChildForkedMeanwhileWritesNothingAtTheSameTime)
{
    constexpr int WRITE_OBJECT = 0x1AC;
    const struct {
        const sim::Port& adapter;
        std::string name, content;
        int command;
        RM_STATUS parents, childs;
    } rows[] = {
        {older, "a.all", image::createAllFile(0xF100, NEW_RELEASE), MBX_LOAD_AREA, 0, 0},
        {port(0xE260), "a.grp", image::createGrpImage(0xE260, "14.2.1.7"), WRITE_OBJECT, 247, 189},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const std::string path = folder.write(row.name, row.content);
        const auto write = [&] { return RM_LocalDownloadFirmware(wwpnOf(row.adapter), path.c_str()); };
        sim::HeldCall piece({.board = row.adapter->board, .command = row.command});
        auto status = std::async(std::launch::async, write);
        piece.waitUntilMade();
        waitUntilOtherThreadsSleep();
        EXPECT_TRUE(runInOtherProcess([&] {
            alarm(600);
            if (row.childs == 0)
                piece.release();
            RM_STATUS own;
            while ((own = write()) == RM_STATUS_ERROR_HBA_BUSY)
                continue;
            return own == row.childs;
        }));
        piece.release();
        EXPECT_EQ(status.get(), row.parents);
    }
}

TEST_F(Download, MailboxFailuresHaveTheirStatuses)
{
    for (const auto& [mailbox, status] : {std::pair{0xFCu, 148u}, {0xFD, 150}, {0xFE, 149}, {0x01, 1}}) {
        const int fault = sim::injectFault({.command = MBX_LOAD_PROGRAM, .times = 0, .result = 1, .status = mailbox});
        EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Firmware)), status);
        sim::removeFault(fault);
    }
}

TEST_F(Download, WaitsWhileAnotherProcessHoldsAPort)
{
    int held[2], release[2];
    ASSERT_EQ(pipe(held) | pipe(release), 0);
    char byte = 0;
    const pid_t holder = forkWhileOtherThreadsSleep();
    if (holder == 0) {
        AdapterLock lock(port(0xE200, 1)->board);
        (void)!write(held[1], &byte, 1);
        (void)!read(release[0], &byte, 1);
        _exit(int(lock.release()));
    }
    ASSERT_EQ(read(held[0], &byte, 1), 1);
    auto status = std::async(std::launch::async, [&] { return downloadFirmware(newer, "new.grp", grp); });
    std::this_thread::sleep_for(15s);
    EXPECT_EQ(countFlashChanges(newer), 0u);
    ASSERT_EQ(write(release[1], &byte, 1), 1);
    EXPECT_EQ(status.get(), 0u);
    waitpid(holder, nullptr, 0);
}

TEST_F(Download, ASignalEndsTheWaitForAPort)
{
    const std::string path = folder.write("new.grp", grp);
    sim::resetCallCounts();
    AdapterLock held(newer->board);
    ChildProcess waiting([&] { RM_LocalDownloadFirmware(wwpnOf(newer), path.c_str()); });
    while (sim::callCount(-1, "HBA_GetAdapterAttributes") == 0)
        std::this_thread::yield();
    kill(waiting.pid(), SIGTERM);
    held.release();
    EXPECT_EQ(waiting.waitForStatus(), SIGTERM);
    EXPECT_EQ(countFlashChanges(newer), 0u);
}

TEST_F(Download, OneAtATimeToABoard)
{
    const std::string path = folder.write("new.grp", grp);
    const RMDL_DownloadRequest request{path.c_str(), uint32_t(newer->board)};
    sim::HeldCall reset({.call = "KDL_ResetAdapter"});
    auto first = std::async(std::launch::async, RMDL_Download, &request);
    reset.waitUntilMade();
    EXPECT_EQ(RMDL_Download(&request), 189u);
    reset.release();
    EXPECT_EQ(first.get(), 0u);
    EXPECT_EQ(RMDL_Download(&request), 0u);
}

TEST_F(Download, OneThatFailsLeavesADueResetDue)
{
    constexpr uint8_t MARKS = IN_LINK_TEST | RESET_DUE;
    sim::injectFault(
        {.board = older->board, .command = MBX_LOAD_PROGRAM, .skip = 3, .times = 0, .result = 1, .status = 1});
    const struct {
        int board;
        const char* name;
        std::string content;
    } rows[] = {
        {newer->board, "short.grp", "short"},
        {older->board, "short.prg", "short"},
        {older->board, "new.prg", createPrgImage(0xF100, Firmware)},  // it breaks off
    };
    for (const auto& [adapter, name, content] : rows) {
        const AdapterLock lock(adapter);
        addPortMarks(adapter, MARKS);
        const std::string path = folder.write(name, content);
        const RMDL_DownloadRequest request{path.c_str(), uint32_t(adapter)};
        EXPECT_NE(RMDL_Download(&request), 0u);
        EXPECT_EQ(readPortMarks(adapter), MARKS) << name;
        clearPortMarks(adapter, MARKS);
    }
}

TEST_F(Download, AnAdapterThatIsHalfWrittenIsNotRestarted)
{
    constexpr uint8_t MARKS = IN_LINK_TEST | RESET_DUE;
    const std::string chain = image::createAllFile(0xF100, NEW_RELEASE);
    const int fault = sim::injectFault(
        {.board = older->board, .command = MBX_LOAD_AREA, .skip = 3, .times = 0, .result = 1, .status = 1});
    EXPECT_EQ(downloadFirmware(older, "new.all", chain), 1u);
    sim::removeFault(fault);
    {
        const AdapterLock lock(older->board);
        addPortMarks(older->board, MARKS);
        sim::setLink(older, sim::LinkState::Down);
        sim::resetCallCounts();
        bringPortBack(older->board, MARKS);
        const RMDL_ResetRequest request{.board = uint32_t(older->board)};
        EXPECT_EQ(RMDL_Reset(&request), 12u);
        EXPECT_EQ(countResets(older) + sim::callCount(older->board, "SetBrdEnv"), 0u);
        EXPECT_EQ(readPortMarks(older->board), MARKS | KERNEL_WRITTEN);
    }
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Firmware)), 1u)
        << "it does not bring what is missing";
    EXPECT_EQ(downloadFirmware(older, "new.all", chain), 0u);
    EXPECT_EQ(older->firmwareVersion, NEW_RELEASE.version);
    const AdapterLock lock(older->board);
    EXPECT_EQ(readPortMarks(older->board), 0) << "its reset was the due one";
}

// The adapter tells that it runs this kernel, but has only a part of another one in flash.
TEST_F(Download, AHalfWrittenKernelIsReplacedByTheOneThatRuns)
{
    const std::string chain = image::createAllFile(0xF100, NEW_RELEASE);
    ASSERT_EQ(downloadFirmware(older, "new.all", chain), 0u);
    sim::injectFault(
        {.board = older->board, .command = MBX_LOAD_AREA, .skip = 3, .times = 0, .result = 1, .status = 1});
    ASSERT_EQ(downloadFirmware(older, "next.all", image::createAllFile(0xF100, {"3.22a1", "6.14b1"})), 1u);
    sim::removeAllFaults();

    const int former = older->board;
    std::swap(older->board, newer->board);
    startLocalAdapters();
    EXPECT_EQ(downloadFirmware(older, "new.all", chain), 0u);
    EXPECT_TRUE(restartPort(older));

    const AdapterLock lock(former);
    clearPortMarks(former, KERNEL_WRITTEN);  // for the next test
}

TEST_F(Download, WhatIsWholeIsNotTakenForHalfWritten)
{
    const std::string tool = image::createPrgImage({Test, 0x11, "1.10a1"});
    {
        const AdapterLock lock(newer->board);
        beginPart(newer->board, ALL_PARTS);
    }
    std::swap(older->board, newer->board);
    startLocalAdapters();
    EXPECT_EQ(downloadFirmware(older, "tool.prg", tool), 0u) << "the port's number was another adapter's";

    // There is no program of the type that could be deleted for it.
    WakeupRecord record;
    ASSERT_EQ(ReadWakeupParms(older->board, &record), 0u);
    record.sli3 = {};
    ASSERT_EQ(UpdateAbsWakeupParms(older->board, &record), 0u);
    ASSERT_EQ(DeleteImageType(older->board, PROGRAM_SLI3), 0u);
    older.changeSetting("flash-capacity", "0x1000");
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Sli3)), 1u);
    older.changeSetting("flash-capacity", "0x400000");
    EXPECT_EQ(downloadFirmware(older, "tool.prg", tool), 0u);
    EXPECT_EQ(countResets(older), 2u);

    const AdapterLock lock(newer->board);
    endPart(newer->board, ALL_PARTS);  // for the next test
}

TEST_F(Download, NoneBeginsOnceTheLibraryEnds)
{
    const auto endWhileItWaits = [&] {
        UncutWork::allowNewWork();
        sim::resetCallCounts();
        const AdapterLock held(newer->board);
        auto waiting = std::async(std::launch::async, [&] { return downloadFirmware(newer, "new.grp", grp); });
        while (sim::callCount(-1, "HBA_GetAdapterAttributes") == 0)
            std::this_thread::yield();
        UncutWork::forbidAndWait();
        EXPECT_EQ(waiting.get(), RM_STATUS_ERROR_HBA_BUSY);
    };
    EXPECT_TRUE(canBeDoneWithin(60s, endWhileItWaits)) << "it waits for a port that it will not get";
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(countFlashChanges(newer), 0u);
}

TEST_F(Download, SystemLogTellsWhatWasUpdated)
{
    const sim::SystemLog log;
    const std::string name = textOf(older), all = folder.path("new.all");
    ASSERT_EQ(downloadFirmware(older, "new.all", image::createAllFile(0xF100, NEW_RELEASE)), 0u);
    EXPECT_EQ(linesOf(log),
              "6 Adapter " + name + " has been updated from version 2.02a2 to version 3.21a5 using firmware file '" +
                  all + "'. \n" + "6 Adapter " + name +
                  " has been updated from version 5.30a7 to version 6.13b2 using bootcode file '" + all + "'. \n");
    ASSERT_EQ(downloadFirmware(older, "new.dwc", image::createDwcImage(0xF100, NEW_RELEASE)), 0u);
    EXPECT_EQ(linesOf(log), "");
    ASSERT_EQ(downloadFirmware(older, "a\\b.prg", createPrgImage(0xFE00, BootBios)), 194u);
    EXPECT_EQ(linesOf(log),
              "3 Attempt to update active bootcode 6.13b2 on adapter " + name +
                  " to new version using bootcode file 'b.prg' failed - error 194. Incompatible Image. .\n");

    const sim::Port& insecure = port(0xE300);
    insecure.changeSetting("activation", "1");
    ASSERT_EQ(downloadFirmware(insecure, "a\\b.grp", image::createGrpImage(0xE300, "14.2.1.7")), 247u);
    EXPECT_EQ(linesOf(log), "6 Adapter " + textOf(insecure) +
                                " has been updated from version 12.8.351.47 to version 14.2.1.7 using " +
                                "firmware file 'b.grp'. Secure Firmware is disabled.\n");
}

TEST_F(Download, PortWithoutALinkIsOutOfLoopbackAfterwards)
{
    sim::setLink(older, sim::LinkState::Down);
    EXPECT_EQ(downloadFirmware(older, "other.prg", createPrgImage(0xFE00, Firmware)), 194u);
    EXPECT_EQ(older->link, sim::LinkState::Down);
    sim::injectFault({.call = "KDL_ResetAdapter", .result = 1});
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Firmware)), 247u);
    EXPECT_EQ(older->link, sim::LinkState::Down);
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Firmware)), 0u);
    EXPECT_NE(older->link, sim::LinkState::Loopback);
    EXPECT_EQ(sim::callCount(older->board, "KDL_ConfigLoopback"), 3u);
}
