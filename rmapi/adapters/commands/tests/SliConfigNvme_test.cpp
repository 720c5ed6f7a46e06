// CTest runs this file on a simulated host.
#include "rmapi/adapters/commands/SliConfig.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class NvmeBootTest : public AdapterTest {};

TEST_F(NvmeBootTest, ReportsSupportIfAdapterRequestsMoreData)
{
    // CRM_QueryNVMeBootParamSupport() sends an empty record. Only adapters that support booting from NVMe accept the
    // record, or request more data.
    constexpr int SET_FEATURES = 0x1BF;     // the high byte is the subsystem, the low byte the opcode
    constexpr int32_t DRIVER_RESULT = 2;    // the driver library reports that the mailbox command has failed
    constexpr uint32_t MAILBOX_STATUS = 1;  // the adapter did not accept the command
    initializeLocalAdapters();
    const int board = port(DIREZOV_G6)->board;
    EXPECT_EQ(CRM_QueryNVMeBootParamSupport(board), RM_STATUS_OK);

    const struct {
        const char* reply;
        uint32_t adapterStatus, reason;
        RM_STATUS expected;
    } rows[] = {
        {"requests more data", 4, 0, RM_STATUS_OK},
        {"feature not supported", 2, 30, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
        {"not supported by the firmware", 68, 0, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.reply);
        sim::injectFault({.board = board,
                          .command = SET_FEATURES,
                          .result = DRIVER_RESULT,
                          .status = MAILBOX_STATUS,
                          .responseStatus = row.adapterStatus,
                          .additionalStatus = row.reason});
        EXPECT_EQ(CRM_QueryNVMeBootParamSupport(board), row.expected);
    }
}
