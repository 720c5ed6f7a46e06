// run: simhost --scenario small_host.scn --speed 4
// What the natives ask of the daemon, which a scripted one keeps.
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "jni/hosts/tests/HostsTest.h"

namespace {

class HostRequests : public Hosts {
protected:
    // "10.0.0.1", "cim 10.0.0.1 5989 user password name-space host"; "-" before a removal. Up to the next cycle.
    Texts requests()
    {
        Texts texts;
        for (std::string request; !(request = daemon.nextRequest()).empty() && request[0] != 2;) {
            CIMCredentials host{};
            request.copy(reinterpret_cast<char*>(&host), sizeof host, 4);
            if (request[0] == 7 || request[0] == 8)
                texts.push_back((request[0] == 7 ? "" : "-") + std::string(request.c_str() + 8));
            else
                texts.push_back((request[0] == 11 ? "cim " : "-cim ") + std::string(host.address) + " " +
                                std::to_string(host.port) + " " + host.userName + " " + host.password + " " +
                                host.nameSpace + " " + host.hostName);
        }
        return texts;
    }
    Texts requestsSoFar()
    {
        callNative("JniDoDiscoveryNow");
        return requests();
    }
    static Java credentials(const char* host)
    {
        return createObject("CIMHostCredentials", {0x11764, "user", "secret", "root"})
            .set("hostName", host)
            .set("ipAddressStr", "10.0.0.9");
    }

    ScriptedDaemon daemon;
};

}  // namespace

TEST_F(HostRequests, AScanIsStoppedHalfWayAndNoSecondOneStartsMeanwhile)
{
    EXPECT_EQ(callNative("JniStopOOBHostRangeDiscovery"), 0);
    std::thread scanning([] { EXPECT_EQ(startScan({createRange(0x0A000000, 0x0AFFFFFF)}), 0); });
    EXPECT_TRUE(waitUntil([] {
        const Java now = statistics();
        return now[0] == 1 << 24 && now[1].number() > 20;
    }));
    for (const int status : {1, 2}) {
        EXPECT_EQ(callNative("JniSetHostRangeDiscStatus", {status}), 0);
        EXPECT_EQ(startScan({}), 1);
        EXPECT_EQ(statistics()[3], status);
    }
    EXPECT_EQ(callNative("JniStopOOBHostRangeDiscovery"), 0);
    const Java stopped = statistics();
    scanning.join();
    EXPECT_EQ(stopped[3], 1);
    EXPECT_EQ(stopped[1], requests().size() - 1) << "none is tried afterwards";
}

TEST_F(HostRequests, AScanTriesEachAddressOfItsRangesOnce)
{
    const struct {
        JavaList ranges;
        int total;
        Texts tried;
    } rows[] = {
        {{}, 0, {}},
        {{createRange(0x0A0000FD, 0x0A000101)}, 5, {"10.0.0.253", "10.0.0.254", "10.0.1.0", "10.0.1.1"}},
        {{createRange(0x0A0000FF, 0x0A0000FF)}, 1, {"10.0.0.255"}},
        {{createRange(0xFFFFFFFD, 0xFFFFFFFF)}, 3, {"255.255.255.253", "255.255.255.254"}},
        {{createRange(9, 2), createRange(1, 1), createRange(7, 3), createRange(8, 4), createRange(5, 5)},
         2,
         {"0.0.0.1", "0.0.0.5"}},
    };
    for (auto [ranges, total, tried] : rows) {
        EXPECT_EQ(startScan(ranges), 0);
        EXPECT_EQ(statistics(), (JavaList{total, tried.size(), 0, 1}));
        tried.push_back("01010101");  // tells that many follow
        EXPECT_THAT(requests(), UnorderedElementsAreArray(tried));
    }
}

