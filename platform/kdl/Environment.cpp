#include "platform/kdl/Environment.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "platform/adapters/Control.h"
#include "platform/kdl/Calls.h"
#include "platform/kdl/Handlers.h"
#include "platform/kdl/ObjectStore.h"
#include "platform/kdl/Status.h"

namespace sim {
namespace {

constexpr uint8_t RESTART = 0x1A;
constexpr uint32_t SKIP_SELF_TEST = 0x1;  // word 1

constexpr uint64_t RESTART_MS = 150;
constexpr uint64_t SELF_TEST_MS = 1000;
constexpr uint64_t NS_PER_MS = 1'000'000;

struct EnvironmentRecord {
    AdapterState afterRestart;
    uint32_t registers[64];  // what was written into the control registers
};

EnvironmentRecord& environmentOf(const Port& port)
{
    return port.record<EnvironmentRecord>("environment");
}

uint64_t now()
{
    return static_cast<uint64_t>(std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(1));
}

// The link is up only while the driver runs the adapter.
void setState(Port& port, AdapterState state)
{
    if (port->adapter == state)
        return;
    port->adapter = state;
    if (state == AdapterState::Online)
        setLink(port, linkAfterStart(port.state()));
    else if (port->link != LinkState::Unplugged)
        setLink(port, LinkState::Down);
}

uint16_t restartCommand(Port& port, Mailbox& mailbox)
{
    restart(port, !(mailbox.u32(4) & SKIP_SELF_TEST));
    return MAILBOX_OK;
}
const MailboxHandler restartHandler(RESTART, restartCommand);

// As KDL_SetDumpEnv counts.
int dumpState(AdapterState state)
{
    switch (state) {
        case AdapterState::Online:
            return KDL_ENV_ONLINE;
        case AdapterState::WarmStart:
            return KDL_ENV_WARM_START;
        default:
            return KDL_ENV_OFFLINE;
    }
}

}  // namespace

AdapterState stateOf(const Port& port)
{
    if (port->adapter == AdapterState::Restarting && now() >= port->restartDoneNs)
        port->adapter = environmentOf(port).afterRestart;
    return port->adapter;
}

void restart(Port& port, bool selfTest)
{
    environmentOf(port).afterRestart = stateOf(port);
    const uint64_t ms = port.settingNumber("restart-ms", RESTART_MS) +
                        (selfTest ? port.settingNumber("self-test-ms", SELF_TEST_MS) : 0);
    port->restartDoneNs = now() + ms * NS_PER_MS;
    port->adapter = AdapterState::Restarting;
    announce(port, Change::Reset);
    if (environmentOf(port).afterRestart == AdapterState::Online)
        setLink(port, linkAfterStart(port.state()));
}

void waitForRestart(const Port& port, uint32_t ms)
{
    const uint64_t time = now();
    if (port->restartDoneNs > time) {
        const uint64_t left = std::min(port->restartDoneNs - time, ms * NS_PER_MS);
        std::this_thread::sleep_for(std::chrono::nanoseconds(left));
    }
}

}  // namespace sim

using namespace sim;

int ReadCtlReg(int board, uint32_t* value, uint32_t offset)
{
    return onBoard(board, __func__, [&](Port& port) {
        const EnvironmentRecord& environment = environmentOf(port);
        if (!value || offset % 4 || offset / 4 >= std::size(environment.registers))
            return KDL_FAILED;
        *value = environment.registers[offset / 4];
        if (offset != KDL_HOST_STATUS)
            return KDL_OK;
        const AdapterState state = stateOf(port);
        *value = state == AdapterState::Restarting || state == AdapterState::Dead
                     ? 0
                     : KDL_HOST_STATUS_MAILBOX_READY | KDL_HOST_STATUS_FIRMWARE_READY;
        return KDL_OK;
    });
}

int WriteCtlReg(int board, uint32_t value, uint32_t offset)
{
    return onBoard(board, __func__, [&](Port& port) {
        EnvironmentRecord& environment = environmentOf(port);
        if (offset % 4 || offset / 4 >= std::size(environment.registers))
            return KDL_FAILED;
        environment.registers[offset / 4] = value;
        return KDL_OK;
    });
}

int SetBrdEnv(int board, uint32_t mode)
{
    return onBoard(board, __func__, [&](Port& port) {
        const AdapterState state = stateOf(port);
        if ((mode != KDL_BOARD_ONLINE && mode != KDL_BOARD_EXCLUSIVE) || state == AdapterState::Dead)
            return KDL_FAILED;
        setState(port, mode == KDL_BOARD_ONLINE ? AdapterState::Online : AdapterState::Offline);
        if (mode == KDL_BOARD_ONLINE && state != AdapterState::Online)
            announce(port, Change::Reset);
        return KDL_OK;
    });
}

int KDL_SetDumpEnv(int board, uint32_t mode)
{
    return onBoard(board, __func__, [&](Port& port) -> int {
        const AdapterState state = stateOf(port);
        if (state == AdapterState::Dead || state == AdapterState::Restarting)
            return dumpState(state);
        switch (mode) {
            case KDL_ENV_ONLINE:
                setState(port, AdapterState::Online);
                break;
            case KDL_ENV_OFFLINE:
                setState(port, AdapterState::Offline);
                break;
            case KDL_ENV_WARM_START:
                setState(port, AdapterState::WarmStart);
                break;
            case KDL_ENV_FIRMWARE_DUMP:
                if (port->sliMode < 4)
                    return KDL_NOT_SUPPORTED;
                takeFirmwareDump(port);
                return KDL_ENV_FIRMWARE_DUMP;
            default:
                break;
        }
        return dumpState(port->adapter);
    });
}

int KDL_ResetAdapter(int board, uint32_t kind)
{
    const int result = onBoard(board, __func__, [&](Port& port) {
        const bool known = kind == KDL_RESET_PORT || kind == KDL_RESET_ALL_FIRMWARE ||
                           (kind == KDL_RESET_PCI && port->features & KDL_FEATURE_PCI_BUS_RESET);
        if (!known)
            return static_cast<int>(KDL_NOT_SUPPORTED);
        port->adapter = AdapterState::Online;
        restart(port, false);
        return static_cast<int>(KDL_OK);
    });
    if (result == KDL_OK)
        waitForRestart(*boardPort(board), UINT32_MAX);
    return result;
}
