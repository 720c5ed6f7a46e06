#include "simulation/testagent/converged/Functions.h"

#include <algorithm>
#include <cstdio>

#include "simulation/adapters/Control.h"
#include "simulation/adapters/Scenario.h"
#include "simulation/testagent/Orders.h"

namespace agent {

// ---- The adapters

namespace {

// Returns the current name of the FCoE function of a port, or nothing if the port has no such function. The adapter
// tree contains the factory name.
std::optional<HBA_NAME> readFcoeName(const Node& port)
{
    HBA_NAME factoryName, currentName;
    sim::Store* store = sim::Store::get();
    if (!store || !sim::parseWwn(port.text("FCoEWWPN"), factoryName.wwn))
        return std::nullopt;
    for (int i = 0; i < store->portCount(); ++i) {
        const sim::PortState& state = store->port(i).state();
        if (!std::ranges::equal(state.factoryWwpn, factoryName.wwn))
            continue;
        std::ranges::copy(state.wwpn, currentName.wwn);
        return currentName;
    }
    return std::nullopt;
}

struct Adapters {
    std::unique_ptr<service::Tree> tree = service::readAdapterTreeOfHost();
    std::vector<Function> functions;
    uint32_t rebootCount = sim::getRebootCount();

    Adapters()
    {
        for (Node* controller : tree->root().childrenOfType("Bandcore"))
            if (controller->text("ControllerStatus") != "Dead")
                for (Node* port : controller->childrenOfType("PortDiscoveryAndConfiguration"))
                    addFunctions(*controller, *port);
    }

    void activateConfiguredSettings()
    {
        rebootCount = sim::getRebootCount();
        service::reboot(tree->root());
    }

