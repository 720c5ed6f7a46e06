// CTest runs this file on a simulated host: --scenario none
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "simulation/adapters/Store.h"

using sim::Store;

static std::string findScenario(const std::string& name)
{
    return (std::filesystem::current_path() / "../scenarios" / name).string();
}

TEST(Scenario, ErrorsContainTheLineAndTheReason)
{
    // Each row is a scenario with one mistake. The expected error begins with the number of the wrong line.
    const std::string seeKinds = " The first lines of kinds.scn describe the valid values.";
    const std::string checkFile = " Check its name and its permissions.";
    const struct {
        const char* scenario;
        std::string error;
    } cases[] = {
        {"[kind a]\nsli = 4\n[adapter b]\n",
         ":3: There is no kind \"b\" above this section. Define it there, or include its file."},
        {"[kind a]\nsli = 400\n[adapter a]\n", ":2: \"400\" is not a valid value for \"sli\"." + seeKinds},
        {"[kind a]\n[adapter a]\n\nwwpn = 10:00:02\n",
         ":4: \"10:00:02\" is not a valid value for \"wwpn\"." + seeKinds},
        {"[kind a]\n[adapter a]\nboard = 1\ncount = 2\n",
         ":2: Two ports have the same board number. Change it for one of them."},
        {"[kind a]\n[adapter a]\n[port 1]\n",
         ":3: The adapter has no port \"1\". The first port is 0, and \"ports\" defines how many there are."},
        {"sli = 4\n", ":1: This value is not in a section. Write a line such as [host] or [adapter KIND] above it."},
        {"[kind a]\n[adapter a]\nlink\n", ":3: This line must have the form KEY = VALUE."},
        {"# a file that does not exist\ninclude nowhere.scn\n",
         ":2: The file /run/nowhere.scn cannot be read." + checkFile},
        {"# a folder\ninclude ../run\n", ":2: The file /run/../run cannot be read." + checkFile},
        // A host can have up to 300 ports, so 301 adapters are too many.
        {"[kind a]\n[adapter a]\ncount = 301\n", ":3: \"301\" is not a valid value for \"count\"." + seeKinds},
    };
    for (const auto& row : cases) {
        std::ofstream("/run/faulty.scn") << row.scenario;
        SCOPED_TRACE(row.scenario);
        std::string error;
        EXPECT_FALSE(Store::create("/run/faulty.scn", error));
        EXPECT_EQ(error, "/run/faulty.scn" + row.error);
    }
}

TEST(Scenario, ValuesComeFromKindAdapterAndPort)
{
    // Two adapters have two ports each, and a third adapter has one port. So there are 5 ports.
    std::ofstream("/run/small.scn") << R"(
[host]
site = here
hba-order = reversed
[kind plain]
speed = 4
colour = red
[kind 0xF100]
like = plain
speed = 8           # replaces the speed of the kind "plain"
[adapter 0xF100]
ports = 2
count = 2
[port 1]
colour = blue
link = down
[adapter plain]
board = none
serial = N/A
hba-index = 1
)";
    std::string error;
    ASSERT_TRUE(Store::create("/run/small.scn", error)) << error;
    Store& store = *Store::get();

    // The host has the values of the section [host].
    EXPECT_EQ(store.setting("site"), "here");
    ASSERT_EQ(store.portCount(), 5);

    // The first port has the values of the section [kind 0xF100], which takes the colour from the section [kind plain].
    const sim::Port &first = store.port(0), &second = store.port(1), &third = store.port(2), &last = store.port(4);
    // The name of this kind, 0xF100, is also the device id.
    EXPECT_EQ(first->deviceId, 0xF100);
    EXPECT_EQ(first->speed, 8u);
    EXPECT_EQ(first.setting("colour"), "red");
    EXPECT_EQ(first->link, sim::LinkState::Up);

    // The second port has the values of the section [port 1]. Both ports are on the same adapter.
    EXPECT_EQ(second.setting("colour"), "blue");
    EXPECT_EQ(second->link, sim::LinkState::Down);
    EXPECT_STREQ(first->serialNumber, second->serialNumber);
    EXPECT_EQ(first->pciBus, second->pciBus);
    EXPECT_NE(first->pciFunction, second->pciFunction);

    // The third port is on another adapter.
    EXPECT_STRNE(first->serialNumber, third->serialNumber);
    EXPECT_NE(first->pciBus, third->pciBus);

    // The last adapter has no board number, because its section contains "board = none".
    EXPECT_EQ(last->speed, 4u);
    EXPECT_EQ(last->board, -1);
    EXPECT_STREQ(last->serialNumber, "N/A");
    EXPECT_EQ(store.findPortByBoard(3)->index(), 3);
    EXPECT_EQ(store.findPortByBoard(4), nullptr);

    // In the HBA API, the last adapter (port 4) has the index 1, because the scenario says so. The other ports have the
    // remaining indexes in reverse order.
    const int expectedPorts[] = {3, 4, 2, 1, 0};
    for (int hbaIndex = 0; hbaIndex < 5; ++hbaIndex)
        EXPECT_EQ(store.findPortByHbaIndex(hbaIndex)->index(), expectedPorts[hbaIndex]) << "index " << hbaIndex;
}

TEST(Scenario, ScenarioFilesAreValidAndGiveEachHostItsOwnPortNames)
{
    // Without a file name, findScenario() returns the folder of all scenarios.
    for (const auto& file : std::filesystem::directory_iterator(findScenario(""))) {
        if (file.path().extension() != ".scn")
            continue;
        std::string error;
        EXPECT_TRUE(Store::create(file.path().string(), error)) << error;
    }

    // Two hosts must not have ports with the same name. So a port name of the first host does not exist on the second
    // host.
    constexpr int ANY_PORT = 5;
    std::string error;
    ASSERT_TRUE(Store::create(findScenario("default.scn"), error)) << error;
    const uint8_t* const wwpn = Store::get()->port(ANY_PORT)->wwpn;
    const std::vector<uint8_t> nameOnFirstHost(wwpn, wwpn + 8);
    ASSERT_TRUE(Store::create(findScenario("second_host.scn"), error)) << error;
    EXPECT_EQ(Store::get()->findPortByWwpn(nameOnFirstHost.data()), nullptr);

    // A host can have 256 ports.
    ASSERT_TRUE(Store::create(findScenario("256_ports.scn"), error)) << error;
    EXPECT_NE(Store::get()->findPortByBoard(255), nullptr);
    EXPECT_NE(Store::get()->findPortByHbaIndex(255), nullptr);
    EXPECT_EQ(Store::get()->portCount(), 256);
}
