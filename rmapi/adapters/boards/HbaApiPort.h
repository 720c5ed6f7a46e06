// Reads the attributes, the statistics and the state of a local port through the HBA API.
#pragma once

#include <cstdio>
#include <optional>

#include "rmapi/adapters/boards/BoardMap.h"

// Reads the state of a port (HBA_PORTSTATE_*) without its semaphore. Stale data are accepted if they contain the name
// of the port. Returns RM_STATUS_ERROR_INVALID_HANDLE if the adapter cannot be opened.
RM_STATUS readPortState(int board, uint32_t& state);

// Holds the semaphore of a port. Each step is traced with the name of the caller. The handle appears only in the trace,
// and can be 0.
class PortSemaphore {
public:
    PortSemaphore(const HBA_NAME& port, HBA_HANDLE handle, const char* caller);
    ~PortSemaphore();
    PortSemaphore(const PortSemaphore&) = delete;
    PortSemaphore& operator=(const PortSemaphore&) = delete;

    explicit operator bool() const { return m_isHeld; }
    // Sets the number that tells in the trace how the work of the caller has ended, for example
    // "releaseHbaSemaphore(5)". `separator` is the text before "(5)".
    void setTraceNumber(int number, const char* separator)
    {
        snprintf(m_traceNumber, sizeof m_traceNumber, "%s(%d)", separator, number);
    }

private:
    HBA_NAME m_port;
    const char* m_caller;
    char m_traceNumber[16] = "";
    bool m_isHeld;
};

// Reads the data of a port through the HBA API, and refreshes them if they are stale. The object holds the semaphore of
// the port.
class HbaApiPort {
public:
    // The last two arguments appear only in the trace, for example as "buildPortStatistics: calling releaseHbaSemaphore
    // (3)". traceSeparator is the text before "(3)": in this example a blank.
    HbaApiPort(const HBA_NAME& port, const char* caller, const char* traceSeparator = "");

    // Returns RM_STATUS_ERROR_NOT_FOUND if the HBA API does not list the port, and RM_STATUS_ERROR_HBA_BUSY if the
    // semaphore could not be acquired. The other functions may be called only if the status is RM_STATUS_OK.
    RM_STATUS status() const;
    HBA_HANDLE handle() const { return m_adapter.handle(); }

    // These functions return the status of the HBA API. If the data are still stale after the refresh, only the
    // function for adapter attributes fails.
    RM_STATUS read(HBA_ADAPTERATTRIBUTES& attributes);
    RM_STATUS read(HBA_PORTATTRIBUTES& attributes);
    RM_STATUS read(HBA_PORTSTATISTICS& statistics);
    // Like read(), but accepts stale port attributes only if they contain the name of the port.
    RM_STATUS readNamed(HBA_PORTATTRIBUTES& attributes);

private:
    // The numbers for PortSemaphore::setTraceNumber(): one for each way in which a read operation can end.
    struct TraceNumbers {
        int secondReadFailed;  // after the refresh
        int dataStillStale;    // also after the refresh
        int firstReadFailed;
        int success;
    };
    static constexpr TraceNumbers
        TRACE_OF_ADAPTER_ATTRIBUTES = {.secondReadFailed = 1, .dataStillStale = 1, .firstReadFailed = 2, .success = 3},
        TRACE_OF_PORT_ATTRIBUTES = {.secondReadFailed = 3, .dataStillStale = 3, .firstReadFailed = 4, .success = 5},
        TRACE_OF_NAMED_PORT = {.secondReadFailed = 1, .dataStillStale = 2, .firstReadFailed = 3, .success = 4},
        TRACE_OF_STATISTICS = {.secondReadFailed = 1, .dataStillStale = 1, .firstReadFailed = 2, .success = 3};
    template <typename Read, typename AcceptsStaleData>
    RM_STATUS readAndRefreshIfStale(TraceNumbers numbers, Read read, AcceptsStaleData acceptsStaleData);

    LocalAdapterHandle m_adapter;
    std::optional<PortSemaphore> m_semaphore;
    const char* m_traceSeparator;
};
