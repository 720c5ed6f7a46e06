// CTest runs this file on a simulated host: --scenario luns.scn --net javamasks=10.71.0.1
// The remote host of these tests is in the simulated network "javamasks". docs/testing.md explains the options above.
#include <chrono>

#include "RmLuns.h"
#include "jni/luns/tests/LunTest.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/CtTest.h"

using testing::ElementsAre;

namespace {

// These numbers select one of the test agent's two lists of masks: the stored masks, or the masks that are in effect.
constexpr int STORED = 1, IN_EFFECT = 2;
// RM_GetLunList() and the native JniGetLunUnmaskOverride use other numbers for the same two lists.
constexpr int SELECT_IN_EFFECT = 0, SELECT_STORED = 1;

// What a change masks
constexpr int WHOLE_PORT = 1, WHOLE_TARGET = 2, ONE_LUN = 3;

constexpr int ANY_LUN = 0;  // the LUN of a change that concerns all LUNs

constexpr bool MASK = true, UNMASK = false;

constexpr std::chrono::seconds RESCAN_DELAY(3);  // the native waits for this time after a rescan

// A reply of the agent, which reports a driver of type 2. After a rescan, the native does not wait for
// such an old driver.
constexpr char OLD_DRIVER[] = "00000000 00000002";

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

    // These functions return whether the whole target or port is masked. Their native has its own level numbers: 1 for
    // the target, and any other number for the port.
    enum { MASKED = 0, NOT_MASKED = 1 };
    enum { LEVEL_TARGET = 1, LEVEL_PORT = 0, OTHER_LEVEL_OF_PORT = 2 };
    int64_t readMaskOfTarget(int selector) const { return readUnmaskOverride(LEVEL_TARGET, target, selector); }
    int64_t readMaskOfPort(int level, int selector) const { return readUnmaskOverride(level, nullptr, selector); }
    int64_t readUnmaskOverride(int level, const Java& ofTarget, int selector) const
    {
        const Java value = createObject("GenericInt");
        EXPECT_EQ(callNative("JniGetLunUnmaskOverride", {host, portName, ofTarget, level, selector, value}),
                  RM_STATUS_OK);
        return value["value"].number();
    }

    struct LunMask {
        bool isStored, isInEffect;
    };
    // Returns the arguments of the two calls of setMasked() that Java has to receive for a LUN with this mask.
    static JavaList getExpectedMasks(const LunMask& mask)
    {
        return {JavaList{mask.isStored, STORED}, JavaList{mask.isInEffect, IN_EFFECT}};
    }

    // Lets each call from the native into Java throw an exception in turn. Expects that the native then fails, and
    // sends no request to the agent. Without an exception, the native must succeed.
    void testWithJavaExceptions(const std::function<Java()>& change) const
    {
        const auto expectNoRequest = [&](const std::string& failedCall, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
            EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty()) << failedCall;
        };
        EXPECT_EQ(repeatWithEachJavaCallFailing(change, expectNoRequest), RM_STATUS_OK);
    }
};

}  // namespace

