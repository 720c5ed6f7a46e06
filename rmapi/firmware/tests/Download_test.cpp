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
    static std::string formatWwpn(const sim::Port& port)
    {
        std::string text = hexText(port->wwpn, 8, ":");
        std::ranges::transform(text, text.begin(), toupper);
        return text;
    }
    // Removes the lines from the system log and returns them, each with its level.
    static std::string takeLines(const sim::SystemLog& log)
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

TEST_F(Download, EachResultOfAnObjectDownloadHasItsResetAndStatus)
{
    constexpr bool PCI = true;  // the adapter supports a reset of its PCI functions
    constexpr RM_STATUS OK = RM_STATUS_OK, REBOOT = RM_STATUS_ERROR_REBOOT_REQUIRED, WAIT = RM_STATUS_CHANGES_WAIT;
    const struct {
        uint16_t device;
        const char* activation;  // what the adapter reports after the download
        const char* hasOtherChanges;
        bool resetsPci;
        RM_STATUS status;
        uint32_t resets;
    } rows[] = {
        {0xE200, "0", "0", PCI, OK, 0},     {0xE200, "0", "1", PCI, WAIT, 0}, {0xE200, "1", "0", PCI, REBOOT, 0},
        {0xE200, "2", "0", PCI, OK, 1},     {0xE200, "2", "1", PCI, OK, 1},   {0xE200, "2", "1", !PCI, WAIT, 1},
        {0xF400, "3", "0", !PCI, OK, 1},    {0xF500, "5", "0", PCI, OK, 1},   {0xE300, "5", "0", !PCI, REBOOT, 1},
        {0xE260, "3", "0", PCI, REBOOT, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        store().reset();
        sim::resetCallCounts();
        const sim::Port& adapter = port(row.device);
        adapter.changeSetting("activation", row.activation);
        adapter.changeSetting("activation-csf", row.hasOtherChanges);
        if (!row.resetsPci)
            adapter->features &= ~KDL_FEATURE_PCI_BUS_RESET;
        EXPECT_EQ(downloadFirmware(adapter, "new.grp", image::createGrpImage(row.device, "14.2.1.7")), row.status);
        EXPECT_EQ(countResets(adapter), row.resets);
        // All ports of the adapter have the new firmware, unless the host must be restarted.
        const sim::Port& last = port(row.device, row.device == 0xE200 || row.device == 0xF400);
        EXPECT_EQ(readAttribute(last, FirmwareVersion) == "14.2.1.7", row.status != REBOOT);
    }
}

TEST_F(Download, HostMustBeRestartedIfTheResetDoesNotActivateTheFirmware)
{
    // The reset reports success, but the adapter has not restarted.
    sim::injectFault({.board = newer->board, .call = "KDL_ResetAdapter"});
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), RM_STATUS_ERROR_REBOOT_REQUIRED);
    // The reset reports a failure, but the adapter has restarted. After a failure, the library does not wait for the
    // adapter, so the simulated restart must take no time.
    newer.changeSetting("restart-ms", "0");
    sim::injectFault({.board = newer->board, .call = "KDL_ResetAdapter", .result = 1, .takesEffect = true});
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), RM_STATUS_OK);
}

