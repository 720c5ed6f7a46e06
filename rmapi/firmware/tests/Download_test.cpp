// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 50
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
    // Removes the lines from the system log and returns them. Each line begins with its level, for example "6 ".
    static std::string takeLines(const sim::SystemLog& log)
    {
        std::string text;
        for (const auto& line : log.take())
            text += std::to_string(line.level) + " " + line.text + "\n";
        return text;
    }

    // Returns a fault that leaves the first area of a download half written: the older adapter executes only three
    // commands. In a .all file, this area is the kernel.
    sim::Fault createFailureWhileAreaIsWritten() const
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
    const std::string grp =
        image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7");  // a firmware file for the newer adapter
};

}  // namespace

TEST_F(Download, ResetAndStatusDependOnWhatTheNewFirmwareNeeds)
{
    // Besides the new firmware, changes of other settings can wait for a reset. Such changes need a reset of the PCI
    // functions, which not every driver supports.
    const char *const NO_OTHER_CHANGES = "0", *const OTHER_CHANGES = "1";
    constexpr bool CAN_RESET_PCI = true, CANNOT_RESET_PCI = false;

    // The steps that can be necessary to run the new firmware. If other changes are waiting, RESET_OR_PCI_RESET is a
    // reset of the PCI functions, and otherwise of the adapter.
    const char* const NOTHING = "0";
    const char* const REBOOT_OF_HOST = "1";
    const char* const RESET_OR_PCI_RESET = "2";
    const char* const RESET_OF_ADAPTER = "3";
    const char* const RESET_OF_PCI = "5";

    // The statuses of the download: the firmware is active; the host must be rebooted to activate it; the other changes
    // are still waiting.
    constexpr RM_STATUS OK = RM_STATUS_OK, REBOOT = RM_STATUS_ERROR_REBOOT_REQUIRED, WAIT = RM_STATUS_CHANGES_WAIT;
    const struct {
        uint16_t device;
        const char* activation;
        const char* otherChanges;
        bool canResetPci;
        RM_STATUS expectedStatus;
        uint32_t expectedResets;  // includes resets that the driver does not support, and refuses
    } rows[] = {
        {DIREZOV_G5, NOTHING, NO_OTHER_CHANGES, CAN_RESET_PCI, OK, 0},
        // A download does not reset the adapter only because of other changes.
        {DIREZOV_G5, NOTHING, OTHER_CHANGES, CAN_RESET_PCI, WAIT, 0},
        {DIREZOV_G5, REBOOT_OF_HOST, NO_OTHER_CHANGES, CAN_RESET_PCI, REBOOT, 0},
        {DIREZOV_G5, RESET_OR_PCI_RESET, NO_OTHER_CHANGES, CAN_RESET_PCI, OK, 1},
        {DIREZOV_G5, RESET_OR_PCI_RESET, OTHER_CHANGES, CAN_RESET_PCI, OK, 1},
        // Only the adapter is reset. So the new firmware runs, but the other changes are still waiting.
        {DIREZOV_G5, RESET_OR_PCI_RESET, OTHER_CHANGES, CANNOT_RESET_PCI, WAIT, 1},
        {ZEVUDE, RESET_OF_ADAPTER, NO_OTHER_CHANGES, CANNOT_RESET_PCI, OK, 1},
        {ZEVUDE_PLUS, RESET_OF_PCI, NO_OTHER_CHANGES, CAN_RESET_PCI, OK, 1},
        // The driver does not support the reset that the firmware needs. So the new firmware stays inactive.
        {DIREZOV_G6, RESET_OF_PCI, NO_OTHER_CHANGES, CANNOT_RESET_PCI, REBOOT, 1},
        // An FCoE port is not reset.
        {DIREZOV_FCOE, RESET_OF_ADAPTER, NO_OTHER_CHANGES, CAN_RESET_PCI, REBOOT, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "device 0x" << std::hex << row.device << ", activation " << row.activation
                                        << ", other changes " << row.otherChanges << ", can reset PCI "
                                        << row.canResetPci);
        simulatedAdapters().restoreInitialState();
        sim::resetCallCounts();
        const sim::Port& adapter = port(row.device);
        adapter.changeSetting("activation", row.activation);
        adapter.changeSetting("activation-csf", row.otherChanges);
        if (!row.canResetPci)
            adapter->features &= ~KDL_FEATURE_PCI_BUS_RESET;
        EXPECT_EQ(downloadFirmware(adapter, "new.grp", image::createSli4FirmwareImage(row.device, "14.2.1.7")),
                  row.expectedStatus);
        EXPECT_EQ(countResets(adapter), row.expectedResets);

        // The last port of the adapter also runs the new firmware, unless the host must be rebooted first.
        const bool hasTwoPorts = row.device == DIREZOV_G5 || row.device == ZEVUDE;
        const sim::Port& lastPort = port(row.device, hasTwoPorts ? 1 : 0);
        EXPECT_EQ(readAttribute(lastPort, FirmwareVersion) == "14.2.1.7", row.expectedStatus != REBOOT);
    }
}

