// run: simhost
#include "rmapi/api/local/AdapterInfo.h"

#include <filesystem>
#include <fstream>

#include "MakerIds.h"
#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr uint16_t UNKNOWN = 0xFFFF;  // the PCI function or bus of a port that does not report it
constexpr int NEWEST_VERSION = 4, VERSION_WITH_FLAGS = 3;

// Returns the bytes of a record. Tests compare whole records, because other data formats contain them.
template <typename Info>
std::string bytesOf(const Info& info)
{
    return {reinterpret_cast<const char*>(&info), sizeof info};
}

class AdapterInfo : public StartedAdapterTest {
protected:
    // Reads the description of a port of this host, and its state.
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

    // Adds another port to the fabric of a port, and returns the record that selects it. The fabric already contains
    // the storage ports 0 and 1.
    static RM_DiscoveredPort addToFabric(sim::Port& port, sim::Target newPort)
    {
        EXPECT_TRUE(sim::addTarget(port, newPort, {}));
        return {.adapterIndex = uint32_t(port->board), .word2 = 1, .portIndex = 2};
    }
    // Describes a port of this host as its fabric does. `name` is its symbolic name.
    static sim::Target describeForFabric(const sim::Port& port, const char* name)
    {
        sim::Target target{.fcId = port->fcId};
        std::copy_n(port->wwpn, 8, target.wwpn);
        std::copy_n(port->wwnn, 8, target.wwnn);
        copyText(target.name, name);
        return target;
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
    constexpr uint16_t PCI_DEVICE_3 = 3 << 3;  // the PCI function contains the number of the device in its upper bits
    const struct {
        int board;
        uint32_t type;
        const char *model, *serialNumber, *portNumber = "0";
        uint16_t function = 0, bus;
        uint32_t flags = 0;
        const char* adapterId = "";
    } rows[] = {
        {.board = 1, .type = 0xF100, .model = "KZ8000", .serialNumber = "KZ10217002", .bus = 5},
        {.board = 2, .type = 0xE100, .model = "KZ8100", .serialNumber = "KZ10217003", .bus = 6},
        {.board = 3, .type = 0xFE0D, .model = "KZ4002", .serialNumber = "KZ10217004", .bus = 7},
        {.board = 4,
         .type = 0xFE0D,
         .model = "KZ4002",
         .serialNumber = "KZ10217004",
         .portNumber = "1",
         .function = 1,
         .bus = 7},
        {.board = 5,
         .type = 0xFE05,
         .model = "KZ4100",
         .serialNumber = "KZ10217005",
         .bus = 8,
         .flags = FUNCTION_FCOE_CHIP},
        {.board = 7,
         .type = 0xE200,
         .model = "KZ16002",
         .serialNumber = "KZ10217006",
         .portNumber = "1",
         .function = 1,
         .bus = 9,
         .flags = FUNCTION_FC_SLI4},
        {.board = 8,
         .type = 0xE300,
         .model = "KZ32000",
         .serialNumber = "KZ10217007",
         .bus = 10,
         .flags = FUNCTION_FC_SLI4},
        {.board = 9,
         .type = 0xE260,
         .model = "KZ16102",
         .serialNumber = "",
         .bus = 11,
         .flags = FUNCTION_CNA | FUNCTION_FCOE},
        {.board = 10,
         .type = 0x0714,
         .model = "KZ10102",
         .serialNumber = "",
         .bus = 12,
         .flags = FUNCTION_CNA | FUNCTION_FCOE},
        {.board = 12,
         .type = 0xF400,
         .model = "KZ35002",
         .serialNumber = "KZ10217010",
         .portNumber = "1",
         .function = 1,
         .bus = 13,
         .flags = FUNCTION_FC_SLI4_G7},
        {.board = 13,
         .type = 0xF500,
         .model = "KZ64000",
         .serialNumber = "KZ10217011",
         .function = PCI_DEVICE_3,
         .bus = 14,
         .flags = FUNCTION_FC_SLI4_G7},
        // A card with two ASICs. Only such a card has an adapter id.
        {.board = 14,
         .type = 0xE200,
         .model = "KZ16002",
         .serialNumber = "KZ40217001",
         .bus = 15,
         .flags = FUNCTION_FC_SLI4 | FUNCTION_HAS_ADAPTER_ID,
         .adapterId = "0"},
    };
    for (const auto& row : rows) {
        sim::Port& port = *store().findPortByBoard(row.board);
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
        EXPECT_EQ(bytesOf(readInfo(port, state)), bytesOf(expected)) << "board " << row.board;
        EXPECT_EQ(state.discoveredPorts, 2u);
        // Ports of converged adapters do not report their state.
        EXPECT_EQ(state.portState, expected.functionFlags & FUNCTION_CNA ? 0 : HBA_PORTSTATE_ONLINE);
    }
}

TEST_F(AdapterInfo, EachVersionOfTheRecordBeginsWithThePreviousVersion)
{
    // This port has two flags, and only version 4 contains the flag FUNCTION_HAS_ADAPTER_ID.
    const sim::Port& port = *store().findPortByBoard(14);
    const std::string newest = bytesOf(readInfo(port));
    RM_LocalPort byBoard{.adapterIndex = uint32_t(port->board)}, byIndex{.adapterIndex = uint32_t(port->hbaIndex)};
    ASSERT_NE(port->board, port->hbaIndex);

    HBA_info first;
    HBA_info_v2 second;
    HBA_info_v3 third;
    ASSERT_EQ(RM_GetLocalHBAInfo(&byIndex, &first), RM_STATUS_OK);
    ASSERT_EQ(RM_GetLocalHBAInfoV2(&byIndex, &second), RM_STATUS_OK);
    ASSERT_EQ(RM_GetLocalHBAInfoV3(&byBoard, &third), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(first), newest.substr(0, sizeof first));
    EXPECT_EQ(bytesOf(second), newest.substr(0, sizeof second));
    constexpr size_t FLAGS = offsetof(HBA_info_v3, functionFlags);
    EXPECT_EQ(bytesOf(third).substr(0, FLAGS), newest.substr(0, FLAGS));
    EXPECT_EQ(third.functionFlags, uint32_t(FUNCTION_FC_SLI4));
}

TEST_F(AdapterInfo, ReportsAPortThatDoesNotExist)
{
    RM_LocalPort instance{.adapterIndex = 200, .discoveredPorts = 7};
    HBA_info_v4 info;
    HBA_info_v2 byIndex;
    EXPECT_EQ(RM_GetLocalHBAInfoV4(&instance, &info), RM_STATUS_ERROR_NO_LOCAL_HBA);
    EXPECT_EQ(instance.discoveredPorts, 0u);
    EXPECT_EQ(RM_GetLocalHBAInfoV2(&instance, &byIndex), RM_STATUS_ERROR_NO_LOCAL_HBA);
}

TEST_F(AdapterInfo, DescribesAnOverheatedPort)
{
    sim::Port& port = this->port(0xE300);
    const std::string before = bytesOf(readInfo(port));
    RM_LocalPort state{};

    sim::setTemperature(port, 120, true);
    EXPECT_EQ(bytesOf(readInfo(port, state)), before);
    EXPECT_EQ(state.portState, HBA_PORTSTATE_ONLINE);
    EXPECT_EQ(state.overheated, PORT_OVERHEATED);

    // After the adapter has cooled down, all four bytes of the state are as usual.
    sim::setTemperature(port, 40, false);
    readInfo(port, state);
    EXPECT_EQ(loadLe<uint32_t>(&state.portState), uint32_t(HBA_PORTSTATE_ONLINE));
}

TEST_F(AdapterInfo, SetsTheNvmeFlagIfTheDriverUsesThePortForFcpAndNvme)
{
    constexpr char OPTIONS[] = "/etc/modprobe.d/riz-frfc.conf";
    const auto readFlagsWith = [&](uint16_t kind, const char* options) {
        std::ofstream(OPTIONS) << options;
        sim::reloadDriver();
        return readInfo(port(kind)).functionFlags;
    };
    constexpr char BOTH[] = "options frfc frfc_enable_fc4_type=3\n", NVME[] = "options frfc frfc_enable_fc4_type=2\n";
    EXPECT_EQ(readFlagsWith(0xF400, BOTH), uint32_t(FUNCTION_FC_SLI4_G7 | FUNCTION_NVME));
    EXPECT_EQ(readFlagsWith(0xF400, NVME), uint32_t(FUNCTION_FC_SLI4_G7));
    EXPECT_EQ(readFlagsWith(0xF100, BOTH), 0u) << "this adapter does not support NVMe";
    std::filesystem::remove(OPTIONS);

    // Version 1 has no flags. So the call succeeds, even if the driver parameters cannot be read.
    const sim::Port& port = this->port(0xF400);
    sim::injectFault({.call = "GetCfgParam", .times = 0, .result = 1});
    RM_LocalPort instance{.adapterIndex = uint32_t(port->board)};
    HBA_info_v4 info;
    HBA_info first;
    EXPECT_NE(RM_GetLocalHBAInfoV4(&instance, &info), RM_STATUS_OK);
    instance.adapterIndex = uint32_t(port->hbaIndex);
    EXPECT_EQ(RM_GetLocalHBAInfo(&instance, &first), RM_STATUS_OK);
}

// ---- Flags. The simulated host has no adapter for some of these protocols, so the tests write the attributes
// themselves.

TEST(AdapterInfoFlags, DependOnTheProtocol)
{
    constexpr uint32_t UNKNOWN_TYPE = 5;
    constexpr HBA_NAME WWNN = {{0x20, 0, 0, 0, 0, 0, 0, 1}}, MAC_ADDRESS = {{2, 0xD0, 0xF0, 1, 2, 3}};
    const struct {
        uint32_t functionType, localFlags, discoveredFlags;
    } rows[] = {
        {FUNCTION_TYPE_FC, 0, 0},
        {FUNCTION_TYPE_ISCSI, FUNCTION_CNA | FUNCTION_ISCSI, FUNCTION_CNA | FUNCTION_ISCSI},
        {FUNCTION_TYPE_FCOE, FUNCTION_CNA | FUNCTION_FCOE, FUNCTION_CNA | FUNCTION_FCOE},
        {FUNCTION_TYPE_NIC, FUNCTION_CNA | FUNCTION_NIC, FUNCTION_CNA | FUNCTION_NIC},
        {FUNCTION_TYPE_FC_SLI4, FUNCTION_FC_SLI4, 0},
        {UNKNOWN_TYPE, 0, 0},
        {FUNCTION_TYPE_ROCE, FUNCTION_CNA | FUNCTION_NIC | FUNCTION_ROCE, FUNCTION_CNA | FUNCTION_ROCE},
        {FUNCTION_TYPE_FC_ZEVUDE, FUNCTION_FC_SLI4_G7, 0},
    };
    for (const auto& row : rows) {
        const bool isConverged = row.localFlags & FUNCTION_CNA;
        const bool hasWwnn = row.functionType == FUNCTION_TYPE_FCOE || !isConverged;
        alignas(4) uint8_t bytes[256];
        AttributeWriter writer(bytes, sizeof bytes);
        writer.number32(FunctionType, row.functionType);
        writer.binary(hasWwnn ? NodeWWN : MacAddress, hasWwnn ? &WWNN : &MAC_ADDRESS, sizeof WWNN);
        writer.number32(FamilyCode, 0x0710);
        writer.number32(PortState, 6);
        writer.number32(PhysicalPortState, 2);
        writer.number32(TargetMode, 1);
        writer.number32(CnaHbaAttr559, 0x10007);  // the description contains only the lower 16 bits
        const AttributeValues block(bytes, writer.listLength());

        HBA_info_v4 info;
        RM_LocalPort port{};
        clearPortInfo(info);
        fillLocalPortInfo(block, NEWEST_VERSION, port, info);
        EXPECT_EQ(info.functionFlags, row.localFlags) << row.functionType;
        EXPECT_EQ(info.wwnn, hasWwnn ? WWNN : MAC_ADDRESS) << row.functionType;
        EXPECT_EQ(port.portState, 6);
        EXPECT_EQ(port.physicalState, isConverged ? 2 : 0) << row.functionType;
        EXPECT_EQ(info.adapterType, ADAPTER_TYPE_LOCAL | ADAPTER_TYPE_TARGET_MODE | 0x0710);
        EXPECT_EQ(info.physicalPort, 7);
        EXPECT_STREQ(info.hostName, "UNKNOWN HOST");
        EXPECT_EQ(info.pciFunction, UNKNOWN);
        EXPECT_EQ(info.pciBus, UNKNOWN);

        fillDiscoveredPortInfo(block, info);
        EXPECT_EQ(info.functionFlags, row.discoveredFlags) << row.functionType;
        EXPECT_EQ(info.adapterType, ADAPTER_TYPE_TARGET_MODE | 0x0710);
    }
}

TEST(AdapterInfoFlags, DependOnTheModel)
{
    const struct {
        uint16_t tag;
        uint32_t value;
        uint32_t flags;
    } rows[] = {
        {FamilyCode, 0xFE05, FUNCTION_FCOE_CHIP},
        {FamilyCode, 0xFED5, FUNCTION_FCOE_CHIP},
        {FamilyCode, 0xFE00, 0},
        {SubsystemDeviceId, 0xFB05, FUNCTION_OEM_VARIANT},
        {SubsystemDeviceId, 0xFB06, FUNCTION_OEM_VARIANT},
        {SubsystemDeviceId, 0xFB07, 0},
        {ExtendedAttrSupport, 1, 0},
        {ExtendedAttrSupport, 2, FUNCTION_EXTENDED_ATTRIBUTES},
    };
    for (const auto& row : rows) {
        alignas(4) uint8_t bytes[64];
        AttributeWriter writer(bytes, sizeof bytes);
        writer.number32(SubsystemVendorId, OEM_VARIANT_VENDOR);
        writer.number32(row.tag, row.value);
        HBA_info_v4 info;
        RM_LocalPort port{};
        clearPortInfo(info);
        fillLocalPortInfo({bytes, writer.listLength()}, VERSION_WITH_FLAGS, port, info);
        EXPECT_EQ(info.functionFlags, row.flags) << "attribute " << row.tag << " = " << row.value;
    }
}

TEST(AdapterInfoModel, IsTakenFromTheProductDataIfPossible)
{
    const struct {
        const char *fromVpd, *fromHbaApi, *expected;
    } rows[] = {
        {"KZ8000-VPD", "KZ8000-API", "KZ8000-VPD"},
        {"", "KZ8000-API", "KZ8000-API"},
        {"", "", "KZ8000"},
    };
    for (const auto& row : rows) {
        alignas(4) uint8_t bytes[128];
        AttributeWriter writer(bytes, sizeof bytes);
        writer.number32(FamilyCode, 0xF100);
        if (*row.fromHbaApi)
            writer.text(Model, row.fromHbaApi);
        writer.text(VpdModelName, row.fromVpd);
        HBA_info_v4 info;
        clearPortInfo(info);
        fillDiscoveredPortInfo({bytes, writer.listLength()}, info);
        EXPECT_STREQ(info.modelDescription, row.expected);
    }
}

// ---- Descriptions from the HBA API

TEST_F(AdapterInfo, DescribesAPortWithTheHbaApi)
{
    sim::Port& port = this->port(0xE100);
    port.changeSetting("vpd.V2", "KZ8100-X");
    RM_LocalPort instance{.adapterIndex = uint32_t(port->hbaIndex), .word2 = 1, .word3 = 9};
    HBA_info info;
    // The model comes from the product data. Without product data, it depends on the type of the adapter.
    for (const char* model : {"KZ8100-X", "KZ8100"}) {
        ASSERT_EQ(RM_GetLocalAdapterInfo(&instance, &info), RM_STATUS_OK);
        HBA_info expected{.wwpn = wwpnOf(port),
                          .wwnn = loadLe<HBA_NAME>(port->wwnn),
                          .fabricName = getFabricName(port),
                          .adapterType = ADAPTER_TYPE_LOCAL | 0xE100,
                          .hostName = "simhost",
                          .manufacturer = MAKER_NAME};
        copyText(expected.modelDescription, model);
        EXPECT_EQ(bytesOf(info), bytesOf(expected));
        port.changeSetting("vpd", "none");
    }
    EXPECT_EQ(instance.word3, 0u);
    EXPECT_EQ(instance.discoveredPorts, 2u);

    // Stale data are read again. Other failures are reported.
    sim::injectFault({.call = "HBA_GetAdapterAttributes", .result = HBA_STATUS_ERROR_STALE_DATA});
    EXPECT_EQ(RM_GetLocalAdapterInfo(&instance, &info), RM_STATUS_OK);
    sim::injectFault({.call = "HBA_GetAdapterPortAttributes", .result = HBA_STATUS_ERROR_BUSY});
    EXPECT_EQ(RM_GetLocalAdapterInfo(&instance, &info), RM_STATUS(HBA_STATUS_ERROR_BUSY));
    instance.word2 = 0;
    EXPECT_EQ(RM_GetLocalAdapterInfo(&instance, &info), RM_STATUS_ERROR_NO_LOCAL_HBA);
}

// ---- Ports in the fabric

TEST_F(AdapterInfo, DescribesAPortOfThisHostThatIsInTheFabric)
{
    sim::Port& seen = *store().findPortByBoard(14);
    const RM_DiscoveredPort port = addToFabric(this->port(0xE300), describeForFabric(seen, "Dovove KZ16002"));
    HBA_info_v4 info, expected = readInfo(seen);
    expected.adapterType &= ~ADAPTER_TYPE_LOCAL;
    expected.functionFlags = 0;
    ASSERT_EQ(RM_GetDiscoveredAdapterInfoV4(&port, &info), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(info), bytesOf(expected));

    // Version 1 selects the local port by its index, and returns the first part of the description.
    RM_DiscoveredPort byIndex = port;
    byIndex.adapterIndex = uint32_t(this->port(0xE300)->hbaIndex);
    HBA_info first;
    ASSERT_EQ(RM_GetDiscoveredAdapterInfo(&byIndex, &first), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(first), bytesOf(info).substr(0, sizeof first));

    // An overheated port has the same description.
    sim::setTemperature(seen, 110, true);
    ASSERT_EQ(RM_GetDiscoveredAdapterInfoV4(&port, &info), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(info), bytesOf(expected));
}

TEST_F(AdapterInfo, DoesNotDescribePortsOfOtherHostsAndOfStorageSystems)
{
    sim::Port& port = this->port(0xE300);
    sim::Target portOfOtherHost{.wwpn = {0x10, 0, 0x02, 0xD0, 0xF0, 9, 9, 9},
                                .wwnn = {0x20, 0, 0x02, 0xD0, 0xF0, 9, 9, 9}};
    const auto describe = [&](RM_DiscoveredPort found) {
        HBA_info_v4 info;
        return RM_GetDiscoveredAdapterInfoV4(&found, &info);
    };
    RM_DiscoveredPort found = addToFabric(port, portOfOtherHost);
    EXPECT_EQ(describe(found), RM_STATUS_ERROR_NOT_SUPPORTED) << "a port of another host";
    found.portIndex = 0;
    EXPECT_EQ(describe(found), RM_STATUS_ERROR_NOT_DOVOVE_PORT) << "a storage port";
    found.portIndex = 5;
    EXPECT_EQ(describe(found), RM_STATUS(HBA_STATUS_ERROR_ILLEGAL_INDEX));
    found.adapterIndex = 200;
    EXPECT_EQ(describe(found), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    found.word2 = 0;
    EXPECT_EQ(describe(found), RM_STATUS_ERROR_NO_LOCAL_HBA);
}

TEST_F(AdapterInfo, DoesNotDescribeVirtualPorts)
{
    sim::Port& seen = this->port(0xF400);
    HBA_info_v4 info;
    const RM_DiscoveredPort named = addToFabric(this->port(0xE300), describeForFabric(seen, "Dovove KZ35002 VPort-1"));
    EXPECT_EQ(RM_GetDiscoveredAdapterInfoV4(&named, &info), RM_STATUS_ERROR_NOT_DOVOVE_PORT);

    // If the HBA API does not report a symbolic name, the name is read from the name server. Here the name server first
    // refuses the request, and then returns the name of a virtual port.
    const RM_DiscoveredPort nameless = addToFabric(this->port(0xE200), describeForFabric(seen, ""));
    EXPECT_EQ(RM_GetDiscoveredAdapterInfoV4(&nameless, &info), RM_STATUS_OK);
    constexpr uint16_t GET_SYMBOLIC_PORT_NAME = 0x118;
    const sim::CtHandler nameServer(sim::CT_NAME_SERVER, GET_SYMBOLIC_PORT_NAME,
                                    [&](sim::Port&, ByteReader& request, ByteWriter& reply) {
                                        EXPECT_EQ(request.u32be(), seen->fcId);
                                        constexpr std::string_view NAME = "my vport";
                                        reply.u8(NAME.size());
                                        reply.bytes(NAME.data(), NAME.size());
                                        return sim::CtReject{};
                                    });
    EXPECT_EQ(RM_GetDiscoveredAdapterInfoV4(&nameless, &info), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

TEST_F(AdapterInfo, ReturnsTheAttributesOfAPortInTheFabric)
{
    sim::Port& port = this->port(0xE300);
    const RM_DiscoveredPort second{.adapterIndex = uint32_t(port->hbaIndex), .word2 = 1, .portIndex = 1};
    HBA_PORTATTRIBUTES attributes{};
    // Reads the port while the HBA API returns the attributes, but reports a failure.
    const auto readWithFailures = [&](HBA_STATUS status, uint32_t times) {
        sim::injectFault(
            {.call = "HBA_GetDiscoveredPortAttributes", .times = times, .result = int(status), .takesEffect = true});
        attributes = {};
        return RM_GetDiscoveredPortInfo(&second, &attributes);
    };
    const HBA_NAME expected = loadLe<HBA_NAME>(sim::targets(port)[1].wwpn);
    EXPECT_EQ(readWithFailures(HBA_STATUS_ERROR_STALE_DATA, 1), RM_STATUS_OK);
    EXPECT_EQ(toHbaName(attributes.PortWWN), expected);
    EXPECT_EQ(readWithFailures(HBA_STATUS_ERROR_STALE_DATA, 2), RM_STATUS_OK) << "data that stay stale are accepted";
    EXPECT_EQ(toHbaName(attributes.PortWWN), expected);
    EXPECT_EQ(readWithFailures(HBA_STATUS_ERROR_BUSY, 1), RM_STATUS(HBA_STATUS_ERROR_BUSY));
    EXPECT_EQ(toHbaName(attributes.PortWWN), HBA_NAME{});
}
