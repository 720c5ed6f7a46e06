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
        m_near = Descriptor(ends[0]);
        m_far = Descriptor(ends[1]);
    }

    Descriptor m_near, m_far;
};

RM_NodeInfoEntry targetNamed(char name)
{
    RM_NodeInfoEntry entry{};
    memset(&entry, name, sizeof entry);
    return entry;
}

std::string bytesOf(PushedPort port)
{
    std::string bytes;
    EXPECT_TRUE(transferPort(port, [&](PushPiece, const void* data, size_t size) {
        bytes.append(static_cast<const char*>(data), size);
        return true;
    }));
    return bytes;
}

// The sizes and places are those that clients built from other sources rely on.
TEST_F(SocketProtocol, LayoutOfPushedPorts)
{
    PushedPort port;
    EXPECT_EQ(bytesOf(port).size(), 340u) << "no more than its record";

    port.info.specialFeatures = FUNCTION_ISCSI;
    EXPECT_EQ(bytesOf(port).size(), 340u) << "iSCSI names only with the multi-function bit";
    port.info.specialFeatures = FUNCTION_ISCSI | FUNCTION_CNA;
    EXPECT_EQ(bytesOf(port).size(), 340u + 768);

    port.info.specialFeatures = FUNCTION_NIC | FUNCTION_CNA;
    EXPECT_EQ(bytesOf(port).size(), 340u) << "no virtual functions";
    port.info.virtualFunctionCount = 3;
    port.addressCount = 2;
    port.addresses = {HBA_NAME{{1}}, HBA_NAME{{2}}};
    port.info.vportCount = 2;
    port.vports.resize(2);
    port.vports[0].info.targetCount = 1;
    port.vports[0].targets = {targetNamed('v')};
    port.info.targetCount = 1;
    port.targets = {targetNamed('t')};

    const std::string bytes = bytesOf(port);
    ASSERT_EQ(bytes.size(), 340u + 568 + 2 * 20 + 568 + 28);
    EXPECT_EQ(bytes[340], 't');
    EXPECT_EQ(bytes.substr(340 + 568 + 2 * 20, 568), std::string(568, 'v')) << "behind all virtual ports";
    EXPECT_EQ(bytes[340 + 568 + 40 + 568], 2) << "the number of valid addresses";
    EXPECT_EQ(bytes[340 + 568 + 40 + 568 + 4 + 8], 2) << "the second address";

    PushedPort read;
    size_t position = 0;
    const auto readPiece = [&](PushPiece, void* data, size_t size) {
        if (size > bytes.size() - position)
            return false;
        memcpy(data, bytes.data() + position, size);
        position += size;
        return true;
    };
    ASSERT_TRUE(transferPort(read, readPiece));
    EXPECT_EQ(position, bytes.size());
    EXPECT_EQ(bytesOf(read), bytes);
}

TEST_F(SocketProtocol, ReadnAndWritenTransferAllOrTell)
{
    char buffer[8];
    ASSERT_EQ(write(m_far.get(), "abc", 3), 3);
    std::thread([&] { EXPECT_EQ(writen(m_far.get(), "defgh", 5), 5); }).join();
    EXPECT_EQ(readn(m_near.get(), buffer, 8), 8);
    EXPECT_EQ(std::string(buffer, 8), "abcdefgh");

    ASSERT_EQ(write(m_far.get(), "abc", 3), 3);
    m_far = Descriptor();
    EXPECT_EQ(readn(m_near.get(), buffer, 8), 3) << "the peer closed";
    EXPECT_LT(writen(m_near.get(), buffer, 8), 0) << "and no signal ended us";
}

TEST_F(SocketProtocol, WritenGivesUpOnAPeerThatDoesNotRead)
{
    const std::string much(4 << 20, 'x');
    EXPECT_LT(writen(m_near.get(), much.data(), much.size(), 50), 0);

    std::thread reader([&] {
        std::string read(much.size(), 0);
        while (recv(m_far.get(), read.data(), read.size(), 0) > 0) {
        }
    });
    EXPECT_EQ(writen(m_near.get(), much.data(), much.size(), 5000), int(much.size())) << "one that reads gets all";
    m_near = Descriptor();
    reader.join();
}

TEST_F(SocketProtocol, SignalsDoNotEndATransfer)
{
    struct sigaction interrupt {};  // without SA_RESTART
    interrupt.sa_handler = [](int) {};
    ASSERT_EQ(sigaction(SIGUSR1, &interrupt, nullptr), 0);
    const auto disturb = [waiting = pthread_self()] {
        for (int i = 0; i < 20; ++i) {
            usleep(5000);
            pthread_kill(waiting, SIGUSR1);
        }
    };
    std::string much(4 << 20, 'x');
    std::thread peer([&] {
        disturb();
        EXPECT_EQ(writen(m_far.get(), "abc", 3), 3);
        disturb();
        std::string read(much.size(), 0);
        readn(m_far.get(), read.data(), read.size());
    });
    char buffer[3];
    EXPECT_EQ(readn(m_near.get(), buffer, 3), 3);
    EXPECT_EQ(writen(m_near.get(), much.data(), much.size()), int(much.size()));
    shutdown(m_near.get(), SHUT_WR);
    peer.join();
}

TEST_F(SocketProtocol, ReadlineEndsAtNewlineOrFullBuffer)
{
    ASSERT_EQ(write(m_far.get(), "ab\nabcdefg\n", 11), 11);
    char line[5];
    EXPECT_EQ(readline(m_near.get(), line, sizeof line), 3);
    EXPECT_STREQ(line, "ab\n");
    EXPECT_EQ(readline(m_near.get(), line, sizeof line), 5);
    EXPECT_STREQ(line, "abcd");
    EXPECT_EQ(readline(m_near.get(), line, sizeof line), 4);
    EXPECT_STREQ(line, "efg\n");
    ASSERT_EQ(write(m_far.get(), "h", 1), 1);
    m_far = Descriptor();
    EXPECT_EQ(readline(m_near.get(), line, sizeof line), 2) << "a last line without its newline";
    EXPECT_EQ(readline(m_near.get(), line, sizeof line), 0);
}

}  // namespace
