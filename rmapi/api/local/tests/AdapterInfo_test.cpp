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

constexpr uint16_t UNKNOWN = 0xFFFF;

// Summaries are compared whole: other formats embed them.
template <typename Info>
std::string bytesOf(const Info& info)
{
    return {reinterpret_cast<const char*>(&info), sizeof info};
}

class AdapterInfo : public StartedAdapterTest {
protected:
    static HBA_info_v4 infoOf(const sim::Port& port, RM_LocalPort& instance)
    {
        instance.adapterIndex = uint32_t(port->board);
        HBA_info_v4 info;
        EXPECT_EQ(RM_GetLocalHBAInfoV4(&instance, &info), 0u) << port->board;
        return info;
    }
    static HBA_info_v4 infoOf(const sim::Port& port)
    {
        RM_LocalPort instance{};
        return infoOf(port, instance);
    }

    // Lets a port discover another one, behind the two storage ports that it has.
    static RM_DiscoveredPort discover(sim::Port& port, sim::Target found)
    {
        EXPECT_TRUE(sim::addTarget(port, found, {}));
        return {.adapterIndex = uint32_t(port->board), .word2 = 1, .portIndex = 2};
    }
    static sim::Target targetFor(const sim::Port& port, const char* name)
    {
        sim::Target target{.fcId = port->fcId};
        std::copy_n(port->wwpn, 8, target.wwpn);
        std::copy_n(port->wwnn, 8, target.wwnn);
        copyText(target.name, name);
        return target;
    }
};

HBA_NAME fabricOf(sim::Port& port)
{
    HBA_PORTATTRIBUTES attributes;
    sim::fillHbaPortAttributes(port, attributes);
    return toHbaName(attributes.FabricName);
}

}  // namespace

// ---- Ports of this host

