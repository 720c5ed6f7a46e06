// run: simhost --scenario luns.scn --net javaoas=10.71.0.1
#include "RmLuns.h"
#include "jni/luns/tests/LunTest.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/Sweep.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr int OFF = 0, ON = 1;  // OAS states of a LUN
constexpr int PRIORITY = 77;
constexpr int ALL_LUNS = -1;

class LunPriorities : public LunTest {
protected:
    LunPriorities() : LunTest("javaoas") {}

    Java setState(int lun, int state) const
    {
        return callNative("JniSetLunOASState", {host, portName, portName, target, lun, state});
    }
    Java setStateAndPriority(int lun, int state, int priority) const
    {
        return callNative("JniSetLunOASInfo", {host, portName, portName, target, lun, state, priority});
    }
};

class LunPrioritiesOfBothHosts : public LunPriorities, public testing::WithParamInterface<bool> {
protected:
    static bool isLocal() { return GetParam(); }
};
ON_BOTH_HOSTS(LunPrioritiesOfBothHosts);

}  // namespace

TEST_P(LunPrioritiesOfBothHosts, ListShowsNewStateAndPriority)
{
    selectPort(isLocal());
    EXPECT_EQ(setStateAndPriority(1, ON, PRIORITY), RM_STATUS_OK);
    EXPECT_EQ(setState(300, ON), RM_STATUS_OK);
    const Java luns = readLunList(target);
    EXPECT_THAT(collectNumbers(luns, "oasStatus"), ElementsAre(OFF, ON, OFF, OFF, OFF, ON));
    EXPECT_THAT(collectNumbers(luns, "framePriority"), ElementsAre(0, PRIORITY, 0, 0, 0, 0));

    // The settings are also stored for the next start of the driver.
    const auto storedList = makeEntryList(&RM_OAS_LUN_LIST_V2::count, 6);
    EXPECT_EQ(RM_GetOASLunListV2(host, portName, portName, target, OAS_CONFIGURED, storedList.get()), RM_STATUS_OK);
    EXPECT_EQ(storedList->count, 2u);
    EXPECT_EQ(storedList->entries[0].priority, PRIORITY);

    // All LUNs together can only be switched off.
    EXPECT_EQ(setState(ALL_LUNS, ON), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(callNative("JniSetLunOASState", {host, portName, target, target, 0, ON}),
              RM_STATUS_ERROR_INITIATOR_NOT_FOUND);
    EXPECT_EQ(setState(ALL_LUNS, OFF), RM_STATUS_OK);
    EXPECT_EQ(collectNumbers(readLunList(target), "oasStatus"), Numbers(6, OFF));
}

TEST_P(LunPrioritiesOfBothHosts, OlderDriverStoresStateWithoutPriority)
{
    constexpr uint16_t ADAPTER_WITH_OLDER_DRIVER = 0xE300;
    selectPort(isLocal(), {}, ADAPTER_WITH_OLDER_DRIVER);
    EXPECT_EQ(setStateAndPriority(1, ON, PRIORITY), RM_STATUS_OK);
    const Java luns = readLunList(target);
    EXPECT_THAT(collectNumbers(luns, "oasStatus"), ElementsAre(OFF, ON));
    EXPECT_THAT(collectNumbers(luns, "framePriority"), ElementsAre(0, 0));
    EXPECT_EQ(luns[0].lastArguments("setMasked"), nullptr);
}

TEST_F(LunPriorities, RequestsForVirtualPortContainItsName)
{
    selectPort(false, {ADD_VIRTUAL_PORT});

    // When a setting is changed, the debug output contains the name of the virtual port.
    callNative("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    EXPECT_EQ(callNative("JniSetLunOASInfo", {host, portName, VIRTUAL_PORT, largeTarget, 2, ON, 9}), RM_STATUS_OK);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                HasSubstr("\ninitiatorHbaWwpn = 2F:00:00:00:00:00:00:01\nSCSI target = 50:2A:5A:50:00:00:01:01, "
                          "oslun=2, state=1, priority=9, option=2\n  RM_SetOASLunInfo() returned status=0\n"));
    callNative("JniSetJniDebugMode", {0});
    EXPECT_EQ(readVirtualPortLunList(largeTarget)[2]["framePriority"], 9);

    // When a list of LUNs is read, the fourth request reads their OAS settings.
    agent->sendOrder("normal");
    readVirtualPortLunList(VIRTUAL_PORT_TARGET);
    const std::string initiator(std::begin(VIRTUAL_PORT.wwn), std::end(VIRTUAL_PORT.wwn));
    constexpr size_t READ_OAS_LIST = 3;
    EXPECT_THAT(agent->receivedRequests().at(READ_OAS_LIST), HasSubstr(initiator));
}

TEST_F(LunPriorities, ReportsSuccessOnlyIfStateHasChanged)
{
    selectPort(true);
    const auto isOn = [&] { return readLunList(target)[1]["oasStatus"] == ON; };
    const auto countChanges = [] {
        return sim::callCount(-1, "KDL_SetOASLun") + sim::callCount(-1, "KDL_SetOASLunV2");
    };
    const std::function<Java()> operations[] = {[&] { return setState(1, ON); },
                                                [&] { return setStateAndPriority(1, ON, PRIORITY); }};
    for (const auto& switchOn : operations) {
        // If Java throws an exception, the driver receives no command.
        store().reset();
        sim::resetCallCounts();
        const auto expectNoChange = [&](const std::string& failedCall, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
            EXPECT_EQ(countChanges(), 0u) << failedCall;
        };
        EXPECT_EQ(runWithEachCallFailing(switchOn, expectNoChange), RM_STATUS_OK);
        EXPECT_GT(countChanges(), 0u);

        // If the driver fails, a repeated call succeeds.
        sim::testWithEachCallFailing(
            {.operation = [&] { return uint32_t(switchOn().number()); },
             .check =
                 [&](const sim::Outcome& outcome) {
                     EXPECT_EQ(outcome.status == RM_STATUS_OK, isOn());
                     EXPECT_EQ(switchOn(), RM_STATUS_OK);
                 },
             .filter = [](const sim::Call& call) { return call.name.find("OAS") != std::string::npos; }});
    }
}
