// Simulates the driver calls and mailbox commands that read the state of a port's link or trunk, and that bring the
// link up or down.
#include <algorithm>
#include <sstream>

#include "simulation/adapters/Control.h"
#include "simulation/adapters/Driver.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"

namespace sim {
namespace {

constexpr uint8_t INIT_LINK = 0x05;
constexpr uint8_t DOWN_LINK = 0x06;

uint16_t initLink(Port& port, Mailbox&)
{
    setLink(port, linkAfterStart(port.state()));
    return MAILBOX_OK;
}

uint16_t downLink(Port& port, Mailbox&)
{
    if (port->link != LinkState::Unplugged)
        setLink(port, LinkState::Down);
    return MAILBOX_OK;
}

const MailboxHandler handlers[] = {{INIT_LINK, initLink}, {DOWN_LINK, downLink}};

uint8_t linkStateOf(const Port& port)
{
    switch (port->link) {
        case LinkState::Up:
            return KDL_LINK_UP;
        case LinkState::Down:
            return port->persistLinkDown ? KDL_LINK_HELD_DOWN : KDL_LINK_DOWN;
        case LinkState::Loopback:
            return KDL_LINK_LOOPBACK;
        default:
            return KDL_LINK_DOWN;
    }
}

// Converts a trunk's speed in Gbit/s to the driver's code. Returns 0 if the speed has no code.
uint16_t trunkSpeedCode(uint32_t speed)
{
    constexpr struct {
        uint32_t speed;
        uint16_t code;
    } CODES[] = {{1, 4}, {2, 8}, {4, 16}, {8, 32}, {10, 64}, {16, 128}, {32, 144}, {64, 160}, {128, 176}, {256, 192}};
    for (const auto& entry : CODES) {
        if (entry.speed == speed)
            return entry.code;
    }
    return 0;
}

}  // namespace

}  // namespace sim

using namespace sim;

int GetLinkInfo(int board, KdlLinkEvents* events)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!events)
            return KDL_FAILED;
        fillUnusedBytes(events, 0, sizeof *events);
        events->transitions = driverRecordOf(port).linkTransitions;
        return KDL_OK;
    });
}

// The scenario lists the addresses of an arbitrated loop in hexadecimal digits: "loop-map = EF E8 01". The first byte
// of the reported map is the number of addresses.
int KDL_GetLinkInfo(int board, KdlLinkInfo* info)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!info)
            return KDL_FAILED;
        fillUnusedBytes(info, 0, sizeof *info);
        info->portId = port->link == LinkState::Up ? port->fcId : 0;
        info->linkState = linkStateOf(port);
        info->loopMap[0] = 0;
        std::istringstream map(port.setting("loop-map"));
        map >> std::hex;
        for (unsigned address; info->loopMap[0] + 1u < sizeof info->loopMap && map >> address;)
            info->loopMap[++info->loopMap[0]] = static_cast<uint8_t>(address);
        return KDL_OK;
    });
}

int KDL_GetPersistLinkDown(int board, uint16_t* down)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!(port->features & KDL_FEATURE_PERSIST_LINK_DOWN))
            return KDL_NOT_SUPPORTED;
        if (!down)
            return KDL_FAILED;
        *down = port->persistLinkDown;
        return KDL_OK;
    });
}

// The adapter applies the setting at its next restart.
int KDL_SetPersistLinkDown(int board, uint16_t down)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!(port->features & KDL_FEATURE_PERSIST_LINK_DOWN))
            return KDL_NOT_SUPPORTED;
        port->persistLinkDown = down != 0;
        return KDL_OK;
    });
}

int KDL_GetTrunkInfo(int board, KdlTrunkInfo* info)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        constexpr size_t WRITTEN_SIZE = 12;  // The driver writes only the first 12 bytes of the caller's record.
        const Trunks trunks = trunksOf(port);
        if (!trunks.linkCount)
            return KDL_NOT_SUPPORTED;
        if (!info)
            return KDL_FAILED;
        KdlTrunkInfo answer;
        fillUnusedBytes(&answer, 0, sizeof answer);
        answer.linkMasks = trunkLinkBits(port, trunks);
        answer.speed =
            trunkSpeedCode(port->speed * static_cast<uint32_t>(std::max(1, __builtin_popcount(trunks.linkMask))));
        memcpy(info, &answer, WRITTEN_SIZE);
        return KDL_OK;
    });
}
