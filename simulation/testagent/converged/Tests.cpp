// Requests for the diagnostic tests of converged adapters: the loopbacks, and the cable test of a 10GBASE-T port.
//
// All simulated tests pass. They finish immediately, except for infinite loopbacks. A port keeps only its last test, in
// properties whose names begin with ".Test".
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
static const FunctionHandler velocityHandler(0x11E, 8, setCableSignalVelocity, NETWORK);

static bool supportsTest(const Function& function, uint32_t kind)
{
    const bool is10GBaseT = function.port.find(PHY);
    switch (kind) {
        case RM_DIAG_TEST_DDR_DMA_LOOPBACK:
        case RM_DIAG_TEST_MAC_LOOPBACK:
        case RM_DIAG_TEST_PHY_LOOPBACK:
            return true;
        case RM_DIAG_TEST_EXTERNAL_LOOPBACK:
            return !is10GBaseT;
        case RM_DIAG_TEST_TDR:
            return is10GBaseT;
        default:
            return false;
    }
}

// Request 0x125: byte 4 contains the kind of the test, byte 8 the number of cycles, and byte 44 whether the test is
// infinite. The reply contains the handle of the test at byte 4.
static bool startTest(const Request& request, Reply& reply)
{
    const Function* function = findFunction(request.name(28));
    // RM_DiagLoopBackTest() sends the same kind for both loopbacks. Byte 16 says whether it means the internal one.
    const bool isExternalLoopback = request.number(4) == RM_DIAG_TEST_LOOPBACK && !request.number(16);
    const uint32_t kind = isExternalLoopback ? uint32_t(RM_DIAG_TEST_EXTERNAL_LOOPBACK) : request.number(4);
    const bool isSupported = function && supportsTest(*function, kind);
    if (!function || (function->kind == FCOE && !isSupported))
        return false;  // FCoE ports also have tests of Fibre Channel ports, which the normal handler starts
    if (!isSupported) {
        reply.refuseWith(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
        return true;
    }
    Node& port = function->port;
    if (kind == RM_DIAG_TEST_TDR)
        service::testCable(port.at(PHY));
    // The tests of a port are numbered. The number is the handle of the test.
    port.setNumber(".Test", port.hasProperty(".Test") ? port.number(".Test") + 1 : 1);
    port.setNumber(".TestKind", kind);
    port.setNumber(".TestCycles", request.number(8));
    port.setNumber(".TestState", request.number(44) ? RM_DIAG_STATE_RUNNING : RM_DIAG_STATE_COMPLETE);
    writeNumbers(reply, 4, port, {".Test"});
    return true;
}
static const OverridingHandler startHandler(0x125, startTest);

using TestHandler = void (*)(Node& port, Reply& reply);

// Calls HANDLE with the port whose last test has the handle at byte 4 of the request. The name of the port is at
// byte 8.
template <TestHandler HANDLE>
static bool callHandlerWithTestedPort(const Request& request, Reply& reply)
{
    const Function* function = findFunction(request.name(8));
    const bool hasTest =
        function && function->port.hasProperty(".Test") && function->port.number(".Test") == request.number(4);
    if (!function || (function->kind == FCOE && !hasTest))
        return false;  // see startTest()
    if (hasTest)
        HANDLE(function->port, reply);
    else
        reply.refuseWith(RM_STATUS_ERROR_NO_SUCH_TEST);
    return true;
}

// Request 0x128: the reply contains a record rm_diag_results of 48 bytes at byte 4. For a cable test, it contains the
// results and the estimated lengths of the four pairs of wires.
static void replyTestResults(Node& port, Reply& reply)
{
    const bool isRunning = port.number(".TestState") == RM_DIAG_STATE_RUNNING;
    if (isRunning)
        reply.refuseWith(RM_STATUS_ERROR_TEST_RUNNING);  // the reply still contains the results so far
    reply.writeZeros(4, 48);
    writeNumbers(reply, 4, port, {".TestKind", ".TestState", ".TestCycles"});
    if (!isRunning)
        writeNumbers(reply, 16, port, {".TestCycles"});
    if (port.number(".TestKind") != RM_DIAG_TEST_TDR)
        return;
    const Node& phy = port.at(PHY);
    writeNumbers(reply, 28, phy, {"PairAResult", "PairBResult", "PairCResult", "PairDResult"}, sizeof(uint8_t));
    writeNumbers(reply, 32, phy,
                 {"PairALengthEstimation", "PairBLengthEstimation", "PairCLengthEstimation", "PairDLengthEstimation"});
}
static const OverridingHandler resultsHandler(0x128, callHandlerWithTestedPort<replyTestResults>);

static void cancelTest(Node& port, Reply&)
{
    if (port.number(".TestState") == RM_DIAG_STATE_RUNNING)
        port.setNumber(".TestState", RM_DIAG_STATE_CANCELED);
}
static const OverridingHandler cancelHandler(0x129, callHandlerWithTestedPort<cancelTest>);

}  // namespace agent
