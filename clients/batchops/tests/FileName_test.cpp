// run: simhost --scenario small_host.scn --net batch-names=10.180.0.1 --speed 10
// run: threads
//
// Several jobs use files of the same name at the same time.
#include <atomic>
#include <future>
#include <latch>

#include "RmFirmware.h"
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

using testing::ElementsAre;

// Ports in storage_2.scn: one of the adapter 0xE200, and one of an adapter that needs other firmware.
constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}},
                   OTHER_ADAPTER = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 4}};

class FileNames : public BatchTest {
protected:
    static std::string writeFirmwareFile(const TestFolder& folder, const std::string& version, size_t size = 4096)
    {
        return folder.write("new.grp", sim::image::createGrpImage(0xE200, version, size));
    }
    void addBothPorts(const Batch& batch) const
    {
        EXPECT_EQ(batch.addPort(BOE_LOCAL_HOST, localPort), BOE_RSLT_SUCCESS);
        EXPECT_EQ(batch.addPort("other", REMOTE_PORT, agent.host()), BOE_RSLT_SUCCESS);
    }
    std::vector<std::string> readVersions() const
    {
        return {readFirmwareVersion({}, localPort), readFirmwareVersion(agent.host(), REMOTE_PORT)};
    }

    // Returns how many requests with a part of a file the agent has received.
    static size_t countFileRequests(const sim::TestAgent& agent)
    {
        std::istringstream opcodes(agent.query("opcodes"));
        constexpr char SEND_FILE[] = "133";  // the hexadecimal code of the request
        return size_t(std::count(std::istream_iterator<std::string>(opcodes), {}, SEND_FILE));
    }

    const TestFolder secondFolder;
    const HBA_NAME localPort = wwpnOf(port(0xE200));
    const sim::TestAgent agent{"batch-names=10.180.0.2", "", "storage_2.scn"};
};

}  // namespace

TEST_F(FileNames, JobIsBusyWhileAnotherFileOfTheSameNameIsWritten)
{
    Batch first(BOE_JOB_FIRMWARE, writeFirmwareFile(folder, "14.2.0.1"));
    addBothPorts(first);
    std::promise<void> continueJob;
    first.afterRecorded = [&, canContinue = continueJob.get_future().share()](const Batch::Event& event) {
        if (event.reason == BOE_CB_FWDL_START)
            canContinue.wait();
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(first.id), BOE_RSLT_SUCCESS);
    ASSERT_TRUE(first.waitFor(BOE_CB_FWDL_START));

    Batch second(BOE_JOB_FIRMWARE, writeFirmwareFile(secondFolder, "14.2.0.2"));
    addBothPorts(second);
    EXPECT_EQ(BOE_PreExecuteBatchJob(second.id, WAIT), BOE_RSLT_BUSY);
    EXPECT_EQ(BOE_ExecuteBatchJob(second.id), BOE_RSLT_BUSY);
    EXPECT_EQ(second.addPort("other", OTHER_ADAPTER, agent.host()), BOE_RSLT_SUCCESS) << "this job has not started yet";

    // A name without a directory means the file in the repository, which the first job is using.
    Batch jobWithoutPath(BOE_JOB_FIRMWARE, "new.grp");
    jobWithoutPath.addPort(BOE_LOCAL_HOST, localPort);
    EXPECT_EQ(BOE_PreExecuteBatchJob(jobWithoutPath.id, WAIT), BOE_RSLT_SUCCESS);

    // After the end of the first job, the second one can run.
    continueJob.set_value();
    ASSERT_TRUE(first.waitFor(BOE_CB_JOB_DONE));
    EXPECT_THAT(readVersions(), ElementsAre("14.2.0.1", "14.2.0.1"));
    second.runToEnd();
    EXPECT_THAT(readVersions(), ElementsAre("14.2.0.2", "14.2.0.2"));

    // Without its file, the first job must fail. It must not write the file of the second job.
    std::filesystem::remove(folder.path("new.grp"));
    first.runToEnd();
    const std::string failure = withStatus(FWDL_FAILED, RM_STATUS_ERROR);
    EXPECT_THAT(first.formatHostEvents("other"), ElementsAre(FWDL_START, failure));
    EXPECT_THAT(first.formatHostEvents(BOE_LOCAL_HOST), ElementsAre(FWDL_START, failure));
    EXPECT_THAT(readVersions(), ElementsAre("14.2.0.2", "14.2.0.2"));
}

