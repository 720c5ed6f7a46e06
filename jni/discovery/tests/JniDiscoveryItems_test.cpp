// run: simhost --scenario small_host.scn
// Records in which every field has a value of its own, pushed by a scripted daemon.
#include "RmIscsi.h"
#include "RmLibrary.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "jni/discovery/tests/DiscoveryTest.h"

namespace {

constexpr HBA_NAME name(uint8_t number)
{
    return {{0x20, 1, 2, 3, 4, 5, 6, number}};
}

class Items : public DiscoveryTest {
protected:
    void SetUp() override
    {
        DiscoveryTest::SetUp();
        slot = startSlot(false);
        ASSERT_TRUE(waitUntil([this] { return daemon.waitForRegistrations(1); }));
        record.info = {name(0), name(101), name(102), 0xA000E200, "host", "maker", "model"};
        record.targetBindType = 4;
        record.proxyHost = name(103);
        record.proxyOnly = 0x100;
        record.linkStatus = 0xEE000201;
        memset(record.serialNumber, 's', sizeof record.serialNumber);
        record.portId.numbers = {'7' | 'a' << 8, 0, 0x8001, 0xFFFF};
    }

    // The record becomes that of a port which the list does not know yet.
    void push(const std::string& belongings = "")
    {
        ++record.info.wwpn.wwn[7];
        ports.push_back(bytesOf(record) + belongings);
        daemon.setPorts(ports);
        daemon.push(DISC_REASON_CHANGED);
    }
    Java added(const std::string& belongings = "")
    {
        push(belongings);
        return waitForEvent(slot, HBALIST_ADDED, record.info.wwpn);
    }
    Java values(uint32_t features, const std::string& belongings = "")
    {
        record.specialFeatures = features;
        return added(belongings)["port"].lastArguments("SetPortInfo");
    }

    ScriptedDaemon daemon;
    std::vector<std::string> ports;
    hba_discovery_info_V3 record{};
    int slot = 0;
};

}  // namespace

TEST_F(Items, EveryValueOfAPortStandsInItsPlace)
{
    const std::string serial(60, 's');
    const HBA_NAME host = name(103), node = name(101), fabric = name(102);
    const int type = 0x2000E200, number1 = 24887;
    EXPECT_EQ(values(0x80), (JavaList{host, name(1), node, fabric, type, "host", "maker", "model", 1, false, 0xEE000201,
                                      4, 0, 0x80, serial, "7a", true, 0x8001, 0}));
    record.portId.numbers.pciFunction = 12;
    record.portId.numbers.subAdapterId = 14;
    record.proxyOnly = 1;
    EXPECT_EQ(values(0x200), (JavaList{host, name(2), node, fabric, type, "host", "maker", "model", 1, true, 0xEE000201,
                                       4, 0, 0x200, serial, "24887", true, 0x8001, 14}));
    EXPECT_EQ(values(0x2), (JavaList{host, name(3), node, fabric, type, "host", "maker", "model", 1, true, 1, 4, 0, 0x2,
                                     serial, nullptr, true, 0x8001, 14}));
    EXPECT_EQ(values(0x12), (JavaList{host, name(4), node, fabric, type,   "host", "maker", "model", 1,      true, 1,
                                      2,    4,       0,    0x12,   serial, true,   number1, 12,      0x8001, 14}));
    EXPECT_EQ(values(0x6, bytesOf(discovery_iscsi_names{"initiator", "default", "alias"})),
              (JavaList{host, name(5), node, "initiator", "default", "alias", type,    "host", "maker", "model", 1,
                        true, 1,       2,    0,           0x6,       serial,  number1, 12,     0x8001,  14}));
    record.portId.numbers.subAdapterId = 0xFFFF;
    EXPECT_EQ(values(0xA), (JavaList{host, name(6), node, type, "host", "maker", "model", 1, true, 1, 2, 0, 0xA, serial,
                                     number1, 12, 0x8001, 0}));
}

