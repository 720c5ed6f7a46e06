// CTest runs this file with: simhost --scenario firmware.scn --speed 50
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

    // Lets the older adapter fail after the first commands that write an area. So this area is half written.
    sim::Fault failureWhileAreaIsWritten() const
    {
        return {.board = older->board,
                .command = MBX_LOAD_AREA,
                .skip = 3,
                .times = sim::ALL_CALLS,
                .result = KDL_FAILED,
                .status = 1};
    }

    const sim::Port& newer = port(DIREZOV_G5);
    sim::Port& older = port(PELLIX);
    const std::string grp = image::createGrpImage(DIREZOV_G5, "14.2.1.7");
};

}  // namespace

TEST_F(Download, ResetAndStatusDependOnWhatTheNewFirmwareNeeds)
{
    // After the download, the adapter reports two values: the step that it needs to run the new firmware, and whether
    // other changes are waiting for this step, too.
    const char* const NOTHING = "0";
    const char* const REBOOT_OF_HOST = "1";
    const char* const RESET = "2";  // if other changes are waiting, they need a reset of the PCI functions
    const char* const RESET_OF_ADAPTER = "3";
    const char* const RESET_OF_PCI = "5";
    const char *const NO_OTHER_CHANGES = "0", *const OTHER_CHANGES = "1";

    constexpr bool CAN_RESET_PCI = true, CANNOT_RESET_PCI = false;  // whether the driver supports this reset
    constexpr RM_STATUS OK = RM_STATUS_OK, REBOOT = RM_STATUS_ERROR_REBOOT_REQUIRED, WAIT = RM_STATUS_CHANGES_WAIT;
    const struct {
        uint16_t device;
        const char* activation;
        const char* otherChanges;
        bool canResetPci;
        RM_STATUS expectedStatus;
        uint32_t expectedResets;
    } rows[] = {
        {DIREZOV_G5, NOTHING, NO_OTHER_CHANGES, CAN_RESET_PCI, OK, 0},
        {DIREZOV_G5, NOTHING, OTHER_CHANGES, CAN_RESET_PCI, WAIT, 0},
        {DIREZOV_G5, REBOOT_OF_HOST, NO_OTHER_CHANGES, CAN_RESET_PCI, REBOOT, 0},
        {DIREZOV_G5, RESET, NO_OTHER_CHANGES, CAN_RESET_PCI, OK, 1},
        {DIREZOV_G5, RESET, OTHER_CHANGES, CAN_RESET_PCI, OK, 1},
        {DIREZOV_G5, RESET, OTHER_CHANGES, CANNOT_RESET_PCI, WAIT, 1},
        {ZEVUDE, RESET_OF_ADAPTER, NO_OTHER_CHANGES, CANNOT_RESET_PCI, OK, 1},
        {ZEVUDE_PLUS, RESET_OF_PCI, NO_OTHER_CHANGES, CAN_RESET_PCI, OK, 1},
        // The reset is tried, but does not activate the firmware.
        {DIREZOV_G6, RESET_OF_PCI, NO_OTHER_CHANGES, CANNOT_RESET_PCI, REBOOT, 1},
        // An FCoE port is not reset.
        {DIREZOV_FCOE, RESET_OF_ADAPTER, NO_OTHER_CHANGES, CAN_RESET_PCI, REBOOT, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "device 0x" << std::hex << row.device << ", activation " << row.activation
                                        << ", other changes " << row.otherChanges << ", can reset PCI "
                                        << row.canResetPci);
        store().reset();
        sim::resetCallCounts();
        const sim::Port& adapter = port(row.device);
        adapter.changeSetting("activation", row.activation);
        adapter.changeSetting("activation-csf", row.otherChanges);
        if (!row.canResetPci)
            adapter->features &= ~KDL_FEATURE_PCI_BUS_RESET;
        EXPECT_EQ(downloadFirmware(adapter, "new.grp", image::createGrpImage(row.device, "14.2.1.7")),
                  row.expectedStatus);
        EXPECT_EQ(countResets(adapter), row.expectedResets);

        // All ports of the adapter have the new firmware, unless the host must be restarted.
        const bool hasTwoPorts = row.device == DIREZOV_G5 || row.device == ZEVUDE;
        const sim::Port& lastPort = port(row.device, hasTwoPorts ? 1 : 0);
        EXPECT_EQ(readAttribute(lastPort, FirmwareVersion) == "14.2.1.7", row.expectedStatus != REBOOT);
    }
}

