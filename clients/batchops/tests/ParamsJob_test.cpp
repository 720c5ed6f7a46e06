// CTest runs this file on a simulated host: --scenario small_host.scn --net batch-params=10.65.0.1
// ./test.sh tsan also runs this file, to find data races.
//
// docs/testing.md explains the options above.
#include <random>

#include "RmParams.h"
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

using testing::ElementsAre;

const std::string PORT_FAILED = withStatus(DPDL_FAILED, RM_STATUS_ERROR);

// Most of these tests set the driver parameter nodev-tmo, whose default is 30.
class ParamsJob : public BatchTest {
protected:
    // Returns the value of the driver parameter "nodev-tmo" for this port, or UINT32_MAX if the driver does not have
    // it.
    static uint32_t readNodevTimeout(HBA_NAME host, HBA_NAME port)
    {
        RM_DriverParam params[64];
        uint32_t count = std::size(params);
        EXPECT_EQ(RM_GetDriverParams(host, port, params, &count), RM_STATUS_OK);
        const auto isNodevTmo = [](const RM_DriverParam& param) { return param.name == std::string_view("nodev-tmo"); };
        const auto found = std::find_if(params, params + count, isNodevTmo);
        return found == params + count ? UINT32_MAX : found->current;
    }

    // Runs a job that sets the parameters of the file for the first port, and returns the events of this port.
    Batch::Texts runJobAndReturnEvents(const std::string& file) const
    {
        Batch batch(BOE_JOB_DRIVER_PARAMS, file);
        batch.addPort("this host", firstPort);
        batch.runToEnd();
        return batch.formatHostEvents("this host");
    }

    const HBA_NAME firstPort = wwpnOf(port(DIREZOV_G5)), secondPort = wwpnOf(port(DIREZOV_G5, 1));
};

}  // namespace

TEST_F(ParamsJob, SetsAllEntriesOnEachHost)
{
    // The number of entries has no limit. Only entry 64 and the last entry matter here. The driver does not have the
    // parameters of all other entries, which is no failure.
    constexpr size_t ENTRIES = 130, INVALID_ENTRY = 64;
    constexpr size_t REPORTED_ENTRY_SIZE = 32;  // of the field in which the callback receives an entry
    // The zeros make the entry longer than the field in which the callback receives it. The value 999 is above the
    // maximum of 255.
    const std::string invalidEntry = "nodev-tmo=" + std::string(27, '0') + "999";
    std::vector<std::string> entries(ENTRIES, "unknown-here=1");
    entries[INVALID_ENTRY] = invalidEntry;
    entries[ENTRIES - 1] = "nodev-tmo=17";
    const sim::TestAgent agent("batch-params=10.65.0.2", "", "small_host2.scn");
    const HBA_NAME remotePort = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};
    Batch batch(BOE_JOB_DRIVER_PARAMS, writeParameterFile(entries));
    batch.addPort(BOE_LOCAL_HOST, firstPort);
    batch.addPort("other", remotePort, agent.host());
    batch.runToEnd();

    // The job sets parameters for all ports of a host. So the second local port also has the new value.
    EXPECT_EQ(readNodevTimeout(LOCAL_HOST, firstPort), 17u);
    EXPECT_EQ(readNodevTimeout(LOCAL_HOST, secondPort), 17u);
    EXPECT_EQ(readNodevTimeout(agent.host(), remotePort), 17u);

    // Only the invalid entry is reported. Its text is cut at the size of the field.
    EXPECT_THAT(batch.formatHostEvents("other"),
                ElementsAre(DPDL_START, withAnyFailure(DPDL_PARAM_FAILED), PORT_FAILED));
    for (const Batch::Event& event : batch.events()) {
        const bool hasEntry = event.reason == BOE_CB_DPDL_PARAM_FAILED;
        EXPECT_EQ(event.entry, hasEntry ? invalidEntry.substr(0, REPORTED_ENTRY_SIZE) : "");
    }
}

TEST_F(ParamsJob, ChangesOnlyTheAddedPortWithoutTheGlobalFlag)
{
    // Only drivers before version 8 support parameters of single ports. So this test uses an older driver version.
    for (const int portIndex : {0, 1})
        strcpy(port(DIREZOV_G5, portIndex)->driverVersion, "7.4.1");
    Batch batch(BOE_JOB_DRIVER_PARAMS, writeParameterFile({"nodev-tmo=21"}));
    constexpr int32_t ONLY_THIS_PORT = 0, ALL_PORTS = 1;
    batch.addPort(BOE_LOCAL_HOST, firstPort, {}, ONLY_THIS_PORT);
    // The job already has this port, so the second call must have no effect.
    batch.addPort(BOE_LOCAL_HOST, firstPort, {}, ALL_PORTS);
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostEvents(BOE_LOCAL_HOST), ElementsAre(DPDL_START, DPDL_SUCCESS));
    EXPECT_EQ(readNodevTimeout(LOCAL_HOST, firstPort), 21u);
    EXPECT_EQ(readNodevTimeout(LOCAL_HOST, secondPort), 30u) << "the second port must keep the default";
    // The job has also stored the value for the next start of the driver. The driver calls the first port "frfc0".
    EXPECT_THAT(readFileContent("/etc/frfc.conf"), testing::HasSubstr("frfc0_nodev_tmo = 21"));
}

