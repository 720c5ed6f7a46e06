// CTest runs this file on a simulated host: --scenario small_host.scn --net batch-names=10.180.0.1 --clock-speed 10
// ./test.sh tsan also runs this file, to find data races.
//
// Several jobs use files of the same name at the same time. The repository of a host can contain only one of these
// files, so a job must reserve the name. docs/testing.md explains the options above.
#include <atomic>
#include <future>
#include <latch>

#include "RmFirmware.h"
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

using testing::ElementsAre;

constexpr char FIRST_VERSION[] = "14.2.0.1", SECOND_VERSION[] = "14.2.0.2", OLDER_VERSION[] = "13.0.0.1";

// The firmware files in these tests all have the name "new.grp". If two jobs need different files, the file of the
// second job is in `secondFolder`.
class FileNames : public BatchTest {
protected:
    void addLocalAndRemotePort(const Batch& batch) const
    {
        EXPECT_EQ(batch.addPort(BOE_LOCAL_HOST, localPort), BOE_RSLT_SUCCESS);
        EXPECT_EQ(batch.addPort("other", REMOTE_PORT, agent.host()), BOE_RSLT_SUCCESS);
    }
    // Returns the firmware version of the local port, and that of the remote port.
    std::vector<std::string> readVersions() const
    {
        return {readFirmwareVersion(LOCAL_HOST, localPort), readFirmwareVersion(agent.host(), REMOTE_PORT)};
    }

    // Returns how many requests the agent has received that contain a part of a file.
    static size_t countFileRequests(const sim::TestAgent& agent)
    {
        std::istringstream receivedOpcodes(agent.query("opcodes"));
        return size_t(std::count(std::istream_iterator<std::string>(receivedOpcodes), {}, opcodes::SEND_FILE));
    }

    const TestFolder secondFolder;
    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G5));
    const sim::TestAgent agent{"batch-names=10.180.0.2", "", "storage_2.scn"};
};

}  // namespace

TEST_F(FileNames, JobIsBusyWhileAnotherFileOfTheSameNameIsWritten)
{
    // Two jobs have different files with the name "new.grp". The first job stops at the start of its downloads.
    Batch first(BOE_JOB_FIRMWARE, writeFirmwareFile(folder, FIRST_VERSION));
    addLocalAndRemotePort(first);
    first.holdDownloads();
    ASSERT_EQ(BOE_ExecuteBatchJob(first.id), BOE_RSLT_SUCCESS);
    ASSERT_TRUE(first.waitFor(BOE_CB_FWDL_START));

    // While the first job is running, the second job cannot start. But it still accepts ports.
    Batch second(BOE_JOB_FIRMWARE, writeFirmwareFile(secondFolder, SECOND_VERSION));
    addLocalAndRemotePort(second);
    EXPECT_EQ(BOE_PreExecuteBatchJob(second.id, WAIT), BOE_RSLT_BUSY);
    EXPECT_EQ(BOE_ExecuteBatchJob(second.id), BOE_RSLT_BUSY);
    EXPECT_EQ(second.addPort("other", OTHER_ADAPTER, agent.host()), BOE_RSLT_SUCCESS) << "this job has not started yet";

    // A name without a directory means the file that is already in the repository. So jobWithoutPath uses the same file
    // as the first job, and can start.
    Batch jobWithoutPath(BOE_JOB_FIRMWARE, "new.grp");
    jobWithoutPath.addPort(BOE_LOCAL_HOST, localPort);
    EXPECT_EQ(BOE_PreExecuteBatchJob(jobWithoutPath.id, WAIT), BOE_RSLT_SUCCESS);

    // After the first job has ended, the second job can run. readVersions() returns the firmware versions of the local
    // and of the remote port.
    first.continueDownloads();
    ASSERT_TRUE(first.waitFor(BOE_CB_JOB_DONE));
    EXPECT_THAT(readVersions(), ElementsAre(FIRST_VERSION, FIRST_VERSION));
    second.runToEnd();
    EXPECT_THAT(readVersions(), ElementsAre(SECOND_VERSION, SECOND_VERSION));

    // The file of the first job is removed, and the job runs again. The job must fail, and must not write the file of
    // the second job, which the repository still contains.
    std::filesystem::remove(folder.path("new.grp"));
    first.runToEnd();
    const std::string failure = withStatus(FWDL_FAILED, RM_STATUS_ERROR);
    EXPECT_THAT(first.formatHostEvents("other"), ElementsAre(FWDL_START, failure));
    EXPECT_THAT(first.formatHostEvents(BOE_LOCAL_HOST), ElementsAre(FWDL_START, failure));
    EXPECT_THAT(readVersions(), ElementsAre(SECOND_VERSION, SECOND_VERSION));
}

