// The fixture of every test that works on simulated adapters. Its file begins with "// run: simhost".
//
//     TEST_F(AdapterTest, BeaconShines)
//     {
//         sim::Port& port = this->port(0xE200);
//         EXPECT_EQ(CRM_SetBeacon(port->board, 1), 0);
//         ...
//
// Each test finds the adapters as the scenario has them, no faults, and no call counted yet.
#pragma once

#include <gtest/gtest.h>

#include <stdexcept>

#include "RmTypes.h"
#include "common/Bytes.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/Store.h"

namespace sim {
// The WWPN, by which the management calls know a port.
inline HBA_NAME wwpnOf(const Port& port)
{
    return loadLe<HBA_NAME>(port->wwpn);
}
}  // namespace sim

class AdapterTest : public testing::Test {
protected:
    AdapterTest()
    {
        if (!sim::Store::get())
            throw std::runtime_error("the test needs a simulated host: \"// run: simhost\" in its first line");
        sim::removeAllFaults();
        sim::Store::get()->reset();
        sim::resetCallCounts();
    }

    static sim::Store& store() { return *sim::Store::get(); }

    // A port by its PCI device id; of several, the one at the given place in the scenario.
    static sim::Port& port(uint16_t deviceId, int index = 0)
    {
        for (int i = 0; i < store().portCount(); ++i) {
            if (store().port(i)->deviceId == deviceId && index-- == 0)
                return store().port(i);
        }
        throw std::runtime_error("the scenario has no such port");
    }

    // The name by which the libraries know a port.
    static HBA_NAME wwpnOf(const sim::Port& port) { return loadLe<HBA_NAME>(port->wwpn); }
};
