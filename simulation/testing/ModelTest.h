// The fixture of tests of local converged adapters. On Linux, the library does not find such adapters. Therefore
// ModelEnumeration.cpp replaces the code that searches for them.
//
// Such tests are in a subfolder of tests/. Its CMakeLists.txt contains model_test_program(NAME). This is an example:
//
//     // CTest runs this file on a simulated host: --scenario converged.scn
//     TEST_F(ModelTest, EnablesBeacon)
//     {
//         EXPECT_EQ(LRM_DiagBeacon(FIRST_NIC, RM_BEACON_ON), RM_STATUS_OK);
//         EXPECT_EQ(service.at(converged::PORT).text("BeaconState"), "Enabled");
//     }
#pragma once

#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestService.h"

// If false, the library reads the ports and functions before it has read the properties of their controller. Normally,
// it reads the properties first.
inline bool readsControllersBeforePorts = true;

class ModelTest : public AdapterTest {
protected:
    ModelTest()
    {
        readsControllersBeforePorts = true;
        rebuildModel();
    }
    ~ModelTest() override { RizResetBoardMap(); }

    // Makes the library read all local adapters again, also the converged adapters in the simulated management service.
    // Then clears the records of calls.
    void rebuildModel()
    {
        initializeLocalAdapters();
        sim::resetCallCounts();
        service.clearCalls();
    }

    // Returns the changes like TestService::takeWritesAndActions(), but without dumps of the PCI configuration space.
    // The library creates such a dump whenever it reads a function.
    std::string takeWritesAndActions()
    {
        std::string text = service.takeWritesAndActions();
        // The text contains a dump in this form: "DumpNICPCIConfigRegion(0,64) ".
        size_t dump = text.find("PCIConfigRegion");
        while (dump != std::string::npos) {
            const size_t begin = text.rfind("Dump", dump);
            const size_t end = text.find(')', dump) + strlen(") ");
            text.erase(begin, end - begin);
            dump = text.find("PCIConfigRegion");
        }
        return text.substr(0, text.find_last_not_of(' ') + 1);
    }

    // Changes the older of the two converged adapters into one of the second generation. Such an adapter supports the
    // attributes PfcThrottleState and VNTagState.
    void changeToSecondGeneration()
    {
        service.at(converged::OLDER_ADAPTER).set("Description", "Bandcore 2 2-port 10Gb Converged Network Adapter");
        service.at(converged::ISCSI).set("PCI/DeviceID", "0x0702");
        rebuildModel();
    }

    TestService service;
};
