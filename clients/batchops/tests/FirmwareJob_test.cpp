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

constexpr char NEW[] = "14.2.1.7";
// Of storage_2.scn: the ports of its 0xE200, and an adapter that takes other files.
constexpr HBA_NAME FITTING = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}},
                   OTHER_KIND = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 4}};
// Of small_host2.scn.
constexpr HBA_NAME FAR = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};

class FirmwareJob : public BatchTest {
protected:
    std::string firmware(const char* version = NEW) const
    {
        return folder.write("new.grp", sim::image::createGrpImage(0xE200, version));
    }

    const HBA_NAME here = wwpnOf(port(0xE200));
    sim::TestAgent agent{"batch-firmware=10.66.0.2", "", "storage_2.scn"};
};

}  // namespace

TEST_F(FirmwareJob, FailuresOfSomeDoNotKeepTheOthersFromTheirUpdate)
{
    const sim::TestAgent rebooting("batch-firmware=10.66.0.3", "adapterctl set 0 activation 1", "storage_2.scn");
    Batch batch(BOE_JOB_FIRMWARE, firmware());
    batch.add(BOE_LOCAL_HOST, here);
    batch.add("mixed", OTHER_KIND, agent.host());
    batch.add("mixed", FITTING, agent.host());
    batch.add("rebooting", FITTING, rebooting.host());
    batch.add("down", FAR, agent.host(2000));
    batch.runToEnd();

    EXPECT_THAT(batch.formatHostReasons("mixed"), ElementsAre("106", "107", "102", "103", "102", "105=194"));
    EXPECT_THAT(batch.formatHostReasons("rebooting"), ElementsAre("106", "107", "102", "104=247"));
    EXPECT_THAT(batch.formatHostReasons("down"), ElementsAre("106", StartsWith("108=")));
    EXPECT_THAT(batch.formatHostReasons(BOE_LOCAL_HOST), ElementsAre("102", "103"));
    const auto events = batch.events();
    EXPECT_EQ(events.at(6).reason, BOE_CB_PREEXEC_DONE) << "after all copies, before any download";
    EXPECT_EQ(events.at(events.size() - 3).host, BOE_LOCAL_HOST) << "it starts when all others have ended";
    EXPECT_EQ(readFirmwareVersion({}, here), NEW);
    EXPECT_EQ(readFirmwareVersion(agent.host(), FITTING), NEW);

    // The results of a download that has ended with 169.
    agent.sendOrder("answer 128 020000000a10200080024000" + std::string(2 * 96, '0') + "0000000e00000006" +
                    std::string(2 * 16, '0') + "000000a9" + std::string(2 * 20, '0'));
    rebooting.sendOrder("adapterctl set 0 activation 0");
    rebooting.sendOrder("adapterctl set 0 activation-csf 1");
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostReasons("mixed"), ElementsAre("102", "115=169", "102", "115=169"))
        << "without another copy";
    EXPECT_THAT(batch.formatHostReasons("rebooting"), ElementsAre("102", "116=162"));
    EXPECT_THAT(batch.formatHostReasons("down"), IsEmpty()) << "it stays void";
}

TEST_F(FirmwareJob, AnOlderFileOfTheSameNameIsNeverWritten)
{
    const std::string older = firmware("13.0.0.1"), running = readFirmwareVersion({}, here);
    ASSERT_EQ(RM_ImportHBAFileA(older.c_str()), 0u);
    ASSERT_EQ(RM_SendHBAFileA(agent.host(), FITTING, older.c_str(), older.c_str()), 0u);

    Batch lost(BOE_JOB_FIRMWARE, folder.path("elsewhere/new.grp"));
    lost.add(BOE_LOCAL_HOST, here);
    lost.add("other", FITTING, agent.host());
    lost.runToEnd();
    EXPECT_THAT(lost.formatHostReasons(BOE_LOCAL_HOST), ElementsAre("102", "105=1"));
    EXPECT_THAT(lost.formatHostReasons("other"), ElementsAre("106", "108=1"));
    EXPECT_EQ(readFirmwareVersion({}, here), running);

    const std::string opcode = agent.query("opcodes").substr(0, 3);  // of the file that was sent
    for (const int wait : {1, 0}) {
        Batch unheard(BOE_JOB_FIRMWARE, firmware());
        unheard.add("other", FITTING, agent.host());
        unheard.setCallbackEnabled(wait);
        agent.sendOrder("refuse " + opcode + " ff 0 1");
        ASSERT_EQ(BOE_PreExecuteBatchJob(unheard.id, wait), BOE_RSLT_SUCCESS);
        while (unheard.add("other", FITTING) == BOE_RSLT_BUSY)
            std::this_thread::sleep_for(10ms);
        EXPECT_THAT(unheard.events(), IsEmpty());
        agent.sendOrder("normal");
        unheard.setCallbackEnabled(true);
        unheard.runToEnd();
        EXPECT_THAT(unheard.formatHostReasons("other"), ElementsAre("102", StartsWith("105=")));
        EXPECT_EQ(readFirmwareVersion(agent.host(), FITTING), running);
        if (wait)
            continue;
        ASSERT_EQ(BOE_PreExecuteBatchJob(unheard.id, 1), BOE_RSLT_SUCCESS);
        unheard.runToEnd();
        EXPECT_EQ(readFirmwareVersion(agent.host(), FITTING), NEW) << "once a copy has succeeded";
    }

    Batch bare(BOE_JOB_FIRMWARE, "new.grp");
    bare.add(BOE_LOCAL_HOST, here);
    bare.runToEnd();
    EXPECT_EQ(readFirmwareVersion({}, here), NEW) << "a bare name means the repository's file";
}

TEST_F(FirmwareJob, ACancelWaitsForTheAdapterThatIsBeingWritten)
{
    Batch batch(BOE_JOB_FIRMWARE, firmware());
    batch.add("other", FITTING, agent.host());
    batch.add(BOE_LOCAL_HOST, here);
    agent.sendOrder("silent 128");  // the first question for the download's results, which so lasts half a minute
    agent.sendOrder("times 128 1");
    ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
    while (agent.query("opcodes").find("12c") == std::string::npos && !batch.count(BOE_CB_JOB_DONE))
        std::this_thread::sleep_for(100ms);
    BOE_PauseBatchJob(batch.id);
    EXPECT_EQ(BOE_CancelBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_EQ(readFirmwareVersion(agent.host(), FITTING), NEW);
    EXPECT_EQ(batch.events().back().reason, BOE_CB_FWDL_START);
    EXPECT_NE(readFirmwareVersion({}, here), NEW);

    Batch waiting(BOE_JOB_FIRMWARE, firmware());
    waiting.add("other", FITTING, agent.host());
    BOE_PauseBatchJob(waiting.id);
    auto result = std::async(std::launch::async, BOE_PreExecuteBatchJob, waiting.id, 1);
    while (waiting.add("other", FITTING) != BOE_RSLT_BUSY)
        std::this_thread::sleep_for(10ms);
    BOE_CloseBatchJob(waiting.id);
    EXPECT_EQ(result.get(), BOE_RSLT_NO_SUCH_JOB);
}
