// The fixture of tests of targets, LUNs and bindings.
#pragma once

#include <vector>

#include "RmStorage.h"
#include "simulation/adapters/Scsi.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/InventoryTest.h"

class StorageTest : public InventoryTest {
protected:
    StorageTest() { startInventory(); }

    using InventoryTest::wwpnOf;
    static HBA_NAME nameFromBytes(const uint8_t (&bytes)[8]) { return loadLe<HBA_NAME>(bytes); }
    static HBA_NAME targetWwpn(sim::Port& port, size_t index) { return nameFromBytes(sim::targets(port)[index].wwpn); }

    // Adds a target with these LUNs to the port, and returns the WWPN of the target. If `nqn` is not empty, the target
    // is an NVMe subsystem, and the LUNs are its namespaces.
    static HBA_NAME addTarget(sim::Port& port, const std::vector<sim::Lun>& luns, const char* nqn = "")
    {
        sim::Target added{.wwpn = {0x50, 0x2A, 0x5A, 0x5A, 1, 0, 0, ++s_targets}, .wwnn = {0x50, 0x2A, 0x5A, 0x5A, 2}};
        strcpy(added.nqn, nqn);
        EXPECT_TRUE(sim::addTarget(port, added, luns));
        return nameFromBytes(added.wwpn);
    }

    static uint64_t fcpLun(uint32_t number)
    {
        uint64_t lun;
        sim::encodeLun(&lun, number);
        return lun;
    }

private:
    inline static uint8_t s_targets = 0;
};

// An empty list with memory for CAPACITY entries of up to 600 bytes.
template <typename List, size_t CAPACITY = 8>
struct ListWithCapacity {
    alignas(8) uint8_t bytes[sizeof(List) + CAPACITY * 600] = {};

    List* operator->() { return reinterpret_cast<List*>(bytes); }
    operator List*() { return reinterpret_cast<List*>(bytes); }
};
