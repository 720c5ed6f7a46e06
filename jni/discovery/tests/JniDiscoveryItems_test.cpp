// run: simhost --scenario small_host.scn
// Tests the Java objects that natives create from events. A scripted daemon sends the ports. Each field of their
// records has a different value, so a test fails if a native confuses two fields.
#include "RmIscsi.h"
#include "RmLibrary.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "jni/discovery/tests/DiscoveryTest.h"

namespace {

constexpr HBA_NAME name(uint8_t number)
{
    return {{0x20, 1, 2, 3, 4, 5, 6, number}};
}
constexpr HBA_NAME NODE = name(101), FABRIC = name(102), HOST = name(103);

constexpr int SLOT_COUNT = 20;

class Items : public DiscoveryTest {
protected:
    void SetUp() override
    {
        DiscoveryTest::SetUp();
        slot = startDiscovery(false);
        ASSERT_TRUE(waitUntil([this] { return daemon.waitForRegistrations(1); }));
        record.info = {name(0), NODE, FABRIC, 0xA000E200, "host", "maker", "model"};
        record.targetBindType = 4;
        record.proxyHost = HOST;
        record.proxyOnly = 0x100;
        record.linkStatus = 0xEE000201;
        memset(record.serialNumber, 's', sizeof record.serialNumber);
        record.portId.numbers = {'7' | 'a' << 8, 0, 0x8001, 0xFFFF};
    }

    // Sends a push with one more port: changes the record to the next WWPN, and adds it to the list of ports. The
    // records of its targets, virtual ports and so on follow in `belongings`.
    void pushNewPort(const std::string& belongings = "")
    {
        ++record.info.wwpn.wwn[7];
        ports.push_back(bytesOf(record) + belongings);
        daemon.setPorts(ports);
        daemon.push(DISC_REASON_CHANGED);
    }
    // Adds a port like pushNewPort(), and returns the event for this port.
    Java addPort(const std::string& belongings = "")
    {
        pushNewPort(belongings);
        return waitForEvent(slot, HBALIST_ADDED, record.info.wwpn);
    }
    // Returns the arguments of SetPortInfo() for a new port with these features.
    Java addPortWithFeatures(uint32_t features, const std::string& belongings = "")
    {
        record.specialFeatures = features;
        return addPort(belongings)["port"].lastArguments("SetPortInfo");
    }
    Java readNextItem() const { return callNative("JniGetNextDiscoveryItem", {createObject("DiscoveryEvent"), slot}); }

    ScriptedDaemon daemon;
    std::vector<std::string> ports;  // all ports in the pushes of this test
    hba_discovery_info_V3 record{};  // the newest port
    int slot = 0;
};

}  // namespace

// SetPortInfo() has different parameters for each type of port.
TEST_F(Items, JavaReceivesEachValueOfPort)
{
    const std::string serial(60, 's');
    const int type = 0x2000E200;                                                // without the bit for local ports
    const int link = 0xEE000201, linkOfFunction = 1, secondLinkOfFunction = 2;  // the two lowest bytes
    const int portNumber = '7' | 'a' << 8, pciBus = 0x8001, pciFunction = 12, subAdapter = 14;

    // clang-format off
    // Fibre Channel ports: with the port number as a text, and with an adapter ID
    EXPECT_EQ(addPortWithFeatures(FUNCTION_FC_SLI4),
              (JavaList{HOST, name(1), NODE, FABRIC, type, "host", "maker", "model", 1, false, link, 4, 0,
                        FUNCTION_FC_SLI4, serial, "7a", true, pciBus, 0}));
    record.portId.numbers.pciFunction = pciFunction;
    record.portId.numbers.subAdapterId = subAdapter;
    record.proxyOnly = 1;
    EXPECT_EQ(addPortWithFeatures(FUNCTION_HAS_ADAPTER_ID),
              (JavaList{HOST, name(2), NODE, FABRIC, type, "host", "maker", "model", 1, true, link, 4, 0,
                        FUNCTION_HAS_ADAPTER_ID, serial, "24887", true, pciBus, subAdapter}));

    // Functions of converged adapters: of an unknown type, FCoE, iSCSI and NIC
    EXPECT_EQ(addPortWithFeatures(FUNCTION_CNA),
              (JavaList{HOST, name(3), NODE, FABRIC, type, "host", "maker", "model", 1, true, linkOfFunction, 4, 0,
                        FUNCTION_CNA, serial, nullptr, true, pciBus, subAdapter}));
    EXPECT_EQ(addPortWithFeatures(FUNCTION_CNA | FUNCTION_FCOE),
              (JavaList{HOST, name(4), NODE, FABRIC, type, "host", "maker", "model", 1, true, linkOfFunction,
                        secondLinkOfFunction, 4, 0, FUNCTION_CNA | FUNCTION_FCOE, serial, true, portNumber,
                        pciFunction, pciBus, subAdapter}));
    EXPECT_EQ(addPortWithFeatures(FUNCTION_CNA | FUNCTION_ISCSI,
                                  bytesOf(discovery_iscsi_names{"initiator", "default", "alias"})),
              (JavaList{HOST, name(5), NODE, "initiator", "default", "alias", type, "host", "maker", "model", 1, true,
                        linkOfFunction, secondLinkOfFunction, 0, FUNCTION_CNA | FUNCTION_ISCSI, serial, portNumber,
                        pciFunction, pciBus, subAdapter}));
    constexpr uint16_t NO_SUB_ADAPTER = 0xFFFF;
    record.portId.numbers.subAdapterId = NO_SUB_ADAPTER;
    EXPECT_EQ(addPortWithFeatures(FUNCTION_CNA | FUNCTION_NIC),
              (JavaList{HOST, name(6), NODE, type, "host", "maker", "model", 1, true, linkOfFunction,
                        secondLinkOfFunction, 0, FUNCTION_CNA | FUNCTION_NIC, serial, portNumber, pciFunction, pciBus,
                        0}));
    // clang-format on
}

