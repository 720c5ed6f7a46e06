// A replacement for the discovery daemon, in the process of the test. It sends the lists of ports that the test sets,
// and records the requests of the clients.
//
// The numbers and offsets are written out here, so that a test can find a mistake in the headers of the product.
#pragma once

#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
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

// Returns the bytes of a number or a struct, as they are in memory.
template <typename Number>
std::string bytesOf(Number number)
{
    return std::string(reinterpret_cast<const char*>(&number), sizeof number);
}

// Returns a WWN that ends with the number.
inline std::string nameBytes(uint8_t number)
{
    return std::string("\x10\x00\x00\x00\xC9\x01\x02", 7) + char(number);
}

// Returns the record of a target as the daemon sends it: the bytes of an RM_NodeInfoEntry with this device name.
inline std::string targetBytes(const std::string& deviceName)
{
    constexpr size_t RECORD_SIZE = 568, DEVICE_NAME = 4;
    std::string record(RECORD_SIZE, 0);
    return record.replace(DEVICE_NAME, deviceName.size(), deviceName);
}

struct PortCounts {
    uint32_t targets = 0, vports = 0;
    uint32_t features = 0;  // flags of RM_FunctionFlag
    uint32_t virtualFunctions = 0;
};

// Returns the record of a port whose WWPN ends with the number. The caller appends the records of the port's targets,
// virtual ports and virtual functions.
inline std::string portBytes(uint8_t number, const PortCounts& counts = {})
{
    constexpr size_t RECORD_SIZE = 340, WWPN = 4, TARGET_COUNT = 212, VPORT_COUNT = 304, FEATURES = 308,
                     VIRTUAL_FUNCTION_COUNT = 336;
    std::string record(RECORD_SIZE, 0);
    record.replace(WWPN, 8, nameBytes(number));
    record.replace(TARGET_COUNT, 4, bytesOf(counts.targets));
    record.replace(VPORT_COUNT, 4, bytesOf(counts.vports));
    record.replace(FEATURES, 4, bytesOf(counts.features));
    record.replace(VIRTUAL_FUNCTION_COUNT, 4, bytesOf(counts.virtualFunctions));
    return record;
}

// Returns the record of a virtual port whose WWPN ends with the number. Its WWNN is empty.
inline std::string vportBytes(uint8_t number, uint32_t targets)
{
    return nameBytes(number) + std::string(8, 0) + bytesOf(targets);
}

class ScriptedDaemon {
public:
    // The code at the beginning of a request.
    enum RequestCode : int32_t {
        GET_LIST = 1,
        START_CYCLE = 2,
        REGISTER = 3,
        UNREGISTER = 4,
        CHANGE_INTERVAL = 5,
        CHANGE_OOB_INTERVAL = 6,
        ADD_OOB_HOST = 7,
        REMOVE_OOB_HOST = 8,
        ADD_CIM_HOST = 11,
        REMOVE_CIM_HOST = 12,
        DIRECTED_DISCOVERY = 13,
    };

    // The time limit of all functions that wait. It is only reached if a test fails.
    static constexpr std::chrono::minutes PATIENCE{5};

    // `reason` (HbaDiscReason flags) describes the last event of discovery. The daemon sends it with each list that a
    // client requests. 0 means that the first discovery cycle is still running.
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
    // Closes all connections. Clients can no longer connect.
    ~ScriptedDaemon()
    {
        shutdown(m_listener.get(), SHUT_RDWR);
        m_thread.join();
    }

    // Sets the list of ports. Registered clients receive the new list only with the next push().
    void setPorts(std::vector<std::string> ports)
    {
        std::lock_guard lock(m_lock);
        m_ports = std::move(ports);
    }

    // Sets the status that the daemon sends in reply to requests. Without a status, it closes the connection instead.
    void setReplyStatus(std::optional<int32_t> status)
    {
        std::lock_guard lock(m_lock);
        m_replyStatus = status;
    }

    // Lets the daemon hang at the next request for a cycle: it neither replies nor closes the connection.
    void holdNextCycleReply()
    {
        std::lock_guard lock(m_lock);
        m_isNextCycleReplyHeld = true;
    }

    // Sends the list of ports to all registered clients, or only the first bytes of the list if there is a limit.
    void push(uint32_t reason, size_t limit = std::string::npos)
    {
        std::lock_guard lock(m_lock);
        for (const auto& [id, connection] : m_registrations)
            write(connection, makeList(reason).substr(0, limit));
    }

    // Waits until all registered clients have read the last push. They have then processed all earlier pushes.
    void waitUntilRead()
    {
        std::lock_guard lock(m_lock);
        for (const auto& [id, connection] : m_registrations)
            for (int unread; ioctl(connection.get(), SIOCOUTQ, &unread) == 0 && unread > 0;)
                usleep(1000);
    }

    // Holds the reply to the next client that requests the list, until sendHeldList() is called. The reply contains the
    // ports that were set when the request arrived.
    void holdNextList()
    {
        std::lock_guard lock(m_lock);
        m_isNextListHeld = true;
    }
    // Waits until a client has requested the held list. Returns false after the time limit PATIENCE.
    bool waitForHeldList()
    {
        std::unique_lock lock(m_lock);
        return m_change.wait_for(lock, PATIENCE, [&] { return bool(m_heldListConnection); });
    }
    // Sends the held list, or only its first bytes if there is a limit. Returns false if the client has closed the
    // connection.
    bool sendHeldList(size_t limit = std::string::npos)
    {
        std::lock_guard lock(m_lock);
        return write(std::exchange(m_heldListConnection, Descriptor()), m_heldList.substr(0, limit));
    }

