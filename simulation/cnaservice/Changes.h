// How converged adapters change, whoever asks: the actions of their service, or the agent of their host.
//
// A change that is refused changes nothing and gives the service's last-status code. Addresses are taken in any of
// their text forms and kept in the shortest. What has no rule is changed on the node itself: properties are set,
// entries of tables removed.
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
    AUTHENTICATION_FAILED = 25,  // the target wants another method
    WRONG_CHAP_SECRET = 26,      // or name
    NO_DHCP_ADDRESS = 33,        // DHCP is on all the same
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

// Works out what a description leaves out: operational values, and the sessions of targets with ".LoginAtStart".
void startAdapters(Node& root);
// What is configured becomes active: channel modes, profiles, link configurations, personalities. The functions of the
// adapters stay the ones of the description.
void reboot(Node& root);

// ---- iSCSI. The initiator is a "LogicalHBA". A target is served by the ".Storage" of its name, which may ask for CHAP
// and has its LUNs; one that is not described takes anybody.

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
void discoverTargets(Node& initiator);  // adds those behind its send-target portals

Node* findTarget(const Node& initiator, std::string_view name);
StatusCode addTarget(Node& initiator, const std::string& name,
                     const Portal& portal);  // with the initiator's login options
StatusCode addTargetPortal(Node& target, const Portal& portal);
StatusCode removeTarget(Node& target);  // with its sessions

StatusCode login(Node& target, const std::optional<Portal>& portal = {});  // without one through its first portal
StatusCode logout(Node& session);
StatusCode configureChap(Node& authentication, const Chap& chap);  // "None" forgets names and secrets

// ---- The network of an iSCSI function. tcpIp is its "Network/TCPIPConfiguration", isns the initiator's "iSNS".

std::string normalizeAddress(const std::string& address);  // empty for what is none
StatusCode configureAddress(Node& tcpIp, const std::string& address, const std::string& mask);
StatusCode setGateway(Node& tcpIp, const std::string& gateway);  // 0.0.0.0: none
StatusCode setDhcp(Node& tcpIp, bool enabled);                   // the lease is ".Dhcp"
StatusCode configureVlan(Node& tcpIp, uint32_t id, uint32_t priority);
void disableVlan(Node& tcpIp);
bool answersPing(const Node& tcpIp, const std::string& address);  // gateways, neighbours and storage systems do
StatusCode addArpEntry(Node& tcpIp, const std::string& address, const std::string& mac);
StatusCode addRoute(Node& tcpIp, const std::string& destination, const std::string& mask, const std::string& gateway);
Node* findIsnsServer(const Node& isns, const Portal& server);
StatusCode addIsnsServer(Node& isns, const Portal& server);
StatusCode discoverIsnsServers(Node& isns);  // that of the lease

// ---- DCB of a "PortDiscoveryAndConfiguration". Each of these ends with negotiate().

struct PriorityGroups {
    std::array<uint32_t, 8> priorities, bandwidths;
    uint32_t unlimited;  // the priorities of group 15
};

// Operational values follow the configured ones; where the port is willing, those of its ".LinkPartner". To be called
// after a property below "DCBX" was set.
void negotiateDcb(Node& port);
PriorityGroups priorityGroupsOf(const Node& setting);  // the administrator's or the operational one
StatusCode configurePriorityGroups(Node& port, const PriorityGroups& groups);  // no priority twice, at most 100 percent
StatusCode addApplication(Node& port, uint32_t selector, uint32_t protocol, uint32_t priorities);
StatusCode removeApplication(Node& port, uint32_t index);  // those behind it move up

// ---- Ports and their channels

struct Bandwidth {
    uint32_t minimum, maximum;  // percent
};

// mode: "Default", "Auto-Negotiate" or "Force"; an empty speed is none.
StatusCode setPortSpeed(Node& port, const std::string& speed, const std::string& mode,
                        std::optional<uint32_t> cableLength);
StatusCode configureChannelMode(Node& controller, const std::string& mode);  // "N/A": off
// The minimums of a port give at most 100. The second sets those of its first channels at once.
StatusCode configureBandwidth(Node& channel, Bandwidth bandwidth);
StatusCode configureBandwidths(Node& port, std::span<const Bandwidth> bandwidths);

void testCable(Node& phy);  // a "BaseT10G" then shows what its ".Cable" is like
// Of a NIC's "NetworkBootConfiguration". Without a method the present one stays.
StatusCode setNetworkBoot(Node& boot, bool enabled, const std::optional<std::string>& method);

// ---- What the firmware logs: the "ExtFATData" of a "Bandcore"

inline constexpr const char* LOG_DESTINATIONS[] = {"UART", "RAM", "NVRAM", "TFTP"};

void setLogLevel(Node& logging, const char* destination, const std::string& level);  // of all modules that have it
void restoreLogging(Node& logging);

// ---- Profiles of a "Bandcore". They change the "ConfiguredProfile", and "RebootRequired" tells whether it differs.

StatusCode setProfileId(Node& controller, uint32_t id);  // and deals the profile's protocols out to the ports
// For each port its functions' protocols, with "," between them; an empty one stays.
StatusCode setPortProtocols(Node& controller, std::span<const std::string> ports);
StatusCode setProtocol(Node& function, const std::string& protocol);  // in any case; "ROCE" is "NIC+RoCE"
StatusCode setChannelMode(Node& profilePort, const std::string& mode);
StatusCode setMaxFunctionNumber(Node& controller, std::optional<uint32_t> number);  // none: the default
void saveProfile(Node& controller);
void restoreFactoryProfile(Node& controller);

StatusCode setLinkConfig(Node& controller, std::optional<uint32_t> id);  // none: that of the factory
StatusCode setPersonality(Node& controller, const std::string& name);

}  // namespace service
