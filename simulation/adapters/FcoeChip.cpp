#include "simulation/adapters/FcoeChip.h"

#include <mutex>
#include <numeric>

#include "common/Bytes.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/adapters/Control.h"

namespace sim {

// The chip does not store its mode, so it starts in normal mode after a loss of power.
static void endMaintenanceAfterPowerLoss(Port& port, Change change)
{
    if (change != Change::PowerOn || !hasFcoeChip(port))
        return;
    const std::lock_guard lock(firstPortOfAdapter(port));
    getFcoeChip(port).isInMaintenance = false;
}
static const OnChange onChange(endMaintenanceAfterPowerLoss);

bool hasFcoeChip(const Port& port)
{
    return port->deviceId == 0xFE05 || port->deviceId == 0xFED5;
}

FcoeChip& getFcoeChip(const Port& port)
{
    const Port& adapter = firstPortOfAdapter(port);
    FcoeChip& chip = adapter.record<FcoeChip>("fcoe-chip");
    if (chip.exists)
        return chip;
    // The first 2 and the last 4 bytes of a MAC address. Each adapter has its own WWPN, and so its own addresses.
    constexpr uint32_t FIRST_MAC_BYTES = 0x02D0, SECOND_MAC_DISTANCE = 0x100, FRU_FLAGS = 3;
    const uint32_t lastMacBytes = loadBe<uint32_t>(adapter->factoryWwpn + 4);
    // All settings are invented. The two channels have different values, so a test notices if a program confuses the
    // channels.
    chip = {.exists = true,
            .channels = {{.pauseType = 2,
                          .pausePriorities = 0x08,
                          .fcoePriority = 3,
                          .portType = 1,
                          .fip = {0x00, 0xFC, 0x0E, 0, 0x21}},
                         {.pauseType = 1,
                          .pausePriorities = 0x10,
                          .fcoePriority = 4,
                          .portType = 2,
                          .fip = {0x01, 0xFC, 0x0E, 0, 0x22}}},
            .frameFormat = 1,
            .pfcFlag = 1,
            // The priorities of the 8 groups, and then the bandwidths of the first three groups in percent
            .priorityGroups = {0x08, 0x10, 0xE7, 0, 0, 0, 0, 0, 45, 35, 20},
            // Two MAC addresses, and a word with flags
            .fru = {lastMacBytes, FIRST_MAC_BYTES, lastMacBytes + SECOND_MAC_DISTANCE, FIRST_MAC_BYTES, FRU_FLAGS}};
    // All words of the memory are different, so a test notices a read from a wrong address.
    std::iota(std::begin(chip.memory), std::end(chip.memory), 0xC0DE0000);
    return chip;
}

}  // namespace sim