TEST_F(Download, HostMustBeRestartedIfTheResetDoesNotActivateTheFirmware)
{
    // The reset reports success, but the adapter has not restarted.
    sim::injectFault({.board = newer->board, .call = "KDL_ResetAdapter", .result = KDL_OK});
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), RM_STATUS_ERROR_REBOOT_REQUIRED);

    // The reset reports a failure, but the adapter has restarted. After a failure, the library does not wait for the
    // adapter, so the simulated restart must take no time.
    newer.changeSetting("restart-ms", "0");
    sim::injectFault({.board = newer->board, .call = "KDL_ResetAdapter", .result = KDL_FAILED, .takesEffect = true});
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), RM_STATUS_OK);
}

TEST_F(Download, FilesForOtherAdaptersAreRefused)
{
    const struct {
        const char* description;
        uint16_t device;
        std::string name, content;
        RM_STATUS expectedStatus;
    } rows[] = {
        {.description = "an empty file",
         .device = DIREZOV_G5,
         .name = "a.grp",
         .content = "",
         .expectedStatus = RM_STATUS_ERROR_SHORT_FWIMAGE},
        {.description = "a file of an older adapter for a newer one",
         .device = DIREZOV_G5,
         .name = "a.all",
         .content = image::createAllFile(PELLIX, NEW_RELEASE),
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
        {.description = "a file of an older adapter for an FCoE port",
         .device = DIREZOV_FCOE,
         .name = "a.prg",
         .content = createPrgImage(PELLIX, Firmware),
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
        {.description = "a file of an older adapter for another FCoE port",
         .device = BRONDEL_FCOE,
         .name = "a.prg",
         .content = createPrgImage(PELLIX, Firmware),
         .expectedStatus = RM_STATUS_ERROR_INCOMP_IMAGE},
        {.description = "an adapter without support for downloads",
         .device = SILVAR,
         .name = "a.all",
         .content = image::createAllFile(SILVAR, NEW_RELEASE),
         .expectedStatus = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {.description = "a file of a newer adapter for an older one",
         .device = PELLIX,
         .name = "a.grp",
         .content = grp,
         .expectedStatus = RM_STATUS_ERROR},
        {.description = "an empty file for an older adapter",
         .device = PELLIX,
         .name = "a.prg",
         .content = "",
         .expectedStatus = RM_STATUS_ERROR},
        {.description = "a path that is too long",
         .device = DIREZOV_G5,
         .name = std::string(250, 'a') + ".grp",
         .content = grp,
         .expectedStatus = RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        const sim::Port& adapter = port(row.device);
        std::ofstream(folder.path(row.name)) << row.content;
        EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(adapter), folder.path(row.name).c_str()), row.expectedStatus);
        EXPECT_EQ(countFlashChanges(adapter) + countResets(adapter), 0u);
    }

    // A file for another newer adapter
    EXPECT_EQ(downloadFirmware(newer, "a.grp", image::createGrpImage(DIREZOV_G6, "14.2.1.7")),
              RM_STATUS_ERROR_INCOMP_IMAGE);

    // Missing files, and an unknown port
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 0, 0, 0, 0, 9}};
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(newer), folder.path("none.grp").c_str()),
              RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(newer), nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_LocalDownloadFirmware(UNKNOWN_PORT, "a.grp"), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

