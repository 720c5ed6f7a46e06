// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include "common/locks/SemaphoresMarks.h"

#include <vector>

#include "common/Files.h"
#include "common/locks/tests/SemaphoresFixture.h"

namespace {

// When a process acquires a port that has marks, the library calls a function that must repair the port. The function
// of this fixture only records its calls.
class SemaphoresMarks : public SemaphoresFixture {
protected:
    SemaphoresMarks()
    {
        foundMarks.clear();
        // The library calls this function when a thread acquires a port that has marks.
        setPortRecoveryFunction([](int board, uint8_t marks) { foundMarks.emplace_back(board, marks); });
    }
    ~SemaphoresMarks() override { setPortRecoveryFunction(nullptr); }

    // The board number and the marks of each call of the recovery function
    using FoundMarks = std::vector<std::pair<int, int>>;
    static inline FoundMarks foundMarks;
};

}  // namespace

TEST_F(SemaphoresMarks, RemainUntilTheyAreCleared)
{
    // When a process acquires a port that has marks, the library calls a function of the fixture, which adds the port
    // and its marks to foundMarks.

    // While nobody holds the port, its marks can be neither written nor read.
    addCrashRecoveryMarks(PORT_0.board, IN_LOOPBACK);
    EXPECT_EQ(readCrashRecoveryMarks(PORT_0.board), std::nullopt);

    // The holder of the port sets a mark. Before that, the port has none.
    {
        const AdapterLock lock(PORT_0.board);
        EXPECT_EQ(readCrashRecoveryMarks(PORT_0.board), 0);
        addCrashRecoveryMarks(PORT_0.board, IN_LOOPBACK);
    }

    // Another process finds the mark, adds another one, and is killed.
    OtherProcess([] {
        const bool isHeld = acquire(PORT_0);
        addCrashRecoveryMarks(PORT_0.board, RESET_DUE);
        return isHeld && foundMarks == FoundMarks{{PORT_0.board, IN_LOOPBACK}};
    }).kill();

    // The next holder finds both marks, and clears the first one.
    {
        const AdapterLock lock(PORT_0.board);
        EXPECT_EQ(readCrashRecoveryMarks(PORT_0.board), IN_LOOPBACK | RESET_DUE);
        clearCrashRecoveryMarks(PORT_0.board, IN_LOOPBACK);
    }
    EXPECT_EQ(foundMarks, (FoundMarks{{PORT_0.board, IN_LOOPBACK | RESET_DUE}}));

    // From now on, the recovery function clears all marks. So the remaining mark is cleared before this process can use
    // the port.
    setPortRecoveryFunction([](int board, uint8_t marks) { clearCrashRecoveryMarks(board, marks); });
    const AdapterLock lock(PORT_0.board);
    EXPECT_EQ(readCrashRecoveryMarks(PORT_0.board), 0);
}

TEST_F(SemaphoresMarks, AreStoredInTheThirdByteOfTheSlot)
{
    {
        const AdapterLock lock(PORT_2.board);
        addCrashRecoveryMarks(PORT_2.board, IN_LINK_TEST);
    }

    // The port holders' file has a slot for each board number. Older versions of the library clear the second byte of a
    // slot, so the marks must not be there.
    constexpr size_t SLOT_SIZE = 12, MARKS_OFFSET = 2, SIZE_LIMIT = 1 << 20;
    std::string file;
    ASSERT_TRUE(readWholeFile("/dev/shm/RizHbaSem_holders", file, SIZE_LIMIT));
    const std::string slot = file.substr(PORT_2.board * SLOT_SIZE, SLOT_SIZE);
    EXPECT_EQ(slot[0], 0);
    EXPECT_EQ(slot[1], 0);
    EXPECT_EQ(slot[MARKS_OFFSET], IN_LINK_TEST);

    const AdapterLock lock(PORT_2.board);
    clearCrashRecoveryMarks(PORT_2.board, IN_LINK_TEST);
}

TEST_F(SemaphoresMarks, PortsOfAnAdapterAreAcquiredInTheOrderOfBoardNumbers)
{
    // When a port with a mark is acquired, the library calls a function of the fixture, which adds the port to
    // foundMarks. So this list shows the order.

    // PORT_1 and PORT_2 belong to the same adapter. Add a mark to both ports.
    {
        const AllPortsLock lock(PORT_2.name);
        addCrashRecoveryMarks(PORT_1.board, KERNEL_WRITTEN);
        addCrashRecoveryMarks(PORT_2.board, KERNEL_WRITTEN);
    }

    // Acquire both ports again. The library must acquire them in the order of their board numbers, although the fixture
    // has passed PORT_2 to the library as the first port.
    {
        const AllPortsLock lock(PORT_2.name);
        clearCrashRecoveryMarks(PORT_1.board, KERNEL_WRITTEN);
        clearCrashRecoveryMarks(PORT_2.board, KERNEL_WRITTEN);
    }
    EXPECT_EQ(foundMarks, (FoundMarks{{PORT_1.board, KERNEL_WRITTEN}, {PORT_2.board, KERNEL_WRITTEN}}));
}

TEST_F(SemaphoresMarks, MaintenanceOfTheChipMarksAllPortsOfOneAdapter)
{
    // All ports have the same serial number, but PORT_0 belongs to an adapter in another slot.
    SemaphorePort otherAdapter = PORT_0;
    otherAdapter.serialNumber = PORT_1.serialNumber;
    otherAdapter.pciLocation = PORT_1.pciLocation + 1;
    const SemaphorePort ports[] = {otherAdapter, PORT_1, PORT_2};
    ASSERT_EQ(openSemaphoresOfPorts(ports), RM_STATUS_OK);
    const auto readMarks = [] {
        return std::vector{readCrashRecoveryMarks(0), readCrashRecoveryMarks(1), readCrashRecoveryMarks(2)};
    };
    using Marks = std::vector<std::optional<uint8_t>>;

    const AllPortsLock lock(PORT_1.name);
    addCrashRecoveryMarks(PORT_1.board, IN_CHIP_MAINTENANCE | IN_LOOPBACK);
    EXPECT_EQ(readMarks(), (Marks{0, IN_CHIP_MAINTENANCE | IN_LOOPBACK, IN_CHIP_MAINTENANCE}));

    // The end of maintenance mode on one adapter must not remove the mark of the other adapter.
    addCrashRecoveryMarks(PORT_0.board, IN_CHIP_MAINTENANCE);
    clearCrashRecoveryMarks(PORT_2.board, IN_CHIP_MAINTENANCE);
    EXPECT_EQ(readMarks(), (Marks{IN_CHIP_MAINTENANCE, IN_LOOPBACK, 0}));
    clearCrashRecoveryMarks(PORT_0.board, IN_CHIP_MAINTENANCE);
    clearCrashRecoveryMarks(PORT_1.board, IN_LOOPBACK);
}
