// run: simhost
// run: threads
#include "common/locks/SemaphoresMarks.h"

#include <vector>

#include "common/Files.h"
#include "common/locks/tests/SemaphoresFixture.h"

namespace {

class SemaphoresMarks : public SemaphoresFixture {
protected:
    SemaphoresMarks()
    {
        foundMarks.clear();
        setPortRestorer([](int board, uint8_t marks) { foundMarks.emplace_back(board, marks); });
    }
    ~SemaphoresMarks() override { setPortRestorer(nullptr); }

    // The board numbers and the marks with which the restorer was called
    using FoundMarks = std::vector<std::pair<int, int>>;
    static inline FoundMarks foundMarks;
};

}  // namespace

TEST_F(SemaphoresMarks, RemainUntilTheyAreCleared)
{
    // Marks can be read and written only while the port is held.
    addPortMarks(0, IN_LOOPBACK);
    EXPECT_EQ(readPortMarks(0), std::nullopt) << "nobody holds the port";
    {
        const AdapterLock lock(0);
        EXPECT_EQ(readPortMarks(0), 0);
        addPortMarks(0, IN_LOOPBACK);
    }
    // Another process finds the mark, adds another one, and is killed.
    OtherProcess([] {
        const bool isHeld = acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
        addPortMarks(0, RESET_DUE);
        return isHeld && foundMarks == FoundMarks{{0, IN_LOOPBACK}};
    }).kill();
    {
        const AdapterLock lock(0);
        EXPECT_EQ(readPortMarks(0), IN_LOOPBACK | RESET_DUE);
        clearPortMarks(0, IN_LOOPBACK);
    }
    // The restorer clears the remaining mark.
    setPortRestorer([](int board, uint8_t marks) { clearPortMarks(board, marks); });
    const AdapterLock lock(0);
    EXPECT_EQ(readPortMarks(0), 0);
    EXPECT_EQ(foundMarks, (FoundMarks{{0, IN_LOOPBACK | RESET_DUE}}));
}

// Older versions of the library clear the second byte of a slot.
TEST_F(SemaphoresMarks, AreStoredInTheThirdByteOfTheSlot)
{
    {
        const AdapterLock lock(2);
        addPortMarks(2, IN_LINK_TEST);
    }
    std::string file;
    ASSERT_TRUE(readWholeFile("/dev/shm/RizHbaSem_holders", file, 1 << 20));
    constexpr size_t SLOT_SIZE = 12;
    EXPECT_EQ(file.substr(2 * SLOT_SIZE, 3), std::string({0, 0, IN_LINK_TEST}));
    const AdapterLock lock(2);
    clearPortMarks(2, IN_LINK_TEST);
}

TEST_F(SemaphoresMarks, PortsOfAnAdapterAreAcquiredInTheOrderOfBoardNumbers)
{
    const auto changeBothPorts = [](void (*change)(int, uint8_t)) {
        const AllPortsLock lock(PORTS[0].name);
        change(1, KERNEL_WRITTEN);
        change(2, KERNEL_WRITTEN);
    };
    changeBothPorts(addPortMarks);
    changeBothPorts(clearPortMarks);
    EXPECT_EQ(foundMarks, (FoundMarks{{1, KERNEL_WRITTEN}, {2, KERNEL_WRITTEN}})) << "the table has another order";
}
