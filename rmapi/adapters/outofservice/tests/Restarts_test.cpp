// CTest runs this file on a simulated host.
#include "rmapi/adapters/outofservice/Restarts.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <utility>

#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/diag/Runs.h"
#include "simulation/adapters/CallJournal.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/AdapterChanges.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/SystemLog.h"

// Between the calls of beginReplacingFirmwarePart() and endPart(), the firmware is half-written: the adapter still
// runs, but would not start again. So canRestartOrLogReason() must return false.

namespace {

// Marks a part of the firmware as half-written. Acquires the semaphore of the port only for this call, like the next
// two functions.
void beginDownload(const sim::Port& port, uint8_t part = PART_KERNEL)
{
    const AdapterLock lock(port->board);
    beginReplacingFirmwarePart(port->board, part);
}
void finishDownload(const sim::Port& port, uint8_t part = PART_KERNEL)
{
    const AdapterLock lock(port->board);
    endPart(port->board, part);
}
bool canRestart(const sim::Port& port)
{
    const AdapterLock lock(port->board);
    return canRestartOrLogReason(port->board);
}

// Hides the name of the port for this number of requests to the driver. If times is 0, the name is hidden until
// removeAllFaults() is called.
void hideName(const sim::Port& port, uint32_t times = 0)
{
    sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = times, .result = KDL_FAILED});
}

class Restarts : public StartedAdapterTest {
protected:
    // Makes the driver exchange the board numbers of the two ports.
    void exchangeBoardNumbers()
    {
        std::swap(halfWritten->board, other->board);
        sim::reloadDriver();
    }

    sim::Port& halfWritten = port(PELLIX);  // each test begins a download to this adapter
    sim::Port& other = port(DIREZOV_G6);
};

// Tests change the name of a port by inverting this bit in the last byte of the name.
constexpr uint8_t INVERTED_BIT = 0x40;
}  // namespace

TEST_F(Restarts, DoNotChangeAdapterIfTheyAreRefused)
{
    // The firmware of this adapter is half-written. Functions that need a restart must fail before they take the
    // adapter out of service or write anything.
    const int board = halfWritten->board;
    const AdapterLock lock(board);
    beginReplacingFirmwarePart(board, PART_KERNEL);

    // The self test and a change of the name need a restart.
    rm_diag_results results{};
    EXPECT_EQ(Diag_RunPostTest(board, &results), RM_STATUS_ERROR_LIBKDL);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_EQ(ChangeAdapterWWN(board, {}, {}, RIZ_WRITE_WWN_VOLATILE), RM_STATUS_ERROR_LIBKDL);

    // These functions take the adapter away from the driver, or return it to the driver. An adapter restarts when it is
    // returned.
    EXPECT_NE(ExclusiveAccess(board).enter(), KDL_OK);
    EXPECT_EQ(ExclusiveAccess(board).end(), RM_STATUS_ERROR_LIBKDL);
    EXPECT_NE(AutomaticRestart(board), KDL_OK);
    EXPECT_NE(InitializeDraxil(board), KDL_OK);
    Restart(board);
    setOnline(board);

    // The functions that were refused have only read the name of the port.
    EXPECT_THAT(sim::listRecordedCalls(), testing::Each(testing::Field(&sim::Call::name, "KDL_GetDrvInfo")));
    EXPECT_EQ(readCrashRecoveryMarks(board), 0) << "the port must not be marked as out of service";

    // After the download, a restart is allowed. ExclusiveAccess calls SetBrdEnv() twice: to take the adapter away from
    // the driver, and to return the adapter when the object is destroyed.
    endPart(board, PART_KERNEL);
    EXPECT_EQ(ExclusiveAccess(board).enter(), KDL_OK);
    EXPECT_EQ(sim::callCount(board, "SetBrdEnv"), 2u);
}

TEST_F(Restarts, AreLoggedWithAdviceIfTheyAreRefused)
{
    // If a restart is refused, the system log says which firmware the user must download. This depends on the part that
    // was not written completely.
    constexpr std::pair<uint8_t, const char*> PARTS[] = {
        {PART_KERNEL, "Download the whole firmware to it first."},
        {PART_BOOT_CODE, "Download the whole firmware with its boot code to it first."},
    };
    const int board = halfWritten->board;
    const AdapterLock lock(board);
    const sim::SystemLog log;
    for (const auto& [part, advice] : PARTS) {
        SCOPED_TRACE(advice);
        beginReplacingFirmwarePart(board, part);
        EXPECT_FALSE(canRestartOrLogReason(board));
        endPart(board, part);
        const auto lines = log.take();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_THAT(lines[0].text, testing::EndsWith(advice));
    }
}

