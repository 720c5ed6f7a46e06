// Reads the attributes, the statistics and the state of a local port through the HBA API.
#pragma once

#include <cstdio>
#include <optional>

#include "rmapi/adapters/boards/BoardMap.h"

// Reads the state of a port (HBA_PORTSTATE_*), and does not acquire the semaphore of the port. Returns
// RM_STATUS_ERROR_INVALID_HANDLE if the adapter cannot be opened, and RM_STATUS_ERROR if the HBA API does not list the
// port or has no usable data. Stale data are usable if they contain the name of the port.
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
    // Sets the trace number. It says how the work of the caller has ended, and appears in the trace when the semaphore
    // is released, for example as "releaseHbaSemaphore(5)". `separator` is a blank or an empty text before "(5)".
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

// Reads the data of a port through the HBA API. Holds the semaphore of the port during the lifetime of the object. If
// the HBA API reports that its data are stale, refreshes them and reads them once more.
class HbaApiPort {
public:
    // The last two arguments appear only in the trace when the semaphore is released, for example as
    // "buildPortStatistics: calling releaseHbaSemaphore (3)". `caller` is the name of the calling function.
    // traceSeparator is the text before "(3)": in this example a blank. The number says how the last read operation has
    // ended.
    HbaApiPort(const HBA_NAME& port, const char* caller, const char* traceSeparator = "");

    // Returns RM_STATUS_ERROR_NOT_FOUND if the HBA API does not list the port, and RM_STATUS_ERROR_HBA_BUSY if the
    // semaphore could not be acquired. The other functions may be called only if the status is RM_STATUS_OK.
    RM_STATUS status() const;
    HBA_HANDLE handle() const { return m_adapter.handle(); }

    // These functions return RM_STATUS_OK, or the status of the HBA API. If the data are still stale after the refresh,
    // the functions for port attributes and for statistics accept them. The function for adapter attributes fails.
    RM_STATUS read(HBA_ADAPTERATTRIBUTES& attributes);
    RM_STATUS read(HBA_PORTATTRIBUTES& attributes);
    RM_STATUS read(HBA_PORTSTATISTICS& statistics);
    // Like read(), but accepts stale port attributes only if they contain the name of the port.
    RM_STATUS readNamed(HBA_PORTATTRIBUTES& attributes);

private:
    // The numbers for PortSemaphore::setTraceNumber(): one for each way in which a read operation can end. Each read()
    // function and readNamed() have their own numbers, and some of them use the same number for two failures.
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
