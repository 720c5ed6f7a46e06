// Tests which connections the server closes if too many clients connect. A place is one of the connections that the
// server can have.
//
// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <map>
#include <mutex>

#include "rmapi/remote/transport/tests/OobTest.h"

using namespace std::chrono_literals;

namespace {

struct Request {
    uint32_t tag, handle;
};

std::mutex lock;
std::map<std::string, int> requestCounts;  // how often the server has received each request
std::vector<Request> delayedRequests;      // requests to which the test replies later

int countRequests(const std::string& request)
{
    std::lock_guard guard(lock);
    return requestCounts[request];
}

int reply(const Request& request, const std::string& text)
{
    return OOB_SendMgmtResponseCommandFunc(UNUSED_ARGUMENT, text.data(), uint32_t(text.size()), request.tag,
                                           request.handle);
}

// The server calls this function for each request. It sends the request back as its reply. Requests with the text
// "later" are only stored in delayedRequests.
int replyOrDelay(void* payload, uint32_t length, uint32_t tag, uint32_t handle)
{
    const std::string text(static_cast<char*>(payload), length);
    std::unique_lock guard(lock);
    ++requestCounts[text];
    if (text == "later") {
        delayedRequests.push_back({tag, handle});
        return 0;
    }
    guard.unlock();
    return reply({tag, handle}, text);
}

// A place is one of the connections that the server can have at the same time. If a new client needs a place, the
// server closes the connection of another client.
class OobPlaces : public testing::Test {
protected:
    OobPlaces()
    {
        requestCounts.clear();
        delayedRequests.clear();
        EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, replyOrDelay), OOB_OK);
    }
    ~OobPlaces() override { RizOBTcpSockStopServer(); }

    static void sendAndCheckReply(const PlainSocket& client, const std::string& text)
    {
        client.write(makeFrame(1, text));
        EXPECT_EQ(client.readFrame(), makeFrame(1, text));
    }

    // Sends a request to which the test replies later. Returns when the server has received the request.
    static void sendDelayedRequest(const PlainSocket& client)
    {
        const int countBefore = countRequests("later");
        client.write(makeFrame(1, "later"));
        while (countRequests("later") == countBefore)
            std::this_thread::sleep_for(1ms);
    }

    // Connects until the server replies to a request. A server without a free place must close another connection
    // first, but only one that has been idle for a second.
    static PlainSocket connectUntilServed(const std::string& text)
    {
        for (int i = 0; i < 6000; ++i) {
            PlainSocket client = connectToLocalServer();
            client.write(makeFrame(1, text));
            if (client.readFrame() == makeFrame(1, text))
                return client;
            std::this_thread::sleep_for(10ms);
        }
        ADD_FAILURE() << "the server did not close an idle connection";
        return connectToLocalServer();
    }

    std::vector<PlainSocket> clients;
};

TEST_F(OobPlaces, AreTakenFromIdleClientsOnly)
{
    // The server has as many clients as it can serve. Client 0 waits for a reply, and client 1 has sent only half of
    // its request. All other clients are idle.
    for (int i = 0; i < OOB_MAX_SERVER_CONNECTIONS; ++i)
        clients.push_back(connectToLocalServer());
    sendDelayedRequest(clients[0]);
    clients[1].write(makeFrame(1, "half", 8));
    for (int i = 2; i < OOB_MAX_SERVER_CONNECTIONS; ++i)
        sendAndCheckReply(clients[i], "there?");

    // Many new clients are served. They get the places of idle clients. connectUntilServed() tries again until the
    // server has closed a connection that was idle for a second.
    for (int i = 0; i < 40; ++i)
        clients.push_back(connectUntilServed("now?"));

    // The clients 0 and 1 still have their places, and get their replies.
    EXPECT_EQ(reply(delayedRequests.at(0), "at last"), OOB_OK);
    EXPECT_EQ(clients[0].readFrame(), makeFrame(1, "at last"));
    clients[1].write("time");
    EXPECT_EQ(clients[1].readFrame(), makeFrame(1, "halftime"));
}

