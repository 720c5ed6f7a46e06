// run: simhost --scenario storage.scn
#include "RmParams.h"
#include "platform/testing/JavaTest.h"
#include "platform/testing/JavaWrites.h"

namespace {

class PortSettings : public LoadedJavaTest {
protected:
    int firmwareValue(const std::string& param) const
    {
        const Java list = make("ArrayList");
        EXPECT_EQ(native("JniGetFwParams", {HERE, name, list}), 0);
        EXPECT_EQ(list.size(), 9);
        for (const Java& each : list.elements())
            if (each["name"] == param && each["zero"] == 0)
                return int(each["value"].number());
        return -1;
    }
    Java priorities() const
    {
        const Java info = make("PriorityLevelInfo");
        EXPECT_EQ(native("JniGetPriorityLevelList", {HERE, name, info}), 0);
        return info;
    }
    Java forcedSpeed() const
    {
        const Java attributes = make("HbaPortAttributes");
        EXPECT_EQ(native("JniGetAdapterPortAttributes", {HERE, name, attributes, false}), 0);
        return attributes["forcedLinkSpeed"];
    }

    sim::Port& adapter = port(0xE200);
    const HBA_NAME name = nameOf(adapter);
};

}  // namespace

TEST_F(PortSettings, FirmwareParametersAreSwitchesButForTheTopology)
{
    const struct {
        const char *param, *text, *listedAs;
        int value;
    } rows[] = {{"fa-pwwn", "ENABLED", "FA-PWWN", 1}, {"FA-PWWN", "1", "FA-PWWN", 0}, {"Topology", "2", "TOPOLOGY", 2}};
    for (const auto& row : rows) {
        EXPECT_EQ(native("JniSetFwParams", {HERE, name, row.param, row.text}), 0) << row.param;
        EXPECT_EQ(firmwareValue(row.listedAs), row.value) << row.param;
    }
}

TEST_F(PortSettings, TheFewerPriorityLevelsTheHigherTheFirst)
{
    ASSERT_EQ(native("JniSetVozudPriority", {HERE, name, 31}), 0);
    const std::vector<JavaList> rangesByCount[] = {
        {}, {{0, 1, 2}}, {{0, 1, 2}, {0, 2, 3}}, {{0, 1, 1}, {0, 2, 2}, {0, 3, 3}}};
    for (const auto& expected : rangesByCount) {
        adapter.changeSetting("fabric.priority-levels", std::to_string(expected.size()));
        const Java info = priorities();
        EXPECT_EQ(info["currentPriority"], 31);
        const Java ranges = info.call("getPriorityLevelRangeList");
        ASSERT_EQ(ranges.size(), int(expected.size()));
        for (int i = 0; i < ranges.size(); ++i)
            EXPECT_EQ(ranges[i].arguments("SetPriorityLevelRangeEntry"), expected[i]);
    }
}

TEST_F(PortSettings, WhateverFails)
{
    sim::sweepWrite({.write =
                         [&] {
                             return native("JniSetFwParams", {HERE, name, "FA-PWWN", "Enabled"});
                         },
                     .isDone = [&] { return firmwareValue("FA-PWWN") == 1; }});
    sim::sweepWrite({.write =
                         [&] {
                             return native("JniSetVozudPriority", {HERE, name, 5});
                         },
                     .isDone = [&] { return priorities()["currentPriority"] == 5; }});
    sim::sweepWrite({.write =
                         [&] {
                             return native("JniSetConfPortSpeed", {HERE, name, "8 Gbit/sec"});
                         },
                     .isDone = [&] { return forcedSpeed() == "8 Gbit/sec"; }});
}
