// CTest runs this file on a simulated host: --scenario small_host.scn
// docs/testing.md explains this option.
//
// Tests the Java objects that natives create from events. A scripted daemon sends the ports. Each field has a different
// value, so a test fails if a native confuses two fields.
#include "RmIscsi.h"
#include "RmLibrary.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "jni/discovery/tests/DiscoveryTest.h"

namespace {

// Returns a WWN that ends with this number.
constexpr HBA_NAME createWwn(uint8_t number)
{
    return {{0x20, 1, 2, 3, 4, 5, 6, number}};
}
constexpr HBA_NAME NODE = createWwn(101), FABRIC = createWwn(102), HOST = createWwn(103);

constexpr int QUEUE_COUNT = 20;

// Values of the records that the daemon sends
constexpr uint32_t TARGET_MODE = 0x20000000, LOCAL = 0x80000000;
constexpr uint32_t LINK_STATUS = 0xEE000201;  // functions of converged adapters use only the two lowest bytes
constexpr uint32_t BIND_TYPE = 4;
constexpr char PORT_NUMBER_TEXT[] = "7a";
constexpr int PORT_NUMBER = '7' | 'a' << 8;  // the bytes of PORT_NUMBER_TEXT as a number: 24887
constexpr int PCI_BUS = 0x8001;

class Items : public DiscoveryTest {
protected:
    void SetUp() override
    {
        DiscoveryTest::SetUp();
        queue = startDiscovery(ALL_PORTS);
        ASSERT_TRUE(waitUntil([this] { return daemon.waitForRegistrations(1); }));
        // Each field has a value of its own, which the tests expect in Java. pushNewPort() replaces the WWPN
        // createWwn(0) by the WWPN of the next port.
        record.info = {createWwn(0), NODE, FABRIC, LOCAL | TARGET_MODE | DIREZOV_G5, "host", "maker", "model"};
        record.targetBindType = BIND_TYPE;
        record.proxyHost = HOST;
        record.proxyOnly = 0x100;  // counts as false, because only the lowest byte is used
        record.linkStatus = LINK_STATUS;
        memset(record.serialNumber, 's', sizeof record.serialNumber);
        record.portId.numbers = {
            .portNumber = PORT_NUMBER, .pciFunction = 0, .pciBus = PCI_BUS, .subAdapterId = 0xFFFF};  // no sub-adapter
    }

    // Adds a port with the next WWPN to the daemon's list of ports, and sends this list to the library. The first port
    // is createWwn(1). `attachedRecords` contains its targets, virtual ports and virtual functions.
    void pushNewPort(const std::string& attachedRecords = "")
    {
        ++record.info.wwpn.wwn[7];
        ports.push_back(bytesOf(record) + attachedRecords);
        daemon.setPorts(ports);
        daemon.push(DISC_REASON_CHANGED);
    }
    // Adds a port like pushNewPort(), and returns the event for this port.
    Java addPort(const std::string& attachedRecords = "")
    {
        pushNewPort(attachedRecords);
        return waitForEvent(queue, HBALIST_ADDED, record.info.wwpn);
    }
    Java addPortWithWwpn(HBA_NAME wwpn)
    {
        record.info.wwpn = wwpn;
        --record.info.wwpn.wwn[7];  // pushNewPort() increments this byte again
        return addPort();
    }
    // Returns the arguments of SetPortInfo() for a new port with these features.
    Java addPortWithFeatures(uint32_t features, const std::string& attachedRecords = "")
    {
        record.specialFeatures = features;
        return addPort(attachedRecords)["port"].lastArguments("SetPortInfo");
    }
    // Lets the daemon find a new port that has a target, and waits until the event of this port can be read.
    void pushPortWithTarget()
    {
        record.targetCount = 1;
        pushNewPort(targetBytes("/dev/sda"));
        EXPECT_TRUE(waitUntil([&] { return hasEvent(queue); }));
    }
    Java readNextItem() const { return callNative("JniGetNextDiscoveryItem", {createObject("DiscoveryEvent"), queue}); }

