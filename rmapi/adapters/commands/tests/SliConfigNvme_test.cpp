// run: simhost
#include "platform/testing/AdapterTest.h"
#include "platform/testing/LocalAdapters.h"
#include "rmapi/adapters/commands/SliConfig.h"

class NvmeBootTest : public AdapterTest {};

TEST_F(NvmeBootTest, AdaptersThatWantMoreDataHoldParameters)
{
    constexpr int SET_FEATURES = 0x1BF;
    startLocalAdapters();
    const int board = port(0xE300)->board;
    EXPECT_EQ(CRM_QueryNVMeBootParamSupport(board), 0u);
    const struct {
        uint32_t response, additional;
        RM_STATUS expected;
    } rows[] = {{4, 0, 0}, {2, 30, 251}, {68, 0, 251}};
    for (const auto& row : rows) {
        sim::inject({.board = board,
                     .command = SET_FEATURES,
                     .result = 2,
                     .status = 1,
                     .response = row.response,
                     .additional = row.additional});
        EXPECT_EQ(CRM_QueryNVMeBootParamSupport(board), row.expected) << row.response;
    }
}
