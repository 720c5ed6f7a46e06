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
        found.clear();
        setPortRestorer([](int board, uint8_t marks) { found.emplace_back(board, marks); });
    }
    ~SemaphoresMarks() override { setPortRestorer(nullptr); }

    // What the restorer was called with.
    static inline std::vector<std::pair<int, int>> found;
    using Found = std::vector<std::pair<int, int>>;
};

}  // namespace

TEST_F(SemaphoresMarks, LastUntilTheyAreCleared)
{
    addPortMarks(0, IN_LOOPBACK);
    EXPECT_EQ(readPortMarks(0), std::nullopt) << "nobody holds it";
    {
        const AdapterLock lock(0);
        EXPECT_EQ(readPortMarks(0), 0);
        addPortMarks(0, IN_LOOPBACK);
    }
    OtherProcess([] {
        const bool isHeld = acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
        addPortMarks(0, RESET_DUE);
        return isHeld && found == Found{{0, IN_LOOPBACK}};
    }).kill();
    {
        const AdapterLock lock(0);
        EXPECT_EQ(readPortMarks(0), IN_LOOPBACK | RESET_DUE);
        clearPortMarks(0, IN_LOOPBACK);
    }
    setPortRestorer([](int board, uint8_t marks) { clearPortMarks(board, marks); });
    const AdapterLock lock(0);
    EXPECT_EQ(readPortMarks(0), 0);
    EXPECT_EQ(found, (Found{{0, IN_LOOPBACK | RESET_DUE}}));
}

TEST_F(SemaphoresMarks, StandWhereNoFormerVersionClearsThem)
{
    {
        const AdapterLock lock(2);
        addPortMarks(2, IN_LINK_TEST);
    }
    std::string file;
    ASSERT_TRUE(readWholeFile("/dev/shm/RizHbaSem_holders", file, 1 << 20));
    constexpr size_t SLOT = 2 * 12;
    EXPECT_EQ(file.substr(SLOT, 3), std::string({0, 0, IN_LINK_TEST}));
    const AdapterLock lock(2);
    clearPortMarks(2, IN_LINK_TEST);
}

TEST_F(SemaphoresMarks, PortsOfAnAdapterAreTakenInTheOrderOfTheirBoards)
{
    const auto markBoth = [](void (*change)(int, uint8_t)) {
        const AllPortsLock lock(PORTS[0].name);
        change(1, KERNEL_WRITTEN);
        change(2, KERNEL_WRITTEN);
    };
    markBoth(addPortMarks);
    markBoth(clearPortMarks);
    EXPECT_EQ(found, (Found{{1, KERNEL_WRITTEN}, {2, KERNEL_WRITTEN}})) << "unlike that of the table";
}