    ScriptedDaemon daemon;
    std::vector<std::string> ports;  // all ports that the daemon has found in this test
    hba_discovery_info_V3 record{};  // the newest port
    int queue = 0;
};

// Returns the record of an iSCSI target. It has the same size as the record of any other target.
std::string createIscsiTargetRecord(const _RM_ISCSI_TARGET& target)
{
    std::string bytes = bytesOf(target);
    bytes.resize(sizeof(RM_NodeInfoEntry));
    return bytes;
}

}  // namespace

// Each type of port has its own version of the Java method SetPortInfo(). The constants name its arguments.
TEST_F(Items, JavaReceivesEachValueOfPort)
{
    const std::string serial(60, 's');
    constexpr uint32_t TYPE = TARGET_MODE | DIREZOV_G5;  // without the bit LOCAL, which the fixture has also set
    constexpr int UNKNOWN = 1;  // an argument without a known meaning; the front end always expects a 1
    constexpr int NO_LOCAL_IP = 0, NO_SUB_ADAPTER = 0;
    constexpr bool IS_TARGET = true, NO_AGENT = false, HAS_AGENT = true;

    // The fixture has filled the record of the port with HOST, NODE and the other constants. Each new port has the next
    // WWPN, beginning with createWwn(1). The first port is a Fibre Channel port.
    // clang-format off
    EXPECT_EQ(addPortWithFeatures(FUNCTION_FC_SLI4),
              (JavaList{HOST, createWwn(1), NODE, FABRIC, TYPE, "host", "maker", "model", UNKNOWN, NO_AGENT,
                        LINK_STATUS, BIND_TYPE, NO_LOCAL_IP, FUNCTION_FC_SLI4, serial, PORT_NUMBER_TEXT, IS_TARGET,
                        PCI_BUS, NO_SUB_ADAPTER}));

    // From now on, the ports are managed only through an agent, and belong to a sub-adapter. Their records contain the
    // port number as a number, and not as a text.
    constexpr int PCI_FUNCTION = 12, SUB_ADAPTER = 14;
    record.proxyOnly = HAS_AGENT;
    record.portId.numbers.pciFunction = PCI_FUNCTION;
    record.portId.numbers.subAdapterId = SUB_ADAPTER;
    EXPECT_EQ(addPortWithFeatures(FUNCTION_HAS_ADAPTER_ID),
              (JavaList{HOST, createWwn(2), NODE, FABRIC, TYPE, "host", "maker", "model", UNKNOWN, HAS_AGENT,
                        LINK_STATUS, BIND_TYPE, NO_LOCAL_IP, FUNCTION_HAS_ADAPTER_ID, serial,
                        std::to_string(PORT_NUMBER), IS_TARGET, PCI_BUS, SUB_ADAPTER}));

    // The next ports are functions of converged adapters. An FCoE function also has the state of the physical port, and
    // the number of its PCI function. An iSCSI function has three iSCSI names in place of the fabric.
    constexpr int LINK = LINK_STATUS & 0xFF, LINK_OF_PHYSICAL_PORT = LINK_STATUS >> 8 & 0xFF;
    constexpr uint32_t FCOE = FUNCTION_CNA | FUNCTION_FCOE, ISCSI = FUNCTION_CNA | FUNCTION_ISCSI,
                       NIC = FUNCTION_CNA | FUNCTION_NIC;
    const Java noPortNumber = nullptr;
    EXPECT_EQ(addPortWithFeatures(FUNCTION_CNA),
              (JavaList{HOST, createWwn(3), NODE, FABRIC, TYPE, "host", "maker", "model", UNKNOWN, HAS_AGENT, LINK,
                        BIND_TYPE, NO_LOCAL_IP, FUNCTION_CNA, serial, noPortNumber, IS_TARGET, PCI_BUS, SUB_ADAPTER}))
        << "a function of an unknown type must be like a Fibre Channel port";
    EXPECT_EQ(addPortWithFeatures(FCOE),
              (JavaList{HOST, createWwn(4), NODE, FABRIC, TYPE, "host", "maker", "model", UNKNOWN, HAS_AGENT, LINK,
                        LINK_OF_PHYSICAL_PORT, BIND_TYPE, NO_LOCAL_IP, FCOE, serial, IS_TARGET, PORT_NUMBER,
                        PCI_FUNCTION, PCI_BUS, SUB_ADAPTER}));
    EXPECT_EQ(addPortWithFeatures(ISCSI, bytesOf(discovery_iscsi_names{"initiator", "default", "alias"})),
              (JavaList{HOST, createWwn(5), NODE, "initiator", "default", "alias", TYPE, "host", "maker", "model",
                        UNKNOWN, HAS_AGENT, LINK, LINK_OF_PHYSICAL_PORT, NO_LOCAL_IP, ISCSI, serial, PORT_NUMBER,
                        PCI_FUNCTION, PCI_BUS, SUB_ADAPTER}));

    // A NIC has no fabric and no iSCSI names. 0xFFFF means that it does not belong to a sub-adapter.
    record.portId.numbers.subAdapterId = 0xFFFF;
    EXPECT_EQ(addPortWithFeatures(NIC),
              (JavaList{HOST, createWwn(6), NODE, TYPE, "host", "maker", "model", UNKNOWN, HAS_AGENT, LINK,
                        LINK_OF_PHYSICAL_PORT, NO_LOCAL_IP, NIC, serial, PORT_NUMBER, PCI_FUNCTION, PCI_BUS,
                        NO_SUB_ADAPTER}));
    // clang-format on
}

