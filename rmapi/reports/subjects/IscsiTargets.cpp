#include "rmapi/reports/subjects/IscsiTargets.h"

#include "rmapi/reports/records/HostCalls.h"

namespace report {

// Adds the portals of an iSCSI target to its record.
void GetTargetPortals(const HBA_NAME& hba, Record& target, const char* name, _HOSTINFO& host)
{
    for (const auto& portal :
         ListReply<_RM_ISCSI_TARGET_PORTAL_LIST>(ONE_ENTRY_AT_FIRST, host, RM_iSCSI_GetTargetPortals, hba, name))
        target.add(List::portals).fillFrom(iSCSI_PORTAL, portal);
}

// Adds the sessions with an iSCSI target to its record.
void GetTargetSessions(const HBA_NAME& hba, Record& target, const char* name, _HOSTINFO& host)
{
    for (const auto& id :
         ListReply<_RM_ISCSI_SESSION_LIST>(ONE_ENTRY_AT_FIRST, host, RM_iSCSI_GetSessions, hba, name)) {
        Record& session = target.add(List::sessions);
        if (const auto info = readRecord<_RM_ISCSI_SESSION_INFO>(host, RM_iSCSI_GetSessionInfo, hba, name, &id))
            session.fillFrom(iSCSI_SESSION, *info);
        else
            session.set(iSCSI_SESSION, NA);
    }
}

// Adds the LUNs of an iSCSI target to its record.
void GetLunList(const HBA_NAME& hba, Record& target, const char* name, _HOSTINFO& host)
try {
    const ListReply<_RM_ISCSI_LUN_LIST> luns(ONE_ENTRY_AT_FIRST, host, RM_iSCSI_GetLuns, hba, name);
    // The log lines contain another name for this function, because the texts in the log must not change.
    if (luns.status() != RM_STATUS_OK)
        reportTrace("GetiSCSILuns: RM_iSCSI_GetLuns() Failed, status = %d for host " SHORT_HOST_NAME,
                    int(luns.status()), host.hostName.c_str());
    for (const RM_IscsiLun& entry : luns) {
        Record& lun = target.add(List::luns);
        lun.set(iSCSI_LUN, NA);  // replaced below if the LUN can be read
        if (const auto properties =
                readRecord<_RM_ISCSI_LUN_PROPERTIES>(host, RM_iSCSI_GetLunProperties, hba, name, entry.lun)) {
            lun.set({iSCSI_LUN, "LunNumber"}, std::to_string(int32_t(entry.lun)));
            lun.fillFrom(iSCSI_LUN, *properties);
        }
    }
} catch (const std::bad_alloc&) {
    reportTrace("GetiSCSILuns: Unable to allocate buffer for host " SHORT_HOST_NAME, host.hostName.c_str());
    throw;
}

// Adds the iSCSI targets of a logical HBA to its record, with their portals, sessions and LUNs.
void HBA_INFOGetiScsiTargets(iSCSI_LOGICAL_HBA& hba, _HOSTINFO& host)
{
    constexpr uint8_t REFRESH = 1;  // search for targets again
    // This log line contains another name for the function, because the texts in the log must not change.
    reportTrace("HBA_INFOGetTargets(): for host " SHORT_HOST_NAME, host.hostName.c_str());
    for (const auto& entry :
         ListReply<_RM_ISCSI_TARGET_LIST>(ONE_ENTRY_AT_FIRST, host, RM_iSCSI_GetTargets, hba.name, REFRESH)) {
        Record& target = hba.add(List::targets);
        target.fillFrom(iSCSI_TARGS, entry);
        const std::string name = target.get(iscsiTarget);
        GetTargetPortals(hba.name, target, name.c_str(), host);
        GetTargetSessions(hba.name, target, name.c_str(), host);
        GetLunList(hba.name, target, name.c_str(), host);
    }
}

}  // namespace report
