// The contents of the inventory (Inventory.h), and the two steps that build them.
#pragma once

#include "rmapi/adapters/inventory/Cards.h"
#include "rmapi/adapters/inventory/Inventory.h"

struct InventoryContents {
    uint32_t boardCount = 0;  // size of the board map from which the inventory was built
    std::vector<std::unique_ptr<HbaPort>> ports;
    HbaPortList portList;
    std::map<uint64_t, HbaPort*> portsByWwn;  // the key contains the 8 bytes of the WWPN
    std::map<uint32_t, HbaPort*> portsByBoard;
    std::vector<std::unique_ptr<HbaAdapter>> adapters;
    Cards asicContainers;

    // Properties of the host, which are read only once, when the inventory is built.
    bool isSriovSupportedByOs = false;
    bool isSecureMgmtEnabled = false;
    bool isFileSystemReadOnly = false;
};

// Creates the inventory's object for a port, and reads the data of the port. Returns null if the WWPN of the port is
// not known. The log can be null.
std::unique_ptr<HbaPort> createHbaPort(int board, HBAFeatureLogFile* log);

// Creates an object for each adapter from its FC ports, reads the names of the ports, and numbers the adapters with the
// same serial number. Ignores FCoE functions, which are in CRizCNAMgmt.
void groupPortsIntoAdapters(InventoryContents& contents);
