// CTest runs this file on a simulated host: --scenario storage.scn
// docs/testing.md explains the options above.
#include "RmParams.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

class PortSettings : public LoadedJavaTest {
protected:
    // Returns the value of a firmware parameter, or -1 if Java does not receive this parameter. Adapters have 9
    // firmware parameters.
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
    Java setFirmwareParam(const char* param, const char* value) const
    {
        return callNative("JniSetFwParams", {LOCAL_HOST, name, param, value});
    }

    Java setPriority(int priority) const { return callNative("JniSetVozudPriority", {LOCAL_HOST, name, priority}); }
    Java readPriorities() const
    {
        const Java info = createObject("PriorityLevelInfo");
        EXPECT_EQ(callNative("JniGetPriorityLevelList", {LOCAL_HOST, name, info}), RM_STATUS_OK);
        return info;
    }

    Java setForcedSpeed(const char* speed) const
    {
        return callNative("JniSetConfPortSpeed", {LOCAL_HOST, name, speed});
    }
    Java readForcedSpeed() const
    {
        constexpr bool ON_KNOWN_THREAD = false;
        const Java attributes = createObject("HbaPortAttributes");
        EXPECT_EQ(callNative("JniGetAdapterPortAttributes", {LOCAL_HOST, name, attributes, ON_KNOWN_THREAD}),
                  RM_STATUS_OK);
        return attributes["forcedLinkSpeed"];
    }

    sim::Port& adapter = port(DIREZOV_G5);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(PortSettings, OnlyTextEnabledSwitchesFirmwareParameterOn)
{
    // Only the topology and the parameters for congestion accept numbers. All other parameters are switches: the text
    // "Enabled", in upper or lower case, switches them on. Any other text switches them off.
    const struct {
        const char* title;
        const char *param, *value, *nameInList;
        int storedValue;
    } rows[] = {
        {"switched on", "fa-pwwn", "ENABLED", "FA-PWWN", 1},
        {"switched off, although the text is a 1", "FA-PWWN", "1", "FA-PWWN", 0},
        {"a number", "Topology", "2", "TOPOLOGY", 2},
        {"a number for congestion", "CGN-BS", "4", "CGN-BS", 4},
        {"congestion management switched on", "CGN-MODE", "Enabled", "CGN-MODE", 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        EXPECT_EQ(setFirmwareParam(row.param, row.value), RM_STATUS_OK);
        EXPECT_EQ(readFirmwareParam(row.nameInList), row.storedValue);
    }
}

TEST_F(PortSettings, ReportsAdapterThatIsTooHotForFirmwareParameters)
{
    constexpr int TOO_HOT = 120;  // in degrees Celsius
    constexpr bool OVERHEATED = true;
    const Java list = createObject("ArrayList");
    sim::setTemperature(adapter, TOO_HOT, OVERHEATED);
    EXPECT_EQ(callNative("JniGetFwParams", {LOCAL_HOST, name, list}), RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(list.size(), 0);
}

TEST_F(PortSettings, ListsPriorityLevelsOfFabric)
{
    constexpr int PRIORITY = 31;
    ASSERT_EQ(setPriority(PRIORITY), RM_STATUS_OK);

    // For each priority level of the fabric, Java receives the lowest and the highest priority, and the level itself.
    constexpr int LOW = 1, MEDIUM = 2, HIGH = 3;
    const std::vector<JavaList> expectedLevels[] = {
        {},
        {{0, 31, MEDIUM}},
        {{0, 31, MEDIUM}, {32, 63, HIGH}},
        {{0, 31, LOW}, {32, 63, MEDIUM}, {64, 95, HIGH}},
    };
    for (const std::vector<JavaList>& expected : expectedLevels) {
        SCOPED_TRACE(testing::Message() << expected.size() << " levels");
        adapter.changeSetting("fabric.priority-levels", std::to_string(expected.size()));
        const Java info = readPriorities();
        EXPECT_EQ(info["currentPriority"], PRIORITY);
        const Java levels = info.call("getPriorityLevelRangeList");
        ASSERT_EQ(levels.size(), int(expected.size()));
        for (int i = 0; i < levels.size(); ++i)
            EXPECT_EQ(levels[i].lastArguments("SetPriorityLevelRangeEntry"), expected[i]) << "level " << i;
    }
}

TEST_F(PortSettings, FailedChangeIsReportedAndCanBeRepeated)
{
    // testWriteFailures() repeats the change. Each time, a different call into Java or to the adapter fails. `isDone`
    // returns whether the change was made.
    sim::testWriteFailures({.write = [&] { return setFirmwareParam("FA-PWWN", "Enabled"); },
                            .isDone = [&] { return readFirmwareParam("FA-PWWN") == 1; }});
    sim::testWriteFailures(
        {.write = [&] { return setPriority(5); }, .isDone = [&] { return readPriorities()["currentPriority"] == 5; }});
    sim::testWriteFailures({.write = [&] { return setForcedSpeed("8 Gbit/sec"); },
                            .isDone = [&] { return readForcedSpeed() == "8 Gbit/sec"; }});
}
