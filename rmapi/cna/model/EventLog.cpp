#include "rmapi/cna/model/EventLog.h"

#include <utility>

#include "rmapi/cna/mal/MalController.h"

RM_STATUS EventLog::RefreshEventLogs()
{
    // A refresh replaces the old entries by those that the adapter has now. Reading entries from the adapter is not
    // supported, so only remove the old entries.
    RemoveAndReturnEntries();
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS EventLog::ClearEventLogs()
{
    const RM_STATUS status = MAL_ClearEventLog(m_AdapterTag);
    RemoveAndReturnEntries();  // also removes the entries of this object
    return status;
}

uint32_t EventLog::GetSize() const
{
    std::lock_guard lock(m_Lock);
    return uint32_t(m_Entries.size());
}

std::vector<EventLog_Entry> EventLog::RemoveAndReturnEntries()
{
    std::lock_guard lock(m_Lock);
    return std::exchange(m_Entries, {});
}
