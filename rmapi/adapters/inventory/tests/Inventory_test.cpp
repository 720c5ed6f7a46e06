// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/adapters/inventory/Inventory.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "common/Files.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "simulation/testing/InventoryTest.h"

TEST_F(InventoryTest, ContainsDataOfEachKindOfPort)
{
    // The product data (VPD) of an adapter consist of keywords. The keyword VG ends with the vendor id of a server
    // manufacturer. PortVpd::isZov is true only for the vendor id FD3F.
    port(DIREZOV_G6).changeSetting("vpd.VG", "xyFD3F");
    port(ZEVUDE).changeSetting("vpd.VG", "xyFD2F");
    // The keyword V4 contains the number of the port: a letter or a number.
    port(BRONDEL_FCOE).changeSetting("vpd.V4", "B");
    port(DIREZOV_FCOE).changeSetting("vpd.V4", "0x1F");
    // The inventory knows the speeds of only two generations of PCI Express. So it has no speed for this port, which
    // uses the third generation.
    port(BRONDEL_FCOE).changeSetting("pcie-speed", "3");
    startInventory();

    // An SLI-4 port, whose keyword VG contains FD3F. The keyword of the port ZEVUDE contains another vendor id.
    const HbaPort& g6 = inventoryPort(port(DIREZOV_G6));
    EXPECT_EQ(inventory.GetHbaPortObject(port(DIREZOV_G6)->board), &g6);
    EXPECT_EQ(g6.m_PortType, PORT_TYPE_DIREZOV_FC);
    EXPECT_EQ(g6.SliMode(), KDL_SLI_4);
    EXPECT_EQ(g6.GetOrReadVpd()->model, "KZ32000");
    EXPECT_EQ(g6.GetOrReadVpd()->serialNumber, port(DIREZOV_G6)->serialNumber);
    EXPECT_TRUE(g6.GetOrReadVpd()->isZov);
    EXPECT_FALSE(inventoryPort(port(ZEVUDE)).GetOrReadVpd()->isZov);
    EXPECT_EQ(g6.m_PcieLinkSpeed + " " + g6.m_PcieLinkWidth, "5 GHz x8");
    EXPECT_TRUE(g6.m_PcieInfoValid);

    // An FCoE port of a converged adapter, with the port number B and an unknown speed of PCI Express. Its family
    // Brondel belongs to a group of families with the name Bandcore.
    const HbaPort& fcoe = inventoryPort(port(BRONDEL_FCOE));
    EXPECT_EQ(fcoe.m_PortType, PORT_TYPE_BANDCORE_FCOE);
    EXPECT_EQ(fcoe.GetOrReadVpd()->portNumber, 'B');
    EXPECT_EQ(fcoe.m_PcieLinkSpeed + " " + fcoe.m_PcieLinkWidth, "N/A x8");
    EXPECT_FALSE(fcoe.m_PcieInfoValid);

    // An FCoE port of the Direzov family, with the port number 0x1F
    const HbaPort& direzovFcoe = inventoryPort(port(DIREZOV_FCOE));
    EXPECT_EQ(direzovFcoe.m_PortType, PORT_TYPE_DIREZOV_FCOE);
    EXPECT_EQ(direzovFcoe.GetOrReadVpd()->portNumber, 0x1F);
    EXPECT_EQ(direzovFcoe.m_DefaultWWPN, loadLe<HBA_NAME>(port(DIREZOV_FCOE)->factoryWwpn));

    // Two SLI-3 ports. The second port belongs to an old adapter without product data.
    EXPECT_EQ(inventoryPort(port(SILVAR)).GetOrReadVpd()->serialNumber, port(SILVAR)->serialNumber);
    const HbaPort& old = inventoryPort(port(DRAXIL));
    EXPECT_EQ(old.m_PortType, PORT_TYPE_SLI3);
    constexpr uint32_t SLI_3 = 3;
    EXPECT_EQ(old.SliMode(), SLI_3);
    EXPECT_FALSE(old.GetOrReadVpd()->isPresent);
}