TEST_F(Restarts, AreRefusedAfterDriverHasRenumberedHalfWrittenAdapter)
{
    // A firmware download to one adapter has begun, so this adapter is half-written and must not restart. Then the
    // driver exchanges the numbers of the two adapters.
    beginDownload(halfWritten);
    exchangeBoardNumbers();
    initializeLocalAdapters();

    // The half-written adapter must be recognized, whether the driver reports its name or not.
    hideName(halfWritten);
    EXPECT_FALSE(canRestart(halfWritten));
    sim::removeAllFaults();
    EXPECT_FALSE(canRestart(halfWritten));
    EXPECT_TRUE(canRestart(other));

    // A download to the other adapter begins, too. It replaces the programs, and not the kernel like the first
    // download. Then the first download ends. Only the first adapter may restart.
    beginDownload(other, PART_PROGRAMS);
    finishDownload(halfWritten);
    EXPECT_TRUE(canRestart(halfWritten));
    EXPECT_FALSE(canRestart(other));
    finishDownload(other, PART_PROGRAMS);
}

// Begins two downloads. During both, canRestartOrLogReason() must return false, even if the driver
// stops or begins to report the name of the port.
static void testDownloadsWithAndWithoutName(const sim::Port& port)
{
    const int board = port->board;
    const AdapterLock lock(board);

    // The driver stops reporting the name in the middle of the download.
    beginReplacingFirmwarePart(board, PART_KERNEL);
    hideName(port);
    EXPECT_FALSE(canRestartOrLogReason(board));
    endPart(board, PART_KERNEL);

    // The driver does not report the name when the download begins. It reports the name again before the download ends.
    beginReplacingFirmwarePart(board, PART_KERNEL);
    sim::removeAllFaults();
    EXPECT_FALSE(canRestartOrLogReason(board));
    endPart(board, PART_KERNEL);
    EXPECT_TRUE(canRestartOrLogReason(board));
}

TEST_F(Restarts, AreRefusedForRenamedAdapterWithoutReplyFromDriver)
{
    // The adapter gets a new name before a firmware download begins. It must not restart before the download ends, even
    // while the driver does not report its name.
    uint8_t& lastByteOfName = halfWritten->wwpn[7];
    {
        SCOPED_TRACE("renamed");
        lastByteOfName ^= INVERTED_BIT;
        sim::reloadDriver();
        testDownloadsWithAndWithoutName(halfWritten);
    }

    // The adapter gets another new name. This time, the sysfs of the simulated host does not contain the ports, so the
    // library cannot find the PCI function of the adapter.
    const char *ports = "/sys/class/fc_host", *hidden = "/sys/class/hidden";
    std::filesystem::rename(ports, hidden);
    initializeLocalAdapters();
    {
        SCOPED_TRACE("renamed while sysfs has no ports");
        lastByteOfName ^= INVERTED_BIT;
        // The library checks the port again only if the number of device events has changed.
        std::ofstream(sim::DEVICE_EVENT_COUNT_FILE) << "1000000\n";
        testDownloadsWithAndWithoutName(halfWritten);
    }
    std::filesystem::rename(hidden, ports);
}