TEST_F(Items, AModelThatIsNotToldComesFromTheTypeOrFromTheAdapter)
{
    record.info.modelDescription[0] = 0;
    record.info.adapterType = 0xF100;
    char ofType[128] = "";
    ASSERT_EQ(RM_GetAdapterType(0xF100, ofType), 0u);
    EXPECT_EQ(added()["port"]["hbaTypeString"], std::string(ofType));
    record.localPort = 1;  // the type then has its highest bit
    EXPECT_EQ(added()["port"]["hbaTypeString"], std::string(ofType));

    record.info.adapterType = 0x1234;
    record.proxyHost = LOCAL_HOST;
    for (const bool isTooHot : {true, false}) {
        sim::setTemperature(port(0xE200), isTooHot ? 110 : 50, isTooHot);
        record.info.wwpn = wwpnOf(port(0xE200, isTooHot ? 0 : 1));
        --record.info.wwpn.wwn[7];
        EXPECT_EQ(added()["port"]["hbaTypeString"], std::string(port(0xE200)->model));
    }
    EXPECT_EQ(added()["port"]["hbaTypeString"], "") << "there is no such adapter";
}

TEST_F(Items, TargetsStandUnderThePortThatSeesThem)
{
    constexpr uint32_t MANY = 200;
    const RM_NodeInfoEntry disk = {0, "/dev/sda", 1, 2, 3, 4, name(50), name(51), 0, 1ull << 48, "", 0b10110};
    std::string belongings;
    for (uint32_t i = 0; i < MANY; ++i)
        belongings += bytesOf(disk);
    belongings += bytesOf(discovery_vport_info{name(60), name(61), 0}) +
                  bytesOf(discovery_vport_info{name(62), name(63), 1}) + bytesOf(disk);
    record.targetCount = MANY;
    record.vportCount = 2;
    const Java event = added(belongings), vports = event["vportList"];
    const auto seenBy = [](HBA_NAME port) {
        return JavaList{name(103), port,       name(50), name(51), 1,    2,     3,   4,
                        1ll << 48, "/dev/sda", false,    true,     true, false, true};
    };
    ASSERT_EQ(event["targetList"].size(), int(MANY));
    EXPECT_EQ(event["targetList"][MANY - 1].lastArguments("SetScsiTargetInfo"), seenBy(name(1)));
    EXPECT_EQ(vports[0]["targetList"].size(), 0);
    EXPECT_EQ(vports[1].lastArguments("SetVportInfo"), (JavaList{name(103), name(1), name(62), name(63)}));
    EXPECT_EQ(vports[1]["targetList"][0].lastArguments("SetScsiTargetInfo"), seenBy(name(62)));

    const auto iscsiTarget = [](const _RM_ISCSI_TARGET& target) {
        return (bytesOf(target) + std::string(sizeof disk, 0)).substr(0, sizeof disk);
    };
    record.specialFeatures = FUNCTION_CNA | FUNCTION_ISCSI;
    record.targetCount = 2;
    record.vportCount = 0;
    const Java targets = added(bytesOf(discovery_iscsi_names{}) + iscsiTarget({"idle", "", ISCSI_TARGET_CONNECTED}) +
                               iscsiTarget({"used", "alias", ISCSI_TARGET_SESSIONS}))["targetList"];
    ASSERT_EQ(targets.size(), 1);
    EXPECT_EQ(targets[0].lastArguments("SetIscsiTargetInfo"),
              (JavaList{name(103), "used", "alias", true, false, HBA_NAME{{0x20, 1, 2, 3, 4, 5}}}));
}

TEST_F(Items, TextsEndWithTheirFieldsWhateverTheirBytes)
{
    constexpr size_t NAME = 256;
    const auto latin1 = [](size_t count) {
        std::string text;
        while (count--)
            text += "\u00f0";
        return text;
    };
    memset(record.info.hostName, 0xF0, sizeof record.info - offsetof(HBA_info, hostName));
    memset(record.serialNumber, 0xF0, sizeof record.serialNumber);
    memset(&record.portId, 0xF0, sizeof record.portId);
    record.targetCount = record.foundOnCount = 1;
    const std::string target(sizeof(RM_NodeInfoEntry), '\xF0');
    const Java event = added(target), fc = event["port"].lastArguments("SetPortInfo");
    EXPECT_EQ((JavaList{fc[5], fc[6], fc[7], fc[14], fc[15]}),
              (JavaList{latin1(32), latin1(32), latin1(80), latin1(60), latin1(8)}));
    EXPECT_EQ(event["targetList"][0].lastArguments("SetScsiTargetInfo")[9], latin1(NAME));

    record.specialFeatures = FUNCTION_CNA | FUNCTION_ISCSI;
    const Java other = added(std::string(3 * NAME, '\xF0') + target);
    const Java iscsi = other["port"].lastArguments("SetPortInfo"),
               its = other["targetList"][0].lastArguments("SetIscsiTargetInfo");
    EXPECT_EQ((JavaList{iscsi[3], iscsi[4], iscsi[5], its[1], its[2]}), JavaList(5, latin1(NAME)));
}

