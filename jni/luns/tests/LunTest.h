// The fixture of the natives of LUNs. A file begins with "// run: simhost --scenario luns.scn --net NETWORK=10.71.0.1".
#pragma once

#include <gmock/gmock.h>

#include "simulation/adapters/Targets.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestAgent.h"

constexpr HBA_NAME VIRTUAL_PORT = {{0x2F, 0, 0, 0, 0, 0, 0, 1}};
constexpr HBA_NAME VIRTUAL_PORT_TARGET = {{0x50, 0x2A, 0x5A, 0x50, 0, 1, 0, 1}};
constexpr char ADD_VIRTUAL_PORT[] = "add-virtual-port 0 2f:00:00:00:00:00:00:01";

using Numbers = std::vector<int64_t>;

class LunTest : public LoadedJavaTest {
protected:
    explicit LunTest(const std::string& network) : m_otherHost(network + "=10.71.0.2") {}

    // Chooses the port of a kind, here or on another host, and runs adapterctl there with each of the changes.
    void selectPort(bool isLocal, const std::vector<std::string>& changes = {}, uint16_t kind = 0xE200)
    {
        std::string setup;
        for (const std::string& change : changes) {
            setup += "adapterctl " + change + " >/dev/null\n";
            EXPECT_TRUE(!isLocal || adapterctl(change + " >/dev/null") == 0) << change;
        }
        name = wwpnOf(port(kind));
        target = loadLe<HBA_NAME>(sim::targets(port(kind))[0].wwpn);
        largeTarget = loadLe<HBA_NAME>(sim::targets(port(kind))[1].wwpn);
        if (!isLocal) {
            host = agent.emplace(m_otherHost, setup, "luns_2.scn").host();
            name.wwn[5] = 0x20;
        }
    }

    Java readLunList(HBA_NAME of, int status = 0) const
    {
        const Java luns = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetLunList", {host, name, of, luns}), status);
        return luns;
    }
    Java readVirtualPortLunList(HBA_NAME of) const
    {
        const Java luns = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetVpLunList", {host, name, VIRTUAL_PORT, of, luns}), 0);
        return luns;
    }
    Java readLunInfo(const Java& lun) const
    {
        EXPECT_EQ(callNative("JniGetLunAttributes", {host, name, target, lun, false}), 0);
        return lun.lastArguments("SetLunInfo");
    }
    static Numbers collectNumbers(const Java& luns, const char* value)
    {
        Numbers numbers;
        for (const Java& lun : luns.elements())
            numbers.push_back(lun[value].number());
        return numbers;
    }

    HBA_NAME host = LOCAL_HOST, name{}, target{}, largeTarget{};
    std::optional<sim::TestAgent> agent;

private:
    const std::string m_otherHost;
};

// The parameter: whether the port is one of this host.
#define HERE_AND_THERE(Suite) \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Bool(), [](const auto& test) { return test.param ? "Here" : "There"; })
