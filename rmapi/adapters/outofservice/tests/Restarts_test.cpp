// CTest runs this file with: simhost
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

// A firmware download notes each part of the firmware that it begins to replace (beginPart), and that it has written
// completely (endPart). In between, the adapter is half-written: it still runs, but would not start again. So
// approveRestart() must return false for this adapter.

namespace {

// These functions acquire the semaphore of the port for each call, as a download and a restart do.
void beginDownload(const sim::Port& port, uint8_t part = PART_KERNEL)
{
    const AdapterLock lock(port->board);
    beginPart(port->board, part);
}
void finishDownload(const sim::Port& port, uint8_t part = PART_KERNEL)
{
    const AdapterLock lock(port->board);
    endPart(port->board, part);
}
bool canRestart(const sim::Port& port)
{
    const AdapterLock lock(port->board);
    return approveRestart(port->board);
}

// Hides the name of the port for this number of requests to the driver. If times is 0, the name is hidden until
// removeAllFaults() is called.
void hideName(const sim::Port& port, uint32_t times = 0)
{
    sim::injectFault({.board = port->board, .call = "KDL_GetDrvInfo", .times = times, .result = KDL_FAILED});
}

class Restarts : public StartedAdapterTest {
protected:
    // The driver gives each of the two ports the number of the other one.
    void exchangeNumbers()
    {
        std::swap(halfWritten->board, other->board);
        sim::reloadDriver();
    }

    sim::Port& halfWritten = port(PELLIX);  // each test begins a download to this adapter
    sim::Port& other = port(DIREZOV_G6);
};

// A test gives a port another name by inverting this bit of the name.
constexpr uint8_t INVERTED_BIT = 0x40;
}  // namespace

TEST_F(Restarts, DoNotChangeAdapterIfTheyAreRefused)
{
    // During a firmware download, an adapter is half-written: it still runs, but would not start again. Functions that
    // need a restart must not take it out of service, or write anything.
    const int board = halfWritten->board;
    const AdapterLock lock(board);
    beginPart(board, PART_KERNEL);

    // Functions for users
    rm_diag_results results{};
    EXPECT_EQ(Diag_RunPostTest(board, &results), RM_STATUS_ERROR_LIBKDL);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_EQ(ChangeAdapterWWN(board, {}, {}, RIZ_WRITE_WWN_VOLATILE), RM_STATUS_ERROR_LIBKDL);

    // Functions that take the adapter away from the driver. The adapter would restart when the driver got it back.
    EXPECT_NE(ExclusiveAccess(board).enter(), KDL_OK);
    EXPECT_EQ(ExclusiveAccess(board).end(), RM_STATUS_ERROR_LIBKDL);
    EXPECT_NE(AutomaticRestart(board), KDL_OK);
    EXPECT_NE(InitializeDraxil(board), KDL_OK);
    Restart(board);
    setOnline(board);

    // All these functions have only read the name of the port.
    EXPECT_THAT(sim::callsMade(), testing::Each(testing::Field(&sim::Call::name, "KDL_GetDrvInfo")));
    EXPECT_EQ(readPortMarks(board), 0) << "the port must not be marked as out of service";

    // After the download, the adapter can be taken away from the driver, and be returned.
    endPart(board, PART_KERNEL);
    EXPECT_EQ(ExclusiveAccess(board).enter(), KDL_OK);
    EXPECT_EQ(sim::callCount(board, "SetBrdEnv"), 2u);
}

TEST_F(Restarts, AreLoggedWithAdviceIfTheyAreRefused)
{
    constexpr std::pair<uint8_t, const char*> PARTS[] = {
        {PART_KERNEL, "Download the whole firmware to it first."},
        {PART_BOOT_CODE, "Download the whole firmware with its boot code to it first."},
    };
    const int board = halfWritten->board;
    const AdapterLock lock(board);
    const sim::SystemLog log;
    for (const auto& [part, advice] : PARTS) {
        beginPart(board, part);
        EXPECT_FALSE(approveRestart(board));
        endPart(board, part);
        const auto lines = log.take();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_THAT(lines[0].text, testing::EndsWith(advice));
    }
}

TEST_F(Restarts, AreRefusedAfterDriverHasRenumberedHalfWrittenAdapter)
{
    // A download to one adapter has begun. Then the driver exchanges the numbers of the two adapters.
    beginDownload(halfWritten);
    exchangeNumbers();
    startLocalAdapters();

    // The half-written adapter must also be recognized while the driver does not report its name.
    hideName(halfWritten);
    EXPECT_FALSE(canRestart(halfWritten));
    sim::removeAllFaults();
    EXPECT_FALSE(canRestart(halfWritten));
    EXPECT_TRUE(canRestart(other));

    // Both adapters are half-written. The end of the first download must not affect the other adapter.
    beginDownload(other, PART_PROGRAMS);
    finishDownload(halfWritten);
    EXPECT_TRUE(canRestart(halfWritten));
    EXPECT_FALSE(canRestart(other));
    finishDownload(other, PART_PROGRAMS);
}

