// run: simhost --scenario small_host.scn --net batch-firmware=10.66.0.1 --speed 10
// run: threads
#include <future>

#include "RmFirmware.h"
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

constexpr char NEW_VERSION[] = "14.2.1.7";
// Ports in storage_2.scn: one of the adapter 0xE200, and one of an adapter that needs other firmware.
constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}},
                   OTHER_ADAPTER = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 4}};
// A port in small_host2.scn.
constexpr HBA_NAME DISCONNECTED_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};

class FirmwareJob : public BatchTest {
protected:
    std::string writeFirmwareFile(const char* version = NEW_VERSION) const
    {
        return folder.write("new.grp", sim::image::createGrpImage(0xE200, version));
    }

    const HBA_NAME localPort = wwpnOf(port(0xE200));
    sim::TestAgent agent{"batch-firmware=10.66.0.2", "", "storage_2.scn"};
};

}  // namespace

TEST_F(FirmwareJob, UpdatesTheOtherPortsIfSomeFail)
{
    const sim::TestAgent rebooting("batch-firmware=10.66.0.3", "adapterctl set 0 activation 1", "storage_2.scn");
    Batch batch(BOE_JOB_FIRMWARE, writeFirmwareFile());
    batch.addPort(BOE_LOCAL_HOST, localPort);
    batch.addPort("mixed", OTHER_ADAPTER, agent.host());
    batch.addPort("mixed", REMOTE_PORT, agent.host());
    batch.addPort("rebooting", REMOTE_PORT, rebooting.host());
    batch.addPort("down", DISCONNECTED_PORT, agent.host(2000));
    batch.runToEnd();

    EXPECT_THAT(batch.formatHostEvents("mixed"),
                ElementsAre(COPY_START, COPY_SUCCESS, FWDL_START, FWDL_SUCCESS, FWDL_START, WRONG_FILE));
    const std::string rebootRequired = std::to_string(BOE_CB_FWDL_REBOOT_REQUIRED);
    EXPECT_THAT(
        batch.formatHostEvents("rebooting"),
        ElementsAre(COPY_START, COPY_SUCCESS, FWDL_START, withStatus(rebootRequired, RM_STATUS_ERROR_REBOOT_REQUIRED)));
    EXPECT_THAT(batch.formatHostEvents("down"), ElementsAre(COPY_START, StartsWith(COPY_FAILED + "=")));
    EXPECT_THAT(batch.formatHostEvents(BOE_LOCAL_HOST), ElementsAre(FWDL_START, FWDL_SUCCESS));
    const auto events = batch.events();
    constexpr size_t COPY_EVENTS = 6;        // two for each remote host
    constexpr size_t LOCAL_HOST_EVENTS = 3;  // start, success, and the end of the job
    EXPECT_EQ(events.at(COPY_EVENTS).reason, BOE_CB_PREEXEC_DONE) << "all copies must end before the first download";
    EXPECT_EQ(events.at(events.size() - LOCAL_HOST_EVENTS).host, BOE_LOCAL_HOST) << "this host must be the last one";
    EXPECT_EQ(readFirmwareVersion({}, localPort), NEW_VERSION);
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), NEW_VERSION);

    // Run the job again. The agent reports that the download to "mixed" has ended with RM_STATUS_ERROR_INT_REBOOT_REQ
    // (0xa9), and "rebooting" now has changes that wait for a reset.
    agent.sendOrder("answer 128 020000000a10200080024000" + std::string(2 * 96, '0') + "0000000e00000006" +
                    std::string(2 * 16, '0') + "000000a9" + std::string(2 * 20, '0'));
    rebooting.sendOrder("adapterctl set 0 activation 0");
    rebooting.sendOrder("adapterctl set 0 activation-csf 1");
    batch.runToEnd();
    const std::string twice = withStatus(std::to_string(BOE_CB_FWDL_DOWNLOAD_TWICE), RM_STATUS_ERROR_INT_REBOOT_REQ);
    const std::string resetPending = withStatus(std::to_string(BOE_CB_FWDL_RESET_PENDING), RM_STATUS_CHANGES_WAIT);
    EXPECT_THAT(batch.formatHostEvents("mixed"), ElementsAre(FWDL_START, twice, FWDL_START, twice))
        << "the file must not be copied again";
    EXPECT_THAT(batch.formatHostEvents("rebooting"), ElementsAre(FWDL_START, resetPending));
    EXPECT_THAT(batch.formatHostEvents("down"), IsEmpty()) << "the job must skip a host after a reported copy failure";
}

