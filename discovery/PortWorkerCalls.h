// How the readers of ports ask the management API: again and again while it is busy, and with lists that grow.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <span>
#include <thread>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmIscsi.h"
#include "RmStorage.h"
#include "common/AttributeList.h"
#include "common/Bytes.h"
#include "common/Threads.h"
#include "discovery/DiscLog.h"
#include "discovery/HbaList.h"

constexpr int CALL_TRIES = 5;
constexpr std::chrono::milliseconds CALL_PAUSE{100};

// Work that nobody can stop has no worker.
inline bool isEnabled(const CRizTpThread* worker)
{
    return !worker || worker->IsEnabled();
}

// Asks until the answer settles the question: repeat(status, triesLeft) tells whether it does not. Ends early when the
// worker is disabled. The last answer, or 1 when nothing was asked.
template <typename Call, typename Repeat>
RM_STATUS askAgain(const CRizTpThread* worker, int tries, std::chrono::milliseconds pause, const Call& call,
                   const Repeat& repeat)
{
    RM_STATUS status = RM_STATUS_ERROR;
    for (; tries > 0 && isEnabled(worker); --tries) {
        status = call();
        if (!repeat(status, tries))
            break;
        if (tries > 1)
            std::this_thread::sleep_for(pause);
    }
    return status;
}

// The list that a call fills: a head, which begins with a count, and entries. The count tells the room on the way in,
// and on the way out the number of entries, or the number that there would be.
template <typename List, typename Entry>
class CallList {
public:
    static constexpr uint32_t LIMIT = 0x10000;  // more than any port has

    explicit CallList(uint32_t room) { MakeRoom(room); }

    bool MakeRoom(uint32_t room)  // false without memory, and beyond the limit
    {
        m_room = room;
        m_list.reset(room > LIMIT ? nullptr : calloc(1, sizeof(List) + room * sizeof(Entry)));
        return m_list != nullptr;
    }
    explicit operator bool() const { return m_list != nullptr; }
    uint32_t GetRoom() const { return m_room; }
    uint32_t GetCount() const { return loadLe<uint32_t>(m_list.get()); }

    // For a call.
    List* Get()
    {
        storeLe(m_list.get(), m_room);
        return static_cast<List*>(m_list.get());
    }
    // After an answer: true when there was too little room and now there is enough for as many as it told. When that
    // cannot be had, there is no list any more.
    bool Grow(RM_STATUS status, RM_STATUS tooSmall = RM_STATUS_ERROR_MORE_DATA)
    {
        return status == tooSmall && MakeRoom(GetCount());
    }

    // Has call(list) fill the list: once more when there was too little room, unless the worker is disabled by then.
    template <typename Call>
    RM_STATUS Fill(const CRizTpThread* worker, const Call& call, RM_STATUS tooSmall = RM_STATUS_ERROR_MORE_DATA)
    {
        const RM_STATUS status = call(Get());
        return isEnabled(worker) && Grow(status, tooSmall) ? call(Get()) : status;
    }

    std::span<const Entry> GetEntries() const
    {
        const auto* first = reinterpret_cast<const Entry*>(static_cast<const char*>(m_list.get()) + sizeof(List));
        return {first, std::min(GetCount(), m_room)};
    }

private:
    struct Free {
        void operator()(void* memory) const { free(memory); }
    };
    uint32_t m_room;
    std::unique_ptr<void, Free> m_list;
};

using NodeList = CallList<RM_NodeInfo, RM_NodeInfoEntry>;

// Ports of this host are read one after the other, those of other hosts side by side.
inline std::unique_lock<std::mutex> lockIfLocal(const CHbaEntry& port, std::mutex& mutex)
{
    return port.IsLocalPort() ? std::unique_lock(mutex) : std::unique_lock<std::mutex>();
}

// The bits of log lines about a port.
struct PortLogBits {
    explicit PortLogBits(bool inBand)
        : notes(inBand ? DISC_LOG_IN_BAND : DISC_LOG_OOB), errors(inBand ? DISC_LOG_PORT_ERRORS : DISC_LOG_OOB_ERRORS)
    {
    }
    const uint32_t notes, errors;
};

// The port's own state, and for converged functions that of its physical port.
inline uint32_t linkStatusOf(const AttributeValues& attributes, uint32_t functionFlags)
{
    const uint32_t state = uint8_t(attributes.number(PortState));
    return functionFlags & FUNCTION_CNA ? state | uint8_t(attributes.number(PhysicalPortState)) << 8 : state;
}

inline RM_STATUS readISCSINames(const HBA_NAME& host, const HBA_NAME& port, CDiscISCSINames& names)
{
    _RM_ISCSI_INITIATOR_PROPERTIES initiator{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS options{};
    const RM_STATUS status = RM_iSCSI_GetInitiatorProperties(host, port, &initiator, &options);
    if (status == RM_STATUS_OK)
        names.SetNames(initiator.InitiatoriScsiName, initiator.DefaultiScsiName, initiator.InitiatorAlias);
    return status;
}

// The ports of a host that is asked through its agent.
using PortNames = CallList<RM_NodeAddrList, HBA_NAME>;
constexpr uint32_t USUAL_PORTS = 256;

inline RM_STATUS listPorts(const HBA_NAME& host, PortNames& ports)
{
    const auto ask = [&](RM_NodeAddrList* list) { return RM_GetAllNodeAddr(host, list); };
    return ports.Fill(nullptr, ask, RM_STATUS_ERROR_BUFFER_TOO_SMALL);
}

inline bool isLocalPort(const HBA_NAME& port)
{
    uint32_t local = 0;
    return RM_IsLocalHBA(port, &local) == RM_STATUS_OK && local;
}