TEST_F(Items, MissingModelIsFoundByTypeOrReadFromAdapter)
{
    // The type is enough for a known adapter, also if its highest bit marks a local port.
    constexpr uint32_t KNOWN_TYPE = 0xF100, UNKNOWN_TYPE = 0x1234;
    record.info.modelDescription[0] = 0;
    record.info.adapterType = KNOWN_TYPE;
    char model[128] = "";
    ASSERT_EQ(RM_GetAdapterType(KNOWN_TYPE, model), RM_STATUS_OK);
    EXPECT_EQ(addPort()["port"]["hbaTypeString"], std::string(model));
    record.localPort = 1;
    EXPECT_EQ(addPort()["port"]["hbaTypeString"], std::string(model));

    // The model of another adapter is read from the adapter, even if the adapter is too hot.
    record.info.adapterType = UNKNOWN_TYPE;
    record.proxyHost = LOCAL_HOST;
    for (const bool isTooHot : {true, false}) {
        sim::setTemperature(port(0xE200), isTooHot ? 110 : 50, isTooHot);
        record.info.wwpn = wwpnOf(port(0xE200, isTooHot ? 0 : 1));
        --record.info.wwpn.wwn[7];  // pushNewPort() adds 1
        EXPECT_EQ(addPort()["port"]["hbaTypeString"], std::string(port(0xE200)->model));
    }
    EXPECT_EQ(addPort()["port"]["hbaTypeString"], "") << "no adapter has this WWPN";
}

TEST_F(Items, TargetsBelongToPortThatHasFoundThem)
{
    // The port has 200 targets, and two virtual ports. Only the second virtual port has a target.
    constexpr uint32_t TARGET_COUNT = 200;
    const HBA_NAME virtualPort1 = name(60), virtualPort2 = name(62);
    const RM_NodeInfoEntry disk = {0, "/dev/sda", 1, 2, 3, 4, name(50), name(51), 0, 1ull << 48, "", 0b10110};
    std::string belongings;
    for (uint32_t i = 0; i < TARGET_COUNT; ++i)
        belongings += bytesOf(disk);
    belongings += bytesOf(discovery_vport_info{virtualPort1, name(61), 0}) +
                  bytesOf(discovery_vport_info{virtualPort2, name(63), 1}) + bytesOf(disk);
    record.targetCount = TARGET_COUNT;
    record.vportCount = 2;
    const Java event = addPort(belongings), virtualPorts = event["vportList"];

    const auto getExpectedTarget = [](HBA_NAME port) {
        return JavaList{HOST,      port,       name(50), name(51), 1,    2,     3,   4,
                        1ll << 48, "/dev/sda", false,    true,     true, false, true};
    };
    ASSERT_EQ(event["targetList"].size(), int(TARGET_COUNT));
    EXPECT_EQ(event["targetList"][TARGET_COUNT - 1].lastArguments("SetScsiTargetInfo"), getExpectedTarget(name(1)));
    EXPECT_EQ(virtualPorts[0]["targetList"].size(), 0);
    EXPECT_EQ(virtualPorts[1].lastArguments("SetVportInfo"), (JavaList{HOST, name(1), virtualPort2, name(63)}));
    EXPECT_EQ(virtualPorts[1]["targetList"][0].lastArguments("SetScsiTargetInfo"), getExpectedTarget(virtualPort2));

    // An iSCSI function has two targets. Java receives only the target that has sessions.
    const auto formatIscsiTarget = [](const _RM_ISCSI_TARGET& target) {
        return (bytesOf(target) + std::string(sizeof disk, 0)).substr(0, sizeof disk);
    };
    record.specialFeatures = FUNCTION_CNA | FUNCTION_ISCSI;
    record.targetCount = 2;
    record.vportCount = 0;
    const Java iscsiEvent =
        addPort(bytesOf(discovery_iscsi_names{}) + formatIscsiTarget({"idle", "", ISCSI_TARGET_CONNECTED}) +
                formatIscsiTarget({"used", "alias", ISCSI_TARGET_SESSIONS}));
    const Java iscsiTargets = iscsiEvent["targetList"];
    ASSERT_EQ(iscsiTargets.size(), 1);
    EXPECT_EQ(iscsiTargets[0].lastArguments("SetIscsiTargetInfo"),
              (JavaList{HOST, "used", "alias", true, false, HBA_NAME{{0x20, 1, 2, 3, 4, 5}}}));
}

