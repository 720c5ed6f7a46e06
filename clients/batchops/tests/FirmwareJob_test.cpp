// CTest runs this file on a simulated host: --scenario small_host.scn --net batch-firmware=10.66.0.1 --clock-speed 10
// ./test.sh tsan also runs this file, to find data races.
//
// docs/testing.md explains the options above.
#include <future>

#include "RmDiag.h"
#include "RmFirmware.h"
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr char NEW_VERSION[] = "14.2.1.7", OLDER_VERSION[] = "13.0.0.1";

// Returns an agent's reply with the status of a download, as hexadecimal digits. The reply contains a record
// rm_diag_results, because an agent runs a download like a diagnostic test.
std::string formatDownloadResult(RM_STATUS status)
{
    const auto formatWord = [](uint32_t word) {
        char digits[9];
        snprintf(digits, sizeof digits, "%08x", word);
        return std::string(digits);
    };
    const auto formatZeros = [&](int words) {
        std::string digits;
        for (int i = 0; i < words; ++i)
            digits += formatWord(0);
        return digits;
    };
    // The CT header of the reply has 26 words (see common/CtHeader.h).
    const std::string acceptHeader =
        "02000000"        // the revision of the header
        "0a102000"        // the type of the message: management
        "80024000" +      // the command 0x8002, by which the agent accepts the request, and the maximum size
        formatZeros(23);  // the other words of the header
    const std::string reserved = formatZeros(1);
    const std::string testAndState = formatWord(RM_DIAG_TEST_DOWNLOAD) + formatWord(RM_DIAG_STATE_COMPLETE);
    const std::string cyclesTimeAndTestStatus = formatZeros(4), errorCounts = formatZeros(5);
    const std::string downloadStatus = formatWord(status);  // in the field AddlErrInfo
    return acceptHeader + reserved + testAndState + cyclesTimeAndTestStatus + downloadStatus + errorCounts;
}

// The host of `agent` has the ports REMOTE_PORT and OTHER_ADAPTER.
class FirmwareJob : public BatchTest {
protected:
    std::string writeNewFirmwareFile() const { return writeFirmwareFile(folder, NEW_VERSION); }
    // Waits until the job is not running any more. The job must already have the port REMOTE_PORT of the host "other".
    static void waitUntilNotRunning(const Batch& job)
    {
        // A running job refuses all ports. When it has ended, it accepts this port. This changes nothing, because the
        // job already has the port.
        while (job.addPort("other", REMOTE_PORT) == BOE_RSLT_BUSY)
            std::this_thread::sleep_for(10ms);
    }

    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G5));
    sim::TestAgent agent{"batch-firmware=10.66.0.2", "", "storage_2.scn"};
};

}  // namespace

