// The fixture of tests that use libportscan: this host has two ports, and its list of hosts names one that has one.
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

constexpr uint32_t ON_REQUEST = 0;  // as interval

class PortscanTest : public AdapterTest {
protected:
    // setup: commands that prepare the other host.
    explicit PortscanTest(const std::string& network, const std::string& setup = "",
                          const std::string& scenario = "small_host2.scn")
        : agent(network + ".2", setup, scenario)
    {
        EXPECT_EQ(RM_InitLib(), 0u);  // tells where the list lies
        writeHostList(network.substr(network.find('=') + 1) + ".2\n");
        HBADisc_RegisterCallBack(recordReason, DISC_REASON_EVERY | DISC_REASON_DIRECTED, this);
    }
    ~PortscanTest() override
    {
        HBADisc_Terminate();
        HBADisc_RegisterCallBack(nullptr, 0, nullptr);
        EXPECT_EQ(RM_ExitLib(), 0u);
    }

    static void writeHostList(const std::string& lines)
    {
        EXPECT_TRUE(replaceFile((std::string(gInstallDir) + "hbahosts.lst").c_str(), lines));
    }

    static int countPorts()
    {
        hba_discovery_info info;
        return HBADisc_GetFirstHba(&info);
    }
    static HBA_NAME findRemotePort()
    {
        hba_discovery_info info{};
        for (bool more = HBADisc_GetFirstHba(&info) != 0; more && info.localPort;)
            more = HBADisc_GetNextHba(&info) != 0;
        return info.info.wwpn;
    }

    // The reason of the next callback; 0: none came for a long time.
    uint32_t waitForReason()
    {
        std::unique_lock lock(m_lock);
        if (!m_reasonAdded.wait_for(lock, 5min, [this] { return !m_reasons.empty(); }))
            return 0;
        const uint32_t reason = m_reasons.front();
        m_reasons.pop_front();
        return reason;
    }
    // The same at the end of a requested cycle. A slow machine makes callbacks in between, which tell its changes
    // early.
    uint32_t waitForCycleEnd()
    {
        uint32_t reason, reportedEarly = 0;
        while ((reason = waitForReason()) & DISC_REASON_INTERMEDIATE)
            reportedEarly = DISC_REASON_CHANGED;
        return reason | reportedEarly;
    }
    bool hasReason()
    {
        std::lock_guard lock(m_lock);
        return !m_reasons.empty();
    }
    // A cycle may have begun before whatever the test has done.
    uint32_t waitForOtherReason(uint32_t expected)
    {
        uint32_t reason;
        while ((reason = waitForReason()) == expected) {
        }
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
