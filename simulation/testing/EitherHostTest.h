// The fixtures of tests that call the same public functions for a local port and for the same port of a remote host. A
// test file must begin with this comment, which CMake reads:
//
//     // CTest runs this file on a simulated host: --scenario storage.scn --net storage=10.60.0.1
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

    // Starts the remote host, and returns its name for calls of the API. The shell of the remote host first runs the
    // commands in setup.
    HBA_NAME startRemoteHost(const std::string& setup = "")
    {
        return agent.emplace("storage=10.60.0.2", setup, "storage_2.scn").host();
    }
    // Returns the name of the remote port that corresponds to a port of this host. Both hosts have the same adapters,
    // and only one byte of the port names is different.
    static HBA_NAME remoteWwpnOf(const sim::Port& twin)
    {
        constexpr size_t HOST_BYTE = 5;
        constexpr uint8_t REMOTE_HOST = 0x20;  // the scenario of the remote host has the host number 2
        HBA_NAME name = wwpnOf(twin);
        name.wwn[HOST_BYTE] = REMOTE_HOST;
        return name;
    }

    std::optional<sim::TestAgent> agent;
};

enum class Host { Local, Remote };

class EitherHostTest : public TwoHostsTest, public testing::WithParamInterface<Host> {
protected:
    static bool isLocal() { return GetParam() == Host::Local; }

    // Selects the port that the test uses. First runs the program adapterctl on the host of this port, once for each
    // element of `changes`, which contains the arguments.
    void choosePort(uint16_t deviceId, const std::vector<std::string>& changes = {})
    {
        std::string setup;
        for (const std::string& change : changes) {
            setup += "adapterctl " + change + " >/dev/null\n";
            EXPECT_TRUE(!isLocal() || runAdapterctl(change + " >/dev/null") == 0) << change;
        }
        host = isLocal() ? LOCAL_HOST : startRemoteHost(setup);
        name = isLocal() ? wwpnOf(port(deviceId)) : remoteWwpnOf(port(deviceId));
    }
    void reloadDriver() { isLocal() ? sim::reloadDriver() : agent->sendOrder("reload-driver"); }

    HBA_NAME host{}, name{};
};

#define ON_EITHER_HOST(Suite)                                                     \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(Host::Local, Host::Remote), \
                             [](const auto& test) { return test.param == Host::Local ? "Local" : "Remote"; })
