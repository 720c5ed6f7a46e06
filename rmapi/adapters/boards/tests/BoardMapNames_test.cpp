// CTest runs this file on a simulated host: --clock-speed 50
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
    // Only the bytes 2 to 4 contain the company id. The name of this port begins with the unusual bytes 24:00.
    HBA_NAME name;
    memcpy(name.wwn, port(SILVAR)->wwpn, sizeof name.wwn);
    EXPECT_TRUE(IsDovovePort(&name));

    // With another company id, the port belongs to another maker.
    uint8_t& lastByteOfCompanyId = name.wwn[4];
    lastByteOfCompanyId ^= 1;
    EXPECT_FALSE(IsDovovePort(&name));
}

TEST_F(PortNames, ListsNamesOfAllPorts)
{
    const uint32_t boards = RizGetDovoveBoardCount();
    std::vector<HBA_NAME> expected;
    for (int board = 0; board < int(boards); ++board)
        expected.push_back(wwpnOf(*simulatedAdapters().findPortByBoard(board)));

    // The list is too small by one entry. GetAllNodeAddr() stores the right size in the list.
    constexpr HBA_NAME LOCAL_HOST{};
    std::vector<uint64_t> buffer(1 + expected.size());  // the count, and 8 bytes for each name
    auto* list = reinterpret_cast<RM_NodeAddrList*>(buffer.data());
    list->count = boards - 1;
    EXPECT_EQ(GetAllNodeAddr(LOCAL_HOST, list), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(list->count, boards);

    // With the right size, the function returns the names of all ports.
    EXPECT_EQ(GetAllNodeAddr(LOCAL_HOST, list), RM_STATUS_OK);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);

    // The driver does not report the name of one port. So this port is not in the list.
    constexpr int NAMELESS_BOARD = 1;
    sim::injectFault(
        {.board = NAMELESS_BOARD, .call = "KDL_GetDrvInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    initializeLocalAdapters();
    expected.erase(expected.begin() + NAMELESS_BOARD);
    list->count = boards;
    EXPECT_EQ(GetAllNodeAddr(LOCAL_HOST, list), RM_STATUS_OK);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);
}
