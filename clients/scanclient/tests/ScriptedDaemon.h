// Stands in for the discovery daemon: it speaks its protocol, pushes what a test tells it, and keeps what it was asked.
// The bytes are written out here, not with the product's own code: shared mistakes would cancel out.
#pragma once

#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdint>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "common/Files.h"

template <typename Number>
std::string bytesOf(Number number)
{
    return std::string(reinterpret_cast<const char*>(&number), sizeof number);
}

// A name of 8 bytes that ends with the number.
inline std::string nameBytes(uint8_t number)
{
    return std::string("\x10\x00\x00\x00\xC9\x01\x02", 7) + char(number);
}

// A target whose device name is the text.
inline std::string targetBytes(const std::string& text)
{
    std::string bytes(568, 0);
    return bytes.replace(4, text.size(), text);
}

struct PortCounts {
    uint32_t targets = 0, vports = 0, features = 0, virtualFunctions = 0;
};

// The record of a port; what belongs to the port follows it.
inline std::string portBytes(uint8_t number, const PortCounts& counts = {})
{
    std::string bytes(340, 0);
    bytes.replace(4, 8, nameBytes(number));
    bytes.replace(212, 4, bytesOf(counts.targets));
    bytes.replace(304, 4, bytesOf(counts.vports));
    bytes.replace(308, 4, bytesOf(counts.features));
    bytes.replace(336, 4, bytesOf(counts.virtualFunctions));
    return bytes;
}

inline std::string vportBytes(uint8_t number, uint32_t targets)
{
    return nameBytes(number) + std::string(8, 0) + bytesOf(targets);
}

class ScriptedDaemon {
public:
    static constexpr std::chrono::minutes PATIENCE{5};  // it only ends the wait for what never comes

    // The reason goes with each list that a client asks for; 0: the first cycle goes on.
    explicit ScriptedDaemon(std::vector<std::string> ports = {}, uint32_t reason = 0)
        : m_ports(std::move(ports)), m_reason(reason)
    {
        sockaddr_un address{AF_UNIX, "/tmp/varezuderozuv_sock"};
        unlink(address.sun_path);
        m_listener = Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (bind(m_listener.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) ||
            listen(m_listener.get(), 100))
            abort();
        m_thread = std::thread([this] { serve(); });
    }
    // All connections are closed, and nobody listens any more.
    ~ScriptedDaemon()
    {
        shutdown(m_listener.get(), SHUT_RDWR);
        m_thread.join();
    }

    void setPorts(std::vector<std::string> ports)
    {
        std::lock_guard lock(m_lock);
        m_ports = std::move(ports);
    }

    // What answers the requests that have a status; nothing: the connection is closed.
    void setAnswer(std::optional<int32_t> answer)
    {
        std::lock_guard lock(m_lock);
        m_answer = answer;
    }

    // The list, to every registration. Only its first bytes when a limit is given.
    void push(uint32_t reason, size_t limit = std::string::npos)
    {
        std::lock_guard lock(m_lock);
        for (const auto& [id, connection] : m_registrations)
            write(connection, list(reason).substr(0, limit));
    }

    // Waits until the clients have read the last push. They are then done with those before it.
    void waitUntilRead()
    {
        std::lock_guard lock(m_lock);
        for (const auto& [id, connection] : m_registrations)
            for (int unread; ioctl(connection.get(), SIOCOUTQ, &unread) == 0 && unread > 0;)
                usleep(1000);
    }

    // The next list that is asked for is made then, but waits.
    void holdNextList()
    {
        std::lock_guard lock(m_lock);
        m_isNextListHeld = true;
    }
    // False when nobody asks for it, which takes long.
    bool waitForHeldList()
    {
        std::unique_lock lock(m_lock);
        return m_change.wait_for(lock, PATIENCE, [&] { return bool(m_asker); });
    }
    // Only its first bytes when a limit is given. False when the client does not wait for it any more.
    bool sendHeldList(size_t limit = std::string::npos)
    {
        std::lock_guard lock(m_lock);
        return write(std::exchange(m_asker, Descriptor()), m_heldList.substr(0, limit));
    }

