// run: simhost
#include <algorithm>
#include <vector>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmNames.h"
#include "RmStorage.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr HBA_NAME HERE = {}, CIM_HOST = {{0xFE}}, UNKNOWN_PORT = {{0x10, 0, 2, 0xD0, 0xF0, 9, 9, 9}};

class Names : public StartedAdapterTest {};

}  // namespace

TEST_F(Names, CapabilitiesOfAPort)
{
    const HBA_NAME port = wwpnOf(this->port(0xE300));
    uint32_t value = 9;
    uint8_t values[512] = {};
    EXPECT_EQ(RM_GetHBAFeature(HERE, port, FEATURE_DIREZOV_G6, &value), 0u);
    EXPECT_EQ(value, 1u);
    EXPECT_EQ(RM_GetHBAFeatureList(HERE, port, FEATURE_COUNT, values), 0u);
    EXPECT_EQ(values[FEATURE_DIREZOV_G6], 1);
    EXPECT_EQ(RM_GetHBAFeature(HERE, port, FEATURE_COUNT, &value), 4u);

    value = 9;
    values[0] = 9;
    EXPECT_EQ(RM_GetHBAFeature(CIM_HOST, port, FEATURE_DIREZOV_G6, &value), 0u);
    EXPECT_EQ(RM_GetHBAFeatureList(CIM_HOST, port, 1, values), 0u);
    EXPECT_EQ(value, 9u) << "callers preset it";
    EXPECT_EQ(values[0], 9);
}

TEST_F(Names, PortsOfTheMaker)
{
    constexpr uint8_t OWN[8] = {0x10, 0, 0x02, 0xD0, 0xF0, 1, 2, 3}, SHIFTED[8] = {0x10, 0x02, 0xD0, 0xF0, 1, 2, 3, 4};
    EXPECT_EQ(RM_IsDovovePort(OWN), 0u);
    EXPECT_EQ(RM_IsDovovePort(SHIFTED), 1u);
    EXPECT_EQ(RM_IsDovoveNodeName(HERE, {{0x10, 0, 0x02, 0xD0, 0xF0, 1, 2, 3}}), 0u);
}

TEST_F(Names, OfNodesInTheFabric)
{
    sim::Port& port = this->port(0xE300);
    const HBA_NAME storage = loadLe<HBA_NAME>(sim::targets(port)[1].wwnn);
    char name[256] = "";
    EXPECT_EQ(RM_GetSymbolicNodeName(HERE, storage, name), 0u);
    EXPECT_STREQ(name, "Storage port 1");
    EXPECT_EQ(RM_GetSymbolicNodeName(HERE, storage, nullptr), 186u);
    EXPECT_EQ(RM_IsDovoveNodeName(HERE, storage), 190u);
}

TEST_F(Names, PortsOfThisHost)
{
    const sim::Port& port = this->port(0xE300);
    uint32_t board = 99, count = 3, boards[64] = {};
    EXPECT_EQ(RM_GetBoardNumber(HERE, wwpnOf(port), &board), 0u);
    EXPECT_EQ(board, uint32_t(port->board));
    EXPECT_EQ(RM_GetBoardNumber({{0xFF}}, UNKNOWN_PORT, &board), 2u);
    EXPECT_EQ(LRM_GetBoardNumber(UNKNOWN_PORT, &board), 3u);

    EXPECT_EQ(RM_GetAllLocalHBAInstances(&count, boards), 7u);
    EXPECT_EQ(count, 17u);
    EXPECT_EQ(RM_GetAllLocalHBAInstances(&count, boards), 0u);
    EXPECT_EQ(std::count(boards, boards + count, port->board), 1);
    EXPECT_EQ(RM_GetNumberOfLocalAdapters(), 18u) << "the HBA API knows one more";

    std::vector<uint64_t> memory(1 + 17);
    auto* list = reinterpret_cast<RM_NodeAddrList*>(memory.data());
    list->count = 17;
    EXPECT_EQ(RM_GetAllNodeAddr({{0, 1, 2, 3}}, list), 0u);
    EXPECT_EQ(list->count, 17u);
    EXPECT_EQ(std::count(list->ports, list->ports + 17, wwpnOf(port)), 1);
    EXPECT_EQ(RM_GetAllNodeAddr(CIM_HOST, list), 2u);
}
