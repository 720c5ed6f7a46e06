// run: simhost
#include <algorithm>
#include <fstream>
#include <map>
#include <string>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Parameters = AdapterTest;

namespace {

KdlParameter parameter(const sim::Port& port, const std::string& name, uint32_t* index = nullptr)
{
    static KdlParameter all[KDL_MAX_PARAMETERS];
    const int count = GetCfgParam(port->board, all);
    const auto* found = std::find_if(all, all + count, [&](const KdlParameter& each) { return each.name == name; });
    if (index)
        *index = static_cast<uint32_t>(found - all);
    return found == all + count ? KdlParameter{} : *found;
}

uint32_t current(const sim::Port& port, const std::string& name)
{
    return parameter(port, name).current;
}

void writeFile(const char* path, const std::string& content)
{
    std::ofstream(path) << content;
}

}  // namespace

TEST_F(Parameters, AreSetByTheirPlace)
{
    const sim::Port& port = this->port(0xE200);
    uint32_t place;
    ASSERT_EQ(parameter(port, "nodev-tmo", &place).current, 30u);
    ASSERT_EQ(SetCfgParam(port->board, place, 17), 0);
    EXPECT_TRUE(runInOtherProcess([&] { return current(port, "nodev-tmo") == 17; }));
    EXPECT_EQ(current(this->port(0xE300), "nodev-tmo"), 30u);

    EXPECT_NE(SetCfgParam(port->board, place, 256), 0) << "out of range";
    parameter(port, "automap", &place);
    EXPECT_NE(SetCfgParam(port->board, place, 0), 0) << "changes only with the driver";
    EXPECT_NE(SetCfgParam(port->board, KDL_MAX_PARAMETERS, 0), 0);
    EXPECT_EQ(current(port, "nodev-tmo"), 17u);
}

TEST_F(Parameters, EachKindOfBoardHasItsOwn)
{
    EXPECT_STREQ(parameter(this->port(0xF100), "link-speed").name, "link-speed");
    EXPECT_STREQ(parameter(this->port(0xE200), "link-speed").name, "");
    EXPECT_STREQ(parameter(this->port(0xE200), "ras-fwlog-buffsize").name, "ras-fwlog-buffsize");
}

TEST_F(Parameters, ComeFromTheFilesWhenTheDriverIsLoaded)
{
    const sim::Port& port = this->port(0xE200);
    uint32_t place;
    parameter(port, "nodev-tmo", &place);
    ASSERT_EQ(SetCfgParam(port->board, place, 17), 0);
    writeFile("/etc/modprobe.d/riz-frfc.conf",
              "# Dovove frfc options\n"
              "options frfc frfc_nodev_tmo=45 frfc_log_verbose=0x40 frfc_log_verbose_console=1 # frfc_automap=0\n");
    EXPECT_EQ(current(port, "nodev-tmo"), 17u);
    sim::reloadDriver();
    EXPECT_EQ(current(port, "nodev-tmo"), 45u);
    EXPECT_EQ(current(port, "log-verbose"), 0x40u);
    EXPECT_EQ(current(port, "log-verbose-console"), 1u);
    EXPECT_EQ(current(port, "automap"), 1u);

    // An old driver has another file, in which boards may differ.
    for (uint16_t device : {0xE200, 0xF100})
        strcpy(this->port(device)->driverVersion, "7.4.14");
    port.changeSetting("driver-instance", "77");
    const std::string instance = "77";
    writeFile("/etc/frfc.conf", "int frfc_nodev_tmo = 20;\nint frfc" + instance + "_nodev_tmo = 25;\nint frfc" +
                                    instance + "_automap = -1;\nint frfc_log_verbose = 0x8;\n");
    sim::reloadDriver();
    EXPECT_EQ(current(port, "nodev-tmo"), 25u);
    EXPECT_EQ(current(port, "automap"), 1u);
    EXPECT_EQ(current(port, "log-verbose"), 8u);
    EXPECT_EQ(current(this->port(0xF100), "nodev-tmo"), 20u);
}
