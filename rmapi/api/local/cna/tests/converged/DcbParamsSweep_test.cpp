// run: simhost --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"

using LocalDcbParamsSweep = LocalConverged;

// Each part has a sweep of its own; here, the good ones after it must not hide one that has failed.
TEST_F(LocalDcbParamsSweep, NoPartFailsUnnoticed)
{
    const RM_CEE_PARAMS all{.lldp = {0, 1, 0, 0, 1, 1},
                            .pfcAdministered = {0x28},
                            .pgAdministered = {.Bandwidth = {90, 10}, .PriorityMembership = {0x8F, 0x70}},
                            .tlvAdministered = {.entries = {{1, 3260, 0, 0x10}}}};
    testWithEachCallFailing(NEWEST_PORT_PATH, {{"all", [&] { return RM_CNA_SetCEE_Params(LOCAL_HOST, ROCE_NIC, &all); }}});
}
