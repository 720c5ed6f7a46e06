// CTest runs this file on a simulated host: --scenario storage.scn --net jni-bindings=10.92.0.1
// The remote host of these tests is in the simulated network "jni-bindings". docs/testing.md explains the options
// above.
#include "RmBindings.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

// The target that the tests bind
constexpr HBA_NAME WWPN = {{0x20, 1, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}}, WWNN = {{0x50, 2, 3, 4, 5, 6, 7, 8}};
constexpr int FC_ID = 0x010203;   // its Fibre Channel address
constexpr int TARGET_NUMBER = 9;  // its SCSI target number, unless a test uses another number

// Requests to a remote host begin with a header of 104 bytes, and two words that the tests do not compare. Then the
// arguments follow.
constexpr size_t WORD_SIZE = 4, ARGUMENT_OFFSET = 104 + 2 * WORD_SIZE;

// `bind()` can put a binding into effect at once, or only store the binding for the next start of the driver.
enum Effect : bool { STORE_ONLY = false, BIND_AT_ONCE = true };

class Bindings : public LoadedJavaTest {
protected:
    void SetUp() override
    {
        LoadedJavaTest::SetUp();
        RM_RemoveAllPersistentBindings(LOCAL_HOST, name);
    }

    // `type` is the method of the binding, a value of RM_NodeType.
    static Java createBinding(int type = NODE_BY_WWPN, int number = TARGET_NUMBER)
    {
        // In the text of a name, any character can separate the bytes.
        return createObject("TargetMapping")
            .set("portWwnString", "20:01:aa:bb:cc:dd:ee:ff")
            .set("nodeWwnString", "50-02-03-04-05-06-07-08")
            .set("fcId", FC_ID)
            .set("configOpBindType", type)
            .set("boundScsiBusNumber", 0)
            .set("boundScsiTargetNumber", number);
    }
    Java readList(const char* native) const
    {
        constexpr bool ON_NEW_THREAD = true;  // lets the native call RM_NewThread() and RM_ThreadExit()
        const Java list = createObject("ArrayList");
        EXPECT_EQ(callNative(native, {host, name, list, ON_NEW_THREAD}), RM_STATUS_OK);
        return list;
    }
    Java readTargets() const { return readList("JniGetAllNodes"); }
    Java readStoredBindings() const { return readList("JniGetPersistentBindings"); }
    // Returns the number of bindings that are in effect.
    int countRunningBindings() const
    {
        RM_BindingList listWithoutCapacity{};  // receives only the number of entries
        RM_GetPersistentBinding(host, name, BINDINGS_CURRENT, &listWithoutCapacity);
        return int(listWithoutCapacity.NumberOfEntries);
    }

    Java bind(const Java& binding, Effect effect) const
    {
        return callNative("JniSetPersistentBinding", {host, name, binding, effect});
    }
    // If the result is RM_STATUS_OK, the Java object contains the status of the binding.
    Java unbind(const Java& binding) const { return callNative("JniRemovePersistentBinding", {host, name, binding}); }
    Java unbindAll() const { return callNative("JniRemoveAllPersistentBindings", {host, name}); }

    // Stores a binding without the use of a native.
    void storeOneBinding() const
    {
        struct {
            uint64_t count = 1;
            RM_NodeInfoEntry entry{.Type = NODE_BY_WWPN, .targetID = TARGET_NUMBER, .wwpn = WWPN};
        } list;
        RM_SetPersistentBinding(host, name, BIND_STORED, reinterpret_cast<RM_BindingList*>(&list));
    }

    HBA_NAME host = LOCAL_HOST, name = wwpnOf(port(DIREZOV_G5));
};

// In these tests, the port belongs to a remote host.
class RemoteBindings : public Bindings {
protected:
    void SetUp() override
    {
        LoadedJavaTest::SetUp();
        agent.replyNormally();
        host = agent.host();
        name = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};  // the WWPN of the first port of the remote host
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
    // The first binding is only stored. The second binding also takes effect at once, and has the SCSI target number 11
    // instead of TARGET_NUMBER.
    ASSERT_EQ(bind(createBinding(), STORE_ONLY), RM_STATUS_OK);
    EXPECT_EQ(countRunningBindings(), 0);
    ASSERT_EQ(bind(createBinding(NODE_BY_D_ID, 11), BIND_AT_ONCE), RM_STATUS_OK);
    EXPECT_EQ(countRunningBindings(), 1);

