// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <signal.h>

#include <deque>
#include <fstream>

#include "rmapi/remote/transport/tests/OobTest.h"
#include "simulation/testing/Processes.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The client has one connection. The test itself is the peer at its other end.
class OobClientTest : public testing::Test {
protected:
    OobClientTest() { EXPECT_EQ(started, OOB_OK); }
    ~OobClientTest() override { RizOBTcpSockUninit(); }

    static uint32_t open()
    {
        uint32_t handle = 0;
        EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, localHost()), OOB_OK);
        return handle;
    }

    const int started = RizOBTcpSockInit();
    const PlainListener listener;
    const uint32_t handle = open();
    PlainSocket peer = listener.accept();
};

TEST_F(OobClientTest, SendsAndReceivesFrames)
{
    // The test is the peer of the connection. A frame consists of a mark, the version, the length of the payload, a tag
    // and the payload. Each request has a different tag.
    using namespace std::string_literals;
    const std::string mark = "!!!TVXOBSTART!!!", version = "\0\1\0\0"s;
    Exchange first(handle, "ABCDE"), second(handle, "");
    const std::string firstFrame = mark + version + "\0\0\0\5"s + "\0\0\0\0"s + "ABCDE";
    const std::string secondFrame = mark + version + "\0\0\0\0"s + "\0\0\0\1"s;
    EXPECT_EQ(peer.read(firstFrame.size()), firstFrame);
    EXPECT_EQ(peer.read(secondFrame.size()), secondFrame);

    // The reply has the tag of the first request. The client ignores the version.
    peer.write(mark + "\7\7\7\7" + "\0\0\0\3"s + "\0\0\0\0"s + "xyz");
    EXPECT_EQ(first.wait(), OOB_OK);
    EXPECT_EQ(first.reply(), "xyz");
}

TEST_F(OobClientTest, FindsRepliesInAnyOrderBetweenOtherBytes)
{
    // The client sends four requests, with the tags 0 to 3.
    std::deque<Exchange> requests;
    for (const char* text : {"0", "1", "2", "3"})
        requests.emplace_back(handle, text);

    // The client must find the replies to these requests by their tags, and ignore everything else. The payload of
    // reply 2 looks like a reply to request 0.
    constexpr uint32_t UNKNOWN_TAG = 99;
    const std::string frameAsPayload = makeFrame(0, "wrong");
    std::string bytes = "noise!!!TVXOB!!";  // contains only the beginning of the mark "!!!TVXOBSTART!!!"
    bytes += makeFrame(3, "three");
    bytes += makeFrame(UNKNOWN_TAG, frameAsPayload);
    bytes += "!";
    bytes += makeFrame(1, "");
    bytes += "!!!!";
    bytes += makeFrame(0, "zero");
    bytes += makeFrame(0, "second reply to request 0");
    bytes += makeFrame(2, frameAsPayload);
    peer.write(bytes);
    const std::string expectedReplies[] = {"zero", "", frameAsPayload, "three"};
    for (int i = 0; i < 4; ++i) {
        SCOPED_TRACE(testing::Message() << "request " << i);
        EXPECT_EQ(requests[i].wait(), OOB_OK);
        EXPECT_EQ(requests[i].reply(), expectedReplies[i]);
    }
}

TEST_F(OobClientTest, DiscardsThePartOfAReplyThatDoesNotFit)
{
    // The reply to the first request is longer than its buffer. The surplus contains bytes that look like replies to
    // the second request (tag 1). The client must ignore them.
    constexpr uint32_t BUFFER_SIZE = 4;
    Exchange first(handle, "1", BUFFER_SIZE), second(handle, "2");
    const std::string surplus = makeFrame(1, "wrong") + std::string(20000, 'x') + makeFrame(1, "wrong");
    std::thread writer([&] { peer.write(makeFrame(0, "1234" + surplus) + makeFrame(1, "right")); });
    EXPECT_EQ(first.wait(), OOB_OK);
    EXPECT_EQ(first.reply(), "1234");
    EXPECT_EQ(first.length(), BUFFER_SIZE + surplus.size()) << "the whole length must be returned";
    EXPECT_EQ(second.wait(), OOB_OK);
    EXPECT_EQ(second.reply(), "right");
    writer.join();
}