TEST_F(Download, PipesDevicesAndDirectoriesAreRefused)
{
    for (const std::string ending : {".prg", ".all", ".grp"}) {
        const std::string pipe = folder.path("pipe") + ending, device = folder.path("device") + ending,
                          directory = folder.path("directory") + ending;
        ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
        std::filesystem::create_symlink("/dev/zero", device);
        std::filesystem::create_directory(directory);

        // Newer and older adapters have different kinds of files, and also different statuses for a wrong file.
        const bool isForNewerAdapter = ending == ".grp";
        const sim::Port& adapter = isForNewerAdapter ? newer : older;
        for (const std::string& path : {pipe, device, directory}) {
            SCOPED_TRACE(path);
            EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(adapter), path.c_str()),
                      isForNewerAdapter ? RM_STATUS_ERROR_READING_RESOURCE : RM_STATUS_ERROR_OPENING_RESOURCE);
            const RM_STATUS status = RM_LocalDownloadFirmware(wwpnOf(adapter), path.c_str());
            if (isForNewerAdapter)
                EXPECT_TRUE(status == RM_STATUS_ERROR_SHORT_FWIMAGE || status == RM_STATUS_ERROR_OPENING_RESOURCE)
                    << status;
            else
                EXPECT_EQ(status, RM_STATUS_ERROR);
            EXPECT_TRUE(AdapterLock(adapter->board)) << "the semaphore of the port must be released";
        }
        EXPECT_EQ(countFlashChanges(adapter), 0u);
    }
}

TEST_F(Download, FileThatChangesDuringTheDownloadIsWrittenAsItWas)
{
    // The download writes the bytes that it has checked, even if the file changes when the first piece is written.

    // Programs of this size are so large that the file is read in several steps.
    constexpr size_t SEVERAL_STEPS = 16384;
    const image::Release release{.version = "3.21a5", .bootVersion = "6.13b2", .programSize = SEVERAL_STEPS};
    const struct {
        sim::Port& adapter;
        const char* name;
        std::string content;
        int writeCommand;
        uint32_t eraseCommands;  // the number of these commands before the first piece of data
    } rows[] = {
        {.adapter = older,
         .name = "a.prg",
         .content = createPrgImage(PELLIX, Firmware, release),
         .writeCommand = MBX_LOAD_PROGRAM,
         .eraseCommands = 1},
        {.adapter = older,
         .name = "a.all",
         .content = image::createAllFile(PELLIX, release),
         .writeCommand = MBX_LOAD_AREA,
         .eraseCommands = 4},
        {.adapter = port(DRAXIL),
         .name = "a.dwc",
         .content = image::createDwcImage(DRAXIL, release),
         .writeCommand = MBX_LOAD_FLASH,
         .eraseCommands = 5},
    };
    for (const auto& row : rows) {
        for (const bool isCut : {true, false}) {
            SCOPED_TRACE(testing::Message() << row.name << (isCut ? " is cut" : " is overwritten"));
            store().reset();
            const std::string path = folder.write(row.name, row.content);

            // A download on another thread stops before the first piece of data.
            sim::HeldCall firstPiece(
                {.board = row.adapter->board, .command = row.writeCommand, .skip = row.eraseCommands});
            auto status = std::async(std::launch::async,
                                     [&] { return RM_LocalDownloadFirmware(wwpnOf(row.adapter), path.c_str()); });
            firstPiece.waitUntilMade();

            // Now the file changes.
            if (isCut)
                std::filesystem::resize_file(path, 0);
            else
                std::ofstream(path, std::ios::in) << std::string(row.content.size(), 'x');

            // The download continues, and must write the original file.
            firstPiece.release();
            EXPECT_EQ(status.get(), RM_STATUS_OK);
            EXPECT_TRUE(restartPort(row.adapter));
            EXPECT_STREQ(row.adapter->firmwareVersion, "3.21a5");
        }
    }
}