TEST_F(Items, ManyVirtualPortsAndFunctionsKeepTheirOrder)
{
    constexpr uint8_t MANY = 255;
    std::string vports, targets, functions = bytesOf(uint32_t{MANY});
    for (uint8_t i = 0; i < MANY; ++i) {
        vports += bytesOf(discovery_vport_info{name(i), name(0), 1});
        targets += targetBytes(std::to_string(i));
        functions += bytesOf(name(i));
    }
    record.vportCount = MANY;
    const Java last =
        added(vports + targets)["vportList"][MANY - 1]["targetList"][0].lastArguments("SetScsiTargetInfo");
    EXPECT_EQ((JavaList{last[1], last[9]}), (JavaList{name(MANY - 1), "254"}));

    record.specialFeatures = FUNCTION_CNA | FUNCTION_NIC;
    record.vportCount = 0;
    record.virtualFunctionCount = MANY;
    EXPECT_EQ(added(functions)["vfList"][MANY - 1].lastArguments("setVFInfo"),
              (JavaList{name(103), name(2), name(MANY - 1)}));
}

TEST_F(Items, OfACycleThatWasKilledNoEndIsTold)
{
    EXPECT_EQ(callNative("JniKillDiscoveryCycle"), 0);  // that of the start
    daemon.push(DISC_REASON_FORCED);
    push();
    EXPECT_EQ(waitForNextEvent(slot)["eventID"], HBALIST_ADDED);

    EXPECT_EQ(callNative("JniDoDiscoveryNow"), 0);
    daemon.push(DISC_REASON_FORCED);
    const Java end = waitForNextEvent(slot);
    EXPECT_EQ((JavaList{end["eventID"], end["port"]}), (JavaList{HBALIST_ON_DEMAND_CYCLE_DONE, nullptr}));
}

TEST_F(Items, AnEventThatJavaRefusesIsLostAndTheNextOneComes)
{
    record.targetCount = 1;
    const auto next = [&] {
        push(targetBytes("/dev/sda"));
        EXPECT_TRUE(waitUntil([&] { return callNative("JniAreDiscoveryEntriesAvailable", {slot}) == true; }));
    };
    const auto take = [&] { return callNative("JniGetNextDiscoveryItem", {createObject("DiscoveryEvent"), slot}); };
    next();
    EXPECT_EQ(take(), 0);
    EXPECT_EQ(waitForNextEvent(slot)["eventID"], HBALIST_ON_DEMAND_CYCLE_DONE);
    for (const auto& [missing, code] : {std::pair{"VFInfo", 1000}, {"IPInfo.setIpInfo", 1001}}) {
        next();
        hideName(missing);
        EXPECT_EQ(take(), code);
    }
    for (const char* member : {"setEventID", "SetPortInfo", "SetScsiTargetInfo", "getVportList"}) {
        next();
        failCall(member);
        EXPECT_EQ(take(), 1002) << member;
        EXPECT_EQ(take(), 7000);
    }

    next();
    callNative("JniTerminateDiscovery");
    EXPECT_EQ(callNative("JniAreDiscoveryEntriesAvailable", {slot}), false);
    EXPECT_EQ(take(), 1);
    EXPECT_EQ(callNative("JniInitiateDiscovery", {false, 20}), 1);
    EXPECT_EQ(take(), 0);
}

TEST_F(Items, ThereAreTwentySlots)
{
    for (int next = 1; next <= 20; ++next)
        EXPECT_EQ(callNative("JniRegisterForRmEvents"), next);
    EXPECT_EQ(callNative("JniUnregisterForRmEvents", {5}), 0);
    for (const int unused : {5, -1, 20}) {
        EXPECT_EQ(callNative("JniUnregisterForRmEvents", {unused}), 1);
        EXPECT_EQ(callNative("JniInitiateDiscovery", {false, unused}), 1);
        EXPECT_EQ(callNative("JniGetNextDiscoveryItem", {createObject("DiscoveryEvent"), unused}), 7000);
    }
    EXPECT_EQ(callNative("JniRegisterForRmEvents"), 5);
}
