// run: simhost --net jni-names=10.96.0.1
#include <thread>

#include "jni/maintenance/tests/NamesTest.h"
#include "platform/testing/CtTest.h"

namespace {

// The library notes pending changes in a file, so each test has a port of its own.
class Names : public NamesTest {};

}  // namespace

TEST_F(Names, AChangeIsPendingUntilTheReboot)
{
    sim::Port& adapter = port(0xE200);
    const Pair factory = running(adapter), changed{WWPN, WWNN}, none{};
    EXPECT_EQ(read(adapter, ALL), shown({factory, none, factory, factory, factory}, {0, 0, 0, 0, 0, 1, 0}));
    EXPECT_EQ(change(adapter, changed, WWN_CHANGE_NON_VOLATILE), (JavaList{0, 6}));
    EXPECT_EQ(read(adapter, ALL), shown({factory, changed, factory, factory, factory}, {0, 1, 0, 1, 0, 1, 0}));
    EXPECT_EQ(read(adapter, WWN_READ_PENDING),
              shown({changed, changed, changed, changed, changed}, {0, 1, 0, 1, 0, 1, 6}));
    EXPECT_EQ(read(adapter, WWN_READ_CURRENT),
              shown({factory, factory, factory, factory, factory}, {0, 0, 0, 0, 0, 1, 4}));
    sim::reboot(true);
    EXPECT_EQ(running(adapter), changed);
}

TEST_F(Names, AVolatileChangeIsOfTheFirstKind)
{
    sim::Port& adapter = port(0xF400);
    const Pair changed{OTHER_WWPN, OTHER_WWNN};
    EXPECT_EQ(change(adapter, changed, WWN_CHANGE_VOLATILE), (JavaList{0, 5}));
    EXPECT_EQ(read(adapter, WWN_READ_PENDING),
              shown({changed, changed, changed, changed, changed}, {0, 1, 1, 1, 0, 1, 5}));
}

TEST_F(Names, FailuresChangeNothing)
{
    sim::Port& adapter = port(0xE300);
    const Pair factory = running(adapter), malformed{{{0x70, 1}}, WWNN};
    const Java info = make("WWNMgmtInfo"), before = read(adapter, ALL);
    EXPECT_EQ(native("JniReadWWN", {HERE, nameOf(adapter), info, 5, false}), 89);
    EXPECT_NE(native("JniReadWWN", {HERE, WWNN, info, ALL, false}), 0);
    EXPECT_EQ(info.arguments("setWWNMgmtReadInfo"), nullptr);
    EXPECT_EQ(change(adapter, malformed, WWN_CHANGE_NON_VOLATILE), (JavaList{5, 0}));

    const HBA_NAME wwpn = {{0x10, 0, 9, 9, 9, 9, 9, 9}};
    EXPECT_EQ(native("JniChangeWWN", {HERE, nameOf(adapter), wwpn, WWNN, nullptr, 1, false}), 1003);
    for (int call = 1; call <= 32; ++call) {
        failCall(call);
        EXPECT_EQ(native("JniChangeWWN", {HERE, nameOf(adapter), wwpn, WWNN, info, 1, false}), 1002);
    }
    EXPECT_EQ(read(adapter, ALL), before);

    sim::inject({.times = 0, .result = 1, .status = 1, .response = 1});
    EXPECT_NE(change(adapter, {wwpn, WWNN}, WWN_CHANGE_NON_VOLATILE)[0], 0);
    sim::withdrawAll();
    sim::reboot(true);
    EXPECT_EQ(running(adapter), factory);
}

// The library's own thread may still be writing.
TEST_F(Names, UnloadingWaitsForAChangeThatIsUnderWay)
{
    sim::Port& adapter = port(0xF100);
    const Pair factory = running(adapter), changed{{{0x10, 0, 7, 7, 7, 7, 7, 7}}, {{0x20, 0, 7, 7, 7, 7, 7, 7}}};
    read(adapter, ALL);
    sim::inject({.board = adapter->board, .times = 0, .delayMs = 20, .execute = true});
    ASSERT_EQ(native("JniChangeWWN", {HERE, nameOf(adapter), changed.first, changed.second, make("WWNMgmtInfo"),
                                      WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, false}),
              97);
    native("JniUnloadRmApi");
    sim::resetCallCounts();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(sim::callCount(adapter->board), 0u);
    sim::reboot(true);
    EXPECT_TRUE(running(adapter) == changed || running(adapter) == factory) << "it may not have begun";
}

TEST_F(Names, OfAnotherHost)
{
    const sim::TestAgent agent("jni-names=10.96.0.2", "", "none");
    const Java info = make("WWNMgmtInfo");
    const std::string request = sim::sweepRequest(agent, "1f9", [&] {
        return native("JniChangeWWN", {agent.host(), WWPN, OTHER_WWPN, OTHER_WWNN, info, 0x80000001u, true});
    });
    EXPECT_NE(hex(request).find(hex(OTHER_WWPN) + hex(OTHER_WWNN)), std::string::npos);
    EXPECT_NE(hex(request).find("80000001"), std::string::npos);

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
        agent.tell("normal");
        agent.tell("refuse 1f7 ff 40 40");
        agent.tell(
            acceptWith("1f8", std::string("000000c9 0000000") + row.status + hex(told.first) + hex(told.second)));
        // The current names are read before the capability, whose refusal then is the result.
        EXPECT_EQ(native("JniReadWWN", {agent.host(), WWPN, info, row.which, false}) == 0,
                  row.which != WWN_READ_CURRENT);
        EXPECT_EQ(info.arguments("setWWNMgmtReadInfo"), shown({told, told, told, told, told}, row.flagsAndStatus));
    }
}