TEST_F(ParamsJob, ReadsAsManyEntriesAsTheHeaderSaysAndTheFileContains)
{
    // The header of a parameter file says how many entries follow, as a decimal text.
    const std::string headerWithoutCount =
        sim::image::createDriverParameterFile({}).substr(0, offsetof(BOE_PARAM_FILE_HEADER, count));
    const auto writeFile = [&](std::string count, const std::string& entries) {
        count.resize(sizeof BOE_PARAM_FILE_HEADER::count);
        return folder.write("made.dpv", headerWithoutCount + count + entries);
    };
    using namespace std::string_literals;
    const struct {
        const char* situation;
        const char* count;
        std::string entries;
        uint32_t expectedValue;  // the value of nodev-tmo after the job
    } rows[] = {
        {.situation = "more entries than the header says",
         .count = "2",
         .entries = "nodev-tmo=1,nodev-tmo=2,nodev-tmo=3",
         .expectedValue = 2},
        {.situation = "fewer entries than the header says",
         .count = "200",
         .entries = "nodev-tmo=4,nodev-tmo=5,",
         .expectedValue = 5},
        {.situation = "a NUL ends the entries",
         .count = "99999999",
         .entries = "nodev-tmo=6\0,nodev-tmo=7"s,
         .expectedValue = 6},
        {.situation = "a file without parameters changes nothing", .count = "0", .entries = "", .expectedValue = 6},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);
        EXPECT_THAT(runJobAndReturnEvents(writeFile(row.count, row.entries)), ElementsAre(DPDL_START, DPDL_SUCCESS));
        EXPECT_EQ(readNodevTimeout(LOCAL_HOST, firstPort), row.expectedValue);
    }

    // These files cannot be read: a missing file, a file that is shorter than the header, a folder, and a firmware
    // file. The job must report a failure for the port.
    const std::string shortFile = folder.write("short.dpv", headerWithoutCount);
    const std::string firmwareFile = folder.write("a.grp", sim::image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7"));
    for (const std::string& unreadableFile : {folder.path("none.dpv"), shortFile, folder.path(""), firmwareFile})
        EXPECT_THAT(runJobAndReturnEvents(unreadableFile), ElementsAre(DPDL_START, PORT_FAILED)) << unreadableFile;

    // The file contains a parameter, but its header does not contain the number of parameters.
    for (const char* count : {"", "0", "-1", "x"})
        EXPECT_THAT(runJobAndReturnEvents(writeFile(count, "nodev-tmo=8")), ElementsAre(DPDL_START, PORT_FAILED))
            << "count: " << count;
    EXPECT_THAT(runJobAndReturnEvents(writeFile("2", "")), ElementsAre(DPDL_START, PORT_FAILED))
        << "both parameters are missing";
    EXPECT_EQ(readNodevTimeout(LOCAL_HOST, firstPort), 6u) << "none of these files may change the parameter";
}

TEST_F(ParamsJob, ReportsAnEntryThatBeginsWithASpace)
{
    const std::string file = writeParameterFile({"unknown-here=1", "nodev-tmo=23", " lun-queue-depth=10"});
    EXPECT_THAT(runJobAndReturnEvents(file),
                ElementsAre(DPDL_START, withStatus(DPDL_PARAM_FAILED, RM_STATUS_ERROR_PARAM_NAME), PORT_FAILED));
    EXPECT_EQ(readNodevTimeout(LOCAL_HOST, firstPort), 23u) << "the job must set the other parameters";
}

TEST_F(ParamsJob, ReportsAResultForDamagedFiles)
{
    // In each round, three random bytes near the end of the file are wrong, and every second file is cut. The last
    // event must still be a result.
    constexpr size_t DAMAGED_SIZE = 32;  // the bytes at the end of the file that can be wrong
    const std::string completeFile = sim::image::createDriverParameterFile({"first=1", "second=2", "third=3"});
    std::mt19937 random(11);  // always the same seed, so that a failure can be repeated
    for (int round = 0; round < 200; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        const bool isCut = round % 2 != 0;
        std::string damagedFile =
            completeFile.substr(0, isCut ? random() % completeFile.size() + 1 : std::string::npos);
        for (int change = 0; change < 3; ++change) {
            const size_t distanceFromEnd = random() % std::min(damagedFile.size(), DAMAGED_SIZE);
            damagedFile[damagedFile.size() - 1 - distanceFromEnd] = char(random());
        }
        const std::string lastEvent = runJobAndReturnEvents(folder.write("damaged.dpv", damagedFile)).back();
        EXPECT_THAT(lastEvent, testing::AnyOf(DPDL_SUCCESS, PORT_FAILED));
    }
}