TEST_F(FileNames, EachHostReceivesOneCopyEvenIfItIsAddedLater)
{
    // The repositories of the local host and of the host "late" already contain an older file of the same name. The
    // jobs must replace this file.
    const std::string olderFile = writeFirmwareFile(folder, OLDER_VERSION);
    const sim::TestAgent lateAgent(/* network */ "batch-names=10.180.0.3", /* setup */ "", "storage_2.scn");
    ASSERT_EQ(RM_ImportHBAFileA(olderFile.c_str()), RM_STATUS_OK);
    ASSERT_EQ(RM_SendHBAFileA(lateAgent.host(), REMOTE_PORT, olderFile.c_str(), olderFile.c_str()), RM_STATUS_OK);
    const size_t requestsPerCopy = countFileRequests(lateAgent);

    // Two jobs use the same firmware file at the same time. The callback of each job waits until both jobs have begun
    // their downloads.
    const std::string file = writeFirmwareFile(folder, FIRST_VERSION);
    Batch remoteJob(BOE_JOB_FIRMWARE, file), localJob(BOE_JOB_FIRMWARE, file);
    remoteJob.addPort("other", REMOTE_PORT, agent.host());
    localJob.addPort(BOE_LOCAL_HOST, localPort);
    std::latch bothStarted(2);
    std::atomic<bool> isFirstRun = true;
    remoteJob.afterRecorded = localJob.afterRecorded = [&](const Batch::Event& event) {
        if (event.reason == BOE_CB_FWDL_START && isFirstRun)
            bothStarted.arrive_and_wait();
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(localJob.id), BOE_RSLT_SUCCESS);
    remoteJob.runToEnd();
    ASSERT_TRUE(localJob.waitFor(BOE_CB_JOB_DONE));
    EXPECT_THAT(readVersions(), ElementsAre(FIRST_VERSION, FIRST_VERSION));

    // The host "late" is added to the remote job, and the job runs again. Only "late" must receive a copy, because the
    // first remote host already has the file.
    isFirstRun = false;
    remoteJob.addPort("late", REMOTE_PORT, lateAgent.host());
    remoteJob.runToEnd();
    EXPECT_THAT(remoteJob.formatHostEvents("late"), ElementsAre(FWDL_START, FWDL_SUCCESS));
    EXPECT_EQ(readFirmwareVersion(lateAgent.host(), REMOTE_PORT), FIRST_VERSION);
    EXPECT_EQ(countFileRequests(agent), requestsPerCopy);
    EXPECT_EQ(countFileRequests(lateAgent), 2 * requestsPerCopy) << "one copy of the test itself, and one of the job";
}

TEST_F(FileNames, EachHostReceivesTheFileEvenIfAnotherHostHasTheSameName)
{
    constexpr HBA_NAME NAMESAKE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x10, 0, 0}};
    const sim::TestAgent namesake(/* network */ "batch-names=10.180.0.3", /* setup */ "", "storage.scn");
    // The repository of the host "server" already contains an older file of the same name, which must not be written.
    const std::string olderFile = writeFirmwareFile(folder, OLDER_VERSION);
    ASSERT_EQ(RM_ImportHBAFileA(olderFile.c_str()), RM_STATUS_OK);
    ASSERT_EQ(RM_SendHBAFileA(agent.host(), REMOTE_PORT, olderFile.c_str(), olderFile.c_str()), RM_STATUS_OK);

    // A third host of this name does not respond. Only its port must fail, although the job processes this port first.
    constexpr HBA_NAME PORT_OF_SILENT_HOST = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x01, 0, 0}};
    constexpr uint16_t UNUSED_TCP_PORT = 2000;
    Batch batch(BOE_JOB_FIRMWARE, writeFirmwareFile(folder, FIRST_VERSION));
    batch.addPort("server", PORT_OF_SILENT_HOST, agent.host(UNUSED_TCP_PORT));
    batch.addPort("server", NAMESAKE_PORT, namesake.host());
    batch.addPort("server", REMOTE_PORT, agent.host());
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostEvents("server"),
                ElementsAre(COPY_START, COPY_SUCCESS, FWDL_START, withAnyFailure(FWDL_FAILED), FWDL_START, FWDL_SUCCESS,
                            FWDL_START, FWDL_SUCCESS));
    EXPECT_EQ(readFirmwareVersion(namesake.host(), NAMESAKE_PORT), FIRST_VERSION);
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), FIRST_VERSION);

    // A host that is added after the first run must also receive the file.
    Batch secondBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(secondFolder, SECOND_VERSION));
    secondBatch.addPort("server", NAMESAKE_PORT, namesake.host());
    secondBatch.runToEnd();
    secondBatch.addPort("server", REMOTE_PORT, agent.host());
    secondBatch.runToEnd();
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), SECOND_VERSION);
}

