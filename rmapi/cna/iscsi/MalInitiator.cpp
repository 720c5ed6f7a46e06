#include "rmapi/cna/iscsi/MalInitiator.h"

// ---- The physical function

// The integer reader has its own numbers for "N/A".
static RM_STATUS markIfMissing(const MalNode& physical, const char* property, int32_t& value)
{
    std::string text;
    const RM_STATUS status = physical.get(property, text);
    if (malIsOneOf(text, {"N/A"}))
        value = -1;
    return status;
}

RM_STATUS MAL_GetGroup_iSCSIPhysicalHBA(int32_t tag, MAL_IscsiPhysicalProperties* all)
{
    const MalNode physical(tag);
    if (const RM_STATUS failed =
            readGroup(physical, {{MAL_FLAGS, {ROWS(all, iSCSIBIOSEnable)}},
                                 {MAL_INTEGERS, {ROWS(all, DefaultETO, LDTO, MaxCDBLength, PortNumber)}}}))
        return failed;
    if (const RM_STATUS failed = markIfMissing(physical, "DefaultETO", all->DefaultETO))
        return failed;
    return markIfMissing(physical, "LDTO", all->LDTO);
}

RM_STATUS MAL_GetiSCSIPhysicalProperties(int32_t physical, MAL_IscsiPhysicalProperties* all)
{
    if (const RM_STATUS failed = MAL_GetGroup_iSCSIPhysicalHBA(physical, all))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_Driver(physical, &all->driver))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_PCI(physical, &all->pci))
        return failed;
    all->vnic.vNICEnabled = MAL_DISABLED;
    if (const MalNode nic = MalNode(physical) / "Network" / "NICConfiguration"; !nic.status())
        MAL_GetGroup_vNIC(nic.tag(), &all->vnic);
    return MAL_Dump_PciConfigRegion(physical, "DumpiSCSIPCIConfigRegion", all->pciConfig);
}

RM_STATUS MAL_SetiSCSIPhysicalProperties(int32_t physical, const int32_t* enableBios)
{
    return writeFlags(MalNode(physical), MAL_YES_NO, {{"iSCSIBIOSEnable", *enableBios}}, std::nullopt);
}

// ---- The initiator

RM_STATUS MAL_GetGroup_InitiatorDefaultLoginOptions(int32_t initiator, MAL_DefaultLoginOptions* options)
{
    return readGroup(
        MalNode(initiator) / "InitiatorDefaultLoginOptions",
        {{MAL_INTEGERS,
          {ROWS(options, DataPDUInOrder, DataSequenceInOrder, DefaultTime2Retain, DefaultTime2Wait, ErrorRecoveryLevel,
                FirstBurstLength, MaxBurstLength, MaxConnections, MaxOutstandingR2T, MaxRecvDataSegmentLength)}}});
}

RM_STATUS MAL_GetGroup_InitiatoriSCSIName(int32_t initiator, MAL_InitiatorName* name)
{
    return readGroup(MalNode(initiator) / "InitiatoriSCSIName",
                     {{MAL_TEXTS, {ROWS(name, InitiatorAlias, InitiatoriSCSIName)}}});
}

RM_STATUS MAL_GetGroup_iSCSIQoS(int32_t initiator, MAL_QosGroup* qos)
{
    return readGroup(
        MalNode(initiator) / "iSCSIQoS",
        {{MAL_INTEGERS, {ROWS(qos, MinBitsPerSecond, MaxBitsPerSecond, MaxBytesPerSecond, MaxIosPerSecond)}}});
}

RM_STATUS MAL_GetGroup_iSCSIStatistics(int32_t function, MAL_IscsiStatistics* all)
{
    return readGroup(
        MalNode(function) / "iSCSIStatistics",
        {{MAL_TEXTS,
          {ROWS(all, LastFailureType, LastSessionFailureType, LastSessionRmtNodeName, LastTgtFailureAddr,
                LastTgtFailureName)}},
         {MAL_INTEGERS,
          {ROWS(all, LastFailureTime, LoginAcceptRsps, LoginAuthFailRsps, LoginAuthFails, LoginFailures, LoginNegoFails,
                LoginOtherFailRsps, LoginRedirectRsps, LogoutNormals, LogoutOthers, NodeCount, NodeRoles, PortalCount,
                PortalProtocol, PortalRole, PortalTag, PortRowStatus, SessionConnectionTimeout, SessionCount,
                SessionDigestErrors, SessionFailureCount, SessionFormatErrors)}}});
}

RM_STATUS MAL_GetiSCSIStatistics(int32_t function, MAL_IscsiStatistics* statistics)
{
    return MAL_GetGroup_iSCSIStatistics(function, statistics);
}

RM_STATUS MAL_GetiSCSILogicalProperties(int32_t initiator, MAL_IscsiLogicalProperties* all)
{
    if (const RM_STATUS failed = readGroup(MalNode(initiator), {{MAL_FLAGS, {ROWS(all, Enabled)}}}))
        return failed;
    if (const RM_STATUS failed = readAuthentication(initiator, "Initiator", all->auth))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_InitiatorDefaultLoginOptions(initiator, &all->defaults))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_InitiatoriSCSIName(initiator, &all->name))
        return failed;
    if (MAL_GetGroup_iSCSIQoS(initiator, &all->qos) != RM_STATUS_OK)
        all->qos = {};
    if (const RM_STATUS failed = MAL_GetGroup_LoginOptions(initiator, "Initiator", &all->login))
        return failed;
    return MAL_GetGroup_LoginOptions(initiator, "InitiatorDefault", &all->defaults.login);
}

RM_STATUS MAL_SetiSCSILogicalProperties(int32_t initiator, const MAL_InitiatorName* name)
{
    const MalNode node = MalNode(initiator) / "InitiatoriSCSIName";
    const RM_STATUS status = node.set("InitiatorAlias", malFieldText(name->InitiatorAlias));
    if (status || !name->InitiatoriSCSIName[0])
        return status;
    return node.set("InitiatoriSCSIName", malFieldText(name->InitiatoriSCSIName));
}