TEST_F(OobClientTest, ReceivesLongReplies)
{
    // Each reply has 4 MB, which is more than the buffers of the sockets can hold. The peer begins to send it before
    // the client reads.
    const std::string text(4 << 20, 'x');
    for (uint32_t tag = 0; tag < 5; ++tag) {
        Exchange request(handle, "?", uint32_t(text.size()));
        std::thread writer([&] { peer.write(makeFrame(tag, text)); });
        std::this_thread::sleep_for(20ms);
        EXPECT_EQ(request.wait(), OOB_OK);
        EXPECT_TRUE(request.reply() == text) << "reply " << tag << " has a wrong content";
        writer.join();
    }
}

// Returns how many pages of the memory this process is using.
static size_t countResidentPages()
{
    size_t whole, resident = 0;  // the first two numbers in the file
    std::ifstream("/proc/self/statm") >> whole >> resident;
    return resident;
}

TEST_F(OobClientTest, AllocatesNoMemoryForTheAnnouncedLength)
{
    // The peer announces a reply of 4 GB, and sends its first megabyte. The request is finished when its buffer of 100
    // bytes is full.
    constexpr uint32_t ANNOUNCED_LENGTH = 0xFFFFFFFF, BUFFER_SIZE = 100, TIMEOUT_SECONDS = 1;
    const std::string part(1 << 20, 'x');
    Exchange request(handle, "?", BUFFER_SIZE);
    peer.write(makeFrame(0, part, ANNOUNCED_LENGTH));
    EXPECT_EQ(request.wait(), OOB_OK);
    EXPECT_EQ(request.length(), ANNOUNCED_LENGTH);

    // The peer sends another 100 MB of this reply, which the client must read without storing it. The client only reads
    // while a thread waits, so the test sends a second request, which times out.
    const size_t before = countResidentPages();
    Exchange next(handle, "?", BUFFER_SIZE, TIMEOUT_SECONDS);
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
    // Requests can contain passwords. The socket does not accept such a long request at once. So the client makes a
    // copy of the bytes that it must send later.
    const std::string secret = "secret" + std::to_string(getpid());
    std::string text(8 << 20, 0);
    for (size_t i = 0; i < text.size(); ++i)
        text[i] = secret[i % secret.size()];
    // isRepeatedInProcessMemory() finds the secret only where it is repeated without a gap, as in `text`. So it does
    // not find the variable `secret`.
    EXPECT_TRUE(isRepeatedInProcessMemory(secret)) << "the search must find the secret in the request";

    constexpr uint32_t TIMEOUT_SECONDS = 60;
    char reply[10];
    uint32_t length = sizeof reply;
    OobRequest request;
    EXPECT_EQ(request.send(handle, text.data(), uint32_t(text.size()), reply, &length, TIMEOUT_SECONDS), OOB_QUEUED);
    std::jthread agent([&] {
        // Receive the whole request, but discard its bytes, so that this thread makes no copy of the secret.
        size_t left = OOB_HEADER_SIZE + text.size();
        while (left > 0) {
            const ssize_t discarded = recv(peer.fd(), nullptr, left, MSG_TRUNC);
            left -= size_t(std::max<ssize_t>(discarded, 0));
        }
        peer.write(makeFrame(0, "done"));
    });
    EXPECT_EQ(request.wait(), OOB_OK);

    // After the test has erased its own copy, no other copy must remain.
    explicit_bzero(text.data(), text.size());
    EXPECT_FALSE(isRepeatedInProcessMemory(secret));
}

