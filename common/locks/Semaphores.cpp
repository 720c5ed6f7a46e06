#include "common/locks/Semaphores.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/Log.h"
#include "common/locks/SemaphoresMarks.h"
#include "common/locks/SemaphoresNamed.h"

using namespace std::chrono_literals;

static constexpr auto ACQUIRE_LIMIT = 3000ms;
// Only ports with a board number below this limit have a semaphore. Higher numbers belong to the PCI functions of
// converged adapters.
static constexpr unsigned BOARD_LIMIT = SlotLock::PORT_COUNT;

#define PORT_NAME_FORMAT "%02X:%02X:%02X:%02X:%02X:%02X:%02X:%02X"
#define PORT_NAME_BYTES(name) \
    name.wwn[0], name.wwn[1], name.wwn[2], name.wwn[3], name.wwn[4], name.wwn[5], name.wwn[6], name.wwn[7]

namespace {
struct Port {
    int board;
    HBA_NAME name;
    std::string serialNumber;
    bool (*isBoardUnchanged)(int board);
    uint32_t pciLocation;
    NamedSemaphore semaphore;  // not open if opening has failed, or after closeHbaSemaphore()

    // Returns the number that identifies the semaphore in trace messages and in the output of printSemaphoreTable().
    unsigned handle() const { return unsigned(semaphore.handle()); }
};

// Counts how often this thread has acquired each port without its semaphore: the process is no longer root, or the
// driver has given the board number to another port. Without this count, releaseSemaphoreOfPort() could release the
// semaphore of another thread.
thread_local unsigned gAcquisitionsWithoutSemaphore[BOARD_LIMIT];

// The list of ports. Threads may still use a port when the library is closed or the process ends. So they copy its
// entry.
struct PortTable {
    std::mutex mutex;
    std::vector<Port> ports;
    std::unique_ptr<SemaphoreHold> holds[BOARD_LIMIT];      // by board number; kept when the list of ports is replaced
    std::atomic<void (*)(int, uint8_t)> recover = nullptr;  // see setPortRecoveryFunction()

    std::unique_ptr<SemaphoreHold> replaceSemaphoreHold(int board, std::unique_ptr<SemaphoreHold> hold)
    {
        std::lock_guard lock(mutex);
        return std::exchange(holds[board], std::move(hold));
    }

    // Returns null if this process does not hold the port, or if this thread acquired the port without its semaphore.
    // The caller must have locked the mutex.
    SemaphoreHold* findSemaphoreHold(int board)
    {
        return unsigned(board) < BOARD_LIMIT && !gAcquisitionsWithoutSemaphore[board] ? holds[board].get() : nullptr;
    }

    template <typename Condition>
    std::optional<Port> find(Condition condition)
    {
        std::lock_guard lock(mutex);
        const auto port = std::find_if(ports.begin(), ports.end(), condition);
        return port == ports.end() ? std::nullopt : std::optional(*port);
    }
};
}  // namespace

static PortTable& gTable = *new PortTable;

// Called after each fork, in the parent and in the child
static void unlockPortTable()
{
    gTable.mutex.unlock();
}

// fork() waits until no other thread has locked the table, so that the child can use it.
static const int gForkGuard = pthread_atfork([] { gTable.mutex.lock(); }, unlockPortTable, unlockPortTable);

static std::optional<Port> findPortByBoardNumber(int board)
{
    return gTable.find([=](const Port& port) { return port.board == board; });
}

static std::optional<Port> findPortByName(HBA_NAME name)
{
    return gTable.find([=](const Port& port) { return port.name == name; });
}

static void traceFailureToCloseSemaphore(unsigned board, uintptr_t handle)
{
    trace(TRACE_SEMAPHORE, "closeHbaSemaphore: ERROR closing semaphore: idx=%d, handle=%lx", board,
          (unsigned long)handle);
}

// Creates the entry of a port for gTable, and opens the semaphore of this port.
static Port createPortEntryAndOpenSemaphore(const SemaphorePort& port)
{
    char name[32];
    snprintf(name, sizeof name, "/RizHbaSem_%03d", port.board);
    trace(TRACE_SEMAPHORE, "semaphore name is %s", name);
    const NamedSemaphore semaphore(name, port.board, traceFailureToCloseSemaphore);
    if (semaphore)
        trace(TRACE_SEMAPHORE, "createHbaSemaphore: adapter=%d, sem_handle=%lx", port.board,
              (unsigned long)semaphore.handle());
    else
        trace(TRACE_SEMAPHORE, "createHbaSemaphore: ERROR creating semaphore: adapter=%d", port.board);
    return {port.board, port.name, std::string(port.serialNumber), port.isBoardUnchanged, port.pciLocation, semaphore};
}

