#include "rmapi/cna/iscsi/MalInitiator.h"

// ---- The physical function

// Sets `value` to -1 if the text of the property is "N/A". This is necessary because readProperties() stores 0 or
// 0x0FFFFFFF for this text.
static RM_STATUS setToMinusOneIfNotAvailable(const MalNode& physical, const char* property, int32_t& value)
{
    std::string text;
    const RM_STATUS status = physical.get(property, text);
    if (equalsAnyIgnoringCase(text, {"N/A"}))
        value = -1;
    return status;
}

RM_STATUS MAL_GetGroup_iSCSIPhysicalHBA(int32_t tag, MAL_IscsiPhysicalProperties* properties)
{
    const MalNode physical(tag);
    if (const RM_STATUS failed = readProperties(
            physical, {{MAL_FLAGS, {MEMBERS(properties, iSCSIBIOSEnable)}},
                       {MAL_INTEGERS, {MEMBERS(properties, DefaultETO, LDTO, MaxCDBLength, PortNumber)}}}))
        return failed;
    if (const RM_STATUS failed = setToMinusOneIfNotAvailable(physical, "DefaultETO", properties->DefaultETO))
        return failed;
    return setToMinusOneIfNotAvailable(physical, "LDTO", properties->LDTO);
}

RM_STATUS MAL_GetiSCSIPhysicalProperties(int32_t physical, MAL_IscsiPhysicalProperties* properties)
{
    if (const RM_STATUS failed = MAL_GetGroup_iSCSIPhysicalHBA(physical, properties))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_Driver(physical, &properties->driver))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_PCI(physical, &properties->pci))
        return failed;
    // Not every function has a vNIC. Without one, `vNICEnabled` is MAL_DISABLED, and the call succeeds.
    properties->vnic.vNICEnabled = MAL_DISABLED;
    if (const MalNode nic = MalNode(physical) / "Network" / "NICConfiguration"; !nic.status())
        MAL_GetGroup_vNIC(nic.tag(), &properties->vnic);
    return MAL_Dump_PciConfigRegion(physical, "DumpiSCSIPCIConfigRegion", properties->pciConfig);
}

// Enables or disables the iSCSI boot BIOS of a physical iSCSI function. In spite of its name, this call changes no
// other property.
RM_STATUS MAL_SetiSCSIPhysicalProperties(int32_t physical, const int32_t* enableBios)
{
    // With MAL_ALWAYS_WRITE, only 0 and 1 are valid. There is no value that means "do not change the flag".
    return writeFlagProperties(MalNode(physical), MAL_YES_NO, {{"iSCSIBIOSEnable", *enableBios}}, MAL_ALWAYS_WRITE);
}

// ---- The initiator

RM_STATUS MAL_GetGroup_InitiatorDefaultLoginOptions(int32_t initiator, MAL_DefaultLoginOptions* options)
{
    return readProperties(MalNode(initiator) / "InitiatorDefaultLoginOptions",
                          {{MAL_INTEGERS,
                            {MEMBERS(options, DataPDUInOrder, DataSequenceInOrder, DefaultTime2Retain, DefaultTime2Wait,
                                     ErrorRecoveryLevel, FirstBurstLength, MaxBurstLength, MaxConnections,
                                     MaxOutstandingR2T, MaxRecvDataSegmentLength)}}});
}

RM_STATUS MAL_GetGroup_InitiatoriSCSIName(int32_t initiator, MAL_InitiatorName* name)
{
    // Each member receives the property that has the same name.
    return readProperties(MalNode(initiator) / "InitiatoriSCSIName",
                          {{MAL_TEXTS, {MEMBERS(name, InitiatorAlias, InitiatoriSCSIName)}}});
}

RM_STATUS MAL_GetGroup_iSCSIQoS(int32_t initiator, MAL_QosGroup* qos)
{
    return readProperties(
        MalNode(initiator) / "iSCSIQoS",
        {{MAL_INTEGERS, {MEMBERS(qos, MinBitsPerSecond, MaxBitsPerSecond, MaxBytesPerSecond, MaxIosPerSecond)}}});
}

RM_STATUS MAL_GetGroup_iSCSIStatistics(int32_t function, MAL_IscsiStatistics* properties)
{
    return readProperties(MalNode(function) / "iSCSIStatistics",
                          {{MAL_TEXTS,
                            {MEMBERS(properties, LastFailureType, LastSessionFailureType, LastSessionRmtNodeName,
                                     LastTgtFailureAddr, LastTgtFailureName)}},
                           {MAL_INTEGERS,
                            {MEMBERS(properties, LastFailureTime, LoginAcceptRsps, LoginAuthFailRsps, LoginAuthFails,
                                     LoginFailures, LoginNegoFails, LoginOtherFailRsps, LoginRedirectRsps,
                                     LogoutNormals, LogoutOthers, NodeCount, NodeRoles, PortalCount, PortalProtocol,
                                     PortalRole, PortalTag, PortRowStatus, SessionConnectionTimeout, SessionCount,
                                     SessionDigestErrors, SessionFailureCount, SessionFormatErrors)}}});
}

RM_STATUS MAL_GetiSCSIStatistics(int32_t function, MAL_IscsiStatistics* statistics)
{
    return MAL_GetGroup_iSCSIStatistics(function, statistics);
}

RM_STATUS MAL_GetiSCSILogicalProperties(int32_t initiator, MAL_IscsiLogicalProperties* properties)
{
    if (const RM_STATUS failed = readProperties(MalNode(initiator), {{MAL_FLAGS, {MEMBERS(properties, Enabled)}}}))
        return failed;
    if (const RM_STATUS failed = readAuthentication(initiator, "Initiator", properties->auth))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_InitiatorDefaultLoginOptions(initiator, &properties->defaults))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_InitiatoriSCSIName(initiator, &properties->name))
        return failed;
    if (MAL_GetGroup_iSCSIQoS(initiator, &properties->qos) != RM_STATUS_OK)
        properties->qos = {};  // succeed even if the limits of the bandwidth cannot be read
    if (const RM_STATUS failed = MAL_GetGroup_LoginOptions(initiator, "Initiator", &properties->login))
        return failed;
    return MAL_GetGroup_LoginOptions(initiator, "InitiatorDefault", &properties->defaults.login);
}

RM_STATUS MAL_SetiSCSILogicalProperties(int32_t initiator, const MAL_InitiatorName* name)
{
    const MalNode node = MalNode(initiator) / "InitiatoriSCSIName";
    // An empty alias deletes the present alias. An empty name keeps the present name.
    const RM_STATUS status = node.set("InitiatorAlias", copyFieldText(name->InitiatorAlias));
    if (status || !name->InitiatoriSCSIName[0])
        return status;
    return node.set("InitiatoriSCSIName", copyFieldText(name->InitiatoriSCSIName));
}
