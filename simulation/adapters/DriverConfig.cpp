// The configuration files of the driver:
//
//   drivers up to version 7  /etc/frfc.conf, with lines such as "int frfc_NAME = VALUE;"
//   later drivers            a modprobe file, with lines such as "options frfc frfc_NAME=VALUE ..."
#include <algorithm>
#include <cstdlib>
#include <fstream>

#include "simulation/adapters/Driver.h"

namespace sim {
namespace {

constexpr char OLD_CONFIG_FILE[] = "/etc/frfc.conf";
constexpr const char* MODPROBE_FILES[] = {"/etc/modprobe.d/riz-frfc.conf", "/etc/modprobe.conf"};
constexpr char OPTIONS[] = "options frfc ";
constexpr int LAST_OLD_VERSION = 7;

// Configuration files contain the names of parameters with underscores.
std::string replaceHyphensByUnderscores(std::string name)
{
    std::replace(name.begin(), name.end(), '-', '_');
    return name;
}

// Reads the number after "KEY =" in a line. Returns false if the line does not contain the whole key, or if the number
// is negative.
bool readNumberAfterKey(const std::string& line, const std::string& key, uint32_t& value)
{
    const auto isName = [](char c) { return isalnum(static_cast<unsigned char>(c)) || c == '_'; };
    const size_t position = line.find(key);
    if (position == std::string::npos || (position && isName(line[position - 1])))
        return false;
    const size_t sign = line.find_first_not_of(" \t", position + key.size());
    if (sign == std::string::npos || line[sign] != '=')
        return false;
    const long long number = strtoll(line.c_str() + sign + 1, nullptr, 0);
    value = static_cast<uint32_t>(number);
    return number >= 0;  // for a single port, -1 means that the port uses the value of all ports
}

}  // namespace

std::vector<std::string> readDriverParameterLines(const Port& port)
{
    const bool isOldDriver = atoi(port->driverVersion) <= LAST_OLD_VERSION;
    std::vector<std::string> lines;
    std::ifstream file(isOldDriver ? OLD_CONFIG_FILE : MODPROBE_FILES[0]);
    if (!isOldDriver && !file)
        file.open(MODPROBE_FILES[1]);
    for (std::string line; std::getline(file, line);) {
        line = line.substr(0, line.find('#'));
        if (isOldDriver || line.find(OPTIONS) != std::string::npos)
            lines.push_back(line);
    }
    return lines;
}

std::optional<uint32_t> findConfiguredParameterValue(const std::vector<std::string>& lines, const Port& port,
                                                     const char* parameter, uint32_t low, uint32_t high)
{
    const std::string name = replaceHyphensByUnderscores(parameter);
    std::optional<uint32_t> value;
    for (const std::string& key : {"frfc_" + name, "frfc" + std::to_string(getDriverInstance(port)) + "_" + name}) {
        for (const std::string& line : lines) {
            uint32_t found;
            if (readNumberAfterKey(line, key, found) && found >= low && found <= high)
                value = found;
        }
    }
    return value;
}

}  // namespace sim