TEST_F(FileNames, EachHostReceivesOneCopyEvenIfItIsAddedLater)
{
    const std::string olderFile = writeFirmwareFile(folder, "13.0.0.1");
    const sim::TestAgent lateAgent("batch-names=10.180.0.3", "", "storage_2.scn");
    ASSERT_EQ(RM_ImportHBAFileA(olderFile.c_str()), RM_STATUS_OK);
    ASSERT_EQ(RM_SendHBAFileA(lateAgent.host(), REMOTE_PORT, olderFile.c_str(), olderFile.c_str()), RM_STATUS_OK);
    const size_t requestsOfACopy = countFileRequests(lateAgent);

    // Two jobs write the same file at the same time.
    const std::string file = writeFirmwareFile(folder, "14.2.0.1");
    Batch remoteJob(BOE_JOB_FIRMWARE, file), localJob(BOE_JOB_FIRMWARE, file);
    remoteJob.addPort("other", REMOTE_PORT, agent.host());
    localJob.addPort(BOE_LOCAL_HOST, localPort);
    std::latch bothStarted(2);
    std::atomic<bool> mustMeet = true;
    remoteJob.afterRecorded = localJob.afterRecorded = [&](const Batch::Event& event) {
        if (event.reason == BOE_CB_FWDL_START && mustMeet)
            bothStarted.arrive_and_wait();
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(localJob.id), BOE_RSLT_SUCCESS);
    remoteJob.runToEnd();
    ASSERT_TRUE(localJob.waitFor(BOE_CB_JOB_DONE));
    EXPECT_THAT(readVersions(), ElementsAre("14.2.0.1", "14.2.0.1"));

    // Only the host that is added later must receive a copy.
    mustMeet = false;
    remoteJob.addPort("late", REMOTE_PORT, lateAgent.host());
    remoteJob.runToEnd();
    EXPECT_THAT(remoteJob.formatHostEvents("late"), ElementsAre(FWDL_START, FWDL_SUCCESS));
    EXPECT_EQ(readFirmwareVersion(lateAgent.host(), REMOTE_PORT), "14.2.0.1");
    EXPECT_EQ(countFileRequests(agent), requestsOfACopy);
    EXPECT_EQ(countFileRequests(lateAgent), 2 * requestsOfACopy);
}

TEST_F(FileNames, TwoHostNamesOfOneAgentReceiveTwoCompleteCopies)
{
    const std::string file = writeFirmwareFile(folder, "14.2.0.1", 200'000);
    Batch batch(BOE_JOB_FIRMWARE, file);
    batch.addPort("one name", REMOTE_PORT, agent.host());
    batch.addPort("another", OTHER_ADAPTER, agent.host());
    std::latch bothStarted(2);
    batch.afterRecorded = [&](const Batch::Event& event) {
        if (event.reason == BOE_CB_COPY_START)
            bothStarted.arrive_and_wait();
    };
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostEvents("one name"), ElementsAre(COPY_START, COPY_SUCCESS, FWDL_START, FWDL_SUCCESS));
    EXPECT_THAT(batch.formatHostEvents("another"), ElementsAre(COPY_START, COPY_SUCCESS, FWDL_START, WRONG_FILE));
    EXPECT_TRUE(agent.query("file new.grp") == contentOf(file));
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), "14.2.0.1");
}

TEST_F(FileNames, CancelledOrClosedJobReleasesItsFileName)
{
    for (const auto end : {BOE_CancelBatchJob, BOE_CloseBatchJob})
        for (const bool isInCallback : {false, true}) {
            Batch first(BOE_JOB_FIRMWARE, writeFirmwareFile(folder, "14.2.0.1"));
            first.addPort(BOE_LOCAL_HOST, localPort);
            first.beforeRecorded = [&](const Batch::Event& event) {
                if (isInCallback && event.reason == BOE_CB_FWDL_START)
                    end(first.id);
            };
            ASSERT_EQ(BOE_ExecuteBatchJob(first.id), BOE_RSLT_SUCCESS);
            ASSERT_TRUE(first.waitFor(BOE_CB_FWDL_START));
            if (!isInCallback)
                end(first.id);

            Batch second(BOE_JOB_FIRMWARE, writeFirmwareFile(secondFolder, "14.2.0.2"));
            second.addPort(BOE_LOCAL_HOST, localPort);
            BOE_RESULT result;
            while ((result = BOE_PreExecuteBatchJob(second.id, WAIT)) == BOE_RSLT_BUSY && isInCallback)
                std::this_thread::sleep_for(10ms);  // the name is released only after the callback has returned
            EXPECT_EQ(result, BOE_RSLT_SUCCESS);
        }
}
