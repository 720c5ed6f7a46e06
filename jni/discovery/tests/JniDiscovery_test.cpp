// run: simhost --scenario small_host.scn --net jni-discovery=10.91.0.1,fd91::1 --speed 2
#include <map>

#include "jni/discovery/tests/DiscoveryTest.h"
#include "simulation/testing/ConvergedNames.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestAgent.h"

namespace {

constexpr HBA_NAME FAR = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50, 0, 0}};  // of small_host2.scn

class Discovery : public DiscoveryTest {
protected:
    const HBA_NAME here = wwpnOf(port(0xE200)), second = wwpnOf(port(0xE200, 1));
};

}  // namespace

TEST_F(Discovery, TwoSlotsHearOfChangesAndOneOnlyOfThoseHere)
{
    sim::TestAgent agent("jni-discovery=10.91.0.2", "", "small_host2.scn");
    const int local = startSlot(true), all = startSlot(false);
    ASSERT_EQ(addHost("10.91.0.2"), 0);
    waitForEvent(all, HBALIST_ADDED, FAR);

    adapterctl("link 0 unplugged");
    const Java pulled = waitForEvent(all, HBALIST_INFO_CHANGED, here)["port"];
    EXPECT_EQ(pulled["linkA"], 6);
    EXPECT_EQ(pulled["localIp"], 0x0A5B0001);
    adapterctl("add-target 1 50:00:00:00:00:00:00:09 1");
    const Java targets = waitForEvent(all, HBALIST_TARGETS_CHANGED, second)["targetList"];
    EXPECT_TRUE(std::ranges::any_of(targets.elements(), [](const Java& target) {
        return target["portWwn"] == HBA_NAME{{0x50, 0, 0, 0, 0, 0, 0, 9}};
    }));
    agent.stop();
    waitForEvent(all, HBALIST_UNDISCOVERED, FAR);
    EXPECT_EQ(callNative("JniDirectedDiscoveryUpdate", {here, 0}), 0);
    ASSERT_TRUE(waitUntil([&] {
        if (callNative("JniAreDiscoveryEntriesAvailable", {all}) == true)
            return waitForNextEvent(all)["eventID"] == HBALIST_DIRECTED_DONE;
        callNative("JniDirectedDiscoveryUpdate", {here, 0});  // a push that was on its way counts as the answer
        return false;
    }));

    std::vector<std::pair<int64_t, HBA_NAME>> heard;
    for (Java event; (event = waitForNextEvent(local))["eventID"] != HBALIST_DIRECTED_DONE;) {
        if (event["port"] == nullptr)
            continue;
        EXPECT_THAT(portOf(event), testing::AnyOf(here, second));
        if (event["eventID"] != HBALIST_ADDED)
            heard.push_back({event["eventID"].number(), portOf(event)});
    }
    EXPECT_EQ(heard, (decltype(heard){{3, here}, {6, here}, {6, second}}));
}

TEST_F(Discovery, EachKindOfPortComesInItsFormWithAHostAddressThatWorks)
{
    const sim::TestAgent agent("jni-discovery=10.91.0.2,fd91::2", "", "converged.scn");
    const int slot = startSlot(false);
    ASSERT_EQ(addHost("fd91::2"), 0);
    waitForEvent(slot, HBALIST_ADDED, FC_PORT);
    ASSERT_EQ(callNative("JniInitiateDiscovery", {false, slot}), 0);
    std::map<HBA_NAME, Java> events;
    while (events.size() < 10)
        if (const Java event = waitForNextEvent(slot); event["eventID"] == HBALIST_ADDED)
            events[portOf(event)] = event;
    const auto valuesOf = [&](HBA_NAME port) { return events.at(port)["port"].lastArguments("SetPortInfo"); };

    const Java host = valuesOf(FC_PORT)[0];
    const HBA_NAME fabric = {{0x10, 0, 0x02, 0xA5, 0xA5, 0, 0, 1}};
    const auto nodeOf = [](HBA_NAME port) { return port.wwn[0] = 0x20, port; };
    constexpr char NAME[] = "jni-discovery-2";
    EXPECT_EQ(valuesOf(FC_PORT), (JavaList{host, FC_PORT, nodeOf(FC_PORT), fabric, 0xE200, NAME, "Dovove", "KZ16002", 1,
                                           true, 2, 0x1002, 0, 0x80, "KZ50217002", "0", false, 0, 0}));
    EXPECT_EQ(valuesOf(FCOE_FUNCTION), (JavaList{host,
                                                 FCOE_FUNCTION,
                                                 nodeOf(FCOE_FUNCTION),
                                                 fabric,
                                                 0x0714,
                                                 NAME,
                                                 "Dovove",
                                                 "KZ10102",
                                                 1,
                                                 true,
                                                 2,
                                                 2,
                                                 0x1002,
                                                 0,
                                                 0x12,
                                                 "KZ50217001",
                                                 false,
                                                 0,
                                                 2,
                                                 0x21,
                                                 0}));
    EXPECT_EQ(valuesOf(ISCSI_FUNCTION), (JavaList{host,
                                                  ISCSI_FUNCTION,
                                                  ISCSI_FUNCTION,
                                                  "iqn.2001-04.com.example:host-five",
                                                  "iqn.2001-04.com.example:02-d0-f0-51-00-13",
                                                  "Host five",
                                                  0x0712,
                                                  NAME,
                                                  "Dovove",
                                                  "KZ10102",
                                                  1,
                                                  true,
                                                  2,
                                                  2,
                                                  0,
                                                  0x6,
                                                  "KZ50217001",
                                                  1,
                                                  3,
                                                  0x21,
                                                  0}));
    EXPECT_EQ(valuesOf(SRIOV_NIC),
              (JavaList{host, SRIOV_NIC, HBA_NAME{{6, 0xAA, 0, 0, 0, 0x21}}, 0x0720, NAME, "Dovove", "KZ14102", 1, true,
                        2, 2, 0, 0x4A, "KZ50217003", 2, 1, 0x42, 0}));
    EXPECT_EQ(events.at(ISCSI_FUNCTION)["targetList"][0].lastArguments("SetIscsiTargetInfo"),
              (JavaList{host, "iqn.2001-04.com.example:database", "Database", true, true, ISCSI_FUNCTION}));
    EXPECT_EQ(events.at(SRIOV_NIC)["vfList"][0].lastArguments("setVFInfo"),
              (JavaList{host, SRIOV_NIC, HBA_NAME{{6, 0xBB, 0, 0, 0, 1}}}));

    const std::vector<uint8_t> address = {0xFD, 0x91, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2};
    EXPECT_EQ(events.at(FC_PORT)["port"]["ipInfo"].lastArguments("setIpInfo"), (JavaList{address, 23333, 1}));
    const Java ports = createObject("ArrayList");
    EXPECT_EQ(callNative("JniGetAllNodeAddr", {host.name(), ports}), 0);
    EXPECT_EQ(ports.size(), 2) << "those of Fibre Channel and FCoE";
    const Java attributes = createObject("HbaAttributes");
    EXPECT_EQ(callNative("JniGetAdapterAttributes", {host.name(), FC_PORT, attributes, false}), 0);
    EXPECT_EQ(attributes.lastArguments("SetHbaAttributes")[3], "KZ50217002");
}
