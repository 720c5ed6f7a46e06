// CTest runs this file on a simulated host.
#include "rmapi/adapters/inventory/Capabilities.h"

#include <string>
#include <tuple>

#include "MakerIds.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

static constexpr uint32_t UNCHANGED = 999;

class CapabilitiesTest : public AdapterTest {
protected:
    // Returns an attribute of a port, or "status N" after a failure.
    static std::string readText(const sim::Port& port, uint32_t tag)
    {
        char text[64] = "untouched";
        const RM_STATUS status = RizGetFCAttrStringByWwn(wwpnOf(port), tag, text, sizeof text);
        return status == RM_STATUS_OK ? text : statusText(status);
    }
    static std::string statusText(RM_STATUS status) { return "status " + std::to_string(status); }

    const HBA_NAME m_unknown = {{0x10, 0, 0, 0, 0, 0, 0, 0x77}};
};

TEST_F(CapabilitiesTest, ReturnsAttributesOfPort)
{
    initializeLocalAdapters();
    const sim::Port& second = port(DIREZOV_G5, 1);  // the second port of an adapter

    // Attributes that are numbers. PciFunctionNumber contains the PCI device and, in its lowest 3 bits, the function.
    const std::pair<uint32_t, uint32_t> VALUES[] = {
        {DeviceId, DIREZOV_G5},
        {SliMode, KDL_SLI_4},
        {PciBusNumber, second->pciBus},
        {FunctionType, FUNCTION_TYPE_FC_SLI4},
        {CNAType, FUNCTION_TYPE_FC_SLI4},
        {PciFunctionNumber, uint32_t(second->pciDevice * 8 + second->pciFunction)},
        {RevisionId, second->pciRevision},
        {OemIndicator, 0},
    };
    for (const auto& [tag, expected] : VALUES) {
        SCOPED_TRACE("tag " + std::to_string(tag));
        uint32_t byName = UNCHANGED;
        uint32_t byBoard = UNCHANGED;
        EXPECT_EQ(RizGetFCAttrInt32ByWwn(wwpnOf(second), tag, &byName), RM_STATUS_OK);
        EXPECT_EQ(RizGetFCAttrInt32ByBoardNum(second->board, tag, &byBoard), RM_STATUS_OK);
        EXPECT_EQ(byName, expected);
        EXPECT_EQ(byBoard, expected);
    }
    uint64_t features = 0;
    EXPECT_EQ(RizGetFCAttrInt64ByWwn(wwpnOf(second), DriverFeatureList, &features), RM_STATUS_OK);
    EXPECT_EQ(features, second->features);

    EXPECT_EQ(readText(second, SerialNumber), second->serialNumber);
    EXPECT_EQ(readText(second, VpdModelName), second->model);
    char serial[64];
    EXPECT_EQ(RizGetVpdSerialNumber(wwpnOf(second), serial, sizeof serial), RM_STATUS_OK);
    EXPECT_STREQ(serial, second->serialNumber);

    // The port number and the SLI mode have their own functions. The second port of an adapter has the number 1.
    EXPECT_EQ(RizGetPortNumber(second->board), 1);
    EXPECT_EQ(RizIsSli4(second->board), 1);
    EXPECT_EQ(RizIsSli4(port(PELLIX)->board), 0);

    // RizGetFunction0() finds the port of the same adapter that has the PCI function 0. This is the first port.
    HBA_NAME first;
    EXPECT_EQ(RizGetFunction0(wwpnOf(second), &first), RM_STATUS_OK);
    EXPECT_EQ(first, wwpnOf(port(DIREZOV_G5)));
}

