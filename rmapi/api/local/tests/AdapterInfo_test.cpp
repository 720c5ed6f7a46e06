// CTest runs this file on a simulated host.
#include "rmapi/api/local/AdapterInfo.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "MakerIds.h"
#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "common/FieldText.h"
#include "common/HexText.h"
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"

// Converts the description of a port to text, with one line for each field. So a failed comparison shows only the
// fields that are different. The last line contains all bytes.
template <typename Info>
static std::string formatPortInfo(const Info& info)
{
    std::ostringstream text;
    text << "WWPN " << formatWwn(info.wwpn) << "\nWWNN " << formatWwn(info.wwnn) << "\nfabric "
         << formatWwn(info.fabricName) << "\ntype 0x" << std::hex << info.adapterType << "\nhost " << info.hostName
         << "\nmanufacturer " << info.manufacturer << "\nmodel " << info.modelDescription;
    if constexpr (requires { info.serialNumber; })
        text << "\nserial number " << fieldText(info.serialNumber) << "\nport number " << info.vpdPortNumber;
    if constexpr (requires { info.pciBus; })
        text << "\nPCI function 0x" << info.pciFunction << "\nPCI bus 0x" << info.pciBus << "\nflags 0x"
             << info.functionFlags << "\nadapter id " << info.adapterId;
    text << "\nall bytes " << hexText(&info, sizeof info);
    return text.str();
}

namespace {

constexpr uint16_t UNKNOWN = 0xFFFF;                // the PCI function or bus of a port that does not report it
constexpr int CARD_WITH_TWO_ASICS = 14;             // board number of its port; only such cards have an adapter id
constexpr uint32_t MISSING_PORT = 200;              // no port of this host has this board number or index
constexpr uint32_t REQUIRED_VALUE = 1;              // each caller must set the field word2 to this value
constexpr bool OVERHEATED = true, RUNNING = false;  // arguments of sim::setTemperature()

// There are four versions of the description. Each version begins with the fields of the previous version. This
// function converts the newest version to an earlier one.
template <typename EarlierInfo>
EarlierInfo convertToEarlierVersion(const HBA_info_v4& info)
{
    EarlierInfo first;
    memcpy(&first, &info, sizeof first);
    return first;
}

class AdapterInfo : public StartedAdapterTest {
protected:
    // Reads the description of a port of this host, and the state of the port.
    static HBA_info_v4 readInfo(const sim::Port& port, RM_LocalPort& state)
    {
        state.adapterIndex = uint32_t(port->board);
        HBA_info_v4 info;
        EXPECT_EQ(RM_GetLocalHBAInfoV4(&state, &info), RM_STATUS_OK) << "board " << port->board;
        return info;
    }
    static HBA_info_v4 readInfo(const sim::Port& port)
    {
        RM_LocalPort state{};
        return readInfo(port, state);
    }

    // Adds a port to the fabric that a port of this host is connected to. Returns the record with which a caller
    // requests the description of the new port.
    static RM_DiscoveredPort addToFabricOf(sim::Port& localPort, sim::Target newPort)
    {
        constexpr uint32_t STORAGE_PORTS = 2;  // the ports already in the fabric have the indexes 0 and 1
        EXPECT_TRUE(sim::addTarget(localPort, newPort, {}));
        return {.adapterIndex = uint32_t(localPort->board), .word2 = REQUIRED_VALUE, .portIndex = STORAGE_PORTS};
    }
    // Returns what the fabric reports about a port of this host that has registered this symbolic name.
    static sim::Target describeForFabric(const sim::Port& port, const char* symbolicName)
    {
        sim::Target target{.fcId = port->fcId};
        std::copy_n(port->wwpn, 8, target.wwpn);
        std::copy_n(port->wwnn, 8, target.wwnn);
        copyText(target.name, symbolicName);
        return target;
    }
    // Reads the description of a port in the fabric, and returns only the status.
    static RM_STATUS tryToDescribe(const RM_DiscoveredPort& port)
    {
        HBA_info_v4 info;
        return RM_GetDiscoveredAdapterInfoV4(&port, &info);
    }
};

HBA_NAME getFabricName(sim::Port& port)
{
    HBA_PORTATTRIBUTES attributes;
    sim::fillHbaPortAttributes(port, attributes);
    return toHbaName(attributes.FabricName);
}

}  // namespace

