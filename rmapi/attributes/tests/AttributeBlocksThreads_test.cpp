// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <atomic>
#include <mutex>
#include <thread>

#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/AttributeBlocksTest.h"

class ThreadedBlocks : public AttributeBlocksTest {};

TEST_F(ThreadedBlocks, ThreadsCanBuildBlocksAtTheSameTime)
{
    // Several threads build the same blocks. All of them must succeed, and the thread sanitizer must not find a data
    // race.
    static constexpr Builder BUILDERS[] = {buildHbaAttributes, buildPortAttributes, buildDiscoveryAttributes};
    constexpr uint16_t ADAPTERS[] = {PELLIX, DIREZOV_G5, DIREZOV_FCOE, ZEVUDE_PLUS};
    constexpr int THREADS = 4;
    std::vector<std::thread> readers;
    for (int i = 0; i < THREADS; ++i)
        readers.emplace_back([&] {
            for (const uint16_t deviceId : ADAPTERS)
                for (const Builder builder : BUILDERS)
                    EXPECT_EQ(buildBlock(builder, port(deviceId)).status, RM_STATUS_OK) << port(deviceId)->model;
        });
    for (std::thread& reader : readers)
        reader.join();
}

TEST_F(ThreadedBlocks, AdaptersDoNotWaitForEachOther)
{
    // While one adapter does not reply, the blocks of another adapter can be read.
    constexpr char MAILBOX[] = "KDL_IssueMboxWithRetryV2";
    const sim::Port &slow = port(DIREZOV_G5), &quick = port(ZEVUDE);
    buildBlock(buildHbaAttributes, slow);  // the first call for a port sends additional commands

    // A thread reads the slow adapter. The test holds its second mailbox command. By then, the thread has finished its
    // calls of the HBA API, which all adapters share.
    sim::HeldCall heldCommand({.board = slow->board, .call = MAILBOX, .skip = 1});
    std::atomic<bool> isDone{false};
    std::thread reader([&] {
        EXPECT_EQ(buildBlock(buildHbaAttributes, slow).status, RM_STATUS_OK);
        isDone = true;
    });
    heldCommand.waitUntilCallIsMade();

    // Meanwhile, another thread builds all blocks of the quick adapter. It must not send a command to the slow adapter.
    // Such a command would hang, because adapterLock locks the slow adapter.
    {
        std::lock_guard adapterLock(slow);
        std::thread otherReader([&] {
            for (const Builder builder : {buildHbaAttributes, buildPortAttributes, buildDiscoveryAttributes})
                EXPECT_EQ(buildBlock(builder, quick).status, RM_STATUS_OK);
        });
        otherReader.join();
        EXPECT_FALSE(isDone) << "the slow adapter must not have replied yet";
    }
    heldCommand.release();
    reader.join();
}
