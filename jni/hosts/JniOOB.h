// What the natives that add a host share with the scan of address ranges.
#pragma once

#include <cstdint>

// With the credentials that the front end has stored. An OobHostResult.
int AddCIMHostWithDefaults(const char* host, uint32_t startCycle);
