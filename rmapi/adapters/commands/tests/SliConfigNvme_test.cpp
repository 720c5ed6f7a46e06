// run: simhost
#include "rmapi/adapters/commands/SliConfig.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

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
        sim::injectFault({.board = board,
                          .command = SET_FEATURES,
                          .result = 2,
                          .status = 1,
                          .responseStatus = row.response,
                          .additionalStatus = row.additional});
        EXPECT_EQ(CRM_QueryNVMeBootParamSupport(board), row.expected) << row.response;
    }
}
