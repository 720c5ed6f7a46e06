// The event log of a converged adapter. On Linux, the log can be cleared, but its entries are never read from the
// adapter.
#pragma once

#include <mutex>
#include <vector>

#include "RmCna.h"

struct EventLog_Entry : RM_CNA_EVENT_ENTRY {
    EventLog_Entry() : RM_CNA_EVENT_ENTRY{} {}
};

class EventLog {
public:
    explicit EventLog(unsigned int adapterTag) : m_AdapterTag(int32_t(adapterTag)) {}
    virtual ~EventLog() = default;

    virtual RM_STATUS GetEventLogEntries() { return RM_STATUS_OK; }
    // Removes all entries of this object. Then returns RM_STATUS_ERROR_NOT_SUPPORTED, because the present entries of
    // the adapter cannot be read.
    virtual RM_STATUS RefreshEventLogs();
    virtual RM_STATUS ClearEventLogs();
    virtual uint32_t GetSize() const;
    std::vector<EventLog_Entry>
    RemoveAndReturnEntries();  // returns all entries, and then removes them from this object

    const int32_t m_AdapterTag;
    std::vector<EventLog_Entry> m_Entries;

private:
    mutable std::mutex m_Lock;  // guards m_Entries
};
