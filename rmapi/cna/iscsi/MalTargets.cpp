#include "rmapi/cna/iscsi/MalTargets.h"

#include <algorithm>

#include "rmapi/cna/mal/MalActions.h"

static MalNode findTargetDiscoveryNode(int32_t initiator)
{
    return MalNode(initiator) / "Discovery";
}

// Like readIpAddress(), but the text of an IPv6 address always has all eight groups. The text of the service can omit
// groups of zeros.
static RM_STATUS readPortalAddress(const MalNode& portal, const char* property, MAL_IpAddress& address, uint8_t& flags)
{
    if (const RM_STATUS failed = readIpAddress(portal, property, address, flags))
        return failed;
    if (flags & MAL_IPV6)
        Ipv6AddressToString(address.v6.bytes, address.v6.text);
    return RM_STATUS_OK;
}

// ---- Discovery portals

RM_STATUS MAL_GetGroup_SendTargetPortal(int32_t tag, MAL_SendTargetPortal* entry)
{
    const MalNode portal(tag);
    if (const RM_STATUS failed = readProperties(portal, {{MAL_INTEGERS, {MEMBERS(entry, PortNumber)}}}))
        return failed;
    if (const RM_STATUS failed = readPortalAddress(portal, "IpAddress", entry->address, entry->flags))
        return failed;
    return readProperties(portal, {{MAL_MACS, {MEMBERS(entry, PortMacAddress)}}});
}

RM_STATUS MAL_GetSendTargetPortals(int32_t initiator, uint32_t* count, MAL_SendTargetPortal* portals)
{
    constexpr uint32_t MIN_CAPACITY = 64;  // a smaller buffer is refused, even if the initiator has fewer portals
    if (*count < MIN_CAPACITY)
        return RM_STATUS_ERROR_SMALL_BUFFER;
    std::vector<int32_t> tags;
    if (const RM_STATUS failed = findTargetDiscoveryNode(initiator).listChildTags(
            "SendTargetPortal", tags, std::min(*count, MAL_MAX_SEND_TARGET_PORTALS)))
        return failed;
    *count = uint32_t(tags.size());
    for (const int32_t tag : tags) {
        if (const RM_STATUS failed = MAL_GetGroup_SendTargetPortal(tag, portals))
            return failed;
        ++portals;
    }
    return RM_STATUS_OK;
}

RM_STATUS MAL_GetSendTargetPortalProperties(int32_t portal, MAL_SendTargetPortalProperties* properties)
{
    if (const RM_STATUS failed = readAuthentication(portal, "SendTargetPortal", properties->auth))
        return failed;
    return MAL_GetGroup_LoginOptions(portal, "SendTargetPortal", &properties->login);
}

RM_STATUS MAL_AddSendTargetPortal(int32_t initiator, const MAL_PortalRequest* request)
{
    constexpr int32_t PORTAL_EXISTS = 22;  // recorded by the service if the initiator already has this portal
    // If the address or the TCP port is missing, require() makes run() fail without a call to the service.
    return MalAction(findTargetDiscoveryNode(initiator), "AddSendTargetPortal")
        .require(isAddressGiven(request->address, request->flags) && request->PortNumber != MAL_NOT_GIVEN)
        .run({formatIpAddress(request->address, request->flags), request->PortNumber},
             {.codes = {{PORTAL_EXISTS, RM_STATUS_ERROR_DUPLICATE}}});
}

RM_STATUS MAL_DelSendTargetPortal(int32_t initiator, int32_t portal)
{
    return MalAction(findTargetDiscoveryNode(initiator), "DeleteSendTargetPortal")
        .runForChildNode("SendTargetPortal", portal);
}

RM_STATUS MAL_DiscoverTargets(int32_t node)
{
    return MalAction(MalNode(node), "DiscoverTargets").run();
}

RM_STATUS MAL_RefreshTargets(int32_t initiator)
{
    return MalAction(findTargetDiscoveryNode(initiator), "RefreshAvailableTargets").run();
}

// ---- Targets

RM_STATUS MAL_GetGroup_Target(int32_t target, MAL_TargetProperties* properties)
{
    properties->TargetAlias[0] = '\0';  // an old alias must not remain if the read fails
    return readProperties(MalNode(target), {{MAL_TEXTS, {MEMBERS(properties, TargetAlias)}, MAL_IGNORE_FAILURE},
                                            {MAL_TEXTS, {MEMBERS(properties, TargetISCSIName)}},
                                            {MAL_INTEGERS, {MEMBERS(properties, ETO)}}});
}

