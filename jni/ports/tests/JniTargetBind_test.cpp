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

    static Java createBinding(int type = NODE_BY_WWPN, int number = 9)
    {
        return createObject("TargetMapping")
            .set("portWwnString", "20:01:aa:bb:cc:dd:ee:ff")
            .set("nodeWwnString", "50-02-03-04-05-06-07-08")
            .set("fcId", 0x010203)
            .set("configOpBindType", type)
            .set("boundScsiBusNumber", 0)
            .set("boundScsiTargetNumber", number);
    }
    Java readList(const char* which) const
    {
        const Java list = createObject("ArrayList");
        EXPECT_EQ(callNative(which, {host, name, list, true}), RM_STATUS_OK);
        return list;
    }
    Java readStoredBindings() const { return readList("JniGetPersistentBindings"); }
    int countRunningBindings() const
    {
        RM_BindingList isEmpty{};
        RM_GetPersistentBinding(host, name, BINDINGS_CURRENT, &isEmpty);
        return int(isEmpty.NumberOfEntries);
    }
    Java bind(const Java& target, bool now) const
    {
        return callNative("JniSetPersistentBinding", {host, name, target, now});
    }

    HBA_NAME host = LOCAL_HOST, name = wwpnOf(port(0xE200));
};

class RemoteBindings : public Bindings {
protected:
    void SetUp() override
    {
        LoadedJavaTest::SetUp();
        agent.sendOrder("normal");
        host = agent.host();
        name = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
    }
    static const sim::TestAgent& getSharedAgent()
    {
        static const sim::TestAgent agent("jni-bindings=10.92.0.2", "", "many_targets.scn");
        return agent;
    }

    const sim::TestAgent& agent = getSharedAgent();
};

}  // namespace

TEST_F(Bindings, SetsListsAndRemovesBindings)
{
    // The first binding is only stored. The second binding also takes effect at once.
    ASSERT_EQ(bind(createBinding(), false), RM_STATUS_OK);
    EXPECT_EQ(countRunningBindings(), 0);
    ASSERT_EQ(bind(createBinding(NODE_BY_D_ID, 11), true), RM_STATUS_OK);
    EXPECT_EQ(countRunningBindings(), 1);
    const Java list = readStoredBindings();
    ASSERT_EQ(list.size(), 2);
    EXPECT_EQ(list[0].lastArguments("SetTargetMapping"),
              (JavaList{WWNN, WWPN, 0, 9, 0, 0x010203, 0, "", 2, 0, 0, 0, 1, 1, 0}));
    EXPECT_EQ(list[1]["fcId"], 0x010203);

    // The SCSI target number of this binding is already used.
    EXPECT_NE(bind(createBinding(NODE_BY_WWNN), true), RM_STATUS_OK);
    EXPECT_EQ(countRunningBindings(), 1);

    // Remove the first binding. A second attempt fails with a status for the binding.
    const Java first = list[0];
    EXPECT_EQ(callNative("JniRemovePersistentBinding", {host, name, first}), RM_STATUS_OK);
    EXPECT_EQ(first.lastArguments("setStatus"), JavaList{RM_STATUS_OK});
    EXPECT_EQ(callNative("JniRemovePersistentBinding", {host, name, first}), RM_STATUS_OK);
    EXPECT_NE(first["status"], RM_STATUS_OK);
    EXPECT_EQ(readStoredBindings().size(), 1);
    EXPECT_EQ(callNative("JniRemoveAllPersistentBindings", {host, name}), RM_STATUS_OK);
    EXPECT_EQ(readStoredBindings().size(), 0);
}

