// run: simhost
#include "rmapi/adapters/inventory/Capabilities.h"

#include <string>
#include <tuple>

#include "MakerIds.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class CapabilitiesTest : public AdapterTest {
protected:
    static std::string textOf(const sim::Port& port, uint32_t tag)
    {
        char text[64] = "untouched";
        const RM_STATUS status = RizGetFCAttrStringByWwn(wwpnOf(port), tag, text, sizeof text);
        return status == RM_STATUS_OK ? text : "status " + std::to_string(status);
    }

    const HBA_NAME m_unknown = {{0x10, 0, 0, 0, 0, 0, 0, 0x77}};
};

TEST_F(CapabilitiesTest, ValuesOfAPort)
{
    startLocalAdapters();
    const sim::Port& second = port(0xE200, 1);
    const std::pair<uint32_t, uint32_t> VALUES[] = {
        {DeviceId, 0xE200},
        {SliMode, 4},
        {PciBusNumber, second->pciBus},
        {FunctionType, FUNCTION_TYPE_FC_SLI4},
        {CNAType, FUNCTION_TYPE_FC_SLI4},
        {PciFunctionNumber, uint32_t(second->pciDevice * 8 + second->pciFunction)},
        {RevisionId, second->pciRevision},
        {OemIndicator, 0},
    };
    for (const auto& [tag, expected] : VALUES) {
        uint32_t byName = 999;
        uint32_t byBoard = 999;
        EXPECT_EQ(RizGetFCAttrInt32ByWwn(wwpnOf(second), tag, &byName), 0u) << tag;
        EXPECT_EQ(RizGetFCAttrInt32ByBoardNum(second->board, tag, &byBoard), 0u) << tag;
        EXPECT_EQ(byName, expected) << tag;
        EXPECT_EQ(byBoard, expected) << tag;
    }
    uint64_t features = 0;
    EXPECT_EQ(RizGetFCAttrInt64ByWwn(wwpnOf(second), DriverFeatureList, &features), 0u);
    EXPECT_EQ(features, second->features);
    EXPECT_EQ(textOf(second, SerialNumber), second->serialNumber);
    EXPECT_EQ(textOf(second, VpdModelName), second->model);
    char serial[64];
    EXPECT_EQ(RizGetVpdSerialNumber(wwpnOf(second), serial, sizeof serial), 0u);
    EXPECT_STREQ(serial, second->serialNumber);
    EXPECT_EQ(RizGetPortNumber(second->board), 1);
    EXPECT_EQ(RizIsSli4(second->board), 1);
    EXPECT_EQ(RizIsSli4(port(0xF100)->board), 0);

    HBA_NAME first;
    EXPECT_EQ(RizGetFunction0(wwpnOf(second), &first), 0u);
    EXPECT_EQ(first, wwpnOf(port(0xE200)));
}

TEST_F(CapabilitiesTest, FunctionTypesOfAllKinds)
{
    startLocalAdapters();
    const std::pair<uint16_t, uint32_t> TYPES[] = {
        {0xF900, FUNCTION_TYPE_FC},        {0xF100, FUNCTION_TYPE_FC},   {0xE300, FUNCTION_TYPE_FC_SLI4},
        {0xE260, FUNCTION_TYPE_FCOE},      {0x0714, FUNCTION_TYPE_FCOE}, {0xF400, FUNCTION_TYPE_FC_ZEVUDE},
        {0xF500, FUNCTION_TYPE_FC_ZEVUDE},
    };
    for (const auto& [device, expected] : TYPES) {
        uint32_t type = 999;
        EXPECT_EQ(RizGetFCAttrInt32ByBoardNum(port(device)->board, FunctionType, &type), 0u);
        EXPECT_EQ(type, expected) << std::hex << device;
        EXPECT_EQ(IsDrusselUsingHbaName(wwpnOf(port(device))), expected == FUNCTION_TYPE_FCOE) << std::hex << device;
    }
    const int board = port(0xE300)->board;
    EXPECT_EQ(RizIsFCoEMapped(board), 0);
    mainFeatureList().GetHbaPortObject(unsigned(board))->m_FcoeMapped = true;
    EXPECT_EQ(RizIsFCoEMapped(board), 1);
}

template <typename T>
static void tell(CachedValue<T>& learned, const T& value)
{
    learned.getOrRead([&](T& told) {
        told = value;
        return RM_STATUS_OK;
    });
}

