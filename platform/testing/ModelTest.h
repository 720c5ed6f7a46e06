// For tests on a host whose model knows converged adapters: those of the service's tree. Calls that take the name of a
// function (ConvergedNames.h) then reach that tree. The tests stand in a folder of their own below tests/, whose
// CMakeLists.txt says model_test_program(NAME); that links ModelEnumeration.cpp in place of the library's enumeration,
// which finds nothing. Everything else is the library's.
//
//     // run: simhost --scenario converged.scn
//     TEST_F(ModelTest, TheBeaconShines)
//     {
//         EXPECT_EQ(LRM_DiagBeacon(FIRST_NIC, RM_BEACON_ON), 0u);
//         EXPECT_EQ(service.changes(), "BeaconState=Enabled");
#pragma once

#include "platform/testing/ConvergedNames.h"
#include "platform/testing/LocalAdapters.h"
#include "platform/testing/TestService.h"
#include "rmapi/adapters/inventory/Capabilities.h"

// Off: adapters make their ports and functions before the properties of their controllers are known.
inline bool controllersAreReadFirst = true;

class ModelTest : public AdapterTest {
protected:
    ModelTest()
    {
        controllersAreReadFirst = true;
        restart();
    }
    ~ModelTest() override { RizResetBoardMap(); }

    // Builds inventory and model anew, from adapters and tree as they are now. Its calls are not counted.
    void restart()
    {
        startLocalAdapters();
        sim::resetCallCounts();
        service.forget();
    }

    TestService service;
};