TEST_F(Download, AllCheckedImagesAreWrittenEvenIfTheProductDataChange)
{
    // The download writes all images that have passed its checks, even if the product data change meanwhile. Otherwise
    // the adapter would have a new kernel and old programs.

    // The product data list other programs than those in the file. But the library cannot read this list when it checks
    // the file.
    older.changeSetting("vpd.V3", "T2:E3 T3:E3");
    RizClearCNAMgmt();  // so that the library reads the product data again
    const int readFaults[] = {
        sim::injectFault({.board = older->board, .call = "GetVPDInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED}),
        sim::injectFault({.board = older->board,
                          .call = "KDL_IssueMboxWithRetryEx",
                          .times = sim::ALL_CALLS,
                          .result = KDL_MAILBOX_FAILED,
                          .status = 1})};

    // The flash is full at the first attempt, so the download checks and writes the file a second time.
    sim::injectFault(
        {.board = older->board, .command = MBX_LOAD_PROGRAM, .result = KDL_FAILED, .status = FLASH_NO_SPACE});
    sim::HeldCall firstErase({.board = older->board, .command = MBX_LOAD_AREA});
    auto status = std::async(std::launch::async, [&] {
        return downloadFirmware(older, "a.all", image::createAllFile(PELLIX, NEW_RELEASE));
    });

    // When the first image is written, the list can be read again. The download must ignore it.
    firstErase.waitUntilMade();
    std::ranges::for_each(readFaults, sim::removeFault);
    firstErase.release();
    EXPECT_EQ(status.get(), RM_STATUS_OK);
    EXPECT_EQ(older->firmwareVersion, NEW_RELEASE.version);
}

TEST_F(Download, ForkedChildDoesNotWriteAtTheSameTimeAsItsParent)
{
    // The semaphore of the port makes the child wait until its parent has finished. Converged adapters have no
    // semaphore, so the child's download is refused.
    constexpr int WRITE_OBJECT = 0x1AC;  // a configuration command
    const struct {
        const sim::Port& adapter;
        std::string name, content;
        int writeCommand;
        RM_STATUS parentStatus, childStatus;
    } rows[] = {
        {.adapter = older,
         .name = "a.all",
         .content = image::createAllFile(PELLIX, NEW_RELEASE),
         .writeCommand = MBX_LOAD_AREA,
         .parentStatus = RM_STATUS_OK,
         .childStatus = RM_STATUS_OK},
        {.adapter = port(DIREZOV_FCOE),
         .name = "a.grp",
         .content = image::createGrpImage(DIREZOV_FCOE, "14.2.1.7"),
         .writeCommand = WRITE_OBJECT,
         .parentStatus = RM_STATUS_ERROR_REBOOT_REQUIRED,
         .childStatus = RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const std::string path = folder.write(row.name, row.content);
        const auto downloadFile = [&] { return RM_LocalDownloadFirmware(wwpnOf(row.adapter), path.c_str()); };

        // The parent's download stops before it writes.
        sim::HeldCall firstWrite({.board = row.adapter->board, .command = row.writeCommand});
        auto parentStatus = std::async(std::launch::async, downloadFile);
        firstWrite.waitUntilMade();

        // The child tries the same download until it is no longer busy. If the child must wait for its parent, it lets
        // the parent continue.
        waitUntilOtherThreadsSleep();
        EXPECT_TRUE(runInOtherProcess([&] {
            constexpr unsigned LIMIT_IN_SECONDS = 600;
            alarm(LIMIT_IN_SECONDS);
            if (row.childStatus == RM_STATUS_OK)
                firstWrite.release();
            RM_STATUS childStatus;
            do {
                childStatus = downloadFile();
            } while (childStatus == RM_STATUS_ERROR_HBA_BUSY);
            return childStatus == row.childStatus;
        })) << "the child's download must return "
            << row.childStatus;
        firstWrite.release();
        EXPECT_EQ(parentStatus.get(), row.parentStatus);
    }
}

TEST_F(Download, ReportsMailboxFailuresByTheirStatuses)
{
    const struct {
        uint32_t mailboxStatus;
        RM_STATUS expectedStatus;
    } rows[] = {
        {.mailboxStatus = 0xFC, .expectedStatus = RM_STATUS_ERROR_MAILBOX_FAILED},
        {.mailboxStatus = 0xFD, .expectedStatus = RM_STATUS_ERROR_MAILBOX_BUSY},
        {.mailboxStatus = 0xFE, .expectedStatus = RM_STATUS_ERROR_MAILBOX_TIMEOUT},
        {.mailboxStatus = 0x01, .expectedStatus = RM_STATUS_ERROR},  // any other status
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "mailbox status 0x" << std::hex << row.mailboxStatus);
        const int fault = sim::injectFault(
            {.command = MBX_LOAD_PROGRAM, .times = sim::ALL_CALLS, .result = KDL_FAILED, .status = row.mailboxStatus});
        EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(PELLIX, Firmware)), row.expectedStatus);
        sim::removeFault(fault);
    }
}

