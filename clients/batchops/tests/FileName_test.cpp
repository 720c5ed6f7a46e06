// run: simhost --scenario small_host.scn --net batch-names=10.180.0.1 --speed 10
// run: threads
// Jobs at the same time whose files share a name, and hosts that share an agent.
#include <atomic>
#include <future>
#include <latch>

#include "RmFirmware.h"
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

using testing::ElementsAre;

// Of storage_2.scn: the ports of its 0xE200, and an adapter that takes other files.
constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}},
                   OTHER_KIND = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 4}};

class FileNames : public BatchTest {
protected:
    static std::string firmware(const TestFolder& folder, const std::string& version, size_t size = 4096)
    {
        return folder.write("new.grp", sim::image::createGrpImage(0xE200, version, size));
    }
    void addBoth(const Batch& batch) const
    {
        EXPECT_EQ(batch.add(BOE_LOCAL_HOST, here), BOE_RSLT_SUCCESS);
        EXPECT_EQ(batch.add("other", THERE, agent.host()), BOE_RSLT_SUCCESS);
    }
    std::vector<std::string> versions() const
    {
        return {readFirmwareVersion({}, here), readFirmwareVersion(agent.host(), THERE)};
    }

    // How many requests have brought files there.
    static size_t fileRequests(const sim::TestAgent& agent)
    {
        std::istringstream opcodes(agent.query("opcodes"));
        return size_t(std::count(std::istream_iterator<std::string>(opcodes), {}, "133"));
    }

    const TestFolder secondFolder;
    const HBA_NAME here = wwpnOf(port(0xE200));
    const sim::TestAgent agent{"batch-names=10.180.0.2", "", "storage_2.scn"};
};

}  // namespace

TEST_F(FileNames, AJobThatIsMadeDuringTheDownloadOfAnotherFileWaitsForItsTurn)
{
    Batch first(BOE_JOB_FIRMWARE, firmware(folder, "14.2.0.1"));
    addBoth(first);
    std::promise<void> release;
    first.afterRecorded = [&, released = release.get_future().share()](const Batch::Event& event) {
        if (event.reason == BOE_CB_FWDL_START)
            released.wait();
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(first.id), BOE_RSLT_SUCCESS);
    ASSERT_TRUE(first.waitFor(BOE_CB_FWDL_START));

    Batch second(BOE_JOB_FIRMWARE, firmware(secondFolder, "14.2.0.2"));
    addBoth(second);
    EXPECT_EQ(BOE_PreExecuteBatchJob(second.id, 1), BOE_RSLT_BUSY);
    EXPECT_EQ(BOE_ExecuteBatchJob(second.id), BOE_RSLT_BUSY);
    EXPECT_EQ(second.add("other", OTHER_KIND, agent.host()), BOE_RSLT_SUCCESS) << "no phase of its own has begun";
    Batch bare(BOE_JOB_FIRMWARE, "new.grp");
    bare.add(BOE_LOCAL_HOST, here);
    EXPECT_EQ(BOE_PreExecuteBatchJob(bare.id, 1), BOE_RSLT_SUCCESS) << "it means the first one's file";

    release.set_value();
    ASSERT_TRUE(first.waitFor(BOE_CB_JOB_DONE));
    EXPECT_THAT(versions(), ElementsAre("14.2.0.1", "14.2.0.1"));
    second.runToEnd();
    EXPECT_THAT(versions(), ElementsAre("14.2.0.2", "14.2.0.2"));

    std::filesystem::remove(folder.path("new.grp"));
    first.runToEnd();
    EXPECT_THAT(first.formatHostReasons("other"), ElementsAre("102", "105=1"));
    EXPECT_THAT(first.formatHostReasons(BOE_LOCAL_HOST), ElementsAre("102", "105=1"));
    EXPECT_THAT(versions(), ElementsAre("14.2.0.2", "14.2.0.2")) << "its file is gone, and another's is not written";
}

