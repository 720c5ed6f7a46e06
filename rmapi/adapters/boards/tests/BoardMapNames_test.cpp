// CTest runs this file with: simhost --speed 50
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/testing/AttributeBlocksTest.h"

class PortNames : public AttributeBlocksTest {};

TEST_F(PortNames, RecognizesCompanyIdInPortName)
{
    HBA_NAME name;
    memcpy(name.wwn, port(SILVAR)->wwpn, sizeof name.wwn);  // the first bytes 24:00 are not the usual ones
    EXPECT_TRUE(IsDovovePort(&name));

    uint8_t& lastByteOfCompanyId = name.wwn[4];
    lastByteOfCompanyId ^= 1;
    EXPECT_FALSE(IsDovovePort(&name));
}

TEST_F(PortNames, ListsNamesOfAllPorts)
{
    const uint32_t boards = RizGetDovoveBoardCount();
    std::vector<HBA_NAME> expected;
    for (int board = 0; board < int(boards); ++board)
        expected.push_back(wwpnOf(*store().findPortByBoard(board)));

    // The list is too small. The function reports the size that is needed.
    constexpr HBA_NAME LOCAL_HOST{};
    std::vector<uint64_t> buffer(1 + expected.size());  // the count, and 8 bytes for each name
    auto* list = reinterpret_cast<RM_NodeAddrList*>(buffer.data());
    list->count = boards - 1;
    EXPECT_EQ(GetAllNodeAddr(LOCAL_HOST, list), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(list->count, boards);

    // Now the list has the size that the function has reported.
    EXPECT_EQ(GetAllNodeAddr(LOCAL_HOST, list), RM_STATUS_OK);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);

    // A port whose name cannot be read is not in the list.
    constexpr int NAMELESS_BOARD = 1;
    sim::injectFault(
        {.board = NAMELESS_BOARD, .call = "KDL_GetDrvInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    startLocalAdapters();
    expected.erase(expected.begin() + NAMELESS_BOARD);
    list->count = boards;
    EXPECT_EQ(GetAllNodeAddr(LOCAL_HOST, list), RM_STATUS_OK);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);
}
