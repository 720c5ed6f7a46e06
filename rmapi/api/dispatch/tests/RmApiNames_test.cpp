// CTest runs this file on a simulated host.
#include <algorithm>
#include <vector>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmHost.h"
#include "RmNames.h"
#include "RmStorage.h"
#include "common/Bytes.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr HBA_NAME LOCAL_HOST = {}, CIM_HOST = {{HOST_CIM}}, UNKNOWN_PORT = {{0x10, 0, 2, 0xD0, 0xF0, 9, 9, 9}};
constexpr uint8_t UNTOUCHED = 9;

class Names : public StartedAdapterTest {};

}  // namespace

TEST_F(Names, ReadsFeaturesOfPort)
{
    const HBA_NAME port = wwpnOf(this->port(DIREZOV_G6));
    uint32_t value = UNTOUCHED;
    uint8_t values[512] = {};
    EXPECT_EQ(RM_GetHBAFeature(LOCAL_HOST, port, FEATURE_DIREZOV_G6, &value), RM_STATUS_OK);
    EXPECT_EQ(value, 1u);
    EXPECT_EQ(RM_GetHBAFeatureList(LOCAL_HOST, port, FEATURE_COUNT, values), RM_STATUS_OK);
    EXPECT_EQ(values[FEATURE_DIREZOV_G6], 1);
    EXPECT_EQ(RM_GetHBAFeature(LOCAL_HOST, port, FEATURE_COUNT, &value), RM_STATUS_ERROR_INVALID_ARG)
        << "the features have numbers below FEATURE_COUNT";

    // For a CIM host, these two functions report success, but write nothing.
    value = UNTOUCHED;
    values[0] = UNTOUCHED;
    EXPECT_EQ(RM_GetHBAFeature(CIM_HOST, port, FEATURE_DIREZOV_G6, &value), RM_STATUS_OK);
    EXPECT_EQ(RM_GetHBAFeatureList(CIM_HOST, port, 1, values), RM_STATUS_OK);
    EXPECT_EQ(value, UNTOUCHED);
    EXPECT_EQ(values[0], UNTOUCHED);
}

TEST_F(Names, RecognizesPortNamesOfMaker)
{
    // Bytes 2 to 4 of a name identify the maker: 02 D0 F0. The second name contains these bytes at the wrong place.
    constexpr HBA_NAME NAME = {{0x10, 0, 0x02, 0xD0, 0xF0, 1, 2, 3}};
    constexpr HBA_NAME SHIFTED_NAME = {{0x10, 0x02, 0xD0, 0xF0, 1, 2, 3, 4}};
    EXPECT_EQ(RM_IsDovovePort(NAME.wwn), RM_STATUS_OK);
    EXPECT_EQ(RM_IsDovovePort(SHIFTED_NAME.wwn), RM_STATUS_ERROR);
    EXPECT_EQ(RM_IsDovoveNodeName(LOCAL_HOST, NAME), RM_STATUS_OK);
}

TEST_F(Names, ReadsNodeNameFromFabric)
{
    // The simulated fabric has two storage ports. The name of the second one is "Storage port 1".
    sim::Port& port = this->port(DIREZOV_G6);
    constexpr size_t SECOND_STORAGE_PORT = 1;
    const HBA_NAME storage = loadLe<HBA_NAME>(sim::targets(port)[SECOND_STORAGE_PORT].wwnn);
    char name[256] = "";
    EXPECT_EQ(RM_GetSymbolicNodeName(LOCAL_HOST, storage, name), RM_STATUS_OK);
    EXPECT_STREQ(name, "Storage port 1");
    EXPECT_EQ(RM_GetSymbolicNodeName(LOCAL_HOST, storage, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_IsDovoveNodeName(LOCAL_HOST, storage), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}

TEST_F(Names, ListsLocalPorts)
{
    constexpr uint32_t PORT_COUNT = 17;  // the simulated host has this number of ports
    const sim::Port& port = this->port(DIREZOV_G6);

    // The board number of one port. RM_GetBoardNumber() supports only ports of this host.
    constexpr uint32_t NO_BOARD = 99;
    uint32_t board = NO_BOARD;
    EXPECT_EQ(RM_GetBoardNumber(LOCAL_HOST, wwpnOf(port), &board), RM_STATUS_OK);
    EXPECT_EQ(board, uint32_t(port->board));
    EXPECT_EQ(RM_GetBoardNumber({{HOST_OUT_OF_BAND}}, UNKNOWN_PORT, &board), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(LRM_GetBoardNumber(UNKNOWN_PORT, &board), RM_STATUS_ERROR_INVALID_HANDLE);

    // Read all board numbers. In the first call, `count` is too small, and receives the number of ports.
    uint32_t boards[64] = {}, count = 3;
    EXPECT_EQ(RM_GetAllLocalHBAInstances(&count, boards), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(count, PORT_COUNT);
    EXPECT_EQ(RM_GetAllLocalHBAInstances(&count, boards), RM_STATUS_OK);
    EXPECT_EQ(std::count(boards, boards + count, port->board), 1);
    EXPECT_EQ(RM_GetNumberOfLocalAdapters(), PORT_COUNT + 1)
        << "the HBA API also lists a port that the driver does not report, and that has no board number";

    // The names of all ports. The first byte of a host address is sufficient to identify this host. The other bytes are
    // ignored.
    constexpr HBA_NAME LOCAL_HOST_WITH_MORE_BYTES = {{HOST_LOCAL, 1, 2, 3}};
    std::vector<uint64_t> memory(1 + PORT_COUNT);
    auto* list = reinterpret_cast<RM_NodeAddrList*>(memory.data());
    list->count = PORT_COUNT;
    EXPECT_EQ(RM_GetAllNodeAddr(LOCAL_HOST_WITH_MORE_BYTES, list), RM_STATUS_OK);
    EXPECT_EQ(list->count, PORT_COUNT);
    EXPECT_EQ(std::count(list->ports, list->ports + PORT_COUNT, wwpnOf(port)), 1);
    EXPECT_EQ(RM_GetAllNodeAddr(CIM_HOST, list), RM_STATUS_ERROR_NOT_SUPPORTED);
}