// ---- Ports of this host

TEST_F(AdapterInfo, DescribesEachKindOfAdapter)
{
    constexpr uint32_t CASKEL_TWO_PORTS = 0xFE0D;  // the type of a Caskel adapter with two ports
    constexpr uint16_t PCI_DEVICE_3 = 3 << 3;      // the field pciFunction has the number of the device in bits 3 to 7
    const struct {
        int board;
        uint32_t type;
        const char *model, *serialNumber, *portNumber = "0";
        uint16_t function = 0, bus;
        uint32_t flags = 0;
        const char* adapterId = "";
    } rows[] = {
        {.board = 1, .type = PELLIX, .model = "KZ8000", .serialNumber = "KZ10217002", .bus = 5},
        {.board = 2, .type = SILVAR, .model = "KZ8100", .serialNumber = "KZ10217003", .bus = 6},
        // The two ports of one adapter
        {.board = 3, .type = CASKEL_TWO_PORTS, .model = "KZ4002", .serialNumber = "KZ10217004", .bus = 7},
        {.board = 4,
         .type = CASKEL_TWO_PORTS,
         .model = "KZ4002",
         .serialNumber = "KZ10217004",
         .portNumber = "1",
         .function = 1,
         .bus = 7},
        {.board = 5,
         .type = TAMREL,
         .model = "KZ4100",
         .serialNumber = "KZ10217005",
         .bus = 8,
         .flags = FUNCTION_FCOE_CHIP},
        {.board = 7,
         .type = DIREZOV_G5,
         .model = "KZ16002",
         .serialNumber = "KZ10217006",
         .portNumber = "1",
         .function = 1,
         .bus = 9,
         .flags = FUNCTION_FC_SLI4},
        {.board = 8,
         .type = DIREZOV_G6,
         .model = "KZ32000",
         .serialNumber = "KZ10217007",
         .bus = 10,
         .flags = FUNCTION_FC_SLI4},
        {.board = 9,
         .type = DIREZOV_FCOE,
         .model = "KZ16102",
         .serialNumber = "",
         .bus = 11,
         .flags = FUNCTION_CNA | FUNCTION_FCOE},
        {.board = 10,
         .type = BRONDEL_FCOE,
         .model = "KZ10102",
         .serialNumber = "",
         .bus = 12,
         .flags = FUNCTION_CNA | FUNCTION_FCOE},
        {.board = 12,
         .type = ZEVUDE,
         .model = "KZ35002",
         .serialNumber = "KZ10217010",
         .portNumber = "1",
         .function = 1,
         .bus = 13,
         .flags = FUNCTION_FC_SLI4_G7},
        {.board = 13,
         .type = ZEVUDE_PLUS,
         .model = "KZ64000",
         .serialNumber = "KZ10217011",
         .function = PCI_DEVICE_3,
         .bus = 14,
         .flags = FUNCTION_FC_SLI4_G7},
        {.board = CARD_WITH_TWO_ASICS,
         .type = DIREZOV_G5,
         .model = "KZ16002",
         .serialNumber = "KZ40217001",
         .bus = 15,
         .flags = FUNCTION_FC_SLI4 | FUNCTION_HAS_ADAPTER_ID,
         .adapterId = "0"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.model << ", board " << row.board);

        // The table contains the fields that depend on the kind of adapter. The other fields come from the simulated
        // port.
        sim::Port& port = *simulatedAdapters().findPortByBoard(row.board);
        HBA_info_v4 expected{.wwpn = wwpnOf(port),
                             .wwnn = loadLe<HBA_NAME>(port->wwnn),
                             .fabricName = getFabricName(port),
                             .adapterType = ADAPTER_TYPE_LOCAL | row.type,
                             .hostName = "simhost",
                             .manufacturer = MAKER_NAME,
                             .pciFunction = row.function,
                             .functionFlags = row.flags,
                             .pciBus = row.bus};
        copyText(expected.modelDescription, row.model);
        copyText(expected.serialNumber, row.serialNumber);
        copyText(expected.vpdPortNumber, row.portNumber);
        copyText(expected.adapterId, row.adapterId);

        RM_LocalPort state{};
        EXPECT_EQ(formatPortInfo(readInfo(port, state)), formatPortInfo(expected));
        EXPECT_EQ(state.discoveredPorts, 2u) << "each port finds two storage ports in its fabric";
        const bool isConverged = row.flags & FUNCTION_CNA;
        EXPECT_EQ(state.portState, isConverged ? 0 : HBA_PORTSTATE_ONLINE)
            << "only ports of converged adapters do not report their state";
    }
}

