// run: simhost
#include <algorithm>
#include <vector>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmHost.h"
#include "RmNames.h"
#include "RmStorage.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr HBA_NAME LOCAL_HOST = {}, CIM_HOST = {{HOST_CIM}}, UNKNOWN_PORT = {{0x10, 0, 2, 0xD0, 0xF0, 9, 9, 9}};
constexpr uint8_t UNTOUCHED = 9;

class Names : public StartedAdapterTest {};

}  // namespace

TEST_F(Names, ReadsFeaturesOfPort)
{
    const HBA_NAME port = wwpnOf(this->port(0xE300));
    uint32_t value = UNTOUCHED;
    uint8_t values[512] = {};
    EXPECT_EQ(RM_GetHBAFeature(LOCAL_HOST, port, FEATURE_DIREZOV_G6, &value), RM_STATUS_OK);
    EXPECT_EQ(value, 1u);
    EXPECT_EQ(RM_GetHBAFeatureList(LOCAL_HOST, port, FEATURE_COUNT, values), RM_STATUS_OK);
    EXPECT_EQ(values[FEATURE_DIREZOV_G6], 1);
    EXPECT_EQ(RM_GetHBAFeature(LOCAL_HOST, port, FEATURE_COUNT, &value), RM_STATUS_ERROR_INVALID_ARG);

    // For a CIM host, the functions change nothing.
    value = UNTOUCHED;
    values[0] = UNTOUCHED;
    EXPECT_EQ(RM_GetHBAFeature(CIM_HOST, port, FEATURE_DIREZOV_G6, &value), RM_STATUS_OK);
    EXPECT_EQ(RM_GetHBAFeatureList(CIM_HOST, port, 1, values), RM_STATUS_OK);
    EXPECT_EQ(value, UNTOUCHED);
    EXPECT_EQ(values[0], UNTOUCHED);
}

TEST_F(Names, RecognizesPortNamesOfMaker)
{
    // Bytes 2 to 4 of a port name identify the maker.
    constexpr uint8_t NAME[8] = {0x10, 0, 0x02, 0xD0, 0xF0, 1, 2, 3}, SHIFTED[8] = {0x10, 0x02, 0xD0, 0xF0, 1, 2, 3, 4};
    EXPECT_EQ(RM_IsDovovePort(NAME), RM_STATUS_OK);
    EXPECT_EQ(RM_IsDovovePort(SHIFTED), RM_STATUS_ERROR);
    EXPECT_EQ(RM_IsDovoveNodeName(LOCAL_HOST, {{0x10, 0, 0x02, 0xD0, 0xF0, 1, 2, 3}}), RM_STATUS_OK);
}

TEST_F(Names, ReadsNodeNameFromFabric)
{
    sim::Port& port = this->port(0xE300);
    const HBA_NAME storage = loadLe<HBA_NAME>(sim::targets(port)[1].wwnn);
    char name[256] = "";
    EXPECT_EQ(RM_GetSymbolicNodeName(LOCAL_HOST, storage, name), RM_STATUS_OK);
    EXPECT_STREQ(name, "Storage port 1");
    EXPECT_EQ(RM_GetSymbolicNodeName(LOCAL_HOST, storage, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_IsDovoveNodeName(LOCAL_HOST, storage), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

TEST_F(Names, ListsLocalPorts)
{
    const sim::Port& port = this->port(0xE300);
    constexpr uint32_t PORT_COUNT = 17;
    uint32_t board = 99, count = 3, boards[64] = {};
    EXPECT_EQ(RM_GetBoardNumber(LOCAL_HOST, wwpnOf(port), &board), RM_STATUS_OK);
    EXPECT_EQ(board, uint32_t(port->board));
    EXPECT_EQ(RM_GetBoardNumber({{HOST_OUT_OF_BAND}}, UNKNOWN_PORT, &board), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(LRM_GetBoardNumber(UNKNOWN_PORT, &board), RM_STATUS_ERROR_INVALID_HANDLE);

    EXPECT_EQ(RM_GetAllLocalHBAInstances(&count, boards), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(count, PORT_COUNT);
    EXPECT_EQ(RM_GetAllLocalHBAInstances(&count, boards), RM_STATUS_OK);
    EXPECT_EQ(std::count(boards, boards + count, port->board), 1);
    EXPECT_EQ(RM_GetNumberOfLocalAdapters(), PORT_COUNT + 1) << "the HBA API has one more adapter";

    std::vector<uint64_t> memory(1 + PORT_COUNT);
    auto* list = reinterpret_cast<RM_NodeAddrList*>(memory.data());
    list->count = PORT_COUNT;
    EXPECT_EQ(RM_GetAllNodeAddr({{HOST_LOCAL, 1, 2, 3}}, list), RM_STATUS_OK);
    EXPECT_EQ(list->count, PORT_COUNT);
    EXPECT_EQ(std::count(list->ports, list->ports + PORT_COUNT, wwpnOf(port)), 1);
    EXPECT_EQ(RM_GetAllNodeAddr(CIM_HOST, list), RM_STATUS_ERROR_NOT_SUPPORTED);
}
