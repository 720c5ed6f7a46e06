#include "rmapi/cna/iscsi/Iscsi.h"

#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/iscsi/IscsiLookups.h"
#include "rmapi/cna/iscsi/MalTargets.h"
#include "rmapi/cna/mal/MalVpd.h"

static RM_STATUS findInitiatorTag(HBA_NAME function, int32_t& tag)
{
    uint32_t controller = 0, physical = 0, initiator = 0, index = 0;  // only `initiator` is needed
    const RM_STATUS status = iSCSI_GetTags(function, &controller, &physical, &initiator, &index);
    tag = int32_t(initiator);
    return status;
}

RM_STATUS CRM_iSCSI_GetQoS(HBA_NAME function, CRM_iSCSI_QoS* qos)
{
    constexpr char CALL[] = "CRM_iSCSI_GetQoS()";
    int32_t initiator = 0;
    if (const RM_STATUS failed = findInitiatorTag(function, initiator))
        return failed;
    MAL_IscsiLogicalProperties properties{};
    if (const RM_STATUS failed = MAL_GetiSCSILogicalProperties(initiator, &properties)) {
        iSCSI_WriteDebugLog("%s: MAL_GetiSCSILogicalProperties returned error 0x%08lx.", CALL, long(failed));
        return failed;
    }
    // The record has only 16 bits for each limit, so the higher bits of a limit are lost.
    const MAL_QosGroup& limits = properties.qos;
    *qos = {.valid = 1,
            .kind = 2,  // the meaning is unknown
            .MinBitsPerSecond = uint16_t(limits.MinBitsPerSecond),
            .MaxBitsPerSecond = uint16_t(limits.MaxBitsPerSecond),
            .MaxBytesPerSecond = uint16_t(limits.MaxBytesPerSecond),
            .MaxIosPerSecond = uint16_t(limits.MaxIosPerSecond)};
    // The log does not contain the two limits in bits per second.
    iSCSI_WriteDebugLog("%s: Current QoS Information\n", CALL);
    iSCSI_WriteDebugLog("  MaxBytesPerSecond  = %d\n", qos->MaxBytesPerSecond);
    iSCSI_WriteDebugLog("  MaxIOsPerSecond    = %d\n", qos->MaxIosPerSecond);
    return RM_STATUS_OK;
}

RM_STATUS CRM_NIC_iSCSI_GetVPD(HBA_NAME function, uint8_t* data, uint32_t* length)
{
    if (!data || !length)
        return RM_STATUS_ERROR_INVALID_ARG;
    memset(data, 0, *length);
    uint32_t controller = 0, physical = 0, logical = 0, index = 0;
    if (const RM_STATUS failed = RizGetCNATags(function, &controller, &physical, &logical, &index)) {
        iSCSI_WriteDebugLog(
            "Could not get DIZA entity tag.\nRizGetCNATags returned error 0x%08lx.\n"
            "Returning RM_STATUS_ERROR_ILLEGAL_MAC.",
            long(failed));
        return RM_STATUS_ERROR_ILLEGAL_MAC;  // callers identify a NIC or iSCSI function by its MAC address
    }
    return MAL_GetVPD(int32_t(physical), data, length);
}

RM_STATUS CRM_iSCSI_SetBootSession(HBA_NAME function, const char* name, const _RM_ISCSI_SESSION_ID* id, uint32_t boot)
{
    int32_t initiator = 0, target = 0, session = 0;
    if (const RM_STATUS failed = findInitiatorTag(function, initiator))
        return failed;
    if (const RM_STATUS failed = iSCSI_getTargetTag(initiator, name, &target))
        return failed;
    if (const RM_STATUS failed = iSCSI_getSessionTag(target, id, &session))
        return failed;
    MAL_SessionProperties properties{};
    if (const RM_STATUS failed = MAL_GetSessionProperties(session, &properties))
        return failed;
    const bool canBeBootSession = !equalsAnyIgnoringCase(properties.iSCSIBoot, {"N/A"});
    if (!canBeBootSession)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    return MAL_SetSession_iSCSIBoot(session, int32_t(boot));
}