TEST_F(AdapterInfo, EarlierVersionsContainTheFirstFieldsOfTheNewestVersion)
{
    const sim::Port& port = *simulatedAdapters().findPortByBoard(CARD_WITH_TWO_ASICS);
    const HBA_info_v4 newest = readInfo(port);

    // Versions 1 and 2 select the port by its index in the HBA API, versions 3 and 4 by its board number.
    RM_LocalPort byIndex{.adapterIndex = uint32_t(port->hbaIndex)}, byBoard{.adapterIndex = uint32_t(port->board)};
    ASSERT_NE(port->board, port->hbaIndex);
    HBA_info first;
    HBA_info_v2 second;
    HBA_info_v3 third;
    ASSERT_EQ(RM_GetLocalHBAInfo(&byIndex, &first), RM_STATUS_OK);
    ASSERT_EQ(RM_GetLocalHBAInfoV2(&byIndex, &second), RM_STATUS_OK);
    ASSERT_EQ(RM_GetLocalHBAInfoV3(&byBoard, &third), RM_STATUS_OK);
    EXPECT_EQ(formatPortInfo(first), formatPortInfo(convertToEarlierVersion<HBA_info>(newest)));
    EXPECT_EQ(formatPortInfo(second), formatPortInfo(convertToEarlierVersion<HBA_info_v2>(newest)));

    // Version 3 has no adapter id, and therefore not the flag FUNCTION_HAS_ADAPTER_ID. All other fields are the same as
    // in version 4.
    HBA_info_v3 expected = convertToEarlierVersion<HBA_info_v3>(newest);
    expected.functionFlags = FUNCTION_FC_SLI4;
    EXPECT_EQ(formatPortInfo(third), formatPortInfo(expected));
}

TEST_F(AdapterInfo, ReportsAPortThatDoesNotExist)
{
    // RM_GetLocalHBAInfoV4() uses adapterIndex as a board number, and RM_GetLocalHBAInfoV2() as an index of the HBA
    // API.
    RM_LocalPort port{.adapterIndex = MISSING_PORT, .discoveredPorts = 7};
    HBA_info_v4 info;
    HBA_info_v2 olderInfo;
    EXPECT_EQ(RM_GetLocalHBAInfoV4(&port, &info), RM_STATUS_ERROR_NO_LOCAL_HBA);
    EXPECT_EQ(port.discoveredPorts, 0u) << "the old value must be cleared";
    EXPECT_EQ(RM_GetLocalHBAInfoV2(&port, &olderInfo), RM_STATUS_ERROR_NO_LOCAL_HBA);
}

TEST_F(AdapterInfo, DescribesAnOverheatedPort)
{
    constexpr int HOT = 120, NORMAL = 40;  // degrees Celsius
    sim::Port& port = this->port(DIREZOV_G6);
    HBA_info_v4 expected = readInfo(port);
    RM_LocalPort state{};

    // An overheated adapter has stopped. Its description is unchanged, except that the port has left its fabric. The
    // field `overheated` is set.
    expected.fabricName = {};
    sim::setTemperature(port, HOT, OVERHEATED);
    EXPECT_EQ(formatPortInfo(readInfo(port, state)), formatPortInfo(expected));
    EXPECT_EQ(state.portState, HBA_PORTSTATE_LINKDOWN);
    EXPECT_EQ(state.overheated, PORT_OVERHEATED);

    // The adapter has cooled down. The next call must clear `overheated`.
    sim::setTemperature(port, NORMAL, RUNNING);
    readInfo(port, state);
    EXPECT_EQ(state.overheated, 0);
    EXPECT_EQ(state.portState, HBA_PORTSTATE_ONLINE);
    EXPECT_EQ(state.physicalState, 0) << "only ports of converged adapters have this state";
    EXPECT_EQ(state.reserved, 0);
}

