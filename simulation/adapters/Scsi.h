// Executes SCSI commands, which the HBA API and the driver library send to the LUNs of simulated targets.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "simulation/adapters/Targets.h"

namespace sim {

enum class ScsiStatus : uint8_t { Good = 0, CheckCondition = 2 };

using ScsiCommand = std::array<uint8_t, 16>;
using ScsiSense = std::array<uint8_t, 18>;  // sense data in the fixed format of the SCSI standard

struct ScsiReply {
    ScsiStatus status = ScsiStatus::Good;
    std::vector<uint8_t> data;  // not longer than the allocation length in the command
    ScsiSense sense{};          // set only if the status is CheckCondition
};

// Sends a command to a LUN, and returns the reply of the target. The port must be locked.
ScsiReply sendScsiCommand(Port& port, const Target& target, uint32_t lun, const ScsiCommand& command);

// These functions create INQUIRY, READ CAPACITY and REPORT LUNS commands. `length` is the maximum size of the reply.
ScsiCommand createInquiryCommand(uint8_t evpd, uint8_t page, uint32_t length);
ScsiCommand createReadCapacityCommand();
ScsiCommand createReportLunsCommand(uint32_t length);

// Returns the sense data with which a target reports a reset. The simulated libraries also return them for errors that
// a test or a scenario requests.
ScsiSense createUnitAttentionSense();

// These functions write and read the number of a LUN in the SCSI format of 8 bytes, which the reply to REPORT LUNS
// contains.
void encodeLun(void* bytes, uint32_t number);
uint32_t decodeLun(const void* bytes);

}  // namespace sim
