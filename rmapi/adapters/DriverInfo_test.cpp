// run: simhost
#include <gmock/gmock.h>

#include <cstring>
#include <vector>

#include "platform/testing/AdapterTest.h"
#include "rmapi/adapters/AdapterUtil.h"
#include "rmapi/adapters/LocalAdapters.h"

class DriverInfoTest : public AdapterTest {
protected:
    int m_boards = startLocalAdapters();
};

TEST_F(DriverInfoTest, DriverTypeFollowsTheMajorVersion)
{
    constexpr std::pair<const char*, uint32_t> VERSIONS[] = {
        {"8.3.7.34", 5}, {"7.4.0.40", 4}, {"12.0", 5}, {"12", 4}, {"", 4}, {"beta.9", 4},
    };
    sim::Port& port = this->port(0xF100);
    for (const auto& [version, expected] : VERSIONS) {
        strcpy(port->driverVersion, version);
        uint32_t type = 0;
        EXPECT_EQ(GetDriverType(nameOf(port), 0, &type), 0);
        EXPECT_EQ(type, expected) << version;
    }
    uint32_t type = 0;
    EXPECT_NE(GetDriverType({{0x10, 0, 1}}, 0, &type), 0);
    EXPECT_EQ(type, 4U);
}

TEST_F(DriverInfoTest, NamesOfAllPortsThatHaveOne)
{
    std::vector<HBA_NAME> expected;
    for (int board = 0; board < m_boards; ++board)
        expected.push_back(nameOf(*store().byBoard(board)));

    std::vector<uint64_t> room(1 + expected.size());
    auto* list = reinterpret_cast<RM_NodeAddrList*>(room.data());
    list->count = uint32_t(m_boards - 1);
    EXPECT_EQ(GetAllNodeAddr({}, list), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(list->count, uint32_t(m_boards));
    EXPECT_EQ(GetAllNodeAddr({}, list), 0);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);

    sim::inject({.board = 1, .call = "KDL_GetDrvInfo", .times = 0, .result = 1});
    startLocalAdapters();
    expected.erase(expected.begin() + 1);
    list->count = uint32_t(m_boards);
    EXPECT_EQ(GetAllNodeAddr({}, list), 0);
    EXPECT_EQ(std::vector(list->ports, list->ports + list->count), expected);
}
