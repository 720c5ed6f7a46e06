// The fixture for tests in which a worker reads the port that Api.h simulates.
#pragma once

#include <gtest/gtest.h>

#include "RmAttributes.h"
#include "discovery/PortWorker.h"
#include "discovery/tests/HbaListTest.h"
#include "discovery/tests/workers/Api.h"

constexpr HBA_NAME PORT = name(1);

class WorkerTest : public testing::Test {
protected:
    WorkerTest()
    {
        api = {};
        api.attributes = {{HostName, "alpha"},          {Manufacturer, MAKER},
                          {FamilyCode, 0xE300u},        {SerialNumber, "SN1"},
                          {PciFunctionNumber, 3u},      {PciBusNumber, 7u},
                          {FabricName, name(9)},        {NodeWWN, name(8)},
                          {VpdPortNumber, "2"},         {VpdModelName, "KZ320"},
                          {Model, "the second choice"}, {PortState, 0x102u /* only the lowest byte counts */},
                          {CnaHbaAttr559, 5u},          {PhysicalPortState, 0x10006u}};
        worker.Enable();
    }

    // Reads the attributes of the port, which is a port of a remote host.
    RM_STATUS readPortAttributes() { return GetRemotePortAttr(&port, &worker); }

    static constexpr char MAKER[] = "Dovove";
    CRizTpThread worker;
    CHbaEntry port{portInfo(PORT), false};
};