    // Java receives both bindings. The values 0, 0, 0, 1 and 1 before the status are the bits of a state, which is the
    // same for all bindings.
    constexpr int BUS = 0, OS_LUN = 0, FCP_LUN = 0;
    const Java list = readStoredBindings();
    ASSERT_EQ(list.size(), 2);
    EXPECT_EQ(list[0].lastArguments("SetTargetMapping"),
              (JavaList{WWNN, WWPN, BUS, TARGET_NUMBER, OS_LUN, FC_ID, FCP_LUN, "", NODE_BY_WWPN, 0, 0, 0, 1, 1,
                        RM_STATUS_OK}));
    EXPECT_EQ(list[1]["fcId"], FC_ID);

    // A new binding cannot use the SCSI target number of the first binding.
    EXPECT_NE(bind(createBinding(NODE_BY_WWNN), BIND_AT_ONCE), RM_STATUS_OK);
    EXPECT_EQ(countRunningBindings(), 1);

    const Java first = list[0];
    EXPECT_EQ(unbind(first), RM_STATUS_OK);
    EXPECT_EQ(first.lastArguments("setStatus"), JavaList{RM_STATUS_OK});

    // Remove the same binding again. The call succeeds, but the Java object receives the status of a failure.
    EXPECT_EQ(unbind(first), RM_STATUS_OK);
    EXPECT_NE(first["status"], RM_STATUS_OK);
    EXPECT_EQ(readStoredBindings().size(), 1);

    EXPECT_EQ(unbindAll(), RM_STATUS_OK);
    EXPECT_EQ(readStoredBindings().size(), 0);
}

