// run: simhost --net jni-names=10.96.0.1
#include <thread>

#include "jni/maintenance/tests/NamesTest.h"
#include "simulation/testing/CtTest.h"

namespace {

// Each test uses another port, because the management library stores pending changes in a file.
class Names : public NamesTest {};

}  // namespace

TEST_F(Names, ChangeTakesEffectAfterRestart)
{
    sim::Port& adapter = port(0xE200);
    const NamePair factory = getRunningNames(adapter), changed{WWPN, WWNN}, none{};
    EXPECT_EQ(read(adapter, ALL_NAMES),
              expectedInfo({factory, none, factory, factory, factory}, {0, 0, 0, 0, 0, 1, 0}));
    EXPECT_EQ(changeNames(adapter, changed, WWN_CHANGE_NON_VOLATILE),
              (JavaList{RM_STATUS_OK, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT}));
    EXPECT_EQ(read(adapter, ALL_NAMES),
              expectedInfo({factory, changed, factory, factory, factory}, {0, 1, 0, 1, 0, 1, 0}));
    EXPECT_EQ(read(adapter, WWN_READ_PENDING),
              expectedInfo({changed, changed, changed, changed, changed},
                           {0, 1, 0, 1, 0, 1, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT}));
    EXPECT_EQ(read(adapter, WWN_READ_CURRENT), expectedInfo({factory, factory, factory, factory, factory},
                                                            {0, 0, 0, 0, 0, 1, RM_WWN_STATUS_CURRENT_NON_VOLATILE}));
    sim::reboot(true);
    EXPECT_EQ(getRunningNames(adapter), changed);
}

TEST_F(Names, ReportsVolatileChange)
{
    sim::Port& adapter = port(0xF400);
    const NamePair changed{OTHER_WWPN, OTHER_WWNN};
    EXPECT_EQ(changeNames(adapter, changed, WWN_CHANGE_VOLATILE),
              (JavaList{RM_STATUS_OK, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT}));
    EXPECT_EQ(read(adapter, WWN_READ_PENDING), expectedInfo({changed, changed, changed, changed, changed},
                                                            {0, 1, 1, 1, 0, 1, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT}));
}

TEST_F(Names, FailedChangeKeepsNames)
{
    sim::Port& adapter = port(0xE300);
    const NamePair factory = getRunningNames(adapter), malformed{{{0x70, 1}}, WWNN};
    const Java info = createObject("WWNMgmtInfo"), before = read(adapter, ALL_NAMES);

    // Unknown kind of names, unknown port, invalid name
    constexpr int UNKNOWN_KIND = 5;
    EXPECT_EQ(callNative("JniReadWWN", {LOCAL_HOST, wwpnOf(adapter), info, UNKNOWN_KIND, false}),
              RM_STATUS_ERROR_WWN_NOT_SUPPORTED);
    EXPECT_NE(callNative("JniReadWWN", {LOCAL_HOST, WWNN, info, ALL_NAMES, false}), RM_STATUS_OK);
    EXPECT_EQ(info.lastArguments("setWWNMgmtReadInfo"), nullptr);
    EXPECT_EQ(changeNames(adapter, malformed, WWN_CHANGE_NON_VOLATILE), (JavaList{RM_STATUS_ERROR_WWN_FORMAT, 0}));

    // The Java object is null, or one of the first 32 calls into Java throws an exception.
    const HBA_NAME wwpn = {{0x10, 0, 9, 9, 9, 9, 9, 9}};
    EXPECT_EQ(callNative("JniChangeWWN", {LOCAL_HOST, wwpnOf(adapter), wwpn, WWNN, nullptr, 1, false}),
              BRIDGE_NO_OBJECT);
    for (int call = 1; call <= 32; ++call) {
        failCall(call);
        EXPECT_EQ(callNative("JniChangeWWN", {LOCAL_HOST, wwpnOf(adapter), wwpn, WWNN, info, 1, false}),
                  BRIDGE_EXCEPTION);
    }
    EXPECT_EQ(read(adapter, ALL_NAMES), before);

    // All commands to the adapter fail.
    sim::injectFault({.times = 0, .result = 1, .status = 1, .responseStatus = 1});
    EXPECT_NE(changeNames(adapter, {wwpn, WWNN}, WWN_CHANGE_NON_VOLATILE)[0], 0);
    sim::removeAllFaults();
    sim::reboot(true);
    EXPECT_EQ(getRunningNames(adapter), factory);
}

