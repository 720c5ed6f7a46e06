// Requests that change single settings of a NIC or FCoE function and of its port.
#include <filesystem>

#include "simulation/testagent/converged/Functions.h"
#include "simulation/testagent/replies/Repository.h"

namespace agent {

// Sets a property to "Enabled" or "Disabled". `value` must be 1 or 0.
static RM_STATUS setEnabledOrDisabled(Node& node, const char* property, uint32_t value)
{
    if (!node.hasProperty(property))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (value > 1)
        return RM_STATUS_ERROR_PARAM_VALUE;
    node.set(property, value ? "Enabled" : "Disabled");
    return RM_STATUS_OK;
}

static RM_STATUS setTxThrottle(const Function& function, uint32_t value)
{
    constexpr uint32_t MAX_THROTTLE = 63;
    if (function.kind != FCOE)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (value > MAX_THROTTLE)
        return RM_STATUS_ERROR_PARAM_VALUE;
    function.port.setNumber("TxThrottle", value);
    return RM_STATUS_OK;
}

// Request 0x457: byte 24 contains the tag, byte 28 the size of the value, byte 32 the value. The values of SriovState
// and VepaState are little-endian, unlike those of the other attributes.
static RM_STATUS setAttribute(const Function& function, const Request& request, Reply&)
{
    if (request.number(28) != sizeof(uint32_t))
        return RM_STATUS_ERROR_INVALID_ARG;
    switch (request.number(24)) {
        case PfcThrottleState:
            return setTxThrottle(function, request.number(32));
        case VNTagState:
            return setEnabledOrDisabled(function.port, "VNTagState", request.number(32));
        case SriovState:
            return setEnabledOrDisabled(function.node, "SRIOVState", request.numberLe(32));
        case VepaState:
            if (!function.node.flag("SRIOVState"))
                return RM_STATUS_ERROR_VEPA;
            return setEnabledOrDisabled(function.node, "VEPAState", request.numberLe(32));
        default:
            return RM_STATUS_ERROR_INVALID_ARG;
    }
}

// Request 0x458: the length of a file name is at byte 28, and the name at byte 32. The file contains VN-Tags, and must
// be in the repository (see Repository.h).
static RM_STATUS setVNTagsFromFile(const Function& function, const Request& request, Reply&)
{
    const std::string number = std::to_string(function.node.number("PCI/FunctionNumber"));
    const std::string file = request.text(32, request.number(28));
    Node* profile = function.port.findChildWithProperty("VNTagProfile", "FunctionNumber", number);
    if (!profile)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (!std::filesystem::is_regular_file(getPathInRepository(file)))
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    profile->set(".Provisioned", file);  // a hidden property; only tests read it
    return RM_STATUS_OK;
}

// Request 0x12E: byte 4 contains 1 to enable booting over the network, or 0 to disable it. Byte 8 contains the boot
// method, or an empty text to keep the current method.
static RM_STATUS setNetworkBoot(const Function& function, const Request& request, Reply&)
{
    const bool enable = request.number(4) != 0;
    const std::string text = request.text(8, 16);
    const std::optional<std::string> method = text.empty() ? std::nullopt : std::optional(text);
    return convertStatus(service::setNetworkBoot(function.node.at("NetworkBootConfiguration"), enable, method));
}

static const FunctionHandler HANDLERS[] = {
    {0x457, 8, setAttribute, Kinds(NIC | FCOE)},
    {0x458, 8, setVNTagsFromFile, NIC},
    {0x12E, 24, setNetworkBoot, NIC},
};

}  // namespace agent