// Checks that the adapter is recognized if the driver stops or begins to report its name during a download.
static void testDownloadsWithAndWithoutName(const sim::Port& port)
{
    const int board = port->board;
    const AdapterLock lock(board);

    // The driver stops reporting the name in the middle of the download.
    beginPart(board, PART_KERNEL);
    hideName(port);
    EXPECT_FALSE(approveRestart(board));
    endPart(board, PART_KERNEL);

    // The driver does not report the name when the download begins. It reports the name again before the download ends.
    beginPart(board, PART_KERNEL);
    sim::removeAllFaults();
    EXPECT_FALSE(approveRestart(board));
    endPart(board, PART_KERNEL);
    EXPECT_TRUE(approveRestart(board));
}

TEST_F(Restarts, AreRefusedForRenamedAdapterWithoutReplyFromDriver)
{
    uint8_t& lastByteOfName = halfWritten->wwpn[7];
    {
        SCOPED_TRACE("renamed");
        lastByteOfName ^= INVERTED_BIT;
        sim::reloadDriver();
        testDownloadsWithAndWithoutName(halfWritten);
    }

    // Now the kernel does not list the ports in sysfs either. So the library cannot find the PCI function of the port.
    const char *ports = "/sys/class/fc_host", *hidden = "/sys/class/hidden";
    std::filesystem::rename(ports, hidden);
    startLocalAdapters();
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
    // The PCI function identifies the half-written adapter.
    // If the adapter has a new PCI function, its name identifies it.
    const auto rename = [&] {
        renamePort(halfWritten, loadBe<uint64_t>(halfWritten->wwpn) ^ INVERTED_BIT);
        sim::reloadDriver();
    };
    const auto exchangeNames = [&] {
        const uint64_t own = loadBe<uint64_t>(halfWritten->wwpn), others = loadBe<uint64_t>(other->wwpn);
        renamePort(halfWritten, others);
        renamePort(other, own);
        sim::reloadDriver();
    };
    const auto replug = [&] {  // the adapter gets a new PCI function
        replugAdapter(halfWritten);
        sim::reloadDriver();
    };
    // Starts the library again, and returns the adapters that must not restart.
    const auto findRefusedAdapters = [&] {
        startLocalAdapters();
        std::string refused;
        if (!canRestart(halfWritten))
            refused += "half-written";
        if (!canRestart(other))
            refused += "other";
        return refused;
    };
    beginDownload(halfWritten);

    // Two changes before each check
    rename();
    exchangeNumbers();
    EXPECT_EQ(findRefusedAdapters(), "half-written");
    exchangeNumbers();
    replug();
    EXPECT_EQ(findRefusedAdapters(), "half-written");
    exchangeNames();
    exchangeNumbers();
    EXPECT_EQ(findRefusedAdapters(), "half-written");

    // One change before each check
    rename();
    EXPECT_EQ(findRefusedAdapters(), "half-written");
    replug();
    EXPECT_EQ(findRefusedAdapters(), "half-written");
    exchangeNames();
    EXPECT_EQ(findRefusedAdapters(), "half-written");
    replug();
    EXPECT_EQ(findRefusedAdapters(), "half-written");
    exchangeNumbers();
    EXPECT_EQ(findRefusedAdapters(), "half-written");

    // Two changes while the library keeps running
    exchangeNames();
    exchangeNumbers();
    EXPECT_TRUE(canRestart(other));
    EXPECT_FALSE(canRestart(halfWritten));
    finishDownload(halfWritten);
    EXPECT_TRUE(canRestart(halfWritten));
}

TEST_F(Restarts, AreRefusedOnlyForHalfWrittenAdapterIfNamesAreReadLate)
{
    // When a port is acquired, the library reads its name, to find out whether the port still has its number. Here the
    // driver does not report the name at this moment, but a moment later.
    constexpr uint32_t ONE_READ = 2, TWO_READS = 4;  // calls of the driver library: each read makes two attempts

    // After the exchange, the end of a download to the other adapter must not end the download to the half-written one.
    beginDownload(halfWritten);
    exchangeNumbers();
    hideName(halfWritten, ONE_READ);
    hideName(other, ONE_READ);
    EXPECT_FALSE(canRestart(halfWritten));
    finishDownload(other);

    // The ports have their original numbers. This call updates the notes of half-written adapters, whatever it returns.
    // The other adapter must not take over the note.
    exchangeNumbers();
    hideName(other, TWO_READS);
    canRestart(other);
    startLocalAdapters();
    EXPECT_FALSE(canRestart(halfWritten));
    finishDownload(halfWritten);
}

TEST_F(Restarts, AreNotRefusedForPortWhoseNameHasTheSameEnd)
{
    // The note of a half-written adapter contains only the last 3 bytes of its name. The names of these ports differ
    // only in the second byte.
    constexpr uint64_t BIT_IN_SECOND_BYTE = 1ull << 48;
    storeBe(other->wwpn, loadBe<uint64_t>(halfWritten->wwpn) ^ BIT_IN_SECOND_BYTE);
    beginDownload(halfWritten);
    EXPECT_TRUE(canRestart(other));
    finishDownload(other);
    EXPECT_FALSE(canRestart(halfWritten));
    finishDownload(halfWritten);
}
