// run: simhost --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"

using LocalDcbSweep = LocalConverged;

TEST_F(LocalDcbSweep, ReportsEachFailure)
{
    const RM_CEE_LLDP lldp = {.RxState = 1, .SystemNameTLV = 1, .SystemCapabilitiesTLV = 1};
    const RM_CEE_DCBX dcbx{};
    const RM_CEE_PFC pfc = {0x28};
    const RM_QCN_SETTING qcn{.feature = {.bWilling = 1}};
    constexpr RM_CEE_APP_ENTRY ISCSI = {1, 3260, 0, 0x10}, ROCE = {0, 0x8915, 0, 0x20};
    const RM_CEE_APP_TLV tlv{.entries = {ISCSI, ROCE}};
    testWithEachCallFailing(NEWEST_PORT_PATH,
                            {{"LLDP", [&] { return RM_CNA_SetLldp(LOCAL_HOST, ROCE_NIC, &lldp); }},
                             {"DCBX", [&] { return RM_CNA_SetDcbxPortVars(LOCAL_HOST, ROCE_NIC, &dcbx); }},
                             {"PFC", [&] { return RM_CNA_SetPFC(LOCAL_HOST, ROCE_NIC, &pfc); }},
                             {"QCN", [&] { return RM_CNA_SetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn); }},
                             {"applications", [&] { return RM_CNA_SetTLV(LOCAL_HOST, ROCE_NIC, &tlv); }}});
}