TEST_F(Download, FilesForOtherAdaptersAreRefused)
{
    const struct {
        uint16_t device;
        std::string name, content;
        RM_STATUS status;
    } rows[] = {
        {0xE200, "a.grp", "", RM_STATUS_ERROR_SHORT_FWIMAGE},
        {0xE200, "a.all", image::createAllFile(0xF100, NEW_RELEASE), RM_STATUS_ERROR_INCOMP_IMAGE},
        {0xE260, "a.prg", createPrgImage(0xF100, Firmware), RM_STATUS_ERROR_INCOMP_IMAGE},
        {0x0714, "a.prg", createPrgImage(0xF100, Firmware), RM_STATUS_ERROR_INCOMP_IMAGE},
        {0xE100, "a.all", image::createAllFile(0xE100, NEW_RELEASE), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {0xF100, "a.grp", grp, RM_STATUS_ERROR},
        {0xF100, "a.prg", "", RM_STATUS_ERROR},
        {0xE200, std::string(250, 'a') + ".grp", grp, RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        std::ofstream(folder.path(row.name)) << row.content;
        EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(port(row.device)), folder.path(row.name).c_str()), row.status);
        EXPECT_EQ(countFlashChanges(port(row.device)) + countResets(port(row.device)), 0u);
    }

    // A file for another adapter, missing files, and an unknown port
    EXPECT_EQ(downloadFirmware(newer, "a.grp", image::createGrpImage(0xE300, "14.2.1.7")),
              RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(newer), folder.path("none.grp").c_str()),
              RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(newer), nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_LocalDownloadFirmware({{0x10, 0, 0, 0, 0, 0, 0, 9}}, "a.grp"), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

TEST_F(Download, PipesDevicesAndDirectoriesAreRefused)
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
            EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(adapter), path.c_str()),
                      isObject ? RM_STATUS_ERROR_READING_RESOURCE : RM_STATUS_ERROR_OPENING_RESOURCE);
            const RM_STATUS status = RM_LocalDownloadFirmware(wwpnOf(adapter), path.c_str());
            EXPECT_TRUE(isObject ? status == RM_STATUS_ERROR_SHORT_FWIMAGE || status == RM_STATUS_ERROR_OPENING_RESOURCE
                                 : status == RM_STATUS_ERROR)
                << status;
            EXPECT_TRUE(AdapterLock(adapter->board)) << "the semaphore of the port must be released";
        }
        EXPECT_EQ(countFlashChanges(adapter), 0u);
    }
}

// The download writes the bytes that it has checked, even if the file changes when the first piece is written.
TEST_F(Download, FileThatChangesDuringTheDownloadIsWrittenAsItWas)
{
    const image::Release release{"3.21a5", "6.13b2", {}, 16384};  // so large that the file is read in several steps
    const struct {
        sim::Port& adapter;
        const char* name;
        std::string content;
        int command;
        uint32_t erases;  // the number of commands before the first piece of data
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
            EXPECT_EQ(status.get(), RM_STATUS_OK);
            EXPECT_TRUE(restartPort(row.adapter));
            EXPECT_STREQ(row.adapter->firmwareVersion, "3.21a5");
        }
    }
}

// The download writes all files that it has found to fit, even if the product data can no longer be read, or can be
// read only later. Otherwise the adapter would have a new kernel and old programs.
TEST_F(Download, AllCheckedImagesAreWrittenEvenIfTheProductDataChange)
{
    // The list of the adapter refuses these programs, but the library cannot read it when it checks the file.
    older.changeSetting("vpd.V3", "T2:E3 T3:E3");  // other programs
    RizClearCNAMgmt();
    const int readFaults[] = {
        sim::injectFault({.board = older->board, .call = "GetVPDInfo", .times = 0, .result = KDL_FAILED}),
        sim::injectFault({.board = older->board,
                          .call = "KDL_IssueMboxWithRetryEx",
                          .times = 0,
                          .result = KDL_MAILBOX_FAILED,
                          .status = 1})};
    // The flash is full at the first attempt.
    sim::injectFault({.board = older->board, .command = MBX_LOAD_PROGRAM, .result = 1, .status = FLASH_NO_SPACE});
    sim::HeldCall erase({.board = older->board, .command = MBX_LOAD_AREA});
    auto status = std::async(std::launch::async, [&] {
        return downloadFirmware(older, "a.all", image::createAllFile(0xF100, NEW_RELEASE));
    });
    // The list can be read again when the first image is written.
    erase.waitUntilMade();
    std::ranges::for_each(readFaults, sim::removeFault);
    erase.release();
    EXPECT_EQ(status.get(), RM_STATUS_OK);
    EXPECT_EQ(older->firmwareVersion, NEW_RELEASE.version);
}

