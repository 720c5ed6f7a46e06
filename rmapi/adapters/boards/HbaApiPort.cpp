#include "rmapi/adapters/boards/HbaApiPort.h"

#include "common/Log.h"
#include "common/locks/Semaphores.h"

static constexpr HBA_UINT32 FIRST_PORT = 0;  // each adapter of the HBA API has exactly one port

static bool hasPortName(const HBA_PORTATTRIBUTES& attributes)
{
    return !(toHbaName(attributes.PortWWN) == HBA_NAME{});
}

RM_STATUS readPortState(int board, uint32_t& state)
{
    const int hbaIndex = RizBrdNumToHbaApiBrdNum(board);
    if (hbaIndex < 0)
        return RM_STATUS_ERROR;
    HBA_HANDLE handle = 0;
    if (const int failed = OpenLocalAdapter(hbaIndex, &handle))
        return RM_STATUS(failed);
    const LocalAdapterHandle adapter(handle);

    HBA_PORTATTRIBUTES attributes{};
    const HBA_STATUS result =
        readAndRefreshIfStale(handle, [&] { return HBA_GetAdapterPortAttributes(handle, FIRST_PORT, &attributes); });
    // The HBA API can report that the attributes are stale, and still return them. They then contain the port name.
    const bool hasStaleAttributes = result == HBA_STATUS_ERROR_STALE_DATA && hasPortName(attributes);
    if (result != HBA_STATUS_OK && !hasStaleAttributes)
        return RM_STATUS_ERROR;
    state = attributes.PortState;
    return RM_STATUS_OK;
}

PortSemaphore::PortSemaphore(const HBA_NAME& port, HBA_HANDLE handle, const char* caller)
    : m_port(port), m_caller(caller)
{
    trace(TRACE_SEMAPHORE, "%s: calling acquireHbaSemaphore: ", m_caller);
    m_isHeld = acquireHbaSemaphore(m_port) == RM_STATUS_OK;
    if (!m_isHeld && handle)
        trace(TRACE_SEMAPHORE, "%s: ERROR: could not acquire semaphore: handle=%x", m_caller, handle);
    else if (!m_isHeld)
        trace(TRACE_SEMAPHORE, "%s: ERROR: could not acquire semaphore: ", m_caller);
}

PortSemaphore::~PortSemaphore()
{
    if (!m_isHeld)
        return;
    // The trace number says how the work of the caller has ended.
    trace(TRACE_SEMAPHORE, "%s: calling releaseHbaSemaphore%s: ", m_caller, m_traceNumber);
    releaseHbaSemaphore(m_port);
}

// `caller` and `traceSeparator` are only for traces; see HbaApiPort.h.
HbaApiPort::HbaApiPort(const HBA_NAME& port, const char* caller, const char* traceSeparator)
    : m_adapter(port), m_traceSeparator(traceSeparator)
{
    if (m_adapter)  // otherwise status() returns RM_STATUS_ERROR_NOT_FOUND
        m_semaphore.emplace(port, m_adapter.handle(), caller);
}

RM_STATUS HbaApiPort::status() const
{
    if (!m_adapter)
        return RM_STATUS_ERROR_NOT_FOUND;
    // The constructor has created m_semaphore. Its value is false if the semaphore could not be acquired.
    return *m_semaphore ? RM_STATUS_OK : RM_STATUS_ERROR_HBA_BUSY;
}

// Calls read(), and once more after a refresh if the data are stale. acceptsStaleData() decides whether the caller can
// use data that are still stale.
template <typename Read, typename AcceptsStaleData>
RM_STATUS HbaApiPort::readAndRefreshIfStale(TraceNumbers numbers, Read read, AcceptsStaleData acceptsStaleData)
{
    HBA_STATUS status = read();
    int traceNumberOfFailure = numbers.firstReadFailed;
    if (status == HBA_STATUS_ERROR_STALE_DATA) {
        HBA_RefreshInformation(handle());
        status = read();
        const bool isStillStale = status == HBA_STATUS_ERROR_STALE_DATA;
        traceNumberOfFailure = isStillStale ? numbers.dataStillStale : numbers.secondReadFailed;
        if (isStillStale && acceptsStaleData())
            status = HBA_STATUS_OK;
    }
    const int traceNumber = status == HBA_STATUS_OK ? numbers.success : traceNumberOfFailure;
    m_semaphore->setTraceNumber(traceNumber, m_traceSeparator);  // traced when the semaphore is released
    return status;
}

// Arguments for the parameter acceptsStaleData of readAndRefreshIfStale().
static constexpr auto ACCEPT_STALE_DATA = [] { return true; };
static constexpr auto REJECT_STALE_DATA = [] { return false; };

// Reads the attributes of the adapter. Fails if they are stale even after a refresh.
RM_STATUS HbaApiPort::read(HBA_ADAPTERATTRIBUTES& attributes)
{
    return readAndRefreshIfStale(
        TRACE_OF_ADAPTER_ATTRIBUTES, [&] { return HBA_GetAdapterAttributes(handle(), &attributes); },
        REJECT_STALE_DATA);
}

// Reads the attributes of the port, even if they are stale.
RM_STATUS HbaApiPort::read(HBA_PORTATTRIBUTES& attributes)
{
    return readAndRefreshIfStale(
        TRACE_OF_PORT_ATTRIBUTES, [&] { return HBA_GetAdapterPortAttributes(handle(), FIRST_PORT, &attributes); },
        ACCEPT_STALE_DATA);
}

// Reads the attributes of the port. The HBA API can report stale data without returning any data. So stale attributes
// are accepted only if they contain the name of the port.
RM_STATUS HbaApiPort::readNamed(HBA_PORTATTRIBUTES& attributes)
{
    return readAndRefreshIfStale(
        TRACE_OF_NAMED_PORT, [&] { return HBA_GetAdapterPortAttributes(handle(), FIRST_PORT, &attributes); },
        [&] { return hasPortName(attributes); });
}

// Reads the statistics of the port, even if they are stale.
RM_STATUS HbaApiPort::read(HBA_PORTSTATISTICS& statistics)
{
    return readAndRefreshIfStale(
        TRACE_OF_STATISTICS, [&] { return HBA_GetPortStatistics(handle(), FIRST_PORT, &statistics); },
        ACCEPT_STALE_DATA);
}
