// CTest runs this file on a simulated host: --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"

using LocalDcbSweep = LocalConverged;

TEST_F(LocalDcbSweep, ReportsEachFailureOfTheManagementService)
{
    // The new settings are arbitrary, but differ from the old ones.
    const RM_CEE_LLDP lldp = {.RxState = 1, .SystemNameTLV = 1, .SystemCapabilitiesTLV = 1};
    const RM_CEE_DCBX disabledDcbx{};
    const RM_CEE_PFC flowControl = {.PriorityBitMap = 0x28};
    const RM_QCN_SETTING congestionNotification{.feature = {.bWilling = 1}};
    constexpr RM_CEE_APP_ENTRY ISCSI = {.ProtocolSelector = 1, .ProtocolID = 3260, .PriorityBitMap = 0x10};
    constexpr RM_CEE_APP_ENTRY ROCE = {.ProtocolID = 0x8915, .PriorityBitMap = 0x20};
    const RM_CEE_APP_TLV applications{.entries = {ISCSI, ROCE}};
    testWithEachCallFailing(
        NODE_OF_ROCE_NIC, {{"LLDP", [&] { return RM_CNA_SetLldp(LOCAL_HOST, ROCE_NIC, &lldp); }},
                           {"DCBX", [&] { return RM_CNA_SetDcbxPortVars(LOCAL_HOST, ROCE_NIC, &disabledDcbx); }},
                           {"priority flow control", [&] { return RM_CNA_SetPFC(LOCAL_HOST, ROCE_NIC, &flowControl); }},
                           {"congestion notification",
                            [&] { return RM_CNA_SetQCN_Params(LOCAL_HOST, ROCE_NIC, &congestionNotification); }},
                           {"applications", [&] { return RM_CNA_SetTLV(LOCAL_HOST, ROCE_NIC, &applications); }}});
}
