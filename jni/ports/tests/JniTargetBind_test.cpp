// run: simhost --scenario storage.scn --net jni-bindings=10.92.0.1
#include "RmBindings.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

constexpr HBA_NAME WWPN = {{0x20, 1, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}}, WWNN = {{0x50, 2, 3, 4, 5, 6, 7, 8}};
constexpr HBA_NAME CIM_HOST = {{HOST_CIM}};

class Bindings : public LoadedJavaTest {
protected:
    void SetUp() override
    {
        LoadedJavaTest::SetUp();
        RM_RemoveAllPersistentBindings(LOCAL_HOST, name);
    }

    static Java binding(int type = NODE_BY_WWPN, int number = 9)
    {
        return createObject("TargetMapping")
            .set("portWwnString", "20:01:aa:bb:cc:dd:ee:ff")
            .set("nodeWwnString", "50-02-03-04-05-06-07-08")
            .set("fcId", 0x010203)
            .set("configOpBindType", type)
            .set("boundScsiBusNumber", 0)
            .set("boundScsiTargetNumber", number);
    }
    Java listOf(const char* which) const
    {
        const Java list = createObject("ArrayList");
        EXPECT_EQ(callNative(which, {host, name, list, true}), 0);
        return list;
    }
    Java stored() const { return listOf("JniGetPersistentBindings"); }
    int running() const
    {
        RM_BindingList none{};
        RM_GetPersistentBinding(host, name, BINDINGS_CURRENT, &none);
        return int(none.NumberOfEntries);
    }
    Java bind(const Java& target, bool now) const
    {
        return callNative("JniSetPersistentBinding", {host, name, target, now});
    }

    HBA_NAME host = LOCAL_HOST, name = wwpnOf(port(0xE200));
};

class BindingsThere : public Bindings {
protected:
    void SetUp() override
    {
        LoadedJavaTest::SetUp();
        agent.sendOrder("normal");
        host = agent.host();
        name = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
    }
    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("jni-bindings=10.92.0.2", "", "many_targets.scn");
        return agent;
    }

    const sim::TestAgent& agent = startedOnce();
};

}  // namespace

TEST_F(Bindings, OneIsSetListedAndRemoved)
{
    ASSERT_EQ(bind(binding(), false), 0);
    EXPECT_EQ(running(), 0);
    ASSERT_EQ(bind(binding(NODE_BY_D_ID, 11), true), 0);
    EXPECT_EQ(running(), 1);
    const Java list = stored();
    ASSERT_EQ(list.size(), 2);
    EXPECT_EQ(list[0].lastArguments("SetTargetMapping"),
              (JavaList{WWNN, WWPN, 0, 9, 0, 0x010203, 0, "", 2, 0, 0, 0, 1, 1, 0}));
    EXPECT_EQ(list[1]["fcId"], 0x010203);
    EXPECT_NE(bind(binding(NODE_BY_WWNN), true), 0) << "the entry's own status: its number is taken";
    EXPECT_EQ(running(), 1);

    const Java first = list[0];
    EXPECT_EQ(callNative("JniRemovePersistentBinding", {host, name, first}), 0);
    EXPECT_EQ(first.lastArguments("setStatus"), JavaList{0});
    EXPECT_EQ(callNative("JniRemovePersistentBinding", {host, name, first}), 0);
    EXPECT_NE(first["status"], 0) << "it is gone";
    EXPECT_EQ(stored().size(), 1);
    EXPECT_EQ(callNative("JniRemoveAllPersistentBindings", {host, name}), 0);
    EXPECT_EQ(stored().size(), 0);
}

TEST_F(Bindings, ATextThatIsNoNameCountsOnlyWhereTheBindingGoesByIt)
{
    for (const char* text : {"", "20:01:aa:bb:cc:dd:ee:f", "the target of the night's backup",
                             "20:01:aa:bb:cc:dd:ee:-1", "20:01:aa:0x:cc:dd:ee:ff", "20:01:aa: b:cc:dd:ee:ff"}) {
        SCOPED_TRACE(text);
        EXPECT_EQ(bind(binding(NODE_BY_WWPN).set("portWwnString", text), false), 4);
        EXPECT_EQ(bind(binding(NODE_BY_WWNN).set("nodeWwnString", text), false), 4);
        EXPECT_EQ(callNative("JniRemovePersistentBinding", {host, name, binding().set("portWwnString", text)}), 4);
        EXPECT_EQ(stored().size(), 0);
    }
    EXPECT_EQ(bind(binding(NODE_BY_WWNN).set("portWwnString", "none"), false), 0);
    EXPECT_EQ(stored()[0]["nodeWwn"], WWNN);
    EXPECT_EQ(bind(binding(NODE_BY_WWPN, 10).set("portWwnString", "20a01 AA-bb.cc/dd:ee:ffc0, node 7"), false), 0);
    EXPECT_EQ(stored()[1]["portWwn"], WWPN);
}

