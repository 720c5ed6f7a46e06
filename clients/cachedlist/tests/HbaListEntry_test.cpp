// run: simhost --scenario none --speed 2
// run: threads
// Changes that no simulated adapter makes, pushed by a scripted daemon.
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

    // The types of the callbacks that a push of these ports causes.
    std::vector<uint32_t> push(std::vector<std::string> ports)
    {
        const size_t before = heard.count(HBALIST_DIRECTED_DONE);
        daemon.setPorts(std::move(ports));
        daemon.push(DISC_REASON_CHANGED | DISC_REASON_DIRECTED);
        EXPECT_TRUE(heard.waitFor(HBALIST_DIRECTED_DONE, before + 1));
        std::vector<uint32_t> types;
        for (const auto& [type, name] : heard.take())
            types.push_back(type);
        return types;
    }
    std::vector<uint32_t> push() { return push({bytesOf(record)}); }

    Record record{};
    ScriptedDaemon daemon;
    Listener heard;
};

}  // namespace

TEST_F(Pushes, OnlyTheFieldsThatAreFollowedCountAsAChange)
{
    HBAList_EnumHbasV4(Listener::callback, &heard);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    ASSERT_THAT(push(), ElementsAre(HBALIST_ADDED));
    const struct {
        const char* what;
        void (*change)(Record&);
        bool isTold;
    } rows[] = {
        {"a number behind a zero byte", [](Record& port) { port.portId.numbers.pciBus = 7; }, true},
        {"proxy address", [](Record& port) { port.proxyIp.address[3] = 1; }, true},
        {"behind an IPv4 address", [](Record& port) { port.proxyIp.address[9] = 1; }, false},
        {"IP version", [](Record& port) { port.proxyIp.flags = RM_IP_V6; }, true},
        {"end of an IPv6 address", [](Record& port) { port.proxyIp.address[15] = 1; }, true},
        {"TCP port", [](Record& port) { port.proxyIp.port = 2000; }, true},
        {"ports that see it", [](Record& port) { port.foundOnCount = 1; }, true},
        {"behind the end of its host name", [](Record& port) { port.info.hostName[5] = 'x'; }, false},
    };
    for (const auto& row : rows) {
        row.change(record);
        EXPECT_EQ(push(), std::vector<uint32_t>(row.isTold, HBALIST_INFO_CHANGED)) << row.what;
        EXPECT_THAT(push(), IsEmpty()) << row.what;
    }
    EXPECT_THAT(push({}), ElementsAre(HBALIST_UNDISCOVERED)) << "in the same second as the pass before";
}

TEST_F(Pushes, VirtualPortsAreToldApartByTheirNames)
{
    HBAList_EnumHbasV2(Listener::callback, &heard);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    const std::string port = portBytes(1, {.vports = 2}), bare = vportBytes(2, 0), withDisk = vportBytes(3, 1),
                      disk = targetBytes("/dev/sda");
    EXPECT_THAT(push({port + bare + withDisk + disk}), ElementsAre(HBALIST_ADDED));
    EXPECT_THAT(push({port + withDisk + bare + disk}), IsEmpty());
    EXPECT_THAT(push({port + withDisk + vportBytes(4, 0) + disk}), ElementsAre(HBALIST_VPORT_TARGETS_CHANGED));
}

TEST_F(Pushes, APauseHoldsChangesBackAndAKilledCycleHasNoEnd)
{
    HBAList_EnumHbas(Listener::callback, &heard);
    ASSERT_TRUE(daemon.waitForRegistrations(1));
    ASSERT_THAT(push(), ElementsAre(HBALIST_ADDED));

    HBAList_PauseDiscovery();
    daemon.setPorts({});
    daemon.push(DISC_REASON_CHANGED);
    EXPECT_FALSE(heard.waitFor(HBALIST_UNDISCOVERED, 1, 2s));

    HBAList_DoDiscoveryNow();
    HBAList_KillDiscoveryCycle();
    daemon.push(DISC_REASON_FORCED);
    EXPECT_THAT(push({}), ElementsAre(HBALIST_UNDISCOVERED));
    EXPECT_EQ(heard.count(HBALIST_ON_DEMAND_CYCLE_DONE), 0u);
}
