// For tests on a host whose model knows converged adapters: those of the service's tree. Calls that take the name of a
// function (ConvergedNames.h) then reach that tree. The tests stand in a folder of their own below tests/, whose
// CMakeLists.txt says model_test_program(NAME); that links ModelEnumeration.cpp in place of the library's enumeration,
// which finds nothing. Everything else is the library's.
//
//     // run: simhost --scenario converged.scn
//     TEST_F(ModelTest, TheBeaconShines)
//     {
//         EXPECT_EQ(LRM_DiagBeacon(FIRST_NIC, RM_BEACON_ON), 0u);
//         EXPECT_EQ(service.at(converged::PORT).text("BeaconState"), "Enabled");
#pragma once

#include "rmapi/adapters/inventory/Capabilities.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestService.h"

// Off: adapters make their ports and functions before the properties of their controllers are known.
inline bool controllersAreReadFirst = true;

class ModelTest : public AdapterTest {
protected:
    ModelTest()
    {
        controllersAreReadFirst = true;
        rebuildModel();
    }
    ~ModelTest() override { RizResetBoardMap(); }

    // Builds inventory and model anew, from adapters and tree as they are now. Its calls are not counted.
    void rebuildModel()
    {
        startLocalAdapters();
        sim::resetCallCounts();
        service.clearCalls();
    }

    // As the service tells them, but for the dumps of configuration space, which are part of reading a function.
    std::string takeChanges()
    {
        std::string text = service.takeChanges();
        for (size_t dump; (dump = text.find("PCIConfigRegion")) != std::string::npos;) {
            const size_t begin = text.rfind("Dump", dump);
            text.erase(begin, text.find(')', dump) + 2 - begin);
        }
        return text.substr(0, text.find_last_not_of(' ') + 1);
    }

    // The older adapter becomes one of the generation that has a throttle and VN-tags.
    void makeSecondGeneration()
    {
        service.at(converged::OLDER_ADAPTER).set("Description", "Bandcore 2 2-port 10Gb Converged Network Adapter");
        service.at(converged::ISCSI).set("PCI/DeviceID", "0x0702");
        rebuildModel();
    }

    TestService service;
};
