// Reads data from a host for a report, and writes the log of the report. All calls to hosts go through this file, which
// stops calling a host that does not reply.
#pragma once

#include <chrono>
#include <cstdio>

#include "common/CallList.h"
#include "common/Log.h"
#include "rmapi/reports/records/Model.h"

namespace report {

// ---- The log

// Creates the log "reporting.log" in the install directory, and closes it when the object is destroyed. Does nothing if
// the trace level does not include details.
class ReportLog {
public:
    ReportLog();
    ~ReportLog();
    ReportLog(const ReportLog&) = delete;
    ReportLog& operator=(const ReportLog&) = delete;
};

extern FILE* ReportLogFp;  // null while there is no log

#define reportTrace(...)                                              \
    do {                                                              \
        if (ReportLogFp)                                              \
            LogMessage(ReportLogFp, formatText(__VA_ARGS__).c_str()); \
    } while (0)

// These formats print the beginning of a host name. There are two lengths only because the existing lines of the log
// must not change.
//
//     reportTrace("GetPortDetails(): for host " SHORTER_HOST_NAME, host.hostName.c_str());
#define SHORT_HOST_NAME "%.30s"
#define SHORTER_HOST_NAME "%.29s"

std::string getInstallDirectory();  // ends with "/"

// ---- Calls

// Creates host.address, which calls to a remote host need, from the host's entry in the host file. Returns false if
// this entry is not valid. Does nothing if the host has no IP address.
bool SetProxyAddress(_HOSTINFO& host);

// Must be called before each call to a host. Returns the status of a timeout if the host does not reply, or if the same
// call has timed out twice for this port.
RM_STATUS checkEarlierTimeouts(const _HOSTINFO& host, const PortCall& portCall);
// Must be called after each call to a host, with the status and the start time of this call. After a possible timeout,
// stores in the host whether it still replies. Returns the same status.
RM_STATUS recordPossibleTimeout(_HOSTINFO& host, const PortCall& portCall, RM_STATUS status,
                                std::chrono::steady_clock::time_point start);

// Runs call(address, port, arguments...) and returns its status. If checkEarlierTimeouts() returns a failure, returns
// this failure without calling the host.
template <typename Call, typename... Arguments>
RM_STATUS callHost(_HOSTINFO& host, Call call, const HBA_NAME& port, Arguments... arguments)
{
    const PortCall portCall{reinterpret_cast<void (*)()>(call), port};
    if (const RM_STATUS timeoutStatus = checkEarlierTimeouts(host, portCall))
        return timeoutStatus;
    const auto start = std::chrono::steady_clock::now();
    const RM_STATUS status = call(host.address, port, arguments...);
    return recordPossibleTimeout(host, portCall, status, start);
}

// Like callHost(), for a call whose last argument is a pointer to the record that it fills. Returns the record, or
// nothing if the call fails.
template <typename Struct, typename Call, typename... Arguments>
std::optional<Struct> readRecord(_HOSTINFO& host, Call call, const HBA_NAME& port, Arguments... arguments)
{
    Struct record{};
    if (callHost(host, call, port, arguments..., &record) != RM_STATUS_OK)
        return std::nullopt;
    return record;
}

// The initial capacity for a ListReply whose length is unknown. If there are more entries, the first call reports their
// number, and a second call reads them all.
inline constexpr uint32_t ONE_ENTRY_AT_FIRST = 1;

// Reads a list from a host. The list is empty if the call fails.
template <typename Head, typename Entry = std::remove_extent_t<decltype(Head::entries)>>
class ListReply {
public:
    // Runs call(list), and runs it again if the list was too small. Some API functions report this with an unusual
    // status, which the caller must pass as otherTooSmallStatus.
    template <typename Call>
    ListReply(uint32_t capacity, const Call& call, RM_STATUS otherTooSmallStatus = RM_STATUS_ERROR_MORE_DATA)
        : m_list(capacity)
    {
        m_status = call(head());
        if (!isBufferTooSmall(m_status) && m_status != otherTooSmallStatus)
            return;
        if (m_list.GetCount() > m_list.MAX_CAPACITY)
            return;
        m_list.Allocate(m_list.GetCount());
        m_status = call(head());
    }
    // Like the constructor above, but the list is read with callHost(host, call, port, arguments..., list).
    template <typename Call, typename... Arguments>
    ListReply(uint32_t capacity, _HOSTINFO& host, Call call, const HBA_NAME& port, Arguments... arguments)
        : ListReply(capacity, [&](Head* list) { return callHost(host, call, port, arguments..., list); })
    {
    }

    RM_STATUS status() const { return m_status; }
    std::span<const Entry> entries() const
    {
        return m_status == RM_STATUS_OK ? m_list.GetEntries() : std::span<const Entry>();
    }
    auto begin() const { return entries().begin(); }
    auto end() const { return entries().end(); }
    const Head* operator->() const { return m_head; }

private:
    Head* head()
    {
        if (!m_list)
            throw std::bad_alloc();
        return m_head = m_list.PrepareList();
    }

    CallList<Head, Entry> m_list;
    Head* m_head;
    RM_STATUS m_status;
};

// Reads an attribute block from a host.
class AttributeReply {
public:
    template <typename Call, typename... Arguments>
    AttributeReply(_HOSTINFO& host, Call call, const HBA_NAME& port, Arguments... arguments)
    {
        m_status = callHost(host, call, port, arguments..., reinterpret_cast<RM_AttributeBlock*>(m_bytes), &m_size);
        m_size = std::min(m_size, BUFFER_SIZE);
    }

    RM_STATUS status() const { return m_status; }
    explicit operator bool() const { return m_status == RM_STATUS_OK; }
    // Returns whether the block contains the attributes of an adapter. An adapter that is too hot reports a failure,
    // but also its attributes.
    bool hasAdapterAttributes() const { return *this || m_status == RM_STATUS_ERROR_HBA_OVERHEAT; }

    operator AttributeReader() const { return {m_bytes, m_size}; }
    AttributeValues values() const { return {m_bytes, m_size}; }
    std::optional<Value> findAttribute(uint16_t tag) const;

private:
    static constexpr uint32_t BUFFER_SIZE = 4096;

    alignas(RM_AttributeBlock) uint8_t m_bytes[BUFFER_SIZE] = {};
    uint32_t m_size = BUFFER_SIZE;
    RM_STATUS m_status;
};

// Reads from the host whether a port has a feature. The features are the FEATURE_ constants of the API.
bool hasFeature(_HOSTINFO& host, const HBA_NAME& port, uint32_t feature);

}  // namespace report
