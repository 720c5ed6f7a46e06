// Groups adapters into cards. A card has several ASICs with the same serial number, and each ASIC counts as an adapter.
// The inventory and CRizCNAMgmt have separate lists of cards.
#pragma once

#include <string_view>

#include "rmapi/adapters/inventory/Inventory.h"

using Cards = std::map<std::string, std::unique_ptr<AsicContainerBase>>;  // by serial number

// Returns true for the texts that adapters report if they have no serial number or model name, such as "N/A".
bool isPlaceholderText(std::string_view text);

void addAdapterToCard(Cards& cards, AdapterBase& adapter);
// Numbers the adapters of each card, beginning with 1.
void assignAsicNumbers(const Cards& cards);