RM_STATUS MAL_GetGroup_TargetPortal(int32_t tag, MAL_TargetPortal* entry)
{
    const MalNode portal(tag);
    if (const RM_STATUS failed =
            readProperties(portal, {{MAL_INTEGERS, {MEMBERS(entry, TargetPortNumber, PortalGroupTag)}}}))
        return failed;
    return readPortalAddress(portal, "TargetIPAddress", entry->address, entry->flags);
}

RM_STATUS MAL_GetTargetProperties(int32_t target, MAL_TargetProperties* properties)
{
    if (const RM_STATUS failed = MAL_GetGroup_Target(target, properties))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_LoginOptions(target, "Target", &properties->login))
        return failed;
    if (const RM_STATUS failed = readAuthentication(target, "Target", properties->auth))
        return failed;
    std::vector<int32_t> portals;
    RM_STATUS status = MalNode(target).listChildTags("TargetPortal", portals, MAL_MAX_TARGET_PORTALS);
    for (size_t i = 0; status == RM_STATUS_OK && i < portals.size(); ++i)
        status = MAL_GetGroup_TargetPortal(portals[i], &properties->portals[i]);
    return status;
}

RM_STATUS MAL_SetTargetProperties(int32_t target, const int32_t* eto)
{
    return MalNode(target).set("ETO", std::to_string(*eto));
}

RM_STATUS MAL_AddTarget(int32_t initiator, MAL_AddTargetRequest* request)
{
    constexpr int32_t TARGET_EXISTS = 21;  // recorded by the service if the initiator already has this target
    const bool isComplete =
        request->name[0] && isAddressGiven(request->address, request->flags) && request->PortNumber != 0;
    const char* option = request->option ? "True" : "False";  // the meaning of this option is not known
    int32_t newTag = 0;
    const RM_STATUS status =
        MalAction(MalNode(initiator), "AddTarget")
            .require(isComplete, RM_STATUS_ERROR_PARAM_VALUE)
            .run({copyFieldText(request->name), formatIpAddress(request->address, request->flags), request->PortNumber,
                  option},
                 {.codes = {{TARGET_EXISTS, RM_STATUS_ERROR_DUPLICATE}}, .keepServiceStatus = true}, &newTag);
    request->tag = std::max(newTag, 0);
    // If the target already exists, the service can also report success. But then it returns no tag.
    if (status == RM_STATUS_OK && newTag <= 0 && readMalLastStatus().hasCode(TARGET_EXISTS))
        return RM_STATUS_ERROR_DUPLICATE;
    return status;
}

RM_STATUS MAL_DelTarget(int32_t initiator, int32_t target)
{
    const MalAction remove(MalNode(initiator), "DeleteTarget");
    int32_t instance = 0, code = MAL_NO_CODE;
    if (const RM_STATUS failed =
            remove.status() ? remove.status() : MAL_TagToInstance(initiator, "Target", target, &instance))
        return failed;
    if (const RM_STATUS failed = remove.runAndReadStatusCode({instance}, code))
        return failed;
    // The caller receives the service's own code in place of an RM_STATUS (see MalTargets.h). The code is 0 if the
    // target has been deleted. MAL_NO_CODE means that the service's code cannot be read.
    return RM_STATUS(code);
}

RM_STATUS MAL_AddTargetPortalToTarget(int32_t target, const MAL_TargetPortal* portal)
{
    constexpr int32_t PORTAL_EXISTS = 214;  // recorded by the service if the target already has this portal
    return MalAction(MalNode(target), "AddTargetPortal")
        .require(portal->TargetPortNumber != 0, RM_STATUS_ERROR_PARAM_VALUE)
        .run({formatIpAddress(portal->address, portal->flags), portal->TargetPortNumber},
             {.codes = {{PORTAL_EXISTS, RM_STATUS_ERROR_DUPLICATE}}});
}

// ---- LUNs

RM_STATUS MAL_GetGroup_LUN(int32_t lun, MAL_LunProperties* properties)
{
    // Each member receives the property that has the same name.
    return readProperties(
        MalNode(lun),
        {{MAL_TEXTS,
          {MEMBERS(properties, DeviceModelNumber, DeviceVendorName, LUNNumber, LUNSerialNumber, LUNSize, BlockSize)}},
         {MAL_HEX, {MEMBERS(properties, LUNType)}}});
}

RM_STATUS MAL_GetLunProperties(int32_t lun, MAL_LunProperties* properties)
{
    return MAL_GetGroup_LUN(lun, properties);
}

RM_STATUS MAL_RescanLuns(int32_t node)
{
    return MalAction(MalNode(node), "RescanLUNs").run();
}