TEST_F(Items, MissingModelIsFoundByTypeOrReadFromAdapter)
{
    record.info.modelDescription[0] = 0;

    // The management library has a list with the model of each known type of adapter.
    char model[128] = "";
    ASSERT_EQ(RM_GetAdapterType(PELLIX, model), RM_STATUS_OK);
    record.info.adapterType = PELLIX;
    EXPECT_EQ(addPort()["port"]["hbaTypeString"], std::string(model));

    // The type of a local port also has its highest bit set. This must not change the model.
    record.localPort = 1;
    EXPECT_EQ(addPort()["port"]["hbaTypeString"], std::string(model));

    // The model of an unknown type is read from the adapter. An adapter that is too hot returns
    // RM_STATUS_ERROR_HBA_OVERHEAT, but also its model.
    constexpr uint32_t UNKNOWN_TYPE = 0x1234;
    record.info.adapterType = UNKNOWN_TYPE;
    record.proxyHost = LOCAL_HOST;
    const struct {
        bool isTooHot;
        int temperature, portIndex;
    } rows[] = {{.isTooHot = true, .temperature = 110, .portIndex = 0},
                {.isTooHot = false, .temperature = 50, .portIndex = 1}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.isTooHot ? "too hot" : "normal temperature");
        sim::setTemperature(port(DIREZOV_G5), row.temperature, row.isTooHot);
        const HBA_NAME wwpn = wwpnOf(port(DIREZOV_G5, row.portIndex));
        EXPECT_EQ(addPortWithWwpn(wwpn)["port"]["hbaTypeString"], std::string(port(DIREZOV_G5)->model));
    }
    EXPECT_EQ(addPortWithWwpn(createWwn(99))["port"]["hbaTypeString"], "") << "no adapter has this WWPN";
}

