// run: simhost
// run: threads
#include <signal.h>

#include <deque>
#include <fstream>

#include "rmapi/remote/transport/tests/OobTest.h"
#include "simulation/testing/Processes.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

class OobClientTest : public testing::Test {
protected:
    OobClientTest() { EXPECT_EQ(started, OOB_OK); }
    ~OobClientTest() override { RizOBTcpSockUninit(); }

    static uint32_t open()
    {
        uint32_t handle = 0;
        EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&handle, 0, localHost()), OOB_OK);
        return handle;
    }

    const int started = RizOBTcpSockInit();
    const PlainListener listener;
    const uint32_t handle = open();
    PlainSocket peer = listener.accept();
};

TEST_F(OobClientTest, SendsAndReceivesFrames)
{
    Exchange first(handle, "ABCDE"), second(handle, "");
    EXPECT_EQ(peer.read(33), std::string("!!!TVXOBSTART!!!"
                                         "\0\1\0\0"
                                         "\0\0\0\5"
                                         "\0\0\0\0"
                                         "ABCDE",
                                         33));
    EXPECT_EQ(peer.read(28), std::string("!!!TVXOBSTART!!!\0\1\0\0\0\0\0\0\0\0\0\1", 28));

    peer.write(
        std::string("!!!TVXOBSTART!!!"
                    "\7\7\7\7"  // the client ignores the version
                    "\0\0\0\3"
                    "\0\0\0\0"
                    "xyz",
                    31));
    EXPECT_EQ(first.wait(), OOB_OK);
    EXPECT_EQ(first.reply(), "xyz");
}

TEST_F(OobClientTest, FindsRepliesInAnyOrderBetweenOtherBytes)
{
    std::deque<Exchange> requests;
    for (const char* text : {"0", "1", "2", "3"})
        requests.emplace_back(handle, text);

    // The peer also sends an incomplete header, a reply with an unknown tag, and a second reply to request 0. Two
    // payloads look like a frame themselves.
    const std::string frameAsPayload = makeFrame(0, "wrong");
    peer.write("noise!!!TVXOB!!" + makeFrame(3, "three") + makeFrame(99, frameAsPayload) + "!" + makeFrame(1, "") +
               "!!!!" + makeFrame(0, "zero") + makeFrame(0, "late") + makeFrame(2, frameAsPayload));
    const std::string replies[] = {"zero", "", frameAsPayload, "three"};
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(requests[i].wait(), OOB_OK);
        EXPECT_EQ(requests[i].reply(), replies[i]);
    }
}

TEST_F(OobClientTest, DiscardsThePartOfAReplyThatDoesNotFit)
{
    // The reply to the first request is longer than its buffer. The part that does not fit contains frames for the
    // second request, which the client must ignore.
    Exchange first(handle, "1", 4), second(handle, "2");
    const std::string surplus = makeFrame(1, "wrong") + std::string(20000, 'x') + makeFrame(1, "wrong");
    std::thread writer([&] { peer.write(makeFrame(0, "1234" + surplus) + makeFrame(1, "right")); });
    EXPECT_EQ(first.wait(), OOB_OK);
    EXPECT_EQ(first.reply(), "1234");
    EXPECT_EQ(first.length(), 4 + surplus.size());
    EXPECT_EQ(second.wait(), OOB_OK);
    EXPECT_EQ(second.reply(), "right");
    writer.join();
}

TEST_F(OobClientTest, ReceivesLongReplies)
{
    // The peer begins to send each reply before the client reads.
    const std::string text(4 << 20, 'x');
    for (uint32_t tag = 0; tag < 5; ++tag) {
        Exchange request(handle, "?", uint32_t(text.size()));
        std::thread writer([&] { peer.write(makeFrame(tag, text)); });
        std::this_thread::sleep_for(20ms);
        EXPECT_EQ(request.wait(), OOB_OK);
        EXPECT_TRUE(request.reply() == text);
        writer.join();
    }
}

static size_t countResidentPages()
{
    size_t whole, resident = 0;
    std::ifstream("/proc/self/statm") >> whole >> resident;
    return resident;
}