TEST_F(FileNames, EachHostGetsOneCopyAlsoWhenItIsAddedLater)
{
    const std::string older = firmware(folder, "13.0.0.1");
    const sim::TestAgent late("batch-names=10.180.0.3", "", "storage_2.scn");
    ASSERT_EQ(RM_ImportHBAFileA(older.c_str()), 0u);
    ASSERT_EQ(RM_SendHBAFileA(late.host(), THERE, older.c_str(), older.c_str()), 0u);
    const size_t requestsOfACopy = fileRequests(late);

    const std::string file = firmware(folder, "14.2.0.1");
    Batch one(BOE_JOB_FIRMWARE, file), another(BOE_JOB_FIRMWARE, file);
    one.add("other", THERE, agent.host());
    another.add(BOE_LOCAL_HOST, here);
    std::latch both(2);
    std::atomic<bool> meet = true;
    one.afterRecorded = another.afterRecorded = [&](const Batch::Event& event) {
        if (event.reason == BOE_CB_FWDL_START && meet)
            both.arrive_and_wait();
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(another.id), BOE_RSLT_SUCCESS);
    one.runToEnd();
    ASSERT_TRUE(another.waitFor(BOE_CB_JOB_DONE));
    EXPECT_THAT(versions(), ElementsAre("14.2.0.1", "14.2.0.1"));

    meet = false;
    one.add("late", THERE, late.host());
    one.runToEnd();
    EXPECT_THAT(one.formatHostReasons("late"), ElementsAre("102", "103"));
    EXPECT_EQ(readFirmwareVersion(late.host(), THERE), "14.2.0.1");
    EXPECT_EQ(fileRequests(agent), requestsOfACopy);
    EXPECT_EQ(fileRequests(late), 2 * requestsOfACopy);
}

TEST_F(FileNames, TwoHostNamesOfOneAgentGetTwoWholeCopies)
{
    const std::string file = firmware(folder, "14.2.0.1", 200'000);
    Batch batch(BOE_JOB_FIRMWARE, file);
    batch.add("one name", THERE, agent.host());
    batch.add("another", OTHER_KIND, agent.host());
    std::latch both(2);
    batch.afterRecorded = [&](const Batch::Event& event) {
        if (event.reason == BOE_CB_COPY_START)
            both.arrive_and_wait();
    };
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostReasons("one name"), ElementsAre("106", "107", "102", "103"));
    EXPECT_THAT(batch.formatHostReasons("another"), ElementsAre("106", "107", "102", "105=194"));
    EXPECT_TRUE(agent.query("file new.grp") == contentOf(file));
    EXPECT_EQ(readFirmwareVersion(agent.host(), THERE), "14.2.0.1");
}

TEST_F(FileNames, AJobThatEndsEarlyGivesItsNameBack)
{
    for (const auto end : {BOE_CancelBatchJob, BOE_CloseBatchJob})
        for (const bool inCallback : {false, true}) {
            Batch first(BOE_JOB_FIRMWARE, firmware(folder, "14.2.0.1"));
            first.add(BOE_LOCAL_HOST, here);
            first.beforeRecorded = [&](const Batch::Event& event) {
                if (inCallback && event.reason == BOE_CB_FWDL_START)
                    end(first.id);
            };
            ASSERT_EQ(BOE_ExecuteBatchJob(first.id), BOE_RSLT_SUCCESS);
            ASSERT_TRUE(first.waitFor(BOE_CB_FWDL_START));
            if (!inCallback)
                end(first.id);

            Batch second(BOE_JOB_FIRMWARE, firmware(secondFolder, "14.2.0.2"));
            second.add(BOE_LOCAL_HOST, here);
            BOE_RESULT result;
            while ((result = BOE_PreExecuteBatchJob(second.id, 1)) == BOE_RSLT_BUSY && inCallback)
                std::this_thread::sleep_for(10ms);  // until the callback has returned
            EXPECT_EQ(result, BOE_RSLT_SUCCESS);
        }
}
