// Simulates the driver's parameters. The driver reads their values from a configuration file when it is loaded.
//
// Settings of a port in the scenario:
//   port-parameter  name of a parameter that can be set for a single port
//   frame-priority  1 if the driver supports priorities of frames (SLI-4 ports only)
#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>

#include "common/Bytes.h"
#include "simulation/adapters/Driver.h"
#include "simulation/driverlibrary/Calls.h"

namespace sim {
namespace {

constexpr uint16_t SHOWN = KDL_PARAMETER_SHOWN;
constexpr uint16_t EXCLUDED = KDL_PARAMETER_EXCLUDED;
constexpr uint16_t PORT = KDL_PARAMETER_PER_PORT;
constexpr uint16_t GLOBAL = KDL_PARAMETER_GLOBAL;

// When a new value of a parameter takes effect. KdlParameter::activation has the same values.
enum Activation : uint16_t { REBOOT = 0, AT_ONCE = 1, RELOAD = 2, LINK_RESET = 3 };

// Which ports have the parameter.
enum Generation : uint8_t { ANY, BELOW_SLI4, SLI4, WITH_FRAME_PRIORITY };

struct Parameter {
    const char* name;
    uint32_t low, high, defaultValue;
    uint16_t flags;
    Activation activation;
    Generation generation;
    const char* help;
};

constexpr Parameter PARAMETERS[] = {
    {"log-verbose", 0, 0xFFFFFFFF, 0, SHOWN | PORT | GLOBAL, AT_ONCE, ANY, "Verbose logging bit-mask"},
    {"log-verbose-console", 0, 1, 0, SHOWN | GLOBAL, AT_ONCE, ANY, "Verbose messages go to the console too"},
    {"lun-queue-depth", 1, 128, 30, SHOWN | GLOBAL, RELOAD, ANY, "Commands outstanding at one LUN"},
    {"automap", 0, 1, 1, SHOWN | PORT | GLOBAL, REBOOT, ANY, "Targets without a binding get a SCSI id"},
    {"fcp-bind-method", 1, 4, 2, SHOWN | PORT | GLOBAL, REBOOT, ANY, "1 WWNN, 2 WWPN, 3 D_ID, 4 ALPA"},
    {"link-speed", 0, 16, 0, SHOWN | PORT | GLOBAL, LINK_RESET, BELOW_SLI4, "Link speed in Gbit/s, 0 automatic"},
    {"nodev-tmo", 0, 255, 30, SHOWN | PORT | GLOBAL, AT_ONCE, ANY, "Seconds before a lost device fails its I/O"},
    {"enable-fc4-type", 1, 3, 1, SHOWN | GLOBAL, REBOOT, ANY, "1 FCP, 2 NVMe, 3 both"},
    {"enable-auth", 0, 1, 0, SHOWN | PORT, LINK_RESET, ANY, "DH-CHAP authentication"},
    {"max-luns", 0, 65535, 255, SHOWN | GLOBAL, REBOOT, ANY, "Highest LUN that is scanned"},
    {"ras-fwlog-level", 0, 4, 0, SHOWN | PORT | GLOBAL, AT_ONCE, SLI4, "Verbosity of the firmware log"},
    {"ras-fwlog-buffsize", 0, 4, 0, SHOWN | PORT | GLOBAL, RELOAD, SLI4, "Host memory for the firmware log"},
    {"topology", 0, 6, 0, SHOWN | PORT | GLOBAL, LINK_RESET, ANY, "0 loop first, 2 point to point, 4 loop"},
    {"scan-down", 0, 1, 1, SHOWN, REBOOT, ANY, "Scans AL_PAs from the top"},
    {"cr-count", 1, 255, 1, SHOWN | EXCLUDED | PORT | GLOBAL, AT_ONCE, ANY, "Answers for each interrupt"},
    {"cr-delay", 0, 63, 0, SHOWN | EXCLUDED | PORT, AT_ONCE, ANY, "Delay of interrupts in ms"},
    {"ack0", 0, 1, 0, SHOWN | EXCLUDED | GLOBAL, REBOOT, ANY, "ACK0 for class 2"},
    {"poll", 1, 3, 0, PORT, AT_ONCE, ANY, "Polling of the FCP ring, 0 off"},
    {"dev-loss-initiator", 0, 1, 0, GLOBAL, RELOAD, ANY, "Losses of initiators count"},
    {"trace-size", 0, 64, 4, PORT | GLOBAL, RELOAD, ANY, "Pages of the driver's trace"},
    {"sli-mode", 0, 3, 0, EXCLUDED, REBOOT, BELOW_SLI4, "0 automatic"},
    {"VOzudPriority", 0, 127, 0, SHOWN | PORT, AT_ONCE, WITH_FRAME_PRIORITY, "Priority of the frames of chosen LUNs"},
};
static_assert(std::size(PARAMETERS) <= KDL_MAX_PARAMETERS);

struct Values {
    uint8_t filled;
    uint32_t reloadCount;  // DriverRecord::reloadCount at the time when the configuration file was read
    uint32_t values[std::size(PARAMETERS)];
};

// Returns the current values. Reads the configuration file first if the driver was loaded again.
Values& getDriverParameterValues(const Port& port)
{
    Values& values = port.record<Values>("parameters");
    const uint32_t reloadCount = getDriverRecord(port).reloadCount;
    if (values.filled && values.reloadCount == reloadCount)
        return values;
    const std::vector<std::string> lines = readDriverParameterLines(port);
    for (size_t i = 0; i < std::size(PARAMETERS); ++i) {
        const Parameter& parameter = PARAMETERS[i];
        const auto configured =
            findConfiguredParameterValue(lines, port, parameter.name, parameter.low, parameter.high);
        values.values[i] = configured.value_or(parameter.defaultValue);
    }
    values.filled = 1;
    values.reloadCount = reloadCount;
    return values;
}

// Returns the parameters that this port has, as indexes in PARAMETERS.
std::vector<size_t> listParametersOfPort(const Port& port)
{
    const Generation portGeneration = port->sliMode >= 4 ? SLI4 : BELOW_SLI4;
    const bool hasPriority = portGeneration == SLI4 && port.getNumericSetting("frame-priority");
    std::vector<size_t> indexes;
    for (size_t i = 0; i < std::size(PARAMETERS); ++i) {
        const Generation generation = PARAMETERS[i].generation;
        if (generation == ANY || generation == portGeneration || (generation == WITH_FRAME_PRIORITY && hasPriority))
            indexes.push_back(i);
    }
    return indexes;
}

}  // namespace
}  // namespace sim

