// run: simhost --net jni-names=10.96.0.1
#include <thread>

#include "jni/maintenance/tests/NamesTest.h"
#include "simulation/testing/CtTest.h"

namespace {

// The library notes pending changes in a file, so each test has a port of its own.
class Names : public NamesTest {};

}  // namespace

TEST_F(Names, AChangeIsPendingUntilTheReboot)
{
    sim::Port& adapter = port(0xE200);
    const Pair factory = getRunningNames(adapter), changed{WWPN, WWNN}, none{};
    EXPECT_EQ(read(adapter, ALL_NAMES),
              expectedInfo({factory, none, factory, factory, factory}, {0, 0, 0, 0, 0, 1, 0}));
    EXPECT_EQ(changeNames(adapter, changed, WWN_CHANGE_NON_VOLATILE), (JavaList{0, 6}));
    EXPECT_EQ(read(adapter, ALL_NAMES),
              expectedInfo({factory, changed, factory, factory, factory}, {0, 1, 0, 1, 0, 1, 0}));
    EXPECT_EQ(read(adapter, WWN_READ_PENDING),
              expectedInfo({changed, changed, changed, changed, changed}, {0, 1, 0, 1, 0, 1, 6}));
    EXPECT_EQ(read(adapter, WWN_READ_CURRENT),
              expectedInfo({factory, factory, factory, factory, factory}, {0, 0, 0, 0, 0, 1, 4}));
    sim::reboot(true);
    EXPECT_EQ(getRunningNames(adapter), changed);
}

TEST_F(Names, AVolatileChangeIsOfTheFirstKind)
{
    sim::Port& adapter = port(0xF400);
    const Pair changed{OTHER_WWPN, OTHER_WWNN};
    EXPECT_EQ(changeNames(adapter, changed, WWN_CHANGE_VOLATILE), (JavaList{0, 5}));
    EXPECT_EQ(read(adapter, WWN_READ_PENDING),
              expectedInfo({changed, changed, changed, changed, changed}, {0, 1, 1, 1, 0, 1, 5}));
}

TEST_F(Names, FailuresChangeNothing)
{
    sim::Port& adapter = port(0xE300);
    const Pair factory = getRunningNames(adapter), malformed{{{0x70, 1}}, WWNN};
    const Java info = createObject("WWNMgmtInfo"), before = read(adapter, ALL_NAMES);
    EXPECT_EQ(callNative("JniReadWWN", {LOCAL_HOST, wwpnOf(adapter), info, 5, false}), 89);
    EXPECT_NE(callNative("JniReadWWN", {LOCAL_HOST, WWNN, info, ALL_NAMES, false}), 0);
    EXPECT_EQ(info.lastArguments("setWWNMgmtReadInfo"), nullptr);
    EXPECT_EQ(changeNames(adapter, malformed, WWN_CHANGE_NON_VOLATILE), (JavaList{5, 0}));

    const HBA_NAME wwpn = {{0x10, 0, 9, 9, 9, 9, 9, 9}};
    EXPECT_EQ(callNative("JniChangeWWN", {LOCAL_HOST, wwpnOf(adapter), wwpn, WWNN, nullptr, 1, false}), 1003);
    for (int call = 1; call <= 32; ++call) {
        failCall(call);
        EXPECT_EQ(callNative("JniChangeWWN", {LOCAL_HOST, wwpnOf(adapter), wwpn, WWNN, info, 1, false}), 1002);
    }
    EXPECT_EQ(read(adapter, ALL_NAMES), before);

    sim::injectFault({.times = 0, .result = 1, .status = 1, .responseStatus = 1});
    EXPECT_NE(changeNames(adapter, {wwpn, WWNN}, WWN_CHANGE_NON_VOLATILE)[0], 0);
    sim::removeAllFaults();
    sim::reboot(true);
    EXPECT_EQ(getRunningNames(adapter), factory);
}

// The library's own thread may still be writing.
TEST_F(Names, UnloadingWaitsForAChangeThatIsUnderWay)
{
    sim::Port& adapter = port(0xF100);
    const Pair factory = getRunningNames(adapter),
               changed{{{0x10, 0, 7, 7, 7, 7, 7, 7}}, {{0x20, 0, 7, 7, 7, 7, 7, 7}}};
    read(adapter, ALL_NAMES);
    sim::injectFault({.board = adapter->board, .times = 0, .delayMs = 20, .takesEffect = true});
    ASSERT_EQ(callNative("JniChangeWWN", {LOCAL_HOST, wwpnOf(adapter), changed.first, changed.second,
                                          createObject("WWNMgmtInfo"), WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, false}),
              97);
    callNative("JniUnloadRmApi");
    sim::resetCallCounts();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(sim::callCount(adapter->board), 0u);
    sim::reboot(true);
    EXPECT_TRUE(getRunningNames(adapter) == changed || getRunningNames(adapter) == factory) << "it may not have begun";
}

TEST_F(Names, OfAnotherHost)
{
    const sim::TestAgent agent("jni-names=10.96.0.2", "", "none");
    const Java info = createObject("WWNMgmtInfo");
    const std::string request = sim::testRequestFailures(agent, "1f9", [&] {
        return callNative("JniChangeWWN", {agent.host(), WWPN, OTHER_WWPN, OTHER_WWNN, info, 0x80000001u, true});
    });
    EXPECT_NE(formatHex(request).find(formatHex(OTHER_WWPN) + formatHex(OTHER_WWNN)), std::string::npos);
    EXPECT_NE(formatHex(request).find("80000001"), std::string::npos);

    const struct {
        int which;
        char status;
        JavaList flagsAndStatus;
    } rows[] = {{WWN_READ_CURRENT, '3', {1, 0, 0, 0, 0, 1, 3}},
                {WWN_READ_PENDING, '7', {0, 1, 1, 0, 1, 0, 7}},
                {WWN_READ_PENDING, '8', {0, 1, 0, 0, 1, 0, 8}},
                {WWN_READ_FACTORY, '7', {0, 0, 0, 0, 0, 0, 7}}};
    const Pair told{OTHER_WWPN, OTHER_WWNN};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.which);
        agent.sendOrder("normal");
        agent.sendOrder("refuse 1f7 ff 40 40");
        agent.sendOrder(formatAcceptOrder(
            "1f8", std::string("000000c9 0000000") + row.status + formatHex(told.first) + formatHex(told.second)));
        // The current names are read before the capability, whose refusal then is the result.
        EXPECT_EQ(callNative("JniReadWWN", {agent.host(), WWPN, info, row.which, false}) == 0,
                  row.which != WWN_READ_CURRENT);
        EXPECT_EQ(info.lastArguments("setWWNMgmtReadInfo"),
                  expectedInfo({told, told, told, told, told}, row.flagsAndStatus));
    }
}