TEST_F(OobClientTest, ReceivesOtherRepliesAfterATimeOutDuringAReply)
{
    // The time limit of request 0 ends when half of its reply has arrived. This reply contains frames that look like
    // replies to request 2.
    constexpr uint32_t REPLY_CAPACITY = 100, ONE_SECOND = 1;
    const auto start = Clock::now();
    Exchange request0(handle, "0", REPLY_CAPACITY, ONE_SECOND), request1(handle, "1"), request2(handle, "2");
    const std::string firstHalf = "half" + makeFrame(2, "wrong"), secondHalf = "rest." + makeFrame(2, "wrong");
    peer.write(makeFrame(0, firstHalf, firstHalf.size() + secondHalf.size()));
    EXPECT_EQ(request0.wait(), OOB_TIMED_OUT);
    EXPECT_GE(Clock::now() - start, 1s);
    EXPECT_EQ(request0.length(), 0u);

    // The rest of reply 0 arrives too late. Then the time limit of request 3 ends while reply 1 is being received.
    const std::string reply1 = makeFrame(1, "whole");
    const size_t lengthOfFirstPart = OOB_HEADER_SIZE + strlen("wh");
    peer.write(secondHalf + reply1.substr(0, lengthOfFirstPart));
    std::this_thread::sleep_for(10ms);
    Exchange request3(handle, "3", REPLY_CAPACITY, ONE_SECOND);
    EXPECT_EQ(request3.wait(), OOB_TIMED_OUT);

    // The requests 1 and 2 still get their replies.
    peer.write(reply1.substr(lengthOfFirstPart) + makeFrame(3, "late") + makeFrame(2, "right"));
    EXPECT_EQ(request1.wait(), OOB_OK);
    EXPECT_EQ(request1.reply(), "whole");
    EXPECT_EQ(request2.wait(), OOB_OK);
    EXPECT_EQ(request2.reply(), "right");
}

TEST_F(OobClientTest, ReportsThatThePeerHasClosedTheConnection)
{
    // The peer closes the connection after one reply and a half. The client must notice this before the time limit of
    // ten seconds.
    Exchange answered(handle, "0"), halfAnswered(handle, "1"), unanswered(handle, "2");
    const std::string incompleteReply = makeFrame(1, "ba", 3);  // announces 3 bytes, but contains 2
    peer.write(makeFrame(0, "good") + incompleteReply);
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
    // The client gets the lowest free file descriptor for its next connection. A copy of another descriptor, which is
    // closed at once, shows which number this is.
    const auto getNextDescriptor = [this] { return Descriptor(dup(peer.fd())).get(); };

    // The peer closes its socket without reading all data, which resets the connection. In the second round, an earlier
    // shutdown() makes the client's write fail with a different error.
    for (const bool shutsDownFirst : {false, true}) {
        SCOPED_TRACE(shutsDownFirst ? "after the end of the replies" : "with a reset only");
        const int clientSocket = getNextDescriptor();
        const uint32_t connection = open();
        PlainSocket leaving = listener.accept();

        // The client has written the first request, is writing the second one, and has not begun with the third one.
        Exchange written(connection, "0"), halfWritten(connection, std::string(16 << 20, 'x')), queued(connection, "2");
        leaving.read(1);  // waits for the first request, and leaves the rest unread
        if (shutsDownFirst)
            shutdown(leaving.fd(), SHUT_WR);
        leaving.close();

        // Wait until the reset has reached the client.
        constexpr int NO_TIME_LIMIT = -1;
        pollfd reset{clientSocket, 0, 0};
        ASSERT_EQ(poll(&reset, 1, NO_TIME_LIMIT), 1);

        // The client's write fails with ECONNRESET in the first round, and with EPIPE in the second one. The statuses
        // depend on this error (see OobConnection::shutDownAfterWriteError()).
        EXPECT_EQ(halfWritten.wait(), shutsDownFirst ? OOB_REFUSED : OOB_RESET);
        EXPECT_EQ(written.wait(), shutsDownFirst ? OOB_REFUSED : OOB_CONNECTION_LOST);
        EXPECT_EQ(queued.wait(), shutsDownFirst ? OOB_REFUSED : OOB_CONNECTION_LOST);
        EXPECT_EQ(Exchange(connection, "3").sendStatus, OOB_CONNECTION_LOST);
    }
}

