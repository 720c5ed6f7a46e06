// SCSI commands through a port to the LUNs of its targets: what the HBA API and the driver library send ends here.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulation/adapters/Targets.h"

namespace sim {

enum class ScsiStatus : uint8_t { Good = 0, CheckCondition = 2 };

using ScsiCommand = std::array<uint8_t, 16>;
using ScsiSense = std::array<uint8_t, 18>;  // in the fixed format

struct ScsiAnswer {
    ScsiStatus status = ScsiStatus::Good;
    std::vector<uint8_t> data;  // no more than the command allows
    ScsiSense sense{};          // with a check condition
};

// Carries out a command. The port must be locked.
ScsiAnswer sendScsi(Port& port, const Target& target, uint32_t lun, const ScsiCommand& command);

// The commands that both libraries offer as calls. length: the most that the target may return.
ScsiCommand inquiryCommand(uint8_t evpd, uint8_t page, uint32_t length);
ScsiCommand readCapacityCommand();
ScsiCommand reportLunsCommand(uint32_t length);

// What a target says first after a reset. Stands for every check condition that a test injects.
ScsiSense senseAfterReset();

// A LUN as it travels, the 8 bytes that REPORT LUNS returns, and its number.
void storeLun(void* bytes, uint32_t number);
uint32_t loadLun(const void* bytes);

}  // namespace sim
