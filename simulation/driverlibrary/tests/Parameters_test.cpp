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
    const sim::Port& port = this->port(0xE200);
    uint32_t index;
    ASSERT_EQ(readParameter(port, "nodev-tmo", &index).current, 30u);
    ASSERT_EQ(SetCfgParam(port->board, index, 17), KDL_OK);
    EXPECT_TRUE(runInOtherProcess([&] { return readValue(port, "nodev-tmo") == 17; }));
    EXPECT_EQ(readValue(this->port(0xE300), "nodev-tmo"), 30u);

    // These changes are rejected, and change nothing.
    EXPECT_NE(SetCfgParam(port->board, index, 256), KDL_OK) << "the value is out of range";
    readParameter(port, "automap", &index);
    EXPECT_NE(SetCfgParam(port->board, index, 0), KDL_OK) << "this parameter changes only when the driver is loaded";
    EXPECT_NE(SetCfgParam(port->board, KDL_MAX_PARAMETERS, 0), KDL_OK) << "there is no such parameter";
    EXPECT_EQ(readValue(port, "nodev-tmo"), 17u);
}

TEST_F(Parameters, ListDependsOnGenerationOfAdapter)
{
    EXPECT_STREQ(readParameter(this->port(0xF100), "link-speed").name, "link-speed");
    EXPECT_STREQ(readParameter(this->port(0xE200), "link-speed").name, "");
    EXPECT_STREQ(readParameter(this->port(0xE200), "ras-fwlog-buffsize").name, "ras-fwlog-buffsize");
}

TEST_F(Parameters, DriverReadsValuesFromFileWhenItIsLoaded)
{
    const sim::Port& port = this->port(0xE200);
    uint32_t index;
    readParameter(port, "nodev-tmo", &index);
    ASSERT_EQ(SetCfgParam(port->board, index, 17), KDL_OK);

    // The file of a current driver takes effect at the next load, except the part after "#".
    writeFile("/etc/modprobe.d/riz-frfc.conf",
              "# Dovove frfc options\n"
              "options frfc frfc_nodev_tmo=45 frfc_log_verbose=0x40 frfc_log_verbose_console=1 # frfc_automap=0\n");
    EXPECT_EQ(readValue(port, "nodev-tmo"), 17u);
    sim::reloadDriver();
    EXPECT_EQ(readValue(port, "nodev-tmo"), 45u);
    EXPECT_EQ(readValue(port, "log-verbose"), 0x40u);
    EXPECT_EQ(readValue(port, "log-verbose-console"), 1u);
    EXPECT_EQ(readValue(port, "automap"), 1u);

    // An old driver reads another file, which can have values for single boards. The value -1 means that the board uses
    // the common value.
    for (uint16_t device : {0xE200, 0xF100})
        strcpy(this->port(device)->driverVersion, "7.4.14");
    port.changeSetting("driver-instance", "77");
    const std::string instance = "77";
    writeFile("/etc/frfc.conf", "int frfc_nodev_tmo = 20;\nint frfc" + instance + "_nodev_tmo = 25;\nint frfc" +
                                    instance + "_automap = -1;\nint frfc_log_verbose = 0x8;\n");
    sim::reloadDriver();
    EXPECT_EQ(readValue(port, "nodev-tmo"), 25u);
    EXPECT_EQ(readValue(port, "automap"), 1u);
    EXPECT_EQ(readValue(port, "log-verbose"), 8u);
    EXPECT_EQ(readValue(this->port(0xF100), "nodev-tmo"), 20u);
}
