// ./test.sh tsan also runs this file, to find data races.
#include "daemon/Pushes.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <deque>
#include <thread>

#include "daemon/tests/FakeDiscovery.h"

// This function exists only in builds with a sanitizer.
extern "C" size_t __sanitizer_get_current_allocated_bytes() __attribute__((weak));

namespace {

// Returns how many bytes of memory this process has allocated. Sanitizers replace the allocator, so their own function
// must be used if it exists.
size_t readHeapSize()
{
    if (__sanitizer_get_current_allocated_bytes)
        return __sanitizer_get_current_allocated_bytes();
    const struct mallinfo2 memory = mallinfo2();
    return memory.uordblks + memory.hblkhd;
}

// A push to a client that has received only the beginning, and does not read the rest yet.
class StuckPush {
public:
    // The reason is a number that the push contains. The tests use it to distinguish the pushes.
    explicit StuckPush(uint32_t reason) : m_reason(reason)
    {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        m_client.reset(ends[0]);
        m_thread = std::thread([this, connection = Descriptor(ends[1])] {
            m_isComplete = SendListToClient(connection.get(), m_reason) == 0;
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

    // Returns whether the push contains m_reason and these ports. On a slow machine, the daemon may have cancelled the
    // push. Then only the received part is compared.
    bool hasReceived(const std::vector<PushedPort>& ports)
    {
        const uint32_t count = ports.size();
        std::string expected(reinterpret_cast<const char*>(&m_reason), sizeof m_reason);
        expected.append(reinterpret_cast<const char*>(&count), sizeof count);
        for (const PushedPort& port : ports)
            expected.append(reinterpret_cast<const char*>(&port.info), sizeof port.info);
        std::string received(expected.size() + 1, 0);
        received.resize(std::max(0, readn(m_client.get(), received.data(), received.size())));
        m_thread.join();
        return m_isComplete ? received == expected : expected.starts_with(received);
    }

private:
    const uint32_t m_reason;
    bool m_isComplete = false;
    Descriptor m_client;
    std::thread m_thread;
};

// Returns a list of ports that is so long that a push of it does not fit into the buffer of a socket. The WWPN of each
// port begins with this byte.
std::vector<PushedPort> createManyPorts(uint8_t firstByte)
{
    constexpr size_t COUNT = 2000;
    PushedPort port;
    port.info.info.wwpn = {{firstByte}};
    return std::vector<PushedPort>(COUNT, port);
}

TEST(Pushes, ClientsShareOneCopyOfTheSameList)
{
    // Ten clients do not read their list yet, so the list must stay in memory, but only once. Other data also need some
    // memory, so the limit is higher.
    constexpr uint32_t CLIENTS = 10;
    constexpr size_t MAX_COPIES = 3;
    const auto oldPorts = createManyPorts(1);
    fakediscovery::ports = oldPorts;
    const size_t heapSizeBefore = readHeapSize();
    std::deque<StuckPush> pushes;
    for (uint32_t reason = 0; reason < CLIENTS; ++reason)
        pushes.emplace_back(reason);
    EXPECT_LT(readHeapSize() - heapSizeBefore, MAX_COPIES * oldPorts.size() * sizeof oldPorts[0].info);

    // Discovery finds other ports, and another client receives them. The first of the ten clients disconnects.
    const auto newPorts = createManyPorts(2);
    fakediscovery::ports = newPorts;
    StuckPush newPush(CLIENTS);
    pushes.pop_front();

    // The remaining nine clients still receive the whole old list.
    for (StuckPush& push : pushes)
        EXPECT_TRUE(push.hasReceived(oldPorts));
    EXPECT_TRUE(newPush.hasReceived(newPorts));
}

}  // namespace