// The texts fill their fields, so no NUL follows them. Their bytes are not valid UTF-8.
TEST_F(Items, TextsEndAtEndOfTheirFields)
{
    constexpr char BYTE = char(0xF0);
    constexpr size_t NAME_SIZE = 256;
    const auto repeatAsLatin1 = [](size_t count) {
        std::string text;
        while (count--)
            text += "\u00f0";
        return text;
    };

    // Read the texts of a Fibre Channel port.
    memset(record.info.hostName, BYTE, sizeof record.info - offsetof(HBA_info, hostName));
    memset(record.serialNumber, BYTE, sizeof record.serialNumber);
    memset(&record.portId, BYTE, sizeof record.portId);
    record.targetCount = record.foundOnCount = 1;
    const std::string target(sizeof(RM_NodeInfoEntry), BYTE);
    const Java event = addPort(target), fc = event["port"].lastArguments("SetPortInfo");
    enum { HOST_NAME = 5, MAKER = 6, MODEL = 7, SERIAL_NUMBER = 14, PORT_NUMBER = 15 };
    EXPECT_EQ(fc[HOST_NAME], repeatAsLatin1(32));
    EXPECT_EQ(fc[MAKER], repeatAsLatin1(32));
    EXPECT_EQ(fc[MODEL], repeatAsLatin1(80));
    EXPECT_EQ(fc[SERIAL_NUMBER], repeatAsLatin1(60));
    EXPECT_EQ(fc[PORT_NUMBER], repeatAsLatin1(8));
    constexpr int DEVICE_NAME = 9;
    EXPECT_EQ(event["targetList"][0].lastArguments("SetScsiTargetInfo")[DEVICE_NAME], repeatAsLatin1(NAME_SIZE));

    // Read the texts of an iSCSI function.
    record.specialFeatures = FUNCTION_CNA | FUNCTION_ISCSI;
    const Java iscsiEvent = addPort(std::string(3 * NAME_SIZE, BYTE) + target);
    const Java iscsi = iscsiEvent["port"].lastArguments("SetPortInfo");
    const Java iscsiTarget = iscsiEvent["targetList"][0].lastArguments("SetIscsiTargetInfo");
    for (const int nameIndex : {3, 4, 5})
        EXPECT_EQ(iscsi[nameIndex], repeatAsLatin1(NAME_SIZE));
    for (const int nameIndex : {1, 2})
        EXPECT_EQ(iscsiTarget[nameIndex], repeatAsLatin1(NAME_SIZE));
}

TEST_F(Items, VirtualPortsAndFunctionsKeepTheirOrder)
{
    constexpr uint8_t COUNT = 255;
    std::string virtualPorts, targets, functions = bytesOf(uint32_t{COUNT});
    for (uint8_t i = 0; i < COUNT; ++i) {
        virtualPorts += bytesOf(discovery_vport_info{name(i), name(0), 1});
        targets += targetBytes(std::to_string(i));
        functions += bytesOf(name(i));
    }

    // Virtual ports, each with one target
    record.vportCount = COUNT;
    const Java lastVirtualPort = addPort(virtualPorts + targets)["vportList"][COUNT - 1];
    const Java lastTarget = lastVirtualPort["targetList"][0].lastArguments("SetScsiTargetInfo");
    EXPECT_EQ((JavaList{lastTarget[1], lastTarget[9]}), (JavaList{name(COUNT - 1), "254"}));

    // Virtual functions of a NIC
    record.specialFeatures = FUNCTION_CNA | FUNCTION_NIC;
    record.vportCount = 0;
    record.virtualFunctionCount = COUNT;
    EXPECT_EQ(addPort(functions)["vfList"][COUNT - 1].lastArguments("setVFInfo"),
              (JavaList{HOST, name(2), name(COUNT - 1)}));
}