// Ports such as the scenario has none.
TEST_F(CapabilitiesTest, ValuesThatDependOnOthers)
{
    HbaPort port;
    uint32_t type = 999;
    port.m_PortType = PORT_TYPE_DIREZOV_FC;
    EXPECT_EQ(GetFCAttrInt32(&port, FunctionType, &type), 0u);
    EXPECT_EQ(type, uint32_t(FUNCTION_TYPE_FC));  // the driver did not tell anything
    tell(port.m_DriverInfo, KdlDrvInfo{.version = KDL_DRV_INFO_FEATURES});
    port.m_FcoeMapped = true;
    EXPECT_EQ(GetFCAttrInt32(&port, FunctionType, &type), 0u);
    EXPECT_EQ(type, uint32_t(FUNCTION_TYPE_FCOE));

    char text[64] = "old";
    EXPECT_EQ(GetFCAttrString(&port, VpdV3Text, text, sizeof text), 148u);
    tell(port.m_Vpd, PortVpd{.isPresent = true, .v3Text = "V3 text"});
    EXPECT_EQ(GetFCAttrString(&port, VpdV3Text, text, sizeof text), 0u);
    EXPECT_STREQ(text, "V3 text");
    port.m_PortType = PORT_TYPE_BANDCORE_FCOE;
    EXPECT_EQ(GetFCAttrString(&port, VpdV3Text, text, sizeof text), 1u);

    EXPECT_EQ(GetFCAttrString(&port, VpdPortNumber, text, sizeof text), 1u);
    EXPECT_STREQ(text, "");
    port.m_PortName = 3;
    EXPECT_EQ(GetFCAttrString(&port, VpdPortNumber, text, sizeof text), 0u);
    EXPECT_STREQ(text, "3");

    port.m_SerialNumber = "S1";
    EXPECT_EQ(GetFCAttrString(&port, SerialNumber, text, sizeof text), 0u);
    EXPECT_STREQ(text, "S1");  // it belongs to no adapter
    EXPECT_EQ(GetFCAttrString(nullptr, SerialNumber, text, sizeof text), 4u);
}

TEST_F(CapabilitiesTest, AdaptersOfOneSerialNumberAreTold)
{
    const sim::Port& firstChip = port(0xE200, 2);
    const sim::Port& secondChip = port(0xE200, 3);
    firstChip.changeSetting("port-names", "A");
    secondChip.changeSetting("port-names", "B");
    startLocalAdapters();
    ASSERT_STREQ(firstChip->serialNumber, secondChip->serialNumber);
    EXPECT_EQ(RizGetAsicNumber(wwpnOf(firstChip)) + RizGetAsicNumber(wwpnOf(secondChip)), 3u);
    EXPECT_EQ(textOf(firstChip, AdapterIdString), "A");
    EXPECT_EQ(textOf(secondChip, AdapterIdString), "B");
    EXPECT_EQ(RizGetAsicNumber(wwpnOf(port(0xE200))), 0u);
    EXPECT_EQ(textOf(port(0xE200), AdapterIdString), "status 251");
}

