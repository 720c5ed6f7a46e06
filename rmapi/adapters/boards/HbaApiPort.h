// A local port as the HBA API describes it, read under its semaphore.
#pragma once

#include <cstdio>
#include <optional>

#include "rmapi/adapters/boards/BoardMap.h"

// HBA_PORTSTATE_*. It takes no semaphore. After a failure the state is not known, and neither is it when all that the
// HBA API has is stale data that do not even name the port.
RM_STATUS readPortState(int board, uint32_t& state);

// Holds a port's semaphore, and traces each step under the caller's name. Callers without a handle give 0.
class PortSemaphore {
public:
    PortSemaphore(const HBA_NAME& port, HBA_HANDLE handle, const char* caller);
    ~PortSemaphore();
    PortSemaphore(const PortSemaphore&) = delete;
    PortSemaphore& operator=(const PortSemaphore&) = delete;

    explicit operator bool() const { return m_isHeld; }
    // Callers that can leave at several places tell which one it is, as "(5)".
    void setTracedExit(int number, const char* separator) { snprintf(m_exit, sizeof m_exit, "%s(%d)", separator, number); }

private:
    HBA_NAME m_port;
    const char* m_caller;
    char m_exit[16] = "";
    bool m_isHeld;
};

// Reads through the HBA API what it tells of a port, and holds the port's semaphore for as long as this object lives.
// Data that the HBA API calls stale are read once more, after a refresh.
class HbaApiPort {
public:
    HbaApiPort(const HBA_NAME& port, const char* caller, const char* separator = "");

    RM_STATUS status() const;  // 0, 72 no such port, 64 busy
    HBA_HANDLE handle() const { return m_adapter.handle(); }

    // 0 or the HBA API's status. Port attributes and statistics are taken also when they stay stale.
    RM_STATUS read(HBA_ADAPTERATTRIBUTES& attributes);
    RM_STATUS read(HBA_PORTATTRIBUTES& attributes);       // behind those of the adapter
    RM_STATUS readNamed(HBA_PORTATTRIBUTES& attributes);  // stale ones only when they name the port
    RM_STATUS read(HBA_PORTSTATISTICS& statistics);

private:
    // The numbers under which traces tell why a read failed: at its second attempt, with stale data that cannot be
    // used, at its first attempt. One that succeeds has the number behind the last.
    struct TracedExits {
        int second, unusable, first;
    };
    template <typename Read, typename Usable>
    RM_STATUS readWithRefresh(TracedExits exits, Read read, Usable isUsable);

    LocalAdapterHandle m_adapter;
    std::optional<PortSemaphore> m_semaphore;
    const char* m_separator;
};
