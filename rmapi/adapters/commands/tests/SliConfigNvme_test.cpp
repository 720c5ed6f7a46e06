// run: simhost
#include "rmapi/adapters/commands/SliConfig.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class NvmeBootTest : public AdapterTest {};

TEST_F(NvmeBootTest, ReportsSupportIfAdapterRequestsMoreData)
{
    constexpr int SET_FEATURES = 0x1BF;  // the high byte is the subsystem, the low byte the opcode
    startLocalAdapters();
    const int board = port(0xE300)->board;
    EXPECT_EQ(CRM_QueryNVMeBootParamSupport(board), RM_STATUS_OK);
    const struct {
        uint32_t response, additional;
        RM_STATUS expected;
    } rows[] = {{4, 0, RM_STATUS_OK},  // more data needed
                {2, 30, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
                {68, 0, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED}};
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