TEST_F(OobClientTest, AllocatesNoMemoryForTheAnnouncedLength)
{
    // The peer announces a reply of 4 GB. The request is finished when its buffer of 100 bytes is full.
    const std::string part(1 << 20, 'x');
    Exchange request(handle, "?", 100);
    peer.write(makeFrame(0, part, 0xFFFFFFFF));
    EXPECT_EQ(request.wait(), OOB_OK);
    EXPECT_EQ(request.length(), 0xFFFFFFFF);

    // The peer continues to send this reply, so the next request gets none.
    const size_t before = countResidentPages();
    Exchange next(handle, "?", 100, 1);
    std::thread writer([&] {
        for (int i = 0; i < 100 && peer.write(part); ++i)
            ;
    });
    EXPECT_EQ(next.wait(), OOB_TIMED_OUT);
    RizOBTcpSockCloseRemoteHost(handle);
    writer.join();
    constexpr size_t SANITIZER_PAGES = 4096;  // 16 MB, which a sanitizer can need for itself
    EXPECT_LT(countResidentPages(), before + SANITIZER_PAGES);
}

TEST_F(OobClientTest, OverwritesItsCopyOfALongRequest)
{
    // Requests can contain passwords. The socket does not accept such a long request at once, so the client copies the
    // rest.
    const std::string secret = "secret" + std::to_string(getpid());
    std::string text(8 << 20, 0);
    for (size_t i = 0; i < text.size(); ++i)
        text[i] = secret[i % secret.size()];
    EXPECT_TRUE(isInMemoryTwice(secret));

    char reply[10];
    uint32_t length = sizeof reply;
    OobRequest request;
    EXPECT_EQ(request.send(handle, text.data(), uint32_t(text.size()), reply, &length, 60), OOB_QUEUED);
    std::jthread agent([&] {
        for (size_t left = OOB_HEADER_SIZE + text.size(); left > 0;)
            left -= size_t(std::max<ssize_t>(recv(peer.fd(), nullptr, left, MSG_TRUNC), 0));
        peer.write(makeFrame(0, "done"));
    });
    EXPECT_EQ(request.wait(), OOB_OK);
    explicit_bzero(text.data(), text.size());
    EXPECT_FALSE(isInMemoryTwice(secret));
}

TEST_F(OobClientTest, ReceivesOtherRepliesAfterATimeOutDuringAReply)
{
    // The time limit of the first request ends when half of its reply has arrived. The other limits are ten seconds.
    const auto start = Clock::now();
    Exchange short1(handle, "0", 100, 1), long1(handle, "1"), last(handle, "2");
    const std::string firstHalf = "half" + makeFrame(2, "wrong"), secondHalf = "rest." + makeFrame(2, "wrong");
    peer.write(makeFrame(0, firstHalf, firstHalf.size() + secondHalf.size()));
    EXPECT_EQ(short1.wait(), OOB_TIMED_OUT);
    EXPECT_GE(Clock::now() - start, 1s);
    EXPECT_EQ(short1.length(), 0u);

    // Another request times out while a reply to the second request is being received.
    peer.write(secondHalf + makeFrame(1, "whole").substr(0, 30));
    std::this_thread::sleep_for(10ms);
    Exchange short2(handle, "3", 100, 1);
    EXPECT_EQ(short2.wait(), OOB_TIMED_OUT);
    peer.write("ole" + makeFrame(3, "late") + makeFrame(2, "right"));
    EXPECT_EQ(long1.wait(), OOB_OK);
    EXPECT_EQ(long1.reply(), "whole");
    EXPECT_EQ(last.wait(), OOB_OK);
    EXPECT_EQ(last.reply(), "right");
}

TEST_F(OobClientTest, ReportsThatThePeerHasClosedTheConnection)
{
    // The peer closes the connection after one reply and a half. The client must notice this before the time limit of
    // ten seconds.
    Exchange answered(handle, "0"), halfAnswered(handle, "1"), unanswered(handle, "2");
    peer.write(makeFrame(0, "good") + makeFrame(1, "ba", 3));
    const auto start = Clock::now();
    peer.close();
    EXPECT_EQ(answered.wait(), OOB_OK);
    EXPECT_EQ(halfAnswered.wait(), OOB_CONNECTION_LOST);
    EXPECT_EQ(halfAnswered.length(), 0u);
    EXPECT_EQ(unanswered.wait(), OOB_CONNECTION_LOST);
    EXPECT_LT(Clock::now() - start, 5s);
    EXPECT_EQ(Exchange(handle, "3").sendStatus, OOB_CONNECTION_LOST);

    // The peer closes a connection that is not being used.
    const uint32_t idle = open();
    listener.accept().close();
    std::this_thread::sleep_for(10ms);
    EXPECT_EQ(Exchange(idle, "4").sendStatus, OOB_CONNECTION_LOST);
}