TEST_F(AdapterInfo, SetsTheNvmeFlagIfTheDriverUsesThePortForFcpAndNvme)
{
    // The flag means that the driver uses a port for NVMe in addition to FCP. A port that is used only for NVMe does
    // not have the flag.
    constexpr char DRIVER_OPTIONS[] = "/etc/modprobe.d/riz-frfc.conf";
    constexpr char FCP_AND_NVME[] = "options frfc frfc_enable_fc4_type=3\n";
    constexpr char NVME_ONLY[] = "options frfc frfc_enable_fc4_type=2\n";

    // Loads the driver again with these options, and returns the flags in the description of a port.
    const auto readFlagsWithOptions = [&](uint16_t kind, const char* options) {
        std::ofstream(DRIVER_OPTIONS) << options;
        sim::reloadDriver();
        return readInfo(port(kind)).functionFlags;
    };
    EXPECT_EQ(readFlagsWithOptions(ZEVUDE, FCP_AND_NVME), uint32_t(FUNCTION_FC_SLI4_G7 | FUNCTION_NVME));
    EXPECT_EQ(readFlagsWithOptions(ZEVUDE, NVME_ONLY), uint32_t(FUNCTION_FC_SLI4_G7));
    EXPECT_EQ(readFlagsWithOptions(PELLIX, FCP_AND_NVME), 0u) << "this adapter does not support NVMe";
    std::filesystem::remove(DRIVER_OPTIONS);

    // The driver parameters cannot be read. Version 4 of the description fails, because its flags would be wrong.
    // Version 1 has no flags, and succeeds. It selects the port by its index in the HBA API.
    const sim::Port& port = this->port(ZEVUDE);
    sim::injectFault({.call = "GetCfgParam", .times = sim::ALL_CALLS, .result = 1});
    RM_LocalPort byBoard{.adapterIndex = uint32_t(port->board)}, byIndex{.adapterIndex = uint32_t(port->hbaIndex)};
    HBA_info_v4 info;
    HBA_info first;
    EXPECT_NE(RM_GetLocalHBAInfoV4(&byBoard, &info), RM_STATUS_OK);
    EXPECT_EQ(RM_GetLocalHBAInfo(&byIndex, &first), RM_STATUS_OK);
}

// ---- Descriptions from attribute blocks. The simulated host does not have an adapter for each of these descriptions.
// Therefore the tests write the attribute blocks themselves.

