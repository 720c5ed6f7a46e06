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

// Brings the link up, except if the cable is unplugged, or if the port is configured to keep the link down.
uint16_t bringLinkUp(Port& port, Mailbox&)
{
    setLink(port, applyLinkSettingAtStart(port.state()));
    return MAILBOX_OK;
}

uint16_t bringLinkDown(Port& port, Mailbox&)
{
    if (port->link != LinkState::Unplugged)
        setLink(port, LinkState::Down);
    return MAILBOX_OK;
}

const MailboxHandler handlers[] = {{INIT_LINK, bringLinkUp}, {DOWN_LINK, bringLinkDown}};

// Returns the KDL_LINK_ number by which the driver reports the state of the link.
uint8_t getLinkStateReportedByDriver(const Port& port)
{
    switch (port->link) {
        case LinkState::Up:
            return KDL_LINK_UP;
        case LinkState::Loopback:
            return KDL_LINK_LOOPBACK;
        default:  // A port that holds its link down does not notice whether its cable is plugged in.
            return port->isLinkHeldDown ? KDL_LINK_HELD_DOWN : KDL_LINK_DOWN;
    }
}

// Converts the speed of a trunk (in Gbit/s) to the code by which the driver reports it. Returns 0 if the speed has no
// code.
uint16_t convertTrunkSpeedToDriverCode(uint32_t speed)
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
        fillWithMeaninglessBytes(*events);  // the real driver sets only the member `transitions`
        events->transitions = getDriverRecord(port).linkTransitions;
        return KDL_OK;
    });
}

// The scenario lists the addresses in an arbitrated loop: "loop-map = EF E8 01". The reported map begins with the
// number of addresses.
int KDL_GetLinkInfo(int board, KdlLinkInfo* info)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!info)
            return KDL_FAILED;
        fillWithMeaninglessBytes(*info);  // the real driver sets only the members below
        info->portId = port->link == LinkState::Up ? port->fcId : 0;
        info->linkState = getLinkStateReportedByDriver(port);
        uint8_t& count = info->loopMap[0];
        count = 0;
        std::istringstream map(port.setting("loop-map"));
        map >> std::hex;
        for (unsigned address; count + 1u < sizeof info->loopMap && map >> address;) {
            ++count;
            info->loopMap[count] = static_cast<uint8_t>(address);
        }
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

// The setting takes effect at the next restart of the adapter.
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
        constexpr size_t WRITTEN_SIZE = 12;  // the driver does not change the rest of the caller's record
        const Trunks trunks = getTrunks(port);
        const bool supportsTrunks = trunks.linkCount != 0;
        if (!supportsTrunks)
            return KDL_NOT_SUPPORTED;
        if (!info)
            return KDL_FAILED;
        KdlTrunkInfo response;
        fillWithMeaninglessBytes(response);
        response.linkMasks = getTrunkLinkBits(port, trunks);
        // The speed of a trunk is the sum of the speeds of its links. If the port has no trunk, `linkMask` is 0, and
        // the port uses one link.
        const int linkCount = std::max(1, __builtin_popcount(trunks.linkMask));
        response.speed = convertTrunkSpeedToDriverCode(port->speed * static_cast<uint32_t>(linkCount));
        memcpy(info, &response, WRITTEN_SIZE);
        return KDL_OK;
    });
}