// The semaphore of the port makes the child wait until its parent has finished. Converged adapters have no semaphore,
// so the child's download is refused.
TEST_F(Download, ForkedChildDoesNotWriteAtTheSameTimeAsItsParent)
{
    constexpr int WRITE_OBJECT = 0x1AC;
    const struct {
        const sim::Port& adapter;
        std::string name, content;
        int command;
        RM_STATUS parentStatus, childStatus;
    } rows[] = {
        {older, "a.all", image::createAllFile(0xF100, NEW_RELEASE), MBX_LOAD_AREA, RM_STATUS_OK, RM_STATUS_OK},
        {port(0xE260), "a.grp", image::createGrpImage(0xE260, "14.2.1.7"), WRITE_OBJECT,
         RM_STATUS_ERROR_REBOOT_REQUIRED, RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS},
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
            constexpr unsigned LIMIT_IN_SECONDS = 600;
            alarm(LIMIT_IN_SECONDS);
            if (row.childStatus == RM_STATUS_OK)
                piece.release();
            RM_STATUS childStatus;
            do {
                childStatus = write();
            } while (childStatus == RM_STATUS_ERROR_HBA_BUSY);
            return childStatus == row.childStatus;
        }));
        piece.release();
        EXPECT_EQ(status.get(), row.parentStatus);
    }
}

TEST_F(Download, ReportsMailboxFailuresByTheirStatuses)
{
    const std::pair<uint32_t, RM_STATUS> failures[] = {
        {0xFC, RM_STATUS_ERROR_MAILBOX_FAILED},
        {0xFD, RM_STATUS_ERROR_MAILBOX_BUSY},
        {0xFE, RM_STATUS_ERROR_MAILBOX_TIMEOUT},
        {0x01, RM_STATUS_ERROR},
    };
    for (const auto& [mailbox, status] : failures) {
        const int fault = sim::injectFault({.command = MBX_LOAD_PROGRAM, .times = 0, .result = 1, .status = mailbox});
        EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Firmware)), status);
        sim::removeFault(fault);
    }
}

TEST_F(Download, WaitsWhileAnotherProcessHoldsAPort)
{
    // Another process holds the semaphore of the adapter's second port.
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
    // The download waits until this process releases the semaphore.
    auto status = std::async(std::launch::async, [&] { return downloadFirmware(newer, "new.grp", grp); });
    std::this_thread::sleep_for(15s);
    EXPECT_EQ(countFlashChanges(newer), 0u);
    ASSERT_EQ(write(release[1], &byte, 1), 1);
    EXPECT_EQ(status.get(), RM_STATUS_OK);
    waitpid(holder, nullptr, 0);
}

TEST_F(Download, SignalEndsADownloadThatWaitsForThePort)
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

TEST_F(Download, SecondDownloadToABoardIsRefused)
{
    const std::string path = folder.write("new.grp", grp);
    const RMDL_DownloadRequest request{path.c_str(), uint32_t(newer->board)};
    sim::HeldCall reset({.call = "KDL_ResetAdapter"});
    auto first = std::async(std::launch::async, RMDL_Download, &request);
    reset.waitUntilMade();
    EXPECT_EQ(RMDL_Download(&request), RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS);
    reset.release();
    EXPECT_EQ(first.get(), RM_STATUS_OK);
    EXPECT_EQ(RMDL_Download(&request), RM_STATUS_OK);
}

TEST_F(Download, FailedDownloadKeepsTheMarkForAReset)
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
        {older->board, "new.prg", createPrgImage(0xF100, Firmware)},  // the adapter fails during this download
    };
    for (const auto& [adapter, name, content] : rows) {
        const AdapterLock lock(adapter);
        addPortMarks(adapter, MARKS);
        const std::string path = folder.write(name, content);
        const RMDL_DownloadRequest request{path.c_str(), uint32_t(adapter)};
        EXPECT_NE(RMDL_Download(&request), RM_STATUS_OK);
        EXPECT_EQ(readPortMarks(adapter), MARKS) << name;
        clearPortMarks(adapter, MARKS);
    }
}

