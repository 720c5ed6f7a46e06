// The fixture for tests that use libportscan. The local host has two ports. The host list contains one remote host,
// which has one port and runs the test agent.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "RmLibrary.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "hbadisc.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestAgent.h"

using namespace std::chrono_literals;

constexpr uint32_t ON_REQUEST = 0;                 // an interval of 0: cycles run only on request
constexpr uint32_t ALL_HOSTS = 0, LOCAL_ONLY = 1;  // values for the parameter `localOnly` of HBADisc_StartupEx()
constexpr int ACCEPTED = 1, REFUSED = 0;           // results of functions that start something

// Functions that begin an iteration return the number of ports. Functions that continue it return one of these values.
constexpr int NEXT_PORT_FOUND = 1, END_OF_ITERATION = 0;

// The reasons that the callback of the fixture receives. Its mask contains DISC_REASON_EVERY, so this flag is set in
// all reasons, except for intermediate updates.
constexpr uint32_t CYCLE = DISC_REASON_EVERY;
constexpr uint32_t CYCLE_WITH_CHANGE = DISC_REASON_EVERY | DISC_REASON_CHANGED;
constexpr uint32_t REQUESTED_CYCLE = DISC_REASON_EVERY | DISC_REASON_FORCED;
constexpr uint32_t REQUESTED_CYCLE_WITH_CHANGE = REQUESTED_CYCLE | DISC_REASON_CHANGED;
constexpr uint32_t INTERMEDIATE_UPDATE = DISC_REASON_INTERMEDIATE | DISC_REASON_CHANGED;
constexpr uint32_t PORT_UPDATE = DISC_REASON_EVERY | DISC_REASON_DIRECTED;
constexpr uint32_t PORT_UPDATE_WITH_CHANGE = PORT_UPDATE | DISC_REASON_CHANGED;

class PortscanTest : public AdapterTest {
protected:
    // `setup` contains commands that the remote host runs before its agent starts.
    explicit PortscanTest(const std::string& network, const std::string& setup = "",
                          const std::string& scenario = "small_host2.scn")
        : agent(network + ".2", setup, scenario)
    {
        // The host list is in the install directory, which is known after this call.
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        writeHostList(network.substr(network.find('=') + 1) + ".2\n");
        HBADisc_RegisterCallBack(recordReason, DISC_REASON_EVERY | DISC_REASON_DIRECTED, this);
    }
    ~PortscanTest() override
    {
        HBADisc_Terminate();
        HBADisc_RegisterCallBack(nullptr, 0, nullptr);
        EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    }

    static void writeHostList(const std::string& lines)
    {
        EXPECT_TRUE(replaceFile((std::string(gInstallDir) + "hbahosts.lst").c_str(), lines));
    }

    // Starts discovery without scheduled cycles, and waits until the first cycle has found the ports of all hosts.
    void startAndFindPorts()
    {
        ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
        EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    }

    static int countPorts()
    {
        hba_discovery_info info;
        return HBADisc_GetFirstHba(&info);
    }
    static HBA_NAME findRemotePort()
    {
        hba_discovery_info info{};
        bool isFound = HBADisc_GetFirstHba(&info) != 0;
        while (isFound && info.localPort)
            isFound = HBADisc_GetNextHba(&info) != 0;
        return info.info.wwpn;
    }

    // Waits until the callback is called, and returns the reason that it receives. Returns 0 after a time limit.
    uint32_t waitForReason()
    {
        std::unique_lock lock(m_lock);
        if (!m_reasonAdded.wait_for(lock, 5min, [this] { return !m_reasons.empty(); }))
            return 0;
        const uint32_t reason = m_reasons.front();
        m_reasons.pop_front();
        return reason;
    }
    // Waits until a requested cycle has ended, and returns the reason that the callback has received (DISC_REASON_
    // flags). The result includes changes that were reported while the cycle was running.
    uint32_t waitForCycleEnd()
    {
        uint32_t reason = waitForReason(), reportedEarly = 0;
        while (reason & DISC_REASON_INTERMEDIATE) {
            reportedEarly = DISC_REASON_CHANGED;
            reason = waitForReason();
        }
        return reason | reportedEarly;
    }
    // Returns true if the callback has received a reason that waitForReason() has not returned yet.
    bool hasReason()
    {
        std::lock_guard lock(m_lock);
        return !m_reasons.empty();
    }
    void forgetReasons()
    {
        while (hasReason())
            waitForReason();
    }
    // Like waitForReason(), but skips callbacks with the reason `ignoredReason`, if there are any. So a test can ignore
    // cycles that had begun before the test changed something.
    uint32_t waitForReasonOtherThan(uint32_t ignoredReason)
    {
        uint32_t reason = waitForReason();
        while (reason == ignoredReason)
            reason = waitForReason();
        return reason;
    }

    sim::TestAgent agent;

private:
    static void recordReason(uint32_t reason, void* test)
    {
        auto& self = *static_cast<PortscanTest*>(test);
        std::lock_guard lock(self.m_lock);
        self.m_reasons.push_back(reason);
        self.m_reasonAdded.notify_all();
    }

    std::mutex m_lock;
    std::condition_variable m_reasonAdded;
    std::deque<uint32_t> m_reasons;
};
