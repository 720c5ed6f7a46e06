// For tests of the inventory and of what it knows: it is built anew for each of them.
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
            throw std::runtime_error("the inventory does not know the port");
        return *found;
    }

    // As the library starts.
    void startInventory()
    {
        startLocalAdapters();
        ASSERT_EQ(inventory.InitCNAMgmt(0), 0);
    }

    CRizFeatureList& inventory = mainFeatureList();
};
