// CTest runs this file on a simulated host: --net jni-names=10.96.0.1
// The remote host of these tests is in the simulated network "jni-names". docs/testing.md explains the options above.
#include <gmock/gmock.h>

#include <thread>

#include "jni/maintenance/tests/NamesTest.h"
#include "simulation/testing/CtTest.h"

namespace {

// Each test uses another port, because the management library stores pending changes in a file.
class Names : public NamesTest {};

}  // namespace

TEST_F(Names, ChangeTakesEffectAfterRestart)
{
    sim::Port& adapter = port(DIREZOV_G5);
    const NamePair factory = getRunningNames(adapter), changed{WWPN, WWNN};
    EXPECT_EQ(readNames(adapter, ALL_NAMES),
              getExpectedInfo({.current = factory, .pending = NO_NAMES, .nonVolatile = factory, .factory = factory},
                              NOTHING_PENDING));

    // After the change, the new names are pending, and the port still uses its old names. changeNames() returns the
    // result of the native, and the status that Java has received.
    EXPECT_EQ(changeNames(adapter, changed, WWN_CHANGE_NON_VOLATILE),
              (JavaList{RM_STATUS_OK, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT}));
    EXPECT_EQ(readNames(adapter, ALL_NAMES),
              getExpectedInfo({.current = factory, .pending = changed, .nonVolatile = factory, .factory = factory},
                              {.isChangePending = true, .needsReboot = true}));
    EXPECT_EQ(readNames(adapter, WWN_READ_PENDING),
              getExpectedInfo(
                  changed,
                  {.isChangePending = true, .needsReboot = true, .status = RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT}));
    EXPECT_EQ(readNames(adapter, WWN_READ_CURRENT),
              getExpectedInfo(factory, {.status = RM_WWN_STATUS_CURRENT_NON_VOLATILE}));

    sim::reboot(COLD);
    EXPECT_EQ(getRunningNames(adapter), changed);
}

TEST_F(Names, ReportsVolatileChange)
{
    sim::Port& adapter = port(ZEVUDE);  // no other test uses this port
    const NamePair changed{OTHER_WWPN, OTHER_WWNN};
    // changeNames() returns the result of the native, and the status that Java has received.
    EXPECT_EQ(changeNames(adapter, changed, WWN_CHANGE_VOLATILE),
              (JavaList{RM_STATUS_OK, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT}));
    EXPECT_EQ(readNames(adapter, WWN_READ_PENDING),
              getExpectedInfo(changed, {.isChangePending = true,
                                        .isPendingVolatile = true,
                                        .needsReboot = true,
                                        .status = RM_WWN_STATUS_VOLATILE_AFTER_REBOOT}));
}

TEST_F(Names, FailedChangeKeepsNames)
{
    sim::Port& adapter = port(DIREZOV_G6);
    const NamePair factory = getRunningNames(adapter);
    const Java info = createObject("WWNMgmtInfo"), before = readNames(adapter, ALL_NAMES);

    // The names of an unknown kind or of an unknown port cannot be read.
    constexpr int UNKNOWN_KIND = 5;
    constexpr HBA_NAME UNKNOWN_PORT = WWNN;  // any name that is not the WWPN of a port
    EXPECT_EQ(callNative("JniReadWWN", {LOCAL_HOST, wwpnOf(adapter), info, UNKNOWN_KIND, ON_KNOWN_THREAD}),
              RM_STATUS_ERROR_WWN_NOT_SUPPORTED);
    EXPECT_NE(callNative("JniReadWWN", {LOCAL_HOST, UNKNOWN_PORT, info, ALL_NAMES, ON_KNOWN_THREAD}), RM_STATUS_OK);
    EXPECT_EQ(info.lastArguments("setWWNMgmtReadInfo"), nullptr);

    // The native refuses an invalid new WWPN.
    constexpr HBA_NAME INVALID_WWPN = {{0x70, 1}};  // no valid WWPN begins with the digit 7
    EXPECT_EQ(changeNames(adapter, {INVALID_WWPN, WWNN}, WWN_CHANGE_NON_VOLATILE),
              (JavaList{RM_STATUS_ERROR_WWN_FORMAT, RM_WWN_STATUS_NONE}));

    // The native also fails if the Java object that receives the status is null.
    const HBA_NAME wwpn = {{0x10, 0, 9, 9, 9, 9, 9, 9}};
    const auto change = [&](const Java& statusObject) {
        return callNative("JniChangeWWN", {LOCAL_HOST, wwpnOf(adapter), wwpn, WWNN, statusObject,
                                           WWN_CHANGE_NON_VOLATILE, ON_KNOWN_THREAD});
    };
    EXPECT_EQ(change(nullptr), BRIDGE_NO_OBJECT);

    // Each call into Java throws an exception in turn. The native reads four names (the host, the port, the new WWPN
    // and the new WWNN), with a call for each of their 32 bytes.
    for (int call = 1; call <= 32; ++call) {
        makeCallFail(call);
        EXPECT_EQ(change(info), BRIDGE_EXCEPTION) << "call " << call;
    }
    EXPECT_EQ(readNames(adapter, ALL_NAMES), before);

    // All commands to the adapter fail. After a reboot, the port must still have its old names.
    constexpr uint32_t FAILURE = 1;
    sim::injectFault({.times = sim::ALL_CALLS, .result = FAILURE, .status = FAILURE, .responseStatus = FAILURE});
    EXPECT_NE(changeNames(adapter, {wwpn, WWNN}, WWN_CHANGE_NON_VOLATILE)[0], RM_STATUS_OK);
    sim::removeAllFaults();
    sim::reboot(COLD);
    EXPECT_EQ(getRunningNames(adapter), factory);
}

