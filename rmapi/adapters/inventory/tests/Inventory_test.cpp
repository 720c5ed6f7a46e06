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

TEST_F(InventoryTest, PortsAreDescribed)
{
    port(0xE300).changeSetting("vpd.VG", "xyFD3F");  // of the server maker whose flag it is
    port(0xF400).changeSetting("vpd.VG", "xyFD2F");
    port(0x0714).changeSetting("vpd.V4", "B");
    port(0xE260).changeSetting("vpd.V4", "0x1F");
    port(0x0714).changeSetting("pcie-speed", "3");
    startInventory();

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

    EXPECT_EQ(inventoryPort(port(0xE100)).Vpd()->serialNumber, port(0xE100)->serialNumber);
    const HbaPort& old = inventoryPort(port(0xF900));
    EXPECT_EQ(old.m_PortType, PORT_TYPE_OTHER);
    EXPECT_EQ(old.SliMode(), 3u);
    EXPECT_FALSE(old.Vpd()->isPresent);
}

TEST_F(InventoryTest, ABoardThatAnswersNothingIsLeftOut)
{
    const sim::Port& silent = port(0xF100);
    sim::injectFault({.board = silent->board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    startInventory();
    EXPECT_EQ(inventory.GetHbaPortObject(silent->board), nullptr);
    EXPECT_EQ(inventory.GetHbaPortObject(HBA_NAME{}), nullptr);
    EXPECT_EQ(inventoryPort(port(0xE100)).m_BoardNum, port(0xE100)->board);
}

// They come from the list of boards.
TEST_F(InventoryTest, KindLevelAndPlaceAreKnownOfAPortThatTellsNothing)
{
    sim::injectFault({.call = "KDL_ReadPciCfg", .times = 0, .result = KDL_FAILED});
    for (int board = 0; store().findPortByBoard(board); ++board)  // the map gets the names, the inventory nothing
        sim::injectFault({.board = board, .call = "KDL_GetDrvInfo", .skip = 1, .times = 0, .result = KDL_FAILED});
    startInventory();
    for (const uint16_t device : {0xF900, 0xF100, 0xE100, 0xE200, 0xE260, 0x0714, 0xF400}) {
        SCOPED_TRACE(testing::Message() << std::hex << device);
        const sim::Port& port = this->port(device);
        const HbaPort& found = inventoryPort(port);
        EXPECT_EQ(found.m_DevId, device);
        EXPECT_EQ(found.m_VendorId, port->vendorId);
        EXPECT_EQ(found.m_PciBus, port->pciBus);
        EXPECT_EQ(found.m_PciFunc, port->pciDevice * 8 + port->pciFunction);
        EXPECT_EQ(inventory.IsSLI4(port->board), port->sliMode == KDL_SLI_4);
        EXPECT_EQ(isDirezovFC(port->board), device == 0xE200);
    }
}

TEST_F(InventoryTest, WhatAPortDidNotTellAtTheStartIsAskedAgain)
{
    port(0xE300).changeSetting("vpd.VG", "xyFD3F");
    startInventory();
    struct Told {
        uint32_t family;
        uint16_t subsystem;
        uint8_t revision;
        std::string model, serialNumber;
        bool isZov;
        int32_t number, name, shown;
        bool operator==(const Told&) const = default;
    };
    const auto tell = [this](const HbaPort& port) {
        int32_t name = -7, shown = -7;
        port.ReadPortNameCode(name);
        port.ReadVpdPortNumber(shown);
        const ReadResult<PciIds> ids = port.Ids();
        const ReadResult<PortVpd> vpd = port.Vpd();
        return Told{AdapterFamily(port.m_BoardNum),
                    ids ? ids->subsystem : uint16_t(0),
                    ids ? ids->revision : uint8_t(0),
                    vpd ? vpd->model : "?",
                    vpd ? vpd->serialNumber : "?",
                    vpd && vpd->isZov,
                    inventory.GetPortNumber(port.m_BoardNum),
                    name,
                    shown};
    };
    const struct {
        uint16_t device;
        int place;
    } KINDS[] = {{0xF900, 0}, {0xF100, 0}, {0xE100, 0}, {0xFE00, 1}, {0xE200, 1},
                 {0xE300, 0}, {0xE260, 0}, {0x0714, 0}, {0xF400, 0}};
    std::vector<Told> expected;
    for (const auto& kind : KINDS)
        expected.push_back(tell(inventoryPort(port(kind.device, kind.place))));

    RizResetBoardMap();
    for (const char* call : {"IssueMbox", "KDL_IssueMboxWithRetry", "KDL_IssueMboxWithRetryV2", "KDL_IssueDumpMBox",
                             "KDL_IssueMboxWithRetryEx"})
        sim::injectFault({.call = call, .times = 0, .result = KDL_OVERHEATED, .status = 0xFA});
    for (const char* call : {"KDL_ReadPciCfg", "GetVPDInfo"})
        sim::injectFault({.call = call, .times = 0, .result = KDL_FAILED});
    startInventory();
    EXPECT_EQ(inventoryPort(port(0xE300)).PhysicalPortNumber().status, 231u);
    EXPECT_EQ(getOrReadFamily(port(0xF100)->board).status, 231u);
    EXPECT_EQ(AdapterFamily(port(0xF100)->board), 0u);
    sim::removeAllFaults();
    for (size_t i = 0; i < std::size(KINDS); ++i)
        EXPECT_EQ(tell(inventoryPort(port(KINDS[i].device, KINDS[i].place))), expected[i])
            << std::hex << KINDS[i].device;
}

TEST_F(InventoryTest, ASilentDriverHasNotRefusedTheProductData)
{
    const sim::Port& port = this->port(0xE300);
    for (uint32_t before = 0; before <= sim::callCount(port->board, "KDL_GetDrvInfo"); ++before) {
        RizResetBoardMap();
        sim::resetCallCounts();
        const int silence = sim::injectFault(
            {.board = port->board, .call = "KDL_GetDrvInfo", .skip = before, .times = 2, .result = KDL_FAILED});
        startInventory();
        sim::removeFault(silence);
        EXPECT_EQ(inventoryPort(port).Vpd()->model, "KZ32000") << "after " << before << " answers";
    }
}

TEST_F(InventoryTest, AnOldDriverTellsNamesAlone)
{
    const sim::Port& port = this->port(0xE300);
    port.changeSetting("driver-info-version", "2");
    startInventory();
    EXPECT_EQ(inventoryPort(port).DriverInfo()->version, 2);
    EXPECT_EQ(inventoryPort(port).SliMode(), KDL_SLI_4);
    EXPECT_EQ(inventoryPort(port).m_drvFeatureList, 0u);
    EXPECT_EQ(inventoryPort(port).m_PciBus, port->pciBus);
}

static int32_t nameIn(const HbaPort& port)
{
    int32_t name = -1;
    EXPECT_EQ(port.ReadPortNameCode(name), 0u);
    return name;
}

// The two ports of the SLI-4 adapter are the other way round than their PCI functions.
TEST_F(InventoryTest, PortsAreOrderedAndNamed)
{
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
    EXPECT_EQ(nameIn(inventoryPort(first)), 'b');
    EXPECT_EQ(nameIn(inventoryPort(second)), 7);
    EXPECT_EQ(adapter->m_pFunction0Port, &inventoryPort(second));

    const sim::Port& older = port(0xFE00, 1);
    EXPECT_EQ(nameIn(inventoryPort(older)), 1);
    EXPECT_EQ(inventory.GetPortNumber(older->board), 1);
    EXPECT_EQ(inventory.GetPortNumber(999), -1);
    EXPECT_EQ(inventoryPort(port(0xE260)).m_pAdapter, nullptr);
}

TEST_F(InventoryTest, ChipsOfOneCardAreNumbered)
{
    // The ports behind the first adapter of this kind, which has two.
    sim::Port &one = port(0xE200, 2), &other = port(0xE200, 3), &nameless = port(0xE200, 4);
    ASSERT_STREQ(one->serialNumber, other->serialNumber);
    one.changeSetting("port-names", "B");
    other.changeSetting("port-names", "A");
    startInventory();
    const HbaAdapter &b = *inventoryPort(one).m_pAdapter, &a = *inventoryPort(other).m_pAdapter;
    EXPECT_EQ(a.m_AsicNumber, 1);
    EXPECT_EQ(b.m_AsicNumber, 2);
    EXPECT_EQ(a.m_pAsicContainer, b.m_pAsicContainer);

    const uint8_t* name = nameless->wwpn;
    char serialNumber[32];
    snprintf(serialNumber, sizeof serialNumber, "TSN-%02x%02x%02x%02x%02x%02x", name[2], name[3], name[4], name[5],
             name[6], name[7]);
    EXPECT_EQ(inventoryPort(nameless).m_pAdapter->m_SerialNumber, serialNumber);
    EXPECT_EQ(inventoryPort(nameless).m_pAdapter->m_AsicNumber, 0);
}

TEST_F(InventoryTest, ThreadsThatAskDuringTheBuildWaitForIt)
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
            inventory.GetHbaPortObject(name);  // never waits
            EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_DIREZOV_G6, &value), 0u);
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(std::count(std::begin(values), std::end(values), 1u), 4);
    EXPECT_EQ(sim::callCount(port(0xE300)->board, "GetVPDInfo"), 1u);
}

