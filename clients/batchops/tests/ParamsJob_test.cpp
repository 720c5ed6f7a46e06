// run: simhost --scenario small_host.scn --net batch-params=10.65.0.1
// run: threads
#include <random>

#include "RmParams.h"
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

using testing::ElementsAre;

const std::string PORT_FAILED = withStatus(DPDL_FAILED, RM_STATUS_ERROR);

class ParamsJob : public BatchTest {
protected:
    static uint32_t readParameter(HBA_NAME host, HBA_NAME port, std::string_view name)
    {
        RM_DriverParam params[64];
        uint32_t count = std::size(params);
        EXPECT_EQ(RM_GetDriverParams(host, port, params, &count), RM_STATUS_OK);
        const auto found = std::find_if(params, params + count, [&](auto& param) { return param.name == name; });
        return found == params + count ? UINT32_MAX : found->current;
    }

    Batch::Texts runWith(const std::string& writeFile) const
    {
        Batch batch(BOE_JOB_DRIVER_PARAMS, writeFile);
        batch.addPort("here", first);
        batch.runToEnd();
        return batch.formatHostEvents("here");
    }

    const HBA_NAME first = wwpnOf(port(0xE200)), second = wwpnOf(port(0xE200, 1));
};

}  // namespace

TEST_F(ParamsJob, SetsAllEntriesOnEachHost)
{
    const sim::TestAgent agent("batch-params=10.65.0.2", "", "small_host2.scn");
    const HBA_NAME remotePort = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};
    const std::string rejectedEntry = "nodev-tmo=" + std::string(27, '0') + "999";
    std::vector<std::string> entries(130, "unknown-here=1");
    entries[64] = rejectedEntry;
    entries[129] = "nodev-tmo=17";
    Batch batch(BOE_JOB_DRIVER_PARAMS, writeParameterFile(entries));
    batch.addPort(BOE_LOCAL_HOST, first);
    batch.addPort("other", remotePort, agent.host());
    batch.runToEnd();

    EXPECT_EQ(readParameter({}, first, "nodev-tmo"), 17u);
    EXPECT_EQ(readParameter({}, second, "nodev-tmo"), 17u);
    EXPECT_EQ(readParameter(agent.host(), remotePort, "nodev-tmo"), 17u);
    const std::string entryFailed = std::to_string(BOE_CB_DPDL_PARAM_FAILED) + "=";
    EXPECT_THAT(batch.formatHostEvents("other"),
                ElementsAre(DPDL_START, testing::StartsWith(entryFailed), PORT_FAILED));
    for (const Batch::Event& event : batch.events())
        EXPECT_EQ(event.entry, event.reason == BOE_CB_DPDL_PARAM_FAILED ? rejectedEntry.substr(0, 32) : "");
}

TEST_F(ParamsJob, SetsOnlyThePortWithoutTheGlobalFlag)
{
    for (const int portIndex : {0, 1})
        strcpy(port(0xE200, portIndex)->driverVersion, "7.4.1");
    Batch batch(BOE_JOB_DRIVER_PARAMS, writeParameterFile({"nodev-tmo=21"}));
    constexpr int32_t ONLY_THIS_PORT = 0, ALL_PORTS = 1;
    batch.addPort(BOE_LOCAL_HOST, first, {}, ONLY_THIS_PORT);
    batch.addPort(BOE_LOCAL_HOST, first, {}, ALL_PORTS);  // must have no effect, because the job has the port already
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostEvents(BOE_LOCAL_HOST), ElementsAre(DPDL_START, DPDL_SUCCESS));
    EXPECT_EQ(std::pair(readParameter({}, first, "nodev-tmo"), readParameter({}, second, "nodev-tmo")),
              std::pair(21u, 30u));
    EXPECT_THAT(contentOf("/etc/frfc.conf"), testing::HasSubstr("frfc0_nodev_tmo = 21"));
}

TEST_F(ParamsJob, ReadsAsManyEntriesAsTheHeaderSaysAndTheFileContains)
{
    const std::string header = sim::image::createDpvFile({}).substr(0, offsetof(BOE_PARAM_FILE_HEADER, count));
    const auto writeFile = [&](std::string count, const std::string& entries) {
        count.resize(sizeof BOE_PARAM_FILE_HEADER::count);
        return folder.write("made.dpv", header + count + entries);
    };
    const struct {
        const char* count;
        std::string entries;
        uint32_t value;  // the value of nodev-tmo after the job
    } rows[] = {
        {"2", "nodev-tmo=1,nodev-tmo=2,nodev-tmo=3", 2},
        {"200", "nodev-tmo=4,nodev-tmo=5,", 5},
        {"99999999", std::string("nodev-tmo=6\0,nodev-tmo=7", 24), 6},
        {"0", "nodev-tmo=8", 6},
        {"-1", "nodev-tmo=8", 6},
    };
    for (const auto& row : rows) {
        EXPECT_THAT(runWith(writeFile(row.count, row.entries)), ElementsAre(DPDL_START, DPDL_SUCCESS)) << row.count;
        EXPECT_EQ(readParameter({}, first, "nodev-tmo"), row.value) << row.count;
    }
    for (const std::string& unreadableFile :
         {folder.path("none.dpv"), folder.write("short.dpv", header), folder.path("")})
        EXPECT_THAT(runWith(unreadableFile), ElementsAre(DPDL_START, PORT_FAILED)) << unreadableFile;
}

TEST_F(ParamsJob, ReportsAResultForDamagedFiles)
{
    const std::string completeFile = sim::image::createDpvFile({"first=1", "second=2", "third=3"});
    std::mt19937 random(11);
    for (int round = 0; round < 200; ++round) {
        std::string damaged =
            completeFile.substr(0, round % 2 ? random() % completeFile.size() + 1 : completeFile.size());
        for (int change = 0; change < 3; ++change)
            damaged[damaged.size() - 1 - random() % std::min<size_t>(damaged.size(), 32)] = char(random());
        EXPECT_THAT(runWith(folder.write("damaged.dpv", damaged)).back(), testing::AnyOf(DPDL_SUCCESS, PORT_FAILED));
    }
}
