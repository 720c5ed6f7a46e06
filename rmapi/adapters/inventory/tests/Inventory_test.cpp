// run: simhost
// run: threads
#include "rmapi/adapters/inventory/Inventory.h"

#include <filesystem>
#include <thread>

#include "common/Files.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "simulation/testing/InventoryTest.h"

TEST_F(InventoryTest, ContainsDataOfEachKindOfPort)
{
    // The keyword VG ends with a vendor id. Only the first one is the id for which PortVpd::isZov is set.
    port(0xE300).changeSetting("vpd.VG", "xyFD3F");
    port(0xF400).changeSetting("vpd.VG", "xyFD2F");
    port(0x0714).changeSetting("vpd.V4", "B");
    port(0xE260).changeSetting("vpd.V4", "0x1F");
    port(0x0714).changeSetting("pcie-speed", "3");
    startInventory();

    // An SLI-4 port
    const HbaPort& g6 = inventoryPort(port(0xE300));
    EXPECT_EQ(inventory.GetHbaPortObject(port(0xE300)->board), &g6);
    EXPECT_EQ(g6.m_PortType, PORT_TYPE_DIREZOV_FC);
    EXPECT_EQ(g6.SliMode(), KDL_SLI_4);
    EXPECT_EQ(g6.Vpd()->model, "KZ32000");
    EXPECT_EQ(g6.Vpd()->serialNumber, port(0xE300)->serialNumber);
    EXPECT_TRUE(g6.Vpd()->isZov);
    EXPECT_FALSE(inventoryPort(port(0xF400)).Vpd()->isZov);
    EXPECT_EQ(g6.m_PcieLinkSpeed + " " + g6.m_PcieLinkWidth, "5 GHz x8");
    EXPECT_TRUE(g6.m_PcieInfoValid);

    // Two FCoE ports
    const HbaPort& fcoe = inventoryPort(port(0x0714));
    EXPECT_EQ(fcoe.m_PortType, PORT_TYPE_BANDCORE_FCOE);
    EXPECT_EQ(fcoe.Vpd()->portNumber, 'B');
    EXPECT_EQ(fcoe.m_PcieLinkSpeed + " " + fcoe.m_PcieLinkWidth, "N/A x8");
    EXPECT_FALSE(fcoe.m_PcieInfoValid);
    EXPECT_EQ(inventoryPort(port(0xE260)).m_PortType, PORT_TYPE_DIREZOV_FCOE);
    EXPECT_EQ(inventoryPort(port(0xE260)).Vpd()->portNumber, 0x1F);
    HBA_NAME factoryName;
    std::copy_n(port(0xE260)->factoryWwpn, 8, factoryName.wwn);
    EXPECT_EQ(inventoryPort(port(0xE260)).m_DefaultWWPN, factoryName);

    // Two SLI-3 ports
    EXPECT_EQ(inventoryPort(port(0xE100)).Vpd()->serialNumber, port(0xE100)->serialNumber);
    const HbaPort& old = inventoryPort(port(0xF900));
    EXPECT_EQ(old.m_PortType, PORT_TYPE_OTHER);
    constexpr uint32_t SLI_3 = 3;
    EXPECT_EQ(old.SliMode(), SLI_3);
    EXPECT_FALSE(old.Vpd()->isPresent);
}