TEST_F(Download, HalfWrittenAdapterIsNotRestarted)
{
    constexpr uint8_t MARKS = IN_LINK_TEST | RESET_DUE;
    // The download of a chain fails when the kernel is half written.
    const std::string chain = image::createAllFile(0xF100, NEW_RELEASE);
    const int fault = sim::injectFault(
        {.board = older->board, .command = MBX_LOAD_AREA, .skip = 3, .times = 0, .result = 1, .status = 1});
    EXPECT_EQ(downloadFirmware(older, "new.all", chain), RM_STATUS_ERROR);
    sim::removeFault(fault);
    // Neither the recovery of the port nor a reset restarts the adapter.
    {
        const AdapterLock lock(older->board);
        addPortMarks(older->board, MARKS);
        sim::setLink(older, sim::LinkState::Down);
        sim::resetCallCounts();
        bringPortBack(older->board, MARKS);
        const RMDL_ResetRequest request{.board = uint32_t(older->board)};
        EXPECT_EQ(RMDL_Reset(&request), RM_STATUS_ERROR_LIBKDL);
        EXPECT_EQ(countResets(older) + sim::callCount(older->board, "SetBrdEnv"), 0u);
        EXPECT_EQ(readPortMarks(older->board), MARKS | KERNEL_WRITTEN);
    }
    // A file without a kernel does not repair the adapter, but the complete chain does.
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Firmware)), RM_STATUS_ERROR);
    EXPECT_EQ(downloadFirmware(older, "new.all", chain), RM_STATUS_OK);
    EXPECT_EQ(older->firmwareVersion, NEW_RELEASE.version);
    const AdapterLock lock(older->board);
    EXPECT_EQ(readPortMarks(older->board), 0) << "the reset after the download must clear the marks";
}

// The adapter reports the version of the kernel that it runs. But its flash contains a part of another kernel.
TEST_F(Download, HalfWrittenKernelIsReplacedEvenIfTheAdapterRunsTheNewVersion)
{
    const std::string chain = image::createAllFile(0xF100, NEW_RELEASE);
    ASSERT_EQ(downloadFirmware(older, "new.all", chain), RM_STATUS_OK);
    sim::injectFault(
        {.board = older->board, .command = MBX_LOAD_AREA, .skip = 3, .times = 0, .result = 1, .status = 1});
    ASSERT_EQ(downloadFirmware(older, "next.all", image::createAllFile(0xF100, {"3.22a1", "6.14b1"})), RM_STATUS_ERROR);
    sim::removeAllFaults();

    // The adapter gets a new board number, as after a restart of the driver.
    const int former = older->board;
    std::swap(older->board, newer->board);
    startLocalAdapters();
    EXPECT_EQ(downloadFirmware(older, "new.all", chain), RM_STATUS_OK);
    EXPECT_TRUE(restartPort(older));

    // Clear the mark of the half-written kernel, because the next test needs a port without a mark.
    const AdapterLock lock(former);
    clearPortMarks(former, KERNEL_WRITTEN);
}

TEST_F(Download, CompleteAdapterIsNotTreatedAsHalfWritten)
{
    const std::string tool = image::createPrgImage({Test, 0x11, "1.10a1"});
    // Another adapter with this board number was half written.
    {
        const AdapterLock lock(newer->board);
        beginPart(newer->board, ALL_PARTS);
    }
    std::swap(older->board, newer->board);
    startLocalAdapters();
    EXPECT_EQ(downloadFirmware(older, "tool.prg", tool), RM_STATUS_OK);

    // The flash is too small for a new program, but contains no program of its type that could be deleted.
    WakeupRecord record;
    ASSERT_EQ(ReadWakeupParms(older->board, &record), 0u);
    record.sli3 = {};
    ASSERT_EQ(UpdateAbsWakeupParms(older->board, &record), 0u);
    ASSERT_EQ(DeleteImageType(older->board, PROGRAM_SLI3), 0u);
    older.changeSetting("flash-capacity", "0x1000");
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Sli3)), RM_STATUS_ERROR);
    older.changeSetting("flash-capacity", "0x400000");
    EXPECT_EQ(downloadFirmware(older, "tool.prg", tool), RM_STATUS_OK);
    EXPECT_EQ(countResets(older), 2u);

    // The next test needs an adapter without this note.
    const AdapterLock lock(newer->board);
    endPart(newer->board, ALL_PARTS);
}