TEST_F(InventoryTest, OnlyAQuestionForACapabilityBuildsIt)
{
    startLocalAdapters();
    inventory.ClearFeatureList();
    const HBA_NAME name = wwpnOf(port(0xE300));
    EXPECT_EQ(inventory.GetHbaPortObject(name), nullptr);
    EXPECT_FALSE(inventory.IsSLI4(port(0xE300)->board));
    EXPECT_EQ(inventory.GetHbaPortList(), nullptr);
    EXPECT_FALSE(inventory.IsInit());
    uint32_t value = 0;
    EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_RESET, &value), 0u);
    EXPECT_TRUE(inventory.IsSLI4(port(0xE300)->board));
}

TEST_F(InventoryTest, AQuestionBeforeTheBoardMapDoesNoHarm)
{
    uint32_t value = 0;
    EXPECT_EQ(inventory.GetHbaFeature(wwpnOf(port(0xE300)), FEATURE_RESET, &value), 1u);
    startInventory();
    EXPECT_EQ(inventory.GetHbaFeature(wwpnOf(port(0xE300)), FEATURE_RESET, &value), 0u);
}

// As after an enumeration that failed.
TEST_F(InventoryTest, AStartThatFindsBoardsAtLastTellsTheirPorts)
{
    EXPECT_EQ(RizInitBoardMap(0), 0u);
    EXPECT_TRUE(inventory.IsInit());
    const HbaPortList* empty = inventory.GetHbaPortList();
    RizInitBoardMap(enumerateAdapters());
    EXPECT_TRUE(empty->empty());  // another thread may still look at it
    EXPECT_EQ(inventory.GetHbaPortList()->size(), RizGetDovoveBoardCount());
    const HbaPort* port = &inventoryPort(this->port(0xE300));
    RizInitBoardMap(enumerateAdapters());
    EXPECT_EQ(&inventoryPort(this->port(0xE300)), port);
}