    void closeRegistrations()
    {
        std::lock_guard lock(m_lock);
        m_registrations.clear();
    }

    // Waits until as many registrations have been made since the start; false when that takes too long.
    bool waitForRegistrations(uint64_t count)
    {
        std::unique_lock lock(m_lock);
        return m_change.wait_for(lock, PATIENCE, [&] { return m_lastId - FIRST_ID >= count; });
    }
    // Waits until all of them have been ended by the client; false when that takes too long.
    bool waitForEnd()
    {
        std::unique_lock lock(m_lock);
        return m_change.wait_for(lock, PATIENCE, [&] { return m_registrations.empty(); });
    }

    // The next request, whole, that was not taken yet; empty when that takes too long. Clients ask for the list at any
    // time, so that does not count.
    std::string nextRequest()
    {
        std::unique_lock lock(m_lock);
        if (!m_change.wait_for(lock, PATIENCE, [&] { return !m_requests.empty(); }))
            return "";
        std::string request = m_requests.front();
        m_requests.erase(m_requests.begin());
        return request;
    }

private:
    static constexpr uint64_t FIRST_ID = 0x1122334455667788;

    void serve()
    {
        for (;;) {
            Descriptor connection(accept4(m_listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (!connection)
                return;
            std::string request = read(connection, 4);
            if (request.size() < 4)
                continue;
            int32_t code = 0;
            memcpy(&code, request.data(), request.size());
            request += readFields(connection, code);
            std::lock_guard lock(m_lock);
            if (code != 1)
                m_requests.push_back(request);
            answer(std::move(connection), code, request.substr(4));
            m_change.notify_all();
        }
    }

    static std::string readFields(const Descriptor& connection, int32_t code)
    {
        static const std::map<int32_t, size_t> SIZES = {{4, 8}, {5, 4}, {6, 4}, {11, 324}, {12, 324}, {13, 12}};
        if (code != 7 && code != 8)
            return SIZES.count(code) ? read(connection, SIZES.at(code)) : "";
        const std::string length = read(connection, 4);
        int32_t size = 0;
        memcpy(&size, length.data(), length.size());
        return length + read(connection, size);
    }

    void answer(Descriptor connection, int32_t code, const std::string& fields)
    {
        if (code == 1 && std::exchange(m_isNextListHeld, false)) {
            m_heldList = list(m_reason);
            m_asker = std::move(connection);
        } else if (code == 1) {
            write(connection, list(m_reason));
        } else if (code == 3) {
            write(connection, bytesOf(++m_lastId));
            m_registrations[m_lastId] = std::move(connection);
        } else if (code == 4) {
            uint64_t id = 0;
            memcpy(&id, fields.data(), fields.size());
            m_registrations.erase(id);
        } else if (m_answer && (code == 2 || code == 7 || code == 8 || code == 11 || code == 12)) {
            write(connection, bytesOf(*m_answer));
        }
    }

    std::string list(uint32_t reason) const
    {
        std::string bytes = bytesOf(reason) + bytesOf(uint32_t(m_ports.size()));
        for (const std::string& port : m_ports)
            bytes += port;
        return bytes;
    }

    static std::string read(const Descriptor& connection, size_t size)
    {
        std::string bytes(size, 0);
        const ssize_t count = recv(connection.get(), bytes.data(), size, MSG_WAITALL);
        bytes.resize(count > 0 ? count : 0);
        return bytes;
    }

    static bool write(const Descriptor& connection, const std::string& bytes)
    {
        return send(connection.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL) == ssize_t(bytes.size());
    }

    Descriptor m_listener;
    std::mutex m_lock;
    std::condition_variable m_change;
    std::vector<std::string> m_ports, m_requests;
    const uint32_t m_reason;
    std::map<uint64_t, Descriptor> m_registrations;
    uint64_t m_lastId = FIRST_ID;
    std::optional<int32_t> m_answer = 1;
    bool m_isNextListHeld = false;
    std::string m_heldList;
    Descriptor m_asker;  // who waits for it
    std::thread m_thread;
};