TEST_F(Download, NoDownloadBeginsAfterTheEndOfTheLibrary)
{
    const auto endLibraryDuringWait = [&] {
        UncutWork::allowNewWork();
        sim::resetCallCounts();
        const AdapterLock held(newer->board);
        auto waiting = std::async(std::launch::async, [&] { return downloadFirmware(newer, "new.grp", grp); });
        while (sim::callCount(-1, "HBA_GetAdapterAttributes") == 0)
            std::this_thread::yield();
        UncutWork::forbidNewWorkAndWait();
        EXPECT_EQ(waiting.get(), RM_STATUS_ERROR_HBA_BUSY);
    };
    EXPECT_TRUE(canBeDoneWithin(60s, endLibraryDuringWait)) << "the download must stop waiting for the port";
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(countFlashChanges(newer), 0u);
}

TEST_F(Download, SystemLogContainsOldAndNewVersions)
{
    const sim::SystemLog log;
    // A chain updates firmware and boot code. A .dwc file writes no lines.
    const std::string name = formatWwpn(older), all = folder.path("new.all");
    ASSERT_EQ(downloadFirmware(older, "new.all", image::createAllFile(0xF100, NEW_RELEASE)), RM_STATUS_OK);
    EXPECT_EQ(takeLines(log),
              "6 Adapter " + name + " has been updated from version 2.02a2 to version 3.21a5 using firmware file '" +
                  all + "'. \n" + "6 Adapter " + name +
                  " has been updated from version 5.30a7 to version 6.13b2 using bootcode file '" + all + "'. \n");
    ASSERT_EQ(downloadFirmware(older, "new.dwc", image::createDwcImage(0xF100, NEW_RELEASE)), RM_STATUS_OK);
    EXPECT_EQ(takeLines(log), "");

    // The log contains the reason why a download failed.
    ASSERT_EQ(downloadFirmware(older, "a\\b.prg", createPrgImage(0xFE00, BootBios)), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(takeLines(log),
              "3 Attempt to update active bootcode 6.13b2 on adapter " + name +
                  " to new version using bootcode file 'b.prg' failed - error 194. Incompatible Image. .\n");

    // An adapter on which secure firmware is disabled
    const sim::Port& insecure = port(0xE300);
    insecure.changeSetting("activation", "1");
    ASSERT_EQ(downloadFirmware(insecure, "a\\b.grp", image::createGrpImage(0xE300, "14.2.1.7")),
              RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(takeLines(log), "6 Adapter " + formatWwpn(insecure) +
                                  " has been updated from version 12.8.351.47 to version 14.2.1.7 using " +
                                  "firmware file 'b.grp'. Secure Firmware is disabled.\n");
}

TEST_F(Download, PortWithoutLinkDoesNotStayInLoopback)
{
    // The file is refused, then the reset fails, and at last the download succeeds.
    sim::setLink(older, sim::LinkState::Down);
    EXPECT_EQ(downloadFirmware(older, "other.prg", createPrgImage(0xFE00, Firmware)), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(older->link, sim::LinkState::Down);
    sim::injectFault({.call = "KDL_ResetAdapter", .result = 1});
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Firmware)), RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(older->link, sim::LinkState::Down);
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(0xF100, Firmware)), RM_STATUS_OK);
    EXPECT_NE(older->link, sim::LinkState::Loopback);
    EXPECT_EQ(sim::callCount(older->board, "KDL_ConfigLoopback"), 3u);
}
