// The rules by which a Fibre Channel port has a capability or not. They are for capabilities that have a name.
#pragma once

#include "rmapi/adapters/inventory/Inventory.h"

// Tags below 100: 0, 1 or 2.
uint8_t SearchCommonHbaFeatureList(const HbaPort& port, uint32_t tag);
// The others: 0 or 1. Some ask the adapter; the caller holds the port's m_CommandLock.
uint8_t SearchSpecialHbaFeatureList(const HbaPort& port, uint32_t tag);
