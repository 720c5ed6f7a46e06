// run: simhost --scenario small_host.scn --speed 4
// Tests the requests that natives send to the discovery daemon. A scripted daemon records them.
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "jni/hosts/tests/HostsTest.h"

namespace {

// The first byte of a request to the daemon
enum Request : char { START_CYCLE = 2, ADD_HOST = 7, REMOVE_HOST = 8, ADD_CIM_HOST = 11 };

// The scripted daemon sends this status unless a test changes it. It is none of the results that a real daemon has.
constexpr int DEFAULT_REPLY = 1;

class HostRequests : public Hosts {
protected:
    // Returns the requests before the next request for a discovery cycle, in forms such as "10.0.0.1" or
    // "cim 10.0.0.1 5989 user password namespace host". A request to remove a host begins with "-".
    Texts takeRequests()
    {
        constexpr size_t CIM_CREDENTIALS = 4, HOST_ADDRESS = 8;  // offsets in a request
        Texts texts;
        for (;;) {
            const std::string request = daemon.nextRequest();
            if (request.empty() || request[0] == START_CYCLE)
                return texts;
            if (request[0] == ADD_HOST || request[0] == REMOVE_HOST) {
                const std::string prefix = request[0] == ADD_HOST ? "" : "-";
                texts.push_back(prefix + std::string(request.c_str() + HOST_ADDRESS));
            } else {
                const std::string prefix = request[0] == ADD_CIM_HOST ? "cim " : "-cim ";
                CIMCredentials host{};
                request.copy(reinterpret_cast<char*>(&host), sizeof host, CIM_CREDENTIALS);
                texts.push_back(prefix + host.address + " " + std::to_string(host.port) + " " + host.userName + " " +
                                host.password + " " + host.nameSpace + " " + host.hostName);
            }
        }
    }
    // For natives that do not request a discovery cycle themselves
    Texts requestCycleAndTakeRequests()
    {
        callNative("JniDoDiscoveryNow");
        return takeRequests();
    }

    static Java createCredentials(const char* host)
    {
        constexpr int PORT = 0x11764;  // does not fit into 16 bits
        return createObject("CIMHostCredentials", {PORT, "user", "secret", "root"})
            .set("hostName", host)
            .set("ipAddressStr", "10.0.0.9");
    }

    ScriptedDaemon daemon;
};

}  // namespace

TEST_F(HostRequests, ScanCanBeStoppedAndPreventsSecondScan)
{
    EXPECT_EQ(callNative("JniStopOOBHostRangeDiscovery"), RM_STATUS_OK) << "without a scan there is nothing to stop";

    // Start a scan of 10.0.0.0 to 10.255.255.255.
    std::thread scanning([] { EXPECT_EQ(startScan({createRange(0x0A000000, 0x0AFFFFFF)}), RM_STATUS_OK); });
    EXPECT_TRUE(waitUntil([] {
        const Java statistics = readStatistics();
        return statistics[ADDRESSES] == 1 << 24 && statistics[TRIED_ADDRESSES].number() > 20;
    }));

    // A second scan cannot start, even if the front end changes the status.
    for (const int status : {IDLE, RUNNING}) {
        EXPECT_EQ(callNative("JniSetHostRangeDiscStatus", {status}), RM_STATUS_OK);
        EXPECT_EQ(startScan({}), RM_STATUS_ERROR);
        EXPECT_EQ(readStatistics()[STATUS], status);
    }

    EXPECT_EQ(callNative("JniStopOOBHostRangeDiscovery"), RM_STATUS_OK);
    const Java statistics = readStatistics();
    scanning.join();
    EXPECT_EQ(statistics[STATUS], IDLE);
    // The first request is OOB_HOST_BATCH, which announces the scan.
    EXPECT_EQ(statistics[TRIED_ADDRESSES], takeRequests().size() - 1) << "no address must be tried after the stop";
}

TEST_F(HostRequests, ScanTriesEachAddressOnce)
{
    // Addresses that end in 255 are skipped, unless a range begins with them. A range whose start is greater than its
    // end is empty.
    const struct {
        JavaList ranges;
        int addressCount;
        Texts triedAddresses;
    } rows[] = {
        {{}, 0, {}},
        {{createRange(0x0A0000FD, 0x0A000101)}, 5, {"10.0.0.253", "10.0.0.254", "10.0.1.0", "10.0.1.1"}},
        {{createRange(0x0A0000FF, 0x0A0000FF)}, 1, {"10.0.0.255"}},
        {{createRange(0xFFFFFFFD, 0xFFFFFFFF)}, 3, {"255.255.255.253", "255.255.255.254"}},
        {{createRange(9, 2), createRange(1, 1), createRange(7, 3), createRange(8, 4), createRange(5, 5)},
         2,
         {"0.0.0.1", "0.0.0.5"}},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(startScan(row.ranges), RM_STATUS_OK);
        EXPECT_EQ(readStatistics(), (JavaList{row.addressCount, row.triedAddresses.size(), 0, IDLE}));

        // The scan announces itself to the daemon with one more request.
        Texts expectedRequests = row.triedAddresses;
        expectedRequests.push_back(OOB_HOST_BATCH);
        EXPECT_THAT(takeRequests(), UnorderedElementsAreArray(expectedRequests));
    }
}

