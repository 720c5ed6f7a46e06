// A function for the native methods that add hosts
#pragma once

#include <cstdint>

// Adds a host as a CIM host, with the credentials that the front end has stored. If `startsDiscoveryCycle` is 1, a
// discovery cycle starts afterwards. Returns an OobHostResult.
int AddCIMHostWithDefaults(const char* host, uint32_t startsDiscoveryCycle);
