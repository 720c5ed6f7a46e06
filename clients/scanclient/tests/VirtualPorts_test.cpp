// run: simhost --scenario small_host.scn
// run: threads
// The whole way of a virtual port: from the call that creates it through the real daemon to a client.
#include "RmLibrary.h"
#include "RmVirtualPorts.h"
#include "clients/scanclient/tests/ClientTest.h"
#include "platform/adapters/Targets.h"
#include "platform/testing/AdapterTest.h"

namespace {

class ThroughTheDaemon : public AdapterTest {
protected:
    ThroughTheDaemon()
    {
        EXPECT_EQ(RM_InitLib(), 0u);  // tells where the daemon's start script lies
        HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_EVERY, &callbacks);
        EXPECT_EQ(HBADisc_StartupEx(0, 0, 0), 1);
    }
    ~ThroughTheDaemon() override
    {
        HBADisc_Terminate();
        RM_ExitLib();
    }

    // A cycle may have begun before whatever the test has done.
    bool comesToHave(uint32_t vports)
    {
        for (int cycle = 0; cycle < 10; ++cycle) {
            HBADisc_StartDiscoveryCycle();
            callbacks.take(1);
            uint32_t count = 1;
            HBADisc_GetVPorts(name, &vport, &count);
            if (count == vports && !listedPorts().empty())
                return true;
        }
        return false;
    }

    Callbacks callbacks;
    sim::Port& adapter = store().port(0);
    const HBA_NAME name = nameOf(adapter);
    discovery_vport_info vport{};
};

}  // namespace

TEST_F(ThroughTheDaemon, AVirtualPortComesAndGoes)
{
    ASSERT_TRUE(comesToHave(0));
    RM_VPORT_ATTRIBUTES made{.version = RM_VPORT_VERSION};
    ASSERT_EQ(RM_VPAutoGenGetNext({}, name, &made.wwpn, &made.wwnn), 0u);
    ASSERT_EQ(RM_VPCreate({}, name, &made, "guest"), 0u);
    ASSERT_TRUE(comesToHave(1));
    EXPECT_EQ(vport.wwpn, made.wwpn);
    EXPECT_EQ(vport.wwnn, made.wwnn);

    RM_NodeInfoEntry targets[8];
    uint32_t count = std::size(targets);
    EXPECT_EQ(HBADisc_GetVPortTargets(name, made.wwpn, targets, &count), 0);
    ASSERT_EQ(count, sim::targets(adapter).size());
    EXPECT_TRUE(sim::findTarget(adapter, targets[0].wwpn.wwn));

    ASSERT_EQ(RM_VPDelete({}, name, made.wwpn), 0u);
    EXPECT_TRUE(comesToHave(0));
}
