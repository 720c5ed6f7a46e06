// run: simhost
#include <thread>

#include "RmNames.h"
#include "platform/testing/JavaTest.h"

namespace {

constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
constexpr HBA_NAME OTHER_WWPN = {{0x50, 9, 8, 7, 6, 5, 4, 3}}, OTHER_WWNN = {{0x51, 9, 8, 7, 6, 5, 4, 3}};
constexpr int ALL = 99;

// The library keeps what it knows of a port for the life of the process, so each test has a port of its own.
class Names : public LoadedJavaTest {
protected:
    using Pair = std::pair<HBA_NAME, HBA_NAME>;

    static Pair running(const sim::Port& port) { return {nameOf(port), loadLe<HBA_NAME>(port->wwnn)}; }
    static JavaList shown(std::initializer_list<Pair> pairs, const JavaList& flagsAndStatus)
    {
        JavaList all;
        for (const auto& [wwpn, wwnn] : pairs)
            all.insert(all.end(), {wwpn, wwnn});
        all.insert(all.end(), flagsAndStatus.begin(), flagsAndStatus.end());
        return all;
    }

    static Java read(const sim::Port& port, int which)
    {
        const Java info = make("WWNMgmtInfo");
        EXPECT_EQ(native("JniReadWWN", {HERE, nameOf(port), info, which, true}), 0);
        return info.arguments("setWWNMgmtReadInfo");
    }
    // The result, and the status that the front end was told.
    static JavaList change(const sim::Port& port, const Pair& to, uint32_t kind)
    {
        const Java info = make("WWNMgmtInfo");
        Java result;
        while ((result = native("JniChangeWWN", {HERE, nameOf(port), to.first, to.second, info, kind, false})) == 97)
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        return {result, info["status"]};
    }
};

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