TEST_F(Download, HostMustBeRestartedIfTheResetDoesNotActivateTheFirmware)
{
    // `grp` is a firmware file for the newer adapter. After the reset, the library reads from the adapter whether it
    // runs the new firmware. The result of the reset itself does not matter.

    // The reset reports success, but the adapter has not restarted.
    sim::injectFault({.board = newer->board, .call = "KDL_ResetAdapter", .result = KDL_OK});
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), RM_STATUS_ERROR_REBOOT_REQUIRED);

    // The reset reports a failure, but the adapter has restarted. After a failure, the library does not wait for the
    // adapter, so the simulated restart must take no time.
    newer.changeSetting("restart-ms", "0");
    sim::injectFault(
        {.board = newer->board, .call = "KDL_ResetAdapter", .result = KDL_FAILED, .callTakesEffect = true});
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
         .content = image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE),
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
         .content = image::createCompleteFirmwareFile(SILVAR, NEW_RELEASE),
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

    // The file is for the next generation of this adapter (DIREZOV_G6 instead of DIREZOV_G5).
    EXPECT_EQ(downloadFirmware(newer, "a.grp", image::createSli4FirmwareImage(DIREZOV_G6, "14.2.1.7")),
              RM_STATUS_ERROR_INCOMP_IMAGE);

    // A download also fails if the file does not exist, if the path is null, or if the port does not exist.
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 0, 0, 0, 0, 9}};
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(newer), folder.path("none.grp").c_str()),
              RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(RM_LocalDownloadFirmware(wwpnOf(newer), nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_LocalDownloadFirmware(UNKNOWN_PORT, "a.grp"), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

TEST_F(Download, PipesDevicesAndDirectoriesAreRefused)
{
    // The paths lead to pipes, devices and directories. If the download tried to read them, it could wait forever.
    for (const std::string ending : {".prg", ".all", ".grp"}) {
        const std::string pipe = folder.path("pipe") + ending, device = folder.path("device") + ending,
                          directory = folder.path("directory") + ending;
        ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
        std::filesystem::create_symlink("/dev/zero", device);
        std::filesystem::create_directory(directory);

        // Newer and older adapters have different kinds of files, and also different statuses for a wrong file.
        const bool isForNewerAdapter = ending == ".grp";
        const sim::Port& adapter = isForNewerAdapter ? newer : older;
        const RM_STATUS verifyStatus =
            isForNewerAdapter ? RM_STATUS_ERROR_READING_RESOURCE : RM_STATUS_ERROR_OPENING_RESOURCE;
        for (const std::string& path : {pipe, device, directory}) {
            SCOPED_TRACE(path);
            EXPECT_EQ(RM_VerifyFirmwareA(LOCAL_HOST, wwpnOf(adapter), path.c_str()), verifyStatus);

            // For a newer adapter, a pipe or a device counts as too short. The size of a directory depends on the file
            // system. If it is large enough, the directory is refused when it is opened.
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
    // The file changes after the download has checked it, and before the first piece of data is written. The adapter
    // must get the data that were checked.

    // Programs of this size are so large that the file is read in several steps.
    constexpr size_t LARGE_PROGRAM = 16384;
    const image::Release release{.version = "3.21a5", .bootVersion = "6.13b2", .programSize = LARGE_PROGRAM};
    const struct {
        sim::Port& adapter;
        const char* name;
        std::string content;
        int writeCommand;        // also erases flash
        uint32_t eraseCommands;  // how often the command erases flash before the first piece of data
    } rows[] = {
        {.adapter = older,
         .name = "a.prg",
         .content = createPrgImage(PELLIX, Firmware, release),
         .writeCommand = MBX_LOAD_PROGRAM,
         .eraseCommands = 1},
        {.adapter = older,
         .name = "a.all",
         .content = image::createCompleteFirmwareFile(PELLIX, release),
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
            simulatedAdapters().restoreInitialState();
            const std::string path = folder.write(row.name, row.content);

            // A download on another thread stops before it writes the first piece of data.
            sim::HeldCall firstPiece(
                {.board = row.adapter->board, .command = row.writeCommand, .skip = row.eraseCommands});
            auto status = std::async(std::launch::async,
                                     [&] { return RM_LocalDownloadFirmware(wwpnOf(row.adapter), path.c_str()); });
            firstPiece.waitUntilCallIsMade();

            // Now the file changes.
            if (isCut)
                std::filesystem::resize_file(path, 0);
            else
                std::ofstream(path, std::ios::in) << std::string(row.content.size(), 'x');

            // The download continues, and must write the original content.
            firstPiece.release();
            EXPECT_EQ(status.get(), RM_STATUS_OK);
            EXPECT_TRUE(restartPort(row.adapter)) << "the adapter must be able to start";
            EXPECT_STREQ(row.adapter->firmwareVersion, "3.21a5");
        }
    }
}

TEST_F(Download, AllCheckedImagesAreWrittenEvenIfTheProductDataChange)
{
    // An adapter can have a list of the programs that it accepts. A download must read this list only once. Otherwise,
    // it could write the kernel, and then refuse the programs. In this test:
    // 1. The list cannot be read, so the download accepts the file, and begins to erase the flash.
    // 2. The list becomes readable. It does not contain the programs of the file.
    // 3. The flash is full, so the download checks the file again. It must still accept the file.
    const char* const PROGRAMS_OF_OTHER_FAMILY = "T2:E3 T3:E3";
    older.changeSetting("vpd.V3", PROGRAMS_OF_OTHER_FAMILY);

    // Hide the list. Two faults are necessary, because the library has two ways to read it.
    RizClearCNAMgmt();  // removes the product data that the library has already read
    const int faultsThatHideList[] = {
        sim::injectFault({.board = older->board, .call = "GetVPDInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED}),
        sim::injectFault({.board = older->board,
                          .call = "KDL_IssueMboxWithRetryEx",
                          .times = sim::ALL_CALLS,
                          .result = KDL_MAILBOX_FAILED,
                          .status = 1})};

    // When the first program is written, after the kernel, the adapter reports that its flash is full.
    sim::injectFault(
        {.board = older->board, .command = MBX_LOAD_PROGRAM, .result = KDL_FAILED, .status = FLASH_NO_SPACE});

    // The download stops at its first erase command, and continues when the list is readable.
    sim::HeldCall firstErase({.board = older->board, .command = MBX_LOAD_AREA});
    auto status = std::async(std::launch::async, [&] {
        return downloadFirmware(older, "a.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE));
    });
    firstErase.waitUntilCallIsMade();
    std::ranges::for_each(faultsThatHideList, sim::removeFault);
    firstErase.release();
    EXPECT_EQ(status.get(), RM_STATUS_OK);
    EXPECT_EQ(older->firmwareVersion, NEW_RELEASE.version);
}

TEST_F(Download, ForkedChildDoesNotWriteAtTheSameTimeAsItsParent)
{
    // A process downloads firmware. Before it writes anything, its child starts the same download:
    // - An older adapter has a semaphore, which makes the child wait for its parent. Then both downloads succeed.
    // - A converged adapter has no semaphore, so the child's download is refused.
    constexpr int WRITE_OBJECT = 0x1AC;  // a configuration command
    const struct {
        const sim::Port& adapter;
        std::string name, content;
        int writeCommand;
        bool waitsForParent;  // true if the adapter has a semaphore
        RM_STATUS parentStatus, childStatus;
    } rows[] = {
        {.adapter = older,
         .name = "a.all",
         .content = image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE),
         .writeCommand = MBX_LOAD_AREA,
         .waitsForParent = true,
         .parentStatus = RM_STATUS_OK,
         .childStatus = RM_STATUS_OK},
        {.adapter = port(DIREZOV_FCOE),
         .name = "a.grp",
         .content = image::createSli4FirmwareImage(DIREZOV_FCOE, "14.2.1.7"),
         .writeCommand = WRITE_OBJECT,
         .waitsForParent = false,
         .parentStatus = RM_STATUS_ERROR_REBOOT_REQUIRED,  // a success: the new firmware starts after a reboot
         .childStatus = RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const std::string path = folder.write(row.name, row.content);
        const auto downloadFile = [&] { return RM_LocalDownloadFirmware(wwpnOf(row.adapter), path.c_str()); };

        // The parent's download runs on another thread, and stops before it writes. Both processes can call
        // firstWrite.release(), which lets this download continue.
        sim::HeldCall firstWrite({.board = row.adapter->board, .command = row.writeCommand});
        auto parentStatus = std::async(std::launch::async, downloadFile);
        firstWrite.waitUntilCallIsMade();

        const auto downloadInChild = [&] {
            constexpr unsigned LIMIT_IN_SECONDS = 600;
            alarm(LIMIT_IN_SECONDS);  // ends the child if the port remains busy
            if (row.waitsForParent)
                firstWrite.release();
            // A download gives up with RM_STATUS_ERROR_HBA_BUSY if it has waited too long for the semaphore.
            RM_STATUS childStatus;
            do {
                childStatus = downloadFile();
            } while (childStatus == RM_STATUS_ERROR_HBA_BUSY);
            return childStatus == row.childStatus;
        };
        // The other threads must sleep during the fork, because locks that they hold would never be released in the
        // child.
        waitUntilOtherThreadsSleep();
        EXPECT_TRUE(runInOtherProcess(downloadInChild)) << "the child's download must return " << row.childStatus;
        firstWrite.release();  // without a semaphore, the parent continues only now
        // If both processes had written at the same time, the adapter would have refused some of their commands, and a
        // download would have failed.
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
    // Another process acquires the semaphore of the adapter's second port, and informs this process through a pipe. The
    // other process releases the semaphore when this process writes to the second pipe.
    int acquiredPipe[2], releasePipe[2];
    ASSERT_EQ(pipe(acquiredPipe) | pipe(releasePipe), 0);
    char byte = 0;
    const pid_t holder = forkWhenOtherThreadsSleep();
    if (holder == 0) {
        AdapterLock lock(port(DIREZOV_G5, 1)->board);
        (void)!write(acquiredPipe[1], &byte, 1);
        (void)!read(releasePipe[0], &byte, 1);
        _exit(int(lock.release()));
    }
    ASSERT_EQ(read(acquiredPipe[0], &byte, 1), 1);

    // The download must wait, because it needs all ports of the adapter. Without the wait, it would change the flash
    // within 15 seconds.
    auto status = std::async(std::launch::async, [&] { return downloadFirmware(newer, "new.grp", grp); });
    std::this_thread::sleep_for(15s);
    EXPECT_EQ(countFlashChanges(newer), 0u);

    // The other process releases the semaphore. The download must succeed.
    ASSERT_EQ(write(releasePipe[1], &byte, 1), 1);
    EXPECT_EQ(status.get(), RM_STATUS_OK);
    waitpid(holder, nullptr, 0);
}

TEST_F(Download, SignalEndsADownloadThatWaitsForThePort)
{
    // This process holds the semaphore of the port. So the download in the child process must wait.
    constexpr int ANY_BOARD = -1;
    const std::string path = folder.write("new.grp", grp);
    sim::resetCallCounts();
    AdapterLock semaphore(newer->board);
    ChildProcess waiting([&] { RM_LocalDownloadFirmware(wwpnOf(newer), path.c_str()); });

    // The child process reads the attributes of the adapter, and then waits for the port. It gets the signal as soon as
    // it has read the attributes.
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

    // The first download, on another thread, stops before it resets the adapter. So it has not finished when the second
    // download begins.
    sim::HeldCall reset({.call = "KDL_ResetAdapter"});
    auto firstStatus = std::async(std::launch::async, RMDL_Download, &request);
    reset.waitUntilCallIsMade();
    EXPECT_EQ(RMDL_Download(&request), RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS);

    // After the first download has finished, a second download is possible.
    reset.release();
    EXPECT_EQ(firstStatus.get(), RM_STATUS_OK);
    EXPECT_EQ(RMDL_Download(&request), RM_STATUS_OK);
}

TEST_F(Download, FailedDownloadKeepsTheMarksOfThePort)
{
    // The port has two marks, which say that it is in a link test, and that it needs a reset. Only a successful
    // download resets the port, and may remove these marks.
    constexpr uint8_t MARKS = IN_LINK_TEST | RESET_DUE;

    // Each download in this test fails. The first two files are too short. The third file is correct, but the older
    // adapter fails after three commands.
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
        addCrashRecoveryMarks(row.board, MARKS);
        const std::string path = folder.write(row.name, row.content);
        const RMDL_DownloadRequest request{path.c_str(), uint32_t(row.board)};
        EXPECT_NE(RMDL_Download(&request), RM_STATUS_OK);
        EXPECT_EQ(readCrashRecoveryMarks(row.board), MARKS);
        clearCrashRecoveryMarks(row.board, MARKS);
    }
}

TEST_F(Download, HalfWrittenAdapterIsNotRestarted)
{
    // The download of a .all file fails when the kernel is half written. The adapter still runs, but could not start
    // again.
    const std::string allFile = image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE);
    const int fault = sim::injectFault(createFailureWhileAreaIsWritten());
    EXPECT_EQ(downloadFirmware(older, "new.all", allFile), RM_STATUS_ERROR);
    sim::removeFault(fault);

    // Two functions would normally restart the adapter now: RMDL_Reset(), and bringPortBackIntoService(), because the
    // port has marks that request a restart, and its link is down. Neither function may restart the half-written
    // adapter.
    {
        constexpr uint8_t MARKS = IN_LINK_TEST | RESET_DUE;
        const AdapterLock lock(older->board);
        addCrashRecoveryMarks(older->board, MARKS);
        sim::setLink(older, sim::LinkState::Down);
        sim::resetCallCounts();
        bringPortBackIntoService(older->board, MARKS);
        const RMDL_ResetRequest request{.board = uint32_t(older->board)};
        EXPECT_EQ(RMDL_Reset(&request), RM_STATUS_ERROR_LIBKDL);
        EXPECT_EQ(countResets(older) + sim::callCount(older->board, "SetBrdEnv"), 0u);
        // The port keeps its marks. The failed download has added KERNEL_WRITTEN before it began to write the kernel.
        EXPECT_EQ(readCrashRecoveryMarks(older->board), MARKS | KERNEL_WRITTEN);
    }

    // A file without a kernel does not repair the adapter. The .all file does, because it contains a kernel.
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(PELLIX, Firmware)), RM_STATUS_ERROR);
    EXPECT_EQ(downloadFirmware(older, "new.all", allFile), RM_STATUS_OK);
    EXPECT_EQ(older->firmwareVersion, NEW_RELEASE.version);

    // The successful download has reset the adapter. So the port has no marks any more.
    const AdapterLock lock(older->board);
    EXPECT_EQ(readCrashRecoveryMarks(older->board), 0);
}

TEST_F(Download, HalfWrittenKernelIsReplacedEvenIfTheAdapterRunsTheNewVersion)
{
    // The second download fails when the kernel is half written. So the adapter runs the kernel of the first file, but
    // its flash contains a part of another kernel.
    const std::string allFile = image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE);
    ASSERT_EQ(downloadFirmware(older, "new.all", allFile), RM_STATUS_OK);
    sim::injectFault(createFailureWhileAreaIsWritten());
    ASSERT_EQ(downloadFirmware(older, "next.all", image::createCompleteFirmwareFile(PELLIX, {"3.22a1", "6.14b1"})),
              RM_STATUS_ERROR);
    sim::removeAllFaults();

    // The adapter gets a different board number. The download must still write the kernel of the first file again,
    // although the adapter runs this version.
    const int formerBoard = older->board;
    std::swap(older->board, newer->board);
    initializeLocalAdapters();  // reads the board numbers again
    EXPECT_EQ(downloadFirmware(older, "new.all", allFile), RM_STATUS_OK);
    EXPECT_TRUE(restartPort(older)) << "the flash must contain a complete kernel";

    // Clean up for the next test: the failed download has also set the mark KERNEL_WRITTEN, which belongs to the former
    // board number.
    const AdapterLock lock(formerBoard);
    clearCrashRecoveryMarks(formerBoard, KERNEL_WRITTEN);
}

TEST_F(Download, CompleteAdapterIsNotTreatedAsHalfWritten)
{
    // The download of this program fails if the adapter is half-written, and otherwise succeeds.
    const std::string testProgram = image::createPrgImage({.type = Test, .id = 0x11, .version = "1.10a1"});

    // First, only the newer adapter is half-written. Then the driver restarts, and both adapters exchange their board
    // numbers. The older adapter must not count as half-written now.
    {
        const AdapterLock lock(newer->board);
        beginReplacingFirmwarePart(newer->board, ALL_PARTS);
    }
    std::swap(older->board, newer->board);
    initializeLocalAdapters();  // reads the board numbers again
    EXPECT_EQ(downloadFirmware(older, "test.prg", testProgram), RM_STATUS_OK);

    // The older adapter does not need an SLI-3 overlay: the overlay is neither in its wake-up record nor in its flash.
    WakeupRecord record;
    ASSERT_EQ(ReadWakeupParms(older->board, &record), 0u);
    record.sli3 = {};
    ASSERT_EQ(UpdateAbsWakeupParms(older->board, &record), 0u);
    ASSERT_EQ(DeleteImageType(older->board, PROGRAM_SLI3), 0u);

    // The flash is too small for a new overlay, so the download fails without a change. The adapter must still count as
    // complete.
    older.changeSetting("flash-capacity", "0x1000");
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(PELLIX, Sli3)), RM_STATUS_ERROR);
    older.changeSetting("flash-capacity", "0x400000");
    EXPECT_EQ(downloadFirmware(older, "test.prg", testProgram), RM_STATUS_OK);
    EXPECT_EQ(countResets(older), 2u) << "one reset after each successful download";

    // Clean up for the next test: the newer adapter still counts as half-written. endPart() is the opposite of
    // beginReplacingFirmwarePart().
    const AdapterLock lock(newer->board);
    endPart(newer->board, ALL_PARTS);
}

TEST_F(Download, NoDownloadBeginsAfterTheEndOfTheLibrary)
{
    // This thread holds the port, and a download on another thread waits for it. Then the library ends. The download
    // must give up soon, and not wait until the port is free.
    const auto endLibraryDuringWait = [&] {
        constexpr int ANY_BOARD = -1;
        UncutWork::allowNewUninterruptibleWork();
        sim::resetCallCounts();
        const AdapterLock semaphore(newer->board);
        auto waiting = std::async(std::launch::async, [&] { return downloadFirmware(newer, "new.grp", grp); });
        // The download reads the attributes immediately before it begins to wait.
        while (sim::callCount(ANY_BOARD, "HBA_GetAdapterAttributes") == 0)
            std::this_thread::yield();
        UncutWork::forbidNewWorkAndWaitForRunningWork();  // as the library does when it ends
        EXPECT_EQ(waiting.get(), RM_STATUS_ERROR_HBA_BUSY);
    };
    EXPECT_TRUE(canBeDoneWithin(60s, endLibraryDuringWait));

    // A new download is refused, although the port is free.
    EXPECT_EQ(downloadFirmware(newer, "new.grp", grp), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(countFlashChanges(newer), 0u);
}

TEST_F(Download, SystemLogContainsOldAndNewVersions)
{
    // Each expected line begins with its level in the system log: 6 is information, and 3 is an error.
    const sim::SystemLog log;
    const std::string name = formatWwpn(older), path = folder.path("new.all");

    // A .all file updates firmware and boot code. Each of them has a line.
    ASSERT_EQ(downloadFirmware(older, "new.all", image::createCompleteFirmwareFile(PELLIX, NEW_RELEASE)), RM_STATUS_OK);
    EXPECT_EQ(takeLines(log),
              "6 Adapter " + name + " has been updated from version 2.02a2 to version 3.21a5 using firmware file '" +
                  path + "'. \n" + "6 Adapter " + name +
                  " has been updated from version 5.30a7 to version 6.13b2 using bootcode file '" + path + "'. \n");

    // The download of a .dwc file writes no lines.
    ASSERT_EQ(downloadFirmware(older, "new.dwc", image::createDwcImage(PELLIX, NEW_RELEASE)), RM_STATUS_OK);
    EXPECT_EQ(takeLines(log), "");

    // A download fails, because the file is for another family. The line contains this reason. If the path contains a
    // backslash, the line contains only the part after it.
    ASSERT_EQ(downloadFirmware(older, "a\\b.prg", createPrgImage(CASKEL, BootBios)), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(takeLines(log),
              "3 Attempt to update active bootcode 6.13b2 on adapter " + name +
                  " to new version using bootcode file 'b.prg' failed - error 194. Incompatible Image. .\n");

    // On this adapter, secure firmware is disabled, which the line says. The adapter runs the old firmware until the
    // host is rebooted, but the line already contains the new version.
    const sim::Port& insecure = port(DIREZOV_G6);
    const char* const REBOOT_OF_HOST = "1";
    insecure.changeSetting("activation", REBOOT_OF_HOST);
    ASSERT_EQ(downloadFirmware(insecure, "a\\b.grp", image::createSli4FirmwareImage(DIREZOV_G6, "14.2.1.7")),
              RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(takeLines(log), "6 Adapter " + formatWwpn(insecure) +
                                  " has been updated from version 12.8.351.47 to version 14.2.1.7 using " +
                                  "firmware file 'b.grp'. Secure Firmware is disabled.\n");
}

TEST_F(Download, PortWithoutLinkDoesNotStayInLoopback)
{
    // During a download, a port without a link is in loopback mode, so that it does not search for a link. However the
    // download ends, the port must leave this mode.
    sim::setLink(older, sim::LinkState::Down);

    // The first download fails, because the file is for another family.
    EXPECT_EQ(downloadFirmware(older, "other.prg", createPrgImage(CASKEL, Firmware)), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(older->link, sim::LinkState::Down);

    // The second download writes the file, but cannot reset the adapter.
    sim::injectFault({.call = "KDL_ResetAdapter", .result = KDL_FAILED});
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(PELLIX, Firmware)), RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(older->link, sim::LinkState::Down);

    // The third download succeeds, and resets the adapter. After the reset, the port can have a link again.
    EXPECT_EQ(downloadFirmware(older, "new.prg", createPrgImage(PELLIX, Firmware)), RM_STATUS_OK);
    EXPECT_NE(older->link, sim::LinkState::Loopback);
    EXPECT_EQ(sim::callCount(older->board, "KDL_ConfigLoopback"), 3u) << "each download must use loopback mode";
}
