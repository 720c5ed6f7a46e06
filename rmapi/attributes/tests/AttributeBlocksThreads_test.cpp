// run: simhost
// run: threads
#include <atomic>
#include <mutex>
#include <thread>

#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/AttributeBlocksTest.h"

class ThreadedBlocks : public AttributeBlocksTest {};

TEST_F(ThreadedBlocks, ThreadsCanBuildBlocksAtTheSameTime)
{
    static constexpr Builder BUILDERS[] = {buildHbaAttributes, buildPortAttributes, buildDiscoveryAttributes};
    constexpr uint16_t DEVICES[] = {0xF100, 0xE200, 0xE260, 0xF500};
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([&] {
            for (const uint16_t device : DEVICES)
                for (const Builder builder : BUILDERS)
                    EXPECT_EQ(buildBlock(builder, port(device)).status, RM_STATUS_OK);
        });
    for (std::thread& reader : readers)
        reader.join();
}

// While one adapter does not reply, the blocks of another adapter can be read.
TEST_F(ThreadedBlocks, AdaptersDoNotWaitForEachOther)
{
    constexpr char MAILBOX[] = "KDL_IssueMboxWithRetryV2";
    const sim::Port &slow = port(0xE200), &quick = port(0xF400);
    buildBlock(buildHbaAttributes, slow);  // the first call for a port sends additional commands
    // After the first command, the builder no longer needs the HBA API, which all adapters share.
    sim::HeldCall command({.board = slow->board, .call = MAILBOX, .skip = 1});
    std::atomic<bool> isDone{false};
    std::thread reader([&] {
        EXPECT_EQ(buildBlock(buildHbaAttributes, slow).status, RM_STATUS_OK);
        isDone = true;
    });
    command.waitUntilMade();
    {
        std::lock_guard adapterLock(slow);
        std::thread([&] {  // not in this thread, which holds the lock of the simulated adapter
            for (const Builder builder : {buildHbaAttributes, buildPortAttributes, buildDiscoveryAttributes})
                EXPECT_EQ(buildBlock(builder, quick).status, RM_STATUS_OK);
        })
            .join();
        EXPECT_FALSE(isDone);
    }
    command.release();
    reader.join();
}
