// The fixture of tests of local converged adapters. The library finds such adapters only on other systems than Linux.
// So these tests replace the code that searches for them by ModelEnumeration.cpp, which finds the adapters of the
// simulated management service. The rest is the code of the library.
//
// Such tests are in a subfolder of tests/. Its CMakeLists.txt contains model_test_program(NAME). The test calls
// functions of the API with a name from ConvergedNames.h, and checks the tree of the management service:
//
//     // run: simhost --scenario converged.scn
//     TEST_F(ModelTest, EnablesBeacon)
//     {
//         EXPECT_EQ(LRM_DiagBeacon(FIRST_NIC, RM_BEACON_ON), RM_STATUS_OK);
//         EXPECT_EQ(service.at(converged::PORT).text("BeaconState"), "Enabled");
#pragma once

#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestService.h"

// If this is false, adapters create their ports and functions before the properties of their controllers have been
// read.
inline bool controllersAreReadFirst = true;

class ModelTest : public AdapterTest {
protected:
    ModelTest()
    {
        controllersAreReadFirst = true;
        rebuildModel();
    }
    ~ModelTest() override { RizResetBoardMap(); }

    // Builds the inventory and the model again, from the current adapters and the current tree. The calls for this are
    // not recorded.
    void rebuildModel()
    {
        startLocalAdapters();
        sim::resetCallCounts();
        service.clearCalls();
    }

    // Returns the changes like TestService::takeChanges(), but without dumps of the PCI configuration space. The
    // library creates such a dump whenever it reads a function.
    std::string takeChanges()
    {
        std::string text = service.takeChanges();
        for (size_t dump; (dump = text.find("PCIConfigRegion")) != std::string::npos;) {
            const size_t begin = text.rfind("Dump", dump);
            text.erase(begin, text.find(')', dump) + 2 - begin);
        }
        return text.substr(0, text.find_last_not_of(' ') + 1);
    }

    // Changes the older adapter into one of the second generation, which supports a throttle and VN-tags.
    void changeToSecondGeneration()
    {
        service.at(converged::OLDER_ADAPTER).set("Description", "Bandcore 2 2-port 10Gb Converged Network Adapter");
        service.at(converged::ISCSI).set("PCI/DeviceID", "0x0702");
        rebuildModel();
    }

    TestService service;
};
