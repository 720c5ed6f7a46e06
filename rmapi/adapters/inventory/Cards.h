// Cards: adapters that share a serial number. The inventory and the model of converged adapters each have their own.
#pragma once

#include <string_view>

#include "rmapi/adapters/inventory/Inventory.h"

using Cards = std::map<std::string, std::unique_ptr<AsicContainerBase>>;  // by serial number

// True for what adapters tell in place of a serial number or a model.
bool isPlaceholderText(std::string_view text);

void addAdapterToCard(Cards& cards, AdapterBase& adapter);
void assignAsicNumbers(const Cards& cards);  // from 1 on, on each card