TEST_F(OobClientTest, ReportsWhyAWriteFailed)
{
    // The peer closes its socket without reading all data, which resets the connection. In the second round, it first
    // tells the client that it will send nothing more.
    for (const bool shutsDownFirst : {false, true}) {
        // Finds the lowest free file descriptor, which the next connection will get.
        const int socket = Descriptor(dup(peer.fd())).get();
        const uint32_t own = open();
        PlainSocket leaving = listener.accept();
        Exchange written(own, "0"), halfWritten(own, std::string(16 << 20, 'x')), queued(own, "2");
        leaving.read(1);
        if (shutsDownFirst)
            shutdown(leaving.fd(), SHUT_WR);
        leaving.close();
        pollfd reset{socket, 0, 0};
        ASSERT_EQ(poll(&reset, 1, -1), 1);
        EXPECT_EQ(halfWritten.wait(), shutsDownFirst ? OOB_REFUSED : OOB_RESET);
        for (Exchange* other : {&written, &queued})
            EXPECT_EQ(other->wait(), shutsDownFirst ? OOB_REFUSED : OOB_CONNECTION_LOST);
        EXPECT_EQ(Exchange(own, "3").sendStatus, OOB_CONNECTION_LOST);
    }
}

TEST_F(OobClientTest, FinishesTheRequestsOfAClosedConnection)
{
    // The test closes the connection, and then stops the client, while another thread waits for a reply.
    for (const auto& close : {+[](uint32_t handle) { return RizOBTcpSockCloseRemoteHost(handle); },
                              +[](uint32_t) { return RizOBTcpSockUninit(); }}) {
        const uint32_t own = open();
        Exchange first(own, "0"), second(own, "1");
        std::thread waiter([&] { EXPECT_EQ(first.wait(), OOB_CONNECTION_LOST); });
        std::this_thread::sleep_for(10ms);
        EXPECT_EQ(close(own), OOB_OK);
        waiter.join();
        EXPECT_EQ(second.wait(), OOB_CONNECTION_LOST);
        EXPECT_EQ(second.length(), 0u);
    }
    EXPECT_EQ(Exchange(handle, "2").sendStatus, OOB_NOT_RUNNING);
}

TEST_F(OobClientTest, SendsTheWholeFrameOfACancelledRequest)
{
    // The first request is cancelled, and its buffers are released, before the peer reads.
    const std::string text(8 << 20, 'x');
    std::make_unique<Exchange>(handle, text).reset();
    Exchange second(handle, "second");
    std::thread waiter([&] { EXPECT_EQ(second.wait(), OOB_OK); });
    EXPECT_EQ(peer.readFrame(), makeFrame(0, text));
    EXPECT_EQ(peer.readFrame(), makeFrame(1, "second"));
    peer.write(makeFrame(0, "late") + makeFrame(1, "right"));
    waiter.join();
    EXPECT_EQ(second.reply(), "right");
}

TEST_F(OobClientTest, ReceivesRepliesThatArriveByteByByte)
{
    // The first thread reads the socket for both requests. Its time limit ends while its reply is being received, and
    // then the second thread must read.
    Exchange first(handle, "0", 100, 1), second(handle, "1");
    std::thread reader([&] { EXPECT_EQ(first.wait(), OOB_TIMED_OUT); });
    std::this_thread::sleep_for(100ms);
    std::thread other([&] { EXPECT_EQ(second.wait(), OOB_OK); });
    for (const char byte : makeFrame(0, makeFrame(1, "wrong")) + makeFrame(1, "right")) {
        peer.write({byte});
        std::this_thread::sleep_for(20ms);
    }
    reader.join();
    other.join();
    EXPECT_EQ(second.reply(), "right");
}

TEST_F(OobClientTest, GivesEachThreadItsReplyOnASharedConnection)
{
    std::thread echo([&] {
        for (std::string frame; !(frame = peer.readFrame()).empty();)
            peer.write(frame);
    });
    std::vector<std::thread> callers;
    for (int i = 0; i < OOB_MAX_REQUESTS; ++i)
        callers.emplace_back([this, i] {
            for (int round = 0; round < 100; ++round) {
                Exchange exchange(handle, std::to_string(i) + "/" + std::to_string(round));
                ASSERT_EQ(exchange.wait(), OOB_OK);
                ASSERT_EQ(exchange.reply(), std::to_string(i) + "/" + std::to_string(round));
            }
        });
    for (std::thread& caller : callers)
        caller.join();
    RizOBTcpSockCloseRemoteHost(handle);
    echo.join();
}

