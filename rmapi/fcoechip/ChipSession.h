// What the calls that read and change settings of the FCoE chip do around their commands.
#pragma once

#include <optional>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/outofservice/Guards.h"

// Maintenance mode of the chip. The ports of an adapter share it, so who enters the mode holds them all.
class ChipMaintenance : public PortGuard {
public:
    enum ReturnMethod { BY_COMMAND, BY_RESET };  // back to normal mode; the reset is that of the chip

    explicit ChipMaintenance(int board, ReturnMethod returnMethod = BY_COMMAND)
        : PortGuard(board, IN_CHIP_MAINTENANCE), m_returnMethod(returnMethod)
    {
    }
    ~ChipMaintenance() { end(); }

    // The statuses of the chip's commands.
    RM_STATUS enter();
    RM_STATUS end();

private:
    const ReturnMethod m_returnMethod;
};

// 251 for a board without the chip, and for a port that says that it lacks the feature.
RM_STATUS checkChipFeature(int board, uint32_t feature);
// 0 or 1. A failed read is 1 here, unlike for GetHbaChannelNumber: the other port's settings must not be taken for
// ours.
RM_STATUS readChipChannel(int board, uint32_t& channel);

// Puts the chip into maintenance mode unless the port is online, and tells the port's state (of the HBA API) as soon as
// it is known. The caller holds all ports of the adapter.
RM_STATUS SetZozoviModeForCmd(int board, uint32_t* portState);
// Ends maintenance mode, with a second try: nobody is told of a failure, and the chip would stay out of service.
void leaveMaintenance(int board, ChipMaintenance& maintenance);

// Has the chip in the mode for the port's settings, and gives it back at its end. A port that is online needs no other
// mode, and only its own semaphore is held; else those of all ports are, as for every change of the mode.
class ChipSession {
public:
    explicit ChipSession(int board);
    ~ChipSession() { leaveMaintenance(m_board, m_maintenance); }

    RM_STATUS status() const { return m_status; }  // 1 also when a semaphore could not be had

private:
    bool lockAllPorts();

    const int m_board;
    AdapterLock m_port;
    std::optional<AllPortsLock> m_allPorts;
    ChipMaintenance m_maintenance;
    RM_STATUS m_status;
};

template <typename Commands>
RM_STATUS runInChipSession(int board, Commands commands)
{
    const ChipSession session(board);
    return session.status() == RM_STATUS_OK ? commands() : session.status();
}
