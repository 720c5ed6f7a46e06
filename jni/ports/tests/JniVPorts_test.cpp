// run: simhost
#include <future>
#include <thread>

#include "RmVirtualPorts.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

constexpr HBA_NAME WWPN = {{0x28, 1, 2, 3, 4, 5, 6, 7}}, WWNN = {{0x29, 1, 2, 3, 4, 5, 6, 8}};

class Vports : public LoadedJavaTest {
protected:
    static Java order(bool isGenerated, const std::string& text = "guest")
    {
        return createObject("VportCreateInfo")
            .set("autoCreate", isGenerated)
            .set("vportWwpn", WWPN)
            .set("vportWwnn", WWNN)
            .set("vportName", text);
    }
    Java create(const Java& info) const { return callNative("JniCreateVport", {LOCAL_HOST, name, info}); }
    bool has(HBA_NAME virtualPort) const
    {
        RM_VPORT_ATTRIBUTES record{.version = RM_VPORT_VERSION};
        return RM_VPGetAttributes(LOCAL_HOST, name, virtualPort, &record) == RM_STATUS_OK;
    }
    Java count() const
    {
        const Java holder = createObject("GenericInt");
        EXPECT_EQ(callNative("JniGetVportCount", {LOCAL_HOST, name, holder}), 0);
        return holder["value"];
    }

    sim::Port& adapter = port(0xF400);
    const HBA_NAME name = wwpnOf(adapter);
};

}  // namespace

TEST_F(Vports, AreCreatedBothWaysCountedReadAndDeleted)
{
    const Java given = order(false, std::string(120, 'n')), generated = order(true);
    HBA_NAME nextWwpn, nextWwnn;
    ASSERT_EQ(RM_VPAutoGenGetNext(LOCAL_HOST, name, &nextWwpn, &nextWwnn), 0u);
    ASSERT_EQ(create(given), 0);
    ASSERT_EQ(create(generated), 0);
    EXPECT_EQ(given.lastArguments("setVportCreateInfo"), (JavaList{WWPN, WWNN, 1, 1, 1, 1, 1, 1, 1, 1}));
    EXPECT_EQ(generated.lastArguments("setVportCreateInfo"), (JavaList{nextWwpn, nextWwnn, 1, 1, 1, 1, 1, 1, 1, 1}));
    EXPECT_EQ(count(), 2);

    const Java info = createObject("VportInfo");
    ASSERT_EQ(callNative("JniGetVportInfo", {LOCAL_HOST, name, WWPN, info}), 0);
    EXPECT_EQ(info.lastArguments("SetVportInfo"), (JavaList{0x14151617, std::string(99, 'n'), true}));

    const Java again = order(false);
    EXPECT_EQ(create(again), 237);
    EXPECT_EQ(again.lastArguments("setVportCreateInfo"), (JavaList{WWPN, WWNN, 0, 0, 0, 0, 0, 0, 0, 0}));

    EXPECT_EQ(callNative("JniDeleteVport", {LOCAL_HOST, name, WWPN}), 0);
    EXPECT_EQ(callNative("JniGetVportInfo", {LOCAL_HOST, name, WWPN, info}), 126);
    EXPECT_TRUE(has(nextWwpn));
    EXPECT_EQ(count(), 1);
}

TEST_F(Vports, TheChecklistBeginsWithTheAdapter)
{
    const int bits[] = {2, 0, 1, 3, 4, 5, 6, 7};
    for (size_t place = 0; place < std::size(bits); ++place) {
        adapter.changeSetting("npiv-lacks", std::to_string(1 << bits[place]));
        JavaList expected{1, 1, 1, 1, 1, 1, 1, 1, 0, 0};
        expected[place] = 0;
        const Java attributes = createObject("HbaAttributes");
        ASSERT_EQ(callNative("JniGetNpivSupport", {LOCAL_HOST, name, attributes}), 0);
        EXPECT_EQ(attributes.lastArguments("SetNpivSupport"), expected);
    }
}

TEST_F(Vports, OneThatFailedStaysOnlyWhenTheFabricCouldTakeIt)
{
    constexpr char FAILED[] = "3", LOGGING_IN[] = "7";
    adapter.changeSetting("virtual-port-state", FAILED);
    EXPECT_EQ(create(order(false)), 241);
    EXPECT_EQ(callNative("JniDeleteVport", {LOCAL_HOST, name, WWPN}), 0);

    adapter.changeSetting("virtual-port-login-reads", "1000");
    for (const int lacking : {0x40, 0x80}) {
        adapter.changeSetting("npiv-lacks", "0");
        adapter.changeSetting("virtual-port-login-state", LOGGING_IN);
        const auto fabric = std::async(std::launch::async, [&] {
            for (int i = 0; i < 3000 && !has(WWPN); ++i)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            adapter.changeSetting("npiv-lacks", std::to_string(lacking));
            adapter.changeSetting("virtual-port-login-state", FAILED);
        });
        const Java info = order(false);
        EXPECT_EQ(create(info), 241);
        EXPECT_EQ(info["fabricSupports"], lacking != 0x40);
        EXPECT_EQ(info["fabricHasResources"], lacking != 0x80);
        EXPECT_FALSE(has(WWPN));
    }
}

TEST_F(Vports, NoneIsMadeWhoseNameCouldNotBeTold)
{
    EXPECT_EQ(create(order(true).set("vportWwpn", nullptr)), 1003);
    EXPECT_EQ(count(), 0);
}

TEST_F(Vports, WhateverFails)
{
    for (const bool isGenerated : {false, true})
        sim::testWriteFailures(
            {.write = [&] { return create(order(isGenerated)); }, .isDone = [&] { return count() == 1; }});
    sim::testWriteFailures({.prepare =
                                [&] {
                                    RM_VPORT_ATTRIBUTES record{.version = RM_VPORT_VERSION, .wwpn = WWPN, .wwnn = WWNN};
                                    RM_VPCreate(LOCAL_HOST, name, &record, "");
                                },
                            .write =
                                [&] {
                                    return callNative("JniDeleteVport", {LOCAL_HOST, name, WWPN});
                                },
                            .isDone = [&] { return !has(WWPN); }});
}
