// Requests for the cable test of a 10GBASE-T port. The simulated test finishes immediately. The property ".Test"
// contains the handle of the last test.
#include "RmDiag.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

static constexpr char PHY[] = "BaseT10G";

// Request 0x11E: byte 4 contains the propagation velocity of the cable, in percent of the speed of light.
static RM_STATUS setCableSignalVelocity(const Function& function, const Request& request, Reply&)
{
    Node* phy = function.port.find(PHY);
    if (!phy)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    if (request.number(4) < 1 || request.number(4) > 100)
        return RM_STATUS_ERROR_PARAM_VALUE;
    phy->setNumber("NVPValue", request.number(4));
    return RM_STATUS_OK;
}

// Request 0x125: byte 4 contains the code of the test. The reply contains the handle of the test at byte 4.
static RM_STATUS runCableTest(const Function& function, const Request& request, Reply& reply)
{
    Node* phy = function.port.find(PHY);
    if (!phy || request.number(4) != RM_DIAG_TEST_TDR)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    service::testCable(*phy);
    // The tests of a port are numbered. The number is the handle of the test.
    phy->setNumber(".Test", phy->number(".Test") + 1);
    writeNumbers(reply, 4, *phy, {".Test"});
    return RM_STATUS_OK;
}

// Request 0x128: byte 4 contains the handle of the test. The reply contains a record of 48 bytes at byte 4, with the
// results and the estimated lengths of the four pairs of wires.
static RM_STATUS replyCableTestResults(const Function& function, const Request& request, Reply& reply)
{
    const Node* phy = function.port.find(PHY);
    if (!phy || !phy->hasProperty(".Test") || phy->number(".Test") != request.number(4))
        return RM_STATUS_ERROR_INVALID_HANDLE;
    reply.writeZeros(4, 48);
    reply.writeNumber(4, RM_DIAG_TEST_TDR);
    reply.writeNumber(8, RM_DIAG_STATE_COMPLETE);
    writeNumbers(reply, 28, *phy, {"PairAResult", "PairBResult", "PairCResult", "PairDResult"}, sizeof(uint8_t));
    writeNumbers(reply, 32, *phy,
                 {"PairALengthEstimation", "PairBLengthEstimation", "PairCLengthEstimation", "PairDLengthEstimation"});
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {
    {0x11E, 8, setCableSignalVelocity, NETWORK},
    {0x125, 28, runCableTest, NETWORK},
    {0x128, 8, replyCableTestResults, NETWORK},
};

}  // namespace agent