TEST_F(HostRequests, HostWithoutAgentIsTriedAsCimHost)
{
    const std::string asHost = "10.0.0.1", asCimHost = "cim 10.0.0.1 5989 rero rero root/dovove 10.0.0.1";
    for (const int reply : {OOB_HOST_NO_ANSWER, OOB_HOST_LISTED, OOB_HOST_LOCAL}) {
        SCOPED_TRACE(reply);
        daemon.setReplyStatus(reply);
        EXPECT_EQ(addHost("10.0.0.1"), reply);
        EXPECT_EQ(requestCycleAndTakeRequests(),
                  reply == OOB_HOST_NO_ANSWER ? (Texts{asHost, asCimHost}) : Texts{asHost});

        // A scan does not try a listed host as a CIM host, but the address of this host. One more request announces it.
        constexpr bool ADD_CIM_HOSTS = true;
        EXPECT_EQ(startScan({createRange(0x0A000001, 0x0A000001)}, ADD_CIM_HOSTS), RM_STATUS_OK);
        EXPECT_EQ(takeRequests().size(), reply == OOB_HOST_LISTED ? 2u : 3u);
    }
}

TEST_F(HostRequests, RequestsForCimHostsContainCredentials)
{
    // Invalid arguments cause no request.
    constexpr int UNKNOWN_KIND = 2;
    const Java one = createCredentials("one"), two = createCredentials("two");
    EXPECT_EQ(callNative("JniAddOOBHost", {one, UNKNOWN_KIND}), RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniAddOOBHost", {one, WITH_AGENT}), BRIDGE_NO_OBJECT);
    EXPECT_EQ(removeCimHosts({}), BRIDGE_NO_OBJECT);
    EXPECT_EQ(removeCimHosts({one, "two"}), BRIDGE_NO_OBJECT);

    // Only the lower 16 bits of the TCP port are used to add a host.
    EXPECT_EQ(callNative("JniAddOOBHost", {one, CIM_HOST}), DEFAULT_REPLY);
    EXPECT_THAT(requestCycleAndTakeRequests(), ElementsAre("cim one 5988 user secret root one"));

    // A host whose credentials cannot be read is not removed.
    failCall("getPassWord");
    EXPECT_EQ(removeCimHosts({one, two}), RM_STATUS_OK);
    EXPECT_THAT(takeRequests(), ElementsAre("-cim 10.0.0.9 71524 user secret root two"));
}

TEST_F(HostRequests, NoRequestIsSentIfJavaThrows)
{
    const struct {
        std::string native;
        JavaList arguments;
    } rows[] = {
        {"JniAddOOBHost", {createObject("Host").set("hostName", "one"), WITH_AGENT}},
        {"JniAddOOBHost", {createCredentials("one"), CIM_HOST}},
        {"JniRemoveOOBHosts", {Java(JavaList{"one", "two"})}},
        {"JniStartOOBHostRangeDiscovery", {JavaList{createRange(1, 1), createRange(2, 2)}, false}},
    };
    for (const auto& row : rows) {
        runWithEachCallFailing([&] { return callNative(row.native, row.arguments); },
                               [&](const std::string& failedCall, const Java& result) {
                                   // Without its TCP port, a CIM host is added nevertheless.
                                   const bool isIgnored = failedCall.ends_with("getPort");
                                   EXPECT_EQ(result, isIgnored ? DEFAULT_REPLY : int(BRIDGE_EXCEPTION)) << failedCall;
                                   EXPECT_EQ(requestCycleAndTakeRequests().size(), isIgnored ? 1u : 0u) << failedCall;
                               });
        EXPECT_THAT(row.native == "JniAddOOBHost" ? requestCycleAndTakeRequests() : takeRequests(),
                    testing::Not(IsEmpty()));
    }
}

TEST_F(HostRequests, ReportsFailureIfDaemonClosesConnection)
{
    const struct {
        const char* native;
        JavaList arguments;
        int failure;
        int successReply;  // if the daemon sends this reply, the native succeeds
    } rows[] = {
        {"JniAddOOBHost",
         {createObject("Host").set("hostName", "one"), WITH_AGENT},
         OOB_HOST_NO_ANSWER,
         OOB_HOST_ADDED},
        {"JniAddOOBHost", {createCredentials("one"), CIM_HOST}, OOB_HOST_NO_ANSWER, OOB_HOST_ADDED},
        {"JniRemoveOOBHosts", {Java(JavaList{"one", "two"})}, RM_STATUS_ERROR, 1},
        {"JniRemoveOOBCIMHosts", {Java(JavaList{createCredentials("one")})}, RM_STATUS_ERROR, 1},
    };
    for (const auto& row : rows) {
        daemon.setReplyStatus(std::nullopt);
        EXPECT_EQ(callNative(row.native, row.arguments), row.failure) << row.native;
        daemon.setReplyStatus(row.successReply);
        EXPECT_EQ(callNative(row.native, row.arguments), 0) << row.native;
    }

    // A scan reports no failure. It only counts no new hosts.
    daemon.setReplyStatus(std::nullopt);
    EXPECT_EQ(startScan({createRange(1, 12)}, true), RM_STATUS_OK);
    EXPECT_EQ(readStatistics(), (JavaList{12, 12, 0, IDLE}));
}