TEST_F(InventoryTest, TheModelOfConvergedAdaptersIsMadeAnewOnDemand)
{
    startInventory();
    const CRizCNAMgmt* model = inventory.GetCNAMgmt();
    HbaPort* port = *inventory.GetHbaPortList()->begin();
    port->m_FcoeMapped = true;
    EXPECT_EQ(inventory.InitCNAMgmt(0), 0);
    EXPECT_EQ(inventory.GetCNAMgmt(), model);
    EXPECT_TRUE(port->m_FcoeMapped);
    EXPECT_EQ(inventory.InitCNAMgmt(1), 0);
    EXPECT_FALSE(port->m_FcoeMapped);
    inventory.ClearFeatureList();
    EXPECT_EQ(inventory.GetCNAMgmt(), nullptr);
}

TEST_F(InventoryTest, LogsTellThePorts)
{
    startInventory();
    const std::string logs = "/var/opt/dovove/vorevuzad/logs/", options = SETTINGS_DIR "rm.conf";
    const auto log = [&](const char* name) {
        std::string text;
        readWholeFile((logs + name).c_str(), text);
        return text;
    };
    {
        CRizFeatureList quiet;
        quiet.InitFeatureList();
        EXPECT_FALSE(std::filesystem::exists(logs + "featuremgmt.log"));
    }
    ASSERT_TRUE(replaceFile(options.c_str(), "DBG_MODE=0\n#LOG_MODE=0x00008000 \n"));
    CRizFeatureList list;
    ASSERT_EQ(list.InitCNAMgmt(0), 0);
    const std::string entry = "\nm_HbaName       : " + Convert::toString(&inventoryPort(port(0xE300)).m_HbaName) + "\n";
    EXPECT_NE(log("featuremgmt.log").find(entry), std::string::npos);
    EXPECT_NE(log("cnaboardmgmt.log").find(entry), std::string::npos);
    EXPECT_NE(log("cnaboardmgmt.log").find("\nNIC count                    : 0\n"), std::string::npos);

    const sim::Port& asked = port(0xE300);
    const std::string board = "Board " + std::to_string(asked->board), tag = "\ntag[diagdump:23]:1\n";
    uint32_t value = 0;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(list.GetHbaFeature(wwpnOf(asked), FEATURE_DIAGDUMP, &value), 0u);
    const std::string whole = log("featuremgmt.log");
    EXPECT_TRUE(whole.ends_with("\n[GetHbaFeature] " + board + tag + "[GetHbaFeature] Cached. " + board + tag));

    list.ClearFeatureList();  // closes the log for good
    list.InitFeatureList();
    EXPECT_EQ(log("featuremgmt.log"), whole);
}
