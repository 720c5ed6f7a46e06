// Tests that the server closes the connections of clients that are gone or no longer wait.
//
// CTest runs this file on a simulated host: --net oob-gone=10.88.0.1 --clock-speed 50
#include <map>
#include <mutex>

#include "rmapi/remote/transport/tests/OobTest.h"
#include "simulation/testing/AdditionalHost.h"

using namespace std::chrono_literals;

static std::mutex lock;
static std::map<std::string, uint32_t> handlesByRequest;  // the handle of the connection on which each request arrived

// The server calls this function for each request. It stores the handle of the connection, and sends no reply.
static int storeHandle(void* payload, uint32_t length, uint32_t, uint32_t handle)
{
    std::lock_guard guard(lock);
    handlesByRequest[std::string(static_cast<char*>(payload), length)] = handle;
    return 0;
}

// Waits until the server has received this request. Returns the handle of the connection.
static uint32_t waitForHandle(const std::string& request)
{
    for (;;) {
        std::unique_lock guard(lock);
        if (handlesByRequest.contains(request))
            return handlesByRequest[request];
        guard.unlock();
        std::this_thread::sleep_for(1s);
    }
}

static bool isOpen(uint32_t handle)
{
    RM_IP_INFO peer;
    return OOB_GetConnIpAddress(handle, &peer) == OOB_OK;
}

// Returns the arguments for a simulated host with two connections to the server. The host sends "half ADDRESS" and half
// of another request on the first one, and "whole ADDRESS" on the second one.
static std::vector<std::string> makeClientHostArguments(const std::string& address)
{
    const auto quoteForPrintf = [](const std::string& bytes) {
        std::string text;
        for (const uint8_t byte : bytes)
            text += '\\' + std::to_string(byte >> 6) + std::to_string(byte >> 3 & 7) + std::to_string(byte & 7);
        return "'" + text + "'";
    };
    const std::string server = "/dev/tcp/10.88.0.1/" + std::to_string(TEST_PORT);
    constexpr uint32_t ANNOUNCED_LENGTH = 100;  // the header announces more bytes than the host sends
    const std::string first = makeFrame(1, "half " + address) + makeFrame(2, "half", ANNOUNCED_LENGTH);
    const std::string second = makeFrame(1, "whole " + address);
    const std::string script = "exec 3<>" + server + " 4<>" + server + "; printf " + quoteForPrintf(first) +
                               " >&3; printf " + quoteForPrintf(second) + " >&4; exec sleep infinity";
    // The option --net connects the host to the simulated network "oob-gone", to which the server also belongs.
    return {"--net", "oob-gone=" + address, "--scenario", "none", "--", "bash", "-c", script};
}

// Starts a server for tests in which the clients are gone. For each request, the server stores the handle of its
// connection in handlesByRequest.
class OobGone : public testing::Test {
protected:
    OobGone()
    {
        handlesByRequest.clear();  // removes the handles of the previous test
        EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, storeHandle), OOB_OK);
    }
    ~OobGone() override { RizOBTcpSockStopServer(); }
};

TEST_F(OobGone, ServerClosesTheConnectionsOfAnUnpluggedClient)
{
    // Two hosts have two connections each. On the first connection, the host has sent a complete request and an
    // incomplete one. On the second connection, it has sent only a complete request.
    const sim::AdditionalHost unplugged(makeClientHostArguments("10.88.0.2")),
        other(makeClientHostArguments("10.88.0.3"));
    const uint32_t ofUnplugged[] = {waitForHandle("half 10.88.0.2"), waitForHandle("whole 10.88.0.2")};
    const uint32_t ofOther[] = {waitForHandle("half 10.88.0.3"), waitForHandle("whole 10.88.0.3")};

    // The server must notice in two ways that a host was unplugged. On the second connection, the host does not
    // acknowledge a reply. On the first one, it does not respond to the keep-alive probes of TCP.
    constexpr uint32_t TAG = 1;
    const std::string reply = "answer";
    unplugged.unplug();
    for (const uint32_t handle : {ofUnplugged[1], ofOther[1]})
        EXPECT_EQ(OOB_SendMgmtResponseCommandFunc(UNUSED_ARGUMENT, reply.data(), uint32_t(reply.size()), TAG, handle),
                  OOB_OK);

    // The server notices after a while that the unplugged host is gone, and closes only the connections to this host.
    // The clock of the simulated host runs 50 times as fast as usual.
    const auto deadline = std::chrono::steady_clock::now() + 1h;
    while ((isOpen(ofUnplugged[0]) || isOpen(ofUnplugged[1])) && std::chrono::steady_clock::now() < deadline)
        std::this_thread::sleep_for(1s);
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(isOpen(ofUnplugged[i])) << "connection " << i << " of the unplugged host";
        EXPECT_TRUE(isOpen(ofOther[i])) << "connection " << i << " of the other host";
    }
}

// Opens as many connections as the server accepts, and sends this request on each. Checks that the server closes one of
// them to accept another client, but not within a minute, because clients wait for a reply for so long.
static void checkThatAConnectionIsClosedAfterAMinute(const std::string& request)
{
    const auto start = std::chrono::steady_clock::now();
    std::vector<PlainSocket> clients;
    for (int i = 0; i < OOB_MAX_SERVER_CONNECTIONS; ++i) {
        clients.push_back(connectToLocalServer());
        clients.back().write(request);
    }
    // storeHandle() has stored a handle for each request that the server has received.
    const auto isNextClientServed = [] {
        std::lock_guard guard(lock);
        return handlesByRequest.contains("next");
    };
    while (!isNextClientServed() && std::chrono::steady_clock::now() < start + 1h) {
        clients.push_back(connectToLocalServer());
        clients.back().write(makeFrame(1, "next"));
        std::this_thread::sleep_for(1s);
    }
    EXPECT_TRUE(isNextClientServed()) << "the server must close a connection within an hour";
    EXPECT_GE(std::chrono::steady_clock::now() - start, 1min);
}

TEST_F(OobGone, ServerClosesAConnectionOfClientsThatGetNoReply)
{
    // The callback of the server, storeHandle(), sends no replies. Clients wait for up to a minute. After this time,
    // the server must close one of their connections to accept another client.
    constexpr uint32_t TAG = 1;
    checkThatAConnectionIsClosedAfterAMinute(makeFrame(TAG, "whole"));
}

TEST_F(OobGone, ServerClosesAConnectionOfClientsThatSendIncompleteRequests)
{
    // Each client announces a request of 100 bytes, but sends only 4 of them. After a minute, the server must close one
    // of these connections to accept another client.
    constexpr uint32_t TAG = 1, ANNOUNCED_LENGTH = 100;
    checkThatAConnectionIsClosedAfterAMinute(makeFrame(TAG, "half", ANNOUNCED_LENGTH));
}
