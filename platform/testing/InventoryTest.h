// For tests of the inventory and of what it knows: it is built anew for each of them.
#pragma once

#include <algorithm>

#include "platform/testing/AdapterTest.h"
#include "platform/testing/LocalAdapters.h"
#include "rmapi/adapters/inventory/Inventory.h"

class InventoryTest : public AdapterTest {
protected:
    InventoryTest()
    {
        inventory.ClearFeatureList();
        RizResetBoardMap();
    }

    const HbaPort& known(const sim::Port& port) const
    {
        const HbaPort* found = inventory.GetHbaPortObject(nameOf(port));
        if (!found)
            throw std::runtime_error("the inventory does not know the port");
        return *found;
    }

    // As the library starts.
    void start()
    {
        startLocalAdapters();
        ASSERT_EQ(inventory.InitCNAMgmt(0), 0);
    }

    CRizFeatureList& inventory = mainFeatureList();
};
