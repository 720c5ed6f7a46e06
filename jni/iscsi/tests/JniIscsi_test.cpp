// run: simhost --scenario small_host.scn --net jni-iscsi-faults=10.173.0.1
// The natives that change something, with each of their steps failing in turn.
#include "jni/iscsi/tests/IscsiTest.h"
#include "simulation/testing/AgentSweep.h"

namespace {

class IscsiChanges : public IscsiTest {
protected:
    IscsiChanges() : IscsiTest("jni-iscsi-faults=10.173.0.2") {}

    struct Change {
        const char* name;
        JavaList arguments;
    };

    std::vector<Change> changes() const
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

TEST_F(IscsiChanges, NothingIsWrittenAfterAGetterHasThrown)
{
    constexpr int READ_NETWORK = 0x33C;
    sim::AgentCalls requests(agent);
    for (const Change& change : changes()) {
        SCOPED_TRACE(change.name);
        agent.sendOrder("deliver");
        requests.clearCalls();
        long whole = 1;  // the last run
        const auto check = [&](const std::string& call, const Java& result) {
            EXPECT_EQ(result, 1002) << call;
            whole += call == "PortState.setDynamicProperty";  // which gets the result
        };
        EXPECT_EQ(runWithEachCallFailing([&] { return Java(callForFunction(change.name, change.arguments)); }, check),
                  0);
        const auto writes = [](const sim::Call& call) { return call.command != READ_NETWORK; };
        EXPECT_EQ(std::ranges::count_if(requests.calls(), writes), whole);
    }
}

TEST_F(IscsiChanges, ARefusalComesBackAndTheChangeCanBeRepeated)
{
    constexpr uint32_t BUSY = 0x40;
    sim::AgentCalls requests(agent, "refuse", "ff 0 40 112 40");
    for (const Change& change : changes()) {
        SCOPED_TRACE(change.name);
        const auto operation = [&] { return uint32_t(callForFunction(change.name, change.arguments)); };
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_EQ(outcome.status, BUSY);
            EXPECT_EQ(requests.calls().back(), outcome.failedCall);
            EXPECT_EQ(operation(), 0u);
        };
        sim::testWithEachCallFailing({[&] { agent.sendOrder("deliver"); }, operation, check, {&requests}});
    }
}
