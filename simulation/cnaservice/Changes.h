// Functions that change the settings of converged adapters. The simulated management service and the simulated agent
// call these functions, so a change has the same effect in both. Settings that need no check are changed directly in
// the tree (see Tree.h).
//
// If the adapter would not allow a change, the function changes nothing, and returns the code that the management
// service reports.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "simulation/cnaservice/Tree.h"

namespace service {

enum StatusCode : int32_t {
    DONE = 0,
    FAILED = 1,
    INVALID_VALUE = 6,
    OUT_OF_RANGE = 7,
    TARGET_EXISTS = 21,
    PORTAL_EXISTS = 22,
    AUTHENTICATION_FAILED = 25,  // the target requires a different authentication method
    WRONG_CHAP_SECRET = 26,      // the secret or the name is wrong
    NO_DHCP_ADDRESS = 33,        // DHCP has been enabled, but no server has replied
    GATEWAY_OUTSIDE_SUBNET = 50,
    BOOT_SESSION = 126,  // the session cannot be closed, because the host boots through it
    UNKNOWN_PERSONALITY = 151,
    ENTRY_EXISTS = 214,
    CABLE_LENGTH_REQUIRED = 224,
    SPEED_REQUIRED = 225,
    FIXED_SPEED = 226,  // the speed of the port cannot be changed
    SPEED_NOT_OFFERED = 260,
    CHANNEL_MODE_NOT_OFFERED = 294,
};

// Completes a tree that has been read from a description: negotiates the DCB settings of all ports, and logs in to
// targets with the property ".LoginAtStart".
void negotiateDcbAndLogInToTargets(Node& root);
// Makes the configured channel modes, profiles, link configurations and personalities the active ones, like a reboot of
// the host. But the adapters keep their functions, even if the new settings require other ones.
void reboot(Node& root);

// ---- iSCSI. `initiator` is a node "LogicalHBA". The nodes ".Storage" of the root describe the simulated storage
// systems. Targets without such a node accept every login.

struct Portal {
    std::string address;
    uint32_t port;
};

struct Chap {
    std::string method;  // "None", "One-Way CHAP" or "Mutual CHAP"
    std::string initiatorName, initiatorSecret, targetName, targetSecret;
};

// A send-target portal is a portal from which the initiator requests the names of targets.
Node* findSendTargetPortal(const Node& initiator, const Portal& portal);
StatusCode addSendTargetPortal(Node& initiator, const Portal& portal);
void discoverTargets(Node& initiator);  // adds the targets that the send-target portals report

Node* findTarget(const Node& initiator, std::string_view name);
// Adds a target. Its login options are copied from the initiator.
StatusCode addTarget(Node& initiator, const std::string& name, const Portal& portal);
StatusCode addTargetPortal(Node& target, const Portal& portal);
StatusCode removeTarget(Node& target);  // closes the sessions of the target first

// Opens a session through this portal of the target, or through its first portal if `portal` is empty.
StatusCode login(Node& target, const std::optional<Portal>& portal = {});
StatusCode logout(Node& session);
// Sets the method, the names and the secrets. The method "None" clears the names and secrets.
StatusCode configureChap(Node& authentication, const Chap& chap);

// ---- Network settings of an iSCSI function. `tcpIp` is its node "Network/TCPIPConfiguration". `isns` is the node
// "iSNS" of its initiator.

// Returns the shortest text for an IP address, or an empty text if the address is not valid.
std::string normalizeIpAddress(const std::string& address);
StatusCode configureIpv4Address(Node& tcpIp, const std::string& address, const std::string& mask);
StatusCode setGateway(Node& tcpIp, const std::string& gateway);  // 0.0.0.0 removes the gateway
// Enables or disables DHCP. The node ".Dhcp" contains the addresses that the function receives from the DHCP server.
StatusCode setDhcp(Node& tcpIp, bool enabled);
StatusCode configureVlan(Node& tcpIp, uint32_t id, uint32_t priority);
void disableVlan(Node& tcpIp);
// Returns whether a ping to this address succeeds: whether it is the address of the gateway, of a storage system, or of
// a host in the ARP table.
bool isReachable(const Node& tcpIp, const std::string& address);
StatusCode addArpEntry(Node& tcpIp, const std::string& address, const std::string& mac);
StatusCode addIpRoute(Node& tcpIp, const std::string& destination, const std::string& mask, const std::string& gateway);
Node* findIsnsServer(const Node& isns, const Portal& server);
StatusCode addIsnsServer(Node& isns, const Portal& server);
StatusCode discoverIsnsServers(Node& isns);  // adds the name server that the DHCP server has reported

// ---- Data Center Bridging (DCB). `port` is a node "PortDiscoveryAndConfiguration". Priorities are bitmaps.

// The groups 0 to 7 have priorities and a share of the bandwidth, in percent. Group 15 has no bandwidth limit.
struct PriorityGroups {
    std::array<uint32_t, 8> priorities, bandwidths;
    uint32_t prioritiesOfGroup15;
};

// Sets the operational settings of the port. They are those of the node ".LinkPartner" if the port is willing to accept
// them, otherwise the configured settings.
//
// Call this function after you have directly set a property below the node "DCBX". The functions below call it
// themselves.
void negotiateDcb(Node& port);
// Reads the groups from a node "AdministratorPGSetting" or "OperationalPGSettings".
PriorityGroups readPriorityGroups(const Node& setting);
// Sets all groups. No priority can belong to two groups, and the sum of the bandwidths can be at most 100 percent.
StatusCode configurePriorityGroups(Node& port, const PriorityGroups& groups);
StatusCode addApplicationPriority(Node& port, uint32_t selector, uint32_t protocol, uint32_t priorities);
// Removes an application. The following applications move up: their indexes decrease by 1.
StatusCode removeApplicationPriority(Node& port, uint32_t index);

// ---- Ports and their channels

struct Bandwidth {
    uint32_t minimum, maximum;  // in percent
};

// `mode` is "Default", "Auto-Negotiate" or "Force". For "Default", `speed` is ignored.
StatusCode setPortSpeed(Node& port, const std::string& speed, const std::string& mode,
                        std::optional<uint32_t> cableLength);
// Sets the channel mode of an adapter and of all its ports. "N/A" disables channels.
StatusCode configureChannelMode(Node& controller, const std::string& mode);
// Sets the bandwidth of one channel. The sum of the minimum bandwidths of a port can be at most 100 percent.
StatusCode configureBandwidth(Node& channel, Bandwidth bandwidth);
// Sets the bandwidths of several channels, beginning with the first channel of the port.
StatusCode configureBandwidths(Node& port, std::span<const Bandwidth> bandwidths);

// Simulates a cable test. `phy` is a node "BaseT10G". Its child ".Cable" contains the results of the test.
void testCable(Node& phy);
// Changes the node "NetworkBootConfiguration" of a NIC function. If `method` is empty, the boot method does not change.
StatusCode setNetworkBoot(Node& boot, bool enabled, const std::optional<std::string>& method);

// ---- Firmware log. `logging` is the node "ExtFATData" of a controller ("Bandcore").

inline constexpr const char* LOG_DESTINATIONS[] = {"UART", "RAM", "NVRAM", "TFTP"};

// Sets the level of all modules for this destination.
void setLogLevel(Node& logging, const char* destination, const std::string& level);
void restoreLogging(Node& logging);  // restores the default settings

// ---- Profiles of a controller ("Bandcore"). These functions change the configured profile. It becomes the active
// profile when the host reboots.

// Selects a profile, and assigns its protocols to the functions of the ports.
StatusCode setProfileId(Node& controller, uint32_t id);
// Each text in `protocolsOfPorts` contains the protocols for the functions of a port, separated by ",". An empty
// protocol leaves the function unchanged.
StatusCode setPortProtocols(Node& controller, std::span<const std::string> protocolsOfPorts);
// These two functions change one function or one port in the profile. Call updateRebootRequiredFlag() afterwards.
StatusCode setProtocolInProfile(Node& function, const std::string& protocol);  // ignores case; "ROCE" means "NIC+RoCE"
StatusCode setChannelModeInProfile(Node& port, const std::string& mode);
// Sets the limit for the PCI function numbers of the adapter. Uses the default limit if `number` is empty.
StatusCode setFunctionNumberLimit(Node& controller, std::optional<uint32_t> number);
void restoreFactoryProfile(Node& controller);
// Sets the property "RebootRequired", which says whether the configured profile differs from the active one.
void updateRebootRequiredFlag(Node& controller);

// Selects a link configuration, or the default one if `id` is empty.
StatusCode selectLinkConfigOrDefault(Node& controller, std::optional<uint32_t> id);
// A personality selects the protocols that the controller offers.
StatusCode setPersonality(Node& controller, const std::string& name);

}  // namespace service