TEST_F(AdapterInfo, WholeRecordsOfAllKinds)
{
    const struct {
        int board;
        uint32_t type;
        const char *model, *serialNumber, *portNumber;
        uint16_t function, bus;
        uint32_t flags;
        const char* adapterId = "";
    } rows[] = {
        {1, 0xF100, "KZ8000", "KZ10217002", "0", 0, 5, 0},
        {2, 0xE100, "KZ8100", "KZ10217003", "0", 0, 6, 0},
        {3, 0xFE0D, "KZ4002", "KZ10217004", "0", 0, 7, 0},  // the first port of two
        {4, 0xFE0D, "KZ4002", "KZ10217004", "1", 1, 7, 0},
        {5, 0xFE05, "KZ4100", "KZ10217005", "0", 0, 8, FUNCTION_FCOE_CHIP},
        {7, 0xE200, "KZ16002", "KZ10217006", "1", 1, 9, FUNCTION_FC_SLI4},
        {8, 0xE300, "KZ32000", "KZ10217007", "0", 0, 10, FUNCTION_FC_SLI4},
        {9, 0xE260, "KZ16102", "", "0", 0, 11, FUNCTION_CNA | FUNCTION_FCOE},
        {10, 0x0714, "KZ10102", "", "0", 0, 12, FUNCTION_CNA | FUNCTION_FCOE},
        {12, 0xF400, "KZ35002", "KZ10217010", "1", 1, 13, FUNCTION_FC_SLI4_G7},
        {13, 0xF500, "KZ64000", "KZ10217011", "0", 3 << 3, 14, FUNCTION_FC_SLI4_G7},
        // A card with two chips.
        {14, 0xE200, "KZ16002", "KZ40217001", "0", 0, 15, FUNCTION_FC_SLI4 | FUNCTION_HAS_ADAPTER_ID, "0"},
    };
    for (const auto& row : rows) {
        sim::Port& port = *store().findPortByBoard(row.board);
        HBA_info_v4 expected{.wwpn = wwpnOf(port),
                             .wwnn = loadLe<HBA_NAME>(port->wwnn),
                             .fabricName = fabricOf(port),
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
        RM_LocalPort instance{};
        EXPECT_EQ(bytesOf(infoOf(port, instance)), bytesOf(expected)) << row.board;
        EXPECT_EQ(instance.discoveredPorts, 2u);
        EXPECT_EQ(instance.portState, expected.functionFlags & FUNCTION_CNA ? 0 : HBA_PORTSTATE_ONLINE);
    }
}

TEST_F(AdapterInfo, EachVersionIsTheBeginOfTheNext)
{
    const sim::Port& port =
        *store().findPortByBoard(14);  // its summary has flags, and one that only the last version tells
    const std::string whole = bytesOf(infoOf(port));
    RM_LocalPort byBoard{.adapterIndex = uint32_t(port->board)}, byIndex{.adapterIndex = uint32_t(port->hbaIndex)};
    ASSERT_NE(port->board, port->hbaIndex);

    HBA_info first;
    HBA_info_v2 second;
    HBA_info_v3 third;
    ASSERT_EQ(RM_GetLocalHBAInfo(&byIndex, &first), 0u);
    ASSERT_EQ(RM_GetLocalHBAInfoV2(&byIndex, &second), 0u);
    ASSERT_EQ(RM_GetLocalHBAInfoV3(&byBoard, &third), 0u);
    EXPECT_EQ(bytesOf(first), whole.substr(0, 172));
    EXPECT_EQ(bytesOf(second), whole.substr(0, 240));
    EXPECT_EQ(bytesOf(third).substr(0, 244), whole.substr(0, 244));
    EXPECT_EQ(third.functionFlags, uint32_t(FUNCTION_FC_SLI4));
}

TEST_F(AdapterInfo, PortsThatAreNotThere)
{
    RM_LocalPort instance{.adapterIndex = 200, .discoveredPorts = 7};
    HBA_info_v4 info;
    HBA_info_v2 byIndex;
    EXPECT_EQ(RM_GetLocalHBAInfoV4(&instance, &info), 192u);
    EXPECT_EQ(instance.discoveredPorts, 0u);
    EXPECT_EQ(RM_GetLocalHBAInfoV2(&instance, &byIndex), 192u);
}

TEST_F(AdapterInfo, AnOverheatedPortIsDescribedAndMarked)
{
    sim::Port& port = this->port(0xE300);
    const std::string cool = bytesOf(infoOf(port));
    RM_LocalPort instance{};
    sim::setTemperature(port, 120, true);
    EXPECT_EQ(bytesOf(infoOf(port, instance)), cool);
    EXPECT_EQ(loadLe<uint32_t>(&instance.portState) & 0xFF0000FF, 0xEE000002);
    sim::setTemperature(port, 40, false);
    infoOf(port, instance);
    EXPECT_EQ(loadLe<uint32_t>(&instance.portState), 2u) << "the mark stayed";
}

TEST_F(AdapterInfo, PortsThatTheDriverOpensToNvme)
{
    constexpr char OPTIONS[] = "/etc/modprobe.d/riz-frfc.conf";
    const auto flagsWith = [&](uint16_t kind, const char* options) {
        std::ofstream(OPTIONS) << options;
        sim::reloadDriver();
        return infoOf(port(kind)).functionFlags;
    };
    constexpr char BOTH[] = "options frfc frfc_enable_fc4_type=3\n", NVME[] = "options frfc frfc_enable_fc4_type=2\n";
    EXPECT_EQ(flagsWith(0xF400, BOTH), uint32_t(FUNCTION_FC_SLI4_G7 | FUNCTION_NVME));
    EXPECT_EQ(flagsWith(0xF400, NVME), uint32_t(FUNCTION_FC_SLI4_G7));
    EXPECT_EQ(flagsWith(0xF100, BOTH), 0u) << "the adapter cannot";
    std::filesystem::remove(OPTIONS);

    // Whoever wants no flags needs no parameters.
    const sim::Port& port = this->port(0xF400);
    sim::injectFault({.call = "GetCfgParam", .times = 0, .result = 1});
    RM_LocalPort instance{.adapterIndex = uint32_t(port->board)};
    HBA_info_v4 info;
    HBA_info first;
    EXPECT_NE(RM_GetLocalHBAInfoV4(&instance, &info), 0u);
    instance.adapterIndex = uint32_t(port->hbaIndex);
    EXPECT_EQ(RM_GetLocalHBAInfo(&instance, &first), 0u);
}

// ---- Protocols. No adapter of this host has the functions that only a converged one has, so the blocks are written
// here.

TEST(AdapterInfoFlags, FollowTheProtocol)
{
    constexpr HBA_NAME NODE = {{0x20, 0, 0, 0, 0, 0, 0, 1}}, ADDRESS = {{2, 0xD0, 0xF0, 1, 2, 3}};
    const struct {
        uint32_t functionType, local, discovered;
    } rows[] = {
        {0, 0, 0},    {1, 0x6, 0x6}, {2, 0x12, 0x12},   {3, 0xA, 0xA},
        {4, 0x80, 0}, {5, 0, 0},     {6, 0x40A, 0x402}, {7, 0x1000, 0},
    };
    for (const auto& row : rows) {
        const bool hasNode = row.functionType == 2 || !(row.local & 0x2);
        alignas(4) uint8_t bytes[256];
        AttributeWriter writer(bytes, sizeof bytes);
        writer.number32(FunctionType, row.functionType);
        writer.binary(hasNode ? NodeWWN : MacAddress, hasNode ? &NODE : &ADDRESS, 8);
        writer.number32(FamilyCode, 0x0710);
        writer.number32(PortState, 6);
        writer.number32(PhysicalPortState, 2);
        writer.number32(TargetMode, 1);
        writer.number32(CnaHbaAttr559, 0x10007);  // of which a summary has 16 bits
        const AttributeValues block(bytes, writer.listLength());

        HBA_info_v4 info;
        RM_LocalPort port{};
        clearPortInfo(info);
        fillLocalPortInfo(block, 4, port, info);
        EXPECT_EQ(info.functionFlags, row.local) << row.functionType;
        EXPECT_EQ(info.wwnn, hasNode ? NODE : ADDRESS) << row.functionType;
        EXPECT_EQ(port.portState, 6);
        EXPECT_EQ(port.physicalState, row.local & 0x2 ? 2 : 0) << row.functionType;
        EXPECT_EQ(info.adapterType, 0xA0000710u);
        EXPECT_EQ(info.physicalPort, 7);
        EXPECT_STREQ(info.hostName, "UNKNOWN HOST");
        EXPECT_EQ(info.pciFunction, UNKNOWN);
        EXPECT_EQ(info.pciBus, UNKNOWN);

        fillDiscoveredPortInfo(block, info);
        EXPECT_EQ(info.functionFlags, row.discovered) << row.functionType;
        EXPECT_EQ(info.adapterType, 0x20000710u);
    }
}

TEST(AdapterInfoFlags, FollowTheBoard)
{
    const struct {
        uint16_t tag;
        uint32_t value;
        uint32_t flags;
    } rows[] = {
        {FamilyCode, 0xFE05, 0x1},         {FamilyCode, 0xFED5, 0x1},         {FamilyCode, 0xFE00, 0},
        {SubsystemDeviceId, 0xFB05, 0x20}, {SubsystemDeviceId, 0xFB06, 0x20}, {SubsystemDeviceId, 0xFB07, 0},
        {ExtendedAttrSupport, 1, 0},       {ExtendedAttrSupport, 2, 0x40},
    };
    for (const auto& row : rows) {
        alignas(4) uint8_t bytes[64];
        AttributeWriter writer(bytes, sizeof bytes);
        writer.number32(SubsystemVendorId, OEM_VARIANT_VENDOR);
        writer.number32(row.tag, row.value);
        HBA_info_v4 info;
        RM_LocalPort port{};
        clearPortInfo(info);
        fillLocalPortInfo({bytes, writer.listLength()}, 3, port, info);
        EXPECT_EQ(info.functionFlags, row.flags) << row.tag << " " << row.value;
    }
}

TEST(AdapterInfoModel, IsTheFirstThatIsKnown)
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

// ---- From the HBA API alone

TEST_F(AdapterInfo, TheHbaApiTellsEnoughForASummary)
{
    sim::Port& port = this->port(0xE100);
    port.changeSetting("vpd.V2", "KZ8100-X");
    RM_LocalPort instance{.adapterIndex = uint32_t(port->hbaIndex), .word2 = 1, .word3 = 9};
    HBA_info info;
    for (const char* model : {"KZ8100-X", "KZ8100"}) {
        ASSERT_EQ(RM_GetLocalAdapterInfo(&instance, &info), 0u);
        HBA_info expected{.wwpn = wwpnOf(port),
                          .wwnn = loadLe<HBA_NAME>(port->wwnn),
                          .fabricName = fabricOf(port),
                          .adapterType = ADAPTER_TYPE_LOCAL | 0xE100,
                          .hostName = "simhost",
                          .manufacturer = MAKER_NAME};
        copyText(expected.modelDescription, model);
        EXPECT_EQ(bytesOf(info), bytesOf(expected));
        port.changeSetting("vpd", "none");
    }
    EXPECT_EQ(instance.word3, 0u);
    EXPECT_EQ(instance.discoveredPorts, 2u);

    sim::injectFault({.call = "HBA_GetAdapterAttributes", .result = HBA_STATUS_ERROR_STALE_DATA});
    EXPECT_EQ(RM_GetLocalAdapterInfo(&instance, &info), 0u);
    sim::injectFault({.call = "HBA_GetAdapterPortAttributes", .result = HBA_STATUS_ERROR_BUSY});
    EXPECT_EQ(RM_GetLocalAdapterInfo(&instance, &info), RM_STATUS(HBA_STATUS_ERROR_BUSY));
    instance.word2 = 0;
    EXPECT_EQ(RM_GetLocalAdapterInfo(&instance, &info), 192u);
}

// ---- Discovered ports

TEST_F(AdapterInfo, APortOfThisHostThatAnotherOneSees)
{
    sim::Port& seen = *store().findPortByBoard(14);
    const RM_DiscoveredPort port = discover(this->port(0xE300), targetFor(seen, "Dovove KZ16002"));
    HBA_info_v4 info, expected = infoOf(seen);
    ASSERT_EQ(RM_GetDiscoveredAdapterInfoV4(&port, &info), 0u);
    expected.adapterType &= ~ADAPTER_TYPE_LOCAL;
    expected.functionFlags = 0;
    EXPECT_EQ(bytesOf(info), bytesOf(expected));

    RM_DiscoveredPort byIndex = port;
    byIndex.adapterIndex = uint32_t(this->port(0xE300)->hbaIndex);
    HBA_info first;
    ASSERT_EQ(RM_GetDiscoveredAdapterInfo(&byIndex, &first), 0u);
    EXPECT_EQ(bytesOf(first), bytesOf(info).substr(0, sizeof first));

    sim::setTemperature(seen, 110, true);
    ASSERT_EQ(RM_GetDiscoveredAdapterInfoV4(&port, &info), 0u);
    EXPECT_EQ(bytesOf(info), bytesOf(expected));
}

TEST_F(AdapterInfo, WhatIsNoAdapterOfThisHost)
{
    sim::Port& port = this->port(0xE300);
    sim::Target stranger{.wwpn = {0x10, 0, 0x02, 0xD0, 0xF0, 9, 9, 9}, .wwnn = {0x20, 0, 0x02, 0xD0, 0xF0, 9, 9, 9}};
    const auto statusOf = [&](RM_DiscoveredPort found) {
        HBA_info_v4 info;
        return RM_GetDiscoveredAdapterInfoV4(&found, &info);
    };
    RM_DiscoveredPort found = discover(port, stranger);
    EXPECT_EQ(statusOf(found), 2u) << "nothing tells its host";
    found.portIndex = 0;
    EXPECT_EQ(statusOf(found), 190u) << "a storage port";
    found.portIndex = 5;
    EXPECT_EQ(statusOf(found), RM_STATUS(HBA_STATUS_ERROR_ILLEGAL_INDEX));
    found.adapterIndex = 200;
    EXPECT_EQ(statusOf(found), 190u);
    found.word2 = 0;
    EXPECT_EQ(statusOf(found), 192u);
}

TEST_F(AdapterInfo, VirtualPortsAreNoAdapters)
{
    sim::Port& seen = this->port(0xF400);
    HBA_info_v4 info;
    const RM_DiscoveredPort named = discover(this->port(0xE300), targetFor(seen, "Dovove KZ35002 VPort-1"));
    EXPECT_EQ(RM_GetDiscoveredAdapterInfoV4(&named, &info), 190u);

    // The HBA API knows no name, the name server does.
    const RM_DiscoveredPort nameless = discover(this->port(0xE200), targetFor(seen, ""));
    EXPECT_EQ(RM_GetDiscoveredAdapterInfoV4(&nameless, &info), 0u);
    const sim::CtHandler names(sim::CT_NAME_SERVER, 0x118, [&](sim::Port&, ByteReader& request, ByteWriter& answer) {
        EXPECT_EQ(request.u32be(), seen->fcId);
        constexpr std::string_view NAME = "my vport";
        answer.u8(NAME.size());
        answer.bytes(NAME.data(), NAME.size());
        return sim::CtReject{};
    });
    EXPECT_EQ(RM_GetDiscoveredAdapterInfoV4(&nameless, &info), 190u);
}

TEST_F(AdapterInfo, WhatTheHbaApiTellsOfADiscoveredPort)
{
    sim::Port& port = this->port(0xE300);
    const RM_DiscoveredPort second{.adapterIndex = uint32_t(port->hbaIndex), .word2 = 1, .portIndex = 1};
    HBA_PORTATTRIBUTES attributes{};
    const auto read = [&](HBA_STATUS status, uint32_t times) {
        sim::injectFault(
            {.call = "HBA_GetDiscoveredPortAttributes", .times = times, .result = int(status), .takesEffect = true});
        attributes = {};
        return RM_GetDiscoveredPortInfo(&second, &attributes);
    };
    const HBA_NAME expected = loadLe<HBA_NAME>(sim::targets(port)[1].wwpn);
    EXPECT_EQ(read(HBA_STATUS_ERROR_STALE_DATA, 1), 0u);
    EXPECT_EQ(toHbaName(attributes.PortWWN), expected);
    EXPECT_EQ(read(HBA_STATUS_ERROR_STALE_DATA, 2), 0u) << "old data are better than none";
    EXPECT_EQ(toHbaName(attributes.PortWWN), expected);
    EXPECT_EQ(read(HBA_STATUS_ERROR_BUSY, 1), RM_STATUS(HBA_STATUS_ERROR_BUSY));
    EXPECT_EQ(toHbaName(attributes.PortWWN), HBA_NAME{});
}
