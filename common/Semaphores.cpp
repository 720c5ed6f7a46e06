#include "common/Semaphores.h"

#include <fcntl.h>
#include <semaphore.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/Log.h"
#include "common/SemaphoresHolders.h"

using namespace std::chrono_literals;

static constexpr auto ACQUIRE_LIMIT = 3000ms;
// A dying holder wakes nobody, so waiters look for one at times.
static constexpr auto HOLDER_CHECK = 250ms;
static constexpr unsigned MAX_PORTS = SemaphoreHolders::PORTS;

#define PORT_NAME_FORMAT "%02X:%02X:%02X:%02X:%02X:%02X:%02X:%02X"
#define PORT_NAME_BYTES(name) \
    name.wwn[0], name.wwn[1], name.wwn[2], name.wwn[3], name.wwn[4], name.wwn[5], name.wwn[6], name.wwn[7]

namespace {
struct Port {
    unsigned index;  // of the semaphore's name
    int board;
    HBA_NAME name;
    std::string serialNumber;
    std::shared_ptr<sem_t> semaphore;  // null when it could not be opened or was closed

    // As traces and the printed table show it.
    unsigned handle() const { return unsigned(uintptr_t(semaphore.get())); }
};

// Threads may still use a port when the library is closed or its process ends: they work on copies of the entries,
// and the table is never destroyed.
struct PortTable {
    std::mutex mutex;
    std::vector<Port> ports;

    template <typename Condition>
    std::optional<Port> find(Condition condition)
    {
        std::lock_guard lock(mutex);
        const auto port = std::find_if(ports.begin(), ports.end(), condition);
        return port == ports.end() ? std::nullopt : std::optional(*port);
    }
};
}  // namespace

static PortTable& table()
{
    static auto& table = *new PortTable;
    return table;
}

static std::optional<Port> findPort(int board)
{
    return table().find([=](const Port& port) { return port.board == board; });
}

static std::optional<Port> findPort(HBA_NAME name)
{
    return table().find([=](const Port& port) { return port.name == name; });
}

static std::shared_ptr<sem_t> openSemaphore(unsigned index)
{
    char name[32];
    snprintf(name, sizeof name, "/RizHbaSem_%03u", index);
    trace(TRACE_SEMAPHORE, "semaphore name is %s", name);
    sem_t* semaphore = sem_open(name, O_CREAT | O_EXCL, 0600, 1);
    if (semaphore != SEM_FAILED)
        SemaphoreHolders::get().leave(index);  // somebody removed the one that the record speaks of
    else
        semaphore = sem_open(name, O_CREAT, 0600, 1);
    if (semaphore == SEM_FAILED)
        return nullptr;
    return {semaphore, [index](sem_t* opened) {
                if (sem_close(opened) != 0)
                    trace(TRACE_SEMAPHORE, "closeHbaSemaphore: ERROR closing semaphore: idx=%d, handle=%lx", index,
                          (unsigned long)opened);
            }};
}

static Port openPort(unsigned index, const SemaphorePort& port)
{
    std::shared_ptr<sem_t> semaphore = openSemaphore(index);
    if (semaphore)
        trace(TRACE_SEMAPHORE, "createHbaSemaphore: adapter=%d, sem_handle=%lx", index, (unsigned long)semaphore.get());
    else
        trace(TRACE_SEMAPHORE, "createHbaSemaphore: ERROR creating semaphore: adapter=%d", index);
    return {index, port.board, port.name, std::string(port.serialNumber), std::move(semaphore)};
}

