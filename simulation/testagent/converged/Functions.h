// The functions of converged adapters on the agent's host, whose scenario describes them
// (simulation/cnaservice/Tree.h). The agent reads and changes that tree itself, not through the management library.
//
//     // 0x401: the function stands at byte 4.
//     static RM_STATUS tellLldp(const Function& function, const Request& request, Reply& reply) { ... }
//     static const FunctionHandler lldp(0x401, 4, tellLldp);
//
// Such a handler goes before the common one of its opcode, which keeps the other ports; where there is none, they get
// 106. A status that is not 0 refuses the request. On a host without such adapters nothing of this happens.
#pragma once

#include <span>
#include <vector>

#include "RmAttributes.h"
#include "simulation/cnaservice/Changes.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

using service::Node;

enum Kinds : uint8_t { NIC = 0x1, ISCSI = 0x2, FCOE = 0x4, NETWORK = NIC | ISCSI, ANY_KIND = NIC | ISCSI | FCOE };

// Further logical HBAs of an iSCSI function are functions too, with their place in this byte of the name.
inline constexpr size_t LOGICAL_HBA_BYTE = 6;

struct Function {
    HBA_NAME name;  // its permanent MAC address and two zero bytes; of an FCoE function the port name
    Kinds kind;
    Node& node;  // "NICPhysicalHBA" or "iSCSIPhysicalHBA"; of an FCoE function its port
    Node& port;  // "PortDiscoveryAndConfiguration"
    Node& controller;

    Node& initiator() const { return *node.childrenOfType("LogicalHBA").at(name.wwn[LOGICAL_HBA_BYTE]); }
    Node& addresses() const { return kind == ISCSI ? node.at("Network/NICConfiguration") : node; }
    Node& tcpIp() const { return node.at("Network/TCPIPConfiguration"); }
    bool hasProfiles() const { return controller.find("ProfileManagement"); }
    RM_FunctionTypeValue type() const;
    size_t countOnSamePort(Kinds kinds) const;  // how many functions
};

// Those of the controllers that are alive.
const std::vector<Function>& functions();
const Function* findFunction(HBA_NAME name);
Node& treeRoot();

using FunctionAnswer = RM_STATUS (*)(const Function& function, const Request& request, Reply& reply);
struct FunctionHandler {
    FunctionHandler(uint16_t opcode, size_t nameOffset, FunctionAnswer answer, Kinds kinds = ANY_KIND);
};

RM_STATUS statusOf(service::StatusCode code);

// ---- Properties in messages

using Properties = std::initializer_list<const char*>;  // one behind the other; null leaves a place out

void putNumbers(Reply& reply, size_t offset, const Node& node, Properties properties, size_t width = 4);
void putFlags(Reply& reply, size_t offset, const Node& node, Properties properties, size_t width = 4);
// Words of 1 and 0 become these texts, and -1 leaves a property alone. False for any other, and nothing is changed.
bool applyFlags(Node& node, const Request& request, size_t offset, Properties properties, const char* on,
                const char* off);

HBA_NAME parseMac(const std::string& text);  // and two zero bytes
std::string formatMac(HBA_NAME address);

// The place of a word among others, whatever its case; their number when it is none of them.
size_t indexOfWord(std::string_view word, std::span<const char* const> words);
// The service's words for the modes of channels, by their codes.
inline constexpr const char* CHANNEL_MODES[] = {"None", "QEV",    "vNIC1", "vNIC2",    "VOZ",
                                                "NPAR", "ZJFlex", "ZJQEV", "ZJFlexQBG"};
uint32_t parseChannelMode(std::string_view word);
// "Current" or "Configured". The newest adapters keep it in their profiles.
uint32_t channelMode(const Function& function, bool configured);

}  // namespace agent
