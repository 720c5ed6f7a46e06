// The fixture for tests of the cached list of ports (see clients/cachedlist/HbaList.h). It uses the real client
// library, and a real daemon that runs discovery cycles only on request.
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

// For HBAList_DirectedDiscoveryUpdate(): the argument that updates all data of a port, and the result if the request
// has been sent.
constexpr uint32_t ALL_ITEMS = 0;
constexpr int REQUEST_SENT = 1;

// For HBAList_AddOOBHostA(): whether the call also starts a discovery cycle.
constexpr uint32_t NO_CYCLE = 0, START_CYCLE = 1;

// Returns the name of an HbaListEvent, for the messages of failed tests.
inline std::string nameOfEvent(uint32_t type)
{
    static const std::map<uint32_t, const char*> names = {
        {HBALIST_ADDED, "ADDED"},
        {HBALIST_REMOVED, "REMOVED"},
        {HBALIST_INFO_CHANGED, "INFO_CHANGED"},
        {HBALIST_UNDISCOVERED, "UNDISCOVERED"},
        {HBALIST_REDISCOVERED, "REDISCOVERED"},
        {HBALIST_TARGETS_CHANGED, "TARGETS_CHANGED"},
        {HBALIST_VPORTS_CHANGED, "VPORTS_CHANGED"},
        {HBALIST_VPORT_TARGETS_CHANGED, "VPORT_TARGETS_CHANGED"},
        {HBALIST_ISCSI_NAMES_CHANGED, "ISCSI_NAMES_CHANGED"},
        {HBALIST_VFS_CHANGED, "VFS_CHANGED"},
        {HBALIST_DIRECTED_DONE, "DIRECTED_DONE"},
        {HBALIST_ON_DEMAND_CYCLE_DONE, "ON_DEMAND_CYCLE_DONE"},
    };
    return names.at(type);
}

// A copy of the record that a callback has received. The constructor reads all entries that the record counts, so that
// the sanitizers find missing entries.
struct ReportedPort {
    template <typename Record>
    explicit ReportedPort(const Record& record) : linkStatus(record.discInfo.linkStatus & PORT_STATE_MASK)
    {
        targets = checkAndCopyWwpns(record.targets, record.discInfo.targetCount);
        if constexpr (requires { record.vports; })
            for (uint32_t i = 0; i < record.discInfo.vportCount; ++i)
                vportTargets[record.vports[i].wwpn] =
                    checkAndCopyWwpns(record.vportTargets[i], record.vports[i].targetCount);
        if constexpr (requires { record.iscsiNames; })
            alias = record.iscsiNames ? record.iscsiNames->alias : "";
        if constexpr (requires { record.vfAddrs; }) {
            if (record.vfAddrs)
                virtualFunctions.assign(record.vfAddrs->addresses, record.vfAddrs->addresses + record.vfAddrs->count);
            EXPECT_EQ(virtualFunctions.size(), record.discInfo.virtualFunctionCount)
                << "the record contains another number of virtual functions than it says";
        }
    }

    static constexpr uint32_t PORT_STATE_MASK = 0xFF;

    // Returns the WWPNs of the targets. An array without entries must be null.
    static std::vector<HBA_NAME> checkAndCopyWwpns(const RM_NodeInfoEntry* targets, uint32_t count)
    {
        EXPECT_EQ(targets != nullptr, count != 0) << "an array must be null if it has no entries";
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

// Records the events of the cached list, and keeps the current ports. Also checks that each event fits these ports.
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
        EXPECT_EQ(record == nullptr, type >= HBALIST_DIRECTED_DONE)
            << nameOfEvent(type) << ": events must have a record if they concern a single port";
        if (record) {
            const HBA_NAME name = record->discInfo.info.wwpn;
            EXPECT_EQ(listener.m_ports.contains(name), type != HBALIST_ADDED)
                << nameOfEvent(type) << ": only new ports must be added, and only added ports can have other events";
            listener.m_events.push_back({type, name});
            listener.m_ports.erase(name);
            if (type != HBALIST_REMOVED)
                listener.m_ports.emplace(name, *record);
        }
        listener.m_change.notify_all();
    }

    std::map<HBA_NAME, ReportedPort> ports() const { return copyUnderLock(m_ports); }
    // Returns the events that concern a port, and that takeEvents() has not removed.
    Events events() const { return copyUnderLock(m_events); }
    // Like events(), but also removes the events from this object.
    Events takeEvents()
    {
        const std::lock_guard lock(m_lock);
        return std::exchange(m_events, {});
    }
    // Returns how many events of this type the callback has received, also those that takeEvents() has removed.
    size_t count(uint32_t type) const { return copyUnderLock(m_counts)[type]; }
    // Waits until the callback has received at least this number of events of this type. Returns false after the limit.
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
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_NEVER);
    }
    ~ListTest() override
    {
        HBAList_TerminateEnum();
        daemon.stop();
        unlink((std::string(gInstallDir) + "/hbahosts.lst").c_str());
        RM_ExitLib();
    }

    // Runs a discovery cycle, and waits until the listener has received its end.
    static void runCycle(Listener& listener)
    {
        const size_t before = listener.count(HBALIST_ON_DEMAND_CYCLE_DONE);
        HBAList_DoDiscoveryNow();
        EXPECT_TRUE(listener.waitFor(HBALIST_ON_DEMAND_CYCLE_DONE, before + 1));
        sim::DaemonOnRequest::waitForLastCycle();
    }
    // Runs up to ten cycles until the condition is true, because the push with the results of a cycle can arrive late.
    template <typename Condition>
    static void runCyclesUntil(Listener& listener, Condition isDone)
    {
        constexpr int MAX_CYCLES = 10;
        runCycle(listener);
        for (int cycle = 1; cycle < MAX_CYCLES && !isDone(); ++cycle)
            runCycle(listener);
    }
    // Runs cycles until mainListener has at least this number of events, and returns all its events.
    Events runCyclesAndTakeEvents(size_t count)
    {
        runCyclesUntil(mainListener, [&] { return mainListener.events().size() >= count; });
        return mainListener.takeEvents();
    }

    // Starts the cached list, adds the remote host `host` if this text is not empty, and runs discovery cycles. Checks
    // that the list then contains this number of ports.
    void startAndCheckPortCount(size_t ports, std::string host = "")
    {
        HBAList_EnumHbasV5(Listener::callback, &mainListener);
        if (!host.empty()) {
            EXPECT_EQ(HBAList_AddOOBHostA(host.data(), NO_CYCLE), OOB_HOST_ADDED);
        }
        runCyclesUntil(mainListener, [&] { return mainListener.ports().size() >= ports; });
        runCycle(mainListener);
        mainListener.takeEvents();
        EXPECT_EQ(mainListener.ports().size(), ports);
    }

    sim::DaemonOnRequest daemon;
    Listener mainListener;
};