TEST_F(Items, TargetsBelongToPortThatHasFoundThem)
{
    const HBA_NAME targetNode = createWwn(50), targetPort = createWwn(51);
    const RM_NodeInfoEntry disk = {.OSDeviceName = "/dev/sda",
                                   .pathID = 1,
                                   .targetID = 2,
                                   .lun = 3,
                                   .d_id = 4,
                                   .wwnn = targetNode,
                                   .wwpn = targetPort,
                                   .FcpLun = 1ull << 48,
                                   .nodeState = 0b10110};

    // The port createWwn(1) has 200 targets, and two virtual ports. Only the second virtual port has a target.
    constexpr uint32_t TARGET_COUNT = 200;
    const HBA_NAME virtualPort1 = createWwn(60), virtualPort2 = createWwn(62), virtualNode1 = createWwn(61),
                   virtualNode2 = createWwn(63);
    std::string attachedRecords;
    for (uint32_t i = 0; i < TARGET_COUNT; ++i)
        attachedRecords += bytesOf(disk);
    attachedRecords += bytesOf(discovery_vport_info{.wwpn = virtualPort1, .wwnn = virtualNode1, .targetCount = 0});
    attachedRecords += bytesOf(discovery_vport_info{.wwpn = virtualPort2, .wwnn = virtualNode2, .targetCount = 1});
    attachedRecords += bytesOf(disk);
    record.targetCount = TARGET_COUNT;
    record.vportCount = 2;
    const Java event = addPort(attachedRecords), virtualPorts = event["vportList"];

    const auto getExpectedTarget = [&](HBA_NAME port) {
        return JavaList{HOST,     port,      disk.wwnn,   disk.wwpn,         disk.pathID, disk.targetID,
                        disk.lun, disk.d_id, disk.FcpLun, disk.OSDeviceName, false,       true,
                        true,     false,     true};  // the lowest five bits of nodeState, beginning with bit 0
    };
    ASSERT_EQ(event["targetList"].size(), int(TARGET_COUNT));
    EXPECT_EQ(event["targetList"][TARGET_COUNT - 1].lastArguments("SetScsiTargetInfo"),
              getExpectedTarget(createWwn(1)));
    EXPECT_EQ(virtualPorts[0]["targetList"].size(), 0);
    EXPECT_EQ(virtualPorts[1].lastArguments("SetVportInfo"),
              (JavaList{HOST, createWwn(1), virtualPort2, virtualNode2}));
    EXPECT_EQ(virtualPorts[1]["targetList"][0].lastArguments("SetScsiTargetInfo"), getExpectedTarget(virtualPort2));

    // The next port is an iSCSI function with two targets. Java receives only the target with sessions. Each target has
    // only one of the two flags, to show whether the native confuses them.
    record.specialFeatures = FUNCTION_CNA | FUNCTION_ISCSI;
    record.targetCount = 2;
    record.vportCount = 0;
    const Java iscsiTargets =
        addPort(bytesOf(discovery_iscsi_names{}) + createIscsiTargetRecord({"idle", "", ISCSI_TARGET_CONNECTED}) +
                createIscsiTargetRecord({"used", "alias", ISCSI_TARGET_SESSIONS}))["targetList"];
    ASSERT_EQ(iscsiTargets.size(), 1);
    constexpr bool HAS_SESSIONS = true, IS_CONNECTED = false;
    const HBA_NAME macAddress = {{0x20, 1, 2, 3, 4, 5}};  // the first six bytes of the port's name
    EXPECT_EQ(iscsiTargets[0].lastArguments("SetIscsiTargetInfo"),
              (JavaList{HOST, "used", "alias", HAS_SESSIONS, IS_CONNECTED, macAddress}));
}

