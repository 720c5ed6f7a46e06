// CTest runs this file on a simulated host: --clock-speed 300
#include <fcntl.h>
#include <sys/mount.h>
#include <unistd.h>
#include <utime.h>

#include <future>

#include "common/locks/Semaphores.h"
#include "rmapi/diag/dumps/DumpFileSet.h"
#include "rmapi/diag/dumps/DumpWriters.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "rmapi/events/tests/PortEventsTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/Sweep.h"

namespace {

// Mounts a small file system on the dump directory.
struct SmallFileSystem {
    explicit SmallFileSystem(const char* size) { EXPECT_EQ(mount("tmpfs", DUMP_PATH_DEFAULT, "tmpfs", 0, size), 0); }
    ~SmallFileSystem() { EXPECT_EQ(umount(DUMP_PATH_DEFAULT), 0); }
};
const std::string LARGE_CONTENT(1 << 20, 'x');  // more than a small file system can store

// A program that is notified of the dumps and temperature events of a port.
class Client {
public:
    explicit Client(sim::Port& port) : m_port(port)
    {
        for (const uint32_t type : {PORT_EVENT_DUMP, PORT_EVENT_TEMPERATURE, PORT_EVENT_RSCN})
            EXPECT_EQ(m_registrations.add(sim::wwpnOf(port), type), RM_STATUS_OK);
    }
    // Returns the texts of all events that have occurred so far, one on each line. To find the last event, the function
    // causes an RSCN event, which arrives after all earlier events.
    std::string receiveTexts()
    {
        sim::notifyChange(m_port, sim::Change::Targets, 1);
        std::string texts;
        for (;;) {
            const std::optional<ReceivedEvent> event = waitForEvent(std::chrono::hours(3));
            if (!event)
                return "no event has arrived";
            if (event->type == PORT_EVENT_RSCN)
                return texts;
            texts += event->getRecord().text + std::string("\n");
        }
    }

private:
    sim::Port& m_port;
    Registrations m_registrations;
};

}  // namespace

class DumpFailures : public DumpTest {
protected:
    // Restores the simulated adapters, and removes all dumps.
    static void reset()
    {
        simulatedAdapters().restoreInitialState();
        clearDumps();
    }
    // Returns whether the content of a .dmp file is complete.
    static bool hasEndMark(const std::string& records) { return records.ends_with(char(SID_END)); }

    static void expectSemaphoreIsFree(const sim::Port& adapter)
    {
        EXPECT_TRUE(AdapterLock(adapter->board)) << "the semaphore must be free";
    }
    // Fills a small file system with as many dumps as allowed, and a file that uses the remaining space. Returns the
    // names of all these files. The oldest dump has the number 0.
    static Names fillWithOlderDumps(const std::string& id, const char* extensionOfData)
    {
        for (time_t number = 0; number < DEFAULT_RETENTION_COUNT; ++number)
            for (const char* extension : {".txt", extensionOfData}) {
                const std::string name = "old_" + id + "_" + std::to_string(number) + extension;
                writeDumpFile(name, "complete");
                const utimbuf times{number, number};
                EXPECT_EQ(utime(getDumpPath(name).c_str(), &times), 0);
            }
        writeDumpFile("others", LARGE_CONTENT);
        return listDumpFiles();
    }

    // Makes the adapter refuse to delete its stored dump.
    static void refuseToDeleteDumps()
    {
        constexpr int COMMON_DELETE_OBJECT = 0x1AE;  // a configuration command
        constexpr uint32_t COMMAND_FAILED = 1, UNKNOWN_REASON = 1;
        sim::injectFault({.command = COMMON_DELETE_OBJECT,
                          .times = sim::ALL_CALLS,
                          .result = KDL_MAILBOX_FAILED,
                          .status = COMMAND_FAILED,
                          .responseStatus = UNKNOWN_REASON});
    }
};