TEST(AdapterInfoFlags, DependOnTheProtocol)
{
    // Each row is a port with another protocol. The test describes it as a port of this host, and as a port in the
    // fabric. The second description has fewer flags for Fibre Channel and RoCE.
    constexpr uint32_t UNKNOWN_TYPE = 5;
    const struct {
        const char* protocol;
        bool hasWwnn;            // false if the port has a MAC address instead
        uint32_t functionType;   // the value of the attribute FunctionType
        uint32_t flags;          // of a port of this host
        uint32_t flagsInFabric;  // of a port that was found in the fabric
    } rows[] = {
        {"FC", true, FUNCTION_TYPE_FC, 0, 0},
        {"iSCSI", false, FUNCTION_TYPE_ISCSI, FUNCTION_CNA | FUNCTION_ISCSI, FUNCTION_CNA | FUNCTION_ISCSI},
        {"FCoE", true, FUNCTION_TYPE_FCOE, FUNCTION_CNA | FUNCTION_FCOE, FUNCTION_CNA | FUNCTION_FCOE},
        {"NIC", false, FUNCTION_TYPE_NIC, FUNCTION_CNA | FUNCTION_NIC, FUNCTION_CNA | FUNCTION_NIC},
        {"FC with SLI-4", true, FUNCTION_TYPE_FC_SLI4, FUNCTION_FC_SLI4, 0},
        {"unknown", true, UNKNOWN_TYPE, 0, 0},
        {"RoCE", false, FUNCTION_TYPE_ROCE, FUNCTION_CNA | FUNCTION_NIC | FUNCTION_ROCE, FUNCTION_CNA | FUNCTION_ROCE},
        {"FC of generation 7", true, FUNCTION_TYPE_FC_ZEVUDE, FUNCTION_FC_SLI4_G7, 0},
    };
    constexpr HBA_NAME WWNN = {{0x20, 0, 0, 0, 0, 0, 0, 1}}, MAC_ADDRESS = {{2, 0xD0, 0xF0, 1, 2, 3}};
    constexpr uint32_t FAMILY = 0x0710, STATE = 6, PHYSICAL_STATE = 2, PHYSICAL_PORT = 7;
    const auto writeAttributes = [&](AttributeWriter& writer, uint32_t functionType, bool hasWwnn) {
        constexpr uint32_t IGNORED_BITS = 0x10000;  // info.physicalPort receives only the lower 16 bits
        writer.addNumber32(FunctionType, functionType);
        if (hasWwnn)
            writer.addBytes(NodeWWN, &WWNN, sizeof WWNN);
        else
            writer.addBytes(MacAddress, &MAC_ADDRESS, sizeof MAC_ADDRESS);
        writer.addNumber32(FamilyCode, FAMILY);
        writer.addNumber32(PortState, STATE);
        writer.addNumber32(PhysicalPortState, PHYSICAL_STATE);
        writer.addNumber32(TargetMode, 1);
        // This attribute becomes the field physicalPort. The public headers have no other name for the attribute.
        writer.addNumber32(CnaHbaAttr559, IGNORED_BITS | PHYSICAL_PORT);
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.protocol);
        alignas(4) uint8_t bytes[256];
        AttributeWriter writer(bytes, sizeof bytes);
        writeAttributes(writer, row.functionType, row.hasWwnn);
        const AttributeValues attributes(bytes, writer.listLength());

        // Describe the port as a port of this host.
        HBA_info_v4 info;
        RM_LocalPort port{};
        initializePortInfo(info);
        fillLocalPortInfoFromAttributes(attributes, INFO_V4, port, info);
        EXPECT_EQ(info.functionFlags, row.flags);
        EXPECT_EQ(info.wwnn, row.hasWwnn ? WWNN : MAC_ADDRESS)
            << "a port without a WWNN is identified by its MAC address";
        EXPECT_EQ(port.portState, STATE);
        const bool isConverged = row.flags & FUNCTION_CNA;
        EXPECT_EQ(port.physicalState, isConverged ? PHYSICAL_STATE : 0) << "only converged adapters have this state";
        EXPECT_EQ(info.adapterType, ADAPTER_TYPE_LOCAL | ADAPTER_TYPE_TARGET_MODE | FAMILY);
        EXPECT_EQ(info.physicalPort, PHYSICAL_PORT);

        // The test has not written the attributes for these members, so they contain the values for "unknown".
        EXPECT_STREQ(info.hostName, "UNKNOWN HOST");
        EXPECT_EQ(info.pciFunction, UNKNOWN);
        EXPECT_EQ(info.pciBus, UNKNOWN);

        // Describe the same port as a port in the fabric.
        fillDiscoveredPortInfoFromAttributes(attributes, info);
        EXPECT_EQ(info.functionFlags, row.flagsInFabric);
        EXPECT_EQ(info.adapterType, ADAPTER_TYPE_TARGET_MODE | FAMILY);
    }
}

