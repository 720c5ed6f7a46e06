#include "daemon/SocketProtocol.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <thread>

#include "common/Files.h"

namespace {

class SocketProtocol : public testing::Test {
protected:
    void SetUp() override
    {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        m_localEnd = Descriptor(ends[0]);
        m_remoteEnd = Descriptor(ends[1]);
    }

    Descriptor m_localEnd, m_remoteEnd;
};

// Returns the record of a target, in which each byte is this letter. So a test can find the record in the sent bytes.
RM_NodeInfoEntry createTarget(char letter)
{
    RM_NodeInfoEntry entry{};
    memset(&entry, letter, sizeof entry);
    return entry;
}

// Returns the bytes that the daemon sends for this port.
std::string bytesOf(PushedPort port)
{
    std::string bytes;
    EXPECT_TRUE(readOrWritePort(port, [&](PushPiece, const void* data, size_t size) {
        bytes.append(static_cast<const char*>(data), size);
        return true;
    }));
    return bytes;
}

TEST_F(SocketProtocol, PushedPortHasTheLayoutThatClientsExpect)
{
    // This test writes the sizes as numbers, and does not use sizeof. Clients of other versions depend on these
    // numbers, so the numbers must never change.

    constexpr size_t PORT_SIZE = 340, ISCSI_NAMES_SIZE = 768, TARGET_SIZE = 568, VPORT_SIZE = 20;
    constexpr size_t ADDRESS_COUNT_SIZE = 4, ADDRESS_SIZE = 8;

    // For a port without targets, virtual ports and other lists, the daemon sends only `port.info`.
    PushedPort port;
    EXPECT_EQ(bytesOf(port).size(), PORT_SIZE);

    // Only an iSCSI function with FUNCTION_CNA has iSCSI names.
    port.info.specialFeatures = FUNCTION_ISCSI;
    EXPECT_EQ(bytesOf(port).size(), PORT_SIZE);
    port.info.specialFeatures = FUNCTION_ISCSI | FUNCTION_CNA;
    EXPECT_EQ(bytesOf(port).size(), PORT_SIZE + ISCSI_NAMES_SIZE);

    // The daemon also sends the addresses of the virtual functions of a NIC, but this NIC has none.
    port.info.specialFeatures = FUNCTION_NIC | FUNCTION_CNA;
    EXPECT_EQ(bytesOf(port).size(), PORT_SIZE);

    // Only two of the three virtual functions have an address, and only one of the two virtual ports has a target. In
    // this target, each byte is 'v', so that the test can find it.
    port.info.virtualFunctionCount = 3;
    port.addressCount = 2;
    port.addresses = {HBA_NAME{{1}}, HBA_NAME{{2}}};
    port.info.vportCount = 2;
    port.vports.resize(2);
    port.vports[0].info.targetCount = 1;
    port.vports[0].targets = {createTarget('v')};
    port.info.targetCount = 1;
    port.targets = {createTarget('t')};

    // The order is: the record of the port, its target, the records of both virtual ports, the target of the first one,
    // the number of addresses, and the addresses. The third address is missing, so zeros are sent.
    const std::string bytes = bytesOf(port);
    constexpr size_t TARGET = PORT_SIZE, VPORTS = TARGET + TARGET_SIZE, VPORT_TARGET = VPORTS + 2 * VPORT_SIZE,
                     ADDRESS_COUNT = VPORT_TARGET + TARGET_SIZE, ADDRESSES = ADDRESS_COUNT + ADDRESS_COUNT_SIZE;
    ASSERT_EQ(bytes.size(), ADDRESSES + 3 * ADDRESS_SIZE);
    EXPECT_EQ(bytes[TARGET], 't');
    EXPECT_EQ(bytes.substr(VPORT_TARGET, TARGET_SIZE), std::string(TARGET_SIZE, 'v'));
    EXPECT_EQ(bytes[ADDRESS_COUNT], 2);
    EXPECT_EQ(bytes[ADDRESSES + ADDRESS_SIZE], 2) << "first byte of the second address";

    // A client that reads these bytes gets the same port.
    PushedPort received;
    size_t position = 0;
    const auto readPiece = [&](PushPiece, void* data, size_t size) {
        if (size > bytes.size() - position)
            return false;
        memcpy(data, bytes.data() + position, size);
        position += size;
        return true;
    };
    ASSERT_TRUE(readOrWritePort(received, readPiece));
    EXPECT_EQ(position, bytes.size());
    EXPECT_EQ(bytesOf(received), bytes);
}

TEST_F(SocketProtocol, ReadnAndWritenTransferAllBytesOrReportFailure)
{
    // readn() combines the bytes of several writes.
    char buffer[8];
    ASSERT_EQ(write(m_remoteEnd.get(), "abc", 3), 3);
    EXPECT_EQ(writen(m_remoteEnd.get(), "defgh", 5), 5);
    EXPECT_EQ(readn(m_localEnd.get(), buffer, sizeof buffer), 8);
    EXPECT_EQ(std::string(buffer, sizeof buffer), "abcdefgh");

    // The other side sends three bytes and closes the connection. readn() returns their number. writen() fails, and
    // must not cause the signal SIGPIPE, which would end this process.
    ASSERT_EQ(write(m_remoteEnd.get(), "abc", 3), 3);
    m_remoteEnd = Descriptor();
    EXPECT_EQ(readn(m_localEnd.get(), buffer, sizeof buffer), 3);
    EXPECT_LT(writen(m_localEnd.get(), buffer, sizeof buffer), 0);
}

constexpr size_t FOUR_MEGABYTES = 4 << 20;  // more than fits into the buffer of a socket

TEST_F(SocketProtocol, WritenFailsIfThePeerDoesNotRead)
{
    // Nobody reads the text. So writen() must fail after 50 milliseconds.
    const std::string longText(FOUR_MEGABYTES, 'x');
    constexpr int SHORT_LIMIT_MS = 50, LONG_LIMIT_MS = 5000;
    EXPECT_LT(writen(m_localEnd.get(), longText.data(), longText.size(), SHORT_LIMIT_MS), 0);

    // Now another thread reads the text. So writen() must succeed.
    std::thread reader([&] {
        std::string received(longText.size(), 0);
        while (recv(m_remoteEnd.get(), received.data(), received.size(), 0) > 0) {
        }
    });
    EXPECT_EQ(writen(m_localEnd.get(), longText.data(), longText.size(), LONG_LIMIT_MS), int(longText.size()));
    m_localEnd = Descriptor();  // closes the connection, which ends the loop of the reader
    reader.join();
}

TEST_F(SocketProtocol, SignalsDoNotInterruptATransfer)
{
    // This signal interrupts system calls, because its handler is set without SA_RESTART.
    struct sigaction interruptingAction {};
    interruptingAction.sa_handler = [](int) {};
    ASSERT_EQ(sigaction(SIGUSR1, &interruptingAction, nullptr), 0);
    const auto sendSignals = [mainThread = pthread_self()] {
        for (int i = 0; i < 20; ++i) {
            usleep(5000);
            pthread_kill(mainThread, SIGUSR1);
        }
    };

    // The other thread first sends signals while this thread waits in readn(). Then it sends signals while this thread
    // waits in writen(), because nobody reads the text yet.
    const std::string longText(FOUR_MEGABYTES, 'x');
    std::thread peer([&] {
        sendSignals();
        EXPECT_EQ(writen(m_remoteEnd.get(), "abc", 3), 3);
        sendSignals();
        std::string received(longText.size(), 0);
        readn(m_remoteEnd.get(), received.data(), received.size());
    });
    char buffer[3];
    EXPECT_EQ(readn(m_localEnd.get(), buffer, sizeof buffer), 3);
    EXPECT_EQ(writen(m_localEnd.get(), longText.data(), longText.size()), int(longText.size()));
    shutdown(m_localEnd.get(), SHUT_WR);
    peer.join();
}

TEST_F(SocketProtocol, ReadlineStopsAtNewlineOrFullBuffer)
{
    // The second line is too long for the buffer, so it is read in two parts. For a part without a newline, readline()
    // returns the length plus 1.
    ASSERT_EQ(write(m_remoteEnd.get(), "ab\nabcdefg\n", 11), 11);
    char line[5];
    EXPECT_EQ(readline(m_localEnd.get(), line, sizeof line), 3);
    EXPECT_STREQ(line, "ab\n");
    EXPECT_EQ(readline(m_localEnd.get(), line, sizeof line), 5);
    EXPECT_STREQ(line, "abcd");
    EXPECT_EQ(readline(m_localEnd.get(), line, sizeof line), 4);
    EXPECT_STREQ(line, "efg\n");

    // The other side sends only "h", and closes the connection. For a line without a newline, readline() returns the
    // length plus 1. After that, it returns 0.
    ASSERT_EQ(write(m_remoteEnd.get(), "h", 1), 1);
    m_remoteEnd = Descriptor();
    EXPECT_EQ(readline(m_localEnd.get(), line, sizeof line), 2);
    EXPECT_EQ(readline(m_localEnd.get(), line, sizeof line), 0);
}

}  // namespace
