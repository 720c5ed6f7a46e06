// Changes the portals, targets and sessions of iSCSI initiators, and their name servers (iSNS).
#include <algorithm>

#include "simulation/cnaservice/Changes.h"

namespace service {

static constexpr uint32_t MAX_TCP_PORT = 65535;

static bool isValid(const Portal& portal)
{
    return !normalizeIpAddress(portal.address).empty() && portal.port != 0 && portal.port <= MAX_TCP_PORT;
}

namespace {
// Nodes of several types contain an address and a port. Each type has different names for these two properties.
struct PortalKind {
    const char *type, *address, *port;

    Portal read(const Node& node) const { return {node.text(address), uint32_t(node.number(port))}; }
    Node* find(const Node& parent, const Portal& portal) const
    {
        const std::string normalized = normalizeIpAddress(portal.address);
        for (Node* node : parent.childrenOfType(type))
            if (node->text(address) == normalized && node->number(port) == portal.port)
                return node;
        return nullptr;
    }
    Node& add(Node& parent, const Portal& portal) const
    {
        Node& node = parent.add(type);
        node.set(address, normalizeIpAddress(portal.address));
        node.setNumber(port, portal.port);
        return node;
    }
};

constexpr PortalKind SEND_TARGET_PORTAL{"SendTargetPortal", "IpAddress", "PortNumber"};
constexpr PortalKind TARGET_PORTAL{"TargetPortal", "TargetIPAddress", "TargetPortNumber"};
constexpr PortalKind ISNS_SERVER{"iSNSServer", "IPAddress", "PortNumber"};
}  // namespace

// Returns the node of the storage system to which the target belongs. If the tree has no such node, returns the default
// values of a storage system: the kind "storage" in simulation/scenarios/converged_kinds.tree.
static const Node& getStorageSystem(const Node& target)
{
    const Node* storage =
        target.tree().root().findChildWithProperty(".Storage", "TargetISCSIName", target.text("TargetISCSIName"));
    return storage ? *storage : target.tree().kinds().at("storage");
}

static void addToCounter(const Node& target, const std::string& counter, int difference = 1)
{
    Node& statistics = target.ancestor("iSCSIPhysicalHBA").at("iSCSIStatistics");
    statistics.setNumber(counter, statistics.number(counter) + uint64_t(difference));
}

// ---- Name servers

Node* findIsnsServer(const Node& isns, const Portal& server)
{
    return ISNS_SERVER.find(isns, server);
}

StatusCode addIsnsServer(Node& isns, const Portal& server)
{
    if (!isValid(server))
        return INVALID_VALUE;
    if (findIsnsServer(isns, server))
        return ENTRY_EXISTS;
    ISNS_SERVER.add(isns, server);
    return DONE;
}

StatusCode discoverIsnsServers(Node& isns)
{
    const Node* server = isns.ancestor("iSCSIPhysicalHBA").find("Network/TCPIPConfiguration/.Dhcp/iSNSServer");
    if (!server)
        return FAILED;
    addIsnsServer(isns, ISNS_SERVER.read(*server));
    return DONE;
}

// ---- Portals and targets

Node* findSendTargetPortal(const Node& initiator, const Portal& portal)
{
    return SEND_TARGET_PORTAL.find(initiator.at("Discovery"), portal);
}

StatusCode addSendTargetPortal(Node& initiator, const Portal& portal)
{
    if (!isValid(portal))
        return INVALID_VALUE;
    if (findSendTargetPortal(initiator, portal))
        return PORTAL_EXISTS;
    Node& added = SEND_TARGET_PORTAL.add(initiator.at("Discovery"), portal);
    added.set("PortMacAddress", initiator.parent()->text("Network/NICConfiguration/MACAddress"));
    added.findOrCreateNode("SendTargetPortalLoginOptions")
        .copyPropertiesAndChildrenFrom(initiator.at("InitiatorLoginOptions"));
    return DONE;
}

void discoverTargets(Node& initiator)
{
    // The hidden nodes ".Storage" describe the storage systems in the network. A storage system reports its name to the
    // initiator if the initiator sends requests to one of its portals.
    for (const Node* storage : initiator.tree().root().childrenOfType(".Storage"))
        for (const Node* portal : storage->childrenOfType(TARGET_PORTAL.type))
            if (findSendTargetPortal(initiator, TARGET_PORTAL.read(*portal)))
                addTarget(initiator, storage->text("TargetISCSIName"), TARGET_PORTAL.read(*portal));
}

Node* findTarget(const Node& initiator, std::string_view name)
{
    return initiator.findChildWithProperty("Target", "TargetISCSIName", name);
}

StatusCode addTarget(Node& initiator, const std::string& name, const Portal& portal)
{
    if (name.empty() || !isValid(portal))
        return INVALID_VALUE;
    if (findTarget(initiator, name))
        return TARGET_EXISTS;
    Node& target = initiator.add("Target");
    target.set("TargetISCSIName", name);
    target.set("TargetAlias", getStorageSystem(target).text("TargetAlias"));
    target.set("ETO", initiator.parent()->text("DefaultETO"));
    target.findOrCreateNode("TargetLoginOptions").copyPropertiesAndChildrenFrom(initiator.at("InitiatorLoginOptions"));
    return addTargetPortal(target, portal);
}

StatusCode addTargetPortal(Node& target, const Portal& portal)
{
    if (!isValid(portal))
        return INVALID_VALUE;
    if (TARGET_PORTAL.find(target, portal))
        return ENTRY_EXISTS;
    constexpr uint64_t DEFAULT_GROUP = 1;
    const Node* storagePortal = TARGET_PORTAL.find(getStorageSystem(target), portal);
    const uint64_t group = storagePortal ? storagePortal->number("PortalGroupTag") : DEFAULT_GROUP;
    TARGET_PORTAL.add(target, portal).setNumber("PortalGroupTag", group);
    return DONE;
}

StatusCode removeTarget(Node& target)
{
    if (std::ranges::any_of(target.childrenOfType("Session"),
                            [](const Node* session) { return session->flag("iSCSIBoot"); }))
        return BOOT_SESSION;
    while (!target.childrenOfType("Session").empty())
        logout(*target.childrenOfType("Session").back());
    target.parent()->remove(target);
    return DONE;
}

// ---- Authentication

static bool isAllowedSecret(const std::string& secret)
{
    constexpr size_t MIN_LENGTH = 12, MAX_LENGTH = 16;
    return secret.empty() || (secret.size() >= MIN_LENGTH && secret.size() <= MAX_LENGTH);
}

StatusCode configureChap(Node& authentication, const Chap& chap)
{
    static constexpr std::string_view METHODS[] = {"None", "One-Way CHAP", "Mutual CHAP"};
    const auto* method =
        std::ranges::find_if(METHODS, [&](auto known) { return equalsIgnoringCase(known, chap.method); });
    const bool isNone = method == std::begin(METHODS);  // the first method is "None"
    const Chap newSettings = isNone ? Chap{} : chap;
    if (method == std::end(METHODS) || !isAllowedSecret(newSettings.initiatorSecret) ||
        !isAllowedSecret(newSettings.targetSecret))
        return INVALID_VALUE;
    authentication.set("AuthenticationMethod", *method);
    authentication.set("InitiatorCHAPName", newSettings.initiatorName);
    authentication.set("InitiatorSecret", newSettings.initiatorSecret);
    authentication.set("TargetCHAPName", newSettings.targetName);
    authentication.set("TargetSecret", newSettings.targetSecret);
    return DONE;
}

// Compares the authentication settings of the initiator with those that the storage system requires. One-way CHAP
// checks the name and the secret of the target. Mutual CHAP also checks those of the initiator.
static StatusCode checkAuthenticationSettings(const Node& initiatorOptions, const Node& targetOptions)
{
    const auto isSame = [&](const char* property) {
        return initiatorOptions.text(property) == targetOptions.text(property);
    };
    if (targetOptions.text("AuthenticationMethod") == "None")
        return DONE;
    if (!isSame("AuthenticationMethod"))
        return AUTHENTICATION_FAILED;
    if (!isSame("TargetCHAPName") || !isSame("TargetSecret"))
        return WRONG_CHAP_SECRET;
    const bool isMutual = targetOptions.text("AuthenticationMethod") == "Mutual CHAP";
    if (isMutual && (!isSame("InitiatorCHAPName") || !isSame("InitiatorSecret")))
        return WRONG_CHAP_SECRET;
    return DONE;
}

// ---- Sessions

static void fillConnection(Node& connection, const Node& target, const Portal& portal)
{
    const Node& tcpIp = target.ancestor("iSCSIPhysicalHBA").at("Network/TCPIPConfiguration");
    const Node& options = target.at("TargetLoginOptions");
    const bool isIpv6 = portal.address.find(':') != std::string::npos;
    connection.set("SourceIPAddress",
                   tcpIp.text(isIpv6 ? "IPv6Configuration/InitiatorRoutableAddress1" : "InitiatorIPAddress"));
    connection.set("DestinationIPAddress", portal.address);
    connection.setNumber("DestinationPortNumber", portal.port);
    // The target has not redirected the connection. For IPv4, the default value 0.0.0.0 already says this.
    if (isIpv6)
        connection.set("RedirectedDestinationIPAddress", "::");
    Node& negotiated = connection.at("ConnectionNegotiatedLoginOptions");
    negotiated.set("AuthenticationMethod", options.text("Authentication/AuthenticationMethod"));
    for (const char* digest : {"HeaderDigest", "DataDigest"})
        negotiated.set(digest, options.text(digest));
}

static void addSession(Node& target, const Portal& portal)
{
    constexpr uint32_t FIRST_HANDLE = 0x140, FIRST_SOURCE_PORT = 49152;
    Node& initiator = *target.parent();
    const uint64_t serial = initiator.number(".Logins") + 1;  // makes the ids of all sessions different
    initiator.setNumber(".Logins", serial);

    Node& session = target.add("Session");
    session.copyDefaultValuesOfKind("session");  // see simulation/scenarios/converged_kinds.tree
    session.setNumber("SessionTSIH", FIRST_HANDLE + serial);
    session.setHex("ISIDQualifier", serial);
    session.setHex("ISID", session.number("ISID") + serial);
    session.set("SessionInitiatorName", initiator.text("InitiatoriSCSIName/InitiatoriSCSIName"));
    session.set("iSCSISessionStatistics/SessionTargetAlias", target.text("TargetAlias"));
    for (const char* option : {"InitialR2T", "ImmediateData"})
        session.at("SessionNegotiatedLoginOptions").set(option, target.at("TargetLoginOptions").text(option));
    session.setNumber("Connection0/SourcePortNumber", FIRST_SOURCE_PORT + serial);
    fillConnection(session.at("Connection0"), target, portal);
}

StatusCode login(Node& target, const std::optional<Portal>& portal)
{
    const std::vector<Node*>& portals = target.childrenOfType(TARGET_PORTAL.type);
    const Node* sessionPortal = nullptr;
    if (portal)
        sessionPortal = TARGET_PORTAL.find(target, *portal);
    else if (!portals.empty())
        sessionPortal = portals.front();
    if (!sessionPortal)
        return INVALID_VALUE;
    const Node& storage = getStorageSystem(target);
    if (StatusCode status =
            checkAuthenticationSettings(target.at("TargetLoginOptions/Authentication"), storage.at("Authentication"))) {
        addToCounter(target, "LoginFailures");
        addToCounter(target, "LoginAuthFails");
        return status;
    }
    addSession(target, TARGET_PORTAL.read(*sessionPortal));
    for (const Node* lun : storage.childrenOfType("LUN"))
        target.findOrCreateNode(lun->name()).copyPropertiesAndChildrenFrom(*lun);
    addToCounter(target, "LoginAcceptRsps");
    addToCounter(target, "SessionCount");
    return DONE;
}

StatusCode logout(Node& session)
{
    if (session.flag("iSCSIBoot"))
        return BOOT_SESSION;
    Node& target = *session.parent();
    target.remove(session);
    // The initiator sees the LUNs of a target only while it has a session.
    if (target.childrenOfType("Session").empty())
        target.removeChildrenOfType("LUN");
    addToCounter(target, "LogoutNormals");
    addToCounter(target, "SessionCount", -1);
    return DONE;
}

}  // namespace service