TEST_F(HostRequests, AHostWithoutAnAgentIsTriedAsACimHost)
{
    const Texts once = {"10.0.0.1"}, twice = {"10.0.0.1", "cim 10.0.0.1 5989 rero rero root/dovove 10.0.0.1"};
    for (const int answer : {OOB_HOST_NO_ANSWER, OOB_HOST_LISTED, OOB_HOST_LOCAL}) {
        daemon.setReplyStatus(answer);
        EXPECT_EQ(addHost("10.0.0.1"), answer);
        EXPECT_EQ(requestsSoFar(), answer == OOB_HOST_NO_ANSWER ? twice : once);
        EXPECT_EQ(startScan({createRange(0x0A000001, 0x0A000001)}, true), 0);
        EXPECT_EQ(requests().size(), answer == OOB_HOST_LISTED ? 2u : 3u);
    }
}

TEST_F(HostRequests, CimHostsTravelWithTheirCredentials)
{
    EXPECT_EQ(callNative("JniAddOOBHost", {credentials("one"), 2}), 1);
    EXPECT_EQ(callNative("JniAddOOBHost", {credentials("one"), 0}), 1003);
    EXPECT_EQ(removeHosts("JniRemoveOOBCIMHosts", {}), 1003);
    EXPECT_EQ(removeHosts("JniRemoveOOBCIMHosts", {credentials("one"), "two"}), 1003);
    EXPECT_EQ(callNative("JniAddOOBHost", {credentials("one"), 1}), 1);
    EXPECT_THAT(requestsSoFar(), ElementsAre("cim one 5988 user secret root one"));

    const JavaList hosts = {credentials("one"), credentials("two")};
    failCall("getPassWord");
    EXPECT_EQ(removeHosts("JniRemoveOOBCIMHosts", hosts), 0);
    EXPECT_THAT(requests(), ElementsAre("-cim 10.0.0.9 71524 user secret root two"));
}

TEST_F(HostRequests, NothingIsAskedWhenJavaThrows)
{
    const std::pair<const char*, JavaList> calls[] = {
        {"JniAddOOBHost", {createObject("Host").set("hostName", "one"), 0}},
        {"JniAddOOBHost", {credentials("one"), 1}},
        {"JniRemoveOOBHosts", {Java(JavaList{"one", "two"})}},
        {"JniStartOOBHostRangeDiscovery", {JavaList{createRange(1, 1), createRange(2, 2)}, false}},
    };
    for (const auto& [name, arguments] : calls) {
        runWithEachCallFailing([&] { return callNative(name, arguments); },
                               [&](const std::string& call, const Java& result) {
                                   const bool isPassedOver = call.ends_with("getPort");
                                   EXPECT_EQ(result, isPassedOver ? 1 : 1002) << call;
                                   EXPECT_EQ(requestsSoFar().size(), size_t(isPassedOver)) << call;
                               });
        EXPECT_THAT(name == std::string("JniAddOOBHost") ? requestsSoFar() : requests(), testing::Not(IsEmpty()));
    }
}

TEST_F(HostRequests, ADaemonThatHangsUpHasAddedAndRemovedNothing)
{
    constexpr int NOT_ASKED = 2;
    const std::tuple<const char*, JavaList, int> calls[] = {
        {"JniAddOOBHost", {createObject("Host").set("hostName", "one"), 0}, NOT_ASKED},
        {"JniAddOOBHost", {credentials("one"), 1}, NOT_ASKED},
        {"JniRemoveOOBHosts", {Java(JavaList{"one", "two"})}, 1},
        {"JniRemoveOOBCIMHosts", {Java(JavaList{credentials("one")})}, 1},
    };
    for (const auto& [name, arguments, failure] : calls) {
        daemon.setReplyStatus(std::nullopt);
        EXPECT_EQ(callNative(name, arguments), failure) << name;
        daemon.setReplyStatus(failure == NOT_ASKED ? OOB_HOST_ADDED : 1);
        EXPECT_EQ(callNative(name, arguments), 0) << name;
    }
    daemon.setReplyStatus(std::nullopt);
    EXPECT_EQ(startScan({createRange(1, 12)}, true), 0);
    EXPECT_EQ(statistics(), (JavaList{12, 12, 0, 1}));
}