RM_STATUS openSemaphoresOfPorts(std::span<const SemaphorePort> ports)
{
    std::vector<Port> opened;
    for (const SemaphorePort& port : ports)
        if (unsigned(port.board) < BOARD_LIMIT)  // there are no semaphores for larger board numbers
            opened.push_back(createPortEntryAndOpenSemaphore(port));
    const bool areAllOpen = std::ranges::all_of(opened, [](const Port& port) { return bool(port.semaphore); });

    std::lock_guard lock(gTable.mutex);
    gTable.ports.swap(opened);
    return areAllOpen ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// Closes the semaphores of all ports.
RM_STATUS closeHbaSemaphore()
{
    std::vector<NamedSemaphore> closed;  // its destructor closes the semaphores after the mutex has been unlocked
    std::lock_guard lock(gTable.mutex);
    for (Port& port : gTable.ports)
        closed.push_back(std::exchange(port.semaphore, {}));
    return RM_STATUS_OK;
}

int printSemaphoreTable()
{
    std::lock_guard lock(gTable.mutex);
    // The library does not count how often a semaphore is used. So the last column, semaphore_count, always contains 0.
    printf("Semaphore Table:\n\nEntry\tPortWWN\t\t\tSerialNumber\tsemaphore_handle\tsemaphore_count\n");
    int entry = 0;
    for (const Port& port : gTable.ports)
        printf("%d\t" PORT_NAME_FORMAT "\t%s\t%08X\t\t0\n", entry++, PORT_NAME_BYTES(port.name),
               port.serialNumber.c_str(), port.handle());
    return entry;
}

static constexpr uint8_t NO_MARKS = 0;

// Changes the marks of a port, which say what must be repaired if this process dies (see SemaphoresMarks.h).
static void changeCrashRecoveryMarks(int board, uint8_t marksToSet, uint8_t marksToClear)
{
    std::lock_guard lock(gTable.mutex);
    const auto changeMarks = [](int changedBoard, uint8_t set, uint8_t clear) {
        if (SemaphoreHold* hold = gTable.findSemaphoreHold(changedBoard))
            hold->setCrashRecoveryMarks((hold->readCrashRecoveryMarks().value_or(0) | set) & ~clear);
    };
    changeMarks(board, marksToSet, marksToClear);

    // Maintenance mode of the FCoE chip takes all ports of the adapter out of service. So mark all of them: then this
    // mode ends when the next process acquires any of these ports. Do not change the marks of another adapter with the
    // same serial number: its chip can be in maintenance mode, or it has no such chip.
    const auto port = std::ranges::find(gTable.ports, board, &Port::board);
    if (port == gTable.ports.end() || !((marksToSet | marksToClear) & IN_CHIP_MAINTENANCE))
        return;
    for (const Port& other : gTable.ports)
        if (other.serialNumber == port->serialNumber && other.pciLocation == port->pciLocation)
            changeMarks(other.board, marksToSet & IN_CHIP_MAINTENANCE, marksToClear & IN_CHIP_MAINTENANCE);
}

void addCrashRecoveryMarks(int board, uint8_t marks)
{
    changeCrashRecoveryMarks(board, /* marksToSet */ marks, NO_MARKS);
}

void clearCrashRecoveryMarks(int board, uint8_t marks)
{
    changeCrashRecoveryMarks(board, NO_MARKS, /* marksToClear */ marks);
}

// Returns the marks of a port, which say what must be repaired if this process dies (see SemaphoresMarks.h).
std::optional<uint8_t> readCrashRecoveryMarks(int board)
{
    std::lock_guard lock(gTable.mutex);
    const SemaphoreHold* hold = gTable.findSemaphoreHold(board);
    return hold ? hold->readCrashRecoveryMarks() : std::nullopt;
}

// Sets the function that brings a port back into service. acquireSemaphoreOfPort() calls it if the port still has
// marks, because the previous holder has died or failed (see SemaphoresMarks.h).
void setPortRecoveryFunction(void (*recover)(int board, uint8_t marks))
{
    gTable.recover = recover;
}

// Returns whether the driver has given the board number to another port.
static bool isBoardNumberReassigned(const Port& port)
{
    const bool canCheck = port.isBoardUnchanged != nullptr;  // an optional function, see SemaphorePort
    return canCheck && !port.isBoardUnchanged(port.board);
}

// Stores for releaseSemaphoreOfPort() whether this thread has acquired the port with its semaphore.
static void storeAcquisition(int board, std::unique_ptr<SemaphoreHold> hold)
{
    if (!hold->isHeld()) {  // the process has given up the rights of root, and needs no semaphore
        ++gAcquisitionsWithoutSemaphore[board];
        return;
    }
    // This count can still be above 0, if another thread has released a port that this thread had acquired without its
    // semaphore.
    gAcquisitionsWithoutSemaphore[board] = 0;
    gTable.replaceSemaphoreHold(board, std::move(hold));
}

static RM_STATUS acquireSemaphoreOfPort(const Port& port)
{
    trace(TRACE_SEMAPHORE, "EPT: acquireHbaSemaphoreByBoardNumber: handle=%x, board=%d", port.handle(), port.board);
    trace(TRACE_SEMAPHORE, " attempting to acquire semaphore: handle=%x, board=%d", port.handle(), port.board);
    if (!port.semaphore) {
        trace(TRACE_SEMAPHORE, " acquire semaphore; failed clock_gettime or null semaphore handle");
        return RM_STATUS_ERROR;
    }
    auto hold = std::make_unique<SemaphoreHold>(port.semaphore, ACQUIRE_LIMIT);
    const int error = hold->error();
    if (error == ETIMEDOUT) {
        trace(TRACE_SEMAPHORE, " timeout acquiring semaphore: tid=%lx, board number = %d", pthread_self(), port.board);
        return RM_STATUS_ERROR_HBA_BUSY;
    }
    if (error) {
        trace(TRACE_SEMAPHORE, " error acquiring semaphore: errmp=%x, tid=%lx, board number = %d", error,
              pthread_self(), port.board);
        return RM_STATUS_ERROR;
    }
    if (isBoardNumberReassigned(port))
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const uint8_t marks = hold->readCrashRecoveryMarks().value_or(0);
    storeAcquisition(port.board, std::move(hold));
    trace(TRACE_SEMAPHORE, " semaphore acquired: handle=%x, board=%d, semaphore_count=0", port.handle(), port.board);
    // Marks mean that the port is still in a temporary state, such as a test mode. recover() ends this state.
    if (const auto recover = gTable.recover.load(); marks && recover)
        recover(port.board, marks);
    return RM_STATUS_OK;
}

// Releases the semaphore if this process holds it. Otherwise returns RM_STATUS_ERROR after closeHbaSemaphore(), and
// RM_STATUS_OK before.
static RM_STATUS releaseSemaphoreIfHeld(const Port& port)
{
    const std::unique_ptr<SemaphoreHold> hold = gTable.replaceSemaphoreHold(port.board, nullptr);
    const bool isSemaphoreClosed = !port.semaphore;
    if (!hold && isSemaphoreClosed) {
        trace(TRACE_SEMAPHORE, " ERROR on semaphore release; null semaphore handle: handle=%x, board=%d", port.handle(),
              port.board);
        return RM_STATUS_ERROR;
    }
    if (hold && !hold->release()) {
        trace(TRACE_SECURITY | TRACE_SEMAPHORE, " semaphore release failed: handle=%x, board=%d, tid=%lx",
              port.handle(), port.board, pthread_self());
        return RM_STATUS_ERROR;
    }
    return RM_STATUS_OK;
}

static RM_STATUS releaseSemaphoreOfPort(const Port& port)
{
    trace(TRACE_SEMAPHORE, "EPT: releaseHbaSemaphoreByBoardNumber: handle=%x, board=%d", port.handle(), port.board);
    const bool wasAcquiredWithoutSemaphore = gAcquisitionsWithoutSemaphore[port.board] > 0;
    if (wasAcquiredWithoutSemaphore)
        --gAcquisitionsWithoutSemaphore[port.board];
    else if (const RM_STATUS status = releaseSemaphoreIfHeld(port))
        return status;
    trace(TRACE_SEMAPHORE, " semaphore released: handle=%x, board=%d", port.handle(), port.board);
    return RM_STATUS_OK;
}

RM_STATUS acquireHbaSemaphoreByBoardNumber(int board)
{
    const auto port = findPortByBoardNumber(board);
    if (!port) {
        LogMessage2(LogFp, "Illegal boardNumber; board=%d", board);
        return RM_STATUS_ERROR_INVALID_HANDLE;
    }
    return acquireSemaphoreOfPort(*port);
}

// Another exported name of acquireHbaSemaphoreByBoardNumber(). Despite "Long", the function does not wait longer.
RM_STATUS acquireHbaSemaphoreByBoardNumberLong(int board)
{
    return acquireHbaSemaphoreByBoardNumber(board);
}

RM_STATUS releaseHbaSemaphoreByBoardNumber(int board)
{
    if (unsigned(board) >= BOARD_LIMIT)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const auto port = findPortByBoardNumber(board);
    if (!port) {
        LogMessage2(LogFp, "releaseSem: illegal board %d", board);
        return RM_STATUS_ERROR;
    }
    return releaseSemaphoreOfPort(*port);
}

// Differs from releaseHbaSemaphoreByBoardNumber() only for unknown board numbers: it returns
// RM_STATUS_ERROR_INVALID_HANDLE for all of them. The word "Long" in the name has no meaning.
RM_STATUS releaseHbaSemaphoreByBoardNumberLong(int board)
{
    if (!findPortByBoardNumber(board))
        return RM_STATUS_ERROR_INVALID_HANDLE;
    return releaseHbaSemaphoreByBoardNumber(board);
}

static void traceUnknownPort(const char* function, HBA_NAME name)
{
    trace(TRACE_SEMAPHORE, "%s: Error: Unknown board " PORT_NAME_FORMAT "\n", function, PORT_NAME_BYTES(name));
}

static RM_STATUS findPortAndAcquireSemaphore(HBA_NAME name, const char* function)
{
    const auto port = findPortByName(name);
    if (port)
        return acquireSemaphoreOfPort(*port);
    traceUnknownPort(function, name);
    return RM_STATUS_ERROR;
}

RM_STATUS acquireHbaSemaphore(HBA_NAME port)
{
    return findPortAndAcquireSemaphore(port, "acquireHbaSemaphore");
}

// Another exported name of acquireHbaSemaphore(). Despite "Long", the function does not wait longer.
RM_STATUS acquireHbaSemaphoreLong(HBA_NAME port)
{
    return findPortAndAcquireSemaphore(port, "acquireHbaSemaphoreLong");
}

RM_STATUS releaseHbaSemaphore(HBA_NAME name)
{
    const auto port = findPortByName(name);
    const RM_STATUS status = port ? releaseSemaphoreOfPort(*port) : RM_STATUS_ERROR;
    // The same message is written if the port is unknown, and if it could not be released.
    if (status != RM_STATUS_OK)
        traceUnknownPort("releaseHbaSemaphore", name);
    return status;
}

// Another exported name of releaseHbaSemaphore(). The word "Long" in the name has no meaning.
RM_STATUS releaseHbaSemaphoreLong(HBA_NAME port)
{
    return releaseHbaSemaphore(port);
}

// Returns the ports with the same serial number, or none if the port is unknown. All processes must acquire the ports
// in the order of their board numbers. Otherwise two processes could wait for each other.
static std::vector<Port> findPortsOfSameAdapter(HBA_NAME name, const char* function)
{
    const auto requested = findPortByName(name);
    if (!requested) {
        traceUnknownPort(function, name);
        return {};
    }
    std::vector<Port> ports;
    std::lock_guard lock(gTable.mutex);
    for (const Port& port : gTable.ports)
        if (port.serialNumber == requested->serialNumber)
            ports.push_back(port);
    std::ranges::sort(ports, {}, &Port::board);
    return ports;
}

RM_STATUS acquireAllAdapterSemaphores(HBA_NAME name)
{
    const auto ports = findPortsOfSameAdapter(name, "acquireAllAdapterSemaphores");
    if (ports.empty())
        return RM_STATUS_ERROR;
    trace(TRACE_SEMAPHORE,
          "acquireAllAdapterSemaphores: Acquiring semaphores for all ports on adapter with serial number %s\n",
          ports[0].serialNumber.c_str());
    for (auto port = ports.begin(); port != ports.end(); ++port) {
        // If another port of the adapter has lost its board number, the remaining ports can still be used. Skip this
        // port, and make releaseSemaphoreOfPort() skip it too.
        if (!(port->name == name) && isBoardNumberReassigned(*port)) {
            ++gAcquisitionsWithoutSemaphore[port->board];
            continue;
        }
        const RM_STATUS status = acquireSemaphoreOfPort(*port);
        if (status == RM_STATUS_OK)
            continue;
        trace(TRACE_SEMAPHORE,
              "acquireAllAdapterSemaphores: Error: Unable to acquire semaphore for " PORT_NAME_FORMAT
              ".  Releasing semaphores for all ports on this adapter.\n",
              PORT_NAME_BYTES(port->name));
        while (port != ports.begin()) {
            --port;
            releaseSemaphoreOfPort(*port);
        }
        return status;
    }
    return RM_STATUS_OK;
}

RM_STATUS releaseAllAdapterSemaphores(HBA_NAME name)
{
    const auto ports = findPortsOfSameAdapter(name, "releaseAllAdapterSemaphores");
    if (ports.empty())
        return RM_STATUS_ERROR;
    trace(TRACE_SEMAPHORE,
          "releaseAllAdapterSemaphores: Releasing semaphores for all ports on adapter with serial number %s\n",
          ports[0].serialNumber.c_str());
    RM_STATUS result = RM_STATUS_OK;
    for (auto port = ports.rbegin(); port != ports.rend(); ++port) {
        const RM_STATUS status = releaseSemaphoreOfPort(*port);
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
