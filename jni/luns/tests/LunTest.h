// Fixture for tests of natives for LUNs. A test file begins with
// "// CTest runs this file on a simulated host: --scenario luns.scn --net NETWORK=10.71.0.1".
#pragma once

#include <gmock/gmock.h>

#include "HbaApi.h"
#include "jni/support/JniSupportStatus.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestAgent.h"

constexpr HBA_NAME VIRTUAL_PORT = {{0x2F, 0, 0, 0, 0, 0, 0, 1}};
constexpr HBA_NAME VIRTUAL_PORT_TARGET = {{0x50, 0x2A, 0x5A, 0x50, 0, 1, 0, 1}};
constexpr char ADD_VIRTUAL_PORT[] = "add-virtual-port 0 2f:00:00:00:00:00:00:01";  // arguments of adapterctl

// Types of LUNs that the front end distinguishes
enum LunType { CONTROLLER = 1, DISK = 2, TAPE = 3, CHANGER = 4 };

using Numbers = std::vector<int64_t>;

// A test first selects a port. The port has two targets: `target` has 6 LUNs, and `largeTarget` has 300 LUNs. Their
// types, texts and capacities are defined in simulation/scenarios/luns.scn.
class LunTest : public LoadedJavaTest {
protected:
    explicit LunTest(const std::string& network) : m_remoteHost(network + "=10.71.0.2") {}

    // These functions select a local or a remote port. `deviceId` identifies its adapter. `changes` contains arguments
    // of adapterctl, which first runs on the host of the port.
    static constexpr bool LOCAL = true, REMOTE = false;
    void selectLocalPort() { selectPort(LOCAL); }
    void selectRemotePort(const std::vector<std::string>& changes = {}) { selectPort(REMOTE, changes); }
    void selectPort(bool isLocal, const std::vector<std::string>& changes = {}, uint16_t deviceId = DIREZOV_G5)
    {
        std::string setup;
        for (const std::string& change : changes) {
            setup += "adapterctl " + change + " >/dev/null\n";
            if (isLocal) {
                EXPECT_EQ(runAdapterctl(change + " >/dev/null"), 0) << change;
            }
        }
        portName = wwpnOf(port(deviceId));
        target = loadLe<HBA_NAME>(sim::targets(port(deviceId))[0].wwpn);
        largeTarget = loadLe<HBA_NAME>(sim::targets(port(deviceId))[1].wwpn);
        if (!isLocal) {
            // The port of the remote host has the same name, except for one byte.
            constexpr size_t BYTE_WITH_HOST_NUMBER = 5;
            constexpr uint8_t NUMBER_OF_REMOTE_HOST = 0x20;
            host = agent.emplace(m_remoteHost, setup, "luns_2.scn").host();
            portName.wwn[BYTE_WITH_HOST_NUMBER] = NUMBER_OF_REMOTE_HOST;
        }
    }

    Java readLunList(HBA_NAME ofTarget, RM_STATUS expectedStatus = RM_STATUS_OK) const
    {
        const Java luns = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetLunList", {host, portName, ofTarget, luns}), expectedStatus);
        return luns;
    }
    Java readVirtualPortLunList(HBA_NAME ofTarget) const
    {
        const Java luns = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetVpLunList", {host, portName, VIRTUAL_PORT, ofTarget, luns}), RM_STATUS_OK);
        return luns;
    }

    enum { VENDOR, PRODUCT, REVISION, LAST_BLOCK, BLOCK_SIZE, DEVICE_NAME };  // indexes in the result of readLunInfo()
    // Reads the description of a LUN. Returns a list of its texts and numbers.
    Java readLunInfo(const Java& lun) const
    {
        EXPECT_EQ(readLunAttributes(lun), RM_STATUS_OK);
        return lun.lastArguments("SetLunInfo");
    }
    Java readLunAttributes(const Java& lun) const
    {
        constexpr bool UNUSED = false;
        return callNative("JniGetLunAttributes", {host, portName, target, lun, UNUSED});
    }

    // Returns one value of each LUN. `value` is the name of this value in Java, such as "lunType".
    static Numbers collectNumbers(const Java& luns, const char* value)
    {
        Numbers numbers;
        for (const Java& lun : luns.elements())
            numbers.push_back(lun[value].number());
        return numbers;
    }

    HBA_NAME host = LOCAL_HOST, portName{}, target{}, largeTarget{};
    std::optional<sim::TestAgent> agent;  // only if the port belongs to a remote host

private:
    const std::string m_remoteHost;
};

// Runs each test of the suite for a port of this host, and for a port of a remote host. The parameter is true
// for the local port.
#define ON_BOTH_HOSTS(Suite)                           \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Bool(), \
                             [](const auto& test) { return test.param ? "LocalHost" : "RemoteHost"; })
