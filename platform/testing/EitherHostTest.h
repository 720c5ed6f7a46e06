// The fixture of tests that make the same public calls for a port of this host and for its twin on another. Their file
// begins with "// run: simhost --scenario storage.scn --net storage=10.60.0.1".
#pragma once

#include "platform/testing/CtTest.h"
#include "platform/testing/Processes.h"
#include "platform/testing/StorageTest.h"
#include "rmapi/adapters/boards/EntryList.h"

class TwoHostsTest : public StorageTest {
protected:
    TwoHostsTest() { OOB_RizOBTcpSockInit(); }
    ~TwoHostsTest() override { OOB_RizOBTcpSockUninit(); }

    static constexpr HBA_NAME HERE = {}, CIM_HOST = {{HOST_CIM}};

    // setup: commands for that host's shell.
    HBA_NAME startOtherHost(const std::string& setup = "")
    {
        return agent.emplace("storage=10.60.0.2", setup, "storage_2.scn").host();
    }
    static HBA_NAME nameThere(const sim::Port& twin)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = nameOf(twin);
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }

    std::optional<sim::TestAgent> agent;
};

enum class Host { This, Other };

class EitherHostTest : public TwoHostsTest, public testing::WithParamInterface<Host> {
protected:
    static bool isHere() { return GetParam() == Host::This; }

    // Chooses the port, and runs adapterctl with each of these arguments on its host.
    void choose(uint16_t kind, const std::vector<std::string>& changes = {})
    {
        std::string setup;
        for (const std::string& change : changes) {
            setup += "adapterctl " + change + " >/dev/null\n";
            EXPECT_TRUE(!isHere() || adapterctl(change + " >/dev/null") == 0) << change;
        }
        host = isHere() ? HERE : startOtherHost(setup);
        name = isHere() ? nameOf(port(kind)) : nameThere(port(kind));
    }
    void reloadDriver() { isHere() ? sim::reloadDriver() : agent->tell("reload-driver"); }

    HBA_NAME host{}, name{};
};

#define ON_EITHER_HOST(Suite)                                                   \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(Host::This, Host::Other), \
                             [](const auto& test) { return test.param == Host::This ? "Here" : "There"; })