TEST_F(Download, WaitsWhileAnotherProcessHoldsAPort)
{
    // Another process acquires the semaphore of the adapter's second port. The two processes use pipes to wait for each
    // other.
    int acquired[2], release[2];
    ASSERT_EQ(pipe(acquired) | pipe(release), 0);
    char byte = 0;
    const pid_t holder = forkWhileOtherThreadsSleep();
    if (holder == 0) {
        AdapterLock lock(port(DIREZOV_G5, 1)->board);
        (void)!write(acquired[1], &byte, 1);
        (void)!read(release[0], &byte, 1);
        _exit(int(lock.release()));
    }
    ASSERT_EQ(read(acquired[0], &byte, 1), 1);

    // The download must wait, because it needs all ports of the adapter.
    auto status = std::async(std::launch::async, [&] { return downloadFirmware(newer, "new.grp", grp); });
    std::this_thread::sleep_for(15s);
    EXPECT_EQ(countFlashChanges(newer), 0u);

    // The other process releases the semaphore. The download must succeed.
    ASSERT_EQ(write(release[1], &byte, 1), 1);
    EXPECT_EQ(status.get(), RM_STATUS_OK);
    waitpid(holder, nullptr, 0);
}

TEST_F(Download, SignalEndsADownloadThatWaitsForThePort)
{
    constexpr int ANY_BOARD = -1;
    const std::string path = folder.write("new.grp", grp);
    sim::resetCallCounts();
    AdapterLock semaphore(newer->board);
    ChildProcess waiting([&] { RM_LocalDownloadFirmware(wwpnOf(newer), path.c_str()); });

    // The child process reads the attributes of the adapter before it waits for the port.
    while (sim::callCount(ANY_BOARD, "HBA_GetAdapterAttributes") == 0)
        std::this_thread::yield();
    kill(waiting.pid(), SIGTERM);
    semaphore.release();
    EXPECT_EQ(waiting.waitForStatus(), SIGTERM) << "the signal must end the process";
    EXPECT_EQ(countFlashChanges(newer), 0u);
}

TEST_F(Download, SecondDownloadToABoardIsRefused)
{
    const std::string path = folder.write("new.grp", grp);
    const RMDL_DownloadRequest request{path.c_str(), uint32_t(newer->board)};

    // The first download, on another thread, stops before it resets the adapter.
    sim::HeldCall reset({.call = "KDL_ResetAdapter"});
    auto firstStatus = std::async(std::launch::async, RMDL_Download, &request);
    reset.waitUntilMade();
    EXPECT_EQ(RMDL_Download(&request), RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS);

    // After the first download has finished, another one is possible.
    reset.release();
    EXPECT_EQ(firstStatus.get(), RM_STATUS_OK);
    EXPECT_EQ(RMDL_Download(&request), RM_STATUS_OK);
}

TEST_F(Download, FailedDownloadKeepsTheMarksOfThePort)
{
    // The marks say that the port is in a test, and that it needs a reset. A failed download must not remove them. On
    // the older adapter, all commands after the third one fail.
    constexpr uint8_t MARKS = IN_LINK_TEST | RESET_DUE;
    sim::injectFault({.board = older->board,
                      .command = MBX_LOAD_PROGRAM,
                      .skip = 3,
                      .times = sim::ALL_CALLS,
                      .result = KDL_FAILED,
                      .status = 1});
    const struct {
        const char* situation;
        int board;
        const char* name;
        std::string content;
    } rows[] = {
        {.situation = "a newer adapter, and a file that is too short",
         .board = newer->board,
         .name = "short.grp",
         .content = "short"},
        {.situation = "an older adapter, and a file that is too short",
         .board = older->board,
         .name = "short.prg",
         .content = "short"},
        {.situation = "the adapter fails during the download",
         .board = older->board,
         .name = "new.prg",
         .content = createPrgImage(PELLIX, Firmware)},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);
        const AdapterLock lock(row.board);
        addPortMarks(row.board, MARKS);
        const std::string path = folder.write(row.name, row.content);
        const RMDL_DownloadRequest request{path.c_str(), uint32_t(row.board)};
        EXPECT_NE(RMDL_Download(&request), RM_STATUS_OK);
        EXPECT_EQ(readPortMarks(row.board), MARKS);
        clearPortMarks(row.board, MARKS);
    }
}