TEST_F(CapabilitiesTest, RecognizesFibreChannelAndConvergedPorts)
{
    initializeLocalAdapters();
    const std::pair<uint16_t, uint32_t> TYPES[] = {
        {DRAXIL, FUNCTION_TYPE_FC},
        {PELLIX, FUNCTION_TYPE_FC},
        {DIREZOV_G6, FUNCTION_TYPE_FC_SLI4},
        {DIREZOV_FCOE, FUNCTION_TYPE_FCOE},
        {BRONDEL_FCOE, FUNCTION_TYPE_FCOE},
        {ZEVUDE, FUNCTION_TYPE_FC_ZEVUDE},
        {ZEVUDE_PLUS, FUNCTION_TYPE_FC_ZEVUDE},
    };
    for (const auto& [deviceId, expected] : TYPES) {
        const sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        uint32_t type = UNCHANGED;
        EXPECT_EQ(RizGetFCAttrInt32ByBoardNum(port->board, FunctionType, &type), RM_STATUS_OK);
        EXPECT_EQ(type, expected);
        // Despite its name, this function returns 1 for all converged adapters, and not only for the family Drussel.
        EXPECT_EQ(IsDrusselUsingHbaName(wwpnOf(port)), expected == FUNCTION_TYPE_FCOE);
    }

    // RizIsFCoEMapped() returns the member m_FcoeMapped. CRizCNAMgmt, the list of converged adapters, sets it for the
    // ports that it contains.
    const int board = port(DIREZOV_G6)->board;
    EXPECT_EQ(RizIsFCoEMapped(board), 0);
    getInventory().GetHbaPortObject(unsigned(board))->m_FcoeMapped = true;
    EXPECT_EQ(RizIsFCoEMapped(board), 1);
}

// Stores a value as if it had been read from the adapter.
template <typename T>
static void setValue(CachedValue<T>& cachedValue, const T& value)
{
    cachedValue.getOrRead([&](T& result) {
        result = value;
        return RM_STATUS_OK;
    });
}

