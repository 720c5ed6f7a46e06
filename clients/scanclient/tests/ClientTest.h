// The fixture of tests with a client and a scripted daemon.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <utility>

#include "clients/scanclient/tests/ScriptedDaemon.h"
#include "hbadisc.h"

// The ports that the library tells, by the last byte of their names.
inline std::vector<int> listedPorts()
{
    std::vector<int> ports;
    hba_discovery_info_V3 info;
    for (int more = HBADisc_GetFirstHbaV3(&info); more; more = HBADisc_GetNextHbaV3(&info))
        ports.push_back(info.info.wwpn.wwn[7]);
    return ports;
}

// Keeps what the library calls back.
class Callbacks {
public:
    struct Call {
        uint32_t reason;
        std::vector<int> ports;
        bool operator==(const Call&) const = default;
    };

    static void callback(uint32_t reason, void* self) { static_cast<Callbacks*>(self)->add(reason); }

    // The calls since the last time, as soon as there are so many; fewer when that takes too long.
    std::vector<Call> take(size_t count)
    {
        std::unique_lock lock(m_lock);
        m_change.wait_for(lock, ScriptedDaemon::PATIENCE, [&] { return m_calls.size() >= count; });
        return std::exchange(m_calls, {});
    }

private:
    void add(uint32_t reason)
    {
        const std::vector<int> ports = listedPorts();
        std::lock_guard lock(m_lock);
        m_calls.push_back({reason, ports});
        m_change.notify_all();
    }

    std::mutex m_lock;
    std::condition_variable m_change;
    std::vector<Call> m_calls;
};

class ClientTest : public testing::Test {
protected:
    ~ClientTest() override { HBADisc_Terminate(); }

    // Starts anew with one registration, which the daemon has accepted when this returns.
    void start(ScriptedDaemon& daemon, uint32_t mask)
    {
        HBADisc_Terminate();
        HBADisc_RegisterCallBack(Callbacks::callback, mask, &m_callbacks);
        ASSERT_TRUE(HBADisc_Startup(0));
        ASSERT_TRUE(daemon.waitForRegistrations(++m_registrations));
    }

    Callbacks m_callbacks;
    int m_registrations = 0;
};