TEST_F(FirmwareJob, NeverWritesAnOlderFileOfTheSameName)
{
    const std::string olderFile = writeFirmwareFile("13.0.0.1"), oldVersion = readFirmwareVersion({}, localPort);
    ASSERT_EQ(RM_ImportHBAFileA(olderFile.c_str()), RM_STATUS_OK);
    ASSERT_EQ(RM_SendHBAFileA(agent.host(), REMOTE_PORT, olderFile.c_str(), olderFile.c_str()), RM_STATUS_OK);

    // The file of the job does not exist.
    Batch jobWithoutFile(BOE_JOB_FIRMWARE, folder.path("elsewhere/new.grp"));
    jobWithoutFile.addPort(BOE_LOCAL_HOST, localPort);
    jobWithoutFile.addPort("other", REMOTE_PORT, agent.host());
    jobWithoutFile.runToEnd();
    EXPECT_THAT(jobWithoutFile.formatHostEvents(BOE_LOCAL_HOST),
                ElementsAre(FWDL_START, withStatus(FWDL_FAILED, RM_STATUS_ERROR)));
    EXPECT_THAT(jobWithoutFile.formatHostEvents("other"),
                ElementsAre(COPY_START, withStatus(COPY_FAILED, RM_STATUS_ERROR)));
    EXPECT_EQ(readFirmwareVersion({}, localPort), oldVersion);

    // The file cannot be copied, and no callback receives this failure. So each port must report it later.
    const std::string sendFileCode = agent.query("opcodes").substr(0, 3);  // the code of the request that sends a file
    for (const int wait : {WAIT, NO_WAIT}) {
        Batch job(BOE_JOB_FIRMWARE, writeFirmwareFile());
        job.addPort("other", REMOTE_PORT, agent.host());
        job.setCallbackEnabled(wait);
        agent.sendOrder("refuse " + sendFileCode + " ff 0 1");
        ASSERT_EQ(BOE_PreExecuteBatchJob(job.id, wait), BOE_RSLT_SUCCESS);
        while (job.addPort("other", REMOTE_PORT) == BOE_RSLT_BUSY)
            std::this_thread::sleep_for(10ms);
        EXPECT_THAT(job.events(), IsEmpty());
        agent.sendOrder("normal");
        job.setCallbackEnabled(true);
        job.runToEnd();
        EXPECT_THAT(job.formatHostEvents("other"), ElementsAre(FWDL_START, StartsWith(FWDL_FAILED + "=")));
        EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), oldVersion);
        if (wait)
            continue;
        ASSERT_EQ(BOE_PreExecuteBatchJob(job.id, WAIT), BOE_RSLT_SUCCESS);
        job.runToEnd();
        EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), NEW_VERSION)
            << "after a successful copy, it must work";
    }

    // A name without a directory means the file in the repository.
    Batch jobWithoutPath(BOE_JOB_FIRMWARE, "new.grp");
    jobWithoutPath.addPort(BOE_LOCAL_HOST, localPort);
    jobWithoutPath.runToEnd();
    EXPECT_EQ(readFirmwareVersion({}, localPort), NEW_VERSION);
}

TEST_F(FirmwareJob, CancelWaitsForTheRunningDownload)
{
    Batch batch(BOE_JOB_FIRMWARE, writeFirmwareFile());
    batch.addPort("other", REMOTE_PORT, agent.host());
    batch.addPort(BOE_LOCAL_HOST, localPort);

    // The agent does not reply to the first request for the result of the download. So the download takes half a
    // minute.
    constexpr char START_DOWNLOAD[] = "12c";  // the hexadecimal code of this request; 128 reads the result
    agent.sendOrder("silent 128");
    agent.sendOrder("times 128 1");
    ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
    while (agent.query("opcodes").find(START_DOWNLOAD) == std::string::npos && !batch.count(BOE_CB_JOB_DONE))
        std::this_thread::sleep_for(100ms);
    BOE_PauseBatchJob(batch.id);
    EXPECT_EQ(BOE_CancelBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), NEW_VERSION);
    EXPECT_EQ(batch.events().back().reason, BOE_CB_FWDL_START);
    EXPECT_NE(readFirmwareVersion({}, localPort), NEW_VERSION);

    // Another thread waits in BOE_PreExecuteBatchJob() for a paused job, which is then closed.
    Batch waiting(BOE_JOB_FIRMWARE, writeFirmwareFile());
    waiting.addPort("other", REMOTE_PORT, agent.host());
    BOE_PauseBatchJob(waiting.id);
    auto result = std::async(std::launch::async, BOE_PreExecuteBatchJob, waiting.id, WAIT);
    while (waiting.addPort("other", REMOTE_PORT) != BOE_RSLT_BUSY)
        std::this_thread::sleep_for(10ms);
    BOE_CloseBatchJob(waiting.id);
    EXPECT_EQ(result.get(), BOE_RSLT_NO_SUCH_JOB);
}