TEST_F(Download, HalfWrittenAdapterIsNotRestarted)
{
    // The download of a chain fails when the kernel is half written.
    const std::string chain = image::createAllFile(PELLIX, NEW_RELEASE);
    const int fault = sim::injectFault(failureWhileAreaIsWritten());
    EXPECT_EQ(downloadFirmware(older, "new.all", chain), RM_STATUS_ERROR);
    sim::removeFault(fault);

    // The marks of the port say that it needs a reset. But neither the recovery of the port nor a reset may restart the
    // adapter.
    {
        constexpr uint8_t MARKS = IN_LINK_TEST | RESET_DUE;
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
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(PELLIX, Firmware)), RM_STATUS_ERROR);
    EXPECT_EQ(downloadFirmware(older, "new.all", chain), RM_STATUS_OK);
    EXPECT_EQ(older->firmwareVersion, NEW_RELEASE.version);

    // The reset after this download has cleared the marks.
    const AdapterLock lock(older->board);
    EXPECT_EQ(readPortMarks(older->board), 0);
}

TEST_F(Download, HalfWrittenKernelIsReplacedEvenIfTheAdapterRunsTheNewVersion)
{
    // The adapter reports the version of the kernel that it runs. But its flash contains a part of another kernel.
    const std::string chain = image::createAllFile(PELLIX, NEW_RELEASE);
    ASSERT_EQ(downloadFirmware(older, "new.all", chain), RM_STATUS_OK);
    sim::injectFault(failureWhileAreaIsWritten());
    ASSERT_EQ(downloadFirmware(older, "next.all", image::createAllFile(PELLIX, {"3.22a1", "6.14b1"})), RM_STATUS_ERROR);
    sim::removeAllFaults();

    // The adapter gets a new board number, as after a restart of the driver. The library must still know that the
    // kernel is half written.
    const int formerBoard = older->board;
    std::swap(older->board, newer->board);
    startLocalAdapters();  // reads the board numbers again
    EXPECT_EQ(downloadFirmware(older, "new.all", chain), RM_STATUS_OK);
    EXPECT_TRUE(restartPort(older));

    // Clears the mark of the half-written kernel, because the next test needs a port without a mark.
    const AdapterLock lock(formerBoard);
    clearPortMarks(formerBoard, KERNEL_WRITTEN);
}

TEST_F(Download, CompleteAdapterIsNotTreatedAsHalfWritten)
{
    const std::string testProgram = image::createPrgImage({.type = Test, .id = 0x11, .version = "1.10a1"});

    // An adapter was half written. After a restart of the driver, another adapter has its board number.
    {
        const AdapterLock lock(newer->board);
        beginPart(newer->board, ALL_PARTS);
    }
    std::swap(older->board, newer->board);
    startLocalAdapters();  // reads the board numbers again
    EXPECT_EQ(downloadFirmware(older, "test.prg", testProgram), RM_STATUS_OK);

    // The adapter has no SLI-3 overlay, and its wake-up record names none.
    WakeupRecord record;
    ASSERT_EQ(ReadWakeupParms(older->board, &record), 0u);
    record.sli3 = {};
    ASSERT_EQ(UpdateAbsWakeupParms(older->board, &record), 0u);
    ASSERT_EQ(DeleteImageType(older->board, PROGRAM_SLI3), 0u);

    // The flash is too small for a new overlay, and there is no old one that could be deleted. So the download fails
    // without a change, and the adapter is still complete.
    older.changeSetting("flash-capacity", "0x1000");
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(PELLIX, Sli3)), RM_STATUS_ERROR);
    older.changeSetting("flash-capacity", "0x400000");
    EXPECT_EQ(downloadFirmware(older, "test.prg", testProgram), RM_STATUS_OK);
    EXPECT_EQ(countResets(older), 2u) << "one reset after each successful download";

    // Removes the note of the half-written adapter, because the next test needs an adapter without it.
    const AdapterLock lock(newer->board);
    endPart(newer->board, ALL_PARTS);
}

