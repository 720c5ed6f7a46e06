// The test of the cable at a 10GBASE-T port. It is over at once; ".Test" is the handle of the last one.
#include "RmDiag.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

static constexpr char PHY[] = "BaseT10G";

// 0x11E: the velocity at byte 4, in percent of that of light.
static RM_STATUS setVelocity(const Function& function, const Request& request, Reply&)
{
    Node* phy = function.port.find(PHY);
    if (!phy)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    if (request.number(4) < 1 || request.number(4) > 100)
        return RM_STATUS_ERROR_PARAM_VALUE;
    phy->setNumber("NVPValue", request.number(4));
    return RM_STATUS_OK;
}

// 0x125: which test at byte 4, where its handle goes back.
static RM_STATUS start(const Function& function, const Request& request, Reply& reply)
{
    Node* phy = function.port.find(PHY);
    if (!phy || request.number(4) != RM_DIAG_TEST_TDR)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    service::testCable(*phy);
    phy->setNumber(".Test", phy->number(".Test") + 1);
    putNumbers(reply, 4, *phy, {".Test"});
    return RM_STATUS_OK;
}

// 0x128: by the handle at byte 4. Six words from there, then a byte and a word for each pair of wires.
static RM_STATUS tellResults(const Function& function, const Request& request, Reply& reply)
{
    const Node* phy = function.port.find(PHY);
    if (!phy || !phy->hasProperty(".Test") || phy->number(".Test") != request.number(4))
        return RM_STATUS_ERROR_INVALID_HANDLE;
    reply.zeros(4, 48);
    reply.number(4, RM_DIAG_TEST_TDR);
    reply.number(8, RM_DIAG_STATE_COMPLETE);
    putNumbers(reply, 28, *phy, {"PairAResult", "PairBResult", "PairCResult", "PairDResult"}, 1);
    putNumbers(reply, 32, *phy,
               {"PairALengthEstimation", "PairBLengthEstimation", "PairCLengthEstimation", "PairDLengthEstimation"});
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {
    {0x11E, 8, setVelocity, NETWORK},
    {0x125, 28, start, NETWORK},
    {0x128, 8, tellResults, NETWORK},
};

}  // namespace agent
