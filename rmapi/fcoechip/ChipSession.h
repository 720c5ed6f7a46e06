// Puts the FCoE chip into maintenance mode, which most commands for its settings need, and back into normal mode.
// During maintenance mode, the ports of the adapter are out of service.
#pragma once

#include <optional>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/outofservice/Guards.h"

// A guard for maintenance mode: enter() begins this mode, and end() or the destructor ends it. All ports of an adapter
// share the chip, so the caller must hold all their semaphores.
class ChipMaintenance : public PortGuard {
public:
    enum ReturnMethod { BY_COMMAND, BY_RESET };  // how the chip returns to normal mode; BY_RESET restarts the chip

    explicit ChipMaintenance(int board, ReturnMethod returnMethod = BY_COMMAND)
        : PortGuard(board, IN_CHIP_MAINTENANCE), m_returnMethod(returnMethod)
    {
    }
    ~ChipMaintenance() { end(); }

    // The next two functions return the status of the command that they send to the chip.
    RM_STATUS enter();
    RM_STATUS end();

private:
    const ReturnMethod m_returnMethod;
};

// Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the board has no FCoE chip, or if the port does not support the
// feature.
RM_STATUS checkChipFeature(int board, uint32_t feature);
// Reads which channel of the chip belongs to the port: 0 or 1. Do not use GetHbaChannelNumber() for this: it returns 0
// after a failure, and channel 0 can belong to the other port.
RM_STATUS readChipChannelNumber(int board, uint32_t& channel);

// Puts the chip into maintenance mode, unless the port is online. `portState` receives the state of the port
// (HBA_PORTSTATE_…). The caller must hold the semaphores of all ports of the adapter.
RM_STATUS SetZozoviModeForCmd(int board, uint32_t* portState);
// Ends maintenance mode. If this fails, tries once more, because the ports would otherwise remain out of service.
// Returns the status of the last command.
RM_STATUS leaveMaintenance(int board, ChipMaintenance& maintenance);

// The settings of the chip can be read and changed while a ChipSession exists.
// - If the port is online, the session only holds the semaphore of this port.
// - If the port is offline, the session puts the chip into maintenance mode. This mode affects all ports of the
//   adapter, so the session holds all their semaphores.
class ChipSession {
public:
    explicit ChipSession(int board);
    ~ChipSession() { end(); }

    // Returns RM_STATUS_ERROR if a semaphore could not be acquired.
    RM_STATUS status() const { return m_status; }
    // Ends maintenance mode, if the session has used it. Returns a failure if the chip can still be in this mode. A
    // second call does nothing and returns RM_STATUS_OK.
    RM_STATUS end() { return leaveMaintenance(m_board, m_maintenance); }

private:
    // Acquires the semaphores of all ports of the adapter. First releases the semaphore of this port, which is one of
    // them.
    bool lockAllPorts();

    const int m_board;
    AdapterLock m_port;
    std::optional<AllPortsLock> m_allPorts;
    ChipMaintenance m_maintenance;
    RM_STATUS m_status;
};

// Creates a ChipSession, and calls commands(). Returns the first failure of the session, of commands(), or of the end
// of maintenance mode. If the session has failed, does not call commands().
template <typename Commands>
RM_STATUS runInChipSession(int board, Commands commands)
{
    ChipSession session(board);
    const RM_STATUS status = session.status() == RM_STATUS_OK ? commands() : session.status();
    // If maintenance mode has not ended, both ports of the adapter carry no traffic, so the call must not report
    // success.
    const RM_STATUS endStatus = session.end();
    return status == RM_STATUS_OK ? endStatus : status;
}