TEST_F(InventoryTest, DoesNotContainPortWithoutName)
{
    const sim::Port& nameless = port(0xF100);
    sim::injectFault({.board = nameless->board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    startInventory();
    EXPECT_EQ(inventory.GetHbaPortObject(nameless->board), nullptr);
    EXPECT_EQ(inventory.GetHbaPortObject(HBA_NAME{}), nullptr);
    EXPECT_EQ(inventoryPort(port(0xE100)).m_BoardNum, port(0xE100)->board);
}

TEST_F(InventoryTest, ContainsPciDataEvenIfPortCannotBeRead)
{
    // The driver returns each record once, for the board map. So the inventory has only the data from the list of
    // adapters.
    sim::injectFault({.call = "KDL_ReadPciCfg", .times = 0, .result = KDL_FAILED});
    for (int board = 0; store().findPortByBoard(board); ++board)
        sim::injectFault({.board = board, .call = "KDL_GetDrvInfo", .skip = 1, .times = 0, .result = KDL_FAILED});
    startInventory();

    for (const uint16_t device : {0xF900, 0xF100, 0xE100, 0xE200, 0xE260, 0x0714, 0xF400}) {
        SCOPED_TRACE(testing::Message() << std::hex << device);
        const sim::Port& port = this->port(device);
        const HbaPort& object = inventoryPort(port);
        EXPECT_EQ(object.m_DevId, device);
        EXPECT_EQ(object.m_VendorId, port->vendorId);
        EXPECT_EQ(object.m_PciBus, port->pciBus);
        EXPECT_EQ(object.m_PciFunc, port->pciDevice * 8 + port->pciFunction);
        EXPECT_EQ(inventory.IsSLI4(port->board), port->sliMode == KDL_SLI_4);
        EXPECT_EQ(isDirezovFC(port->board), device == 0xE200);
    }
}

TEST_F(InventoryTest, ReadsMissingDataLater)
{
    port(0xE300).changeSetting("vpd.VG", "xyFD3F");
    startInventory();
    struct PortData {
        uint32_t family;
        uint16_t subsystem;
        uint8_t revision;
        std::string model, serialNumber;
        bool isZov;
        int32_t number, name, numberInVpd;
        bool operator==(const PortData&) const = default;
    };
    const auto readData = [this](const HbaPort& port) {
        int32_t name = -7, numberInVpd = -7;
        port.ReadPortNameCode(name);
        port.ReadVpdPortNumber(numberInVpd);
        const ReadResult<PciIds> ids = port.Ids();
        const ReadResult<PortVpd> vpd = port.Vpd();
        return PortData{AdapterFamily(port.m_BoardNum),
                        ids ? ids->subsystem : uint16_t(0),
                        ids ? ids->revision : uint8_t(0),
                        vpd ? vpd->model : "?",
                        vpd ? vpd->serialNumber : "?",
                        vpd && vpd->isZov,
                        inventory.GetPortNumber(port.m_BoardNum),
                        name,
                        numberInVpd};
    };
    const struct {
        uint16_t device;
        int index;  // for port()
    } PORTS[] = {{0xF900, 0}, {0xF100, 0}, {0xE100, 0}, {0xFE00, 1}, {0xE200, 1},
                 {0xE300, 0}, {0xE260, 0}, {0x0714, 0}, {0xF400, 0}};
    std::vector<PortData> expected;
    for (const auto& [device, index] : PORTS)
        expected.push_back(readData(inventoryPort(port(device, index))));

    // The inventory is built again while no adapter replies.
    RizResetBoardMap();
    for (const char* call : {"IssueMbox", "KDL_IssueMboxWithRetry", "KDL_IssueMboxWithRetryV2", "KDL_IssueDumpMBox",
                             "KDL_IssueMboxWithRetryEx"})
        sim::injectFault({.call = call, .times = 0, .result = KDL_OVERHEATED, .status = MAILBOX_STATUS_OVERHEAT});
    for (const char* call : {"KDL_ReadPciCfg", "GetVPDInfo"})
        sim::injectFault({.call = call, .times = 0, .result = KDL_FAILED});
    startInventory();
    EXPECT_EQ(inventoryPort(port(0xE300)).PhysicalPortNumber().status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(getOrReadFamily(port(0xF100)->board).status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(AdapterFamily(port(0xF100)->board), 0u);

    // The adapters reply again.
    sim::removeAllFaults();
    for (size_t i = 0; i < std::size(PORTS); ++i)
        EXPECT_EQ(readData(inventoryPort(port(PORTS[i].device, PORTS[i].index))), expected[i])
            << std::hex << PORTS[i].device;
}

TEST_F(InventoryTest, ReadsVpdEvenIfDriverFailsDuringStart)
{
    const sim::Port& port = this->port(0xE300);
    for (uint32_t previousCalls = 0; previousCalls <= sim::callCount(port->board, "KDL_GetDrvInfo"); ++previousCalls) {
        RizResetBoardMap();
        sim::resetCallCounts();
        const int fault = sim::injectFault(
            {.board = port->board, .call = "KDL_GetDrvInfo", .skip = previousCalls, .times = 2, .result = KDL_FAILED});
        startInventory();
        sim::removeFault(fault);
        EXPECT_EQ(inventoryPort(port).Vpd()->model, "KZ32000") << "after " << previousCalls << " successful calls";
    }
}

TEST_F(InventoryTest, ContainsPortOfOldDriver)
{
    const sim::Port& port = this->port(0xE300);
    port.changeSetting("driver-info-version", std::to_string(KDL_DRV_INFO_NAMES));
    startInventory();
    EXPECT_EQ(inventoryPort(port).DriverInfo()->version, KDL_DRV_INFO_NAMES);
    EXPECT_EQ(inventoryPort(port).SliMode(), KDL_SLI_4);
    EXPECT_EQ(inventoryPort(port).m_drvFeatureList, 0u);
    EXPECT_EQ(inventoryPort(port).m_PciBus, port->pciBus);
}

static int32_t readPortName(const HbaPort& port)
{
    int32_t name = -1;
    EXPECT_EQ(port.ReadPortNameCode(name), RM_STATUS_OK);
    return name;
}

TEST_F(InventoryTest, SortsAndNamesPortsByTheirNumbers)
{
    // An SLI-4 adapter, whose first port has the second PCI function. Its ports have the names "b" and "7".
    sim::Port &first = port(0xE200, 1), &second = port(0xE200, 0);
    first->portNumber = 0;
    second->portNumber = 1;
    first.changeSetting("port-names", "b7");
    startInventory();
    const HbaAdapter* adapter = inventoryPort(first).m_pAdapter;
    ASSERT_NE(adapter, nullptr);
    EXPECT_EQ(inventoryPort(second).m_pAdapter, adapter);
    EXPECT_EQ(
        std::vector<HbaPort*>(adapter->m_Ports.begin(), adapter->m_Ports.end()),
        (std::vector<HbaPort*>{inventory.GetHbaPortObject(first->board), inventory.GetHbaPortObject(second->board)}));
    EXPECT_EQ(readPortName(inventoryPort(first)), 'b');
    EXPECT_EQ(readPortName(inventoryPort(second)), 7);
    EXPECT_EQ(adapter->m_pFunction0Port, &inventoryPort(second));

    // The second port of an SLI-3 adapter, whose ports have no names
    const sim::Port& sli3Port = port(0xFE00, 1);
    EXPECT_EQ(readPortName(inventoryPort(sli3Port)), 1);
    EXPECT_EQ(inventory.GetPortNumber(sli3Port->board), 1);

    // An unknown port, and an FCoE port, which belongs to no adapter of the inventory
    EXPECT_EQ(inventory.GetPortNumber(999), -1);
    EXPECT_EQ(inventoryPort(port(0xE260)).m_pAdapter, nullptr);
}

TEST_F(InventoryTest, NumbersAsicsOfOneCardByTheirPortNames)
{
    // A card with two ASICs. The adapter of the third port has no serial number.
    sim::Port &portB = port(0xE200, 2), &portA = port(0xE200, 3), &withoutSerial = port(0xE200, 4);
    ASSERT_STREQ(portB->serialNumber, portA->serialNumber);
    portB.changeSetting("port-names", "B");
    portA.changeSetting("port-names", "A");
    startInventory();
    const HbaAdapter &asicB = *inventoryPort(portB).m_pAdapter, &asicA = *inventoryPort(portA).m_pAdapter;
    EXPECT_EQ(asicA.m_AsicNumber, 1);
    EXPECT_EQ(asicB.m_AsicNumber, 2);
    EXPECT_EQ(asicA.m_pAsicContainer, asicB.m_pAsicContainer);

    // The missing serial number is made from the name of the port.
    const uint8_t* name = withoutSerial->wwpn;
    char serialNumber[32];
    snprintf(serialNumber, sizeof serialNumber, "TSN-%02x%02x%02x%02x%02x%02x", name[2], name[3], name[4], name[5],
             name[6], name[7]);
    EXPECT_EQ(inventoryPort(withoutSerial).m_pAdapter->m_SerialNumber, serialNumber);
    EXPECT_EQ(inventoryPort(withoutSerial).m_pAdapter->m_AsicNumber, 0);
}

TEST_F(InventoryTest, IsBuiltOnceForSeveralThreads)
{
    startLocalAdapters();
    inventory.ClearFeatureList();
    sim::resetCallCounts();
    sim::injectFault({.call = "GetVPDInfo", .times = 0, .delayMs = 10, .takesEffect = true});
    const HBA_NAME name = wwpnOf(port(0xE300));
    uint32_t values[4] = {};
    std::vector<std::thread> threads;
    for (uint32_t& value : values)
        threads.emplace_back([&] {
            inventory.GetHbaPortObject(name);
            EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_DIREZOV_G6, &value), RM_STATUS_OK);
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(std::count(std::begin(values), std::end(values), 1u), 4);
    EXPECT_EQ(sim::callCount(port(0xE300)->board, "GetVPDInfo"), 1u);
}

TEST_F(InventoryTest, IsBuiltWhenCapabilityIsRead)
{
    // These functions do not build the inventory.
    startLocalAdapters();
    inventory.ClearFeatureList();
    const HBA_NAME name = wwpnOf(port(0xE300));
    EXPECT_EQ(inventory.GetHbaPortObject(name), nullptr);
    EXPECT_FALSE(inventory.IsSLI4(port(0xE300)->board));
    EXPECT_EQ(inventory.GetHbaPortList(), nullptr);
    EXPECT_FALSE(inventory.IsInit());

    uint32_t value = 0;
    EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_RESET, &value), RM_STATUS_OK);
    EXPECT_TRUE(inventory.IsSLI4(port(0xE300)->board));
}

TEST_F(InventoryTest, IsCompleteEvenIfCapabilityWasReadBeforeBoardMapExisted)
{
    uint32_t value = 0;
    EXPECT_EQ(inventory.GetHbaFeature(wwpnOf(port(0xE300)), FEATURE_RESET, &value), RM_STATUS_ERROR);
    startInventory();
    EXPECT_EQ(inventory.GetHbaFeature(wwpnOf(port(0xE300)), FEATURE_RESET, &value), RM_STATUS_OK);
}

TEST_F(InventoryTest, IsBuiltAgainWhenLaterStartFindsPorts)
{
    // The first start finds no ports.
    EXPECT_EQ(RizInitBoardMap(0), RM_STATUS_OK);
    EXPECT_TRUE(inventory.IsInit());
    const HbaPortList* emptyList = inventory.GetHbaPortList();

    // The second start finds all ports.
    RizInitBoardMap(enumerateAdapters());
    EXPECT_TRUE(emptyList->empty()) << "the old list must still exist, because another thread may use it";
    EXPECT_EQ(inventory.GetHbaPortList()->size(), RizGetDovoveBoardCount());

    // The third start changes nothing.
    const HbaPort* port = &inventoryPort(this->port(0xE300));
    RizInitBoardMap(enumerateAdapters());
    EXPECT_EQ(&inventoryPort(this->port(0xE300)), port);
}

TEST_F(InventoryTest, RecreatesModelOfConvergedAdaptersOnRequest)
{
    constexpr uint8_t KEEP = 0, RECREATE = 1;
    startInventory();
    const CRizCNAMgmt* model = inventory.GetCNAMgmt();
    HbaPort* port = *inventory.GetHbaPortList()->begin();
    port->m_FcoeMapped = true;

    EXPECT_EQ(inventory.InitCNAMgmt(KEEP), 0);
    EXPECT_EQ(inventory.GetCNAMgmt(), model);
    EXPECT_TRUE(port->m_FcoeMapped);

    EXPECT_EQ(inventory.InitCNAMgmt(RECREATE), 0);
    EXPECT_FALSE(port->m_FcoeMapped);

    inventory.ClearFeatureList();
    EXPECT_EQ(inventory.GetCNAMgmt(), nullptr);
}

TEST_F(InventoryTest, WritesPortsAndCapabilitiesToLogs)
{
    startInventory();
    const std::string logs = "/var/opt/dovove/vorevuzad/logs/", options = SETTINGS_DIR "rm.conf";
    const auto readLog = [&](const char* name) {
        std::string text;
        readWholeFile((logs + name).c_str(), text);
        return text;
    };

    // Without the option in rm.conf, there is no log.
    {
        CRizFeatureList inventoryWithoutLog;
        inventoryWithoutLog.InitFeatureList();
        EXPECT_FALSE(std::filesystem::exists(logs + "featuremgmt.log"));
    }

    // The logs contain the data of each port.
    ASSERT_TRUE(replaceFile(options.c_str(), "DBG_MODE=0\n#LOG_MODE=0x00008000 \n"));
    CRizFeatureList list;
    ASSERT_EQ(list.InitCNAMgmt(0), 0);
    const std::string entry = "\nm_HbaName       : " + Convert::toString(&inventoryPort(port(0xE300)).m_HbaName) + "\n";
    EXPECT_NE(readLog("featuremgmt.log").find(entry), std::string::npos);
    EXPECT_NE(readLog("cnaboardmgmt.log").find(entry), std::string::npos);
    EXPECT_NE(readLog("cnaboardmgmt.log").find("\nNIC count                    : 0\n"), std::string::npos);

    // A capability that is read twice: the second value comes from the cache.
    const HBA_NAME name = wwpnOf(port(0xE300));
    const std::string board = "Board " + std::to_string(port(0xE300)->board), tag = "\ntag[diagdump:23]:1\n";
    uint32_t value = 0;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(list.GetHbaFeature(name, FEATURE_DIAGDUMP, &value), RM_STATUS_OK);
    const std::string logText = readLog("featuremgmt.log");
    EXPECT_TRUE(logText.ends_with("\n[GetHbaFeature] " + board + tag + "[GetHbaFeature] Cached. " + board + tag));

    // ClearFeatureList() closes the log, and a new inventory does not open it again.
    list.ClearFeatureList();
    list.InitFeatureList();
    EXPECT_EQ(readLog("featuremgmt.log"), logText);
}
