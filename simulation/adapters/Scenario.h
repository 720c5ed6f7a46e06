// A scenario file: which adapters a simulated host has. Its form is told at the top of simulation/scenarios/kinds.scn.
#pragma once

#include <string>
#include <vector>

#include "simulation/adapters/PortState.h"

namespace sim {

// Settings are lines "key=value\n"; ports that were written once and repeated share theirs.
struct ScenarioPort {
    PortState state;
    size_t settingsIndex;  // index in Scenario::settings
};

struct Scenario {
    std::vector<ScenarioPort> ports;
    std::vector<std::string> settings;  // the first is the host's
};

// False with "FILE:LINE: what is wrong" in error.
bool readScenario(const std::string& file, Scenario& scenario, std::string& error);

// The value of a key in lines of settings; null when it is not there.
const char* findSetting(const char* lines, size_t size, const char* key, size_t& length);

// A value as it is meant: each \xE9 becomes its byte.
std::string unescapeBytes(std::string text);

// Decimal or 0x; false when the text is anything else.
bool parseNumber(const std::string& text, uint64_t& value);

// up, down, loopback or unplugged.
bool parseLinkState(const std::string& text, LinkState& state);

// A port or node name in full: 10:00:02:d0:f0:00:00:01
bool parseWwn(const std::string& text, uint8_t (&name)[8]);

}  // namespace sim
