// The one way in which a report asks a host, and the log that tells of it.
#pragma once

#include <chrono>
#include <cstdio>

#include "common/CallList.h"
#include "common/Log.h"
#include "rmapi/reports/records/Model.h"

namespace report {

// ---- The log

// "reporting.log" in the install directory, for as long as this lives, if details are traced.
class ReportLog {
public:
    ReportLog();
    ~ReportLog();
    ReportLog(const ReportLog&) = delete;
    ReportLog& operator=(const ReportLog&) = delete;
};

extern FILE* ReportLogFp;

#define reportTrace(...)                                           \
    do {                                                           \
        if (ReportLogFp)                                           \
            LogMessage(ReportLogFp, printed(__VA_ARGS__).c_str()); \
    } while (0)

std::string installDirectory();  // ends with "/"

// ---- Calls

// Makes the address of the host, once. False when its line has an address or a port that no host can have.
bool SetProxyAddress(_HOSTINFO& host);

// Why a call would only wait out its time: the host has fallen silent, or has left this call for this port unanswered
// twice. Else RM_STATUS_OK.
RM_STATUS checkResponsive(const _HOSTINFO& host, const PortCall& portCall);
// After a call that timed out the host gets one more chance to show that it is there.
RM_STATUS updateResponsiveness(_HOSTINFO& host, const PortCall& portCall, RM_STATUS status,
                     std::chrono::steady_clock::time_point start);

// call(address, port, arguments...), unless there is no answer to expect.
template <typename Call, typename... Arguments>
RM_STATUS callHost(_HOSTINFO& host, Call call, const HBA_NAME& port, Arguments... arguments)
{
    const PortCall portCall{reinterpret_cast<void (*)()>(call), port};
    if (const RM_STATUS silence = checkResponsive(host, portCall))
        return silence;
    const auto start = std::chrono::steady_clock::now();
    return updateResponsiveness(host, portCall, call(host.address, port, arguments...), start);
}

// The same for a call whose last argument is the record that it fills. Nothing when it fails.
template <typename Struct, typename Call, typename... Arguments>
std::optional<Struct> read(_HOSTINFO& host, Call call, const HBA_NAME& port, Arguments... arguments)
{
    Struct record{};
    if (callHost(host, call, port, arguments..., &record) != RM_STATUS_OK)
        return std::nullopt;
    return record;
}

// What a call lists; no entries when it fails.
template <typename Head, typename Entry = std::remove_extent_t<decltype(Head::entries)>>
class ListReply {
public:
    // call(list) is made once more when it tells that it needs more room.
    template <typename Call>
    ListReply(uint32_t capacity, const Call& call, RM_STATUS otherTooSmallStatus = RM_STATUS_ERROR_MORE_DATA) : m_list(capacity)
    {
        m_status = call(head());
        if (!isBufferTooSmall(m_status) && m_status != otherTooSmallStatus)
            return;
        if (m_list.GetCount() > m_list.MAX_CAPACITY)
            return;
        m_list.Allocate(m_list.GetCount());
        m_status = call(head());
    }
    // For a call whose last argument is the list.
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

// The attributes that a call reads.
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
    // For the attributes of adapters: one that stopped because it is too hot has them all the same.
    bool hasAdapterAttributes() const { return *this || m_status == RM_STATUS_ERROR_HBA_OVERHEAT; }

    operator AttributeReader() const { return {m_bytes, m_size}; }
    AttributeValues values() const { return {m_bytes, m_size}; }
    std::optional<Value> find(uint16_t tag) const;

private:
    static constexpr uint32_t BUFFER_SIZE = 4096;

    alignas(RM_AttributeBlock) uint8_t m_bytes[BUFFER_SIZE] = {};
    uint32_t m_size = BUFFER_SIZE;
    RM_STATUS m_status;
};

bool hasFeature(_HOSTINFO& host, const HBA_NAME& port, uint32_t feature);

}  // namespace report
