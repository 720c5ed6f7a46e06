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

TEST_F(OobClientTest, FramesOnTheWire)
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
                    "\7\7\7\7"  // any version will do
                    "\0\0\0\3"
                    "\0\0\0\0"
                    "xyz",
                    31));
    EXPECT_EQ(first.wait(), OOB_OK);
    EXPECT_EQ(first.reply(), "xyz");
}

TEST_F(OobClientTest, FindsRepliesInAnyOrderAmongOtherBytes)
{
    std::deque<Exchange> requests;
    for (const char* text : {"0", "1", "2", "3"})
        requests.emplace_back(handle, text);

    const std::string trap = makeFrame(0, "wrong");
    peer.write("noise!!!TVXOB!!" + makeFrame(3, "three") + makeFrame(99, trap) + "!" + makeFrame(1, "") + "!!!!" +
               makeFrame(0, "zero") + makeFrame(0, "late") + makeFrame(2, trap));
    const std::string replies[] = {"zero", "", trap, "three"};
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(requests[i].wait(), OOB_OK);
        EXPECT_EQ(requests[i].reply(), replies[i]);
    }
}

TEST_F(OobClientTest, SurplusOfALongReplyIsDropped)
{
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

// Much of each comes in before anybody reads.
TEST_F(OobClientTest, LongReplies)
{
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

static size_t residentPages()
{
    size_t whole, resident = 0;
    std::ifstream("/proc/self/statm") >> whole >> resident;
    return resident;
}

TEST_F(OobClientTest, AnnouncedLengthCostsNoMemory)
{
    const std::string part(1 << 20, 'x');
    Exchange request(handle, "?", 100);
    peer.write(makeFrame(0, part, 0xFFFFFFFF));
    EXPECT_EQ(request.wait(), OOB_OK);
    EXPECT_EQ(request.length(), 0xFFFFFFFF);

    const size_t before = residentPages();
    Exchange next(handle, "?", 100, 1);
    std::thread writer([&] {
        for (int i = 0; i < 100 && peer.write(part); ++i)
            ;
    });
    EXPECT_EQ(next.wait(), OOB_TIMED_OUT);
    RizOBTcpSockCloseRemoteHost(handle);
    writer.join();
    EXPECT_LT(residentPages(), before + 4096);  // 16 MB, for what a sanitizer needs
}

// It may hold a secret, and the socket takes only a part of it at once.
TEST_F(OobClientTest, NothingOfALongRequestStaysInMemory)
{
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

TEST_F(OobClientTest, DeadlineInTheMiddleOfAReply)
{
    const auto start = Clock::now();
    Exchange hasty(handle, "0", 100, 1), patient(handle, "1"), last(handle, "2");
    const std::string half = "half" + makeFrame(2, "wrong"), rest = "rest." + makeFrame(2, "wrong");
    peer.write(makeFrame(0, half, half.size() + rest.size()));
    EXPECT_EQ(hasty.wait(), OOB_TIMED_OUT);
    EXPECT_GE(Clock::now() - start, 1s);
    EXPECT_EQ(hasty.length(), 0u);

    peer.write(rest + makeFrame(1, "whole").substr(0, 30));
    std::this_thread::sleep_for(10ms);
    Exchange alsoHasty(handle, "3", 100, 1);
    EXPECT_EQ(alsoHasty.wait(), OOB_TIMED_OUT);  // disturbs no one
    peer.write("ole" + makeFrame(3, "late") + makeFrame(2, "right"));
    EXPECT_EQ(patient.wait(), OOB_OK);
    EXPECT_EQ(patient.reply(), "whole");
    EXPECT_EQ(last.wait(), OOB_OK);
    EXPECT_EQ(last.reply(), "right");
}

TEST_F(OobClientTest, PeerDiesInTheMiddleOfAReply)
{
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

    const uint32_t idle = open();
    listener.accept().close();
    std::this_thread::sleep_for(10ms);
    EXPECT_EQ(Exchange(idle, "4").sendStatus, OOB_CONNECTION_LOST);
}

// The peer leaves with bytes unread, which resets the connection.
TEST_F(OobClientTest, AFailedWriteTellsItsCause)
{
    for (const bool takesLeave : {false, true}) {
        const int socket = Descriptor(dup(peer.fd())).get();  // the lowest free number, which the connection gets
        const uint32_t own = open();
        PlainSocket leaving = listener.accept();
        Exchange written(own, "0"), halfWritten(own, std::string(16 << 20, 'x')), queued(own, "2");
        leaving.read(1);
        if (takesLeave)
            shutdown(leaving.fd(), SHUT_WR);
        leaving.close();
        pollfd reset{socket, 0, 0};
        ASSERT_EQ(poll(&reset, 1, -1), 1);
        EXPECT_EQ(halfWritten.wait(), takesLeave ? OOB_REFUSED : OOB_RESET);
        for (Exchange* other : {&written, &queued})
            EXPECT_EQ(other->wait(), takesLeave ? OOB_REFUSED : OOB_CONNECTION_LOST);
        EXPECT_EQ(Exchange(own, "3").sendStatus, OOB_CONNECTION_LOST);
    }
}

// While somebody sleeps for the reply.
TEST_F(OobClientTest, ClosingEndsTheRequests)
{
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

// The owner of the first request is gone with his buffers before the peer reads a byte.
TEST_F(OobClientTest, FrameOfAnAbandonedRequestIsWrittenToItsEnd)
{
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

// Who reads for both gives up in the middle of his reply.
TEST_F(OobClientTest, PeerThatSendsByteByByte)
{
    Exchange hasty(handle, "0", 100, 1), patient(handle, "1");
    std::thread reader([&] { EXPECT_EQ(hasty.wait(), OOB_TIMED_OUT); });
    std::this_thread::sleep_for(100ms);
    std::thread other([&] { EXPECT_EQ(patient.wait(), OOB_OK); });
    for (const char byte : makeFrame(0, makeFrame(1, "wrong")) + makeFrame(1, "right")) {
        peer.write({byte});
        std::this_thread::sleep_for(20ms);
    }
    reader.join();
    other.join();
    EXPECT_EQ(patient.reply(), "right");
}

TEST_F(OobClientTest, SeveralThreadsWaitOnOneConnection)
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

// A forked one has the sockets, too, but replies are for the process that asked.
TEST_F(OobClientTest, ConnectionsStayWithTheirProcess)
{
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

TEST_F(OobClientTest, LimitsAndHandles)
{
    EXPECT_EQ(RizOBTcpSockInit(), OOB_ALREADY_RUNNING);

    std::deque<Exchange> requests;
    for (int i = 0; i < OOB_MAX_REQUESTS; ++i)
        EXPECT_EQ(requests.emplace_back(handle, "?").sendStatus, OOB_QUEUED);
    EXPECT_EQ(Exchange(handle, "?").sendStatus, OOB_TOO_MANY_REQUESTS);
    requests.pop_back();
    EXPECT_EQ(Exchange(handle, "?", 10, 0).sendStatus, OOB_TIMED_OUT);
    EXPECT_EQ(Exchange(handle, "?").sendStatus, OOB_QUEUED);

    std::vector<uint32_t> handles{handle};
    while (handles.size() < OOB_MAX_CONNECTIONS)
        handles.push_back(open());
    uint32_t none = 0;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, 0, localHost()), OOB_TABLE_FULL);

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

TEST_F(OobClientTest, Ports)
{
    const PlainListener usual(DEFAULT_OOB_PORT);
    uint32_t first = 0;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&first, TEST_PORT + 1, localHost(0)), OOB_OK);
    sockaddr_in station{};
    socklen_t size = sizeof station;
    getpeername(usual.accept().fd(), reinterpret_cast<sockaddr*>(&station), &size);
    EXPECT_EQ(ntohs(station.sin_port), TEST_PORT + 1);
}

TEST_F(OobClientTest, BrokenPipeDoesNotEndTheProcess)
{
    raise(SIGPIPE);
    struct sigaction action;
    ASSERT_EQ(sigaction(SIGPIPE, nullptr, &action), 0);
    EXPECT_TRUE(action.sa_flags & SA_ONSTACK) << "or it ends a program whose threads have small stacks, as Go's";
}

TEST_F(OobClientTest, HostsThatDoNotAnswer)
{
    uint32_t none = 0;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, 0, localHost(TEST_PORT + 1)), OOB_REFUSED);
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, TEST_PORT, localHost()), OOB_BIND_FAILED);
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, 0, {{255, 255, 255, 255}, TEST_PORT}), OOB_CONNECT_FAILED);

    const PlainListener busy(TEST_PORT + 2, 0);
    const PlainSocket first = connectToLocalServer(TEST_PORT + 2);  // takes the only place in its queue
    const auto start = Clock::now();
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&none, 0, localHost(TEST_PORT + 2)), OOB_CONNECT_TIMEOUT);
    EXPECT_GE(Clock::now() - start, 400ms);
}
