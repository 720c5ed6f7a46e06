// run: simhost --scenario storage.scn
#include "RmParams.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

class PortSettings : public LoadedJavaTest {
protected:
    int readFirmwareParam(const std::string& param) const
    {
        const Java list = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetFwParams", {LOCAL_HOST, name, list}), RM_STATUS_OK);
        EXPECT_EQ(list.size(), 9);
        for (const Java& entry : list.elements())
            if (entry["name"] == param && entry["zero"] == 0)
                return int(entry["value"].number());
        return -1;
    }
    Java readPriorities() const
    {
        const Java info = createObject("PriorityLevelInfo");
        EXPECT_EQ(callNative("JniGetPriorityLevelList", {LOCAL_HOST, name, info}), RM_STATUS_OK);
        return info;
    }
    Java readForcedSpeed() const
    {
        const Java attributes = createObject("HbaPortAttributes");
        EXPECT_EQ(callNative("JniGetAdapterPortAttributes", {LOCAL_HOST, name, attributes, false}), RM_STATUS_OK);
        return attributes["forcedLinkSpeed"];
    }

    sim::Port& adapter = port(0xE200);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(PortSettings, SetsFirmwareParameters)
{
    // Only the topology is a number. All other parameters are switches: "Enabled" in any case sets them to 1.
    const struct {
        const char *param, *value, *nameInList;
        int storedValue;
    } rows[] = {{"fa-pwwn", "ENABLED", "FA-PWWN", 1}, {"FA-PWWN", "1", "FA-PWWN", 0}, {"Topology", "2", "TOPOLOGY", 2}};
    for (const auto& row : rows) {
        EXPECT_EQ(callNative("JniSetFwParams", {LOCAL_HOST, name, row.param, row.value}), RM_STATUS_OK) << row.param;
        EXPECT_EQ(readFirmwareParam(row.nameInList), row.storedValue) << row.param;
    }
}

TEST_F(PortSettings, ListsPriorityLevelsOfFabric)
{
    ASSERT_EQ(callNative("JniSetVozudPriority", {LOCAL_HOST, name, 31}), RM_STATUS_OK);
    // The ranges for 0 to 3 levels. The last number is 1 for low, 2 for medium and 3 for high.
    const std::vector<JavaList> rangesByCount[] = {
        {}, {{0, 1, 2}}, {{0, 1, 2}, {0, 2, 3}}, {{0, 1, 1}, {0, 2, 2}, {0, 3, 3}}};
    for (const auto& expected : rangesByCount) {
        adapter.changeSetting("fabric.priority-levels", std::to_string(expected.size()));
        const Java info = readPriorities();
        EXPECT_EQ(info["currentPriority"], 31);
        const Java ranges = info.call("getPriorityLevelRangeList");
        ASSERT_EQ(ranges.size(), int(expected.size()));
        for (int i = 0; i < ranges.size(); ++i)
            EXPECT_EQ(ranges[i].lastArguments("SetPriorityLevelRangeEntry"), expected[i]);
    }
}

TEST_F(PortSettings, FailedChangeIsReportedAndCanBeRepeated)
{
    sim::testWriteFailures({.write =
                                [&] {
                                    return callNative("JniSetFwParams", {LOCAL_HOST, name, "FA-PWWN", "Enabled"});
                                },
                            .isDone = [&] { return readFirmwareParam("FA-PWWN") == 1; }});
    sim::testWriteFailures({.write =
                                [&] {
                                    return callNative("JniSetVozudPriority", {LOCAL_HOST, name, 5});
                                },
                            .isDone = [&] { return readPriorities()["currentPriority"] == 5; }});
    sim::testWriteFailures({.write =
                                [&] {
                                    return callNative("JniSetConfPortSpeed", {LOCAL_HOST, name, "8 Gbit/sec"});
                                },
                            .isDone = [&] { return readForcedSpeed() == "8 Gbit/sec"; }});
}