TEST_F(DumpFailures, LeaveOlderAdapterInService)
{
    // Repeats a dump once for each of its driver calls, and lets this call fail. After each dump, the adapter and its
    // FCoE chip must be in service.
    for (const uint16_t deviceId : {PELLIX_ADAPTER, ADAPTER_WITH_FCOE_CHIP}) {
        const sim::Port& adapter = port(deviceId);
        const bool hasChip = deviceId == ADAPTER_WITH_FCOE_CHIP;
        SCOPED_TRACE(hasChip ? "adapter with an FCoE chip" : "Pellix adapter");
        sim::testWithEachCallFailing({
            .prepare = reset,
            .operation = [&] { return generateDump(adapter); },
            .check =
                [&](const sim::Outcome& outcome) {
                    EXPECT_TRUE(isOnline(adapter));
                    expectSemaphoreIsFree(adapter);
                    if (hasChip) {
                        EXPECT_FALSE(sim::getFcoeChip(adapter).isInMaintenance);
                    }
                    if (outcome.status == RM_STATUS_OK) {
                        EXPECT_TRUE(hasEndMark(readSingleDumpFile(".dmp"))) << "a successful dump must be complete";
                    }
                },
            // This saves time: if the dump makes the same call more than eight times, only the first, the middle and
            // the last of these calls fail.
            .maxSimilarCalls = 8,
        });
    }

    // The dump takes the adapter offline, and can then neither bring it online nor reset it. The dump must report this.
    //
    // The dump calls KDL_SetDumpEnv() twice for each of two modes: to read the present mode, and to change it. Then it
    // tries three times to bring the adapter online.
    constexpr uint32_t CALLS_BEFORE_ONLINE = 4, ATTEMPTS_TO_GO_ONLINE = 3;
    const sim::Port& adapter = port(PELLIX_ADAPTER);
    sim::injectFault(
        {.call = "KDL_SetDumpEnv", .skip = CALLS_BEFORE_ONLINE, .times = ATTEMPTS_TO_GO_ONLINE, .result = -1});
    sim::injectFault({.call = "KDL_ResetAdapter", .result = KDL_FAILED});
    EXPECT_EQ(generateDump(adapter), RM_STATUS_ERROR_LIBKDL);
}

TEST_F(DumpFailures, LeaveOlderAdapterOnlineOrReadyForItsDriver)
{
    // Repeats a dump for the driver once for each of its driver calls, and lets this call fail. Afterwards, the adapter
    // must either be online, or ready for its driver: in the state WarmStart, from which the driver restarts it.
    for (const uint16_t deviceId : {OLDER_ADAPTER, PELLIX_ADAPTER}) {
        sim::Port& adapter = port(deviceId);
        const bool isPellix = deviceId == PELLIX_ADAPTER;
        SCOPED_TRACE(isPellix ? "Pellix adapter" : "another older adapter");

        const auto prepareAdapter = [&] {
            reset();
            if (isPellix)  // such an adapter is already offline after a fault
                sim::setAdapterState(adapter, sim::AdapterState::Offline);
        };
        const auto checkOutcome = [&](const sim::Outcome& outcome) {
            const bool isReadyForDriver = sim::getAdapterStateAfterRestart(adapter) == sim::AdapterState::WarmStart;
            // After a failed dump, only a Pellix adapter may be ready for its driver: it reaches this state before the
            // last steps of the dump.
            const bool mayBeReadyForDriver = isPellix || outcome.status == RM_STATUS_OK;
            EXPECT_TRUE(isOnline(adapter) || (isReadyForDriver && mayBeReadyForDriver))
                << "the adapter is neither online nor left to its driver";
            expectSemaphoreIsFree(adapter);
            // A failed dump also leaves a file with an end mark.
            EXPECT_TRUE(hasEndMark(readSingleDumpFile(".dmp")));
        };
        sim::testWithEachCallFailing({
            .prepare = prepareAdapter,
            .operation = [&] { return generateDriverDump(adapter); },
            .check = checkOutcome,
            // This saves time: if the dump makes the same call more than eight times, only the first, the middle and
            // the last of these calls fail.
            .maxSimilarCalls = 8,
            // Mailbox commands do not fail here. LeaveOlderAdapterInService tests such failures.
            .filter =
                [](const sim::Call& call) {
                    const bool isMailboxCommand = call.command >= 0;
                    return !isMailboxCommand;
                },
        });
    }
}

