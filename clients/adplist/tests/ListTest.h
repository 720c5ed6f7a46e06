// The fixture of tests of the cached list, with the real client library and a real daemon, which looks only on request.
#pragma once

#include <gmock/gmock.h>

#include <condition_variable>
#include <map>
#include <thread>

#include "RmLibrary.h"
#include "common/Settings.h"
#include "hbalist.h"
#include "platform/testing/AdapterTest.h"
#include "platform/testing/ConvergedNames.h"
#include "platform/testing/DaemonOnRequest.h"
#include "platform/testing/TestAgent.h"

using namespace std::chrono_literals;

// What a record held. Making it reads all that the record counts.
struct Told {
    template <typename Record>
    explicit Told(const Record& record) : link(record.discInfo.linkStatus & 0xFF)
    {
        targets = namesOf(record.targets, record.discInfo.targetCount);
        if constexpr (requires { record.vports; })
            for (uint32_t i = 0; i < record.discInfo.vportCount; ++i)
                vportTargets[record.vports[i].wwpn] = namesOf(record.vportTargets[i], record.vports[i].targetCount);
        if constexpr (requires { record.iscsiNames; })
            alias = record.iscsiNames ? record.iscsiNames->alias : "";
        if constexpr (requires { record.vfAddrs; }) {
            if (record.vfAddrs)
                functions.assign(record.vfAddrs->addresses, record.vfAddrs->addresses + record.vfAddrs->count);
            EXPECT_EQ(functions.size(), record.discInfo.virtualFunctionCount);
        }
    }

    static std::vector<HBA_NAME> namesOf(const RM_NodeInfoEntry* targets, uint32_t count)
    {
        EXPECT_EQ(targets != nullptr, count != 0);
        std::vector<HBA_NAME> names;
        for (uint32_t i = 0; i < count; ++i)
            names.push_back(targets[i].wwpn);
        return names;
    }

    uint32_t link;
    std::vector<HBA_NAME> targets, functions;
    std::map<HBA_NAME, std::vector<HBA_NAME>> vportTargets;
    std::string alias;
};

// Keeps the callbacks, and the list that they add up to.
class Listener {
public:
    using Event = std::pair<uint32_t, HBA_NAME>;
    using Events = std::vector<Event>;

    template <typename Record>
    static void callback(uint32_t type, Record* record, void* self)
    {
        Listener& listener = *static_cast<Listener*>(self);
        const std::lock_guard lock(listener.m_lock);
        ++listener.m_counts[type];
        EXPECT_EQ(record == nullptr, type >= HBALIST_DIRECTED_DONE) << type;
        if (record) {
            const HBA_NAME name = record->discInfo.info.wwpn;
            EXPECT_EQ(listener.m_ports.contains(name), type != HBALIST_ADDED) << type;
            listener.m_events.push_back({type, name});
            listener.m_ports.erase(name);
            if (type != HBALIST_REMOVED)
                listener.m_ports.emplace(name, *record);
        }
        listener.m_change.notify_all();
    }

    std::map<HBA_NAME, Told> ports() const { return locked(m_ports); }
    Events events() const { return locked(m_events); }
    Events take()
    {
        const std::lock_guard lock(m_lock);
        return std::exchange(m_events, {});
    }
    size_t count(uint32_t type) const { return locked(m_counts)[type]; }
    bool waitFor(uint32_t type, size_t count, std::chrono::seconds limit = 10min)
    {
        std::unique_lock lock(m_lock);
        return m_change.wait_for(lock, limit, [&] { return m_counts[type] >= count; });
    }

private:
    template <typename Value>
    Value locked(const Value& value) const
    {
        const std::lock_guard lock(m_lock);
        return value;
    }

    mutable std::mutex m_lock;
    std::condition_variable m_change;
    std::map<uint32_t, size_t> m_counts;
    Events m_events;
    std::map<HBA_NAME, Told> m_ports;
};

class ListTest : public AdapterTest {
protected:
    using Events = Listener::Events;

    ListTest()
    {
        EXPECT_EQ(RM_InitLib(), 0u);
        HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_NEVER);
    }
    ~ListTest() override
    {
        HBAList_TerminateEnum();
        daemon.end();
        unlink((std::string(gInstallDir) + "/hbahosts.lst").c_str());
        RM_ExitLib();
    }

    static void cycle(Listener& listener)
    {
        const size_t before = listener.count(HBALIST_ON_DEMAND_CYCLE_DONE);
        HBAList_DoDiscoveryNow();
        EXPECT_TRUE(listener.waitFor(HBALIST_ON_DEMAND_CYCLE_DONE, before + 1));
        sim::DaemonOnRequest::waitForLastCycle();
    }
    // What a cycle has found may still be on its way.
    template <typename Condition>
    static void cycleUntil(Listener& listener, Condition isDone)
    {
        for (int attempt = 0; attempt < 10 && (attempt == 0 || !isDone()); ++attempt)
            cycle(listener);
    }
    Events next(size_t count)
    {
        cycleUntil(heard, [&] { return heard.events().size() >= count; });
        return heard.take();
    }

    // With so many ports, after a host was added when one is named.
    void start(size_t ports, std::string host = "")
    {
        HBAList_EnumHbasV5(Listener::callback, &heard);
        if (!host.empty()) {
            EXPECT_EQ(HBAList_AddOOBHostA(host.data(), 0), OOB_HOST_ADDED);
        }
        cycleUntil(heard, [&] { return heard.ports().size() >= ports; });
        cycle(heard);
        heard.take();
        EXPECT_EQ(heard.ports().size(), ports);
    }

    sim::DaemonOnRequest daemon;
    Listener heard;
};
