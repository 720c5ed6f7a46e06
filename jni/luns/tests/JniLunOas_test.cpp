// run: simhost --scenario luns.scn --net javaoas=10.71.0.1
#include "RmLuns.h"
#include "jni/luns/tests/LunTest.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/Sweep.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class LunPriorities : public LunTest {
protected:
    LunPriorities() : LunTest("javaoas") {}
};

class LunPrioritiesOfEitherHost : public LunPriorities, public testing::WithParamInterface<bool> {};
HERE_AND_THERE(LunPrioritiesOfEitherHost);

}  // namespace

TEST_P(LunPrioritiesOfEitherHost, PrioritiesShowInTheNextList)
{
    selectPort(GetParam());
    EXPECT_EQ(callNative("JniSetLunOASInfo", {host, name, name, target, 1, 1, 77}), 0);
    EXPECT_EQ(callNative("JniSetLunOASState", {host, name, name, target, 300, 1}), 0);
    Java luns = readLunList(target);
    EXPECT_THAT(collectNumbers(luns, "oasStatus"), ElementsAre(0, 1, 0, 0, 0, 1));
    EXPECT_THAT(collectNumbers(luns, "framePriority"), ElementsAre(0, 77, 0, 0, 0, 0));
    const auto kept = makeEntryList(&RM_OAS_LUN_LIST_V2::count, 6);
    EXPECT_EQ(RM_GetOASLunListV2(host, name, name, target, OAS_CONFIGURED, kept.get()), 0u);
    EXPECT_EQ(kept->count * 100 + kept->entries[0].priority, 277u);

    EXPECT_EQ(callNative("JniSetLunOASState", {host, name, name, target, -1, 1}), 4);
    EXPECT_EQ(callNative("JniSetLunOASState", {host, name, target, target, 0, 1}), 22);
    EXPECT_EQ(callNative("JniSetLunOASState", {host, name, name, target, -1, 0}), 0);
    EXPECT_EQ(collectNumbers(readLunList(target), "oasStatus"), Numbers(6, 0));
}

TEST_P(LunPrioritiesOfEitherHost, AnOlderDriverTakesTheStateAlone)
{
    selectPort(GetParam(), {}, 0xE300);
    EXPECT_EQ(callNative("JniSetLunOASInfo", {host, name, name, target, 1, 1, 77}), 0);
    const Java luns = readLunList(target);
    EXPECT_THAT(collectNumbers(luns, "oasStatus"), ElementsAre(0, 1));
    EXPECT_THAT(collectNumbers(luns, "framePriority"), ElementsAre(0, 0));
    EXPECT_EQ(luns[0].lastArguments("setMasked"), nullptr);
}

TEST_F(LunPriorities, AVirtualPortIsTheInitiatorOfItsPriorities)
{
    selectPort(false, {ADD_VIRTUAL_PORT});
    callNative("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    EXPECT_EQ(callNative("JniSetLunOASInfo", {host, name, VIRTUAL_PORT, largeTarget, 2, 1, 9}), 0);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                HasSubstr("\ninitiatorHbaWwpn = 2F:00:00:00:00:00:00:01\nSCSI target = 50:2A:5A:50:00:00:01:01, "
                          "oslun=2, state=1, priority=9, option=2\n  RM_SetOASLunInfo() returned status=0\n"));
    callNative("JniSetJniDebugMode", {0});
    EXPECT_EQ(readVirtualPortLunList(largeTarget)[2]["framePriority"], 9);

    agent->sendOrder("normal");
    readVirtualPortLunList(VIRTUAL_PORT_TARGET);
    const std::string initiator(std::begin(VIRTUAL_PORT.wwn), std::end(VIRTUAL_PORT.wwn));
    constexpr size_t LIST_OF_PRIORITIES = 3;  // after the LUNs and two capabilities
    EXPECT_THAT(agent->receivedRequests().at(LIST_OF_PRIORITIES), HasSubstr(initiator));
}

TEST_F(LunPriorities, NoFailureIsTakenForAChangeOfPriority)
{
    selectPort(true);
    const auto isOn = [&] { return readLunList(target)[1]["oasStatus"] == 1; };
    for (const std::function<Java()>& set : std::vector<std::function<Java()>>{
             [&] {
                 return callNative("JniSetLunOASState", {host, name, name, target, 1, 1});
             },
             [&] {
                 return callNative("JniSetLunOASInfo", {host, name, name, target, 1, 1, 77});
             }}) {
        store().reset();
        const auto unchanged = [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, 1002) << call;
            EXPECT_EQ(sim::callCount(-1, "KDL_SetOASLun") + sim::callCount(-1, "KDL_SetOASLunV2"), 0u) << call;
        };
        sim::resetCallCounts();
        EXPECT_EQ(runWithEachCallFailing(set, unchanged), 0);
        EXPECT_GT(sim::callCount(-1, "KDL_SetOASLun") + sim::callCount(-1, "KDL_SetOASLunV2"), 0u);
        sim::testWithEachCallFailing(
            {.operation = [&] { return uint32_t(set().number()); },
             .check =
                 [&](const sim::Outcome& outcome) {
                     EXPECT_EQ(outcome.status == 0, isOn());
                     EXPECT_EQ(set(), 0);
                 },
             .filter = [](const sim::Call& call) { return call.name.find("OAS") != std::string::npos; }});
    }
}
