// CTest runs this file on a simulated host: --scenario small_host.scn --clock-speed 4
// docs/testing.md explains these options.
//
// Tests the requests that natives send to the discovery daemon. A scripted daemon records them.
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "jni/hosts/tests/HostsTest.h"

namespace {

// The first byte of a request to the daemon
enum Request : char { START_CYCLE = 2, ADD_HOST = 7, REMOVE_HOST = 8, ADD_CIM_HOST = 11 };

// The scripted daemon replies with this status unless a test changes it. A real daemon never sends this status.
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
    // Like takeRequests(), for native methods that do not request a discovery cycle. takeRequests() needs this request
    // as an end mark, so this function lets the library send it.
    Texts markEndAndTakeRequests()
    {
        callNative("JniDoDiscoveryNow");
        return takeRequests();
    }

    static Java createCredentials(const char* host)
    {
        return createObject("CIMHostCredentials", {TCP_PORT_WITH_17_BITS, "user", "secret", "root"})
            .set("hostName", host)
            .set("ipAddressStr", "10.0.0.9");
    }
    static constexpr int TCP_PORT_WITH_17_BITS = 0x10000 + 5988;

    ScriptedDaemon daemon;
};

}  // namespace

TEST_F(HostRequests, ScanCanBeStoppedAndPreventsSecondScan)
{
    EXPECT_EQ(callNative("JniStopOOBHostRangeDiscovery"), RM_STATUS_OK) << "without a scan there is nothing to stop";

    // Start a long scan, and wait until it has tried some addresses.
    std::thread scanning([] { EXPECT_EQ(runScan({createRange("10.0.0.0", "10.255.255.255")}), RM_STATUS_OK); });
    EXPECT_TRUE(waitUntil([] {
        const Java statistics = readStatistics();
        return statistics[ADDRESSES] == 256 * 256 * 256 && statistics[TRIED_ADDRESSES].number() > 20;
    })) << "the statistics of the scan are "
        << readStatistics();

    // While this scan is running, a second scan cannot start. This is even true if the front end changes the status of
    // the scan.
    for (const int status : {IDLE, RUNNING}) {
        EXPECT_EQ(callNative("JniSetHostRangeDiscStatus", {status}), RM_STATUS_OK);
        EXPECT_EQ(runScan({}), RM_STATUS_ERROR);
        EXPECT_EQ(readStatistics()[STATUS], status) << "a refused scan must not change the status";
    }

    // Stop the scan. After that, it must not try any more addresses.
    EXPECT_EQ(callNative("JniStopOOBHostRangeDiscovery"), RM_STATUS_OK);
    const Java statistics = readStatistics();
    scanning.join();
    EXPECT_EQ(statistics[STATUS], IDLE);
    constexpr size_t ANNOUNCEMENT = 1;  // the first request only announces the scan
    // takeRequests() returns what the discovery daemon has received: one request for each address that was tried.
    EXPECT_EQ(statistics[TRIED_ADDRESSES], takeRequests().size() - ANNOUNCEMENT);
}

