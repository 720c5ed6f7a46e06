// Each local port has a semaphore, and a process must hold it while it sends commands to the port:
//
//     AdapterLock lock(board);
//     if (!lock)
//         return lock.status();  // RM_STATUS_ERROR_HBA_BUSY if another process holds the port
//
// - A thread that already holds a port cannot acquire it again.
// - Waiting threads and processes get the port in the order in which they came.
// - Any thread of the process can release the semaphore. A forked child does not hold the ports of its parent.
// - If a process dies, its semaphores are released (see SemaphoresNamed.h).
#pragma once

#include <span>
#include <string_view>
#include <utility>

#include "RmTypes.h"

// The functions that acquire a semaphore return
//   RM_STATUS_OK,
//   RM_STATUS_ERROR_HBA_BUSY if another process still holds the port after 3 seconds,
//   RM_STATUS_ERROR_INVALID_HANDLE if the board number is unknown, or now belongs to another port,
//   RM_STATUS_ERROR for any other failure.
//
// The functions that release a semaphore return
//   RM_STATUS_OK, even if this process does not hold the port,
//   RM_STATUS_ERROR_INVALID_HANDLE if the board number is not between 0 and 255,
//   RM_STATUS_ERROR if the port is unknown, or if releasing fails.
//
// The word "Long" in a name has no meaning. Only releaseHbaSemaphoreByBoardNumberLong() differs: it returns
// RM_STATUS_ERROR_INVALID_HANDLE if the port is unknown.
RM_API RM_STATUS acquireHbaSemaphoreByBoardNumber(int board);
RM_API RM_STATUS acquireHbaSemaphoreByBoardNumberLong(int board);
RM_API RM_STATUS acquireHbaSemaphore(HBA_NAME port);
RM_API RM_STATUS acquireHbaSemaphoreLong(HBA_NAME port);
RM_API RM_STATUS releaseHbaSemaphoreByBoardNumber(int board);
RM_API RM_STATUS releaseHbaSemaphoreByBoardNumberLong(int board);
RM_API RM_STATUS releaseHbaSemaphore(HBA_NAME port);
RM_API RM_STATUS releaseHbaSemaphoreLong(HBA_NAME port);
// These functions acquire or release the ports that have the same serial number as this port. If one of the ports
// cannot be acquired, all others are released again.
RM_API RM_STATUS acquireAllAdapterSemaphores(HBA_NAME port);
RM_API RM_STATUS releaseAllAdapterSemaphores(HBA_NAME port);
// Closes all semaphores. Threads that hold a semaphore can still release it. All other calls return RM_STATUS_ERROR.
RM_API RM_STATUS closeHbaSemaphore(void);
RM_API int printSemaphoreTable(void);  // returns the number of ports

struct SemaphorePort {
    HBA_NAME name;
    std::string_view serialNumber;
    int board;
    // Returns false if the driver has given the board number to another port. This is checked each time after the
    // semaphore has been acquired, because the wait can be long.
    bool (*isBoardUnchanged)(int board) = nullptr;
    // The PCI bus and slot. Different adapters can have the same serial number, but not the same location.
    uint32_t pciLocation = 0;
};
// Replaces the list of ports, and opens their semaphores. Ports with a board number above 255 have no semaphore, and
// are left out. Threads can still release ports of the old list. Returns RM_STATUS_ERROR if a semaphore cannot be
// opened, but its port is in the list nevertheless.
RM_STATUS openSemaphoresOfPorts(std::span<const SemaphorePort> ports);

// Holds the semaphore of a port as long as this object exists.
class AdapterLock {
public:
    explicit AdapterLock(int board) : m_board(board), m_status(acquireHbaSemaphoreByBoardNumber(board)) {}
    ~AdapterLock() { release(); }
    AdapterLock(const AdapterLock&) = delete;
    AdapterLock& operator=(const AdapterLock&) = delete;

    explicit operator bool() const { return m_status == RM_STATUS_OK; }
    RM_STATUS status() const { return m_status; }
    // Releases the semaphore before the object is destroyed. Returns RM_STATUS_ERROR if it is not held.
    RM_STATUS release()
    {
        const bool isHeld = std::exchange(m_status, RM_STATUS_ERROR) == RM_STATUS_OK;
        return isHeld ? releaseHbaSemaphoreByBoardNumber(m_board) : RM_STATUS_ERROR;
    }

private:
    int m_board;
    RM_STATUS m_status;
};

// Holds the semaphores of all ports of an adapter as long as this object exists.
class AllPortsLock {
public:
    explicit AllPortsLock(HBA_NAME port) : m_port(port), m_status(acquireAllAdapterSemaphores(port)) {}
    ~AllPortsLock()
    {
        if (m_status == RM_STATUS_OK)
            releaseAllAdapterSemaphores(m_port);
    }
    AllPortsLock(const AllPortsLock&) = delete;
    AllPortsLock& operator=(const AllPortsLock&) = delete;

    explicit operator bool() const { return m_status == RM_STATUS_OK; }
    RM_STATUS status() const { return m_status; }

private:
    HBA_NAME m_port;
    RM_STATUS m_status;
};

// Named file locks. These functions return 1 for success and 0 for failure. RM_createSemaphore() returns
// LOCK_DIRECTORY_MISSING if the directory of the lock files cannot be created, and always before RM_InitLib().
inline constexpr int LOCK_DIRECTORY_MISSING = 33;
RM_API int RM_createSemaphore(int unused, const char* name, int* descriptor);
RM_API int RM_acquireSemaphore(int descriptor);  // waits up to 5 seconds
RM_API int RM_releaseSemaphore(int descriptor);
RM_API int RM_closeSemaphore(int descriptor);

#define DISC_SETTINGS_LOCK "lockFile"
#define HOST_LIST_LOCK "hbahost_lock"
#define CIM_HOSTS_LOCK "hbacimhost_lock"

// Holds a named file lock as long as this object exists. Waits only 30 seconds, because members of the management
// groups can hold some of these locks too. Threads must use separate objects.
class FileLock {
public:
    explicit FileLock(const char* name);
    ~FileLock();
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

    explicit operator bool() const { return m_held; }

private:
    int m_descriptor = -1;
    bool m_held = false;
};
