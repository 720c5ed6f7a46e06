// run: threads
#include "daemon/Pushes.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <deque>
#include <thread>

#include "daemon/tests/DirectedDiscovery.h"

// There only when a sanitizer has the heap.
extern "C" size_t __sanitizer_get_current_allocated_bytes() __attribute__((weak));

namespace {

size_t heapInUse()
{
    if (__sanitizer_get_current_allocated_bytes)
        return __sanitizer_get_current_allocated_bytes();
    const struct mallinfo2 heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
}

// A push to a client that has seen its beginning and does not read it yet.
class StuckPush {
public:
    explicit StuckPush(uint32_t reason) : m_reason(reason)
    {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        m_client.reset(ends[0]);
        m_thread = std::thread([this, connection = Descriptor(ends[1])] {
            m_isWhole = SendListToClient(connection.get(), m_reason) == 0;
        });
        char first;
        EXPECT_EQ(recv(m_client.get(), &first, 1, MSG_PEEK), 1);
    }
    ~StuckPush()
    {
        m_client.reset();
        if (m_thread.joinable())
            m_thread.join();
    }

    // Reads it, and whether it tells the reason and these ports. On a machine that stalls it may have been cut off.
    bool tells(const std::vector<PushedPort>& ports)
    {
        const uint32_t count = ports.size();
        std::string expected(reinterpret_cast<const char*>(&m_reason), sizeof m_reason);
        expected.append(reinterpret_cast<const char*>(&count), sizeof count);
        for (const PushedPort& port : ports)
            expected.append(reinterpret_cast<const char*>(&port.info), sizeof port.info);
        std::string received(expected.size() + 1, 0);
        received.resize(std::max(0, readn(m_client.get(), received.data(), received.size())));
        m_thread.join();
        return m_isWhole ? received == expected : expected.starts_with(received);
    }

private:
    const uint32_t m_reason;
    bool m_isWhole = false;
    Descriptor m_client;
    std::thread m_thread;
};

std::vector<PushedPort> manyPorts(uint8_t name)  // more than a socket holds
{
    PushedPort port;
    port.info.info.wwpn = {{name}};
    return std::vector<PushedPort>(2000, port);
}

TEST(Pushes, ClientsThatAreToldTheSameShareOneCopy)
{
    const auto before = manyPorts(1), after = manyPorts(2);
    directed::ports = before;
    const size_t inUse = heapInUse();
    std::deque<StuckPush> pushes;
    for (uint32_t reason = 0; reason < 10; ++reason)
        pushes.emplace_back(reason);
    EXPECT_LT(heapInUse() - inUse, 3 * before.size() * sizeof before[0].info);

    directed::ports = after;
    StuckPush later(100);
    pushes.pop_front();  // a client that ends takes nothing from the others
    for (StuckPush& push : pushes)
        EXPECT_TRUE(push.tells(before));
    EXPECT_TRUE(later.tells(after));
}

}  // namespace