TEST_F(OobClientTest, FinishesTheRequestsOfAClosedConnection)
{
    // Another thread waits for a reply while the test closes the connection. In the second round, the test stops the
    // whole client instead.
    const auto closeConnection = [](uint32_t handle) { return RizOBTcpSockCloseRemoteHost(handle); };
    const auto stopClient = [](uint32_t) { return RizOBTcpSockUninit(); };
    for (int (*close)(uint32_t handle) : {+closeConnection, +stopClient}) {
        SCOPED_TRACE(close == +stopClient ? "stopping the client" : "closing the connection");
        const uint32_t connection = open();
        Exchange first(connection, "0"), second(connection, "1");
        std::thread waiter([&] { EXPECT_EQ(first.wait(), OOB_CONNECTION_LOST); });
        std::this_thread::sleep_for(10ms);
        EXPECT_EQ(close(connection), OOB_OK);
        waiter.join();
        EXPECT_EQ(second.wait(), OOB_CONNECTION_LOST);
        EXPECT_EQ(second.length(), 0u);
    }

    // The client has been stopped. So it does not send a request on the connection of the fixture either.
    EXPECT_EQ(Exchange(handle, "2").sendStatus, OOB_NOT_RUNNING);
}

TEST_F(OobClientTest, SendsTheWholeFrameOfACancelledRequest)
{
    // The first request is cancelled before the peer reads. The peer must still receive the whole frame. Otherwise, it
    // would take the next request for a part of this frame.
    const std::string text(8 << 20, 'x');
    {
        const Exchange cancelled(handle, text);
    }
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
    // The first thread reads the socket for both requests, until its time limit ends in the middle of its reply. Then
    // the second thread must read the socket. It must ignore the false reply in the payload of the first one.
    constexpr uint32_t REPLY_CAPACITY = 100, ONE_SECOND = 1;
    Exchange first(handle, "0", REPLY_CAPACITY, ONE_SECOND), second(handle, "1");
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
    // The peer sends each request back as its reply. As many threads as possible send different requests on the same
    // connection.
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

TEST_F(OobClientTest, CannotUseTheConnectionsOfTheParentInAForkedChild)
{
    // The child has copies of the parent's sockets. It must not use them, but it can open a connection of its own.
    Exchange before(handle, "0");
    EXPECT_TRUE(runInOtherProcess([this] {
        const bool refused = Exchange(handle, "1").sendStatus == OOB_CONNECTION_LOST;
        RizOBTcpSockCloseRemoteHost(handle);
        uint32_t own = 0;
        return refused && RizOBTcpSockOpenRemoteHost(&own, ANY_LOCAL_PORT, localHost()) == OOB_OK &&
               Exchange(own, "2").sendStatus == OOB_QUEUED;
    })) << "the child must refuse the inherited connection, and be able to open another one";

    // The parent's connection still works: the parent sends another request, and gets both replies.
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
    // The fixture has already started the client.
    EXPECT_EQ(RizOBTcpSockInit(), OOB_ALREADY_RUNNING);

    // The limit of requests on a connection
    std::deque<Exchange> requests;
    for (int i = 0; i < OOB_MAX_REQUESTS; ++i)
        EXPECT_EQ(requests.emplace_back(handle, "?").sendStatus, OOB_QUEUED);
    EXPECT_EQ(Exchange(handle, "?").sendStatus, OOB_TOO_MANY_REQUESTS);

    // One request ends, so the client can send one more request. A request with a time limit of 0 fails immediately,
    // and does not count.
    constexpr uint32_t REPLY_CAPACITY = 10, NO_TIME = 0;
    requests.pop_back();
    EXPECT_EQ(Exchange(handle, "?", REPLY_CAPACITY, NO_TIME).sendStatus, OOB_TIMED_OUT);
    EXPECT_EQ(Exchange(handle, "?").sendStatus, OOB_QUEUED);

    // The limit of connections
    std::vector<uint32_t> handles{handle};
    while (handles.size() < OOB_MAX_CONNECTIONS)
        handles.push_back(open());
    uint32_t none = 0;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, ANY_LOCAL_PORT, localHost()), OOB_TABLE_FULL);

    // A new connection gets the slot of a closed one, but a different handle. The low half of a handle is the slot.
    constexpr uint32_t SLOT = 0xFFFF;
    const uint32_t old = handles[5];
    EXPECT_EQ(RizOBTcpSockCloseRemoteHost(old), OOB_OK);
    const uint32_t next = open();
    EXPECT_EQ(next & SLOT, old & SLOT);
    EXPECT_NE(next, old);

    // No connection has one of these handles: the handle of the closed connection, a slot that does not exist, and 0.
    for (const uint32_t bad : {old, next + 1000, 0u}) {
        EXPECT_EQ(Exchange(bad, "?").sendStatus, OOB_BAD_HANDLE) << bad;
        EXPECT_EQ(RizOBTcpSockCloseRemoteHost(bad), OOB_BAD_HANDLE) << bad;
    }
}

