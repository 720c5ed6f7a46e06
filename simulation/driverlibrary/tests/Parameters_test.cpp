// CTest runs this file on a simulated host.
#include <algorithm>
#include <fstream>
#include <string>
#include <vector>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Parameters = AdapterTest;

namespace {

std::vector<KdlParameter> readParameters(const sim::Port& port)
{
    std::vector<KdlParameter> parameters(KDL_MAX_PARAMETERS);
    const int count = GetCfgParam(port->board, parameters.data());
    parameters.resize(static_cast<size_t>(count));
    return parameters;
}

// Returns the index of the parameter in the list of the port. SetCfgParam() identifies a parameter by this index.
// Returns the length of the list if the port has no such parameter.
uint32_t findParameterIndex(const sim::Port& port, const std::string& name)
{
    const std::vector<KdlParameter> parameters = readParameters(port);
    const auto found = std::ranges::find_if(parameters, [&](const auto& parameter) { return parameter.name == name; });
    return static_cast<uint32_t>(found - parameters.begin());
}

bool hasParameter(const sim::Port& port, const std::string& name)
{
    return findParameterIndex(port, name) < readParameters(port).size();
}

uint32_t readParameterValue(const sim::Port& port, const std::string& name)
{
    return readParameters(port).at(findParameterIndex(port, name)).current;
}

void writeFile(const char* path, const std::string& content)
{
    std::ofstream(path) << content;
}

}  // namespace

TEST_F(Parameters, ValueIsSetForOnePortAndAllProcesses)
{
    // This process changes the parameter "nodev-tmo" of one port. Another process reads the new value. Another port
    // keeps the default value.
    constexpr uint32_t DEFAULT = 30, CHANGED = 17, TOO_LARGE = 256;  // values of nodev-tmo
    const sim::Port& port = this->port(DIREZOV_G5);
    const uint32_t nodevTmo = findParameterIndex(port, "nodev-tmo");
    ASSERT_EQ(readParameterValue(port, "nodev-tmo"), DEFAULT);
    ASSERT_EQ(SetCfgParam(port->board, nodevTmo, CHANGED), KDL_OK);
    EXPECT_TRUE(runInOtherProcess([&] { return readParameterValue(port, "nodev-tmo") == CHANGED; }));
    EXPECT_EQ(readParameterValue(this->port(DIREZOV_G6), "nodev-tmo"), DEFAULT);

    // The driver rejects these three changes, and "nodev-tmo" keeps its value.
    const uint32_t automap = findParameterIndex(port, "automap");
    EXPECT_NE(SetCfgParam(port->board, nodevTmo, TOO_LARGE), KDL_OK);
    EXPECT_NE(SetCfgParam(port->board, automap, 0), KDL_OK) << "automap changes only when the driver is loaded";
    EXPECT_NE(SetCfgParam(port->board, KDL_MAX_PARAMETERS, 0), KDL_OK) << "there is no parameter with this index";
    EXPECT_EQ(readParameterValue(port, "nodev-tmo"), CHANGED);
}

TEST_F(Parameters, ListDependsOnGenerationOfAdapter)
{
    // Only SLI-3 adapters have the parameter for the speed. SLI-4 adapters have a parameter for the firmware log.
    const sim::Port &sli3 = port(PELLIX), &sli4 = port(DIREZOV_G5);
    EXPECT_TRUE(hasParameter(sli3, "link-speed"));
    EXPECT_FALSE(hasParameter(sli4, "link-speed"));
    EXPECT_TRUE(hasParameter(sli4, "ras-fwlog-buffsize"));
}

TEST_F(Parameters, DriverReadsValuesFromFileWhenItIsLoaded)
{
    // A program sets nodev-tmo to 17 in the running driver.
    const sim::Port& port = this->port(DIREZOV_G5);
    ASSERT_EQ(SetCfgParam(port->board, findParameterIndex(port, "nodev-tmo"), 17), KDL_OK);

    // The driver uses the new value 45 only after it has been loaded again. The text after "#" is a comment, and has no
    // effect.
    writeFile("/etc/modprobe.d/riz-frfc.conf",
              "# Dovove frfc options\n"
              "options frfc frfc_nodev_tmo=45 frfc_log_verbose=0x40 frfc_log_verbose_console=1 # frfc_automap=0\n");
    EXPECT_EQ(readParameterValue(port, "nodev-tmo"), 17u);
    sim::reloadDriver();
    EXPECT_EQ(readParameterValue(port, "nodev-tmo"), 45u);
    EXPECT_EQ(readParameterValue(port, "log-verbose"), 0x40u);
    EXPECT_EQ(readParameterValue(port, "log-verbose-console"), 1u);
    EXPECT_EQ(readParameterValue(port, "automap"), 1u);

    // A driver of version 7 reads a different file. "frfc77_..." applies only to the port with the instance number 77.
    // The value -1 means that the port uses the value of all ports.
    for (const uint16_t family : {DIREZOV_G5, PELLIX})
        strcpy(this->port(family)->driverVersion, "7.4.14");
    port.changeSetting("driver-instance", "77");
    writeFile("/etc/frfc.conf",
              "int frfc_nodev_tmo = 20;\n"
              "int frfc77_nodev_tmo = 25;\n"
              "int frfc77_automap = -1;\n"
              "int frfc_log_verbose = 0x8;\n");
    sim::reloadDriver();
    EXPECT_EQ(readParameterValue(port, "nodev-tmo"), 25u);
    EXPECT_EQ(readParameterValue(port, "automap"), 1u);
    EXPECT_EQ(readParameterValue(port, "log-verbose"), 8u);
    EXPECT_EQ(readParameterValue(this->port(PELLIX), "nodev-tmo"), 20u) << "this port has another instance number";
}