TEST_F(DumpFailures, ResetFcoeChipAfterDumpForDriver)
{
    // The dump switches the FCoE chip to maintenance mode, and saves its logs. After that, the dump fails, because the
    // attributes of the adapter cannot be read.
    const sim::Port& adapter = port(ADAPTER_WITH_FCOE_CHIP);
    sim::injectFault({.call = "HBA_GetAdapterAttributes", .result = HBA_STATUS_ERROR});
    EXPECT_EQ(generateDriverDump(adapter), RM_STATUS_ERROR);

    EXPECT_FALSE(sim::getFcoeChip(adapter).isInMaintenance);
    EXPECT_EQ(sim::getFcoeChip(adapter).resets, 1u);
}

TEST_F(DumpFailures, NeverLoseStoredDump)
{
    constexpr size_t DUMP_SIZE = 4000;
    const sim::Port& adapter = port(NEWER_ADAPTER);

    // The library saves the stored dump, and then deletes it on the adapter. If one of these steps fails, the dump must
    // still exist in at least one place.

    // The simulated firmware fills its first dump with the byte 0xD5. In a complete file, the end mark (82) follows.
    const auto isComplete = [](const std::string& name) {
        return readDumpFile(name).ends_with(std::string("\xD5\xD5\xD5\xD5\x82\0\0\0", 8));
    };
    const auto prepareAdapter = [&] {
        reset();
        crashFirmware(adapter, DUMP_SIZE);
    };
    const auto checkOutcome = [&](const sim::Outcome& outcome) {
        const bool hasFailed = outcome.status != RM_STATUS_OK;
        const bool isSaved = std::ranges::any_of(listDumpFiles(".bin"), isComplete);
        if (hasFailed) {
            EXPECT_TRUE(isSaved || hasWaitingDump(adapter)) << "the dump must be in a file or still on the adapter";
        } else {
            EXPECT_TRUE(isSaved);
            EXPECT_FALSE(hasWaitingDump(adapter)) << "a saved dump must be deleted on the adapter";
        }
        EXPECT_TRUE(AllPortsLock(wwpnOf(adapter))) << "the semaphores must be free";
    };
    for (const auto operation : {generateDump, generateDriverDump}) {
        SCOPED_TRACE(operation == generateDump ? "requested by a user" : "requested by the driver");
        sim::testWithEachCallFailing({
            .prepare = prepareAdapter,
            .operation = [&] { return operation(adapter); },
            .check = checkOutcome,
            // This saves time: if the dump makes the same call more than four times, only the first, the middle and the
            // last of these calls fail.
            .maxSimilarCalls = 4,
        });
    }
}

TEST_F(DumpFailures, SaveDumpOnlyOnceIfItCannotBeDeleted)
{
    constexpr size_t DUMP_SIZE = 4000;
    const sim::Port& adapter = port(NEWER_ADAPTER);

    // The driver library confirms the request for a dump, but the firmware creates none.
    sim::injectFault({.call = "KDL_SetDumpEnv", .result = KDL_ENV_FIRMWARE_DUMP});
    EXPECT_EQ(generateDump(adapter), RM_STATUS_ERROR_DUMP_FAILED);
    EXPECT_EQ(listExtensions(), ".txt");

    // The adapter refuses to delete its stored dump, and still reports it like a new dump. The library must not save it
    // again and again.
    crashFirmware(adapter, DUMP_SIZE);
    refuseToDeleteDumps();
    for (const auto operation : {generateDump, generateDriverDump}) {
        SCOPED_TRACE(operation == generateDump ? "requested by a user" : "requested by the driver");
        clearDumps();
        EXPECT_NE(operation(adapter), RM_STATUS_OK);
        EXPECT_EQ(listExtensions(), ".bin.txt");
    }
}

