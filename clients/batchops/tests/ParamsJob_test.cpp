// run: simhost --scenario small_host.scn --net batch-params=10.65.0.1
// run: threads
#include <random>

#include "RmParams.h"
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

using testing::ElementsAre;

class ParamsJob : public BatchTest {
protected:
    static uint32_t valueOf(HBA_NAME host, HBA_NAME port, std::string_view name)
    {
        RM_DriverParam params[64];
        uint32_t count = std::size(params);
        EXPECT_EQ(RM_GetDriverParams(host, port, params, &count), 0u);
        const auto found = std::find_if(params, params + count, [&](auto& param) { return param.name == name; });
        return found == params + count ? UINT32_MAX : found->current;
    }

    Batch::Texts runWith(const std::string& file) const
    {
        Batch batch(BOE_JOB_DRIVER_PARAMS, file);
        batch.add("here", first);
        batch.runToEnd();
        return batch.formatHostReasons("here");
    }

    const HBA_NAME first = wwpnOf(port(0xE200)), second = wwpnOf(port(0xE200, 1));
};

}  // namespace

TEST_F(ParamsJob, TheLastOfManyEntriesReachesEveryHost)
{
    const sim::TestAgent agent("batch-params=10.65.0.2", "", "small_host2.scn");
    const HBA_NAME there = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};
    const std::string refused = "nodev-tmo=" + std::string(27, '0') + "999";
    std::vector<std::string> entries(130, "unknown-here=1");
    entries[64] = refused;
    entries[129] = "nodev-tmo=17";
    Batch batch(BOE_JOB_DRIVER_PARAMS, writeParameterFile(entries));
    batch.add(BOE_LOCAL_HOST, first);
    batch.add("other", there, agent.host());
    batch.runToEnd();

    EXPECT_EQ(valueOf({}, first, "nodev-tmo"), 17u);
    EXPECT_EQ(valueOf({}, second, "nodev-tmo"), 17u);
    EXPECT_EQ(valueOf(agent.host(), there, "nodev-tmo"), 17u);
    EXPECT_THAT(batch.formatHostReasons("other"), ElementsAre("109", testing::StartsWith("110="), "112=1"));
    for (const Batch::Event& event : batch.events())
        EXPECT_EQ(event.entry, event.reason == BOE_CB_DPDL_PARAM_FAILED ? refused.substr(0, 32) : "");
}

TEST_F(ParamsJob, WithoutTheGlobalFlagOnlyThePortIsSet)
{
    for (const int place : {0, 1})
        strcpy(port(0xE200, place)->driverVersion, "7.4.1");
    Batch batch(BOE_JOB_DRIVER_PARAMS, writeParameterFile({"nodev-tmo=21"}));
    batch.add(BOE_LOCAL_HOST, first, {}, 0);
    batch.add(BOE_LOCAL_HOST, first, {}, 1);
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostReasons(BOE_LOCAL_HOST), ElementsAre("109", "111"));
    EXPECT_EQ(std::pair(valueOf({}, first, "nodev-tmo"), valueOf({}, second, "nodev-tmo")), std::pair(21u, 30u));
    EXPECT_THAT(contentOf("/etc/frfc.conf"), testing::HasSubstr("frfc0_nodev_tmo = 21"));
}

TEST_F(ParamsJob, AFileGivesWhatItCountsAndHolds)
{
    const std::string header = sim::image::createDpvFile({}).substr(0, 56);
    const auto file = [&](std::string count, const std::string& entries) {
        count.resize(8);
        return folder.write("made.dpv", header + count + entries);
    };
    const struct {
        const char* count;
        std::string entries;
        uint32_t value;
    } rows[] = {
        {"2", "nodev-tmo=1,nodev-tmo=2,nodev-tmo=3", 2},
        {"200", "nodev-tmo=4,nodev-tmo=5,", 5},
        {"99999999", std::string("nodev-tmo=6\0,nodev-tmo=7", 24), 6},
        {"0", "nodev-tmo=8", 6},
        {"-1", "nodev-tmo=8", 6},
    };
    for (const auto& row : rows) {
        EXPECT_THAT(runWith(file(row.count, row.entries)), ElementsAre("109", "111")) << row.count;
        EXPECT_EQ(valueOf({}, first, "nodev-tmo"), row.value) << row.count;
    }
    for (const std::string& unreadable : {folder.path("none.dpv"), folder.write("short.dpv", header), folder.path("")})
        EXPECT_THAT(runWith(unreadable), ElementsAre("109", "112=1")) << unreadable;
}

TEST_F(ParamsJob, DamagedFilesEndWithAResult)
{
    const std::string whole = sim::image::createDpvFile({"first=1", "second=2", "third=3"});
    std::mt19937 random(11);
    for (int round = 0; round < 200; ++round) {
        std::string damaged = whole.substr(0, round % 2 ? random() % whole.size() + 1 : whole.size());
        for (int change = 0; change < 3; ++change)
            damaged[damaged.size() - 1 - random() % std::min<size_t>(damaged.size(), 32)] = char(random());
        EXPECT_THAT(runWith(folder.write("damaged.dpv", damaged)).back(), testing::AnyOf("111", "112=1"));
    }
}