TEST(AdapterInfoFlags, DependOnTheModel)
{
    // Each row changes one attribute of a port of this host. Some values of this attribute set a flag in the
    // description.
    constexpr uint32_t TAMREL_TWO_PORTS = 0xFED5;
    constexpr uint32_t FIRST_OEM_MODEL = 0xFB05, SECOND_OEM_MODEL = 0xFB06, OTHER_MODEL = 0xFB07;
    constexpr uint32_t USUAL_COUNTERS = 1, MORE_COUNTERS = 2;
    const struct {
        const char* attribute;
        uint16_t tag;
        uint32_t value;
        uint32_t expectedFlags;
    } rows[] = {
        {"family Tamrel", FamilyCode, TAMREL, FUNCTION_FCOE_CHIP},
        {"family Tamrel, with two ports", FamilyCode, TAMREL_TWO_PORTS, FUNCTION_FCOE_CHIP},
        {"family Caskel", FamilyCode, CASKEL, 0},
        {"first model of the server manufacturer", SubsystemDeviceId, FIRST_OEM_MODEL, FUNCTION_OEM_VARIANT},
        {"second model of the server manufacturer", SubsystemDeviceId, SECOND_OEM_MODEL, FUNCTION_OEM_VARIANT},
        {"another model", SubsystemDeviceId, OTHER_MODEL, 0},
        {"usual counters", ExtendedAttrSupport, USUAL_COUNTERS, 0},
        {"more counters than usual", ExtendedAttrSupport, MORE_COUNTERS, FUNCTION_EXTENDED_ATTRIBUTES},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.attribute);
        alignas(4) uint8_t bytes[64];
        AttributeWriter writer(bytes, sizeof bytes);
        writer.addNumber32(SubsystemVendorId, OEM_VARIANT_VENDOR);
        writer.addNumber32(row.tag, row.value);

        constexpr InfoVersion FIRST_VERSION_WITH_FLAGS = INFO_V3;
        HBA_info_v4 info;
        RM_LocalPort port{};
        initializePortInfo(info);
        fillLocalPortInfoFromAttributes({bytes, writer.listLength()}, FIRST_VERSION_WITH_FLAGS, port, info);
        EXPECT_EQ(info.functionFlags, row.expectedFlags);
    }
}

TEST(AdapterInfoModel, IsTakenFromTheProductDataIfPossible)
{
    // If neither the product data nor the HBA API contains the model, the adapter gets the usual name for its family.
    // An empty attribute (VpdModelName) counts as a missing model.
    const struct {
        const char *inProductData, *inHbaApi, *expected;
    } rows[] = {
        {.inProductData = "KZ8000-VPD", .inHbaApi = "KZ8000-API", .expected = "KZ8000-VPD"},
        {.inProductData = "", .inHbaApi = "KZ8000-API", .expected = "KZ8000-API"},
        {.inProductData = "", .inHbaApi = "", .expected = "KZ8000"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "expected model " << row.expected);
        alignas(4) uint8_t bytes[128];
        AttributeWriter writer(bytes, sizeof bytes);
        writer.addNumber32(FamilyCode, PELLIX);
        if (*row.inHbaApi)
            writer.addText(Model, row.inHbaApi);
        writer.addText(VpdModelName, row.inProductData);
        HBA_info_v4 info;
        initializePortInfo(info);
        fillDiscoveredPortInfoFromAttributes({bytes, writer.listLength()}, info);
        EXPECT_STREQ(info.modelDescription, row.expected);
    }
}

// ---- Descriptions from the HBA API

TEST_F(AdapterInfo, ReadsTheDescriptionOfAPortFromTheHbaApi)
{
    sim::Port& port = this->port(SILVAR);
    RM_LocalPort request{.adapterIndex = uint32_t(port->hbaIndex), .word2 = REQUIRED_VALUE, .word3 = 9};
    HBA_info info;
    HBA_info expected{.wwpn = wwpnOf(port),
                      .wwnn = loadLe<HBA_NAME>(port->wwnn),
                      .fabricName = getFabricName(port),
                      .adapterType = ADAPTER_TYPE_LOCAL | SILVAR,
                      .hostName = "simhost",
                      .manufacturer = MAKER_NAME};

    // The product data contain a model.
    port.changeSetting("vpd.V2", "KZ8100-X");
    copyText(expected.modelDescription, "KZ8100-X");
    ASSERT_EQ(RM_GetLocalAdapterInfo(&request, &info), RM_STATUS_OK);
    EXPECT_EQ(formatPortInfo(info), formatPortInfo(expected));

    // The adapter has no product data. The model is then the usual name for the type of the adapter.
    port.changeSetting("vpd", "none");
    copyText(expected.modelDescription, "KZ8100");
    ASSERT_EQ(RM_GetLocalAdapterInfo(&request, &info), RM_STATUS_OK);
    EXPECT_EQ(formatPortInfo(info), formatPortInfo(expected));
    EXPECT_EQ(request.word3, 0u) << "the call clears this field";
    EXPECT_EQ(request.discoveredPorts, 2u) << "the two storage ports in the fabric";

    // The HBA API reports stale data. They are refreshed and read again.
    sim::injectFault({.call = "HBA_GetAdapterAttributes", .result = HBA_STATUS_ERROR_STALE_DATA});
    EXPECT_EQ(RM_GetLocalAdapterInfo(&request, &info), RM_STATUS_OK);

    // Other failures of the HBA API are returned to the caller.
    sim::injectFault({.call = "HBA_GetAdapterPortAttributes", .result = HBA_STATUS_ERROR_BUSY});
    EXPECT_EQ(RM_GetLocalAdapterInfo(&request, &info), RM_STATUS(HBA_STATUS_ERROR_BUSY));

    request.word2 = 0;
    EXPECT_EQ(RM_GetLocalAdapterInfo(&request, &info), RM_STATUS_ERROR_NO_LOCAL_HBA)
        << "a request without the required value must fail";
}