// The texts fill their fields, so no NUL follows them. Their bytes are not valid UTF-8.
TEST_F(Items, TextsEndAtEndOfTheirFields)
{
    // Java receives each of these bytes as the character U+00F0.
    constexpr char BYTE = char(0xF0);
    const auto repeatCharacter = [](size_t count) {
        std::string text;
        while (count--)
            text += "\u00f0";
        return text;
    };
    constexpr size_t NAME_SIZE = 256;  // of the names of iSCSI ports and of all targets
    const std::string longName = repeatCharacter(NAME_SIZE);

    // Fill the texts of a Fibre Channel port and of its target. In `info`, all fields from the name of the host to the
    // end are texts.
    memset(record.info.hostName, BYTE, sizeof record.info - offsetof(HBA_info, hostName));
    memset(record.serialNumber, BYTE, sizeof record.serialNumber);
    memset(&record.portId, BYTE, sizeof record.portId);  // Java calls this text "slot"
    record.targetCount = 1;
    record.foundOnCount = 1;  // is ignored
    const std::string target(sizeof(RM_NodeInfoEntry), BYTE);
    const Java event = addPort(target), port = event["port"];
    EXPECT_EQ(port["hostName"], repeatCharacter(32));
    EXPECT_EQ(port["mfgName"], repeatCharacter(32));
    EXPECT_EQ(port["hbaTypeString"], repeatCharacter(80));
    EXPECT_EQ(port["hbaSerialNumber"], repeatCharacter(60));
    EXPECT_EQ(port["slot"], repeatCharacter(8));
    EXPECT_EQ(event["targetList"][0]["deviceName"], longName);

    // Also fill all text fields of an iSCSI function and of its target. The three names of the function are sent before
    // the target.
    record.specialFeatures = FUNCTION_CNA | FUNCTION_ISCSI;
    const std::string threeNames(3 * NAME_SIZE, BYTE);
    const Java iscsiEvent = addPort(threeNames + target);
    for (const char* text : {"initiatorName", "defaultName", "initiatorAlias"})
        EXPECT_EQ(iscsiEvent["port"][text], longName) << text;
    for (const char* text : {"name", "alias"})
        EXPECT_EQ(iscsiEvent["targetList"][0][text], longName) << text;
}

TEST_F(Items, VirtualPortsAndFunctionsKeepTheirOrder)
{
    constexpr uint8_t COUNT = 255, LAST = COUNT - 1;

    // The port has 255 virtual ports, each with one target. The name of the target is its number.
    std::string virtualPorts, targets;
    for (uint8_t i = 0; i < COUNT; ++i) {
        virtualPorts += bytesOf(discovery_vport_info{.wwpn = createWwn(i), .wwnn = createWwn(0), .targetCount = 1});
        targets += targetBytes(std::to_string(i));
    }
    record.vportCount = COUNT;
    const Java lastTarget = addPort(virtualPorts + targets)["vportList"][LAST]["targetList"][0];
    EXPECT_EQ(lastTarget["initiator"], createWwn(LAST));
    EXPECT_EQ(lastTarget["deviceName"], std::to_string(LAST));

    // The next port is a NIC with 255 virtual functions. Their record begins with their number.
    std::string functions = bytesOf(uint32_t{COUNT});
    for (uint8_t i = 0; i < COUNT; ++i)
        functions += bytesOf(createWwn(i));
    record.specialFeatures = FUNCTION_CNA | FUNCTION_NIC;
    record.vportCount = 0;
    record.virtualFunctionCount = COUNT;
    const HBA_NAME nic = createWwn(2);  // the second port that this test has added
    EXPECT_EQ(addPort(functions)["vfList"][LAST].lastArguments("setVFInfo"), (JavaList{HOST, nic, createWwn(LAST)}));
}

TEST_F(Items, CancelledCycleCausesNoEventAtItsEnd)
{
    // Cancel the cycle that the start of discovery has requested. Java must receive no event at its end, so the first
    // event must belong to the new port.
    EXPECT_EQ(callNative("JniKillDiscoveryCycle"), RM_STATUS_OK);
    daemon.push(DISC_REASON_FORCED);  // the end of a requested cycle
    pushNewPort();
    EXPECT_EQ(waitForNextEvent(queue)["eventID"], HBALIST_ADDED);

    // Request another cycle, and do not cancel it. Java must receive an event at the end of this cycle.
    EXPECT_EQ(callNative("JniDoDiscoveryNow"), RM_STATUS_OK);
    daemon.push(DISC_REASON_FORCED);
    const Java end = waitForNextEvent(queue);
    EXPECT_EQ(end["eventID"], HBALIST_ON_DEMAND_CYCLE_DONE);
    EXPECT_EQ(end["port"], nullptr);
}

