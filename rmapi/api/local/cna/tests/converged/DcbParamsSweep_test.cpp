// CTest runs this file on a simulated host: --scenario converged.scn
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"

using LocalDcbParamsSweep = LocalConverged;

TEST_F(LocalDcbParamsSweep, ReportsAFailureOfEachPartOfTheSettings)
{
    // RM_CNA_SetCEE_Params() writes the settings for LLDP, flow control, priority groups and applications. If one of
    // these parts fails, and the later parts succeed, the call must still report the failure.
    constexpr RM_CEE_APP_ENTRY ISCSI = {.ProtocolSelector = 1, .ProtocolID = 3260, .PriorityBitMap = 0x10};
    const RM_CEE_PARAMS allSettings{.lldp = {.RxState = 1, .SystemNameTLV = 1, .SystemCapabilitiesTLV = 1},
                                    .pfcAdministered = {.PriorityBitMap = 0x28},
                                    .pgAdministered = {.Bandwidth = {90, 10}, .PriorityMembership = {0x8F, 0x70}},
                                    .tlvAdministered = {.entries = {ISCSI}}};
    testWithEachCallFailing(
        NODE_OF_ROCE_NIC, {{"all settings", [&] { return RM_CNA_SetCEE_Params(LOCAL_HOST, ROCE_NIC, &allSettings); }}});
}