TEST_F(Items, CancelledCycleCausesNoEventAtItsEnd)
{
    // Cancel the cycle that the start of discovery has requested.
    EXPECT_EQ(callNative("JniKillDiscoveryCycle"), RM_STATUS_OK);
    daemon.push(DISC_REASON_FORCED);
    pushNewPort();
    EXPECT_EQ(waitForNextEvent(slot)["eventID"], HBALIST_ADDED) << "the end of the cycle must not be reported";

    // The end of another cycle is reported.
    EXPECT_EQ(callNative("JniDoDiscoveryNow"), RM_STATUS_OK);
    daemon.push(DISC_REASON_FORCED);
    const Java end = waitForNextEvent(slot);
    EXPECT_EQ(end["eventID"], HBALIST_ON_DEMAND_CYCLE_DONE);
    EXPECT_EQ(end["port"], nullptr);
}

TEST_F(Items, OnlyCurrentEventIsLostIfJavaFails)
{
    record.targetCount = 1;
    const auto createEvent = [&] {
        pushNewPort(targetBytes("/dev/sda"));
        EXPECT_TRUE(waitUntil([&] { return callNative("JniAreDiscoveryEntriesAvailable", {slot}) == true; }));
    };
    createEvent();
    EXPECT_EQ(readNextItem(), RM_STATUS_OK);
    EXPECT_EQ(waitForNextEvent(slot)["eventID"], HBALIST_ON_DEMAND_CYCLE_DONE);

    // A class or a method is missing.
    for (const auto& [missing, code] : {std::pair{"VFInfo", BRIDGE_NO_CLASS}, {"IPInfo.setIpInfo", BRIDGE_NO_METHOD}}) {
        createEvent();
        hideName(missing);
        EXPECT_EQ(readNextItem(), code);
    }

    // A method throws an exception.
    for (const char* method : {"setEventID", "SetPortInfo", "SetScsiTargetInfo", "getVportList"}) {
        createEvent();
        failCall(method);
        EXPECT_EQ(readNextItem(), BRIDGE_EXCEPTION) << method;
        EXPECT_EQ(readNextItem(), BRIDGE_NO_EVENT);
    }

    // After the end of discovery, events are kept until discovery is started again, even for an invalid slot.
    createEvent();
    callNative("JniTerminateDiscovery");
    EXPECT_EQ(callNative("JniAreDiscoveryEntriesAvailable", {slot}), false);
    EXPECT_EQ(readNextItem(), RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniInitiateDiscovery", {false, SLOT_COUNT}), RM_STATUS_ERROR);
    EXPECT_EQ(readNextItem(), RM_STATUS_OK);
}

TEST_F(Items, TwentySlotsCanBeReserved)
{
    // The fixture has reserved slot 0. The number 20 means that there is no free slot.
    for (int expectedSlot = 1; expectedSlot <= SLOT_COUNT; ++expectedSlot)
        EXPECT_EQ(callNative("JniRegisterForRmEvents"), expectedSlot);

    // Natives fail for a slot that is not in use.
    constexpr int RELEASED_SLOT = 5;
    EXPECT_EQ(callNative("JniUnregisterForRmEvents", {RELEASED_SLOT}), RM_STATUS_OK);
    for (const int unusedSlot : {RELEASED_SLOT, -1, SLOT_COUNT}) {
        EXPECT_EQ(callNative("JniUnregisterForRmEvents", {unusedSlot}), RM_STATUS_ERROR);
        EXPECT_EQ(callNative("JniInitiateDiscovery", {false, unusedSlot}), RM_STATUS_ERROR);
        EXPECT_EQ(callNative("JniGetNextDiscoveryItem", {createObject("DiscoveryEvent"), unusedSlot}), BRIDGE_NO_EVENT);
    }
    EXPECT_EQ(callNative("JniRegisterForRmEvents"), RELEASED_SLOT) << "the free slot must be reserved again";
}
