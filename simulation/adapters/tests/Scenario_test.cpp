// run: simhost --scenario none
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "simulation/adapters/Store.h"

using sim::Store;

static std::string scenario(const std::string& name)
{
    return (std::filesystem::current_path() / "../scenarios" / name).string();
}

TEST(Scenario, ErrorsNameTheirLine)
{
    const struct {
        const char* text;
        const char* error;
    } cases[] = {
        {"[kind a]\nsli = 4\n[adapter b]\n", ":3: no kind \"b\""},
        {"[kind a]\nsli = 400\n[adapter a]\n", ":2: \"400\" does not fit \"sli\""},
        {"[kind a]\n[adapter a]\n\nwwpn = 10:00:02\n", ":4: \"10:00:02\" does not fit \"wwpn\""},
        {"[kind a]\n[adapter a]\nboard = 1\ncount = 2\n", ":2: two ports have the same board number"},
        {"[kind a]\n[adapter a]\n[port 1]\n", ":3: the adapter has no port \"1\""},
        {"sli = 4\n", ":1: a key outside any section"},
        {"[kind a]\n[adapter a]\nlink\n", ":3: expected KEY = VALUE"},
        {"# more\ninclude nowhere.scn\n", ":2: cannot read /run/nowhere.scn"},
        {"# a folder\ninclude ../run\n", ":2: cannot read /run/../run"},
        {"[kind a]\n[adapter a]\ncount = 301\n", ":3: \"301\" does not fit \"count\""},
    };
    for (const auto& row : cases) {
        std::ofstream("/run/faulty.scn") << row.text;
        std::string error;
        EXPECT_FALSE(Store::create("/run/faulty.scn", error)) << row.text;
        EXPECT_EQ(error, std::string("/run/faulty.scn") + row.error);
    }
}

TEST(Scenario, ValuesComeFromKindAdapterAndPort)
{
    std::ofstream("/run/small.scn") << R"(
[host]
site = here
hba-order = reversed
[kind plain]
speed = 4
colour = red
[kind 0xF100]
like = plain
speed = 8           # holds over the other kind's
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
    EXPECT_EQ(store.setting("site"), "here");
    ASSERT_EQ(store.portCount(), 5);

    const sim::Port &first = store.port(0), &second = store.port(1), &third = store.port(2), &last = store.port(4);
    EXPECT_EQ(first->deviceId, 0xF100);
    EXPECT_EQ(first->speed, 8u);
    EXPECT_EQ(first.setting("colour"), "red");
    EXPECT_EQ(first->link, sim::LinkState::Up);
    EXPECT_EQ(second.setting("colour"), "blue");
    EXPECT_EQ(second->link, sim::LinkState::Down);
    EXPECT_STREQ(first->serialNumber, second->serialNumber);
    EXPECT_EQ(first->pciBus, second->pciBus);
    EXPECT_NE(first->pciFunction, second->pciFunction);
    EXPECT_STRNE(first->serialNumber, third->serialNumber);
    EXPECT_NE(first->pciBus, third->pciBus);

    EXPECT_EQ(last->speed, 4u);
    EXPECT_EQ(last->board, -1);
    EXPECT_STREQ(last->serialNumber, "N/A");
    EXPECT_EQ(store.findPortByBoard(3)->index(), 3);
    EXPECT_EQ(store.findPortByBoard(4), nullptr);
    const int order[] = {3, 4, 2, 1, 0};
    for (int place = 0; place < 5; ++place)
        EXPECT_EQ(store.findPortByHbaIndex(place)->index(), order[place]);
}

TEST(Scenario, EveryScenarioCanBeMade)
{
    for (const auto& file : std::filesystem::directory_iterator(scenario(""))) {
        if (file.path().extension() != ".scn")
            continue;
        std::string error;
        EXPECT_TRUE(Store::create(file.path().string(), error)) << error;
    }
    std::string error;
    ASSERT_TRUE(Store::create(scenario("default.scn"), error)) << error;
    std::vector<uint8_t> name(Store::get()->port(5)->wwpn, Store::get()->port(5)->wwpn + 8);
    ASSERT_TRUE(Store::create(scenario("second_host.scn"), error)) << error;
    EXPECT_EQ(Store::get()->findPortByWwpn(name.data()), nullptr);

    ASSERT_TRUE(Store::create(scenario("256_ports.scn"), error)) << error;
    EXPECT_NE(Store::get()->findPortByBoard(255), nullptr);
    EXPECT_NE(Store::get()->findPortByHbaIndex(255), nullptr);
    EXPECT_EQ(Store::get()->portCount(), 256);
}
