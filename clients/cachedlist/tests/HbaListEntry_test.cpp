// run: simhost --scenario none --speed 2
// run: threads
//
// These tests use a scripted daemon, because simulated adapters cannot make these changes.
#include "clients/cachedlist/tests/ListTest.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Record = hba_discovery_info_V3;

class Pushes : public testing::Test {
protected:
    Pushes()
    {
        record.hasProxyIp = 1;
        HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_NEVER);
    }
    ~Pushes() override { HBAList_TerminateEnum(); }

    // Pushes a list with these ports, and returns the types of the events that the callback then receives.
    std::vector<uint32_t> push(std::vector<std::string> ports)
    {
        const size_t before = listener.count(HBALIST_DIRECTED_DONE);
        daemon.setPorts(std::move(ports));
        daemon.push(DISC_REASON_CHANGED | DISC_REASON_DIRECTED);
        EXPECT_TRUE(listener.waitFor(HBALIST_DIRECTED_DONE, before + 1));
        std::vector<uint32_t> types;
        for (const auto& [type, name] : listener.takeEvents())
            types.push_back(type);
        return types;
    }
    std::vector<uint32_t> push() { return push({bytesOf(record)}); }

    Record record{};
    ScriptedDaemon daemon;
    Listener listener;
};

}  // namespace

TEST_F(Pushes, ReportChangesOfCertainFieldsOnly)
{
    HBAList_EnumHbasV4(Listener::callback, &listener);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    ASSERT_THAT(push(), ElementsAre(HBALIST_ADDED));
    const struct {
        const char* field;
        void (*change)(Record&);
        bool isReported;
    } rows[] = {
        {"number in portId, after a byte 0", [](Record& port) { port.portId.numbers.pciBus = 7; }, true},
        {"proxy address", [](Record& port) { port.proxyIp.address[3] = 1; }, true},
        {"unused bytes after an IPv4 address", [](Record& port) { port.proxyIp.address[9] = 1; }, false},
        {"IP version", [](Record& port) { port.proxyIp.flags = RM_IP_V6; }, true},
        {"end of an IPv6 address", [](Record& port) { port.proxyIp.address[15] = 1; }, true},
        {"TCP port", [](Record& port) { port.proxyIp.port = 2000; }, true},
        {"number of ports that have found it", [](Record& port) { port.foundOnCount = 1; }, true},
        {"unused bytes after the host name", [](Record& port) { port.info.hostName[5] = 'x'; }, false},
    };
    for (const auto& row : rows) {
        row.change(record);
        EXPECT_EQ(push(), std::vector<uint32_t>(row.isReported, HBALIST_INFO_CHANGED)) << row.field;
        EXPECT_THAT(push(), IsEmpty()) << row.field;
    }
    // The next push arrives in the same second as the last push.
    EXPECT_THAT(push({}), ElementsAre(HBALIST_UNDISCOVERED));
}

TEST_F(Pushes, IdentifyVirtualPortsByTheirNames)
{
    HBAList_EnumHbasV2(Listener::callback, &listener);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    const std::string port = portBytes(1, {.vports = 2}), portWithoutTarget = vportBytes(2, 0),
                      portWithTarget = vportBytes(3, 1), target = targetBytes("/dev/sda");
    EXPECT_THAT(push({port + portWithoutTarget + portWithTarget + target}), ElementsAre(HBALIST_ADDED));

    // If only the order of the virtual ports is different, no change is reported.
    EXPECT_THAT(push({port + portWithTarget + portWithoutTarget + target}), IsEmpty());

    // If a new virtual port replaces an old one, a change is reported.
    EXPECT_THAT(push({port + portWithTarget + vportBytes(4, 0) + target}), ElementsAre(HBALIST_VPORT_TARGETS_CHANGED));
}

TEST_F(Pushes, AreIgnoredDuringAPauseAndEndNoKilledCycle)
{
    HBAList_EnumHbas(Listener::callback, &listener);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    ASSERT_THAT(push(), ElementsAre(HBALIST_ADDED));

    // During a pause, the callback receives no changes.
    HBAList_PauseDiscovery();
    daemon.setPorts({});
    daemon.push(DISC_REASON_CHANGED);
    EXPECT_FALSE(listener.waitFor(HBALIST_UNDISCOVERED, 1, 2s));

    // A request ends the pause. After HBAList_KillDiscoveryCycle(), the end of the cycle is not reported.
    HBAList_DoDiscoveryNow();
    HBAList_KillDiscoveryCycle();
    daemon.push(DISC_REASON_FORCED);
    EXPECT_THAT(push({}), ElementsAre(HBALIST_UNDISCOVERED));
    EXPECT_EQ(listener.count(HBALIST_ON_DEMAND_CYCLE_DONE), 0u);
}
