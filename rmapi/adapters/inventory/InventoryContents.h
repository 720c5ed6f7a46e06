// What the inventory holds once it is built, and the two steps of building it.
#pragma once

#include "rmapi/adapters/inventory/Cards.h"
#include "rmapi/adapters/inventory/Inventory.h"

struct InventoryContents {
    uint32_t boardCount = 0;  // of the map that it was built from
    std::vector<std::unique_ptr<HbaPort>> ports;
    HbaPortList portList;
    std::map<uint64_t, HbaPort*> portsByWwn;  // the bytes of the name as one number
    std::map<uint32_t, HbaPort*> portsByBoard;
    std::vector<std::unique_ptr<HbaAdapter>> adapters;
    Cards asicContainers;

    // Of the host, as they were when the inventory was built.
    bool isSriovSupportedByOs = false;
    bool isSecureMgmtEnabled = false;
    bool isFileSystemReadOnly = false;
};

// Null when the board has no port name. log: may be null.
std::unique_ptr<HbaPort> createHbaPort(int board, HBAFeatureLogFile* log);

// Makes the adapters of the FC ports, names their ports and numbers the adapters that share a serial number. FCoE
// functions are left to the model of converged adapters.
void groupPortsIntoAdapters(InventoryContents& contents);