TEST_F(FirmwareJob, ReportsTheResultOfEachHostAndUpdatesAllPortsThatItCan)
{
    // The job has four hosts:
    //   - "mixed" has two ports. The firmware does not fit OTHER_ADAPTER.
    //   - "rebooting" runs new firmware only after a restart.
    //   - "down" does not reply.
    //   - The local host works.
    constexpr HBA_NAME PORT_OF_SILENT_HOST = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};
    constexpr uint16_t UNUSED_TCP_PORT = 2000;
    constexpr char RUN_FIRMWARE_AFTER_RESTART[] = "adapterctl set 0 activation 1";
    const sim::TestAgent rebooting(/* network */ "batch-firmware=10.66.0.3", /* setup */ RUN_FIRMWARE_AFTER_RESTART,
                                   "storage_2.scn");
    Batch batch(BOE_JOB_FIRMWARE, writeNewFirmwareFile());
    batch.addPort(BOE_LOCAL_HOST, localPort);
    batch.addPort("mixed", OTHER_ADAPTER, agent.host());
    batch.addPort("mixed", REMOTE_PORT, agent.host());
    batch.addPort("rebooting", REMOTE_PORT, rebooting.host());
    batch.addPort("down", PORT_OF_SILENT_HOST, agent.host(UNUSED_TCP_PORT));
    batch.runToEnd();

    // The job sorts the ports of a host by their names, so REMOTE_PORT comes before OTHER_ADAPTER.
    EXPECT_THAT(batch.formatHostEvents("mixed"),
                ElementsAre(COPY_START, COPY_SUCCESS, FWDL_START, FWDL_SUCCESS, FWDL_START, WRONG_FILE));
    EXPECT_THAT(batch.formatHostEvents("rebooting"),
                ElementsAre(COPY_START, COPY_SUCCESS, FWDL_START,
                            withStatus(FWDL_REBOOT_REQUIRED, RM_STATUS_ERROR_REBOOT_REQUIRED)));
    EXPECT_THAT(batch.formatHostEvents("down"), ElementsAre(COPY_START, withAnyFailure(COPY_FAILED)));
    EXPECT_THAT(batch.formatHostEvents(BOE_LOCAL_HOST), ElementsAre(FWDL_START, FWDL_SUCCESS));
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), NEW_VERSION);
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), NEW_VERSION);

    // The order of the steps: the file is copied to all remote hosts, then their ports are updated, and finally the
    // ports of the local host.
    const auto events = batch.events();
    constexpr size_t COPY_EVENTS = 2 * 3;    // start and result, for each remote host
    constexpr size_t LOCAL_HOST_EVENTS = 3;  // start, success, and the end of the job
    EXPECT_EQ(events.at(COPY_EVENTS).reason, BOE_CB_PREEXEC_DONE) << "all copies must end before the first download";
    EXPECT_EQ(events.at(events.size() - LOCAL_HOST_EVENTS).host, BOE_LOCAL_HOST) << "this host must be the last one";

    // The job runs again. "mixed" now reports for both ports that the firmware must be written twice. "rebooting" runs
    // the firmware at once, but has other changes that wait for a reset.
    constexpr char RUN_FIRMWARE_AT_ONCE[] = "adapterctl set 0 activation 0";
    constexpr char LET_CHANGES_WAIT[] = "adapterctl set 0 activation-csf 1";
    // An agent runs a download like a diagnostic test, so the library reads the result with TEST_RESULTS.
    agent.sendOrder(std::string("reply ") + opcodes::TEST_RESULTS + " " +
                    formatDownloadResult(RM_STATUS_ERROR_INT_REBOOT_REQ));
    rebooting.sendOrder(RUN_FIRMWARE_AT_ONCE);
    rebooting.sendOrder(LET_CHANGES_WAIT);
    batch.runToEnd();
    const std::string mustWriteTwice = withStatus(FWDL_DOWNLOAD_TWICE, RM_STATUS_ERROR_INT_REBOOT_REQ);
    EXPECT_THAT(batch.formatHostEvents("mixed"), ElementsAre(FWDL_START, mustWriteTwice, FWDL_START, mustWriteTwice))
        << "the file must not be copied again";
    EXPECT_THAT(batch.formatHostEvents("rebooting"),
                ElementsAre(FWDL_START, withStatus(FWDL_RESET_PENDING, RM_STATUS_CHANGES_WAIT)));
    EXPECT_THAT(batch.formatHostEvents("down"), IsEmpty()) << "the job must skip a host after a reported copy failure";
}

