// CTest runs this file on a simulated host: --scenario none --clock-speed 2
// ./test.sh tsan also runs this file, to find data races.
//
// Simulated adapters cannot change single fields of a port, such as the address of its host. So these tests use a
// scripted daemon.
#include "clients/cachedlist/tests/ListTest.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Record = hba_discovery_info_V3;

// Each push of the scripted daemon updates the cached list. Missing ports remain in the list, because the expiration
// time is HBALIST_EXPIRE_NEVER.
class Pushes : public testing::Test {
protected:
    Pushes()
    {
        record.hasProxyIp = 1;
        HBAList_SetUndiscoveredHbaExpirationTime(HBALIST_EXPIRE_NEVER);
    }
    ~Pushes() override { HBAList_TerminateEnum(); }

    // Pushes a list with these ports, and returns the types of the resulting events. HBALIST_DIRECTED_DONE is always
    // the last event.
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
    // Like pushAndTakeEvents(), for a list with a single port, which `record` describes.
    std::vector<uint32_t> pushRecordAndTakeEvents() { return pushAndTakeEvents({bytesOf(record)}); }

    Record record{};
    ScriptedDaemon daemon;
    Listener listener;
};

}  // namespace

TEST_F(Pushes, ReportChangesOfCertainFieldsOnly)
{
    // A scripted daemon pushes a list with one port, `record`. pushRecordAndTakeEvents() returns the types of the
    // events that the callback then receives.
    HBAList_EnumHbasV4(Listener::callback, &listener);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    ASSERT_THAT(pushRecordAndTakeEvents(), ElementsAre(HBALIST_ADDED));

    // Each row changes a field, in addition to the changes of the rows above. The change must be reported, unless the
    // field does not use the changed bytes.
    constexpr bool REPORTED = true, NOT_REPORTED = false;
    const struct {
        const char* field;
        void (*change)(Record&);
        bool isReported;
    } rows[] = {
        // The field portId contains either numbers or a text. These numbers begin with a zero byte, so the field would
        // look empty if it were compared as a text.
        {"numbers in portId", [](Record& port) { port.portId.numbers.pciBus = 7; }, REPORTED},
        {"IPv4 address", [](Record& port) { port.proxyIp.address[3] = 1; }, REPORTED},
        {"unused bytes after an IPv4 address", [](Record& port) { port.proxyIp.address[9] = 1; }, NOT_REPORTED},
        {"IP version", [](Record& port) { port.proxyIp.flags = RM_IP_V6; }, REPORTED},
        {"end of an IPv6 address", [](Record& port) { port.proxyIp.address[15] = 1; }, REPORTED},
        {"TCP port", [](Record& port) { port.proxyIp.port = 2000; }, REPORTED},
        {"foundOnCount", [](Record& port) { port.foundOnCount = 1; }, REPORTED},
        {"unused bytes after the host name", [](Record& port) { port.info.hostName[5] = 'x'; }, NOT_REPORTED},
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

    // The list must notice a missing port even if the last push with this port has arrived within the same second.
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

    // A new virtual port replaces an old one, so the number of virtual ports stays the same. This is reported as a
    // change of their targets.
    const std::string newVport = vportBytes(4, 0);
    EXPECT_THAT(pushAndTakeEvents({port + vportWithTarget + newVport + target}),
                ElementsAre(HBALIST_VPORT_TARGETS_CHANGED));
}

TEST_F(Pushes, AreIgnoredDuringAPauseAndDoNotReportTheEndOfAKilledCycle)
{
    // At first, the list contains one port, `record`. pushRecordAndTakeEvents() pushes this list, and
    // pushAndTakeEvents({}) pushes a list without ports. Both functions return the types of the events that the
    // callback then receives.
    HBAList_EnumHbas(Listener::callback, &listener);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    ASSERT_THAT(pushRecordAndTakeEvents(), ElementsAre(HBALIST_ADDED));

    // During a pause, the callback receives no changes.
    HBAList_PauseDiscovery();
    daemon.setPorts({});
    daemon.push(DISC_REASON_CHANGED);
    EXPECT_FALSE(listener.waitFor(HBALIST_UNDISCOVERED, 1, 2s)) << "a change was reported during the pause";

    // The request for a cycle ends the pause. After HBAList_KillDiscoveryCycle(), the callback must not receive the end
    // of this cycle. But it must still receive the changes that the cycle has found.
    HBAList_DoDiscoveryNow();
    HBAList_KillDiscoveryCycle();
    daemon.push(DISC_REASON_FORCED);
    EXPECT_THAT(pushAndTakeEvents({}), ElementsAre(HBALIST_UNDISCOVERED));
    EXPECT_EQ(listener.count(HBALIST_ON_DEMAND_CYCLE_DONE), 0u);
}
