// Simulates the driver calls that take an adapter offline, bring it online again or reset it, and the calls that access
// its control registers.
#include <algorithm>

#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Restart.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/config/ObjectStore.h"

namespace sim {
namespace {

constexpr uint8_t RESTART = 0x1A;         // mailbox command
constexpr size_t RESTART_FLAGS = 4;       // byte offset in the mailbox
constexpr uint32_t SKIP_SELF_TEST = 0x1;  // one of these flags

const MailboxHandler restartHandler(RESTART, [](Port& port, Mailbox& mailbox) -> uint16_t {
    const bool withSelfTest = !(mailbox.u32(RESTART_FLAGS) & SKIP_SELF_TEST);
    restartAdapter(port, withSelfTest);
    return MAILBOX_OK;
});

struct ControlRegisters {
    uint32_t values[64];  // the value that was last written to each register; the index is the offset / 4
};

// Returns null if no register has this offset.
uint32_t* findRegister(const Port& port, uint32_t offset)
{
    auto& registers = port.record<ControlRegisters>("control registers").values;
    return offset % 4 == 0 && offset / 4 < std::size(registers) ? &registers[offset / 4] : nullptr;
}

uint32_t readHostStatusRegister(const Port& port)
{
    const AdapterState state = getCurrentAdapterState(port);
    if (state == AdapterState::Restarting || state == AdapterState::Dead)
        return 0;
    return KDL_HOST_STATUS_MAILBOX_READY | KDL_HOST_STATUS_FIRMWARE_READY;
}

void resetPort(Port& port)
{
    const std::lock_guard lock(port);
    // restartAdapter() keeps the state of the adapter. But a reset also brings an adapter online that was offline or
    // dead, so the state is changed first.
    port->adapter = AdapterState::Online;
    constexpr bool WITHOUT_SELF_TEST = false;
    restartAdapter(port, WITHOUT_SELF_TEST);
}

// The state that the adapter has in each mode of KDL_SetDumpEnv(). The index is the mode.
constexpr AdapterState DUMP_STATES[] = {AdapterState::Dead, AdapterState::Online, AdapterState::Offline,
                                        AdapterState::WarmStart};

}  // namespace
}  // namespace sim

using namespace sim;

int ReadCtlReg(int board, uint32_t* value, uint32_t offset)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        const uint32_t* written = findRegister(port, offset);
        if (!value || !written)
            return KDL_FAILED;
        // The host status shows the state of the adapter. Each other register contains the value that was written to
        // it.
        *value = offset == KDL_HOST_STATUS ? readHostStatusRegister(port) : *written;
        return KDL_OK;
    });
}

int WriteCtlReg(int board, uint32_t value, uint32_t offset)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        uint32_t* written = findRegister(port, offset);
        if (!written)
            return KDL_FAILED;
        *written = value;
        return KDL_OK;
    });
}

int SetBrdEnv(int board, uint32_t mode)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        // If the adapter is restarting, this is the state that it will have after the restart.
        const AdapterState oldState = getAdapterStateAfterRestart(port);
        const bool hasStopped = oldState == AdapterState::Dead || port->overheated;
        if ((mode != KDL_BOARD_ONLINE && mode != KDL_BOARD_EXCLUSIVE) || hasStopped)
            return KDL_FAILED;
        // KDL_BOARD_EXCLUSIVE takes the adapter away from the driver. Without its driver, the adapter is offline.
        setAdapterState(port, mode == KDL_BOARD_ONLINE ? AdapterState::Online : AdapterState::Offline);
        // When the adapter comes online, it reads its configuration again, as after a reset.
        if (mode == KDL_BOARD_ONLINE && oldState != AdapterState::Online)
            notifyChange(port, Change::Reset);
        return KDL_OK;
    });
}

int KDL_SetDumpEnv(int board, uint32_t mode)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (mode == KDL_ENV_FIRMWARE_DUMP) {
            if (port->sliMode < 4)
                return KDL_NOT_SUPPORTED;
            writeFirmwareDump(port);
            return KDL_ENV_FIRMWARE_DUMP;
        }
        // The mode is the index of the state in DUMP_STATES.
        if (mode != KDL_ENV_QUERY && mode < std::size(DUMP_STATES) &&
            getAdapterStateAfterRestart(port) != AdapterState::Dead)
            setAdapterState(port, DUMP_STATES[mode]);
        // Return the current mode. This is the old mode if the adapter is dead, or if the caller has only read the
        // mode.
        const AdapterState* current = std::find(DUMP_STATES, std::end(DUMP_STATES), getAdapterStateAfterRestart(port));
        return static_cast<int>(current - DUMP_STATES);
    });
}

int KDL_ResetAdapter(int board, uint32_t kind)
{
    const int result = runOnBoard(board, __func__, [&](Port& port) {
        const bool isSupported = kind == KDL_RESET_PORT || kind == KDL_RESET_ALL_FIRMWARE ||
                                 (kind == KDL_RESET_PCI && port->features & KDL_FEATURE_PCI_BUS_RESET);
        if (!isSupported)
            return KDL_NOT_SUPPORTED;
        if (port->overheated)
            return KDL_OVERHEATED;
        resetPort(port);
        return KDL_OK;
    });
    if (result != KDL_OK)
        return result;

    Port& port = *findBoardPort(board);
    for (Port* other : portsOfAdapter(port)) {
        if (other != &port && kind != KDL_RESET_PORT)
            resetPort(*other);
    }
    // Wait without holding a lock, so that other programs can use the ports during the restart.
    for (const Port* each : portsOfAdapter(port))
        waitForRestart(*each, UINT32_MAX);
    const std::lock_guard lock(port);
    return getAdapterStateAfterRestart(port) == AdapterState::Dead ? KDL_FAILED : KDL_OK;
}