TEST_F(Download, NoDownloadBeginsAfterTheEndOfTheLibrary)
{
    // A download waits for the port while the library ends. It must stop waiting soon.
    const auto endLibraryDuringWait = [&] {
        constexpr int ANY_BOARD = -1;
        UncutWork::allowNewWork();
        sim::resetCallCounts();
        const AdapterLock semaphore(newer->board);
        auto waiting = std::async(std::launch::async, [&] { return downloadFirmware(newer, "new.grp", grp); });
        while (sim::callCount(ANY_BOARD, "HBA_GetAdapterAttributes") == 0)  // the last call before the download waits
            std::this_thread::yield();
        UncutWork::forbidNewWorkAndWait();  // as at the end of the library
        EXPECT_EQ(waiting.get(), RM_STATUS_ERROR_HBA_BUSY);
    };
    EXPECT_TRUE(canBeDoneWithin(60s, endLibraryDuringWait));

    // A new download is refused, although the port is free.
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(countFlashChanges(newer), 0u);
}

TEST_F(Download, SystemLogContainsOldAndNewVersions)
{
    // Each expected line begins with the level: 6 is information, and 3 is an error.
    const sim::SystemLog log;
    const std::string name = formatWwpn(older), all = folder.path("new.all");

    // A chain updates firmware and boot code.
    ASSERT_EQ(downloadFirmware(older, "new.all", image::createAllFile(PELLIX, NEW_RELEASE)), RM_STATUS_OK);
    EXPECT_EQ(takeLines(log),
              "6 Adapter " + name + " has been updated from version 2.02a2 to version 3.21a5 using firmware file '" +
                  all + "'. \n" + "6 Adapter " + name +
                  " has been updated from version 5.30a7 to version 6.13b2 using bootcode file '" + all + "'. \n");

    // The download of a .dwc file writes no lines.
    ASSERT_EQ(downloadFirmware(older, "new.dwc", image::createDwcImage(PELLIX, NEW_RELEASE)), RM_STATUS_OK);
    EXPECT_EQ(takeLines(log), "");

    // A download fails. The log contains the reason. Of the path, it contains only the part after the last backslash.
    ASSERT_EQ(downloadFirmware(older, "a\\b.prg", createPrgImage(CASKEL, BootBios)), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(takeLines(log),
              "3 Attempt to update active bootcode 6.13b2 on adapter " + name +
                  " to new version using bootcode file 'b.prg' failed - error 194. Incompatible Image. .\n");

    // Secure firmware is disabled on this adapter. The host must be restarted, but the line contains the new version.
    const sim::Port& insecure = port(DIREZOV_G6);
    const char* const REBOOT_OF_HOST = "1";
    insecure.changeSetting("activation", REBOOT_OF_HOST);
    ASSERT_EQ(downloadFirmware(insecure, "a\\b.grp", image::createGrpImage(DIREZOV_G6, "14.2.1.7")),
              RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(takeLines(log), "6 Adapter " + formatWwpn(insecure) +
                                  " has been updated from version 12.8.351.47 to version 14.2.1.7 using " +
                                  "firmware file 'b.grp'. Secure Firmware is disabled.\n");
}

TEST_F(Download, PortWithoutLinkDoesNotStayInLoopback)
{
    // During a download, a port without a link is put into loopback mode, so that it does not search for a link.
    sim::setLink(older, sim::LinkState::Down);

    // The file is refused.
    EXPECT_EQ(downloadFirmware(older, "other.prg", createPrgImage(CASKEL, Firmware)), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(older->link, sim::LinkState::Down);

    // The file is written, but the reset fails.
    sim::injectFault({.call = "KDL_ResetAdapter", .result = KDL_FAILED});
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(PELLIX, Firmware)), RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(older->link, sim::LinkState::Down);

    // The download succeeds.
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(PELLIX, Firmware)), RM_STATUS_OK);
    EXPECT_NE(older->link, sim::LinkState::Loopback);
    EXPECT_EQ(sim::callCount(older->board, "KDL_ConfigLoopback"), 3u) << "each download must use loopback mode";
}