// The native returns before the change has finished, because the management library writes the names on its own thread.
TEST_F(Names, UnloadWaitsForRunningChange)
{
    sim::Port& adapter = port(0xF100);
    const NamePair factory = getRunningNames(adapter),
                   changed{{{0x10, 0, 7, 7, 7, 7, 7, 7}}, {{0x20, 0, 7, 7, 7, 7, 7, 7}}};
    read(adapter, ALL_NAMES);
    sim::injectFault({.board = adapter->board, .times = 0, .delayMs = 20, .takesEffect = true});
    ASSERT_EQ(callNative("JniChangeWWN", {LOCAL_HOST, wwpnOf(adapter), changed.first, changed.second,
                                          createObject("WWNMgmtInfo"), WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, false}),
              RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
    callNative("JniUnloadRmApi");
    sim::resetCallCounts();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(sim::callCount(adapter->board), 0u);
    sim::reboot(true);
    EXPECT_TRUE(getRunningNames(adapter) == changed || getRunningNames(adapter) == factory)
        << "the change may not have begun";
}

TEST_F(Names, ReadsAndChangesNamesOfRemotePort)
{
    constexpr uint32_t CHANGE_KIND = 0x80000001;
    const sim::TestAgent agent("jni-names=10.96.0.2", "", "none");
    const Java info = createObject("WWNMgmtInfo");
    const std::string request = sim::testRequestFailures(agent, "1f9", [&] {
        return callNative("JniChangeWWN", {agent.host(), WWPN, OTHER_WWPN, OTHER_WWNN, info, CHANGE_KIND, true});
    });
    EXPECT_NE(formatHex(request).find(formatHex(OTHER_WWPN) + formatHex(OTHER_WWNN)), std::string::npos);
    EXPECT_NE(formatHex(request).find("80000001"), std::string::npos);

    // Java receives the flags that result from the status of the remote port.
    const struct {
        int which;
        char status;  // in the reply of the remote host
        JavaList flagsAndStatus;
    } rows[] = {{WWN_READ_CURRENT, '3', {1, 0, 0, 0, 0, 1, 3}},
                {WWN_READ_PENDING, '7', {0, 1, 1, 0, 1, 0, 7}},
                {WWN_READ_PENDING, '8', {0, 1, 0, 0, 1, 0, 8}},
                {WWN_READ_FACTORY, '7', {0, 0, 0, 0, 0, 0, 7}}};
    const NamePair agentNames{OTHER_WWPN, OTHER_WWNN};
    for (const auto& expected : rows) {
        SCOPED_TRACE(expected.which);
        agent.sendOrder("normal");
        agent.sendOrder("refuse 1f7 ff 40 40");
        agent.sendOrder(formatAcceptOrder("1f8", std::string("000000c9 0000000") + expected.status +
                                                     formatHex(agentNames.first) + formatHex(agentNames.second)));
        // The remote host refuses to report the capability. This is the last request if only the current names are
        // read, and so the native returns its status.
        EXPECT_EQ(callNative("JniReadWWN", {agent.host(), WWPN, info, expected.which, false}) == 0,
                  expected.which != WWN_READ_CURRENT);
        EXPECT_EQ(info.lastArguments("setWWNMgmtReadInfo"),
                  expectedInfo({agentNames, agentNames, agentNames, agentNames, agentNames}, expected.flagsAndStatus));
    }
}
