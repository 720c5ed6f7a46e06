// CTest runs this file on a simulated host: --scenario luns.scn --net javaoas=10.71.0.1
// The remote host of these tests is in the simulated network "javaoas". docs/testing.md explains the options above.
#include "RmLuns.h"
#include "jni/luns/tests/LunTest.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/Sweep.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// OAS gives some LUNs priority over others. Each LUN has a state and, with newer drivers, a frame priority.
constexpr int OFF = 0, ON = 1;
constexpr int PRIORITY = 77, NO_PRIORITY = 0;
constexpr int ALL_LUNS = -1;
constexpr int TRACES_ON = 1, TRACES_OFF = 0;  // arguments of JniSetJniDebugMode()

class LunPriorities : public LunTest {
protected:
    LunPriorities() : LunTest("javaoas") {}

    // The initiator is the port or virtual port that sends commands to the target.
    Java setState(int lun, int state) const
    {
        const HBA_NAME initiator = portName;
        return callNative("JniSetLunOASState", {host, portName, initiator, target, lun, state});
    }
    Java setStateAndPriority(int lun, int state, int priority) const
    {
        const HBA_NAME initiator = portName;
        return callNative("JniSetLunOASInfo", {host, portName, initiator, target, lun, state, priority});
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
    // The test runs twice: for a port of this host, and for a port of a remote host. The target has six LUNs: 0 to 4
    // and 300.
    constexpr uint32_t LUN_COUNT = 6;
    selectPort(isLocal());
    EXPECT_EQ(setStateAndPriority(1, ON, PRIORITY), RM_STATUS_OK);
    EXPECT_EQ(setState(300, ON), RM_STATUS_OK);
    const Java luns = readLunList(target);
    EXPECT_THAT(collectNumbers(luns, "oasStatus"), ElementsAre(OFF, ON, OFF, OFF, OFF, ON));
    EXPECT_THAT(collectNumbers(luns, "framePriority"),
                ElementsAre(NO_PRIORITY, PRIORITY, NO_PRIORITY, NO_PRIORITY, NO_PRIORITY, NO_PRIORITY));

    // The settings of LUN 1 and LUN 300 are also stored for the next start of the driver.
    const auto storedList = makeEntryList(&RM_OAS_LUN_LIST_V2::count, LUN_COUNT);
    EXPECT_EQ(RM_GetOASLunListV2(host, portName, portName, target, OAS_CONFIGURED, storedList.get()), RM_STATUS_OK);
    EXPECT_EQ(storedList->count, 2u);
    EXPECT_EQ(storedList->entries[0].priority, PRIORITY);

    // The initiator must be the port itself or one of its virtual ports.
    constexpr int LUN = 0;
    const HBA_NAME unknownInitiator = target;
    EXPECT_EQ(callNative("JniSetLunOASState", {host, portName, unknownInitiator, target, LUN, ON}),
              RM_STATUS_ERROR_INITIATOR_NOT_FOUND);

    // For all LUNs together, OAS can be switched off, but not on.
    EXPECT_EQ(setState(ALL_LUNS, ON), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setState(ALL_LUNS, OFF), RM_STATUS_OK);
    EXPECT_EQ(collectNumbers(readLunList(target), "oasStatus"), Numbers(LUN_COUNT, OFF));
}

TEST_P(LunPrioritiesOfBothHosts, OlderDriverStoresStateWithoutPriority)
{
    // This adapter has an older driver, and its target has only two LUNs.
    constexpr uint16_t ADAPTER_WITH_OLDER_DRIVER = DIREZOV_G6;
    selectPort(isLocal(), {}, ADAPTER_WITH_OLDER_DRIVER);
    EXPECT_EQ(setStateAndPriority(1, ON, PRIORITY), RM_STATUS_OK);
    const Java luns = readLunList(target);
    EXPECT_THAT(collectNumbers(luns, "oasStatus"), ElementsAre(OFF, ON));
    EXPECT_THAT(collectNumbers(luns, "framePriority"), ElementsAre(NO_PRIORITY, NO_PRIORITY));
    EXPECT_EQ(luns[0].lastArguments("setMasked"), nullptr) << "this driver does not support LUN masks either";
}

TEST_F(LunPriorities, RequestsForVirtualPortContainItsName)
{
    selectRemotePort({ADD_VIRTUAL_PORT});

    // Change the settings of a LUN. The traces must contain the name of the virtual port.
    constexpr int LUN = 2, NEW_PRIORITY = 9;
    callNative("JniSetJniDebugMode", {TRACES_ON});
    testing::internal::CaptureStdout();
    EXPECT_EQ(callNative("JniSetLunOASInfo", {host, portName, VIRTUAL_PORT, largeTarget, LUN, ON, NEW_PRIORITY}),
              RM_STATUS_OK);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                HasSubstr("\ninitiatorHbaWwpn = 2F:00:00:00:00:00:00:01\nSCSI target = 50:2A:5A:50:00:00:01:01, "
                          "oslun=2, state=1, priority=9, option=2\n  RM_SetOASLunInfo() returned status=0\n"));
    callNative("JniSetJniDebugMode", {TRACES_OFF});
    EXPECT_EQ(readVirtualPortLunList(largeTarget)[LUN]["framePriority"], NEW_PRIORITY);

    // Read a list of LUNs. The fourth request reads their OAS settings, and must contain the name of the virtual port.
    agent->replyNormally();  // clears the list of received requests
    readVirtualPortLunList(VIRTUAL_PORT_TARGET);
    const std::string initiator(std::begin(VIRTUAL_PORT.wwn), std::end(VIRTUAL_PORT.wwn));
    constexpr size_t FOURTH_REQUEST = 3;
    EXPECT_THAT(agent->receivedRequests().at(FOURTH_REQUEST), HasSubstr(initiator));
}

TEST_F(LunPriorities, ReportsSuccessOnlyIfStateHasChanged)
{
    constexpr int LUN = 1;
    selectLocalPort();
    const auto isOn = [&] { return readLunList(target)[LUN]["oasStatus"] == ON; };
    const auto countChanges = [] {  // returns how many changes the driver has received
        constexpr int ANY_BOARD = -1;
        return sim::callCount(ANY_BOARD, "KDL_SetOASLun") + sim::callCount(ANY_BOARD, "KDL_SetOASLunV2");
    };
    const struct {
        const char* title;
        std::function<Java()> switchOn;
    } rows[] = {
        {"set the state", [&] { return setState(LUN, ON); }},
        {"set the state and the priority", [&] { return setStateAndPriority(LUN, ON, PRIORITY); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);

        // If a call into Java throws an exception, the driver must not receive the change.
        simulatedAdapters().restoreInitialState();
        sim::resetCallCounts();
        const auto expectNoChange = [&](const std::string& failedCall, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
            EXPECT_EQ(countChanges(), 0u) << failedCall;
        };
        EXPECT_EQ(repeatWithEachJavaCallFailing(row.switchOn, expectNoChange), RM_STATUS_OK);
        EXPECT_GT(countChanges(), 0u);

        // If a call to the driver fails, the native must return RM_STATUS_OK if OAS is on, and a failure if OAS is off.
        // When the native is called again, it must succeed.
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_EQ(outcome.status == RM_STATUS_OK, isOn());
            EXPECT_EQ(row.switchOn(), RM_STATUS_OK);
        };
        const auto isOasCall = [](const sim::Call& call) { return call.name.find("OAS") != std::string::npos; };
        sim::testWithEachCallFailing(
            {.operation = [&] { return uint32_t(row.switchOn().number()); }, .check = check, .filter = isOasCall});
    }
}
