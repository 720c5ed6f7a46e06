// The PCI functions of the converged adapters on the agent's host, and the handlers of requests for these functions.
// The agent reads and changes the description of the adapters directly (see simulation/cnaservice/Tree.h).
//
//     static RM_STATUS replyLldp(const Function& function, const Request& request, Reply& reply) { ... }
//     static const FunctionHandler lldp(0x401, 4, replyLldp);  // byte 4 of the request contains the PCI function
//
// If the handler returns a failure, the agent refuses the request with this status. For all other ports, the agent
// calls the normal handler of the opcode (see Handlers.h), or refuses the request with RM_STATUS_ERROR_ILLEGAL_MAC.
//
// On a host without converged adapters, function handlers have no effect.
#pragma once

#include <span>
#include <vector>

#include "RmAttributes.h"
#include "simulation/cnaservice/Changes.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

using service::Node;

enum Kinds : uint8_t { NIC = 0x1, ISCSI = 0x2, FCOE = 0x4, NETWORK = NIC | ISCSI, ANY_KIND = NIC | ISCSI | FCOE };

// An iSCSI function can have several logical HBAs. Each of them counts as a function. In the name of such a function
// (see Function::name), this byte contains the index of the logical HBA.
inline constexpr size_t LOGICAL_HBA_BYTE = 6;

// A PCI function of a converged adapter.
struct Function {
    HBA_NAME name;  // permanent MAC address, index of the logical HBA, and a zero byte; for FCoE the port name
    Kinds kind;
    Node& node;  // a node "NICPhysicalHBA" or "iSCSIPhysicalHBA"; for FCoE the same as `port`
    Node& port;  // the node "PortDiscoveryAndConfiguration" to which the function belongs
    Node& controller;

    Node& initiator() const { return *node.childrenOfType("LogicalHBA").at(name.wwn[LOGICAL_HBA_BYTE]); }  // only iSCSI
    // Returns the node with the properties that NIC and iSCSI functions have in common, such as the MAC address.
    Node& networkNode() const { return kind == ISCSI ? node.at("Network/NICConfiguration") : node; }
    Node& tcpIp() const { return node.at("Network/TCPIPConfiguration"); }
    bool hasProfiles() const { return controller.find("ProfileManagement"); }  // true for the newest adapters
    RM_FunctionTypeValue type() const;
    size_t countFunctionsOnSamePort(Kinds kinds) const;
};

// Returns the functions of all controllers, except those whose property "ControllerStatus" is "Dead".
const std::vector<Function>& pciFunctions();
const Function* findFunction(HBA_NAME name);
Node& adapterTreeRoot();

using FunctionHandlerCallback = RM_STATUS (*)(const Function& function, const Request& request, Reply& reply);
// Registers a handler for an opcode. From byte `nameOffset` on, the request contains the name of the PCI function,
// which is a MAC address or a port name (see Function::name).
struct FunctionHandler {
    FunctionHandler(uint16_t opcode, size_t nameOffset, FunctionHandlerCallback handle, Kinds kinds = ANY_KIND);
};

// The adapter refuses the request, for example because it does not have the requested setting.
inline constexpr RM_STATUS REFUSED_BY_ADAPTER = RM_STATUS_ERROR_MAL;
RM_STATUS convertStatus(service::StatusCode code);  // returns the status that an agent sends for this code

// ---- Properties in messages

// The names of the properties that a message contains one after the other. If a name is null, the message contains 0
// instead of a value.
using Properties = std::initializer_list<const char*>;

// Writes the values of properties that contain numbers. `width` is the size of each value in bytes.
void writeNumbers(Reply& reply, size_t offset, const Node& node, Properties properties, size_t width = 4);
// Like writeNumbers(), for properties that contain a word such as "yes" or "Enabled". Writes 1 for these words, and
// otherwise 0.
void writeFlags(Reply& reply, size_t offset, const Node& node, Properties properties, size_t width = 4);

// Sets each property to `on` if its number in the request is 1, and to `off` if it is 0. The number 0xFFFFFFFF leaves a
// property unchanged. After any other number, changes nothing and returns false.
bool applyFlagsIfValid(Node& node, const Request& request, size_t offset, Properties properties, const char* on,
                       const char* off);

// Convert between the text of a MAC address and the 8 bytes by which messages identify a port: the address and two zero
// bytes.
HBA_NAME parseMacAsPortName(const std::string& text);
std::string formatMac(HBA_NAME address);

// Returns the index of a word in a list, ignoring case, or the size of the list if the word is not in the list.
size_t findWordIndex(std::string_view word, std::span<const char* const> words);
// The channel modes, as the adapter tree contains them. Requests and replies contain the index in this list.
inline constexpr const char* CHANNEL_MODES[] = {"None", "QEV",    "vNIC1", "vNIC2",    "VOZ",
                                                "NPAR", "ZJFlex", "ZJQEV", "ZJFlexQBG"};
uint32_t parseChannelMode(std::string_view word);  // returns the index, or 0 for an unknown mode
// These functions return the index of a channel mode in CHANNEL_MODES. The configured mode becomes the current mode
// when the host reboots.
uint32_t getCurrentChannelMode(const Function& function);
uint32_t getConfiguredChannelMode(const Function& function);
// Returns whether a port is set to a speed below 10 Gbit/s. Agents then refuse to split the ports of the adapter into
// channels.
bool hasSlowPort(const Node& controller);

}  // namespace agent