// ---- Ports in the fabric

TEST_F(AdapterInfo, DescribesAPortOfThisHostThatIsInTheFabric)
{
    // Two ports of this host are connected to the same fabric. The first port finds the second port there.
    sim::Port& firstPort = this->port(DIREZOV_G6);
    sim::Port& secondPort = *simulatedAdapters().findPortByBoard(CARD_WITH_TWO_ASICS);
    const RM_DiscoveredPort request = addToFabricOf(firstPort, describeForFabric(secondPort, "Dovove KZ16002"));

    // The description differs from that of a local port only in its flags.
    HBA_info_v4 expected = readInfo(secondPort);
    expected.adapterType &= ~ADAPTER_TYPE_LOCAL;
    expected.functionFlags = 0;
    HBA_info_v4 info;
    ASSERT_EQ(RM_GetDiscoveredAdapterInfoV4(&request, &info), RM_STATUS_OK);
    EXPECT_EQ(formatPortInfo(info), formatPortInfo(expected));

    // Version 1 of the function selects the first port by its index in the HBA API. It returns only the first fields of
    // the description.
    RM_DiscoveredPort requestByIndex = request;
    requestByIndex.adapterIndex = uint32_t(firstPort->hbaIndex);
    HBA_info firstFields;
    ASSERT_EQ(RM_GetDiscoveredAdapterInfo(&requestByIndex, &firstFields), RM_STATUS_OK);
    EXPECT_EQ(formatPortInfo(firstFields), formatPortInfo(convertToEarlierVersion<HBA_info>(info)));

    // If the second port is overheated, its description is still the same.
    constexpr int HOT = 110;  // degrees Celsius
    sim::setTemperature(secondPort, HOT, OVERHEATED);
    ASSERT_EQ(RM_GetDiscoveredAdapterInfoV4(&request, &info), RM_STATUS_OK);
    EXPECT_EQ(formatPortInfo(info), formatPortInfo(expected));
}