TEST_F(FirmwareJob, NeverWritesAnOlderFileOfTheSameName)
{
    // The repositories of both hosts contain an older file with the name "new.grp".
    const std::string olderFile = writeFirmwareFile(folder, OLDER_VERSION);
    const std::string oldVersion = readFirmwareVersion(LOCAL_HOST, localPort);
    ASSERT_EQ(RM_ImportHBAFileA(olderFile.c_str()), RM_STATUS_OK);
    ASSERT_EQ(RM_SendHBAFileA(agent.host(), REMOTE_PORT, olderFile.c_str(), olderFile.c_str()), RM_STATUS_OK);

    // The file of this job does not exist, and the job must not write the older file instead. It reports the failure
    // for each local port, but only once for a remote host.
    Batch jobWithoutFile(BOE_JOB_FIRMWARE, folder.path("elsewhere/new.grp"));
    jobWithoutFile.addPort(BOE_LOCAL_HOST, localPort);
    jobWithoutFile.addPort("other", REMOTE_PORT, agent.host());
    jobWithoutFile.runToEnd();
    EXPECT_THAT(jobWithoutFile.formatHostEvents(BOE_LOCAL_HOST),
                ElementsAre(FWDL_START, withStatus(FWDL_FAILED, RM_STATUS_ERROR)));
    EXPECT_THAT(jobWithoutFile.formatHostEvents("other"),
                ElementsAre(COPY_START, withStatus(COPY_FAILED, RM_STATUS_ERROR)));
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), oldVersion);

    // The file of this job exists, but it cannot be copied to the remote host. The callback does not receive this
    // failure, so the job must report it when it runs.
    std::optional<Batch> job;
    for (const int wait : {WAIT, NO_WAIT}) {
        SCOPED_TRACE(wait == WAIT ? "BOE_PreExecuteBatchJob() waits" : "BOE_PreExecuteBatchJob() does not wait");
        job.emplace(BOE_JOB_FIRMWARE, writeNewFirmwareFile());
        job->addPort("other", REMOTE_PORT, agent.host());
        job->setCallbackEnabled(wait == WAIT);  // with NO_WAIT, the callback would receive the failure
        agent.refuse(opcodes::SEND_FILE, RM_STATUS_ERROR);
        ASSERT_EQ(BOE_PreExecuteBatchJob(job->id, wait), BOE_RSLT_SUCCESS);
        waitUntilNotRunning(*job);
        EXPECT_THAT(job->events(), IsEmpty());

        // The agent would accept the file now, but the job must report the earlier failure.
        agent.replyNormally();
        job->setCallbackEnabled(true);
        job->runToEnd();
        EXPECT_THAT(job->formatHostEvents("other"), ElementsAre(FWDL_START, withAnyFailure(FWDL_FAILED)));
        EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), oldVersion);
    }

    // The last job copies its file again, this time successfully. Then it can write the firmware.
    ASSERT_EQ(BOE_PreExecuteBatchJob(job->id, WAIT), BOE_RSLT_SUCCESS);
    job->runToEnd();
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), NEW_VERSION);

    // A file name without a directory means the file in the repository of the local host. The last job has imported its
    // newer file into this repository.
    Batch jobWithoutPath(BOE_JOB_FIRMWARE, "new.grp");
    jobWithoutPath.addPort(BOE_LOCAL_HOST, localPort);
    jobWithoutPath.runToEnd();
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), NEW_VERSION);
}

TEST_F(FirmwareJob, CancelWaitsForTheRunningDownloadAndCloseEndsAWaitingCall)
{
    // BOE_CancelBatchJob() must not interrupt a running download, but must prevent all further downloads.
    Batch batch(BOE_JOB_FIRMWARE, writeNewFirmwareFile());
    batch.addPort("other", REMOTE_PORT, agent.host());
    batch.addPort(BOE_LOCAL_HOST, localPort);

    // The first download takes half a minute, because the agent does not reply to the first request for its result.
    const auto delayFirstDownload = [&] {
        agent.carryOutWithoutReply(opcodes::TEST_RESULTS);
        agent.sendOrder(std::string("times ") + opcodes::TEST_RESULTS + " 1");  // for one request only
    };
    delayFirstDownload();
    ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
    const auto hasDownloadStarted = [&] {  // an agent runs a download like a diagnostic test
        return agent.query("opcodes").find(opcodes::DOWNLOAD_AS_TEST) != std::string::npos;
    };
    while (!hasDownloadStarted() && !batch.count(BOE_CB_JOB_DONE))
        std::this_thread::sleep_for(100ms);

    // The job is paused and then cancelled during the download to the remote port. BOE_CancelBatchJob() must return
    // only after this download. The job must not write to the local port any more.
    BOE_PauseBatchJob(batch.id);
    EXPECT_EQ(BOE_CancelBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), NEW_VERSION);
    EXPECT_EQ(batch.events().back().reason, BOE_CB_FWDL_START) << "the result must not be reported after the cancel";
    EXPECT_NE(readFirmwareVersion(LOCAL_HOST, localPort), NEW_VERSION);

    // BOE_CloseBatchJob() must end a call of BOE_PreExecuteBatchJob() in which another thread waits for a paused job.
    Batch pausedJob(BOE_JOB_FIRMWARE, writeNewFirmwareFile());
    pausedJob.addPort("other", REMOTE_PORT, agent.host());
    BOE_PauseBatchJob(pausedJob.id);
    auto result = std::async(std::launch::async, BOE_PreExecuteBatchJob, pausedJob.id, WAIT);
    while (pausedJob.addPort("other", REMOTE_PORT) != BOE_RSLT_BUSY)  // waits until the other thread has begun
        std::this_thread::sleep_for(10ms);
    BOE_CloseBatchJob(pausedJob.id);
    EXPECT_EQ(result.get(), BOE_RSLT_NO_SUCH_JOB);
}