TEST_F(LunMasks, NativesChangeAndReadMasksOfRemoteHost)
{
    // The remote host reports that LUN 0 cannot be masked.
    selectRemotePort({"set 0 lun-0-maskable 0"});

    // Mask LUN 1 at once, without storing the mask. readMasks() returns a character for each of the six LUNs: "m" if
    // the LUN is masked, and otherwise "-".
    EXPECT_EQ(setMask(IN_EFFECT, ONE_LUN, 1, MASK), RM_STATUS_OK);
    EXPECT_EQ(readMasks(SELECT_IN_EFFECT), "-m----");
    EXPECT_EQ(readMasks(SELECT_STORED), "------");
    const Java luns = readLunList(target);
    EXPECT_EQ(luns[1].recordedCalls("setMasked"), getExpectedMasks({.isStored = false, .isInEffect = true}));
    EXPECT_THAT(collectNumbers(luns, "maskable"), ElementsAre(0, 1, 1, 1, 1, 1)) << "only LUN 0 cannot be masked";

    // Store masks for all LUNs of the target except LUN 2. The test agent reports that LUN 0 cannot be masked, but does
    // not refuse such a mask.
    EXPECT_EQ(setMask(STORED, WHOLE_TARGET, ANY_LUN, MASK), RM_STATUS_OK);
    EXPECT_EQ(setMask(STORED, ONE_LUN, 2, UNMASK), RM_STATUS_OK);
    EXPECT_EQ(readMasks(SELECT_STORED), "mm-mmm");
    EXPECT_EQ(readMaskOfTarget(SELECT_STORED), MASKED);
    EXPECT_EQ(readMaskOfTarget(SELECT_IN_EFFECT), NOT_MASKED);
    EXPECT_EQ(readMaskOfPort(LEVEL_PORT, SELECT_STORED), NOT_MASKED);  // only one target of the port is masked

    // JniGetLunMaskList reads the masks of given LUNs. Call it for a masked LUN, and for a LUN that does not exist.
    const Java maskedLun = createObject("LunInfo").set("fcpLun", luns[5]["fcpLun"]);
    const Java unknownLun = createObject("LunInfo").set("fcpLun", target);  // any other 8 bytes
    EXPECT_EQ(callNative("JniGetLunMaskList", {host, portName, target, JavaList{maskedLun, unknownLun}}), RM_STATUS_OK);
    EXPECT_EQ(maskedLun.recordedCalls("setMasked"), getExpectedMasks({.isStored = true, .isInEffect = false}));
    EXPECT_EQ(unknownLun.recordedCalls("setMasked"), getExpectedMasks({.isStored = false, .isInEffect = false}));

    // A rescan puts the stored masks into effect. The native waits afterwards, because the driver rescans in the
    // background.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(rescan(), RM_STATUS_OK);
    EXPECT_GE(std::chrono::steady_clock::now() - start, RESCAN_DELAY);
    EXPECT_EQ(readMasks(SELECT_IN_EFFECT), "mm-mmm");

    // Invalid changes are refused. A whole port or target can only be masked, but not unmasked.
    constexpr int UNKNOWN_LEVEL = 7, UNKNOWN_LUN = 255;
    EXPECT_EQ(setMask(STORED, WHOLE_PORT, ANY_LUN, UNMASK), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setMask(STORED, WHOLE_TARGET, ANY_LUN, UNMASK), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setMask(STORED, UNKNOWN_LEVEL, ANY_LUN, MASK), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(setMask(STORED, ONE_LUN, UNKNOWN_LUN, MASK), RM_STATUS_ERROR_PARAM_VALUE);

    // A whole port can be masked, too. The native that reads this mask accepts two numbers for the level of a port.
    EXPECT_EQ(setMask(STORED, WHOLE_PORT, ANY_LUN, MASK), RM_STATUS_OK);
    EXPECT_EQ(readMaskOfPort(OTHER_LEVEL_OF_PORT, SELECT_STORED), MASKED);

    // The agent refuses a change. The native must report this.
    agent->refuse(opcodes::SET_LUN_MASK, RM_STATUS_ERROR_TARGET_NOT_FOUND);
    EXPECT_NE(setMask(IN_EFFECT, ONE_LUN, 2, MASK), RM_STATUS_OK);

    // If a call into Java throws an exception, the native must not send its request.
    agent->replyNormally();
    testWithJavaExceptions([&] { return setMask(IN_EFFECT, ONE_LUN, 2, MASK); });
}

TEST_F(LunMasks, DoesNotWaitForOldDriverAfterRescan)
{
    // An old driver has already finished the rescan when the request returns. So the native must not wait for three
    // seconds. For newer drivers, it waits even if the agent refuses the rescan.
    selectRemotePort();
    agent->sendOrder(formatOrderToReplyWithPayload(opcodes::DRIVER_TYPE, OLD_DRIVER));
    agent->refuse(opcodes::RESCAN_LUNS, RM_STATUS_ERROR_TARGET_NOT_FOUND);  // so that the calls are fast

    // On a busy machine, a single call could take three seconds even without a pause. So measure several calls.
    constexpr int CALLS = 5;
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < CALLS; ++i)
        EXPECT_EQ(rescan(), RM_STATUS_ERROR_TARGET_NOT_FOUND);
    EXPECT_LT(std::chrono::steady_clock::now() - start, CALLS * RESCAN_DELAY);
}

TEST_F(LunMasks, DoesNotRescanIfJavaThrows)
{
    // testWithJavaExceptions() expects that the agent receives no request after an exception. The old driver only saves
    // time: with a newer driver, the native waits for three seconds after each rescan.
    selectRemotePort();
    agent->sendOrder(formatOrderToReplyWithPayload(opcodes::DRIVER_TYPE, OLD_DRIVER));
    testWithJavaExceptions([&] { return rescan(); });
}

TEST_F(LunMasks, LocalPortHasNoMasks)
{
    selectLocalPort();
    const Java lun = createObject("LunInfo");
    EXPECT_EQ(callNative("JniGetLunMaskList", {host, portName, target, JavaList{lun}}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(lun.lastArguments("setMasked"), nullptr);
}
