// Requests for a PCI function of a converged adapter: its driver, its speed, its registers and its virtual functions.
// This file also contains the requests for the event log of the adapter.
#include <algorithm>

#include "RmParams.h"
#include "simulation/cnaservice/PciSpace.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

// Request 0x151 checks whether a function exists. The agent only calls this handler if the function exists.
static RM_STATUS confirmPciFunctionExists(const Function&, const Request&, Reply&)
{
    return RM_STATUS_OK;
}

static RM_STATUS replyDriverType(const Function&, const Request&, Reply& reply)
{
    constexpr uint32_t LINUX_DRIVER_SINCE_VERSION_8 = 5;
    reply.writeNumber(4, LINUX_DRIVER_SINCE_VERSION_8);
    return RM_STATUS_OK;
}

// Agents do not check whether the host boots through an FCoE function.
static bool isUsedForBooting(const Function& function)
{
    constexpr uint64_t BOOTABLE_NICS = 2;  // only the first two functions of an adapter can boot from the network
    if (function.kind == NIC)
        return function.node.number("PCI/FunctionNumber") < BOOTABLE_NICS &&
               function.node.flag("NetworkBootConfiguration/NetworkBootState");
    const auto hasBootSession = [](const Node* target) {
        return target->findChildWithProperty("Session", "iSCSIBoot", "true");
    };
    return function.kind == ISCSI && std::ranges::any_of(function.initiator().childrenOfType("Target"), hasBootSession);
}

// Request 0x431: byte 8 contains 0 to disable the physical port, or 1 to enable it. The agent refuses to disable a port
// from which the host boots. The reply says whether the port has changed.
static RM_STATUS setPortEnabled(const Function& function, const Request& request, Reply& reply)
{
    const auto isBootFunctionOfPort = [&](const Function& other) {
        return &other.port == &function.port && isUsedForBooting(other);
    };
    constexpr uint32_t UNCHANGED = 0;
    const bool enable = request.number(8) != 0, isChange = enable != function.port.flag("PortState");
    if (isChange && !enable && std::ranges::any_of(pciFunctions(), isBootFunctionOfPort))
        return RM_STATUS_ERROR_BOOT_ENABLED;
    function.port.set("PortState", enable ? "Enabled" : "Disabled");
    reply.writeNumber(8, isChange ? uint32_t(PARAM_AT_ONCE) : UNCHANGED);
    return RM_STATUS_OK;
}

// Request 0x12D: byte 24 contains the speed, byte 152 the mode, and byte 156 the length of the cable, or a negative
// number if the request does not set the length.
static RM_STATUS setPortSpeedAndCableLength(const Function& function, const Request& request, Reply&)
{
    constexpr const char* MODES[] = {"Default", "Auto-Negotiate", "Force"};
    const uint32_t mode = request.number(152) - 1, length = request.number(156);
    if (mode >= std::size(MODES))
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto cableLength = int32_t(length) < 0 ? std::nullopt : std::optional(length);
    const service::StatusCode code =
        service::setPortSpeed(function.port, request.text(24, 128), MODES[mode], cableLength);
    return code == service::INVALID_VALUE ? RM_STATUS_ERROR_PHY_VALUES : convertStatus(code);
}

// Request 0x188: byte 8 contains the number of bytes to read. The reply contains the registers of the PCI configuration
// space, and zeros after its end.
static RM_STATUS replyPciRegisters(const Function& function, const Request& request, Reply& reply)
{
    constexpr uint32_t MAX_SIZE = 316;
    const auto space = service::createPciConfigSpace(function.node.at("PCI"));
    const Bytes bytes(space.begin(), space.end());
    for (size_t at = 0; at < std::min(request.number(8), MAX_SIZE); at += 4)
        reply.writeNumberLe(4 + at, readNumberAt(bytes, at));
    return RM_STATUS_OK;
}

// ---- Virtual functions

// Request 0x501: byte 24 contains the capacity of the caller's list. The reply contains the number of virtual functions
// at byte 8, and their addresses from byte 12 on.
static RM_STATUS listVirtualFunctions(const Function& function, const Request& request, Reply& reply)
{
    const std::vector<Node*>& virtuals = function.node.childrenOfType("NICLogicalHBA");
    reply.writeCount(8, uint32_t(virtuals.size()));
    // Normally, the agent sends all entries, even if the caller's list is too small. A test can change this with the
    // order "tight".
    if (virtuals.size() > request.number(24) && getTestOrders().refusesShortLists)
        return RM_STATUS_ERROR_MORE_DATA;
    for (size_t i = 0; i < virtuals.size(); ++i) {
        const HBA_NAME address = parseMacAsPortName(virtuals[i]->text("MACAddress"));
        reply.writeBytes(12 + 8 * i, &address, sizeof address);
    }
    return RM_STATUS_OK;
}