TEST_F(CapabilitiesTest, MissingValuesHaveStatusesOfTheirOwn)
{
    // The driver tells the name for the board map, and nothing to the inventory.
    sim::injectFault({.board = port(0xE300)->board, .call = "KDL_GetDrvInfo", .skip = 1, .times = 0, .result = 1});
    startLocalAdapters();
    uint32_t value = 999;
    uint64_t wide = 999;
    char text[64] = "old";
    const sim::Port& withoutVpd = port(0xF900);
    EXPECT_EQ(RizGetFCAttrInt32ByWwn(m_unknown, DeviceId, nullptr), 4u);
    EXPECT_EQ(RizGetFCAttrInt32ByWwn(m_unknown, DeviceId, &value), 190u);
    EXPECT_EQ(RizGetFCAttrInt32ByBoardNum(withoutVpd->board, SerialNumber, &value), 2u);
    EXPECT_EQ(RizGetFCAttrInt64ByBoardNum(port(0xE300)->board, DriverFeatureList, &wide), 2u);
    EXPECT_EQ(RizGetFCAttrInt64ByBoardNum(withoutVpd->board, SliMode, &wide), 2u);
    EXPECT_EQ(value, 999u);
    EXPECT_EQ(wide, 999u);
    EXPECT_EQ(RizGetFCAttrInt32ByBoardNum(port(0xE300)->board, FunctionType, &value), 0u);
    EXPECT_EQ(value, uint32_t(FUNCTION_TYPE_FC));
    EXPECT_EQ(readPortFunctionType(wwpnOf(port(0xE300)), value), 0u);
    EXPECT_EQ(value, uint32_t(FUNCTION_TYPE_FC_SLI4));

    EXPECT_EQ(textOf(withoutVpd, VpdModelName), "status 1");
    EXPECT_EQ(textOf(withoutVpd, VpdV3Text), "status 1");
    EXPECT_EQ(textOf(withoutVpd, DeviceId), "status 2");
    EXPECT_EQ(RizGetFCAttrStringByWwn(wwpnOf(withoutVpd), VpdPortNumber, text, sizeof text), 1u);
    EXPECT_STREQ(text, "");
    EXPECT_EQ(RizGetVpdSerialNumber(wwpnOf(withoutVpd), text, sizeof text), 1u);
    EXPECT_EQ(RizGetVpdSerialNumber(m_unknown, text, sizeof text), 190u);
    EXPECT_EQ(RizGetVpdSerialNumber(m_unknown, nullptr, 0), 4u);
    EXPECT_EQ(RizGetPortNumber(200), -1);
}

TEST_F(CapabilitiesTest, LongTextsAreCutAndTerminated)
{
    startLocalAdapters();
    const sim::Port& port = this->port(0xE300);
    char text[8] = {'x', 'x', 'x', 'x', 'x', 'x', 'x', 'x'};
    EXPECT_EQ(RizGetFCAttrStringByBoardNum(port->board, SerialNumber, text, 4), 0u);
    EXPECT_EQ(std::string(text, sizeof text), std::string(port->serialNumber, 3) + '\0' + "xxxx");
}

TEST_F(CapabilitiesTest, PciIdsAreRememberedByTheInventory)
{
    startLocalAdapters();
    sim::resetCallCounts();
    PciIds ids;
    ASSERT_TRUE(getOrReadPciIds(port(0x0714)->board, ids));
    EXPECT_EQ(ids.device, 0x0714);
    EXPECT_EQ(ids.vendor, CNA_PCI_VENDOR_ID);
    EXPECT_EQ(ids.subsystem, 0xE722);
    EXPECT_EQ(ids.subsystemVendor, RIZ_PCI_VENDOR_ID);
    EXPECT_EQ(sim::callCount(-1, "KDL_ReadPciCfg"), 0u);
}

TEST_F(CapabilitiesTest, ConvergedFunctionsAreUnknown)
{
    uint32_t value = 999;
    HBA_NAME name;
    for (const bool withModel : {false, true}) {
        SCOPED_TRACE(withModel);
        if (withModel)
            startLocalAdapters();
        else
            RizResetBoardMap();
        EXPECT_EQ(RizGetCNABoardNum(m_unknown, &value), 2u);
        EXPECT_EQ(RizGetCNAHbaName(256, &name), 2u);
        EXPECT_EQ(RizRefreshCNAAttrs(m_unknown, 10), withModel ? 1u : 2u);
        EXPECT_EQ(RizCNAChangeAdapterPersonality(m_unknown, "NIC"), withModel ? 1u : 251u);
        EXPECT_EQ(RizCNAEraseConfig(m_unknown, 101), 251u);
        EXPECT_EQ(RizCNAGetPfcThrottle(m_unknown, &value), 251u);
        EXPECT_EQ(RizCNASetVNTagState(m_unknown, 1), 251u);
        EXPECT_EQ(RizGetFcoeWwpn(m_unknown, &name), 1u);
        EXPECT_EQ(RizGetPermanentMACFromCurrentMAC(&name, m_unknown), 1u);
        EXPECT_EQ(RizIsBC2(m_unknown), 0);
        EXPECT_EQ(RizGetCNABoardCount(&value), 2u);
        EXPECT_EQ(value, 0u);
    }
    int functions = 999;
    EXPECT_EQ(SynchWithDiza(1, &functions), 0u);
    EXPECT_EQ(functions, 0);
    EXPECT_EQ(SynchWithDiza(0, nullptr), 0u);
}
