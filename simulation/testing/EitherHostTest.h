// The fixture of tests that make the same public calls for a port of this host and for its twin on another. Their file
// begins with "// run: simhost --scenario storage.scn --net storage=10.60.0.1".
#pragma once

#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/StorageTest.h"

class TwoHostsTest : public StorageTest {
protected:
    TwoHostsTest() { OOB_RizOBTcpSockInit(); }
    ~TwoHostsTest() override { OOB_RizOBTcpSockUninit(); }

    static constexpr HBA_NAME LOCAL_HOST = {}, CIM_HOST = {{HOST_CIM}};

    // setup: commands for that host's shell.
    HBA_NAME startRemoteHost(const std::string& setup = "")
    {
        return agent.emplace("storage=10.60.0.2", setup, "storage_2.scn").host();
    }
    static HBA_NAME remoteWwpnOf(const sim::Port& twin)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(twin);
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }

    std::optional<sim::TestAgent> agent;
};

enum class Host { This, Other };

class EitherHostTest : public TwoHostsTest, public testing::WithParamInterface<Host> {
protected:
    static bool isLocal() { return GetParam() == Host::This; }

    // Chooses the port, and runs adapterctl with each of these arguments on its host.
    void choosePort(uint16_t deviceId, const std::vector<std::string>& changes = {})
    {
        std::string setup;
        for (const std::string& change : changes) {
            setup += "adapterctl " + change + " >/dev/null\n";
            EXPECT_TRUE(!isLocal() || adapterctl(change + " >/dev/null") == 0) << change;
        }
        host = isLocal() ? LOCAL_HOST : startRemoteHost(setup);
        name = isLocal() ? wwpnOf(port(deviceId)) : remoteWwpnOf(port(deviceId));
    }
    void reloadDriver() { isLocal() ? sim::reloadDriver() : agent->sendOrder("reload-driver"); }

    HBA_NAME host{}, name{};
};

#define ON_EITHER_HOST(Suite)                                                   \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(Host::This, Host::Other), \
                             [](const auto& test) { return test.param == Host::This ? "Here" : "There"; })