TEST_F(FileNames, TwoHostNamesOfOneAgentReceiveTwoCompleteCopies)
{
    // A job cannot know that two host names mean the same host. So it sends the file twice at the same time.
    constexpr size_t FILE_SIZE = 200'000;  // needs several requests
    const std::string file = writeFirmwareFile(folder, FIRST_VERSION, FILE_SIZE);
    Batch batch(BOE_JOB_FIRMWARE, file);
    batch.addPort("one name", REMOTE_PORT, agent.host());
    batch.addPort("another name", OTHER_ADAPTER, agent.host());
    std::latch bothStarted(2);
    batch.afterRecorded = [&](const Batch::Event& event) {
        if (event.reason == BOE_CB_COPY_START)
            bothStarted.arrive_and_wait();
    };
    batch.runToEnd();
    // Both copies succeed. But the port OTHER_ADAPTER needs other firmware, so its download reports WRONG_FILE.
    EXPECT_THAT(batch.formatHostEvents("one name"), ElementsAre(COPY_START, COPY_SUCCESS, FWDL_START, FWDL_SUCCESS));
    EXPECT_THAT(batch.formatHostEvents("another name"), ElementsAre(COPY_START, COPY_SUCCESS, FWDL_START, WRONG_FILE));
    EXPECT_TRUE(agent.query("file new.grp") == readFileContent(file)) << "the remote host has a damaged copy";
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), FIRST_VERSION);
}

TEST_F(FileNames, CancelledOrClosedJobReleasesItsFileName)
{
    // After the first job was cancelled or closed, the second job must be able to use a different file of the same
    // name.
    const struct {
        const char* situation;
        BOE_RESULT (*endJob)(uint32_t);
        bool isInCallback;
    } rows[] = {
        {.situation = "cancelled by the test", .endJob = BOE_CancelBatchJob, .isInCallback = false},
        {.situation = "cancelled by the callback", .endJob = BOE_CancelBatchJob, .isInCallback = true},
        {.situation = "closed by the test", .endJob = BOE_CloseBatchJob, .isInCallback = false},
        {.situation = "closed by the callback", .endJob = BOE_CloseBatchJob, .isInCallback = true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);
        Batch first(BOE_JOB_FIRMWARE, writeFirmwareFile(folder, FIRST_VERSION));
        first.addPort(BOE_LOCAL_HOST, localPort);
        first.beforeRecorded = [&](const Batch::Event& event) {
            if (row.isInCallback && event.reason == BOE_CB_FWDL_START)
                row.endJob(first.id);
        };
        ASSERT_EQ(BOE_ExecuteBatchJob(first.id), BOE_RSLT_SUCCESS);
        ASSERT_TRUE(first.waitFor(BOE_CB_FWDL_START));
        if (!row.isInCallback)
            row.endJob(first.id);

        // If the callback has ended the first job, the first job releases its file name only after the callback has
        // returned. So the second job may have to try several times.
        Batch second(BOE_JOB_FIRMWARE, writeFirmwareFile(secondFolder, SECOND_VERSION));
        second.addPort(BOE_LOCAL_HOST, localPort);
        BOE_RESULT result = BOE_PreExecuteBatchJob(second.id, WAIT);
        while (result == BOE_RSLT_BUSY && row.isInCallback) {
            std::this_thread::sleep_for(10ms);
            result = BOE_PreExecuteBatchJob(second.id, WAIT);
        }
        EXPECT_EQ(result, BOE_RSLT_SUCCESS);
    }
}