TEST_F(DumpFailures, RemoveOnlyOneOlderDumpWhileFileSystemIsFull)
{
    // A new dump replaces the oldest dump. But if the new dump cannot be written, the next attempts must not remove
    // further dumps. Dumps are requested in three ways: as a user, as the driver, and by an event of the driver.
    constexpr int ATTEMPTS = 4;  // for each way
    constexpr size_t DUMP_SIZE = 100'000;
    for (const uint16_t deviceId : {NEWER_ADAPTER, PELLIX_ADAPTER}) {
        const bool isNewer = deviceId == NEWER_ADAPTER;
        SCOPED_TRACE(isNewer ? "newer adapter" : "Pellix adapter");
        sim::Port& adapter = port(deviceId);
        const std::string id = isNewer ? adapter->serialNumber : formatPortDumpId(wwpnOf(adapter));

        // There are as many older dumps as allowed, and no space for a new dump. The oldest dump has the number 0.
        const SmallFileSystem fileSystem("size=256k");
        Names filesWithoutOldest = fillWithOlderDumps(id, isNewer ? ".bin" : ".dmp");
        std::erase_if(filesWithoutOldest,
                      [&](const std::string& name) { return name.starts_with("old_" + id + "_0."); });
        // The firmware of a newer adapter creates no dump for the driver. So it must have stored a dump before the
        // driver requests one.
        if (isNewer)
            crashFirmware(adapter, DUMP_SIZE);

        // Failed dumps must not remove more than the oldest dump, and clients must not be notified of them.
        Client client(adapter);
        for (int i = 0; i < ATTEMPTS; ++i) {
            EXPECT_EQ(generateDump(adapter), RM_STATUS_ERROR_WRITING_FILE);
            EXPECT_TRUE(isOnline(adapter));
            EXPECT_EQ(generateDriverDump(adapter), RM_STATUS_ERROR_WRITING_FILE);
        }
        for (int i = 0; i < ATTEMPTS; ++i)
            sim::notifyChange(adapter, sim::Change::Dump);
        EXPECT_EQ(client.receiveTexts(), "");
        EXPECT_EQ(listDumpFiles(), filesWithoutOldest);
        if (isNewer) {
            EXPECT_TRUE(hasWaitingDump(adapter)) << "the adapter must keep the dump that was not saved";
        }

        // The adapter gets too hot while the file system is full again. The library must report this event, although it
        // cannot save a text about it. No further dump must be removed.
        writeDumpFile("more", LARGE_CONTENT);  // fills the space that the removed dump has left
        sim::notifyChange(adapter, sim::Change::Temperature, uint32_t(sim::TemperatureEvent::Critical));
        EXPECT_EQ(client.receiveTexts(), "CRITICAL temperature event\n");
        const size_t dumps = listDumpFiles(".txt").size();  // each dump has one text
        EXPECT_EQ(dumps, DEFAULT_RETENTION_COUNT - 1);
    }
}