    void addFunctions(Node& controller, Node& port)
    {
        for (const auto& [type, kind] : {std::pair("NICPhysicalHBA", NIC), std::pair("iSCSIPhysicalHBA", ISCSI)}) {
            for (Node* node : controller.childrenOfType(type)) {
                Function function{{}, kind, *node, port, controller};
                function.name = parseMacAsPortName(function.networkNode().text("PermanentMACAddress"));
                if (node->number("PortNumber") != port.number("PortNumber"))
                    continue;
                // Each logical HBA of an iSCSI function counts as a function. Its index is a part of its name.
                const size_t count = std::max<size_t>(1, node->childrenOfType("LogicalHBA").size());
                for (size_t i = 0; i < count; ++i) {
                    function.name.wwn[LOGICAL_HBA_BYTE] = uint8_t(i);
                    functions.push_back(function);
                }
            }
        }
        if (const std::optional<HBA_NAME> name = readFcoeName(port))
            functions.push_back({*name, FCOE, port, port, controller});
    }
};
}  // namespace

static Adapters& adapters()
{
    static Adapters adapters;
    if (adapters.rebootCount != sim::getRebootCount())  // adapterctl has rebooted the host
        adapters.activateConfiguredSettings();
    return adapters;
}

const std::vector<Function>& pciFunctions()
{
    return adapters().functions;
}

const Function* findFunction(HBA_NAME name)
{
    const auto found = std::ranges::find(pciFunctions(), name, &Function::name);
    return found == pciFunctions().end() ? nullptr : &*found;
}

Node& adapterTreeRoot()
{
    return adapters().tree->root();
}

RM_FunctionTypeValue Function::type() const
{
    if (kind == NIC)
        return node.flag("IsRoCEEnabled") ? FUNCTION_TYPE_ROCE : FUNCTION_TYPE_NIC;
    return kind == ISCSI ? FUNCTION_TYPE_ISCSI : FUNCTION_TYPE_FCOE;
}

size_t Function::countFunctionsOnSamePort(Kinds kinds) const
{
    const auto isCounted = [&](const Function& other) { return &other.port == &port && (other.kind & kinds); };
    return size_t(std::ranges::count_if(pciFunctions(), isCounted));
}

// ---- Orders

static std::string simulateHostReboot(const std::string&)
{
    service::reboot(adapterTreeRoot());  // a reboot makes the configured settings the active ones
    return DONE_REPLY;
}
static const ControlCommand rebootOrder("reboot", simulateHostReboot);

// Reads the file that describes the converged adapters again. So all changes by tests are lost.
static std::string reloadAdaptersFromFile(const std::string&)
{
    adapters() = Adapters();
    return DONE_REPLY;
}
static const ControlCommand deliverOrder("deliver", reloadAdaptersFromFile);

static std::string readAdapterTreeProperty(const std::string& path)
{
    return adapterTreeRoot().hasProperty(path) ? adapterTreeRoot().text(path) : FAILED_REPLY;
}
static const ControlCommand propertyQuery("property", readAdapterTreeProperty);

static std::string setAdapterTreeProperty(const std::string& assignment)
{
    const size_t sign = assignment.find('=');
    if (sign == std::string::npos || !adapterTreeRoot().hasProperty(assignment.substr(0, sign)))
        return FAILED_REPLY;
    adapterTreeRoot().set(assignment.substr(0, sign), assignment.substr(sign + 1));
    return DONE_REPLY;
}
static const ControlCommand setOrder("set", setAdapterTreeProperty);

static std::string removeAdapterTreeNode(const std::string& path)
{
    service::Node* node = adapterTreeRoot().find(path);
    if (!node || !node->parent())
        return FAILED_REPLY;
    node->parent()->remove(*node);
    return DONE_REPLY;
}
static const ControlCommand removeOrder("remove", removeAdapterTreeNode);

// ---- Handlers

FunctionHandler::FunctionHandler(uint16_t opcode, size_t nameOffset, FunctionHandlerCallback handle, Kinds kinds)
{
    // The constructor of OverridingHandler registers this lambda. If the lambda returns false, it has not replied, and
    // the agent continues with the normal handler of the opcode.
    OverridingHandler(opcode, [=](const Request& request, Reply& reply) {
        const Function* function = findFunction(request.name(nameOffset));
        if (function && (function->kind & kinds)) {
            reply.refuseOnFailure(handle(*function, request, reply));
            return true;
        }
        // If the opcode has a normal handler, that handler replies. Otherwise, a host without converged adapters does
        // not support the opcode.
        if (pciFunctions().empty() || hasHandler(opcode))
            return false;
        // This host supports the opcode, but not for this port.
        reply.refuseWith(RM_STATUS_ERROR_ILLEGAL_MAC);
        return true;
    });
}

RM_STATUS convertStatus(service::StatusCode code)
{
    using namespace service;
    static constexpr std::pair<StatusCode, RM_STATUS> STATUSES[] = {
        {DONE, RM_STATUS_OK},
        {TARGET_EXISTS, RM_STATUS_ERROR_DUPLICATE},
        {PORTAL_EXISTS, RM_STATUS_ERROR_DUPLICATE},
        {ENTRY_EXISTS, RM_STATUS_ERROR_DUPLICATE},
        {AUTHENTICATION_FAILED, RM_STATUS_ERROR_AUTHENTICATION},
        {WRONG_CHAP_SECRET, RM_STATUS_ERROR_AUTHENTICATION},
        {NO_DHCP_ADDRESS, RM_STATUS_ERROR_DHCP_NO_ADDRESS},
        {GATEWAY_OUTSIDE_SUBNET, RM_STATUS_ERROR_PARAM_VALUE},
        {BOOT_SESSION, BOOT_SESSION},  // the agent sends the code of the management service unchanged
        {UNKNOWN_PERSONALITY, RM_STATUS_ERROR_PERSONALITY},
        {CABLE_LENGTH_REQUIRED, RM_STATUS_ERROR_CABLE_LENGTH_REQUIRED},
        {SPEED_REQUIRED, RM_STATUS_ERROR_SPEED_REQUIRED},
        {FIXED_SPEED, RM_STATUS_ERROR_HW_NOT_SUPPORTED},
        {SPEED_NOT_OFFERED, RM_STATUS_ERROR_PORT_SPEED_NOT_SUPPORTED},
        {CHANNEL_MODE_NOT_OFFERED, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
    };
    const auto* found = std::ranges::find(STATUSES, code, &std::pair<StatusCode, RM_STATUS>::first);
    return found == std::end(STATUSES) ? REFUSED_BY_ADAPTER : found->second;
}

// ---- Properties in messages

void writeNumbers(Reply& reply, size_t offset, const Node& node, Properties properties, size_t width)
{
    for (const char* property : properties) {
        reply.writeNumberOfWidth(offset, property ? node.number(property) : 0, width);
        offset += width;
    }
}

void writeFlags(Reply& reply, size_t offset, const Node& node, Properties properties, size_t width)
{
    for (const char* property : properties) {
        // A null pointer stands for a field that has no property. Its value is 0.
        reply.writeNumberOfWidth(offset, property && node.flag(property), width);
        offset += width;
    }
}

bool applyFlagsIfValid(Node& node, const Request& request, size_t offset, Properties properties, const char* on,
                       const char* off)
{
    constexpr uint32_t UNCHANGED = 0xFFFFFFFF;
    const auto readFlag = [&](size_t index) { return request.number(offset + 4 * index); };
    // Check all values before the first change.
    for (size_t i = 0; i < properties.size(); ++i)
        if (readFlag(i) > 1 && readFlag(i) != UNCHANGED)
            return false;
    for (size_t i = 0; i < properties.size(); ++i)
        if (readFlag(i) != UNCHANGED)
            node.set(properties.begin()[i], readFlag(i) ? on : off);
    return true;
}

HBA_NAME parseMacAsPortName(const std::string& text)
{
    HBA_NAME address{};
    uint8_t* b = address.wwn;
    sscanf(text.c_str(), "%hhx-%hhx-%hhx-%hhx-%hhx-%hhx", b, b + 1, b + 2, b + 3, b + 4, b + 5);
    return address;
}

std::string formatMac(HBA_NAME address)
{
    char text[18];
    const uint8_t* b = address.wwn;
    snprintf(text, sizeof text, "%02x-%02x-%02x-%02x-%02x-%02x", b[0], b[1], b[2], b[3], b[4], b[5]);
    return text;
}

size_t findWordIndex(std::string_view word, std::span<const char* const> words)
{
    const auto isSameWord = [&](const char* each) { return service::equalsIgnoringCase(each, word); };
    return size_t(std::ranges::find_if(words, isSameWord) - words.begin());
}

uint32_t parseChannelMode(std::string_view word)
{
    const size_t index = findWordIndex(word, CHANNEL_MODES);
    return index < std::size(CHANNEL_MODES) ? uint32_t(index) : 0;  // 0 is the index of "None"
}

// The newest adapters store the channel modes in their profiles, and the older ones in the node "ChannelManagement".
uint32_t getCurrentChannelMode(const Function& function)
{
    const char* property = function.hasProfiles() ? "ProfileManagement/ActiveProfile/Port0/MCType"
                                                  : "ChannelManagement/CurrentManagementType";
    return parseChannelMode(function.controller.text(property));
}

uint32_t getConfiguredChannelMode(const Function& function)
{
    const char* property = function.hasProfiles() ? "ProfileManagement/ConfiguredProfile/Port0/MCType"
                                                  : "ChannelManagement/ConfiguredManagementType";
    return parseChannelMode(function.controller.text(property));
}

bool hasSlowPort(const Node& controller)
{
    // The property contains one or more speeds, for example "10Gb/1Gb". The highest speed counts.
    const auto isFast = [](const std::string& speed) { return speed.ends_with("Gb") && std::stoul(speed) >= 10; };
    return std::ranges::any_of(controller.childrenOfType("PortDiscoveryAndConfiguration"), [&](const Node* port) {
        const std::string& speeds = port->text("ConfiguredSpeed");
        const bool containsSpeed = speeds.ends_with("Gb") || speeds.ends_with("Mb");
        return containsSpeed && std::ranges::none_of(service::splitList(speeds, '/'), isFast);
    });
}

}  // namespace agent