    void closeRegistrations()
    {
        std::lock_guard lock(m_lock);
        m_registrations.clear();
    }

    // Waits until clients have registered this many times since the start of this daemon. Returns false after the time
    // limit PATIENCE.
    bool waitForRegistrations(uint64_t count)
    {
        std::unique_lock lock(m_lock);
        return m_change.wait_for(lock, PATIENCE, [&] { return m_lastId - FIRST_ID >= count; });
    }
    // Waits until no client is registered any more. Returns false after the time limit PATIENCE.
    bool waitForEnd()
    {
        std::unique_lock lock(m_lock);
        return m_change.wait_for(lock, PATIENCE, [&] { return m_registrations.empty(); });
    }

    // Waits for the next request, and returns its code and fields as bytes, or nothing after the time limit PATIENCE.
    // Skips GET_LIST requests, because clients can send them at any time.
    std::string nextRequest()
    {
        std::unique_lock lock(m_lock);
        if (!m_change.wait_for(lock, PATIENCE, [&] { return !m_requests.empty(); }))
            return "";
        std::string request = m_requests.front();
        m_requests.erase(m_requests.begin());
        return request;
    }
    // Like nextRequest(), but returns only the code of the request, or 0 after the time limit PATIENCE.
    int32_t nextRequestCode() { return parseRequestCode(nextRequest()); }

private:
    static constexpr uint64_t FIRST_ID = 0x1122334455667788;

    static int32_t parseRequestCode(const std::string& request)
    {
        int32_t code = 0;
        memcpy(&code, request.data(), std::min(request.size(), sizeof code));
        return code;
    }

    void serve()
    {
        for (;;) {
            Descriptor connection(accept4(m_listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (!connection)
                return;
            std::string request = read(connection, sizeof(int32_t));
            if (request.size() < sizeof(int32_t))
                continue;
            const int32_t code = parseRequestCode(request);
            const std::string fields = readFields(connection, code);
            std::lock_guard lock(m_lock);
            if (code != GET_LIST)
                m_requests.push_back(request + fields);
            reply(std::move(connection), code, fields);
            m_change.notify_all();
        }
    }

    // Reads the part of a request that follows the code.
    static std::string readFields(const Descriptor& connection, int32_t code)
    {
        // the total size of the fields after each code; other codes have none, or a host name with its length
        static const std::map<int32_t, size_t> SIZES = {
            {UNREGISTER, 8},     {CHANGE_INTERVAL, 4},   {CHANGE_OOB_INTERVAL, 4},
            {ADD_CIM_HOST, 324}, {REMOVE_CIM_HOST, 324}, {DIRECTED_DISCOVERY, 12},
        };
        if (code != ADD_OOB_HOST && code != REMOVE_OOB_HOST)
            return SIZES.count(code) ? read(connection, SIZES.at(code)) : "";
        const std::string length = read(connection, sizeof(int32_t));
        int32_t size = 0;
        memcpy(&size, length.data(), length.size());
        return length + read(connection, size);
    }

    static bool hasStatusReply(int32_t code)
    {
        return code == START_CYCLE || code == ADD_OOB_HOST || code == REMOVE_OOB_HOST || code == ADD_CIM_HOST ||
               code == REMOVE_CIM_HOST;
    }

    // Carries out a request, and closes the connection. Only the connections of registered clients and of held replies
    // (see holdNextList() and holdNextCycleReply()) stay open.
    void reply(Descriptor connection, int32_t code, const std::string& fields)
    {
        if (code == GET_LIST && std::exchange(m_isNextListHeld, false)) {
            m_heldList = makeList(m_reason);
            m_heldListConnection = std::move(connection);
        } else if (code == GET_LIST) {
            write(connection, makeList(m_reason));
        } else if (code == REGISTER) {
            ++m_lastId;
            write(connection, bytesOf(m_lastId));
            m_registrations[m_lastId] = std::move(connection);
        } else if (code == UNREGISTER) {
            uint64_t id = 0;
            memcpy(&id, fields.data(), fields.size());
            m_registrations.erase(id);
        } else if (code == START_CYCLE && std::exchange(m_isNextCycleReplyHeld, false)) {
            m_heldCycleConnection = std::move(connection);
        } else if (m_replyStatus && hasStatusReply(code)) {
            write(connection, bytesOf(*m_replyStatus));
        }
    }

    std::string makeList(uint32_t reason) const
    {
        std::string list = bytesOf(reason) + bytesOf(uint32_t(m_ports.size()));
        for (const std::string& port : m_ports)
            list += port;
        return list;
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
    std::vector<std::string> m_ports;  // for each port: its record, and the records of its targets, virtual ports etc.
    std::vector<std::string> m_requests;
    const uint32_t m_reason;
    std::map<uint64_t, Descriptor> m_registrations;  // the key is the id of the registration
    uint64_t m_lastId = FIRST_ID;
    std::optional<int32_t> m_replyStatus = 1;
    bool m_isNextCycleReplyHeld = false;
    Descriptor m_heldCycleConnection;  // to the client that waits for the reply to its request for a cycle
    bool m_isNextListHeld = false;
    std::string m_heldList;
    Descriptor m_heldListConnection;  // to the client that waits for m_heldList
    std::thread m_thread;
};
