// CTest runs this file on a simulated host: --scenario small_host.scn --net jni-iscsi-faults=10.173.0.1
// docs/testing.md explains these options.
//
// Tests the natives that change something, and lets each of their steps fail in turn.
#include "jni/iscsi/tests/IscsiTest.h"
#include "simulation/testing/AgentSweep.h"

namespace {

constexpr int ADD = 1, DELETE = 0;  // what to do with an entry of the route table or the ARP table

class IscsiChanges : public IscsiTest {
protected:
    IscsiChanges() : IscsiTest("jni-iscsi-faults=10.173.0.2") {}

    struct NativeCall {
        const char* name;
        JavaList arguments;  // without the first two arguments, the host and the iSCSI function
    };

    // Adds the names and secrets that ARCHIVE_TARGET requires. `chapMethod` is the name of the Java value for the
    // method of CHAP, which differs between the Java classes.
    static Java addChap(const Java& settings, const char* chapMethod)
    {
        constexpr int MUTUAL_CHAP = 2;
        settings.set("userSpecified", 1).set(chapMethod, MUTUAL_CHAP).set("targetChapName", "archive");
        settings.set("targetChapSecret", "archive-secret").set("initiatorChapSecret", "initiator-secret");
        settings.set("targetChapNameValid", true).set("targetChapSecretValid", true);
        return settings.set("initiatorChapNameValid", true).set("initiatorChapSecretValid", true);
    }

    // Returns a call of each native that changes something. All these calls succeed.
    std::vector<NativeCall> listChangingNatives() const
    {
        constexpr int BOOT_DISABLED = 1, BOOT_ENABLED = 2, ENABLE_ISNS = 1;
        constexpr int LIMIT_BITS = 1, LIMIT_BYTES_AND_OPERATIONS = 2;  // what the bandwidth limits count
        const Java existingRoute = readWithNative("JniGetIscsiRoutingTable", "ArrayList")[0];
        const Java existingArpEntry = readWithNative("JniGetIscsiArpTable", "ArrayList")[0];
        const Java network = readWithNative("JniGetIscsiNicConfig", "IscsiNicConfig");
        const Java initiator = readWithNative("JniIscsiGetInitiatorProperties", "IscsiInitiatorProperties");

        const Java plainSettings = createAddress("IscsiTargetInfo", "192.168.20.50", 3260);
        const Java chapSettings =
            addChap(createAddress("IscsiTargetInfo", "192.168.20.50", 3260), "authenticationMethod");
        const Java newTimeout = createObject("IscsiTargetInfo").set("name", ARCHIVE_TARGET).set("eto", 30);
        const Java portalProperties = addChap(createObject("IscsiSendTargetPortalProperties"), "authMethod");
        const Java session = createAddress("IscsiSessionInfo", "192.168.20.50", 3260)
                                 .set("targetName", DATABASE_TARGET)
                                 .set("sessionIdType", 1)
                                 .set("sessionId", 0x141);
        return {
            {"JniSetIscsiNicConfig", {network}},
            {"JniSetQOSInfo", {LIMIT_BITS, createObject("QosInfo")}},
            {"JniSetQOSInfo", {LIMIT_BYTES_AND_OPERATIONS, createObject("QosInfo")}},
            {"JniSetPortState", {createObject("PortState")}},
            {"JniIscsiSetPortBootEnable", {createIntHolder(BOOT_DISABLED)}},
            {"JniAddOrDeleteRoute", {existingRoute, DELETE}},
            {"JniAddOrDeleteRoute", {createObject("RoutingInfo"), ADD}},
            {"JniAddOrDeleteArp", {existingArpEntry, DELETE}},
            {"JniAddOrDeleteArp", {createObject("ArpInfo"), ADD}},
            {"JniIscsiSetInitiatorProperties", {initiator}},
            {"JniIscsiAddTarget", {createTarget(VAULT_TARGET), chapSettings}},
            {"JniIscsiTargetLogin", {createTarget(DATABASE_TARGET), plainSettings}},
            {"JniIscsiRemoveTarget", {createTarget(ARCHIVE_TARGET)}},
            {"JniIscsiSetTargetProperties", {newTimeout}},
            {"JniIscsiTargetLogout", {session}},
            {"JniIscsiSetSessionBootState", {session, createIntHolder(BOOT_ENABLED)}},
            {"JniIscsiAddSendTargetPortal", {createAddress("IscsiIpEntity", "192.168.20.60", 3261), portalProperties}},
            {"JniIscsiRemoveSendTargetPortal", {createAddress("IscsiIpEntity", "192.168.20.50", 3260)}},
            {"JniIscsiAddSns", {createAddress("IscsiIpEntity", "192.168.20.7", 3205)}},
            {"JniIscsiRemoveSns", {createAddress("IscsiIpEntity", "192.168.20.8", 3205)}},
            {"JniIscsiSetSnsState", {ENABLE_ISNS}},
            {"JniIscsiDiscoveriSNSServersViaDHCP", {}},
        };
    }
};

}  // namespace

TEST_F(IscsiChanges, WritesNothingAfterJavaException)
{
    // Each call of a native into Java throws an exception in turn. Only the last run of the native has no exception.
    for (const NativeCall& native : listChangingNatives()) {
        SCOPED_TRACE(native.name);
        restoreAdapters();
        forgetReceivedRequests();
        // A write is a request that changes something. All runs together must send only one write, in the last run.
        long expectedWrites = 1;
        const auto check = [&](const std::string& failedCall, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
            // PortState.setDynamicProperty() stores the result of the change, so it is called after the change. The run
            // in which this Java method fails also sends a write.
            if (failedCall == "PortState.setDynamicProperty")
                ++expectedWrites;
        };
        EXPECT_EQ(repeatWithEachJavaCallFailing([&] { return callForFunction(native.name, native.arguments); }, check),
                  RM_STATUS_OK);

        // One native reads the network settings before it writes them. All other requests are writes.
        const auto isWrite = [](const std::string& opcode) { return opcode != opcodes::NETWORK_SETTINGS; };
        EXPECT_EQ(std::ranges::count_if(getReceivedOpcodes(), isWrite), expectedWrites);
    }
}

TEST_F(IscsiChanges, RefusedChangeIsReportedAndCanBeRepeated)
{
    // The test calls each native repeatedly. Each time, the remote host refuses a different request of this native.

    // The management API reads the status either from the vendor code of the refusal, or from the word at byte 112. The
    // reason 0xFF says that the vendor code is valid.
    constexpr uint32_t BUSY = 0x40;
    constexpr char REASON_EXPLANATION_AND_VENDOR_CODE[] = "ff 0 40", WORD_AT_BYTE_112[] = " 112 40";
    sim::AgentCalls requests(agent, "refuse", std::string(REASON_EXPLANATION_AND_VENDOR_CODE) + WORD_AT_BYTE_112);
    for (const NativeCall& native : listChangingNatives()) {
        SCOPED_TRACE(native.name);
        const auto change = [&] { return uint32_t(callForFunction(native.name, native.arguments).number()); };
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_EQ(outcome.status, BUSY);
            EXPECT_EQ(requests.calls().back(), outcome.failedCall) << "no request may follow a refusal";
            EXPECT_EQ(change(), RM_STATUS_OK) << "without a refusal, the change must succeed";
        };
        sim::testWithEachCallFailing(
            {.prepare = [&] { restoreAdapters(); }, .operation = change, .check = check, .sources = {&requests}});
    }
}
