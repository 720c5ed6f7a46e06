// run: simhost --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"

using LocalDcbParamsSweep = LocalConverged;

// RM_CNA_SetCEE_Params() writes several parts. If one part fails, and the later parts succeed, the call must still
// report the failure. Other tests check each part on its own.
TEST_F(LocalDcbParamsSweep, ReportsAFailureOfEachPart)
{
    const RM_CEE_PARAMS all{.lldp = {.RxState = 1, .SystemNameTLV = 1, .SystemCapabilitiesTLV = 1},
                            .pfcAdministered = {0x28},
                            .pgAdministered = {.Bandwidth = {90, 10}, .PriorityMembership = {0x8F, 0x70}},
                            .tlvAdministered = {.entries = {{1, 3260, 0, 0x10}}}};
    testWithEachCallFailing(NEWEST_PORT_PATH,
                            {{"all", [&] { return RM_CNA_SetCEE_Params(LOCAL_HOST, ROCE_NIC, &all); }}});
}
