// Requests for the capabilities of a PCI function.
#include <algorithm>
#include <optional>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

static uint32_t countFunctionsOfHost(Kinds kind)
{
    return uint32_t(std::ranges::count(pciFunctions(), kind, &Function::kind));
}

static bool hasNicWithEnabledSriov(const Node& controller)
{
    return controller.findChildWithProperty("NICPhysicalHBA", "SRIOVState", "Enabled");
}

static bool supportsChannelMode(const Function& function, std::string_view mode)
{
    return function.controller.text("ChannelManagement/SupportedMCTypes").find(mode) != std::string::npos;
}

// Returns whether the first function of the second port can be disabled. A disabled function has the protocol "None".
// If this protocol is available, it is the last one in the list.
static bool canDisableFirstFunctionOfSecondPort(const Node& controller)
{
    return controller.text("ProfileManagement/ConfiguredProfile/Port1/Function0/AvailableProtocols").ends_with("None");
}

// Returns the value that the simulation defines for a capability, or std::nullopt. The numbers are deliberately not
// replaced by names from RM_Capability, so that tests find a wrong number there.
static std::optional<uint32_t> getSimulatedCapability(const Function& function, uint32_t capability)
{
    const bool isFcoe = function.kind == FCOE, hasProfiles = function.hasProfiles();
    const bool is10GBaseT = function.port.find(".Counters"), hasNic = function.countFunctionsOnSamePort(NIC);
    const bool hasChannels = getCurrentChannelMode(function) != 0;
    // clang-format off
    switch (capability) {
        // Capabilities for Fibre Channel, for example LUN masking and virtual ports.
        case 1: case 3 ... 6: case 17 ... 20: case 22: case 105: case 403:
            return isFcoe;
        // Capabilities that no function of a converged adapter has, for example some diagnostic tests.
        case 2: case 7: case 8: case 10: case 11: case 13 ... 15: case 21: case 29: case 101 ... 104: case 106 ... 113:
        case 201: case 380: case 405: case 411: case 433: case 450: case 453 ... 458: case 468:
            return 0;
        // Capabilities that all functions have, for example a beacon and product data.
        case 9: case 12: case 24: case 25: case 28: case 30: case 32: case 400: case 410: case 414 ... 417: case 421:
        case 422: case 424: case 430: case 438: case 443:
            return 1;
        case 23:            return 2;                       // dumps, in another form than Fibre Channel ports have
        case 16: case 27:   return !is10GBaseT;             // external loopback, transceiver data
        case 26:            return isFcoe || is10GBaseT;    // statistics
        case 31: case 404:  return !isFcoe;                 // booting can be enabled; the function is NIC or iSCSI
        case 401:           return function.kind == ISCSI;
        case 402:           return function.kind == NIC;
        case 406:           return countFunctionsOfHost(ISCSI);
        case 407:           return countFunctionsOfHost(FCOE);
        case 408:           return countFunctionsOfHost(NIC);
        case 412:           return hasNic && function.countFunctionsOnSamePort(FCOE);   // both on one port
        case 413:           return hasNic && function.countFunctionsOnSamePort(ISCSI);  // both on one port
        case 425:           return !hasProfiles;            // VN-tags
        case 426 ... 429:   return is10GBaseT;              // counters and tests of this interface
        case 431:           return !supportsChannelMode(function, "N/A");  // ports can be split into channels
        case 432:           return function.controller.text("ChannelManagement/CurrentManagementType") == "QEV";
        case 434:           return hasNicWithEnabledSriov(function.controller);
        case 435:           return !hasChannels;            // without channels, SR-IOV can be enabled and disabled
        case 436: case 437: return hasProfiles;             // the adapter belongs to the newest family
        case 439: case 442: return function.type() == FUNCTION_TYPE_ROCE;  // RoCE; priority group without a limit
        case 440:           return function.port.find("DCBX") != nullptr;  // settings for Data Center Bridging
        case 441:           return hasProfiles || !hasChannels;  // the meaning of this capability is not documented
        case 445:           return function.port.find("DCBX/QCN") != nullptr;  // settings for congestion notification
        case 446:           return hasProfiles && supportsChannelMode(function, "ZJFlex");
        case 447:           return function.controller.flag("Diagnostics/IsLoopbackSupported");
        case 448:           return canDisableFirstFunctionOfSecondPort(function.controller);  // ports can be disabled
        case 449:           return function.controller.find("LinkReconfiguration") != nullptr;  // link configurations
        case 451: case 452:  // for FCoE, readCapability() reads the value from the driver
            return isFcoe ? std::nullopt : std::optional(0u);
    }
    // clang-format on
    return std::nullopt;
}

// Returns the value of a capability. If the simulation defines no value for an FCoE function, returns the value that
// the driver reports.
static uint32_t readCapability(const Function& function, uint32_t capability)
{
    if (getTestOrders().missingCapabilities.contains(capability))
        return 0;  // a test has removed this capability with the order "lack"
    if (const std::optional<uint32_t> value = getSimulatedCapability(function, capability))
        return *value;
    uint32_t value = FEATURE_VALUE_UNNAMED;  // the capability is not defined for this kind of function
    if (function.kind == FCOE)
        LRM_GetHBAFeature(function.name, capability, &value);
    return value;
}

static RM_STATUS replyCapability(const Function& function, const Request& request, Reply& reply)
{
    reply.writeNumber(4, readCapability(function, request.number(4)));
    return RM_STATUS_OK;
}

static RM_STATUS listFunctionCapabilities(const Function& function, const Request& request, Reply& reply)
{
    for (uint32_t capability = 0; capability < std::min<uint32_t>(request.number(4), FEATURE_COUNT); ++capability)
        reply.writeNumberOfWidth(4 + capability, readCapability(function, capability), 1);
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {{0x200, 8, replyCapability}, {0x201, 8, listFunctionCapabilities}};

}  // namespace agent
