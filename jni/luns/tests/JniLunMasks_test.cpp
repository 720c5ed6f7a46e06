// run: simhost --scenario luns.scn --net javamasks=10.71.0.1
#include <chrono>

#include "RmLuns.h"
#include "jni/luns/tests/LunTest.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/CtTest.h"

using testing::ElementsAre;

namespace {

// The test agent has two lists of masks. Changes and Java use these numbers for them:
constexpr int STORED = 1, IN_EFFECT = 2;
// The functions that read masks use these selectors:
constexpr int SELECT_IN_EFFECT = 0, SELECT_STORED = 1;

// What a change masks
constexpr int WHOLE_PORT = 1, WHOLE_TARGET = 2, ONE_LUN = 3;

// Requests to the agent
constexpr char READ_DRIVER_TYPE[] = "180", SET_LUN_MASK[] = "1e2", RESCAN_LUNS[] = "1e5";

// A driver type for which the native does not wait after a rescan
constexpr char SYNCHRONOUS_DRIVER[] = "00000000 00000002";

class LunMasks : public LunTest {
protected:
    LunMasks() : LunTest("javamasks") {}

    Java setMask(int list, int level, int lun, bool isMasked) const
    {
        return callNative("JniSetLunMasking", {host, portName, target, list, level, lun, isMasked});
    }
    Java rescan() const { return callNative("JniRescanLuns", {host, portName, target}); }

    // Returns 'm' for each masked LUN of the target, and '-' for each other LUN.
    std::string readMasks(uint32_t selector) const
    {
        const auto list = makeEntryList(&RM_LUN_LIST::count, 6);
        EXPECT_EQ(RM_GetLunList(host, portName, target, selector, list.get()), RM_STATUS_OK);
        std::string masks;
        for (const RM_LunEntry& entry : std::span(list->entries, list->count))
            masks += entry.flags ? '-' : 'm';
        return masks;
    }

    // Returns 1 if the target (level 1) or the whole port (other levels) is not masked.
    int64_t readUnmaskOverride(int level, int selector) const
    {
        const Java value = createObject("GenericInt");
        const Java targetArgument = level == 1 ? target : Java();
        EXPECT_EQ(callNative("JniGetLunUnmaskOverride", {host, portName, targetArgument, level, selector, value}),
                  RM_STATUS_OK);
        return value["value"].number();
    }

    // The calls of setMasked() that Java has to receive for a LUN
    static JavaList masks(bool isStored, bool isInEffect)
    {
        return {JavaList{isStored, STORED}, JavaList{isInEffect, IN_EFFECT}};
    }
};

}  // namespace

TEST_F(LunMasks, NativesChangeAndReadMasksOfRemoteHost)
{
    selectPort(false, {"set 0 lun-0-maskable 0"});

    // Mask one LUN.
    EXPECT_EQ(setMask(IN_EFFECT, ONE_LUN, 1, true), RM_STATUS_OK);
    EXPECT_EQ(readMasks(SELECT_IN_EFFECT), "-m----");
    EXPECT_EQ(readMasks(SELECT_STORED), "------");
    const Java luns = readLunList(target);
    EXPECT_EQ(luns[1].recordedCalls("setMasked"), masks(false, true));
    EXPECT_THAT(collectNumbers(luns, "maskable"), ElementsAre(0, 1, 1, 1, 1, 1));

    // Mask all LUNs of the target except for LUN 2, and read the masks again for two objects. The second object
    // contains a LUN that does not exist.
    EXPECT_EQ(setMask(STORED, WHOLE_TARGET, 0, true), RM_STATUS_OK);
    EXPECT_EQ(setMask(STORED, ONE_LUN, 2, false), RM_STATUS_OK);
    EXPECT_EQ(readMasks(SELECT_STORED), "mm-mmm");
    const JavaList lunObjects = {createObject("LunInfo").set("fcpLun", luns[5]["fcpLun"]),
                                 createObject("LunInfo").set("fcpLun", target)};
    EXPECT_EQ(callNative("JniGetLunMaskList", {host, portName, target, lunObjects}), RM_STATUS_OK);
    EXPECT_EQ(lunObjects[0].recordedCalls("setMasked"), masks(true, false));
    EXPECT_EQ(lunObjects[1].recordedCalls("setMasked"), masks(false, false));
    EXPECT_EQ(readUnmaskOverride(1, SELECT_STORED), 0);
    EXPECT_EQ(readUnmaskOverride(1, SELECT_IN_EFFECT), 1);
    EXPECT_EQ(readUnmaskOverride(0, SELECT_STORED), 1);

    // A rescan puts the stored masks into effect. The native gives the driver three seconds for this.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(rescan(), RM_STATUS_OK);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
    EXPECT_EQ(readMasks(SELECT_IN_EFFECT), "mm-mmm");

    // Invalid changes are refused.
    constexpr int UNKNOWN_LEVEL = 7, UNKNOWN_LUN = 255;
    EXPECT_EQ(setMask(STORED, WHOLE_PORT, 0, false), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setMask(STORED, WHOLE_TARGET, 0, false), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setMask(STORED, UNKNOWN_LEVEL, 0, true), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(setMask(STORED, ONE_LUN, UNKNOWN_LUN, true), RM_STATUS_ERROR_PARAM_VALUE);

    // Mask the whole port.
    EXPECT_EQ(setMask(STORED, WHOLE_PORT, 0, true), RM_STATUS_OK);
    EXPECT_EQ(readUnmaskOverride(2, SELECT_STORED), 0);

    // The native reports a refused change. If Java throws an exception, it sends no request.
    refuseRequests(SET_LUN_MASK, RM_STATUS_ERROR_TARGET_NOT_FOUND);
    EXPECT_NE(setMask(IN_EFFECT, ONE_LUN, 2, true), RM_STATUS_OK);
    agent->sendOrder("normal");
    const Java lastResult = runWithEachCallFailing([&] { return setMask(IN_EFFECT, ONE_LUN, 2, true); },
                                                   [&](const std::string& failedCall, const Java& result) {
                                                       EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
                                                       EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty())
                                                           << failedCall;
                                                   });
    EXPECT_EQ(lastResult, RM_STATUS_OK);
}

TEST_F(LunMasks, DoesNotWaitForOldDriverAfterRescan)
{
    selectPort(false);
    agent->sendOrder(formatAcceptOrder(READ_DRIVER_TYPE, SYNCHRONOUS_DRIVER));
    refuseRequests(RESCAN_LUNS, RM_STATUS_ERROR_TARGET_NOT_FOUND);

    // Five calls with a pause of three seconds would take at least 15 seconds, even on a fast machine.
    constexpr int CALLS = 5;
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < CALLS; ++i)
        EXPECT_EQ(rescan(), RM_STATUS_ERROR_TARGET_NOT_FOUND);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(CALLS * 3));
}

TEST_F(LunMasks, DoesNotRescanIfJavaThrows)
{
    selectPort(false);
    agent->sendOrder(formatAcceptOrder(READ_DRIVER_TYPE, SYNCHRONOUS_DRIVER));
    const Java lastResult = runWithEachCallFailing([&] { return rescan(); },
                                                   [&](const std::string& failedCall, const Java& result) {
                                                       EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
                                                       EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty())
                                                           << failedCall;
                                                   });
    EXPECT_EQ(lastResult, RM_STATUS_OK);
}

TEST_F(LunMasks, LocalPortHasNoMasks)
{
    selectPort(true);
    const Java lun = createObject("LunInfo");
    EXPECT_EQ(callNative("JniGetLunMaskList", {host, portName, target, JavaList{lun}}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(lun.lastArguments("setMasked"), nullptr);
}
