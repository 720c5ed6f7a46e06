#include "rmapi/cna/mal/MalPhy.h"

#include "rmapi/cna/mal/MalActions.h"
#include "rmapi/cna/mal/MalRows.h"

static MalNode findPhyNode(int32_t port)
{
    return MalNode(port) / "BaseT10G";
}

RM_STATUS MAL_10GBaseT_GetAttributes(int32_t port, Mal10GBaseTAttributes* attributes)
{
    // The function also succeeds if NVPValue cannot be read, which is a setting and not a measured value.
    return readProperties(
        findPhyNode(port),
        {{MAL_INTEGERS,
          {MEMBERS(attributes, TimeSinceLinkHigh, TimeSinceLinkLow, AverageMSEPairA, AverageMSEPairB, AverageMSEPairC,
                   AverageMSEPairD, LDPCFrameHigh, LDPCFrameLow, PHYCRC8High, PHYCRC8Low, Temperature)}},
         {MAL_HEX,
          {{"10GBaseTDiagStatus", attributes->status}, MEMBERS(attributes, PairASNR, PairBSNR, PairCSNR, PairDSNR)}},
         {MAL_INTEGERS, {MEMBERS(attributes, NVPValue)}, MAL_IGNORE_FAILURE},
         {MAL_INTEGERS, {MEMBERS(attributes, PhyLinkDownReason)}}});
}

RM_STATUS MAL_10GBaseT_GetStatistics(int32_t port, Mal10GBaseTStatistics* statistics)
{
    // The function also succeeds if PHYFrameCounter cannot be read. This member is then 0. A name in C++ cannot begin
    // with a digit, so the member for "10GEMIEventCounter" has another name.
    return readProperties(
        findPhyNode(port),
        {{MAL_INTEGERS, {MEMBERS(statistics, PHYFrameCounter)}, MAL_IGNORE_FAILURE},
         {MAL_INTEGERS,
          {MEMBERS(statistics, MDIPLLEventCounter), {"10GEMIEventCounter", statistics->EMI10GEventCounter}}}});
}

RM_STATUS MAL_10GBaseT_ClearCounters(int32_t port)
{
    const MalNode phy = findPhyNode(port);
    int32_t supported = MAL_STATE_UNKNOWN;
    readProperties(phy, {{MAL_FLAGS, {{"IsClearCountersSupported", supported}}}});
    // If the property cannot be read, `supported` is MAL_STATE_UNKNOWN. Then try to clear the counters.
    if (supported == MAL_DISABLED)
        return RM_STATUS_ERROR_FW_NOT_SUPPORTED;
    return MalAction(phy, "ClearCounters").run();
}

// NVP (nominal velocity of propagation) is the speed of signals in the cable, in percent of the speed of light.
RM_STATUS MAL_10GBaseT_SetCableNVP(int32_t port, int nvp)
{
    return findPhyNode(port).set("NVPValue", std::to_string(nvp));
}

RM_STATUS MAL_10GBaseT_SelfTest(int32_t port)
{
    return MalAction(findPhyNode(port), "SelfTest").run();
}

RM_STATUS MAL_10GBaseT_GetSelfTestResult(int32_t port, uint32_t* result)
{
    return readProperties(findPhyNode(port), {{MAL_INTEGERS, {{"SelfTestResult", *result}}}});
}

// Starts the test of the cable (TDR). MAL_10GBaseT_GetTDRResult() reads its result.
RM_STATUS MAL_10GBaseT_RunTDR(int32_t port)
{
    return MalAction(findPhyNode(port), "RunTDR").run();
}

RM_STATUS MAL_10GBaseT_GetTDRResult(int32_t port, Mal10GBaseTTdrResult* result)
{
    // Each member receives the property that has the same name.
    return readProperties(findPhyNode(port),
                          {{MAL_INTEGERS,
                            {MEMBERS(result, PairAResult, PairBResult, PairCResult, PairDResult, PairALengthEstimation,
                                     PairBLengthEstimation, PairCLengthEstimation, PairDLengthEstimation, NVPUsed)}}});
}