TEST_F(Bindings, TargetsComeWithTheirState)
{
    const sim::Target third = sim::targets(port(0xE200))[2];
    const Java list = listOf("JniGetAllNodes");
    ASSERT_EQ(list.size(), 3);
    const Java last = list[2];
    EXPECT_EQ((JavaList{last["portWwn"], last["nodeWwn"], last["fcId"], last["scsiTargetNumber"], last["bindType"]}),
              (JavaList{loadLe<HBA_NAME>(third.wwpn), loadLe<HBA_NAME>(third.wwnn), third.fcId, 2, 0}));
    const int64_t state = last["status"].number();
    EXPECT_TRUE(state & NODE_STATE_READY);
    for (int bit = 0; bit < 5; ++bit)
        EXPECT_EQ(last[("bit" + std::to_string(bit)).c_str()], state >> bit & 1);

    host = CIM_HOST;
    EXPECT_EQ(stored().size(), 0);
    EXPECT_EQ(callNative("JniGetAutoBind", {CIM_HOST, name}), 2);
}

TEST_F(Bindings, KindsAndRangesAreTheLibrarys)
{
    const Java holder = createObject("BindingCapability");
    ASSERT_EQ(callNative("JniGetBindingSupport", {host, name, BINDINGS_CURRENT, holder}), 0);
    EXPECT_EQ(holder.lastArguments("SetBindingCapability"), (JavaList{1, 0, 0, 1, 0}));
    EXPECT_EQ(callNative("JniGetBindingSupport", {host, name, BINDINGS_CONFIGURED, holder}), 2);

    uint32_t can = 0;
    ASSERT_EQ(RM_GetBindingCapability(LOCAL_HOST, name, &can), 0u);
    ASSERT_EQ(callNative("JniGetBindingCapability", {host, name, holder}), 0);
    EXPECT_EQ(holder.lastArguments("SetBindingCapability"),
              (JavaList{can >> 1 & 1, can >> 2 & 1, can & 1, can >> 12 & 1, can >> 13 & 1}));
    ASSERT_EQ(callNative("JniGetRangeValues", {host, name, holder}), 0);
    EXPECT_EQ(holder.lastArguments("SetScsiRanges"), (JavaList{0, 0, 0, 254, 0}));
    EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), 0);
}

TEST_F(Bindings, WhateverFails)
{
    const auto none = [&] { return stored().size() == 0; };
    const auto clear = [&] { store().reset(), RM_RemoveAllPersistentBindings(host, name); };
    const auto fill = [&] {
        struct {
            uint64_t count = 1;
            RM_NodeInfoEntry entry{.Type = NODE_BY_WWPN, .targetID = 9, .wwpn = WWPN};
        } list;
        RM_SetPersistentBinding(host, name, BIND_STORED, reinterpret_cast<RM_BindingList*>(&list));
    };
    sim::testWriteFailures({clear, [&] { return bind(binding(), true); }, [&] { return !none() && running() == 1; }});
    const auto remove = [&] {
        const Java target = binding(), result = callNative("JniRemovePersistentBinding", {host, name, target});
        return result == 0 ? target["status"] : result;
    };
    sim::testWriteFailures({fill, remove, none});
    sim::testWriteFailures({fill, [&] { return callNative("JniRemoveAllPersistentBindings", {host, name}); }, none});
}

TEST_F(BindingsThere, FortyTargetsTakeASecondCall)
{
    const Java list = listOf("JniGetAllNodes");
    ASSERT_EQ(list.size(), 40);
    EXPECT_EQ(list[39]["scsiTargetNumber"], 39);
}

TEST_F(BindingsThere, ARefusalOfTheRunningDriverIs229)
{
    ASSERT_EQ(bind(binding(NODE_BY_WWPN, 99), false), 0);
    const std::string opcode = formatHex(agent.receivedRequests().back().substr(8, 2));
    ASSERT_EQ(callNative("JniRemoveAllPersistentBindings", {host, name}), 0);
    agent.sendOrder("refuse " + opcode + " ff 1 1");
    agent.sendOrder("after " + opcode + " 1");
    EXPECT_EQ(bind(binding(NODE_BY_WWPN, 99), true), 229);
    EXPECT_EQ(stored().size(), 1);
}

TEST_F(BindingsThere, EachKindHasItsBit)
{
    const std::pair<const char*, const char*> kinds[] = {{"canBindToWwpn", "00000002"},
                                                         {"canBindToWwnn", "00000004"},
                                                         {"canBindToDid", "00000001"},
                                                         {"automappingEnabled", "00001000"},
                                                         {"bindingConfigured", "00002000"}};
    for (const auto& [kind, sent] : kinds) {
        const auto write = [&] {
            return callNative("JniSetBindingSupport", {host, name, createObject("BindingCapability").set(kind, true)});
        };
        EXPECT_EQ(formatHex(sim::testRequestFailures(agent, "177", write).substr(104 + 8, 4)), sent);
    }
}

TEST_F(BindingsThere, AutomaticBindingHasThreeStates)
{
    for (const auto& [state, shown] : {std::pair{"3", 1}, {"7", 0}, {"1", 2}, {"0", 2}}) {
        agent.sendOrder(formatAcceptOrder("17a", std::string("000000c9 0000000") + state));
        EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), shown) << state;
    }
    agent.sendOrder("normal");
    agent.sendOrder("refuse 17a ff 1 1");
    EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), 0);

    for (const auto& [enable, sent] : {std::pair{1, "00000003"}, {2, "00000000"}}) {
        const auto write = [&] { return callNative("JniSetAutoBind", {host, name, enable}); };
        EXPECT_EQ(formatHex(sim::testRequestFailures(agent, "17b", write).substr(104 + 8, 4)), sent);
    }
}