TEST_F(Items, EventIsLostIfJavaFailsButKeptIfDiscoveryIsStopped)
{
    // Read the event of a new port. A second event reports the end of the discovery cycle that the fixture has
    // requested.
    pushPortWithTarget();
    EXPECT_EQ(readNextItem(), RM_STATUS_OK);
    EXPECT_EQ(waitForNextEvent(queue)["eventID"], HBALIST_ON_DEMAND_CYCLE_DONE);

    // A class or a method is missing in Java. The native has already removed the event from the queue, so this event is
    // lost.
    const struct {
        const char* missingName;
        int status;
    } lookUps[] = {{"VFInfo", BRIDGE_NO_CLASS}, {"IPInfo.setIpInfo", BRIDGE_NO_METHOD}};
    for (const auto& row : lookUps) {
        pushPortWithTarget();
        hideJavaClassOrMethod(row.missingName);
        EXPECT_EQ(readNextItem(), row.status) << row.missingName;
    }

    // A Java method throws an exception while the native returns the event. This event is lost: the next call must not
    // return it.
    for (const char* method : {"setEventID", "SetPortInfo", "SetScsiTargetInfo", "getVportList"}) {
        pushPortWithTarget();
        makeCallFail(method);
        EXPECT_EQ(readNextItem(), BRIDGE_EXCEPTION) << method;
        EXPECT_EQ(readNextItem(), BRIDGE_NO_EVENT) << method;
    }

    // Stop discovery before the event is read. The native keeps the event, but does not return it now.
    pushPortWithTarget();
    callNative("JniTerminateDiscovery");
    EXPECT_FALSE(hasEvent(queue));
    EXPECT_EQ(readNextItem(), RM_STATUS_ERROR);

    // Start discovery again. Then the event can be read. This is even true if the start fails because the number of the
    // event queue is invalid.
    EXPECT_EQ(callNative("JniInitiateDiscovery", {ALL_PORTS, QUEUE_COUNT}), RM_STATUS_ERROR);
    EXPECT_EQ(readNextItem(), RM_STATUS_OK);
}

TEST_F(Items, TwentyEventQueuesCanBeReserved)
{
    // The fixture has reserved event queue 0. After queues 1 to 19, the native returns 20, because there is no free
    // queue.
    for (int expectedQueue = 1; expectedQueue <= QUEUE_COUNT; ++expectedQueue)
        EXPECT_EQ(callNative("JniRegisterForRmEvents"), expectedQueue);

    // Natives fail for a queue that is not in use.
    constexpr int RELEASED_QUEUE = 5;
    EXPECT_EQ(callNative("JniUnregisterForRmEvents", {RELEASED_QUEUE}), RM_STATUS_OK);
    for (const int unusedQueue : {RELEASED_QUEUE, -1, QUEUE_COUNT}) {
        SCOPED_TRACE(testing::Message() << "queue " << unusedQueue);
        EXPECT_EQ(callNative("JniUnregisterForRmEvents", {unusedQueue}), RM_STATUS_ERROR);
        EXPECT_EQ(callNative("JniInitiateDiscovery", {ALL_PORTS, unusedQueue}), RM_STATUS_ERROR);
        EXPECT_EQ(callNative("JniGetNextDiscoveryItem", {createObject("DiscoveryEvent"), unusedQueue}),
                  BRIDGE_NO_EVENT);
    }
    EXPECT_EQ(callNative("JniRegisterForRmEvents"), RELEASED_QUEUE) << "the free queue must be reserved again";
}
