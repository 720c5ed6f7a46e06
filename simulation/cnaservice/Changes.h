// Functions that change converged adapters. Both the simulated management service and the simulated agent use them.
//
// Each function checks a change first. If the change is not allowed, the function changes nothing and returns the code
// that the management service reports as its last status. IP addresses can have any text form. They are stored in
// their shortest form.
//
// Changes that need no check have no function here. For these, the callers set a property or remove a node directly.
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
    AUTHENTICATION_FAILED = 25,  // the target requires a different method
    WRONG_CHAP_SECRET = 26,      // wrong secret or wrong name
    NO_DHCP_ADDRESS = 33,        // DHCP is enabled nevertheless
    GATEWAY_OUTSIDE_SUBNET = 50,
    BOOT_SESSION = 126,
    UNKNOWN_PERSONALITY = 151,
    ENTRY_EXISTS = 214,
    CABLE_LENGTH_REQUIRED = 224,
    SPEED_REQUIRED = 225,
    FIXED_SPEED = 226,
    SPEED_NOT_OFFERED = 260,
    CHANNEL_MODE_NOT_OFFERED = 294,
};

// Sets the values that follow from a description: the operational settings, and the sessions of targets that have the
// property ".LoginAtStart".
void startAdapters(Node& root);
// Makes the configured settings active: channel modes, profiles, link configurations and personalities. The functions
// of the adapters do not change.
void reboot(Node& root);

// ---- iSCSI. An initiator is a node "LogicalHBA". The node ".Storage" with the name of a target describes the storage
// system: its LUNs, and whether it requires CHAP. A target without such a node accepts every login.

struct Portal {
    std::string address;
    uint32_t port;
};

struct Chap {
    std::string method;  // "None", "One-Way CHAP" or "Mutual CHAP"
    std::string initiatorName, initiatorSecret, targetName, targetSecret;
};

Node* findSendTargetPortal(const Node& initiator, const Portal& portal);
StatusCode addSendTargetPortal(Node& initiator, const Portal& portal);
void discoverTargets(Node& initiator);  // adds the targets that the send-target portals report

Node* findTarget(const Node& initiator, std::string_view name);
// Adds a target that has the login options of the initiator.
StatusCode addTarget(Node& initiator, const std::string& name, const Portal& portal);
StatusCode addTargetPortal(Node& target, const Portal& portal);
StatusCode removeTarget(Node& target);  // also closes its sessions

// Opens a session. Uses the first portal of the target if `portal` is empty.
StatusCode login(Node& target, const std::optional<Portal>& portal = {});
StatusCode logout(Node& session);
StatusCode configureChap(Node& authentication, const Chap& chap);  // the method "None" clears all names and secrets

// ---- Network settings of an iSCSI function. `tcpIp` is its node "Network/TCPIPConfiguration", `isns` the node "iSNS"
// of its initiator.

std::string normalizeAddress(const std::string& address);  // returns an empty text if the address is not valid
StatusCode configureAddress(Node& tcpIp, const std::string& address, const std::string& mask);
StatusCode setGateway(Node& tcpIp, const std::string& gateway);  // 0.0.0.0 removes the gateway
StatusCode setDhcp(Node& tcpIp, bool enabled);  // the node ".Dhcp" contains the addresses that the server assigns
StatusCode configureVlan(Node& tcpIp, uint32_t id, uint32_t priority);
void disableVlan(Node& tcpIp);
bool isReachable(const Node& tcpIp, const std::string& address);  // true for gateways, neighbours and storage systems
StatusCode addArpEntry(Node& tcpIp, const std::string& address, const std::string& mac);
StatusCode addRoute(Node& tcpIp, const std::string& destination, const std::string& mask, const std::string& gateway);
Node* findIsnsServer(const Node& isns, const Portal& server);
StatusCode addIsnsServer(Node& isns, const Portal& server);
StatusCode discoverIsnsServers(Node& isns);  // adds the server that DHCP has reported

// ---- DCB of a port ("PortDiscoveryAndConfiguration"). Each function that changes a setting also calls
// negotiateDcb().

struct PriorityGroups {
    std::array<uint32_t, 8> priorities, bandwidths;
    uint32_t unlimited;  // priorities of group 15, whose bandwidth has no limit
};

// Updates the operational settings. They are equal to the configured ones or, if the port is willing, to those of its
// ".LinkPartner". Callers that set a property below "DCBX" directly must call this function afterwards.
void negotiateDcb(Node& port);
// Reads the groups from `setting`, the node of the configured or of the operational groups.
PriorityGroups readPriorityGroups(const Node& setting);
// Sets the groups. A priority can only belong to one group. The bandwidths add up to at most 100 percent.
StatusCode configurePriorityGroups(Node& port, const PriorityGroups& groups);
StatusCode addApplication(Node& port, uint32_t selector, uint32_t protocol, uint32_t priorities);
StatusCode removeApplication(Node& port, uint32_t index);  // the applications that follow get the next lower index

// ---- Ports and their channels

struct Bandwidth {
    uint32_t minimum, maximum;  // percent
};

// `mode` is "Default", "Auto-Negotiate" or "Force". Only "Default" allows an empty speed.
StatusCode setPortSpeed(Node& port, const std::string& speed, const std::string& mode,
                        std::optional<uint32_t> cableLength);
StatusCode configureChannelMode(Node& controller, const std::string& mode);  // "N/A" disables channels
// These functions set the bandwidth of one channel, or of the first channels of a port at once. The minimum bandwidths
// of a port add up to at most 100 percent.
StatusCode configureBandwidth(Node& channel, Bandwidth bandwidth);
StatusCode configureBandwidths(Node& port, std::span<const Bandwidth> bandwidths);

void testCable(Node& phy);  // copies the results from the ".Cable" of a "BaseT10G" node
// Changes the "NetworkBootConfiguration" of a NIC function. Without a method, the present one is kept.
StatusCode setNetworkBoot(Node& boot, bool enabled, const std::optional<std::string>& method);

// ---- Firmware log. `logging` is the node "ExtFATData" of a controller ("Bandcore").

inline constexpr const char* LOG_DESTINATIONS[] = {"UART", "RAM", "NVRAM", "TFTP"};

// Sets the level for all modules that have this destination.
void setLogLevel(Node& logging, const char* destination, const std::string& level);
void restoreLogging(Node& logging);

// ---- Profiles of a controller ("Bandcore"). These functions change the "ConfiguredProfile". Then "RebootRequired"
// says whether it differs from the active profile.

// Selects a profile, and assigns its protocols to the functions of the ports.
StatusCode setProfileId(Node& controller, uint32_t id);
// `ports` contains the protocols of the functions of each port, separated by ",". An empty protocol leaves the
// function unchanged.
StatusCode setPortProtocols(Node& controller, std::span<const std::string> ports);
StatusCode setProtocol(Node& function, const std::string& protocol);  // ignores case; "ROCE" means "NIC+RoCE"
StatusCode setChannelMode(Node& profilePort, const std::string& mode);
// Sets the highest number of a function. Uses the default if `number` is empty.
StatusCode setMaxFunctionNumber(Node& controller, std::optional<uint32_t> number);
void saveProfile(Node& controller);
void restoreFactoryProfile(Node& controller);

StatusCode setLinkConfig(Node& controller, std::optional<uint32_t> id);  // uses the factory setting if `id` is empty
StatusCode setPersonality(Node& controller, const std::string& name);

}  // namespace service
