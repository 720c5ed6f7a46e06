// Executes SCSI commands, which the HBA API and the driver library send to the LUNs of simulated targets.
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
    std::vector<uint8_t> data;  // not more than the command allows
    ScsiSense sense{};          // only with the status CheckCondition
};

// Sends a command to a LUN, and returns the reply of the target. The port must be locked.
ScsiAnswer sendScsi(Port& port, const Target& target, uint32_t lun, const ScsiCommand& command);

// Create the commands that both libraries offer as functions. The length is the maximum size of the reply.
ScsiCommand inquiryCommand(uint8_t evpd, uint8_t page, uint32_t length);
ScsiCommand readCapacityCommand();
ScsiCommand reportLunsCommand(uint32_t length);

// Returns the sense data of a target's first reply after a reset. Faults of tests use them for all check conditions.
ScsiSense senseAfterReset();

// Convert between the number of a LUN and the 8 bytes that SCSI uses for it, for example in the reply to REPORT LUNS.
void storeLun(void* bytes, uint32_t number);
uint32_t loadLun(const void* bytes);

}  // namespace sim