TEST_F(DumpFailures, ClientIsNotifiedIfAtLeastOneDumpIsComplete)
{
    // After a dump for the driver, the library notifies its clients. But it does so only if they can find a complete
    // dump, which consists of an image and a text.
    const std::string notification =
        std::string("Driver Initiated dump has been collected at ") + DUMP_PATH_DEFAULT + "\n";
    const struct {
        const char* situation;
        const char* fileSystemSize;     // an option of mount()
        std::vector<size_t> dumpSizes;  // the sizes of the dumps that the adapter stores, in bytes
        bool canDeleteDumps;
        std::string expectedText, expectedFiles;
        bool isDumpLeftOnAdapter;
    } rows[] = {
        {.situation = "the dump is saved, but the adapter does not delete its own copy",
         .fileSystemSize = "size=256k",
         .dumpSizes = {4000},
         .canDeleteDumps = false,
         .expectedText = notification,
         .expectedFiles = ".bin.txt",
         .isDumpLeftOnAdapter = true},
        {.situation = "the file system has space only for the first dump",
         .fileSystemSize = "size=64k",
         .dumpSizes = {4000, 100'000},
         .canDeleteDumps = true,
         .expectedText = notification,
         .expectedFiles = ".bin.txt",
         .isDumpLeftOnAdapter = true},
        // There is no complete dump. But the image is kept, because the adapter has already deleted its copy.
        {.situation = "the file system has space for the image, but not for the text",
         .fileSystemSize = "size=16k",
         .dumpSizes = {15'000},
         .canDeleteDumps = true,
         .expectedText = "",
         .expectedFiles = ".bin",
         .isDumpLeftOnAdapter = false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);
        simulatedAdapters().restoreInitialState();
        sim::Port& adapter = port(NEWER_ADAPTER);
        const SmallFileSystem fileSystem(row.fileSystemSize);
        for (const size_t size : row.dumpSizes)
            crashFirmware(adapter, size);
        if (!row.canDeleteDumps)
            refuseToDeleteDumps();

        Client client(adapter);
        sim::notifyChange(adapter, sim::Change::Dump);
        EXPECT_EQ(client.receiveTexts(), row.expectedText);
        EXPECT_EQ(listExtensions(), row.expectedFiles);
        EXPECT_EQ(hasWaitingDump(adapter), row.isDumpLeftOnAdapter);
        sim::removeAllFaults();
    }
}

TEST_F(DumpFailures, ClientIsNotNotifiedWhileProcessExits)
{
    constexpr size_t DUMP_SIZE = 4000;
    sim::Port& adapter = port(NEWER_ADAPTER);
    crashFirmware(adapter, DUMP_SIZE);
    Client client(adapter);

    // The process is exiting, and the driver reports that a dump is due. The library still saves the dump, but no
    // longer calls the callback of the client.
    UncutWork::forbidNewUninterruptibleWork();  // as the library does when the process exits
    sim::notifyChange(adapter, sim::Change::Dump);
    EXPECT_EQ(client.receiveTexts(), "");
    EXPECT_EQ(listExtensions(), ".bin.txt");
    UncutWork::allowNewUninterruptibleWork();
}

TEST_F(DumpFailures, ImageIsRemovedIfTextIsIncomplete)
{
    DumpFileSet files(NEWER_ADAPTER);
    ASSERT_EQ(files.create("S1"), RM_STATUS_OK);

    // From now on, each write to the text file fails, as on a full disk. The image can be written, but
    // flushImageToDisk() also reports a failure of the text.
    const Descriptor fullDevice(open("/dev/full", O_WRONLY));
    ASSERT_GE(dup2(fullDevice.get(), fileno(files.text)), 0);
    EXPECT_EQ(Dump_WritePureStringToTxtFileNoLegend(files.text, "information"), RM_STATUS_ERROR_WRITING_FILE);
    fputs("image", files.image);
    EXPECT_EQ(files.flushImageToDisk(), RM_STATUS_ERROR_WRITING_FILE);

    EXPECT_EQ(files.closeAndRemoveIncompleteFiles(), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(listExtensions(), "") << "both files must be removed";
}

TEST_F(DumpFailures, BusyAdapterStaysInService)
{
    // The semaphore of the port is in use, so both kinds of dumps must fail after ten minutes. The clock of this host
    // runs 300 times faster.
    const std::string emptyRecords("\x80\0\0\0\x82", 5);  // only the marks at the start and at the end
    const sim::Port& adapter = port(OLDER_ADAPTER);
    const AdapterLock semaphore(adapter->board);

    // The dump for a user leaves no files.
    EXPECT_EQ(generateDump(adapter), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(listExtensions(), "");

    // The dump for the driver leaves a file without records.
    EXPECT_EQ(generateDriverDump(adapter), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(readSingleDumpFile(".dmp"), emptyRecords);
    EXPECT_EQ(sim::callCount(adapter->board, "KDL_SetDumpEnv"), 0u) << "the adapter must not be taken out of service";
}

TEST_F(DumpFailures, DumpWaitsWhileOtherProcessUsesPort)
{
    // A dump on another thread is about to read the attributes of the adapter.
    constexpr char READ_ATTRIBUTES[] = "HBA_GetAdapterAttributes";
    const sim::Port& adapter = port(OLDER_ADAPTER);
    sim::HeldCall firstRead({.call = READ_ATTRIBUTES});
    std::future<RM_STATUS> dumpStatus = std::async(std::launch::async, [&] { return generateDriverDump(adapter); });
    firstRead.waitUntilCallIsMade();

    // Now this thread acquires the semaphore, as another process could do. So the dump cannot read the attributes, and
    // tries it a second time.
    std::optional<AdapterLock> otherProcess(adapter->board);
    sim::HeldCall secondRead({.call = READ_ATTRIBUTES});
    firstRead.release();
    secondRead.waitUntilCallIsMade();

    // The semaphore is released during the second attempt. The dump must succeed.
    otherProcess.reset();
    secondRead.release();
    EXPECT_EQ(dumpStatus.get(), RM_STATUS_OK);
}
