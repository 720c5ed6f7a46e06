// One semaphore per local adapter port serialises access to it across all processes of the host. Whoever talks to
// an adapter holds it, through an AdapterLock:
//
//     AdapterLock lock(board);
//     if (!lock)
//         return lock.status();  // 64: another process holds the adapter
//
// The semaphores are not recursive. Waiters are served in turn. Any thread may end a hold, a forked child has nothing
// of it, and it ends with its process (SemaphoresNamed.h). Named file locks guard shared files (see FileLock below).
#pragma once

#include <span>
#include <string_view>
#include <utility>

#include "RmTypes.h"

// Acquiring: 0, 64 after 3 s, 3 for a board that is not in the table or has become another port, 1 for any other
// failure.
// Releasing: 0; 3 or 1. It has no effect on a port that this process does not hold.
RM_API RM_STATUS acquireHbaSemaphoreByBoardNumber(int board);
RM_API RM_STATUS acquireHbaSemaphoreByBoardNumberLong(int board);
RM_API RM_STATUS acquireHbaSemaphore(HBA_NAME port);
RM_API RM_STATUS acquireHbaSemaphoreLong(HBA_NAME port);
RM_API RM_STATUS releaseHbaSemaphoreByBoardNumber(int board);
RM_API RM_STATUS releaseHbaSemaphoreByBoardNumberLong(int board);
RM_API RM_STATUS releaseHbaSemaphore(HBA_NAME port);
RM_API RM_STATUS releaseHbaSemaphoreLong(HBA_NAME port);
// All ports with the serial number of this one, or none.
RM_API RM_STATUS acquireAllAdapterSemaphores(HBA_NAME port);
RM_API RM_STATUS releaseAllAdapterSemaphores(HBA_NAME port);
// Whoever holds a semaphore at this moment can still release it. All other calls then give 1.
RM_API RM_STATUS closeHbaSemaphore(void);
RM_API int printSemaphoreTable(void);

struct SemaphorePort {
    HBA_NAME name;
    std::string_view serialNumber;
    int board;
    bool (*isBoardUnchanged)(int board) = nullptr;  // asked by who has just taken the port, perhaps after a long wait
};
// Replaces the table by these ports, in the order of the HBA API's adapters. Board n, from 0 to 255, has the semaphore
// "/RizHbaSem_nnn". It happens at once, so that whoever holds a port meanwhile can release it. 1 when a semaphore
// cannot be opened; its port stands in the table all the same.
RM_STATUS fillSemaphoreTable(std::span<const SemaphorePort> ports);

// Holds one port's semaphore from construction to destruction.
class AdapterLock {
public:
    explicit AdapterLock(int board) : m_board(board), m_status(acquireHbaSemaphoreByBoardNumber(board)) {}
    ~AdapterLock() { release(); }
    AdapterLock(const AdapterLock&) = delete;
    AdapterLock& operator=(const AdapterLock&) = delete;

    explicit operator bool() const { return m_status == RM_STATUS_OK; }
    RM_STATUS status() const { return m_status; }
    // Earlier than the end of this object: the status of releasing, or 1 when it is not held.
    RM_STATUS release()
    {
        const bool isHeld = std::exchange(m_status, RM_STATUS_ERROR) == RM_STATUS_OK;
        return isHeld ? releaseHbaSemaphoreByBoardNumber(m_board) : RM_STATUS_ERROR;
    }

private:
    int m_board;
    RM_STATUS m_status;
};

// Holds the semaphores of all ports of an adapter.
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

// Named file locks. These answer 1 for success and 0 for failure. Creating one answers LOCK_DIRECTORY_MISSING when
// its directory is missing and cannot be made, as before the path globals are set.
inline constexpr int LOCK_DIRECTORY_MISSING = 33;
RM_API int RM_createSemaphore(int unused, const char* name, int* descriptor);
RM_API int RM_acquireSemaphore(int descriptor);  // waits 5 s for another holder
RM_API int RM_releaseSemaphore(int descriptor);
RM_API int RM_closeSemaphore(int descriptor);

#define DISC_SETTINGS_LOCK "lockFile"
#define HOST_LIST_LOCK "hbahost_lock"
#define CIM_HOSTS_LOCK "hbacimhost_lock"

// Holds a named file lock from construction to destruction, if nobody else keeps it for 30 s: members of the management
// groups may take some. It does not keep threads of one process apart that share a descriptor; each FileLock opens its
// own.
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
