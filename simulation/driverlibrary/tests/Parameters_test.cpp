// CTest runs this file with: simhost
#include <algorithm>
#include <fstream>
#include <map>
#include <string>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Parameters = AdapterTest;

namespace {

// Returns an empty record if the port has no such parameter. The index is the argument for SetCfgParam().
KdlParameter readParameter(const sim::Port& port, const std::string& name, uint32_t* index = nullptr)
{
    static KdlParameter all[KDL_MAX_PARAMETERS];
    const int count = GetCfgParam(port->board, all);
    const auto* found = std::find_if(all, all + count, [&](const KdlParameter& each) { return each.name == name; });
    if (index)
        *index = static_cast<uint32_t>(found - all);
    return found == all + count ? KdlParameter{} : *found;
}

uint32_t readValue(const sim::Port& port, const std::string& name)
{
    return readParameter(port, name).current;
}

void writeFile(const char* path, const std::string& content)
{
    std::ofstream(path) << content;
}

}  // namespace

TEST_F(Parameters, ValueIsSetForOnePortAndAllProcesses)
{
    constexpr uint32_t DEFAULT = 30, CHANGED = 17, TOO_LARGE = 256;  // values of nodev-tmo
    const sim::Port& port = this->port(DIREZOV_G5);
    uint32_t index;
    ASSERT_EQ(readParameter(port, "nodev-tmo", &index).current, DEFAULT);
    ASSERT_EQ(SetCfgParam(port->board, index, CHANGED), KDL_OK);
    EXPECT_TRUE(runInOtherProcess([&] { return readValue(port, "nodev-tmo") == CHANGED; }));
    EXPECT_EQ(readValue(this->port(DIREZOV_G6), "nodev-tmo"), DEFAULT);

    // The driver rejects these changes, and the value stays the same.
    EXPECT_NE(SetCfgParam(port->board, index, TOO_LARGE), KDL_OK);
    readParameter(port, "automap", &index);
    EXPECT_NE(SetCfgParam(port->board, index, 0), KDL_OK) << "this parameter changes only when the driver is loaded";
    EXPECT_NE(SetCfgParam(port->board, KDL_MAX_PARAMETERS, 0), KDL_OK) << "there is no such parameter";
    EXPECT_EQ(readValue(port, "nodev-tmo"), CHANGED);
}

TEST_F(Parameters, ListDependsOnGenerationOfAdapter)
{
    // Only SLI-3 adapters have the parameter for the speed.
    const auto hasParameter = [](const sim::Port& port, const char* name) {
        return readParameter(port, name).name == std::string(name);
    };
    EXPECT_TRUE(hasParameter(port(PELLIX), "link-speed"));
    EXPECT_FALSE(hasParameter(port(DIREZOV_G5), "link-speed"));
    EXPECT_TRUE(hasParameter(port(DIREZOV_G5), "ras-fwlog-buffsize"));
}

TEST_F(Parameters, DriverReadsValuesFromFileWhenItIsLoaded)
{
    // A program changes a value of the running driver.
    const sim::Port& port = this->port(DIREZOV_G5);
    uint32_t index;
    readParameter(port, "nodev-tmo", &index);
    ASSERT_EQ(SetCfgParam(port->board, index, 17), KDL_OK);

    // Then the file is written. It replaces the value 17 only when the driver is loaded. The text after "#" is a
    // comment, so automap stays 1.
    writeFile("/etc/modprobe.d/riz-frfc.conf",
              "# Dovove frfc options\n"
              "options frfc frfc_nodev_tmo=45 frfc_log_verbose=0x40 frfc_log_verbose_console=1 # frfc_automap=0\n");
    EXPECT_EQ(readValue(port, "nodev-tmo"), 17u);
    sim::reloadDriver();
    EXPECT_EQ(readValue(port, "nodev-tmo"), 45u);
    EXPECT_EQ(readValue(port, "log-verbose"), 0x40u);
    EXPECT_EQ(readValue(port, "log-verbose-console"), 1u);
    EXPECT_EQ(readValue(port, "automap"), 1u);

    // An old driver reads another file, which can have values for a single instance: a board with this number. The
    // value -1 means that the instance uses the common value.
    for (const uint16_t family : {DIREZOV_G5, PELLIX})
        strcpy(this->port(family)->driverVersion, "7.4.14");
    port.changeSetting("driver-instance", "77");
    writeFile("/etc/frfc.conf",
              "int frfc_nodev_tmo = 20;\n"
              "int frfc77_nodev_tmo = 25;\n"
              "int frfc77_automap = -1;\n"
              "int frfc_log_verbose = 0x8;\n");
    sim::reloadDriver();
    EXPECT_EQ(readValue(port, "nodev-tmo"), 25u);
    EXPECT_EQ(readValue(port, "automap"), 1u);
    EXPECT_EQ(readValue(port, "log-verbose"), 8u);
    EXPECT_EQ(readValue(this->port(PELLIX), "nodev-tmo"), 20u) << "this board has another instance number";
}
