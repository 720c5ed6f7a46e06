// CTest runs this file on a simulated host: --scenario large_targets.scn
#include "HbaApi.h"
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfManyLuns : public PlainReportTest {};

TEST_F(ReportOfManyLuns, ContainsAllLuns)
{
    // Both documents must contain each LUN once, also those of the target whose list does not fit into one reply.
    constexpr size_t LUNS_OF_SCENARIO = 1000 + 1000 + 2048;
    const Texts luns = createReport(CSV).findCells("LUNInformation row", {"TargetPortWWN", "ScsiOsLun"});
    EXPECT_THAT(std::set(luns.begin(), luns.end()), SizeIs(LUNS_OF_SCENARIO)) << "no LUN may be there twice";
    EXPECT_THAT(createReport(XML).findItems("/LUN"), SizeIs(LUNS_OF_SCENARIO));
}

TEST_F(ReportOfManyLuns, DoesNotWaitForEachLunOfSilentTarget)
{
    constexpr int ANY_BOARD = -1;
    for (const char* call : {"HBA_SendReportLUNs", "HBA_SendScsiInquiry"})
        sim::injectFault({.call = call, .times = sim::ALL_CALLS, .result = HBA_STATUS_ERROR});
    const uint32_t earlierCount = sim::callCount(ANY_BOARD, "HBA_SendScsiInquiry");
    EXPECT_THAT(createReport(XML).findItems("/LUN"), IsEmpty());
    constexpr uint32_t INQUIRIES_TO_FIRST_LUN = 2;  // because a target can reject the first command after a reset
    EXPECT_LE(sim::callCount(ANY_BOARD, "HBA_SendScsiInquiry") - earlierCount, INQUIRIES_TO_FIRST_LUN);
    std::string startedScripts;
    readWholeFile(sim::STARTED_SCRIPTS_FILE, startedScripts);
    EXPECT_THAT(startedScripts, Not(HasSubstr("lun_scan"))) << "a report must not make the host search for LUNs";
}
