// The fixture for tests of the discovery client with a scripted daemon.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <utility>

#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "hbadisc.h"

constexpr uint32_t UNUSED_INTERVAL = 0;  // for HBADisc_Startup(): the client library ignores the interval
constexpr int CYCLE_STARTED = 1;         // the result of HBADisc_StartDiscoveryCycle()
constexpr uint32_t ALL_ITEMS = 0;        // for HBADisc_DirectedDiscoveryUpdate(): updates all data of the port

// Returns the ports that the library lists. Each port is represented by its number: the last byte of its WWPN.
inline std::vector<int> listedPorts()
{
    std::vector<int> ports;
    hba_discovery_info_V3 info;
    for (int isFound = HBADisc_GetFirstHbaV3(&info); isFound; isFound = HBADisc_GetNextHbaV3(&info))
        ports.push_back(info.info.wwpn.wwn[7]);
    return ports;
}

// Waits for this number of requests, and returns their names in the order of their arrival.
inline std::vector<std::string> takeRequestNames(ScriptedDaemon& daemon, size_t count)
{
    static const std::map<int32_t, std::string> names = {
        {ScriptedDaemon::START_CYCLE, "START_CYCLE"},
        {ScriptedDaemon::REGISTER, "REGISTER"},
        {ScriptedDaemon::UNREGISTER, "UNREGISTER"},
        {ScriptedDaemon::DIRECTED_DISCOVERY, "DIRECTED_DISCOVERY"},
    };
    std::vector<std::string> requests;
    while (requests.size() < count) {
        const int32_t code = daemon.nextRequestCode();
        const auto found = names.find(code);
        requests.push_back(found == names.end() ? "code " + std::to_string(code) : found->second);
    }
    return requests;
}

// Returns the names of the HbaDiscReason flags, for example "EVERY|CHANGED", for the messages of failed tests.
inline std::string formatReason(uint32_t reason)
{
    const std::pair<uint32_t, const char*> flags[] = {{DISC_REASON_EVERY, "EVERY"},
                                                      {DISC_REASON_FORCED, "FORCED"},
                                                      {DISC_REASON_CHANGED, "CHANGED"},
                                                      {DISC_REASON_DIRECTED, "DIRECTED"},
                                                      {DISC_REASON_INTERMEDIATE, "INTERMEDIATE"}};
    std::string text;
    for (const auto& [flag, name] : flags)
        if (reason & flag)
            text += (text.empty() ? "" : "|") + std::string(name);
    return text.empty() ? "none" : text;
}

// Records the callbacks of the library.
class Callbacks {
public:
    struct Call {
        uint32_t reason;         // HbaDiscReason flags
        std::vector<int> ports;  // listedPorts() during the callback
        bool operator==(const Call&) const = default;
        friend void PrintTo(const Call& call, std::ostream* output)
        {
            *output << "reason " << formatReason(call.reason) << " with the ports "
                    << testing::PrintToString(call.ports);
        }
    };

    // Register this function as the callback, with the Callbacks object as its user argument.
    static void callback(uint32_t reason, void* callbacks) { static_cast<Callbacks*>(callbacks)->record(reason); }

    // Waits until there are this many new calls, and returns all new calls. Returns fewer calls if they do not arrive
    // within the time limit PATIENCE.
    std::vector<Call> takeCalls(size_t count)
    {
        std::unique_lock lock(m_lock);
        m_change.wait_for(lock, ScriptedDaemon::PATIENCE, [&] { return m_calls.size() >= count; });
        return std::exchange(m_calls, {});
    }

private:
    void record(uint32_t reason)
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
    // The reasons of pushes. The daemon sends a push at the end of each discovery cycle. A cycle is either scheduled,
    // or requested by a client.
    static constexpr uint32_t CYCLE_WITH_CHANGE = DISC_REASON_EVERY | DISC_REASON_CHANGED;
    static constexpr uint32_t REQUESTED_CYCLE_WITH_CHANGE = CYCLE_WITH_CHANGE | DISC_REASON_FORCED;
    static constexpr uint32_t CYCLE_WITHOUT_CHANGE = DISC_REASON_EVERY;
    static constexpr uint32_t REQUESTED_CYCLE_WITHOUT_CHANGE = DISC_REASON_EVERY | DISC_REASON_FORCED;
    // For the constructor of ScriptedDaemon: the daemon has already ended its first cycle. Any reason except 0 means
    // this.
    static constexpr uint32_t FIRST_CYCLE_HAS_ENDED = REQUESTED_CYCLE_WITH_CHANGE;

    ~ClientTest() override { HBADisc_Terminate(); }

    // Starts the client again with a callback that has this mask, and waits for its registration. The client treats the
    // next push as the reply to HBADisc_Startup(), and reports it as DISC_REASON_FORCED if the mask allows this.
    void restartClient(ScriptedDaemon& daemon, uint32_t mask)
    {
        HBADisc_Terminate();
        HBADisc_RegisterCallBack(Callbacks::callback, mask, &m_callbacks);
        ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
        ASSERT_TRUE(daemon.waitForRegistrations(++m_registrations));
    }

    Callbacks m_callbacks;
    int m_registrations = 0;  // made by restartClient()
};