TEST_F(Restarts, AreRefusedAfterAdapterHasChangedTwice)
{
    // The library recognizes a half-written adapter by its PCI function or by its name, and not by its board number. If
    // only one of them has changed, the library stores the new value. So only the changes since the previous check
    // matter.
    const auto rename = [&] {  // gives the adapter a name that differs from the old name in one bit
        changeWwpnInFlash(halfWritten, loadBe<uint64_t>(halfWritten->wwpn) ^ INVERTED_BIT);
        sim::reloadDriver();
    };
    const auto exchangeNames = [&] {
        const uint64_t own = loadBe<uint64_t>(halfWritten->wwpn), others = loadBe<uint64_t>(other->wwpn);
        changeWwpnInFlash(halfWritten, others);
        changeWwpnInFlash(other, own);
        sim::reloadDriver();
    };
    const auto changePciFunction = [&] {
        replugAdapter(halfWritten);  // removes the adapter, and inserts it again
        sim::reloadDriver();
    };
    // Starts the library again, and returns the adapters that must not restart.
    const auto findRefusedAdapters = [&] {
        initializeLocalAdapters();
        std::string refused;
        if (!canRestart(halfWritten))
            refused += "half-written";
        if (!canRestart(other))
            refused += "other";
        return refused;
    };
    beginDownload(halfWritten);

    // Before each check, the board number of the half-written adapter changes, and also its name or its PCI function.
    rename();
    exchangeBoardNumbers();
    EXPECT_EQ(findRefusedAdapters(), "half-written") << "must be recognized by its PCI function";
    exchangeBoardNumbers();
    changePciFunction();
    EXPECT_EQ(findRefusedAdapters(), "half-written") << "must be recognized by its name";
    exchangeNames();
    exchangeBoardNumbers();
    EXPECT_EQ(findRefusedAdapters(), "half-written") << "must be recognized by its PCI function";

    // Now the board number does not change.
    rename();
    EXPECT_EQ(findRefusedAdapters(), "half-written") << "must be recognized by its PCI function";
    changePciFunction();
    EXPECT_EQ(findRefusedAdapters(), "half-written") << "must be recognized by its name";
    exchangeNames();
    EXPECT_EQ(findRefusedAdapters(), "half-written") << "must be recognized by its PCI function";
    changePciFunction();
    EXPECT_EQ(findRefusedAdapters(), "half-written") << "must be recognized by its name";

    // Only the board number changes.
    exchangeBoardNumbers();
    EXPECT_EQ(findRefusedAdapters(), "half-written") << "its name and its PCI function have not changed";

    // The two adapters exchange their names and their board numbers, and the library is not started again.
    exchangeNames();
    exchangeBoardNumbers();
    EXPECT_TRUE(canRestart(other));
    EXPECT_FALSE(canRestart(halfWritten));
    finishDownload(halfWritten);
    EXPECT_TRUE(canRestart(halfWritten));
}

TEST_F(Restarts, AreRefusedOnlyForHalfWrittenAdapterIfNamesAreReadLate)
{
    // The library reads the name of a port each time that it acquires the port, because the board numbers can change.
    // Here the driver reports the name only after the acquisition.
    constexpr uint32_t ONE_READ = 2, TWO_READS = 4;  // calls of the driver library: each read makes two attempts

    // A download to the adapter halfWritten begins, and then the driver exchanges the board numbers. So the other
    // adapter now has the number under which the library has stored the mark "half-written".
    beginDownload(halfWritten);
    exchangeBoardNumbers();
    hideName(halfWritten, ONE_READ);
    hideName(other, ONE_READ);
    EXPECT_FALSE(canRestart(halfWritten));

    // The mark is now stored under the number of the other adapter. finishDownload() must not remove it. The last check
    // of this test shows whether the mark still exists.
    finishDownload(other);

    // Now both adapters have their original numbers again. canRestart() stores the current name of a half-written
    // adapter. It must not store the name of the other adapter.
    exchangeBoardNumbers();
    hideName(other, TWO_READS);
    canRestart(other);  // without the name, both results are allowed
    initializeLocalAdapters();
    EXPECT_FALSE(canRestart(halfWritten));
    finishDownload(halfWritten);
}

TEST_F(Restarts, AreNotRefusedForPortWhoseNameHasTheSameEnd)
{
    // The library stores only the last 3 bytes of a half-written adapter's name. These two names differ only in the
    // second byte.
    constexpr uint64_t BIT_IN_SECOND_BYTE = 1ull << 48;
    storeBe(other->wwpn, loadBe<uint64_t>(halfWritten->wwpn) ^ BIT_IN_SECOND_BYTE);
    beginDownload(halfWritten);
    EXPECT_TRUE(canRestart(other));

    // No download to the other adapter has begun. So finishDownload() must change nothing. If the library confused the
    // two adapters, the half-written adapter would count as complete now.
    finishDownload(other);
    EXPECT_FALSE(canRestart(halfWritten));
    finishDownload(halfWritten);
}
