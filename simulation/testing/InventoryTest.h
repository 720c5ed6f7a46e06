// The fixture of tests of the inventory. The inventory is empty at the start of each test, until the test calls
// startInventory().
#pragma once

#include <algorithm>

#include "rmapi/adapters/inventory/Inventory.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class InventoryTest : public AdapterTest {
protected:
    InventoryTest()
    {
        inventory.ClearFeatureList();
        RizResetBoardMap();
    }

    const HbaPort& inventoryPort(const sim::Port& port) const
    {
        const HbaPort* found = inventory.GetHbaPortObject(wwpnOf(port));
        if (!found)
            throw std::runtime_error("the inventory does not contain the port");
        return *found;
    }

    // Builds the inventory, in the same way as the start of the library does.
    void startInventory()
    {
        initializeLocalAdapters();
        ASSERT_EQ(inventory.InitCNAMgmt(0), 0);
    }

    CRizFeatureList& inventory = getInventory();
};