TEST_F(CapabilitiesTest, ReturnsAttributesOfPortObjectWithoutAdapter)
{
    // No simulated adapter has the combinations of data that this test needs. So the test creates a port object without
    // an adapter, and sets its data.

    // The function type is FUNCTION_TYPE_FC until the driver has returned its record for the port. After that, it is
    // the real type of the port: FUNCTION_TYPE_FCOE.
    HbaPort port;
    uint32_t type = UNCHANGED;
    port.m_PortType = PORT_TYPE_DIREZOV_FC;
    EXPECT_EQ(GetFCAttrInt32(&port, FunctionType, &type), RM_STATUS_OK);
    EXPECT_EQ(type, uint32_t(FUNCTION_TYPE_FC));
    setValue(port.m_DriverInfo, KdlDrvInfo{.version = KDL_DRV_INFO_FEATURES});
    port.m_FcoeMapped = true;
    EXPECT_EQ(GetFCAttrInt32(&port, FunctionType, &type), RM_STATUS_OK);
    EXPECT_EQ(type, uint32_t(FUNCTION_TYPE_FCOE));

    // The V3 text is a part of the product data (VPD), which the test must set, because there is no adapter. Bandcore
    // adapters never return the text.
    char text[64] = "old";
    EXPECT_EQ(GetFCAttrString(&port, VpdV3Text, text, sizeof text), RM_STATUS_ERROR_MAILBOX_FAILED);
    setValue(port.m_Vpd, PortVpd{.isPresent = true, .v3Text = "V3 text"});
    EXPECT_EQ(GetFCAttrString(&port, VpdV3Text, text, sizeof text), RM_STATUS_OK);
    EXPECT_STREQ(text, "V3 text");
    port.m_PortType = PORT_TYPE_BANDCORE_FCOE;
    EXPECT_EQ(GetFCAttrString(&port, VpdV3Text, text, sizeof text), RM_STATUS_ERROR);

    // The VPD do not contain the number of the port. If the port has a name, this name is returned as its number.
    EXPECT_EQ(GetFCAttrString(&port, VpdPortNumber, text, sizeof text), RM_STATUS_ERROR);
    EXPECT_STREQ(text, "");
    port.m_PortName = 3;
    EXPECT_EQ(GetFCAttrString(&port, VpdPortNumber, text, sizeof text), RM_STATUS_OK);
    EXPECT_STREQ(text, "3");

    // A port that belongs to no adapter has its own serial number.
    port.m_SerialNumber = "S1";
    EXPECT_EQ(GetFCAttrString(&port, SerialNumber, text, sizeof text), RM_STATUS_OK);
    EXPECT_STREQ(text, "S1");
    EXPECT_EQ(GetFCAttrString(nullptr, SerialNumber, text, sizeof text), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(CapabilitiesTest, DistinguishesAsicsOfOneCard)
{
    // A card can have several ASICs, which have the same serial number. Here each ASIC has one port. The ports have the
    // names A and B.
    const sim::Port& portA = port(DIREZOV_G5, 2);
    const sim::Port& portB = port(DIREZOV_G5, 3);
    ASSERT_STREQ(portA->serialNumber, portB->serialNumber);
    portA.changeSetting("port-names", "A");
    portB.changeSetting("port-names", "B");
    initializeLocalAdapters();

    // The ASICs have the numbers 1 and 2, in any order.
    EXPECT_EQ(RizGetAsicNumber(wwpnOf(portA)) + RizGetAsicNumber(wwpnOf(portB)), 1u + 2u);
    EXPECT_EQ(readText(portA, AdapterIdString), "A");
    EXPECT_EQ(readText(portB, AdapterIdString), "B");

    // This card has only one ASIC, so it needs neither a number nor a name.
    EXPECT_EQ(RizGetAsicNumber(wwpnOf(port(DIREZOV_G5))), 0u);
    EXPECT_EQ(readText(port(DIREZOV_G5), AdapterIdString), statusText(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED));
}

TEST_F(CapabilitiesTest, ReportsWhyAttributeIsMissing)
{
    // The driver returns its record of this port (KdlDrvInfo) only once, when the board map is built. The inventory is
    // built later, and cannot read the record any more.
    const sim::Port& withoutRecord = port(DIREZOV_G6);
    sim::injectFault({.board = withoutRecord->board,
                      .call = "KDL_GetDrvInfo",
                      .skip = 1,
                      .times = sim::ALL_CALLS,
                      .result = KDL_FAILED});
    initializeLocalAdapters();
    uint32_t value = UNCHANGED;
    uint64_t longValue = UNCHANGED;
    char text[64] = "old";
    const sim::Port& withoutVpd = port(DRAXIL);  // this adapter has no product data (VPD)

    // The output pointer is null, or the port is unknown (m_unknown).
    EXPECT_EQ(RizGetFCAttrInt32ByWwn(m_unknown, DeviceId, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RizGetFCAttrInt32ByWwn(m_unknown, DeviceId, &value), RM_STATUS_ERROR_NOT_DOVOVE_PORT);

    // The attribute has another type than the function returns: it is a text, or a number of 32 bits.
    EXPECT_EQ(RizGetFCAttrInt32ByBoardNum(withoutVpd->board, SerialNumber, &value), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RizGetFCAttrInt64ByBoardNum(withoutVpd->board, SliMode, &longValue), RM_STATUS_ERROR_NOT_SUPPORTED);

    // DriverFeatureList is a part of the driver's record, which is missing for this port.
    EXPECT_EQ(RizGetFCAttrInt64ByBoardNum(withoutRecord->board, DriverFeatureList, &longValue),
              RM_STATUS_ERROR_NOT_SUPPORTED);

    // None of these calls has written a value.
    EXPECT_EQ(value, UNCHANGED);
    EXPECT_EQ(longValue, UNCHANGED);

    // The record also contains the type of the port. Without the record, RizGetFCAttrInt32ByBoardNum() succeeds, but
    // returns the wrong type. Only readPortFunctionType() returns the right type.
    EXPECT_EQ(RizGetFCAttrInt32ByBoardNum(withoutRecord->board, FunctionType, &value), RM_STATUS_OK);
    EXPECT_EQ(value, uint32_t(FUNCTION_TYPE_FC));
    EXPECT_EQ(readPortFunctionType(wwpnOf(withoutRecord), value), RM_STATUS_OK);
    EXPECT_EQ(value, uint32_t(FUNCTION_TYPE_FC_SLI4));

    // The texts are in the VPD, which are missing. readText() returns the status of a failure as a text.
    EXPECT_EQ(readText(withoutVpd, VpdModelName), statusText(RM_STATUS_ERROR));
    EXPECT_EQ(readText(withoutVpd, VpdV3Text), statusText(RM_STATUS_ERROR));
    EXPECT_EQ(readText(withoutVpd, DeviceId), statusText(RM_STATUS_ERROR_NOT_SUPPORTED));
    EXPECT_EQ(RizGetFCAttrStringByWwn(wwpnOf(withoutVpd), VpdPortNumber, text, sizeof text), RM_STATUS_ERROR);
    EXPECT_STREQ(text, "");
    EXPECT_EQ(RizGetVpdSerialNumber(wwpnOf(withoutVpd), text, sizeof text), RM_STATUS_ERROR);
    EXPECT_EQ(RizGetVpdSerialNumber(m_unknown, text, sizeof text), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    EXPECT_EQ(RizGetVpdSerialNumber(m_unknown, nullptr, 0), RM_STATUS_ERROR_INVALID_ARG);

    constexpr int UNUSED_BOARD = 200;
    EXPECT_EQ(RizGetPortNumber(UNUSED_BOARD), -1) << "no port has this board number";
}

TEST_F(CapabilitiesTest, CutsTextThatIsTooLong)
{
    initializeLocalAdapters();
    const sim::Port& port = this->port(DIREZOV_G6);
    // The caller says that the buffer has 4 bytes. So there is space for 3 characters and the terminating zero.
    char text[8] = {'x', 'x', 'x', 'x', 'x', 'x', 'x', 'x'};
    EXPECT_EQ(RizGetFCAttrStringByBoardNum(port->board, SerialNumber, text, 4), RM_STATUS_OK);
    EXPECT_EQ(std::string(text, sizeof text), std::string(port->serialNumber, 3) + '\0' + "xxxx");
}

TEST_F(CapabilitiesTest, ReturnsPciIdsWithoutCommand)
{
    // The inventory has already read the PCI ids. So the library must not read them from the adapter again.
    initializeLocalAdapters();
    sim::resetCallCounts();
    PciIds ids;
    ASSERT_TRUE(getOrReadPciIds(port(BRONDEL_FCOE)->board, ids));
    EXPECT_EQ(ids.device, BRONDEL_FCOE);
    EXPECT_EQ(ids.vendor, CNA_PCI_VENDOR_ID);
    EXPECT_EQ(ids.subsystem, port(BRONDEL_FCOE)->subsystemId);
    EXPECT_EQ(ids.subsystemVendor, RIZ_PCI_VENDOR_ID);
    constexpr int ANY_BOARD = -1;
    EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_ReadPciCfg"), 0u);
}

TEST_F(CapabilitiesTest, FindsNoFunctionsWithoutConvergedAdapters)
{
    // The simulated host has no converged adapters, so the functions below must fail. Some have another status if there
    // is no list (CRizCNAMgmt).
    uint32_t value = UNCHANGED;
    HBA_NAME name;
    for (const bool hasList : {false, true}) {
        SCOPED_TRACE(hasList ? "with an empty list" : "without a list");
        if (hasList)
            initializeLocalAdapters();
        else
            RizResetBoardMap();
        EXPECT_EQ(RizGetCNABoardNum(m_unknown, &value), RM_STATUS_ERROR_NOT_SUPPORTED);
        constexpr int FIRST_CONVERGED_FUNCTION = 256;
        EXPECT_EQ(RizGetCNAHbaName(FIRST_CONVERGED_FUNCTION, &name), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(RizRefreshCNAAttrs(m_unknown, CNA_GROUP_ALL),
                  hasList ? RM_STATUS_ERROR : RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(RizCNAChangeAdapterPersonality(m_unknown, "NIC"),
                  hasList ? RM_STATUS_ERROR : RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
        EXPECT_EQ(RizCNAEraseConfig(m_unknown, ERASE_ADAPTER_CONFIG), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
        EXPECT_EQ(RizCNAGetPfcThrottle(m_unknown, &value), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
        EXPECT_EQ(RizCNASetVNTagState(m_unknown, 1), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
        EXPECT_EQ(RizGetFcoeWwpn(m_unknown, &name), RM_STATUS_ERROR);
        EXPECT_EQ(RizGetPermanentMACFromCurrentMAC(&name, m_unknown), RM_STATUS_ERROR);
        EXPECT_EQ(RizIsBC2(m_unknown), 0);
        EXPECT_EQ(RizGetCNABoardCount(&value), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(value, 0u);
    }

    // SynchWithDiza() has two operations: it creates the list of converged adapters again, or it counts the functions
    // of these adapters. Both operations succeed without a converged adapter.
    constexpr int RECREATE_LIST = 0, COUNT_FUNCTIONS = 1;
    int functions = UNCHANGED;
    EXPECT_EQ(SynchWithDiza(COUNT_FUNCTIONS, &functions), RM_STATUS_OK);
    EXPECT_EQ(functions, 0);
    EXPECT_EQ(SynchWithDiza(RECREATE_LIST, nullptr), RM_STATUS_OK);
}