TEST_F(OobClientTest, RefusesTheConnectionsOfItsParentInAForkedChild)
{
    // The child has copies of the sockets, but it must open a connection of its own. The parent's connection must still
    // work.
    Exchange before(handle, "0");
    EXPECT_TRUE(runInOtherProcess([this] {
        const bool refused = Exchange(handle, "1").sendStatus == OOB_CONNECTION_LOST;
        RizOBTcpSockCloseRemoteHost(handle);
        uint32_t own = 0;
        return refused && RizOBTcpSockOpenRemoteHost(&own, 0, localHost()) == OOB_OK &&
               Exchange(own, "2").sendStatus == OOB_QUEUED;
    }));
    Exchange after(handle, "3");
    EXPECT_EQ(peer.readFrame(), makeFrame(0, "0"));
    EXPECT_EQ(peer.readFrame(), makeFrame(1, "3"));
    peer.write(makeFrame(0, "zero") + makeFrame(1, "three"));
    EXPECT_EQ(before.wait(), OOB_OK);
    EXPECT_EQ(after.wait(), OOB_OK);
    EXPECT_EQ(after.reply(), "three");
}

TEST_F(OobClientTest, ReportsReachedLimitsAndUnknownHandles)
{
    EXPECT_EQ(RizOBTcpSockInit(), OOB_ALREADY_RUNNING);

    // The limit of requests on a connection. A request with a time limit of 0 always fails.
    std::deque<Exchange> requests;
    for (int i = 0; i < OOB_MAX_REQUESTS; ++i)
        EXPECT_EQ(requests.emplace_back(handle, "?").sendStatus, OOB_QUEUED);
    EXPECT_EQ(Exchange(handle, "?").sendStatus, OOB_TOO_MANY_REQUESTS);
    requests.pop_back();
    EXPECT_EQ(Exchange(handle, "?", 10, 0).sendStatus, OOB_TIMED_OUT);
    EXPECT_EQ(Exchange(handle, "?").sendStatus, OOB_QUEUED);

    // The limit of connections.
    std::vector<uint32_t> handles{handle};
    while (handles.size() < OOB_MAX_CONNECTIONS)
        handles.push_back(open());
    uint32_t none = 0;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, 0, localHost()), OOB_TABLE_FULL);

    // A new connection gets the slot of a closed one, but another handle.
    const uint32_t old = handles[5];
    EXPECT_EQ(RizOBTcpSockCloseRemoteHost(old), OOB_OK);
    const uint32_t next = open();
    EXPECT_EQ(next & 0xFFFF, old & 0xFFFF);
    EXPECT_NE(next, old);
    for (const uint32_t bad : {old, next + 1000, 0u}) {
        EXPECT_EQ(Exchange(bad, "?").sendStatus, OOB_BAD_HANDLE) << bad;
        EXPECT_EQ(RizOBTcpSockCloseRemoteHost(bad), OOB_BAD_HANDLE) << bad;
    }
}

TEST_F(OobClientTest, ConnectsToTheDefaultPortFromTheGivenLocalPort)
{
    constexpr uint16_t LOCAL_PORT = TEST_PORT + 1, NO_PORT = 0;
    const PlainListener listenerOnDefaultPort(DEFAULT_OOB_PORT);
    uint32_t first = 0;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&first, LOCAL_PORT, localHost(NO_PORT)), OOB_OK);
    sockaddr_in client{};
    socklen_t size = sizeof client;
    getpeername(listenerOnDefaultPort.accept().fd(), reinterpret_cast<sockaddr*>(&client), &size);
    EXPECT_EQ(ntohs(client.sin_port), LOCAL_PORT);
}

TEST_F(OobClientTest, SurvivesTheSignalOfABrokenPipe)
{
    raise(SIGPIPE);
    struct sigaction action;
    ASSERT_EQ(sigaction(SIGPIPE, nullptr, &action), 0);
    EXPECT_TRUE(action.sa_flags & SA_ONSTACK)
        << "without this flag, the handler crashes programs whose threads have small stacks, such as Go programs";
}

TEST_F(OobClientTest, ReportsWhyItCannotConnect)
{
    uint32_t none = 0;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, 0, localHost(TEST_PORT + 1)), OOB_REFUSED);
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, TEST_PORT, localHost()), OOB_BIND_FAILED);
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, 0, {{255, 255, 255, 255}, TEST_PORT}), OOB_CONNECT_FAILED);

    // The queue of this server has place for only one connection, so the second one gets no response.
    const PlainListener busy(TEST_PORT + 2, 0);
    const PlainSocket first = connectToLocalServer(TEST_PORT + 2);
    const auto start = Clock::now();
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, 0, localHost(TEST_PORT + 2)), OOB_CONNECT_TIMEOUT);
    EXPECT_GE(Clock::now() - start, 400ms);
}
