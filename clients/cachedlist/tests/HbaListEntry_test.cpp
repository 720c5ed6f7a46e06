// CTest runs this file with: simhost --scenario none --speed 2
// ./test.sh tsan runs this file, too.
//
// These tests use a scripted daemon, because simulated adapters cannot make these changes.
#include "clients/cachedlist/tests/ListTest.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Record = hba_discovery_info_V3;

// A cached list that receives pushes from a scripted daemon. Undiscovered ports stay in the list.
class Pushes : public testing::Test {
protected:
    Pushes()
    {
        record.hasProxyIp = 1;
        HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_NEVER);
    }
    ~Pushes() override { HBAList_TerminateEnum(); }

    // Pushes a list with these ports, and returns the types of the events that the callback then receives. Each push
    // also reports the end of an update, by which this function notices that all other events have come.
    std::vector<uint32_t> pushAndTakeEvents(std::vector<std::string> ports)
    {
        const size_t before = listener.count(HBALIST_DIRECTED_DONE);
        daemon.setPorts(std::move(ports));
        daemon.push(DISC_REASON_CHANGED | DISC_REASON_DIRECTED);
        EXPECT_TRUE(listener.waitFor(HBALIST_DIRECTED_DONE, before + 1)) << "the callback has not received the push";
        std::vector<uint32_t> types;
        for (const auto& [type, name] : listener.takeEvents())
            types.push_back(type);
        return types;
    }
    // Like pushAndTakeEvents(), with the port of `record`.
    std::vector<uint32_t> pushRecordAndTakeEvents() { return pushAndTakeEvents({bytesOf(record)}); }

    Record record{};
    ScriptedDaemon daemon;
    Listener listener;
};

}  // namespace

TEST_F(Pushes, ReportChangesOfCertainFieldsOnly)
{
    HBAList_EnumHbasV4(Listener::callback, &listener);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    ASSERT_THAT(pushRecordAndTakeEvents(), ElementsAre(HBALIST_ADDED));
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
        {"number of ports that have found the port", [](Record& port) { port.foundOnCount = 1; }, true},
        {"unused bytes after the host name", [](Record& port) { port.info.hostName[5] = 'x'; }, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.field);
        row.change(record);
        if (row.isReported)
            EXPECT_THAT(pushRecordAndTakeEvents(), ElementsAre(HBALIST_INFO_CHANGED));
        else
            EXPECT_THAT(pushRecordAndTakeEvents(), IsEmpty());
        EXPECT_THAT(pushRecordAndTakeEvents(), IsEmpty()) << "the same record must not be reported again";
    }

    // A port that is missing in the next push must be reported, although this push arrives in the same second as the
    // last one.
    EXPECT_THAT(pushAndTakeEvents({}), ElementsAre(HBALIST_UNDISCOVERED));
}

TEST_F(Pushes, IdentifyVirtualPortsByTheirNames)
{
    // The port has two virtual ports: number 2 has no target, and number 3 has one.
    HBAList_EnumHbasV2(Listener::callback, &listener);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    const std::string port = portBytes(1, {.vports = 2}), vportWithoutTarget = vportBytes(2, 0),
                      vportWithTarget = vportBytes(3, 1), target = targetBytes("/dev/sda");
    EXPECT_THAT(pushAndTakeEvents({port + vportWithoutTarget + vportWithTarget + target}), ElementsAre(HBALIST_ADDED));

    // If only the order of the virtual ports is different, no change is reported.
    EXPECT_THAT(pushAndTakeEvents({port + vportWithTarget + vportWithoutTarget + target}), IsEmpty());

    // If a new virtual port replaces an old one, a change is reported.
    const std::string newVport = vportBytes(4, 0);
    EXPECT_THAT(pushAndTakeEvents({port + vportWithTarget + newVport + target}),
                ElementsAre(HBALIST_VPORT_TARGETS_CHANGED));
}

TEST_F(Pushes, AreIgnoredDuringAPauseAndEndNoKilledCycle)
{
    HBAList_EnumHbas(Listener::callback, &listener);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    ASSERT_THAT(pushRecordAndTakeEvents(), ElementsAre(HBALIST_ADDED));

    // During a pause, the callback receives no changes.
    HBAList_PauseDiscovery();
    daemon.setPorts({});
    daemon.push(DISC_REASON_CHANGED);
    EXPECT_FALSE(listener.waitFor(HBALIST_UNDISCOVERED, 1, 2s)) << "a change was reported during the pause";

    // A request ends the pause. After HBAList_KillDiscoveryCycle(), the end of the cycle is not reported.
    HBAList_DoDiscoveryNow();
    HBAList_KillDiscoveryCycle();
    daemon.push(DISC_REASON_FORCED);
    EXPECT_THAT(pushAndTakeEvents({}), ElementsAre(HBALIST_UNDISCOVERED));
    EXPECT_EQ(listener.count(HBALIST_ON_DEMAND_CYCLE_DONE), 0u);
}
