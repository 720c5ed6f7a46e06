// Reads scenario files, which list the adapters of a simulated host. The first lines of simulation/scenarios/kinds.scn
// describe the format.
#pragma once

#include <string>
#include <vector>

#include "simulation/adapters/PortState.h"

namespace sim {

struct ScenarioPort {
    PortState state;
    size_t settingsIndex;  // index in Scenario::settings
};

struct Scenario {
    std::vector<ScenarioPort> ports;
    // Each text contains lines of the form "key=value\n". The first text contains the settings of the whole host. The
    // others contain settings of ports; ports with equal settings share one text.
    std::vector<std::string> settings;
};

// Reads a scenario file. Returns false if the file contains a mistake; `error` is then "FILE:LINE: REASON".
bool readScenario(const std::string& file, Scenario& scenario, std::string& error);

// Finds a key in the lines of one text of Scenario::settings. Returns the value and its length, or null if the lines do
// not contain the key.
const char* findSetting(const char* lines, size_t size, const char* key, size_t& length);

// Replaces each sequence like \xE9 by the byte with this hexadecimal value.
std::string unescapeBytes(std::string text);

// Parses a decimal number, or a hexadecimal number after "0x". Returns false for any other text.
bool parseNumber(const std::string& text, uint64_t& value);

// Parses "up", "down", "loopback" or "unplugged".
bool parseLinkState(const std::string& text, LinkState& state);

// Parses a complete port or node name, for example 10:00:02:d0:f0:00:00:01.
bool parseWwn(const std::string& text, uint8_t (&name)[8]);

}  // namespace sim