TEST_F(Bindings, RefusesInvalidNameOnlyIfBindingUsesIt)
{
    for (const char* text : {"", "20:01:aa:bb:cc:dd:ee:f", "the target of the night's backup",
                             "20:01:aa:bb:cc:dd:ee:-1", "20:01:aa:0x:cc:dd:ee:ff", "20:01:aa: b:cc:dd:ee:ff"}) {
        SCOPED_TRACE(text);
        EXPECT_EQ(bind(createBinding(NODE_BY_WWPN).set("portWwnString", text), false), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(bind(createBinding(NODE_BY_WWNN).set("nodeWwnString", text), false), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(callNative("JniRemovePersistentBinding", {host, name, createBinding().set("portWwnString", text)}),
                  RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(readStoredBindings().size(), 0);
    }

    // An invalid WWPN does not matter if the binding uses the WWNN. Characters between the bytes and after them are
    // ignored.
    EXPECT_EQ(bind(createBinding(NODE_BY_WWNN).set("portWwnString", "none"), false), RM_STATUS_OK);
    EXPECT_EQ(readStoredBindings()[0]["nodeWwn"], WWNN);
    EXPECT_EQ(bind(createBinding(NODE_BY_WWPN, 10).set("portWwnString", "20a01 AA-bb.cc/dd:ee:ffc0, node 7"), false),
              RM_STATUS_OK);
    EXPECT_EQ(readStoredBindings()[1]["portWwn"], WWPN);
}

TEST_F(Bindings, ListsTargetsWithState)
{
    const sim::Target third = sim::targets(port(0xE200))[2];
    const Java list = readList("JniGetAllNodes");
    ASSERT_EQ(list.size(), 3);
    const Java last = list[2];
    EXPECT_EQ((JavaList{last["portWwn"], last["nodeWwn"], last["fcId"], last["scsiTargetNumber"], last["bindType"]}),
              (JavaList{loadLe<HBA_NAME>(third.wwpn), loadLe<HBA_NAME>(third.wwnn), third.fcId, 2, 0}));
    const int64_t state = last["status"].number();
    EXPECT_TRUE(state & NODE_STATE_READY);
    for (int bit = 0; bit < 5; ++bit)
        EXPECT_EQ(last[("bit" + std::to_string(bit)).c_str()], state >> bit & 1);

    // A CIM host has no bindings.
    constexpr int AUTO_BIND_OFF = 2;
    host = CIM_HOST;
    EXPECT_EQ(readStoredBindings().size(), 0);
    EXPECT_EQ(callNative("JniGetAutoBind", {CIM_HOST, name}), AUTO_BIND_OFF);
}

TEST_F(Bindings, ReadsBindingMethodsAndRanges)
{
    const Java holder = createObject("BindingCapability");
    ASSERT_EQ(callNative("JniGetBindingSupport", {host, name, BINDINGS_CURRENT, holder}), RM_STATUS_OK);
    EXPECT_EQ(holder.lastArguments("SetBindingCapability"), (JavaList{1, 0, 0, 1, 0}));
    EXPECT_EQ(callNative("JniGetBindingSupport", {host, name, BINDINGS_CONFIGURED, holder}),
              RM_STATUS_ERROR_NOT_SUPPORTED);

    uint32_t capabilities = 0;
    ASSERT_EQ(RM_GetBindingCapability(LOCAL_HOST, name, &capabilities), RM_STATUS_OK);
    ASSERT_EQ(callNative("JniGetBindingCapability", {host, name, holder}), RM_STATUS_OK);
    EXPECT_EQ(holder.lastArguments("SetBindingCapability"),
              (JavaList{capabilities >> 1 & 1, capabilities >> 2 & 1, capabilities & 1, capabilities >> 12 & 1,
                        capabilities >> 13 & 1}));
    ASSERT_EQ(callNative("JniGetRangeValues", {host, name, holder}), RM_STATUS_OK);
    EXPECT_EQ(holder.lastArguments("SetScsiRanges"), (JavaList{0, 0, 0, 254, 0}));
    constexpr int AUTO_BIND_NOT_SUPPORTED = 0;
    EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), AUTO_BIND_NOT_SUPPORTED);
}

TEST_F(Bindings, FailedChangeIsReportedAndCanBeRepeated)
{
    const auto isEmpty = [&] { return readStoredBindings().size() == 0; };
    const auto clear = [&] { store().reset(), RM_RemoveAllPersistentBindings(host, name); };
    const auto fill = [&] {
        struct {
            uint64_t count = 1;
            RM_NodeInfoEntry entry{.Type = NODE_BY_WWPN, .targetID = 9, .wwpn = WWPN};
        } list;
        RM_SetPersistentBinding(host, name, BIND_STORED, reinterpret_cast<RM_BindingList*>(&list));
    };
    sim::testWriteFailures({clear, [&] { return bind(createBinding(), true); },
                            [&] { return !isEmpty() && countRunningBindings() == 1; }});
    const auto remove = [&] {
        const Java target = createBinding(), result = callNative("JniRemovePersistentBinding", {host, name, target});
        return result == RM_STATUS_OK ? target["status"] : result;
    };
    sim::testWriteFailures({fill, remove, isEmpty});
    sim::testWriteFailures({fill, [&] { return callNative("JniRemoveAllPersistentBindings", {host, name}); }, isEmpty});
}

TEST_F(RemoteBindings, ListsMoreTargetsThanFirstBufferHolds)
{
    const Java list = readList("JniGetAllNodes");
    ASSERT_EQ(list.size(), 40);
    EXPECT_EQ(list[39]["scsiTargetNumber"], 39);
}

TEST_F(RemoteBindings, ReportsFailedImmediateBinding)
{
    // Find the opcode of the request. Then refuse the second request, by which the driver shall apply the binding at
    // once.
    ASSERT_EQ(bind(createBinding(NODE_BY_WWPN, 99), false), RM_STATUS_OK);
    const std::string opcode = formatHex(agent.receivedRequests().back().substr(8, 2));
    ASSERT_EQ(callNative("JniRemoveAllPersistentBindings", {host, name}), RM_STATUS_OK);
    agent.sendOrder("refuse " + opcode + " ff 1 1");
    agent.sendOrder("after " + opcode + " 1");
    EXPECT_EQ(bind(createBinding(NODE_BY_WWPN, 99), true), RM_STATUS_ERROR_BIND_IMMEDIATE);
    EXPECT_EQ(readStoredBindings().size(), 1);
}

TEST_F(RemoteBindings, SendsBitForEachBindingMethod)
{
    constexpr size_t METHODS_OFFSET = 104 + 8;
    const std::pair<const char*, const char*> methods[] = {{"canBindToWwpn", "00000002"},
                                                           {"canBindToWwnn", "00000004"},
                                                           {"canBindToDid", "00000001"},
                                                           {"automappingEnabled", "00001000"},
                                                           {"bindingConfigured", "00002000"}};
    for (const auto& [kind, sent] : methods) {
        const auto write = [&] {
            return callNative("JniSetBindingSupport", {host, name, createObject("BindingCapability").set(kind, true)});
        };
        EXPECT_EQ(formatHex(sim::testRequestFailures(agent, "177", write).substr(METHODS_OFFSET, 4)), sent);
    }
}

TEST_F(RemoteBindings, ReadsAndSetsAutomaticBinding)
{
    constexpr int NOT_SUPPORTED = 0, ON = 1, OFF = 2;
    for (const auto& [state, shown] : {std::pair{"3", ON}, {"7", NOT_SUPPORTED}, {"1", OFF}, {"0", OFF}}) {
        agent.sendOrder(formatAcceptOrder("17a", std::string("000000c9 0000000") + state));
        EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), shown) << state;
    }
    agent.sendOrder("normal");
    agent.sendOrder("refuse 17a ff 1 1");
    EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), NOT_SUPPORTED);

    constexpr size_t STATE_OFFSET = 104 + 8;
    for (const auto& [enable, sent] : {std::pair{ON, "00000003"}, {OFF, "00000000"}}) {
        const auto write = [&] { return callNative("JniSetAutoBind", {host, name, enable}); };
        EXPECT_EQ(formatHex(sim::testRequestFailures(agent, "17b", write).substr(STATE_OFFSET, 4)), sent);
    }
}