TEST_F(OobClientTest, ConnectsToTheDefaultPortFromTheGivenLocalPort)
{
    // If the port of the address is 0, the client connects to the default port.
    constexpr uint16_t LOCAL_PORT = TEST_PORT + 1, NO_PORT = 0;
    const PlainListener listenerOnDefaultPort(DEFAULT_OOB_PORT);
    uint32_t first = 0;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&first, LOCAL_PORT, localHost(NO_PORT)), OOB_OK);

    // The system tells the listener from which TCP port the connection comes.
    sockaddr_in client{};
    socklen_t size = sizeof client;
    getpeername(listenerOnDefaultPort.accept().fd(), reinterpret_cast<sockaddr*>(&client), &size);
    EXPECT_EQ(ntohs(client.sin_port), LOCAL_PORT);
}

TEST_F(OobClientTest, SurvivesTheSignalOfABrokenPipe)
{
    // The client has installed a handler for this signal. Without a handler, the signal ends the process.
    raise(SIGPIPE);
    struct sigaction action;
    ASSERT_EQ(sigaction(SIGPIPE, nullptr, &action), 0);
    EXPECT_TRUE(action.sa_flags & SA_ONSTACK)
        << "without this flag, the handler crashes programs whose threads have small stacks, such as Go programs";
}

TEST_F(OobClientTest, ReportsWhyItCannotConnect)
{
    constexpr uint16_t UNUSED_PORT = TEST_PORT + 1, BUSY_PORT = TEST_PORT + 2;
    uint32_t none = 0;

    // Nobody listens on the port.
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, ANY_LOCAL_PORT, localHost(UNUSED_PORT)), OOB_REFUSED);

    // The listener of the fixture already uses this local port.
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, TEST_PORT, localHost()), OOB_BIND_FAILED);

    // The broadcast address belongs to no host.
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, ANY_LOCAL_PORT, {{255, 255, 255, 255}, TEST_PORT}), OOB_CONNECT_FAILED);

    // The queue of this server has space for only one connection. So the client gets no response when it tries to open
    // a second connection.
    constexpr int SHORTEST_QUEUE = 0;
    const PlainListener busy(BUSY_PORT, SHORTEST_QUEUE);
    const PlainSocket first = connectToLocalServer(BUSY_PORT);
    constexpr auto TIME_LIMIT = 400ms;  // after this time, the client gives up
    const auto start = Clock::now();
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, ANY_LOCAL_PORT, localHost(BUSY_PORT)), OOB_CONNECT_TIMEOUT);
    EXPECT_GE(Clock::now() - start, TIME_LIMIT);
}