using namespace sim;

int GetCfgParam(int board, KdlParameter* parameters)
{
    // Unlike most functions of the driver library, this function returns the number of parameters, or 0 after a
    // failure.
    int count = 0;
    const int result = runOnBoard(board, __func__, [&](Port& port) {
        if (!parameters)
            return KDL_FAILED;
        const Values& values = getDriverParameterValues(port);
        // A test can select one more parameter that can be set for a single port.
        const std::string extraPortParameter = port.setting("port-parameter");
        for (size_t position : listParametersOfPort(port)) {
            const Parameter& from = PARAMETERS[position];
            const uint16_t flags = from.name == extraPortParameter ? from.flags | PORT : from.flags;
            KdlParameter& to = parameters[count++];
            to = {.low = from.low,
                  .high = from.high,
                  .defaultValue = from.defaultValue,
                  .current = values.values[position],
                  .flags = flags,
                  .activation = from.activation};
            copyTextAndFill(to.name, from.name);
            copyTextAndFill(to.help, from.help);
        }
        fillRestWithMeaninglessBytes(parameters, size_t(count) * sizeof *parameters,
                                     KDL_MAX_PARAMETERS * sizeof *parameters);
        return KDL_OK;
    });
    return result == KDL_OK ? count : 0;
}

int SetCfgParam(int board, uint32_t index, uint32_t value)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        const std::vector<size_t> indexes = listParametersOfPort(port);
        if (index >= indexes.size())
            return KDL_FAILED;
        const Parameter& parameter = PARAMETERS[indexes[index]];
        const bool canChange = parameter.activation == AT_ONCE || parameter.activation == LINK_RESET;
        // The default value is always allowed, even if it is outside the range.
        const bool isInRange = (value >= parameter.low && value <= parameter.high) || value == parameter.defaultValue;
        if (!canChange || !isInRange)
            return KDL_FAILED;
        getDriverParameterValues(port).values[indexes[index]] = value;
        return KDL_OK;
    });
}
