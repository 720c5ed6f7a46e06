// The 10GBASE-T interface of a port, which connects twisted-pair cables. `port` is the tag of the port, as
// MAL_EnumerateHbas() lists it.
#pragma once

#include "RmTypes.h"

// The bits of the property "10GBaseTDiagStatus". The first member is the lowest bit.
struct Mal10GBaseTDiagStatus {
    uint32_t LinkPartnerAutoNegAbility : 1;
    uint32_t reserved4 : 1;
    uint32_t LinkState : 1;
    uint32_t AutoNegAbility : 1;
    uint32_t RemoteFaultDetected : 1;
    uint32_t AutoNegStatus : 1;
    uint32_t XAUILinkState : 1;
    uint32_t reserved3 : 2;
    uint32_t MasterSlave3 : 1;
    uint32_t MasterSlave2 : 1;
    uint32_t MasterSlave1 : 1;
    uint32_t reserved2 : 4;
    uint32_t Advert100BaseT : 1;
    uint32_t Advert1000BaseT : 1;
    uint32_t Advert10GBaseT : 1;
    uint32_t LinkSpeed3 : 1;
    uint32_t LinkSpeed2 : 1;
    uint32_t LinkSpeed1 : 1;
    uint32_t reserved1 : 2;
    uint32_t EstimatedLength : 8;
};

struct Mal10GBaseTAttributes {
    Mal10GBaseTDiagStatus status;
    uint32_t TimeSinceLinkHigh;
    uint32_t TimeSinceLinkLow;
    uint32_t AverageMSEPairA;
    uint32_t AverageMSEPairB;
    uint32_t AverageMSEPairC;
    uint32_t AverageMSEPairD;
    uint32_t LDPCFrameHigh;
    uint32_t LDPCFrameLow;
    uint32_t PHYCRC8High;
    uint32_t PHYCRC8Low;
    uint32_t Temperature;
    uint32_t PairASNR;
    uint32_t PairBSNR;
    uint32_t PairCSNR;
    uint32_t PairDSNR;
    uint32_t NVPValue;  // nominal velocity of propagation: the speed of signals in the cable, in percent of light speed
    uint32_t PhyLinkDownReason;
};
static_assert(sizeof(Mal10GBaseTAttributes) == 18 * 4);

struct Mal10GBaseTStatistics {
    uint32_t MDIPLLEventCounter;
    uint32_t MDI10GLinkupTimeCounter;  // not read; keeps its value
    uint32_t EMI10GEventCounter;
    uint64_t PHYFrameCounter;
    uint32_t MDICRC8Counter;  // not read; keeps its value
};

// The result of the cable test. TDR (time-domain reflectometry) finds faults by the reflections of a signal.
struct Mal10GBaseTTdrResult {
    uint32_t PairAResult;
    uint32_t PairBResult;
    uint32_t PairCResult;
    uint32_t PairDResult;
    uint32_t PairALengthEstimation;
    uint32_t PairBLengthEstimation;
    uint32_t PairCLengthEstimation;
    uint32_t PairDLengthEstimation;
    uint32_t NVPUsed;
};

RM_API RM_STATUS MAL_10GBaseT_GetAttributes(int32_t port, Mal10GBaseTAttributes* attributes);
RM_API RM_STATUS MAL_10GBaseT_GetStatistics(int32_t port, Mal10GBaseTStatistics* statistics);
// Returns RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware cannot clear the counters.
RM_API RM_STATUS MAL_10GBaseT_ClearCounters(int32_t port);
RM_API RM_STATUS MAL_10GBaseT_SetCableNVP(int32_t port, int nvp);
RM_API RM_STATUS MAL_10GBaseT_SelfTest(int32_t port);
RM_API RM_STATUS MAL_10GBaseT_GetSelfTestResult(int32_t port, uint32_t* result);
RM_API RM_STATUS MAL_10GBaseT_RunTDR(int32_t port);
RM_API RM_STATUS MAL_10GBaseT_GetTDRResult(int32_t port, Mal10GBaseTTdrResult* result);