TEST_F(HostRequests, ScanTriesEachAddressOnce)
{
    const struct {
        const char* title;
        JavaList ranges;
        int addressCount;  // includes the skipped addresses
        Texts triedAddresses;
    } rows[] = {
        {"no range", {}, 0, {}},
        {"addresses that end in 255 are skipped",
         {createRange("10.0.0.253", "10.0.1.1")},
         5,
         {"10.0.0.253", "10.0.0.254", "10.0.1.0", "10.0.1.1"}},
        {"the first address of a range is not skipped", {createRange("10.0.0.255", "10.0.0.255")}, 1, {"10.0.0.255"}},
        {"the scan ends after the highest address",
         {createRange("255.255.255.253", "255.255.255.255")},
         3,
         {"255.255.255.253", "255.255.255.254"}},
        {"three ranges are empty, because their first address is greater than the last",
         {createRange("0.0.0.9", "0.0.0.2"), createRange("0.0.0.1", "0.0.0.1"), createRange("0.0.0.7", "0.0.0.3"),
          createRange("0.0.0.8", "0.0.0.4"), createRange("0.0.0.5", "0.0.0.5")},
         2,
         {"0.0.0.1", "0.0.0.5"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        constexpr int NO_NEW_HOSTS = 0;
        EXPECT_EQ(runScan(row.ranges), RM_STATUS_OK);
        EXPECT_EQ(readStatistics(), (JavaList{row.addressCount, row.triedAddresses.size(), NO_NEW_HOSTS, IDLE}));

        Texts expectedRequests = row.triedAddresses;
        expectedRequests.push_back(OOB_HOST_BATCH);  // announces the scan to the daemon
        EXPECT_THAT(takeRequests(), UnorderedElementsAreArray(expectedRequests));
    }
}

TEST_F(HostRequests, HostWithoutAgentIsTriedAsCimHost)
{
    constexpr char HOST[] = "10.0.0.1";
    const std::string withAgent = HOST, asCimHost = "cim 10.0.0.1 5989 rero rero root/dovove 10.0.0.1";

    // Natives first request to add a host with an agent. If the host does not reply, they then request to add a CIM
    // host. A scan also does this for an address of this host.
    const struct {
        const char* title;
        int reply;
        Texts requestsForSingleHost;
        size_t requestCountOfScan;  // includes the first request, which announces the scan
    } rows[] = {
        {"no reply", OOB_HOST_NO_ANSWER, {withAgent, asCimHost}, 3},
        {"already in the list", OOB_HOST_LISTED, {withAgent}, 2},
        {"address of this host", OOB_HOST_LOCAL, {withAgent}, 3},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        daemon.setReplyStatus(row.reply);
        EXPECT_EQ(addHost(HOST), row.reply);
        EXPECT_EQ(markEndAndTakeRequests(), row.requestsForSingleHost);

        constexpr bool ADD_CIM_HOSTS = true;
        EXPECT_EQ(runScan({createRange(HOST, HOST)}, ADD_CIM_HOSTS), RM_STATUS_OK);
        EXPECT_EQ(takeRequests().size(), row.requestCountOfScan);
    }
}

TEST_F(HostRequests, RequestsForCimHostsContainCredentials)
{
    // Invalid arguments cause no request: an unknown kind of host, credentials in place of a host with an agent, an
    // empty list, and a text in place of credentials.
    constexpr int UNKNOWN_KIND = 2;
    const Java one = createCredentials("one"), two = createCredentials("two");
    EXPECT_EQ(callNative("JniAddOOBHost", {one, UNKNOWN_KIND}), RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniAddOOBHost", {one, WITH_AGENT}), BRIDGE_NO_OBJECT);
    EXPECT_EQ(removeCimHosts({}), BRIDGE_NO_OBJECT);
    EXPECT_EQ(removeCimHosts({one, "two"}), BRIDGE_NO_OBJECT);

    // A request to add a host only contains the lower 16 bits of the TCP port: 5988.
    EXPECT_EQ(callNative("JniAddOOBHost", {one, CIM_HOST}), DEFAULT_REPLY);
    EXPECT_THAT(markEndAndTakeRequests(), ElementsAre("cim one 5988 user secret root one"));

    // The password of the first host cannot be read, so only the second host is removed. This request contains the
    // whole TCP port. It begins with the IP address that createCredentials() sets.
    makeCallFail("getPassWord");
    EXPECT_EQ(removeCimHosts({one, two}), RM_STATUS_OK);
    EXPECT_THAT(takeRequests(),
                ElementsAre("-cim 10.0.0.9 " + std::to_string(TCP_PORT_WITH_17_BITS) + " user secret root two"));
}

TEST_F(HostRequests, NoRequestIsSentIfJavaThrows)
{
    const struct {
        const char* title;
        std::string native;
        JavaList arguments;
        bool requestsCycle;  // the native itself sends the request for a discovery cycle, which takeRequests() needs
    } rows[] = {
        {"add a host", "JniAddOOBHost", {createHost("one"), WITH_AGENT}, false},
        {"add a CIM host", "JniAddOOBHost", {createCredentials("one"), CIM_HOST}, false},
        {"remove two hosts", "JniRemoveOOBHosts", {Java(JavaList{"one", "two"})}, true},
        {"scan two ranges",
         "JniStartOOBHostRangeDiscovery",
         {JavaList{createRange("0.0.0.1", "0.0.0.1"), createRange("0.0.0.2", "0.0.0.2")}, false},
         true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const auto expectFailureWithoutRequest = [&](const std::string& failedCall, const Java& result) {
            // A CIM host can be added without its TCP port. So only this failure is ignored, and the request is sent.
            const bool isIgnored = failedCall.ends_with("getPort");
            const int expectedResult = isIgnored ? DEFAULT_REPLY : int(BRIDGE_EXCEPTION);
            const size_t expectedRequests = isIgnored ? 1 : 0;
            EXPECT_EQ(result, expectedResult) << failedCall;
            EXPECT_EQ(markEndAndTakeRequests().size(), expectedRequests) << failedCall;
        };
        repeatWithEachJavaCallFailing([&] { return callNative(row.native, row.arguments); },
                                      expectFailureWithoutRequest);

        // Without an exception, the native must have sent a request.
        EXPECT_THAT(row.requestsCycle ? takeRequests() : markEndAndTakeRequests(), testing::Not(IsEmpty()));
    }
}

TEST_F(HostRequests, ReportsFailureIfDaemonClosesConnection)
{
    constexpr int REMOVED = 1;  // the reply of the daemon if it has removed a host
    const struct {
        const char* title;
        const char* native;
        JavaList arguments;
        int failure;
        int successReply;  // if the daemon sends this reply, the native returns 0
    } rows[] = {
        {"add a host", "JniAddOOBHost", {createHost("one"), WITH_AGENT}, OOB_HOST_NO_ANSWER, OOB_HOST_ADDED},
        {"add a CIM host", "JniAddOOBHost", {createCredentials("one"), CIM_HOST}, OOB_HOST_NO_ANSWER, OOB_HOST_ADDED},
        {"remove two hosts", "JniRemoveOOBHosts", {Java(JavaList{"one", "two"})}, RM_STATUS_ERROR, REMOVED},
        {"remove a CIM host",
         "JniRemoveOOBCIMHosts",
         {Java(JavaList{createCredentials("one")})},
         RM_STATUS_ERROR,
         REMOVED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        daemon.setReplyStatus(std::nullopt);  // closes the connection
        EXPECT_EQ(callNative(row.native, row.arguments), row.failure);
        daemon.setReplyStatus(row.successReply);
        EXPECT_EQ(callNative(row.native, row.arguments), 0);
    }

    // A scan reports no failure. It tries all addresses, and counts no new hosts.
    constexpr bool ADD_CIM_HOSTS = true;
    constexpr int ADDRESS_COUNT = 12, NO_NEW_HOSTS = 0;
    daemon.setReplyStatus(std::nullopt);
    EXPECT_EQ(runScan({createRange("0.0.0.1", "0.0.0.12")}, ADD_CIM_HOSTS), RM_STATUS_OK);
    EXPECT_EQ(readStatistics(), (JavaList{ADDRESS_COUNT, ADDRESS_COUNT, NO_NEW_HOSTS, IDLE}));
}
