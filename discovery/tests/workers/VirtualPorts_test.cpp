#include "discovery/tests/workers/WorkerTest.h"

namespace {

// The simulated port has two virtual ports, with three targets each.
class VirtualPorts : public WorkerTest {
protected:
    VirtualPorts()
    {
        api.vports = {{FIRST, FIRST_NODE}, {SECOND, SECOND_NODE}};
        api.vportTargets.resize(3);
        for (uint8_t i = 0; i < 3; ++i)
            api.vportTargets[i].PortWWN = targetName(i);
    }

    static constexpr HBA_NAME targetName(uint8_t number) { return wwn(number, 0x50); }

    // Reads the virtual ports into the entry `port`. For a NIC function, this reads the virtual functions instead.
    RM_STATUS readVPorts() { return AddVPortInfo(&port, &worker, IN_BAND); }
    std::vector<discovery_vport_info> listVPorts() const
    {
        std::vector<discovery_vport_info> vports(port.GetVPortCount());
        uint32_t count = port.GetVPortCount();
        port.GetVPorts(vports.data(), &count);
        return vports;
    }

    static constexpr HBA_NAME FIRST = wwn(11), FIRST_NODE = wwn(21), SECOND = wwn(12), SECOND_NODE = wwn(22);
};

}  // namespace

TEST_F(VirtualPorts, AreReadWithTheirTargets)
{
    // The entry `port` contains a virtual port that the host no longer has. It must be replaced by the two virtual
    // ports of the host. Each of them has three targets.
    port.AddVPort(CVPortEntry(wwn(99)));

    // api.vportTargets is the list of three targets that the host reports for each of the two virtual ports. Only the
    // third target has a SCSI address and a device name.
    api.vportTargets[2].ScsiTargetNumber = 4;
    api.vportTargets[2].FcpLun = 0x0102;
    copyText(api.vportTargets[2].OSDeviceName, "/dev/sdx");

    EXPECT_EQ(readVPorts(), RM_STATUS_OK);
    ASSERT_EQ(listVPorts().size(), 2u);
    EXPECT_EQ(listVPorts()[1].wwpn, SECOND);
    EXPECT_EQ(listVPorts()[1].wwnn, SECOND_NODE);
    EXPECT_EQ(listVPorts()[1].targetCount, 3u);
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{1, 2, 64, 64}))
        << "the first list of virtual ports has capacity 1, which is too small, so the second has capacity 2; "
           "then the targets of both virtual ports are read, each time with capacity 64";

    // The third target of the second virtual port must contain the data that were set above.
    RM_NodeInfoEntry targets[3];
    uint32_t count = 3;
    port.GetVPortTargets(SECOND, targets, &count);
    EXPECT_EQ(targets[2].wwpn, targetName(2));
    EXPECT_EQ(targets[2].targetID, 4u);
    EXPECT_EQ(targets[2].FcpLun, 0x0102u);
    EXPECT_STREQ(targets[2].OSDeviceName, "/dev/sdx");
    EXPECT_EQ(targets[2].nodeState, uint32_t(NODE_STATE_READY));
}

TEST_F(VirtualPorts, TargetListIsReadAgainWhileItIsFull)
{
    // Some hosts report success even if a list is too small. So a full list may lack entries, and is read again with
    // twice the capacity.

    // The port has one virtual port with 150 targets. The fixture has already created some of them. The first value in
    // api.capacities belongs to the list of virtual ports.
    constexpr uint8_t TARGETS = 150;
    api.isTooSmallReported = false;
    api.vports.resize(1);
    for (uint8_t i = uint8_t(api.vportTargets.size()); i < TARGETS; ++i)
        api.vportTargets.push_back({.PortWWN = targetName(i)});
    EXPECT_EQ(readVPorts(), RM_STATUS_OK);
    EXPECT_EQ(listVPorts()[0].targetCount, 150u);
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{1, 64, 128, 256}));

    // The virtual port has more targets than the largest list can contain. The function must not try again after it has
    // used the largest list.
    constexpr uint32_t MAX_CAPACITY = 0x10000;
    api.capacities.clear();
    api.vportTargets.resize(MAX_CAPACITY + 1);
    EXPECT_EQ(readVPorts(), RM_STATUS_OK);
    EXPECT_EQ(api.capacities.size(), 12u) << "1 for the virtual ports, then 64, 128 and so on up to 65536";
    EXPECT_EQ(api.capacities.back(), MAX_CAPACITY);
}

TEST_F(VirtualPorts, StayIfTheyCannotBeRead)
{
    // The first reading finds two virtual ports. During the second reading, the port is busy.
    ASSERT_EQ(readVPorts(), RM_STATUS_OK);
    api.callStatuses["VPList"] = {BUSY};
    EXPECT_EQ(readVPorts(), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(listVPorts().size(), 2u);

    // The host announces more entries than a list can contain.
    api.callStatuses.clear();
    api.surplusCount = 100'000;
    EXPECT_EQ(readVPorts(), RM_STATUS_ERROR_MEMORY);
    EXPECT_EQ(listVPorts().size(), 2u);

    // The lists are correct again, but the targets cannot be read.
    api.surplusCount = 0;
    api.callStatuses["VPListTargets"] = {FAILED};
    EXPECT_EQ(readVPorts(), RM_STATUS_ERROR);
    ASSERT_EQ(listVPorts().size(), 2u) << "virtual ports must be listed without their targets";
    EXPECT_EQ(listVPorts()[0].targetCount, 0u);
}

TEST_F(VirtualPorts, OnlyNicFunctionsHaveVirtualFunctions)
{
    // `port` already contains the virtual functions 0 and 200, and the host reports 0 to 69. Function 200 must stay,
    // because readVPorts() only adds virtual functions.
    const auto functionAddress = [](uint8_t number) { return wwn(number, 2); };
    for (uint8_t i = 0; i < 70; ++i)
        api.virtualFunctions.push_back(functionAddress(i));
    port.AddVF(functionAddress(0));
    port.AddVF(functionAddress(200));

    // An iSCSI function has neither virtual ports nor virtual functions.
    port.GetHbaInfo().functionFlags = FUNCTION_ISCSI;
    EXPECT_EQ(readVPorts(), RM_STATUS_OK);
    EXPECT_EQ(api.calls, std::vector<std::string>());

    // The first call passes a list for 64 entries, so the virtual functions of a NIC are read twice.
    port.GetHbaInfo().functionFlags = FUNCTION_NIC;
    EXPECT_EQ(readVPorts(), RM_STATUS_OK);
    EXPECT_EQ(api.capacities, (std::vector<uint32_t>{64, 70}));
    EXPECT_EQ(port.GetVFCount(), 71u)
        << "the two functions that were in the entry must stay; one of them is also in the new list";

    // Virtual functions stay if the host does not support them any more.
    api.callStatuses["GetVirtualFunctionList"] = {NO_SUCH_FEATURE};
    EXPECT_EQ(readVPorts(), RM_STATUS_OK);
    EXPECT_EQ(port.GetVFCount(), 71u);
}