// The management library writes the names on its own thread. So the native can return before the change has finished.
TEST_F(Names, UnloadWaitsForRunningChange)
{
    sim::Port& adapter = port(PELLIX);
    const NamePair factory = getRunningNames(adapter),
                   changed{{{0x10, 0, 7, 7, 7, 7, 7, 7}}, {{0x20, 0, 7, 7, 7, 7, 7, 7}}};
    // The library reads the names of an adapter when they are used for the first time. Let it do this now, before the
    // commands become slow.
    readNames(adapter, ALL_NAMES);

    // Start a change. Each command to the adapter now takes 20 ms, so the change is still running after the call.
    sim::injectFault({.board = adapter->board, .times = sim::ALL_CALLS, .delayMs = 20, .callTakesEffect = true});
    ASSERT_EQ(callNative("JniChangeWWN",
                         {LOCAL_HOST, wwpnOf(adapter), changed.first, changed.second, createObject("WWNMgmtInfo"),
                          WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, ON_KNOWN_THREAD}),
              RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);

    // After the unload, the library must not send any more commands.
    callNative("JniUnloadRmApi");
    sim::resetCallCounts();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(sim::callCount(adapter->board), 0u);

    // The port must have both new names, or both old names if the unload began before the change.
    sim::reboot(COLD);
    EXPECT_THAT(getRunningNames(adapter), testing::AnyOf(changed, factory));
}

TEST_F(Names, ReadsAndChangesNamesOfRemotePort)
{
    const sim::TestAgent agent("jni-names=10.96.0.2", "", "none");
    const Java info = createObject("WWNMgmtInfo");

    // The request contains the new names and the kind of the change. testRequestFailures() lets each step of the native
    // fail in turn, and returns the request that the agent has received.
    constexpr uint32_t CHANGE_KIND = WWN_UNCHECKED | WWN_CHANGE_NON_VOLATILE;
    const std::string request = formatHex(sim::testRequestFailures(agent, opcodes::CHANGE_NAMES, [&] {
        return callNative("JniChangeWWN",
                          {agent.host(), WWPN, OTHER_WWPN, OTHER_WWNN, info, CHANGE_KIND, ON_NEW_THREAD});
    }));
    EXPECT_THAT(request, testing::HasSubstr(formatHex(OTHER_WWPN) + formatHex(OTHER_WWNN)));
    EXPECT_THAT(request, testing::HasSubstr("80000001")) << "this is CHANGE_KIND in hexadecimal digits";

    // Read the names of one kind. The reply of the agent contains the names and an RM_WWN_STATUS (`state.status`). The
    // other values of `state` follow from this status.
    const struct {
        const char* title;
        int which;
        NameState state;
    } rows[] = {
        {"current names, which are volatile",
         WWN_READ_CURRENT,
         {.isCurrentVolatile = true, .supportsVolatileNames = true, .status = RM_WWN_STATUS_CURRENT_VOLATILE}},
        {"pending names, which are volatile",
         WWN_READ_PENDING,
         {.isChangePending = true,
          .isPendingVolatile = true,
          .needsDriverRestart = true,
          .supportsVolatileNames = false,
          .status = RM_WWN_STATUS_VOLATILE_AFTER_RESTART}},
        {"pending names, which are not volatile",
         WWN_READ_PENDING,
         {.isChangePending = true,
          .needsDriverRestart = true,
          .supportsVolatileNames = false,
          .status = RM_WWN_STATUS_NON_VOLATILE_AFTER_RESTART}},
        {"factory names, for which the status of a pending change has no meaning",
         WWN_READ_FACTORY,
         {.supportsVolatileNames = false, .status = RM_WWN_STATUS_VOLATILE_AFTER_RESTART}},
    };
    const NamePair agentNames{OTHER_WWPN, OTHER_WWNN};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        // The agent refuses to report whether the port supports volatile names. The native must conclude this from the
        // status of the names.
        //
        // The reply with the names consists of an unused word, this status, the WWPN and the WWNN.
        constexpr char UNUSED_WORD[] = "000000c9";
        agent.replyNormally();
        agent.refuse(opcodes::CAN_CHANGE_NAMES, RM_STATUS_ERROR_HBA_BUSY);
        agent.sendOrder(formatOrderToReplyWithPayload(opcodes::PORT_NAMES,
                                                      UNUSED_WORD + ("0000000" + std::to_string(row.state.status)) +
                                                          formatHex(agentNames.first) + formatHex(agentNames.second)));

        // The native returns the status of its last request. It reads the current names before it sends the refused
        // request, and all other names after it.
        const Java status = callNative("JniReadWWN", {agent.host(), WWPN, info, row.which, ON_KNOWN_THREAD});
        if (row.which == WWN_READ_CURRENT)
            EXPECT_NE(status, RM_STATUS_OK);
        else
            EXPECT_EQ(status, RM_STATUS_OK);
        EXPECT_EQ(info.lastArguments("setWWNMgmtReadInfo"), getExpectedInfo(agentNames, row.state));
    }
}
