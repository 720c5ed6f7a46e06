// run: simhost --speed 50
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/testing/AttributeBlocksTest.h"

class PortNames : public AttributeBlocksTest {};

TEST_F(PortNames, OwnPortsAreKnownByTheCompanyInTheirName)
{
    HBA_NAME name;
    memcpy(name.wwn, port(0xE100)->wwpn, sizeof name.wwn);  // begins with 24:00
    EXPECT_TRUE(IsDovovePort(&name));
    name.wwn[4] ^= 1;
    EXPECT_FALSE(IsDovovePort(&name));
}

TEST_F(PortNames, NamesOfAllPortsThatHaveOne)
{
    const uint32_t boards = RizGetDovoveBoardCount();
    std::vector<HBA_NAME> expected;
    for (int board = 0; board < int(boards); ++board)
        expected.push_back(wwpnOf(*store().findPortByBoard(board)));

    std::vector<uint64_t> room(1 + expected.size());
    auto* list = reinterpret_cast<RM_NodeAddrList*>(room.data());
    list->count = boards - 1;
    EXPECT_EQ(GetAllNodeAddr({}, list), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(list->count, boards);
    EXPECT_EQ(GetAllNodeAddr({}, list), 0);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);

    sim::injectFault({.board = 1, .call = "KDL_GetDrvInfo", .times = 0, .result = 1});
    startLocalAdapters();
    expected.erase(expected.begin() + 1);
    list->count = boards;
    EXPECT_EQ(GetAllNodeAddr({}, list), 0);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);
}
