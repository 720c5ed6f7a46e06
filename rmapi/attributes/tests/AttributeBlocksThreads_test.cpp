// run: simhost
// run: threads
#include <atomic>
#include <mutex>
#include <thread>

#include "platform/testing/AttributeBlocksTest.h"

class ThreadedBlocks : public AttributeBlocksTest {};

TEST_F(ThreadedBlocks, ReadersDoNotDisturbEachOther)
{
    static constexpr Builder BUILDERS[] = {buildHbaAttributes, buildPortAttributes, buildDiscoveryAttributes};
    constexpr uint16_t DEVICES[] = {0xF100, 0xE200, 0xE260, 0xF500};
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([&] {
            for (const uint16_t device : DEVICES)
                for (const Builder builder : BUILDERS)
                    EXPECT_EQ(build(builder, port(device)).status, RM_STATUS_OK);
        });
    for (std::thread& reader : readers)
        reader.join();
}

// While one adapter does not answer, the blocks of another are read.
TEST_F(ThreadedBlocks, AdaptersDoNotWaitForEachOther)
{
    constexpr char MAILBOX[] = "KDL_IssueMboxWithRetryV2";
    const sim::Port &slow = port(0xE200), &quick = port(0xF400);
    build(buildHbaAttributes, slow);  // the first questions about a port have costs of their own
    sim::inject({.board = slow->board, .call = MAILBOX, .times = 0, .delayMs = 100, .execute = true});
    sim::resetCallCounts();
    std::atomic<bool> isDone{false};
    std::thread reader([&] {
        EXPECT_EQ(build(buildHbaAttributes, slow).status, RM_STATUS_OK);
        isDone = true;
    });
    while (sim::callCount(slow->board, MAILBOX) < 2)  // from then on it does not need the HBA API any more
        std::this_thread::yield();
    {
        std::lock_guard silence(slow);
        for (const Builder builder : {buildHbaAttributes, buildPortAttributes, buildDiscoveryAttributes})
            EXPECT_EQ(build(builder, quick).status, RM_STATUS_OK);
        EXPECT_FALSE(isDone);
    }
    reader.join();
}
