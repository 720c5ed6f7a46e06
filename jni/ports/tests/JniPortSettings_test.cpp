// run: simhost --scenario storage.scn
#include "RmParams.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

class PortSettings : public LoadedJavaTest {
protected:
    int firmwareValue(const std::string& param) const
    {
        const Java list = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetFwParams", {LOCAL_HOST, name, list}), 0);
        EXPECT_EQ(list.size(), 9);
        for (const Java& each : list.elements())
            if (each["name"] == param && each["zero"] == 0)
                return int(each["value"].number());
        return -1;
    }
    Java priorities() const
    {
        const Java info = createObject("PriorityLevelInfo");
        EXPECT_EQ(callNative("JniGetPriorityLevelList", {LOCAL_HOST, name, info}), 0);
        return info;
    }
    Java forcedSpeed() const
    {
        const Java attributes = createObject("HbaPortAttributes");
        EXPECT_EQ(callNative("JniGetAdapterPortAttributes", {LOCAL_HOST, name, attributes, false}), 0);
        return attributes["forcedLinkSpeed"];
    }

    sim::Port& adapter = port(0xE200);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(PortSettings, FirmwareParametersAreSwitchesButForTheTopology)
{
    const struct {
        const char *param, *text, *listedAs;
        int value;
    } rows[] = {{"fa-pwwn", "ENABLED", "FA-PWWN", 1}, {"FA-PWWN", "1", "FA-PWWN", 0}, {"Topology", "2", "TOPOLOGY", 2}};
    for (const auto& row : rows) {
        EXPECT_EQ(callNative("JniSetFwParams", {LOCAL_HOST, name, row.param, row.text}), 0) << row.param;
        EXPECT_EQ(firmwareValue(row.listedAs), row.value) << row.param;
    }
}

TEST_F(PortSettings, TheFewerPriorityLevelsTheHigherTheFirst)
{
    ASSERT_EQ(callNative("JniSetVozudPriority", {LOCAL_HOST, name, 31}), 0);
    const std::vector<JavaList> rangesByCount[] = {
        {}, {{0, 1, 2}}, {{0, 1, 2}, {0, 2, 3}}, {{0, 1, 1}, {0, 2, 2}, {0, 3, 3}}};
    for (const auto& expected : rangesByCount) {
        adapter.changeSetting("fabric.priority-levels", std::to_string(expected.size()));
        const Java info = priorities();
        EXPECT_EQ(info["currentPriority"], 31);
        const Java ranges = info.call("getPriorityLevelRangeList");
        ASSERT_EQ(ranges.size(), int(expected.size()));
        for (int i = 0; i < ranges.size(); ++i)
            EXPECT_EQ(ranges[i].lastArguments("SetPriorityLevelRangeEntry"), expected[i]);
    }
}

TEST_F(PortSettings, WhateverFails)
{
    sim::testWriteFailures({.write =
                                [&] {
                                    return callNative("JniSetFwParams", {LOCAL_HOST, name, "FA-PWWN", "Enabled"});
                                },
                            .isDone = [&] { return firmwareValue("FA-PWWN") == 1; }});
    sim::testWriteFailures({.write =
                                [&] {
                                    return callNative("JniSetVozudPriority", {LOCAL_HOST, name, 5});
                                },
                            .isDone = [&] { return priorities()["currentPriority"] == 5; }});
    sim::testWriteFailures({.write =
                                [&] {
                                    return callNative("JniSetConfPortSpeed", {LOCAL_HOST, name, "8 Gbit/sec"});
                                },
                            .isDone = [&] { return forcedSpeed() == "8 Gbit/sec"; }});
}
