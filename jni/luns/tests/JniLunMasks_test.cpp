// run: simhost --scenario luns.scn --net javamasks=10.71.0.1
#include <chrono>

#include "RmLuns.h"
#include "jni/luns/tests/LunTest.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/CtTest.h"

using testing::ElementsAre;

namespace {

constexpr int STORED = 1, IN_FORCE = 2;                // scopes of a mask
constexpr int OF_PORT = 1, OF_TARGET = 2, OF_LUN = 3;  // its levels

class LunMasks : public LunTest {
protected:
    LunMasks() : LunTest("javamasks") {}
};

}  // namespace

TEST_F(LunMasks, MaskedOnAnotherHostAndSeenByTheRefresh)
{
    selectPort(false, {"set 0 lun-0-maskable 0"});
    const auto mask = [&](int scope, int level, int lun, bool masked) {
        return callNative("JniSetLunMasking", {host, name, target, scope, level, lun, masked});
    };
    const auto heldThere = [&](uint32_t selector) {
        const auto list = makeEntryList(&RM_LUN_LIST::count, 6);
        EXPECT_EQ(RM_GetLunList(host, name, target, selector, list.get()), 0u);
        std::string text;
        for (const RM_LunEntry& entry : std::span(list->entries, list->count))
            text += entry.flags ? '-' : 'm';
        return text;
    };
    const auto unmasked = [&](int level, int selector) {
        const Java value = createObject("GenericInt");
        EXPECT_EQ(
            callNative("JniGetLunUnmaskOverride", {host, name, level == 1 ? target : Java(), level, selector, value}),
            0);
        return value["value"].number();
    };
    const auto told = [](bool stored, bool inForce) { return JavaList{JavaList{stored, 1}, JavaList{inForce, 2}}; };

    EXPECT_EQ(mask(IN_FORCE, OF_LUN, 1, true), 0);
    EXPECT_EQ(heldThere(0) + heldThere(1),
              "-m----"
              "------");
    const Java luns = readLunList(target);
    EXPECT_EQ(luns[1].recordedCalls("setMasked"), told(false, true));
    EXPECT_THAT(collectNumbers(luns, "maskable"), ElementsAre(0, 1, 1, 1, 1, 1));

    EXPECT_EQ(mask(STORED, OF_TARGET, 0, true), 0);
    EXPECT_EQ(mask(STORED, OF_LUN, 2, false), 0);
    EXPECT_EQ(heldThere(1), "mm-mmm");
    const JavaList held = {createObject("LunInfo").set("fcpLun", luns[5]["fcpLun"]),
                           createObject("LunInfo").set("fcpLun", target)};
    EXPECT_EQ(callNative("JniGetLunMaskList", {host, name, target, held}), 0);
    EXPECT_EQ(held[0].recordedCalls("setMasked"), told(true, false));
    EXPECT_EQ(held[1].recordedCalls("setMasked"), told(false, false)) << "in no list";
    EXPECT_THAT((Numbers{unmasked(1, 1), unmasked(1, 0), unmasked(0, 1)}), ElementsAre(0, 1, 1));

    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(callNative("JniRescanLuns", {host, name, target}), 0);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::seconds(3));
    EXPECT_EQ(heldThere(0), "mm-mmm");

    EXPECT_EQ(mask(STORED, OF_PORT, 0, false), 4);
    EXPECT_EQ(mask(STORED, OF_TARGET, 0, false), 4);
    EXPECT_EQ(mask(STORED, 7, 0, true), 21);
    EXPECT_EQ(mask(STORED, OF_LUN, 255, true), 21);
    EXPECT_EQ(mask(STORED, OF_PORT, 0, true), 0);
    EXPECT_EQ(unmasked(2, 1), 0);

    agent->sendOrder("refuse 1e2 ff 0 1b");
    EXPECT_NE(mask(IN_FORCE, OF_LUN, 2, true), 0);
    agent->sendOrder("normal");
    const Java last = runWithEachCallFailing([&] { return mask(IN_FORCE, OF_LUN, 2, true); },
                                             [&](const std::string& call, const Java& result) {
                                                 EXPECT_EQ(result, 1002) << call;
                                                 EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty()) << call;
                                             });
    EXPECT_EQ(last, 0);
}

TEST_F(LunMasks, AnOldDriverGetsNoTimeForItsRescan)
{
    selectPort(false);
    agent->sendOrder(formatAcceptOrder("180", "00000000 00000002"));
    agent->sendOrder("refuse 1e5 ff 0 1b");
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 5; ++i)  // so that a busy machine is not taken for the pause
        EXPECT_EQ(callNative("JniRescanLuns", {host, name, target}), 27);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5 * 3));
}

TEST_F(LunMasks, NoRescanFollowsAGetterThatHasThrown)
{
    selectPort(false);
    agent->sendOrder(formatAcceptOrder("180", "00000000 00000002"));  // a driver that is not waited for
    const Java last = runWithEachCallFailing(
        [&] {
            return callNative("JniRescanLuns", {host, name, target});
        },
        [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, 1002) << call;
            EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty()) << call;
        });
    EXPECT_EQ(last, 0);
}

TEST_F(LunMasks, ThisHostRefreshesNoMasks)
{
    selectPort(true);
    const Java lun = createObject("LunInfo");
    EXPECT_EQ(callNative("JniGetLunMaskList", {host, name, target, JavaList{lun}}), 2);
    EXPECT_EQ(lun.lastArguments("setMasked"), nullptr);
}