TEST_F(OobPlaces, AreNotTakenFromClientsThatWaitForAReply)
{
    // All clients wait for a reply, so the server cannot serve another client. It must not close their connections even
    // after a second, the time after which it may close idle connections.
    for (int i = 0; i < OOB_MAX_SERVER_CONNECTIONS; ++i) {
        clients.push_back(connectToLocalServer());
        sendDelayedRequest(clients.back());
    }
    std::this_thread::sleep_for(1s);
    EXPECT_TRUE(connectToLocalServer().waitUntilClosed()) << "the server must refuse another client";

    // One client disconnects, and a new client gets its place.
    clients.pop_back();
    connectUntilServed("now?");

    // All other clients get their replies.
    for (const Request& request : delayedRequests)
        reply(request, "done");
    for (const PlainSocket& client : clients)
        EXPECT_EQ(client.readFrame(), makeFrame(1, "done"));
}

TEST_F(OobPlaces, AreTakenFromAnIdleClientWhoseNextRequestIsIgnored)
{
    // The server has as many clients as it can serve. Client 0 has been idle for the longest time.
    for (int i = 0; i < OOB_MAX_SERVER_CONNECTIONS; ++i) {
        clients.push_back(connectToLocalServer());
        sendAndCheckReply(clients.back(), i == 0 ? "first" : "there?");
    }

    // The server closes the connection of client 0, which has not noticed this yet. The client must read the end of the
    // connection, and not a reset. Only then does it know that it can send its request again.
    connectUntilServed("now?");
    EXPECT_TRUE(clients[0].write(makeFrame(2, "mine"))) << "the client must not notice the end when it writes";
    constexpr ssize_t END_OF_CONNECTION = 0;
    char byte;
    EXPECT_EQ(recv(clients[0].fd(), &byte, 1, 0), END_OF_CONNECTION);

    // Client 0 connects and sends the request again. The server must have passed only this second request to its
    // callback.
    connectUntilServed("mine");
    EXPECT_EQ(countRequests("mine"), 1);
}

// A client that connects again when the server has closed its connection.
class ReconnectingClient {
public:
    ~ReconnectingClient() { RizOBTcpSockCloseRemoteHost(m_handle); }

    // Sends the request until a reply arrives, and connects again after each failure. If the server has closed the
    // connection to accept another client, the request must fail with OOB_CONNECTION_LOST.
    void sendUntilReplied(const std::string& text)
    {
        while (!trySending(text)) {
            if (m_hasPlace) {
                EXPECT_EQ(m_status, OOB_CONNECTION_LOST);
            }
            m_hasPlace = false;
            RizOBTcpSockCloseRemoteHost(m_handle);
            while (RizOBTcpSockOpenRemoteHost(&m_handle, ANY_LOCAL_PORT, localHost()) != OOB_OK)
                std::this_thread::sleep_for(10ms);  // the server has no place for this client yet
        }
        m_hasPlace = true;
    }

private:
    // Sends the request once. Returns true if the server has sent it back as its reply.
    bool trySending(const std::string& text)
    {
        constexpr uint32_t REPLY_CAPACITY = 100, TIMEOUT_SECONDS = 60;
        Exchange exchange(m_handle, text, REPLY_CAPACITY, TIMEOUT_SECONDS);
        m_status = exchange.sendStatus == OOB_QUEUED ? exchange.wait() : exchange.sendStatus;
        return m_status == OOB_OK && exchange.reply() == text;
    }

    uint32_t m_handle = 0;
    bool m_hasPlace = false;
    int m_status = OOB_OK;
};

TEST_F(OobPlaces, AreSharedByMoreClientsWithoutLosingARequest)
{
    // There are ten more clients than places. The server can close a connection that has been idle for a second. Each
    // client sends a request once a second, so the server often closes a connection just when a request arrives.
    constexpr int CLIENTS = OOB_MAX_SERVER_CONNECTIONS + 10, ROUNDS = 4;
    ASSERT_EQ(RizOBTcpSockInit(), OOB_OK);
    std::vector<std::jthread> threads;
    for (int i = 0; i < CLIENTS; ++i)
        threads.emplace_back([i] {
            ReconnectingClient client;
            for (int round = 0; round < ROUNDS; ++round) {
                client.sendUntilReplied(std::to_string(i) + "/" + std::to_string(round));
                std::this_thread::sleep_for(1s);
            }
        });
    threads.clear();  // waits for the threads

    // The server must have received each request exactly once.
    std::lock_guard guard(lock);
    EXPECT_EQ(requestCounts.size(), size_t(CLIENTS * ROUNDS));
    for (const auto& [text, count] : requestCounts)
        EXPECT_EQ(count, 1) << "request " << text;
    RizOBTcpSockUninit();
}

}  // namespace