TEST_F(Bindings, RefusesInvalidNameOnlyIfBindingUsesIt)
{
    // Each byte must have two hexadecimal digits.
    constexpr const char* INVALID_NAMES[] = {"",
                                             "20:01:aa:bb:cc:dd:ee:f",  // the last byte has only one digit
                                             "the target of the night's backup",
                                             "20:01:aa:bb:cc:dd:ee:-1",
                                             "20:01:aa:0x:cc:dd:ee:ff",
                                             "20:01:aa: b:cc:dd:ee:ff"};
    for (const char* invalidName : INVALID_NAMES) {
        SCOPED_TRACE(invalidName);
        const Java withInvalidWwpn = createBinding(NODE_BY_WWPN).set("portWwnString", invalidName);
        const Java withInvalidWwnn = createBinding(NODE_BY_WWNN).set("nodeWwnString", invalidName);
        EXPECT_EQ(bind(withInvalidWwpn, STORE_ONLY), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(bind(withInvalidWwnn, STORE_ONLY), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(unbind(withInvalidWwpn), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(readStoredBindings().size(), 0);
    }

    // An invalid WWPN does not matter if the binding uses the WWNN.
    EXPECT_EQ(bind(createBinding(NODE_BY_WWNN).set("portWwnString", "none"), STORE_ONLY), RM_STATUS_OK);
    EXPECT_EQ(readStoredBindings()[0]["nodeWwn"], WWNN);

    // Between two bytes of a name, the native skips exactly one character, even if this is a digit such as the "a" in
    // "20a01". It also ignores any text after the eighth byte.
    constexpr char VALID_NAME[] = "20a01 AA-bb.cc/dd:ee:ffc0, node 7";
    constexpr int OTHER_TARGET_NUMBER = 10;  // the first binding already uses TARGET_NUMBER
    EXPECT_EQ(bind(createBinding(NODE_BY_WWPN, OTHER_TARGET_NUMBER).set("portWwnString", VALID_NAME), STORE_ONLY),
              RM_STATUS_OK);
    EXPECT_EQ(readStoredBindings()[1]["portWwn"], WWPN);
}

TEST_F(Bindings, ListsTargetsWithState)
{
    // The port has three targets. Compare the values of the last target.
    constexpr int LAST = 2;
    const sim::Target expected = sim::targets(port(DIREZOV_G5))[LAST];
    const Java list = readTargets();
    ASSERT_EQ(list.size(), 3);
    const Java last = list[LAST];
    EXPECT_EQ(last["portWwn"], loadLe<HBA_NAME>(expected.wwpn));
    EXPECT_EQ(last["nodeWwn"], loadLe<HBA_NAME>(expected.wwnn));
    EXPECT_EQ(last["fcId"], expected.fcId);
    EXPECT_EQ(last["scsiTargetNumber"], LAST);
    EXPECT_EQ(last["bindType"], NODE_UNBOUND);

    // Java receives the state of the target as a number, and its lowest five bits as separate values.
    const int64_t state = last["status"].number();
    EXPECT_TRUE(state & NODE_STATE_READY) << "state " << state;
    for (int bit = 0; bit < 5; ++bit)
        EXPECT_EQ(last[("bit" + std::to_string(bit)).c_str()], state >> bit & 1) << "bit " << bit;

    // A CIM host has no bindings.
    constexpr int AUTO_BIND_OFF = 2;
    host = {{HOST_CIM}};
    EXPECT_EQ(readStoredBindings().size(), 0);
    EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), AUTO_BIND_OFF);
}

TEST_F(Bindings, JavaReceivesBindingMethodsAndScsiRanges)
{
    // Java receives how the port binds targets now, whether it also maps targets without a binding, and whether
    // bindings can be configured.
    const Java holder = createObject("BindingCapability");
    constexpr int BY_WWPN = 1, BY_WWNN = 0, BY_DID = 0, MAPS_AUTOMATICALLY = 1, IS_CONFIGURED = 0;
    ASSERT_EQ(callNative("JniGetBindingSupport", {host, name, BINDINGS_CURRENT, holder}), RM_STATUS_OK);
    EXPECT_EQ(holder.lastArguments("SetBindingCapability"),
              (JavaList{BY_WWPN, BY_WWNN, BY_DID, MAPS_AUTOMATICALLY, IS_CONFIGURED}));
    // The driver only reports the methods that are in use, and not the configured methods.
    EXPECT_EQ(callNative("JniGetBindingSupport", {host, name, BINDINGS_CONFIGURED, holder}),
              RM_STATUS_ERROR_NOT_SUPPORTED);

    // JniGetBindingCapability() reports in the same way which methods the port supports.
    uint32_t capabilities = 0;
    ASSERT_EQ(RM_GetBindingCapability(LOCAL_HOST, name, &capabilities), RM_STATUS_OK);
    const auto canUse = [&](uint32_t method) { return int((capabilities & method) != 0); };
    ASSERT_EQ(callNative("JniGetBindingCapability", {host, name, holder}), RM_STATUS_OK);
    EXPECT_EQ(holder.lastArguments("SetBindingCapability"),
              (JavaList{canUse(BIND_TO_WWPN), canUse(BIND_TO_WWNN), canUse(BIND_TO_D_ID), canUse(BIND_AUTOMAP),
                        canUse(BIND_CONFIGURED)}));

    // Java receives the lowest and the highest SCSI bus and target number, and a number that is always 0.
    constexpr int LAST_BUS = 0, LAST_TARGET = 254;
    ASSERT_EQ(callNative("JniGetRangeValues", {host, name, holder}), RM_STATUS_OK);
    EXPECT_EQ(holder.lastArguments("SetScsiRanges"), (JavaList{0, LAST_BUS, 0, LAST_TARGET, 0}));

    // Automatic binding is not the same as automatic mapping (BIND_AUTOMAP): the driver would store a persistent
    // binding for each new target. Drivers of this host never do this.
    constexpr int AUTO_BIND_NOT_SUPPORTED = 0;
    EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), AUTO_BIND_NOT_SUPPORTED);
}

TEST_F(Bindings, FailedChangeIsReportedAndCanBeRepeated)
{
    const auto hasBinding = [&] { return readStoredBindings().size() != 0; };

    // Add a binding to a port without bindings. testWriteFailures() repeats the change. Each time, a different call
    // into Java or to the adapter fails. `isDone` returns whether the change was made.
    const auto removeAllBindings = [&] {
        // RM_RemoveAllPersistentBindings() removes only the stored bindings. To remove the bindings that are in effect,
        // the simulated adapters must be reset.
        simulatedAdapters().restoreInitialState();
        RM_RemoveAllPersistentBindings(host, name);
    };
    sim::testWriteFailures({.prepare = removeAllBindings,
                            .write = [&] { return bind(createBinding(), BIND_AT_ONCE); },
                            .isDone = [&] { return hasBinding() && countRunningBindings() == 1; }});

    // Remove the only binding of a port. testWriteFailures() repeats this change, too, and a different call fails each
    // time. Use the native for one binding, and then the native for all bindings.
    const auto prepare = [&] { storeOneBinding(); };
    const auto unbindOne = [&] {
        // If the native succeeds, it has stored the status of the binding in the Java object.
        const Java binding = createBinding(), result = unbind(binding);
        return result == RM_STATUS_OK ? binding["status"] : result;
    };
    const auto isRemoved = [&] { return !hasBinding(); };
    sim::testWriteFailures({.prepare = prepare, .write = unbindOne, .isDone = isRemoved});
    sim::testWriteFailures({.prepare = prepare, .write = [&] { return unbindAll(); }, .isDone = isRemoved});
}

