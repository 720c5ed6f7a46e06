#include "rmapi/reports/subjects/IscsiTargets.h"

#include "rmapi/reports/records/HostCalls.h"

namespace report {

void GetTargetPortals(const HBA_NAME& hba, Record& target, const char* name, _HOSTINFO& host)
{
    for (const auto& portal : ListReply<_RM_ISCSI_TARGET_PORTAL_LIST>(1, host, RM_iSCSI_GetTargetPortals, hba, name))
        target.add(List::portals).fillFrom(iSCSI_PORTAL, portal);
}

void GetTargetSessions(const HBA_NAME& hba, Record& target, const char* name, _HOSTINFO& host)
{
    for (const auto& id : ListReply<_RM_ISCSI_SESSION_LIST>(1, host, RM_iSCSI_GetSessions, hba, name)) {
        Record& session = target.add(List::sessions);
        if (const auto info = readRecord<_RM_ISCSI_SESSION_INFO>(host, RM_iSCSI_GetSessionInfo, hba, name, &id))
            session.fillFrom(iSCSI_SESSION, *info);
        else
            session.set(iSCSI_SESSION, NA);
    }
}

void GetLunList(const HBA_NAME& hba, Record& target, const char* name, _HOSTINFO& host)
try {
    const ListReply<_RM_ISCSI_LUN_LIST> luns(1, host, RM_iSCSI_GetLuns, hba, name);
    if (luns.status() != RM_STATUS_OK)
        reportTrace("GetiSCSILuns: RM_iSCSI_GetLuns() Failed, status = %d for host " SHORT_NAME_30, int(luns.status()),
                    host.hostName.c_str());
    for (const RM_IscsiLun& entry : luns) {
        Record& lun = target.add(List::luns);
        lun.set(iSCSI_LUN, NA);
        if (const auto properties =
                readRecord<_RM_ISCSI_LUN_PROPERTIES>(host, RM_iSCSI_GetLunProperties, hba, name, entry.lun)) {
            lun.set({iSCSI_LUN, "LunNumber"}, std::to_string(int32_t(entry.lun)));
            lun.fillFrom(iSCSI_LUN, *properties);
        }
    }
} catch (const std::bad_alloc&) {
    reportTrace("GetiSCSILuns: Unable to allocate buffer for host " SHORT_NAME_30, host.hostName.c_str());
    throw;
}

void HBA_INFOGetiScsiTargets(iSCSI_LOGICAL_HBA& hba, _HOSTINFO& host)
{
    constexpr uint8_t REFRESH = 1;
    // This log line contains another name for the function, because the texts in the log must not change.
    reportTrace("HBA_INFOGetTargets(): for host " SHORT_NAME_30, host.hostName.c_str());
    for (const auto& entry : ListReply<_RM_ISCSI_TARGET_LIST>(1, host, RM_iSCSI_GetTargets, hba.name, REFRESH)) {
        Record& target = hba.add(List::targets);
        target.fillFrom(iSCSI_TARGS, entry);
        const std::string name = target.get(iscsiTarget);
        GetTargetPortals(hba.name, target, name.c_str(), host);
        GetTargetSessions(hba.name, target, name.c_str(), host);
        GetLunList(hba.name, target, name.c_str(), host);
    }
}

}  // namespace report
