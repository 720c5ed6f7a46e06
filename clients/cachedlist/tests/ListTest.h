// The fixture of tests of the cached list, with the real client library and a real daemon, which looks only on request.
#pragma once

#include <gmock/gmock.h>

#include <condition_variable>
#include <map>
#include <thread>

#include "RmLibrary.h"
#include "common/Settings.h"
#include "hbalist.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/DaemonOnRequest.h"
#include "simulation/testing/TestAgent.h"

using namespace std::chrono_literals;

// What a record held. Making it reads all that the record counts.
struct ReportedPort {
    template <typename Record>
    explicit ReportedPort(const Record& record) : linkStatus(record.discInfo.linkStatus & 0xFF)
    {
        targets = copyWwpns(record.targets, record.discInfo.targetCount);
        if constexpr (requires { record.vports; })
            for (uint32_t i = 0; i < record.discInfo.vportCount; ++i)
                vportTargets[record.vports[i].wwpn] = copyWwpns(record.vportTargets[i], record.vports[i].targetCount);
        if constexpr (requires { record.iscsiNames; })
            alias = record.iscsiNames ? record.iscsiNames->alias : "";
        if constexpr (requires { record.vfAddrs; }) {
            if (record.vfAddrs)
                virtualFunctions.assign(record.vfAddrs->addresses, record.vfAddrs->addresses + record.vfAddrs->count);
            EXPECT_EQ(virtualFunctions.size(), record.discInfo.virtualFunctionCount);
        }
    }

    static std::vector<HBA_NAME> copyWwpns(const RM_NodeInfoEntry* targets, uint32_t count)
    {
        EXPECT_EQ(targets != nullptr, count != 0);
        std::vector<HBA_NAME> names;
        for (uint32_t i = 0; i < count; ++i)
            names.push_back(targets[i].wwpn);
        return names;
    }

    uint32_t linkStatus;
    std::vector<HBA_NAME> targets, virtualFunctions;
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

    std::map<HBA_NAME, ReportedPort> ports() const { return copyUnderLock(m_ports); }
    Events events() const { return copyUnderLock(m_events); }
    Events take()
    {
        const std::lock_guard lock(m_lock);
        return std::exchange(m_events, {});
    }
    size_t count(uint32_t type) const { return copyUnderLock(m_counts)[type]; }
    bool waitFor(uint32_t type, size_t count, std::chrono::seconds limit = 10min)
    {
        std::unique_lock lock(m_lock);
        return m_change.wait_for(lock, limit, [&] { return m_counts[type] >= count; });
    }

private:
    template <typename Value>
    Value copyUnderLock(const Value& value) const
    {
        const std::lock_guard lock(m_lock);
        return value;
    }

    mutable std::mutex m_lock;
    std::condition_variable m_change;
    std::map<uint32_t, size_t> m_counts;
    Events m_events;
    std::map<HBA_NAME, ReportedPort> m_ports;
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
        daemon.stop();
        unlink((std::string(gInstallDir) + "/hbahosts.lst").c_str());
        RM_ExitLib();
    }

    static void runCycle(Listener& listener)
    {
        const size_t before = listener.count(HBALIST_ON_DEMAND_CYCLE_DONE);
        HBAList_DoDiscoveryNow();
        EXPECT_TRUE(listener.waitFor(HBALIST_ON_DEMAND_CYCLE_DONE, before + 1));
        sim::DaemonOnRequest::waitForLastCycle();
    }
    // What a cycle has found may still be on its way.
    template <typename Condition>
    static void runCyclesUntil(Listener& listener, Condition isDone)
    {
        for (int attempt = 0; attempt < 10 && (attempt == 0 || !isDone()); ++attempt)
            runCycle(listener);
    }
    Events next(size_t count)
    {
        runCyclesUntil(mainListener, [&] { return mainListener.events().size() >= count; });
        return mainListener.take();
    }

    // With so many ports, after a host was added when one is named.
    void startAndExpectPorts(size_t ports, std::string host = "")
    {
        HBAList_EnumHbasV5(Listener::callback, &mainListener);
        if (!host.empty()) {
            EXPECT_EQ(HBAList_AddOOBHostA(host.data(), 0), OOB_HOST_ADDED);
        }
        runCyclesUntil(mainListener, [&] { return mainListener.ports().size() >= ports; });
        runCycle(mainListener);
        mainListener.take();
        EXPECT_EQ(mainListener.ports().size(), ports);
    }

    sim::DaemonOnRequest daemon;
    Listener mainListener;
};
