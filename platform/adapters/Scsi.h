// SCSI commands to the simulated targets, as the calls of the driver library and of the HBA API bring them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/adapters/Targets.h"

namespace sim {

enum class ScsiStatus : uint8_t { Good = 0, CheckCondition = 2 };

struct ScsiAnswer {
    ScsiStatus status = ScsiStatus::Good;
    std::vector<uint8_t> data;   // no more than the command's allocation length
    std::vector<uint8_t> sense;  // fixed format, after a check condition
};

// Carries out INQUIRY (pages 0, 80 and 83), REPORT LUNS, READ CAPACITY (10 and 16) or TEST UNIT READY. fcpLun is the
// LUN as REPORT LUNS codes it. The port must be locked.
ScsiAnswer scsiCommand(Port& port, const Target& target, const uint8_t fcpLun[8], std::span<const uint8_t> cdb);

// The first bytes of the code of a LUN number; the rest is 0.
uint16_t codedLun(uint32_t number);

}  // namespace sim