RM_STATUS fillSemaphoreTable(std::span<const SemaphorePort> ports)
{
    std::vector<Port> opened;
    for (const SemaphorePort& port : ports.first(std::min<size_t>(ports.size(), MAX_PORTS)))
        opened.push_back(openPort(unsigned(opened.size()), port));
    const bool complete = std::ranges::all_of(opened, [](const Port& port) { return port.semaphore != nullptr; });

    std::lock_guard lock(table().mutex);
    table().ports.swap(opened);
    return complete ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS closeHbaSemaphore()
{
    std::lock_guard lock(table().mutex);
    for (Port& port : table().ports)
        port.semaphore = nullptr;
    return RM_STATUS_OK;
}

int printSemaphoreTable()
{
    std::lock_guard lock(table().mutex);
    printf("Semaphore Table:\n\nEntry\tPortWWN\t\t\tSerialNumber\tsemaphore_handle\tsemaphore_count\n");
    for (const Port& port : table().ports)
        printf("%d\t" PORT_NAME_FORMAT "\t%s\t%08X\t\t0\n", port.index, PORT_NAME_BYTES(port.name),
               port.serialNumber.c_str(), port.handle());
    return int(table().ports.size());
}

// 0 or an error number. The clock is one that nobody sets back.
static int waitUntil(sem_t* semaphore, std::chrono::steady_clock::time_point time)
{
    const auto sinceStart = time.time_since_epoch();
    const auto seconds = std::chrono::floor<std::chrono::seconds>(sinceStart);
    const timespec until{seconds.count(), std::chrono::nanoseconds(sinceStart - seconds).count()};
    while (sem_clockwait(semaphore, CLOCK_MONOTONIC, &until) != 0)
        if (errno != EINTR)
            return errno;
    return 0;
}

// 0 or an error number.
static int take(const Port& port)
{
    SemaphoreHolders& holders = SemaphoreHolders::get();
    const auto start = std::chrono::steady_clock::now();
    for (auto waited = 0ms; waited <= ACQUIRE_LIMIT; waited += HOLDER_CHECK) {
        const int error = waitUntil(port.semaphore.get(), start + waited);
        if (error == 0)
            holders.enter(port.index);
        if (error != ETIMEDOUT)
            return error;
        if (holders.takeOver(port.index))
            return 0;
    }
    return ETIMEDOUT;
}

static RM_STATUS acquire(const Port& port)
{
    trace(TRACE_SEMAPHORE, "EPT: acquireHbaSemaphoreByBoardNumber: handle=%x, board=%d", port.handle(), port.board);
    trace(TRACE_SEMAPHORE, " attempting to acquire semaphore: handle=%x, board=%d", port.handle(), port.board);
    if (!port.semaphore) {
        trace(TRACE_SEMAPHORE, " acquire semaphore; failed clock_gettime or null semaphore handle");
        return RM_STATUS_ERROR;
    }
    const int error = take(port);
    if (error == ETIMEDOUT) {
        trace(TRACE_SEMAPHORE, " timeout acquiring semaphore: tid=%lx, board number = %d", pthread_self(), port.board);
        return RM_STATUS_ERROR_HBA_BUSY;
    }
    if (error) {
        trace(TRACE_SEMAPHORE, " error acquiring semaphore: errmp=%x, tid=%lx, board number = %d", error,
              pthread_self(), port.board);
        return RM_STATUS_ERROR;
    }
    trace(TRACE_SEMAPHORE, " semaphore acquired: handle=%x, board=%d, semaphore_count=0", port.handle(), port.board);
    return RM_STATUS_OK;
}

static RM_STATUS release(const Port& port)
{
    trace(TRACE_SEMAPHORE, "EPT: releaseHbaSemaphoreByBoardNumber: handle=%x, board=%d", port.handle(), port.board);
    SemaphoreHolders& holders = SemaphoreHolders::get();
    std::shared_ptr<sem_t> semaphore = port.semaphore;
    if (!semaphore && holders.isOwn(port.index))
        semaphore = openSemaphore(port.index);  // taken before the library was closed
    if (!semaphore) {
        trace(TRACE_SEMAPHORE, " ERROR on semaphore release; null semaphore handle: handle=%x, board=%d", port.handle(),
              port.board);
        return RM_STATUS_ERROR;
    }
    holders.leave(port.index);
    if (sem_post(semaphore.get()) != 0) {
        trace(TRACE_SECURITY | TRACE_SEMAPHORE, " semaphore release failed: handle=%x, board=%d, tid=%lx",
              port.handle(), port.board, pthread_self());
        return RM_STATUS_ERROR;
    }
    trace(TRACE_SEMAPHORE, " semaphore released: handle=%x, board=%d", port.handle(), port.board);
    return RM_STATUS_OK;
}

RM_STATUS acquireHbaSemaphoreByBoardNumber(int board)
{
    const auto port = findPort(board);
    if (!port) {
        LogMessage2(LogFp, "Illegal boardNumber; board=%d", board);
        return RM_STATUS_ERROR_INVALID_HANDLE;
    }
    return acquire(*port);
}

RM_STATUS acquireHbaSemaphoreByBoardNumberLong(int board)
{
    return acquireHbaSemaphoreByBoardNumber(board);
}

RM_STATUS releaseHbaSemaphoreByBoardNumber(int board)
{
    if (unsigned(board) >= MAX_PORTS)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const auto port = findPort(board);
    if (!port) {
        LogMessage2(LogFp, "releaseSem: illegal board %d", board);
        return RM_STATUS_ERROR;
    }
    return release(*port);
}

RM_STATUS releaseHbaSemaphoreByBoardNumberLong(int board)
{
    if (!findPort(board))
        return RM_STATUS_ERROR_INVALID_HANDLE;
    return releaseHbaSemaphoreByBoardNumber(board);
}

static void traceUnknownPort(const char* function, HBA_NAME name)
{
    trace(TRACE_SEMAPHORE, "%s: Error: Unknown board " PORT_NAME_FORMAT "\n", function, PORT_NAME_BYTES(name));
}

static RM_STATUS acquire(HBA_NAME name, const char* function)
{
    const auto port = findPort(name);
    if (port)
        return acquire(*port);
    traceUnknownPort(function, name);
    return RM_STATUS_ERROR;
}

RM_STATUS acquireHbaSemaphore(HBA_NAME port)
{
    return acquire(port, "acquireHbaSemaphore");
}

RM_STATUS acquireHbaSemaphoreLong(HBA_NAME port)
{
    return acquire(port, "acquireHbaSemaphoreLong");
}

RM_STATUS releaseHbaSemaphore(HBA_NAME name)
{
    const auto port = findPort(name);
    const RM_STATUS status = port ? release(*port) : RM_STATUS(RM_STATUS_ERROR);
    if (status != RM_STATUS_OK)
        traceUnknownPort("releaseHbaSemaphore", name);
    return status;
}

RM_STATUS releaseHbaSemaphoreLong(HBA_NAME port)
{
    return releaseHbaSemaphore(port);
}

// The ports that share the serial number of this one, in the order of the table; none when it is unknown.
static std::vector<Port> portsOfAdapter(HBA_NAME name, const char* function)
{
    const auto asked = findPort(name);
    if (!asked) {
        traceUnknownPort(function, name);
        return {};
    }
    std::vector<Port> ports;
    std::lock_guard lock(table().mutex);
    for (const Port& port : table().ports)
        if (port.serialNumber == asked->serialNumber)
            ports.push_back(port);
    return ports;
}

RM_STATUS acquireAllAdapterSemaphores(HBA_NAME name)
{
    const auto ports = portsOfAdapter(name, "acquireAllAdapterSemaphores");
    if (ports.empty())
        return RM_STATUS_ERROR;
    trace(TRACE_SEMAPHORE,
          "acquireAllAdapterSemaphores: Acquiring semaphores for all ports on adapter with serial number %s\n",
          ports[0].serialNumber.c_str());
    for (auto port = ports.begin(); port != ports.end(); ++port) {
        const RM_STATUS status = acquire(*port);
        if (status == RM_STATUS_OK)
            continue;
        trace(TRACE_SEMAPHORE,
              "acquireAllAdapterSemaphores: Error: Unable to acquire semaphore for " PORT_NAME_FORMAT
              ".  Releasing semaphores for all ports on this adapter.\n",
              PORT_NAME_BYTES(port->name));
        while (port != ports.begin())
            release(*--port);
        return status;
    }
    return RM_STATUS_OK;
}

RM_STATUS releaseAllAdapterSemaphores(HBA_NAME name)
{
    const auto ports = portsOfAdapter(name, "releaseAllAdapterSemaphores");
    if (ports.empty())
        return RM_STATUS_ERROR;
    trace(TRACE_SEMAPHORE,
          "releaseAllAdapterSemaphores: Releasing semaphores for all ports on adapter with serial number %s\n",
          ports[0].serialNumber.c_str());
    RM_STATUS result = RM_STATUS_OK;
    for (auto port = ports.rbegin(); port != ports.rend(); ++port) {
        const RM_STATUS status = release(*port);
        if (status == RM_STATUS_OK)
            continue;
        trace(TRACE_SEMAPHORE,
              "releaseAllAdapterSemaphores: Error: Unable to release semaphore for " PORT_NAME_FORMAT
              ".  Continuing to release semaphores for all ports on this adapter.\n",
              PORT_NAME_BYTES(port->name));
        result = status;
    }
    return result;
}
