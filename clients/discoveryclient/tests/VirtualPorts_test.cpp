// CTest runs this file on a simulated host: --scenario small_host.scn
// ./test.sh tsan also runs this file, to find data races.
//
// The real daemon finds a virtual port, and reports it to the client.
#include "RmLibrary.h"
#include "RmVirtualPorts.h"
#include "clients/discoveryclient/tests/ClientTest.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"

namespace {

class VirtualPorts : public AdapterTest {
protected:
    VirtualPorts()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);  // sets the path of the daemon's start script
        HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_EVERY, &m_callbacks);
        constexpr uint32_t ALL_HOSTS = 0;  // for the parameter `localOnly`
        constexpr int STARTED = 1;
        EXPECT_EQ(HBADisc_StartupEx(UNUSED_INTERVAL, UNUSED_INTERVAL, ALL_HOSTS), STARTED);
    }
    ~VirtualPorts() override
    {
        HBADisc_Terminate();
        RM_ExitLib();
    }

    // Waits until the client lists this number of virtual ports (0 or 1). The first cycle may have begun before the
    // last change.
    bool waitForVportCount(uint32_t expectedCount)
    {
        constexpr int MAX_CYCLES = 10;
        for (int cycle = 0; cycle < MAX_CYCLES; ++cycle) {
            HBADisc_StartDiscoveryCycle();
            m_callbacks.takeCalls(1);
            uint32_t count = 1;
            HBADisc_GetVPorts(m_name, &m_vport, &count);
            if (count == expectedCount && !listedPorts().empty())
                return true;
        }
        return false;
    }

    static constexpr HBA_NAME LOCAL_HOST{};

    Callbacks m_callbacks;
    sim::Port& m_port = simulatedAdapters().port(0);
    const HBA_NAME m_name = wwpnOf(m_port);
    discovery_vport_info m_vport{};
};

}  // namespace

TEST_F(VirtualPorts, AreListedWithTheirTargetsUntilTheyAreDeleted)
{
    // waitForVportCount() runs discovery cycles until the port has this number of virtual ports, and stores the virtual
    // port in m_vport.
    ASSERT_TRUE(waitForVportCount(0)) << "the port is not listed, or already has a virtual port";
    RM_VPORT_ATTRIBUTES newVport{.version = RM_VPORT_VERSION};
    ASSERT_EQ(RM_VPAutoGenGetNext(LOCAL_HOST, m_name, &newVport.wwpn, &newVport.wwnn), RM_STATUS_OK);

    ASSERT_EQ(RM_VPCreate(LOCAL_HOST, m_name, &newVport, "guest"), RM_STATUS_OK);
    ASSERT_TRUE(waitForVportCount(1)) << "the client does not list the new virtual port";
    EXPECT_EQ(m_vport.wwpn, newVport.wwpn);
    EXPECT_EQ(m_vport.wwnn, newVport.wwnn);

    // The virtual port has the same targets as its physical port. The test compares their number and the first target.
    RM_NodeInfoEntry targets[8];
    uint32_t count = std::size(targets);
    EXPECT_EQ(HBADisc_GetVPortTargets(m_name, newVport.wwpn, targets, &count), 0) << "not all targets fit";
    ASSERT_EQ(count, sim::targets(m_port).size());
    EXPECT_TRUE(sim::findTarget(m_port, targets[0].wwpn.wwn)) << "the physical port has no such target";

    ASSERT_EQ(RM_VPDelete(LOCAL_HOST, m_name, newVport.wwpn), RM_STATUS_OK);
    EXPECT_TRUE(waitForVportCount(0)) << "the client still lists the deleted virtual port";
}