TEST_F(AdapterInfo, DoesNotDescribePortsOfOtherHostsAndOfStorageSystems)
{
    // Each of these requests selects a port that has no description, or no port at all.
    const sim::Target portOfOtherHost{.wwpn = {0x10, 0, 0x02, 0xD0, 0xF0, 9, 9, 9},
                                      .wwnn = {0x20, 0, 0x02, 0xD0, 0xF0, 9, 9, 9}};
    constexpr uint32_t STORAGE_PORT = 0, MISSING_INDEX = 5;  // indexes of ports in the fabric
    RM_DiscoveredPort request = addToFabricOf(port(DIREZOV_G6), portOfOtherHost);
    EXPECT_EQ(tryToDescribe(request), RM_STATUS_ERROR_NOT_SUPPORTED) << "only the other host can read its port";
    request.portIndex = STORAGE_PORT;
    EXPECT_EQ(tryToDescribe(request), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    request.portIndex = MISSING_INDEX;
    EXPECT_EQ(tryToDescribe(request), RM_STATUS(HBA_STATUS_ERROR_ILLEGAL_INDEX));
    request.adapterIndex = MISSING_PORT;
    EXPECT_EQ(tryToDescribe(request), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    request.word2 = 0;  // and not REQUIRED_VALUE
    EXPECT_EQ(tryToDescribe(request), RM_STATUS_ERROR_NO_LOCAL_HBA) << "the request lacks the required value";
}

TEST_F(AdapterInfo, DoesNotDescribeVirtualPorts)
{
    // A port counts as a virtual port if its symbolic name contains "vport". The name comes from the HBA API, or from
    // the name server of the fabric. The tested port appears in the fabrics of two other ports.
    sim::Port& testedPort = this->port(ZEVUDE);

    // The HBA API reports a symbolic name with "VPort". So the port counts as virtual, and is not described.
    const RM_DiscoveredPort named =
        addToFabricOf(this->port(DIREZOV_G6), describeForFabric(testedPort, "Dovove KZ35002 VPort-1"));
    EXPECT_EQ(tryToDescribe(named), RM_STATUS_ERROR_NOT_DOVOVE_PORT);

    // The HBA API does not report a symbolic name, and the name server refuses to return one. So the port does not
    // count as virtual.
    const RM_DiscoveredPort nameless = addToFabricOf(this->port(DIREZOV_G5), describeForFabric(testedPort, ""));
    EXPECT_EQ(tryToDescribe(nameless), RM_STATUS_OK);

    // The HBA API does not report a symbolic name, but the name server returns a name with "vport".
    constexpr uint16_t GET_SYMBOLIC_PORT_NAME = 0x118;
    const sim::CtHandler nameServer(sim::CT_NAME_SERVER, GET_SYMBOLIC_PORT_NAME,
                                    [&](sim::Port&, ByteReader& request, ByteWriter& reply) {
                                        EXPECT_EQ(request.u32be(), testedPort->fcId);
                                        constexpr std::string_view NAME = "my vport";
                                        reply.u8(NAME.size());
                                        reply.bytes(NAME.data(), NAME.size());
                                        constexpr sim::CtReject ACCEPTED = {};
                                        return ACCEPTED;
                                    });
    EXPECT_EQ(tryToDescribe(nameless), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

TEST_F(AdapterInfo, ReturnsTheAttributesOfAPortInTheFabric)
{
    sim::Port& port = this->port(DIREZOV_G6);
    constexpr uint32_t SECOND_STORAGE_PORT = 1;
    const HBA_NAME expected = loadLe<HBA_NAME>(sim::targets(port)[SECOND_STORAGE_PORT].wwpn);

    // Reads the attributes of the storage port. In the first `failureCount` calls, the HBA API returns the attributes,
    // but also the status `failure`.
    HBA_PORTATTRIBUTES attributes{};
    const auto readWithFailures = [&](HBA_STATUS failure, uint32_t failureCount) {
        sim::injectFault({.call = "HBA_GetDiscoveredPortAttributes",
                          .times = failureCount,
                          .result = int(failure),
                          .callTakesEffect = true});
        attributes = {};
        const RM_DiscoveredPort request{
            .adapterIndex = uint32_t(port->hbaIndex), .word2 = REQUIRED_VALUE, .portIndex = SECOND_STORAGE_PORT};
        return RM_GetDiscoveredPortInfo(&request, &attributes);
    };

    // Stale data are refreshed and read a second time. If they are still stale, they are accepted.
    EXPECT_EQ(readWithFailures(HBA_STATUS_ERROR_STALE_DATA, 1), RM_STATUS_OK);
    EXPECT_EQ(toHbaName(attributes.PortWWN), expected);
    EXPECT_EQ(readWithFailures(HBA_STATUS_ERROR_STALE_DATA, 2), RM_STATUS_OK);
    EXPECT_EQ(toHbaName(attributes.PortWWN), expected);

    // After another failure, the caller receives no attributes.
    EXPECT_EQ(readWithFailures(HBA_STATUS_ERROR_BUSY, 1), RM_STATUS(HBA_STATUS_ERROR_BUSY));
    EXPECT_EQ(toHbaName(attributes.PortWWN), HBA_NAME{});
}
