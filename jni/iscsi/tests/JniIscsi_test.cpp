// run: simhost --scenario small_host.scn --net jni-iscsi-faults=10.173.0.1
// Tests the natives that change something, and lets each of their steps fail in turn.
#include "jni/iscsi/tests/IscsiTest.h"
#include "simulation/testing/AgentSweep.h"

namespace {

class IscsiChanges : public IscsiTest {
protected:
    IscsiChanges() : IscsiTest("jni-iscsi-faults=10.173.0.2") {}

    struct NativeCall {
        const char* name;
        JavaList arguments;
    };

    std::vector<NativeCall> listChangingNatives() const
    {
        const auto withChap = [](const Java& settings, const char* method) {
            settings.set("userSpecified", 1).set(method, 2).set("targetChapName", "archive");
            settings.set("targetChapSecret", "archive-secret").set("initiatorChapSecret", "initiator-secret");
            settings.set("targetChapNameValid", true).set("targetChapSecretValid", true);
            return settings.set("initiatorChapNameValid", true).set("initiatorChapSecretValid", true);
        };
        const Java settings = withChap(createAddress("IscsiTargetInfo", "192.168.20.50", 3260), "authenticationMethod");
        const Java properties = withChap(createObject("IscsiSendTargetPortalProperties"), "authMethod");
        const Java session =
            createAddress("IscsiSessionInfo", "192.168.20.50", 3260).set("targetName", DATABASE_TARGET);
        session.set("sessionIdType", 1).set("sessionId", 0x141);
        const Java route = read("JniGetIscsiRoutingTable", "ArrayList")[0];
        const Java neighbour = read("JniGetIscsiArpTable", "ArrayList")[0];
        return {
            {"JniSetIscsiNicConfig", {read("JniGetIscsiNicConfig", "IscsiNicConfig")}},
            {"JniSetQOSInfo", {1, createObject("QosInfo")}},
            {"JniSetQOSInfo", {2, createObject("QosInfo")}},
            {"JniSetPortState", {createObject("PortState")}},
            {"JniIscsiSetPortBootEnable", {createIntHolder(1)}},
            {"JniAddOrDeleteRoute", {route, 0}},
            {"JniAddOrDeleteRoute", {createObject("RoutingInfo"), 1}},
            {"JniAddOrDeleteArp", {neighbour, 0}},
            {"JniAddOrDeleteArp", {createObject("ArpInfo"), 1}},
            {"JniIscsiSetInitiatorProperties", {read("JniIscsiGetInitiatorProperties", "IscsiInitiatorProperties")}},
            {"JniIscsiAddTarget", {createTarget(VAULT_TARGET), settings}},
            {"JniIscsiTargetLogin",
             {createTarget(DATABASE_TARGET), createAddress("IscsiTargetInfo", "192.168.20.50", 3260)}},
            {"JniIscsiRemoveTarget", {createTarget(ARCHIVE_TARGET)}},
            {"JniIscsiSetTargetProperties",
             {createObject("IscsiTargetInfo").set("name", ARCHIVE_TARGET).set("eto", 30)}},
            {"JniIscsiTargetLogout", {session}},
            {"JniIscsiSetSessionBootState", {session, createIntHolder(2)}},
            {"JniIscsiAddSendTargetPortal", {createAddress("IscsiIpEntity", "192.168.20.60", 3261), properties}},
            {"JniIscsiRemoveSendTargetPortal", {createAddress("IscsiIpEntity", "192.168.20.50", 3260)}},
            {"JniIscsiAddSns", {createAddress("IscsiIpEntity", "192.168.20.7", 3205)}},
            {"JniIscsiRemoveSns", {createAddress("IscsiIpEntity", "192.168.20.8", 3205)}},
            {"JniIscsiSetSnsState", {1}},
            {"JniIscsiDiscoveriSNSServersViaDHCP", {}},
        };
    }
};

}  // namespace

TEST_F(IscsiChanges, WritesNothingAfterJavaException)
{
    constexpr int READ_NETWORK = 0x33C;
    sim::AgentCalls requests(agent);
    for (const NativeCall& native : listChangingNatives()) {
        SCOPED_TRACE(native.name);
        agent.sendOrder("deliver");
        requests.clearCalls();
        long expectedWrites = 1;  // only the last run has no exception before the change
        const auto check = [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
            // This setter receives the result, so the change has already been made.
            expectedWrites += call == "PortState.setDynamicProperty";
        };
        EXPECT_EQ(runWithEachCallFailing([&] { return callForFunction(native.name, native.arguments); }, check),
                  RM_STATUS_OK);
        const auto isWrite = [](const sim::Call& call) { return call.command != READ_NETWORK; };
        EXPECT_EQ(std::ranges::count_if(requests.calls(), isWrite), expectedWrites);
    }
}

TEST_F(IscsiChanges, RefusedChangeIsReportedAndCanBeRepeated)
{
    constexpr uint32_t BUSY = 0x40;  // the remote host refuses each request with this status
    sim::AgentCalls requests(agent, "refuse", "ff 0 40 112 40");
    for (const NativeCall& native : listChangingNatives()) {
        SCOPED_TRACE(native.name);
        const auto operation = [&] { return uint32_t(callForFunction(native.name, native.arguments).number()); };
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_EQ(outcome.status, BUSY);
            EXPECT_EQ(requests.calls().back(), outcome.failedCall);
            EXPECT_EQ(operation(), RM_STATUS_OK);
        };
        sim::testWithEachCallFailing({[&] { agent.sendOrder("deliver"); }, operation, check, {&requests}});
    }
}
