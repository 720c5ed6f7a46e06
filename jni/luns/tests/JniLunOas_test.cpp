// run: simhost --scenario luns.scn --net javaoas=10.71.0.1
#include "RmLuns.h"
#include "jni/luns/tests/LunTest.h"
#include "platform/testing/Sweep.h"
#include "rmapi/adapters/boards/EntryList.h"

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
    choose(GetParam());
    EXPECT_EQ(native("JniSetLunOASInfo", {host, name, name, target, 1, 1, 77}), 0);
    EXPECT_EQ(native("JniSetLunOASState", {host, name, name, target, 300, 1}), 0);
    Java luns = listed(target);
    EXPECT_THAT(each(luns, "oasStatus"), ElementsAre(0, 1, 0, 0, 0, 1));
    EXPECT_THAT(each(luns, "framePriority"), ElementsAre(0, 77, 0, 0, 0, 0));
    const auto kept = makeEntryList(&RM_OAS_LUN_LIST_V2::count, 6);
    EXPECT_EQ(RM_GetOASLunListV2(host, name, name, target, OAS_CONFIGURED, kept.get()), 0u);
    EXPECT_EQ(kept->count * 100 + kept->entries[0].priority, 277u);

    EXPECT_EQ(native("JniSetLunOASState", {host, name, name, target, -1, 1}), 4);
    EXPECT_EQ(native("JniSetLunOASState", {host, name, target, target, 0, 1}), 22);
    EXPECT_EQ(native("JniSetLunOASState", {host, name, name, target, -1, 0}), 0);
    EXPECT_EQ(each(listed(target), "oasStatus"), Numbers(6, 0));
}

TEST_P(LunPrioritiesOfEitherHost, AnOlderDriverTakesTheStateAlone)
{
    choose(GetParam(), {}, 0xE300);
    EXPECT_EQ(native("JniSetLunOASInfo", {host, name, name, target, 1, 1, 77}), 0);
    const Java luns = listed(target);
    EXPECT_THAT(each(luns, "oasStatus"), ElementsAre(0, 1));
    EXPECT_THAT(each(luns, "framePriority"), ElementsAre(0, 0));
    EXPECT_EQ(luns[0].arguments("setMasked"), nullptr);
}

TEST_F(LunPriorities, AVirtualPortIsTheInitiatorOfItsPriorities)
{
    choose(false, {ADD_VIRTUAL_PORT});
    native("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    EXPECT_EQ(native("JniSetLunOASInfo", {host, name, VIRTUAL_PORT, largeTarget, 2, 1, 9}), 0);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                HasSubstr("\ninitiatorHbaWwpn = 2F:00:00:00:00:00:00:01\nSCSI target = 50:2A:5A:50:00:00:01:01, "
                          "oslun=2, state=1, priority=9, option=2\n  RM_SetOASLunInfo() returned status=0\n"));
    native("JniSetJniDebugMode", {0});
    EXPECT_EQ(listedThroughVirtualPort(largeTarget)[2]["framePriority"], 9);

    agent->tell("normal");
    listedThroughVirtualPort(ITS_TARGET);
    const std::string initiator(std::begin(VIRTUAL_PORT.wwn), std::end(VIRTUAL_PORT.wwn));
    constexpr size_t LIST_OF_PRIORITIES = 3;  // after the LUNs and two capabilities
    EXPECT_THAT(agent->received().at(LIST_OF_PRIORITIES), HasSubstr(initiator));
}

TEST_F(LunPriorities, NoFailureIsTakenForAChangeOfPriority)
{
    choose(true);
    const auto isOn = [&] { return listed(target)[1]["oasStatus"] == 1; };
    for (const std::function<Java()>& set :
         std::vector<std::function<Java()>>{[&] {
                                                return native("JniSetLunOASState", {host, name, name, target, 1, 1});
                                            },
                                            [&] {
                                                return native("JniSetLunOASInfo", {host, name, name, target, 1, 1, 77});
                                            }}) {
        store().reset();
        const auto unchanged = [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, 1002) << call;
            EXPECT_EQ(sim::callCount(-1, "KDL_SetOASLun") + sim::callCount(-1, "KDL_SetOASLunV2"), 0u) << call;
        };
        sim::resetCallCounts();
        EXPECT_EQ(sweepCalls(set, unchanged), 0);
        EXPECT_GT(sim::callCount(-1, "KDL_SetOASLun") + sim::callCount(-1, "KDL_SetOASLunV2"), 0u);
        sim::sweep({.operation = [&] { return uint32_t(set().number()); },
                    .check =
                        [&](const sim::Outcome& outcome) {
                            EXPECT_EQ(outcome.status == 0, isOn());
                            EXPECT_EQ(set(), 0);
                        },
                    .only = [](const sim::Call& call) { return call.name.find("OAS") != std::string::npos; }});
    }
}
