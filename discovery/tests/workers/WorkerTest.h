// The fixture for tests in which a worker reads the port that Api.h simulates.
#pragma once

#include <gtest/gtest.h>

#include "RmAttributes.h"
#include "discovery/PortWorker.h"
#include "discovery/tests/HbaListTest.h"
#include "discovery/tests/workers/Api.h"

constexpr HBA_NAME PORT = wwn(1);

class WorkerTest : public testing::Test {
protected:
    WorkerTest()
    {
        api = {};
        api.attributes = {{HostName, "alpha"},
                          {Manufacturer, MAKER},
                          {FamilyCode, uint32_t(FAMILY)},
                          {SerialNumber, "SN1"},
                          {PciFunctionNumber, PCI_FUNCTION},
                          {PciBusNumber, PCI_BUS},
                          {FabricName, FABRIC_NAME},
                          {NodeWWN, NODE_NAME},
                          {VpdPortNumber, "2"},
                          {VpdModelName, VPD_MODEL},
                          {Model, OTHER_MODEL},
                          {PortState, 0x102u /* only the lowest byte counts */},
                          {CnaHbaAttr559, PHYSICAL_PORT},
                          {PhysicalPortState, 0x10006u /* only the lowest byte counts */}};
        worker.Enable();
    }

    RM_STATUS readPortAttributes() { return GetRemotePortAttr(&port, &worker); }

    static constexpr char MAKER[] = "Dovove";
    // The texts of two attributes that can describe the model of the adapter: VpdModelName and Model.
    static constexpr char VPD_MODEL[] = "model in the VPD", OTHER_MODEL[] = "other model text";
    static constexpr uint16_t FAMILY = 0xE300;  // the attribute FamilyCode, which is also the adapter type
    static constexpr uint32_t PCI_FUNCTION = 3, PCI_BUS = 7, PHYSICAL_PORT = 5;
    static constexpr HBA_NAME NODE_NAME = wwn(8), FABRIC_NAME = wwn(9);

    CRizTpThread worker;
    CHbaEntry port{portInfo(PORT), REMOTE_PORT};
};
