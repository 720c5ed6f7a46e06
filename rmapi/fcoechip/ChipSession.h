// Puts the FCoE chip into the mode that commands for its settings need, and back into normal mode.
#pragma once

#include <optional>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/outofservice/Guards.h"

// Keeps the chip in maintenance mode. All ports of an adapter share the chip, so the caller must hold the semaphores of
// all these ports.
class ChipMaintenance : public PortGuard {
public:
    enum ReturnMethod { BY_COMMAND, BY_RESET };  // how the chip returns to normal mode; BY_RESET restarts the chip

    explicit ChipMaintenance(int board, ReturnMethod returnMethod = BY_COMMAND)
        : PortGuard(board, IN_CHIP_MAINTENANCE), m_returnMethod(returnMethod)
    {
    }
    ~ChipMaintenance() { end(); }

    // These functions return the status codes of the chip's commands.
    RM_STATUS enter();
    RM_STATUS end();

private:
    const ReturnMethod m_returnMethod;
};

// Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the board has no FCoE chip, or if the port does not support the
// feature.
RM_STATUS checkChipFeature(int board, uint32_t feature);
// Reads the channel of the chip that belongs to the port: 0 or 1. Returns RM_STATUS_ERROR if it cannot be read.
// GetHbaChannelNumber() would return 0 then, and the caller would get the settings of the other port.
RM_STATUS readChipChannel(int board, uint32_t& channel);

// Puts the chip into maintenance mode, unless the port is online. Also returns the state of the port, a constant of the
// HBA API. The caller holds the semaphores of all ports of the adapter.
RM_STATUS SetZozoviModeForCmd(int board, uint32_t* portState);
// Ends maintenance mode, and tries a second time if this fails. The caller cannot report a failure, and the chip would
// stay out of service.
void leaveMaintenance(int board, ChipMaintenance& maintenance);

// Puts the chip into the mode in which its settings can be read and changed. The destructor ends this mode. If the port
// is online, the chip keeps its mode, and the session only holds the semaphore of the port. Otherwise the session holds
// the semaphores of all ports of the adapter, because the mode affects all of them.
class ChipSession {
public:
    explicit ChipSession(int board);
    ~ChipSession() { leaveMaintenance(m_board, m_maintenance); }

    RM_STATUS status() const { return m_status; }  // RM_STATUS_ERROR if a semaphore is not available

private:
    bool lockAllPorts();

    const int m_board;
    AdapterLock m_port;
    std::optional<AllPortsLock> m_allPorts;
    ChipMaintenance m_maintenance;
    RM_STATUS m_status;
};

// Runs commands() in a ChipSession. Returns the status of commands(), or of the session if it has failed.
template <typename Commands>
RM_STATUS runInChipSession(int board, Commands commands)
{
    const ChipSession session(board);
    return session.status() == RM_STATUS_OK ? commands() : session.status();
}