// Request 0x502: the address of the virtual function is at byte 24, the version of the record at byte 32. The record
// begins at byte 8 of the reply.
static RM_STATUS replyVlanAndLinkOfVirtualFunction(const Function& function, const Request& request, Reply& reply)
{
    constexpr uint8_t VERSION = 1;
    if (request.byte(32) != VERSION)
        return RM_STATUS_ERROR_VERSION;
    const Node* found = function.node.findChildWithProperty("NICLogicalHBA", "MACAddress", formatMac(request.name(24)));
    if (!found)
        return RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION;
    const uint64_t rate = found->number("TxRate");
    constexpr uint32_t LINK_DOWN = 0, LINK_UP = 1, OTHER_STATE = uint32_t(-1);
    const std::string& link = found->text("LinkStatus");
    uint32_t linkCode = OTHER_STATE;
    if (link == "Up")
        linkCode = LINK_UP;
    else if (link == "Down")
        linkCode = LINK_DOWN;
    const std::string rateText =
        rate >= 1000 ? std::to_string(rate / 1000) + " Gbit/sec" : std::to_string(rate) + " Mbit/sec";
    reply.writeNumberOfWidth(8, VERSION, 1);
    reply.writeNumber(12, 0);  // flags, whose meaning is not known
    writeNumbers(reply, 16, *found, {"VLANID"});
    reply.writeNumber(20, linkCode);
    reply.writeText(24, rateText, 32);
    return RM_STATUS_OK;
}

// ---- Events

// Request 0x432: byte 8 contains the index of the first event to send. The numbers of an event are little-endian.
static RM_STATUS listEventLogEntries(const Function& function, const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = 12, EVENT_SIZE = 524;
    const std::vector<Node*>& events = function.controller.at("EventLog").childrenOfType("EventLogEntry");
    const auto total = uint32_t(events.size());
    const uint32_t first = std::min(request.number(8), total), end = std::min(first + PAGE, total);
    reply.writeCount(4, total);
    reply.writeNumber(8, total - end);
    reply.writeCount(12, end - first);
    for (uint32_t i = first; i < end; ++i) {
        const size_t entry = 16 + EVENT_SIZE * (i - first);
        reply.writeNumberLe(entry, uint32_t(events[i]->number("SequenceNumber")));
        reply.writeNumberLe(entry + 4, uint32_t(events[i]->number("TimeStamp")));
        reply.writeText(entry + 8, events[i]->text("Severity"), 256);
        reply.writeText(entry + 264, events[i]->text("Description"), 256);
        reply.writeNumberLe(entry + 520, uint32_t(events[i]->number("ErrorCode")));
    }
    return RM_STATUS_OK;
}

static RM_STATUS clearEventLog(const Function& function, const Request&, Reply&)
{
    function.controller.at("EventLog").removeChildrenOfType("EventLogEntry");
    return RM_STATUS_OK;
}

// Carries out the order "events": adds events to each event log until it has this number of events.
static std::string fillEventLogs(const std::string& number)
{
    for (const Node* controller : adapterTreeRoot().childrenOfType("Bandcore")) {
        Node& log = controller->at("EventLog");
        while (log.childrenOfType("EventLogEntry").size() < strtoul(number.c_str(), nullptr, 10)) {
            Node& event = log.add("EventLogEntry");
            event.setNumber("SequenceNumber", 1000 + event.instance());
            event.set("Severity", "Informational");
            event.set("Description", "Event " + std::to_string(event.instance()));
        }
    }
    return DONE_REPLY;
}
static const ControlCommand eventsOrder("events", fillEventLogs);

static const FunctionHandler HANDLERS[] = {
    {0x151, 8, confirmPciFunctionExists, NETWORK},
    {0x180, 8, replyDriverType, NETWORK},
    {0x431, 12, setPortEnabled},
    {0x12D, 8, setPortSpeedAndCableLength},
    {0x188, 12, replyPciRegisters, NETWORK},
    {0x501, 8, listVirtualFunctions, NIC},
    {0x502, 8, replyVlanAndLinkOfVirtualFunction, NIC},
    {0x432, 12, listEventLogEntries},
    {0x433, 4, clearEventLog},
};

}  // namespace agent