TEST_F(InventoryTest, DoesNotContainPortWithoutName)
{
    // The driver never reports the name of this port.
    const sim::Port& nameless = port(PELLIX);
    sim::injectFault(
        {.board = nameless->board, .call = "KDL_GetDrvInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    startInventory();
    EXPECT_EQ(inventory.GetHbaPortObject(nameless->board), nullptr);
    EXPECT_EQ(inventory.GetHbaPortObject(HBA_NAME{}), nullptr);
    EXPECT_EQ(inventoryPort(port(SILVAR)).m_BoardNum, port(SILVAR)->board) << "the other ports must not be missing";
}

TEST_F(InventoryTest, ContainsPciDataEvenIfPortCannotBeRead)
{
    // Each record of the driver (KDL_GetDrvInfo) can be read only once, for the board map. So the inventory has only
    // the data from the driver's list of adapters.
    sim::injectFault({.call = "KDL_ReadPciCfg", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    for (int board = 0; simulatedAdapters().findPortByBoard(board); ++board)
        sim::injectFault(
            {.board = board, .call = "KDL_GetDrvInfo", .skip = 1, .times = sim::ALL_CALLS, .result = KDL_FAILED});
    startInventory();

    for (const uint16_t deviceId : {DRAXIL, PELLIX, SILVAR, DIREZOV_G5, DIREZOV_FCOE, BRONDEL_FCOE, ZEVUDE}) {
        const sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        const HbaPort& object = inventoryPort(port);
        EXPECT_EQ(object.m_DevId, deviceId);
        EXPECT_EQ(object.m_VendorId, port->vendorId);
        EXPECT_EQ(object.m_PciBus, port->pciBus);
        constexpr int FUNCTIONS_OF_DEVICE = 8;  // m_PciFunc counts the functions of all devices on the bus
        EXPECT_EQ(object.m_PciFunc, port->pciDevice * FUNCTIONS_OF_DEVICE + port->pciFunction);
        EXPECT_EQ(inventory.IsSLI4(port->board), port->sliMode == KDL_SLI_4);
        EXPECT_EQ(isDirezovFC(port->board), deviceId == DIREZOV_G5);
    }
}

// Reads all data that the inventory may have to read from the adapter, and returns them as one text.
static std::string readDataOfPort(const HbaPort& port)
{
    constexpr int32_t UNREAD = -7;
    int32_t name = UNREAD, numberInVpd = UNREAD;
    port.ReadPortLetterOrNumber(name);
    port.ReadDisplayedPortNumber(numberInVpd);
    std::string text =
        joinAsText("family ", AdapterFamily(port.m_BoardNum), ", port number ",
                   getInventory().GetPortNumber(port.m_BoardNum), ", name ", name, ", number in VPD ", numberInVpd);
    if (const ReadResult<PciIds> ids = port.GetOrReadPciIds())
        text += joinAsText(", subsystem ", ids->subsystem, ", revision ", int{ids->revision});
    if (const ReadResult<PortVpd> vpd = port.GetOrReadVpd())
        text += joinAsText(", model ", vpd->model, ", serial number ", vpd->serialNumber, ", Zov ", vpd->isZov);
    return text;
}

TEST_F(InventoryTest, ReadsMissingDataLater)
{
    // First, all adapters reply. The test stores their data for a comparison. port(id, 1) is the second port of an
    // adapter.
    port(DIREZOV_G6).changeSetting("vpd.VG", "xyFD3F");  // sets PortVpd::isZov
    const sim::Port* const ports[] = {&port(DRAXIL),       &port(PELLIX),        &port(SILVAR),
                                      &port(CASKEL, 1),    &port(DIREZOV_G5, 1), &port(DIREZOV_G6),
                                      &port(DIREZOV_FCOE), &port(BRONDEL_FCOE),  &port(ZEVUDE)};
    startInventory();
    std::vector<std::string> expected;
    for (const sim::Port* port : ports)
        expected.push_back(readDataOfPort(inventoryPort(*port)));

    // The inventory is built again while no adapter replies.
    RizResetBoardMap();
    for (const char* call : {"IssueMbox", "KDL_IssueMboxWithRetry", "KDL_IssueMboxWithRetryV2", "KDL_IssueDumpMBox",
                             "KDL_IssueMboxWithRetryEx"})
        sim::injectFault(
            {.call = call, .times = sim::ALL_CALLS, .result = KDL_OVERHEATED, .status = MAILBOX_STATUS_OVERHEAT});
    for (const char* call : {"KDL_ReadPciCfg", "GetVPDInfo"})
        sim::injectFault({.call = call, .times = sim::ALL_CALLS, .result = KDL_FAILED});
    startInventory();
    EXPECT_EQ(inventoryPort(port(DIREZOV_G6)).GetOrReadPhysicalPortNumber().status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(getOrReadAdapterFamily(port(PELLIX)->board).status, RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(AdapterFamily(port(PELLIX)->board), 0u);

    // The adapters reply again. Now the same inventory must return all data.
    sim::removeAllFaults();
    for (size_t i = 0; i < std::size(ports); ++i)
        EXPECT_EQ(readDataOfPort(inventoryPort(*ports[i])), expected[i]) << (*ports[i])->model;
}

TEST_F(InventoryTest, ReadsVpdEvenIfDriverFailsDuringStart)
{
    // While the library starts, it reads the driver's record of a port several times, and repeats a failed read once.
    // So two reads must fail: first the reads 1 and 2, then the reads 2 and 3, and so on.
    const sim::Port& port = this->port(DIREZOV_G6);
    for (uint32_t previousCalls = 0; previousCalls <= sim::callCount(port->board, "KDL_GetDrvInfo"); ++previousCalls) {
        RizResetBoardMap();
        sim::resetCallCounts();
        const int fault = sim::injectFault(
            {.board = port->board, .call = "KDL_GetDrvInfo", .skip = previousCalls, .times = 2, .result = KDL_FAILED});
        startInventory();
        sim::removeFault(fault);
        EXPECT_EQ(inventoryPort(port).GetOrReadVpd()->model, "KZ32000")
            << "after " << previousCalls << " successful calls";
    }
}

TEST_F(InventoryTest, ContainsPortOfOldDriver)
{
    // An old driver returns a shorter record, of the version KDL_DRV_INFO_NAMES. This record contains the names of the
    // port, but not the features of the driver.
    const sim::Port& port = this->port(DIREZOV_G6);
    port.changeSetting("driver-info-version", std::to_string(KDL_DRV_INFO_NAMES));
    startInventory();
    EXPECT_EQ(inventoryPort(port).GetOrReadDriverInfo()->version, KDL_DRV_INFO_NAMES);
    EXPECT_EQ(inventoryPort(port).SliMode(), KDL_SLI_4);
    EXPECT_EQ(inventoryPort(port).m_drvFeatureList, 0u);
    EXPECT_EQ(inventoryPort(port).m_PciBus, port->pciBus);
}

static int32_t readPortLetterOrNumber(const HbaPort& port)
{
    int32_t name = -1;
    EXPECT_EQ(port.ReadPortLetterOrNumber(name), RM_STATUS_OK);
    return name;
}

TEST_F(InventoryTest, SortsAndNamesPortsByTheirNumbers)
{
    // The port numbers are not in the order of the PCI functions. The inventory must sort the ports by their numbers.
    // The setting "port-names" contains one character for each port: the port 0 has the name "b", and the port 1 the
    // name "7".
    sim::Port &port0 = port(DIREZOV_G5, 1), &port1 = port(DIREZOV_G5, 0);
    port0->portNumber = 0;
    port1->portNumber = 1;
    port0.changeSetting("port-names", "b7");
    startInventory();
    const HbaAdapter* adapter = inventoryPort(port0).m_pAdapter;
    ASSERT_NE(adapter, nullptr);
    EXPECT_EQ(inventoryPort(port1).m_pAdapter, adapter);
    ASSERT_EQ(adapter->m_Ports.size(), 2u);
    EXPECT_EQ(*adapter->m_Ports.begin(), &inventoryPort(port0));
    EXPECT_EQ(*adapter->m_Ports.rbegin(), &inventoryPort(port1));
    EXPECT_EQ(readPortLetterOrNumber(inventoryPort(port0)), 'b');
    EXPECT_EQ(readPortLetterOrNumber(inventoryPort(port1)), 7);
    EXPECT_EQ(adapter->m_pFunction0Port, &inventoryPort(port1));

    // The ports of an SLI-3 adapter have no names. The second port uses its number 1 as name.
    const sim::Port& sli3Port = port(CASKEL, 1);
    EXPECT_EQ(readPortLetterOrNumber(inventoryPort(sli3Port)), 1);
    EXPECT_EQ(inventory.GetPortNumber(sli3Port->board), 1);

    constexpr unsigned UNKNOWN_BOARD = 999;
    EXPECT_EQ(inventory.GetPortNumber(UNKNOWN_BOARD), -1);

    // The inventory contains FCoE ports, but not their adapters.
    EXPECT_EQ(inventoryPort(port(DIREZOV_FCOE)).m_pAdapter, nullptr);
}

TEST_F(InventoryTest, NumbersAsicsOfOneCardByTheirPortNames)
{
    // The inventory contains an adapter for each ASIC of a card. The ports A and B belong to two ASICs with the same
    // serial number, and so to one card.
    sim::Port &portB = port(DIREZOV_G5, 2), &portA = port(DIREZOV_G5, 3), &withoutSerial = port(DIREZOV_G5, 4);
    ASSERT_STREQ(portB->serialNumber, portA->serialNumber);
    portB.changeSetting("port-names", "B");
    portA.changeSetting("port-names", "A");
    startInventory();
    const HbaAdapter &asicB = *inventoryPort(portB).m_pAdapter, &asicA = *inventoryPort(portA).m_pAdapter;
    EXPECT_EQ(asicA.m_AsicNumber, 1);
    EXPECT_EQ(asicB.m_AsicNumber, 2);
    EXPECT_EQ(asicA.m_pAsicContainer, asicB.m_pAsicContainer);

    // The inventory makes a serial number from the name of the port. This adapter shares its card with no other
    // adapter, so its ASIC has no number.
    const uint8_t* name = withoutSerial->wwpn;
    char serialNumber[32];
    snprintf(serialNumber, sizeof serialNumber, "TSN-%02x%02x%02x%02x%02x%02x", name[2], name[3], name[4], name[5],
             name[6], name[7]);
    EXPECT_EQ(inventoryPort(withoutSerial).m_pAdapter->m_SerialNumber, serialNumber);
    EXPECT_EQ(inventoryPort(withoutSerial).m_pAdapter->m_AsicNumber, 0);
}

TEST_F(InventoryTest, IsBuiltOnceForSeveralThreads)
{
    // The first of four threads builds the inventory. Each port returns its VPD with a delay, so the other threads must
    // wait.
    initializeLocalAdapters();
    inventory.ClearFeatureList();
    sim::resetCallCounts();
    sim::injectFault({.call = "GetVPDInfo", .times = sim::ALL_CALLS, .delayMs = 10, .callTakesEffect = true});
    const HBA_NAME name = wwpnOf(port(DIREZOV_G6));
    uint32_t values[4] = {};
    std::vector<std::thread> threads;
    for (uint32_t& value : values)
        threads.emplace_back([&] {
            inventory.GetHbaPortObject(name);  // threads may call this function while the inventory is being built
            EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_DIREZOV_G6, &value), RM_STATUS_OK);
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(std::count(std::begin(values), std::end(values), 1u), 4) << "each thread must get the right value";
    EXPECT_EQ(sim::callCount(port(DIREZOV_G6)->board, "GetVPDInfo"), 1u);
}

TEST_F(InventoryTest, IsBuiltWhenCapabilityIsRead)
{
    // There is no inventory yet. These functions do not build it, and return no data.
    initializeLocalAdapters();
    inventory.ClearFeatureList();
    const HBA_NAME name = wwpnOf(port(DIREZOV_G6));
    EXPECT_EQ(inventory.GetHbaPortObject(name), nullptr);
    EXPECT_FALSE(inventory.IsSLI4(port(DIREZOV_G6)->board));
    EXPECT_EQ(inventory.GetHbaPortList(), nullptr);
    EXPECT_FALSE(inventory.IsInit());

    // GetHbaFeature() builds the inventory. After that, functions such as IsSLI4() return data.
    uint32_t value = 0;
    EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_RESET, &value), RM_STATUS_OK);
    EXPECT_TRUE(inventory.IsSLI4(port(DIREZOV_G6)->board));
}

TEST_F(InventoryTest, IsCompleteEvenIfCapabilityWasReadBeforeBoardMapExisted)
{
    // The first call builds an inventory without ports, because the board map does not exist yet. startInventory() must
    // replace this inventory.
    uint32_t value = 0;
    EXPECT_EQ(inventory.GetHbaFeature(wwpnOf(port(DIREZOV_G6)), FEATURE_RESET, &value), RM_STATUS_ERROR);
    startInventory();
    EXPECT_EQ(inventory.GetHbaFeature(wwpnOf(port(DIREZOV_G6)), FEATURE_RESET, &value), RM_STATUS_OK);
}

TEST_F(InventoryTest, IsBuiltAgainWhenLaterStartFindsPorts)
{
    // RizInitBoardMap() is called when the library starts. At the first start, there are no ports.
    EXPECT_EQ(RizInitBoardMap(0), RM_STATUS_OK);
    EXPECT_TRUE(inventory.IsInit());
    const HbaPortList* emptyList = inventory.GetHbaPortList();

    // At the second start, there are ports. So the inventory is built again.
    RizInitBoardMap(readAndCountAdapters());
    EXPECT_TRUE(emptyList->empty()) << "the old list must still exist, because another thread may use it";
    EXPECT_EQ(inventory.GetHbaPortList()->size(), RizGetDovoveBoardCount());

    // At the third start, the inventory already contains the ports. So it is not built again.
    const HbaPort* port = &inventoryPort(this->port(DIREZOV_G6));
    RizInitBoardMap(readAndCountAdapters());
    EXPECT_EQ(&inventoryPort(this->port(DIREZOV_G6)), port);
}

TEST_F(InventoryTest, RecreatesListOfConvergedAdaptersOnRequest)
{
    // CRizCNAMgmt sets m_FcoeMapped for its FCoE ports. This host has none, so the test sets the member itself, to see
    // whether a new list is created.
    constexpr uint8_t KEEP = 0, RECREATE = 1;
    startInventory();
    const CRizCNAMgmt* list = inventory.GetCNAMgmt();
    HbaPort* port = *inventory.GetHbaPortList()->begin();
    port->m_FcoeMapped = true;

    EXPECT_EQ(inventory.InitCNAMgmt(KEEP), 0);
    EXPECT_EQ(inventory.GetCNAMgmt(), list);
    EXPECT_TRUE(port->m_FcoeMapped);

    // With RECREATE, the function creates a new list, which is empty, because the host has no converged adapters.
    // m_FcoeMapped is then false.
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

    // Without the option LOG_MODE in rm.conf, there is no log.
    {
        CRizFeatureList inventoryWithoutLog;
        inventoryWithoutLog.InitFeatureList();
        EXPECT_FALSE(std::filesystem::exists(logs + "featuremgmt.log"));
    }

    // The library searches for the option LOG_MODE anywhere in a line of rm.conf. So the option also has an effect
    // after a "#", which normally begins a comment.
    ASSERT_TRUE(replaceFile(options.c_str(), "DBG_MODE=0\n#LOG_MODE=0x00008000 \n"));
    CRizFeatureList list;
    constexpr uint8_t KEEP = 0;  // do not replace an existing list of converged adapters
    ASSERT_EQ(list.InitCNAMgmt(KEEP), 0);
    const std::string entry =
        "\nm_HbaName       : " + Convert::toString(&inventoryPort(port(DIREZOV_G6)).m_HbaName) + "\n";
    EXPECT_THAT(readLog("featuremgmt.log"), testing::HasSubstr(entry));
    EXPECT_THAT(readLog("cnaboardmgmt.log"), testing::HasSubstr(entry));
    EXPECT_THAT(readLog("cnaboardmgmt.log"), testing::HasSubstr("\nNIC count                    : 0\n"));

    // A capability is read twice. The log says that the second value comes from the cache.
    const HBA_NAME name = wwpnOf(port(DIREZOV_G6));
    const std::string board = "Board " + std::to_string(port(DIREZOV_G6)->board), tag = "\ntag[diagdump:23]:1\n";
    uint32_t value = 0;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(list.GetHbaFeature(name, FEATURE_DIAGDUMP, &value), RM_STATUS_OK);
    const std::string logText = readLog("featuremgmt.log");
    EXPECT_THAT(logText,
                testing::EndsWith("\n[GetHbaFeature] " + board + tag + "[GetHbaFeature] Cached. " + board + tag));

    // ClearFeatureList() closes the log, and a new inventory does not open it again.
    list.ClearFeatureList();
    list.InitFeatureList();
    EXPECT_EQ(readLog("featuremgmt.log"), logText);
}
