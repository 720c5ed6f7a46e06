// A function as a port of the host: whether it answers, its speed, registers and virtual functions, its adapter's
// events.
#include <algorithm>

#include "simulation/cnaservice/PciSpace.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

// 0x151
static RM_STATUS query(const Function&, const Request&, Reply&)
{
    return RM_STATUS_OK;
}

// 0x180
static RM_STATUS tellDriverType(const Function&, const Request&, Reply& reply)
{
    constexpr uint32_t LINUX_FROM_8 = 5;
    reply.number(4, LINUX_FROM_8);
    return RM_STATUS_OK;
}

static bool bootsFrom(const Function& function)
{
    const auto boots = [](const Node* target) { return target->findWith("Session", "iSCSIBoot", "true"); };
    return function.kind == ISCSI && std::ranges::any_of(function.initiator().childrenOfType("Target"), boots);
}

// 0x431: the physical port goes into or out of service at once, unless the host boots through it.
static RM_STATUS enablePort(const Function& function, const Request& request, Reply& reply)
{
    const auto isInTheWay = [&](const Function& other) { return &other.port == &function.port && bootsFrom(other); };
    if (request.number(8) == 0 && std::ranges::any_of(functions(), isInTheWay))
        return RM_STATUS_ERROR_BOOT_ENABLED;
    function.port.set("PortState", request.number(8) ? "Enabled" : "Disabled");
    reply.number(8, 0);
    return RM_STATUS_OK;
}

// 0x12D: the speed at byte 24, the mode at 152, the length of the cable at 156.
static RM_STATUS setSpeed(const Function& function, const Request& request, Reply&)
{
    constexpr const char* MODES[] = {"Default", "Auto-Negotiate", "Force"};
    const uint32_t mode = request.number(152) - 1, length = request.number(156);
    if (mode >= std::size(MODES))
        return RM_STATUS_ERROR_INVALID_ARG;
    const service::StatusCode code = service::setPortSpeed(function.port, request.text(24, 128), MODES[mode],
                                                           int32_t(length) < 0 ? std::nullopt : std::optional(length));
    return code == service::INVALID_VALUE ? RM_STATUS_ERROR_PHY_VALUES : statusOf(code);
}

// 0x188: as many bytes as byte 8 says, in words. Behind the configuration space they are zeros.
static RM_STATUS tellRegisters(const Function& function, const Request& request, Reply& reply)
{
    constexpr uint32_t MOST = 316;
    const auto space = service::buildConfigSpace(function.node.at("PCI"));
    const Bytes bytes(space.begin(), space.end());
    for (size_t at = 0; at < std::min(request.number(8), MOST); at += 4)
        reply.numberLe(4 + at, numberAt(bytes, at));
    return RM_STATUS_OK;
}

// ---- Virtual functions

// 0x501: the room at byte 24.
static RM_STATUS listVirtualFunctions(const Function& function, const Request& request, Reply& reply)
{
    const std::vector<Node*>& virtuals = function.node.childrenOfType("NICLogicalHBA");
    reply.count(8, uint32_t(virtuals.size()));
    if (virtuals.size() > request.number(24) && orders().refusesShortLists)
        return RM_STATUS_ERROR_MORE_DATA;
    for (size_t i = 0; i < virtuals.size(); ++i) {
        const HBA_NAME address = parseMac(virtuals[i]->text("MACAddress"));
        reply.bytes(12 + 8 * i, &address, sizeof address);
    }
    return RM_STATUS_OK;
}

// 0x502: its address at byte 24, the version of the record at 32.
static RM_STATUS tellVirtualFunction(const Function& function, const Request& request, Reply& reply)
{
    constexpr uint8_t VERSION = 1;
    const Node* found = function.node.findWith("NICLogicalHBA", "MACAddress", formatMac(request.name(24)));
    if (request.byte(32) != VERSION)
        return RM_STATUS_ERROR_VERSION;
    if (!found)
        return RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION;
    const uint64_t rate = found->number("TxRate");
    const std::string& link = found->text("LinkStatus");
    reply.numberOfWidth(8, VERSION, 1);
    reply.number(12, 0);
    putNumbers(reply, 16, *found, {"VLANID"});
    reply.number(20, link == "Up" ? 1 : link == "Down" ? 0 : uint32_t(-1));
    reply.text(24, rate >= 1000 ? std::to_string(rate / 1000) + " Gbit/sec" : std::to_string(rate) + " Mbit/sec", 32);
    return RM_STATUS_OK;
}

// ---- Events

// 0x432: from the one on that byte 8 says. The numbers of an event travel with their least byte first.
static RM_STATUS listEvents(const Function& function, const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = 12;
    const std::vector<Node*>& events = function.controller.at("EventLog").childrenOfType("EventLogEntry");
    const auto total = uint32_t(events.size());
    const uint32_t first = std::min(request.number(8), total), end = std::min(first + PAGE, total);
    reply.count(4, total);
    reply.number(8, total - end);
    reply.count(12, end - first);
    for (uint32_t i = first; i < end; ++i) {
        const size_t entry = 16 + 524 * (i - first);
        reply.numberLe(entry, uint32_t(events[i]->number("SequenceNumber")));
        reply.numberLe(entry + 4, uint32_t(events[i]->number("TimeStamp")));
        reply.text(entry + 8, events[i]->text("Severity"), 256);
        reply.text(entry + 264, events[i]->text("Description"), 256);
        reply.numberLe(entry + 520, uint32_t(events[i]->number("ErrorCode")));
    }
    return RM_STATUS_OK;
}

// 0x433
static RM_STATUS clearEvents(const Function& function, const Request&, Reply&)
{
    function.controller.at("EventLog").removeAll("EventLogEntry");
    return RM_STATUS_OK;
}

static std::string inventEvents(const std::string& number)
{
    for (const Node* controller : treeRoot().childrenOfType("Bandcore")) {
        Node& log = controller->at("EventLog");
        while (log.childrenOfType("EventLogEntry").size() < strtoul(number.c_str(), nullptr, 10)) {
            Node& event = log.add("EventLogEntry");
            event.setNumber("SequenceNumber", 1000 + event.instance());
            event.set("Severity", "Informational");
            event.set("Description", "Event " + std::to_string(event.instance()));
        }
    }
    return "ok";
}
static const Query eventsOrder("events", inventEvents);

static const FunctionHandler HANDLERS[] = {
    {0x151, 8, query, NETWORK},
    {0x180, 8, tellDriverType, NETWORK},
    {0x431, 12, enablePort},
    {0x12D, 8, setSpeed},
    {0x188, 12, tellRegisters, NETWORK},
    {0x501, 8, listVirtualFunctions, NIC},
    {0x502, 8, tellVirtualFunction, NIC},
    {0x432, 12, listEvents},
    {0x433, 4, clearEvents},
};

}  // namespace agent
