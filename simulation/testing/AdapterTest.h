// The fixture of all tests that use simulated adapters. A test file must begin with the first comment below, so that
// CMake runs the tests on a simulated host:
//
//     // CTest runs this file on a simulated host.
//
//     TEST_F(AdapterTest, EnablesBeacon)
//     {
//         sim::Port& port = this->port(DIREZOV_G5);  // the first port of this family
//         EXPECT_EQ(CRM_SetBeacon(port->board, 1), RM_STATUS_OK);
//     }
//
// Before each test, the adapters get the state that the scenario describes, and all faults and counted calls are
// removed.
#pragma once

#include <gtest/gtest.h>

#include <stdexcept>

#include "RmTypes.h"
#include "common/Bytes.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Faults.h"
#include "simulation/adapters/Store.h"
#include "simulation/testing/AdapterKinds.h"

namespace sim {
// Returns the WWPN. The functions of the management API identify a port by this name.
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
            throw std::runtime_error(
                "this test needs a simulated host: begin its file with \"// CTest runs this file on a simulated "
                "host.\"");
        sim::removeAllFaults();
        sim::Store::get()->restoreInitialState();
        sim::resetCallCounts();
    }

    static sim::Store& simulatedAdapters() { return *sim::Store::get(); }

    // Returns a port with this PCI device id. If the scenario has several such ports, `index` selects one of them: 0 is
    // the one that comes first in the scenario.
    static sim::Port& port(uint16_t deviceId, int index = 0)
    {
        for (int i = 0; i < simulatedAdapters().portCount(); ++i) {
            if (simulatedAdapters().port(i)->deviceId != deviceId)
                continue;
            if (index == 0)
                return simulatedAdapters().port(i);
            --index;
        }
        throw std::runtime_error("the scenario has no such port");
    }

    // Returns the WWPN, by which the management API identifies a port.
    static HBA_NAME wwpnOf(const sim::Port& port) { return loadLe<HBA_NAME>(port->wwpn); }
};