TEST_F(RemoteBindings, ListsMoreTargetsThanFirstBufferHolds)
{
    // The remote port has 40 targets, but the first buffer of the native has space for only 16.
    const Java list = readTargets();
    ASSERT_EQ(list.size(), 40);
    EXPECT_EQ(list[39]["scsiTargetNumber"], 39);
}

TEST_F(RemoteBindings, ReportsFailedImmediateBinding)
{
    // If no request fails, the binding can be stored, and removed again.
    ASSERT_EQ(bind(createBinding(NODE_BY_WWPN, 99), STORE_ONLY), RM_STATUS_OK);
    ASSERT_EQ(unbindAll(), RM_STATUS_OK);

    // The native sends two requests with the same opcode: one stores the binding, and one puts it into effect. The
    // agent refuses the second request. The binding must remain stored.
    agent.refuse(opcodes::SET_BINDINGS, RM_STATUS_ERROR);
    agent.sendOrder(std::string("after ") + opcodes::SET_BINDINGS + " 1");
    EXPECT_EQ(bind(createBinding(NODE_BY_WWPN, 99), BIND_AT_ONCE), RM_STATUS_ERROR_BIND_IMMEDIATE);
    EXPECT_EQ(readStoredBindings().size(), 1);
}

TEST_F(RemoteBindings, SendsBitForEachBindingMethod)
{
    const struct {
        const char* nameInJava;
        const char* sentWord;  // in hexadecimal digits
    } methods[] = {{"canBindToWwpn", "00000002"},
                   {"canBindToWwnn", "00000004"},
                   {"canBindToDid", "00000001"},
                   {"automappingEnabled", "00001000"},
                   {"bindingConfigured", "00002000"}};
    for (const auto& method : methods) {
        SCOPED_TRACE(method.nameInJava);
        // The agent refuses the request. testRequestFailures() returns what the agent has received.
        const Java methodObject = createObject("BindingCapability").set(method.nameInJava, true);
        const std::string request = sim::testRequestFailures(agent, opcodes::SET_BINDING_SUPPORT, [&] {
            return callNative("JniSetBindingSupport", {host, name, methodObject});
        });
        EXPECT_EQ(formatHex(request.substr(ARGUMENT_OFFSET, WORD_SIZE)), method.sentWord);
    }
}

TEST_F(RemoteBindings, ReadsAndSetsAutomaticBinding)
{
    // The numbers that Java uses for the state of automatic binding
    constexpr int NOT_SUPPORTED = 0, ON = 1, OFF = 2;

    // Read the state. Automatic binding is on if the lowest two bits of the reply are set, and not supported if the
    // third bit is set.
    constexpr char UNUSED_WORD[] = "000000c9";
    const struct {
        const char* word;
        int state;
    } readStates[] = {{"00000003", ON}, {"00000007", NOT_SUPPORTED}, {"00000001", OFF}, {"00000000", OFF}};
    for (const auto& row : readStates) {
        agent.sendOrder(formatOrderToReplyWithPayload(opcodes::AUTOMATIC_BINDING, std::string(UNUSED_WORD) + row.word));
        EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), row.state) << row.word;
    }

    // The agent refuses the request. Then the native reports that the port does not support automatic binding.
    agent.replyNormally();
    agent.refuse(opcodes::AUTOMATIC_BINDING, RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniGetAutoBind", {host, name}), NOT_SUPPORTED);

    // Set the state. The word in the request must have the same bits as the word in the replies above. The agent
    // refuses the request, and testRequestFailures() returns what the agent has received.
    const struct {
        int state;
        const char* sentWord;
    } setStates[] = {{ON, "00000003"}, {OFF, "00000000"}};
    for (const auto& row : setStates) {
        SCOPED_TRACE(row.state == ON ? "on" : "off");
        const std::string request = sim::testRequestFailures(agent, opcodes::SET_AUTOMATIC_BINDING, [&] {
            return callNative("JniSetAutoBind", {host, name, row.state});
        });
        EXPECT_EQ(formatHex(request.substr(ARGUMENT_OFFSET, WORD_SIZE)), row.sentWord);
    }
}
