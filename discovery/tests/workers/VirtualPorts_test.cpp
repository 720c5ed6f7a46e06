#include "discovery/tests/workers/WorkerTest.h"

namespace {

class VirtualPorts : public WorkerTest {
protected:
    VirtualPorts()
    {
        api.vports = {{name(11), name(21)}, {name(12), name(22)}};
        api.vportTargets.resize(3);
        for (uint8_t i = 0; i < 3; ++i)
            api.vportTargets[i].PortWWN = name(i, 0x50);
    }

    RM_STATUS read() { return AddVPortInfo(&port, &worker, true); }
    std::vector<discovery_vport_info> listVPorts() const
    {
        std::vector<discovery_vport_info> vports(port.GetVPortCount());
        uint32_t count = port.GetVPortCount();
        port.GetVPorts(vports.data(), &count);
        return vports;
    }
};

}  // namespace

TEST_F(VirtualPorts, AreReadWithTheirTargets)
{
    port.AddVPort(CVPortEntry(name(99)));
    api.vportTargets[2].ScsiTargetNumber = 4;
    api.vportTargets[2].FcpLun = 0x0102;
    copyText(api.vportTargets[2].OSDeviceName, "/dev/sdx");
    EXPECT_EQ(read(), RM_STATUS_OK);
    ASSERT_EQ(listVPorts().size(), 2u);
    EXPECT_EQ(listVPorts()[1].wwpn, name(12));
    EXPECT_EQ(listVPorts()[1].wwnn, name(22));
    EXPECT_EQ(listVPorts()[1].targetCount, 3u);
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{1, 2, 64, 64}))
        << "the list of virtual ports is read twice, and each list of targets once";

    RM_NodeInfoEntry targets[3];
    uint32_t count = 3;
    port.GetVPortTargets(name(12), targets, &count);
    EXPECT_EQ(targets[2].wwpn, name(2, 0x50));
    EXPECT_EQ(targets[2].targetID, 4u);
    EXPECT_EQ(targets[2].FcpLun, 0x0102u);
    EXPECT_STREQ(targets[2].OSDeviceName, "/dev/sdx");
    EXPECT_EQ(targets[2].nodeState, uint32_t(NODE_STATE_READY));
}

TEST_F(VirtualPorts, TargetListIsReadAgainWhileItIsFull)
{
    api.isTooSmallReported = false;
    api.vports.resize(1);
    for (uint8_t i = 3; i < 150; ++i)
        api.vportTargets.push_back({.PortWWN = name(i, 0x50)});
    EXPECT_EQ(read(), RM_STATUS_OK);
    EXPECT_EQ(listVPorts()[0].targetCount, 150u);
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{1, 64, 128, 256}));

    api.capacities.clear();
    api.vportTargets.resize(0x10001);  // more than the largest list can contain, so each list is full
    EXPECT_EQ(read(), RM_STATUS_OK);
    EXPECT_EQ(api.capacities.size(), 12u);
    EXPECT_EQ(api.capacities.back(), 0x10000u);
}

TEST_F(VirtualPorts, StayIfTheyCannotBeRead)
{
    read();
    api.callStatuses["VPList"] = {BUSY};
    EXPECT_EQ(read(), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(listVPorts().size(), 2u);

    // The API announces more entries than a list can contain.
    api.callStatuses.clear();
    api.missingEntries = 100000;
    EXPECT_EQ(read(), RM_STATUS_ERROR_MEMORY);
    EXPECT_EQ(listVPorts().size(), 2u);

    // Only the targets cannot be read.
    api.missingEntries = 0;
    api.callStatuses["VPListTargets"] = {FAILED};
    EXPECT_EQ(read(), RM_STATUS_ERROR);
    ASSERT_EQ(listVPorts().size(), 2u) << "virtual ports must be listed without their targets";
    EXPECT_EQ(listVPorts()[0].targetCount, 0u);
}

TEST_F(VirtualPorts, VirtualFunctionsAreReadOnlyForNicFunctions)
{
    for (uint8_t i = 0; i < 70; ++i)
        api.virtualFunctions.push_back(name(i, 2));
    port.AddVF(name(0, 2));
    port.AddVF(name(200, 2));
    port.GetHbaInfo().functionFlags = FUNCTION_ISCSI;
    EXPECT_EQ(read(), RM_STATUS_OK);
    EXPECT_TRUE(api.calls.empty());
    port.GetHbaInfo().functionFlags = FUNCTION_NIC;
    EXPECT_EQ(read(), RM_STATUS_OK);
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{64, 70}));
    EXPECT_EQ(port.GetVFCount(), 71u)
        << "the two functions that were in the entry must stay; one of them is also in the new list";
    api.callStatuses["GetVirtualFunctionList"] = {NO_SUCH_FEATURE};
    EXPECT_EQ(read(), RM_STATUS_OK);
    EXPECT_EQ(port.GetVFCount(), 71u);
}
